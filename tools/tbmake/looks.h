// How an object of a layout looks and behaves: the words behind its place.
#pragma once

#include "runtime/layouts/layouts.h"
#include "tools/tbmake/statements.h"

namespace maker {

// Colours as people write them: #RRGGBB, or white and black.
toolbox::Colour colour(Words &words);

// Reads all that is left of the line: "size 14 bold colour #336699 titolo"
void readLook(Place &place, layouts::Layout &layout, int object, Words &words);

} // namespace maker
