// What lies where in a solution file, in one table, for whoever goes through a file as a whole: recovering
// one, copying one, listing one.
//
//     if (const StoredPlace *place = placeOf(key)) std::puts(place->name); // of a key from the file's root
//
// The folders that read and write a place know more of it than this table.
#pragma once

#include "runtime/documents/document.h"

#include <string_view>
#include <vector>

namespace documents {

struct StoredPlace {
    enum Kind : uint8_t {
        Kept,    // what people made, or chose
        Derived, // follows from the rest: worked out again when it is missing
        Passing  // of windows that were open: a file does without
    };
    // Elements: a number is one byte, "k" a serial key, "*" any one.
    const char *path;
    const char *name;
    Kind kind = Kept;
    bool (*isSound)(std::string_view datum) = nullptr; // null: whatever it is
};
const std::vector<StoredPlace> &storedPlaces();
Bytes keyOf(const StoredPlace &place);            // empty when there are several
const StoredPlace *placeOf(std::string_view key); // null for keys that the table does not name

// Who needs a field: it cannot go without them.
struct FieldUse {
    enum Kind : uint8_t { Field, Relationship, ValueList, Script } kind = Field;
    Text name;
};
std::vector<FieldUse> fieldUses(Document &document, const Bytes &field);

// Makes a file that opens of one of the former generation, and answers its path. Set by the folder that can do it.
std::function<Answer<std::string>(const std::string &path)> &formerFiles();

// ---- Mending a file that nobody has open

struct Mended {
    int records = 0, values = 0, entries = 0; // taken out, since they could not be read
    int lost = 0;                             // records that are known of, and were not found
    int doubtful = 0;                         // records that were in no list: perhaps deleted ones
    std::vector<Text> notes;                  // for people: what is as it was not before, by name
};
// Takes out what the table finds unsound, and makes anew what must be there and what follows from the rest.
Failure mendFile(const std::string &path, Mended &mended);

// With all rights and without a question, for whoever mends or makes a file under another name. Observers
// hear nothing of its opening.
Answer<Document *> openUnasked(const std::string &path);

} // namespace documents
