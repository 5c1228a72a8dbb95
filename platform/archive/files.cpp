#include "platform/archive/connection.h"
#include "platform/archive/newfile.h"
#include "platform/rights/rights.h"

#include <QDateTime>
#include <QDirIterator>
#include <QFile>
#include <QFileInfo>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace archive {
namespace {

bool flush(const QString &path) {
    const int file = ::open(QFile::encodeName(path), O_RDONLY);
    const bool done = file >= 0 && ::fsync(file) == 0;
    if (file >= 0) ::close(file);
    return done;
}

// A change cut off in the old file would be undone in the new one. It is undone in the old one first.
void settle(const QString &path) {
    const QString journal = path + "-journal";
    if (!QFile::exists(journal)) return;
    try {
        Connection(path, false);
    } catch (const Error &) {
    }
    QFile::remove(journal);
}

std::unique_ptr<Connection> openSource(const QString &path) {
    try {
        return std::make_unique<Connection>(path, false);
    } catch (const Error &error) {
        if (error.kind != Error::ReadOnly) throw;
        return std::make_unique<Connection>(path, true); // a copy on a disc
    }
}

bool backUp(sqlite3 *source, sqlite3 *target, const Progress &progress) {
    constexpr int pagesAtOnce = 1024;
    sqlite3_backup *backup = sqlite3_backup_init(target, "main", source, "main");
    if (!backup) throw sqliteError(sqlite3_errcode(target), QString::fromUtf8(sqlite3_errmsg(target)));
    int result = SQLITE_OK;
    bool goOn = true;
    while (goOn && result == SQLITE_OK) {
        result = sqlite3_backup_step(backup, pagesAtOnce);
        const int pages = std::max(1, sqlite3_backup_pagecount(backup));
        if (progress) goOn = progress(100 - int(100LL * sqlite3_backup_remaining(backup) / pages));
    }
    sqlite3_backup_finish(backup);
    if (goOn && result != SQLITE_DONE) throw sqliteError(result, QString::fromUtf8(sqlite3_errmsg(target)));
    return goOn;
}

// Windows shares show a removed file until nobody reads it, but count no name of it.
bool isThere(const QString &path) {
    struct stat info;
    return ::stat(QFile::encodeName(path), &info) == 0 && info.st_nlink > 0;
}

bool rename(const QString &from, const QString &to) {
    return ::rename(QFile::encodeName(from), QFile::encodeName(to)) == 0;
}

// In one step, while the lock still keeps others from the old file: whoever opened it before it is gone would
// write for nobody. Shares in the network cannot.
bool exchange(const QString &a, const QString &b) {
    return ::renameat2(AT_FDCWD, QFile::encodeName(a), AT_FDCWD, QFile::encodeName(b), RENAME_EXCHANGE) == 0;
}

// The name of a file that is gone is refused as long as another program reads that one.
void renameInTime(const QString &from, const QString &to) {
    for (int seconds = 0; isThere(to) || !rename(from, to); ++seconds) {
        if (seconds == 10)
            fail(Error::InUse, "Un altro programma sta ancora usando il vecchio file " + to +
                                   ": il nuovo e' conservato in " + from);
        ::sleep(1);
    }
}

// An hour is far longer than any copy that may still be under way on another machine.
void removeLeftovers(const QString &folder) {
    const QDateTime old = QDateTime::currentDateTime().addSecs(-3600);
    QDirIterator files(folder, {"*.nuovo-??????", "*.nuovo-*-journal"}, QDir::Files);
    while (files.hasNext()) {
        files.next();
        if (files.fileInfo().lastModified() < old) QFile::remove(files.filePath());
    }
}

} // namespace

NewFile::NewFile(const QString &target) : target_(target), alone_(target) {
    // A link stays, and what it leads to is replaced.
    if (const QFileInfo old(target); old.isSymLink() && old.exists()) target_ = old.canonicalFilePath();
    const std::string old = QFile::encodeName(target_).toStdString();
    if (::access(old.c_str(), W_OK) != 0 && errno == EACCES && QFileInfo(target_).ownerId() != ::geteuid())
        throw sqliteError(SQLITE_READONLY, {});
    removeLeftovers(QFileInfo(target_).path());
    std::string name = old + ".nuovo-XXXXXX";
    const int file = rights::makeFor(old, name);
    if (file < 0) fail(Error::ReadOnly, "Impossibile scrivere nella cartella di " + target);
    ::close(file);
    path_ = QFile::decodeName(name.c_str());
}

NewFile::~NewFile() {
    if (path_.isEmpty()) return;
    QFile::remove(path_);
    QFile::remove(path_ + "-journal");
}

void NewFile::replaceTarget() {
    letGo(target_);
    if (!rename(path_, target_)) {
        const QFileInfo old(target_);
        if (isThere(target_)) fail(Error::ReadOnly, "Impossibile sostituire " + target_);
        // This one is all there is now: it takes a name that nobody clears.
        QString kept = old.path() + '/' + path_.section('.', -1) + ' ' + old.fileName();
        if (!rename(path_, kept)) kept = path_;
        path_.clear();
        renameInTime(kept, target_);
    }
    path_.clear();
}

void NewFile::commit() {
    if (!flush(path_)) fail(Error::General, "Impossibile completare la scrittura di " + target_);
    settle(target_);
    // ~NewFile removes the old file then, under this one's former name.
    if (!QFileInfo(target_).isFile() || !exchange(path_, target_)) replaceTarget();
    flush(QFileInfo(target_).absolutePath()); // not every file system can; the file is in place all the same
}

bool copy(const QString &source, const QString &target, const Progress &progress) {
    const auto from = openSource(source);
    NewFile file(target);
    sqlite3 *to = nullptr;
    int result = sqlite3_open_v2(QFileInfo(file.path()).absoluteFilePath().toUtf8(), &to,
                                 SQLITE_OPEN_READWRITE, nullptr);
    std::unique_ptr<sqlite3, int (*)(sqlite3 *)> closing(to, sqlite3_close);
    if (result == SQLITE_OK) result = sqlite3_exec(to, "PRAGMA synchronous = OFF", nullptr, nullptr, nullptr);
    if (result != SQLITE_OK) throw sqliteError(result, QString::fromUtf8(sqlite3_errmsg(to)));
    if (!backUp(from->handle(), to, progress)) return false;
    from->close();
    closing.reset();
    file.commit();
    return true;
}

void compact(const QString &source, const QString &target) {
    const auto from = openSource(source);
    NewFile file(target);
    Statement(*from, "VACUUM INTO ?", {file.path()}).step();
    from->close();
    {
        Connection made(file.path(), true);
        Statement check(made, "PRAGMA integrity_check(1)");
        if (!check.step() || check.value(0) != "ok") fail(Error::Damaged, "L'archivio e' danneggiato");
    }
    file.commit();
}

} // namespace archive
