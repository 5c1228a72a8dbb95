// Embedded and linked objects in containers: files that other programs edit, notes that are written in place.
//
// What a person saves in another program reaches the record that the object lies in, whatever the windows
// show by then, as long as the record's file is open. What was saved there afterwards, or while nobody could
// store it, lies in a folder of the user's own, and is offered when the file is opened again.
#pragma once

#include "runtime/commands/commands.h"

namespace objects {
using namespace commands;

// Once for each frame: commands, menus and what a double click on an object does.
void install(Frame &frame);
void uninstall(); // when all files are closed
void idle();      // stores what could not be stored at once, and offers what was left

// The forms that Paste special offers, the best one first. Each folder adds its own.
struct PasteForm {
    const char
        *format;  // media type on the clipboard; parts of this program: "application/x-varelo-" and their hex
    int text;     // item of list 58: its name; the next one says what it does
    bool forText; // for texts; else for containers
    bool link, asIcon;             // pastes a link; may be shown as an icon
    int16_t (*paste)(bool asIcon); // into the field in edit; an alert's number
};
void addPasteForms(std::span<const PasteForm> forms);

// Brings the links that the window shows up to date, of all found records or the current one, before they are
// printed. Manual ones stay as they are. Not in an Action.
void updateLinks(DocumentWindow &window, bool allRecords);

} // namespace objects
