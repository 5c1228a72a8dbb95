// What a file and its scripts remember about fields. Private to this folder.
#pragma once

#include "runtime/documents/documents.h"

namespace upkeep {
using namespace documents;

// A new field joins the stored lists of fields to import; in those of scripts it waits to be chosen.
Failure addToSettings(Document &document, const Bytes &field);

// Takes a field out of stored find requests, sort orders and lists of fields to import or export. A field
// that still exists stays in the import list, but is not imported.
Failure removeFromSettings(Document &document, const Bytes &field, bool deleted);

} // namespace upkeep
