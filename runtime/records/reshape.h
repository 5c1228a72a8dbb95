// For whoever changes the fields of a file that has records: what the records hold follows the new
// definitions.
#pragma once

#include "runtime/records/cursor.h"

namespace records {

struct Reshape { // of one field
    Bytes field;
    FieldDefinition before;
    bool clear = false;   // all its values go
    bool convert = false; // it held texts: their lines are joined
};

// In the action that wrote the definitions, after all of them. `calculations` are worked out anew, in that
// order.
Failure reshapeRecords(Document &document, const std::vector<Reshape> &fields,
                       const std::vector<Bytes> &calculations, Progress &progress);

} // namespace records
