// Scripts: the stored steps of a file, run one after the other while the windows stay alive.
//
//     if (Failure failure = startScript(document, key)) questions().report(failure);
//
// A script runs in short slices of the event loop; Escape stops it between two steps. It can start others, of
// other files too, and goes on when they have ended. Stored scripts and their steps:
// runtime/documents/scripts.h.
#pragma once

#include "runtime/commands/commands.h"

namespace scripts {
using namespace commands;

// The Scripts menu with its keys, the buttons of layouts, and what formulas can ask about scripts and
// windows.
void install(Frame &frame);

// Runs soon. 104: there is no such script. While another one runs or waits, that one goes on afterwards.
Failure startScript(Document &document, const Bytes &key);
// The step of a layout's button; `object` is the end of its group, `row` that of its portal.
Failure pressButton(DocumentWindow &window, int object, int row = 1);

DocumentWindow *windowById(int document); // null: the file is closed, or has none
// Shows a file that is opened: with the layout and the script that it begins with. Without `front` it stays
// behind the others.
DocumentWindow &present(Document &document, bool front = true);
// Closes a file; one with a closing script as soon as that has ended. If it stays open all the same, the next
// time closes it without the script, unless records have been changed meanwhile.
Failure closeFile(Document &document);
// Stores what is being edited, so that its file can close. Failed: the person stays, and was told why.
Failure leaveToClose();
// For a file that did not close: one that is damaged is closed all the same, and recovered, as the person
// wants it. Else it answers the failure again; 1: the person keeps it open.
Failure closeDamaged(Document &document, const Failure &failure);
// Whether the program may end now, with what was being edited stored; other scripts than closing ones end
// then, also those that are paused. False: that was refused; a closing script has to end first; or a script
// that nobody may stop runs and does not end the program itself. Behind closing scripts the frame is closed
// again.
bool mayQuit();

enum class State { Idle, Running, Paused };
State state();
bool isAnyPaused(); // also while a button runs another one
void resume();      // a paused one
void halt();        // all scripts, after the present step
bool runToEnd();    // or to a pause, without the event loop. False: it cannot go on while a dialog is open

} // namespace scripts
