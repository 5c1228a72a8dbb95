#include "runtime/scripts/steps.h"

#include "platform/toolbox/bytes.h"

#include <algorithm>

namespace scripts {
namespace {

enum Code {
    GoToField = 17,
    DeleteRecord = 9,
    Unsort = 21,
    OmitSeveral = 26,
    StatusArea = 29,
    Sort = 39,
    TextRuler = 40,
    SystemFormats = 41,
    Copy = 47,
    Paste = 48,
    BrowseMode = 5,
    PreviewMode = 12,
    FindMode = 22,
    NeverThere = 32
};

Failure nothing(StepCall &) {
    return {};
}

// Reaches for other programs or for objects that no part of the program knows yet.
Failure notAvailable(StepCall &) {
    return {3, {}, {}};
}

const StepRow Steps[] = {
    {1, false, performScriptStep}, {6, true, goToLayoutStep},
    {16, true, goToRecordStep},    {GoToField, true, goToFieldStep},
    {25, true, omitStep},          {28, true, performFindStep},
    {30, true, viewAsListStep},    {31, true, adjustWindowStep},
    {57, false, notAvailable}, // messages to other programs
    {61, true, insertTextStep},    {62, false, pauseStep},
    {63, false, notAvailable}, // mail
    {64, false, notAvailable}, // data exchange
    {65, false, notAvailable}, // dialling
    {66, false, notAvailable},     {67, false, notAvailable},
    {68, false, ifStep},           {69, false, elseStep},
    {70, false, nothing}, // where a condition ends
    {71, false, loopStep},         {72, false, exitLoopStep},
    {73, false, endLoopStep},      {74, true, goToRelatedStep},
    {75, true, goToFieldStep},     {76, true, setFieldStep},
    {77, true, insertResultStep},  {79, true, freezeStep},
    {80, true, refreshStep},       {81, true, scrollStep},
    {85, false, allowStopStep},    {86, false, captureErrorsStep},
    {87, false, messageStep},      {88, false, notAvailable},
    {89, false, nothing}, // a remark
    {90, false, haltStep},         {93, false, beepStep},
    {96, true, notAvailable}, // links of embedded objects
    {97, true, zoomStep},          {98, true, copyAllStep},
    {99, true, goToRowStep},       {101, true, copyRecordStep},
    {102, false, flushStep},       {103, false, exitScriptStep},
    {104, true, deleteRecordStep}, {110, false, messageStep},
    {111, false, notAvailable}, // addresses
};

// What a command takes from the step that it stands for.
CommandCall callFor(StepCall &call) {
    const Step &step = call.step;
    CommandCall made;
    made.window = call.window;
    made.ask = !call.has(Step::WithoutDialog) && step.code != Unsort;
    made.options = step.options;
    made.settings = step.parameters;
    if (step.code == OmitSeveral && step.name.size() > 1) made.settings = step.name.substr(1);
    if (call.has(Step::HasFile))
        if (const Answer<std::string> file = resolveFileReference(call.document, step.file))
            made.file = *file;
    return made;
}

Failure restoreFor(StepCall &call) {
    if (!call.has(Step::RestoresSettings)) return {};
    if (call.step.code == Sort) return restoreSettings(call, SortSpecification);
    if (call.step.code == FindMode) return restoreSettings(call, FindRequests);
    return {};
}

// Commands switch these over; a step may say how it wants them. True: they are so already.
bool isAsWanted(StepCall &call, Command command) {
    const bool formats = call.step.code == SystemFormats;
    if (call.step.code != StatusArea && call.step.code != TextRuler && !formats) return false;
    if (!call.has(formats ? SaysWhichFormats : FirstChoice)) return false;
    const bool wanted = call.has(formats ? SwitchedOn : SecondChoice);
    if (call.step.code == StatusArea) return call.window->statusAreaShown() == wanted;
    const CommandRow *row = findCommand(command);
    return row && row->checked && row->checked(callFor(call)) == wanted;
}

} // namespace

const StepRow *findStep(int code) {
    const auto found = std::ranges::find(Steps, code, &StepRow::code);
    return found == std::end(Steps) ? nullptr : &*found;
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
    dialogs::ScriptErrors &errors = dialogs::scriptErrors();
    errors.step = call.step.code;
    errors.options = call.step.options;
    const auto done = [&](Failure failure) {
        errors.options = 0; // the code stays for the alert that tells of an error
        return failure;
    };
    const int code = call.step.code;
    Command command = stepCommand(code).command;
    if (command.menu == 0) {
        const StepRow *row = findStep(code);
        if (!row) return done({4, {}, {}});
        return done(row->needsWindow && !call.window ? Failure{3, {}, {}} : row->run(call));
    }
    if (code == NeverThere || !call.window) return done({3, {}, {}});
    if (code == Paste && call.has(Alternative)) command.item = 18;
    if (code == DeleteRecord && call.has(Step::WithoutDialog)) command.item = 15;
    if (call.has(Step::InField)) {
        if (Failure failure = goToFieldStep(call)) return done(failure);
    } else if (call.has(Step::SelectsAll) && ActiveEdit::text()) {
        ActiveEdit::text()->QTESetSelect(0, EndOfText);
    }
    if (isAsWanted(call, command)) return done({});
    if (Failure failure = restoreFor(call)) return done(failure);
    const Failure failure = performCommand(call, command);
    const bool changesMode = code == BrowseMode || code == FindMode || code == PreviewMode;
    if (changesMode && call.has(Step::WithoutDialog)) call.engine.pause();
    return done(failure);
}

} // namespace scripts
