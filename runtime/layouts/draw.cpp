// Parts, lines, shapes and pictures; which object is drawn where.
#include "platform/toolbox/colours.h"
#include "runtime/layouts/painter.h"

#include <QPainter>
#include <algorithm>
#include <bit>
#include <cmath>

namespace layouts {
namespace {

constexpr int FirstLinePattern = 13; // before it come patterns of single dots, from dark to light
constexpr int WidestPart = 8000;

Colour mix(Colour a, Colour b, double share) {
    Colour mixed = 0;
    for (int shift = 0; shift < 24; shift += 8) {
        const double x = a >> shift & 255, y = b >> shift & 255;
        mixed |= Colour(std::lround(x * share + y * (1 - share))) << shift;
    }
    return mixed;
}

// What a pattern comes to from afar.
Colour tintOf(int pattern, Colour colour) {
    int set = 0;
    for (const uint8_t row : GetIndPattern(128, pattern))
        set += std::popcount(row);
    return mix(colour, White, set / 64.0);
}

int corner(const Rect16 &rect, double zoom) {
    return toUnits(std::min(rect.width(), rect.height()) < toUnits(36, zoom) ? 10 : 16, zoom);
}

bool turned(const LayoutObject &object) {
    return object.kind <= LayoutObject::Graphic && object.rotation % 3600 != 0 && object.rotation % 900 == 0;
}

} // namespace

Ink inkOf(int pattern, Colour colour) {
    if (pattern >= FirstLinePattern) return {GetIndPattern(128, pattern), colour};
    return {Patterns::Black, tintOf(pattern, colour)};
}

void fillGround(Canvas &canvas, const LayoutPart &part, const Rect16 &rect) {
    if (part.fillPattern <= 1 || part.fillColour == White) return;
    const Ink ink = inkOf(part.fillPattern, part.fillColour);
    SetDrawColor(canvas, ink.colour, part.fillPattern);
    canvas.fillRect(rect, ink.pattern);
}

int Painter::penWidth(int points) const {
    return points == 0 ? 0 : std::max(1, toUnits(std::abs(points), m_settings.zoom));
}

bool Painter::setPen(int pattern, int width, Colour colour) {
    if (pattern <= 1 || width == 0) return false;
    const Ink ink = inkOf(pattern, colour);
    SetDrawColor(m_canvas, ink.colour, pattern);
    const int size = width < 0 ? 1 : penWidth(width);
    m_canvas.setPen(squarePen(size, ink.pattern, width < 0));
    return true;
}

// ---- Parts

CatalogKey breakFieldIn(const LayoutPart &part, const CatalogKey &summary) {
    if (!part.breakField.empty()) return SplitCatalogKey(part.breakField);
    return part.kind == Body ? CatalogKey() : summary;
}

void Painter::part(int index, Source &source) {
    const LayoutPart &part = m_layout.parts[size_t(index)];
    Saver saver(m_canvas);
    m_settings.at.v -= slice ? slice->top : 0;
    m_top = m_settings.at.v;
    if (slice) { // objects may hang below the part's end
        const int below = slice->to < closed->height ? 0 : WidestPart;
        m_canvas.addClip(QRect(-WidestPart, m_top + slice->top, 3 * WidestPart, slice->height() + below));
    }
    m_seen = seen();
    fillGround(m_canvas, part, units({0, 0, WidestPart, int16_t(closed ? closed->height : part.height)}));
    m_part = &part;
    m_settings.at.v -= toUnits(part.top, m_settings.zoom);
    for (const int object : m_layout.derived.ofPart[size_t(index)])
        this->object(object, &source, source, -1);
}

// ---- Objects

void Painter::object(int index, Source *source, Source &base, int portal) {
    const LayoutObject &stored = m_layout.objects[size_t(index)];
    if (stored.kind == LayoutObject::GroupBegin || stored.kind == LayoutObject::GroupEnd) return;
    if (m_settings.printing && stored.options & NotPrinted) return;
    if (measure && measure->slidingOnly && portal < 0 && !(stored.options & (SlidesUp | SlidesLeft))) return;
    const Bytes *relationship = portal < 0 ? nullptr : &m_layout.objects[size_t(portal)].relationship;
    Object o{index, stored, m_layout.objects[size_t(index)].data, source, &base, relationship};
    if (closed && portal < 0 && !move(o)) return;
    const Rect16 rect = units(o.object.rect);
    const int around = penWidth(2); // lines may be one unit wide where their rectangle has none
    const bool merges = stored.kind == LayoutObject::TextObject && stored.textFlags & Merges;
    const int beside = merges ? WidestPart : around; // long values go on there
    if (!m_seen.intersects(toQRect(rect).adjusted(-beside, -around, beside, around))) return;
    if (!turned(stored)) return content(o);

    if (!isHere(rect)) return;
    Saver saver(m_canvas);
    const QRect before = m_seen;
    const bool inOne = std::exchange(m_inOne, true);
    m_canvas.turn(stored.rotation, rect);
    m_seen = seen();
    o.object.rotation = 0;
    if (stored.rotation % 1800 != 0) {
        const Rect16 turned = o.object.rect;
        o.object.rect.right = int16_t(turned.left + turned.height());
        o.object.rect.bottom = int16_t(turned.top + turned.width());
    }
    content(o);
    m_seen = before;
    m_inOne = inOne;
}

void Painter::content(const Object &o) {
    switch (o.object.kind) {
    case LayoutObject::Field:
        return field(o);
    case LayoutObject::TextObject:
        return text(o);
    case LayoutObject::Graphic:
        return graphic(o);
    case LayoutObject::RisingLine:
    case LayoutObject::FallingLine:
        return line(o);
    case LayoutObject::Rectangle:
    case LayoutObject::RoundedRectangle:
    case LayoutObject::Oval:
        return shape(o.object, units(o.object.rect), o.object.kind, o.object.attributes);
    case LayoutObject::Portal:
        return portal(o);
    default:
        break;
    }
}

void Painter::line(const Object &o) {
    const GraphicAttributes &look = o.object.attributes;
    if (!setPen(look.penPattern, look.penWidth, look.penColour)) return;
    const int pen = m_canvas.pen().size.h;
    Rect16 r = units(o.object.rect);
    r.right = int16_t(std::max(r.left + pen, int(r.right)) - pen);
    r.bottom = int16_t(std::max(r.top + pen, int(r.bottom)) - pen);
    const bool rising = o.object.kind == LayoutObject::RisingLine;
    m_canvas.moveTo(rising ? r.right : r.left, r.top);
    m_canvas.lineTo(rising ? r.left : r.right, r.bottom);
}

// A light edge at the top left and a dark one at the bottom right.
static void shadedEdge(Canvas &canvas, Rect16 rect, int pen, int width, const auto &frame) {
    const Colour fill = canvas.foreColor();
    const Rect16 inside = insetRect(rect, pen, pen);
    if (inside.isEmpty()) return;
    canvas.setPen(squarePen(width));
    const Point16 first = inside.topLeft(), last{inside.right, inside.bottom};
    for (const bool light : {true, false}) {
        Saver saver(canvas);
        canvas.addClip(light ? LineBand(first, last) : LineBand(last, first));
        canvas.foreColor(light ? LightenColour(fill, 0x33) : DarkenColour(fill, 0x33));
        frame(inside);
    }
}

void Painter::shape(const LayoutObject &object, const Rect16 &rect, int kind, const GraphicAttributes &look) {
    const int round = corner(rect, m_settings.zoom);
    const auto frame = [&](const Rect16 &r) {
        if (kind == LayoutObject::Oval)
            m_canvas.frameOval(r);
        else if (kind == LayoutObject::RoundedRectangle)
            m_canvas.frameRoundRect(r, round, round);
        else
            m_canvas.frameRect(r);
    };
    if (look.fillPattern > 1) {
        const Ink ink = inkOf(look.fillPattern, look.fillColour);
        SetDrawColor(m_canvas, ink.colour, look.fillPattern);
        if (kind == LayoutObject::Oval)
            m_canvas.fillOval(rect, ink.pattern);
        else if (kind == LayoutObject::RoundedRectangle)
            m_canvas.fillRoundRect(rect, round, round, ink.pattern);
        else
            m_canvas.fillRect(rect, ink.pattern);
        const int pen = look.penPattern > 1 ? penWidth(look.penWidth) : 0;
        if (look.style && object.kind != LayoutObject::TextObject)
            shadedEdge(m_canvas, rect, pen, std::max(1, pen), frame);
    }
    if (setPen(look.penPattern, look.penWidth, look.penColour)) frame(rect);
}

void Painter::graphic(const Object &o) {
    const GraphicAttributes &look = o.object.attributes;
    Rect16 frame = units(o.object.rect);
    shape(o.object, frame, LayoutObject::Rectangle, look);
    if (look.penPattern > 1) frame = insetRect(frame, penWidth(look.penWidth), penWidth(look.penWidth));
    Document *document = o.base->document();
    const int clears = look.fillPattern > 1 ? 0 : ClearWhite;
    if (document)
        drawPicture(*document, ItemStore::LayoutGraphics, o.object.dataKey, frame,
                    uint16_t(o.object.pictureFormat & ~clears));
}

// ---- Portals

void Painter::portal(const Object &o) {
    const PortalFormat &format = o.data.portal;
    const Rect16 &stored = m_layout.objects[size_t(o.index)].rect; // where its fields count from
    LayoutObject shown = m_layout.objects[size_t(o.index)];
    if (m_settings.printing) shown.portalFlags &= uint16_t(~Scrolls); // nobody scrolls paper
    PortalRows rows = rowsOf(shown, format);
    // Closed up, it has fewer rows, as high as before.
    rows.count = std::min(rows.count, std::max<int>(1, o.object.portalRows));
    rows.first = offsetRect(rows.first, o.object.rect.left - stored.left, o.object.rect.top - stored.top);
    const int first = m_settings.firstRow ? std::max(1, m_settings.firstRow(o.index)) : 1;
    const int pen = std::max(1, std::abs(int(format.rows.penWidth)));
    Rect16 around = o.object.rect;
    around.bottom =
        int16_t(rows.first.bottom + (rows.count - 1) * rows.step + pen); // what the rows leave over
    const Rect16 frame = units(around);

    for (int i = 0; i < rows.count; ++i) {
        const bool other = o.object.portalFlags & Alternates && (first + i) % 2 == 0;
        const int pattern = other ? format.alternatePattern : format.rows.fillPattern;
        if (pattern <= 1) continue;
        const Ink ink = inkOf(pattern, other ? format.alternateColour : format.rows.fillColour);
        SetDrawColor(m_canvas, ink.colour, pattern);
        m_canvas.fillRect(sectRect(units(offsetRect(rows.first, 0, i * rows.step)), frame), ink.pattern);
    }
    if (setPen(format.rows.penPattern, format.rows.penWidth, format.rows.penColour)) {
        for (int i = 1; i < rows.count; ++i) {
            const int v = units(offsetRect(rows.first, 0, i * rows.step)).top - m_canvas.pen().size.v;
            m_canvas.paintRect(
                {frame.left, int16_t(v), units(rows.first).right, int16_t(v + m_canvas.pen().size.v)});
        }
    }

    const int records = o.source ? o.source->rows(o.object.relationship) : 0;
    // Below the last row there may be an empty one to type into. A request has one row, for its criteria.
    const bool finding = m_settings.findMode, more = finding || (m_settings.outlines && o.source &&
                                                                 o.source->makesRows(o.object.relationship));
    const int last = finding ? 1 : records + more;
    const Place corner = m_settings.at;
    const QRect seen = m_seen;
    const bool inOne = m_inOne;
    for (int i = 0; i < rows.count && first + i <= last; ++i) {
        const Rect16 area = units(offsetRect(rows.first, 0, i * rows.step));
        if (!seen.intersects(toQRect(area)) || !isHere(area)) continue;
        m_inOne = true;
        const bool isEmpty = finding || first + i > records;
        const std::unique_ptr<Source> row =
            isEmpty ? nullptr : o.source->row(o.object.relationship, first + i);
        if (!row && !isEmpty) break;
        Saver saver(m_canvas);
        m_canvas.addClip(toQRect(area));
        m_seen = seen & toQRect(area);
        m_settings.at.h = corner.h + toUnits(o.object.rect.left - stored.left, m_settings.zoom);
        m_settings.at.v = corner.v + toUnits(o.object.rect.top - stored.top + i * rows.step, m_settings.zoom);
        for (const int member : m_layout.derived.ofPortal[size_t(o.index)])
            object(member, finding ? o.source : row.get(), *o.base, finding ? -1 : o.index);
        m_settings.at = corner;
        m_inOne = inOne;
    }
    m_seen = seen;

    if (!rows.scrollBar.isEmpty()) scrollBar(units(rows.scrollBar), format.rows, rows.count, last, first - 1);
    if (setPen(format.rows.penPattern, format.rows.penWidth, format.rows.penColour))
        m_canvas.frameRect(frame);
}

void Painter::scrollBar(const Rect16 &strip, const GraphicAttributes &look, int seen, int all, int before) {
    Saver saver(m_canvas);
    const Colour fill = look.fillPattern > 1 ? tintOf(look.fillPattern, look.fillColour) : White,
                 ground = fill == White ? Colour(0xF7F5F4) : LightenColour(fill, 12);
    m_canvas.penNormal();
    m_canvas.foreColor(ground);
    m_canvas.paintRect(strip);
    m_canvas.foreColor(DarkenColour(ground, 28));
    m_canvas.paintRect({strip.left, strip.top, int16_t(strip.left + penWidth(1)), strip.bottom});
    const Rect16 thumb = thumbIn(strip, seen, all, before, m_settings.zoom).rect;
    if (thumb.isEmpty()) return;
    m_canvas.foreColor(DarkenColour(ground, 90));
    m_canvas.paintRoundRect(thumb, thumb.width(), thumb.width());
}

// ---- Whole records

void drawPart(Canvas &canvas, const Layout &layout, int part, Source &source, const DrawSettings &settings) {
    if (part >= 0 && part < int(layout.parts.size())) Painter(canvas, layout, settings).part(part, source);
}

void drawRecord(Canvas &canvas, const Layout &layout, Source &source, const DrawSettings &settings) {
    for (size_t i = 0; i < layout.parts.size(); ++i) {
        DrawSettings at = settings;
        at.at.v += toUnits(layout.parts[i].top, settings.zoom);
        drawPart(canvas, layout, int(i), source, at);
    }
}

void drawPart(Canvas &canvas, const Layout &layout, int part, const RecordCursor &cursor,
              const DrawSettings &settings) {
    drawPart(canvas, layout, part, *recordSource(cursor, !settings.printing), settings);
}

void drawRecord(Canvas &canvas, const Layout &layout, const RecordCursor &cursor,
                const DrawSettings &settings) {
    drawRecord(canvas, layout, *recordSource(cursor, !settings.printing), settings);
}

} // namespace layouts
