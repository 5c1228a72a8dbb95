#include "platform/engine/file.h"
#include "platform/engine/head.h"
#include "platform/engine/vfs.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace engine {

namespace {

// A large datum stays out of reads that do not ask for it: fetching one costs a chain of pages.
constexpr const char *kTable =
    "CREATE TABLE tree(path BLOB PRIMARY KEY, kind INTEGER, datum BLOB) WITHOUT ROWID";
constexpr const char *kSql[] = {
    // "kind % 2": a large datum becomes a plain one, a sub-tree stays one
    "SELECT kind, CASE kind WHEN 2 THEN NULL ELSE datum END FROM tree WHERE path = ?1",
    "SELECT datum FROM tree WHERE path = ?1",
    "INSERT INTO tree VALUES (?1, ?2, ?3) ON CONFLICT DO UPDATE SET datum = ?3, kind = kind % 2",
    "REPLACE INTO tree VALUES (?1, ?2, ?3)",
    "INSERT OR IGNORE INTO tree VALUES (?1, 0, NULL)",
    "DELETE FROM tree WHERE path >= ?1 AND path < ?2",
    "SELECT path, kind FROM tree WHERE path >= ?1 LIMIT 2",
    "INSERT INTO tree SELECT path, 0, datum FROM written WHERE true "
    "ON CONFLICT DO UPDATE SET datum = excluded.datum, kind = kind % 2",
};
constexpr const char *kScanSql[] = {
    "SELECT path, kind, CASE kind WHEN 2 THEN NULL ELSE datum END FROM tree WHERE path < ?1 ORDER BY path "
    "DESC",
    "SELECT path, kind, CASE kind WHEN 2 THEN NULL ELSE datum END FROM tree WHERE path >= ?1 ORDER BY path",
};

Error lastError_ = kOk;
std::string lastMessage_;
uint32_t failures_ = 0;

// The first bytes of the result columns below; they point into SQLite's own memory.
std::string_view column(sqlite3_stmt *statement, int index) {
    const void *bytes = sqlite3_column_blob(statement, index);
    return {static_cast<const char *>(bytes), bytes ? size_t(sqlite3_column_bytes(statement, index)) : 0};
}

// False for more bytes than SQLite takes.
bool bindBytes(sqlite3_stmt *statement, int index, std::string_view bytes) {
    // A null pointer would bind NULL, and no path compares with that.
    return SQLITE_OK == sqlite3_bind_blob64(statement, index, bytes.data() ? bytes.data() : "", bytes.size(),
                                            SQLITE_STATIC);
}

bool execute(sqlite3_stmt *statement) {
    int result = sqlite3_step(statement);
    sqlite3_reset(statement);
    return result == SQLITE_DONE || result == SQLITE_ROW;
}

bool executeWith(sqlite3_stmt *statement, const Row &row) {
    bindBytes(statement, 1, row.path);
    sqlite3_bind_int(statement, 2, row.kind);
    if (row.datum.empty()) {
        sqlite3_bind_null(statement, 3);
    } else if (!bindBytes(statement, 3, row.datum)) {
        return false;
    }
    return execute(statement);
}

Error errorOf(int sqlite) {
    switch (sqlite & 0xFF) {
    case SQLITE_CORRUPT:
    case SQLITE_NOTADB:
    case SQLITE_SCHEMA:
        return kDamaged;
    case SQLITE_TOOBIG:
        return kTooLong;
    case SQLITE_FULL:
        return kDiskFull;
    case SQLITE_READONLY:
    case SQLITE_PERM:
        return kWriteProtected;
    case SQLITE_INTERRUPT:
        return kCancelled;
    default:
        return sqlite == SQLITE_IOERR_SHORT_READ ? kDamaged : kInputOutput;
    }
}

} // namespace

Error lastError() {
    return lastError_;
}

const std::string &lastMessage() {
    return lastMessage_;
}

uint32_t failures() {
    return failures_;
}

Error fail(Error error, const std::string &message) {
    lastError_ = error;
    lastMessage_ = message;
    failures_ += error != kOk;
    return error;
}

Error fileError(int number, const std::string &path) {
    static const struct {
        int number;
        Error error;
    } table[] = {{ENOENT, kMissing},       {ENOTDIR, kMissing},          {EACCES, kWriteProtected},
                 {EPERM, kWriteProtected}, {EROFS, kWriteProtected},     {EMFILE, kTooManyFiles},
                 {ENFILE, kTooManyFiles},  {ENOSPC, kDiskFull},          {EDQUOT, kDiskFull},
                 {EFBIG, kDiskFull},       {EWOULDBLOCK, kOpenElsewhere}};
    auto *found =
        std::find_if(std::begin(table), std::end(table), [&](auto &row) { return row.number == number; });
    const char *text = number == EWOULDBLOCK ? "the file is open elsewhere" : std::strerror(number);
    return fail(found == std::end(table) ? kInputOutput : found->error, path + ": " + text);
}

