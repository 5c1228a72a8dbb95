#include "platform/archive/archive.h"

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QRandomGenerator>
#include <QTemporaryDir>

#include <cstdarg>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace archive;

// ---- What the system does on a Windows share

static bool isShare = false;
static std::string backedUp;  // a file that another program reads
static int backupSeconds = 0; // how long

static bool isOpen(const std::string &path) {
    for (const auto &open : std::filesystem::directory_iterator("/proc/self/fd"))
        if (std::error_code none; read_symlink(open, none).string().starts_with(path)) return true;
    return path == backedUp && backupSeconds > 0;
}

// A file that is open is removed and not replaced, its name refused until it is closed. Some shares rename
// none that is open, either.
int rename(const char *from, const char *to) noexcept {
    if (!isShare || !(isOpen(from) || isOpen(to))) return ::renameat(AT_FDCWD, from, AT_FDCWD, to);
    ::unlink(to);
    errno = EACCES;
    return -1;
}

// Some folders cannot be synced.
int fdatasync(int file) {
    struct stat info;
    if (::fstat(file, &info) == 0 && !S_ISDIR(info.st_mode)) return ::fsync(file);
    errno = EINVAL;
    return -1;
}

// Shares cannot do that. Elsewhere nobody may open the old file meanwhile.
static bool wasKept = false;
int renameat2(int, const char *from, int, const char *to, unsigned how) noexcept {
    errno = EINVAL;
    if (isShare) return -1;
    const int other = ::open(to, O_RDONLY);
    struct flock lock = {.l_type = F_RDLCK, .l_whence = SEEK_SET, .l_start = 0, .l_len = 0, .l_pid = 0};
    wasKept = ::fcntl(other, F_OFD_SETLK, &lock) != 0;
    ::close(other);
    return int(::syscall(SYS_renameat2, AT_FDCWD, from, AT_FDCWD, to, how));
}

unsigned sleep(unsigned) {
    --backupSeconds;
    return 0;
}

// No lock for reading turns into one for writing. Locks of either kind meet those of the other.
int fcntl(int file, int command, ...) {
    va_list rest;
    va_start(rest, command);
    void *argument = va_arg(rest, void *);
    va_end(rest);
    static const auto real = reinterpret_cast<int (*)(int, int, ...)>(::dlsym(RTLD_NEXT, "fcntl"));
    if (isShare && (command == F_SETLK || command == F_OFD_SETLK)) {
        struct flock own = *static_cast<struct flock *>(argument);
        own.l_pid = 0; // as F_OFD_GETLK wants it
        if (own.l_type == F_WRLCK && real(file, command == F_SETLK ? F_OFD_GETLK : F_GETLK, &own) == 0 &&
            own.l_type == F_RDLCK) {
            errno = EACCES;
            return -1;
        }
    }
    return real(file, command, argument);
}
int fcntl64(int, int, ...) __attribute__((alias("fcntl"))); // the name that SQLite uses

namespace {

constexpr int items = 4000, pageSize = 4096;

void plain(const QString &path, const QByteArray &sql) {
    sqlite3 *file = nullptr;
    ASSERT_EQ(sqlite3_open(path.toUtf8(), &file), SQLITE_OK);
    char *message = nullptr;
    EXPECT_EQ(sqlite3_exec(file, sql, nullptr, nullptr, &message), SQLITE_OK) << message;
    sqlite3_close(file);
}

const char *tables = R"(
CREATE TABLE MAIN (ID INTEGER PRIMARY KEY AUTOINCREMENT, RacID INTEGER, Titolo TEXT COLLATE NOCASE, Note TEXT, Valore REAL);
CREATE UNIQUE INDEX MAIN_2 ON MAIN (RacID);
CREATE TABLE LIB (ID INTEGER PRIMARY KEY, SottoTitolo TEXT);
CREATE TABLE RIV (ID INTEGER PRIMARY KEY, Numero INTEGER);
CREATE TABLE CFG (dsc TEXT PRIMARY KEY, nVal REAL, sVal TEXT);
CREATE VIEW Q_LIB AS SELECT MAIN.ID AS "MAIN.ID", RacID, Titolo, Note, LIB.ID AS "LIB.ID", SottoTitolo
  FROM MAIN JOIN LIB ON LIB.ID = MAIN.RacID;
INSERT INTO CFG VALUES ('DB_VERSION', 1, NULL);
)";

