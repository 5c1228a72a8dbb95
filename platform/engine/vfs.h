// How SQLite reaches a solution file: the database begins behind the file's own head, and its rollback
// journal is kept in memory until a flush needs it on disk.
#pragma once

#include <sqlite3.h>

#include <string>
#include <string_view>

namespace engine {

constexpr int kHeadSize = 4096;
constexpr int kPageSize = 4096;

// The name to open databases with. They are not locked: the caller holds the lock of the whole file.
const char *vfsName();

// Writes to disk what the journal of this database still has in memory. False when the disk will not take
// it: then nothing is lost yet, while a COMMIT that fails would take all changes back.
bool writeJournal(sqlite3 *db);

// Makes its file larger, with room for all of that on the disk: 0, or the number of the system's error.
int enlarge(sqlite3 *db, int fd, off_t from, off_t to);

// How many pages of the database were changed since the last COMMIT.
int64_t changedPages(sqlite3 *db);

// Between these two calls the journal of this database names a common file, and stays in force after a
// COMMIT. As long as the common file exists, the next open after a crash takes the COMMIT back.
void bindJournal(sqlite3 *db, const std::string &common);
void releaseJournal(sqlite3 *db);
// That its contents name. Empty when there is none, or while they begin with zeros: then they don't count
// yet.
std::string commonFileOf(std::string_view journal);

// Whether the file still has what was written to it last, or was read first. By its contents: the time of
// change is another one for many reasons.
bool isAsItWasLeft(sqlite3 *db);

void syncFolder(const std::string &file); // names of files in its folder outlive a power cut then

inline std::string journalName(const std::string &path) {
    return path + "-journal";
}
// The same for a path that may be a link: the journal lies beside the file itself.
std::string journalBehindLink(const std::string &path);

} // namespace engine
