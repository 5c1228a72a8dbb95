// The archive windows under real clicks, in a program folder of the tests' own; files are read with sqlite3.
#include "catalogue/archives/archives.h"

#include "catalogue/archives/code.h"
#include "catalogue/archives/dialogs.h"
#include "catalogue/archives/files.h"
#include "catalogue/core/ini.h"
#include "catalogue/core/session.h"
#include "platform/forms/answers.h"
#include "platform/profile/profile.h"

#include <QApplication>
#include <QCheckBox>
#include <QDir>
#include <QLabel>
#include <QListWidget>
#include <QProcess>
#include <QPushButton>
#include <QRadioButton>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace catalogue;

namespace {

class ArchivesTest : public testing::Test {
protected:
    void SetUp() override {
        for (const auto &[from, name] : {std::pair{SOURCE_DIR "/../main/scf.ini", "scf.ini"},
                                         {PROGRAMS "/modello.mdb", "modello.mdb"}}) {
            const QString target = programFolder() + '/' + name;
            QFile::remove(target);
            ASSERT_TRUE(QFile::copy(from, target));
        }
        QTimer::singleShot(60'000, &alive, [] { qFatal("A window stayed open"); });
        QDir().mkdir(path("archivi"));
        set("db_DirArc", path("archivi"));
        set("db_DirCopie", path("copie"));
        ASSERT_TRUE(QFile::copy(PROGRAMS "/esempi.db", path("archivi/casa.mdb")));
    }

    QString path(const QString &name) { return folder.filePath(name); }
    void set(const QString &key, const QString &value) { bScriviStr(scfIni("ManArc"), key, value); }
    static QString get(const QString &key) {
        QString value;
        bLeggiStr(scfIni("ManArc"), key, &value);
        return value;
    }

    // Runs a step as soon as the named dialog is in front; steps wait for each other.
    void in(const QString &dialog, std::function<void(QWidget *)> step) {
        steps.append({dialog, std::move(step)});
        if (steps.size() == 1) poll();
    }
    void poll() {
        QTimer::singleShot(2, &alive, [this] {
            if (steps.isEmpty()) return;
            QWidget *front = QApplication::activeModalWidget();
            if (!front || front->objectName() != steps.first().first) return poll();
            const auto step = steps.takeFirst().second;
            poll();
            // SCREENSHOTS names a folder for pictures of the windows.
            if (const QString pictures = qEnvironmentVariable("SCREENSHOTS"); !pictures.isEmpty())
                front->grab().save(pictures + '/' + front->objectName() + ".png");
            step(front);
        });
    }
    void TearDown() override { EXPECT_TRUE(steps.isEmpty()) << steps.first().first.toStdString(); }

    static void press(QWidget *dialog, const QString &button) {
        auto *found = dialog->findChild<QAbstractButton *>(button);
        ASSERT_TRUE(found) << button.toStdString();
        ASSERT_TRUE(found->isEnabled()) << button.toStdString();
        QTest::mouseClick(found, Qt::LeftButton);
    }
    // Fills in the dialog's field and presses Enter.
    void answer(const QString &dialog, const QString &text) {
        in(dialog, [text](QWidget *window) {
            auto *field = window->findChild<QLineEdit *>();
            field->setText(text);
            QTest::keyClick(field, Qt::Key_Return);
        });
    }
    static QStringList listed(QWidget *manager) {
        QStringList names;
        auto *list = manager->findChild<QListWidget *>("lstFile");
        for (int i = 0; i < list->count(); ++i)
            names << list->item(i)->text();
        return names;
    }

    static QString sql(const QString &file, const QString &statement) {
        QProcess process;
        process.start("sqlite3", {file, statement});
        process.waitForFinished();
        return QString::fromUtf8(process.readAllStandardOutput() + process.readAllStandardError()).trimmed();
    }
    static QByteArray bytes(const QString &file) {
        QFile source(file);
        return source.open(QIODevice::ReadOnly) ? source.readAll() : QByteArray("no file");
    }
    static void write(const QString &file, const QByteArray &text, int at = 0) {
        QFile target(file);
        ASSERT_TRUE(target.open(QIODevice::ReadWrite));
        target.seek(at);
        target.write(text);
    }
    // Books enough to fill many pages.
    static void fill(const QString &file) {
        EXPECT_EQ(sql(file,
                      "WITH RECURSIVE n(i) AS (SELECT 1001 UNION ALL SELECT i + 1 FROM n WHERE i < 4000) "
                      "INSERT INTO MAIN (TipoRac, RacID, Titolo) SELECT 0, i, 'Libro ' || i FROM n; "
                      "INSERT INTO LIB (ID, SottoTitolo) SELECT RacID, 'Sotto ' || RacID FROM MAIN "
                      "WHERE RacID > 1000; UPDATE CONT SET ID = 4000"),
                  "");
    }

    QTemporaryDir folder;
    forms::Answers user;
    QList<std::pair<QString, std::function<void(QWidget *)>>> steps;
    QObject alive;
};

} // namespace

TEST_F(ArchivesTest, ManagerKeepsTheFilesOfAFolder) {
    in("frmManArc", [&](QWidget *manager) {
        EXPECT_EQ(listed(manager), QStringList{"casa.mdb"});
        EXPECT_EQ(manager->focusWidget()->objectName(), "lstFile") << "for the arrow keys";
        answer("frmAsk", "Città");
        answer("frmAsk", ".mdb");
        answer("frmAsk", "CASA");
        answer("frmAsk", "Prova 2.mdb");
        press(manager, "cmdCreare");
        EXPECT_EQ(user.messages.size(), 3) << "two bad names and one that is taken";
        EXPECT_EQ(user.messages.value(2), "Nome archivio gia' esistente!");
        EXPECT_EQ(listed(manager), (QStringList{"casa.mdb", "Prova 2.mdb"}));
        auto *list = manager->findChild<QListWidget *>("lstFile");
        EXPECT_EQ(list->currentItem()->text(), "Prova 2.mdb");
        list->setCurrentRow(0);

        answer("frmAsk", "Doppio");
        press(manager, "cmdDuplica");
        EXPECT_EQ(list->currentItem()->text(), "Doppio.mdb");
        list->setCurrentRow(2);
        answer("frmAsk", "vuoto");
        write(path("archivi/vuoto.mdb-journal"), "di un file di prima");
        press(manager, "cmdRinominare");
        EXPECT_EQ(listed(manager), (QStringList{"casa.mdb", "Doppio.mdb", "vuoto.mdb"}));
        EXPECT_EQ(list->currentItem()->text(), "vuoto.mdb");
        EXPECT_FALSE(QFile::exists(path("archivi/vuoto.mdb-journal")));
        list->setCurrentRow(0);

        user.answers = {forms::Answer::No};
        press(manager, "cmdEliminare");
        EXPECT_EQ(listed(manager).size(), 3);
        forms::setQuestions(nullptr);
        in("", [](QWidget *question) {
            QTest::keyClicks(question->focusWidget(), "soci99");
            QTest::keyClick(question->focusWidget(), Qt::Key_Return);
        });
        press(manager, "cmdEliminare");
        forms::setQuestions(&user);
        EXPECT_EQ(listed(manager).size(), 3) << "a name that was meant for a copy";
        press(manager, "cmdEliminare");
        EXPECT_EQ(listed(manager), (QStringList{"Doppio.mdb", "vuoto.mdb"}));
        EXPECT_EQ(manager->focusWidget(), list) << "the next Enter asks for no other archive";

        const QPoint first = list->visualItemRect(list->item(0)).center();
        QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, first);
        QTest::mouseDClick(list->viewport(), Qt::LeftButton, {}, first);
    });
    EXPECT_FALSE(ElencoArchivi(programFolder() + '/').contains("modello.mdb"))
        << "the template is no archive to work in";
    const ArchivioAperto opened = bManArc(Apertura::DaGestione, {}, false);
    ASSERT_TRUE(opened.db);
    EXPECT_EQ(opened.path, path("archivi/Doppio.mdb"));
    EXPECT_NE(get("db_LastNameOpen"), opened.path) << "not before its records have been seen";
    EXPECT_NE(opened.db->value("SELECT count(*) FROM MAIN"), 0);
    EXPECT_EQ(sql(path("archivi/vuoto.mdb"), "SELECT count(*) FROM MAIN"), "0");
}

