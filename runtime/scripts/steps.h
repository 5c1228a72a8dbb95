// What each step of a script does: one table, to which folders above this one add their rows.
//
//     static const StepRow rows[] = {
//         {.code = Step::SendMail, .run = sendMail},
//         {.code = Step::PageSetup, .restores = Setting::PageSetup}, // performs the menu's command
//     };
//     addSteps(rows);
//
// Which steps stand for a command of a menu is told in platform/resources/steps.txt. A command sees its
// step's options, name and parameters in its CommandCall.
#pragma once

#include "runtime/commands/commands.h"
#include "runtime/documents/scripts.h"

namespace scripts {
using namespace commands;

class Engine;

struct StepCall {
    Document &document; // of the script, or of the button's window
    DocumentWindow *window;
    const Step &step;
    Engine &engine;

    bool has(uint32_t option) const { return step.options & option; }
    char choice() const { return step.name.empty() ? 0 : step.name[0]; }
};

// Settings of a file of which a script may keep its own copy. A step with Step::RestoresSettings puts that
// copy over the file's before it runs; an import reads it where it is, and leaves people their own.
enum class Setting : uint8_t { None, SortOrder, Requests, PageSetup, ImportOrder, ExportOrder };
// Below which its file keeps what the scripts that run now have brought last. Empty: they have brought
// nothing, and the file's settings may be a person's choice.
Bytes broughtFrom(const Document &document, Setting setting);
void forgetBrought(const Document &document, Setting setting); // a person has chosen otherwise
// Below which its file keeps the copies of the script that runs; empty: there is none.
Bytes keptByScript();

struct StepRow {
    Step::Code code;
    Failure (*run)(StepCall &) = nullptr; // null: its menu's command
    Setting restores = Setting::None;
    // A failure that is told to the person even while the script captures errors, unless the step runs
    // without its dialog.
    int16_t alwaysTold = Fail::None;
};
void addSteps(std::span<const StepRow> rows); // replaces those for the same codes

// Runs whenever no script is left, however they ended: what steps keep from one to the next goes then.
void onScriptEnd(std::function<void()> end);

// ---- For the steps

Failure goToFieldStep(StepCall &call); // into the field that the step names; it names none: out of the record

// The value of the formula that is stored with the step, for the record in use. Failed: Fail::NoParameter
// when there is none. Only conditions may read fields that the user may not see: these are empty then, and
// are not to be stored. What is being typed is stored before, where a field that is read follows from it, but
// not for a result that goes into that very text. In a request a text may be any criterion.
enum class ResultFor : uint8_t { Condition, Field, TextInUse, Request };
Answer<FieldValue> workOutStep(StepCall &call, DataType type, ResultFor use, int repetition = 1);
Answer<FieldValue> valueOfField(StepCall &call); // that the step names
// Of any field, by its key; of a portal's the one in the row that is in use.
Answer<FieldValue> valueOfField(StepCall &call, const Bytes &key);
Answer<int> numberInField(StepCall &call);
Failure performCommand(StepCall &call, Command command); // as the step wants it

} // namespace scripts
