#include "platform/toolbox/canvas.h"
#include "platform/toolbox/textpieces.h"

#include <QPagedPaintDevice>
#include <QPainter>
#include <QPainterPath>
#include <QPainterPathStroker>
#include <cmath>
#include <span>
#include <vector>

namespace toolbox {

QRect toQRect(const Rect16 &r) {
    return {r.left, r.top, r.width(), r.height()};
}

static int16_t cut(double value) {
    return int16_t(std::clamp(value, -32768.0, 32767.0));
}

Rect16 toRect16(const QRect &r) {
    return {cut(r.x()), cut(r.y()), cut(double(r.x()) + r.width()), cut(double(r.y()) + r.height())};
}

QRegion LineBand(Point16 first, Point16 second) {
    const int x1 = first.h, y1 = first.v, x2 = second.h, y2 = second.v;
    const int dx = (x2 - x1) / 2, dy = (y2 - y1) / 2;
    const int g = (dx >= 0 && dy >= 0) || (dx <= 0 && dy <= 0) ? 1 : -1;
    const int k = std::abs(dy) > std::abs(dx) ? dx : g * dy;
    const QList<QPoint> corners{{x1, y2}, {x1 + k, y2 - g * k}, {x2 - k, y1 + g * k}, {x2, y1}, {x1, y1}};
    return QRegion(QPolygon(corners), Qt::WindingFill);
}

QColor toQColor(Colour c) {
    return QColor(int(c & 255), int(c >> 8 & 255), int(c >> 16 & 255));
}

namespace {

QColor halfway(Colour a, Colour b) {
    const QColor x = toQColor(a), y = toQColor(b);
    return QColor((x.red() + y.red()) / 2, (x.green() + y.green()) / 2, (x.blue() + y.blue()) / 2);
}

// Exact for quarter turns, where mapping a whole region would go through polygons.
QRegion mapRegion(const QTransform &map, const QRegion &region) {
    if (map.type() <= QTransform::TxTranslate) return map.map(region);
    QRegion result;
    for (const QRect &r : region)
        result += map.mapRect(r);
    return result;
}

// The set bits of a pattern in a colour; the clear ones let everything through. Paper would blur single dots
// when it enlarges them, so there each is a square of `size` dots.
QBrush patternBrush(const Pattern &pattern, const QColor &colour, int size) {
    if (pattern == Patterns::Black) return colour;
    QImage dots(8 * size, 8 * size, QImage::Format_ARGB32);
    const QRgb clear = colour.rgb() & 0xFFFFFF; // black would shine through where dots are blended
    for (int y = 0; y < dots.height(); ++y)
        for (int x = 0; x < dots.width(); ++x)
            dots.setPixel(x, y, pattern[size_t(y / size)] & 0x80 >> x / size ? colour.rgba() : clear);
    QBrush brush(dots);
    brush.setTransform(QTransform::fromScale(1.0 / size, 1.0 / size));
    return brush;
}

QPainterPath rectPath(const QRectF &r) {
    QPainterPath path;
    path.addRect(r);
    return path;
}

QPainterPath ovalPath(const QRectF &r) {
    QPainterPath path;
    path.addEllipse(r);
    return path;
}

QPainterPath roundPath(const QRectF &r, double ovalWidth, double ovalHeight) {
    QPainterPath path;
    path.addRoundedRect(r, std::clamp(ovalWidth / 2, 0.0, r.width() / 2),
                        std::clamp(ovalHeight / 2, 0.0, r.height() / 2));
    return path;
}

QPainterPath regionPath(const QRegion &region) {
    QPainterPath path;
    path.addRegion(region);
    return path;
}

} // namespace

struct Canvas::State {
    struct Settings {
        Point16 origin;
        QTransform turned; // current coordinates to those that the origin counts
        QRegion clip;      // in current coordinates, valid with clipped
        bool clipped = false;
        Pen pen;
        Colour fore = Black, back = White;
        TextStyle text;
        Mode textMode = Mode::Or;
    };

    Canvas &canvas;
    QImage image;
    QPaintDevice *paper = nullptr;
    double unit = 1; // dots of the paper for each unit
    std::unique_ptr<QPainter> painter;
    bool stale = true; // the painter does not know the present coordinates and clip
    Settings now;
    std::vector<Settings> saved;
    QRegion invalid; // counted from the canvas's corner

