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
// All that depends on a changed value follows at once: calculations, lookups, summaries, related lists,
// indexes.
#pragma once

#include "runtime/documents/contents.h"
#include "runtime/formulas/formulas.h"
#include "runtime/records/cursor.h"
#include "runtime/records/lists.h"

#include <map>

namespace records {

// With so many records it pays to choose ways that take a moment to begin. Tests change it.
inline int manyRecords = 20'000;
inline size_t recordsAtOnce = 20'000; // of runs that go through all of them: they are stored together

// While it lives, what calculations have worked out is remembered for those that follow: for whoever reads
// many records and changes none.
class ReadingMany {
public:
    ReadingMany();
    ~ReadingMany();
    ReadingMany(const ReadingMany &) = delete;
    ReadingMany &operator=(const ReadingMany &) = delete;
};

// While it lives, reading opens no file and builds no index: what would need them is absent. For painting.
class Quiet {
public:
    Quiet();
    ~Quiet();
    Quiet(const Quiet &) = delete;
    Quiet &operator=(const Quiet &) = delete;
    static bool isOn();
    bool missed() const; // something was left out: read again, loudly, when there is time
    static void miss();
    static int misses(); // so far

private:
    const ReadingMany m_reading;
    const int m_before = misses();
};

// While it lives, new and changed records get no lookups and no values that the program enters. Calculations
// are worked out as ever.
class NoAutomatic {
public:
    NoAutomatic();
    ~NoAutomatic();
    NoAutomatic(const NoAutomatic &) = delete;
    NoAutomatic &operator=(const NoAutomatic &) = delete;
    static bool isOn();
};

// What a user has agreed to already.
struct Check {
    struct Accepted {
        Bytes field;
        int16_t code = 0;          // why it was refused
        bool isOutOfReach = false; // nobody can correct it there: strict fields let it pass too
    };
    bool options = true; // validate at all
    std::vector<Accepted> accepted;
    bool again = false; // it is what is there already: lookups fill empty fields only
};

// Whether the user may insist on what was refused: strict fields, and some passwords, allow it not.
bool mayAccept(const RecordCursor &cursor, const Failure &refusal);

Answer<FieldValue> getValue(const RecordCursor &cursor, const CatalogKey &field);
// A summary over what is shown. With a break field over the cursor's group only: the neighbours that agree in
// the fields sorted by, up to that one; empty when the window is not sorted by it.
Answer<FieldValue> getSummary(const RecordCursor &cursor, const CatalogKey &field,
                              const CatalogKey &breakField);

// A formula's value for a record; empty fields count as values in it. `repetition`: of the field that it is
// for. `isCriterion`: of a request, where a text may ask for more than one date.
Answer<FieldValue> workOut(const RecordCursor &cursor, std::string_view code, DataType type = TextType,
                           int repetition = 1, bool isCriterion = false);

// For results that are to be stored: fields that the user may not see count as empty in a formula, and would
// clear what is there. 202 when it reads one, 102 when it reads one that its file lacks.
Failure maySee(Document &document, std::string_view code);

// Without a record in edit, it begins and ends one. Failed: nothing has changed, once the action is taken
// back.
Failure setValue(RecordCursor &cursor, const CatalogKey &field, const FieldValue &value,
                 const Check &check = {});

// Stores contents that come back by themselves: from the program that a person edits them in, from a link.
// The record may be shown, edited or neither; 101: it is gone. Not in an Action.
Failure storeContents(const ContentPlace &place, const Contents &contents);

// Whether the user may change a field here: 0, 200 not this record, 201 not this field, 202 there is none.
Failure mayChange(const RecordCursor &cursor, const CatalogKey &field);

// One edit copy for each record, shared by all cursors on it. The last endEdit() validates, writes the record
// and its indexes. revertEdit() puts back what was there when editing began; a new record is gone.
Failure beginEdit(RecordCursor &cursor);
Failure endEdit(RecordCursor &cursor, const Check &check = {});
Failure revertEdit(RecordCursor &cursor);
// The same for one field, with what was looked up for the value that goes; nothing is looked up anew. Not of
// a new record.
Failure revertValue(RecordCursor &cursor, const Bytes &field);
// What a field's value brings into others of its record, by data key: lookups and formulas that are entered.
using Followers = std::map<Bytes, FieldValue>;
Followers followersOf(const RecordCursor &cursor, const CatalogKey &field);
// For a value that is taken back: they are as `before` it, unless something has changed since it `left` them.
// Calculations follow when the former value is stored, with NoAutomatic.
Failure takeBackFollowers(const RecordCursor &cursor, const Followers &before, const Followers &left);
// Writes what the edit has changed so far, and goes on: for new records, which others see at once.
Failure saveEdit(RecordCursor &cursor);
bool isEdited(const RecordCursor &cursor);
bool isChanged(const RecordCursor &cursor);   // by the edit that is going on
bool isNewRecord(const RecordCursor &cursor); // made by the edit that is going on

// Whether the empty row below related records takes new ones, by the relationship and by the user's rights
// there.
bool takesNewRows(Document &document, const Bytes &relationship);
// Whether a value written in that row can begin a record: not while the master's match field is empty.
Failure mayBegin(const RecordCursor &row);

// The cursor comes to stand on the new record, which is in edit. In place of a number that another record has
// in a field of unique values it gets the one beyond them all.
Failure addRecord(RecordCursor &cursor);
Failure duplicateRecord(RecordCursor &cursor);
// For many records at once, which look for no numbers that are taken: the counts of these fields pass all of
// them before. None while the program enters nothing.
std::vector<Bytes> uniqueSerials(Document &document);
Failure passNumbers(Document &document, const Bytes &field); // in an Action
// `numbers`: those that it brings for such fields, whose counts stay as they are.
using OwnNumbers = std::map<Bytes, FieldValue>;
Failure addOneOfMany(RecordCursor &cursor, const OwnNumbers &numbers = {});
// Only where the next number is taken: behind records that brought theirs. In an Action.
Failure passTakenNumbers(Document &document, const Bytes &field);
Failure deleteRecord(RecordCursor &cursor); // with the related ones that go with it
// Once a day, when a file opens: calculations that depend on the date, and what older versions left out.
Failure updateForToday(Document &document);

// Deletes all of a list, asking nothing. Commits some thousands at a time, each with the related ones that go
// with it: what is stopped, or killed, leaves the others whole.
struct Deleted {
    int count = 0;
    int inUse = 0; // by other machines: they stay
};
Failure deleteRecords(Document &document, const Bytes &list, Progress &progress, Deleted &deleted);

// The field whose text a person is typing: values are read from there.
struct LiveField {
    virtual ~LiveField() = default;
    virtual bool holds(const RecordCursor &cursor, const CatalogKey &field) = 0;
    virtual FieldValue value() = 0;
    virtual void stored() = 0; // another value than the typed one: it has to be shown
};
void setLiveField(LiveField *field); // null when none is being edited

// Runs over a list, in its order, and tells how many records were done. One that fails stays as it was, and
// the run goes on; the last such failure is the answer. Commits every 200 records or sooner, so an action
// must not be open.
Answer<int> forEachRecord(Document &document, const Bytes &list, Progress &progress,
                          const std::function<Failure(RecordCursor &)> &use);

// What a field is to have in many records, one of these.
struct NewValue {
    std::optional<FieldValue> same;                // in all of them
    Bytes formula = {};                            // worked out for each
    std::function<Answer<FieldValue>()> next = {}; // in the list's order
};
// Runs over a list as forEachRecord() does, and checks nothing. Where nothing but the record itself depends
// on the field, it takes a fifth of the time. `changed`: how many records have it now, also after a failure.
Failure replaceValues(Document &document, const Bytes &list, const CatalogKey &field, const NewValue &value,
                      Progress &progress, int &changed);
// Repeats the lookups that follow from a field, in the same way.
Failure lookUpAgain(Document &document, const Bytes &list, const Bytes &field, Progress &progress,
                    int &changed);

} // namespace records
