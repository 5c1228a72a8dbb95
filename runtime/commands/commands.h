// All commands in one table, for menus, keys, buttons and scripts alike.
//
//     const CommandRow rows[] = {{{4, 5}, Needs::Window | Needs::Browse, Leave::Record, nullptr, newRecord}};
//     addCommands(rows);
//
// A command is a menu's number and an item's: the texts and keys stand in the menus' resources. Each folder
// above this one adds its own rows.
#pragma once

#include "runtime/windows/texttarget.h"

#include <span>

namespace commands {
using namespace windows;

struct CommandCall {
    DocumentWindow *window = nullptr; // the front one, or the script's
    bool ask = true;                  // dialogs and confirmations; scripts may switch them off
    int step = 0;                     // Step::Code of the step that it stands for; 0: none
    uint32_t options = 0;             // of the step
    Text name;                        // the step's choice, as it is stored: the type of a file
    Bytes settings;                   // stored with the step: a sort order, find requests, a formula
    std::string file;                 // named by the step, whether it is there or not
    int item = 0;                     // for menus whose items are made at run time
};

namespace Needs {
enum : uint32_t {
    Nothing = 0,
    Window = 1,
    Record = 2, // there is a current one
    Browse = 4,
    Find = 8,      // with others of these modes: one of them
    Paged = 16384, // preview
    Writable = 16, // the file
    Field = 32,    // being edited, not a row as a whole
    Text = 64,     // in it
    Selection = 128,
    EditRecords = 256, // the password's rights
    CreateRecords = 512,
    DeleteRecords = 1024,
    Print = 2048,
    Export = 4096,
    Layout = 8192 // changing it
};
}

struct CommandRow {
    Command command; // item 0: every item of the menu that has no row of its own
    uint32_t needs = Needs::Nothing;
    std::optional<Leave> leave = Leave::Record;     // done before it runs; refused, it does not run
    bool (*enabled)(const CommandCall &) = nullptr; // beyond what it needs
    Failure (*run)(CommandCall &) = nullptr;
    bool (*checked)(const CommandCall &) = nullptr;
};
void addCommands(std::span<const CommandRow> rows);
const CommandRow *findCommand(Command command);
void addWindowCommands(); // this folder's own
void addFindCommands();
void addSortCommands();
void addRecordCommands();
void addEditCommands();
void addReplaceCommands();
void addInsertCommands();
void addFormatCommands();

// Whether what a row needs is there; for rows that stand for another one.
bool meets(uint32_t needs, const CommandCall &call);
bool isEnabled(Command command, const CommandCall &call);
// 3 when it is not available now. Reports nothing: menus do, scripts keep the code.
Failure perform(Command command, CommandCall &call);

// Whether to show the dialog that a command takes its settings from. Shift skips confirmations only, a step
// may skip both.
inline bool showsDialog(const CommandCall &call) {
    return call.ask || call.step == 0;
}

// For whoever chose records in vain: the former ones would be taken for those that were meant.
Failure showNoRecords(Document &document);

// Before all that is shown goes on pages: records that came or changed since they were sorted join their
// groups, where the layout or an export has some. The current one stays so, and where it cannot be done, so
// does the order; also in a script's loop, which would pass over records. Failed: the person has stopped it.
Failure gatherGroups(DocumentWindow &window, bool exportsGroups = false);

CommandCall frontCall(); // for the window in front, as menus and keys make it

// Fills the frame's menu bar and connects menus, keys and the windows' controls with the table.
void installMenus(Frame &frame);
void setKeys(Frame &frame,
             const std::vector<std::string> &tables);     // of the resources; in place of those before
void showContextMenu(DocumentWindow &window, Point16 at); // of the field in edit
void choose(Command command); // as a person does, by menu, key or button: failures are told
void adjustMenus();           // before they show, and when another window comes to the front
// Told before a command runs that a person has chosen.
void onChoose(std::function<void(Command)> chosen);
// Told after each command; scripts and menus of their own follow the window then.
void onAdjust(std::function<void()> adjust);

} // namespace commands
