#include "platform/rights/rights.h"

#include <gtest/gtest.h>

#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

namespace {

constexpr const char *OfFile = "system.posix_acl_access", *OfFolder = "system.posix_acl_default";

// Mode, group and access list.
std::string rightsOf(const std::string &path) {
    struct stat info = {};
    EXPECT_EQ(stat(path.c_str(), &info), 0);
    std::string list(200, '\0');
    list.resize(size_t(std::max<ssize_t>(0, getxattr(path.c_str(), OfFile, list.data(), list.size()))));
    return std::to_string(info.st_mode) + ' ' + std::to_string(info.st_gid) + ' ' + list;
}

// One more person may write. File systems without such lists have no more to show than the mode.
void addPerson(const std::string &path, const char *kind) {
    std::string list("\2\0\0\0", 4);
    for (const auto &[whom, may] : {std::pair(1, 6), {2, 6}, {4, 4}, {16, 6}, {32, 0}})
        list += std::string{char(whom), 0, char(may), 0} + std::string(4, whom == 2 ? '\1' : '\xFF');
    EXPECT_TRUE(setxattr(path.c_str(), kind, list.data(), list.size(), 0) == 0 || errno == ENOTSUP);
}

TEST(Rights, AFileHasThoseOfTheOneItReplacesAndANewOneThoseThatItsFolderGives) {
    std::string folder = std::filesystem::temp_directory_path() / "rights-XXXXXX";
    ASSERT_TRUE(mkdtemp(folder.data()));
    const std::string old = folder + "/old";
    const auto madeFor = [&](const std::string &target) {
        std::string name = folder + "/XXXXXX";
        close(rights::makeFor(target, name));
        return rightsOf(name);
    };
    const mode_t before = umask(027);
    for (const bool hasList : {false, true}) {
        if (hasList) addPerson(folder, OfFolder);
        std::ofstream(old).flush();
        EXPECT_EQ(madeFor(folder + "/none"), rightsOf(old));
        for (const mode_t mode : {0600, 0664}) {
            chmod(old.c_str(), mode);
            EXPECT_EQ(madeFor(old), rightsOf(old)) << mode;
        }
        if (hasList) removexattr(old.c_str(), OfFile);
        EXPECT_EQ(madeFor(old), rightsOf(old)) << "the folder's list is not for it";
        addPerson(old, OfFile);
        EXPECT_EQ(madeFor(old), rightsOf(old));
        unlink(old.c_str());
    }
    umask(before);
    std::filesystem::remove_all(folder);
}

} // namespace
