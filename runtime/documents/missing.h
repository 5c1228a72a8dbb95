// Related files that are not there.
#pragma once

#include "runtime/documents/relationships.h"

namespace documents {

// Whether the file of a relationship was looked for in vain; not those that nobody has needed yet.
bool isMissing(Document &document, const Relationship &through);

} // namespace documents
