// Metafiles of the kind EMF: records of a kind, their size and numbers. What is not known is skipped by its
// size.
#include "platform/toolbox/metafile.h"

#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <vector>

namespace toolbox {
namespace {

constexpr size_t HeadSize = 88;
constexpr uint32_t Mark = 0x464D4520; // " EMF"
constexpr size_t MostObjects = 4096;
constexpr int MostSaved = 100;
constexpr uint32_t StockObjects = 0x80000000;

enum Function : uint32_t {
    Head = 1,
    Beziers = 2,
    Polygon = 3,
    Polyline = 4,
    BeziersTo = 5,
    LinesTo = 6,
    Polylines = 7,
    Polygons = 8,
    WindowExtent = 9,
    WindowOrigin = 10,
    ViewExtent = 11,
    ViewOrigin = 12,
    End = 14,
    MapMode = 17,
    FillMode = 19,
    TextAlign = 22,
    TextColour = 24,
    MoveTo = 27,
    ClipTo = 30,
    SaveState = 33,
    RestoreState = 34,
    SetWorld = 35,
    ChangeWorld = 36,
    Select = 37,
    MakePen = 38,
    MakeBrush = 39,
    Delete = 40,
    Ellipse = 42,
    Rectangle = 43,
    RoundRectangle = 44,
    Arc = 45,
    Chord = 46,
    Pie = 47,
    LineTo = 54,
    BeginPath = 59,
    EndPath = 60,
    CloseFigure = 61,
    FillPath = 62,
    StrokeAndFillPath = 63,
    StrokePath = 64,
    ClipToPath = 67,
    ClipToRegion = 75,
    PutDots = 76,
    StretchDots = 77,
    SetDots = 80,
    StretchPicture = 81,
    MakeFont = 82,
    Text = 84,
    ShortBeziers = 85,
    ShortPolygon = 86,
    ShortPolyline = 87,
    ShortBeziersTo = 88,
    ShortLinesTo = 89,
    ShortPolylines = 90,
    ShortPolygons = 91,
    MakeLongPen = 95,
    BlendDots = 114
};

// Numbers stand at places counted from the record's start, as its form tells them.
struct Record {
    uint32_t function = 0;
    std::string_view all;

    uint32_t number(size_t at) const { return lowNumber(all, at); }
    int at(size_t place) const { return int(lowNumber(all, place)); }
    QPointF point(size_t place) const { return QPointF(at(place), at(place + 4)); }
    QRectF rect(size_t place) const { return QRectF(point(place), point(place + 8)).normalized(); }
    double real(size_t place) const {
        const uint32_t bits = number(place);
        float value;
        static_assert(sizeof value == sizeof bits);
        memcpy(&value, &bits, sizeof value);
        return std::isfinite(value) && std::abs(value) < 1e9f ? double(value) : 0;
    }
    std::string_view part(size_t from, size_t length) const {
        return from <= all.size() && length <= all.size() - from ? all.substr(from, length)
                                                                 : std::string_view();
    }
};

// False at the end.
bool next(std::string_view &records, Record &record) {
    const uint32_t size = lowNumber(records, 4);
    if (size < 8 || size > records.size()) return false;
    record = {lowNumber(records, 0), records.substr(0, size)};
    records.remove_prefix(size);
    return record.function != End;
}

bool isEnhanced(std::string_view file) {
    return file.size() >= HeadSize && lowNumber(file, 0) == Head && lowNumber(file, 40) == Mark;
}

// Its frame, in hundredths of a millimetre, and in the dots of the screen that it was made for.
QRectF frameOf(std::string_view file) {
    const Record head{Head, file.substr(0, HeadSize)};
    return QRectF(head.point(24), head.point(32));
}
QRectF dotsOf(std::string_view file) {
    const Record head{Head, file.substr(0, HeadSize)};
    const QRectF frame = frameOf(file);
    const double across = double(head.at(72)) / std::max(1, head.at(80)) / 100,
                 down = double(head.at(76)) / std::max(1, head.at(84)) / 100;
    return across > 0 && down > 0
               ? QRectF(frame.x() * across, frame.y() * down, frame.width() * across, frame.height() * down)
               : QRectF();
}

class Player {
public:
    Player(QPainter &painter, double dotsPerMillimetre)
        : m_painter(painter), m_dotsPerMillimetre(dotsPerMillimetre), m_base(painter.worldTransform()) {}

