// An open solution file: its SQLite connection, its lock and the paths that its records are stored under.
#pragma once

#include "platform/engine/engine.h"

#include <sqlite3.h>

#include <array>
#include <chrono>
#include <span>
#include <vector>

namespace engine {

// A stored path is the run of a key's elements, each with 00 written as 00 FF and closed by 00 00. So plain
// byte order is key order, and a sub-tree is one run of rows right behind its record.
bool validKey(std::string_view key);
void appendPath(Bytes &path, std::string_view key);     // of a valid key
size_t elementEnd(std::string_view path, size_t begin); // npos when it is not closed
bool appendElement(Bytes &key, std::string_view path,
                   size_t begin);           // the element there, as a key; false: none
size_t parentLength(std::string_view path); // without the last element
bool validPath(std::string_view path);      // of at least one element
Bytes behind(std::string_view path);        // sorts behind all below the path and before its next neighbour
// A path that ends in the empty element means the sub-tree it lies in.
std::string_view withoutMarker(std::string_view path);

enum Kind : int {
    kPlain,
    kSubTree,
    kLarge
}; // kSubTree: made as one, and still one when nothing lies below it

struct Row {
    std::string_view path, datum; // good until the next call on the file
    Kind kind = kPlain;
};

// What a crash leaves of flushes that count together, see File::flushTogether().
Error dropCountedJournal(const std::string &path); // fails where it cannot be seen whether the journal counts
void removeCommonFiles(const std::string &path);

Error fail(Error error, const std::string &message = {}); // sets lastError(), and gives it back
Error fileError(int number, const std::string &path);     // the same from errno
// Keeps the file for readers (F_RDLCK) or for one writer (F_WRLCK). kOpenElsewhere: others have it.
Error lockFile(int fd, short type, const std::string &path);

class File {
public:
    File() = default;
    ~File();
    File(const File &) = delete;
    File &operator=(const File &) = delete;

    // Takes the file's lock, reads its head and opens its tree. With `fresh` an empty tree is made.
    Error open(const std::string &path, bool readOnly, bool fresh);

    bool get(std::string_view path, Datum *datum); // false: absent, or fail()
    bool getLarge(std::string_view path, Bytes &data);
    bool put(std::string_view path, Kind kind, std::string_view datum); // as Cursor::put() and others want it
    bool putRow(const Row &row);                                        // as it is; the parents must be there
    bool putParents(std::string_view path);
    bool putMany(const std::vector<KeyedDatum> &records); // by path, not by key; see Cursor::putMany()
    // Removes the record, unless told to keep it, and all below it: how many went, below 0 for a failure.
    int remove(std::string_view path, bool itself = true);
    bool isSubTree(std::string_view path);
    // The first row from `from` on, or the last one before it. With `parked` the row that a scan stands on,
    // and the neighbour is asked for: much faster for steps.
    bool seek(bool forward, std::string_view from, Row &row);
    bool step(bool forward, std::string_view parked, Row &row);
    // All rows from `from` on, until `use` answers false; it must not use the file.
    void walk(std::string_view from, const std::function<bool(const Row &)> &use);

    // The same up to another path, much faster where all that was written is in the file. Large data are
    // empty here.
    void scan(std::string_view from, std::string_view until, const std::function<bool(const Row &)> &use);
    bool isOnDisk() const;

    Error flush();
    void flushOthers(); // what they lose is told by their own next flush
    Error compress();
    Error compressTo(const std::string &path, const Progress &progress);
    bool isWorthCompressing();
    Error rewrite(const char *sql, const Progress &progress);
    Error verify(const Progress &progress);
    Error run(const char *sql);

    int begin(); // of a transaction: its depth
    bool end(int depth, bool commit);
    // The two halves of end(): a flush that waited for the outermost transaction comes with the second.
    bool endSavepoint(int depth, bool commit);
    bool settle();
    bool broken() const { return broken_; }
    size_t waiting() const { return waiting_; }

    enum class What : char { kStored, kRow, kRemoved, kEmptied }; // see changes.cpp
    void keepChanges(bool keep);
    Bytes takeChanges();

    bool isOverwritten(); // see overwritten.h
    // Room on the disk for all that a flush of these files will write, or none.
    static Error reserve(std::span<File *const> files);
    // Flushes all of the files, or none: then they are as the last flush left them. `common` is the file
    // whose removal makes the flushes count.
    static Error flushTogether(const std::vector<File *> &files, const std::string &common);
    Error makeTemporary();
    bool temporary() const { return temporary_; }

    sqlite3 *db() const { return db_; }
    int fd() const { return fd_; }
    const std::string &path() const { return path_; }
    bool readOnly() const { return readOnly_; }
    uint32_t identity() const { return identity_; }
    bool waitedLong() const;

    static std::vector<File *> &openFiles();

private:
    enum Sql { kGet, kGetLarge, kPut, kPutRow, kAddParent, kRemove, kNode, kPutMany, kSqlCount };
    struct Scan {
        sqlite3_stmt *statement = nullptr;
        bool active = false;
        uint64_t used = 0;
    };

    void note(What what, const Row &row);
    Error openTree(bool fresh);
    Error recover();
    bool offerRecords(); // those of putMany(), to SQLite
    Error reopenTree();  // without what was not flushed
    void closeTree();
    bool writable();
    bool changed(size_t bytes);
    bool flushKeeping();
    Error write(); // what waits; flush() also tells what was lost before
    bool failed(); // after a statement: fail(), and a new transaction when SQLite ended the old one
    sqlite3_stmt *statement(Sql sql);
    Scan &freeScan(bool forward);
    bool read(Scan &scan, Row &row);
    bool inOrder(bool good);
    void resetScans();
    enum Savepoint { kBegin, kTakeBack, kRelease, kSavepointCount };
    Error run(Savepoint what, int depth);
    int64_t number(const char *pragma); // its answer; 0 for a failure

    std::string path_;
    int fd_ = -1;
    sqlite3 *db_ = nullptr;
    bool readOnly_ = false, temporary_ = false;
    bool ready_ =
        false; // not after a flush failed and the disk would not even take it back: the next write tries
    uint32_t identity_ = 0;
    std::array<sqlite3_stmt *, kSqlCount> statements_ = {};
    std::array<std::array<Scan, 4>, 2> scans_; // backward, forward
    uint64_t scanClock_ = 0;
    std::vector<std::array<sqlite3_stmt *, kSavepointCount>> savepoints_; // of each depth
    int activeScans_ = 0;
    const std::vector<KeyedDatum> *written_ = nullptr; // by putMany()
    Bytes knownParent_;                                // a record that exists, with all above it
    int depth_ = 0;                                    // of transactions
    bool broken_ = false;      // SQLite took back a transaction that is not at its end yet
    bool flushWanted_ = false; // when it is
    bool overwritten_ = false; // by another program
    bool lost_ = false;        // what flushOthers() could not save
    bool keepsChanges_ = false;
    Bytes changes_;
    std::vector<size_t> changesBefore_; // each transaction
    size_t waiting_ = 0;                // bytes written since the last flush
    std::chrono::steady_clock::time_point waitingSince_;
};

} // namespace engine