    explicit State(Canvas &canvas) : canvas(canvas) {}

    bool paged() const { return dynamic_cast<QPagedPaintDevice *>(paper) != nullptr; }
    QSize size() const {
        if (!paper) return (QSizeF(image.size()) / image.devicePixelRatio()).toSize();
        return {int(paper->width() / unit), int(paper->height() / unit)};
    }
    QTransform toCanvas() const {
        return now.turned * QTransform::fromTranslate(-now.origin.h, -now.origin.v);
    }
    QSizeF penSize() const {
        const double share = now.pen.hairline && paged() ? 0.2 : 1;
        return {now.pen.size.h * share, now.pen.size.v * share};
    }

    QPainter &ready() {
        if (!painter) {
            painter = std::make_unique<QPainter>(paper ? paper : &image);
            stale = true;
        }
        if (stale) {
            const QTransform scale = QTransform::fromScale(unit, unit);
            painter->setTransform(scale);
            // Never without a clip: having been without one, Qt may ignore the next.
            constexpr int far = 1000000;
            painter->setClipRegion(now.clipped ? mapRegion(toCanvas(), now.clip)
                                               : QRect(-far, -far, 2 * far, 2 * far));
            painter->setTransform(toCanvas() * scale);
            stale = false;
        }
        return *painter;
    }

    void report(const QRectF &area) {
        if (canvas.drawn) canvas.drawn(toCanvas().mapRect(area).toAlignedRect().adjusted(-1, -1, 1, 1));
    }

    // Where a unit is a broken number of dots, edges lie on whole dots and all lines of one width look alike.
    QRectF onDots(const QRectF &r) {
        const double dots = paged() ? 1 : paper ? unit : image.devicePixelRatio();
        if (dots == std::floor(dots)) return r;
        const QTransform map = toCanvas();
        const QRectF place = map.mapRect(r);
        const auto edge = [&](double at) { return std::round(at * dots) / dots; };
        const auto end = [&](double from, double size) {
            constexpr double widestLine = 4;
            const bool line = size <= widestLine;
            return line ? edge(from) + std::max(1.0, std::ceil(size * dots - 0.5)) / dots : edge(from + size);
        };
        const QPointF first(edge(place.x()), edge(place.y()));
        const QPointF last(end(place.x(), place.width()), end(place.y(), place.height()));
        return map.inverted().mapRect(QRectF(first, last));
    }

    // Everything but texts and pictures ends here.
    void fill(const QPainterPath &path, const Pattern &pattern, Mode mode, bool smooth = false) {
        if (path.isEmpty()) return;
        if (mode == Mode::Invert && paged()) mode = Mode::Or;
        QPainter &p = ready();
        p.setRenderHint(QPainter::Antialiasing, smooth && mode != Mode::Invert);
        if (mode == Mode::Invert) p.setCompositionMode(QPainter::CompositionMode_Difference);
        if (mode == Mode::Copy && pattern != Patterns::Black) p.fillPath(path, toQColor(now.back));
        const QColor ink = mode == Mode::Invert  ? QColor(Qt::white)
                           : mode == Mode::Clear ? toQColor(now.back)
                                                 : toQColor(now.fore);
        if (pattern != Patterns::White) p.fillPath(path, patternBrush(pattern, ink, paged() ? 8 : 1));
        p.setCompositionMode(QPainter::CompositionMode_SourceOver);
        report(path.boundingRect());
    }

    void paint(const QPainterPath &path, bool smooth = false) {
        fill(path, now.pen.pattern, now.pen.mode, smooth);
    }