TEST_F(ArchivesTest, ManagerBeginsWithTheArchiveInUseWhereverItLies) {
    for (const char *folder : {"archivi", "chiavetta", "copie"}) {
        QDir().mkdir(path(folder));
        for (const char *name : {"/altro.mdb", "/casa.mdb"})
            QFile::copy(PROGRAMS "/esempi.db", path(folder) + name);
    }
    struct {
        QString inUse, folder, selected;
    } cases[] = {{"archivi/casa.mdb", "archivi", "casa.mdb"},
                 {"chiavetta/casa.mdb", "chiavetta", "casa.mdb"},
                 {"copie/casa.mdb", "archivi", "casa.mdb"},     // opened to look at it
                 {"sfilata/casa.mdb", "archivi", "altro.mdb"}}; // a namesake is none of it
    for (const auto &[inUse, folder, selected] : cases) {
        session().sArchivioCorrente = path(inUse);
        in("frmManArc", [&](QWidget *manager) {
            EXPECT_EQ(manager->findChild<QLabel *>("lblDir")->text(), ' ' + path(folder) + '/');
            EXPECT_EQ(manager->findChild<QListWidget *>("lstFile")->currentItem()->text(), selected);
            user.messages.clear();
            user.answers = {forms::Answer::No};
            press(manager, "cmdEliminare");
            const QString named = folder == "archivi" ? selected : path(inUse);
            EXPECT_TRUE(user.messages.value(0).contains(" l'archivio " + named + " con"));
            in("frmSceltaDir", [&](QWidget *chooser) {
                EXPECT_GT(chooser->findChild<QComboBox *>("cboDrive")->findText(path("archivi/")), 0)
                    << "the way back, which may be hidden";
                press(chooser, "cmdAnnulla");
            });
            press(manager, "cmdDirectory");
            EXPECT_EQ(manager->findChild<QListWidget *>("lstFile")->currentItem()->text(), selected);
            press(manager, "cmdEsci");
        });
        EXPECT_FALSE(bManArc(Apertura::DaGestione, {}, false).db);
    }

    session().sArchivioCorrente = path("chiavetta/casa.mdb");
    for (const QString chosen : {"copie/", "chiavetta/"}) {
        in("frmManArcCfg", [&](QWidget *settings) {
            settings->findChild<QLineEdit *>("txtDirArc")->setText(path(chosen));
            press(settings, "cmdConferma");
        });
        MostraImpostazioniArchivi(nullptr);
        for (const QString &folder : {chosen, QString("chiavetta/")}) {
            in("frmManArc", [&](QWidget *manager) {
                EXPECT_EQ(manager->findChild<QLabel *>("lblDir")->text(), ' ' + path(folder))
                    << "a new default folder is shown once";
                EXPECT_EQ(manager->findChild<QListWidget *>("lstFile")->currentItem()->text(),
                          folder == "copie/" ? "altro.mdb" : "casa.mdb");
                press(manager, "cmdEsci");
            });
            EXPECT_FALSE(bManArc(Apertura::DaGestione, {}, false).db);
        }
    }
    session().sArchivioCorrente.clear();
}

