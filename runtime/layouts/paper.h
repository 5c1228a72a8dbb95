// Parts as they stand on paper, where sliding objects close up and a part may go on on the next page.
// Everything is in points, zoom 1; the canvas scales.
//
//     const PartShape shape = measurePart(layout, part, source, settings);
//     PartSlice slice{.room = ...}; // before the first one
//     while (slice.to < shape.height)
//         slice = nextSlice(layout, part, source, settings, shape, slice, room);
#pragma once

#include "runtime/layouts/layouts.h"

namespace layouts {

struct PartShape {
    int height = 0;
    struct Moved {
        int object = -1;
        Rect16 rect;
        int count = 0; // of repetitions, or of a portal's rows, when there are fewer
        bool shown = true;
    };
    std::vector<Moved> moved; // by object
};
PartShape measurePart(const Layout &layout, int part, Source &source, const DrawSettings &settings);

// What one page shows of a part: from `top` to `to`. Texts, pictures and rows of portals that end above
// `from` were on the page before, those that end below `to` come on the next one: nothing is cut that fits a
// page.
struct PartSlice {
    int top = 0, from = 0, to = 0;
    int room = 32767; // on a whole page
    int height() const { return to - top; }
};
// The part's next slice on a page with so much room.
PartSlice nextSlice(const Layout &layout, int part, Source &source, const DrawSettings &settings,
                    const PartShape &shape, const PartSlice &before, int room);
// The slice's top at settings.at.
void drawPart(Canvas &canvas, const Layout &layout, int part, Source &source, const DrawSettings &settings,
              const PartShape &shape, const PartSlice &slice);

} // namespace layouts
