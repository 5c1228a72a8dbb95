// Records: places in lists of records, values through relationships, and editing.
//
//     RecordCursor cursor(document, AllRecords);
//     for (bool more = cursor.goTo(1); more; more = cursor.step(1)) use(getValue(cursor, field));
//
//     Action action;                                    // change one record
//     if (Failure failure = beginEdit(cursor)) return failure;
//     if (Failure failure = setValue(cursor, field, value)) return failure;
//     if (Failure failure = endEdit(cursor)) return failure;
//     return action.commit();
//
// All that depends on a changed value follows at once: calculations, lookups, summaries, related lists, indexes.
#pragma once

#include "runtime/formulas/formulas.h"

namespace records {
using namespace documents;

// Keys of the lists that every file has.
inline const Bytes AllRecords = Key({13}), FoundSetList = Key({7}), RequestList = Key({6, 5});

// A place in a list of records: a value that can be kept and copied. Its list may change under it: it stays on its
// record, whose number is worked out anew.
class RecordCursor {
public:
    RecordCursor() = default; // on nothing
    RecordCursor(Document &document, Bytes list);
    // The records that belong to the master's record; on the row asked for, from 1. Absent when there is none.
    static Answer<RecordCursor> related(const RecordCursor &master, const Bytes &relationship, int row = 1);

    Document *document() const;         // null when the file has been closed
    const Bytes &list() const;
    const Bytes &record() const;        // its key; empty when on none
    const RecordCursor *master() const; // of a related one
    const Bytes &relationship() const;
    bool isRequest() const; // on a find request

    int count() const;
    int number() const; // from 1, in the list's order; 0 on none
    bool goTo(int number);
    bool goTo(const Bytes &record); // false, and unmoved, when the list does not hold it
    bool step(int by);              // false at the end, unmoved

private:
    struct Place;
    std::shared_ptr<Place> m_place; // copied when written
};

// What a user has agreed to already.
struct Check {
    bool options = true;           // validate at all
    std::vector<int16_t> accepted; // validation codes that were overridden
};

Answer<FieldValue> getValue(const RecordCursor &cursor, const CatalogKey &field);
// Without a record in edit, it begins and ends one. Failed: nothing has changed, once the action is taken back.
Failure setValue(RecordCursor &cursor, const CatalogKey &field, const FieldValue &value, const Check &check = {});

// One edit copy for each record, shared by all cursors on it. The last endEdit() validates, writes the record and
// its indexes. revertEdit() puts back what was there when editing began; a new record is gone.
Failure beginEdit(RecordCursor &cursor);
Failure endEdit(RecordCursor &cursor, const Check &check = {});
Failure revertEdit(RecordCursor &cursor);
bool isEdited(const RecordCursor &cursor);

// The cursor comes to stand on the new record, which is in edit.
Failure addRecord(RecordCursor &cursor);
Failure duplicateRecord(RecordCursor &cursor);
Failure deleteRecord(RecordCursor &cursor); // with the related ones that go with it
// Deletes all of a list, asking nothing; tells how many.
Answer<int> deleteRecords(Document &document, const Bytes &list, Progress &progress);

// The field whose text a person is typing: values are read from there, and written there.
struct LiveField {
    virtual ~LiveField() = default;
    virtual bool holds(const RecordCursor &cursor, const CatalogKey &field) = 0;
    virtual FieldValue value() = 0;
    virtual Failure replace(const FieldValue &value) = 0;
};
void setLiveField(LiveField *field); // null when none is being edited

// Runs over a list, in its order. Commits every 200 records, so an action must not be open.
Answer<int> forEachRecord(Document &document, const Bytes &list, Progress &progress,
                          const std::function<Failure(RecordCursor &)> &use);

} // namespace records
