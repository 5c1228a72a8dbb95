#include "runtime/records/follow.h"

#include "runtime/records/state.h"

#include <algorithm>

namespace records {

std::vector<Bytes> editedRecords(Document &document) {
    std::vector<Bytes> places;
    for (const auto &[place, edit] : stateOf(document).edits)
        if (edit.mayChange && place.starts_with(at::Records)) places.push_back(place);
    return places;
}

Failure followOthers(Document &document, const std::vector<Change> &changes) {
    State &state = stateOf(document);
    std::set<Bytes> gone;
    std::vector<Bytes> made;
    for (const Change &change : changes) {
        if (change.kind == Change::Deleted) gone.insert(change.key);
        if (change.kind == Change::Added) made.push_back(change.key);
    }
    state.valuesWritten();
    state.forget(Change::TakenBack);
    stopMaker(state);
    state.orders.clear();
    if (gone.empty() && made.empty()) return {};

    Action action;
    if (!gone.empty())
        if (Failure failure = dropFromSorted(document, gone)) return failure;
    FileSlot lists = document.lists();
    if (DBKeyExists(lists, FoundSetList)) {
        for (const Bytes &record : gone)
            if (Failure failure = dropFromList(document, FoundSetList, record)) return failure;
    } else if (sortState(document) != SortState::Unsorted) {
        for (const Bytes &record : made)
            if (!gone.contains(record) && !appendSorted(document, record))
                return setSortState(document, SortState::Unsorted);
    }
    note(document, Change::List, shownList(document));
    return action.commit();
}

} // namespace records
