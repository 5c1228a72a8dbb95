// One field of many records, read much faster than value by value. Private to this folder.
#pragma once

#include "runtime/records/state.h"

#include <span>

namespace records {

class Column {
public:
    // For fields that lie in the record itself and have one value each.
    static bool suits(const FieldInfo &info) {
        return (info.is(FieldDefinition::Data) || info.is(FieldDefinition::StoredCalculation)) &&
               info.repetitions() == 1;
    }
    Column(Document &document, const Bytes &field, bool asStored = false);

    // Its text, as stored or in edit, or only as stored; empty when there is none. Valid until the next call.
    std::string_view at(const Bytes &record);
    // Why some text could not be read; it counted as empty.
    const Failure &failure() const { return m_failure; }

private:
    Document &m_document;
    FileSlot m_slot;
    Bytes m_field, m_key;
    Datum m_datum;
    bool m_asStored;
    Failure m_failure;
};

// The same of many records at once, which is faster still. Calls `use` with each text that is not empty, in
// no order to rely on; `place` tells the record's place among those asked for, which lie by key; none: all
// there are. Nothing may be written meanwhile. Failed: 1 the user stopped it.
struct Reading {
    Progress *progress = nullptr;
    bool asStored = false;   // not what is in edit
    bool neighbours = false; // they lie one behind the other in the file, which need not be read as a whole
};
using UseText = std::function<void(size_t place, size_t field, std::string_view text)>;
using SomeRecords = std::optional<std::span<const Bytes>>;
Failure readColumns(Document &document, const std::vector<Bytes> &fields, SomeRecords records,
                    const UseText &use, const Reading &reading = {});

} // namespace records
