#include "platform/profile/profile.h"

#include <QFile>
#include <QFileInfo>

#include <grp.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// Many systems give each user a group of the same name, with nobody else in it.
bool isOnlyOurs(gid_t group) {
    const passwd *user = getpwuid(getuid());
    if (!user || user->pw_gid != group) return false;
    const QByteArray name = user->pw_name;
    const struct group *found = getgrgid(group);
    if (!found || name != found->gr_name) return false;
    for (char **member = found->gr_mem; *member; ++member)
        if (name != *member) return false;
    return true;
}

bool isTrusted(uid_t owner) {
    struct stat program; // its owner could change that as well
    return owner == 0 || owner == getuid() ||
           (stat("/proc/self/exe", &program) == 0 && owner == program.st_uid);
}

// `above`: a folder further up, where a sticky bit keeps others from exchanging what is ours.
bool isClosed(const QString &path, bool above) {
    struct stat found;
    if (stat(QFile::encodeName(path), &found) != 0 || !isTrusted(found.st_uid)) return false;
    if (above && found.st_mode & S_ISVTX) return true;
    return !(found.st_mode & S_IWOTH) && (!(found.st_mode & S_IWGRP) || isOnlyOurs(found.st_gid));
}

bool isClosedFolder(const QString &folder) {
    QString path = QFileInfo(folder).canonicalFilePath();
    if (path.isEmpty() || !isClosed(path, false)) return false;
    while (path != "/") {
        path = QFileInfo(path).path();
        if (!isClosed(path, true)) return false;
    }
    return true;
}

} // namespace

bool isSafeToLoad(const QString &library) {
    const QFileInfo real(QFileInfo(library).canonicalFilePath()); // a link could be exchanged too
    return real.isFile() && isClosed(real.filePath(), false) && isClosedFolder(real.path()) &&
           isClosedFolder(QFileInfo(library).absolutePath());
}
