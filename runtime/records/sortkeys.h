// Bytes that compare as values do. Private to this folder.
#pragma once

#include "runtime/records/sorting.h"
#include "runtime/records/state.h"

namespace records {

constexpr size_t LongestSortKey = 200;
constexpr size_t FormerSortKey = 60; // in sorted orders that files may have kept

// Of a value going up: never empty; it begins with 0 where there is nothing to sort by.
Bytes sortKey(const FieldValue &value, DataType type);
Bytes downwards(Bytes key, DataType type);

bool isStored(const FieldRef &field); // in the record itself
bool isSortable(const FieldRef &field);

// The keys of one field of an order, record by record. A field that cannot be sorted by, or whose file is
// missing, has the same for all: groups are counted by the places in the order.
class SortKeys {
public:
    SortKeys(Document &document, const SortField &field);
    Answer<Bytes> of(const Bytes &record); // never begins with 0xFF
    // Fields that lie in the record itself may be read in another way: the same from their text.
    bool isStored() const { return m_isStored; }
    bool isSortable() const { return m_isSortable; }
    const Bytes &field() const { return m_field.field.field; }
    Bytes ofText(std::string_view text) const { return ofText(text, m_document); }
    Bytes ofText(std::string_view text, Document &home) const;
    // Of a related field for many records by key, much faster than one by one. False when it has to be so all
    // the same.
    Answer<bool> ofRelated(const std::vector<Bytes> &records, std::vector<Bytes> &keys, Progress *progress);

private:
    void readList(Document &home);
    Bytes inOrder(Bytes key) const; // as the field is to be sorted

    Document &m_document;
    SortField m_field;
    DataType m_type = TextType;
    bool m_isStored = false; // in the record itself
    bool m_isSortable = false;
    RecordCursor m_cursor;
    std::map<Bytes, uint32_t> m_places; // of the values in the list
};

} // namespace records
