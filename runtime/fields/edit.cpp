// Going into fields and out of them, and the records that are open meanwhile.
#include "runtime/fields/edit.h"
#include "runtime/fields/rows.h"

#include "runtime/exchange/rows.h"
#include "runtime/records/criteria.h"
#include "runtime/records/portalrows.h"

#include <algorithm>

namespace fields {
namespace {

bool isSame(const RecordCursor &one, const RecordCursor &other) {
    return one.document() && one.document() == other.document() && one.record() == other.record() &&
           one.isRequest() == other.isRequest();
}

// Whether there is such a portal, with the records of this relationship as its rows.
bool showsRows(FieldHost &host, int portal, const Bytes &relationship) {
    return portal >= 0 && !relationship.empty() &&
           host.layout().objects[size_t(portal)].relationship == relationship;
}

// ---- Storing, and what a person says when a value is refused

bool mayEnter(FieldHost &host, const LayoutObject &object, const FieldDefinition &definition);
Answer<RecordCursor> relatedRecord(FieldHost &host, const Bytes &relationship, int portal, int row);

// Whether a person may correct the field of this record there: it is not that of another one.
bool shows(FieldHost &host, const LayoutObject &object, const RecordCursor &record, const Bytes &field) {
    const Bytes &relationship = object.relationship;
    if (object.field != field || relationship != record.relationship()) return false;
    if (object.fieldOptions & NoEntry) return false;
    // Beside its portal stands the first one.
    return relationship.empty() || showsRows(host, object.portal, relationship) ||
           relatedRecord(host, relationship, -1, 1).valueOr({}).record() == record.record();
}

// Whether the person can get to the field that keeps a record from being left.
bool canCorrect(const RecordCursor &record, const Failure &failure) {
    if (failure.code != Fail::MustNotBeEmpty && failure.code != Fail::AgainstFormula &&
        failure.code != Fail::NotUnique)
        return true;
    FieldHost &host = *edit().host;
    const CatalogKey field{{}, failure.field.field};
    const Answer<FieldRef> known = resolveField(*record.document(), field);
    if (!known || known->definition.options & NotModifiable || mayChange(record, field)) return false;
    return std::ranges::any_of(host.layout().objects, [&](const LayoutObject &object) {
        return mayEnter(host, object, known->definition) && shows(host, object, record, field.field);
    });
}

Refused ask(RecordCursor &record, const Failure &failure, bool isOutOfReach) {
    Document &document = *record.document();
    FieldDefinition definition;
    GetFieldDefinition(document, failure.field.field, definition);
    Refusal refusal = dialogs::refusalOf(document, failure);
    refusal.mayAccept = mayAccept(record, failure);
    refusal.mayRevert = definition.storageKind != FieldDefinition::Global && !isNewRecord(record) &&
                        (failure.code != Fail::MustNotBeEmpty || !refusal.mayAccept);
    refusal.isOutOfReach = isOutOfReach;
    return dialogs::askRefused(refusal);
}

// 0 done, 1 the person wants back what was there before, else why it was not done; told already. `revert`,
// for a whole record, takes back one refused value: the others are stored all the same.
int16_t storeAsking(RecordCursor &record, const std::function<Failure(const Check &)> &store,
                    const std::function<Failure(const Bytes &field)> &revert = {}) {
    Check check;
    std::vector<Bytes> reverted;
    for (;;) {
        Failure failure;
        {
            Action action;
            failure = store(check);
            if (!failure) failure = action.commit();
        }
        if (!failure) return 0;
        if (isSame(edit().doomed, record)) return Fail::Stopped;
        if (askForMissing()) continue;
        if (!Fail::isRefusal(failure.code)) {
            questions().report(failure);
            return std::max<int16_t>(failure.code, 2);
        }
        const Bytes &field = failure.field.field;
        if (std::ranges::count(reverted, field)) return Fail::Stopped; // another value does not go with it
        // What a copy shares is for a person to answer. A script that hears errors itself would go on in the
        // copy, in place of its next record.
        const bool isLeftSo = revert && failure.code == Fail::NotUnique &&
                              (dialogs::doesScriptHearErrors() || dialogs::nobodyThere);
        const bool isOutOfReach = isLeftSo || (revert && !canCorrect(record, failure));
        switch (isLeftSo ? Refused::Accept : ask(record, failure, isOutOfReach)) {
        case Refused::Revert:
            if (!revert || inAction([&] { return revert(field); })) return Fail::Stopped;
            reverted.push_back(field);
            break;
        case Refused::Edit:
            edit().refused = {record.relationship(), failure.field.field, 1};
            return failure.code;
        case Refused::Accept:
            check.accepted.push_back({field, failure.code, isOutOfReach});
        }
    }
}

// A date typed in any form is kept in the file's own.
void normalizeDate(FieldValue &value, const Document &home) {
    const DateRec date = Intl_DateStrToDRec(value.text.text, home.formats());
    if (date.status <= DateRec::Completed) value.text.text = Intl_DRecToDateStr(date, home.formats());
}

// ---- Records

Failure open(Edit::Open &record) {
    if (record.cursor.record().empty()) return {}; // begins when something is typed
    Action action;
    if (const Failure failure = beginEdit(record.cursor)) return failure;
    record.inEdit = true;
    if (!record.cursor.isRequest()) setLastEntered(*record.cursor.document(), record.cursor.record());
    return action.commit();
}

void takeBack(Edit::Open &record) {
    if (!record.inEdit) return;
    Action action;
    if (!revertEdit(record.cursor)) action.commit();
}

// Ends the edits of records beyond the first `keep`, the last one first. When one may not be left, all are
// open again.
bool closeRecords(size_t keep) {
    Edit &e = edit();
    const Unhooked unhooked;
    for (size_t i = e.records.size(); i > keep; --i) {
        Edit::Open &last = e.records[i - 1];
        if (!last.inEdit) continue;
        const int16_t code = storeAsking(
            last.cursor, [&](const Check &check) { return endEdit(last.cursor, check); },
            [&](const Bytes &field) { return revertValue(last.cursor, field); });
        if (code == Fail::Stopped) takeBack(last);
        last.inEdit = code > Fail::Stopped;
        if (code <= Fail::Stopped) continue;
        for (size_t closed = i; closed < e.records.size(); ++closed)
            open(e.records[closed]);
        return false;
    }
    return true;
}

void closeField() {
    Edit &e = edit();
    closeList();
    setLiveField(nullptr);
    if (e.kind == Edit::Container) {
        for (const ContainerTools &tools : containerTools())
            if (tools.closed) tools.closed();
    }
    if (e.host && e.kind != Edit::Nothing) e.host->redraw(e.host->area());
    static_cast<Entry &>(e) = {};
}

void forget() {
    Edit &e = edit();
    closeField();
    if (e.host) e.host->redraw(e.host->area()); // its portals are in order again
    e.records.clear();
    e.host = nullptr;
}

// The related record that holds the field, or none yet, in a new row. Beside its portal, or in another one,
// it is the first one.
Answer<RecordCursor> relatedRecord(FieldHost &host, const Bytes &relationship, int portal, int row) {
    const RecordCursor &master = host.cursor();
    const bool isRow = showsRows(host, portal, relationship);
    const auto cursorOn = isRow ? RecordCursor::inPortal : RecordCursor::related;
    Answer<RecordCursor> found = cursorOn(master, relationship, isRow ? row : 1);
    if (found || found.failed()) return found;
    const Answer<Relationship> through = relationship.empty()
                                             ? Answer<Relationship>()
                                             : documents::relationship(*master.document(), relationship);
    if (through && through->options & Relationship::CreatesRelated) return cursorOn(master, relationship, 0);
    constexpr int ChooseFirst = 20;
    const Failure none = Fail::NoRecord;
    if (!through || isRow) return none;
    const CatalogKey match{{}, through->masterField};
    if (host.access() != FullAccess || mayChange(master, match)) return none; // the person cannot choose
    const Answer<FieldValue> chosen = getValue(master, match);
    const bool isChosen = chosen.failed() || !chosen.valueOr({}).isEmpty();
    return isChosen ? none : none.told(ChooseFirst, fieldName(*master.document(), match));
}

void keepRowsOf(FieldHost &host, int portal) {
    if (portal >= 0 && !host.findMode())
        keepRows(host.cursor(), host.layout().objects[size_t(portal)].relationship);
}

void enterRefused();

// Leaves what was edited, as far as the new place lies in other records, and opens those. `relationship`: of
// the field, or of the row. `portal`: that the place lies in, or -1.
Failure reach(FieldHost &host, const Bytes &relationship, int portal, int row) {
    Edit &e = edit();
    const Failure refused{Fail::Stopped, {}, {}};
    if (isListOpen()) closeList();
    if (!storeTyped()) return refused;
    const bool sameRecord =
        e.host == &host && !e.records.empty() && e.records[0].cursor.record() == host.cursor().record();
    const bool related = !relationship.empty() && !host.findMode();
    Answer<RecordCursor> wanted;
    size_t keep = sameRecord ? 1 : 0;
    if (related) {
        wanted = relatedRecord(host, relationship, portal, row);
        if (!wanted) return wanted.failure();
        if (sameRecord && e.records.size() > 1 && e.records[1].cursor.relationship() == relationship &&
            e.records[1].cursor.record() == wanted->record())
            keep = 2;
    }
    if (sameRecord) keepRowsOf(host, portal); // before a record that is left can move them
    if (!closeRecords(keep)) {
        enterRefused();
        return refused;
    }
    closeField();
    e.records.resize(std::min(keep, e.records.size()));
    e.host = &host;
    if (keep == 0) {
        e.records.push_back({host.cursor()});
        if (const Failure failure = open(e.records[0])) {
            forget();
            return failure;
        }
        keepRowsOf(host, portal);
    }
    if (portal < 0 && inUse(host).portal < 0) releaseRows(host.cursor()); // a script stays in its row
    if (keep == 2) e.record() = *wanted; // the same record, but it may have been reached beside the portal
    if (!related || keep == 2) return {};
    e.records.push_back({std::move(*wanted)});
    const Failure failure = open(e.records[1]);
    if (failure) e.records.pop_back();
    return failure;
}

// Clicks reach whatever may be seen, to copy from it; the parts of a list around its rows cannot be entered.
bool mayEnter(FieldHost &host, const LayoutObject &object, const FieldDefinition &definition) {
    if (object.kind != LayoutObject::Field || definition.state == 0) return false;
    if (object.fieldOptions & NoEntry && !isScriptRunning() && !dialogs::isStepRunning()) return false;
    if (host.layout().isList()) {
        const ListMetrics metrics = listMetrics(host.layout());
        if (metrics.body >= 0 && partAt(host.layout(), object.rect.top) != metrics.body) return false;
    }
    return !host.findMode() || isFillable(*recordSource(host.cursor()), object, true);
}

// The person wants to change what was refused: there it is. Some of its places may only be read. Another
// value that is refused on the way is entered in its place.
void enterRefused() {
    Edit &e = edit();
    const CatalogKey refused = std::exchange(e.refused, {});
    if (refused.field.empty() || !e.host) return;
    FieldHost &host = *e.host;
    const RecordCursor record = refused.relationship.empty() ? e.records[0].cursor : e.record();
    const int before = e.entries;
    for (int i = 0; i < int(host.layout().objects.size()) && e.entries == before; ++i)
        if (shows(host, host.layout().objects[size_t(i)], record, refused.field))
            ActiveEdit::enterFor(host, {i, 1, 1}, record);
    if (e.entries != before) openSoon(); // the question has closed it
}

} // namespace

Edit &edit() {
    static Edit one;
    return one;
}

Edit::Kind kindOf(const LayoutObject &object, const FieldDefinition &definition) {
    if (definition.dataType == ContainerType) return Edit::Container;
    switch (object.displayStyle) {
    case CheckBoxes:
    case RadioButtons:
        return Edit::Buttons;
    case PopupMenu:
        return Edit::Menu;
    default:
        return Edit::Typed;
    }
}

bool usesTypographicQuotes(const Document &document) {
    constexpr uint16_t TypographicQuotes = 0x0008;
    return prefsOf(document).flags & TypographicQuotes;
}

// ---- What the record layer sees of the text

bool Edit::holds(const RecordCursor &cursor, const CatalogKey &key) {
    return text && cursor.document() == home && key.field == field.field &&
           key.repetition == field.repetition &&
           (isGlobal() ||
            (cursor.record() == record().record() && cursor.isRequest() == record().isRequest() &&
             key.relationship == field.relationship));
}

StyledText Edit::meant() const {
    StyledText typed = text->QTECopyData();
    if (kind != Typed || typed.text == before) return typed;
    if (!found.empty() && isName(typed.text)) return {found, {}, {}};
    // Line breaks at the end are the trace of a key or of a copied line, and nobody would see them.
    if (isByScript || hasLines() || !typed.text.ends_with('\r')) return typed;
    return text->QTECopyData(0, int(typed.text.find_last_not_of('\r') + 1));
}

bool Edit::isSelected() const {
    return text->QTEGetSelRange() == std::pair(0, int(text->QTEGetText().size()));
}

bool Edit::isName(const Text &typed) const {
    return !isText() && std::ranges::any_of(toQString(typed), [](QChar one) { return one.isLetter(); });
}

bool Edit::hasLines() const {
    constexpr int Lines = 3; // many a box for one line is as high as two
    const Rect16 box = repetitionRect(host->layout(), place.object, place.repetition);
    const int line = format().text.lineHeight;
    return line > 0 && (object().rotation % 1800 ? box.width() : box.height()) >= Lines * line;
}

bool Edit::isValue() const {
    return !isText() || (hasList() && !hasLines());
}

FieldValue Edit::value() {
    return inFile(typed(), *home);
}

FieldValue Edit::typed() {
    StyledText text = meant();
    Document &display = *host->cursor().document();
    if (isText()) {
        // Paragraphs as the layout has them are not the text's own.
        if (QTEIsEqualParaScrap(text.paras, paragraph()) == ParaAll) text.paras.clear();
        return fromEdit(text, format(), &display);
    }
    FieldValue value{DataType(definition.dataType), {text.text, {}, {}}, 0, home};
    // It was typed as the window's file shows it.
    const IntlFormats &shown = display.formatsInUse();
    // What has been there keeps its meaning, and what a list offers stays as the list has it.
    const bool isTyped = kind == Typed && (modified || text.text != before) &&
                         !std::ranges::count(choices, text.text, &Choice::value);
    if (isTyped) // also over itself: as it stands it is shown as nothing
        if (const auto truth = truthValue(text.text)) return *truth;
    if (isTyped && text.text != before)
        if (const auto number = signedNumber(text.text)) return *number;
    if (!shown.sameAs(home->formats()))
        value.text.text = (host->findMode() ? criterionInFormats : Intl_XlatString)(
            value.type, shown, home->formats(), value.text.text);
    return value;
}

std::optional<FieldValue> Edit::truthValue(const Text &typed) const {
    const NumberFormat &shown = format().number;
    const bool hasWords = shown.flags & NumberFormat::AsBoolean && !(shown.flags & NumberFormat::AsEntered);
    if (definition.dataType != NumberType || !hasWords || typed.empty()) return {};
    if (host->findMode() && !isName(typed)) return {}; // a sign is one of finding: * is any value
    for (const auto &[word, number] : {std::pair(shown.nonZeroText, "1"), {shown.zeroText, "0"}})
        if (EqualString(typed, word)) return FieldValue{NumberType, {number, {}, {}}, 0, home};
    return {};
}

std::optional<FieldValue> Edit::signedNumber(const Text &typed) {
    if (definition.dataType != NumberType || host->findMode()) return {};
    // At school 7- is a mark just below seven. Where numbers have a format, nobody would see the minus.
    const QString written = toQString(typed).trimmed();
    if (format().number.flags & NumberFormat::AsEntered && written.size() == 2 && written.endsWith('-'))
        return {};
    const auto number = exchange::signedNumber(typed, host->cursor().document()->formatsInUse());
    return number ? std::optional(inFile(*number, *home)) : std::nullopt;
}

void Edit::stored() {
    const bool staysSelected = isValue() && isSelected();
    load();
    modified = false;
    undo.last = Undo::Nothing; // it would take back this value, and what was typed before it
    if (kind == Typed) {
        text->QTESetEditDraw(false);
        text->QTESetSelect(staysSelected ? 0 : EndOfText, EndOfText);
        text->QTESetEditDraw(true);
    }
    host->redraw(host->area());
}

bool isNewRow(const RecordCursor &record) {
    return record.record().empty() && record.master();
}

int numberOfRow(const RecordCursor &row) {
    return isNewRow(row) ? row.count() + 1 : row.number();
}

Failure storeInEdit(RecordCursor &record, const CatalogKey &field, const FieldValue &value,
                    const Check &check) {
    if (isNewRow(record))
        if (const Failure failure = beginEdit(record)) return failure;
    if (const Failure failure = setValue(record, field, value, check)) return failure;
    if (isNewRecord(record)) return saveEdit(record);
    return isScriptRunning() ? saveMatch(record) : Failure();
}

static bool isBegunLast(const RecordCursor &row) {
    return std::ranges::any_of(edit().lastBegun, [&](const RecordCursor &each) { return isSame(row, each); });
}

void rowBegun(const RecordCursor &row) {
    std::vector<RecordCursor> &last = edit().lastBegun;
    if (!last.empty() && !isSame(*last.back().master(), *row.master())) last.clear();
    last.push_back(row);
}

void keepBegun(const RecordCursor &record) {
    Edit &e = edit();
    e.records.back() = {record, true};
    rowBegun(record);
    ++e.begun;
    setLastEntered(*record.document(), record.record());
    saveNew(*e.host);        // else its rows would stay without it
    ActiveEdit::followRow(); // others may have come since the empty row was drawn
}

void saveNew(FieldHost &host) {
    if (!isNewRecord(host.cursor())) return;
    Action action;
    if (!saveEdit(host.cursor())) action.commit(); // what fails is told when the record is left
}

// `before`: what it changes in other fields.
static Failure storeChoice(RecordCursor &record, const FieldValue &value, const Check &check,
                           Followers &before) {
    const auto &undo = edit().undo;
    if (isNewRow(record))
        if (const Failure failure = beginEdit(record)) return failure;
    before = followersOf(record, edit().field);
    if (!undo.isGoingBack) return storeInEdit(record, edit().field, value, check);
    const NoAutomatic asItWas;
    const Failure failure = takeBackFollowers(record, undo.before, undo.left);
    return failure ? failure : storeInEdit(record, edit().field, value, check);
}

bool storeTyped(bool endsUndo) {
    Edit &e = edit();
    if (e.kind == Edit::Container) {
        return std::ranges::all_of(containerTools(),
                                   [](const ContainerTools &t) { return !t.store || t.store(); });
    }
    if (!e.text || !e.modified) {
        e.isByScript = false;
        return true;
    }
    tellTyping(Typing::Left);
    FieldValue typed = e.typed();
    const bool isByScript = std::exchange(e.isByScript, false);
    if (typed.isEmpty() && e.before.empty()) {
        e.modified = false;
        return true;
    }
    if (!e.isText() && typed.text.text.size() > 255) {
        questions().report({Fail::TextTooLong, {}, {}});
        return false;
    }
    if (e.definition.dataType == DateType && !e.host->findMode()) normalizeDate(typed, *e.home);
    const Unhooked unhooked;
    RecordCursor record = e.record();
    const bool begins = isNewRow(record);
    // Whoever only touched a key keeps what he has corrected; a script that enters it wants its lookups.
    const bool again = !isByScript && getValue(record, e.field).valueOr({}).text.text == typed.text.text;
    Followers before;
    const int16_t code = storeAsking(e.record(), [&](Check check) {
        record = e.record();
        check.again = again;
        return e.kind == Edit::Typed ? storeInEdit(record, e.field, typed, check)
                                     : storeChoice(record, typed, check, before);
    });
    e.undo.left = code == 0 && !before.empty() ? followersOf(record, e.field) : Followers();
    e.undo.before = std::move(before);
    if (code > Fail::Stopped) {
        // No correction helps here, and the person must get to the field that does.
        if (begins && mayBegin(e.record())) {
            load();
            e.modified = false;
            e.host->redraw(e.host->area());
        }
        openSoon(); // it was closed to leave, and helps to correct the value
        return false;
    }
    if (code == 0 && begins) keepBegun(record);
    if (code == 0 && !begins && !again && !isBegunLast(record)) e.records.back().isCorrected = true;
    e.modified = false;
    const Undo last = endsUndo ? Undo::Nothing : e.undo.last;
    if (code == Fail::Stopped || typed.text.text != e.text->QTEGetText())
        e.kind == Edit::Typed ? e.stored() : load(); // who types on does so behind it
    e.undo.last = last;
    e.before = e.text->QTEGetText();
    return true;
}

// ---- The ways in and out

bool ActiveEdit::mayEnter(FieldHost &host, int object) {
    const LayoutObject &there = host.layout().objects[size_t(object)];
    const Answer<FieldRef> field =
        resolveField(*host.cursor().document(), {there.relationship, there.field, 1});
    return field && fields::mayEnter(host, there, field->definition);
}

bool ActiveEdit::enter(FieldHost &host, const FieldPlace &place, const MousePress *press) {
    if (host.access() == NoAccess) return false;
    Edit &e = edit();
    if (e.host == &host && e.kind != Edit::Nothing && e.kind != Edit::Row && e.place == place) {
        rowEntered();
        e.isByStep = dialogs::isStepRunning();
        if (press) click(*press);
        return true;
    }
    // Whatever becomes of a click, nobody types on where the eye has left.
    if (press && !leave(Leave::Field)) return false;
    const Layout &layout = host.layout();
    if (place.object < 0 || place.object >= int(layout.objects.size())) return false;
    const LayoutObject &object = layout.objects[size_t(place.object)];
    const CatalogKey shown{object.relationship, object.field, place.repetition};
    Answer<FieldRef> field = resolveField(*host.cursor().document(), shown);
    if (field.failed() && !host.cursor().record().empty()) questions().report(field.failure());
    if (!field || !fields::mayEnter(host, object, field->definition)) return false;
    const bool isGlobal = field->definition.storageKind == FieldDefinition::Global;
    if (host.cursor().record().empty() && !(isGlobal && (isScriptRunning() || host.isShownEmpty())))
        return false;
    // Only rows with a record, or the one for a new record; a request has one row. What is stored may give
    // the portal other ones.
    if (object.portal >= 0 && (!leave(Leave::Stay) || place.row > portalRowCount(host, object.portal)))
        return false;

    if (const Failure failure =
            reach(host, isGlobal ? Bytes() : object.relationship, object.portal, place.row)) {
        // A click beyond the rows of a portal is no mistake.
        if (failure.code > Fail::Stopped && !(failure.code == Fail::NoRecord && object.portal >= 0))
            questions().report(failure);
        return false;
    }
    const bool related = e.records.size() > 1;
    e.isByStep = dialogs::isStepRunning();
    e.place = place;
    e.field = {related ? Bytes() : object.relationship, object.field, place.repetition};
    e.definition = field->definition;
    e.home = field->document;
    // Scripts and Replace may change what is protected from people.
    const bool isProtected =
        (e.definition.options & NotModifiable || host.access() != FullAccess) && !host.findMode();
    e.writable = !isProtected && !mayChange(e.record(), e.field);
    e.kind = kindOf(object, e.definition);
    rowEntered();
    if (object.portal >= 0) host.showRow(object.portal, place.row);
    // What is clicked stays below the mouse until that is up.
    if (!press) scrollToField();
    startEditing(press);
    if (press && e.host == &host && e.place == place) host.scrollTo(host.placeOf(place));
    host.redraw(host.area());
    return true;
}

bool ActiveEdit::enterFor(FieldHost &host, FieldPlace place, const RecordCursor &record) {
    if (!leave(Leave::Stay) || size_t(place.object) >= host.layout().objects.size()) return false;
    if (showsRows(host, host.layout().objects[size_t(place.object)].portal, record.relationship()))
        place.row = numberOfRow(record);
    return place.row > 0 && enter(host, place);
}

bool ActiveEdit::enterRow(FieldHost &host, int portal, int row) {
    const Bytes relationship = host.layout().objects[size_t(portal)].relationship;
    if (host.findMode() || relationship.empty()) return false;
    if (host.access() != FullAccess) return leave(), false;
    if (const Failure failure = reach(host, relationship, portal, row))
        return failure.code == Fail::NoRecord && leave();
    Edit &e = edit();
    if (e.record().record().empty()) return leave(); // the empty row below the last one
    e.kind = Edit::Row;
    e.place = {portal, row, 1};
    rowEntered();
    host.showRow(portal, row);
    host.redraw(host.area());
    return true;
}

bool ActiveEdit::leave(Leave how) {
    if (!isActive()) {
        if (how == Leave::Record) leaveRow();
        return true;
    }
    closeList();
    if (!storeTyped()) return false;
    if (how == Leave::Stay) return true;
    if (how == Leave::Field) {
        closeField();
        return true;
    }
    edit().refused = {};
    if (!closeRecords(0)) {
        enterRefused();
        return false;
    }
    forget();
    leaveRow();
    // What a person has finished outlasts even a program that is killed. Scripts have no time for it.
    if (!isScriptRunning() && !DBFlushBuffers()) dialogs::tellUnsaved();
    return true;
}

void ActiveEdit::end() {
    if (leave()) return;
    closeField(); // without the value that was refused
    if (leave()) return;
    revertRecord(); // a related one may be the only one that is refused
    if (!leave()) revert();
}

void ActiveEdit::revert() {
    Edit &e = edit();
    setLiveField(nullptr);
    while (!e.records.empty()) {
        takeBack(e.records.back());
        e.records.pop_back();
    }
    forget();
}

bool beginRowsAnew(FieldHost &host) {
    Edit &e = edit();
    if (e.host != &host) return true;
    if (!ActiveEdit::leave(Leave::Stay)) return false;
    if (!closeRecords(1)) {
        enterRefused();
        return false;
    }
    if (e.records.size() > 1) {
        closeField();
        e.records.resize(1);
    }
    releaseRows(host.cursor());
    return true;
}

void ActiveEdit::revertRecord() {
    Edit &e = edit();
    if (e.records.size() < 2) return revert();
    setLiveField(nullptr);
    takeBack(e.records.back());
    closeField();
    e.records.pop_back();
}

bool ActiveEdit::leaveFor(const RecordCursor &deleted) {
    if (isNewRow(deleted) && isActive() && isNewRow(edit().record()))
        revertRecord(); // else it would begin now
    edit().doomed = deleted;
    const bool left = leave();
    edit().doomed = {};
    return left;
}

bool ActiveEdit::isActive() {
    return edit().host != nullptr;
}
FieldHost *ActiveEdit::host() {
    return edit().host;
}
FieldPlace ActiveEdit::place() {
    return edit().place;
}
bool ActiveEdit::isInField(const FieldHost *host) {
    const Edit &e = edit();
    return e.host && e.host == host && e.kind != Edit::Nothing && e.kind != Edit::Row;
}
CatalogKey ActiveEdit::field() {
    return edit().field;
}
CatalogKey ActiveEdit::shownField() {
    const LayoutObject &object = edit().object();
    return {object.relationship, object.field, edit().place.repetition};
}
RecordCursor *ActiveEdit::record() {
    return edit().records.empty() ? nullptr : &edit().record();
}
EditRecord *ActiveEdit::text() {
    return edit().kind == Edit::Typed ? edit().text.get() : nullptr;
}
bool ActiveEdit::isContainer() {
    return edit().kind == Edit::Container;
}
bool ActiveEdit::isModified() {
    return edit().modified;
}
bool ActiveEdit::isGlobal() {
    return edit().isGlobal();
}
bool ActiveEdit::isWritable() {
    return edit().writable;
}
bool ActiveEdit::isTypedAnew() {
    const Edit &e = edit();
    return e.text && !e.host->findMode() && (e.isValue() || e.object().fieldOptions & SelectOnEntry);
}
bool ActiveEdit::isEnteredByStep() {
    return edit().isByStep;
}
bool ActiveEdit::isRow() {
    return edit().kind == Edit::Row;
}
bool ActiveEdit::takesKeys() {
    return edit().kind != Edit::Nothing;
}
int ActiveEdit::row() {
    const Edit &e = edit();
    if (e.kind == Edit::Row) return e.place.row;
    return e.kind != Edit::Nothing && e.object().portal >= 0 && !e.host->findMode() ? e.place.row : 0;
}

RowWork ActiveEdit::rowWork() {
    if (row() == 0 || isRow()) return RowWork::None;
    const Edit::Open &used = edit().records.back();
    if (used.isCorrected) return RowWork::Corrects;
    return isNewRow(used.cursor) || isBegunLast(used.cursor) ? RowWork::Fills : RowWork::None;
}

void ActiveEdit::goOnCorrecting() {
    if (row() > 0) edit().records.back().isCorrected = true;
}

void ActiveEdit::followRow() {
    Edit &e = edit();
    if (e.records.size() < 2 || row() == 0) return;
    const int portal = isRow() ? e.place.object : e.object().portal, misses = Quiet::misses();
    const RecordCursor &record = e.record();
    if (!showsRows(*e.host, portal, record.relationship())) return;
    const int now = numberOfRow(record);
    if (now == 0 || now == e.place.row || misses != Quiet::misses()) return;
    e.place.row = now;
    e.host->showRow(portal, now);
}

} // namespace fields
