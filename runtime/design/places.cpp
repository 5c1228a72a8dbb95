#include "runtime/design/editing.h"

#include <algorithm>
#include <cmath>

namespace design {

Point16 onLayout(Place place) {
    return {int16_t(std::clamp(place.h, 0, WidestLayout)), int16_t(std::clamp(place.v, 0, HighestLayout))};
}

Rect16 rectOf(Point16 a, Point16 b) {
    return {std::min(a.h, b.h), std::min(a.v, b.v), std::max(a.h, b.h), std::max(a.v, b.v)};
}

Point16 straightened(Point16 from, Point16 to, bool orLevel) {
    const int h = to.h - from.h, v = to.v - from.v, major = std::max(std::abs(h), std::abs(v)),
              minor = std::min(std::abs(h), std::abs(v));
    const bool across = std::abs(h) >= std::abs(v);
    if (orLevel && minor < major / 2) return across ? Point16{to.h, from.v} : Point16{from.h, to.v};
    return {int16_t(from.h + (h < 0 ? -major : major)), int16_t(from.v + (v < 0 ? -major : major))};
}

// ---- Lines. Half of the pen lies on each side of the stroke.

bool isLine(const LayoutObject &object) {
    return object.kind == LayoutObject::RisingLine || object.kind == LayoutObject::FallingLine;
}

Rect16 strokeOf(const LayoutObject &line) {
    const int pen = std::max(1, std::abs(int(line.attributes.penWidth)));
    const Rect16 &r = line.rect;
    return {int16_t(r.left + pen / 2), int16_t(r.top + pen / 2), int16_t(r.right - (pen - pen / 2)),
            int16_t(r.bottom - (pen - pen / 2))};
}

LineShape lineBetween(Point16 a, Point16 b, int penWidth) {
    const int pen = std::max(1, std::abs(penWidth));
    Rect16 rect = rectOf(a, b);
    rect = {int16_t(rect.left - pen / 2), int16_t(rect.top - pen / 2), int16_t(rect.right + pen - pen / 2),
            int16_t(rect.bottom + pen - pen / 2)};
    const bool falls = (a.h <= b.h) == (a.v <= b.v) || a.h == b.h || a.v == b.v;
    return {rect, falls ? LayoutObject::FallingLine : LayoutObject::RisingLine};
}

// ---- Sizes

GraphicAttributes &boxOf(LaidObject &object) {
    if (object.kind == LayoutObject::Field) return object.data.field.box;
    return object.kind == LayoutObject::Portal ? object.data.portal.rows : object.attributes;
}

// Out of the layout or of its part it does not grow: then all of it moves.
static void followFrame(Layout &layout, int index, int by) {
    Rect16 &rect = layout.objects[size_t(index)].rect;
    const int part = partAt(layout, rect.top), above = part < 0 ? 0 : layout.parts[size_t(part)].top;
    const int dh = std::max(0, by - rect.left), dv = std::max(0, by - (rect.top - above));
    const int rows = std::max<int>(1, layout.objects[size_t(index)].portalRows);
    rect = {int16_t(rect.left - by), int16_t(rect.top - by), int16_t(rect.right + by),
            int16_t(std::min(rect.bottom + by * rows, HighestLayout))};
    for (int i = 0; i < int(layout.objects.size()); ++i)
        if (i == index || layout.objects[size_t(i)].portal == index) moveBlock(layout, {i, i}, dh, dv);
}

static int repetitionLength(const LaidObject &object) {
    Layout alone;
    alone.objects.push_back(object);
    const Rect16 first = repetitionRect(alone, 0, 1);
    return (object.repetitions < 0) != (object.rotation % 1800 != 0) ? first.width() : first.height();
}

void followLine(Layout &layout, int index, const LaidObject &before) {
    LaidObject &object = layout.objects[size_t(index)];
    LaidObject former = before;
    const int was = std::max(1, std::abs(int(boxOf(former).penWidth))),
              is = std::max(1, std::abs(int(boxOf(object).penWidth)));
    if (isLine(object) && was != is) {
        const Rect16 stroke = strokeOf(before);
        object.rect = lineBetween(stroke.topLeft(), {stroke.right, stroke.bottom}, is).rect;
    } else if (object.kind == LayoutObject::Portal && was != is) {
        followFrame(layout, index, is - was);
    } else if (object.kind == LayoutObject::Field && object.repetitions == before.repetitions &&
               shownRepetitions(object) > 1 && object.rect == before.rect) {
        const int by = (repetitionLength(before) - repetitionLength(object)) * shownRepetitions(object);
        const bool across = (object.repetitions < 0) != (object.rotation % 1800 != 0);
        int16_t &side = across ? object.rect.right : object.rect.bottom;
        side = int16_t(std::min(side + by, across ? WidestLayout : HighestLayout));
    }
}

int roomForLines(const LaidObject &field) {
    const int room = field.rotation % 1800 == 0 ? field.rect.height() : field.rect.width();
    return field.repetitions > 1 ? room / shownRepetitions(field) : room;
}

void showRepetitions(LaidObject &object, int count, bool across) {
    const int before = shownRepetitions(object);
    Rect16 &rect = object.rect;
    const bool turned = object.rotation % 1800 != 0; // then they stand the other way
    const auto isAcross = [turned](bool across) { return across != turned; };
    int width = rect.width(), height = rect.height();
    (isAcross(object.repetitions < 0) ? width : height) /= before;
    int &side = isAcross(across) ? width : height;
    count = std::clamp(isAcross(across) ? (WidestLayout - rect.left) / std::max(1, side)
                                        : (HighestLayout - rect.top) / std::max(1, side),
                       1, count);
    side *= count;
    object.repetitions = int16_t(across ? -count : count);
    rect.right = int16_t(rect.left + width);
    rect.bottom = int16_t(rect.top + height);
}

Point16 leastSize(const LaidObject &object) {
    if (object.kind == LayoutObject::TextObject) return {4, 4}; // it takes the height that it needs
    if (object.kind != LayoutObject::Field) {
        const int pen = object.kind == LayoutObject::Portal ? object.data.portal.rows.penWidth
                                                            : object.attributes.penWidth;
        const auto extent = int16_t(2 * std::abs(pen) + 5);
        return {extent, extent};
    }
    const FieldFormat &format = object.data.field;
    const int pen = std::max(1, std::abs(int(format.box.penWidth)));
    const auto side = [&](int border) { return format.borders & border ? pen : 1; };
    const auto width = int16_t(side(LeftLine) + side(RightLine)),
               height = int16_t(format.text.lineHeight + side(TopLine) + side(BottomLine));
    return object.rotation % 1800 == 0 ? Point16{width, height} : Point16{height, width};
}

Point16 keptLarge(Point16 anchor, Point16 to, Point16 least) {
    const auto away = [](int from, int at, int size) {
        return int16_t(std::abs(at - from) >= size ? at : from + (at < from ? -size : size));
    };
    return {away(anchor.h, to.h, least.h), away(anchor.v, to.v, least.v)};
}

// ---- Grid and guides

Point16 snap(Point16 point, int grid) {
    if (grid <= 1) return point;
    const auto nearest = [grid](int value) {
        return int16_t((std::abs(value) + grid / 2) / grid * grid * (value < 0 ? -1 : 1));
    };
    return {nearest(point.h), nearest(point.v)};
}

int besideEdges(const Layout &layout, int from, int top, int height, int grid) {
    for (const LayoutPart &part : layout.parts) {
        const bool hangsOver = top + height > part.top && 2 * (part.top - top) < grid;
        if (top < part.top && (from >= part.top || hangsOver)) top = part.top;
    }
    return top;
}

int beginningAt(const Layout &layout, int top, int height) {
    constexpr int Reach = 3; // points; an edge is hit from there
    return besideEdges(layout, top, top, height, 2 * Reach + 1);
}

int snapToGuide(int low, int high, int guide) {
    constexpr int EndReach = 5, MiddleReach = 6;
    const int toLow = guide - low, toHigh = guide + 1 - high, toMiddle = guide - (low + high) / 2;
    const int end = std::abs(guide - low) < std::abs(guide - high) ? toLow : toHigh;
    const int endDistance = std::min(std::abs(guide - low), std::abs(guide - high));
    const bool endFits = endDistance <= EndReach, middleFits = std::abs(toMiddle) <= MiddleReach;
    if (endFits && (!middleFits || endDistance <= std::abs(toMiddle))) return end;
    return middleFits ? toMiddle : 0;
}

// Lifted until it ends with the layout, it would belong to the part above.
static bool leavesLastPart(const Layout &layout, int top, int lifted) {
    const int edge = layout.parts.empty() ? 0 : layout.parts.back().top;
    return top >= edge && std::max(0, lifted) < edge;
}

Room roomFor(const Layout &layout, const Rect16 &rect, std::optional<Place> at) {
    const int width = rect.width(), height = rect.height();
    int left = rect.left, top = rect.top, bottom = layout.height();
    int growth = std::max(0, height - bottom);
    if (at) {
        left = std::clamp(at->h, -WidestLayout, 2 * WidestLayout);
        top = std::clamp(at->v, -HighestLayout, 2 * HighestLayout);
        if (at->v < bottom && leavesLastPart(layout, at->v, bottom - height))
            growth = std::max(growth, top + height - bottom);
    } else {
        growth = std::max(growth, rect.bottom - bottom);
    }
    growth = std::min(growth, HighestLayout - bottom);
    bottom += growth;
    left = std::min(std::max(left, 0), std::max(0, WidestLayout - width));
    top = std::min(std::max(top, 0), std::max(0, bottom - height));
    return {{int16_t(left), int16_t(top), int16_t(left + width), int16_t(top + height)}, growth};
}

void keepInside(const Layout &layout, const Rect16 &bounds, int &dh, int &dv) {
    dh = std::clamp(dh, std::min(0, -bounds.left), std::max(0, WidestLayout - bounds.right));
    const int end = layout.height(), top = bounds.top + dv, lowest = end - bounds.height();
    if (dv > 0 && leavesLastPart(layout, top, std::max<int>(bounds.top, lowest)))
        dv = std::min(top < end ? top : int(layout.parts.back().top), HighestLayout - bounds.height()) -
             bounds.top;
    else
        dv = std::clamp(dv, std::min(0, -bounds.top), std::max(0, end - bounds.bottom));
}

} // namespace design
