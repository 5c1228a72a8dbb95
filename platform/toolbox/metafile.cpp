// Metafiles of the kind WMF: records of a size, a function and its numbers, the last one first. What is not
// known is skipped by its size.
#include "platform/toolbox/metafile.h"
#include "platform/toolbox/bytes.h"
#include "platform/toolbox/pictures.h"

#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

namespace toolbox {
namespace {

constexpr uint32_t PlaceableMark = 0x9AC6CDD7;
constexpr size_t PlaceableHead = 22, Head = 18;
constexpr size_t PartHeads[] = {24, 18}; // before a metafile that is stored in a file: its frame, and more
constexpr size_t MostObjects = 4096;

constexpr auto word = lowWord;
constexpr auto number = lowNumber;
int16_t signedWord(std::string_view bytes, size_t at) {
    return int16_t(word(bytes, at));
}

bool isPlaceable(std::string_view file) {
    return file.size() > PlaceableHead && number(file, 0) == PlaceableMark;
}
bool begins(std::string_view file, size_t at = 0) {
    return file.size() > at + Head && (word(file, at) == 1 || word(file, at) == 2) &&
           word(file, at + 2) == 9 && (word(file, at + 4) == 0x300 || word(file, at + 4) == 0x100);
}
size_t partHead(std::string_view file) {
    const auto found = std::ranges::find_if(PartHeads, [&](size_t at) { return begins(file, at); });
    return begins(file) || found == std::end(PartHeads) ? 0 : *found;
}
std::string_view recordsIn(std::string_view file) {
    file.remove_prefix(isPlaceable(file) ? PlaceableHead : partHead(file));
    return begins(file) ? file.substr(Head) : std::string_view();
}

struct Record {
    int function = 0;
    std::string_view data;
    int at(size_t index) const { return signedWord(data, index * 2); }
    size_t count() const { return data.size() / 2; }
};
// False at the end.
bool next(std::string_view &records, Record &record) {
    if (records.size() < 6) return false;
    const uint64_t size = uint64_t(number(records, 0)) * 2;
    if (size < 6 || size > records.size()) return false;
    record = {word(records, 4), records.substr(6, size_t(size) - 6)};
    records.remove_prefix(size_t(size));
    return record.function != 0;
}

enum Function {
    SaveState = 0x001E,
    MapMode = 0x0103,
    FillMode = 0x0106,
    RestoreState = 0x0127,
    Select = 0x012D,
    TextAlign = 0x012E,
    Delete = 0x01F0,
    BackColour = 0x0201,
    TextColour = 0x0209,
    Origin = 0x020B,
    Extent = 0x020C,
    LineTo = 0x0213,
    MoveTo = 0x0214,
    MakePen = 0x02FA,
    MakeFont = 0x02FB,
    MakeBrush = 0x02FC,
    Polygon = 0x0324,
    Polyline = 0x0325,
    ClipTo = 0x0416,
    Ellipse = 0x0418,
    Rectangle = 0x041B,
    Text = 0x0521,
    Polygons = 0x0538,
    RoundRectangle = 0x061C,
    PutPattern = 0x061D,
    Arc = 0x0817,
    Pie = 0x081A,
    Chord = 0x0830,
    PutDots = 0x0940,
    LongText = 0x0A32,
    StretchDots = 0x0B41,
    SetDots = 0x0D33,
    StretchPicture = 0x0F43
};

using Object = DrawingObject;

class Player {
public:
    explicit Player(QPainter &painter) : m_painter(painter) {}

