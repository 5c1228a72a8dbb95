// What a file and its scripts remember about fields. Private to this folder.
#pragma once

#include "runtime/documents/documents.h"

namespace upkeep {
using namespace documents;

// Takes a field out of stored find requests, sort orders and lists of fields to import or export. A field
// that still exists stays in the import list, but is not imported.
Failure removeFromSettings(Document &document, const Bytes &field, bool deleted);

} // namespace upkeep
