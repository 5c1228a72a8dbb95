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

// An embedded object on a layout that is being drawn, while it alone is selected. Whoever draws layouts tells
// of it.
struct DrawnObject {
    ContentPlace place;
    DocumentWindow *window = nullptr;
    std::function<Rect16()> frame; // on the window's canvas
};
extern std::function<std::optional<DrawnObject>()> drawnObject;

// Opens the object in use, or selected: in its place or by its own program. The library tells what fails.
bool openActive(int verb = 0);
bool leaveActive();  // before anything else is done; false: it could not be stored, and the user stays
void followActive(); // the window has scrolled, or is drawn anew

// What Insert object, and a file, put into a container. Absent: given up, or told why not.
struct MadeObject {
    Contents contents;
    bool isNew = false; // empty still: it is opened next
};
std::optional<MadeObject> askObject(DocumentWindow &window);
std::optional<MadeObject> objectOfFile(DocumentWindow &window, const std::string &path);

// The forms that Paste special offers, the best one first. Each folder adds its own.
struct PasteForm {
    const char *format;                // a part that contents may have; else a media type on the clipboard
    int text;                          // item of list 58: its name; the next one says what it does
    bool forText = false;              // for texts; else for containers
    bool link = false, asIcon = false; // pastes a link; may be shown as an icon
    int16_t (*paste)(bool asIcon) =
        nullptr; // into the field in edit; an alert's number. Null: this part alone
};
void addPasteForms(std::span<const PasteForm> forms);

// Brings the links that the window shows up to date, of one record or, without one, of all found,
// before they are printed: manual ones and those in the rows of portals too. Not in an Action.
void updateLinks(DocumentWindow &window, const Bytes &one);

} // namespace objects
