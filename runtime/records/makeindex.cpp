#include "runtime/records/column.h"
#include "runtime/records/indexmaker.h"

#include <algorithm>
#include <chrono>

namespace records {

constexpr size_t MostKnown = 50'000; // of texts that come again and again

IndexMaker::IndexMaker(Document &document, const Bytes &field)
    : m_document(document), m_field(field), m_info(*stateOf(document).definitions().field(field)),
      m_type(DataType(m_info.definition.dataType)), m_all(recordsByKey(document)) {
    m_entries.reserve(std::min(m_all.size(), MostKnown));
}

bool IndexMaker::isLater(const Next &a, const Next &b) {
    return a.first != b.first ? a.first > b.first : a.second->first > b.second->first;
}

Failure IndexMaker::goOn(size_t most, Progress *progress) {
    if (!hasRead()) return read(most, progress);
    Action action;
    if (!m_hasBegun) m_isTemporary = m_document.readOnly();
    if (m_isOutdated || m_isTemporary != m_document.readOnly())
        return Fail::Stopped; // the file's host may have gone
    FileSlot slot = m_isTemporary ? m_document.temporary() : m_document.write();
    Failure failure = m_hasBegun ? Failure() : begin(slot);
    if (!failure) failure = write(slot, most);
    const bool isDone = m_next.empty() && m_late.empty();
    if (!failure && isDone) failure = finish(slot);
    if (!failure) failure = action.commit();
    m_isDone = isDone && !failure;
    return failure;
}

// ---- From the records

Failure IndexMaker::read(size_t most, Progress *progress) {
    const size_t count = std::min(most, m_all.size() - m_read);
    const std::span<const Bytes> records = std::span(m_all).subspan(m_read, count);
    std::vector<bool> filled(count);
    Failure failure;
    if (Column::suits(m_info)) {
        const auto use = [&](size_t place, size_t, std::string_view text) {
            filled[place] = true;
            add(m_read + place, text);
        };
        failure = readColumns(m_document, {m_field}, records, use, {progress, true, count < m_all.size()});
    } else {
        FileSlot slot = m_document.read();
        for (size_t place = 0; place < count; ++place) {
            if (progress && !progress->step(int64_t(m_read + place) + 1)) return Fail::Stopped;
            for (const IndexEntry &entry :
                 entriesOf(storedValues(m_document, slot, records[place], m_field, m_info), m_type))
                add(m_read + place, entry);
            filled[place] = true;
        }
    }
    for (size_t place = 0; place < count && !failure; ++place)
        if (!filled[place]) add(m_read + place, IndexEntry{NoValue});
    m_read += count;
    return failure;
}

void IndexMaker::add(size_t place, std::string_view text) {
    const auto at = m_known.find(m_text.assign(text));
    if (at != m_known.end()) {
        ++m_again;
        for (const auto &[entry, kind] : at->second)
            add(place, *entry, kind);
        return;
    }
    std::vector<std::pair<Entries::value_type *, uint8_t>> found;
    for (const IndexEntry &entry : entriesOf({{m_type, {m_text, {}, {}}, 0, &m_document}}, m_type)) {
        found.emplace_back(&*m_entries.try_emplace(entry.text).first, entry.kind);
        add(place, *found.back().first, entry.kind);
    }
    const size_t known = m_known.size();
    if (known < 1000 || (known < MostKnown && m_again > known / 4)) m_known.emplace(m_text, std::move(found));
}

void IndexMaker::add(size_t place, Entries::value_type &entry, uint8_t kind) {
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

// ---- Into the file, in the order of the index

Failure IndexMaker::begin(FileSlot &slot) {
    FileSlot entries;
    if (!DBPutPtr(slot, indexKey(m_field), entries)) return engineFailure();
    m_next.reserve(m_entries.size());
    for (const auto &each : m_entries)
        m_next.emplace_back(startOf(each.first), &each);
    std::ranges::make_heap(m_next, isLater);
    m_hasBegun = true;
    return {};
}

Failure IndexMaker::write(FileSlot &slot, size_t most) {
    const Bytes index = indexKey(m_field);
    std::vector<engine::KeyedDatum> data;
    for (; !m_next.empty() && data.size() < most; m_next.pop_back()) {
        std::ranges::pop_heap(m_next, isLater);
        const auto &[text, records] = *m_next.back().second;
        const Bytes key = index + engine::element(text);
        for (const auto &[first, packed] : records.full)
            data.push_back({key + first, packed});
        data.push_back({key + records.first, records.writer.packed()});
    }
    if (!DBPutMany(slot, std::move(data))) return engineFailure();
    for (size_t done = 0; m_next.empty() && !m_late.empty() && done < most; ++done) {
        const auto &[place, entry] = m_late.back();
        if (Failure failure = putPosting(slot, index + engine::element(entry.text), m_all[place], entry.kind))
            return failure;
        m_late.pop_back();
    }
    return {};
}

Failure IndexMaker::finish(FileSlot &slot) {
    if (!DBPut(slot, indexKey(m_field), PackedIndex)) return engineFailure();
    if (Failure failure = m_isTemporary ? Failure() : markIndexed(m_document, m_field)) return failure;
    const auto forget = [](State &state) { state.indexed.reset(); };
    forget(stateOf(m_document));
    undo(m_document, forget);
    return {};
}

// ---- At once, or little by little

Failure makeIndex(Document &document, const Bytes &field) {
    constexpr size_t AtOnce = 20'000;
    State &state = stateOf(document);
    const FieldInfo *info = state.definitions().field(field);
    if (!info || !isIndexable(*info)) return {Fail::CannotBeIndexed, {{}, field}};
    if (isIndexed(document, field)) return {};
    std::erase(state.wished, field);
    stopMaker(state, field);

    const std::unique_ptr<Progress> progress = questions().progress(285, document.recordCount(), true);
    settleOnDisk(document.read());
    Action action;
    IndexMaker maker(document, field);
    if (!maker.hasRead())
        if (Failure failure = maker.goOn(size_t(-1), progress.get())) return failure;
    while (!maker.isDone())
        if (Failure failure = maker.goOn(AtOnce)) return failure;
    return action.commit();
}

void stopMaker(State &state, const Bytes &field) {
    if (!state.making || (!field.empty() && state.making->field() != field)) return;
    state.making->outdate();
    state.making.reset();
}

void wishIndex(Document &document, const Bytes &field) {
    State &state = stateOf(document);
    if (!std::ranges::count(state.wished, field)) state.wished.push_back(field);
}

bool makeWishedIndexes(int milliseconds) {
    constexpr size_t AtOnce = 2000;
    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + std::chrono::milliseconds(milliseconds);
    for (Document *document : openDocuments()) {
        State &state = stateOf(*document);
        while (!state.wished.empty()) {
            const Bytes field = state.wished.back();
            const FieldInfo *info = state.definitions().field(field);
            if (!info || !isIndexable(*info) || isIndexed(*document, field)) {
                state.wished.pop_back();
                continue;
            }
            if (Clock::now() >= end) return true;
            if (!state.making || state.making->field() != field) {
                settleOnDisk(document->read());
                state.making = std::make_shared<IndexMaker>(*document, field);
            }
            const std::shared_ptr<IndexMaker> making = state.making;
            const Failure failure = making->goOn(AtOnce);
            if ((!failure && !making->isDone()) || !state.making) continue;
            state.making.reset();
            std::erase(state.wished, field); // what the disk does not take now the next find wishes for again
        }
    }
    return false;
}

} // namespace records
