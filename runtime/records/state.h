// What the record layer keeps in memory for an open file. Private to this folder.
//
// All of it follows the current action: whoever changes it leaves an undo there (see undo()).
#pragma once

#include "runtime/documents/keylists.h"
#include "runtime/records/definitions.h"
#include "runtime/records/records.h"

#include <map>
#include <set>
#include <unordered_map>

namespace records {

// Serial keys sort by their bytes; the length byte in front does not count.
struct KeyOrder {
    bool operator()(std::string_view a, std::string_view b) const {
        return a.substr(std::min<size_t>(1, a.size())) < b.substr(std::min<size_t>(1, b.size()));
    }
};

// The first eight bytes as a number: it compares as they do, and much faster.
inline uint64_t startOf(std::string_view bytes) {
    uint64_t start = 0;
    for (size_t at = 0; at < 8; ++at)
        start = start << 8 | (at < bytes.size() ? uint8_t(bytes[at]) : 0);
    return start;
}
void sortByKey(std::vector<Bytes> &records); // as KeyOrder has them

// The records of a list, in its order.
struct Order {
    std::vector<Bytes> records;
    bool byKey = true;
    // Of a sorted list: how many of its sort fields each record shares with the one before it.
    std::vector<uint8_t> shared;

    int find(const Bytes &record, int near = 0) const; // from 0; -1 when it is not there
    int placeOf(const Bytes &record) const;            // where it is or would be; only by key
    // The neighbours that share the first sort fields, up to `level`, with a record: the last is one beyond.
    std::pair<int, int> groupOf(int place, int level) const;
};
using Records = std::shared_ptr<const Order>;

// The rows of a portal that is worked in, see portalrows.h. They need no undo: they catch up with the file
// whenever they are read.
struct KeptRows {
    Text match; // the master's value that they belong to
    Records rows;
    Records related;       // by key, when the rows caught up last
    int64_t deletions = 0; // in the file, by then
};

// A record in edit: its new values, until they are written. The file keeps the old ones.
struct Edit {
    int depth = 1;
    bool isNew = false, isCopy = false, modified = false;
    bool mayChange = true;              // else it is open for reading and copying only
    bool counts = false;                // by more than calculations
    int64_t action = 0;                 // in which it began: taking that back takes all of this back
    std::map<Bytes, FieldValue> values; // by data key; removed ones are empty
    std::map<Bytes, KeptRows> rows;     // by relationship
    // Related records that began meanwhile, by relationship; some may be gone, or another master's.
    std::map<Bytes, std::set<Bytes>> begun;

    bool beganHere() const { return Action::current() && Action::current()->id() == action; }
};

// A sorted order whose pages are not in the file yet: that can wait until they change, or the file closes.
struct UnwrittenOrder {
    std::shared_ptr<Order> order;
    std::function<Failure()> write;
};
// Reading through a whole file is so much faster from the disk that a flush before it pays. A full disk is
// told by whoever has something to store.
inline void settleOnDisk(const FileSlot &slot) {
    if (!Action::current()) engine::flush(slot.cursor);
}

void keepSortState(Document &document, SortState sorted); // also for the next opening; in an action

class Summaries;  // see summaries.h
class IndexMaker; // see indexmaker.h

class State;

struct FileRead { // see filesread.h
    int document = 0;
    int64_t State::*count = nullptr;
    int64_t changes = 0; // by that count
};

class State {
public:
    explicit State(Document &document);
    void forget(Change::Kind why);

    Records order(const Bytes &list); // null when there is no such list
    const Definitions &definitions();
    std::shared_ptr<const Definitions> keptDefinitions() {
        return definitions(), m_definitions;
    } // while they are used
    Edit *edit(const Bytes &place);

    Document &document;
    std::unordered_map<Bytes, std::shared_ptr<Order>> orders;
    std::unordered_map<Bytes, Edit> edits; // by the place of the record's data
    // Records by a field's value, until a value is written. They hold while what they are sorted by stays.
    struct Matching {
        Records records;
        std::vector<FileRead> sortedBy;
    };
    std::unordered_map<Bytes, Matching> matches;

    // Who keeps what follows from values notes such a count: once it has grown, that no longer holds.
    int64_t changesHere = 0;                   // of any value or list of this file, also in edit
    static inline int64_t changesAnywhere = 0; // of all files, and of which are open
    int64_t globalChanges = 0;                 // of this file's global values
    int64_t deletions = 0;                     // of its records; an action that is taken back may be one
    void valuesChange() { ++changesHere, ++changesAnywhere; }
    void valuesChange(const Bytes &record); // of that one only
    void valuesWritten() {
        matches.clear();
        valuesChange();
    }