// Every tenth note is longer than a page.
const char *content = R"(
INSERT INTO MAIN WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 4000)
  SELECT i, i, 'Titolo ' || i, substr(hex(zeroblob(5000)), 1, CASE WHEN i % 10 THEN i % 90 ELSE 9000 END) || i, i / 4.0 FROM n;
INSERT INTO LIB SELECT ID, 'Perché ' || ID FROM MAIN;
INSERT INTO CFG VALUES ('PWD', 0, 'segreto');
)";

class FilesTest : public testing::Test {
protected:
    void SetUp() override {
        source = folder.filePath("origine.mdb");
        model = folder.filePath("modello.mdb");
        target = folder.filePath("copia.mdb");
        plain(model, tables);
        plain(source, QByteArray(tables) + content);
    }

    int count(const QString &path, const QString &table = "Q_LIB") {
        return Database::open(path)->value("SELECT count(*) FROM " + table).toInt();
    }
    QByteArray bytes(const QString &path) {
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::ReadOnly));
        return file.readAll();
    }
    void write(const QString &path, const QByteArray &bytes) {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        ASSERT_EQ(file.write(bytes), bytes.size());
    }
    qsizetype files() { return QDir(folder.path()).entryList(QDir::Files | QDir::Hidden).size(); }

    QTemporaryDir folder;
    QString source, model, target;
};

TEST_F(FilesTest, CopiesWholeOrNotAtAll) {
    plain(target, "CREATE TABLE vecchio (a)");
    const QByteArray old = bytes(target);
    const qsizetype before = files();
    EXPECT_FALSE(copy(source, target, [](int) { return false; }));
    EXPECT_EQ(bytes(target), old);
    write(folder.filePath("altro"), QByteArray(9000, 'x'));
    EXPECT_THROW(copy(folder.filePath("altro"), target), Error);
    EXPECT_THROW(copy(source, folder.filePath("manca/copia.mdb")), Error);
    EXPECT_EQ(bytes(target), old);

    const DatabasePtr open = Database::open(source);
    const RecordsetPtr reading = open->dynaset("SELECT * FROM Q_LIB");
    int last = 0;
    EXPECT_TRUE(copy(source, target, [&](int percent) { return last = percent, true; }));
    EXPECT_EQ(last, 100);
    EXPECT_EQ(count(target), items);
    EXPECT_EQ(files(), before + 1);
}

TEST_F(FilesTest, ALinkStaysAndItsFileIsReplaced) {
    QDir().mkdir(folder.filePath("altrove"));
    const QString real = folder.filePath("altrove/vera.mdb");
    ASSERT_TRUE(QFile::copy(model, real));
    ASSERT_TRUE(QFile::link(real, target));
    copy(source, target);
    EXPECT_TRUE(QFileInfo(target).isSymLink());
    EXPECT_EQ(count(real), items);
}

TEST_F(FilesTest, AReplacedArchiveKeepsItsRights) {
    const auto own = QFile::ReadOwner | QFile::WriteOwner, group = QFile::ReadGroup | QFile::WriteGroup;
    copy(source, target);
    for (const auto rights : {own, own | group}) {
        QFile::setPermissions(target, rights);
        const auto before = QFile::permissions(target);
        copy(source, target);
        EXPECT_EQ(QFile::permissions(target), before);
        compact(model, target);
        EXPECT_EQ(QFile::permissions(target), before);
        recover(source, model, target);
        EXPECT_EQ(QFile::permissions(target), before);
    }
}

TEST_F(FilesTest, ACopyClearsWhatCutOffOnesLeft) {
    for (const QString name :
         {"a.mdb.nuovo-a1B2c3", "a.mdb.nuovo-a1B2c3-journal", "a.mdb.nuovo-fresco", "a.mdb.nuovo-anno"}) {
        write(folder.filePath(name), "x");
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        if (!name.endsWith("fresco"))
            file.setFileTime(QDateTime::currentDateTime().addDays(-1), QFileDevice::FileModificationTime);
    }
    copy(source, target);
    EXPECT_EQ(QDir(folder.path()).entryList({"a.*"}),
              (QStringList{"a.mdb.nuovo-anno", "a.mdb.nuovo-fresco"}));
}

