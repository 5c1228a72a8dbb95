// New records, duplicates, deleting, going back to what was there, and looking up again.
#include "runtime/commands/commands.h"
#include "runtime/commands/replace.h"
#include "runtime/commands/requests.h"
#include "runtime/fields/rows.h"

namespace commands {
namespace {

constexpr int AskFound = 3300, AskAll = 3301, AskRecord = 3302, AskRelated = 3303, AskLookup = 3305,
              AskRevert = 3309, AskWhole = 3310;
constexpr int StoppedAlert = 9011, LookupStopped = 9012, InUseAlert = 1562;
constexpr int WhichRecord = 1601, LookupProgress = 287, DeleteProgress = 282;

// What is asked about stands in front, also where a script works in a file behind.
bool agrees(DocumentWindow &window, int question, const std::vector<Text> &about = {}) {
    showDocument(window.document());
    return questions().confirm(question, about);
}

// ---- New ones

bool mayAdd(const CommandCall &call) {
    const Document &document = call.window->document();
    const InUse used = inUse(*call.window);
    if (call.window->findMode()) return true;
    const Document &home = used.isWhole && used.row->document() ? *used.row->document() : document;
    return home.may(PrivilegeCreateRecords) && !home.readOnly() && call.window->access() == FullAccess;
}

bool mayAddOwn(const CommandCall &call) {
    const Document &document = call.window->document();
    return call.window->findMode() || (document.may(PrivilegeCreateRecords) && !document.readOnly() &&
                                       call.window->access() == FullAccess);
}

// The new record stands in the window, its first field takes the keys.
Failure showNew(DocumentWindow &window, const FieldPlace &place) {
    window.recordsChanged();
    RecordCursor made = window.cursor();
    const bool entered =
        place.object >= 0 ? ActiveEdit::enter(window, place) : ActiveEdit::enterNext(window, true);
    // The edit in which it was made goes on in the field's, or is over.
    return inAction([&] { return endEdit(made, {entered, {}}); });
}

Failure addTo(CommandCall &call, bool copy) {
    DocumentWindow &window = *call.window;
    const FieldPlace place =
        window.mode() == Find && ActiveEdit::host() == &window ? ActiveEdit::place() : FieldPlace();
    if (!ActiveEdit::leave()) return Fail::Stopped;
    RecordCursor &cursor = window.cursor();
    if (copy && cursor.number() < 1) return Fail::NoRecord;
    const Failure failure = inAction([&] {
        const Failure made = copy ? duplicateRecord(cursor) : addRecord(cursor);
        return made ? made : saveEdit(cursor);
    });
    if (failure) return failure;
    return showNew(window, place);
}

bool makesRows(DocumentWindow &window, const InUse &used) {
    const Answer<Relationship> through = relationship(window.document(), used.row->relationship());
    return through && through->options & Relationship::CreatesRelated;
}

// Of the portal's row that is in use as a whole.
Failure duplicateRow(CommandCall &call, const InUse &used) {
    DocumentWindow &window = *call.window;
    if (!makesRows(window, used)) return {};
    RecordCursor copy = *used.row;
    if (!ActiveEdit::leave()) return Fail::Stopped;
    const Failure failure = inAction([&] {
        const Failure made = duplicateRecord(copy);
        return made ? made : endEdit(copy, {false, {}});
    });
    if (failure) return failure;
    window.refresh();
    const int row = copy.number();
    if (row == 0) return {}; // it is another master's
    rowBegun(copy);
    const Layout &layout = window.layout();
    for (const TabPlace &place : layout.derived.tabOrder) {
        if (layout.objects[size_t(place.object)].portal != used.portal) continue;
        if (ActiveEdit::enter(window, {place.object, row, place.repetition})) return {};
    }
    ActiveEdit::enterRow(window, used.portal, row);
    return {};
}

Failure newSilently(CommandCall &call) {
    return mayAddOwn(call) ? addTo(call, false) : Fail::NoAccess;
}

Failure newRecord(CommandCall &call) {
    return !call.ask || wantsAnotherRequest(*call.window) ? newSilently(call) : Fail::Stopped;
}

Failure duplicate(CommandCall &call) {
    if (!mayAdd(call)) return Fail::NoAccess;
    const InUse used = inUse(*call.window);
    return used.isWhole ? duplicateRow(call, used) : addTo(call, true);
}

// ---- Deleting

bool mayDelete(const Document &document) {
    return document.may(PrivilegeDeleteRecords) && !document.readOnly();
}

bool mayDeleteOwn(DocumentWindow &window) {
    return window.findMode() || (mayDelete(window.document()) && window.access() == FullAccess);
}

// Where the record shown has gone, from this place, the one that follows is seen.
void showRemaining(DocumentWindow &window, int number) {
    RecordCursor &cursor = window.cursor();
    if (cursor.number() == 0 && cursor.count() > 0) cursor.goTo(std::min(number, cursor.count()));
    window.recordsChanged();
}

Failure deleteShown(CommandCall &call) {
    DocumentWindow &window = *call.window;
    if (!mayDeleteOwn(window)) return Fail::NoAccess;
    const int question = inUse(window).portal >= 0 ? AskWhole : AskRecord; // a row may look like what goes
    if (call.ask && window.mode() != Find && !agrees(window, question)) return Fail::Stopped;
    const Bytes record = window.cursor().record();
    const int number = window.cursor().number();
    if (!ActiveEdit::leaveFor(window.cursor())) return Fail::Stopped;
    RecordCursor &cursor = window.cursor();
    Failure failure;
    // One that was new is gone already.
    if (cursor.record() == record && cursor.number() > 0)
        failure = inAction([&] { return deleteRecord(cursor); });
    showRemaining(window, number);
    return failure;
}

// A button's script knows what it does on a layout that people may only read.
bool allowsDeleting(DocumentWindow &window, const InUse &used) {
    return used.portal >= 0 && (used.isWhole || window.access() == FullAccess) &&
           window.layout().objects[size_t(used.portal)].portalFlags & MayDelete;
}

bool mayDeleteRow(DocumentWindow &window, const InUse &used) {
    return allowsDeleting(window, used) && mayDelete(*used.row->document());
}

Failure deleteRow(CommandCall &call, const InUse &used) {
    DocumentWindow &window = *call.window;
    if (!allowsDeleting(window, used)) return Fail::NotAvailable;
    RecordCursor row = *used.row;
    const bool isEmpty = row.record().empty(); // the one for a new record
    if (!isEmpty && !mayDelete(*row.document())) return Fail::NoAccess;
    if (!isEmpty && call.ask && !agrees(window, AskRelated)) return Fail::Stopped;
    if (!ActiveEdit::leaveFor(row)) return Fail::Stopped;
    leaveRow(row);
    // One that was new may be gone already; one that is another master's by now is meant all the same.
    const bool isThere = row.document() && RecordCursor(*row.document(), AllRecords).goTo(row.record());
    const Failure failure = isThere ? inAction([&] { return deleteRecord(row); }) : Failure();
    window.refresh();
    return failure;
}

// In a portal's row that may be deleted it is the row's record, or the window's if the person says so. A step
// that asks nobody always means the row.
Failure deleteOne(CommandCall &call) {
    const InUse used = inUse(*call.window);
    if (call.ask) call.window->showRecord(); // what goes is seen
    if (call.step == 0 && used.portal >= 0) call.window->showRow(used.portal, used.number);
    const bool meansRow = call.step != 0 ? used.portal >= 0 : allowsDeleting(*call.window, used);
    if (used.isWhole || (meansRow && !call.ask)) return deleteRow(call, used);
    if (!mayDeleteRow(*call.window, used)) return deleteShown(call);
    showDocument(call.window->document());
    const int chosen = questions().choose(WhichRecord);
    if (chosen != 1 && chosen != 3) return Fail::Stopped;
    call.ask = false;
    return chosen == 1 ? deleteRow(call, used) : deleteShown(call);
}

// ---- Who is offered them. Steps hear from the commands themselves that the password does not allow it.

bool offersNew(const CommandCall &call) {
    return call.step != 0 || mayAddOwn(call);
}

bool offersCopy(const CommandCall &call) {
    if (call.step != 0) return true;
    const InUse used = inUse(*call.window);
    return mayAdd(call) && (!used.isWhole || makesRows(*call.window, used));
}

bool mayDeleteOne(const CommandCall &call) {
    if (call.window->findMode()) return call.window->cursor().count() > 1; // there is always a request
    if (call.step != 0) return true;
    const InUse used = inUse(*call.window);
    return mayDeleteRow(*call.window, used) || (!used.isWhole && mayDeleteOwn(*call.window));
}

Failure deleteSilently(CommandCall &call) {
    call.ask = false;
    return deleteOne(call);
}

Failure deleteAll(CommandCall &call) {
    DocumentWindow &window = *call.window;
    Document &document = window.document();
    const Bytes list = shownList(document);
    const bool found = list == FoundSetList;
    const Text count = std::to_string(RecordCursor(document, list).count());
    if (call.ask && !agrees(window, found ? AskFound : AskAll, {count})) return Fail::Stopped;
    if (!ActiveEdit::leave()) return Fail::Stopped;
    Deleted deleted;
    Failure failure;
    do {
        const std::unique_ptr<Progress> progress =
            questions().progress(DeleteProgress, std::stoll(count), true);
        deleted.inUse = 0;
        failure = deleteRecords(document, list, *progress, deleted);
    } while (failure && askForMissing());
    if (found && RecordCursor(document, list).count() == 0) {
        const Failure shown = inAction([&] { return showAllRecords(document); });
        if (!failure) failure = shown;
    }
    window.recordsChanged();
    if (failure.code == Fail::Stopped && deleted.count > 0)
        questions().choose(StoppedAlert, {std::to_string(deleted.count)});
    if (failure || deleted.inUse == 0) return failure;
    return Failure(Fail::SomeRecordsInUse).told(InUseAlert, std::to_string(deleted.inUse));
}

// ---- Going back

const RecordCursor &recordInUse(DocumentWindow &window) {
    return ActiveEdit::isInField(&window) ? *ActiveEdit::record() : window.cursor();
}

// A new record goes as a whole.
int revertQuestion(const RecordCursor &record) {
    if (record.isRequest() || !isNewRecord(record)) return AskRevert;
    return record.master() ? AskRelated : AskRecord;
}

Failure revert(CommandCall &call) {
    constexpr int Words = 0, RecordWord = 14, RequestWord = 15;
    DocumentWindow &window = *call.window;
    const Text word = GetIndString(Words, window.mode() == Find ? RequestWord : RecordWord);
    if (call.ask && !agrees(window, revertQuestion(recordInUse(window)), {word})) return Fail::Stopped;
    const FieldPlace place = ActiveEdit::place();
    const bool isField = ActiveEdit::isInField(&window);
    // What is typed into a global field is no record's.
    if (isField && ActiveEdit::isGlobal() && !ActiveEdit::leave(Leave::Stay)) return Fail::Stopped;
    const int number = window.cursor().number();
    isField ? ActiveEdit::revertRecord() : ActiveEdit::revert();
    const bool isThere = window.cursor().number() > 0;
    showRemaining(window, number);
    if (isField && isThere) ActiveEdit::enter(window, place);
    return {};
}

bool canRevert(const CommandCall &call) {
    if (call.step != 0)
        return isEdited(call.window->cursor()); // scripts need not know whether there is something to do
    const RecordCursor &record = recordInUse(*call.window);
    // Whoever began one by mistake deletes it, or has this where that is not allowed.
    if (isNewRecord(record))
        return record.master() ? !mayDeleteRow(*call.window, inUse(*call.window))
                               : !mayDeleteOwn(*call.window);
    return isChanged(record) || (ActiveEdit::isInField(call.window) && ActiveEdit::isModified());
}

// ---- Looking up again

// Whether other fields take values over when this one changes.
bool isLookedUpBy(Document &document, const Bytes &field) {
    for (const Bytes &other : fieldsInOrder(document)) {
        FieldDefinition definition;
        if (!GetFieldDefinition(document, other, definition) || !(definition.options & LooksUp)) continue;
        const Answer<Relationship> through = relationship(document, lookupOf(document, other).relationship);
        if (through && through->masterField == field) return true;
    }
    return false;
}

Failure lookUp(CommandCall &call) {
    DocumentWindow &window = *call.window;
    Document &document = *ActiveEdit::record()->document();
    const CatalogKey field = ActiveEdit::field(), shown = ActiveEdit::shownField();
    const FieldPlace place = ActiveEdit::place();
    const Text name = fieldName(document, field);
    if (!isLookedUpBy(document, field.field)) return {Fail::NoKeyField, field, name};
    const auto recordsOf = [](const FieldRun &run) { return RecordCursor(*run.document, run.list).count(); };
    Answer<FieldRun> run = runOver(window.document(), shown);
    if (!run) return run.failure();
    const bool begins = ActiveEdit::isModified() && ActiveEdit::record()->record().empty(); // with that row
    const Text asked = std::to_string(recordsOf(*run) + begins);
    if (call.ask && !agrees(window, AskLookup, {name, {}, asked})) return Fail::Stopped;
    if (!ActiveEdit::leave(Leave::Stay)) return Fail::Stopped;
    const RecordCursor record = *ActiveEdit::record();
    const std::function<void()> toRow = keepRow();
    if (!ActiveEdit::leave()) return Fail::Stopped;
    run = runOver(window.document(), shown);
    if (!run) return run.failure();
    std::unique_ptr<Progress> progress = questions().progress(LookupProgress, recordsOf(*run), true);
    int changed = 0;
    const Failure failure = lookUpAgain(*run->document, run->list, field.field, *progress, changed);
    progress.reset();
    window.refresh();
    if (failure.code == Fail::Stopped && changed > 0)
        questions().choose(LookupStopped, {std::to_string(changed)});
    ActiveEdit::enterFor(window, place, record);
    toRow();
    return failure;
}

// In find mode the same commands are about requests.
void nameCommands() {
    constexpr int Words = 0;
    Menu *menu = Menus::GetMHandle(Do::ModeMenu);
    if (!menu) return;
    DocumentWindow *window = frontWindow();
    const int first = window && window->mode() == Find ? 2 : 6;
    for (const auto &[item, word] : {std::pair(5, 0), std::pair(6, 1), std::pair(7, 2), std::pair(14, 3)})
        menu->setItemText(item, toQString(GetIndString(Words, first + word)));
}

} // namespace

void addRecordCommands() {
    using namespace Needs;
    constexpr uint32_t Shown = Needs::Window, Records = Shown | Needs::Browse, Both = Records | Needs::Find;
    static const CommandRow rows[] = {
        {Do::NewRecord, Both, {}, offersNew, newRecord, nullptr},
        {Do::NewWithoutAsking, Both, {}, offersNew, newSilently, nullptr},
        {Do::DuplicateRecord, Both | Record, {}, offersCopy, duplicate, nullptr},
        {Do::DeleteRecord, Both | Record, {}, mayDeleteOne, deleteOne, nullptr},
        {Do::DeleteWithoutAsking, Both | Record, {}, mayDeleteOne, deleteSilently, nullptr},
        {Do::DeleteAllRecords, Records | Record | Writable | DeleteRecords, {}, nullptr, deleteAll, nullptr},
        {Do::LookUpAgain, Records | Record | Writable | EditRecords | Field, {}, nullptr, lookUp, nullptr},
        {Do::RevertRecord, Both | Record, {}, canRevert, revert, nullptr},
    };
    addCommands(rows);
    onAdjust(nameCommands);
}

} // namespace commands