    std::shared_ptr<Summaries> summaries; // of what is shown; walks may share them
    void forgetSummaries() {
        valuesChange();
        summaries.reset();
    }
    Bytes created; // the first new record since the file was opened: whoever may only add records may still
                   // change these
    Bytes visited; // the record that the window showed last
    Bytes found;   // the place of the record that lacksRecord() saw last
    Bytes entered, enteredBefore;              // those that a person worked in last
    std::optional<std::vector<Bytes>> indexed; // fields that have a value index
    std::vector<Bytes> wished;                 // fields that are to get one when there is time
    std::shared_ptr<IndexMaker> making;        // the one that has been begun
    int choices = 0;                           // see choicesOf()
    SortState sorted = SortState::Unknown;
    KeyListState lastLeaf; // of the sorted order: where a new record came last
    struct Groups {        // see withGroupsOfNow()
        Records of;
        std::shared_ptr<Order> now;
        int64_t changesAnywhere = 0, changesHere = 0; // by then, but for these records
        std::set<Bytes> records = {};
    } groups;
    std::shared_ptr<const UnwrittenOrder> unwritten;

private:
    void copyLists();
    std::shared_ptr<Definitions> m_definitions;
};

// Before a value of a record changes that summaries read, and before it comes or goes.
void touchSummaries(Document &document, const Bytes &record);

inline State &stateOf(Document &document) {
    return document.state<State>();
}

// What the file was left with is there from the first question on, also where the lists lie beside it.
inline FileSlot listsOf(Document &document) {
    return stateOf(document).document.lists();
}

// Runs when the current action is taken back; the file may be closed by then.
void undo(Document &document, std::function<void(State &)> back);
void note(Document &document, Change::Kind kind, const Bytes &key, const CatalogKey &field = {});

// The values of global fields, in the slot of the lists.
// Where the data of a record, or of a request, lies; and the slot that it is read from and written to.
Bytes placeOf(const RecordCursor &cursor);
FileSlot slotOf(Document &document, const Bytes &place, bool write);
std::vector<Bytes> recordsByKey(Document &document);   // all of the file, whatever order it shows
void stopMaker(State &state, const Bytes &field = {}); // of that field's index, or of any
// The keys of a field's values in a record's data, also those of repetitions that the field has no more.
std::vector<Bytes> valueKeys(FileSlot slot, const Bytes &place, const Bytes &field);
// Where a list lies.
FileSlot listSlot(Document &document, const Bytes &list, bool write);
// The file on the other side of a relationship that there is. Opened when it must be, but not while painting:
// then it may be absent. One that is known to be missing is a failure: nobody can tell what it holds.
Answer<Document *> reach(Document &document, const Bytes &relationship);

// Related records of a master, in the relationship's order; to know which they are, by key.
Answer<Records> relatedRecords(const RecordCursor &master, const Bytes &relationship);
Answer<Records> relatedByKey(const RecordCursor &master, const Bytes &relationship);
Answer<Records> portalRecords(const RecordCursor &master, const Bytes &relationship); // kept ones, if any
void updateKeptRows(const RecordCursor &master, const Bytes &relationship);

// A field with the cursor on the record that holds it.
struct Held {
    RecordCursor cursor;
    CatalogKey field;      // as named from that record; with a relationship only in a find request
    const FieldInfo *info; // valid until definitions change
    Bytes dataKey() const { return MakeCatalogKey(field); }
    Document &document() const { return *cursor.document(); }
};
// Absent: the field, or a record on the other side. `create`: the cursor may then stand on none, ready for a
// new related record.
Answer<Held> holderOf(const RecordCursor &cursor, const CatalogKey &field, bool create = false);

// Whether the user may see what is in a field, else reading it fails with 202: the one place that tells.
bool mayRead(const Document &document, const FieldInfo &info);
// While it lives, a file reads its own fields whatever the user may see: for its calculations, its lookups
// and what it checks. It also joins records by fields that he may only read. Other files are asked as ever.
class OwnRights {
public:
    explicit OwnRights(const Document &document);
    ~OwnRights();
    OwnRights(const OwnRights &) = delete;
    OwnRights &operator=(const OwnRights &) = delete;

private:
    const Document *m_before;
};
// While it lives, the field that a person is typing in has its former value.
class WithoutTyping {
public:
    WithoutTyping();
    ~WithoutTyping();
    WithoutTyping(const WithoutTyping &) = delete;
    WithoutTyping &operator=(const WithoutTyping &) = delete;

private:
    LiveField *m_typing;
};

// As stored or in edit, whatever it takes to get it.
Answer<FieldValue> valueOf(const Held &held);
Answer<FieldValue> summaryOf(const Held &held, const CatalogKey &breakField); // of what is shown
Answer<FieldValue> storedValue(const Held &held); // of a data field, a stored calculation or a global one
// For a value that is not there: mostly it is empty, but where the file has lost a record that its list still
// names it is damaged.
Failure lacksRecord(Document &document, FileSlot &slot, const Bytes &place);
// A value as the target file can hold it. Contents of containers have a reference more then, for putValue().
Answer<FieldValue> ownValue(const FieldValue &value, Document &target, DataType type);
// The same for what the program enters: "31/12" gets its year, or it would be another day each year.
Answer<FieldValue> ownResult(const FieldValue &value, Document &target, DataType type);
// Whether a damaged file has lost its contents: they are not there. Others that cannot be read are.
bool isLost(const FieldValue &value);
Failure releaseValue(Document &document, const FieldValue &value);
// References of a record's contents: for a copy of it, for an edit that is given up, for a record that goes.
Failure shareItems(Document &document, const Bytes &record);
Failure releaseEdited(Document &document, const Bytes &place);
Failure releaseItems(Document &document, const Bytes &record);
// What a run has read of a record and changed since.
struct ReadAhead {
    const std::vector<Bytes> &fields;
    const std::vector<Text> &texts;
};
// Into the record's edit, without checks and without what follows from it.
Failure putValue(const Held &held, FieldValue value);
Answer<FieldValue> calculate(const RecordCursor &cursor, const CatalogKey &field, const FieldInfo &info,
                             std::string_view code, const ReadAhead *ahead = nullptr);
// Of a record that a formula is worked out for; null for other values.
const RecordCursor *cursorOf(const formulas::Values &values);
void addFormulaFunctions();
int lastRepetition(const RecordCursor &cursor, const FieldInfo &info, const Bytes &field);

// By the current password: new records of the session may be changed by whoever may make them.
bool mayEdit(const RecordCursor &cursor);
// Out of a list that it is in; out of the sorted order.
Failure dropFromList(Document &document, const Bytes &list, const Bytes &record);
Failure dropFromSorted(Document &document, const std::set<Bytes> &records);
// Where the cursor goes on once its record has left the list: to the next one, else to the last.
void moveOn(RecordCursor &cursor, int number);
// Onto the end of the sorted order, into the last one's group. Answers how many sort fields they share in it;
// 0: it could not.
int appendSorted(Document &document, const Bytes &record);
// The same records, where a group ends where today's values differ: since they were sorted, some may have
// come or changed, and sums by group are to be true. One value may have several groups then.
Records withGroupsOfNow(Document &document, const Records &order);
// Behind a record of what is shown; what memory holds of the order follows. False: it could not, and nothing
// has changed.
bool insertSorted(Document &document, const Bytes &record, const Bytes &after);
// Takes a record, or a request, out of the file and its lists. The cursor moves to the next one.
Failure removeRecord(RecordCursor &cursor);
// The same for a new one in edit. Of the related ones that go with it only those go that began in that edit.
Failure removeNew(RecordCursor &cursor);

// Of a value list that a field's values must belong to.
// Formulas tell a blank at the end: the value loses one that the list does not have.
bool isInValueList(const Held &held, FieldValue &value);

Bytes countedModification(std::string_view count);
// The order may not be that of the values any more.
void noteSortedValues(Document &document, const std::function<bool(const Bytes &field)> &isChanged);
// The moment or the user's name, where the program enters these.
Answer<FieldValue> stampOf(const Held &held);
// What a lookup takes over; absent: the field stays as it is.
Answer<FieldValue> lookedUpFor(const Held &held);

// What follows from a changed value, from a new record or from a changed one.
// A lookup that cannot be done keeps nobody from typing, unless it is what was asked for.
enum class Lookups : uint8_t { Tried, Needed, IntoEmpty };
Failure updateDependents(const RecordCursor &cursor, const std::vector<Dependent> &dependents,
                         int repetition = 0, Lookups lookups = Lookups::Tried);
// The same as an edit of its own, which nothing checks.
Failure workOutAgain(RecordCursor &cursor, const std::vector<Dependent> &dependents);
void completeCalculations(Document &document); // in files of older versions; once
// In all records of a file; answers as forEachRecord().
Failure workOutAgain(Document &document, const std::vector<Dependent> &dependents, Progress &progress);

// Checks before a value is stored, and before a record is left.
Failure checkValue(const Held &held, FieldValue &value, const Check &check);
Failure checkFormula(const Held &held, const Check &check);
Failure checkRecord(const RecordCursor &cursor, const Check &check);
Failure checkCopy(const RecordCursor &cursor, const Check &check); // for what it shares with its record

} // namespace records
