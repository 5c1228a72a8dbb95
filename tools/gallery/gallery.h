// One page with everything that the toolbox draws: to be looked at, and to be compared with its reference
// picture.
#pragma once

#include "platform/toolbox/styledtext.h"

namespace gallery {
using namespace toolbox;

constexpr int GalleryWidth = 520, GalleryHeight = 770; // fits on A4

void drawGallery(Canvas &canvas);

// A text with fonts, sizes, colours, alignments, indents and tab stops.
StyledText galleryText();

} // namespace gallery
