// Waiting for events inside a call: dialogs, mouse tracking and long operations do not return to the main
// loop. Tests send their keys and clicks from timers; these arrive here like a user's. A press may not return
// before the button is up, so a test starts the timer that releases it first, and presses then.
#pragma once

#include "platform/toolbox/geometry.h"

#include <Qt>
#include <functional>

class QObject;
class QPoint;

namespace toolbox {

// Held while a key or a mouse button goes down. Stored modifier words use the same bits.
enum Modifier { CommandKey = 0x0100, ShiftKey = 0x0200, OptionKey = 0x0800, RightButton = 0x1000 };
int toModifiers(Qt::KeyboardModifiers keys); // Ctrl is the command key, Alt the option key
int currentModifiers();
int heldModifiers(); // asks the keyboard: also while the program starts, before it was told of any key

uint32_t TickCount();       // 60 a second, counted from the program's start
void Delay(uint32_t ticks); // handles nothing in the meantime but painting

// Handles all events that wait; when there are none, waits for one for up to waitTicks.
void pumpEvents(uint32_t waitTicks = 0);
// The loop of everything modal: pumps until done() holds. Also ends when the program quits.
void pumpUntil(const std::function<bool()> &done);

// For loops that follow the mouse. StillDown waits for the mouse's next move or release, a short while at
// most, and keeps it from all windows; false as soon as the button is up. Keys, the wheel and commands wait
// until then.
bool StillDown();
void WaitMouseUp();
QPoint mousePosition(); // on the screen, as the last mouse event said

uint32_t ticksSinceInput(); // since somebody typed, clicked, scrolled or moved the mouse
bool isMouseDown();         // also where nobody follows it; not when a dialog has taken its release away

// For long operations, every now and then: lets the windows be repainted and the busy pointer move, and tells
// whether the user wants to stop. Escape and all that was typed before it is dropped; other input waits for
// the end of the operation. Should what comes first then open a dialog, the rest was not meant for what lies
// behind it, and is dropped.
bool UserAbortRequested();
bool isPolling();  // within UserAbortRequested or Delay
bool isOccupied(); // or within StillDown: not the time to start anything, or to take away what the mouse
                   // holds
// After the present event, once nothing of this goes on and no dialog is up. For what may ask something: the
// widget that tells of it would wait in vain for its release. Input that was held comes behind it. Given up
// when `context` is gone by then.
void startSoon(QObject *context, std::function<void()> work);

void SysBeep();

} // namespace toolbox
