// Makes the index of a field from all records, a part at a time. Private to this folder.
//
// Between two parts anything may happen to the records: once one changes that it reads, it begins anew.
#pragma once

#include "runtime/records/indexes.h"
#include "runtime/records/postings.h"

namespace records {

class IndexMaker {
public:
    IndexMaker(Document &document, const Bytes &field);

    const Bytes &field() const { return m_field; }
    // The next records or entries, at most so many; the index counts once all is done. An action that is
    // taken back may hold all parts, or whole ones.
    Failure goOn(size_t most, Progress *progress = nullptr);
    bool hasRead() const { return m_read == m_all.size(); }
    bool isDone() const { return m_isDone; }
    void outdate() { m_isOutdated = true; } // it has to begin anew

private:
    struct Records {
        PostingWriter writer;
        Bytes first; // of this datum; empty for the entry's own
        std::vector<std::pair<Bytes, Bytes>> full;
    };
    using Entries = std::unordered_map<Bytes, Records>;
    using Next = std::pair<uint64_t, const Entries::value_type *>;
    static bool isLater(const Next &a, const Next &b);

    Failure read(size_t most, Progress *progress);
    Failure begin(FileSlot &slot);
    Failure write(FileSlot &slot, size_t most);
    Failure finish(FileSlot &slot);
    void add(size_t place, std::string_view text);
    void add(size_t place, const IndexEntry &entry) {
        add(place, *m_entries.try_emplace(entry.text).first, entry.kind);
    }
    void add(size_t place, Entries::value_type &entry, uint8_t kind);

    Document &m_document;
    const Bytes m_field;
    const FieldInfo m_info;
    const DataType m_type;
    const std::vector<Bytes> m_all; // by key
    size_t m_read = 0;              // of them
    Entries m_entries;
    std::unordered_map<Text, std::vector<std::pair<Entries::value_type *, uint8_t>>> m_known;
    size_t m_again = 0; // so often a text was known
    Text m_text;
    std::vector<std::pair<size_t, IndexEntry>> m_late; // records that came out of their order
    std::vector<Next> m_next; // a heap: the first entry that is not written yet on top
    bool m_hasBegun = false, m_isDone = false, m_isOutdated = false, m_isTemporary = false;
};

} // namespace records
