// For whoever makes fields and layouts: new fields can join the layout that is shown.
#pragma once

#include "runtime/layouts/layouts.h"

namespace layouts {

// Below the lowest object of the body, each with its name. Answers how many there was room for.
int appendFields(Document &document, Layout &layout, const std::vector<Bytes> &fields);

// What new objects look like in a file where nobody has drawn any.
DefaultTextFormat programFormats(Document &document);

} // namespace layouts
