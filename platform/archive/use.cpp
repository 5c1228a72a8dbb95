#include "platform/archive/use.h"

#include "platform/archive/connection.h"

#include <QFile>

#include <cerrno>
#include <cstdarg>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace archive {

// One for each file, however often this program has it open: closing any descriptor of a file takes away the
// locks that SQLite has on it.
class FileUse {
public:
    FileUse(const struct stat &status, int descriptor)
        : device(status.st_dev), inode(status.st_ino), descriptor(descriptor) {}
    ~FileUse() { close(); }
    FileUse(const FileUse &) = delete;
    FileUse &operator=(const FileUse &) = delete;

    void close() { ::close(std::exchange(descriptor, -1)); }

    // False when another program has a lock that does not allow this one. A file system without locks allows
    // everything.
    bool lock(short type) {
        struct flock mark = {};
        mark.l_type = type;
        mark.l_whence = SEEK_SET;
        mark.l_start = off_t(1) << 40; // far from the content and from SQLite's own locks
        mark.l_len = 1;
        if (fcntlOnShares(descriptor, F_OFD_SETLK, &mark) == 0) return true;
        if (errno == EAGAIN || errno == EACCES) return false;
        // A file that cannot be written takes no lock of that kind, but tells of others.
        return errno != EBADF || ::fcntl(descriptor, F_OFD_GETLK, &mark) != 0 || mark.l_type == F_UNLCK;
    }

    const dev_t device;
    const ino_t inode;
    int descriptor; // -1: closed, as the file is being replaced
    int alone = 0;  // how many want it for themselves
};

static std::shared_ptr<FileUse> find(const QString &path, bool *isNew) {
    static std::vector<std::weak_ptr<FileUse>> uses;
    std::erase_if(uses, [](const auto &use) { return use.expired(); });
    const QByteArray name = QFile::encodeName(path);
    struct stat status = {};
    if (::stat(name, &status) != 0 || !S_ISREG(status.st_mode)) return nullptr;
    for (const auto &known : uses)
        if (auto use = known.lock();
            use && use->descriptor >= 0 && use->device == status.st_dev && use->inode == status.st_ino)
            return use;
    int descriptor = ::open(name, O_RDWR | O_CLOEXEC);
    if (descriptor < 0) descriptor = ::open(name, O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) return nullptr;
    const auto made = std::make_shared<FileUse>(status, descriptor);
    uses.push_back(made);
    *isNew = true;
    return made;
}

std::shared_ptr<FileUse> useOf(const QString &path) {
    bool isNew = false;
    auto use = find(path, &isNew);
    if (isNew && !use->lock(F_RDLCK)) throw sqliteError(SQLITE_BUSY, {});
    return use;
}

void letGo(const QString &path) {
    bool isNew = false;
    if (const auto use = find(path, &isNew)) use->close();
}

int fcntlOnShares(int file, int command, ...) {
    va_list rest;
    va_start(rest, command);
    void *argument = va_arg(rest, void *); // as fcntl() itself reads it, whatever it is
    va_end(rest);
    const int result = ::fcntl(file, command, argument);
    if (result != -1 || errno != EACCES) return result;
    struct flock lock = *static_cast<struct flock *>(argument);
    if (lock.l_type != F_WRLCK) return result;
    const auto set = [&](short type) {
        lock.l_type = type;
        return ::fcntl(file, command, &lock);
    };
    set(F_UNLCK);
    if (set(F_WRLCK) == 0) return 0;
    const int error = errno;
    set(F_RDLCK);
    errno = error;
    return -1;
}

SoleUse::SoleUse(const QString &path) {
    bool isNew = false;
    use_ = find(path, &isNew);
    if (!use_) return;
    if (use_->alone == 0 && !use_->lock(F_WRLCK)) throw sqliteError(SQLITE_BUSY, {});
    ++use_->alone;
}

bool SoleUse::change(const std::function<bool()> &work) const {
    if (work()) return true;
    if (use_) use_->close();
    return work();
}

SoleUse::~SoleUse() {
    if (use_ && --use_->alone == 0) use_->lock(F_RDLCK);
}

} // namespace archive
