// Commands that change one field in all records that are shown.
#pragma once

#include "runtime/documents/scripts.h"

namespace commands {
using namespace documents;

// The records of which a field as seen from a window's file is changed by such a command: those shown, or
// those that belong to them.
struct FieldRun {
    Document *document; // that holds the field
    Bytes list;         // of its records
    CatalogKey field;   // as named there
};
Answer<FieldRun> runOver(Document &document, const CatalogKey &field);

} // namespace commands
