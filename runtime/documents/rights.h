// Who may do what in a file: passwords with their privileges, and groups, which see some layouts and fields
// only.
//
// A file without passwords is open to everyone. Passwords are kept as salted slow hashes. All that writes
// belongs into an Action.
#pragma once

#include "runtime/documents/document.h"

namespace documents {

enum Access : uint8_t { NoAccess = 0, FullAccess = 1, ReadOnlyAccess = 2 };

// The first one must have full access (3450); case does not count in a password (3851: it exists). At most 31
// characters.
Answer<Bytes> addPassword(Document &document, const Text &password, uint16_t privileges,
                          const std::vector<Bytes> &groups = {});
// The same for a file that had it before: not all of them have one with full access.
Answer<Bytes> keepPassword(Document &document, const Text &password, uint16_t privileges,
                           const std::vector<Bytes> &groups);
// The password with which the file opens by itself; an empty key: none.
Failure setDefaultPassword(Document &document, const Bytes &key);

struct Group {
    Bytes key;
    Text name;
};
std::vector<Group> groups(Document &document);
Answer<Bytes> addGroup(Document &document, const Text &name);
// What a group may do with a field or a layout. Without any such rule everyone may do all; with one, only
// members of groups that have one.
Failure setFieldRule(Document &document, const Bytes &field, const Bytes &group, Access access);
Failure setLayoutRule(Document &document, const Bytes &layout, const Bytes &group, Access access);

// The current user. Access to a field is in its definition's state.
Access layoutAccess(Document &document, const Bytes &layout);
Text groupNames(Document &document); // by lines
// The records found, their order and the requests outlast the closing of a file, and tell of values. Who has
// no full access and comes with another password than the last one begins in `lists` with all records,
// unsorted and from the first one.
Failure withdrawView(Document &document, FileSlot lists);
// Takes the rights of another password, without a question; 3306: there is none such, 3307: it may not open
// the file.
Failure ApplyPassword(Document &document, const Text &password);
// Whether the current user has rights by a password, be it that with which the file opens by itself. Who came
// in without one has none to change: all others come in that way too.
bool hasPassword(Document &document);
// 3851: the old one is wrong, or the new one is empty or in use. A file that opened by itself with the old
// one asks from now on. Not in an Action: it is on the disk afterwards.
Failure changePassword(Document &document, const Text &old, const Text &replacement);

} // namespace documents
