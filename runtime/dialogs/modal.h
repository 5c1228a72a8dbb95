// What all modal things of this folder share.
#pragma once

class QWidget;

namespace dialogs {

// Ends the program when an Action is open: a person who waits, or another command, must not find half of it
// done.
void refuseInAction();

// The window in front, that a new one belongs to.
QWidget *frontWidget();

// Counts as a dialog while it lives.
struct Up {
    Up();
    ~Up();
    Up(const Up &) = delete;
    Up &operator=(const Up &) = delete;
};

} // namespace dialogs