std::vector<File *> &File::openFiles() {
    static std::vector<File *> files;
    return files;
}

// Opening and closing

Error File::open(const std::string &path, bool readOnly, bool fresh) {
    fail(kOk);
    path_ = path;
    readOnly_ = readOnly;
    fd_ = ::open(path.c_str(), (readOnly ? O_RDONLY : O_RDWR) | O_CLOEXEC);
    if (fd_ < 0) return fileError(errno, path);
    if (Error error = lockFile(fd_, readOnly ? F_RDLCK : F_WRLCK, path)) return error;
    Head head;
    if (Error error = head.read(fd_)) return fail(error, path + ": not a solution file");
    if (readOnly) {
        if (Error error = recover()) return error;
    }
    const bool crashed = !readOnly && access(journalBehindLink(path).c_str(), F_OK) == 0;
    if (crashed) {
        if (Error error = dropForeignJournal(head, journalBehindLink(path))) return error;
        if (Error error = dropCountedJournal(path)) return error;
    }
    Error error = openTree(fresh);
    if (error && crashed) { // SQLite fails once where it took a flush back and may not remove the common file
        fail(kOk);
        error = reopenTree();
    }
    if (error) return error;
    if (crashed) removeCommonFiles(path);
    static uint32_t count = 0;
    identity_ = ++count ? count : ++count;
    openFiles().push_back(this);
    return kOk;
}

// A reader cannot take back what a crash left half-written, so a writer does it first.
Error File::recover() {
    struct stat info;
    if (stat(journalBehindLink(path_).c_str(), &info) != 0 || info.st_size == 0) return kOk;
    lockFile(fd_, F_UNLCK, path_);
    {
        File writer;
        if (Error error = writer.open(path_, false, false)) return error;
    }
    return lockFile(fd_, F_RDLCK, path_);
}

Error File::openTree(bool fresh) {
    int flags = (readOnly_ ? SQLITE_OPEN_READONLY : SQLITE_OPEN_READWRITE) | SQLITE_OPEN_NOMUTEX;
    // "./" keeps SQLite from reading a name as an option or an address.
    std::string name = path_[0] == '/' ? path_ : "./" + path_;
    int result = sqlite3_open_v2(name.c_str(), &db_, flags, vfsName());
    if (result != SQLITE_OK) return fail(errorOf(result), path_ + ": " + sqlite3_errstr(result));
    // The file may come from anywhere: nothing but our one table may act in it.
    for (int option :
         {SQLITE_DBCONFIG_ENABLE_TRIGGER, SQLITE_DBCONFIG_ENABLE_VIEW, SQLITE_DBCONFIG_TRUSTED_SCHEMA})
        sqlite3_db_config(db_, option, 0, nullptr);
    sqlite3_db_config(db_, SQLITE_DBCONFIG_DEFENSIVE, 1, nullptr);
    // Changed pages stay in memory until a flush, which first makes sure of room for them on the disk.
    Error error =
        run("PRAGMA locking_mode = EXCLUSIVE; PRAGMA cell_size_check = ON; PRAGMA cache_size = -65536;"
            "PRAGMA cache_spill = OFF; PRAGMA synchronous = FULL");
    if (!error && !readOnly_) error = run("PRAGMA page_size = 4096; PRAGMA journal_mode = TRUNCATE");
    if (!error && fresh) error = run(kTable);
    if (error) return error;

    sqlite3_stmt *schema = nullptr;
    result = sqlite3_prepare_v2(db_, "SELECT sql FROM sqlite_schema", -1, &schema, nullptr);
    bool ours = result == SQLITE_OK && sqlite3_step(schema) == SQLITE_ROW && column(schema, 0) == kTable &&
                sqlite3_step(schema) == SQLITE_DONE;
    sqlite3_finalize(schema);
    if (!ours) return fail(kDamaged, path_ + ": the table of the key tree is damaged");
    if (!offerRecords()) return fail(kInputOutput, path_ + ": " + sqlite3_errmsg(db_));
    error = run("BEGIN");
    ready_ = error == kOk;
    return error;
}

File::~File() {
    auto &files = openFiles();
    files.erase(std::remove(files.begin(), files.end(), this), files.end());
    if (db_) {
        if (waiting_ > 0 && !temporary_) flush();
        closeTree();
        struct stat info;
        std::string journal = journalBehindLink(path_);
        if (!readOnly_ && stat(journal.c_str(), &info) == 0 && info.st_size == 0) unlink(journal.c_str());
    }
    if (fd_ < 0) return;
    lockFile(fd_, F_UNLCK, path_); // last; some file systems in the network close it later
    close(fd_);
    if (temporary_) unlink(path_.c_str()); // folders that VirtualBox shares kept it while it was open
}

