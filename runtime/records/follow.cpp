#include "runtime/records/follow.h"

#include "runtime/records/state.h"

#include <algorithm>

namespace records {
namespace {

struct Moved {
    std::set<Bytes> gone;
    std::vector<Bytes> made;
};

// The list of all records in memory is kept up: reading it takes long in a large file.
void updateAll(State &state, const Moved &moved) {
    const auto known = state.orders.find(AllRecords);
    if (known == state.orders.end() || (moved.gone.empty() && moved.made.empty())) return;
    std::shared_ptr<Order> &order = known->second;
    if (!order || !order->byKey) return;
    if (order.use_count() > 1) order = std::make_shared<Order>(*order);
    std::vector<Bytes> &records = order->records;
    if (!moved.gone.empty())
        std::erase_if(records, [&](const Bytes &record) { return moved.gone.contains(record); });
    for (const Bytes &record : moved.made) {
        const auto at = std::ranges::lower_bound(records, record, KeyOrder());
        if (!moved.gone.contains(record) && (at == records.end() || *at != record))
            records.insert(at, record);
    }
}

} // namespace

std::vector<Bytes> editedRecords(Document &document) {
    std::vector<Bytes> places;
    for (const auto &[place, edit] : stateOf(document).edits)
        if (edit.mayChange && place.starts_with(at::Records)) places.push_back(place);
    return places;
}

Failure followOthers(Document &document, const std::vector<Change> &changes) {
    State &state = stateOf(document);
    Moved moved;
    bool unknown = false;
    for (const Change &change : changes) {
        if (change.kind == Change::Deleted) moved.gone.insert(change.key);
        if (change.kind == Change::Added) moved.made.push_back(change.key);
        unknown = unknown || change.kind == Change::TakenBack;
    }
    state.valuesWritten();
    state.forget(Change::TakenBack);
    stopMaker(state);
    if (unknown)
        state.orders.clear();
    else
        updateAll(state, moved);
    if (moved.gone.empty() && moved.made.empty()) return {};

    Action action;
    if (!moved.gone.empty()) {
        if (Failure failure = dropFromSorted(document, moved.gone)) return failure;
    }
    const bool sorted = sortState(document) != SortState::Unsorted;
    if (sorted) state.orders.erase(shownList(document));
    FileSlot lists = document.lists();
    if (DBKeyExists(lists, FoundSetList)) {
        for (const Bytes &record : moved.gone)
            if (Failure failure = dropFromList(document, FoundSetList, record)) return failure;
    } else if (sorted) {
        for (const Bytes &record : moved.made)
            if (!moved.gone.contains(record) && !appendSorted(document, record))
                return setSortState(document, SortState::Unsorted);
    }
    note(document, Change::List, shownList(document));
    return action.commit();
}

} // namespace records