    void play(const Record &r) {
        switch (r.function) {
        case SaveState:
            if (m_saved++ < 100) m_painter.save();
            break;
        case RestoreState:
            if (m_saved > 0 && m_saved-- <= 100) m_painter.restore();
            break;
        case FillMode:
            m_rule = r.at(0) == 2 ? Qt::WindingFill : Qt::OddEvenFill;
            break;
        case TextAlign:
            m_align = r.at(0);
            break;
        case TextColour:
            m_text = metafileColour(r.data, 0);
            break;
        case Select:
            select(size_t(word(r.data, 0)));
            break;
        case Delete:
            if (const size_t at = word(r.data, 0); at < m_objects.size()) m_objects[at].kind = Object::None;
            break;
        case MakePen:
            makePen(r);
            break;
        case MakeBrush:
            makeBrush(r);
            break;
        case MakeFont:
            makeFont(r);
            break;
        case 0x00F7:
        case 0x0142:
        case 0x01F9:
        case 0x06FF:
            add({Object::Other});
            break;
        case MoveTo:
            m_at = QPointF(r.at(1), r.at(0));
            break;
        case LineTo: {
            const QPointF to(r.at(1), r.at(0));
            use(false);
            m_painter.drawLine(m_at, to);
            m_at = to;
            break;
        }
        case Polyline:
        case Polygon:
            polygon(r);
            break;
        case Polygons:
            polygons(r);
            break;
        case Rectangle:
            use();
            m_painter.drawRect(rect(r, 0));
            break;
        case Ellipse:
            use();
            m_painter.drawEllipse(rect(r, 0));
            break;
        case RoundRectangle:
            use();
            m_painter.drawRoundedRect(rect(r, 2), r.at(1) / 2.0, r.at(0) / 2.0);
            break;
        case Arc:
        case Pie:
        case Chord:
            arc(r);
            break;
        case ClipTo:
            m_painter.setClipRect(rect(r, 0), Qt::IntersectClip);
            break;
        case PutPattern:
            m_painter.fillRect(QRectF(r.at(5), r.at(4), r.at(3), r.at(2)), m_brush);
            break;
        case Text:
            text(r);
            break;
        case LongText:
            longText(r);
            break;
        case PutDots:
            dots(r, 8, {double(r.at(7)), double(r.at(6)), double(r.at(5)), double(r.at(4))});
            break;
        case StretchDots:
            dots(r, 10, {double(r.at(9)), double(r.at(8)), double(r.at(7)), double(r.at(6))});
            break;
        case SetDots:
            dots(r, 9, {double(r.at(8)), double(r.at(7)), double(r.at(6)), double(r.at(5))});
            break;
        case StretchPicture:
            dots(r, 11, {double(r.at(10)), double(r.at(9)), double(r.at(8)), double(r.at(7))});
            break;
        default:
            break;
        }
    }
    void end() {
        for (m_saved = std::min(m_saved, 100); m_saved > 0; --m_saved)
            m_painter.restore();
    }

private:
    static QRectF rect(const Record &r, size_t at) { // bottom, right, top, left
        return QRectF(QPointF(r.at(at + 3), r.at(at + 2)), QPointF(r.at(at + 1), r.at(at))).normalized();
    }
    void use(bool filled = true) {
        m_painter.setPen(m_pen);
        m_painter.setBrush(filled ? m_brush : QBrush(Qt::NoBrush));
    }
    void add(Object object) {
        const auto free = std::ranges::find(m_objects, Object::None, &Object::kind);
        if (free != m_objects.end())
            *free = std::move(object);
        else if (m_objects.size() < MostObjects)
            m_objects.push_back(std::move(object));
    }
    void select(size_t at) {
        if (at >= m_objects.size()) return;
        const Object &object = m_objects[at];
        if (object.kind == Object::Pen) m_pen = object.pen;
        if (object.kind == Object::Brush) m_brush = object.brush;
        if (object.kind == Object::Font) m_font = object.font;
    }
    void makePen(const Record &r) {
        add({Object::Pen, metafilePen(word(r.data, 0), r.at(1), metafileColour(r.data, 6))});
    }
    void makeBrush(const Record &r) {
        add({Object::Brush, {}, metafileBrush(word(r.data, 0), metafileColour(r.data, 2), word(r.data, 6))});
    }
    void makeFont(const Record &r) {
        const std::string_view name = r.data.size() > 18 ? r.data.substr(18) : std::string_view();
        const std::string_view family = name.substr(0, name.find('\0'));
        add({Object::Font,
             {},
             {},
             metafileFont(QString::fromLatin1(family.data(), qsizetype(family.size())), r.at(0), r.at(4),
                          word(r.data, 10) & 0xFF, word(r.data, 10) >> 8)});
    }
    QPolygonF points(const Record &r, size_t from, size_t count) const {
        QPolygonF polygon;
        for (size_t i = 0; i < count && from + 2 * i + 1 < r.count(); ++i)
            polygon << QPointF(r.at(from + 2 * i), r.at(from + 2 * i + 1));
        return polygon;
    }
    void polygon(const Record &r) {
        const QPolygonF all = points(r, 1, word(r.data, 0));
        use(r.function == Polygon);
        if (r.function == Polygon)
            m_painter.drawPolygon(all, m_rule);
        else
            m_painter.drawPolyline(all);
    }
    void polygons(const Record &r) {
        const size_t count = word(r.data, 0);
        size_t from = 1 + count;
        QPainterPath path;
        path.setFillRule(m_rule);
        for (size_t i = 0; i < count && from < r.count(); ++i) {
            const size_t corners = word(r.data, 2 + 2 * i);
            path.addPolygon(points(r, from, corners));
            path.closeSubpath();
            from += 2 * corners;
        }
        use();
        m_painter.drawPath(path);
    }
    void arc(const Record &r) {
        const QRectF box = rect(r, 4);
        if (box.isEmpty()) return;
        const auto angle = [&](int h, int v) {
            return int(QLineF(box.center(), QPointF(h, v)).angle() * 16);
        };
        const int from = angle(r.at(3), r.at(2)), to = angle(r.at(1), r.at(0));
        const int length = to > from ? to - from : to - from + 360 * 16;
        use();
        if (r.function == Arc)
            m_painter.drawArc(box, from, length);
        else if (r.function == Pie)
            m_painter.drawPie(box, from, length);
        else
            m_painter.drawChord(box, from, length);
    }
    void put(std::string_view bytes, QPointF at) {
        drawMetafileText(m_painter, QString::fromLatin1(bytes.data(), qsizetype(bytes.size())), at, m_align,
                         m_font, m_text);
    }
    void text(const Record &r) {
        const size_t length = word(r.data, 0), after = 2 + length + length % 2;
        if (after + 4 > r.data.size()) return;
        put(r.data.substr(2, length), QPointF(signedWord(r.data, after + 2), signedWord(r.data, after)));
    }
    void longText(const Record &r) {
        const size_t length = word(r.data, 4), from = word(r.data, 6) & 6 ? 16 : 8;
        if (from + length <= r.data.size()) put(r.data.substr(from, length), QPointF(r.at(1), r.at(0)));
    }
    void dots(const Record &r, size_t words, const QRectF &to) {
        if (r.data.size() <= words * 2) return;
        const std::string_view all = r.data.substr(words * 2);
        const size_t head = metafileDotsHead(all);
        const QImage picture = head ? metafileDots(all.substr(0, head), all.substr(head)) : QImage();
        if (!picture.isNull()) m_painter.drawImage(to.normalized(), picture);
    }

