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

} // namespace archive
