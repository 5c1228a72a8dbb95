// What all modal things of this folder share.
#pragma once

#include "runtime/dialogs/dialogs.h"

class QWidget;

namespace dialogs {

// Ends the program when an Action is open: a person who waits, or another command, must not find half of it
// done.
void refuseInAction();

// The window in front, that a new one belongs to.
QWidget *frontWidget();

} // namespace dialogs
