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

// Texts of one kind that are checked one after the other; one of them may be edited.
class Texts {
public:
    virtual ~Texts() = default;
    virtual bool next() = 0; // begins with the first; false: that was the last, or the person has stopped
    virtual const Text &text() const = 0;
    virtual bool show() = 0;          // begins to edit it; false: it cannot be edited
    virtual EditRecord *edited() = 0; // null: none
    virtual bool isWritable() = 0;    // the edited one
    virtual void reveal() = 0;
    virtual void insert(const Text &word) = 0; // over what is selected in it
    virtual void leave() = 0;
    virtual void pause() {} // a person looks at a text meanwhile
};
enum class Scope {
    Word,
    Selection,
    All
}; // the last word that gave a sign, what is selected, one text after the other
bool canCheck(Document &document, Scope scope, const EditRecord *edited);
Failure check(DocumentWindow &window, Scope scope, Texts &texts); // with the library's dialog

// A file's own; where it has none, or names dictionaries that are not here, those of this computer stand in.
StoredDictionarySettings settingsOf(Document &document);
// Holds at once. Where these are still the ones that stand in, the file keeps its own.
Failure writeSettings(Document &document, const StoredDictionarySettings &settings);

} // namespace spelling