TEST_F(ArchivesTest, AccessCodeGuardsTheArchive) {
    const QString file = path("archivi/casa.mdb");
    {
        const auto db = archive::Database::open(file);
        answer("frmAskPassword", " segreto ");
        answer("frmAskPassword", "Segreto");
        EXPECT_TRUE(bModificaCodiceAccesso(*db));
        answer("frmAskPassword", "sbagliato");
        EXPECT_FALSE(bModificaCodiceAccesso(*db));
        EXPECT_EQ(user.messages.last(), "Codice d'accesso errato!");
    }
    EXPECT_FALSE(bytes(file).toLower().contains("segreto"));

    answer("frmAskPassword", "uno");
    answer("frmAskPassword", "SEGRETO");
    EXPECT_TRUE(bManArc(Apertura::Percorso, file, true).db);
    EXPECT_TRUE(bManArc(Apertura::Percorso, file, false).db);

    // Refused twice, the user may choose another archive; this one still asks.
    answer("frmAskPassword", "uno");
    answer("frmAskPassword", "due");
    in("frmManArc", [](QWidget *manager) { press(manager, "cmdAprire"); });
    answer("frmAskPassword", "");
    answer("frmAskPassword", "");
    in("frmManArc", [](QWidget *manager) { press(manager, "cmdEsci"); });
    EXPECT_FALSE(bManArc(Apertura::Percorso, file, true).db);

    const auto db = archive::Database::open(file);
    answer("frmAskPassword", "segreto");
    answer("frmAskPassword", "");
    EXPECT_TRUE(bModificaCodiceAccesso(*db));
    EXPECT_TRUE(bRichiediPWD(*db)) << "an empty code takes it away";
    db->execute("DELETE FROM CFG WHERE dsc = 'PWD'");
    EXPECT_FALSE(bRichiediPWD(*db));
    EXPECT_EQ(user.messages.last(), "Codice d'accesso manomesso dall'esterno!");
}

// Chooses files as Answers does, and meets the real questions.
class HastyUser : public forms::Answers {
    forms::Answer message(const QString &title, const QString &text, forms::Icon icon, bool yesNo) override {
        if (!yesNo) return forms::Answer::Ok;
        forms::setQuestions(nullptr);
        const forms::Answer given = forms::questions().message(title, text, icon, yesNo);
        forms::setQuestions(this);
        return given;
    }
};