void File::closeTree() {
    for (sqlite3_stmt *&statement : statements_)
        sqlite3_finalize(std::exchange(statement, nullptr));
    for (auto &scans : scans_)
        for (Scan &scan : scans)
            sqlite3_finalize(std::exchange(scan, {}).statement);
    for (auto &depth : savepoints_)
        for (sqlite3_stmt *statement : depth)
            sqlite3_finalize(statement);
    savepoints_.clear();
    activeScans_ = 0;
    knownParent_.clear();
    waiting_ = 0;
    ready_ = false;
    sqlite3_close(std::exchange(db_, nullptr));
}

Error File::reopenTree() {
    closeTree();
    return openTree(false);
}

// Its name goes at once, so that nothing stays of it after a crash.
Error File::makeTemporary() {
    temporary_ = true;
    Error error = run("COMMIT; PRAGMA journal_mode = MEMORY; PRAGMA synchronous = OFF; BEGIN");
    unlink(path_.c_str());
    unlink(journalName(path_).c_str());
    return error;
}

// Statements

Error File::run(const char *sql) {
    int result = sqlite3_exec(db_, sql, nullptr, nullptr, nullptr);
    return result == SQLITE_OK
               ? kOk
               : fail(errorOf(sqlite3_extended_errcode(db_)), path_ + ": " + sqlite3_errmsg(db_));
}

// Every change of a record has one: reading its text each time would take as long as the change.
Error File::run(Savepoint what, int depth) {
    static constexpr const char *texts[] = {"SAVEPOINT t", "ROLLBACK TO t", "RELEASE t"};
    if (int(savepoints_.size()) < depth) savepoints_.resize(size_t(depth), {});
    sqlite3_stmt *&statement = savepoints_[size_t(depth) - 1][what];
    const std::string text = texts[what] + std::to_string(depth);
    if (!statement) sqlite3_prepare_v3(db_, text.c_str(), -1, SQLITE_PREPARE_PERSISTENT, &statement, nullptr);
    return execute(statement) ? kOk : run(text.c_str()); // which tells what is wrong
}

sqlite3_stmt *File::statement(Sql sql) {
    sqlite3_stmt *&statement = statements_[sql];
    if (!statement) sqlite3_prepare_v3(db_, kSql[sql], -1, SQLITE_PREPARE_PERSISTENT, &statement, nullptr);
    return statement;
}

bool File::failed() {
    fail(errorOf(sqlite3_extended_errcode(db_)), path_ + ": " + sqlite3_errmsg(db_));
    if (sqlite3_get_autocommit(db_)) {
        knownParent_.clear();
        broken_ = depth_ > 0;
        sqlite3_exec(db_, "BEGIN", nullptr, nullptr, nullptr);
    }
    return false;
}

bool File::get(std::string_view path, Datum *datum) {
    sqlite3_stmt *get = statement(kGet);
    bindBytes(get, 1, path);
    int result = sqlite3_step(get);
    if (result == SQLITE_ROW && datum) {
        datum->bytes.assign(column(get, 1));
        datum->large = sqlite3_column_int(get, 0) == kLarge;
    }
    bool good = result == SQLITE_ROW || result == SQLITE_DONE || failed();
    sqlite3_reset(get);
    if (!datum && result == SQLITE_ROW)
        knownParent_.assign(path); // whoever asks for that goes on to write below it
    return good && result == SQLITE_ROW;
}

bool File::getLarge(std::string_view path, Bytes &data) {
    sqlite3_stmt *get = statement(kGetLarge);
    bindBytes(get, 1, path);
    int result = sqlite3_step(get);
    if (result == SQLITE_ROW) data.assign(column(get, 0));
    bool good = result == SQLITE_ROW || result == SQLITE_DONE || failed();
    sqlite3_reset(get);
    return good && result == SQLITE_ROW;
}

bool File::writable() {
    if (!ready_ && reopenTree() != kOk) return false;
    if (readOnly_) fail(kWriteProtected, path_ + ": opened for reading only");
    if (broken_) fail(kInputOutput, path_ + ": the transaction was taken back");
    resetScans();
    return !readOnly_ && !broken_;
}

bool File::putParents(std::string_view path) {
    std::string_view parent = path.substr(0, parentLength(path)), lowest = parent;
    sqlite3_stmt *add = statement(kAddParent);
    for (; !parent.empty() && parent != knownParent_; parent = parent.substr(0, parentLength(parent))) {
        bindBytes(add, 1, parent);
        if (!execute(add)) return failed();
        if (sqlite3_changes(db_) == 0) break; // it is there, and so are those above it
    }
    knownParent_.assign(lowest);
    return true;
}

