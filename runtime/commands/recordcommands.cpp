// New records, duplicates, deleting, going back to what was there, and looking up again.
#include "runtime/commands/commands.h"

namespace commands {
namespace {

constexpr int AskFound = 3300, AskAll = 3301, AskRecord = 3302, AskRelated = 3303, AskLookup = 3305, AskRevert = 3309;
constexpr int WhichRecord = 1601, LookupProgress = 287, DeleteProgress = 282;

Failure inAction(const std::function<Failure()> &change) {
    Failure failure;
    do {
        Action action;
        failure = change();
        if (!failure) failure = action.commit();
    } while (failure && askForMissing());
    return failure;
}

// ---- New ones

// The new record stands in the window, its first field takes the keys.
Failure showNew(DocumentWindow &window, const FieldPlace &place) {
    window.recordsChanged();
    RecordCursor made = window.cursor();
    setLastVisited(window.document(), made.record());
    const bool entered = place.object >= 0 ? ActiveEdit::enter(window, place) : ActiveEdit::enterNext(window, true);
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
        return made ? made : saveEdit(cursor, copy);
    });
    if (failure) return failure;
    return showNew(window, place);
}

// Of the portal's row that is chosen as a whole.
Failure duplicateRow(CommandCall &call) {
    DocumentWindow &window = *call.window;
    const int portal = ActiveEdit::place().object;
    const Answer<Relationship> through = relationship(window.document(), ActiveEdit::record()->relationship());
    if (!through || !(through->options & Relationship::CreatesRelated)) return {};
    RecordCursor copy = *ActiveEdit::record();
    if (!ActiveEdit::leave()) return Fail::Stopped;
    const Failure failure = inAction([&] {
        const Failure made = duplicateRecord(copy);
        return made ? made : endEdit(copy, {false, {}});
    });
    if (failure) return failure;
    window.refresh();
    const int row = std::max(1, copy.number());
    const Layout &layout = window.layout();
    for (const TabPlace &place : layout.derived.tabOrder) {
        if (layout.objects[size_t(place.object)].portal != portal) continue;
        if (ActiveEdit::enter(window, {place.object, row, place.repetition})) return {};
    }
    ActiveEdit::enterRow(window, portal, row);
    return {};
}

Failure newRecord(CommandCall &call) {
    return addTo(call, false);
}

Failure duplicate(CommandCall &call) {
    return ActiveEdit::isRow() ? duplicateRow(call) : addTo(call, true);
}

// ---- Deleting

Failure deleteShown(CommandCall &call) {
    DocumentWindow &window = *call.window;
    if (call.ask && window.mode() != Find && !questions().confirm(AskRecord)) return Fail::Stopped;
    const Bytes record = window.cursor().record();
    const int number = window.cursor().number();
    ActiveEdit::leaveSilently();
    RecordCursor &cursor = window.cursor();
    Failure failure;
    // One that was new is gone already.
    if (cursor.record() == record && cursor.number() > 0) failure = inAction([&] { return deleteRecord(cursor); });
    if (cursor.number() == 0 && cursor.count() > 0) cursor.goTo(std::min(number, cursor.count()));
    window.recordsChanged();
    return failure;
}

Failure deleteRow(CommandCall &call) {
    DocumentWindow &window = *call.window;
    const Layout &layout = window.layout();
    const FieldPlace place = ActiveEdit::place();
    const int portal = ActiveEdit::isRow() ? place.object : layout.objects[size_t(place.object)].portal;
    if (!(layout.objects[size_t(portal)].portalFlags & MayDelete)) return Fail::NotAvailable;
    RecordCursor row = *ActiveEdit::record();
    if (row.record().empty()) { // the empty one
        ActiveEdit::leaveSilently();
        return {};
    }
    if (!row.document()->may(PrivilegeDeleteRecords) || row.document()->readOnly()) return {Fail::NoAccess, {}, {}};
    if (call.ask && !questions().confirm(AskRelated)) return Fail::Stopped;
    ActiveEdit::leaveSilently();
    const Failure failure = inAction([&] { return row.number() > 0 ? deleteRecord(row) : Failure(); });
    window.refresh();
    return failure;
}

