// One field of many records, read much faster than value by value. Private to this folder.
#pragma once

#include "runtime/records/state.h"

namespace records {

class Column {
public:
    // For fields that lie in the record itself and have one value each.
    static bool suits(const FieldInfo &info) {
        return (info.is(FieldDefinition::Data) || info.is(FieldDefinition::StoredCalculation)) &&
               info.repetitions() == 1;
    }
    Column(Document &document, const Bytes &field);

    // Its text, as stored or in edit; empty when there is none. Valid until the next call.
    std::string_view at(const Bytes &record);
    // Why some text could not be read; it counted as empty.
    const Failure &failure() const { return m_failure; }

private:
    Document &m_document;
    FileSlot m_slot;
    Bytes m_field, m_key;
    Datum m_datum;
    Failure m_failure;
};

// The same of many records at once, which is faster still. Calls `use` with each text that is not empty, in
// no order to rely on; `place` tells the record's place among those asked for, which lie by key; null: all
// there are. Nothing may be written meanwhile. Failed: 1 the user stopped it.
using UseText = std::function<void(size_t place, size_t field, std::string_view text)>;
Failure readColumns(Document &document, const std::vector<Bytes> &fields, const std::vector<Bytes> *records,
                    const UseText &use, Progress *progress = nullptr);

} // namespace records
