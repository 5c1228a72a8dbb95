#include "platform/engine/file.h"
#include "platform/engine/head.h"
#include "platform/rights/rights.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <utility>

namespace engine {

namespace {

constexpr char kSignature[] = {'H', 'B', 'A', 'M'};
constexpr char kFormat = 1;

struct Descriptor {
    int fd;
    ~Descriptor() { shut(); }
    void shut() {
        if (fd >= 0) close(std::exchange(fd, -1));
    }
};

// It holds a random number of its own. Empty when there is none.
Bytes beginOfJournal(const std::string &journal) {
    Descriptor file{::open(journal.c_str(), O_RDONLY | O_CLOEXEC)};
    Bytes begin(Head::kJournalBegin, '\0');
    return file.fd >= 0 && pread(file.fd, begin.data(), begin.size(), 0) > 0 ? begin : Bytes();
}

// For a file that is not ours to open: kOpenElsewhere while somebody holds it.
Error tryLock(int fd, short type, const std::string &path) {
    const Error error = lockFile(fd, type, path);
    lockFile(fd, F_UNLCK, path);
    return error;
}

} // namespace

// The lock belongs to the descriptor: others of the file in this program do not lose it. In the network it
// may keep everybody else from the bytes that it covers, so that is one far behind the content.
Error lockFile(int fd, short type, const std::string &path) {
    struct flock lock = {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    lock.l_start = off_t(1) << 40;
    lock.l_len = 1;
    if (fcntl(fd, F_OFD_SETLK, &lock) == 0) return kOk;
    // A descriptor that cannot write takes no lock for that, but tells of others'.
    if (errno == EBADF && fcntl(fd, F_OFD_GETLK, &lock) == 0 && lock.l_type == F_UNLCK) return kOk;
    return fileError(errno == EACCES || errno == EBADF ? EWOULDBLOCK : errno, path);
}

Head::Head(const std::string &version) {
    bytes[Head::kFormat] = engine::kFormat;
    std::memcpy(&bytes[Head::kSignature], engine::kSignature, sizeof engine::kSignature);
    Bytes text = element(version);
    std::memcpy(&bytes[kVersion], text.data(), text.size());
}

Error Head::read(int fd) {
    if (pread(fd, bytes.data(), bytes.size(), 0) != ssize_t(bytes.size())) return kNotOurs;
    bool ours = bytes[0] == 0 && bytes[1] == 0 && bytes[Head::kFormat] == engine::kFormat &&
                std::memcmp(&bytes[Head::kSignature], engine::kSignature, sizeof engine::kSignature) == 0;
    return ours ? kOk : kNotOurs;
}

Error Head::write(int fd) const {
    ssize_t done = pwrite(fd, bytes.data(), bytes.size(), 0);
    return done == ssize_t(bytes.size()) && fdatasync(fd) == 0 ? kOk
                                                               : fileError(done < 0 ? errno : ENOSPC, "head");
}

Bytes Head::foreignJournal() const {
    return {&bytes[kForeignJournal], kJournalBegin};
}

void Head::setForeignJournal(const Bytes &begin) {
    std::copy_n(begin.begin(), kJournalBegin, &bytes[kForeignJournal]);
}

std::string Head::version() const {
    return {&bytes[kVersion + 1], size_t(uint8_t(bytes[kVersion]))};
}

Error create(const std::string &path, const std::string &version, Cursor &root) {
    { // not open any more when it is replaced: shares of Windows would remove it and refuse the new one
        const int flags = access(path.c_str(), W_OK) == 0 ? O_RDWR : O_RDONLY;
        const Descriptor old{::open(path.c_str(), flags | O_CLOEXEC)};
        if (old.fd >= 0) {
            if (Error error = tryLock(old.fd, F_WRLCK, path)) return error;
        }
    }
    {
        // A file of that name stays until the new one is whole.
        std::string beside = path + ".new-XXXXXX";
        Descriptor fresh{rights::makeFor(path, beside)};
        if (fresh.fd < 0) return fileError(errno, path);
        Error error = Head(version).write(fresh.fd);
        fresh.shut(); // folders that VirtualBox shares rename and remove nothing that is open
        if (!error) error = File().open(beside, false, true);
        if (!error) error = replaceFile(beside, path);
        if (error) {
            removeFile(beside);
            return error;
        }
    }
    return open(path, false, root);
}

Error open(const std::string &path, bool readOnly, Cursor &root) {
    auto file = std::make_shared<File>();
    if (Error error = file->open(path, readOnly, false)) return error;
    root = Cursor(std::move(file));
    return kOk;
}

Error createTemporary(const std::string &folder, Cursor &root) {
    std::string path = folder + "/solution-XXXXXX";
    const Descriptor fresh{
        mkostemp(path.data(), O_CLOEXEC)}; // never there for others, also not while it is made
    if (fresh.fd < 0) return fileError(errno, path);
    Error error = Head(std::string()).write(fresh.fd);
    if (!error) error = File().open(path, false, true);
    if (!error) error = open(path, false, root);
    if (!error) return root.file()->makeTemporary();
    removeFile(path);
    return error;
}

Error check(const std::string &path, std::string *version) {
    Descriptor file{::open(path.c_str(), O_RDONLY | O_CLOEXEC)};
    if (file.fd < 0) return fileError(errno, path);
    Head head;
    if (Error error = head.read(file.fd)) return fail(error, path + ": not a solution file");
    if (version) *version = head.version();
    return tryLock(file.fd, F_RDLCK, path);
}

// What crashed while it wrote the file that lay there before must not be played into this one. Some folders
// let nobody remove another person's journal: who may write it empties it.
Error dropForeignJournal(const Head &head, const std::string &journal) {
    const Bytes begin = beginOfJournal(journal);
    if (begin.empty() || head.foreignJournal() != begin || unlink(journal.c_str()) == 0) return kOk;
    return truncate(journal.c_str(), 0) == 0 ? kOk : fileError(errno, journal);
}

Error replaceFile(const std::string &from, const std::string &to) {
    const std::string journal = journalBehindLink(to);
    const Bytes begin = beginOfJournal(journal);
    const Error old = check(to);
    if (old == kOpenElsewhere) return old;
    Descriptor file{::open(from.c_str(), O_RDWR | O_CLOEXEC)};
    Head head;
    const bool isSolution = file.fd >= 0 && head.read(file.fd) == kOk;
    if (isSolution && !begin.empty()) {
        head.setForeignJournal(begin);
        if (Error error = head.write(file.fd)) return error;
    }
    file.shut();
    // Shares of Windows remove a file that somebody reads, and refuse its name until he has closed it.
    for (int tenths = 0; std::rename(from.c_str(), to.c_str()) != 0; ++tenths) {
        if (errno != EACCES || old == kMissing || tenths == 100) return fileError(errno, to);
        usleep(100'000);
    }
    if (isSolution || old == kOk) unlink(journal.c_str());
    syncFolder(to); // its name outlives a power cut
    return kOk;
}

Error removeFile(const std::string &path) {
    if (unlink(path.c_str()) != 0) return fileError(errno, path);
    unlink(journalName(path).c_str());
    return kOk;
}

Error readHosting(const std::string &path, Bytes &record) {
    Descriptor file{::open(path.c_str(), O_RDONLY | O_CLOEXEC)};
    if (file.fd < 0) return fileError(errno, path);
    Head head;
    if (Error error = head.read(file.fd)) return fail(error, path + ": not a solution file");
    record.assign(&head.bytes[Head::kHosting], kHostingSize);
    return kOk;
}

Error writeHosting(const Cursor &cursor, std::string_view record) {
    if (!cursor.isOpen() || cursor.readOnly()) return fail(kWriteProtected, cursor.path());
    Bytes bytes(record.substr(0, kHostingSize));
    bytes.resize(kHostingSize);
    ssize_t done = pwrite(cursor.file()->fd(), bytes.data(), bytes.size(), Head::kHosting);
    return done == ssize_t(bytes.size()) ? kOk : fileError(done < 0 ? errno : ENOSPC, cursor.path());
}

} // namespace engine
