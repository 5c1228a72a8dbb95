// Objects on their way to another layout, file or program, as parts of a clipboard or a drag:
//
//     "TBP3"  their records, one behind the other, from back to front
//     "TTR3"  the rectangle around all, then what is stored beside each of them
//     "TBNM"  the names of what they use in their file; another one has other keys for it
//
// What other programs know goes with them: a picture, their texts, and a lone picture or embedded object
// itself.
#pragma once

#include "platform/toolbox/clipboard.h"
#include "runtime/design/editing.h"

namespace design {

Parts partsOf(Document &document, const Layout &layout, const Selection &selection);

// As they look. `sharpest`: dots for each point at most.
QImage pictureOf(Document &document, const Layout &layout, const Selection &selection, double sharpest = 1);

bool hasObjects(const Parts &parts);
// As the document keeps them, ready to join a layout. What it has under no such name is left out: a field
// stays without one, a button without its step is a group. In an Action. Absent: damaged, not one can be had.
std::optional<std::vector<LaidObject>> objectsIn(Document &document, const Parts &parts);

// An object that shows another field than before shows it as that one can be shown.
void followField(LaidObject &object, const FieldDefinition &definition);

} // namespace design
