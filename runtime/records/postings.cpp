#include "runtime/records/postings.h"

#include <algorithm>

namespace records {
namespace {

constexpr unsigned KindBits = 2, Whole = 63; // in place of a count: a key of another length than the one before

// The datum that holds a record, or would: of the entry itself, or below it.
struct Chunk {
    Bytes key;
    std::vector<Posting> postings;
    bool isLast = true, isAlone = true; // behind it, and beside it, there is no other
};

Chunk chunkFor(FileSlot &slot, const Bytes &entry, const Bytes &record) {
    Chunk chunk{entry, {}};
    FileSlot others;
    if (DBFindPtr(slot, entry, others)) {
        chunk.isAlone = false;
        Bytes first = record, behind;
        FileSlot after = others;
        if (DBKeyExists(others, record) || DBPrevKey(others, first)) chunk.key += first;
        DBKeyExists(after, record);
        chunk.isLast = !DBNextKey(after, behind);
    }
    Datum datum;
    DBGetAt(slot, chunk.key, datum);
    for (PostingReader reader(datum.bytes); reader.next();)
        chunk.postings.push_back({reader.record(), reader.kind()});
    return chunk;
}

// In one datum, or in more below the entry.
Failure write(FileSlot &slot, const Bytes &entry, const Chunk &chunk) {
    Bytes key = chunk.key;
    PostingWriter writer;
    size_t count = 0;
    // Records mostly come at the end: that leaves full data behind. Elsewhere there is room for more.
    const size_t most = chunk.isLast ? SIZE_MAX : chunk.postings.size() / 2 + 1;
    const auto put = [&] { return DBPut(slot, key, writer.packed()); };
    const bool fits = [&] {
        PostingWriter all;
        return std::ranges::all_of(chunk.postings, [&](const Posting &each) { return all.add(each.record, each.kind); });
    }();
    for (const auto &[record, kind] : chunk.postings) {
        if ((fits || ++count <= most) && writer.add(record, kind)) continue;
        if (!put()) return engineFailure();
        key = entry + record;
        writer = {};
        count = 0;
        writer.add(record, kind);
    }
    return failureUnless(put());
}

} // namespace

bool PostingReader::next() {
    if (m_left.empty()) return false;
    const uint8_t head = uint8_t(m_left[0]);
    size_t count = head >> KindBits;
    m_left.remove_prefix(1);
    if (count == Whole) {
        count = engine::firstElement(m_left).size();
        m_record.resize(count);
    }
    if (count == 0 || count > m_left.size() || count > m_record.size()) return false;
    m_record.replace(m_record.size() - count, count, m_left.substr(0, count));
    m_left.remove_prefix(count);
    m_kind = head & ((1 << KindBits) - 1);
    return true;
}

bool PostingWriter::add(std::string_view record, uint8_t kind) {
    size_t same = 0;
    const bool whole = record.size() != m_last.size();
    while (!whole && same + 1 < record.size() && record[same] == m_last[same])
        ++same;
    const std::string_view rest = record.substr(same);
    if (m_packed.size() + 1 + rest.size() > engine::kMaxDatum) return false;
    m_packed += char((whole ? Whole : rest.size()) << KindBits | kind);
    m_packed += rest;
    m_last = record;
    return true;
}

Failure putPosting(FileSlot &slot, const Bytes &entry, const Bytes &record, uint8_t kind) {
    Chunk chunk = chunkFor(slot, entry, record);
    const auto at = std::ranges::lower_bound(chunk.postings, record, KeyOrder(), &Posting::record);
    if (at != chunk.postings.end() && at->record == record)
        at->kind = kind;
    else
        chunk.postings.insert(at, {record, kind});
    return write(slot, entry, chunk);
}

Failure removePosting(FileSlot &slot, const Bytes &entry, const Bytes &record) {
    Chunk chunk = chunkFor(slot, entry, record);
    if (std::erase_if(chunk.postings, [&](const Posting &each) { return each.record == record; }) == 0) return {};
    if (!chunk.postings.empty()) return write(slot, entry, chunk);
    if (chunk.key == entry && !chunk.isAlone) return failureUnless(DBPut(slot, entry, {}));
    if (!DBDelete(slot, chunk.key)) return engineFailure();
    if (chunk.key == entry) return {};
    // The entry may be left without any record.
    Datum own;
    FileSlot others;
    const bool empty = !DBGetAt(slot, entry, own) || own.bytes.empty();
    return !empty || DBFindPtr(slot, entry, others) || DBDelete(slot, entry) ? Failure() : engineFailure();
}

void eachPosting(FileSlot entries, const Bytes &entry, const std::function<bool(const Bytes &record, uint8_t kind)> &use) {
    const auto read = [&](std::string_view packed) {
        for (PostingReader reader(packed); reader.next();)
            if (!use(reader.record(), reader.kind())) return false;
        return true;
    };
    Datum datum;
    FileSlot others;
    if (!DBGetAt(entries, entry, datum) || !read(datum.bytes) || !DBFindPtr(entries, entry, others)) return;
    Text more;
    for (Bytes first; DBNext(others, first, more) && read(more);) {
    }
}

} // namespace records