TEST_F(ArchivesTest, BackUpAndRestore) {
    const QString file = path("archivi/casa.mdb"), copy = path("copie/casa.mdb");
    in("frmCopieSicurezza", [](QWidget *window) {
        EXPECT_FALSE(window->findChild<QWidget *>("cmdCopiaAutomatica")->isEnabled()) << "no drive is set up";
        press(window, "cmdCopieSicurezzaHD");
    });
    MostraCopieSicurezza(file, nullptr);
    EXPECT_EQ(user.messages, QStringList{"Copia di sicurezza eseguita!"});
    const QString items = sql(copy, "SELECT count(*) FROM MAIN");
    EXPECT_EQ(sql(file, "SELECT count(*) FROM MAIN"), items);

    // A point in a date begins no extension.
    in("frmCopieSicurezza", [&](QWidget *window) {
        user.files = {path("copie/casa 27.12.2026")};
        press(window, "cmdManuale");
    });
    MostraCopieSicurezza(file, nullptr);
    EXPECT_EQ(sql(path("copie/casa 27.12.2026.mdb"), "SELECT count(*) FROM MAIN"), items);
    ASSERT_TRUE(QFile::copy(copy, path("copie/vecchia 1.2"))); // as made without one

    // From the manager: the archive's own folder makes no sense; then the question; then the copy.
    sql(file, "DELETE FROM MAIN");
    in("frmManArc", [&](QWidget *manager) {
        user.files = {file, copy, copy};
        user.answers = {forms::Answer::Ok, forms::Answer::No};
        press(manager, "cmdRecupero");
        EXPECT_EQ(sql(file, "SELECT count(*) FROM MAIN"), "0");
        {
            HastyUser hasty;
            hasty.files = {copy};
            in("", [](QWidget *question) { QTest::keyClick(question->focusWidget(), Qt::Key_Return); });
            press(manager, "cmdRecupero");
        }
        EXPECT_EQ(sql(file, "SELECT count(*) FROM MAIN"), "0") << "the Enter that chose the copy, twice";
        press(manager, "cmdRecupero");
        EXPECT_EQ(user.messages.last(), "Recupero copia di sicurezza eseguito!");
        EXPECT_EQ(sql(file, "SELECT count(*) FROM MAIN"), items);

        write(path("lettera.mdb"), QByteArray(5000, 'a'));
        sql(path("altro.mdb"), "CREATE TABLE MAIN (a)");
        for (const QString &foreign : {path("lettera.mdb"), path("altro.mdb")}) {
            QFile::remove(path("archivi/" + QFileInfo(foreign).fileName()));
            user.files = {foreign};
            press(manager, "cmdRecupero");
            EXPECT_TRUE(user.messages.last().contains("non e' un archivio di questo programma"));
        }
        EXPECT_EQ(listed(manager), QStringList{"casa.mdb"});

        const auto selected = [&] {
            return manager->findChild<QListWidget *>("lstFile")->currentItem()->text();
        };
        user.files = {path("copie/vecchia 1.2")};
        press(manager, "cmdRecupero");
        EXPECT_EQ(listed(manager), (QStringList{"casa.mdb", "vecchia 1.2.mdb"}));
        EXPECT_EQ(selected(), "vecchia 1.2.mdb");
        press(manager, "cmdRecupero"); // cancelled
        EXPECT_EQ(selected(), "vecchia 1.2.mdb");
        press(manager, "cmdEsci");
    });
    EXPECT_FALSE(bManArc(Apertura::DaGestione, {}, false).db);

    sql(file, "DELETE FROM MAIN");
    session().sArchivioCorrente = copy; // opened to see whether it is the right one
    in("frmManArc", [&](QWidget *manager) {
        user.files = {copy};
        press(manager, "cmdRecupero");
        EXPECT_EQ(manager->findChild<QLabel *>("lblDir")->text(), ' ' + path("archivi/"));
        press(manager, "cmdEsci");
    });
    EXPECT_TRUE(ScegliArchivio().isEmpty());
    EXPECT_EQ(sql(file, "SELECT count(*) FROM MAIN"), items);
    EXPECT_EQ(session().sArchivioCorrente, file) << "the next records would go into the copy";
    session().sArchivioCorrente.clear();
}

// Every installation calls its archive the same: what lies where the copy goes may be somebody else's only
// one.
TEST_F(ArchivesTest, AnAutomaticCopyAsksBeforeItReplacesOtherWork) {
    QDir().mkdir(path("copie"));
    QDir().mkdir(path("chiavetta"));
    const QString home = path("archivi/casa.mdb"), stick = path("chiavetta/casa.mdb"),
                  copy = path("copie/casa.mdb");
    const QString done = "Copia di sicurezza eseguita!";
    const auto backUp = [&](const QString &archive, QList<forms::Answer> answers = {}) {
        user.messages.clear();
        user.answers = answers;
        EseguiCopiaSicur(archive, copy);
        const bool asked = user.messages.value(0).contains("non risulta una copia di sicurezza");
        return (asked ? "? " : "") + user.messages.value(asked);
    };
    const auto work = [&](const QString &archive, const QString &title) {
        EXPECT_EQ(sql(archive, "UPDATE MAIN SET Titolo = '" + title + "' WHERE ID = 1"), "");
    };
    const auto copied = [&] { return sql(copy, "SELECT Titolo FROM MAIN WHERE ID = 1"); };

    EXPECT_EQ(backUp(home), done);
    work(home, "ieri");
    EXPECT_EQ(backUp(home), done);
    ASSERT_TRUE(QFile::copy(home, stick));
    work(stick, "una settimana di lavoro");
    EXPECT_EQ(backUp(stick), done) << "it goes on from what was copied";
    EXPECT_EQ(backUp(home, {forms::Answer::No}), "? ");
    EXPECT_EQ(copied(), "una settimana di lavoro");
    EXPECT_EQ(backUp(stick), done) << "the question has changed nothing";

    EXPECT_EQ(backUp(home), "? " + done);
    EXPECT_EQ(copied(), "ieri");
    ASSERT_EQ(ComprimiERipara(home), "");
    EXPECT_EQ(backUp(home), done);

    user.files = {copy};
    EXPECT_EQ(RecuperaCopia(path("archivi/")), "casa.mdb");
    work(home, "dopo il recupero");
    EXPECT_EQ(backUp(home), done) << "the copy that was restored may be replaced";

    sql(home, "DELETE FROM CFG WHERE dsc = 'COPIE'"); // as before the program kept them
    EXPECT_EQ(backUp(home), "? " + done);
    EXPECT_EQ(backUp(home), done) << "asked once, not every time";

    user.messages.clear();
    user.files = {copy};
    in("frmCopieSicurezza", [](QWidget *window) { press(window, "cmdManuale"); });
    MostraCopieSicurezza(stick, nullptr);
    EXPECT_EQ(user.messages, QStringList{done}) << "the file dialog has asked";
}

