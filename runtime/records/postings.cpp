#include "runtime/records/postings.h"

#include <algorithm>

namespace records {
namespace {

constexpr unsigned KindBits = 2,
                   Whole = 63; // in place of a count: a key of another length than the one before

void encode(Bytes &packed, std::string_view before, std::string_view record, uint8_t kind) {
    size_t same = 0;
    const bool whole = record.size() != before.size();
    while (!whole && same + 1 < record.size() && record[same] == before[same])
        ++same;
    packed += char((whole ? Whole : record.size() - same) << KindBits | kind);
    packed += record.substr(same);
}

// Puts a record into a datum, or takes it out where it has no kind; answers whether anything changed. Only
// the one behind it is written anew.
bool splice(Bytes &packed, const Bytes &record, std::optional<uint8_t> kind) {
    PostingReader reader(packed);
    Bytes before, changed;
    size_t place = 0, rest = packed.size();
    bool isThere = false;
    while (reader.next()) {
        if (KeyOrder()(reader.record(), record)) {
            before = reader.record();
            place = packed.size() - reader.left();
            continue;
        }
        isThere = reader.record() == record;
        if (isThere && kind == reader.kind()) return false;
        rest = place;
        if (isThere) rest = packed.size() - reader.left();
        break;
    }
    if (!isThere && !kind) return false;
    if (kind) encode(changed, before, record, *kind);
    if (rest < packed.size() && (!isThere || reader.next())) {
        encode(changed, kind ? record : before, reader.record(), reader.kind());
        rest = packed.size() - reader.left();
    }
    packed.replace(place, rest - place, changed);
    return true;
}

// Key of the datum that holds a record, or would: of the entry itself, or below it.
Bytes chunkFor(FileSlot &slot, const Bytes &entry, const Bytes &record) {
    FileSlot others;
    if (!DBFindPtr(slot, entry, others)) return entry;
    Bytes first = record;
    return DBKeyExists(others, record) || DBPrevKey(others, first) ? entry + first : entry;
}

// What does not fit into its datum goes on in another one. Records mostly come at the end: that leaves full
// data behind. Elsewhere both get room for more.
Failure divide(FileSlot &slot, const Bytes &entry, const Bytes &chunk, std::string_view packed,
               const Bytes &added) {
    std::vector<Posting> postings;
    for (PostingReader reader(packed); reader.next();)
        postings.push_back({reader.record(), reader.kind()});
    const size_t first = postings.back().record == added ? postings.size() - 1 : postings.size() / 2;
    Bytes key = chunk;
    for (const auto &[from, to] : {std::pair(size_t(0), first), std::pair(first, postings.size())}) {
        PostingWriter writer;
        for (size_t at = from; at < to; ++at)
            writer.add(postings[at].record, postings[at].kind);
        if (!DBPut(slot, key, writer.packed())) return engineFailure();
        key = entry + postings[first].record;
    }
    return {};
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
    const size_t before = m_packed.size();
    encode(m_packed, m_last, record, kind);
    if (m_packed.size() > engine::kMaxDatum) return m_packed.resize(before), false;
    m_last = record;
    return true;
}

Failure putPosting(FileSlot &slot, const Bytes &entry, const Bytes &record, uint8_t kind) {
    const Bytes chunk = chunkFor(slot, entry, record);
    Datum datum;
    if (DBGetAt(slot, chunk, datum).failed()) return engineFailure();
    if (!splice(datum.bytes, record, kind)) return {};
    if (datum.bytes.size() > engine::kMaxDatum) return divide(slot, entry, chunk, datum.bytes, record);
    return failureUnless(DBPut(slot, chunk, datum.bytes));
}

Failure removePosting(FileSlot &slot, const Bytes &entry, const Bytes &record) {
    const Bytes chunk = chunkFor(slot, entry, record);
    Datum datum;
    const Found found = DBGetAt(slot, chunk, datum);
    if (found.failed()) return engineFailure();
    if (!found || !splice(datum.bytes, record, {})) return {};
    if (!datum.bytes.empty()) return failureUnless(DBPut(slot, chunk, datum.bytes));
    // The entry goes with its last record.
    FileSlot others;
    if (chunk == entry && DBFindPtr(slot, entry, others)) return failureUnless(DBPut(slot, entry, {}));
    if (!DBDelete(slot, chunk)) return engineFailure();
    if (chunk == entry) return {};
    Datum own;
    const bool empty = !DBGetAt(slot, entry, own) || own.bytes.empty();
    return !empty || DBFindPtr(slot, entry, others) || DBDelete(slot, entry) ? Failure() : engineFailure();
}

void eachPosting(FileSlot entries, const Bytes &entry,
                 const std::function<bool(const Bytes &record, uint8_t kind)> &use) {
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
