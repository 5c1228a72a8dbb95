#include "platform/engine/vfs.h"

#include "platform/engine/pages.h"
#include "platform/rights/rights.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <new>

namespace engine {

void syncFolder(const std::string &file) {
    std::string name = std::filesystem::path(file).parent_path();
    int folder = ::open(name.empty() ? "." : name.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0) return;
    fsync(folder);
    close(folder);
}

namespace {

// Shares in the network take what they have no room for, and only tell of it at the next sync.
bool isShare(int fd) {
    struct statfs info;
    const uint32_t type = fstatfs(fd, &info) == 0 ? uint32_t(info.f_type) : 0;
    return type == NFS_SUPER_MAGIC || type == CIFS_SUPER_MAGIC || type == SMB2_SUPER_MAGIC;
}

sqlite3_vfs *plain() {
    static sqlite3_vfs *vfs = sqlite3_vfs_find("unix-none");
    return vfs;
}

// The database: the plain file, read and written behind the head.
struct Database {
    sqlite3_file head;
    // What isAsItWasLeft() looks for: the first page, which counts the flushes, and the last of the others.
    // Files that were made alike differ in those only.
    struct Known {
        sqlite3_int64 place;
        int size; // 0: nothing is known
        uint8_t bytes[kPageSize];
    } known[2];
    Known &at(sqlite3_int64 place) { return known[place >= kPageSize]; }
    void remember(const void *bytes, int size, sqlite3_int64 place) {
        Known &one = at(place);
        one.size = std::min(size, kPageSize);
        one.place = place;
        std::memcpy(one.bytes, bytes, size_t(one.size));
    }
    sqlite3_file *file() { return reinterpret_cast<sqlite3_file *>(this + 1); }
    static Database *of(sqlite3_file *file) { return reinterpret_cast<Database *>(file); }
};

template <auto Call, class... Args> int forward(sqlite3_file *file, Args... args) {
    sqlite3_file *real = Database::of(file)->file();
    return (real->pMethods->*Call)(real, args...);
}

// Zeros in place of a record would pass for one without a path, and lead a search for others past them.
// SQLite sees to all else that a page tells of itself.
bool hasEmptyRecord(const uint8_t *page) {
    if (page[0] != kInner && page[0] != kLeaf) return false;
    const int child = page[0] == kInner ? 4 : 0, cells = page[3] << 8 | page[4];
    for (int at = 8 + child, end = std::min(at + 2 * cells, kPageSize - 1); at < end; at += 2) {
        const int place = (page[at] << 8 | page[at + 1]) + child;
        if (place < kPageSize && page[place] == 0) return true; // its size
    }
    return false;
}

int databaseRead(sqlite3_file *file, void *to, int size, sqlite3_int64 at) {
    const int result = forward<&sqlite3_io_methods::xRead>(file, to, size, at + kHeadSize);
    if (result == SQLITE_OK && at % kPageSize == 0 && Database::of(file)->at(at).size == 0)
        Database::of(file)->remember(to, size, at);
    const bool isPage = result == SQLITE_OK && size == kPageSize;
    return isPage && hasEmptyRecord(static_cast<const uint8_t *>(to)) ? SQLITE_CORRUPT : result;
}

int databaseWrite(sqlite3_file *file, const void *from, int size, sqlite3_int64 at) {
    const int result = forward<&sqlite3_io_methods::xWrite>(file, from, size, at + kHeadSize);
    Database::of(file)->remember(from, result == SQLITE_OK ? size : 0, at); // a part may be written
    return result;
}

int databaseTruncate(sqlite3_file *file, sqlite3_int64 size) {
    for (Database::Known &known : Database::of(file)->known)
        if (known.place >= size) known.size = 0;
    return forward<&sqlite3_io_methods::xTruncate>(file, size + kHeadSize);
}

int databaseSize(sqlite3_file *file, sqlite3_int64 *size) {
    int result = forward<&sqlite3_io_methods::xFileSize>(file, size);
    *size = std::max<sqlite3_int64>(*size - kHeadSize, 0);
    return result;
}

int databaseControl(sqlite3_file *file, int op, void *arg) {
    // These two would size the file without regard to its head.
    if (op == SQLITE_FCNTL_SIZE_HINT || op == SQLITE_FCNTL_CHUNK_SIZE) return SQLITE_NOTFOUND;
    return forward<&sqlite3_io_methods::xFileControl>(file, op, arg);
}

int noLock(sqlite3_file *, int) {
    return SQLITE_OK;
}

int nobodyLocks(sqlite3_file *, int *held) {
    *held = 0;
    return SQLITE_OK;
}

const sqlite3_io_methods kDatabaseMethods = {
    .iVersion = 1,
    .xClose = forward<&sqlite3_io_methods::xClose>,
    .xRead = databaseRead,
    .xWrite = databaseWrite,
    .xTruncate = databaseTruncate,
    .xSync = forward<&sqlite3_io_methods::xSync, int>,
    .xFileSize = databaseSize,
    .xLock = noLock,
    .xUnlock = noLock,
    .xCheckReservedLock = nobodyLocks,
    .xFileControl = databaseControl,
    .xSectorSize = forward<&sqlite3_io_methods::xSectorSize>,
    .xDeviceCharacteristics = forward<&sqlite3_io_methods::xDeviceCharacteristics>,
    .xShmMap = nullptr,
    .xShmLock = nullptr,
    .xShmBarrier = nullptr,
    .xShmUnmap = nullptr,
    .xFetch = nullptr,
    .xUnfetch = nullptr,
};

// The last bytes of a journal that names a common file, in the form that SQLite looks for: the number of the
// page that no database uses, the name, its length and sum, and the bytes that begin a journal.
std::string journalEnd(std::string_view common) {
    static constexpr char kMagic[] = "\xD9\xD5\x05\xF9\x20\xA1\x63\xD7";
    constexpr uint32_t kUnusedPage = 0x40000000 / kPageSize + 1;
    auto number = [](uint32_t value) {
        return std::string{char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
    };
    uint32_t sum = 0;
    for (char c : common)
        sum += uint32_t(c);
    return number(kUnusedPage).append(common) + number(uint32_t(common.size())) + number(sum) + kMagic;
}

// The journal: its begin is on disk, its end in memory. It must be on disk before SQLite changes the
// database, and SQLite calls for that with xSync. When the disk is full the end simply stays in memory.
class Journal {
public:
    explicit Journal(int fd, std::string name) : fd_(fd), folder_(std::move(name)) {
        written_ = std::max<off_t>(lseek(fd, 0, SEEK_END), 0);
    }
    ~Journal() { close(fd_); }

    sqlite3_int64 size() const { return written_ + sqlite3_int64(waiting_.size()); }

    int read(char *to, int count, sqlite3_int64 at) const {
        std::memset(to, 0, count);
        if (at + count > size()) return SQLITE_IOERR_SHORT_READ;
        int onDisk = int(std::clamp<sqlite3_int64>(written_ - at, 0, count));
        if (onDisk > 0 && pread(fd_, to, onDisk, at) != onDisk) return SQLITE_IOERR_READ;
        if (onDisk < count) std::memcpy(to + onDisk, &waiting_[at + onDisk - written_], count - onDisk);
        return SQLITE_OK;
    }

    int write(const char *from, int count, sqlite3_int64 at) {
        int onDisk = int(std::clamp<sqlite3_int64>(written_ - at, 0, count));
        if (onDisk > 0 && pwrite(fd_, from, onDisk, at) != onDisk) return SQLITE_IOERR_WRITE;
        if (onDisk < count) {
            size_t place = size_t(at + onDisk - written_);
            waiting_.resize(std::max(waiting_.size(), place + count - onDisk));
            std::memcpy(&waiting_[place], from + onDisk, count - onDisk);
        }
        // A full disk is tried again once there is as much more, not for each page.
        if (waiting_.size() > most_) most_ = writeWaiting() ? kMostWaiting : 2 * waiting_.size();
        return SQLITE_OK;
    }

    bool writeWaiting() {
        if (waiting_.empty()) return true;
        size_t done = 0;
        while (done < waiting_.size()) {
            ssize_t n = pwrite(fd_, &waiting_[done], waiting_.size() - done, written_ + off_t(done));
            if (n < 0 && errno == EINTR) continue;
            if (n <= 0) return false;
            done += size_t(n);
        }
        if (isShare(fd_) && fdatasync(fd_) != 0) return false;
        written_ += sqlite3_int64(done);
        waiting_ = {};
        return true;
    }

    int truncate(sqlite3_int64 size) {
        if (!common_.empty()) return SQLITE_OK;
        if (size < written_) {
            if (ftruncate(fd_, size) != 0) return SQLITE_IOERR_TRUNCATE;
            written_ = size;
            waiting_ = {};
        } else {
            waiting_.resize(size_t(size - written_));
        }
        return SQLITE_OK;
    }

    void bind(const std::string &common) {
        common_ = common;
        named_ = false;
    }

    void release() {
        common_.clear();
        truncate(0);
        sync();
    }

    int sync() {
        if (!common_.empty() && !named_) nameCommonFile();
        if (!writeWaiting()) return SQLITE_FULL;
        if (fdatasync(fd_) != 0) return SQLITE_IOERR_FSYNC;
        if (!folder_.empty()) syncFolder(folder_);
        folder_.clear();
        return SQLITE_OK;
    }

private:
    void nameCommonFile() {
        const std::string end = journalEnd(common_);
        write(end.data(), int(end.size()), (size() + 511) / 512 * 512);
        named_ = true;
    }

    static constexpr size_t kMostWaiting = 16 << 20;
    int fd_;
    sqlite3_int64 written_ = 0;  // bytes of the journal on disk
    std::string waiting_;        // those behind them
    size_t most_ = kMostWaiting; // of them
    std::string folder_;         // a name in it, while it is still to be synced
    std::string common_;         // bound to it
    bool named_ = false;         // at the journal's end
};

struct JournalFile {
    sqlite3_file head;
    Journal *journal;
    static Journal &of(sqlite3_file *file) { return *reinterpret_cast<JournalFile *>(file)->journal; }
};

int journalClose(sqlite3_file *file) {
    delete &JournalFile::of(file);
    return SQLITE_OK;
}

int journalRead(sqlite3_file *file, void *to, int count, sqlite3_int64 at) {
    return JournalFile::of(file).read(static_cast<char *>(to), count, at);
}

int journalWrite(sqlite3_file *file, const void *from, int count, sqlite3_int64 at) {
    return JournalFile::of(file).write(static_cast<const char *>(from), count, at);
}

int journalTruncate(sqlite3_file *file, sqlite3_int64 size) {
    return JournalFile::of(file).truncate(size);
}

int journalSync(sqlite3_file *file, int) {
    return JournalFile::of(file).sync();
}

int journalSize(sqlite3_file *file, sqlite3_int64 *size) {
    *size = JournalFile::of(file).size();
    return SQLITE_OK;
}

const sqlite3_io_methods kJournalMethods = {
    .iVersion = 1,
    .xClose = journalClose,
    .xRead = journalRead,
    .xWrite = journalWrite,
    .xTruncate = journalTruncate,
    .xSync = journalSync,
    .xFileSize = journalSize,
    .xLock = noLock,
    .xUnlock = noLock,
    .xCheckReservedLock = nobodyLocks,
    .xFileControl = [](sqlite3_file *, int, void *) { return SQLITE_NOTFOUND; },
    .xSectorSize = [](sqlite3_file *) { return 512; },
    .xDeviceCharacteristics = [](sqlite3_file *) { return 0; },
    .xShmMap = nullptr,
    .xShmLock = nullptr,
    .xShmBarrier = nullptr,
    .xShmUnmap = nullptr,
    .xFetch = nullptr,
    .xUnfetch = nullptr,
};

int openJournal(const char *name, sqlite3_file *file, int flags, int *outFlags) {
    const int mode = (flags & SQLITE_OPEN_READWRITE ? O_RDWR : O_RDONLY) | O_CLOEXEC | O_NOFOLLOW;
    int fd = ::open(name, mode); // with O_CREAT some folders refuse what another person has left there
    if (fd < 0 && errno == ENOENT && flags & SQLITE_OPEN_CREATE) {
        fd = ::open(name, mode | O_CREAT, 0600);
        // It holds what the database holds: the same people may read it, and take it back after a crash.
        rights::copy(std::string(name, std::strlen(name) - journalName({}).size()), fd);
    }
    if (fd < 0) return SQLITE_CANTOPEN;
    reinterpret_cast<JournalFile *>(file)->journal = new Journal(fd, name);
    file->pMethods = &kJournalMethods;
    if (outFlags) *outFlags = flags;
    return SQLITE_OK;
}

int openFile(sqlite3_vfs *, const char *name, sqlite3_file *file, int flags, int *outFlags) {
    file->pMethods = nullptr;
    if (flags & SQLITE_OPEN_MAIN_JOURNAL) return openJournal(name, file, flags, outFlags);
    if (!(flags & SQLITE_OPEN_MAIN_DB)) return plain()->xOpen(plain(), name, file, flags, outFlags);
    for (Database::Known &known : Database::of(file)->known)
        known = {};
    int result = plain()->xOpen(plain(), name, Database::of(file)->file(), flags, outFlags);
    if (result == SQLITE_OK) file->pMethods = &kDatabaseMethods;
    return result;
}

} // namespace

const char *vfsName() {
    static sqlite3_vfs vfs = [] {
        sqlite3_vfs made = *plain();
        made.zName = "solution";
        made.pNext = nullptr;
        made.szOsFile += sizeof(Database);
        made.xOpen = openFile;
        return made;
    }();
    static int registered = sqlite3_vfs_register(&vfs, 0);
    (void)registered;
    return vfs.zName;
}

std::string journalBehindLink(const std::string &path) {
    std::error_code error;
    const std::filesystem::path file = std::filesystem::canonical(path, error);
    return journalName(error ? path : file.string());
}

// Null while the database has none.
static Journal *journalOf(sqlite3 *db) {
    sqlite3_file *file = nullptr;
    sqlite3_file_control(db, "main", SQLITE_FCNTL_JOURNAL_POINTER, &file);
    return file && file->pMethods == &kJournalMethods ? &JournalFile::of(file) : nullptr;
}

bool writeJournal(sqlite3 *db) {
    Journal *journal = journalOf(db);
    return !journal || journal->writeWaiting();
}

int enlarge(sqlite3 *db, int fd, off_t from, off_t to) {
    int result = 0;
    if (!isShare(fd)) {
        do // where the file system cannot reserve room this writes into each block
            result = posix_fallocate(fd, from, to - from);
        while (result == EINTR);
        return result;
    }
    for (off_t end = to; end > from; end -= kPageSize)
        if (pwrite(fd, "", 1, end - 1) != 1) return errno;
    // Each descriptor is told once of what failed: SQLite's must not hear of it in a later COMMIT.
    sqlite3_file *file = nullptr;
    sqlite3_file_control(db, "main", SQLITE_FCNTL_FILE_POINTER, &file);
    return file->pMethods->xSync(file, SQLITE_SYNC_NORMAL) == SQLITE_OK ? 0 : ENOSPC;
}

int64_t changedPages(sqlite3 *db) {
    const Journal *journal = journalOf(db); // it has each of them as it was
    return journal ? journal->size() / kPageSize : 0;
}

bool isAsItWasLeft(sqlite3 *db) {
    sqlite3_file *file = nullptr;
    sqlite3_file_control(db, "main", SQLITE_FCNTL_FILE_POINTER, &file);
    if (!file || file->pMethods != &kDatabaseMethods) return true;
    for (const Database::Known &known : Database::of(file)->known) {
        uint8_t now[kPageSize];
        const int result =
            forward<&sqlite3_io_methods::xRead>(file, now, known.size, known.place + kHeadSize);
        if (result == SQLITE_IOERR_SHORT_READ) return false;
        if (result == SQLITE_OK && std::memcmp(now, known.bytes, size_t(known.size)) != 0) return false;
    } // other failures tell nothing
    return true;
}

std::string commonFileOf(std::string_view journal) {
    const size_t around = journalEnd({}).size();
    if (journal.size() < around || journal[0] == 0) return {};
    size_t length = 0;
    for (char c : journal.substr(journal.size() - 16, 4))
        length = length << 8 | uint8_t(c);
    if (length == 0 || length > journal.size() - around) return {};
    const std::string name(journal.substr(journal.size() - 16 - length, length));
    return journal.ends_with(journalEnd(name)) ? name : std::string();
}

void bindJournal(sqlite3 *db, const std::string &common) {
    if (Journal *journal = journalOf(db)) journal->bind(common);
}

void releaseJournal(sqlite3 *db) {
    if (Journal *journal = journalOf(db)) journal->release();
}

} // namespace engine
