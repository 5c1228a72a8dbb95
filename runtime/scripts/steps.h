// What each step does. Private to this folder.
#pragma once

#include "runtime/scripts/engine.h"

namespace scripts {

struct StepCall {
    Document &document;     // of the script, or of the button's window
    DocumentWindow *window; // null in programs without windows
    const Step &step;
    Engine &engine;

    bool has(uint32_t option) const { return step.options & option; }
    char choice() const { return step.name.empty() ? 0 : step.name[0]; }
};

// The options of the steps that the engine carries out itself; those of all steps stand in documents::Step.
enum StepOption : uint32_t {
    Refresh = 0x40, // also: bring to the front, only the related records
    FirstChoice = 0x80,
    Alternative = 0x100,
    MayCallScripts = 0x200,
    SecondChoice = 0x400,
    ExitsLoop = 0x2000,
    SaysWhichFormats = 0x20000,
    SwitchedOn = 0x80000
};

// One row for each step that is no command of a menu.
struct StepRow {
    int code;
    bool needsWindow;
    Failure (*run)(StepCall &);
};
const StepRow *findStep(int code);

struct StepCommand {      // from the table of steps.txt
    Command command;      // menu 0: none
    bool inField = false; // works on the active one
};
StepCommand stepCommand(int code);

Failure performStep(StepCall &call);
// A menu's command, as the step wants it.
Failure performCommand(StepCall &call, Command command);

using Routine = Failure(StepCall &);
// flowsteps.cpp: what runs next
Routine performScriptStep, pauseStep, ifStep, elseStep, loopStep, exitLoopStep, endLoopStep, haltStep,
    exitScriptStep, allowStopStep, captureErrorsStep;
// gosteps.cpp: layouts, records, fields
Routine goToLayoutStep, goToRecordStep, goToFieldStep, goToRelatedStep, goToRowStep, omitStep,
    performFindStep;
// fieldsteps.cpp: contents
Routine insertTextStep, setFieldStep, insertResultStep, copyAllStep, copyRecordStep, deleteRecordStep,
    flushStep;
// windowsteps.cpp
Routine viewAsListStep, adjustWindowStep, freezeStep, refreshStep, scrollStep, zoomStep, messageStep,
    beepStep;

// The record that formulas of the step see, and its value. 5: the step stores no formula.
Answer<FieldValue> workOutStep(StepCall &call, DataType type);
Answer<int> numberInField(StepCall &call);    // the field that the step names
// Of the portal for a relationship: the one being edited, or whose button was pressed; else 1.
int rowInUse(const StepCall &call, const Bytes &relationship);
// Copies what is stored with the running script over the file's own: its sort order, its requests.
Failure restoreSettings(StepCall &call, KeyCategory which);

} // namespace scripts
