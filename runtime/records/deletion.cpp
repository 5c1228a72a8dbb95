#include "runtime/records/indexes.h"
#include "runtime/records/summaries.h"

#include <algorithm>

namespace records {
namespace {

// What goes, file by file.
using Doomed = std::map<Document *, std::set<Bytes>>;

// From the file, its indexes and its lists; not from a sorted order.
Failure removeOne(Document &document, const Bytes &record) {
    State &state = stateOf(document);
    const Bytes place = at::Records + record;
    if (Failure failure = lockedByOthers(document, place)) return failure;
    touchSummaries(document, record);
    if (Failure failure = releaseEdited(document, place)) return failure;
    if (auto edit = state.edits.extract(place)) {
        undo(document, [place, held = std::make_shared<Edit>(std::move(edit.mapped()))](State &state) {
            state.edits[place] = *held;
        });
    }
    FileSlot slot = document.write();
    if (!DBKeyExists(slot, place)) return {};
    if (Failure failure = unindexRecord(document, record)) return failure;
    if (Failure failure = releaseItems(document, record)) return failure;
    for (const Bytes &list : {AllRecords, FoundSetList}) {
        if (Failure failure = dropFromList(document, list, record)) return failure;
    }
    slot = document.write();
    if (!DBDelete(slot, place)) return engineFailure();
    state.valuesWritten();
    ++state.deletions;
    note(document, Change::Deleted, record);
    return {};
}

// A field that is unique or a serial number tells whose the related records are. Copies and imports may have
// the number of another record, which keeps them.
Answer<bool> areAnothers(const RecordCursor &master, const Bytes &field, const std::set<Bytes> &doomed) {
    Document &document = *master.document();
    const FieldInfo *info = stateOf(document).definitions().field(field);
    if (!info || !(info->definition.validation & ValidUnique || info->definition.options & EntersSerial))
        return false;
    const Answer<FieldValue> value = getValue(master, {{}, field});
    if (!value) return value.failure();
    const Answer<std::vector<Bytes>> same = matchesOfLines(document, field, *value);
    if (!same) return same.failure();
    return !std::ranges::all_of(*same, [&](const Bytes &one) { return doomed.contains(one); });
}

// Adds the records that go with those of one file; `added` are those that were not doomed yet.
Failure addRelated(Doomed &doomed, Document &document, const std::set<Bytes> &masters,
                   std::vector<std::pair<Document *, std::set<Bytes>>> &added) {
    for (const auto &[key, relationship] : stateOf(document).definitions().relationships) {
        if (!(relationship.options & 1)) continue;
        const Answer<Document *> related = relatedDocument(document, key);
        if (!related) return {Fail::RelatedNotDeleted, {}, relationship.name};
        std::set<Bytes> more;
        for (const Bytes &record : masters) {
            RecordCursor master(document, AllRecords);
            master.place(record);
            const Answer<Records> found = relatedRecords(master, key);
            if (found.failed()) return found.failure();
            if (!found || !*found || (*found)->records.empty()) continue;
            const Answer<bool> stay = areAnothers(master, relationship.masterField, doomed[&document]);
            if (stay.failed()) return stay.failure();
            if (stay.valueOr(false)) continue;
            for (const Bytes &other : (*found)->records) {
                if (doomed[*related].insert(other).second) more.insert(other);
            }
        }
        if (more.empty()) continue;
        if ((*related)->readOnly() || !(*related)->may(PrivilegeDeleteRecords))
            return {Fail::NoAccess, {}, (*related)->title()};
        added.push_back({*related, std::move(more)});
    }
    return {};
}

// Many at once, so that each need not be looked for there.
void dropFromOrders(Document &document, const std::set<Bytes> &gone) {
    const auto [least, most] = std::ranges::minmax_element(gone, KeyOrder());
    auto &orders = stateOf(document).orders;
    for (const Bytes &list : {AllRecords, FoundSetList}) {
        const auto known = orders.find(list);
        if (known == orders.end()) continue;
        undo(document, [list](State &state) { state.orders.erase(list); });
        if (!known->second || !known->second->byKey) {
            orders.erase(known);
            continue;
        }
        std::shared_ptr<Order> &order = known->second;
        if (order.use_count() > 1) order = std::make_shared<Order>(*order);
        std::vector<Bytes> &records = order->records;
        const auto first = records.begin() + order->placeOf(*least);
        const auto last = std::upper_bound(first, records.end(), *most, KeyOrder());
        records.erase(std::remove_if(first, last, [&](const Bytes &record) { return gone.contains(record); }),
                      last);
    }
}

Failure deleteWithRelated(Document &document, const std::vector<Bytes> &records, Progress *progress,
                          int64_t done = 0) {
    if (document.readOnly() || !document.may(PrivilegeDeleteRecords)) return Fail::NoAccess;
    Doomed doomed;
    doomed[&document].insert(records.begin(), records.end());
    // Records may lead to each other in long chains.
    std::vector<std::pair<Document *, std::set<Bytes>>> masters{{&document, doomed[&document]}};
    while (!masters.empty()) {
        const auto [file, keys] = std::move(masters.back());
        masters.pop_back();
        if (Failure failure = addRelated(doomed, *file, keys, masters)) return failure;
    }
    for (const auto &[file, keys] : doomed) {
        if (Failure failure = dropFromSorted(*file, keys)) return failure;
        if (keys.size() > 100) {
            dropFromOrders(*file, keys);
            stateOf(*file).forgetSummaries();
        }
        if (Failure failure = dropIndexesFor(*file, {keys.size(), size_t(file->recordCount()), false, true}))
            return failure;
        for (const Bytes &record : keys) {
            if (progress && !progress->step(++done)) return Fail::Stopped;
            if (Failure failure = removeOne(*file, record)) return failure;
        }
    }
    return {};
}

Failure removeRequest(Document &document, const Bytes &list, const Bytes &request) {
    const Bytes place = list + request;
    stateOf(document).edits.erase(place);
    FileSlot slot = document.lists();
    if (!DBDelete(slot, place)) return engineFailure();
    listChanged(document, list);
    return {};
}

} // namespace

void moveOn(RecordCursor &cursor, int number) {
    if (const int count = cursor.count())
        cursor.goTo(std::clamp(number, 1, count));
    else
        cursor.place({});
}

Failure dropFromList(Document &document, const Bytes &list, const Bytes &record) {
    State &state = stateOf(document);
    FileSlot slot = listSlot(document, list, true);
    if (!DBKeyExists(slot, list + record)) return {};
    if (!DBDelete(slot, list + record)) return engineFailure();
    const auto known = state.orders.find(list);
    if (known != state.orders.end()) {
        std::shared_ptr<Order> &order = known->second;
        if (order.use_count() > 1) order = std::make_shared<Order>(*order);
        if (const int at = order->find(record); at >= 0) {
            if (state.summaries && list == shownList(document)) state.summaries->erased(at);
            order->records.erase(order->records.begin() + at);
            if (!order->shared.empty()) {
                // The next one now follows the one before: they share what all three did.
                if (at + 1 < int(order->shared.size())) {
                    order->shared[at + 1] = std::min(order->shared[at], order->shared[at + 1]);
                }
                order->shared.erase(order->shared.begin() + at);
            }
        }
        undo(document, [list](State &state) { state.orders.erase(list); });
    }
    note(document, Change::List, list);
    return {};
}

// All at once: looking for one takes as long as for many.
Failure dropFromSorted(Document &document, const std::set<Bytes> &records) {
    if (sortState(document) == SortState::Unsorted) return {};
    if (Failure failure = writeSortedOrder(document)) return failure;
    FileSlot slot = document.lists();
    const bool dropped = KeyListRemoveItems(slot, at::Sorted, {records.begin(), records.end()});
    return dropped ? Failure() : setSortState(document, SortState::Unsorted);
}

Failure removeRecord(RecordCursor &cursor) {
    Document &document = *cursor.document();
    const int number = cursor.number();
    Failure failure;
    if (cursor.isRequest())
        failure = removeRequest(document, cursor.list(), cursor.record());
    else if (!(failure = dropFromSorted(document, {cursor.record()})))
        failure = removeOne(document, cursor.record());
    if (failure) return failure;
    moveOn(cursor, number);
    return {};
}

Failure removeNew(RecordCursor &cursor) {
    Document &document = *cursor.document();
    const auto begun = stateOf(document).edit(placeOf(cursor))->begun;
    for (const auto &[key, records] : begun) {
        const Answer<Relationship> through = relationship(document, key);
        if (!through || !(through->options & Relationship::DeletesRelated)) continue;
        const Answer<Document *> file = relatedDocument(document, key);
        const Answer<Records> related = file ? relatedByKey(cursor, key) : Answer<Records>();
        if (!related) continue; // nobody can tell whose they are
        for (const Bytes &record : records) {
            if ((*related)->find(record) < 0 || lockedByOthers(**file, at::Records + record)) continue;
            RecordCursor row(**file, AllRecords);
            row.place(record);
            if (Failure failure = removeRecord(row)) return failure;
        }
    }
    return removeRecord(cursor);
}

Failure deleteRecord(RecordCursor &cursor) {
    Document *document = cursor.document();
    if (!document || cursor.record().empty()) return Fail::NoRecord;
    if (cursor.isRequest()) return removeRecord(cursor);
    const int number = cursor.number();
    if (Failure failure = deleteWithRelated(*document, {cursor.record()}, nullptr)) return failure;
    moveOn(cursor, number);
    return {};
}

Failure deleteRecords(Document &document, const Bytes &list, Progress &progress, Deleted &deleted) {
    std::vector<Bytes> left = recordsOf(document, list);
    const size_t total = left.size();
    if (document.readOnly() || !document.may(PrivilegeDeleteRecords)) return Fail::NoAccess;
    if (total > recordsAtOnce) {
        Action action; // to take some out of a sorted order means to go through it
        if (Failure failure = setSortState(document, SortState::Unsorted)) return failure;
        if (Failure failure = dropIndexesFor(document, {total, size_t(document.recordCount()), false, true}))
            return failure;
        if (Failure failure = action.commit()) return failure;
        sortByKey(left);
    }
    while (!left.empty()) { // from the end: the lists stay as they are before it
        const size_t first = left.size() - std::min(recordsAtOnce, left.size());
        std::vector<Bytes> some(left.begin() + int64_t(first), left.end());
        Action action;
        const size_t inUse = std::erase_if(
            some, [&](const Bytes &record) { return bool(lockedByOthers(document, at::Records + record)); });
        if (Failure failure = deleteWithRelated(document, some, &progress, int64_t(total - left.size())))
            return failure;
        if (Failure failure = action.commit()) return failure;
        deleted.count += int(some.size());
        deleted.inUse += int(inUse);
        left.resize(first);
    }
    return {};
}

} // namespace records
