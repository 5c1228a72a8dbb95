// Where things are: rows of portals, repetitions of fields, and all of it on a canvas.
#include "runtime/layouts/painter.h"

#include <algorithm>
#include <cmath>

namespace layouts {
namespace {

int16_t cut(int64_t value) {
    return int16_t(std::clamp<int64_t>(value, -32768, 32767));
}

bool isTurned(const LayoutObject &object) { // by a quarter
    return object.kind <= LayoutObject::Graphic && object.rotation % 1800 != 0 && object.rotation % 900 == 0;
}

// Texts keep away from lines and edges at their sides.
int paddingOf(const LayoutObject &object, const FieldFormat &format) {
    const bool edged = format.borders & (LeftLine | RightLine) || format.box.fillPattern > 1;
    return edged && object.dataType != ContainerType && object.displayStyle != PopupMenu ? 3 : 0;
}

} // namespace

int toUnits(int points, double zoom) {
    return int(std::lround(points * zoom));
}

// Each side for itself, so that neighbours stay neighbours at every zoom.
Rect16 toUnits(const Rect16 &rect, const DrawSettings &settings) {
    const auto h = [&](int x) { return cut(int64_t(settings.at.h) + toUnits(x, settings.zoom)); };
    const auto v = [&](int y) { return cut(int64_t(settings.at.v) + toUnits(y, settings.zoom)); };
    Rect16 result{h(rect.left), v(rect.top), h(rect.right), v(rect.bottom)};
    if (rect.right > rect.left && result.right == result.left && result.right < 32767) ++result.right;
    if (rect.bottom > rect.top && result.bottom == result.top && result.bottom < 32767) ++result.bottom;
    return result;
}

Place toPoints(Point16 point, const DrawSettings &settings) {
    const double zoom = settings.zoom > 0 ? settings.zoom : 1;
    return {int(std::floor((point.h - settings.at.h) / zoom)),
            int(std::floor((point.v - settings.at.v) / zoom))};
}

int shownRepetitions(const LayoutObject &object) {
    return std::max(1, std::abs(int(object.repetitions)));
}

PortalRows portalRows(const Layout &layout, int portal) {
    return rowsOf(layout.objects[size_t(portal)], layout.objects[size_t(portal)].data.portal);
}

PortalRows rowsOf(const LayoutObject &object, const PortalFormat &format) {
    const int pen = std::max(1, std::abs(int(format.rows.penWidth)));
    const Rect16 inside = insetRect(object.rect, pen, pen);
    PortalRows rows;
    // A damaged count would give rows without a height.
    rows.count = std::clamp<int>(object.portalRows, 1, std::max(1, inside.height() / (pen + 1)));
    const int height = std::max(1, (inside.height() - pen * (rows.count - 1)) / rows.count);
    rows.step = height + pen;
    rows.first = inside;
    rows.first.bottom = int16_t(inside.top + height);
    if (object.portalFlags & Scrolls && inside.width() > ScrollBarWidth) {
        rows.first.right = int16_t(inside.right - (ScrollBarWidth - 1));
        rows.scrollBar = {rows.first.right, object.rect.top, object.rect.right,
                          cut(inside.top + rows.step * rows.count)};
    }
    return rows;
}

Rect16 repetitionRect(const Layout &layout, int index, int repetition, bool whole) {
    return repetitionBox(layout.objects[size_t(index)], layout.objects[size_t(index)].data.field, repetition,
                         whole);
}

Rect16 repetitionBox(const LayoutObject &object, const FieldFormat &format, int repetition, bool whole) {
    const int count = shownRepetitions(object);
    if (whole && count == 1) return object.rect;

    // The object as it stands upright; a turn then moves what is asked for.
    const Rect16 upright = isTurned(object) ? RotateRectQuarter(object.rect, object.rotation) : object.rect;
    const int pen = std::abs(int(format.box.penWidth));
    const auto side = [&](Border border) {
        return object.displayStyle == PopupMenu ? 0 : format.borders & border ? std::max(1, pen) : 1;
    };
    Rect16 box{cut(upright.left + side(LeftLine)), cut(upright.top + side(TopLine)),
               cut(upright.right - side(RightLine)), cut(upright.bottom - side(BottomLine))};
    if (object.displayStyle == ScrollingBox && count == 1) box.right = cut(box.right - (ScrollBarWidth - 1));
    const int padding = paddingOf(object, format);

    const int gap = format.borders & BetweenRepetitions ? std::max(1, pen) : 1;
    const bool across = object.repetitions < 0;
    const int length = ((across ? box.width() : box.height()) - gap * (count - 1)) / count;
    const int from = (repetition - 1) * (length + gap);
    if (across)
        box = {cut(box.left + from), box.top, cut(box.left + from + length), box.bottom};
    else
        box = {box.left, cut(box.top + from), box.right, cut(box.top + from + length)};
    if (!whole && box.width() > 4 * padding) box = insetRect(box, padding, 0);
    if (whole && across)
        box = {repetition == 1 ? upright.left : cut(box.left - gap), upright.top,
               repetition == count ? upright.right : cut(box.right + gap), upright.bottom};
    else if (whole)
        box = {upright.left, repetition == 1 ? upright.top : cut(box.top - gap), upright.right,
               repetition == count ? upright.bottom : cut(box.bottom + gap)};
    return TurnRect(offsetRect(box, object.rect.left - upright.left, object.rect.top - upright.top),
                    object.rotation, object.rect);
}

Rect16 fieldRect(const Layout &layout, int object, int row, int repetition, const DrawSettings &settings) {
    Rect16 rect = repetitionRect(layout, object, repetition);
    const int portal = layout.objects[size_t(object)].portal;
    if (portal < 0) return toUnits(rect, settings);
    const int first = settings.firstRow ? settings.firstRow(portal) : 1;
    DrawSettings moved = settings;
    moved.at.v += toUnits((row - first) * portalRows(layout, portal).step, settings.zoom);
    return toUnits(rect, moved);
}

Thumb thumbIn(const Rect16 &scrollBar, int seen, int all, int before, double zoom) {
    if (seen >= all) return {};
    const int gap = std::max(1, toUnits(3, zoom)), length = scrollBar.height() - 2 * gap,
              width = scrollBar.width() - 2 * gap;
    const int height =
        std::clamp(int(int64_t(length) * seen / all), std::min(2 * width, length), std::max(1, length));
    const int travel = length - height, most = all - seen;
    const int top = scrollBar.top + gap + int(int64_t(travel) * std::min(before, most) / most);
    return {{cut(scrollBar.left + gap), cut(top), cut(scrollBar.right - gap), cut(top + height)}, travel};
}

} // namespace layouts
