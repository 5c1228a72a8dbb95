// The steps that this folder carries out itself. Private to it.
#pragma once

#include "runtime/scripts/engine.h"
#include "runtime/scripts/steps.h"

namespace scripts {

const StepRow *findStep(int code);
void addOwnSteps();
void forgetSteps(); // no script is left: see onScriptEnd()

struct StepCommand {      // from the table of steps.txt
    Command command;      // menu 0: none
    bool inField = false; // works on the active one
};
StepCommand stepCommand(int code);

inline bool deletesRecord(int code) {
    return code == Step::DeleteRecord || code == Step::DeleteThisRecord;
}
inline bool onlyStructures(int code) { // it does nothing of its own
    return code == Step::Else || code == Step::EndIf || code == Step::EndLoop || code == Step::Remark;
}
bool onlyLooks(int code);    // into its field
constexpr int NotNow = 1518; // the alert for a command that is off just now
Failure performStep(StepCall &call);
// Behind the last step: people would type on in a field that only scripts may enter, or over a page.
void leaveScriptsField();
// The solution that the step names. Where there is none the person may show it, once.
Answer<std::string> fileToOpen(const StepCall &call);
// In the field in edit, what the step replaces; or, where it names the field, the end that it adds to.
void selectFor(StepCall &call);

using Routine = Failure(StepCall &);
// flowsteps.cpp: what runs next
Routine performScriptStep, pauseStep, ifStep, elseStep, loopStep, exitLoopStep, endLoopStep, haltStep,
    exitScriptStep, allowStopStep, captureErrorsStep;
// gosteps.cpp: layouts, records, fields
Routine goToLayoutStep, goToRecordStep, goToRelatedStep, goToRowStep, omitStep, performFindStep;
// fieldsteps.cpp: contents
Routine insertTextStep, setFieldStep, insertResultStep, copyAllStep, copyRecordStep, flushStep;
// windowsteps.cpp
Routine viewAsListStep, adjustWindowStep, freezeStep, refreshStep, scrollStep, zoomStep, messageStep,
    beepStep;

// Copies what is stored with the running script over the file's own.
Failure restoreSetting(StepCall &call, Setting setting);

void report(int document,
            const Failure &failure); // a step's, in a script or of a button; its file may be gone

} // namespace scripts