bool File::put(std::string_view path, Kind kind, std::string_view datum) {
    if (!writable() || !putParents(path)) return false;
    if (kind == kPlain) {
        if (!executeWith(statement(kPut), {path, datum, kind})) return failed();
        if (keepsChanges_) note(What::kStored, {path, datum, kind});
        return changed(path.size() + datum.size());
    }
    // A flush between the two would leave the file without the record.
    int depth = begin();
    bool good = remove(path, false) >= 0 && putRow({path, datum, kind});
    return end(depth, good) && good;
}

bool File::putRow(const Row &row) {
    if (!writable()) return false;
    if (!executeWith(statement(kPutRow), row)) return failed();
    if (keepsChanges_) note(What::kRow, row);
    return changed(row.path.size() + row.datum.size());
}

int File::remove(std::string_view path, bool itself) {
    if (!writable()) return -1;
    Bytes first(path), end = path.empty() ? Bytes(256, '\xFF') : behind(path);
    if (!itself) first += '\0'; // nothing below it begins lower
    sqlite3_stmt *remove = statement(kRemove);
    bindBytes(remove, 1, first);
    bindBytes(remove, 2, end);
    if (!execute(remove)) return failed() - 1;
    int count = sqlite3_changes(db_);
    knownParent_.clear();
    if (keepsChanges_ && count > 0) note(itself ? What::kRemoved : What::kEmptied, {path, {}, kPlain});
    return count == 0 || changed(64 * size_t(count)) ? count : -1;
}

bool File::isSubTree(std::string_view path) {
    if (path.empty()) return true;
    sqlite3_stmt *node = statement(kNode);
    bindBytes(node, 1, path);
    int result = sqlite3_step(node);
    bool found = result == SQLITE_ROW && column(node, 0) == path;
    if (found && sqlite3_column_int(node, 1) == kPlain) {
        result = sqlite3_step(node);
        found = result == SQLITE_ROW && column(node, 0).substr(0, path.size()) == path;
    }
    bool good = result == SQLITE_ROW || result == SQLITE_DONE || failed();
    sqlite3_reset(node);
    return good && found;
}

// Scans. A step goes on with the scan that stands on the cursor's place, so a walk costs no search for each
// record. Any write ends all scans.

File::Scan &File::freeScan(bool forward) {
    auto &scans = scans_[forward];
    Scan &scan =
        *std::min_element(scans.begin(), scans.end(), [](auto &a, auto &b) { return a.used < b.used; });
    if (!scan.statement)
        sqlite3_prepare_v3(db_, kScanSql[forward], -1, SQLITE_PREPARE_PERSISTENT, &scan.statement, nullptr);
    sqlite3_reset(scan.statement);
    activeScans_ += !scan.active;
    scan.active = true;
    return scan;
}

bool File::read(Scan &scan, Row &row) {
    scan.used = ++scanClock_;
    int result = sqlite3_step(scan.statement);
    if (result == SQLITE_ROW) {
        row = {column(scan.statement, 0), column(scan.statement, 2),
               Kind(sqlite3_column_int(scan.statement, 1))};
        return true;
    }
    if (result != SQLITE_DONE) failed();
    sqlite3_reset(scan.statement);
    scan.active = false;
    --activeScans_;
    scan.used = 0;
    return false;
}

// In a damaged tree the next record may sort before this one: without these tests a walk could go round in it
// for ever.
bool File::seek(bool forward, std::string_view from, Row &row) {
    Scan &scan = freeScan(forward);
    sqlite3_bind_blob64(scan.statement, 1, from.data(), from.size(), SQLITE_TRANSIENT);
    return read(scan, row) && inOrder(forward ? row.path >= from : row.path < from);
}

bool File::step(bool forward, std::string_view parked, Row &row) {
    for (Scan &scan : scans_[forward])
        if (scan.active && column(scan.statement, 0) == parked)
            return read(scan, row) && inOrder(forward ? row.path > parked : row.path < parked);
    return seek(forward, forward ? behind(parked) : Bytes(parked), row);
}

void File::walk(std::string_view from, const std::function<bool(const Row &)> &use) {
    Scan &scan = freeScan(true);
    sqlite3_bind_blob64(scan.statement, 1, from.data(), from.size(), SQLITE_TRANSIENT);
    Bytes last;
    for (Row row; read(scan, row) && inOrder(row.path > last) && use(row);)
        last.assign(row.path);
}

bool File::inOrder(bool good) {
    return good || fail(kDamaged, path_ + ": records out of order") == kOk;
}

void File::resetScans() {
    for (auto &scans : scans_)
        for (Scan &scan : scans) {
            if (activeScans_ == 0) return;
            if (!scan.active) continue;
            sqlite3_reset(scan.statement);
            scan.active = false;
            scan.used = 0;
            --activeScans_;
        }
}

} // namespace engine
