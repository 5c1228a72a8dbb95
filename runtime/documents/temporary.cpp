// Every open document has a temporary file. They lie in a folder that only this running program uses.
#include "runtime/documents/document_data.h"

#include <QDateTime>
#include <QDir>
#include <QFileInfo>
#include <QLockFile>
#include <QTemporaryDir>

#include <unistd.h>

namespace documents {
namespace {

const QString Prefix = QStringLiteral("TBPRO40R-"), LockName = QStringLiteral("/in-uso");

// A folder of a program that was killed: nobody holds its lock.
void removeLeftovers(const QString &parent) {
    for (const QFileInfo &found :
         QDir(parent).entryInfoList({Prefix + "*"}, QDir::Dirs | QDir::NoDotAndDotDot)) {
        const bool justMade =
            found.lastModified().secsTo(QDateTime::currentDateTime()) < 60; // its lock may be to come
        if (justMade || found.isSymLink() || found.ownerId() != getuid()) continue;
        QLockFile lock(found.filePath() + LockName);
        lock.setStaleLockTime(0); // only a program that has ended leaves a stale one
        if (!lock.tryLock()) continue;
        lock.unlock(); // before its file goes
        QDir(found.filePath()).removeRecursively();
    }
}

struct PrivateFolder {
    explicit PrivateFolder(const QString &parent)
        : folder(parent + "/" + Prefix + "XXXXXX"), lock(folder.path() + LockName) {
        lock.setStaleLockTime(0);
        if (folder.isValid() && lock.tryLock()) removeLeftovers(parent);
    }
    bool isGood() const { return folder.isValid() && QFileInfo::exists(folder.path()); }

    QTemporaryDir folder;
    QLockFile lock; // goes first
};

std::string temporaryFolder() {
    static std::unique_ptr<PrivateFolder> folder;
    if (folder && folder->isGood()) return folder->folder.path().toStdString();
    const QString wanted = QString::fromStdString(documentSettings().temporaryFolder);
    if (!wanted.isEmpty()) folder = std::make_unique<PrivateFolder>(wanted);
    if (!folder || !folder->isGood()) folder = std::make_unique<PrivateFolder>(QDir::tempPath());
    return folder->isGood() ? folder->folder.path().toStdString() : std::string();
}

} // namespace

Failure createTemporary(DocumentData &data) {
    static int count = 0;
    const std::string folder = temporaryFolder();
    if (folder.empty()) return {801, {}, titleOf(data.path)};
    data.temporaryPath = folder + "/" + std::to_string(getpid()) + "-" + std::to_string(++count) + ".TMP";
    return DBCreateFile(data.temporary, data.temporaryPath, ProgramVersion)
               ? Failure()
               : engineFailure(titleOf(data.path));
}

void removeTemporary(DocumentData &data) {
    data.temporary = FileSlot();
    if (!data.temporaryPath.empty()) engine::removeFile(data.temporaryPath);
}

} // namespace documents
