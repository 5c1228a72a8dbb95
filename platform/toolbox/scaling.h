// Document units (1/72 inch) and device units: how a window's zoom and the screen's resolution convert them.
#pragma once

#include "platform/toolbox/geometry.h"

namespace toolbox {

struct Scaling {
    int zoom = 100;      // percent
    int resolution = 72; // the screen's dots per inch when they count; 72 for paper and previews

    int32_t docToDevice(int32_t value) const;
    int32_t deviceToDoc(int32_t value) const; // 0 at zoom 0
    // Points and rectangles end at the edge of 16 bits: a long document at a high zoom reaches beyond it, so
    // compute in int32_t and subtract the scroll position first.
    Point16 docToDevice(Point16 point) const;
    Point16 deviceToDoc(Point16 point) const;
    // A rectangle that can be seen stays at least one unit wide and high when it is made smaller.
    Rect16 docToDevice(const Rect16 &rect) const;
    Rect16 deviceToDoc(const Rect16 &rect) const;
    // The same without rounding, for what used to be counted in fixed-point numbers.
    double docToDeviceExact(double value) const;
    double deviceToDocExact(double value) const;
};

} // namespace toolbox