    QPainter &m_painter;
    std::vector<Object> m_objects;
    QPen m_pen{Qt::black, 0};
    QBrush m_brush{Qt::white};
    QFont m_font;
    QColor m_text = Qt::black;
    QPointF m_at;
    Qt::FillRule m_rule = Qt::OddEvenFill;
    int m_align = 0, m_saved = 0;
};

// What the drawing's numbers cover.
struct Space {
    int left = 0, top = 0, width = 0, height = 0;
};
Space spaceOf(std::string_view file) {
    Space space;
    std::string_view records = recordsIn(file);
    for (Record r; (space.width == 0 || space.height == 0) && next(records, r);) {
        if (r.function == Origin) space.top = r.at(0), space.left = r.at(1);
        if (r.function == Extent) space.height = r.at(0), space.width = r.at(1);
    }
    if (isPlaceable(file) && (space.width == 0 || space.height == 0)) {
        space.left = signedWord(file, 6), space.top = signedWord(file, 8);
        space.width = signedWord(file, 10) - space.left, space.height = signedWord(file, 12) - space.top;
    }
    return space;
}

} // namespace

QSize MetafileSize(std::string_view metafile) {
    if (const QSize size = EnhancedSize(metafile); !size.isEmpty()) return size;
    const Space space = spaceOf(metafile);
    if (recordsIn(metafile).empty() || space.width == 0 || space.height == 0) return {};
    if (partHead(metafile)) { // the frame's numbers have their first byte first
        ByteReader frame(metafile);
        const int top = frame.i16(), left = frame.i16(), bottom = frame.i16(), right = frame.i16();
        if (bottom > top && right > left) return QSize(right - left, bottom - top);
    }
    if (!isPlaceable(metafile)) return QSize(std::abs(space.width), std::abs(space.height));
    const int width = std::abs(signedWord(metafile, 10) - signedWord(metafile, 6));
    const int height = std::abs(signedWord(metafile, 12) - signedWord(metafile, 8));
    const int inch = std::max<int>(1, word(metafile, 14));
    return QSize(width * 72 / inch, height * 72 / inch).expandedTo({1, 1});
}

bool DrawMetafile(std::string_view metafile, QPainter &painter) {
    if (DrawEnhanced(metafile, painter)) return true;
    std::string_view records = recordsIn(metafile);
    const Space space = spaceOf(metafile);
    const QSize size = MetafileSize(metafile);
    if (size.isEmpty()) return false;
    painter.scale(double(size.width()) / space.width, double(size.height()) / space.height);
    painter.translate(-space.left, -space.top);
    Player player(painter);
    bool any = false;
    for (Record r; next(records, r); any = true)
        player.play(r);
    player.end();
    return any;
}

} // namespace toolbox
