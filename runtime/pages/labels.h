// The sheets of labels that shops sell: paper with stickers on it, which a page's labels have to lie on.
#pragma once

#include "runtime/layouts/layouts.h"

namespace pages {
using namespace layouts;

constexpr double PointsPerCentimetre = 72 / 2.54;

// On upright A4; in tenths of a millimetre. `step`: from one label to the next beside it.
struct LabelSheet {
    const char *name;
    int across, down, width, height, step, left, top;
};
inline constexpr LabelSheet LabelSheets[] = {
    {"63,5 x 38,1 mm, 21 per foglio", 3, 7, 635, 381, 660, 72, 151},
    {"70 x 36 mm, 24 per foglio", 3, 8, 700, 360, 700, 0, 45},
    {"99,1 x 33,9 mm, 16 per foglio", 2, 8, 991, 339, 1016, 46, 129},
    {"99,1 x 38,1 mm, 14 per foglio", 2, 7, 991, 381, 1016, 46, 151},
    {"63,5 x 72 mm, 12 per foglio", 3, 4, 635, 720, 660, 72, 45},
    {"99,1 x 57 mm, 10 per foglio", 2, 5, 991, 570, 1016, 46, 60},
    {"99,1 x 67,7 mm, 8 per foglio", 2, 4, 991, 677, 1016, 46, 131},
    {"38,1 x 21,2 mm, 65 per foglio", 5, 13, 381, 212, 406, 47, 107}};

// Whether a layout's labels are those of such a sheet: they go on upright A4 as they are, whatever the page
// setup.
bool hasStickers(const Layout &layout);

} // namespace pages
