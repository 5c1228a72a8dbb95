// Reading a file of the former generation, and what each of its kinds becomes. Private to this folder, and to
// the tool that makes such files for tests.
#pragma once

#include "runtime/documents/documents.h"
#include "runtime/layouts/layouts.h"
#include "runtime/upkeep/former.h"

#include <functional>
#include <map>

namespace upkeep {

// Most things lay where they do today; only their records were others.
constexpr size_t FormerObjectSize = 24, FormerReferenceSize = 134;

struct Former {
    FileSlot &old;
    Document &document;                      // the new file
    std::string path;                        // of the old one
    std::map<Bytes, Bytes> valueLists = {};  // made from those of single fields, by field
    std::map<Text, Bytes> files = {};        // references to related files, by name
    std::function<void()> converted = [] {}; // one more of the things that people made
    std::function<void()> isBusy = [] {};    // with many records: there is time to show it

    std::vector<Bytes> keysBelow(const Bytes &place) const;
    std::vector<Bytes> serialsBelow(const Bytes &place) const; // of things that people made
    Bytes read(const Bytes &key) const;                        // of any length; empty when there is nothing
};

Failure convertFields(Former &former);
Failure convertLayouts(Former &former);
Failure convertScripts(Former &former);

// New keys in the tree begin at this one, so that whatever names it still does.
bool continueAt(Document &document, const Bytes &tree, const Bytes &key);
// A reference in the former way that begins there in a record, as one of today's; empty for none. Each call
// has a reference to it.
Bytes convertReference(Former &former, std::string_view record, const Text &zone = {});
// `home`: of a script, or nothing for the file's own ones.
Failure convertSettings(Former &former, const Bytes &home);
Failure convertDictionaries(Former &former);
IntlFormats formatsToday(FileSlot &old);
Text importType(size_t number); // empty for an unknown one
Text exportType(size_t number);
// Steps of scripts and buttons alike.
void convertStep(uint16_t &code, uint32_t &options, Bytes &name);

} // namespace upkeep
