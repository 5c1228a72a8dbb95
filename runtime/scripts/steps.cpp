#include "platform/toolbox/bytes.h"
#include "runtime/documents/missing.h"
#include "runtime/scripts/ownsteps.h"

#include <map>

namespace scripts {
namespace {

std::map<int, StepRow> &table() {
    static std::map<int, StepRow> rows;
    return rows;
}

std::vector<std::function<void()>> &enders() {
    static std::vector<std::function<void()>> all;
    return all;
}

Failure nothing(StepCall &) {
    return {};
}

Failure notAvailable(StepCall &) {
    return Fail::NotAvailable;
}

// What is to be written has the place and the name that the step gives, whatever lies elsewhere.
Answer<std::string> fileOf(const StepCall &call) {
    if (call.step.code == Step::SaveCopy || call.step.code == Step::ExportRecords)
        return placeOfFileReference(call.document, call.step.file);
    const bool isOpened = call.step.code == Step::OpenFile;
    const Answer<std::string> file =
        isOpened ? fileToOpen(call) : resolveFileReference(call.document, call.step.file);
    return file ? file : placeOfFileReference(call.document, call.step.file, !isOpened);
}

// What a command takes from the step that it stands for.
CommandCall callFor(StepCall &call) {
    const Step &step = call.step;
    CommandCall made;
    made.window = call.window;
    const bool isHushed = step.code == Step::DeleteThisRecord && currentModifiers() & ShiftKey;
    made.ask = !call.has(Step::WithoutDialog) && step.code != Step::Unsort && !isHushed;
    made.step = step.code;
    made.options = step.options;
    made.name = step.name;
    made.settings = step.parameters;
    if (step.code == Step::OmitSeveral && step.name.size() > 1) made.settings = step.name.substr(1);
    if (call.has(Step::HasFile)) made.file = fileOf(call).valueOr({});
    return made;
}

// Commands switch these over; a step may say how it wants them. True: they are so already.
bool isAsWanted(StepCall &call, Command command) {
    const int code = call.step.code;
    const bool formats = code == Step::UseSystemFormats;
    if (code != Step::ShowStatusArea && code != Step::ShowTextRuler && !formats) return false;
    if (formats && !call.document.hasForeignFormats()) return true; // both are the same
    if (!call.has(formats ? Step::SaysWhichFormats : Step::FirstChoice)) return false;
    const bool wanted = call.has(formats ? Step::SwitchedOn : Step::SecondChoice);
    if (code == Step::ShowStatusArea) return call.window->statusAreaShown() == wanted;
    const CommandRow *row = findCommand(command);
    return row && row->checked && row->checked(callFor(call)) == wanted;
}

bool changesMode(int code) {
    return code == Step::BrowseMode || code == Step::FindMode || code == Step::PreviewMode;
}

// The menu's command that a step stands for, in the field that the step names.
Failure runCommand(StepCall &call, Command command) {
    const int code = call.step.code;
    if (code == Step::Paste && call.has(Step::PastesPlain)) command = Do::PastePlain;
    if (call.has(Step::InField)) {
        const Failure failure = goToFieldStep(call);
        if (failure && code == Step::Copy) ZeroScrap(); // else the former record's value would be pasted
        if (failure) return failure;
    } else {
        selectFor(call);
    }
    if (code == Step::Paste && call.has(Step::PastesLink) && isEnabled(Do::PasteLink, callFor(call)))
        command = Do::PasteLink;
    if (code == Step::ShowStatusArea) call.window->lockStatusArea(call.has(Step::LocksControls));
    if (isAsWanted(call, command)) return {};
    const Failure failure = performCommand(call, command);
    if (changesMode(code) && call.has(Step::WithoutDialog)) call.engine.pause();
    return failure;
}

Failure run(StepCall &call, const StepRow *row) {
    const Command command = stepCommand(call.step.code).command;
    if (command.menu == 0 && (!row || !row->run)) return Fail::UnknownStep;
    if (row && call.has(Step::RestoresSettings))
        if (Failure failure = restoreSetting(call, row->restores)) return failure;
    return row && row->run ? row->run(call) : runCommand(call, command);
}

// Later steps count on each. But it is no mistake that there is just nothing to undo, copy or paste, or that
// no record is shown.
Failure unavailable(StepCall &call, const Failure &failure) {
    const int code = call.step.code;
    if (call.engine.state() != State::Running) return failure.told(NotNow, stepName(code)); // a button's
    const bool writes = stepCommand(code).inField && !onlyLooks(code);
    if (writes && ActiveEdit::isInField(call.window) && !ActiveEdit::isWritable())
        return Fail::FieldNotWritable;
    const bool showsNone = call.window->cursor().count() == 0;
    if (showsNone && deletesRecord(code)) return Fail::NoRecord; // a loop that deletes ends here
    const bool addsRecords = code == Step::NewRecord || code == Step::ImportRecords;
    const bool hasNothing = stepCommand(code).command.menu == Do::EditMenu || code == Step::RevertRecord ||
                            (showsNone && !addsRecords);
    return hasNothing ? failure : failure.told(NotNow, stepName(code));
}

// A related field is there, even where its file is not.
Failure whyAbsent(Document &document, const Failure &failure) {
    const Bytes &through = failure.field.relationship;
    if (failure.code != Fail::NoField || through.empty()) return failure;
    const Answer<Document *> file = relatedDocument(document, through, false);
    return file || file.failed() ? failure : missingFile(document, through);
}

} // namespace

void addSteps(std::span<const StepRow> rows) {
    for (const StepRow &row : rows)
        table()[row.code] = row;
}

void onScriptEnd(std::function<void()> end) {
    enders().push_back(std::move(end));
}

void forgetSteps() {
    for (const auto &end : enders())
        end();
}

Answer<std::string> fileToOpen(const StepCall &call) {
    const Answer<std::string> path = placeOfSolution(call.document, call.step.file);
    if (path || path.failed()) return path;
    const Answer<Document *> shown = referencedDocument(call.document, call.step.file);
    return shown ? Answer<std::string>((*shown)->path()) : shown.failure();
}

const StepRow *findStep(int code) {
    const auto found = table().find(code);
    return found == table().end() ? nullptr : &found->second;
}

StepCommand stepCommand(int code) {
    constexpr size_t Width = 8;
    static const Text table = GetResource("VRB_", 60);
    if (code < 1 || size_t(code) * Width > table.size()) return {};
    ByteReader in(std::string_view(table).substr(size_t(code - 1) * Width, Width));
    StepCommand read;
    read.command.menu = in.u16();
    read.command.item = in.u16();
    read.inField = in.u32() & Step::InField;
    return read;
}

Failure performCommand(StepCall &call, Command command) {
    CommandCall made = callFor(call);
    return perform(command, made);
}

Failure performStep(StepCall &call) {
    const StepRow *row = findStep(call.step.code);
    dialogs::ScriptErrors &errors = call.engine.errors;
    errors.step = call.step.code;
    errors.asks = !call.has(Step::WithoutDialog);
    errors.alwaysTold = row ? row->alwaysTold : int16_t(Fail::None);
    const int file = call.document.id(); // the step may close it
    // Steps mean the records, not what somebody draws there.
    const bool isDrawn = call.window->mode() == LayoutMode;
    Failure failure = isDrawn && !call.window->setMode(windows::Browse) ? Fail::Stopped : run(call, row);
    if (documentById(file)) failure = whyAbsent(call.document, failure);
    errors.step = 0;
    return failure.code == Fail::NotAvailable && failure.about.empty() ? unavailable(call, failure) : failure;
}

void leaveScriptsField() {
    for (Document *document : openDocuments()) {
        DocumentWindow *window = windowOf(*document);
        if (!window || !ActiveEdit::isInField(window)) continue;
        const LayoutObject &object = window->layout().objects[size_t(ActiveEdit::place().object)];
        if (window->mode() == Preview)
            ActiveEdit::leave();
        else if (object.fieldOptions & NoEntry)
            ActiveEdit::leave(Leave::Field); // the person may have to complete the record
        return;
    }
}

void addOwnSteps() {
    static const StepRow rows[] = {
        // What runs next
        {.code = Step::PerformScript, .run = performScriptStep},
        {.code = Step::Pause, .run = pauseStep},
        {.code = Step::If, .run = ifStep},
        {.code = Step::Else, .run = elseStep},
        {.code = Step::EndIf, .run = nothing},
        {.code = Step::Loop, .run = loopStep},
        {.code = Step::ExitLoopIf, .run = exitLoopStep},
        {.code = Step::EndLoop, .run = endLoopStep},
        {.code = Step::Remark, .run = nothing},
        {.code = Step::HaltScript, .run = haltStep},
        {.code = Step::ExitScript, .run = exitScriptStep},
        {.code = Step::AllowStop, .run = allowStopStep},
        {.code = Step::CaptureErrors, .run = captureErrorsStep},
        // Layouts, records, fields
        {.code = Step::GoToLayout, .run = goToLayoutStep},
        {.code = Step::GoToRecord, .run = goToRecordStep},
        {.code = Step::GoToField, .run = goToFieldStep},
        {.code = Step::GoToFieldToo, .run = goToFieldStep},
        {.code = Step::GoToRelated, .run = goToRelatedStep},
        {.code = Step::GoToRow, .run = goToRowStep},
        {.code = Step::Omit, .run = omitStep},
        {.code = Step::PerformFind, .run = performFindStep, .restores = Setting::Requests},
        // Contents
        {.code = Step::InsertText, .run = insertTextStep},
        {.code = Step::SetField, .run = setFieldStep},
        {.code = Step::InsertResult, .run = insertResultStep},
        {.code = Step::CopyAllRecords, .run = copyAllStep},
        {.code = Step::CopyRecord, .run = copyRecordStep},
        {.code = Step::WriteToDisk, .run = flushStep},
        // Windows and messages
        {.code = Step::ViewAsList, .run = viewAsListStep},
        {.code = Step::AdjustWindow, .run = adjustWindowStep},
        {.code = Step::FreezeWindow, .run = freezeStep},
        {.code = Step::RefreshWindow, .run = refreshStep},
        {.code = Step::ScrollWindow, .run = scrollStep},
        {.code = Step::SetZoom, .run = zoomStep},
        {.code = Step::ShowMessage, .run = messageStep},
        {.code = Step::ShowMessageToo, .run = messageStep},
        {.code = Step::Beep, .run = beepStep},
        // Commands with settings of the script's own
        {.code = Step::Sort, .restores = Setting::SortOrder},
        {.code = Step::FindMode, .restores = Setting::Requests},
        {.code = Step::PageSetup, .restores = Setting::PageSetup},
        {.code = Step::ImportRecords, .restores = Setting::ImportOrder},
        {.code = Step::ExportRecords, .restores = Setting::ExportOrder, .alwaysTold = Fail::NoAccess},
        // What this program never does, whatever a file says
        {.code = Step::NeverThere, .run = notAvailable},
        {.code = Step::Code(66), .run = notAvailable},
        {.code = Step::Code(67), .run = notAvailable},
        {.code = Step::Code(88), .run = notAvailable},
    };
    table().clear(); // of a frame before this one
    enders().clear();
    addSteps(rows);
}

} // namespace scripts
