// Who has an archive open. SQLite locks a file only while it reads or writes; between that nobody would
// notice that another user works in it. Inside this folder only.
#pragma once

#include <QString>

#include <memory>

namespace archive {

class FileUse;

// Held for as long as this program has the file open. Throws Error::InUse while another one replaces it.
// Null for a file that cannot be opened: whoever reads it learns why.
std::shared_ptr<FileUse> useOf(const QString &path);

// Closes a file that is about to be replaced, whoever in this program uses it: Windows shares replace none
// that is open.
void letGo(const QString &path);

// fcntl(), which also makes a writing lock out of a reading one where the server does not: Windows shares
// refuse that with EACCES, while others' locks are EAGAIN. The reading lock goes first, and comes back if the
// writing one is refused.
int fcntlOnShares(int file, int command, ...);

} // namespace archive
