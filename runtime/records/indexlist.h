// The different values of a field, or the words of its texts, as its index has them.
#pragma once

#include "runtime/documents/valuelists.h"
#include "runtime/records/cursor.h"

namespace records {

struct IndexedText {
    Bytes entry;  // a key of the field's index
    Bytes record; // the first one that has it
};
// In order. The index is made if need be: failures as of makeIndex(), and 1 when the user stops it. Absent:
// painting needs an index that there is not. `most`: no more than so many.
Answer<std::vector<IndexedText>> indexedTexts(Document &document, const Bytes &field, bool words,
                                              size_t most = SIZE_MAX);
// As it stands in that record, and in which repetition; numbers, dates and times in the file's formats.
Text textOf(Document &document, const Bytes &field, const IndexedText &indexed, int *repetition = nullptr);

// The file that holds the fields of a value list. Absent: it cannot be found, or painting would have to open
// it.
Answer<Document *> sourceOf(Document &document, const ValueList &list);

} // namespace records