    // What lies between a shape and the same shape one pen further in.
    template <class Shape> void frame(const Rect16 &r, Shape shape, bool smooth) {
        if (r.isEmpty() || penSize().isEmpty()) return;
        const QRectF outer = onDots(toQRect(r));
        const QSizeF pen = onDots(QRectF(outer.topLeft(), penSize())).size();
        const QRectF inner = outer.adjusted(pen.width(), pen.height(), -pen.width(), -pen.height());
        QPainterPath path = shape(outer, 0);
        if (inner.width() > 0 && inner.height() > 0) path.addPath(shape(inner, 2));
        path.setFillRule(Qt::OddEvenFill);
        paint(path, smooth);
    }
};

Canvas::Canvas(QSize size, double scale) : d(std::make_unique<State>(*this)) {
    resize(size, scale);
}

Canvas::Canvas(QPaintDevice &paper, double zoom) : d(std::make_unique<State>(*this)) {
    d->paper = &paper;
    d->unit = d->paged() ? paper.logicalDpiX() / 72.0 * zoom : zoom;
}

Canvas::~Canvas() = default;

bool Canvas::isPaper() const {
    return d->paged();
}

Rect16 Canvas::bounds() const {
    return toRect16(d->toCanvas().inverted().mapRect(QRect(QPoint(0, 0), d->size())));
}

const QImage &Canvas::image() const {
    d->painter.reset(); // else a copy of the image would go on changing
    return d->image;
}

void Canvas::resize(QSize size, double scale) {
    if (d->paper || (!d->image.isNull() && d->size() == size && d->image.devicePixelRatio() == scale)) return;
    d->painter.reset();
    const QImage old = d->image;
    d->image = QImage((QSizeF(size.expandedTo({1, 1})) * scale).toSize(), QImage::Format_RGB32);
    d->image.setDevicePixelRatio(scale);
    d->image.fill(Qt::white);
    if (!old.isNull()) QPainter(&d->image).drawImage(0, 0, old);
}

bool Canvas::newPage() {
    auto *pages = dynamic_cast<QPagedPaintDevice *>(d->paper);
    if (!pages) return false;
    d->ready(); // a page that nothing was drawn on counts too
    d->stale = true;
    return pages->newPage();
}

void Canvas::save() {
    d->saved.push_back(d->now);
}

void Canvas::restore() {
    if (d->saved.empty()) return;
    d->now = d->saved.back();
    d->saved.pop_back();
    d->stale = true;
}

void Canvas::setOrigin(int h, int v) {
    d->now.origin = {int16_t(h), int16_t(v)};
    d->stale = true;
}

Point16 Canvas::origin() const {
    return d->now.origin;
}

void Canvas::turn(int tenths, const Rect16 &area) {
    const int angle = (tenths % 3600 + 3600) % 3600;
    if (angle == 0 || angle % 900 != 0) return;
    const bool exchanged = angle != 1800;
    const QSizeF upright(exchanged ? area.height() : area.width(), exchanged ? area.width() : area.height());
    QTransform turn;
    turn.translate(area.left + area.width() / 2.0, area.top + area.height() / 2.0);
    turn.rotate(angle / 10);
    turn.translate(-area.left - upright.width() / 2, -area.top - upright.height() / 2);
    d->now.clip = mapRegion(turn.inverted(), d->now.clip);
    d->now.turned = turn * d->now.turned;
    d->stale = true;
}

QRegion Canvas::clip() const {
    return d->now.clipped ? d->now.clip : QRegion(toQRect(bounds()));
}

void Canvas::setClip(const QRegion &region) {
    d->now.clip = region;
    d->now.clipped = true;
    d->stale = true;
}

void Canvas::clipRect(const Rect16 &rect) {
    setClip(toQRect(rect));
}

void Canvas::addClip(const QRegion &region) {
    setClip(d->now.clipped ? d->now.clip & region : region);
}

const Canvas::Pen &Canvas::pen() const {
    return d->now.pen;
}
void Canvas::setPen(const Pen &pen) {
    d->now.pen = pen;
}
void Canvas::penNormal() {
    d->now.pen = Pen{.at = d->now.pen.at};
}
void Canvas::penSize(int width, int height) {
    d->now.pen.size = {int16_t(width), int16_t(height)};
}
void Canvas::penMode(Mode mode) {
    d->now.pen.mode = mode;
}
void Canvas::penPat(const Pattern &pattern) {
    d->now.pen.pattern = pattern;
}
void Canvas::foreColor(Colour colour) {
    d->now.fore = colour;
}
void Canvas::backColor(Colour colour) {
    d->now.back = colour;
}
Colour Canvas::foreColor() const {
    return d->now.fore;
}
Colour Canvas::backColor() const {
    return d->now.back;
}

void Canvas::moveTo(int h, int v) {
    d->now.pen.at = {int16_t(h), int16_t(v)};
}
void Canvas::move(int dh, int dv) {
    moveTo(d->now.pen.at.h + dh, d->now.pen.at.v + dv);
}
void Canvas::line(int dh, int dv) {
    lineTo(d->now.pen.at.h + dh, d->now.pen.at.v + dv);
}

void Canvas::lineTo(int h, int v) {
    const QPointF from(d->now.pen.at.h, d->now.pen.at.v), to(h, v);
    moveTo(h, v);
    const QSizeF pen = d->penSize();
    if (pen.isEmpty()) return;
    if (from.x() == to.x() || from.y() == to.y()) {
        d->paint(rectPath(d->onDots(QRectF(from, pen).united(QRectF(to, pen)))));
        return;
    }
    const QPointF middle(pen.width() / 2, pen.height() / 2);
    if (d->now.pen.mode != Mode::Invert && pen.width() == pen.height()) {
        QPainterPath track(from + middle);
        track.lineTo(to + middle);
        QPainterPathStroker stroker;
        stroker.setWidth(pen.width());
        stroker.setCapStyle(Qt::RoundCap); // stays within the pen at both ends
        d->paint(stroker.createStroke(track), true);
        return;
    }
    // The area that a rectangular pen sweeps over.
    const bool falling = (to.x() > from.x()) == (to.y() > from.y());
    const QPointF &a = from.x() < to.x() ? from : to, &b = from.x() < to.x() ? to : from;
    const QPointF w(pen.width(), 0), t(0, pen.height());
    QPainterPath swept;
    swept.addPolygon(falling ? QPolygonF{a, a + w, b + w, b + w + t, b + t, a + t}
                             : QPolygonF{a, b, b + w, b + w + t, a + w + t, a + t});
    swept.closeSubpath();
    d->paint(swept);
}

void Canvas::frameRect(const Rect16 &r) {
    d->frame(r, [](const QRectF &s, int) { return rectPath(s); }, false);
}
void Canvas::paintRect(const Rect16 &r) {
    if (!r.isEmpty()) d->paint(rectPath(d->onDots(toQRect(r))));
}
void Canvas::fillRect(const Rect16 &r, const Pattern &pattern) {
    if (!r.isEmpty()) d->fill(rectPath(d->onDots(toQRect(r))), pattern, Mode::Copy);
}
void Canvas::eraseRect(const Rect16 &r) {
    fillRect(r, Patterns::White);
}
void Canvas::invertRect(const Rect16 &r) {
    if (!r.isEmpty()) d->fill(rectPath(toQRect(r)), Patterns::Black, Mode::Invert);
}

void Canvas::frameOval(const Rect16 &r) {
    d->frame(r, [](const QRectF &s, int) { return ovalPath(s); }, true);
}
void Canvas::paintOval(const Rect16 &r) {
    if (!r.isEmpty()) d->paint(ovalPath(toQRect(r)), true);
}
void Canvas::fillOval(const Rect16 &r, const Pattern &pattern) {
    if (!r.isEmpty()) d->fill(ovalPath(toQRect(r)), pattern, Mode::Copy, true);
}

void Canvas::frameRoundRect(const Rect16 &r, int ovalWidth, int ovalHeight) {
    const QSizeF pen = d->penSize();
    const auto shape = [&](const QRectF &s, int inset) {
        return roundPath(s, ovalWidth - inset * pen.width(), ovalHeight - inset * pen.height());
    };
    d->frame(r, shape, true);
}
void Canvas::paintRoundRect(const Rect16 &r, int ovalWidth, int ovalHeight) {
    if (!r.isEmpty()) d->paint(roundPath(toQRect(r), ovalWidth, ovalHeight), true);
}
void Canvas::fillRoundRect(const Rect16 &r, int ovalWidth, int ovalHeight, const Pattern &pattern) {
    if (!r.isEmpty()) d->fill(roundPath(toQRect(r), ovalWidth, ovalHeight), pattern, Mode::Copy, true);
}

void Canvas::frameRgn(const QRegion &region) {
    const int w = d->now.pen.size.h, h = d->now.pen.size.v;
    const QRegion inner = region & region.translated(w, 0) & region.translated(-w, 0) &
                          region.translated(0, h) & region.translated(0, -h);
    paintRgn(region - inner);
}
void Canvas::paintRgn(const QRegion &region) {
    d->paint(regionPath(region));
}
void Canvas::fillRgn(const QRegion &region, const Pattern &pattern) {
    d->fill(regionPath(region), pattern, Mode::Copy);
}
void Canvas::eraseRgn(const QRegion &region) {
    fillRgn(region, Patterns::White);
}
void Canvas::invertRgn(const QRegion &region) {
    d->fill(regionPath(region), Patterns::Black, Mode::Invert);
}

void Canvas::textStyle(const TextStyle &style) {
    d->now.text = style;
}
const TextStyle &Canvas::textStyle() const {
    return d->now.text;
}
void Canvas::textMode(Mode mode) {
    d->now.textMode = mode;
}
int Canvas::stringWidth(QStringView text) const {
    return int(std::ceil(textWidth(d->now.text, text)));
}
FontInfo Canvas::fontInfo() const {
    return toolbox::fontInfo(d->now.text);
}

// Each dot of the text is inverted wholly and once, so that the same again brings back what was there:
// letters have soft edges, and touch each other.
static void invertText(QPainter &p, const TextStyle &style, QStringView text, const QRectF &box, QPointF at) {
    const double scale = p.device()->devicePixelRatioF();
    const QTransform toDots = p.worldTransform() * QTransform::fromScale(scale, scale);
    const QRect area = toDots.mapRect(box).toAlignedRect() &
                       QRect(QPoint(), QSize(p.device()->width(), p.device()->height()));
    if (area.isEmpty()) return;
    QImage dots(area.size(), QImage::Format_ARGB32);
    dots.fill(Qt::transparent);
    {
        QPainter painter(&dots);
        painter.setTransform(toDots * QTransform::fromTranslate(-area.left(), -area.top()));
        drawPieces(painter, style, text, at, Qt::white);
    }
    for (int y = 0; y < dots.height(); ++y)
        for (QRgb &dot : std::span(reinterpret_cast<QRgb *>(dots.scanLine(y)), size_t(dots.width())))
            dot = qAlpha(dot) < 128 ? 0 : 0xFFFFFFFF;
    dots.setDevicePixelRatio(scale);
    const QTransform before = p.worldTransform();
    p.setWorldTransform({});
    p.setCompositionMode(QPainter::CompositionMode_Difference);
    p.drawImage(QPointF(area.topLeft()) / scale, dots);
    p.setCompositionMode(QPainter::CompositionMode_SourceOver);
    p.setWorldTransform(before);
}

void Canvas::drawString(QStringView text) {
    const TextStyle &style = d->now.text;
    const Point16 at = d->now.pen.at;
    const FontInfo info = fontInfo();
    const double width = textWidth(style, text);
    const QRectF box(at.h, at.v - info.ascent, width, info.ascent + info.descent);
    const Mode mode = d->now.textMode;
    if (mode == Mode::Copy) d->fill(rectPath(box), Patterns::White, Mode::Copy);

    QPainter &p = d->ready();
    const QColor ink = mode == Mode::Clear    ? toQColor(d->now.back)
                       : mode == Mode::Dimmed ? halfway(d->now.fore, d->now.back)
                                              : toQColor(d->now.fore);
    if (mode == Mode::Invert && !isPaper())
        invertText(p, style, text, box.adjusted(-info.widMax, -2, info.widMax, 2), QPointF(at.h, at.v));
    else
        drawPieces(p, style, text, QPointF(at.h, at.v), ink);
    d->report(box.adjusted(-info.widMax, -2, info.widMax, 2)); // slanted letters lean out of their box
    move(int(std::lround(width)), 0);
}

void Canvas::drawStringIn(const Rect16 &rect, std::string_view text, int alignment, int ascent,
                          int rotation) {
    Saver saver(*this);
    addClip(toQRect(rect));
    turn(rotation, rect);
    const int length = rotation % 1800 == 0 ? rect.width() : rect.height();
    const int free = length - stringWidth(text);
    moveTo(rect.left + (alignment == 1 ? free / 2 : alignment == -1 ? free : 0), rect.top + ascent);
    drawString(text);
}

// Or lets the light parts of a picture through, on paper too, where dots cannot be combined.
static QImage withoutWhite(const QImage &image) {
    QImage result = image.convertToFormat(QImage::Format_ARGB32);
    for (int y = 0; y < result.height(); ++y) {
        auto *row = reinterpret_cast<QRgb *>(result.scanLine(y));
        for (int x = 0; x < result.width(); ++x)
            if ((row[x] & 0xFFFFFF) == 0xFFFFFF) row[x] = 0;
    }
    return result;
}

void Canvas::drawImage(const QImage &image, const Rect16 &to, Mode mode) {
    if (image.isNull() || to.isEmpty()) return;
    QPainter &p = d->ready();
    p.setRenderHint(QPainter::SmoothPixmapTransform);
    p.setRenderHint(QPainter::LosslessImageRendering,
                    image.hasAlphaChannel()); // drawings; photographs are smaller without
    if (mode == Mode::Invert && !isPaper()) p.setCompositionMode(QPainter::CompositionMode_Difference);
    p.drawImage(QRectF(toQRect(to)), mode == Mode::Or ? withoutWhite(image) : image);
    p.setCompositionMode(QPainter::CompositionMode_SourceOver);
    p.setRenderHint(QPainter::SmoothPixmapTransform, false);
    d->report(toQRect(to));
}

QImage Canvas::copyBits(const Rect16 &from) const {
    const double scale = image().devicePixelRatio();
    const QRect r = d->toCanvas().mapRect(toQRect(from));
    QImage bits = d->image.copy(QRectF(QPointF(r.topLeft()) * scale, QSizeF(r.size()) * scale).toRect());
    bits.setDevicePixelRatio(scale);
    return bits;
}

QRegion Canvas::scrollRect(const Rect16 &r, int dh, int dv) {
    const QRect area = toQRect(r) & toQRect(bounds());
    if (d->paper || area.isEmpty() || (dh == 0 && dv == 0)) return {};
    // Only whole dots can be moved: rounding would add up from one step to the next.
    const QPointF dots = QPointF(dh, dv) * image().devicePixelRatio();
    if (dots != dots.toPoint()) {
        const QRegion all = clip() & area;
        validRgn(all);
        eraseRgn(all);
        return all;
    }
    const QImage bits = copyBits(toRect16(area));
    {
        Saver saver(*this);
        addClip(area);
        QPainter &p = d->ready();
        // Copied dot by dot, whatever way the canvas is turned.
        const QRect to = d->toCanvas().mapRect(area.translated(dh, dv));
        p.setTransform(QTransform());
        p.drawImage(to.topLeft(), bits);
        d->stale = true;
    }
    const QRegion drawn = clip() & area, moved = (invalid() & area).translated(dh, dv) & drawn;
    validRgn(drawn);
    if (!moved.isEmpty()) invalRgn(moved);

    const QRegion uncovered = QRegion(area) - area.translated(dh, dv);
    eraseRgn(uncovered);
    d->report(area);
    return uncovered & clip();
}

void Canvas::invalRect(const Rect16 &r) {
    invalRgn(toQRect(r));
}

void Canvas::invalRgn(const QRegion &region) {
    if (d->paper) return;
    d->invalid += mapRegion(d->toCanvas(), region) & QRect(QPoint(0, 0), d->size());
    if (invalidated && !d->invalid.isEmpty()) invalidated();
}

void Canvas::validRect(const Rect16 &r) {
    validRgn(toQRect(r));
}
void Canvas::validRgn(const QRegion &region) {
    d->invalid -= mapRegion(d->toCanvas(), region);
}
QRegion Canvas::invalid() const {
    return mapRegion(d->toCanvas().inverted(), d->invalid);
}

QPainter &Canvas::painter() {
    d->report(toQRect(bounds()));
    d->stale = true; // the caller may leave any setting behind
    QPainter &p = d->ready();
    d->stale = true;
    return p;
}

} // namespace toolbox
