#include "runtime/documents/replacingfile.h"

#include "runtime/documents/test_document.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sys/stat.h>

namespace documents {
namespace {
namespace fs = std::filesystem;

struct Replacing : testing::Test {
    std::string at(const char *name) const { return folder.filePath(name).toStdString(); }
    static void write(const std::string &path, const std::string &text) { std::ofstream(path) << text; }
    static std::string read(const std::string &path) {
        std::ifstream file(path);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    size_t files() const { return size_t(std::distance(fs::directory_iterator(at("")), {})); }

    QTemporaryDir folder;
};

TEST_F(Replacing, TheTargetChangesWithTheCommitOnly) {
    write(at("a.txt"), "old");
    chmod(at("a.txt").c_str(), 0640);
    fs::create_symlink("a.txt", at("link"));
    {
        ReplacingFile file(at("a.txt"));
        ASSERT_FALSE(file.begin());
        write(file.path(), "half");
    }
    EXPECT_EQ(read(at("a.txt")), "old");
    ReplacingFile file(at("link"));
    ASSERT_FALSE(file.begin());
    write(file.path(), "new");
    EXPECT_EQ(read(at("a.txt")), "old");
    ASSERT_FALSE(file.commit());
    EXPECT_EQ(read(at("a.txt")), "new");
    EXPECT_TRUE(fs::is_symlink(at("link")));
    EXPECT_EQ(int(fs::status(at("a.txt")).permissions()), 0640);
    EXPECT_EQ(files(), 2u);

    ReplacingFile fresh(at("b.txt"));
    ASSERT_FALSE(fresh.begin());
    ASSERT_FALSE(fresh.commit());
    EXPECT_EQ(files(), 3u);
}

TEST_F(Replacing, OpenSolutionsFoldersAndDevicesStay) {
    TestDocument open;
    fs::create_hard_link(open.path(), at("other name"));
    EXPECT_EQ(ReplacingFile(open.path()).begin().code, 800);
    EXPECT_EQ(ReplacingFile(at("other name")).begin().code, 800);
    EXPECT_EQ(openDocumentOf(at("other name")), open.document);

    ReplacingFile late(at("late")); // opened under the new file's hands
    ASSERT_FALSE(late.begin());
    fs::create_hard_link(open.path(), at("late"));
    EXPECT_EQ(late.commit().code, 800);

    EXPECT_EQ(ReplacingFile(at("")).begin().code, 4003);
    EXPECT_EQ(ReplacingFile("/dev/null").begin().code, 4003);
    EXPECT_EQ(ReplacingFile(at("none/file")).begin().code, 4004);
}

// What a killed program had not finished must not get into the new solution.
TEST_F(Replacing, TakesNoJournalOver) {
    {
        closeDocument(*createDocument(at("a.TB3")).valueOr(nullptr));
    }
    write(at("a.TB3-journal"), "left");
    ReplacingFile file(at("a.TB3"));
    ASSERT_FALSE(file.begin());
    {
        closeDocument(*createDocument(file.path()).valueOr(nullptr));
    }
    ASSERT_FALSE(file.commit());
    EXPECT_EQ(files(), 1u);
    Document *made = openDocument(at("a.TB3")).valueOr(nullptr);
    ASSERT_TRUE(made);
    closeDocument(*made);
}

} // namespace
} // namespace documents