    void play(const Record &r) {
        if (playState(r) || playObject(r) || playPath(r)) return;
        switch (r.function) {
        case Beziers:
        case Polygon:
        case Polyline:
        case BeziersTo:
        case LinesTo:
        case ShortBeziers:
        case ShortPolygon:
        case ShortPolyline:
        case ShortBeziersTo:
        case ShortLinesTo:
            lines(r);
            break;
        case Polylines:
        case Polygons:
        case ShortPolylines:
        case ShortPolygons:
            figures(r);
            break;
        case MoveTo:
            m_at = r.point(8);
            m_path.moveTo(m_at);
            break;
        case LineTo: {
            QPainterPath path(m_at);
            path.lineTo(m_at = r.point(8));
            draw(path, false, true);
            break;
        }
        case Rectangle:
        case Ellipse:
        case RoundRectangle:
        case Arc:
        case Chord:
        case Pie:
            shape(r);
            break;
        case Text:
            text(r);
            break;
        case PutDots:
        case StretchDots:
        case BlendDots:
            dots(r, QRectF(r.at(24), r.at(28), r.at(32), r.at(36)), 84);
            break;
        case SetDots:
            dots(r, QRectF(r.at(24), r.at(28), r.at(40), r.at(44)), 48);
            break;
        case StretchPicture:
            dots(r, QRectF(r.at(24), r.at(28), r.at(72), r.at(76)), 48);
            break;
        default:
            break;
        }
    }
    void end() {
        while (!m_saved.empty())
            restore();
        m_painter.setWorldTransform(m_base);
    }

private:
    struct State {
        QTransform world;
        QPen pen{Qt::black, 0};
        QBrush brush{Qt::white};
        QFont font;
        QColor text = Qt::black;
        Qt::FillRule rule = Qt::OddEvenFill;
        int align = 0, mode = 1;
        QPointF origin, viewOrigin;
        QSizeF extent{1, 1}, viewExtent{1, 1};
    };

    // ---- State
    void place() {
        static const std::map<int, double> metric{
            {2, 0.1}, {3, 0.01}, {4, 0.254}, {5, 0.0254}, {6, 25.4 / 1440}};
        const State &s = m_state;
        QTransform page;
        page.translate(s.viewOrigin.x(), s.viewOrigin.y());
        if (const auto unit = metric.find(s.mode); unit != metric.end())
            page.scale(unit->second * m_dotsPerMillimetre, -unit->second * m_dotsPerMillimetre);
        else if (s.mode > 6)
            page.scale(s.viewExtent.width() / s.extent.width(), s.viewExtent.height() / s.extent.height());
        page.translate(-s.origin.x(), -s.origin.y());
        const QTransform all = s.world * page * m_base;
        if (all.isInvertible()) m_painter.setWorldTransform(all);
    }
    void restore() {
        m_painter.restore();
        m_state = m_saved.back();
        m_saved.pop_back();
    }
    static QSizeF extentOf(const Record &r) {
        return {double(r.at(8) ? r.at(8) : 1), double(r.at(12) ? r.at(12) : 1)};
    }
    static QTransform transformOf(const Record &r) {
        return QTransform(r.real(8), r.real(12), r.real(16), r.real(20), r.real(24), r.real(28));
    }
    void changeWorld(const Record &r) {
        switch (r.number(32)) {
        case 1:
            m_state.world = {};
            break;
        case 2:
            m_state.world = transformOf(r) * m_state.world;
            break;
        case 3:
            m_state.world = m_state.world * transformOf(r);
            break;
        case 4:
            m_state.world = transformOf(r);
            break;
        }
    }
    bool playState(const Record &r) {
        State &s = m_state;
        switch (r.function) {
        case WindowExtent:
            s.extent = extentOf(r);
            break;
        case WindowOrigin:
            s.origin = r.point(8);
            break;
        case ViewExtent:
            s.viewExtent = extentOf(r);
            break;
        case ViewOrigin:
            s.viewOrigin = r.point(8);
            break;
        case MapMode:
            s.mode = r.at(8);
            break;
        case SetWorld:
            s.world = transformOf(r);
            break;
        case ChangeWorld:
            changeWorld(r);
            break;
        case FillMode:
            s.rule = r.at(8) == 2 ? Qt::WindingFill : Qt::OddEvenFill;
            return true;
        case TextAlign:
            s.align = r.at(8);
            return true;
        case TextColour:
            s.text = metafileColour(r.all, 8);
            return true;
        case SaveState:
            if (m_saved.size() < MostSaved) {
                m_saved.push_back(s);
                m_painter.save();
            }
            return true;
        case RestoreState:
            for (int i = std::clamp(r.at(8), -MostSaved, 0); i < 0 && !m_saved.empty(); ++i)
                restore();
            return true;
        case ClipTo:
            m_painter.setClipRect(r.rect(8), Qt::IntersectClip);
            return true;
        case ClipToRegion:
            if (r.number(8) == 0) m_painter.setClipping(false); // none any more
            return true;
        default:
            return false;
        }
        place();
        return true;
    }

