// Plug-ins: libraries of others that add functions to formulas and hear what happens to files. plugin.h is
// what they see.
#pragma once

#include "runtime/plugins/plugin.h"
#include "runtime/records/sorting.h"
#include "runtime/scripts/scripts.h"

namespace plugins {
using namespace scripts;

struct Plugin {
    QString file; // name of its library
    Text name, description;
    Text id;      // four characters; empty as long as its library is not loaded
    int kind = 0; // from 0
    bool enabled = false, canConfigure = false;
};

// Loads what lies in these folders, and switches on all that the person has not switched off. One that ended
// the program at its start is not even loaded the next time, until the person switches it on again.
void load(const QStringList &folders);
void load();   // from the folder SYSTEM beside the program
void unload(); // tells each of them

const std::vector<Plugin> &all();   // by name
bool enable(size_t index, bool on); // false: it refused
void configure(size_t index, Document *document, bool fromMenu = false);
bool saveEnabled(); // for the next start

void idle();
void addPluginCommands(); // the menu's items for them, and their functions

} // namespace plugins
