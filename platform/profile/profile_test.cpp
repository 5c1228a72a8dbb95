#include "platform/profile/profile.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QProcess>
#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

class ProfileTest : public testing::Test {
protected:
    void put(const QByteArray &bytes) {
        QFile file(profile.path());
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
    }
    QByteArray bytes() {
        QFile file(profile.path());
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }

    QTemporaryDir folder;
    Profile profile{folder.path() + "/new/folder/test.ini"};
    void SetUp() override { QDir().mkpath(folder.path() + "/new/folder"); }
};

TEST_F(ProfileTest, ReadsWhatOldProgramsWrote) {
    put("; Key=comment\r\n[Other]\r\ndb_ext=.no\r\n\r\n[ MANARC ]\r\n  db_Ext = \".mdb\" \r\nWin_X= 120\r\n"
        "Win_Y=-15 px\r\nEmpty=\r\nOddly\r\nCitt\xE0=\x80 "
        "100\r\nGarbage=abc\r\nHuge=99999999999999999999\r\ndb_ext=second");
    EXPECT_EQ(profile.text("ManArc", "db_ext"), ".mdb");
    EXPECT_EQ(profile.text("manarc", "EMPTY"), "");
    EXPECT_EQ(profile.text("ManArc", "Città"), "€ 100");
    EXPECT_EQ(profile.text("ManArc", "Oddly"), std::nullopt);
    EXPECT_EQ(profile.text("Other", "; Key"), std::nullopt);
    EXPECT_EQ(profile.text("None", "db_ext", "x"), "x");
    EXPECT_EQ(profile.number("ManArc", "Win_X"), 120);
    EXPECT_EQ(profile.number("ManArc", "Win_Y"), -15);
    EXPECT_EQ(profile.number("ManArc", "Garbage"), 0);
    EXPECT_EQ(profile.number("ManArc", "Huge"), INT_MAX);
    EXPECT_EQ(profile.number("ManArc", "Missing"), std::nullopt);
    EXPECT_EQ(profile.number("ManArc", "Missing", 7), 7);
    EXPECT_EQ(Profile(folder.path() + "/no.ini").text("a", "b"), std::nullopt);
}

TEST_F(ProfileTest, ReadsWhatAnyEditorWrote) {
    put("[A]\nk=Novit\xC3\xA0\n");
    EXPECT_EQ(profile.text("A", "k"), "Novità");
    EXPECT_TRUE(profile.write("A", "other", "è"));
    EXPECT_EQ(profile.text("A", "k"), "Novità");
    put("[A]\nk=Novit\xE0");
    EXPECT_EQ(profile.text("A", "k"), "Novità");
}

TEST_F(ProfileTest, WritingKeepsEverythingElse) {
    put("; mine\r\n[A]\r\nx=1\r\nstrange line\r\n\r\n[B]\r\nx=2");
    EXPECT_TRUE(profile.write("a", "X", "-1"));
    EXPECT_TRUE(profile.write("A", "new", " 5"));
    EXPECT_TRUE(profile.write("C", "z", "è"));
    EXPECT_EQ(bytes(),
              "; mine\r\n[A]\r\nX=-1\r\nstrange line\r\nnew= 5\r\n\r\n[B]\r\nx=2\n[C]\r\nz=\xE8\r\n");
}

TEST_F(ProfileTest, ValuesComeBackWhole) {
    for (QString value : {QString("\"/a b\" \"/c d\""), QString("'q'"), QString(" blanks "),
                          QString("x=[y];"), QString("/casa/Юрий/€"), QString(5000, 'x'), QString("")}) {
        EXPECT_TRUE(profile.write("S", "k", value));
        EXPECT_EQ(profile.text("S", "k"), value);
    }
    EXPECT_FALSE(profile.write("S", "k", "a\n[T]"));
    EXPECT_FALSE(profile.write("S", "k=l", "a"));
    EXPECT_EQ(profile.text("S", "k"), "");
}

TEST_F(ProfileTest, FailureLeavesTheFileAlone) {
    QDir().mkpath(profile.path()); // a folder where the file should be
    EXPECT_FALSE(profile.write("S", "k", "v"));
    EXPECT_FALSE(Profile("/proc/none/x.ini").write("S", "k", "v"));
}

