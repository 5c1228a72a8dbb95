#include "runtime/records/walk.h"

#include "runtime/records/sortkeys.h"
#include "runtime/records/summaries.h"

namespace records {

// As it was when the walk began.
struct Walk::Order {
    mutable Records records;
    mutable bool hasGroups = false; // see groups(): who asks for none need not wait for them
    std::vector<int> places;        // in the window's order, where groups have another one
    std::shared_ptr<Summaries> summaries;
    int levels = 0;
    int64_t deletions = 0; // in the file, so far
};

namespace {

std::vector<CatalogKey> sortFields(Document &document) {
    std::vector<CatalogKey> fields;
    for (const SortField &each : sortOrder(document))
        if (!each.isSummary) fields.push_back(each.field);
    return fields;
}

struct Group {
    int first, last; // one beyond
    int outer;       // first record of the group around it
    Bytes key;       // of its summary
};

Answer<std::vector<Group>> groupsOf(Document &document, const Order &order, const SortField &by, int level,
                                    Summaries &summaries) {
    const CatalogKey breakField = sortFields(document)[level - 1];
    RecordCursor cursor(document, AllRecords);
    std::vector<Group> groups;
    int outer = 0;
    for (int at = 0; at < int(order.records.size()); at = groups.back().last) {
        cursor.place(order.records[at]);
        const Answer<Held> held = holderOf(cursor, by.field);
        if (!held || !held->info->is(FieldDefinition::Summary))
            return Failure{Fail::WrongSortOrder, by.field};
        const Answer<FieldValue> value = summaries.get(*held, breakField, order, at);
        if (!value) return value.failure();
        if (value->text.text == "?") return {};
        Bytes key = sortKey(*value, value->type);
        if (by.order == SortField::Down) key = downwards(std::move(key), value->type);
        if (order.shared[at] < level - 1) outer = at;
        groups.push_back({at, order.groupOf(at, level).second, outer, std::move(key)});
    }
    return groups;
}

// The records in the order of their groups.
std::shared_ptr<Order> reordered(const Order &former, std::vector<Group> groups, int level,
                                 std::vector<int> &places) {
    std::ranges::stable_sort(groups, [](const Group &a, const Group &b) {
        return a.outer != b.outer ? a.outer < b.outer : a.key < b.key;
    });
    auto order = std::make_shared<Order>();
    order->byKey = false;
    int outer = -1;
    for (const Group &group : groups) {
        for (int at = group.first; at < group.last; ++at) {
            places.push_back(at);
            order->records.push_back(former.records[at]);
            order->shared.push_back(former.shared[at]);
        }
        // The groups around keep their order: the first one in each begins as the former first one did.
        const bool isFirst = std::exchange(outer, group.outer) != group.outer;
        order->shared[order->shared.size() - size_t(group.last - group.first)] =
            isFirst ? former.shared[group.outer] : uint8_t(level - 1);
    }
    return order;
}

} // namespace

Walk::Walk(Document &document, const WalkOptions &options) {
    const Bytes shown = shownList(document), list = options.list.empty() ? shown : options.list;
    State &state = stateOf(document);
    auto order = std::make_shared<Order>();
    m_order = order;
    m_cursor = RecordCursor(document, list);
    order->deletions = state.deletions;
    order->records = state.order(list);
    if (!order->records) order->records = std::make_shared<records::Order>();
    if (list == shown && !state.summaries) state.summaries = std::make_shared<Summaries>(document);
    order->summaries = list == shown ? state.summaries : std::make_shared<Summaries>(document);
    if (!order->records->byKey) order->levels = int(sortFields(document).size());

    const int level = options.groupLevel ? options.groupLevel : order->levels;
    if (!options.groupsBy || level < 1 || level > order->levels) return;
    const auto groups = groupsOf(document, this->groups(), *options.groupsBy, level, *order->summaries);
    if (!groups) return;
    order->records = reordered(*order->records, *groups, level, order->places);
    order->summaries = std::make_shared<Summaries>(document);
}

const records::Order &Walk::groups() const {
    Document *document = m_cursor.document();
    if (document && !std::exchange(m_order->hasGroups, true))
        m_order->records = withGroupsOfNow(*document, m_order->records);
    return *m_order->records;
}

int Walk::count() const {
    return int(m_order->records->records.size());
}

const Bytes &Walk::recordAt(int position) const {
    return m_order->records->records[size_t(position - 1)];
}

bool Walk::isThere(int position) const {
    Document *document = m_cursor.document();
    if (!document || position < 1 || position > count()) return false;
    if (stateOf(*document).deletions == m_order->deletions) return true;
    FileSlot slot = document->read();
    return DBKeyExists(slot, at::Records + m_order->records->records[position - 1]);
}

bool Walk::goTo(int position) {
    if (!isThere(position)) return false;
    m_position = position;
    const int place = position - 1;
    m_cursor.place(m_order->records->records[place],
                   m_order->places.empty() ? place : m_order->places[place]);
    return true;
}

bool Walk::next() {
    for (int position = m_position + 1; position <= count(); ++position)
        if (goTo(position)) return true;
    return false;
}

int Walk::group() const {
    const auto &shared = groups().shared;
    int common = m_order->levels, place = m_position - 1;
    if (common == 0 || place < 0) return 0;
    for (; place > 0; --place) {
        common = std::min<int>(common, shared[place]);
        if (isThere(place)) break; // the record before
    }
    if (place == 0) return 1;
    return common == m_order->levels ? 0 : common + 1;
}

Answer<FieldValue> Walk::summary(const CatalogKey &field, const CatalogKey &breakField) const {
    const Answer<Held> held = holderOf(m_cursor, field);
    if (!held) return held.failure();
    if (!mayRead(held->document(), *held->info)) return Failure{Fail::FieldHidden, field};
    const bool own = &held->document() == m_cursor.document(); // else it sums up what that file shows
    if (!own) return summaryOf(*held, breakField);
    return m_order->summaries->get(*held, breakField, groups(), m_position - 1);
}

} // namespace records
