#include "runtime/records/indexes.h"
#include "runtime/records/recalculation.h"
#include "runtime/records/state.h"

#include <algorithm>

namespace records {
namespace {

void startEdit(Document &document, const Bytes &place, bool isNew) {
    Edit &edit = stateOf(document).edits[place];
    edit = {};
    edit.isNew = edit.modified = isNew;
    if (Action::current()) edit.action = Action::current()->id();
    undo(document, [place](State &state) { state.edits.erase(place); });
}

void dropEdit(Document &document, const Bytes &place) {
    State &state = stateOf(document);
    if (state.edits.at(place).beganHere()) {
        state.edits.erase(place);
        return;
    }
    auto held = std::make_shared<Edit>(std::move(state.edits.at(place)));
    state.edits.erase(place);
    undo(document, [place, held](State &state) { state.edits[place] = *held; });
}

void setDepth(Document &document, const Bytes &place, int by) {
    Edit &edit = stateOf(document).edits.at(place);
    edit.depth += by;
    if (edit.beganHere()) return;
    undo(document, [place, by](State &state) {
        if (Edit *edit = state.edit(place)) edit->depth -= by;
    });
}

Failure countModification(FileSlot &slot, const Bytes &place) {
    Datum datum;
    DBGetAt(slot, place + at::record::Changes, datum);
    return failureUnless(DBPut(slot, place + at::record::Changes, countedModification(datum.bytes)));
}

Failure writeBack(const RecordCursor &cursor, const Bytes &place) {
    Document &document = *cursor.document();
    State &state = stateOf(document);
    const bool request = cursor.isRequest();
    if (!state.edit(place)->modified) return {};
    // Calculations that are brought up to date are no modification.
    if (!request && (state.edit(place)->counts || state.edit(place)->isNew))
        if (Failure failure = updateDependents(cursor, state.definitions().modified, 1)) return failure;
    const Edit &edit = *state.edit(place);
    FileSlot slot = slotOf(document, place, true);
    IndexUpdate indexes(document, cursor.record(), request ? std::map<Bytes, FieldValue>() : edit.values,
                        !request && edit.isNew);
    for (const auto &[dataKey, value] : edit.values) {
        if (value.type == ContainerType) {
            const Answer<FieldValue> former = readValue(document, slot, place + dataKey, ContainerType);
            if (former.failed()) return former.failure();
            if (Failure failure = former ? releaseValue(document, *former) : Failure()) return failure;
        }
        if (Failure failure = writeValue(slot, place + dataKey, value)) return failure;
    }
    if (request) return {};
    if (edit.counts && !edit.isNew)
        if (Failure failure = countModification(slot, place)) return failure;
    state.matches.clear();
    state.valuesChange(cursor.record());
    noteSortedValues(document, [&](const Bytes &field) { return edit.values.contains(field); });
    return indexes.finish();
}

// ---- New records

// An empty record below `place`, so that it exists without a value.
Failure putEmpty(FileSlot &slot, const Bytes &place) {
    FileSlot values;
    return failureUnless(DBPutPtr(slot, place, values));
}

// In a sorted window it comes behind the record `after`, else to the end.
Failure addToList(Document &document, const Bytes &list, const Bytes &record, const Bytes &after) {
    State &state = stateOf(document);
    touchSummaries(document, record);
    FileSlot slot = listSlot(document, list, true);
    if (!DBPutKey(slot, list + record)) return engineFailure();
    const bool sorted = sortState(document) != SortState::Unsorted && list == shownList(document);
    if (sorted && insertSorted(document, record, after)) return {};
    const int shared = sorted ? appendSorted(document, record) : 0;
    if (sorted && !shared) return setSortState(document, SortState::Unsorted);

    // Whoever adds many records does not read the list again and again: new keys are the highest ones.
    std::shared_ptr<Order> &known = state.orders[list];
    if (!known || known->byKey == sorted ||
        (!sorted && !known->records.empty() && !KeyOrder()(known->records.back(), record))) {
        listChanged(document, list);
        return {};
    }
    if (known.use_count() > 1) known = std::make_shared<Order>(*known);
    known->records.push_back(record);
    if (sorted) known->shared.push_back(uint8_t(shared));
    note(document, Change::List, list);
    undo(document, [list](State &state) { state.orders.erase(list); });
    return {};
}

Answer<Bytes> makeRecord(Document &document, const Bytes &list, const Bytes &after) {
    if (document.readOnly() || !document.may(PrivilegeCreateRecords)) return Fail::NoAccess;
    FileSlot slot = document.write();
    Bytes record;
    if (!DBNewSerialKey(slot, record)) return engineFailure();
    if (Failure failure = putEmpty(slot, at::Records + record)) return failure;
    if (Failure failure = addToList(document, AllRecords, record, after)) return failure;
    if (list == FoundSetList) {
        if (Failure failure = addToList(document, FoundSetList, record, after)) return failure;
    }
    State &state = stateOf(document);
    if (state.created.empty()) state.created = record;
    note(document, Change::Added, record);
    return record;
}

Answer<Bytes> makeRequest(Document &document, const Bytes &list) {
    FileSlot slot = document.lists(), all;
    Bytes request;
    if (!DBFindOrPutPtr(slot, at::RequestTree, all) || !DBNewSerialKey(all, request)) return engineFailure();
    slot = document.lists();
    if (Failure failure = putEmpty(slot, list + request)) return failure;
    listChanged(document, list);
    return request;
}

// The values of a record as they are now, an edit included.
Failure copyValues(const RecordCursor &from, const RecordCursor &to) {
    Document &document = *from.document();
    State &state = stateOf(document);
    const Bytes source = placeOf(from), target = placeOf(to);
    if (!from.isRequest()) touchSummaries(document, to.record());
    FileSlot slot = slotOf(document, source, true);
    if (!DBMakeCopy(slot, source, slot, target, true)) return engineFailure();
    if (const Edit *edit = state.edit(source)) state.edits.at(target).values = edit->values;
    if (from.isRequest()) return {};
    DBDelete(slot, target + at::record::Changes);
    if (Failure failure = shareItems(document, to.record())) return failure;
    return indexRecord(document, to.record());
}

Failure passAllTaken(Document &document) {
    for (const Bytes &field : uniqueSerials(document))
        if (Failure failure = passTakenNumbers(document, field)) return failure;
    return {};
}

// At once, so that what is entered follows from them.
Failure enterNumbers(const RecordCursor &made, const OwnNumbers &numbers, std::vector<Dependent> &due) {
    for (const auto &[field, number] : numbers) {
        const Answer<Held> held = holderOf(made, {{}, field});
        if (Failure failure = held ? putResult(*held, number) : held.failure()) return failure;
        std::erase_if(due, [&](const Dependent &dependent) { return dependent.field == field; });
    }
    return {};
}

// `numbers`: of one of many records.
Failure newRecord(RecordCursor &cursor, const RecordCursor *source, const OwnNumbers *numbers = nullptr) {
    Document *document = cursor.document();
    if (!document) return Fail::NoRecord;
    const bool request = cursor.isRequest();
    const Answer<Bytes> record = request ? makeRequest(*document, cursor.list())
                                         : makeRecord(*document, cursor.list(), cursor.record());
    if (!record) return record.failure();
    RecordCursor made = cursor;
    made.place(*record);
    startEdit(*document, placeOf(made), true);
    if (const RecordCursor *master = cursor.master(); master && master->document()) {
        if (Edit *edit = stateOf(*master->document()).edit(placeOf(*master)))
            edit->begun[cursor.relationship()].insert(*record);
    }
    if (source) {
        if (Failure failure = copyValues(*source, made)) return failure;
        stateOf(*document).edit(placeOf(made))->isCopy = true;
    }
    if (!request) {
        const Definitions &definitions = stateOf(*document).definitions();
        std::vector<Dependent> due = source ? definitions.copied : definitions.created;
        if (Failure failure = numbers ? enterNumbers(made, *numbers, due) : passAllTaken(*document))
            return failure;
        if (Failure failure = updateDependents(made, due)) return failure;
    }
    cursor = made;
    return {};
}

// ---- New related records

// What joins a new related record to its master.
struct Joint {
    Relationship relationship;
    FieldValue match;
    bool fromRelated = false; // a serial number of the new record becomes the master's value
};

Answer<Joint> jointOf(const RecordCursor &cursor) {
    const RecordCursor &master = *cursor.master();
    Document &home = *master.document(), &document = *cursor.document();
    const Relationship relationship = stateOf(home).definitions().relationships.at(cursor.relationship());
    const FieldInfo *related = stateOf(document).definitions().field(relationship.relatedField);
    if (!related || !related->is(FieldDefinition::Data))
        return Failure(Fail::WrongRelationship, {relationship.key, relationship.relatedField},
                       relationship.name);

    const Answer<Held> held = holderOf(master, {{}, relationship.masterField});
    if (!held && !held.failed() && master.record().empty()) return Fail::NoRecord;
    if (!held)
        return held.failed()
                   ? held.failure()
                   : Failure(Fail::WrongRelationship, {{}, relationship.masterField}, relationship.name);
    const Answer<FieldValue> value = valueOf(*held);
    const Failure unmatched = fieldFailure(Fail::MasterFieldEmpty, home, {{}, relationship.masterField});
    if (!value) return unmatched;
    Joint joint{relationship, inFile(*value, document), value->isEmpty()};
    if (joint.fromRelated
            ? !held->info->is(FieldDefinition::Data) || !(related->definition.options & EntersSerial)
            : indexEntry(joint.match, DataType(related->definition.dataType)).empty()) {
        return unmatched;
    }
    return joint;
}

// The record that a value in an empty row of related records begins. The match field joins it to its master.
Failure makeRelated(RecordCursor &cursor) {
    const Answer<Joint> joint = jointOf(cursor);
    if (!joint) return joint.failure();
    const RecordCursor master = *cursor.master();
    Document &document = *cursor.document();
    const Relationship &relationship = joint->relationship;
    RecordCursor made = cursor;
    if (Failure failure = newRecord(made, nullptr)) return failure;
    const CatalogKey matchField{{}, relationship.relatedField};
    // Whoever may only read the fields that join them can add records all the same.
    const auto join = [](RecordCursor record, const CatalogKey &field, const FieldValue &value) {
        const OwnRights rights(*record.document());
        return setValue(record, field, value, {false, {}});
    };
    if (joint->fromRelated) {
        const Answer<FieldValue> serial = getValue(made, matchField);
        if (!serial)
            return serial.failed() ? serial.failure()
                                   : fieldFailure(Fail::MasterFieldEmpty, *master.document(),
                                                  {{}, relationship.masterField});
        if (Failure failure = join(master, {{}, relationship.masterField}, *serial)) return failure;
    } else if (Failure failure = join(made, matchField, joint->match)) {
        return failure;
    }
    cursor.place(made.record());
    // In the file at once, so that the record is among its master's while it is still in edit.
    const Answer<FieldValue> joined = getValue(made, matchField);
    if (!joined) return joined.failure();
    IndexUpdate indexes(document, made.record(), {{MakeCatalogKey(matchField), *joined}});
    FileSlot slot = document.write();
    if (Failure failure = writeValue(slot, placeOf(made) + MakeCatalogKey(matchField), *joined))
        return failure;
    stateOf(document).valuesWritten();
    if (Failure failure = indexes.finish()) return failure;
    updateKeptRows(master, relationship.key); // at once: its first value may be another master's
    return {};
}

// ---- One field as it was

// All repetitions that were changed since editing began.
std::vector<Held> changedValues(Held held) {
    const Edit &edit = *stateOf(held.document()).edit(placeOf(held.cursor));
    std::vector<Held> changed;
    for (held.field.repetition = 1; held.field.repetition <= held.info->repetitions();
         ++held.field.repetition)
        if (edit.values.contains(held.dataKey())) changed.push_back(held);
    return changed;
}

// Whether a value came by itself. What the person has typed there since is no matter of the other field.
bool isAsEntered(const Held &held) {
    const int options = held.info->definition.options;
    if (!held.info->is(FieldDefinition::Data) || !(options & (LooksUp | EntersFormula))) return false;
    const Answer<FieldValue> entered = options & LooksUp
                                           ? lookedUpFor(held)
                                           : calculate(held.cursor, held.field, *held.info, held.info->code);
    const DataType type = DataType(held.info->definition.dataType);
    if (!entered || type == ContainerType) return bool(entered);
    const Answer<FieldValue> now = storedValue(held), own = ownResult(*entered, held.document(), type);
    return now && own && now->text.text == own->text.text;
}

Failure putBack(const Held &held) {
    const Bytes place = placeOf(held.cursor);
    const DataType type = DataType(held.info->definition.dataType);
    FileSlot slot = slotOf(held.document(), place, false);
    const Answer<FieldValue> former = readValue(held.document(), slot, place + held.dataKey(), type);
    if (former.failed()) return former.failure();
    Answer<FieldValue> own =
        ownValue(former.valueOr(FieldValue{type, {}, 0, &held.document()}), held.document(), type);
    return own ? putValue(held, std::move(*own)) : own.failure();
}

bool makesRelated(const RecordCursor &cursor) {
    if (!cursor.record().empty() || !cursor.master() || !cursor.master()->document()) return false;
    const auto &known = stateOf(*cursor.master()->document()).definitions().relationships;
    const auto at = known.find(cursor.relationship());
    return at != known.end() && at->second.options & 2;
}

} // namespace

// Five bytes, of which the last two count.
Bytes countedModification(std::string_view datum) {
    uint16_t count = 0;
    if (datum.size() == 5) {
        ByteReader reader(datum);
        reader.skip(3);
        count = uint16_t(reader.u16() + 1);
    }
    return ByteWriter().zeros(3).u16(count).bytes();
}

bool mayEdit(const RecordCursor &cursor) {
    Document &document = *cursor.document();
    if (cursor.isRequest()) return true;
    if (document.readOnly()) return false;
    if (cursor.record().empty()) return document.may(PrivilegeCreateRecords); // the row for a new one
    const Bytes &created = stateOf(document).created;
    return document.may(PrivilegeEditRecords) || (!created.empty() && !KeyOrder()(cursor.record(), created));
}

bool isEdited(const RecordCursor &cursor) {
    Document *document = cursor.document();
    return document && stateOf(*document).edit(placeOf(cursor));
}

bool isChanged(const RecordCursor &cursor) {
    Document *document = cursor.document();
    const Edit *edit = document ? stateOf(*document).edit(placeOf(cursor)) : nullptr;
    return edit && edit->modified;
}

bool isNewRecord(const RecordCursor &cursor) {
    Document *document = cursor.document();
    const Edit *edit = document ? stateOf(*document).edit(placeOf(cursor)) : nullptr;
    return edit && edit->isNew;
}

Failure beginEdit(RecordCursor &cursor) {
    Document *document = cursor.document();
    if (document && makesRelated(cursor)) return makeRelated(cursor);
    if (!document || cursor.record().empty()) return Fail::NoRecord;
    const Bytes place = placeOf(cursor);
    if (stateOf(*document).edit(place)) {
        setDepth(*document, place, 1);
        return {};
    }
    FileSlot slot = slotOf(*document, place, false);
    if (!DBKeyExists(slot, place)) return Fail::NoRecord;
    const bool mayChange = mayEdit(cursor);
    if (Failure failure = mayChange ? lockedByOthers(*document, place) : Failure()) return failure;
    startEdit(*document, place, false);
    stateOf(*document).edit(place)->mayChange = mayChange;
    return {};
}

Failure endEdit(RecordCursor &cursor, const Check &check) {
    Document *document = cursor.document();
    if (!document) return Fail::NoRecord;
    const Bytes place = placeOf(cursor);
    const Edit *edit = stateOf(*document).edit(place);
    if (!edit) return {};
    if (edit->depth > 1) {
        setDepth(*document, place, -1);
        return {};
    }
    // Relationships may lead to it now, or no longer. An action that has also begun it tells of its values.
    if (!edit->beganHere() && !cursor.isRequest() && isChanged(cursor)) note(*document, Change::List, {});
    if (edit->modified && !cursor.isRequest()) {
        const bool isCopy = edit->isCopy;
        if (Failure failure = checkRecord(cursor, check)) return failure;
        if (Failure failure = isCopy ? checkCopy(cursor, check) : Failure()) return failure;
    }
    if (Failure failure = writeBack(cursor, place)) return failure;
    dropEdit(*document, place);
    return {};
}

Failure saveEdit(RecordCursor &cursor) {
    Document *document = cursor.document();
    const Bytes place = document ? placeOf(cursor) : Bytes();
    Edit *edit = document ? stateOf(*document).edit(place) : nullptr;
    if (!edit) return {};
    if (Failure failure = writeBack(cursor, place)) return failure;
    edit = stateOf(*document).edit(place);
    undo(*document,
         [place, held = std::make_shared<Edit>(*edit)](State &state) { state.edits[place] = *held; });
    edit->values.clear(); // the file has them, with their references to items
    return {};
}

Failure revertEdit(RecordCursor &cursor) {
    Document *document = cursor.document();
    if (!document) return Fail::NoRecord;
    const Bytes place = placeOf(cursor);
    const Edit *edit = stateOf(*document).edit(place);
    if (!edit) return {};
    if (edit->isNew) return removeNew(cursor);
    if (Failure failure = releaseEdited(*document, place)) return failure;
    if (!cursor.isRequest()) touchSummaries(*document, cursor.record());
    dropEdit(*document, place);
    note(*document, Change::Record, cursor.record());
    return {};
}

Failure revertValue(RecordCursor &cursor, const Bytes &field) {
    const Answer<Held> held =
        isEdited(cursor) && !isNewRecord(cursor) ? holderOf(cursor, {{}, field}) : Answer<Held>();
    if (!held || held->info->is(FieldDefinition::Global)) return Fail::NoRecord;
    const std::vector<Dependent> &dependents = held->info->dependents;
    std::vector<Held> changed = changedValues(*held);
    for (const Dependent &dependent : dependents) {
        const Answer<Held> other = holderOf(cursor, {{}, dependent.field});
        if (!other || other->info->is(FieldDefinition::Global)) continue;
        std::ranges::copy_if(changedValues(*other), std::back_inserter(changed), isAsEntered);
    }
    for (const Held &one : changed)
        if (Failure failure = putBack(one)) return failure;
    const NoAutomatic asItWas;
    return updateDependents(cursor, dependents);
}

Followers followersOf(const RecordCursor &cursor, const CatalogKey &field) {
    Followers all;
    const Answer<Held> held = cursor.isRequest() ? Answer<Held>() : holderOf(cursor, field);
    if (!held) return all;
    for (const Dependent &dependent : held->info->dependents) {
        Answer<Held> other = holderOf(held->cursor, {{}, dependent.field});
        if (!other || !other->info->is(FieldDefinition::Data)) continue;
        int &repetition = other->field.repetition;
        for (repetition = 1; repetition <= other->info->repetitions(); ++repetition) {
            Answer<FieldValue> value = storedValue(*other);
            if (!value) continue;
            if (value->type == ContainerType) // its item may go with the value
                if (Answer<Contents> contents = contentsOf(*value))
                    value->contents = std::make_shared<const Contents>(std::move(*contents));
            all.emplace(other->dataKey(), std::move(*value));
        }
    }
    return all;
}

Failure takeBackFollowers(const RecordCursor &cursor, const Followers &before, const Followers &left) {
    for (const auto &[dataKey, value] : before) {
        const auto last = left.find(dataKey);
        const Answer<Held> held = holderOf(cursor, SplitCatalogKey(dataKey));
        if (last == left.end() || last->second.text == value.text || !held) continue;
        const Answer<FieldValue> now = storedValue(*held);
        if (!now || now->text != last->second.text) continue;
        Answer<FieldValue> own = ownValue(value, held->document(), value.type);
        if (Failure failure = own ? putValue(*held, std::move(*own)) : own.failure()) return failure;
    }
    return {};
}

Failure mayBegin(const RecordCursor &row) {
    if (!makesRelated(row)) return {};
    const Answer<Joint> joint = jointOf(row);
    return joint ? Failure() : joint.failure();
}

bool takesNewRows(Document &document, const Bytes &relationship) {
    const auto &known = stateOf(document).definitions().relationships;
    const auto through = known.find(relationship);
    if (through == known.end() || !(through->second.options & Relationship::CreatesRelated)) return false;
    const Answer<Document *> other = reach(document, relationship);
    if (!other || (*other)->readOnly() || !(*other)->may(PrivilegeCreateRecords)) return false;
    const FieldInfo *match = stateOf(**other).definitions().field(through->second.relatedField);
    return match && mayRead(**other, *match);
}

Failure addRecord(RecordCursor &cursor) {
    return makesRelated(cursor) ? makeRelated(cursor) : newRecord(cursor, nullptr);
}

Failure addOneOfMany(RecordCursor &cursor, const OwnNumbers &numbers) {
    return newRecord(cursor, nullptr, &numbers);
}

Failure duplicateRecord(RecordCursor &cursor) {
    if (cursor.record().empty()) return Fail::NoRecord;
    const RecordCursor source = cursor;
    return newRecord(cursor, &source);
}

} // namespace records
