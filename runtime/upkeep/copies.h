// Copies of an open file.
//
//     if (Failure failure = saveCopy(document, "/home/anna/Bottega copia.TB3", CopyKind::Clone)) ...
#pragma once

#include "runtime/documents/documents.h"

namespace upkeep {
using namespace documents;

enum class CopyKind : uint8_t { // as script steps store it
    AsItIs = 0,
    Compacted = 1, // written anew, record by record
    Clone = 2      // all but the records and what they hold
};

// The file as it is now, also for edits that the disk has not seen yet. What stood at the path is replaced
// once the copy is whole. Failed: 1 the user stopped it, 800 an open file stands there. Not in an Action.
Failure saveCopy(Document &document, const std::string &path, CopyKind kind);

// Whether the disk has room for it, as far as can be told. A clone is small.
bool hasRoomForCopy(const Document &document, const std::string &path, CopyKind kind);

} // namespace upkeep