TEST_F(FilesTest, CompactsInPlace) {
    plain(source, "DELETE FROM MAIN WHERE ID > 100; DELETE FROM LIB WHERE ID > 100");
    const qint64 before = QFile(source).size();
    compact(source, source);
    EXPECT_LT(QFile(source).size(), before / 4);
    EXPECT_EQ(count(source), 100);
    EXPECT_TRUE(wasKept) << "whoever opens the old file now writes for nobody";
    EXPECT_EQ(QDir(folder.path()).entryList({"*.nuovo-*"}), QStringList());
}

TEST_F(FilesTest, AWindowsShareLosesNoArchive) {
    isShare = true;
    const auto end = qScopeGuard([] { isShare = false; });
    for (const int seconds : {0, 9, 99}) {
        const QString target = folder.filePath(QString::number(seconds));
        ASSERT_TRUE(QFile::copy(model, target));
        backedUp = target.toStdString();
        backupSeconds = seconds;
        QString found = target;
        try {
            copy(source, target);
        } catch (const Error &error) {
            found = error.description.section(' ', -2);
        }
        EXPECT_EQ(found == target, seconds < 10);
        EXPECT_EQ(count(found), items);
    }
}

TEST_F(FilesTest, AWindowsShareTakesWhatIsWritten) {
    isShare = true;
    const auto end = qScopeGuard([] { isShare = false; });
    const DatabasePtr db = Database::open(source);
    EXPECT_EQ(db->execute("UPDATE CFG SET nVal = 2"), 2);
    EXPECT_NO_THROW(SoleUse alone(source));
    const int other = ::open(QFile::encodeName(source), O_RDWR);
    struct flock lock = {.l_type = F_RDLCK, .l_whence = SEEK_SET, .l_start = 0, .l_len = 0, .l_pid = 0};
    EXPECT_EQ(::fcntl(other, F_OFD_SETLK, &lock), 0);
    EXPECT_THROW(SoleUse alone(source), Error);
    lock.l_type = F_WRLCK;
    EXPECT_EQ(::fcntl(other, F_OFD_GETLK, &lock), 0);
    EXPECT_EQ(lock.l_type, F_RDLCK) << "others are to know still that it is open";
    ::close(other);
}

TEST_F(FilesTest, WhatIsRefusedWhileTheFileIsOpenIsDoneAfterwards) {
    int tries = 0;
    EXPECT_TRUE(SoleUse(source).change([&] { return ++tries, !isOpen(source.toStdString()); }));
    EXPECT_EQ(tries, 2);
}

// The writer is killed at any moment; the archive opens with whole items only.
TEST_F(FilesTest, AKilledWriterLeavesWholeItems) {
    int before = items;
    for (int round = 0; round < 15; ++round) {
        const pid_t writer = fork();
        if (writer == 0) {
            const DatabasePtr db = Database::open(source);
            const RecordsetPtr set = db->dynaset("SELECT * FROM Q_LIB");
            for (int number = 100000 * (round + 1);; ++number) {
                set->addNew();
                set->setField("RacID", number);
                set->setField("LIB.ID", number);
                set->setField("Note", QString(9000, 'n'));
                set->update();
                set->moveTo(0);
                set->remove();
            }
        }
        usleep(20000 + QRandomGenerator::global()->bounded(30000));
        kill(writer, SIGKILL);
        waitpid(writer, nullptr, 0);
        const DatabasePtr db = Database::open(source);
        EXPECT_EQ(db->value("PRAGMA integrity_check"), "ok");
        const int whole = db->value("SELECT count(*) FROM Q_LIB").toInt();
        EXPECT_EQ(db->value("SELECT count(*) FROM MAIN"), whole);
        EXPECT_EQ(db->value("SELECT count(*) FROM LIB"), whole);
        EXPECT_TRUE(whole == before || whole == before + 1) << whole;
        before = whole;
    }
}

// A copy that is cut off leaves the former file, or the new one.
TEST_F(FilesTest, AKilledCopyLeavesAWholeFile) {
    const QString other = folder.filePath("altro.mdb"), target = folder.filePath("copia.mdb");
    copy(source, other);
    plain(other, "DELETE FROM MAIN WHERE ID > 100");
    copy(source, target);
    for (int round = 0; round < 20; ++round) {
        const pid_t copier = fork();
        if (copier == 0)
            for (;;) {
                copy(other, target);
                compact(source, target);
            }
        usleep(5000 + QRandomGenerator::global()->bounded(40000));
        kill(copier, SIGKILL);
        waitpid(copier, nullptr, 0);
        const DatabasePtr db = Database::open(target);
        EXPECT_EQ(db->value("PRAGMA integrity_check"), "ok");
        const int found = db->value("SELECT count(*) FROM MAIN").toInt();
        EXPECT_TRUE(found == items || found == 100) << found;
    }
}