TEST_F(ArchivesTest, TheCopyGoesToTheDriveThatWasChosen) {
    for (const QString drive : {"A", "B"}) {
        QDir().mkdir(path(drive));
        set("db_Unita" + drive, path(drive));
    }
    in("frmCopieSicurezza", [](QWidget *window) {
        EXPECT_TRUE(window->findChild<QRadioButton *>("optDrive(0)")->isChecked());
        press(window, "optDrive(1)");
        press(window, "cmdCopiaAutomatica");
    });
    MostraCopieSicurezza(path("archivi/casa.mdb"), nullptr);
    EXPECT_FALSE(QFile::exists(path("A/casa.mdb")));
    EXPECT_TRUE(QFile::exists(path("B/casa.mdb")));
    user.messages.clear();
    user.answers = {forms::Answer::No};
    EseguiCopiaSicur(path("archivi/casa.mdb"), "A:casa.mdb");
    EXPECT_EQ(user.messages.size(), 1);
    EXPECT_FALSE(QFile::exists(path("A/casa.mdb")));
}

// Unlocks the disk when the program asks for it.
class Unlocking : public forms::Answers {
public:
    QString lock, unlocked;
    forms::Answer message(const QString &title, const QString &text, forms::Icon icon, bool yesNo) override {
        if (text.startsWith("Disco protetto") && !unlocked.isEmpty()) {
            QFile::remove(lock);
            QFile::link(unlocked, lock);
        }
        return Answers::message(title, text, icon, yesNo);
    }
};

TEST_F(ArchivesTest, AFailedCopyLeavesTheFormerOne) {
    const QString file = path("archivi/casa.mdb"), disk = path("disco");
    Unlocking owner;
    owner.lock = disk;
    QFile::link("/sys", disk); // nobody may write there
    set("db_UnitaB", disk);
    const QString locked =
        "Disco protetto da scrittura: per salvare, abbassare la linguetta di protezione del dischetto!";
    const QString insert =
        "Inserire un dischetto formattato nell'unita' B: e premere SI per procedere con la copia.";
    EseguiCopiaSicur(file, "B:casa.mdb");
    EXPECT_EQ(owner.messages, (QStringList{insert, locked, locked}));
    owner.messages.clear();
    owner.unlocked = path("archivi/..");
    EseguiCopiaSicur(file, "B:casa.mdb");
    EXPECT_EQ(owner.messages, (QStringList{insert, locked, "Copia di sicurezza eseguita!"}));
    EXPECT_TRUE(QFile::exists(path("casa.mdb")));

    const QString small = path("piccolo");
    QDir().mkdir(small);
    if (::mount("none", QFile::encodeName(small), "tmpfs", 0, "size=400k") != 0)
        GTEST_SKIP() << "a small disk needs the right to mount one";
    write(small + "/casa.mdb", "la copia di ieri");
    fill(file);
    EseguiCopiaSicur(file, small + "/casa.mdb");
    EXPECT_TRUE(owner.messages.last().startsWith("Impossibile eseguire la copia: disco pieno!"));
    EXPECT_EQ(bytes(small + "/casa.mdb"), "la copia di ieri");
    EXPECT_EQ(QDir(small).entryList(QDir::AllEntries | QDir::NoDotAndDotDot).size(), 1);
    ::umount(QFile::encodeName(small));
}

// Between two changes another user's program holds no lock of SQLite.
TEST_F(ArchivesTest, WhatAnotherUserHasOpenIsNotTouched) {
    const QString file = path("archivi/casa.mdb"), copy = path("casa.mdb");
    int ready[2];
    ASSERT_EQ(::pipe(ready), 0);
    const pid_t other = ::fork();
    if (other == 0) {
        const auto db = archive::Database::open(file);
        if (::write(ready[1], "x", 1) == 1) ::pause();
        ::_exit(0);
    }
    char byte;
    ASSERT_EQ(::read(ready[0], &byte, 1), 1);
    CopiaArchivio(file, copy);
    const QByteArray before = bytes(file);
    const std::function<void()> attempts[] = {
        [&] { EliminaArchivio(file); }, [&] { RinominaArchivio(file, path("archivi/x.mdb")); },
        [&] { ComprimiERipara(file); }, [&] { RiparaArchivio(file); }, [&] { CopiaArchivio(copy, file); }};
    for (const auto &attempt : attempts) {
        try {
            attempt();
            ADD_FAILURE() << "attempt " << &attempt - attempts;
        } catch (const archive::Error &error) {
            EXPECT_EQ(error.kind, archive::Error::InUse) << error.what();
        }
    }
    EXPECT_EQ(bytes(file), before);
    EXPECT_TRUE(archive::Database::open(file)) << "two may work in it";
    ::kill(other, SIGKILL);
    ::waitpid(other, nullptr, 0);
    for (const int end : ready)
        ::close(end);
    EXPECT_EQ(ComprimiERipara(file), "");
    EliminaArchivio(file);
    EXPECT_FALSE(QFile::exists(file));
}

