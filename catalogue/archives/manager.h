// The archive manager: creates, duplicates, renames, deletes and chooses archives.
#pragma once

#include <QString>

namespace catalogue {

// Shows the manager; the path of the archive to open, or an empty text.
QString ScegliArchivio();

} // namespace catalogue
