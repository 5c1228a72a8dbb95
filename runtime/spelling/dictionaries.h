// The library with its dictionaries, of which it can use one pair at a time. Private to this folder.
#pragma once

#include "runtime/spelling/spelling.h"
#include "spelling/spelling.h"

namespace spelling {

// As as-you-type alerts and places of the dialog are stored.
enum { AlertSound = 6, AlertVisible = 7, AlertOff = 8, PlaceAutomatic = 9, PlaceStored = 10 };

struct Library {
    decltype(&SPInitSpeller) init;
    decltype(&SP_LoadSpell) load;
    decltype(&SP_UnloadSpell) unload;
    decltype(&SP_FindBadWord) findBadWord;
    decltype(&SP_FindLastWord) findLastWord;
    decltype(&SP_SpellLastWord) spellLastWord;
    decltype(&SP_OpenSpellDialog) openDialog;
    decltype(&SP_DoSpellDialog) doDialog;
    decltype(&SP_CloseSpellDialog) closeDialog;
    decltype(&SP_InstallDictionariesFull) chooseDictionaries;
    decltype(&SP_EditUserDictionary) editUserDictionary;
};
const Library *library(); // null: it is not there, or of another kind

bool hasMainDictionary(Document &document);
bool hasUserDictionary(Document &document);

// Loads the document's dictionaries in place of another's. `again`: also where that has failed before, which
// the person knows.
bool useDictionaries(Document &document, bool again = true);

// Whether the dialog shows the text around its word: as long as the file is open.
void keepContext(Document &document, bool shown);

// Once for each file, soon: a person who wants signals would wait for them in vain.
void tellWithoutDictionary(Document &document);

Failure chooseDictionaries(CommandCall &call);
Failure editUserDictionary(CommandCall &call);

} // namespace spelling
