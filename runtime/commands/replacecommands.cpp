// Putting one value, numbers or results into a field of all records that are shown.
#include "runtime/commands/commands.h"
#include "runtime/commands/formuladialog.h"
#include "runtime/commands/replace.h"
#include "runtime/fields/rows.h"
#include "runtime/records/serials.h"

#include <set>

namespace commands {
namespace {

enum Item {
    ReplaceButton = 1,
    CancelButton = 2,
    ContentsRadio = 4,
    SerialsRadio = 5,
    FormulaRadio = 6,
    FirstNumber = 7,
    Step = 8,
    StepLabel = 9,
    KeepNext = 10,
    FormulaButton = 11,
    FirstLabel = 12
};
constexpr int ReplaceTemplate = 1500, StoppedAlert = 9010, LockedAlert = 1561, ReplaceTitle = 283;
constexpr size_t LongestShown = 23;

// ---- What the field allows

struct Target {
    FieldRef field; // as named from the window's file
    AutoEnter entry;

    bool isStandard() const { return field.definition.storageKind == FieldDefinition::Data; }
    bool takesSerials() const { return isStandard() && field.definition.dataType <= NumberType; }
    bool entersSerials() const { return takesSerials() && field.definition.options & EntersSerial; }
};

Answer<Target> targetOf(DocumentWindow &window) {
    const LayoutObject &object = window.layout().objects[size_t(ActiveEdit::place().object)];
    const CatalogKey key{object.relationship, object.field, ActiveEdit::place().repetition};
    const Answer<FieldRef> field = resolveField(window.document(), key);
    if (!field) return field.failed() ? field.failure() : Failure(Fail::NoField, key);
    return Target{*field, autoEnterOf(*field->document, key.field)};
}

void takeSerials(const Target &target, Replacement &replacement) {
    replacement.first = target.entersSerials() ? target.entry.nextSerial : "1";
    replacement.step = target.entersSerials() ? target.entry.increment : 1;
}

// ---- The dialog

Text shownContents(const FieldValue &value) {
    Text text = value.text.text.substr(0, 255);
    std::ranges::replace(text, '\r', ' ');
    return text.size() < LongestShown ? text : text.substr(0, LongestShown - 1) + Ellipsis;
}

bool askReplacement(DocumentWindow &window, const Target &target, int records, const FieldValue &contents,
                    Replacement &replacement) {
    const bool isContainer = target.field.definition.dataType == ContainerType;
    const Text shown = isContainer ? GetIndString(10, contents.isEmpty() ? 1 : 2) : shownContents(contents);
    dialogs::Dialog dialog(ReplaceTemplate, {fieldName(window.document(), target.field.key), shown,
                                             std::to_string(records) + ' '});
    dialog.setRange(Step, 1, 32767);
    dialog.setMaxLength(FirstNumber, 255);
    dialog.setText(FirstNumber, replacement.first);
    dialog.setNumber(Step, replacement.step);
    dialog.setChecked(KeepNext, target.entersSerials());
    const bool hasKind = replacement.kind != Replacement::Serials || target.takesSerials();
    dialog.setChecked(ContentsRadio + (hasKind ? replacement.kind : 0));
    formulas::Formula formula{replacement.formula.text, replacement.formula.code};
    for (;;) {
        const bool serials = dialog.checked(SerialsRadio) && target.takesSerials();
        for (const int item : {ContentsRadio, FormulaRadio, FormulaButton})
            dialog.enable(item, target.isStandard());
        dialog.enable(SerialsRadio, target.takesSerials());
        for (const int item : {FirstNumber, Step, StepLabel, FirstLabel})
            dialog.enable(item, serials);
        dialog.enable(KeepNext, serials && target.entersSerials());
        dialog.enable(ReplaceButton,
                      target.isStandard() && (!dialog.checked(FormulaRadio) || !formula.code.empty()));
        switch (dialog.next()) {
        case ReplaceButton:
            replacement.kind = uint8_t(dialog.radio(ContentsRadio, FormulaRadio) - ContentsRadio);
            replacement.keepsNext = serials && dialog.checked(KeepNext);
            replacement.first = dialog.text(FirstNumber);
            replacement.step = dialog.number(Step);
            replacement.asField = false;
            replacement.formula = {target.field.definition.dataType, formula.text, formula.code};
            return true;
        case CancelButton:
            return false;
        case SerialsRadio:
            dialog.enable(FirstNumber);
            dialog.selectText(FirstNumber);
            break;
        case FormulaRadio:
        case FormulaButton:
            dialog.setChecked(FormulaRadio);
            askFormula(
                *target.field.document, formula,
                {.type = DataType(
                     target.field.definition.dataType)}); // the records that it is worked out for are there
            break;
        }
    }
}

// ---- Doing it

Failure replaceAll(const FieldRun &run, const Replacement &replacement, const FieldValue &contents) {
    const int total = RecordCursor(*run.document, run.list).count();
    FieldValue serial{TextType, {}, 0, run.document};
    NewValue value;
    if (replacement.kind == Replacement::Formula) {
        value.formula = replacement.formula.code;
    } else if (replacement.kind == Replacement::Serials) {
        value.next = [&]() -> Answer<FieldValue> {
            const Answer<Text> next = advanceSerial(serial.text.text, replacement.step);
            if (!next) return next.failure();
            FieldValue now = serial;
            serial.text.text = *next;
            return now;
        };
    } else {
        value.same = contents;
    }
    int changed = 0;
    Failure done;
    do {
        serial.text.text = replacement.first;
        const auto progress = questions().progress(ReplaceTitle, total, true);
        done = replaceValues(*run.document, run.list, run.field, value, *progress, changed);
    } while (done && askForMissing());
    if (replacement.keepsNext && changed > 0) {
        Action action;
        Failure failure = setNextSerial(*run.document, run.field.field, serial.text.text);
        if (!failure) failure = action.commit();
        if (failure) return failure;
    }
    if (done.code == Fail::Stopped && changed > 0)
        questions().choose(StoppedAlert, {std::to_string(changed)});
    else if (done.code == Fail::RecordInUse)
        return done.told(LockedAlert, std::to_string(total - changed));
    return done;
}

// What the step says, or the person.
Failure choose(CommandCall &call, const Target &target, const FieldValue &contents,
               Replacement &replacement) {
    DocumentWindow &window = *call.window;
    const bool stored = !call.settings.empty() && fromStored(call.settings, replacement);
    if (replacement.asField) takeSerials(target, replacement);
    if (showsDialog(call)) {
        const Answer<FieldRun> run = runOver(window.document(), target.field.key);
        if (!run) return run.failure();
        const int records = RecordCursor(*run->document, run->list).count();
        showDocument(window.document()); // a script may work in a file behind
        if (!askReplacement(window, target, records, contents, replacement)) return Fail::Stopped;
    } else if (!stored) {
        return {Fail::WrongReplacement, {}, {}};
    }
    const bool serials = replacement.kind == Replacement::Serials;
    replacement.keepsNext = replacement.keepsNext && target.entersSerials();
    const bool isRight = target.isStandard() && (!serials || target.takesSerials()) &&
                         (replacement.kind != Replacement::Formula || !replacement.formula.code.empty());
    return isRight ? Failure() : Fail::WrongReplacement;
}

Failure replaceCommand(CommandCall &call) {
    DocumentWindow &window = *call.window;
    const FieldPlace place = ActiveEdit::place();
    const Answer<Target> target = targetOf(window);
    if (!target) return target.failure();
    if (!storeSoFar()) return Fail::Stopped;
    const RecordCursor record = *ActiveEdit::record();
    if (record.record().empty()) return Fail::NoRecord;
    const InUse used = inUse(window);
    const Answer<FieldValue> contents = getValue(used.record, target->field.key);
    if (contents.failed()) return contents.failure();
    Replacement replacement;
    if (Failure failure = choose(call, *target, contents.valueOr({}), replacement)) return failure;
    const std::function<void()> toRow = keepRow();
    if (!ActiveEdit::leave()) return Fail::Stopped;
    // A value that breaks a rule may have been taken back on the way: it is not for the others either.
    const bool isTakenBack =
        replacement.kind == Replacement::Contents &&
        getValue(used.record, target->field.key).valueOr({}).text.text != contents.valueOr({}).text.text;
    const Answer<FieldRun> run =
        isTakenBack ? Failure(Fail::Stopped) : runOver(window.document(), target->field.key);
    const Failure failure = run ? replaceAll(*run, replacement, contents.valueOr({})) : run.failure();
    window.recordsChanged();
    ActiveEdit::enterFor(window, place, record);
    toRow();
    return failure;
}

// The empty row has nothing to put into the others: it would clear them all. Steps hear from the command
// itself why it cannot be.
bool canReplace(const CommandCall &call) {
    if (call.step != 0) return true;
    const Answer<Target> target = ActiveEdit::isWritable() ? targetOf(*call.window) : Answer<Target>();
    return target && target->isStandard() && !ActiveEdit::record()->record().empty();
}

} // namespace

Answer<FieldRun> runOver(Document &document, const CatalogKey &field) {
    const Bytes shown = shownList(document);
    if (field.relationship.empty()) return FieldRun{&document, shown, field};
    const Answer<Document *> home = relatedDocument(document, field.relationship);
    if (!home) return home.failed() ? home.failure() : Failure(Fail::NoFile, field);
    std::set<Bytes> related;
    RecordCursor master(document, shown);
    for (bool more = master.goTo(1); more; more = master.step(1)) {
        Answer<RecordCursor> row = RecordCursor::related(master, field.relationship);
        if (row.failed()) return row.failure();
        for (bool next = bool(row); next; next = row->step(1))
            related.insert(row->record());
    }
    Action action;
    if (Failure failure = writeList(**home, at::RelatedOfMany, {related.begin(), related.end()}))
        return failure;
    if (Failure failure = action.commit()) return failure;
    return FieldRun{*home, at::RelatedOfMany, {{}, field.field, field.repetition}};
}

void addReplaceCommands() {
    using namespace Needs;
    static const CommandRow rows[] = {
        {Do::Replace,
         Needs::Window | Needs::Browse | Record | Writable | Field | EditRecords,
         {},
         canReplace,
         replaceCommand,
         nullptr}};
    addCommands(rows);
}

} // namespace commands
