// What people set for the program and for a file, by the Preferences menu.
#pragma once

#include "runtime/commands/commands.h"

class Profile;

namespace shell {
using namespace commands;
using dialogs::Dialog;

QString settingsSection(); // of the program's profile
// A switch there, by the number of its name. People may have written it by hand: a number, or a word.
bool isOn(const Profile &profile, int name, bool usual = false);

void loadPreferences(); // at the start; they hold at once
void addPreferenceCommands();

// A file may write numbers and dates in other ways than this computer. Asks once which ones to show, if it
// does; true: the computer's. A script asks nothing: what it opens takes the choice of the script's file,
// unless it comes to the front and has one of its own.
bool askFormats(Document &document, std::optional<bool> ofCaller, bool front);
bool usesSystemFormats(const Document &document);

} // namespace shell
