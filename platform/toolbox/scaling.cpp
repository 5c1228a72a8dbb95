#include "platform/toolbox/scaling.h"

#include <algorithm>

namespace toolbox {

namespace {

// value * factor / divisor rounded to nearest, halves away from zero.
int32_t mulDiv(int64_t value, int64_t factor, int64_t divisor) {
    const int64_t product = value * factor, half = divisor / 2;
    return int32_t((product < 0 ? product - half : product + half) / divisor);
}

} // namespace

// What lies beyond 16 bits stays at their edge: wrapped around it would come to lie over something else.
static Point16 toPoint16(int32_t h, int32_t v) {
    const auto cut = [](int32_t value) { return int16_t(std::clamp(value, -32768, 32767)); };
    return {cut(h), cut(v)};
}

int32_t Scaling::docToDevice(int32_t value) const {
    if (resolution != 72) value = mulDiv(value, resolution, 72);
    return zoom == 100 ? value : int32_t(int64_t(value) * zoom / 100);
}

int32_t Scaling::deviceToDoc(int32_t value) const {
    if (resolution != 72) value = mulDiv(value, 72, resolution);
    if (zoom == 100) return value;
    return zoom == 0 ? 0 : int32_t(int64_t(value) * 100 / zoom);
}

Point16 Scaling::docToDevice(Point16 p) const {
    return toPoint16(docToDevice(p.h), docToDevice(p.v));
}

Point16 Scaling::deviceToDoc(Point16 p) const {
    return toPoint16(deviceToDoc(p.h), deviceToDoc(p.v));
}

Rect16 Scaling::docToDevice(const Rect16 &rect) const {
    const Point16 a = docToDevice(Point16{rect.left, rect.top}),
                  b = docToDevice(Point16{rect.right, rect.bottom});
    Rect16 r{a.h, a.v, b.h, b.v};
    if (zoom < 100) {
        if (r.right == r.left) ++r.right;
        if (r.bottom == r.top) ++r.bottom;
    }
    return r;
}

Rect16 Scaling::deviceToDoc(const Rect16 &rect) const {
    const Point16 a = deviceToDoc(Point16{rect.left, rect.top}),
                  b = deviceToDoc(Point16{rect.right, rect.bottom});
    Rect16 r{a.h, a.v, b.h, b.v};
    if (zoom < 100) {
        if (rect.width() == 1) r.right = int16_t(r.left + 1);
        if (rect.height() == 1) r.bottom = int16_t(r.top + 1);
    }
    return r;
}

double Scaling::docToDeviceExact(double value) const {
    return value * resolution / 72 * zoom / 100;
}

double Scaling::deviceToDocExact(double value) const {
    return zoom == 0 ? 0 : value * 72 / resolution * 100 / zoom;
}

} // namespace toolbox