TEST_F(FilesTest, RecoveryOfAWholeFileLosesNothing) {
    const Recovery result = recover(source, model, target);
    EXPECT_TRUE(result.complete);
    EXPECT_TRUE(result.lost.isEmpty());
    const DatabasePtr db = Database::open(target);
    db->execute("ATTACH ? AS prima", {source});
    for (const char *table : {"MAIN", "LIB", "RIV", "CFG"})
        EXPECT_EQ(
            db->value(QString("SELECT count(*) FROM (SELECT * FROM main.%1 EXCEPT SELECT * FROM prima.%1)")
                          .arg(table)),
            0);
    EXPECT_EQ(db->value("SELECT count(*) FROM Q_LIB"), items);
}

TEST_F(FilesTest, RecoveryKeepsEveryReadableRow) {
    const QByteArray whole = bytes(source);
    QList<int> inner;
    for (int at = pageSize; at < whole.size(); at += pageSize)
        if (whole[at] == 5) inner << at / pageSize;
    ASSERT_FALSE(inner.isEmpty());
    QRandomGenerator random(7);
    for (int round = 0; round < 12; ++round) {
        QByteArray damaged = whole;
        QList<int> pages;
        for (int i = 0; i < 5; ++i)
            pages << random.bounded(1, int(whole.size() / pageSize));
        if (round % 3 == 1) pages << inner; // no tree leads to its leaves any more
        if (round % 3 == 2) pages << 0;     // nor is there a list of tables
        for (int page : pages)
            damaged.replace(page * pageSize, pageSize, QByteArray(pageSize, round % 2 ? '\0' : '\xa5'));
        const QString file = folder.filePath("rotto.mdb");
        write(file, damaged);
        const Recovery result = recover(file, model, target);
        EXPECT_EQ(bytes(file), damaged);
        EXPECT_FALSE(result.complete && pages.contains(0));

        const DatabasePtr db = Database::open(target);
        EXPECT_EQ(db->value("PRAGMA integrity_check"), "ok");
        db->execute("ATTACH ? AS prima", {source});
        for (const char *table : {"MAIN", "LIB"}) {
            EXPECT_EQ(
                db->value(
                    QString("SELECT count(*) FROM (SELECT * FROM main.%1 EXCEPT SELECT * FROM prima.%1)")
                        .arg(table)),
                0);
            const int kept = db->value(QString("SELECT count(*) FROM main.%1").arg(table)).toInt();
            EXPECT_GE(kept, items - 5 * pageSize / 20) << table << " in round " << round;
            for (const auto &[name, lost] : result.lost)
                EXPECT_TRUE(name != table || lost < 0 || lost == items - kept) << table;
            EXPECT_TRUE(kept == items || !result.complete);
        }
        EXPECT_EQ(db->value("SELECT nVal FROM CFG WHERE dsc = 'DB_VERSION'"), 1);
    }
}

// Whatever a file holds, it opens or it is an error.
TEST_F(FilesTest, DamageIsAnErrorAndNeverACrash) {
    plain(source, "DELETE FROM MAIN WHERE ID > 200; DELETE FROM LIB WHERE ID > 200; VACUUM");
    const QByteArray whole = bytes(source);
    const int rounds = qEnvironmentVariableIntValue("ARCHIVE_FUZZ") + 100;
    QRandomGenerator random(11);
    const QString file = folder.filePath("rotto.mdb");
    for (int round = 0; round < rounds; ++round) {
        QByteArray damaged = whole;
        for (int i = 0; i < 20; ++i)
            damaged[random.bounded(round % 2 ? pageSize : int(whole.size()))] = char(random.bounded(256));
        if (round % 10 == 0) damaged.truncate(random.bounded(int(whole.size())));
        write(file, damaged);
        try {
            const DatabasePtr db = Database::open(file);
            const RecordsetPtr set = db->dynaset("SELECT * FROM Q_LIB ORDER BY Titolo");
            for (int i = 0; i < set->count(); ++i)
                set->fieldAt(i, "Note");
        } catch (const Error &) {
        }
        try {
            recover(file, model, target);
        } catch (const Error &) {
        }
    }
}

} // namespace
