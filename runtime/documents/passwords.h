// How passwords are stored and checked, for the files of this folder.
#pragma once

#include "runtime/documents/document_data.h"
#include "runtime/documents/keys.h"
#include "runtime/documents/rights.h"

namespace documents {

constexpr size_t LongestPassword = 31;
constexpr char PastedEnd = '\r'; // files have passwords that were pasted with their line's end

struct StoredPassword {
    Bytes key;
    uint16_t privileges = 0;
    bool isEmpty = false, isReadable = false;
    Bytes hash; // with its salt
};
std::vector<StoredPassword> storedPasswords(FileSlot &file);
std::vector<Bytes> groupsOf(FileSlot &file, const Bytes &password);
Bytes defaultPassword(FileSlot &file);
const StoredPassword *findPassword(const std::vector<StoredPassword> &all,
                                   const Text &password); // null: none such
bool storePassword(FileSlot &file, const Bytes &key, const Text &password, uint16_t privileges,
                   const std::vector<StoredPassword> &others);

// For whoever proves that he knows one: salt and rounds, what they make of a password, and what the file has
// of it.
Bytes passwordKind(const Bytes &hash); // empty for a damaged one
Bytes passwordDigest(const Bytes &kind, const Text &password);
Bytes storedDigest(const Bytes &hash);

// The check value tells whether entries were changed by anything but this program.
bool storeCheckValue(FileSlot &file);
bool passwordsAreIntact(FileSlot &file);
bool isUsable(const StoredPassword &one);  // false: damaged, nobody can open the file with it
bool storeSecondPasswords(FileSlot &file); // storeCheckValue() does it too

// Of a damaged file: makes them intact, and never gives anyone more rights than they had.
enum class PasswordsFound {
    Failed, // to write the file
    All,
    Some, // that could be read, if there were any at all
    None  // there were some: the file is closed to everyone now
};
PasswordsFound mendPasswords(FileSlot &file);

// Finds the user's password when a file opens. May ask, unless an Action is going on. Failure 1: cancelled.
Failure enterPassword(DocumentData &data, const OpenOptions &options);
void takeRights(DocumentData &data, const StoredPassword &found, const Text &password);
Access accessTo(FileSlot file, const Bytes &item, const std::vector<Bytes> &groups); // of a field or a layout
void applyFieldRules(Document &document); // to the definitions in memory

} // namespace documents
