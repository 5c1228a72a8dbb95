// A file that shows no records because a script led nowhere in it: later steps and scripts change none of
// them. A person finds all of them again, when its window comes to the front or when the file opens next.
#pragma once

#include "runtime/documents/document.h"

namespace documents {

// Holds until other records are shown. In an Action, while none are.
Failure markLeftEmpty(Document &document);
bool isLeftEmpty(Document &document);

} // namespace documents
