// The program as a whole: its windows, going from record to record, start and end.
#include "runtime/scripts/scripts.h"
#include "runtime/shell/program_test.h"

#include "platform/profile/profile.h"
#include "runtime/documents/rights.h"
#include "runtime/shell/desktop.h"
#include "runtime/shell/preferences.h"

#include <QComboBox>
#include <QFileDialog>
#include <QLineEdit>
#include <QMdiArea>
#include <QMenuBar>
#include <QProgressBar>
#include <QSpinBox>
#include <QTabWidget>
#include <csignal>
#include <sys/resource.h>

using namespace shell;
using dialogs::User;

namespace {

constexpr const char *People = R"(
field Nome text
  required
field Anni number
layout Scheda
  body 300
    field Nome 10 10 200 18
    field Anni 10 40 100 18
layout Elenco list
  header 20
  body 20
    field Nome 10 1 200 18
table Nome | Anni
  Anna | 30
  Bruno | 40
  Carla | 50
)";

template <class T> T *control(Program &program, const char *name) {
    return program.window().widget()->parentWidget()->findChild<T *>(name);
}

void press(Program &program, const char *name) {
    QTest::mouseClick(control<QWidget>(program, name), Qt::LeftButton);
    program.settle();
}

void recoverDamagedAt(int place) {
    Program program(
        "field Nome text\nlayout Scheda\n  body 100\n    field Nome 10 10 200 18\nrecord\n  Nome: Anna\n");
    program.end();
    QFile file(QString::fromStdString(program.path()));
    ASSERT_TRUE(file.open(QFile::ReadWrite));
    file.seek(place);
    file.write(QByteArray(512, 'x'));
    file.close();
    {
        dialogs::User *user = nullptr;
        const std::function<void()> read = [&] { // the report; on a busy machine the progress shows before it
            if (dialogs::front()->findChild<QProgressBar *>())
                user->doings.push_back(read);
            else
                dialogs::click(1);
        };
        dialogs::User person({[] { dialogs::click(1); }, read});
        user = &person;
        program.start();
    }
    EXPECT_EQ(program.value("Nome"), "Anna") << place;
}

TEST(Shell, OffersToRecoverADamagedFile) {
    for (const int place : {0, 4096})
        recoverDamagedAt(place);
}

constexpr int PartlyDamaged = 6933, ManyCards = 400;
constexpr const char *Cards =
    "field Nome text\nlayout Scheda\n  body 100\n    field Nome 10 10 200 18\nrecords 400\n  "
    "Nome: Scheda {n}\n";

// Ends the program, and takes the page with the 200th card out of its file.
void damageCards(Program &program) {
    program.end();
    QFile file(QString::fromStdString(program.path()));
    ASSERT_TRUE(file.open(QFile::ReadWrite));
    constexpr qint64 Page = 4096;
    const qint64 place = file.readAll().indexOf("Scheda 200");
    ASSERT_GT(place, 0);
    file.seek(place / Page * Page);
    file.write(QByteArray(Page, '\0'));
}

TEST(Shell, ARecoveredFileIsNotTakenForTheDamagedOne) {
    Program program(Cards);
    damageCards(program);
    struct Person : Answers {
        explicit Person(Program &program) : program(program) {}
        int choose(int alert, const std::vector<Text> &texts) override {
            if (alert != PartlyDamaged) return Answers::choose(alert, texts);
            ++told;
            program.value("Nome"); // the window is painted behind the question
            return 1;
        }
        Program &program;
        int told = 0;
    } person(program);
    program.start();
    const QuestionsScope scope(person);
    ASSERT_TRUE(program.window().cursor().goTo(200));
    program.value("Nome");
    for (int round = 0; round < 3; ++round)
        program.shell().frame().idleNow();
    EXPECT_EQ(person.told, 1);
    EXPECT_LT(program.document().recordCount(), ManyCards);
    program.end(); // before the person goes, whom it gives the questions back to
}

