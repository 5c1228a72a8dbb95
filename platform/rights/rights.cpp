#include "platform/rights/rights.h"

#include <endian.h>
#include <fcntl.h>
#include <linux/limits.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <random>
#include <span>

namespace rights {

namespace {

constexpr const char *Name = "system.posix_acl_access";

struct AccessList {
    posix_acl_xattr_header head;
    posix_acl_xattr_entry entries[XATTR_SIZE_MAX / sizeof(posix_acl_xattr_entry) - 1];
};

// For another owner, or another group. An owner needs no entry of his own: the former one gets it. Another
// group gets what it had among all the others.
void adjust(std::span<posix_acl_xattr_entry> list, const struct stat &old, bool sameOwner, bool sameGroup) {
    posix_acl_xattr_entry none = {};
    const auto entry = [&](int whose, uid_t id = uid_t(ACL_UNDEFINED_ID)) -> posix_acl_xattr_entry & {
        for (posix_acl_xattr_entry &each : list)
            if (each.e_tag == htole16(whose) && each.e_id == htole32(id)) return each;
        return none;
    };
    auto &owner = entry(ACL_USER_OBJ), &group = entry(ACL_GROUP_OBJ), &others = entry(ACL_OTHER);
    if (!sameOwner && &entry(ACL_USER, old.st_uid) == &none) {
        auto &own = entry(ACL_USER, geteuid());
        own = {own.e_tag, owner.e_perm, htole32(old.st_uid)};
    }
    owner.e_perm |= htole16(ACL_READ | ACL_WRITE);
    if (!sameGroup) group.e_perm = others.e_perm &= group.e_perm;
}

} // namespace

void copy(const std::string &path, int file) {
    struct stat old, now;
    if (stat(path.c_str(), &old) != 0 || fstat(file, &now) != 0) return;
    // Only root can give it to another person, and others only to a group of their own.
    const bool sameOwner = now.st_uid == old.st_uid || fchown(file, old.st_uid, gid_t(-1)) == 0;
    const bool sameGroup = now.st_gid == old.st_gid || fchown(file, uid_t(-1), old.st_gid) == 0;

    AccessList list;
    const ssize_t size = getxattr(path.c_str(), Name, &list, sizeof list);
    if (size > 0) {
        adjust({list.entries, size_t(size) / sizeof *list.entries}, old, sameOwner, sameGroup);
        if (fsetxattr(file, Name, &list, size_t(size), 0) == 0) return;
    }
    mode_t mode = (old.st_mode & 0777) | 0600;
    const mode_t all = mode >> 3 & mode & 07;
    if (!sameGroup || size > 0) mode = (mode & 0700) | all << 3 | all;
    fremovexattr(file, Name); // what the folder gives to new files
    fchmod(file, mode);
}

int makeFor(const std::string &target, std::string &name) {
    const bool replaces = access(target.c_str(), F_OK) == 0;
    std::random_device random;
    int file = -1;
    do {
        for (size_t i = name.size() - 6; i < name.size(); ++i)
            name[i] = char('a' + random() % 26);
        file = open(name.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, replaces ? 0600 : 0666);
    } while (file < 0 && errno == EEXIST);
    if (file >= 0 && replaces) copy(target, file);
    return file;
}

} // namespace rights