TEST_F(ArchivesTest, RepairKeepsWhatCanBeReadAndTheDamagedFile) {
    const QString file = path("archivi/casa.mdb"), kept = path("archivi/casa.mdb danneggiato.mdb");
    QFile::rename(file, path("vera.mdb"));
    QFile::link(path("vera.mdb"), file); // the archive may lie elsewhere
    fill(file);
    const int items = sql(file, "SELECT count(*) FROM MAIN").toInt();
    const QString columns =
        "SELECT group_concat(NomeQuery || Colonna || NomeCampo || Larghezza) FROM GRDCONFIG";
    sql(file, "UPDATE GRDCONFIG SET Larghezza = 777 WHERE Colonna = 1");
    const QString shown = sql(file, columns);
    // Several holes, as by dd: one in the books' details, where their common rows stay whole.
    QByteArray damaged = bytes(file);
    const int page = 4096;
    for (const char *mark : {"Libro 2000", "Libro 3000", "Sotto 1500"}) {
        const int at = int(damaged.indexOf(mark)) / page * page;
        ASSERT_GT(at, 0);
        damaged.replace(at, page, QByteArray(page, '\0'));
    }
    EseguiCopiaSicur(file, path("copia.mdb"));
    EXPECT_EQ(user.messages, QStringList{"Copia di sicurezza eseguita!"});
    const QByteArray sound = bytes(path("copia.mdb"));
    write(file, damaged);
    EseguiCopiaSicur(file, path("copia.mdb"), true);
    EXPECT_TRUE(user.messages.last().contains("'Comprimi e ripara'")) << user.messages.last().toStdString();
    EXPECT_TRUE(bytes(path("copia.mdb")) == sound) << "the last sound copy";
    in("frmRecupero", [](QWidget *window) { press(window, "cmdUscita"); });
    EXPECT_FALSE(bManArc(Apertura::Percorso, file, true).db) << "nobody is to work in half an archive";
    in("frmManArc", [&](QWidget *manager) {
        answer("frmAsk", "doppio");
        press(manager, "cmdDuplica");
        user.messages.clear();
        press(manager, "cmdCorreggere");
        EXPECT_EQ(listed(manager), (QStringList{"casa.mdb", "casa.mdb danneggiato.mdb"}));
        press(manager, "cmdEsci");
    });
    EXPECT_TRUE(ScegliArchivio().isEmpty());
    ASSERT_EQ(user.messages.size(), 1);
    for (const QString part :
         {"andata persa", "Dati comuni a tutte le raccolte: ", "Libri: ", "conservato in "})
        EXPECT_TRUE(user.messages[0].contains(part)) << user.messages[0].toStdString();
    EXPECT_FALSE(user.messages[0].contains("codice d'accesso"));
    EXPECT_EQ(bytes(kept), damaged);

    EXPECT_EQ(sql(file, "PRAGMA integrity_check"), "ok");
    EXPECT_GT(sql(file, "SELECT count(*) FROM MAIN WHERE Titolo IS NOT NULL").toInt(), items - 600);
    EXPECT_EQ(sql(file, "SELECT count(*) FROM Q_LIB WHERE Titolo = 'Libro 1500'"), "1")
        << "a title stays in the list without its details";
    EXPECT_EQ(sql(file, "SELECT count(*) FROM Q_LIB WHERE SottoTitolo = 'Sotto 2000'"), "1")
        << "and details without their title";
    EXPECT_EQ(sql(file, "SELECT CONT.ID >= (SELECT max(RacID) FROM MAIN) FROM CONT"), "1");
    EXPECT_EQ(sql(file, columns), shown);

    // A sound archive is only compacted.
    sql(file, "DELETE FROM MAIN WHERE RacID > 1000; DELETE FROM LIB WHERE ID > 1000");
    const qint64 size = QFileInfo(file).size();
    EXPECT_EQ(ComprimiERipara(file), "");
    EXPECT_LT(QFileInfo(file).size(), size / 2);
}

