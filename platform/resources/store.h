// The contents of the resource files, read once.
#pragma once

#include "platform/resources/resources.h"

#include <QPoint>
#include <map>

namespace resources {
using namespace toolbox;

struct MenuEntry {
    int number = 0; // 0: a separator
    QString text;
    int submenu = 0; // 0: none
    bool hidden = false;
    bool designs = false; // only where solutions are designed
};
struct MenuTemplate {
    QString title;
    bool designs = false;
    std::vector<MenuEntry> items;
};

struct Store {
    std::map<int, std::map<int, Text>> lists;
    std::map<int, Text> strings;
    std::map<std::pair<std::string, int>, Text> tables;
    std::map<int, std::map<int, Pattern>> patterns;
    std::map<int, DialogTemplate> dialogs, errors;
    std::map<int, MenuTemplate> menus;
    std::map<std::string, std::vector<Accelerator>> accelerators;
    std::map<int, QPoint> cursors;     // their hot spots
    std::vector<std::string> mistakes; // "texts.txt:12: what is wrong"

    void read(const QString &name, const QString &contents);
    // What only shows when all has been read: pictures, cursors and submenus that are named and missing.
    void checkReferences();

    static const Store &get(); // all files that are compiled in
};

// Lists every call in a folder's sources that asks for a number which no file has. Numbers may be constants
// by name, of the same source or of a header there; those that only a running program knows are passed over.
void checkSources(const QString &folder, std::vector<std::string> &mistakes);

// Lists the alerts that no source there asks for: their number stands nowhere, nor a constant for it that is
// used.
void checkAlerts(const std::map<int, DialogTemplate> &alerts, const QString &folder,
                 std::vector<std::string> &mistakes);

} // namespace resources
