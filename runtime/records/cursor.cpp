#include "runtime/records/cursor.h"

#include "runtime/records/state.h"

#include <algorithm>

namespace records {

struct RecordCursor::Place {
    int document = 0;
    Bytes list, record, relationship;
    std::shared_ptr<const RecordCursor> master, chosen;
    int near = 0; // index where the record was last seen
    Answer<Records> (*rowsOf)(const RecordCursor &master, const Bytes &relationship) = relatedRecords;

    Records order(const RecordCursor &cursor) const {
        if (master) return rowsOf(*master, relationship).valueOr(nullptr);
        Document *file = cursor.document();
        return file ? stateOf(*file).order(list) : nullptr;
    }
};

void sortByKey(std::vector<Bytes> &records) {
    if (std::ranges::is_sorted(records, KeyOrder())) return;
    const std::vector<Bytes> before = std::move(records);
    std::vector<std::pair<uint64_t, const Bytes *>> places;
    places.reserve(before.size());
    for (const Bytes &record : before)
        places.emplace_back(startOf(std::string_view(record).substr(std::min<size_t>(1, record.size()))),
                            &record);
    std::ranges::sort(places, [](const auto &a, const auto &b) {
        return a.first != b.first ? a.first < b.first : KeyOrder()(*a.second, *b.second);
    });
    records.clear();
    records.reserve(before.size());
    for (const auto &[start, record] : places)
        records.push_back(*record);
}

int Order::find(const Bytes &record, int near) const {
    const int size = int(records.size());
    if (near >= 0 && near < size && records[near] == record) return near;
    if (byKey) {
        const int place = placeOf(record);
        return place < size && records[place] == record ? place : -1;
    }
    const auto at = std::ranges::find(records, record);
    return at == records.end() ? -1 : int(at - records.begin());
}

int Order::placeOf(const Bytes &record) const {
    return int(std::ranges::lower_bound(records, record, KeyOrder()) - records.begin());
}

std::pair<int, int> Order::groupOf(int place, int level) const {
    const auto joins = [&](int index) { return index < int(shared.size()) && shared[index] >= level; };
    int first = place, last = place + 1;
    while (first > 0 && joins(first))
        --first;
    while (last < int(records.size()) && joins(last))
        ++last;
    return {first, last};
}

RecordCursor::RecordCursor(Document &document, Bytes list) : m_place(std::make_shared<Place>()) {
    m_place->document = document.id();
    m_place->list = std::move(list);
}

Answer<RecordCursor> RecordCursor::related(const RecordCursor &master, const Bytes &relationship, int row) {
    Document *file = master.document();
    if (!file) return {};
    const auto &known = stateOf(*file).definitions().relationships;
    if (!known.contains(relationship)) return Fail::NoRelationship;
    const Answer<Document *> other = reach(*file, relationship);
    if (!other) return other.failure();

    RecordCursor cursor(**other, at::RelatedRecords + master.record() + relationship);
    cursor.m_place->relationship = relationship;
    cursor.m_place->master = std::make_shared<RecordCursor>(master);
    return cursor.onRow(row);
}

Answer<RecordCursor> RecordCursor::inPortal(const RecordCursor &master, const Bytes &relationship, int row) {
    Answer<RecordCursor> cursor = related(master, relationship, 0);
    if (!cursor) return cursor;
    cursor->mine().rowsOf = portalRecords;
    return cursor->onRow(row);
}

Answer<RecordCursor> RecordCursor::onRow(int row) {
    if (row == 0) return *this;
    const Answer<Records> records = m_place->rowsOf(*master(), relationship());
    if (records.failed()) return records.failure();
    if (!goTo(row)) return {};
    return *this;
}

RecordCursor::Place &RecordCursor::mine() {
    if (!m_place) m_place = std::make_shared<Place>();
    if (m_place.use_count() > 1) m_place = std::make_shared<Place>(*m_place);
    return *m_place;
}

Document *RecordCursor::document() const {
    return m_place ? documentById(m_place->document) : nullptr;
}

const Bytes &RecordCursor::list() const {
    static const Bytes none;
    return m_place ? m_place->list : none;
}

const Bytes &RecordCursor::record() const {
    static const Bytes none;
    return m_place ? m_place->record : none;
}

const RecordCursor *RecordCursor::master() const {
    return m_place ? m_place->master.get() : nullptr;
}

const Bytes &RecordCursor::relationship() const {
    static const Bytes none;
    return m_place ? m_place->relationship : none;
}

bool RecordCursor::isRequest() const {
    return list().starts_with(at::RequestTree);
}

void RecordCursor::choose(RecordCursor related) {
    mine().chosen = std::make_shared<RecordCursor>(std::move(related));
}

const RecordCursor *RecordCursor::chosen(const Bytes &relationship) const {
    const RecordCursor *related = m_place ? m_place->chosen.get() : nullptr;
    if (!related || related->relationship() != relationship) return nullptr;
    return related->master() && related->master()->record() == record() ? related : nullptr;
}

RecordCursor RecordCursor::withoutChoice() const {
    if (!m_place || !m_place->chosen) return *this;
    RecordCursor plain = *this;
    plain.mine().chosen = nullptr;
    return plain;
}

int RecordCursor::count() const {
    const Records order = m_place ? m_place->order(*this) : nullptr;
    return order ? int(order->records.size()) : 0;
}

int RecordCursor::number() const {
    if (record().empty()) return 0;
    const Records order = m_place->order(*this);
    const int at = order ? order->find(record(), m_place->near) : -1;
    if (at >= 0) m_place->near = at;
    return at + 1;
}

bool RecordCursor::goTo(int number) {
    const Records order = m_place ? m_place->order(*this) : nullptr;
    if (!order || number < 1 || number > int(order->records.size())) {
        place({});
        return false;
    }
    place(order->records[number - 1]);
    m_place->near = number - 1;
    return true;
}

bool RecordCursor::goTo(const Bytes &record) {
    const Records order = m_place ? m_place->order(*this) : nullptr;
    const int at = order ? order->find(record, m_place->near) : -1;
    return at >= 0 && goTo(at + 1);
}

bool RecordCursor::step(int by) {
    const Records order = m_place ? m_place->order(*this) : nullptr;
    if (!order) return false;
    const int size = int(order->records.size());
    int at = order->find(record(), m_place->near);
    if (at < 0) { // its record has gone: the next one stands there now
        at = order->byKey ? order->placeOf(record()) : std::min(m_place->near, size);
        if (by > 0) --by;
    }
    const int64_t target = int64_t(at) + by;
    return target >= 0 && target < size && goTo(int(target) + 1);
}

void RecordCursor::place(const Bytes &record, int near) {
    if (!m_place && record.empty()) return;
    Place &place = mine();
    place.record = record;
    if (near >= 0) place.near = near;
}

} // namespace records