// Each writes keys of its own into one file: none may be lost.
TEST_F(ProfileTest, WritingIsOneStepAcrossProcesses) {
    constexpr int processes = 4, each = 50;
    std::vector<pid_t> children;
    for (int p = 0; p < processes; ++p) {
        pid_t child = fork();
        if (child == 0) {
            bool good = true;
            for (int i = 0; i < each; ++i)
                good = profile.write("Varelo", QString::number(p * each + i), "here") && good;
            _exit(good ? 0 : 1);
        }
        children.push_back(child);
    }
    for (pid_t child : children) {
        int status = 0;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
    for (int key = 0; key < processes * each; ++key)
        EXPECT_EQ(profile.text("Varelo", QString::number(key)), "here") << key;
}

void checkProgramFolder() {
    QTemporaryDir folder;
    QString installed = folder.path() + "/installed", data = folder.path() + "/data";
    QDir().mkpath(installed + "/report");
    EXPECT_EQ(programFolder(installed, "prog", data), installed);

    for (QString name : {"/prog", "/lib.so.1", "/scf.ini", "/report/gruppi.rpt"}) {
        QFile file(installed + name);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.setPermissions(name == "/prog" ? QFile::ReadOwner | QFile::ExeOwner : QFile::ReadOwner);
    }
    QFile::setPermissions(installed, QFile::ReadOwner | QFile::ExeOwner);
    EXPECT_EQ(programFolder(installed, "prog", data), data + "/prog");
    EXPECT_TRUE(QFileInfo(data + "/prog/scf.ini").isWritable());
    EXPECT_TRUE(QFileInfo::exists(data + "/prog/report/gruppi.rpt"));
    EXPECT_FALSE(QFileInfo::exists(data + "/prog/prog"));
    EXPECT_FALSE(QFileInfo::exists(data + "/prog/lib.so.1"));
    EXPECT_EQ(QDir(data).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList("prog"));
    QFile lock(data + "/prog/.scf.ini.lock"); // as one that belongs to another user
    EXPECT_TRUE(lock.open(QIODevice::WriteOnly) && lock.setPermissions(QFile::ReadOwner));
    EXPECT_TRUE(Profile(data + "/prog/scf.ini").write("A", "k", "v"));
    QFile::remove(data + "/prog/scf.ini");
    EXPECT_EQ(programFolder(installed, "prog", data), data + "/prog");
    EXPECT_FALSE(QFileInfo::exists(data + "/prog/scf.ini"));
    QFile::setPermissions(installed, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
}

// In a process of its own, because it must not be root: root may write everywhere.
TEST(ProgramFolder, IsFilledOnceWhenTheProgramsOwnCannotBeWritten) {
    pid_t child = fork();
    if (child == 0) {
        if (getuid() != 0 || setuid(65534) == 0)
            checkProgramFolder();
        else
            ADD_FAILURE() << "still root";
        fflush(nullptr);
        _exit(testing::Test::HasFailure());
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

// As ./run makes it where people have worked in the folder that programs are built in.
TEST(ProgramFolder, BeginsWithWhatPeopleHaveEnteredBefore) {
    const QTemporaryDir folder;
    const QString project = folder.path() + "/la mia città", built = project + "/build/bin/",
                  address = "file://" + folder.path() + "/la%20mia%20citt%C3%A0/",
                  config = folder.path() + "/config/",
                  entry = folder.path() + "/data/applications/scf98.desktop";
    const auto read = [](const QString &path) {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? file.readAll() : "none";
    };
    const std::pair<QString, QByteArray> before[] = {
        {project + "/cmake/bring-data", read(SOURCE_DIR "/../../cmake/bring-data")},
        {built + "scf98", "\177ELF"},
        {built + "museo.mdb", "museo"},
        {built + "foto/brocca.jpg", "brocca"},
        {project + "/build/examples/Fatture.TB3", "fatture"},
        {config + "QtProject.conf", (address + "build/examples").toUtf8()},
        {config + "Varelo.Ini", toWindowsText(built + "Utente.upr")},
        {entry, ("TryExec=" + built + "scf98").toUtf8()}};
    for (const auto &[path, bytes] : before) {
        QFile file(path);
        ASSERT_TRUE(QDir().mkpath(QFileInfo(path).path()) && file.open(QIODevice::WriteOnly));
        file.write(bytes);
    }
    qputenv("XDG_CONFIG_HOME", config.toUtf8());
    qputenv("XDG_DATA_HOME", QFile::encodeName(folder.path() + "/data"));
    const int result = QProcess::execute("bash", {project + "/cmake/bring-data"});
    qunsetenv("XDG_CONFIG_HOME");
    qunsetenv("XDG_DATA_HOME");
    ASSERT_EQ(result, 0);

    const QString programs = project + "/programs/";
    EXPECT_EQ(read(programs + "museo.mdb"), "museo");
    EXPECT_EQ(read(programs + "foto/brocca.jpg"), "brocca");
    EXPECT_EQ(read(programs + "examples/Fatture.TB3"), "fatture");
    EXPECT_FALSE(QFileInfo::exists(programs + "scf98")) << "it is installed";
    EXPECT_EQ(read(project + "/build/former/museo.mdb"), "museo");
    EXPECT_FALSE(QFileInfo::exists(built + "museo.mdb")) << "habits would open an older copy";
    EXPECT_EQ(read(config + "QtProject.conf"), (address + "programs/examples").toUtf8());
    EXPECT_EQ(read(config + "Varelo.Ini"), toWindowsText(programs + "Utente.upr"));
    EXPECT_EQ(read(entry), ("TryExec=" + programs + "scf98").toUtf8());
}

TEST_F(ProfileTest, LibrariesThatOthersCouldExchangeAreNotSafe) {
    const QString library = folder.path() + "/new/folder/Utili.TBX", link = folder.path() + "/Utili.TBX";
    put("");
    ASSERT_TRUE(QFile::copy(profile.path(), library) && QFile::link(library, link));
    const struct {
        const char *what, *path;
        mode_t mode;
        bool safe;
    } cases[] = {{"the file", "/new/folder/Utili.TBX", 0666, false},
                 {"its folder", "/new/folder", 0777, false},
                 {"its folder, where nobody can remove others' files", "/new/folder", 01777, false},
                 {"a folder above", "/new", 0777, false},
                 {"a folder above, of that kind", "/new", 01777, true}};
    EXPECT_TRUE(isSafeToLoad(library) && isSafeToLoad(link));
    for (const auto &each : cases) {
        const QByteArray path = QFile::encodeName(folder.path() + each.path);
        struct stat before;
        ASSERT_EQ(stat(path, &before), 0);
        ASSERT_EQ(chmod(path, each.mode), 0);
        EXPECT_EQ(isSafeToLoad(library), each.safe) << each.what;
        EXPECT_EQ(isSafeToLoad(link), each.safe) << each.what;
        chmod(path, before.st_mode);
    }
    EXPECT_FALSE(isSafeToLoad(folder.path() + "/missing"));
}

} // namespace
