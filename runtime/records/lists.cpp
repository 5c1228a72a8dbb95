#include "runtime/records/lists.h"

#include "runtime/records/summaries.h"

#include <algorithm>
#include <utility>

namespace records {
namespace {

bool isShownSorted(Document &document, const Bytes &list) {
    return sortState(document) != SortState::Unsorted && list == shownList(document);
}

// Null when it cannot be read: the records are there without it.
std::shared_ptr<Order> readSorted(Document &document) {
    if (const auto &unwritten = stateOf(document).unwritten) return unwritten->order;
    auto order = std::make_shared<Order>();
    order->byKey = false;
    KeyList walk;
    Bytes record;
    FileSlot slot = document.lists();
    int breakLevel = 0; // level of the pages at which two neighbours part: the first differing sort field
    Found found = KeyListOpenFirst(slot, at::Sorted, walk, record);
    for (; found; found = KeyListNext(walk, 0, breakLevel, record)) {
        order->records.push_back(record);
        order->shared.push_back(uint8_t(std::clamp(breakLevel - 1, 0, 255)));
    }
    return found.failed() ? nullptr : order;
}

std::shared_ptr<Order> readByKey(Document &document, const Bytes &list) {
    constexpr int Many = 20000;
    FileSlot slot = listSlot(document, list, false), records;
    Found read = DBFindPtr(slot, list, records);
    if (!read && !read.failed() && list != AllRecords) return nullptr;
    auto order = std::make_shared<Order>();
    if (read) {
        if (document.recordCount() > Many) settleOnDisk(slot);
        if (list == AllRecords)
            order->records.reserve(size_t(std::max(0, document.recordCount())) + 10000); // and some new ones
        const Bytes counter = at::LastKey;
        read = DBWalk(records, {}, [&](std::string_view key, std::string_view) {
            // Requests have their criteria below them.
            if (engine::firstElement(key).size() == key.size() && key != counter)
                order->records.emplace_back(key);
            return true;
        });
    } else if (!read.failed()) {
        order->records = DBKeysBelow(slot, at::Records); // the file keeps no list, and cannot be written
    }
    if (read.failed()) {
        if (const auto &report = databaseServices().reportFileFailure) report(document.path(), read.error());
        order->records.clear(); // a part of them would pass for all
    }
    return order;
}

} // namespace

Failure writeSortedOrder(Document &document) {
    const auto unwritten = std::exchange(stateOf(document).unwritten, nullptr);
    if (!unwritten) return {};
    undo(document, [unwritten](State &state) { state.unwritten = unwritten; });
    return unwritten->write();
}

FileSlot listSlot(Document &document, const Bytes &list, bool write) {
    if (list == AllRecords) return write ? document.write() : document.read();
    if (list == FoundSetList || list.starts_with(at::RequestTree)) return document.lists();
    return document.temporary();
}

Records State::order(const Bytes &list) {
    if (const auto known = orders.find(list); known != orders.end()) return known->second;
    std::shared_ptr<Order> order = isShownSorted(document, list) ? readSorted(document) : nullptr;
    if (!order) order = readByKey(document, list);
    if (order) {
        orders[list] = order;
        undo(document, [list](State &state) { state.orders.erase(list); }); // as the action has left it
    }
    return order;
}

void listChanged(Document &document, const Bytes &list) {
    State &state = stateOf(document);
    state.orders.erase(list);
    state.forgetSummaries();
    note(document, Change::List, list);
}

Bytes shownList(Document &document) {
    FileSlot slot = listsOf(document);
    return DBKeyExists(slot, FoundSetList) ? FoundSetList : AllRecords;
}

int choicesOf(Document &document) {
    return stateOf(document).choices;
}

static void countChoice(Document &document) {
    ++stateOf(document).choices;
    undo(document, [](State &state) { --state.choices; });
}

Failure showAllRecords(Document &document) {
    countChoice(document);
    if (shownList(document) == AllRecords) return {};
    if (Failure failure = setSortState(document, SortState::Unsorted)) return failure;
    FileSlot slot = document.lists();
    if (!DBDelete(slot, FoundSetList)) return engineFailure();
    listChanged(document, FoundSetList);
    return {};
}

Failure showFoundSet(Document &document, const std::vector<Bytes> &records) {
    countChoice(document);
    if (Failure failure = setSortState(document, SortState::Unsorted)) return failure;
    return writeList(document, FoundSetList, records);
}

Failure showOmitted(Document &document) {
    const std::vector<Bytes> all = recordsOf(document, AllRecords);
    if (shownList(document) == AllRecords) return showFoundSet(document, {}); // nothing is left out
    std::vector<Bytes> found = recordsOf(document, FoundSetList), omitted;
    if (found.empty()) return showAllRecords(document);
    std::ranges::sort(found, KeyOrder());
    for (const Bytes &record : all) {
        if (!std::ranges::binary_search(found, record, KeyOrder())) omitted.push_back(record);
    }
    return showFoundSet(document, omitted);
}

Failure omitRecords(RecordCursor &cursor, int count) {
    Document *document = cursor.document();
    if (!document) return Fail::NoRecord;
    int at = cursor.number() - 1;
    if (at < 0) return Fail::NoRecord;
    if (count == 1 && cursor.list() == FoundSetList) { // scripts leave out thousands, one by one
        const Bytes record = cursor.record();
        touchSummaries(*document, record);
        Failure failure = dropFromSorted(*document, {record});
        if (!failure) failure = dropFromList(*document, FoundSetList, record);
        if (!failure) moveOn(cursor, at + 1);
        return failure;
    }
    std::vector<Bytes> left = recordsOf(*document, cursor.list());
    const SortState sorted = sortState(*document);
    if (Failure failure = writeSortedOrder(*document)) return failure;
    // Behind the last one it goes on with those before.
    count = std::clamp(count, 0, int(left.size()));
    at = std::min(at, int(left.size()) - count);
    const auto first = left.begin() + at, last = first + count;
    FileSlot slot = document->lists();
    if (sorted != SortState::Unsorted && !KeyListRemoveItems(slot, at::Sorted, {first, last}))
        return engineFailure();
    left.erase(first, last);
    if (at == int(left.size())) --at;
    // The sorted order stays as it is; the set itself is kept by key.
    if (Failure failure = writeList(*document, FoundSetList, left)) return failure;
    if (sorted != SortState::Unsorted) stateOf(*document).orders.clear();
    const Bytes record = left.empty() ? Bytes() : left[std::max(at, 0)];
    cursor = RecordCursor(*document, FoundSetList);
    cursor.place(record);
    return {};
}

std::vector<Bytes> recordsByKey(Document &document) {
    const std::shared_ptr<Order> all =
        isShownSorted(document, AllRecords) ? readByKey(document, AllRecords) : nullptr;
    return all ? std::move(all->records) : recordsOf(document, AllRecords);
}

std::vector<Bytes> recordsOf(Document &document, const Bytes &list) {
    const Records order = stateOf(document).order(list);
    return order ? order->records : std::vector<Bytes>();
}

Failure writeList(Document &document, const Bytes &list, const std::vector<Bytes> &records) {
    FileSlot slot = listSlot(document, list, true), entries;
    if (!DBPutPtr(slot, list, entries)) return engineFailure();
    constexpr size_t AtOnce = 20'000;
    for (size_t at = 0; at < records.size();) {
        std::vector<engine::KeyedDatum> some;
        for (const size_t end = std::min(at + AtOnce, records.size()); at < end; ++at)
            some.push_back({records[at], {}});
        if (!DBPutMany(entries, std::move(some))) return engineFailure();
    }
    listChanged(document, list);
    return {};
}

void setLastVisited(Document &document, const Bytes &record) {
    stateOf(document).visited = record;
}

namespace {

bool isThere(Document &document, const Bytes &record) {
    FileSlot slot = document.read();
    return !record.empty() && DBKeyExists(slot, at::Records + record);
}

} // namespace

void setLastEntered(Document &document, const Bytes &record) {
    State &state = stateOf(document);
    if (record == state.entered) return;
    const Bytes last = std::exchange(state.entered, record);
    if (isThere(document, last)) state.enteredBefore = last;
}

Bytes lastEntered(Document &document, bool before) {
    const State &state = stateOf(document);
    const Bytes &record = before ? state.enteredBefore : state.entered;
    return isThere(document, record) ? record : Bytes();
}

SortState sortState(Document &document) {
    State &state = stateOf(document);
    if (state.sorted == SortState::Unknown) {
        FileSlot slot = document.lists();
        state.sorted = SortState::Unsorted;
        if (DBKeyExists(slot, at::Sorted))
            state.sorted = windowState(document).sortState == 2 ? SortState::Changed : SortState::Sorted;
    }
    return state.sorted;
}

namespace {

// What is shown stays the same, sums over all of it too.
void orderChanged(Document &document) {
    State &state = stateOf(document);
    state.valuesChange();
    undo(document, [](State &state) { state.forgetSummaries(); });
    if (state.summaries) {
        state.summaries = std::make_shared<Summaries>(*state.summaries);
        state.summaries->reorder(document);
    }
    for (const Bytes &list : {AllRecords, FoundSetList}) {
        state.orders.erase(list);
        note(document, Change::List, list);
    }
}

} // namespace

void keepSortState(Document &document, SortState sorted) {
    State &state = stateOf(document);
    const SortState before = std::exchange(state.sorted, sorted);
    if (sorted == before) return;
    undo(document, [before](State &state) { state.sorted = before; });
    if (sorted == SortState::Unsorted || document.hasOwnLists()) return; // that there is no order tells it
    WindowStateRecord window = windowState(document);
    if (std::exchange(window.sortState, uint8_t(sorted)) != uint8_t(sorted))
        writeWindowState(document, window); // a disk that does not take it takes nothing else of the action
}

Failure setSortState(Document &document, SortState sorted) {
    State &state = stateOf(document);
    const SortState before = sortState(document);
    if (sorted == SortState::Unsorted) {
        if (const auto unwritten = std::exchange(state.unwritten, nullptr))
            undo(document, [unwritten](State &state) { state.unwritten = unwritten; });
        FileSlot slot = document.lists();
        if (DBKeyExists(slot, at::Sorted) && !DBDelete(slot, at::Sorted)) return engineFailure();
    }
    if (sorted == before && sorted == SortState::Unsorted) return {};
    keepSortState(document, sorted);
    orderChanged(document);
    return {};
}

Failure resetRequests(Document &document) {
    FileSlot slot = document.lists(), requests;
    State &state = stateOf(document);
    const Bytes all = at::RequestTree;
    std::erase_if(state.edits, [&](const auto &edit) { return edit.first.starts_with(all); });
    DBDelete(slot, all);
    if (!DBPutPtr(slot, RequestList, requests)) return engineFailure();
    listChanged(document, RequestList);
    RecordCursor cursor(document, RequestList);
    if (Failure failure = addRecord(cursor)) return failure;
    return endEdit(cursor);
}

bool hasCriteria(Document &document) {
    FileSlot slot = document.lists();
    for (const Bytes &request : recordsOf(document, RequestList)) {
        FileSlot values;
        Bytes key;
        if (DBFindPtr(slot, RequestList + request, values) && DBNextKey(values, key)) return true;
    }
    return false;
}

} // namespace records
