#include "runtime/design/drawcontent.h"

#include <cmath>

namespace design {
namespace {

bool inOval(const Rect16 &r, Point16 p) {
    if (r.isEmpty()) return false;
    const double h = (2 * (p.h + .5) - r.left - r.right) / r.width(),
                 v = (2 * (p.v + .5) - r.top - r.bottom) / r.height();
    return h * h + v * v <= 1;
}

// From left to right, in the middle of the stroke.
std::pair<Point16, Point16> endsOf(const LayoutObject &line, const DrawSettings &settings) {
    const Rect16 stroke = toUnits(strokeOf(line), settings);
    const bool falls = line.kind == LayoutObject::FallingLine;
    return {{stroke.left, falls ? stroke.top : stroke.bottom},
            {stroke.right, falls ? stroke.bottom : stroke.top}};
}

double distance(Point16 p, Point16 a, Point16 b) {
    const double dh = b.h - a.h, dv = b.v - a.v, length = dh * dh + dv * dv;
    const double along = length == 0 ? 0 : std::clamp(((p.h - a.h) * dh + (p.v - a.v) * dv) / length, 0., 1.);
    return std::hypot(p.h - a.h - along * dh, p.v - a.v - along * dv);
}

} // namespace

Rect16 frameOf(const Layout &layout, int index) {
    const LaidObject &object = layout.objects[size_t(index)];
    if (object.kind == LayoutObject::Field && shownRepetitions(object) > 1)
        return repetitionRect(layout, index, 1, true);
    if (object.kind != LayoutObject::Portal || object.portalRows < 2) return object.rect;
    const PortalRows rows = portalRows(layout, index);
    return {object.rect.left, object.rect.top, object.rect.right, int16_t(object.rect.top + rows.step)};
}

std::vector<HandlePlace> handlesOf(const Layout &layout, int index, const DrawSettings &settings) {
    const LaidObject &object = layout.objects[size_t(index)];
    if (isLine(object)) {
        const auto &[left, right] = endsOf(object, settings);
        const bool falls = object.kind == LayoutObject::FallingLine;
        return {{left, false, !falls}, {right, true, falls}};
    }
    const Rect16 r = toUnits(frameOf(layout, index), settings);
    return {{{r.left, r.top}, false, false},
            {{r.right, r.top}, true, false},
            {{r.left, r.bottom}, false, true},
            {{r.right, r.bottom}, true, true}};
}

bool isOn(const Layout &layout, int index, Point16 at, const DrawSettings &settings, bool exactly) {
    constexpr int Half = HandleSize / 2;
    const LaidObject &object = layout.objects[size_t(index)];
    const int pen = toUnits(std::abs(int(object.attributes.penWidth)), settings.zoom);
    if (isLine(object)) {
        const auto &[from, to] = endsOf(object, settings);
        return distance(at, from, to) <= (2 + std::max(1, pen) + (exactly ? 0 : HandleSize)) / 2.;
    }
    const Rect16 rect = toUnits(object.rect, settings),
                 around = exactly ? rect : insetRect(rect, -Half, -Half);
    if (!around.contains(at)) return false;
    const int edge = HandleSize + pen;
    switch (object.kind) {
    case LayoutObject::Rectangle:
    case LayoutObject::RoundedRectangle:
        return exactly || object.attributes.fillPattern > 1 || !insetRect(around, edge, edge).contains(at);
    case LayoutObject::Oval:
        return inOval(around, at) &&
               (exactly || object.attributes.fillPattern > 1 || !inOval(insetRect(around, edge, edge), at));
    case LayoutObject::Portal:
        return exactly || object.data.portal.rows.fillPattern > 1 ||
               !insetRect(toUnits(portalRows(layout, index).first, settings), Half, Half).contains(at);
    case LayoutObject::GroupBegin:
    case LayoutObject::GroupEnd:
    case LayoutObject::Inert:
        return false;
    default:
        return true;
    }
}

// The frontmost one that is hit exactly, else the frontmost one nearby.
std::optional<Block> DrawContent::blockAt(Point16 at) const {
    std::optional<Block> nearby;
    const DrawSettings settings = drawing();
    const std::vector<Block> blocks = blocksOf(layout());
    for (auto block = blocks.rbegin(); block != blocks.rend(); ++block)
        for (int i = block->last; i >= block->first; --i) {
            if (!isOn(layout(), i, at, settings, false)) continue;
            if (isOn(layout(), i, at, settings, true)) return *block;
            if (!nearby) nearby = *block;
        }
    return nearby;
}

DrawContent::Grip DrawContent::gripAt(Point16 at) const {
    constexpr int Reach = HandleSize / 2 + 1;
    const DrawSettings settings = drawing();
    const std::vector<Block> blocks = selectedBlocks(layout(), m_editor.selection());
    for (auto block = blocks.rbegin(); block != blocks.rend(); ++block) {
        if (isLocked(layout(), *block)) continue;
        // A small object's handles cover it: from its middle it is moved.
        const Rect16 rect = toUnits(frameOf(layout(), block->last), settings);
        if (!isLine(layout().objects[size_t(block->last)]) &&
            insetRect(rect, rect.width() / 4, rect.height() / 4).contains(at))
            continue;
        for (const HandlePlace &handle : handlesOf(layout(), block->last, settings))
            if (std::abs(at.h - handle.at.h) <= Reach && std::abs(at.v - handle.at.v) <= Reach)
                return {block->last, handle};
    }
    return {};
}

int DrawContent::boundaryAt(Point16 at) const {
    for (int i = int(layout().parts.size()) - 1; i >= 0; --i) {
        const LayoutPart &part = layout().parts[size_t(i)];
        const int bottom = toUnits({0, 0, 1, int16_t(part.top + part.height)}, drawing()).bottom;
        if (at.v >= bottom - 3 && at.v <= bottom + 1) return i;
    }
    return -1;
}

int DrawContent::labelAt(Point16 at) const {
    for (int i = int(layout().parts.size()) - 1; i >= 0; --i)
        if (labelOf(i).contains(at)) return i;
    return -1;
}

DrawContent::GuideLine DrawContent::guideAt(Point16 at) const {
    if (!(m_view.flags & ShowsGuides)) return GuideLine::None;
    const Rect16 lines =
        toUnits({m_view.guides.h, m_view.guides.v, m_view.guides.h, m_view.guides.v}, drawing());
    if (std::abs(at.h - lines.left) <= 1) return GuideLine::Upright;
    return std::abs(at.v - lines.top) <= 1 ? GuideLine::Level : GuideLine::None;
}

void DrawContent::followPointer(Point16 at) {
    QWidget &canvas = *m_window.window().widget();
    const auto shape = [&] {
        if (!area().contains(at)) return Qt::ArrowCursor;
        if (m_text && insetRect(m_text->QTEGetViewRect(), -5, -5).contains(at)) return Qt::IBeamCursor;
        if (m_tabs) return Qt::PointingHandCursor;
        if (m_editor.tool != Tool::Arrow)
            return m_editor.tool == Tool::Text ? Qt::IBeamCursor : Qt::CrossCursor;
        if (labelAt(at) >= 0) return Qt::ArrowCursor;
        if (const Grip grip = gripAt(at); grip.object >= 0)
            return grip.handle.right == grip.handle.bottom ? Qt::SizeFDiagCursor : Qt::SizeBDiagCursor;
        if (const GuideLine line = guideAt(at); line != GuideLine::None)
            return line == GuideLine::Upright ? Qt::SplitHCursor : Qt::SplitVCursor;
        return !blockAt(at) && boundaryAt(at) >= 0 ? Qt::SizeVerCursor : Qt::ArrowCursor;
    };
    canvas.setCursor(shape());
    m_pointer = at;
    if (m_view.flags & ShowsRulers) drawRulers(m_window.window().port());
}

} // namespace design
