// Every text, dialog, menu, table, pattern, picture and cursor of the runtime's user interface, by its
// number. They are written in the files beside this header (README.md there tells how) and compiled in. The
// build stops when a number occurs twice, a text is too long, a picture is missing, or a number that code
// asks for is missing.
#pragma once

#include "platform/toolbox/menus.h"
#include "platform/toolbox/paint.h"
#include "platform/toolbox/texts.h"

#include <QCursor>
#include <QImage>
#include <memory>
#include <string>
#include <vector>

namespace resources {
using namespace toolbox;

// ---- Texts. What does not exist is empty.
// Items count from 1. `with` takes the places of ^0, ^1 and so on.
Text GetIndString(int list, int item, const std::vector<Text> &with = {});
int CountIndStrings(int list); // the highest item
Text GetString(int number);

// ---- Tables: the bytes of a typed resource, numbers big-endian. Empty when there is none.
Text GetResource(std::string_view type, int id);
Pattern GetIndPattern(int list, int item); // white when there is none

// ---- Dialogs. Templates name the items and what stands beside what; the dialog itself finds their places.
struct DialogItem {
    enum Kind {
        User,
        Button,
        Check,
        Radio,
        Static,
        Edit,
        Password,
        Popup,
        Palette,
        List,
        Progress,
        Group,
        Tabs,
        Page
    };
    Kind kind = User;
    int number = 0;            // 0: never asked for
    QString text;              // "&" marks the access key; ^0 to ^3 stand for what the program fills in
    int width = 0, height = 0; // edit and list items: characters and lines; user items: units. 0: as usual
    int picture = 0;           // 0 none
    bool beside = false;       // the item before it, else below it
    std::vector<DialogItem> items; // of groups and pages; the pages of tabs
};
struct DialogTemplate {
    enum Kind { Dialog, Stop, Note, Caution }; // alerts are a text, item 0, and buttons numbered from 1
    Kind kind = Dialog;
    QString title;
    int defaultItem = 0;           // 0: the first button
    std::vector<DialogItem> items; // in tab order
};
const DialogTemplate *GetDialog(int number); // also alerts; nothing when there is none
const DialogTemplate *GetError(int code);    // the alert for what went wrong, or has to be agreed to

// ---- Menus and keys
struct Accelerator {
    std::string key; // "Ctrl+N"
    int menu = 0, item = 0;
};
const std::vector<Accelerator> &GetAccelerators(const std::string &table); // "BRWSACCELS"

// A new menu as its file has it; none when there is none. Its submenus come by GetMHandle when it opens.
std::unique_ptr<Menu> GetMenu(int id);
// Menus read from now on have the items for designing solutions too.
void showDesignItems();
bool showsDesignItems();

// ---- Pictures. scale: real pixels for each unit; the size in units stays. Null when there is none.
QImage GetPicture(int id, double scale = 1);
bool HasCursor(int id);
QCursor GetCursor(int id); // the arrow when there is none
// Gives the pointers of cursors.h that are not the system's their pictures: kind k has those from 1000 + 100
// k on.
void InitCursorTable();

} // namespace resources
