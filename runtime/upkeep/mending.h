// The second half of mending a file: what needs its fields to be known. See documents/schema.h for the first.
#pragma once

#include "runtime/documents/mending.h"

namespace upkeep {
using namespace documents;

// Relationships, formulas, layouts and scripts name only what there is, and stand in their menus.
Failure mendDefinitions(const std::string &path, Mended &mended);

} // namespace upkeep