    // ---- Pens, brushes and fonts, by numbers
    void keep(const Record &r, DrawingObject object) {
        if (r.number(8) < MostObjects) m_objects[r.number(8)] = std::move(object);
    }
    void select(uint32_t number) {
        static const std::map<uint32_t, DrawingObject> stock{
            {0, {DrawingObject::Brush, {}, QBrush(Qt::white)}},
            {1, {DrawingObject::Brush, {}, QBrush(Qt::lightGray)}},
            {2, {DrawingObject::Brush, {}, QBrush(Qt::gray)}},
            {3, {DrawingObject::Brush, {}, QBrush(Qt::darkGray)}},
            {4, {DrawingObject::Brush, {}, QBrush(Qt::black)}},
            {5, {DrawingObject::Brush, {}, QBrush(Qt::NoBrush)}},
            {6, {DrawingObject::Pen, QPen(Qt::white, 0)}},
            {7, {DrawingObject::Pen, QPen(Qt::black, 0)}},
            {8, {DrawingObject::Pen, QPen(Qt::NoPen)}}};
        const auto &all = number & StockObjects ? stock : m_objects;
        const auto found = all.find(number & ~StockObjects);
        if (found == all.end()) return;
        const DrawingObject &object = found->second;
        if (object.kind == DrawingObject::Pen) m_state.pen = object.pen;
        if (object.kind == DrawingObject::Brush) m_state.brush = object.brush;
        if (object.kind == DrawingObject::Font) m_state.font = object.font;
    }
    static QString textIn(std::string_view bytes) { // two bytes each
        QString text;
        for (size_t at = 0; at + 2 <= bytes.size(); at += 2)
            text += QChar(lowWord(bytes, at));
        return text;
    }
    bool playObject(const Record &r) {
        switch (r.function) {
        case Select:
            select(r.number(8));
            return true;
        case Delete:
            m_objects.erase(r.number(8));
            return true;
        case MakePen:
            keep(r, {DrawingObject::Pen, metafilePen(r.number(12), r.at(16), metafileColour(r.all, 24))});
            return true;
        case MakeLongPen: {
            const bool hasNoColour = r.number(36) == 1;
            keep(r, {DrawingObject::Pen,
                     hasNoColour ? QPen(Qt::NoPen)
                                 : metafilePen(r.number(28), r.at(32), metafileColour(r.all, 40))});
            return true;
        }
        case MakeBrush:
            keep(r, {DrawingObject::Brush,
                     {},
                     metafileBrush(r.number(12), metafileColour(r.all, 16), r.number(20))});
            return true;
        case MakeFont: {
            const QString name = textIn(r.part(40, 64));
            const uint32_t looks = r.number(32); // italic, underlined, struck out
            keep(r, {DrawingObject::Font,
                     {},
                     {},
                     metafileFont(name.left(name.indexOf(QChar())), r.at(12), r.at(28), looks & 0xFF,
                                  looks >> 8 & 0xFF)});
            return true;
        }
        default:
            return false;
        }
    }

    // ---- Paths: while one is made, all lines become part of it
    bool playPath(const Record &r) {
        switch (r.function) {
        case BeginPath:
            m_path = QPainterPath(m_at);
            m_collects = true;
            return true;
        case EndPath:
            m_collects = false;
            return true;
        case CloseFigure:
            m_path.closeSubpath();
            return true;
        case FillPath:
            paint(m_path, true, false);
            break;
        case StrokeAndFillPath:
            paint(m_path, true, true);
            break;
        case StrokePath:
            paint(m_path, false, true);
            break;
        case ClipToPath:
            m_painter.setClipPath(m_path, r.at(8) == 5 ? Qt::ReplaceClip : Qt::IntersectClip);
            break;
        default:
            return false;
        }
        m_path = {};
        return true;
    }
    void paint(QPainterPath path, bool filled, bool framed) {
        path.setFillRule(m_state.rule);
        m_painter.setPen(framed ? m_state.pen : QPen(Qt::NoPen));
        m_painter.setBrush(filled ? m_state.brush : QBrush(Qt::NoBrush));
        m_painter.drawPath(path);
    }
    void draw(const QPainterPath &path, bool filled, bool goesOn = false) {
        if (!m_collects) return paint(path, filled, true);
        if (goesOn && !m_path.isEmpty())
            m_path.connectPath(path);
        else
            m_path.addPath(path);
    }

