// Spelling: the commands that check records, and a sign for each misspelled word while people type.
//
// The work is done by the library vrlngita beside the program. Without it all this is switched off.
#pragma once

#include "runtime/commands/commands.h"

namespace spelling {
using namespace commands;

void addSpellingCommands();

// For a text that is no field's, where people type too. Moved comes first.
void followTyping(Document &document, const EditRecord &text, Typing what);

// A file's own; where it has none, or names dictionaries that are not here, those of this computer stand in.
StoredDictionarySettings settingsOf(Document &document);
Failure writeSettings(Document &document, const StoredDictionarySettings &settings); // holds at once

} // namespace spelling