TEST_F(ArchivesTest, LostTextsOfListsKeepTheirNumbersAndTheGoodCopyStaysAtFirst) {
    const QString file = path("archivi/casa.mdb"), copy = path("copia.mdb");
    EXPECT_EQ(sql(file, "WITH RECURSIVE n(i) AS (SELECT 1001 UNION ALL SELECT i + 1 FROM n WHERE i < 2000) "
                        "INSERT INTO TAB SELECT i, 'AUTORE', 0, 'Autore ' || i, 0 FROM n; "
                        "UPDATE MAIN SET TABAutoreID = 2000, TABGenereID = 'parola' WHERE TipoRac = 0"),
              "");
    EseguiCopiaSicur(file, copy);
    const QByteArray good = bytes(copy);
    QByteArray damaged = bytes(file);
    for (qsizetype at; (at = damaged.indexOf("Autore 2000")) >= 0;)
        damaged.replace(at / 4096 * 4096, 4096, QByteArray(4096, '\0'));
    write(file, damaged);
    EXPECT_TRUE(ComprimiERipara(file).contains("Voci degli elenchi"));
    EXPECT_EQ(sql(file, "SELECT DISTINCT Autore FROM Q_LIB"), "Voce persa 2000");
    EXPECT_EQ(sql(file, "INSERT INTO TAB (TipoTab) VALUES ('AUTORE') RETURNING ID"), "2001");

    user.messages.clear();
    user.answers = {forms::Answer::No};
    EseguiCopiaSicur(file, copy);
    EXPECT_TRUE(user.messages.value(0).contains("ha perso una parte dei dati"));
    EXPECT_TRUE(bytes(copy) == good);
    for (const int questions : {1, 0}) {
        user.messages.clear();
        EseguiCopiaSicur(file, copy);
        EXPECT_EQ(user.messages.size(), questions + 1);
    }
}

TEST_F(ArchivesTest, RecoveryWindowRepairsArchivesAlone) {
    const QString file = path("archivi/casa.mdb");
    const QString items = sql(file, "SELECT count(*) FROM MAIN");
    set("db_DefaultOpen", "-1");
    sql(file, "UPDATE CFG SET sVal = 'segreto' WHERE dsc = 'PWD'");
    write(file, QByteArray(4096, 'x'));
    in("frmRecupero", [](QWidget *window) {
        EXPECT_TRUE(window->findChild<QLabel *>("lblDsc")->text().startsWith("Errore nr."));
        press(window, "cmdRecupero");
    });
    EXPECT_FALSE(bManArc(Apertura::Percorso, file, true).db);
    EXPECT_TRUE(
        user.messages.last().startsWith("Recupero dati terminato: ora bisogna riavviare il programma."));
    EXPECT_EQ(get("db_AskOpen") + get("db_LastOpen") + get("db_DefaultOpen"), "-100");
    EXPECT_TRUE(user.messages.last().contains("codice d'accesso")) << "who knows what is lost";
    EXPECT_EQ(sql(file, "SELECT sVal FROM CFG WHERE dsc = 'PWD'"), "segreto") << "what was there is kept";
    EXPECT_EQ(bManArc(Apertura::Percorso, file, false).db->value("SELECT count(*) FROM MAIN"), items.toInt());

    sql(file, "UPDATE CFG SET sVal = 'senza codice' WHERE dsc = 'PWD'");
    const QByteArray jet = QByteArray("\0\1\0\0Standard", 12) + QByteArray(20000, 'z');
    write(path("vecchio.mdb"), jet);
    in("frmRecupero", [](QWidget *window) {
        EXPECT_TRUE(window->findChild<QLabel *>("lblDsc")->text().contains("non e' un archivio di questo"));
        EXPECT_FALSE(window->findChild<QWidget *>("cmdRecupero")->isEnabled());
        press(window, "cmdAltro"); // the settings may not be writable: the choice cannot wait for them
    });
    in("frmManArc", [](QWidget *manager) {
        auto *files = manager->findChild<QListWidget *>("lstFile");
        files->setCurrentItem(files->findItems("casa.mdb", Qt::MatchExactly).value(0));
        press(manager, "cmdAprire");
    });
    EXPECT_EQ(bManArc(Apertura::Percorso, path("vecchio.mdb"), true).path, file);
    EXPECT_EQ(bytes(path("vecchio.mdb")), jet);
}

TEST_F(ArchivesTest, TellsWhoseArchiveItIs) {
    const QString file = path("archivi/casa.mdb");
    ASSERT_TRUE(QFile::rename(programFolder() + "/scf.ini", path("scf.ini")));
    EXPECT_TRUE(bManArc(Apertura::Percorso, file, false).db) << "its own, also without the settings";
    EXPECT_TRUE(QFile::exists(ArchivioModello()));
    ASSERT_TRUE(QFile::rename(path("scf.ini"), programFolder() + "/scf.ini"));

    const auto leave = [](QWidget *manager) { press(manager, "cmdEsci"); };
    for (const char *change : {"UPDATE CFG SET nVal = 2 WHERE dsc = 'DB_VERSION'",
                               "UPDATE CFG SET nVal = 1, sVal = 'scf98' WHERE dsc LIKE 'DB_%'"}) {
        sql(file, change);
        in("frmManArc", leave);
        EXPECT_FALSE(bManArc(Apertura::Percorso, file, false).db);
        EXPECT_TRUE(user.messages.last().contains("non compatibile con la versione richiesta"));
    }
    // The fixed archive is a foreign file: another one is asked for, at once and at the next start.
    sql(path("altro.mdb"), "CREATE TABLE MAIN (a)");
    set("db_DefaultOpen", "-1");
    set("db_DefaultNameOpen", path("altro.mdb"));
    in("frmManArc", leave);
    EXPECT_FALSE(bManArc(Apertura::DaImpostazioni, {}, false).db);
    EXPECT_TRUE(user.messages.last().contains("modManArc!bManArc"));
    in("frmManArc", leave);
    EXPECT_FALSE(bManArc(Apertura::DaImpostazioni, {}, false).db);
}