// In a portal's row it may be the row's record or the window's.
Failure deleteOne(CommandCall &call) {
    const int row = ActiveEdit::host() == call.window ? ActiveEdit::row() : 0;
    if (row == 0) return deleteShown(call);
    if (ActiveEdit::isRow()) return deleteRow(call);
    const Layout &layout = call.window->layout();
    const int portal = layout.objects[size_t(ActiveEdit::place().object)].portal;
    const RecordCursor &related = *ActiveEdit::record();
    const bool may = layout.objects[size_t(portal)].portalFlags & MayDelete && !related.record().empty() &&
                     related.document()->may(PrivilegeDeleteRecords) && !related.document()->readOnly();
    if (!may || !call.ask) return deleteShown(call);
    const int chosen = questions().choose(WhichRecord);
    if (chosen != 1 && chosen != 3) return Fail::Stopped;
    call.ask = false;
    return chosen == 1 ? deleteRow(call) : deleteShown(call);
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
    if (call.ask && !questions().confirm(found ? AskFound : AskAll, {count})) return Fail::Stopped;
    const Failure failure = inAction([&]() -> Failure {
        const std::unique_ptr<Progress> progress = questions().progress(DeleteProgress, std::stoll(count), true);
        const Answer<int> deleted = deleteRecords(document, list, *progress);
        if (!deleted) return deleted.failure();
        return found && RecordCursor(document, list).count() == 0 ? showAllRecords(document) : Failure();
    });
    window.recordsChanged();
    return failure;
}

// ---- Going back

Failure revert(CommandCall &call) {
    constexpr int Words = 0, RecordWord = 14, RequestWord = 15;
    DocumentWindow &window = *call.window;
    const Text word = GetIndString(Words, window.mode() == Find ? RequestWord : RecordWord);
    if (call.ask && !questions().confirm(AskRevert, {word})) return Fail::Stopped;
    const FieldPlace place = ActiveEdit::place();
    const bool isField = ActiveEdit::isInField(&window);
    ActiveEdit::revert();
    window.recordsChanged();
    if (isField && window.cursor().number() > 0) ActiveEdit::enter(window, place);
    return {};
}

bool canRevert(const CommandCall &call) {
    return isEdited(call.window->cursor());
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
    const CatalogKey field = ActiveEdit::field();
    const FieldPlace place = ActiveEdit::place();
    const Text name = fieldName(document, field);
    if (!isLookedUpBy(document, field.field)) return {Fail::NoKeyField, field, name};
    const Bytes list = &document == &window.document() ? shownList(document) : AllRecords;
    const int count = RecordCursor(document, list).count();
    if (call.ask && !questions().confirm(AskLookup, {name, {}, std::to_string(count)})) return Fail::Stopped;
    if (!ActiveEdit::leave()) return Fail::Stopped;
    const std::unique_ptr<Progress> progress = questions().progress(LookupProgress, count, true);
    const Answer<int> done = forEachRecord(document, list, *progress,
                                           [&](RecordCursor &cursor) { return lookUpAgain(cursor, field.field); });
    window.refresh();
    ActiveEdit::enter(window, place);
    return done.failure();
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
        {Do::NewRecord, Both, {}, nullptr, newRecord, nullptr},
        {Do::NewWithoutAsking, Both, {}, nullptr, newRecord, nullptr},
        {Do::DuplicateRecord, Both | Record, {}, nullptr, duplicate, nullptr},
        {Do::DeleteRecord, Both | Record, {}, nullptr, deleteOne, nullptr},
        {Do::DeleteWithoutAsking, Both | Record, {}, nullptr, deleteSilently, nullptr},
        {Do::DeleteAllRecords, Records | Record | Writable | DeleteRecords, Leave::Record, nullptr, deleteAll, nullptr},
        {Do::LookUpAgain, Records | Record | Writable | EditRecords | Field, {}, nullptr, lookUp, nullptr},
        {Do::RevertRecord, Both | Record, {}, canRevert, revert, nullptr},
    };
    addCommands(rows);
    onAdjust(nameCommands);
}

} // namespace commands
