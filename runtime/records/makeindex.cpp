// Making the index of a field from all records at once.
#include "runtime/records/column.h"
#include "runtime/records/indexes.h"
#include "runtime/records/postings.h"

#include <algorithm>

namespace records {
namespace {

// The records of each entry, collected by key and written in the order of the index.
class IndexMaker {
public:
    IndexMaker(Document &document, const Bytes &field, DataType type)
        : m_document(document), m_field(field), m_type(type), m_all(recordsOf(document, AllRecords)) {
        sortByKey(m_all);
    }

    Failure read(const FieldInfo &info, Progress *progress) {
        std::vector<bool> filled(m_all.size());
        Failure failure;
        if (Column::suits(info)) {
            failure = readColumns(
                m_document, {m_field}, &m_all,
                [&](size_t place, size_t, std::string_view text) {
                    filled[place] = true;
                    add(place, text);
                },
                progress);
        } else {
            FileSlot slot = m_document.read();
            for (size_t place = 0; place < m_all.size() && !failure; ++place) {
                if (progress && !progress->step(int64_t(place) + 1)) return Fail::Stopped;
                for (const IndexEntry &entry :
                     entriesOf(storedValues(m_document, slot, m_all[place], m_field, info), m_type))
                    add(place, entry);
                filled[place] = true;
            }
        }
        for (size_t place = 0; place < m_all.size() && !failure; ++place)
            if (!filled[place]) add(place, IndexEntry{NoValue});
        return failure;
    }

    Failure write(FileSlot &slot) {
        const Bytes index = indexKey(m_field);
        std::vector<std::pair<uint64_t, const Entries::value_type *>> order;
        order.reserve(m_entries.size());
        for (const auto &each : m_entries)
            order.emplace_back(startOf(each.first), &each);
        std::ranges::sort(order, [](const auto &a, const auto &b) {
            return a.first != b.first ? a.first < b.first : a.second->first < b.second->first;
        });
        for (const auto &[start, each] : order) {
            const Bytes key = index + engine::element(each->first);
            for (const auto &[first, packed] : each->second.full)
                if (!DBPut(slot, first.empty() ? key : key + first, packed)) return engineFailure();
            const Bytes &first = each->second.first;
            if (!DBPut(slot, first.empty() ? key : key + first, each->second.writer.packed()))
                return engineFailure();
        }
        for (const auto &[place, entry] : m_late)
            if (Failure failure =
                    putPosting(slot, index + engine::element(entry.text), m_all[place], entry.kind))
                return failure;
        return {};
    }

private:
    struct Records {
        PostingWriter writer;
        Bytes first; // of this datum; empty for the entry's own
        std::vector<std::pair<Bytes, Bytes>> full;
    };
    using Entries = std::unordered_map<Bytes, Records>;

    void add(size_t place, std::string_view text) {
        constexpr size_t MostKnown = 50'000; // of texts that come again and again
        const auto at = m_known.find(m_text.assign(text));
        if (at != m_known.end()) {
            for (const auto &[entry, kind] : at->second)
                add(place, *entry, kind);
            return;
        }
        std::vector<std::pair<Entries::value_type *, uint8_t>> found;
        for (const IndexEntry &entry : entriesOf({{m_type, {m_text, {}, {}}, 0, &m_document}}, m_type)) {
            found.emplace_back(&*m_entries.try_emplace(entry.text).first, entry.kind);
            add(place, *found.back().first, entry.kind);
        }
        if (m_known.size() < MostKnown) m_known.emplace(m_text, std::move(found));
    }
    void add(size_t place, const IndexEntry &entry) {
        add(place, *m_entries.try_emplace(entry.text).first, entry.kind);
    }
    void add(size_t place, Entries::value_type &entry, uint8_t kind) {
        const Bytes &record = m_all[place];
        Records &records = entry.second;
        if (!records.writer.last().empty() && !KeyOrder()(records.writer.last(), record)) {
            m_late.emplace_back(place, IndexEntry{entry.first, kind});
        } else if (!records.writer.add(record, kind)) {
            records.full.emplace_back(records.first, records.writer.packed());
            records.first = record;
            records.writer = {};
            records.writer.add(record, kind);
        }
    }

    Document &m_document;
    const Bytes m_field;
    const DataType m_type;
    std::vector<Bytes> m_all;
    Entries m_entries;
    std::unordered_map<Text, std::vector<std::pair<Entries::value_type *, uint8_t>>> m_known;
    Text m_text;
    std::vector<std::pair<size_t, IndexEntry>> m_late; // records that came out of their order
};

} // namespace

Failure makeIndex(Document &document, const Bytes &field) {
    State &state = stateOf(document);
    const FieldInfo *info = state.definitions().field(field);
    if (!info || !isIndexable(*info)) return {Fail::CannotBeIndexed, {{}, field}};
    if (isIndexed(document, field)) return {};

    const std::unique_ptr<Progress> progress = questions().progress(285, document.recordCount(), true);
    IndexMaker maker(document, field, DataType(info->definition.dataType));
    if (Failure failure = maker.read(*info, progress.get()))
        return failure; // before the action: the file is read faster then
    Action action;
    FileSlot slot = document.lists(), entries;
    if (!DBPutPtr(slot, indexKey(field), entries) || !DBPut(slot, indexKey(field), PackedIndex))
        return engineFailure();
    if (Failure failure = document.readOnly() ? Failure() : markIndexed(document, field)) return failure;
    if (Failure failure = maker.write(slot)) return failure;
    if (Failure failure = action.commit()) return failure;
    state.indexed.reset();
    return {};
}

} // namespace records
