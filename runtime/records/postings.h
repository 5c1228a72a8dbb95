// The records below an entry of an index, many in one datum. Private to this folder.
//
// The entry's own datum holds the first ones; when it is full the others follow in data below it, each under
// its first record. Within a datum a record takes a byte that tells its kind and how many bytes differ from
// the one before, and these bytes.
#pragma once

#include "runtime/records/state.h"

namespace records {

struct Posting {
    Bytes record;
    uint8_t kind = 0; // bits of IndexEntry::Kind
};

class PostingReader {
public:
    explicit PostingReader(std::string_view packed) : m_left(packed) {}
    bool next(); // false at the end, and where the datum is damaged
    const Bytes &record() const { return m_record; }
    uint8_t kind() const { return m_kind; }
    size_t left() const { return m_left.size(); } // bytes behind it

private:
    std::string_view m_left;
    Bytes m_record;
    uint8_t m_kind = 0;
};

// Takes records by key.
class PostingWriter {
public:
    // False when the datum is full: then it is for the next one.
    bool add(std::string_view record, uint8_t kind);
    const Bytes &packed() const { return m_packed; }
    const Bytes &last() const { return m_last; }

private:
    Bytes m_packed, m_last;
};

// `entry`: key of the entry in the slot. A record that is there gets its new kind.
Failure putPosting(FileSlot &slot, const Bytes &entry, const Bytes &record, uint8_t kind);
Failure removePosting(FileSlot &slot, const Bytes &entry,
                      const Bytes &record); // the entry too with its last one
// By key, until `use` answers false; `entries` are those of a field.
void eachPosting(FileSlot entries, const Bytes &entry,
                 const std::function<bool(const Bytes &record, uint8_t kind)> &use);

} // namespace records