    static QPolygonF points(const Record &r, size_t from, uint32_t count, bool isShort) {
        QPolygonF all;
        const size_t size = isShort ? 4 : 8;
        for (size_t at = from; count > 0 && at + size <= r.all.size(); at += size, --count)
            all << (isShort ? QPointF(int16_t(lowWord(r.all, at)), int16_t(lowWord(r.all, at + 2)))
                            : r.point(at));
        return all;
    }
    void lines(const Record &r) {
        const bool isShort = r.function >= ShortBeziers;
        const uint32_t function = isShort ? r.function - ShortBeziers + Beziers : r.function;
        QPolygonF all = points(r, 28, r.number(24), isShort);
        const bool goesOn = function == BeziersTo || function == LinesTo;
        if (goesOn) all.prepend(m_at);
        if (all.isEmpty()) return;
        QPainterPath path(all[0]);
        if (function == Beziers || function == BeziersTo)
            for (qsizetype i = 1; i + 2 < all.size(); i += 3)
                path.cubicTo(all[i], all[i + 1], all[i + 2]);
        else
            path.addPolygon(all);
        if (function == Polygon) path.closeSubpath();
        if (goesOn) m_at = all.last();
        draw(path, function == Polygon, goesOn);
    }
    void figures(const Record &r) {
        const bool isShort = r.function >= ShortPolylines,
                   filled = r.function == Polygons || r.function == ShortPolygons;
        const size_t count = std::min<size_t>(r.number(24), r.all.size() / 4);
        size_t from = 32 + 4 * count;
        QPainterPath path;
        for (size_t i = 0; i < count && from < r.all.size(); ++i) {
            const uint32_t corners = r.number(32 + 4 * i);
            path.addPolygon(points(r, from, corners, isShort));
            if (filled) path.closeSubpath();
            from += size_t(corners) * (isShort ? 4 : 8);
        }
        draw(path, filled);
    }
    void shape(const Record &r) {
        const QRectF box = r.rect(8);
        QPainterPath path;
        if (r.function == Rectangle)
            path.addRect(box);
        else if (r.function == Ellipse)
            path.addEllipse(box);
        else if (r.function == RoundRectangle)
            path.addRoundedRect(box, r.at(24) / 2.0, r.at(28) / 2.0);
        else if (!box.isEmpty()) {
            const double from = QLineF(box.center(), r.point(24)).angle(),
                         to = QLineF(box.center(), r.point(32)).angle();
            if (r.function == Pie)
                path.moveTo(box.center());
            else
                path.arcMoveTo(box, from);
            path.arcTo(box, from, to > from ? to - from : to - from + 360);
            if (r.function != Arc) path.closeSubpath();
        }
        draw(path, r.function != Arc);
    }

    void text(const Record &r) {
        const size_t length = std::min<size_t>(r.number(44), r.all.size() / 2);
        const QString text = textIn(r.part(r.number(48), length * 2));
        const bool continues = m_state.align & 1; // from where the last one ended
        drawMetafileText(m_painter, text, continues ? m_at : r.point(36), m_state.align, m_state.font,
                         m_state.text);
        if (continues) m_at.rx() += QFontMetricsF(m_state.font).horizontalAdvance(text);
    }
    void dots(const Record &r, const QRectF &to, size_t places) {
        const std::string_view head = r.part(r.number(places), r.number(places + 4));
        if (head.empty()) { // a field of the brush's colour
            if (places == 84 && r.function != BlendDots) m_painter.fillRect(to.normalized(), m_state.brush);
            return;
        }
        const QImage picture = metafileDots(head, r.part(r.number(places + 8), r.number(places + 12)));
        if (!picture.isNull()) m_painter.drawImage(to.normalized(), picture);
    }

    QPainter &m_painter;
    const double m_dotsPerMillimetre;
    const QTransform m_base;
    State m_state;
    std::vector<State> m_saved;
    std::map<uint32_t, DrawingObject> m_objects;
    QPainterPath m_path;
    QPointF m_at;
    bool m_collects = false;
};

} // namespace

QSize EnhancedSize(std::string_view metafile) {
    if (!isEnhanced(metafile) || dotsOf(metafile).isEmpty()) return {};
    const QSizeF points = frameOf(metafile).size() * 72 / 2540;
    return points.width() < 32767 && points.height() < 32767 ? points.toSize().expandedTo({1, 1}) : QSize();
}

bool DrawEnhanced(std::string_view metafile, QPainter &painter) {
    const QSize size = EnhancedSize(metafile);
    if (size.isEmpty()) return false;
    const QRectF dots = dotsOf(metafile);
    painter.scale(size.width() / dots.width(), size.height() / dots.height());
    painter.translate(-dots.topLeft());
    Player player(painter, dots.width() / frameOf(metafile).width() * 100);
    for (Record r; next(metafile, r);)
        player.play(r);
    player.end();
    return true;
}

} // namespace toolbox
