// Keeping the value indexes. Private to this folder.
//
// [1][field][entry]: the records that have the entry, see postings.h, each with what it is of them: a word, a
// whole value or line, or both. Entries for records without a value, or without a readable one, stand before
// all others.
#pragma once

#include "runtime/records/criteria.h"
#include "runtime/records/matches.h"
#include "runtime/records/state.h"

namespace records {

inline const Bytes NoValue("\0", 1);      // records without one
inline const Bytes OtherValue("\0\0", 2); // something that is no number, date or time

inline const Text PackedIndex = "3"; // below [1][field]: the index is of this kind

struct IndexEntry {
    enum Kind : uint8_t { Mark = 0, Word = 1, Value = 2 };
    Bytes text;       // an element without its length byte
    uint8_t kind = 0; // bits of Kind
    bool operator==(const IndexEntry &) const = default;
};
using IndexEntries = std::vector<IndexEntry>; // in the index's order, each text once

Bytes orderedNumber(double number); // its bytes compare as numbers do
// indexEntry() with all of a text: what has the same is equal. No index holds it.
Bytes wholeEntry(const FieldValue &value, DataType type);
bool isShared(std::string_view entry); // different texts may have it in an index, which begin alike
// wholeEntry() of each line of a value, as values are matched with each other.
void eachLineEntry(const FieldValue &value, DataType type, const std::function<void(const Bytes &)> &use);
IndexEntries entriesOf(const std::vector<FieldValue> &values, DataType type);
// Whether an entry is what a criterion asks for; not for patterns.
bool isMeant(const Piece &piece, const IndexEntry &entry);

bool isIndexed(Document &document, const Bytes &field);
bool isIndexable(const FieldInfo &info); // it has stored values
Bytes indexKey(const Bytes &field);
// On a field's entries. The indexes of a file that cannot be written lie beside it, until it is closed.
FileSlot indexOf(Document &document, const Bytes &field);
// All repetitions that have a value, as the file has them now.
std::vector<FieldValue> storedValues(Document &document, FileSlot &slot, const Bytes &record,
                                     const Bytes &field, const FieldInfo &info);

// All indexed fields of a record, as the file has it now.
Failure indexRecord(Document &document, const Bytes &record);
Failure unindexRecord(Document &document, const Bytes &record);
// They are made anew when they are needed, or when there is time.
Failure dropIndexLater(Document &document, const Bytes &field);
// Brings the indexes after a record's values are written: made before, finished afterwards.
class IndexUpdate {
public:
    // A new record comes into the indexes of all fields.
    IndexUpdate(Document &document, const Bytes &record, const std::map<Bytes, FieldValue> &changed,
                bool isNew = false);
    Failure finish();

private:
    IndexEntries read(const Bytes &field);

    Document &m_document;
    Bytes m_record;
    bool m_isNew;
    std::map<Bytes, IndexEntries> m_before; // by field
};

} // namespace records
