// Dragging an outline with the mouse along one axis: the thumbs of scroll bars, and what divides a layout.
#pragma once

#include "platform/toolbox/windows.h"

#include <optional>

namespace toolbox {

// All rectangles are in the port's coordinates.
struct OutlineDrag {
    enum Axis : uint8_t { Horizontal = 1, Vertical } axis = Vertical;
    Rect16 outline; // where it lies; its edges lie within...
    Rect16 limit;   // ...this one; along the vertical axis its bottom edge does
    std::optional<Rect16> tolerance =
        {};              // the outline disappears while the mouse is outside; else 25 units around the limit
    bool guides = false; // lines from the limit's start to the outline

    // With a modifier key held the bottom edge goes from the limit's top as far as `height`, else from `top`
    // below it.
    struct Other {
        int modifier = 0, top = 0, height = 0;
    };
    std::optional<Other> other = {};

    std::function<Point16(Point16)> snap = {}; // to a grid
    // Makes this place visible, when the mouse has left the area that is seen. The answer is how far the
    // content moved.
    std::function<Point16(Point16)> scroll = {};
    std::function<void(int distance)> moved = {}; // so far; 0 while the outline has disappeared
};

struct OutlineEnd {
    int distance = 0;       // how far it was moved; 0 when the drag was given up
    bool inside = false;    // the button came up where the outline was seen
    bool collapsed = false; // onto the start of its limit
};

// Follows the mouse, whose button went down at `start`, until the button is up.
OutlineEnd DragRegionOutline(Window &window, Point16 start, const OutlineDrag &drag);

} // namespace toolbox
