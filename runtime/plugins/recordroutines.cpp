// Places in lists of records, and the values there.
#include "runtime/plugins/host.h"

namespace plugins {
namespace {

std::map<TBCursor, RecordCursor> cursors;

TBCursor keep(RecordCursor cursor) {
    static TBCursor last = 0; // never given twice
    cursors.emplace(++last, std::move(cursor));
    return last;
}

// Null too when its file has been closed.
RecordCursor *cursorOf(TBCursor number) {
    const auto found = cursors.find(number);
    return found != cursors.end() && found->second.document() ? &found->second : nullptr;
}

// A change, all of it or nothing.
int16_t change(TBCursor number, const std::function<Failure(RecordCursor &)> &make) {
    RecordCursor *cursor = cursorOf(number);
    if (!cursor || ReadingOnly::isOn()) return TBNotOffered;
    if (cursor->document()->readOnly()) return Fail::NotReadOnly;
    Action action;
    if (const Failure failure = make(*cursor)) return failure.code;
    return action.commit().code;
}

// A field that the password hides stays hidden here.
Answer<CatalogKey> fieldOf(const RecordCursor &cursor, const char *name) {
    const Answer<CatalogKey> key = findFieldByName(*cursor.document(), take(name));
    const Answer<FieldRef> field =
        key ? resolveField(*cursor.document(), *key, !ReadingOnly::isOn()) : Answer<FieldRef>();
    return field && field->definition.state != 0 ? key : Answer<CatalogKey>();
}

Failure mayChangeRecords(const RecordCursor &cursor, Privilege privilege) {
    return cursor.document()->may(privilege) ? Failure() : Fail::NoAccess;
}

void addPlaces(TBRoutines &all) {
    all.NewRecordCursor = [](TBDocument number) {
        Document *document = documentById(number);
        if (!document) return 0;
        RecordCursor cursor(*document, shownList(*document));
        cursor.goTo(1);
        return keep(std::move(cursor));
    };
    all.NewRecordCursorAt = [](TBDocument document, TBRecord record) {
        const TBCursor made = routines().NewRecordCursor(document);
        if (made != 0) cursorOf(made)->place(recordKey(record));
        return made;
    };
    all.DuplicateRecordCursor = [](TBCursor number) {
        const RecordCursor *cursor = cursorOf(number);
        return cursor ? keep(*cursor) : 0;
    };
    all.OpenRelatedCursor = [](TBCursor number, const char *name) {
        const RecordCursor *master = cursorOf(number);
        if (!master || master->record().empty()) return 0;
        const Answer<Relationship> through = relationshipByName(*master->document(), take(name));
        const Answer<RecordCursor> related =
            through ? RecordCursor::related(*master, through->key) : Answer<RecordCursor>();
        return related ? keep(*related) : 0;
    };
    all.DisposeRecordCursor = [](TBCursor number) { cursors.erase(number); };
    all.SetCursorRecordKey = [](TBCursor number, TBRecord record) {
        RecordCursor *cursor = cursorOf(number);
        return uint8_t(cursor && cursor->goTo(recordKey(record)));
    };
    all.GoToCursorRecord = [](TBCursor number, int32_t record) {
        RecordCursor *cursor = cursorOf(number);
        return uint8_t(cursor && cursor->goTo(record));
    };
    all.RepositionCursor = [](TBCursor number, int32_t by) {
        RecordCursor *cursor = cursorOf(number);
        return uint8_t(cursor && cursor->step(by));
    };
    all.GetCursorRecordKey = [](TBCursor number) {
        const RecordCursor *cursor = cursorOf(number);
        return cursor ? recordNumber(cursor->record()) : 0;
    };
    all.GetCursorRecordNumber = [](TBCursor number) {
        const RecordCursor *cursor = cursorOf(number);
        return cursor ? cursor->number() : 0;
    };
    all.CountCursorRecords = [](TBCursor number) {
        const RecordCursor *cursor = cursorOf(number);
        return cursor ? cursor->count() : 0;
    };
    all.CursorHasRecord = [](TBCursor number) {
        const RecordCursor *cursor = cursorOf(number);
        return uint8_t(cursor && !cursor->record().empty());
    };
}

void addChanges(TBRoutines &all) {
    all.GetFieldValue = [](TBCursor number, const char *name, char *text, int32_t size) {
        const RecordCursor *cursor = cursorOf(number);
        giveUtf8({}, text, size);
        const Answer<CatalogKey> field =
            cursor && !cursor->record().empty() ? fieldOf(*cursor, name) : Answer<CatalogKey>();
        const Answer<FieldValue> value = field ? getValue(*cursor, *field) : Answer<FieldValue>();
        return value ? give(value->text.text, text, size) : -1;
    };
    all.SetFieldValue = [](TBCursor number, const char *name, const char *text) {
        return change(number, [&](RecordCursor &cursor) {
            const Answer<CatalogKey> field = fieldOf(cursor, name);
            if (!field) return Failure(Fail::NoField);
            if (const Failure failure = mayChange(cursor, *field)) return failure;
            const Answer<FieldRef> known = resolveField(*cursor.document(), *field);
            if (known->definition.dataType == ContainerType) return Failure(Fail::WrongType);
            return setValue(cursor, *field,
                            {DataType(known->definition.dataType), {take(text), {}, {}}, 0, known->document});
        });
    };
    all.BeginRecordEdit = [](TBCursor number) { return change(number, beginEdit); };
    all.EndRecordEdit = [](TBCursor number) {
        return change(number, [](RecordCursor &cursor) { return endEdit(cursor); });
    };
    all.NewCursorRecord = [](TBCursor number) {
        return change(number, [](RecordCursor &cursor) {
            const Failure refused = mayChangeRecords(cursor, PrivilegeCreateRecords);
            return refused ? refused : addRecord(cursor);
        });
    };
    all.DeleteCursorRecord = [](TBCursor number) {
        return change(number, [](RecordCursor &cursor) {
            const Failure refused = mayChangeRecords(cursor, PrivilegeDeleteRecords);
            return refused ? refused : deleteRecord(cursor);
        });
    };
}

} // namespace

void addRecordRoutines(TBRoutines &all) {
    addPlaces(all);
    addChanges(all);
}

} // namespace plugins
