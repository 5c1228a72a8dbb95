// How the objects of a printed part close up where contents above or to the left of them leave room.
#pragma once

#include "runtime/layouts/layouts.h"

namespace layouts {

struct Sliding { // an object of the part, in points
    Rect16 rect;
    int freeWidth = 0, freeHeight = 0; // that its contents leave unused, at its right and bottom
    bool left = false, up = false;     // it slides
    bool byAbove = false;              // up, by what is freed right above it alone
    bool shrinks = false;              // and the part with it
    int movedLeft = 0, movedUp = 0;    // the answer
};
// By how much the part becomes lower; `bottom` is its own.
int closeUp(std::vector<Sliding> &objects, int bottom);

} // namespace layouts
