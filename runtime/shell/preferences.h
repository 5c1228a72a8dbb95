// What people set for the program and for a file, by the Preferences menu.
#pragma once

#include "runtime/commands/commands.h"

namespace shell {
using namespace commands;
using dialogs::Dialog;

QString settingsSection(); // of the program's profile

void loadPreferences(); // at the start; they hold at once
void addPreferenceCommands();

// A file may write numbers and dates in other ways than this computer. Asks once which ones to show, if it
// does; true: the computer's. A script asks nothing: what it opens takes the choice of the script's file,
// unless it comes to the front and has one of its own.
bool askFormats(Document &document, std::optional<bool> ofCaller, bool front);
bool usesSystemFormats(const Document &document);

} // namespace shell
