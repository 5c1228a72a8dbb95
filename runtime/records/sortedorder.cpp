// The sorted order of what is shown, as records come and change: it stays until the window is sorted again.
#include "runtime/records/sorting.h"
#include "runtime/records/sortkeys.h"
#include "runtime/records/summaries.h"

#include <algorithm>

namespace records {
namespace {

// The leaf of the stored order where the values that a record has now lead to; nothing when they have changed
// since.
std::optional<KeyListState> leafByValues(Document &document, FileSlot slot, const Bytes &record) {
    FileSlot pages;
    KeyListState leaf;
    if (!DBFindPtr(slot, at::Sorted, pages) || !DBNextKey(pages, leaf.page)) return {};
    Bytes below;
    for (const SortField &field : sortOrder(document)) {
        if (field.isSummary) continue;
        if (leaf.level++ > 0) {
            if (!DBGet(slot, at::Sorted + leaf.page + leaf.entry, below)) return {};
            leaf.page = below;
        }
        const Answer<Bytes> key = SortKeys(document, field).of(record);
        if (!key) return {};
        leaf.entry = engine::element(*key);
        // Files may have been sorted when keys were shorter.
        if (!DBKeyExists(slot, at::Sorted + leaf.page + leaf.entry))
            leaf.entry = engine::element(key->substr(0, FormerSortKey));
    }
    if (!DBKeyExists(slot, at::Sorted + leaf.page + leaf.entry + record)) return {};
    return leaf;
}

// Records that were made or changed since the sort lie behind one that its values still lead to.
std::optional<KeyListState> leafOf(Document &document, const Order &order, int place) {
    constexpr int MostChanged = 50;
    const Bytes &record = order.records[size_t(place)];
    FileSlot slot = document.lists();
    if (const KeyListState &last = stateOf(document).lastLeaf;
        last.level && DBKeyExists(slot, at::Sorted + last.page + last.entry + record))
        return last;
    for (int before = place; before >= std::max(0, place - MostChanged); --before) {
        Bytes item = order.records[size_t(before)];
        const std::optional<KeyListState> leaf = leafByValues(document, slot, item);
        KeyList list;
        if (!leaf || !KeyListRestore(slot, at::Sorted, list, *leaf, item)) continue;
        int breakLevel = 0;
        for (int steps = place - before; steps > 0; --steps)
            if (!KeyListNext(list, 0, breakLevel, item)) return {};
        return item == record ? std::optional(GetKeyListState(list)) : std::nullopt;
    }
    return {};
}

} // namespace

void noteSortedValues(Document &document, const std::function<bool(const Bytes &field)> &isChanged) {
    if (sortState(document) != SortState::Sorted) return;
    // Calculations that are not stored are nowhere among what was written.
    const auto follows = [&](const Bytes &field) {
        return std::ranges::any_of(stateOf(document).definitions().fields, [&](const auto &each) {
            return std::ranges::count(each.second.dependents, field, &Dependent::field) > 0 &&
                   isChanged(each.first);
        });
    };
    for (const SortField &field : sortOrder(document)) {
        const Bytes &key = field.field.field;
        if (!field.field.relationship.empty() || !(isChanged(key) || follows(key))) continue;
        keepSortState(document, SortState::Changed);
        note(document, Change::List, shownList(document));
        return;
    }
}

int appendSorted(Document &document, const Bytes &record) {
    if (writeSortedOrder(document)) return 0;
    FileSlot slot = document.lists();
    KeyList order;
    Bytes last;
    int32_t added = 0;
    if (!KeyListOpenLast(slot, at::Sorted, order, last) || !KeyListAppend(order, record, added)) return 0;
    keepSortState(document, SortState::Changed);
    return order.level;
}

bool insertSorted(Document &document, const Bytes &record, const Bytes &after) {
    State &state = stateOf(document);
    const Bytes list = shownList(document);
    Records known = after.empty() ? nullptr : state.order(list);
    const int current = known ? known->find(after) : -1;
    if (current < 0 || writeSortedOrder(document)) return false;
    const std::optional<KeyListState> leaf = leafOf(document, *known, current);
    FileSlot slot = document.lists();
    if (!leaf || !KeyListPutItem(slot, at::Sorted, *leaf, record)) return false;
    state.lastLeaf = *leaf;
    keepSortState(document, SortState::Changed);

    // Behind all that are equal to the current one: their leaf has them by key.
    const int place = known->groupOf(current, leaf->level).second;
    known.reset();
    std::shared_ptr<Order> &order = state.orders[list];
    if (order.use_count() > 1) order = std::make_shared<Order>(*order);
    order->records.insert(order->records.begin() + place, record);
    order->shared.insert(order->shared.begin() + place, uint8_t(leaf->level));
    if (state.summaries) state.summaries->inserted(place);
    note(document, Change::List, list);
    undo(document, [list](State &state) { state.orders.erase(list); });
    return true;
}

} // namespace records