// What is noted of archives in the program folder holds in a copy of that folder as well.
TEST_F(ArchivesTest, ACopiedProgramFolderOpensItsOwnArchive) {
    const QString own = programFolder() + "/museo.mdb", former = QDir::currentPath();
    QFile::remove(own);
    ASSERT_TRUE(QFile::copy(path("archivi/casa.mdb"), own));
    ASSERT_TRUE(QFile::copy(own, path("museo.mdb")));
    QDir::setCurrent(folder.path()); // a file of the same name where the program was started from
    RicordaArchivio(own);
    EXPECT_FALSE(get("db_LastNameOpen").contains(programFolder()));
    RicordaArchivio(path("copie/casa.mdb"));
    ASSERT_TRUE(get("db_LastNameOpen").endsWith("museo.mdb")) << "a safety copy is opened to look at it";
    EXPECT_EQ(bManArc(Apertura::DaImpostazioni, {}, false).path, own);

    set("db_DirArc", ".");
    set("db_DirCopie", ".\\copie");
    in("frmManArcCfg", [](QWidget *archives) {
        press(archives, "optApri");
        auto *fixed = archives->findChild<QComboBox *>("cboArc");
        fixed->setCurrentText("museo.mdb");
        press(archives, "cmdConferma");
    });
    MostraImpostazioniArchivi(nullptr);
    for (const char *key : {"db_DirArc", "db_DirCopie", "db_DefaultNameOpen"})
        EXPECT_FALSE(get(key).contains(programFolder())) << key;
    EXPECT_EQ(CartellaArchivi(), programFolder() + '/');
    EXPECT_EQ(CartellaCopie(), programFolder() + "/copie/");
    set("db_LastOpen", "0");
    EXPECT_EQ(bManArc(Apertura::DaImpostazioni, {}, false).path, own);
    QDir::setCurrent(former);
    QFile::remove(own);
    user.messages.clear();
    in("frmManArc", [](QWidget *manager) { press(manager, "cmdEsci"); });
    EXPECT_FALSE(bManArc(Apertura::DaImpostazioni, {}, false).db);
    EXPECT_EQ(user.messages, QStringList{"Archivio non trovato: " + own}) << "the manager offers others";
}

TEST_F(ArchivesTest, SettingsAreWrittenOnConfirmation) {
    const auto written = [] {
        QStringList values;
        for (const char *key : {"RacAvvio", "ElencoExt", "Win_RePos", "SuggAvvio"})
            values << Profile(programFolder() + "/scf.ini").text("Application", key, "none");
        return values;
    };
    {
        QFile ini(programFolder() + "/scf.ini");
        ASSERT_TRUE(ini.open(QFile::ReadWrite));
        const QByteArray all = ini.readAll();
        ASSERT_TRUE(ini.resize(0) && ini.seek(0)); // without [Application], which comes first
        ini.write(all.mid(all.indexOf("[ManArc]")));
    }
    in("frmConfig", [](QWidget *window) {
        window->findChild<QCheckBox *>()->click();
        press(window, "cmdAnnulla");
    });
    MostraConfigurazione(nullptr);
    EXPECT_EQ(written(), QStringList(4, "none"));

    QDir().mkdir(path("archivi/estate"));
    in("frmConfig", [&](QWidget *window) {
        in("frmManArcCfg", [&](QWidget *archives) {
            EXPECT_TRUE(archives->findChild<QRadioButton *>("optUltimo")->isChecked());
            press(archives, "optApri");
            press(archives, "chkModPos");
            in("frmSceltaDir", [](QWidget *chooser) {
                auto *folders = chooser->findChild<QListWidget *>("lstDir");
                QTest::keyClick(folders, Qt::Key_Down);
                QTest::keyClick(folders, Qt::Key_Return);
                press(chooser, "cmdConferma");
            });
            press(archives, "cmdDirCopie");
            press(archives, "cmdConferma");
        });
        press(window, "cmdArchivi");
        press(window, "cmdConferma");
    });
    set("db_DirCopie", path("archivi"));
    MostraConfigurazione(nullptr);
    EXPECT_EQ(written(), (QStringList{"0", "-1", "0", "1"}));
    EXPECT_EQ(get("db_DirCopie"), path("archivi/estate/"));
    EXPECT_EQ(get("db_DefaultNameOpen"), path("archivi/casa.mdb"));
    EXPECT_EQ(get("db_AskOpen") + get("db_LastOpen") + get("db_DefaultOpen"), "00-1");
}
