// Files that several machines change, see documents/sharedfiles.h.
#pragma once

#include "runtime/documents/documents.h"

namespace records {
using namespace documents;

// Where the data of records in edit lie: others must not change them.
std::vector<Bytes> editedRecords(Document &document);
// After another machine's changes came into a file: what memory holds of it, what is shown and its order
// follow.
Failure followOthers(Document &document, const std::vector<Change> &changes);

} // namespace records
