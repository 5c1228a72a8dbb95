// Who may read and write a file: its owner, its group, its mode and its access list.
#pragma once

#include <string>

namespace rights {

// Gives the open file those that the one at `path` has, as far as this person can give them: nobody gets
// more. The person can always read and write it. Where the file system knows no rights nothing happens.
void copy(const std::string &path, int file);

// Makes an empty file for what is to take the target's place: with the target's rights or, where there is
// none, with those that any new file gets in that folder. Its name ends in XXXXXX, which become others.
// Gives the open file back, or -1 and errno.
int makeFor(const std::string &target, std::string &name);

} // namespace rights
