// Steps that go to layouts, records and fields.
#include "platform/toolbox/bytes.h"
#include "runtime/fields/rows.h"
#include "runtime/scripts/ownsteps.h"

#include <algorithm>

namespace scripts {
namespace {

Failure shownAgain(StepCall &call) {
    if (call.has(Step::Refreshes)) call.engine.showNow(*call.window);
    return {};
}

// A number that people type, kept within what there is.
Answer<int> askNumber(StepCall &call, int stored, int count) {
    constexpr int GoToDialog = 499, Words = 499;
    int number = stored;
    if (!call.has(Step::WithoutDialog)) {
        const auto mode = call.window->mode();
        const Text word = GetIndString(Words, mode == Find ? 2 : mode == Preview ? 3 : 1);
        dialogs::Dialog dialog(GoToDialog, {word, std::to_string(count)});
        dialog.setRange(3, 1, count);
        dialog.setNumber(3, std::clamp(stored, 1, count));
        dialog.selectText(3);
        if (!dialogs::confirmed(dialog)) return Fail::Stopped;
        number = dialog.number(3);
    }
    if (number > count) dialogs::noteError(101);
    return std::clamp(number, 1, count);
}

int storedNumber(const StepCall &call) {
    return ByteReader(std::string_view(call.step.name).substr(1)).i32();
}

// Where a step leads that names a record: first, last, previous, next, or by number.
Answer<int> targetOf(StepCall &call, int current, int count) {
    const auto end = [&]() -> Answer<int> {
        if (call.has(Step::ExitsLoop)) call.engine.leaveLoop();
        return Fail::NoRecord;
    };
    if (count < 1) return end();
    if (call.has(Step::InField)) {
        const Answer<int> number = numberInField(call);
        return !number || (*number >= 1 && *number <= count) ? number : Fail::NoRecord;
    }
    switch (call.choice()) {
    case Step::First:
        return 1;
    case Step::Last:
        return count;
    case Step::Previous:
        return current > 1 ? current - 1 : end();
    case Step::Next:
        return current < count ? current + 1 : end();
    case Step::ByNumber:
        return askNumber(call, storedNumber(call), count);
    default:
        return current;
    }
}

// The field's object that can be entered, in the portal's row in use where it stands in one.
FieldPlace placeOf(StepCall &call, const CatalogKey &field) {
    DocumentWindow &window = *call.window;
    const Layout &layout = window.layout();
    resolveField(call.document, field); // its file may not be open yet
    const auto source = recordSource(window.cursor());
    std::vector<int> objects = objectsShowing(layout, {field.relationship, field.field, 1});
    std::ranges::stable_partition(objects, [&](int index) { // rather where people may go on
        return isEnterable(*source, layout.objects[size_t(index)], window.findMode());
    });
    for (const int index : objects) {
        const LayoutObject &object = layout.objects[size_t(index)];
        const bool isOpen = onlyLooks(call.step.code) || isFillable(*source, object, window.findMode());
        if (!isOpen || !ActiveEdit::mayEnter(window, index)) continue;
        const InUse used = inUse(window);
        const bool inRow = object.portal >= 0 && used.portal >= 0 && used.isRowOf(field.relationship);
        return {index, inRow ? used.number : 1, std::max(1, field.repetition)};
    }
    return {};
}

// Why a step cannot enter its field. Those that only look there do not mind that it cannot be changed.
Fail::Number whyClosed(StepCall &call, const CatalogKey &field) {
    const Answer<FieldRef> known = resolveField(call.document, field);
    if (known && known->definition.state == 0) return Fail::FieldHidden;
    const bool isShown = !objectsShowing(call.window->layout(), {field.relationship, field.field, 1}).empty();
    return known && isShown && !onlyLooks(call.step.code) ? Fail::FieldNotWritable : Fail::NoField;
}

} // namespace

bool onlyLooks(int code) {
    constexpr Step::Code looking[] = {Step::GoToField, Step::GoToFieldToo, Step::Copy, Step::SelectAll,
                                      Step::CheckSelection};
    return std::ranges::count(looking, code) > 0;
}

// What is inserted goes behind a text, a pasted one replaces a single line, and values of lists, dates and
// numbers are replaced. Where no step has gone to the field, texts go where the person is.
void selectFor(StepCall &call) {
    EditRecord *text = ActiveEdit::text();
    if (!text || !ActiveEdit::isInField(call.window)) return;
    if (call.has(Step::SelectsAll)) return ActiveEdit::selectAll();
    const LayoutObject &object = call.window->layout().objects[size_t(ActiveEdit::place().object)];
    const bool isText = object.dataType == TextType || call.window->findMode();
    bool all = ActiveEdit::isTypedAnew();
    switch (call.step.code) {
    case Step::Copy:
    case Step::Cut:
    case Step::Clear:
        if (text->QTEIsSelected()) return;
        all = true;
        break;
    case Step::Paste:
    case Step::PasteSpecial:
        all |= text->QTEGetText().find('\r') == Text::npos;
        break;
    case Step::InsertText:
        if (!all) break;
        if (ActiveEdit::replacesValue(call.step.parameters)) text->QTESetSelect(0, EndOfText);
        return; // a keypad's keys follow each other
    case Step::InsertFromIndex:
    case Step::InsertFromLast:
    case Step::InsertDate:
    case Step::InsertTime:
    case Step::InsertResult:
    case Step::InsertUser:
        break;
    default:
        return;
    }
    if (!isText || ActiveEdit::isEnteredByStep()) text->QTESetSelect(all ? 0 : EndOfText, EndOfText);
}

Failure goToLayoutStep(StepCall &call) {
    if (!ActiveEdit::leave()) return Fail::Stopped;
    Bytes key = call.step.name;
    if (call.has(Step::InField)) {
        const Answer<int> number = numberInField(call);
        if (!number) return number.failure();
        const std::vector<LayoutName> all = layoutNames(call.document);
        if (*number < 1 || size_t(*number) > all.size()) return Fail::NoLayout;
        key = all[size_t(*number - 1)].key;
    } else if (key.empty() && call.engine.state() == State::Running) {
        key = call.engine.current()->startLayout;
    }
    if (key.empty() || !call.window->goToLayout(key)) return Fail::NoLayout;
    return shownAgain(call);
}

// In preview pages take the place of records.
static Failure goToPage(StepCall &call) {
    constexpr int Last = 1 << 30;
    const int before = std::max(1, call.window->pages().number); // none yet right after the mode has changed
    if (!call.window->pages().isWhole || call.window->pages().number == 0)
        call.window->goToPage(Last); // counts them
    const Answer<int> target = targetOf(call, before, call.window->pages().count);
    call.window->goToPage(target ? *target : before);
    return target ? shownAgain(call) : target.failure();
}

Failure goToRecordStep(StepCall &call) {
    if (call.window->mode() == Preview) return goToPage(call);
    RecordCursor &cursor = call.window->cursor();
    const Answer<int> target = targetOf(call, cursor.number(), cursor.count());
    if (!target) return target.failure();
    if (*target != cursor.number() && !call.window->goToRecord(*target)) return Fail::Stopped;
    return shownAgain(call);
}

Failure goToFieldStep(StepCall &call) {
    const CatalogKey field = call.has(Step::InField) ? SplitCatalogKey(call.step.name) : CatalogKey();
    if (field.field.empty()) {
        return ActiveEdit::leave(Leave::Record) ? Failure() : Fail::Stopped;
    }
    if (call.window->access() == NoAccess) return Fail::NoAccess;
    const FieldPlace place = placeOf(call, field);
    if (place.object < 0) {
        ActiveEdit::leave(Leave::Record);
        return {whyClosed(call, field), field, fieldName(call.document, field)};
    }
    if (place.row < 1) return Fail::NoRecord; // the row of a button, which is another master's by now
    if (!ActiveEdit::enter(*call.window, place))
        return call.window->cursor().record().empty() ? Fail::NoRecord : Fail::Stopped;
    selectFor(call);
    if (call.has(Step::SelectsAll) && call.step.code == Step::GoToField)
        ActiveEdit::openContents(); // plays a film to its end
    return shownAgain(call);
}

// The row in use, else the first related record. Absent: there is none to go to.
static Answer<RecordCursor> relatedInUse(StepCall &call) {
    DocumentWindow &window = *call.window;
    if (window.mode() != windows::Browse) return Fail::NotAvailable;
    if (!ActiveEdit::leave(Leave::Stay)) return Fail::Stopped; // the row may begin with what was typed
    const InUse used = inUse(window);
    if (!ActiveEdit::leave()) return Fail::Stopped;
    if (!used.isRowOf(call.step.name)) return RecordCursor::related(window.cursor(), call.step.name);
    // From the empty row the others can still be shown.
    const bool leads = !used.row->record().empty() || (call.has(Step::Refreshes) && used.row->count() > 0);
    return leads ? Answer<RecordCursor>(*used.row) : Answer<RecordCursor>();
}

static bool isEdited(Document &file) {
    return ActiveEdit::isActive() && ActiveEdit::host() == windowOf(file);
}

// The other file shows no records then, unless the person has to stay in one of them: the script may go on to
// change what is shown there.
static Failure leadNowhere(StepCall &call, const Failure &why) {
    const Answer<Document *> file = relatedDocument(call.document, call.step.name);
    const bool mustStay = file && isEdited(**file) && (why.code == Fail::Stopped || !ActiveEdit::leave());
    if (!file || mustStay || call.engine.state() != State::Running) return why;
    call.engine.emptied.insert((*file)->id());
    const Failure failure = showNoRecords(**file);
    return failure ? failure : why;
}

static Failure goToRelated(StepCall &call) {
    if (call.step.name.empty()) return Fail::NotAvailable;
    const Answer<RecordCursor> related = relatedInUse(call);
    if (!related) return leadNowhere(call, related.failed() ? related.failure() : Fail::NoRecord);
    Document &file = *related->document();
    const Bytes record = related->record();
    DocumentWindow &other = showDocument(file, false);
    if (!other.setMode(windows::Browse)) return Fail::Stopped;
    // Where the record is not among those shown, all are.
    RecordCursor shown(file, shownList(file));
    const bool hidden = !shown.goTo(record);
    if (call.has(Step::Refreshes) || hidden) {
        Action action;
        Failure failure;
        if (call.has(Step::Refreshes)) {
            std::vector<Bytes> all;
            RecordCursor each = *related;
            for (bool more = each.goTo(1); more; more = each.step(1))
                all.push_back(each.record());
            failure = showFoundSet(file, all);
        } else {
            failure = showAllRecords(file);
        }
        if (!failure) failure = action.commit();
        if (failure) return failure;
        other.recordsChanged();
    }
    if (other.cursor().record() != record && !other.goToRecord(record)) return Fail::NoRecord;
    if (call.engine.state() == State::Running)
        call.engine.shown = file.id();
    else
        showDocument(file);
    return {};
}

Failure goToRelatedStep(StepCall &call) {
    const std::function<void()> toRow = keepRow();
    const Failure failure = goToRelated(call);
    toRow();
    return failure;
}

// The field to enter in a portal's row: the first one in tab order that belongs to its record. `portal` -1
// becomes the first one with such a field, whatever the password lets people change: a script means the same
// rows for all. Absent: there is no field to enter.
static Answer<FieldPlace> firstInRow(StepCall &call, int &portal) {
    const Layout &layout = call.window->layout();
    std::vector<int> fields;
    for (const TabPlace &tab : layout.derived.tabOrder)
        fields.push_back(tab.object);
    for (size_t i = 0; i < layout.objects.size(); ++i) // those that the Tab key passes over come last
        fields.push_back(int(i));
    const auto source = recordSource(call.window->cursor());
    for (const int index : fields) {
        const LayoutObject &object = layout.objects[size_t(index)];
        if (object.kind != LayoutObject::Field || object.portal < 0 || object.fieldOptions & NoEntry)
            continue;
        if (portal >= 0 && object.portal != portal) continue;
        const Bytes &relationship = layout.objects[size_t(object.portal)].relationship;
        // It may not be open yet. Without it, another portal's rows would be the wrong ones.
        if (!relatedDocument(call.document, relationship)) return missingFile(call.document, relationship);
        const Answer<FieldRef> field = resolveField(call.document, {object.relationship, object.field});
        if (!field || object.relationship != relationship ||
            field->definition.storageKind != FieldDefinition::Data)
            continue;
        portal = object.portal;
        if (isEnterable(*source, object, false)) return FieldPlace{index, 1, 1};
    }
    return {};
}

// A layout without a portal counts as one row.
static Failure goToOnlyRow(StepCall &call) {
    const Answer<int> target = targetOf(call, 1, call.window->cursor().record().empty() ? 0 : 1);
    if (!target) return target.failure();
    const bool isThere = ActiveEdit::isInField(call.window) || ActiveEdit::enterNext(*call.window, true);
    return isThere ? shownAgain(call) : Fail::NotAvailable;
}

// To a row of the portal in use, else of the first one. The window stays on its record: what follows changes
// or deletes the row that is in use.
Failure goToRowStep(StepCall &call) {
    DocumentWindow &window = *call.window;
    if (window.mode() != windows::Browse) return Fail::NotAvailable;
    if (window.access() == NoAccess) return Fail::NoAccess;
    // What was typed may begin a row, or give the portal others.
    if (!ActiveEdit::leave(Leave::Stay)) return Fail::Stopped;
    const InUse used = inUse(window);
    const auto &objects = window.layout().objects;
    FieldPlace place = ActiveEdit::isInField(&window) ? ActiveEdit::place() : FieldPlace();
    int portal = used.portal;
    if (portal < 0 || place.object < 0 || objects[size_t(place.object)].portal != portal) {
        const Answer<FieldPlace> first = firstInRow(call, portal);
        if (first.failed()) return first.failure();
        if (portal < 0) { // one that only shows rows
            const auto any = std::ranges::find(objects, LayoutObject::Portal, &LayoutObject::kind);
            if (any == objects.end()) return goToOnlyRow(call);
            portal = int(any - objects.begin());
        }
        place = first.valueOr({});
    }
    // Whoever goes to the first row or the last one means the order that there is by now.
    const bool isEnd =
        !call.has(Step::InField) && (call.choice() == Step::First || call.choice() == Step::Last);
    if (isEnd && call.engine.state() == State::Running && !beginRowsAnew(window)) return Fail::Stopped;
    const Answer<RecordCursor> related =
        RecordCursor::inPortal(window.cursor(), objects[size_t(portal)].relationship);
    const int records = related ? related->count() : 0;
    int count = window.cursor().record().empty() ? 0 : portalRowCount(window, portal);
    // A loop over the records ends with the last of them: the empty row behind would become one more each
    // time. Without a field to enter it cannot be used at all.
    if (call.has(Step::ExitsLoop) || place.object < 0) count = std::min(count, records);
    const Answer<int> target = targetOf(call, std::max(1, used.number), count);
    if (!target) return target.failure();
    place.row = *target;
    // With another matching value, the place that is entered already is another record's.
    if (ActiveEdit::row() > 0 && ActiveEdit::record()->number() != ActiveEdit::row())
        ActiveEdit::leave(Leave::Field);
    // The empty row is no record that could be selected: a field in it takes what comes.
    const bool whole = place.object < 0 || (call.has(Step::SelectsAll) && *target <= records);
    if (!(whole ? ActiveEdit::enterRow(window, portal, *target) : ActiveEdit::enter(window, place)))
        return Fail::Stopped;
    shownAgain(call);
    // There was no further record: loops that ask for the error end in the empty row.
    const bool isNext = !call.has(Step::InField) && call.choice() == Step::Next;
    return isNext && *target > records ? Failure(Fail::NoRecord) : Failure();
}

Failure omitStep(StepCall &call) {
    return performCommand(call, call.window->mode() == Find ? Do::ToggleOmit : Do::Omit);
}

Failure performFindStep(StepCall &call) {
    if (call.engine.state() == State::Idle && call.window->mode() != Find)
        return performCommand(call, Do::FindMode);
    const Failure failure = performCommand(call, Do::PerformFind);
    const bool goesOn = call.engine.state() == State::Running && !call.engine.errors.ended;
    // A record that could not be left stays in sight: the person goes on typing there.
    if (failure && goesOn && call.window->mode() == windows::Browse && !isEdited(call.document))
        if (Failure unshown = showNoRecords(call.document)) return unshown;
    return failure;
}

} // namespace scripts
