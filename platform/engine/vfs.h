// How SQLite reaches a solution file: the database begins behind the file's own head, and its rollback
// journal is kept in memory until a flush needs it on disk.
#pragma once

#include <sqlite3.h>

#include <string>

namespace engine {

constexpr int kHeadSize = 4096;
constexpr int kPageSize = 4096;

// The name to open databases with. They are not locked: the caller holds the lock of the whole file.
const char *vfsName();

// Writes to disk what the journal of this database still has in memory. False when the disk will not take
// it: then nothing is lost yet, while a COMMIT that fails would take all changes back.
bool writeJournal(sqlite3 *db);

inline std::string journalName(const std::string &path) {
    return path + "-journal";
}
// The same for a path that may be a link: the journal lies beside the file itself.
std::string journalBehindLink(const std::string &path);

} // namespace engine