// Nobody presses a thousand times on OK, and Escape recovers nothing.
TEST(Shell, AScriptInADamagedFileCanBeStopped) {
    Program program(QByteArray(Cards) +
                    "script Giro\n  loop\n    set Nome = Nome & \"!\"\n    go to record next or exit loop\n");
    damageCards(program);
    program.start();
    const dialogs::User person({[] { dialogs::click(1); }, [] { dialogs::click(2); },
                                [] { QTest::keyClick(dialogs::front(), Qt::Key_Escape); }});
    program.key(Qt::Key_1, Qt::ControlModifier);
    EXPECT_TRUE(
        QTest::qWaitFor([&] { return program.shell().frame().idleNow(), person.doings.empty(); }, 20'000));
    EXPECT_EQ(scripts::state(), scripts::State::Idle);
    EXPECT_EQ(program.document().recordCount(), ManyCards);
}

TEST(Shell, ADamagedFileKeepsNobodyInTheProgram) {
    constexpr int Offer = 6932, Report = 29, Recover = 1, GoOn = 2, Cancel = 3;
    Program program(Cards);
    damageCards(program);

    struct Person : Answers {
        int choose(int alert, const std::vector<Text> &texts) override {
            if (alert != PartlyDamaged) return Answers::choose(alert, texts);
            ++told;
            return GoOn;
        }
        int told = 0; // by itself, whenever the program notices
    } person;
    person.choices = {Cancel, Recover};
    program.start();
    {
        const QuestionsScope scope(person);
        ASSERT_TRUE(program.window().cursor().goTo(200));
        program.window().refresh();
        program.click("Nome");
        program.type("Altro");
        EXPECT_FALSE(program.shell().quit());
        program.shell().frame().idleNow();
        program.shell().frame().idleNow();
        EXPECT_TRUE(program.shell().quit());
    }
    EXPECT_EQ(person.asked, (std::vector<int>{Offer, Offer, Report}));
    EXPECT_LE(person.told, 1);
    program.restart();
    EXPECT_EQ(program.value("Nome"), "Scheda 1");
    EXPECT_GT(program.document().recordCount(), 0);
    EXPECT_LT(program.document().recordCount(), ManyCards);
    program.end(); // before the person goes, whom it gives the questions back to
}

TEST(Shell, SavesAFileThatAnotherProgramTookAway) {
    Program program(
        "field Nome text\nlayout Scheda\n  body 100\n    field Nome 10 10 200 18\nrecord\n  Nome: Anna\n");
    program.settle();
    program.click("Nome");
    program.type("Bruno ");
    program.shell().frame().idle();
    Answers person;
    person.files = {"", program.path()}; // on second thoughts
    {
        const QuestionsScope scope(person); // the program may notice it at any time
        ASSERT_TRUE(QFile::remove(QString::fromStdString(program.path())));
        EXPECT_TRUE(
            QTest::qWaitFor([&] { return program.shell().frame().idle(), !person.asked.empty(); }, 20'000));
    }
    EXPECT_EQ(person.asked, (std::vector<int>{6929, 6929}));
    ASSERT_TRUE(QFile::exists(QString::fromStdString(program.path())));
    program.restart();
    EXPECT_EQ(program.value("Nome"), "Bruno Anna");

    // Whoever has typed until then may close at once.
    program.click("Nome");
    program.type("Carla ");
    program.shell().frame().idle();
    ASSERT_TRUE(QFile::remove(QString::fromStdString(program.path())));
    Answers leaving;
    leaving.files = {program.path()};
    program.shell().frame().idle();
    EXPECT_TRUE(leaving.asked.empty());
    EXPECT_TRUE(program.shell().quit());
    EXPECT_EQ(leaving.asked, std::vector<int>{6929});
    program.restart();
    EXPECT_EQ(program.value("Nome"), "Carla Bruno Anna");

    ASSERT_TRUE(QFile::remove(QString::fromStdString(program.path())));
    Answers nobody; // the alert is up as the computer is shut down
    dialogs::nobodyThere = true;
    program.shell().frame().closing();
    EXPECT_EQ(nobody.asked, std::vector<int>{6929});
}

TEST(Shell, SavesSuchAFileBeforeItsClosingScriptClosesIt) {
    Program program(
        "field Nome text\nlayout Scheda\n  body 100\n    field Nome 10 10 200 18\n"
        "script Saluto\n  set Nome = Nome & \"!\"\nclose with script Saluto\nrecord\n  Nome: Anna\n");
    program.click("Nome");
    program.type("Bruno ");
    program.shell().frame().idle();
    ASSERT_TRUE(QFile::remove(QString::fromStdString(program.path())));
    {
        Answers leaving;
        leaving.files = {program.path()};
        EXPECT_FALSE(program.shell().quit());
        scripts::runToEnd();
        EXPECT_TRUE(program.shell().quit());
        EXPECT_EQ(leaving.asked, std::vector<int>{6929});
    }
    program.restart();
    EXPECT_EQ(program.value("Nome"), "Bruno Anna!");
}

} // namespace

TEST(Shell, RecordsAreReachedByKeysButtonsAndNumber) {
    Program program(People);
    EXPECT_EQ(program.value("Nome"), "Anna");
    program.key(Qt::Key_Down, Qt::ControlModifier);
    EXPECT_EQ(program.value("Nome"), "Bruno");
    press(program, "item14");
    EXPECT_EQ(program.value("Nome"), "Carla");
    press(program, "item14"); // there is none behind
    program.key(Qt::Key_PageUp);
    EXPECT_EQ(program.value("Nome"), "Bruno");
    program.key(Qt::Key_PageDown);
    press(program, "item13");
    EXPECT_EQ(program.value("Nome"), "Bruno");
    program.key(Qt::Key_Escape);
    program.type("3\n");
    EXPECT_EQ(program.value("Nome"), "Carla");
    program.key(Qt::Key_Escape);
    program.type("1");
    program.key(Qt::Key_Escape);
    EXPECT_EQ(program.value("Nome"), "Carla") << "given up";
    EXPECT_EQ(control<QSpinBox>(program, "item12")->value(), 3);
    program.key(Qt::Key_Escape);
    program.type("99\n");
    EXPECT_EQ(program.value("Nome"), "Carla");
    EXPECT_EQ(program.keys(), program.window().window().widget());
}

TEST(Shell, AFieldThatRefusesItsValueKeepsItsRecord) {
    Program program(People);
    program.click("Nome");
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.key(Qt::Key_Delete);
    {
        User user({[] { QTest::keyClick(dialogs::front(), Qt::Key_Escape); }});
        press(program, "item14");
    }
    EXPECT_EQ(program.window().cursor().number(), 1);
    EXPECT_EQ(control<QSpinBox>(program, "item12")->value(), 1);
    EXPECT_EQ(program.inField(), "Nome");
}

TEST(Shell, LayoutsListsModesAndZoomFollowTheirControls) {
    Program program(People);
    DocumentWindow &window = program.window();
    program.key(Qt::Key_F2);
    QTest::keyClick(QApplication::activePopupWidget()->focusWidget(), Qt::Key_Down);
    QTest::keyClick(QApplication::activePopupWidget()->focusWidget(), Qt::Key_Return);
    program.settle();
    EXPECT_EQ(toQString(window.layout().name), "Elenco");
    ASSERT_TRUE(window.isList());
    program.key(Qt::Key_Down);
    EXPECT_EQ(program.value("Nome"), "Bruno") << "in a list the arrows go from record to record";
    program.choose(5, 9);
    EXPECT_FALSE(window.isList());

    program.key(Qt::Key_F3);
    EXPECT_EQ(window.zoom(), 150);
    press(program, "item23");
    EXPECT_EQ(window.zoom(), 100);
    press(program, "item23");
    EXPECT_EQ(window.zoom(), 150);
    for (int i = 0; i < 9; ++i)
        press(program, "item24");
    EXPECT_EQ(window.zoom(), 25);

    press(program, "item26");
    EXPECT_FALSE(window.statusAreaShown());
    program.key(Qt::Key_U, Qt::ControlModifier);
    EXPECT_EQ(window.mode(), Preview);
    program.key(Qt::Key_Tab);
    EXPECT_FALSE(ActiveEdit::isActive()) << "nothing is edited there";
}

TEST(Shell, ZoomingLeavesARecordNumberThatIsBeingTyped) {
    Program program(People);
    program.key(Qt::Key_Escape);
    program.type("3");
    program.key(Qt::Key_F3);
    EXPECT_EQ(program.window().zoom(), 150);
    program.key(Qt::Key_F3, Qt::ShiftModifier);
    EXPECT_EQ(program.window().zoom(), 100);
    program.key(Qt::Key_Return);
    EXPECT_EQ(program.value("Nome"), "Carla");
    program.key(Qt::Key_Escape);
    program.type("1");
    press(program, "item13");
    EXPECT_EQ(control<QSpinBox>(program, "item12")->text(), "2") << "the record that was gone to instead";
}

// In the size of paper, a screen of 96 dots for each inch shows a third more.
TEST(Shell, RealSizesEndAtTwiceThePaper) {
    Program program(People);
    DocumentWindow &window = program.window();
    const auto width = [&] { return window.placeOf({program.object("Nome"), 1, 1}).width(); };
    const int inDots = width();
    showRealSizes(true);
    EXPECT_NEAR(width(), inDots * window.widget()->logicalDpiY() / 72.0, 1);
    window.setZoom(300);
    EXPECT_EQ(window.zoom(), 200);
    EXPECT_FALSE(control<QWidget>(program, "item25")->isEnabled());
    showRealSizes(false);
    window.setZoom(300);
    EXPECT_EQ(window.zoom(), 300);
}

TEST(Shell, ComesBackToWhereItWasLeft) {
    Program program(People);
    program.choose(9, 8);
    program.window().goToLayout(layoutNames(program.document())[1].key);
    press(program, "item26");
    program.restart();
    EXPECT_EQ(program.value("Nome"), "Bruno");
    EXPECT_EQ(toQString(program.window().layout().name), "Elenco");
    EXPECT_FALSE(program.window().statusAreaShown());
}

// The notebook is without its large monitor today.
TEST(Shell, KeepsItsPlaceOnAScreenThatIsNotThere) {
    Program program(People);
    program.end();
    const auto place = [] { return Profile::varelo().text(settingsSection(), "Window", {}); };
    const QString elsewhere = "9000 100 700 500";
    Profile::varelo().write(settingsSection(), "Window", elsewhere);
    for (const bool moves : {false, true}) {
        Shell shell(false);
        shell.frame().show();
        program.settle();
        EXPECT_TRUE(shell.frame().screen()->geometry().contains(shell.frame().geometry().center()));
        if (moves) shell.frame().setWindowState(Qt::WindowNoState);
        if (moves) shell.frame().setGeometry(40, 50, 600, 400);
        program.settle();
        shell.quit(true);
        EXPECT_EQ(place(), moves ? "40 50 600 400" : elsewhere);
    }
    Profile::varelo().write(settingsSection(), "Window", "");
}

TEST(Shell, TellsThatAFileIsReadOnlyToWhomItMatters) {
    for (const auto &[rights, notices] : {std::pair("print", 0), {"edit", 1}}) {
        Program program((std::string("field Nome text\nrecord\npassword capo full access\npassword banco ") +
                         rights + " default\n")
                            .c_str());
        program.end();
        engine::Cursor other; // of another program
        ASSERT_EQ(engine::open(program.path(), true, other), engine::kOk);
        int told = 0;
        QTimer timer;
        QPointer<QWidget> answered; // on a busy machine it stays for a while
        QObject::connect(&timer, &QTimer::timeout, [&] {
            QWidget *const front = dialogs::front();
            if (!front || front == answered) return;
            answered = front;
            ++told;
            dialogs::click(1);
        });
        timer.start(20);
        program.start();
        ASSERT_TRUE(program.document().readOnly());
        EXPECT_EQ(told, notices) << rights;
    }
}

constexpr const char *PriceList = R"(
field Codice text
field Oggi text
  lookup Listino::Oggi
relationship Listino
  file Listino.TB3
  match Codice = Codice
layout Scheda
  body 100
    field Codice 10 10 200 18
script Apri
  open Listino.TB3
script Dietro
  open Listino.TB3 hidden
script Avanti
  open Listino.TB3
  set Codice = "b"
script Articolo
  go to related Listino
record
  Codice: a
password capo full access default
file Listino.TB3
field Codice text
field Oggi text = DataInTesto (DataOdierna)
layout Elenco
  body 100
    field Codice 10 10 200 18
layout Prezzi
  body 100
    field Codice 10 10 200 18
open with layout Prezzi
record
  Codice: a
password capo full access
password banco edit default
)";

TEST(Shell, AFileThatAScriptOpensComesToTheFrontOnItsLayout) {
    documentSettings().passwordRounds = 1;
    const std::pair<Qt::Key, const char *> cases[] = {{Qt::Key_1, "Listino, Prezzi"},
                                                      {Qt::Key_2, "Prova, Scheda"},
                                                      {Qt::Key_3, "Prova, Scheda"},
                                                      {Qt::Key_4, "Listino, Prezzi"}};
    for (const auto &[script, shown] : cases) {
        Program program(PriceList);
        ASSERT_FALSE(ApplyPassword(program.document(), "capo"));
        program.key(script, Qt::ControlModifier);
        ASSERT_TRUE(QTest::qWaitFor([] { return scripts::state() == scripts::State::Idle; }, 20'000));
        EXPECT_EQ(toQString(program.document().title() + ", " + program.window().layout().name), shown);
        ASSERT_EQ(openDocuments().size(), 2u);
        EXPECT_TRUE(openDocuments()[1]->may(PrivilegeFullAccess)) << "by the password of the calling file";
    }
}

std::string priceList(Program &program) {
    return QFileInfo(program.path().c_str()).path().toStdString() + "/Listino.TB3";
}

void leaveOnAnotherDay(Program &program) {
    program.end();
    const Answers answers;
    Document &other = **openDocument(priceList(program));
    Action action;
    FileSlot slot = other.write();
    const Bytes record = DBKeysBelow(slot, at::Records).at(0);
    ASSERT_TRUE(DBPut(slot, at::Records + record + fieldKeyByName(other, "Oggi"), "ieri"));
    ASSERT_TRUE(DBPut(slot, at::Today, "1/1/20"));
    ASSERT_FALSE(action.commit());
    ASSERT_FALSE(closeDocument(other));
}

TEST(Shell, AFileThatIsLookedUpInKnowsTheDay) {
    documentSettings().passwordRounds = 1;
    Program program(PriceList);
    leaveOnAnotherDay(program);
    program.start();
    program.click("Codice");
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.type("a\t");
    ActiveEdit::leave(Leave::Record);
    EXPECT_EQ(program.value("Oggi"),
              toQString(CurrentDateTimeText(DateType, program.document().formats())).toStdString());
}

TEST(Shell, WhoStopsTheWorkOfANewDayGoesOnWithoutIt) {
    documentSettings().passwordRounds = 1;
    Program program(PriceList);
    leaveOnAnotherDay(program);
    program.start();
    Answers person;
    person.stopAt = 0;
    program.key(Qt::Key_1, Qt::ControlModifier);
    ASSERT_TRUE(QTest::qWaitFor([] { return scripts::state() == scripts::State::Idle; }, 20'000));
    Text day;
    FileSlot slot = documentAt(priceList(program))->read();
    EXPECT_TRUE(DBGet(slot, at::Today, day) && day == "1/1/20") << day;
}

TEST(Shell, FileDialogsBeginBesideTheSolutionInFront) {
    Program program(People);
    const QTemporaryDir other;
    const QString path = other.filePath("Altro.TB3");
    ASSERT_EQ(maker::make("field Altro text\n", path.toStdString()), "");
    program.shell().open({path});
    User user({[&] {
        auto *dialog = qobject_cast<QFileDialog *>(dialogs::front());
        ASSERT_TRUE(dialog);
        EXPECT_EQ(dialog->directory(), QDir(other.path()));
        dialog->reject();
    }});
    questions().openFile("Dov'è il file?", "Soluzioni (*.TB3)");
}

TEST(Shell, ASecondStartHandsItsFilesOver) {
    qputenv("DISPLAY", ":7");
    Program program(People);
    const std::string other = program.path() + ".altro.TB3";
    ASSERT_EQ(maker::make("field Altro text\nrecord\n  Altro: qui\n", other), "");
    qputenv("DISPLAY", "localhost:10.0");
    EXPECT_FALSE(handToRunning({QString::fromStdString(other)})) << "its window would come up elsewhere";
    qputenv("DISPLAY", ":7.0");
    ASSERT_TRUE(handToRunning({QString::fromStdString(other)}));
    EXPECT_TRUE(QTest::qWaitFor([] { return openDocuments().size() == 2; }, 20000));
    EXPECT_EQ(program.value("Altro"), "qui");
    program.choose(8, 5);
    EXPECT_EQ(program.value("Nome"), "Anna");
}

TEST(Shell, ToldToEndItStoresAllThatIsNotRefused) {
    const QByteArray source =
        QByteArray(People).replace("field Anni number", "field Anni number\n  from \"0\" to \"120\"");
    struct {
        const char *name, *years, *keptName, *keptYears;
    } const cases[] = {
        {"Dora", "31", "Dora", "31"},
        {"Dora", "200", "Dora", "30"}, // a value that is refused
        {"", "31", "Anna", "30"},      // a record that is
    };
    for (const auto &[name, years, keptName, keptYears] : cases) {
        SCOPED_TRACE(years);
        Program program(source);
        for (const auto &[field, typed] : {std::pair("Nome", name), std::pair("Anni", years)}) {
            program.click(field);
            program.key(Qt::Key_A, Qt::ControlModifier);
            program.key(Qt::Key_Delete);
            program.type(typed);
        }
        QTimer::singleShot(0, [] { raise(SIGTERM); });
        QApplication::exec(); // nobody is asked
        program.restart();
        EXPECT_EQ(program.value("Nome"), keptName);
        EXPECT_EQ(program.value("Anni"), keptYears);
    }
}

TEST(Shell, ToldToEndItOpensNothingMore) {
    Program program(People);
    const std::string other = program.path() + ".altro.TB3";
    ASSERT_EQ(maker::make("field Altro text\n", other), "");
    QTimer::singleShot(0, [&] {
        raise(SIGTERM);
        EXPECT_TRUE(handToRunning({QString::fromStdString(other)}));
    });
    QApplication::exec();
    program.settle(); // it arrives
    EXPECT_EQ(openDocuments().size(), 1u);
}

TEST(Shell, EndsWithTheSessionUnlessSomethingIsToBeFinished) {
    Program program(People);
    const auto endsSession = [&] { return program.shell().endWithSession(); };
    const auto close = [] { QTest::keyClick(dialogs::front(), Qt::Key_Escape); };
    bool ended = true;
    {
        User user({[&] { QTimer::singleShot(0, qApp, [&] { ended = endsSession(); }); }, close, close});
        program.choose(Do::Sort.menu, Do::Sort.item);
    }
    EXPECT_FALSE(ended) << "in a dialog";
    program.click("Nome");
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.key(Qt::Key_Delete);
    {
        User user({close, close}); // the question about the missing name, and why the session goes on
        EXPECT_FALSE(endsSession());
    }
    EXPECT_EQ(program.inField(), "Nome");
    program.settle();
    program.type("Dora");
    EXPECT_TRUE(endsSession());
    EXPECT_TRUE(openDocuments().empty());
    program.restart();
    EXPECT_EQ(program.value("Nome"), "Dora");
}

// Whatever the closing script does in the record, or in another one.
TEST(Shell, ANewRecordIsStoredWhenItsFileCloses) {
    const struct {
        const char *steps;
        bool quits;
        const char *names; // afterwards
    } all[] = {{"set Visto = 1", true, "Anna,Dora,"},
               {"set Visto = 1", false, "Anna,Dora,"},
               {"new record\n  set Nome = \"Ultima\"", true, "Anna,Dora,Ultima,"},
               {"new record\n  set Nome = \"Ultima\"", false, "Anna,Dora,Ultima,"}};
    for (const auto &[steps, quits, names] : all) {
        SCOPED_TRACE(steps);
        Program program(("field Nome text\n  required\nfield Visto number\nlayout Scheda\n  body 100\n"
                         "    field Nome 10 10 200 18\nclose with script Chiude\nscript Chiude\n  " +
                         std::string(steps) + "\nrecord\n  Nome: Anna\n")
                            .c_str());
        program.choose(Do::NewRecord.menu, Do::NewRecord.item);
        program.click("Nome");
        program.type("Dora");
        if (quits)
            program.shell().frame().close();
        else
            program.key(Qt::Key_W, Qt::ControlModifier);
        ASSERT_TRUE(QTest::qWaitFor([] { return openDocuments().empty(); }));
        program.restart();
        RecordCursor record(program.document(), AllRecords);
        std::string found;
        for (bool more = record.goTo(1); more; more = record.step(1))
            found += getValue(record, program.field("Nome")).valueOr({}).text.text + ",";
        EXPECT_EQ(found, names);
        EXPECT_EQ(program.document().recordCount(), record.count());
    }
}

TEST(Shell, AValueThatItsFieldRefusesKeepsTheFileOpenBehindItsClosingScript) {
    for (const bool isWanted : {true, false}) { // the script's new record
        Program program(
            "field Nome text\n  required\nlayout Scheda\n  body 100\n    field Nome 10 10 200 18\n"
            "close with script Chiude\nscript Chiude\n  capture errors on\n  new record\n"
            "record\n  Nome: Anna\n");
        {
            bool isTold = false;
            User user({[&] {
                isTold = true;
                QTest::keyClick(dialogs::front(), Qt::Key_Escape);
            }});
            program.shell().frame().close();
            ASSERT_TRUE(QTest::qWaitFor([&] { return isTold && scripts::state() == scripts::State::Idle; }));
        }
        program.settle();
        ASSERT_EQ(program.inField(), "Nome");
        if (isWanted)
            program.type("Dora");
        else
            program.choose(Do::DeleteWithoutAsking.menu, Do::DeleteWithoutAsking.item);
        program.shell().frame().close();
        EXPECT_TRUE(openDocuments().empty()) << "its script has run";
        program.restart();
        EXPECT_EQ(program.document().recordCount(), isWanted ? 2 : 1);
    }
}

// It would write into the record that it came from. A closing script begins anew at the next closing.
TEST(Shell, AScriptThatClosesAFileEndsWhereThatStaysOpen) {
    Program program("field Nome text\nclose with script Avanti\nscript Avanti\n  capture errors on\n"
                    "  close Altra.TB3\n  new record\n  set Nome = \"Dora\"\nrecord\n  Nome: Anna\n"
                    "file Altra.TB3\nfield Nota text\n  required\nclose with script Chiude\nscript Chiude\n"
                    "  new record\nrecord\n  Nota: una\n");
    const QString path = QString::fromStdString(program.path());
    program.shell().open({QString(path).replace("Prova.TB3", "Altra.TB3"), path});
    {
        User user({[] { QTest::keyClick(dialogs::front(), Qt::Key_Escape); }});
        program.key(Qt::Key_W, Qt::ControlModifier);
        ASSERT_TRUE(QTest::qWaitFor([] { return scripts::state() == scripts::State::Idle; }));
    }
    EXPECT_EQ(program.inField(), "Nota");
    program.type("due");
    program.key(Qt::Key_W, Qt::ControlModifier);
    program.shell().open({path});
    EXPECT_EQ(program.value("Nome"), "Anna");
    program.shell().frame().close();
    ASSERT_TRUE(QTest::qWaitFor([] { return openDocuments().empty(); }));
    program.restart();
    EXPECT_EQ(program.document().recordCount(), 2);
}

// It may count the day's money.
TEST(Shell, AClosingScriptRunsAgainForWhoHasWorkedOn) {
    for (const bool isRefused : {true, false}) // else it stops by itself
        for (const bool worksOn : {false, true}) {
            SCOPED_TRACE(isRefused);
            Program program(("field Nome text\n  required\nfield Chiusure global number\nlayout Scheda\n"
                             "  body 100\n    field Nome 10 10 200 18\nclose with script Chiude\n"
                             "script Chiude\n  set Chiusure = Chiusure + 1\n  if Chiusure = 1\n    " +
                             std::string(isRefused ? "new record" : "insert text \"!\" in Nome\n    halt") +
                             "\nrecord\n  Nome: Anna\n")
                                .c_str());
            std::vector<std::function<void()>> answers;
            if (isRefused) answers.push_back([] { QTest::keyClick(dialogs::front(), Qt::Key_Escape); });
            {
                User user(answers);
                program.key(Qt::Key_W, Qt::ControlModifier);
                ASSERT_TRUE(QTest::qWaitFor([] { return scripts::state() == scripts::State::Idle; }));
            }
            if (isRefused) program.type("Dora\t");
            if (worksOn) {
                if (isRefused) program.choose(Do::NewRecord.menu, Do::NewRecord.item);
                program.click("Nome");
                program.type("Eva");
            }
            program.key(Qt::Key_W, Qt::ControlModifier);
            ASSERT_TRUE(QTest::qWaitFor([] { return openDocuments().empty(); }));
            program.restart();
            EXPECT_EQ(program.value("Chiusure"), worksOn ? "2" : "1");
        }
}

TEST(Shell, WhoClosesTwiceDoesNotCutTheClosingScriptShort) {
    Program program(
        "field Nome text\nclose with script Chiude\nscript Chiude\n  set Nome = \"chiuso\"\nrecord\n");
    for (int times = 0; times < 2; ++times)
        program.shell().frame().close();
    ASSERT_TRUE(QTest::qWaitFor([] { return openDocuments().empty(); }));
    program.restart();
    EXPECT_EQ(program.value("Nome"), "chiuso");
}

TEST(Shell, AFileThatClosesUnderANewRecordCountsTheOthers) {
    Program program(People);
    program.choose(Do::NewRecord.menu, Do::NewRecord.item);
    ASSERT_EQ(program.document().recordCount(), 4);
    ASSERT_FALSE(closeDocument(program.document()));
    program.restart();
    EXPECT_EQ(program.document().recordCount(), 3);
}

TEST(Shell, PreferencesHoldAtOnceAndAtTheNextStart) {
    Program program(People);
    {
        User user({[] { QTest::keyClicks(dialogs::item(15), "Aurora"); }, [] { dialogs::click(16); },
                   [] { QTest::keyClick(dialogs::front(), Qt::Key_Return); }});
        program.choose(29, 1);
    }
    for (const int times : {1, 2}) {
        EXPECT_TRUE(toQString(program.document().userName()).endsWith("Aurora")) << times;
        program.key(Qt::Key_U, Qt::MetaModifier);
        EXPECT_EQ(program.window().mode(), Preview) << times;
        documentSettings().userName.clear();
        Menus::useCommandKey(false);
        program.restart();
    }
    Profile profile = Profile::varelo();
    for (const auto &[written, on] :
         {std::pair{"0", false}, {"", false}, {"TRUE", true}, {"2", true}, {"no", false}}) {
        profile.write(settingsSection(), "CommandKey", written);
        loadPreferences();
        EXPECT_EQ(Menus::alternatives("Ctrl+U").size(), on ? 2 : 1) << written;
    }
    profile.write(settingsSection(), "CommandKey", "");
    loadPreferences();
}

TEST(Shell, DialingPreferencesAreSavedAndShownAgain) {
    Program program(People);
    Profile profile = Profile::varelo();
    QFile::remove(profile.path());
    profile.write(settingsSection(), "ModemSpeed", "2000");
    profile.write(settingsSection(), "ModemPort", "COM7");
    profile.write(settingsSection(), "Location1Prefixes", "0039");
    profile.write(settingsSection(), "Location", "Luna");
    const auto shown = [](int item) {
        auto *choices = qobject_cast<QComboBox *>(dialogs::item(item));
        return choices ? choices->currentText() : qobject_cast<QLineEdit *>(dialogs::item(item))->text();
    };
    const auto page = [](int number) {
        dialogs::front()->findChild<QTabWidget *>()->setCurrentIndex(number);
    };
    const auto typeInto = [](int item, const char *text) {
        QTest::keyClick(dialogs::item(item), Qt::Key_A, Qt::ControlModifier);
        QTest::keyClicks(dialogs::item(item), text);
    };
    const auto ok = [] { dialogs::click(1); };
    {
        User user({[&] {
                       EXPECT_EQ(shown(32), "2400") << "the next one that is enough";
                       EXPECT_EQ(shown(31), "COM1");
                       EXPECT_EQ(shown(48), "Ufficio") << "where there is none";
                       page(2);
                       typeInto(29, "DP");
                   },
                   [&] {
                       page(3);
                       typeInto(49, "0|2");
                   },
                   [] { QTest::keyClick(dialogs::item(48), Qt::Key_Up); },
                   [&] {
                       EXPECT_EQ(shown(49), "0039");
                       typeInto(52, "9");
                   },
                   ok});
        program.choose(29, 1);
    }
    EXPECT_EQ(profile.text(settingsSection(), "ModemSpeed"), "2000") << "nobody changed it";
    EXPECT_EQ(profile.text(settingsSection(), "Location2Prefixes"), "02|||");
    program.restart();
    User user({[&] {
                   EXPECT_EQ(shown(29), "DP");
                   EXPECT_EQ(shown(48), "Casa");
                   EXPECT_EQ(shown(49), "0039");
                   EXPECT_EQ(shown(52), "9");
                   page(2);
               },
               [] { dialogs::click(33); },
               [&] {
                   EXPECT_EQ(shown(29), "DT");
                   EXPECT_EQ(shown(32), "9600");
               },
               ok});
    program.choose(29, 1);
}

TEST(Shell, AKioskShowsTheSolutionAlone) {
    EXPECT_FALSE(isForKiosk());
    Program program(People);
    const QString title = program.shell().frame().windowTitle();
    const auto isFinding = [&] {
        program.key(Qt::Key_F, Qt::ControlModifier);
        return program.window().mode() == Find;
    };
    EXPECT_TRUE(isFinding());
    program.end();
    program.start(true);
    Frame &frame = program.shell().frame();
    EXPECT_EQ(frame.geometry(), frame.screen()->geometry());
    EXPECT_FALSE(frame.menuBar()->isVisible());
    EXPECT_EQ(frame.windowTitle(), title);
    EXPECT_FALSE(isFinding());
    program.click("Nome");
    EXPECT_TRUE(ActiveEdit::isActive());
}

TEST(Shell, AFullDiskIsToldOnceAndAgainAtTheEnd) {
    Program program(People);
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit full{1024, before.rlim_max};
    std::signal(SIGXFSZ, SIG_IGN); // then writing fails as on a full disk
    program.click("Nome");
    program.type("x");
    setrlimit(RLIMIT_FSIZE, &full);
    int told = 0;
    const auto goOn = [&] {
        ++told;
        dialogs::click(1);
    };
    {
        User user({goOn});
        program.key(Qt::Key_Enter);
        EXPECT_TRUE(QTest::qWaitFor([&] { return told == 1; }, 20'000));
    }
    EXPECT_EQ(told, 1);
    {
        User user({goOn});
        EXPECT_FALSE(program.shell().quit());
        EXPECT_TRUE(QTest::qWaitFor([&] { return told == 2; }, 20'000));
    }
    EXPECT_EQ(told, 2);
    setrlimit(RLIMIT_FSIZE, &before);
    program.restart();
    EXPECT_NE(program.value("Nome").find('x'), std::string::npos);
}

TEST(Shell, ASolutionHelpsByAScriptOfItsOwn) {
    Program program(R"(
field Nome text
script Chiama
  help
script Aiuto hidden
  set Nome = Nome & "?"
record
)");
    EXPECT_TRUE(isEnabled(Do::Help, frontCall()));
    program.choose(Do::Help.menu, Do::Help.item);
    scripts::runToEnd();
    EXPECT_EQ(program.value("Nome"), "?");
    program.choose(Do::ScriptsMenu, 1);
    scripts::runToEnd();
    EXPECT_EQ(program.value("Nome"), "??");
}

TEST(Shell, APasswordIsChangedByWhoKnowsIt) {
    Program program(People);
    documentSettings().passwordRounds = 1;
    EXPECT_FALSE(isEnabled({2, 1}, frontCall())) << "there is none";
    {
        Action action;
        ASSERT_TRUE(addPassword(program.document(), "uno", AllPrivileges));
        ASSERT_FALSE(action.commit());
    }
    ASSERT_FALSE(ApplyPassword(program.document(), "uno"));
    const auto fill = [](const char *old, const char *first, const char *second) {
        return [=] {
            const char *const texts[] = {old, first, second};
            for (int i = 0; i < 3; ++i) {
                QTest::keyClick(dialogs::item(3 + i), Qt::Key_A, Qt::ControlModifier);
                QTest::keyClicks(dialogs::item(3 + i), texts[i]);
            }
            dialogs::click(1);
        };
    };
    {
        const auto ok = [] { dialogs::click(1); };
        User user(
            {fill("due", "tre", "tre"), ok, fill("uno", "tre", "quattro"), ok, fill("uno", "tre", "tre")});
        program.choose(2, 1);
    }
    EXPECT_TRUE(ApplyPassword(program.document(), "uno")) << "a failure";
    EXPECT_FALSE(ApplyPassword(program.document(), "tre"));
}

TEST(Shell, APasswordLimitsWhatALayoutLetsDo) {
    documentSettings().passwordRounds = 1;
    Program program(R"(
field Nome text
layout Aperto
  body 100
    field Nome 10 10 200 18
layout Protetto
  body 200
    field Nome 10 10 200 18
    portal Righe 10 100 300 60 rows 3 may delete
      field Righe::Voce 1 1 200 18
layout Nascosto
  body 100
    field Nome 10 10 200 18
    button "Via" 10 40 100 60
      go to layout Aperto
record
  Nome: Anna
group Banco
  layout Protetto read only
  layout Nascosto hidden
password capo full access
password banco edit create delete group Banco default
relationship Righe
  file Righe.TB3
  match Nome = Nome
  create related
file Righe.TB3
field Nome text
field Voce text
record
  Nome: Anna
  Voce: Pane
file Prova.TB3
)");
    const std::vector<LayoutName> layouts = layoutNames(program.document());
    ASSERT_EQ(layouts.size(), 3u);
    for (size_t i = 0; i < 3; ++i) {
        program.window().goToLayout(layouts[i].key);
        program.click("Nome");
        EXPECT_EQ(ActiveEdit::isActive(), i < 2) << i;
        EXPECT_EQ(ActiveEdit::isWritable(), i == 0) << i;
    }
    program.window().goToLayout(layouts[1].key);
    for (const int row : {1, 2}) {
        program.click("Righe::Voce", row);
        program.key(Qt::Key_A, Qt::ControlModifier);
        EXPECT_NE(ActiveEdit::row(), 2) << "none begins there";
        for (const Command command : {Do::DeleteRecord, Do::DuplicateRecord, Do::Paste, Do::Cut})
            EXPECT_FALSE(isEnabled(command, frontCall())) << row;
        EXPECT_TRUE(row == 2 || isEnabled(Do::Copy, frontCall()));
    }
    program.window().goToLayout(layouts[2].key);
    program.clickAt({20, 50});
    EXPECT_EQ(program.window().layout().key, layouts[2].key) << "a button that is not seen does nothing";
    program.window().goToLayout(layouts[1].key);
    program.key(Qt::Key_F, Qt::ControlModifier);
    program.click("Nome");
    EXPECT_TRUE(ActiveEdit::isActive()) << "what is read can be found";
}

// Told once, and again when the program has moved.
TEST(Desktop, SolutionsOpenWithThisProgram) {
    const QTemporaryDir folder;
    const QString data = folder.filePath("dati");
    EXPECT_TRUE(writeDesktopEntries("/opt/nuova/$casa \"b\"/TBPRO40R", data));
    QFile entry(data + "/applications/TBPRO40R.desktop");
    ASSERT_TRUE(entry.open(QIODevice::ReadOnly));
    const QByteArray text = entry.readAll();
    EXPECT_TRUE(text.contains("\nExec=\"/opt/nuova/\\\\$casa \\\\\"b\\\\\"/TBPRO40R\" %F\n"))
        << text.toStdString();
    EXPECT_FALSE(writeDesktopEntries("/opt/nuova/$casa \"b\"/TBPRO40R", data));
    EXPECT_TRUE(writeDesktopEntries("/usr/bin/TBPRO40R", data));
    EXPECT_FALSE(writeDesktopEntries("/usr/bin/TBPRO40R", entry.fileName()))
        << "nothing can be written there";
}
