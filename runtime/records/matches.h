// Records by the value of a field, through the file's value indexes.
//
// A field's index is made when it is first needed, and kept up by every record that is written.
#pragma once

#include "runtime/records/cursor.h"

namespace records {

// The form in which values are compared and indexed: neither case nor the form of apostrophes count, nor
// blanks at the end, and nothing beyond about 100 characters. Numbers, dates and times compare as such. Empty
// when the value has none.
Bytes indexEntry(const FieldValue &value, DataType type);

// The records that hold the value, by key. None for fields without stored values.
Answer<std::vector<Bytes>> matches(Document &document, const Bytes &field, const FieldValue &value);
// Every line of a text matches by itself: the records that hold any of them.
Answer<std::vector<Bytes>> matchesOfLines(Document &document, const Bytes &field, const FieldValue &value);
// The one with exactly that value, else the nearest lower or higher one if asked for. Absent when there is
// none.
enum class Nearest { No, Lower, Higher };
Answer<Bytes> matchFor(Document &document, const Bytes &field, const FieldValue &value, Nearest nearest);

// 3153: the field has no stored values. 1: the user stopped it. Makes an action of its own.
Failure makeIndex(Document &document, const Bytes &field);

// Whoever changes, adds or deletes more than a twentieth of all records, or of manyRecords, first lets the
// indexes go that would have to be kept up: to make them anew is quicker. They come back when they are
// needed, or when there is time, those of unique checks first.
struct ManyAtOnce {
    size_t changed = 0, all = 0;
    bool checks = false, deletes = false; // what the run itself finds records by keeps its index
    std::vector<Bytes> fields = {};       // what changes, where records stay; what follows from it is known
};
bool outgrowsIndexes(const ManyAtOnce &many);
Failure dropIndexesFor(Document &document, const ManyAtOnce &many); // in an action

// Whoever can do without an index, as finds in many records can, wishes for it; a file forgets such wishes
// when it closes. They come true a while at a time, when nothing else goes on. True: there is more to do.
void wishIndex(Document &document, const Bytes &field);
bool makeWishedIndexes(int milliseconds);

} // namespace records
