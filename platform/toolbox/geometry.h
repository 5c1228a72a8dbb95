// Points and rectangles as stored layouts and windows count them: 16-bit values that wrap around.
// A rectangle includes its left and top edge and excludes its right and bottom edge.
#pragma once

#include <algorithm>
#include <cstdint>

namespace toolbox {

struct Point16 {
    int16_t h = 0, v = 0;

    bool operator==(const Point16 &) const = default;
};

constexpr Point16 operator+(Point16 a, Point16 b) {
    return {int16_t(a.h + b.h), int16_t(a.v + b.v)};
}
constexpr Point16 operator-(Point16 a, Point16 b) {
    return {int16_t(a.h - b.h), int16_t(a.v - b.v)};
}

struct Rect16 {
    int16_t left = 0, top = 0, right = 0, bottom = 0;

    bool operator==(const Rect16 &) const = default;
    constexpr int width() const { return right - left; }
    constexpr int height() const { return bottom - top; }
    constexpr Point16 topLeft() const { return {left, top}; }
    constexpr bool isEmpty() const { return bottom <= top || right <= left; }
    constexpr bool contains(Point16 p) const {
        return left <= p.h && p.h < right && top <= p.v && p.v < bottom;
    }
};

constexpr Rect16 offsetRect(Rect16 r, int dh, int dv) {
    return {int16_t(r.left + dh), int16_t(r.top + dv), int16_t(r.right + dh), int16_t(r.bottom + dv)};
}

// Moves every side inwards; negative amounts let the rectangle grow.
constexpr Rect16 insetRect(Rect16 r, int dh, int dv) {
    return {int16_t(r.left + dh), int16_t(r.top + dv), int16_t(r.right - dh), int16_t(r.bottom - dv)};
}

// Empty rectangles count like any other.
constexpr Rect16 unionRect(Rect16 a, Rect16 b) {
    return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
            std::max(a.bottom, b.bottom)};
}

constexpr Rect16 sectRect(Rect16 a, Rect16 b) {
    const Rect16 r{std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                   std::min(a.bottom, b.bottom)};
    return r.isEmpty() ? Rect16{} : r;
}

// The inner rectangle moved to the centre of the outer one; odd differences are halved toward zero.
constexpr Rect16 centerRect(Rect16 outer, Rect16 inner) {
    return offsetRect(inner, outer.left - inner.left + (outer.width() - inner.width()) / 2,
                      outer.top - inner.top + (outer.height() - inner.height()) / 2);
}

// The rectangle turned by 900 or 2700 tenths of a degree about its centre; other angles leave it. With
// `frame`, the unturned rectangle that holds it, a turn by 2700 keeps its place within the turned frame.
constexpr Rect16 RotateRectQuarter(Rect16 r, int angle, Rect16 frame = {}) {
    angle %= 3600;
    if (angle != 900 && angle != 2700) return r;
    const int left = r.left + (r.width() - r.height()) / 2, top = r.top + (r.height() - r.width()) / 2;
    const Rect16 turned{int16_t(left), int16_t(top), int16_t(left + r.height()), int16_t(top + r.width())};
    if (frame.isEmpty() || angle != 2700) return turned;
    const Rect16 around = RotateRectQuarter(frame, 2700);
    return offsetRect(turned, around.right - (r.top - frame.top) - turned.right,
                      around.top + (r.left - frame.left) - turned.top);
}

// Where something lies that was drawn upright at area's top-left corner, after a turn that makes the drawing
// fill area.
constexpr Rect16 TurnRect(const Rect16 &r, int tenths, const Rect16 &area) {
    const int left = r.left - area.left, top = r.top - area.top, w = r.width(), h = r.height();
    const auto at = [](int h, int v, int width, int height) {
        return Rect16{int16_t(h), int16_t(v), int16_t(h + width), int16_t(v + height)};
    };
    switch ((tenths % 3600 + 3600) % 3600) {
    case 900:
        return at(area.right - top - h, area.top + left, h, w);
    case 1800:
        return at(area.right - left - w, area.bottom - top - h, w, h);
    case 2700:
        return at(area.left + top, area.bottom - left - w, h, w);
    default:
        return r;
    }
}

} // namespace toolbox
