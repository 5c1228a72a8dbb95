// The whole program under real key presses and clicks; what it wrote is read with plain SQLite.
#include "catalogue/main/program_test.h"

#include "catalogue/archives/code.h"
#include "catalogue/core/ini.h"
#include "catalogue/core/tables.h"
#include "catalogue/core/util.h"

#include <QAccessible>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QTabWidget>
#include <signal.h>

using namespace catalogue;

namespace {

// Runs steps, one in each dialog that opens from now on.
void inDialogs(QList<std::function<void(QWidget *)>> steps) {
    auto *timer = new QTimer(qApp);
    QObject::connect(timer, &QTimer::timeout, [timer, steps]() mutable {
        QWidget *dialog = QApplication::activeModalWidget();
        if (!dialog) return;
        const auto step = steps.takeFirst();
        timer->stop(); // typing lets events through
        step(dialog);
        steps.isEmpty() ? timer->deleteLater() : timer->start();
    });
    timer->start(5);
}

class Program : public ProgramTest {
protected:
    void restart() {
        window->close();
        window.reset();
        start();
    }
    void key(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        QWidget *target = QApplication::focusWidget();
        QTest::keyClick(target ? target : window.get(), key, modifiers);
        if (QWidget *list = QApplication::activePopupWidget()) list->close(); // a lookup field opened it
    }
    void type(const QString &text) { QTest::keyClicks(QApplication::focusWidget(), text); }
    // A program of its own, which runs one of the disabled tests below.
    void startChild(QProcess &program, const QString &test) {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert("SCF_TEST_ARCHIVE", path);
        program.setProcessEnvironment(environment);
        program.start(QCoreApplication::applicationFilePath(),
                      {"--gtest_also_run_disabled_tests", "--gtest_filter=" + test});
    }
    template <class T> T *find(const QString &name) { return window->findChild<T *>(name); }
    void press(const QString &button) { ProgramTest::press(window.get(), button); }
    int count() { return window->list()->count(); }
};

} // namespace

TEST_F(Program, MovesThroughAllCollectionsByTabAndKey) {
    const QList<std::pair<Qt::Key, int>> keys{{Qt::Key_P, 7}, {Qt::Key_L, 0}, {Qt::Key_R, 1}, {Qt::Key_A, 2},
                                              {Qt::Key_V, 3}, {Qt::Key_S, 4}, {Qt::Key_M, 5}, {Qt::Key_O, 6}};
    std::map<std::string, int> places;
    for (const auto &[letter, collection] : keys) {
        key(letter, Qt::ControlModifier);
        EXPECT_EQ(session().iRacCorrente, collection);
        EXPECT_GT(count(), 0);
        EXPECT_EQ(window->grid()->rowCount(), count());
        forms::letEventsThrough();
        for (const char *button : {"cmdAddNew", "cmdCancella", "cmdDuplica"}) {
            const int place = find<QWidget>(button)->mapTo(window.get(), QPoint()).x();
            EXPECT_EQ(places.emplace(button, place).first->second, place)
                << "where it is, a click by habit must hit no other one";
        }
    }
    for (const auto &[letter, collection] : keys) {
        press(QStringLiteral("tabSelez(%1)").arg(collection));
        EXPECT_EQ(session().iRacCorrente, collection);
        // Every field of the field table stands on the page that the table names.
        auto *panel = find<QTabWidget>("panRecord");
        for (int i = 0; i < aCampi[collection].size(); ++i) {
            forms::Field *field = window->recordForm().field(i);
            ASSERT_TRUE(field) << aCampi[collection][i].control.toStdString();
            EXPECT_TRUE(panel->widget(aCampi[collection][i].page)->isAncestorOf(field->widget()));
            const auto *spoken = QAccessible::queryAccessibleInterface(field->widget());
            EXPECT_NE(spoken->relations(QAccessible::Label).isEmpty(), aCampi[collection][i].kind != "CHK")
                << "a screen reader could not say which field it is: " << i;
        }
    }
    EXPECT_TRUE(user.messages.isEmpty()) << user.messages.join('\n').toStdString();
}

TEST_F(Program, CreatesEditsDuplicatesAndDeletesInEveryCollection) {
    for (int collection = 0; collection < 8; ++collection) {
        window->SelezionaRaccolta(collection);
        const int before = count();
        const QString table = aRaccolte[collection].detailTable;
        key(Qt::Key_F12);
        QWidget *code = window->recordForm().field(0)->widget();
        code->setFocus();
        type("N" + QString::number(collection));
        key(Qt::Key_Return); // on to the title, or the masthead
        EXPECT_EQ(QApplication::focusWidget(), window->recordForm().field(1)->widget());
        if (collection != 1) type("L'albero \"blu\"");
        key(Qt::Key_F11);
        EXPECT_EQ(count(), before + 2);
        const QString where =
            QStringLiteral("FROM MAIN JOIN %1 ON RacID = %1.ID WHERE Cod = 'N%2'").arg(table).arg(collection);
        EXPECT_EQ(sql("SELECT count(*), count(DISTINCT RacID) " + where), "2|2");
        EXPECT_EQ(sql("SELECT DISTINCT Titolo " + where), collection == 1 ? "" : "L'albero \"blu\"");

        user.answers = {forms::Answer::No};
        press("cmdCancella");
        EXPECT_EQ(count(), before + 2);
        press("cmdCancella");
        EXPECT_EQ(count(), before + 1);
        EXPECT_TRUE(user.messages.last().startsWith("Vuoi veramente cancellare il record corrente (N"));
    }
    EXPECT_EQ(sql("PRAGMA integrity_check"), "ok");
    // Nothing is left of what was deleted.
    for (int collection = 0; collection < 8; ++collection)
        EXPECT_EQ(sql("SELECT count(*) FROM " + aRaccolte[collection].detailTable +
                      " WHERE ID NOT IN (SELECT RacID FROM MAIN)"),
                  "0");
}

TEST_F(Program, AKeyHeldDownOrADoubleClickMakesOneRecord) {
    const int before = count();
    for (const Qt::Key key : {Qt::Key_N, Qt::Key_D})
        for (int i = 0; i < 5; ++i)
            QTest::simulateEvent(QApplication::focusWidget(), true, key, Qt::AltModifier, {}, i > 0);
    EXPECT_EQ(count(), before + 2);
    for (const char *button : {"cmdAddNew", "cmdDuplica"}) {
        QTest::mouseClick(find<QWidget>(button), Qt::LeftButton);
        QTest::mouseDClick(find<QWidget>(button), Qt::LeftButton);
        QTest::mouseRelease(find<QWidget>(button), Qt::LeftButton);
    }
    EXPECT_EQ(count(), before + 4);
}

TEST_F(Program, EnterPressesTheButtonInUse) {
    const int before = count();
    find<QWidget>("cmdDuplica")->setFocus();
    key(Qt::Key_Return);
    EXPECT_EQ(count(), before + 1);
    find<QWidget>("cmdCancella")->setFocus();
    QTest::simulateEvent(find<QWidget>("cmdCancella"), true, Qt::Key_Return, {}, {}, true);
    EXPECT_EQ(count(), before + 1) << "held down since the field before";
    key(Qt::Key_Return);
    EXPECT_EQ(count(), before);
    key(Qt::Key_Return); // a question confirmed in haste deletes no other record
    key(Qt::Key_Return);
    EXPECT_EQ(count(), before);
}

TEST_F(Program, KeepsEditsAndItsPlaceOverARestart) {
    find<QLineEdit>("txtTitolo")->setFocus();
    key(Qt::Key_A, Qt::ControlModifier); // the text's own key, not the audio collection's
    type("Titolo cambiato");
    window->list()->moveNext(); // leaving the record saves it
    EXPECT_EQ(sql("SELECT count(*) FROM MAIN WHERE Titolo = 'Titolo cambiato'"), "1");
    find<QLineEdit>("txtTitolo")->setFocus();
    key(Qt::Key_End);
    type(" e altro");
    window->resize(760, 650);
    window->move(33, 44);
    restart();
    EXPECT_EQ(sql("SELECT count(*) FROM MAIN WHERE Titolo LIKE '% e altro'"), "1");
    EXPECT_EQ(window->size(), QSize(760, 650));
    EXPECT_EQ(window->pos(), QPoint(33, 44));
    window->showMaximized();
    restart();
    EXPECT_TRUE(window->isMaximized());
    window->close();
    window.reset();
    bScriviStr(scfIni("Application"), "Win_Stato", "0");
    start();
    EXPECT_EQ(QRect(window->pos(), window->size()), QRect(33, 44, 760, 650));
    window->resize(5000, 4000); // on a larger screen
    restart();
    EXPECT_TRUE(window->screen()->availableGeometry().contains(window->geometry()));
    window->close();
    window.reset();
    constexpr int Elsewhere = 150000; // on a screen that may be there again tomorrow
    bScriviStr(scfIni("Application"), "Win_X", QString::number(Elsewhere));
    start();
    EXPECT_TRUE(window->screen()->availableGeometry().contains(window->geometry()));
    restart();
    int stored = 0;
    EXPECT_TRUE(bLeggiInt(scfIni("Application"), "Win_X", &stored));
    EXPECT_EQ(stored, Elsewhere);
}

TEST_F(Program, WithoutAStartCollectionThereIsOnlyTheChoiceOfOne) {
    bScriviStr(scfIni("Application"), "RacAvvio", "9");
    restart();
    key(Qt::Key_F12);
    for (const char *button : {"cmdAddNew", "cmdEspandi", "cmdBar(0)"})
        press(button);
    EXPECT_FALSE(find<QWidget>("panRecord"));
    key(Qt::Key_M, Qt::ControlModifier);
    EXPECT_EQ(session().iRacCorrente, 5);
    EXPECT_TRUE(find<QWidget>("cmdAddNew")->isEnabled());
}

// Another user, or another program, deletes the record that is being edited.
TEST_F(Program, AnEditOrDeletionBelongsToItsOwnRecord) {
    const QString others = "SELECT group_concat(Cod || Titolo) FROM MAIN WHERE TipoRac = 0 AND Cod <> 'L002'";
    const QString before = sql(others);
    const auto code = [this] { return find<QLineEdit>("txtCod")->text(); };
    const auto click = [this](int row) {
        QTest::mouseClick(window->grid()->viewport(), Qt::LeftButton, {},
                          window->grid()->visualRect(window->grid()->model()->index(row, 0)).center());
        forms::letEventsThrough();
    };
    const auto loseEdited = [&] {
        sql("CREATE TABLE kept AS SELECT * FROM MAIN WHERE Cod = 'L002'");
        click(1);
        ASSERT_EQ(code(), "L002");
        find<QLineEdit>("txtTitolo")->setFocus();
        type("Cambiato ");
        sql("DELETE FROM MAIN WHERE Cod = 'L002'");
    };
    const auto bringBack = [&] {
        EXPECT_EQ(sql(others), before);
        EXPECT_EQ(window->grid()->rowCount(), 6);
        EXPECT_EQ(find<QLabel>("lblStatus")->text(), "Elenco completo: 6 records");
        EXPECT_EQ(window->list()->field("Cod"), code());
        sql("INSERT INTO MAIN SELECT * FROM kept; DROP TABLE kept");
        window->SelezionaRaccolta(0);
        window->list()->moveTo(0);
        user.messages.clear();
    };

    loseEdited();
    click(3); // goes to the record that was clicked, after a message
    EXPECT_EQ(code(), "L004");
    EXPECT_EQ(window->grid()->selectionModel()->selectedRows().value(0).row(), window->list()->row());
    EXPECT_EQ(user.messages.size(), 1);
    click(1);
    EXPECT_EQ(code(), "L003");
    bringBack();

    loseEdited();
    key(Qt::Key_F11); // what would be duplicated is no more
    EXPECT_EQ(user.messages.size(), 1);
    press("cmdEspandi");
    press("cmdEspandi");
    bringBack();

    loseEdited();
    key(Qt::Key_C, Qt::AltModifier);
    EXPECT_TRUE(user.messages.value(0).contains("(L002 Cambiato ")) << user.messages.join('|').toStdString();
    bringBack();

    // A record that is gone before anyone comes to it
    sql("CREATE TABLE kept AS SELECT * FROM MAIN WHERE Cod = 'L002'; DELETE FROM MAIN WHERE Cod = 'L002'");
    click(1);
    EXPECT_EQ(code(), "L001");
    EXPECT_EQ(user.messages.size(), 1);
    bringBack();

    // The current one and all before it: the list never stands on nothing.
    window->list()->moveLast();
    sql("DELETE FROM MAIN WHERE TipoRac = 0 AND Cod <> 'L003'");
    click(5);
    EXPECT_EQ(code(), "L003");
    EXPECT_EQ(window->grid()->currentRow(), 0);
}

TEST_F(Program, AVoiceThatIsNotInTheListPicksNoOther) {
    const QString publisher = "SELECT coalesce(TABEditoreID, 0) FROM MAIN WHERE Cod = 'L001'";
    const QString before = sql(publisher);
    auto *combo = find<forms::DataCombo>("cboEditore");
    combo->setFocus();
    for (const QChar letter : QString("Mondadori")) {
        QWidget *list = QApplication::activePopupWidget();
        QTest::keyClick(list ? list->focusWidget() : combo, letter.toLatin1());
    }
    ASSERT_TRUE(QApplication::activePopupWidget());
    QTest::keyClick(combo->view(), Qt::Key_Return);
    window->list()->moveNext();
    EXPECT_EQ(sql(publisher), before);
}

// Commands reach the window past an open list; what was typed in the list counts.
TEST_F(Program, CommandsCloseAnOpenList) {
    const QString author = "SELECT coalesce(TABAutoreID, 0) FROM MAIN WHERE Cod = 'L002'";
    const QString before = sql(author);
    struct {
        const char *typed;
        Qt::Key key;
        Qt::KeyboardModifiers modifiers;
        int added;
    } const cases[] = {{"", Qt::Key_F12, {}, 1},
                       {"", Qt::Key_N, Qt::AltModifier, 1},
                       {"dan", Qt::Key_F12, {}, 1},
                       {"", Qt::Key_F4, {}, 0}};
    for (const auto &[typed, pressed, modifiers, added] : cases) {
        const auto row = window->list();
        ASSERT_TRUE(row->find(archive::Recordset::First, "Cod = 'L002'"));
        auto *combo = find<forms::DataCombo>("cboAutore");
        combo->setFocus();
        combo->showPopup();
        ASSERT_TRUE(combo->droppedDown());
        const int records = count();
        for (const char *letter = typed; *letter; ++letter)
            QTest::keyClick(combo->view(), *letter);
        QTest::keyClick(combo->view(), pressed, modifiers);
        EXPECT_FALSE(combo->droppedDown());
        EXPECT_EQ(count(), records + added) << pressed;
        if (!*typed) {
            EXPECT_EQ(sql(author), before);
        } else {
            EXPECT_NE(sql(author), before);
            sql("UPDATE MAIN SET TABAutoreID = " + before + " WHERE Cod = 'L002'");
        }
    }
}

TEST_F(Program, ARecordDeletedByAnotherProgramIsNotReplacedUnderTheCursor) {
    window->list()->moveTo(0);
    find<QWidget>("txtTitolo")->setFocus();
    sql("DELETE FROM MAIN WHERE Cod = '" + find<QLineEdit>("txtCod")->text() + "'");
    const QString others = sql("SELECT group_concat(Titolo) FROM MAIN");
    find<QTimer>("timOra")->setInterval(0);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !user.messages.isEmpty(); }));
    find<QTimer>("timOra")->setInterval(5000);
    EXPECT_EQ(user.messages, QStringList("Il record e' stato cancellato da un altro programma"));
    EXPECT_TRUE(window->grid()->hasFocus());
    EXPECT_EQ(sql("SELECT group_concat(Titolo) FROM MAIN"), others);
}

TEST_F(Program, AListThatFailsLeavesNothingToDeleteByMistake) {
    session().dbArchivio->execute("DROP VIEW Q_AUD");
    press("tabSelez(2)");
    EXPECT_TRUE(user.messages.value(0).contains("modCuore!DBRefresh"))
        << user.messages.join('|').toStdString();
    for (const char *button : {"cmdCancella", "cmdAddNew", "cmdDuplica"})
        press(button);
    key(Qt::Key_F12);
    find<QAction>("mnuCancellaMultiplo")->trigger();
    EXPECT_EQ(user.messages.size(), 1);
    press("tabSelez(0)");
    EXPECT_EQ(count(), 7);
    EXPECT_TRUE(find<QWidget>("cmdAddNew")->isEnabled());
    EXPECT_FALSE(find<QWidget>("cmdBar(8)")->isEnabled());
}

TEST_F(Program, AnEditThatCannotBeWrittenIsLostOnlyWhenTheUserSaysSo) {
    sql("CREATE TRIGGER full BEFORE UPDATE ON MAIN BEGIN SELECT RAISE(ABORT, 'disco pieno'); END");
    find<QWidget>("txtTitolo")->setFocus();
    type("Nuovo ");
    press("tabSelez(3)");
    EXPECT_EQ(session().iRacCorrente, 0);
    EXPECT_TRUE(find<QLineEdit>("txtTitolo")->text().startsWith("Nuovo "));
    user.answers = {forms::Answer::Ok, forms::Answer::No};
    window->close();
    EXPECT_TRUE(window->isVisible());
    user.answers = {forms::Answer::Ok, forms::Answer::Yes};
    window->close();
    EXPECT_FALSE(window->isVisible());
    EXPECT_FALSE(session().dbArchivio);
}

// What belongs to one collection must not meet the commands of another.
TEST_F(Program, ACollectionWithoutItsVoicesLeavesNoCommands) {
    session().dbArchivio->execute("DROP TABLE TAB");
    press("tabSelez(3)");
    EXPECT_EQ(user.messages.size(), 1);
    EXPECT_EQ(find<QLabel>("panTitolo")->text() + find<QLabel>("lblStatus")->text(), "Raccolta Video");
    press("cmdCancella");
    EXPECT_EQ(user.messages.size(), 1);
    EXPECT_FALSE(window->list());
}

TEST_F(Program, AFailedCommandLeavesTheRecordAsTheUserHadIt) {
    const QString title = find<QLineEdit>("txtTitolo")->text();
    const QString counter = sql("SELECT ID FROM CONT");
    sql("DELETE FROM CONT");
    key(Qt::Key_F12);
    EXPECT_EQ(find<QLineEdit>("txtTitolo")->text(), title);
    sql("INSERT INTO CONT VALUES (" + counter + ')');

    // The row is written, and undone at the very end.
    auto &db = *session().dbArchivio;
    db.execute("PRAGMA foreign_keys = ON");
    db.execute("CREATE TABLE late (n REFERENCES CONT (ID) DEFERRABLE INITIALLY DEFERRED)");
    db.execute("CREATE TRIGGER late_t AFTER INSERT ON MAIN BEGIN INSERT INTO late VALUES (-7); END");
    key(Qt::Key_F12);
    EXPECT_EQ(user.messages.size(), 2);
    EXPECT_EQ(count(), 7);
    EXPECT_EQ(find<QLineEdit>("txtTitolo")->text(), title);
    db.execute("DROP TRIGGER late_t");

    find<QWidget>("txtTitolo")->setFocus();
    type("Nuovo ");
    db.execute("CREATE TRIGGER grd BEFORE UPDATE ON GRDCONFIG BEGIN SELECT RAISE(ABORT, 'no'); END");
    find<QAction>("mnuVarieSalva")->trigger();
    EXPECT_EQ(user.messages.size(), 3);
    EXPECT_EQ(find<QLineEdit>("txtTitolo")->text(), "Nuovo " + title);
}

TEST_F(Program, AListThatCannotBeReadAgainAfterADeletionLeavesNoCommands) {
    session().clauses[0].order = " ORDER BY [manca]";
    press("cmdCancella");
    key(Qt::Key_F12);
    EXPECT_EQ(user.messages.size(), 2);
    EXPECT_FALSE(find<QWidget>("cmdAddNew")->isEnabled());
}

TEST_F(Program, ARowThatCannotBeReadIsToldOfWheneverTheListComesToIt) {
    const QString query = sql("SELECT replace(sql, 'Q_LIB AS SELECT', 'Q_LIB AS SELECT "
                              "abs(iif(Cod = ''L003'', 1 << 63, 0)) AS Damaged,') "
                              "FROM sqlite_schema WHERE name = 'Q_LIB'");
    sql("DROP VIEW Q_LIB; " + query);
    window->SelezionaRaccolta(0);
    window->list()->moveNext();
    press("cmdCancella");
    EXPECT_EQ(user.messages.size(), 2);
    EXPECT_EQ(count(), 6);
    window->SelezionaRaccolta(2);
    window->SelezionaRaccolta(0);
    EXPECT_EQ(user.messages.size(), 3) << "its form is empty, and the record is not";
}

TEST_F(Program, AnotherOrderShowsItsFirstRecordWithItsTitle) {
    auto *pages = window->findChild<QTabWidget *>("panRecord");
    window->list()->moveTo(3);
    pages->setCurrentIndex(2);
    emit window->grid()->headClick(1);
    EXPECT_EQ(window->list()->row(), 0);
    EXPECT_EQ(pages->currentIndex(), 0) << "a note would go into a record that looks like the one before";
}

TEST_F(Program, NothingIsTypedBesideAListThatAnotherOrderHasEmptied) {
    session().clauses[0].filter = " WHERE MAIN.Cod = 'L001'";
    window->DBRefresh();
    find<QLineEdit>("txtCod")->setText("X");
    emit window->grid()->headClick(1);
    EXPECT_EQ(count(), 0);
    EXPECT_FALSE(find<QTabWidget>("panRecord")->isEnabled());
}

TEST_F(Program, AHeadingWithoutAColumnOrdersNothing) {
    sql("UPDATE GRDCONFIG SET NomeCampo = 'manca' WHERE NomeQuery = 'Q_LIB' AND Colonna = 0");
    window->SelezionaRaccolta(0);
    emit window->grid()->headClick(0);
    window->SelezionaRaccolta(0);
    EXPECT_EQ(count(), 7);
    EXPECT_TRUE(user.messages.isEmpty()) << user.messages.join('|').toStdString();
}

TEST_F(Program, TheListOfANewArchiveShowsWholeAmounts) {
    sql("UPDATE MAIN SET Valore = 250000000");
    const QAbstractItemView *grid = window->grid();
    for (const auto &[collection, column] : {std::pair(0, 7), std::pair(6, 6)}) {
        window->SelezionaRaccolta(collection);
        ASSERT_EQ(window->grid()->dataField(column), "Valore");
        EXPECT_GE(window->grid()->columnWidth(column), grid->sizeHintForColumn(column));
    }
}

TEST_F(Program, ADuplicateHasTheExactValue) {
    sql("UPDATE MAIN SET Valore = 1234.75 WHERE Cod = 'L001'");
    window->SelezionaRaccolta(0);
    EXPECT_EQ(find<QLineEdit>("txtValore")->text(), "1.235");
    key(Qt::Key_F11);
    EXPECT_EQ(sql("SELECT Valore FROM MAIN WHERE Cod = 'L001'"), "1234.75\n1234.75");
    type("Altro titolo");
    EXPECT_EQ(find<QLineEdit>("txtTitolo")->text(), "Altro titolo") << "in place of the former one";
}

TEST_F(Program, AnEmptyCollectionInvitesToCreateTheFirstRecord) {
    window->SelezionaRaccolta(2);
    window->CancellaMultiplo();
    EXPECT_EQ(count(), 0);
    EXPECT_EQ(sql("SELECT count(*) FROM AUDSUB"), "0"); // the tracks went with their items
    EXPECT_FALSE(find<QTabWidget>("panRecord")->isEnabled());
    EXPECT_FALSE(find<QPushButton>("cmdDuplica")->isEnabled());
    EXPECT_EQ(QApplication::focusWidget(), find<QWidget>("cmdAddNew"));
    press("cmdEspandi"); // a new record brings the form back
    EXPECT_FALSE(window->recordForm().window->isVisible());
    press("cmdAddNew");
    EXPECT_EQ(count(), 1);
    EXPECT_TRUE(window->recordForm().window->isVisible());
    EXPECT_TRUE(find<QTabWidget>("panRecord")->isEnabled());
    find<QLineEdit>("txtTitolo")->setText("Nuovo disco");
    press("cmdEspandi"); // the list alone shows what was typed
    EXPECT_EQ(window->list()->field("Titolo").toString(), "Nuovo disco");
    EXPECT_EQ(QApplication::focusWidget(), window->grid());
}

TEST_F(Program, DeletingTheWholeListSparesWhatIsNoLongerInTheFilter) {
    session().clauses[0].filter = " WHERE MAIN.Cod Like 'L*'";
    window->DBRefresh();
    const auto takeOut = [&] {
        find<QWidget>("txtCod")->setFocus();
        find<QLineEdit>("txtCod")->selectAll();
        type("X");
    };
    const auto current = [&] { return window->list()->field("Cod").toString(); };
    const auto question = [&] { return std::exchange(user.messages, {}).size(); };
    window->list()->moveTo(3);
    const QString next = window->list()->fieldAt(4, "Cod").toString();
    takeOut();
    for (int attempt = 0; attempt < 2; ++attempt) {
        user.answers = {forms::Answer::No};
        menu("mnuCancellaMultiplo");
        EXPECT_EQ(question(), 1);
        EXPECT_EQ(count(), 6);
        EXPECT_EQ(current(), next) << "a command for one record must not reach the first one";
        EXPECT_TRUE(window->grid()->hasFocus()) << "what is typed next would go into another record";
    }
    menu("mnuCancellaMultiplo");
    EXPECT_EQ(question(), 1);
    EXPECT_EQ(sql("SELECT group_concat(Cod) FROM MAIN WHERE TipoRac = 0"), "X");

    sql("UPDATE MAIN SET Cod = 'L001' WHERE Cod = 'X'");
    window->SelezionaRaccolta(0);
    ASSERT_EQ(count(), 1);
    takeOut();
    menu("mnuCancellaMultiplo");
    EXPECT_EQ(question(), 0) << "nothing is left to ask about";
    key(Qt::Key_Return); // one too many
    EXPECT_EQ(count(), 0);
    EXPECT_EQ(sql("SELECT group_concat(Cod) FROM MAIN WHERE TipoRac = 0"), "X");
}

TEST_F(Program, ADeletionLeadsToTheNeighbour) {
    session().clauses[0].filter = " WHERE MAIN.Cod Like 'L*'";
    session().clauses[0].order = " ORDER BY Cod";
    window->DBRefresh();
    const auto current = [&] { return window->list()->field("Cod").toString(); };
    sql("UPDATE MAIN SET Cod = 'X' WHERE Cod IN ('L001', 'L002', 'L005')"); // they stay in the list for now
    window->list()->moveTo(3);
    ASSERT_EQ(current(), "L004");
    press("cmdCancella");
    EXPECT_EQ(current(), "L006");
    window->list()->moveLast();
    press("cmdCancella");
    EXPECT_EQ(current(), "L006");
}

TEST_F(Program, WhoTypesOnDeletesNoWholeList) {
    forms::setQuestions(nullptr);
    inDialog([](QWidget *question) { QTest::keyClicks(question->focusWidget(), "musica sinfonica"); });
    menu("mnuCancellaMultiplo");
    forms::setQuestions(&user);
    EXPECT_EQ(count(), 7);
}

TEST_F(Program, EnterWalksTheFieldsOverThePages) {
    auto *panel = find<QTabWidget>("panRecord");
    window->recordForm().field(0)->widget()->setFocus();
    const int fields = int(aCampi[0].size());
    for (int i = 1; i <= fields; ++i) {
        if (aCampi[0][i - 1].control == "txtNote") { // a note takes the Enter key for itself
            key(Qt::Key_Return);
            EXPECT_EQ(QApplication::focusWidget(), find<QWidget>("txtNote"));
            window->recordForm().field(i)->widget()->setFocus();
            panel->setCurrentIndex(aCampi[0][i].page);
            continue;
        }
        key(Qt::Key_Return);
        EXPECT_EQ(QApplication::focusWidget(), window->recordForm().field(i % fields)->widget()) << i;
        EXPECT_EQ(panel->currentIndex(), aCampi[0][i % fields].page);
    }
}

TEST_F(Program, TabWalksThePagesAndATabBeginsAtItsFirstField) {
    auto *panel = find<QTabWidget>("panRecord");
    window->recordForm().field(0)->widget()->setFocus();
    for (int i = 0; i < 200 && panel->currentIndex() < 2; ++i) {
        ASSERT_TRUE(panel->isAncestorOf(QApplication::focusWidget()));
        key(Qt::Key_Tab);
    }
    EXPECT_EQ(QApplication::focusWidget(), find<QWidget>("cboProprieta"));
    key(Qt::Key_Backtab);
    EXPECT_EQ(panel->currentIndex(), 1);
    EXPECT_EQ(QApplication::focusWidget(), find<QWidget>("txtNote"));

    key(Qt::Key_F12);
    QTest::mouseClick(panel->tabBar(), Qt::LeftButton, {}, panel->tabBar()->tabRect(1).center());
    EXPECT_EQ(QApplication::focusWidget(), find<QWidget>("txtLibEdizione"));
    type("terza");
    key(Qt::Key_Backtab);
    ASSERT_EQ(panel->currentIndex(), 0);
    key(Qt::Key_Tab);
    type("quarta");
    EXPECT_EQ(find<QLineEdit>("txtLibEdizione")->text(), "quarta");

    window->list()->moveTo(0);
    window->grid()->setFocus();
    QTest::mouseClick(panel->tabBar(), Qt::LeftButton, {}, panel->tabBar()->tabRect(0).center());
    type("le"); // "Le avventure di Pinocchio"
    EXPECT_EQ(window->list()->row(), 0) << "meant for the page, and not for the list";
    key(Qt::Key_Up);
    key(Qt::Key_Down);
    EXPECT_EQ(window->list()->row(), 1) << "the same page of the next record";
}

TEST_F(Program, ANewRecordTakesTheKeysFromFind) {
    for (const Qt::Key command : {Qt::Key_F12, Qt::Key_F11}) {
        menu("mnuTrova");
        forms::letEventsThrough();
        ASSERT_EQ(QApplication::focusWidget()->objectName(), "cboCampo");
        key(command);
        forms::letEventsThrough();
        type("Nuovo");
        EXPECT_EQ(find<QLineEdit>("txtTitolo")->text(), "Nuovo");
    }
    EXPECT_EQ(count(), 9);
}

TEST_F(Program, WhatIsNoDateIsNeitherStoredNorLost) {
    const QString stored = "SELECT DtaAcq FROM MAIN WHERE Cod = 'L001'";
    const QString before = sql(stored);
    find<QTabWidget>("panRecord")->setCurrentIndex(2);
    auto *date = find<forms::DateEdit>("txtDtaAcq");
    const auto refused = [&] {
        forms::letEventsThrough();
        EXPECT_EQ(user.messages,
                  QStringList{"Specificare una data valida per il campo " + QString("Data di acquisto!")});
        EXPECT_EQ(date->text(), "31-02-2020");
        EXPECT_TRUE(date->hasFocus());
        EXPECT_EQ(sql(stored), before);
        user.messages.clear();
    };
    date->setFocus(Qt::TabFocusReason);
    type("31-02-2020");
    key(Qt::Key_Tab);
    refused();
    QTest::mouseClick(window->grid()->viewport(), Qt::LeftButton, {},
                      window->grid()->visualRect(window->grid()->model()->index(3, 0)).center());
    refused();
    EXPECT_EQ(window->list()->row(), 0);
    key(Qt::Key_F12);
    refused();
    menu("mnuEspandi");
    refused();
    EXPECT_FALSE(find<QAction>("mnuEspandi")->isChecked());
    type("28/2/2020");
    key(Qt::Key_Tab);
    window->list()->moveNext();
    EXPECT_EQ(sql(stored), QString::number(archive::daysFromDate({2020, 2, 28})));
    EXPECT_TRUE(user.messages.isEmpty());
}

TEST_F(Program, WhoTypesTooManyDigitsIsToldHowManyThereMayBe) {
    const QString stored = "SELECT Anno FROM MAIN WHERE Cod = 'L001'", before = sql(stored);
    find<QWidget>("txtAnno")->setFocus(Qt::TabFocusReason);
    type("20270");
    key(Qt::Key_F12);
    EXPECT_EQ(user.messages,
              QStringList{"Specificare un numero di al massimo 4 cifre per il campo " + QString("Anno!")});
    EXPECT_EQ(sql(stored), before);
    key(Qt::Key_Escape);
}

TEST_F(Program, AButtonIsPressedWhateverTheFieldHolds) {
    find<QWidget>("txtAnno")->setFocus(Qt::TabFocusReason);
    type("20270");
    auto *button = find<QWidget>("cmdCancella");
    QTest::mousePress(button, Qt::LeftButton);
    QTest::qWait(1);
    EXPECT_TRUE(user.messages.isEmpty()) << "a message would take the click";
    QTest::mouseRelease(button, Qt::LeftButton);
    EXPECT_EQ(sql("SELECT Anno FROM MAIN WHERE Cod = 'L001'"), "");
}

TEST_F(Program, ShowsWhatOthersHaveDeleted) {
    const auto tick = [this] { QMetaObject::invokeMethod(find<QTimer>("timOra"), "timeout"); };
    window->list()->moveLast();
    sql("DELETE FROM MAIN WHERE Cod IN ('L002', 'L003')");
    tick();
    EXPECT_EQ(window->grid()->rowCount(), 5);
    EXPECT_EQ(window->grid()->currentRow(), 4);
    EXPECT_EQ(find<QLabel>("lblStatus")->text(), "Elenco completo: 5 records");
    EXPECT_TRUE(user.messages.isEmpty());
    window->list()->moveTo(0);
    find<QWidget>("txtTitolo")->setFocus();
    type("x");
    sql("DELETE FROM MAIN WHERE Cod = 'L001'");
    tick();
    EXPECT_EQ(user.messages.size(), 1); // the edit went with its record
    EXPECT_EQ(find<QLineEdit>("txtCod")->text(), "L004");
}

TEST_F(Program, WhatIsTypedUnderAFilterStaysWhateverOthersChange) {
    const auto tick = [this] { QMetaObject::invokeMethod(find<QTimer>("timOra"), "timeout"); };
    session().clauses[0].filter = " WHERE MAIN.Cod = 'L002'";
    window->DBRefresh();
    ASSERT_EQ(count(), 1);
    find<QWidget>("txtTitolo")->setFocus();
    type("Mio ");
    sql("UPDATE MAIN SET Cod = 'L902' WHERE Cod = 'L002'");
    tick();
    key(Qt::Key_F12);
    EXPECT_EQ(sql("SELECT count(*) FROM MAIN WHERE Cod = 'L902' AND Titolo LIKE 'Mio %'"), "1");
    type("Appena fatto");
    sql("UPDATE MAIN SET Titolo = 'x' WHERE Cod = 'L001'; "
        "CREATE TRIGGER full BEFORE UPDATE ON MAIN BEGIN SELECT RAISE(ABORT, 'disco pieno'); END");
    tick();
    EXPECT_TRUE(user.messages.isEmpty()) << user.messages.join('\n').toStdString();
    EXPECT_FALSE(window->Salva());
    EXPECT_EQ(find<QLineEdit>("txtTitolo")->text(), "Appena fatto");
    sql("DROP TRIGGER full");
    EXPECT_TRUE(window->Salva());
    EXPECT_EQ(sql("SELECT count(*) FROM MAIN WHERE Titolo = 'Appena fatto'"), "1");
    menu("mnuEliminaFiltro");
    EXPECT_TRUE(window->grid()->hasFocus()) << "what is typed next would go into another record";
}

TEST_F(Program, VoicesThatOthersAddAreShownAndKept) {
    const QString author = "SELECT TABAutoreID FROM MAIN WHERE Cod = 'L002'";
    const auto give = [this](const char *id) {
        sql(QString("INSERT INTO TAB (ID, TipoTab, TipoRac, [Desc]) SELECT %1, TipoTab, TipoRac, 'Zanni %1' "
                    "FROM TAB WHERE ID = (SELECT TABAutoreID FROM MAIN WHERE Cod = 'L001'); "
                    "UPDATE MAIN SET TABAutoreID = %1 WHERE Cod = 'L002'")
                .arg(id));
    };
    auto *combo = find<forms::DataCombo>("cboAutore");
    give("7001");
    window->list()->moveNext(); // before the lists are read again
    combo->setFocus();
    combo->showPopup();
    QTest::keyClick(combo->view(), Qt::Key_Return);
    EXPECT_TRUE(window->Salva());
    EXPECT_EQ(sql(author), "7001");
    QMetaObject::invokeMethod(find<QTimer>("timOra"), "timeout");
    EXPECT_EQ(combo->text(), "Zanni 7001");
    give("7002");
    window->DBRefresh();
    window->list()->moveNext();
    EXPECT_EQ(combo->text(), "Zanni 7002");
}

TEST_F(Program, TheListBesideAFieldKnowsWhatItJustGaveUp) {
    auto *author = find<forms::DataCombo>("cboAutore");
    const qlonglong kept = author->value().toLongLong();
    sql("INSERT INTO TAB (ID, TipoTab, TipoRac, [Desc]) VALUES (7001, 'AUTORE', 0, 'Zanni')");
    window->DBRefresh();
    author->setValue(7001);
    EXPECT_TRUE(window->Salva());
    author->setValue(kept);
    inDialogs({[](QWidget *editor) {
        auto *voices = editor->findChild<forms::Grid *>("grd");
        voices->setCurrentRow(voices->rowCount() - 1);
        EXPECT_EQ(voices->cell(voices->currentRow(), 0), "Zanni");
        ProgramTest::press(editor, "cmdElimina");
        ProgramTest::press(editor, "cmdEsci");
    }});
    press("cmdApriTabella(3)");
    EXPECT_TRUE(user.messages.isEmpty()) << user.messages.join('|').toStdString();
    EXPECT_EQ(sql("SELECT count(*) FROM TAB WHERE ID = 7001"), "0");
    EXPECT_EQ(author->value(), kept);
}

TEST_F(Program, ASmallWindowShowsTheFieldInUseAndTakesNoKeys) {
    window->resize(660, 350);
    window->SelezionaRaccolta(3);
    EXPECT_LE(window->height(), 350);
    EXPECT_FALSE(find<QWidget>("tabSelez(3)")->visibleRegion().isEmpty());
    auto *first = find<QWidget>("txtTitolo"), *last = find<QWidget>("txtInizio");
    first->setFocus();
    EXPECT_TRUE(last->visibleRegion().isEmpty());
    last->setFocus();
    EXPECT_FALSE(last->visibleRegion().isEmpty());
    QTest::mouseClick(last->parentWidget(), Qt::LeftButton, {}, {2, 2}); // beside the fields
    EXPECT_TRUE(last->hasFocus());
}

TEST_F(Program, AnArrowOpensALookupListAndChangesNothing) {
    auto *author = find<QComboBox>("cboAutore");
    const QString before = author->currentText();
    author->setFocus();
    QTest::keyClick(author, Qt::Key_Down);
    QWidget *list = QApplication::activePopupWidget();
    ASSERT_TRUE(list);
    list->close();
    EXPECT_EQ(author->currentText(), before);
}

TEST_F(Program, TheSubCollectionBelongsToTheCurrentItem) {
    window->SelezionaRaccolta(2);
    window->list()->moveNext();
    const QString owner = window->list()->field("AUD.ID").toString();
    const int before = sql("SELECT count(*) FROM AUDSUB WHERE AudID = " + owner).toInt();
    inDialogs({[this](QWidget *sub) {
        EXPECT_TRUE(sub->windowTitle().startsWith("Sottoraccolta Brani - A002 La traviata"));
        sub->activateWindow();
        forms::letEventsThrough();
        QTest::keyClick(sub->focusWidget(), Qt::Key_F12);
        ProgramTest::press(sub, "cmdAddNew");
        user.answers = {forms::Answer::No};
        for (int answered = 0; answered < 2; ++answered) {
            ProgramTest::press(sub, "cmdCancella");
            EXPECT_EQ(sub->focusWidget()->objectName(), "grdSub") << "the next Enter asks for no track";
        }
        auto *list = sub->findChild<QWidget *>("cboSubAudAutoreTesto");
        list->setFocus();
        QTest::keyClick(list, Qt::Key_Return);
        EXPECT_EQ(sub->focusWidget()->objectName(), "txtSubAudNote") << "on to the next field";
        auto *title = sub->findChild<QLineEdit *>("txtSubAudTitolo");
        title->setFocus();
        QTest::keyClicks(title, "Brindisi");
        QTest::keyClick(title, Qt::Key_F11);
        QTest::keyClicks(sub->focusWidget(), "8"); // the copy's number
        QTest::keyClick(title, Qt::Key_Escape);
    }});
    key(Qt::Key_F9);
    EXPECT_EQ(user.messages, QStringList(2, "Vuoi veramente cancellare il record corrente?"));
    EXPECT_EQ(session().iRacCorrente, 2);
    EXPECT_EQ(sql("SELECT count(*) FROM AUDSUB WHERE AudID = " + owner).toInt(), before + 2);
    EXPECT_EQ(sql("SELECT AudID, NrBrano, NrSupporto FROM AUDSUB WHERE Titolo = 'Brindisi'"),
              owner + "|1|1\n" + owner + "|8|1")
        << "an edited track has its numbers";
}

// Another program deletes the item whose tracks are shown: the list behind the window goes to the next one.
TEST_F(Program, NoOtherItemGetsTheTracksOfADeletedOne) {
    window->SelezionaRaccolta(2);
    const QString owner = window->list()->field("AUD.ID").toString();
    const QString others = "SELECT count(*) FROM AUDSUB WHERE AudID IS NOT " + owner;
    const QString before = sql(others);
    inDialogs({[&](QWidget *sub) {
        sub->findChild<QLineEdit *>("txtSubAudTitolo")->setText("x");
        sql(QString("DELETE FROM MAIN WHERE RacID = %1; DELETE FROM AUD WHERE ID = %1; "
                    "DELETE FROM AUDSUB WHERE AudID = %1")
                .arg(owner));
        for (int i = 0; i < 2; ++i)
            ProgramTest::press(sub, "cmdAddNew");
        sub->findChild<QWidget *>("grdSub")->setFocus();
        sub->close();
    }});
    key(Qt::Key_F9);
    EXPECT_EQ(user.messages.size(), 2);
    EXPECT_EQ(sql(others), before);
    EXPECT_EQ(sql("SELECT count(*) FROM AUDSUB WHERE AudID = " + owner), "0");

    inDialogs({[](QWidget *sub) {
        EXPECT_EQ(sub->focusWidget()->objectName(), "grdSub") << "what is typed next changes no track";
        QTest::keyClick(sub->focusWidget(), Qt::Key_Tab);
        EXPECT_EQ(sub->focusWidget()->objectName(), "txtSubAudNrBrano");
        sub->close();
    }});
    press("cmdSubRac");
}

TEST_F(Program, ColumnsOfSubCollectionsKeepTheirWidths) {
    QList<int> widths;
    for (const int collection : {1, 1, 2, 1}) {
        window->SelezionaRaccolta(collection);
        inDialogs({[&](QWidget *sub) {
            auto *rows = sub->findChild<forms::Grid *>("grdSub");
            widths << rows->columnWidth(1);
            rows->setColumnWidth(1, 300 + collection);
            sub->close();
        }});
        press("cmdSubRac");
    }
    ASSERT_EQ(widths.size(), 4);
    EXPECT_EQ(widths[1], 301);
    EXPECT_LT(widths[2], 300);
    EXPECT_EQ(widths[3], 301);
}

TEST_F(Program, ASubCollectionThatTakesNoChangesCanStillBeLeft) {
    window->SelezionaRaccolta(2);
    for (const char *change : {"UPDATE", "DELETE"})
        sql(QString("CREATE TRIGGER no_%1 BEFORE %1 ON AUDSUB BEGIN SELECT RAISE(ABORT, 'no'); END")
                .arg(change));
    inDialogs({[this](QWidget *sub) {
        const auto press = [&](const char *name) { ProgramTest::press(sub, name); };
        auto *rows = sub->findChild<forms::Grid *>("grdSub");
        const int before = rows->rowCount();
        press("cmdCancella");
        EXPECT_EQ(rows->rowCount(), before);
        press("cmdAddNew");
        EXPECT_EQ(rows->rowCount(), before + 1);
        sub->findChild<QLineEdit *>("txtSubAudTitolo")->setText("x");
        user.answers = {forms::Answer::Ok, forms::Answer::No};
        press("cmdEsci");
        EXPECT_TRUE(sub->isVisible());
        press("cmdEsci");
        EXPECT_FALSE(sub->isVisible());
        sub->hide();
    }});
    key(Qt::Key_F9);
}

TEST_F(Program, AsksForTheAccessCodeAndKeepsOnlyAVerifier) {
    ConfWrite(*session().dbArchivio, "PWD", VerificatoreCodice(" Segreto "), 0);
    EXPECT_FALSE(sql("SELECT * FROM CFG").contains("segreto", Qt::CaseInsensitive));
    window->close();
    const auto code = [](const QString &text) {
        return [text](QWidget *prompt) {
            auto *box = prompt->findChild<QLineEdit *>("txtCodice");
            QTest::keyClicks(box, text);
            QTest::keyClick(box, Qt::Key_Return);
        };
    };
    frmMain other;
    const auto leave = [](QWidget *manager) {
        QTest::mouseClick(manager->findChild<QWidget *>("cmdEsci"), Qt::LeftButton);
    };
    inDialogs({code("sbagliato"), code("ancora"), leave});
    EXPECT_FALSE(other.bApriDB(Apertura::Percorso, path, true));
    EXPECT_EQ(user.messages, (QStringList{"Codice d'accesso errato!", "Codice d'accesso errato!"}));
    inDialogs({code("segreto")});
    EXPECT_TRUE(other.bApriDB(Apertura::Percorso, path, true));
    EXPECT_TRUE(ChiudiDB(session().dbArchivio));
}

TEST_F(Program, ArchiveCommandsCloseTheArchiveAndOpenItAgain) {
    const auto pressing = [](const char *button) {
        return [button](QWidget *dialog) {
            EXPECT_FALSE(session().dbArchivio);
            QTest::mouseClick(dialog->findChild<QWidget *>(button), Qt::LeftButton);
        };
    };
    bScriviStr(scfIni("ManArc"), "db_DirCopie", folder.path() + "/copie");
    bScriviStr(scfIni("ManArc"), "db_DirArc", folder.path());
    ASSERT_TRUE(QFile::copy(PROGRAMS "/modello.mdb", folder.filePath("vuoto.mdb")));
    find<QWidget>("txtTitolo")->setFocus();
    key(Qt::Key_End);
    type(" bis"); // the copy holds what was just typed
    inDialogs({pressing("cmdCopieSicurezzaHD")});
    find<QAction>("mnuCopie")->trigger();
    EXPECT_EQ(user.messages, QStringList{"Copia di sicurezza eseguita!"});
    EXPECT_EQ(count(), 7);
    path = folder.path() + "/copie/prova.mdb";
    EXPECT_EQ(sql("SELECT count(*) FROM MAIN WHERE Titolo LIKE '% bis'"), "1");

    inDialogs({pressing("cmdEsci")}); // no choice: the former archive comes back
    find<QAction>("mnuGestArc")->trigger();
    EXPECT_EQ(count(), 7);
    inDialogs({[&](QWidget *manager) {
        manager->findChild<QListWidget *>("lstFile")->setCurrentRow(1);
        pressing("cmdAprire")(manager);
    }});
    find<QAction>("mnuGestArc")->trigger();
    EXPECT_EQ(count(), 0);
    EXPECT_TRUE(window->windowTitle().endsWith("vuoto.mdb"));
}

// The archive that was open needs no code to come back, another one in its place does.
TEST_F(Program, LeavingTheManagerOpensNoOtherArchiveUnasked) {
    const QString coded = folder.filePath("segreto.mdb"), away = folder.filePath("altro.mdb");
    ASSERT_TRUE(QFile::copy(path, coded));
    ConfWrite(*archive::Database::open(coded), "PWD", VerificatoreCodice("segreto"), 0);
    const auto leaving = [](const std::function<void()> &work) {
        return [work](QWidget *manager) {
            work();
            QTest::mouseClick(manager->findChild<QWidget *>("cmdEsci"), Qt::LeftButton);
        };
    };
    QStringList prompts;
    const auto code = [&](QWidget *prompt) {
        prompts += prompt->objectName();
        QTest::keyClicks(prompt->findChild<QLineEdit *>("txtCodice"), "segreto");
        QTest::keyClick(prompt->findChild<QLineEdit *>("txtCodice"), Qt::Key_Return);
    };
    session().clauses[0].filter = " WHERE MAIN.Cod = 'L002'";
    inDialogs({leaving([] {})});
    find<QAction>("mnuGestArc")->trigger();
    EXPECT_EQ(count(), 1) << "the same archive keeps its filter";
    inDialogs({[&](QWidget *manager) {
        ProgramTest::press(manager, "cmdCorreggere");
        ProgramTest::press(manager, "cmdEsci");
    }});
    find<QAction>("mnuGestArc")->trigger();
    EXPECT_EQ(count(), 1) << "compressed, it is the same one";
    user.messages.clear();

    inDialogs({leaving([&] {
                   QFile::rename(path, away);
                   QFile::rename(coded, path);
                   ProgramTest::press(QApplication::activeModalWidget(), "cmdCorreggere");
                   user.messages.clear();
               }),
               code});
    find<QAction>("mnuGestArc")->trigger();
    EXPECT_EQ(prompts, QStringList{"frmAskPassword"});
    inDialogs({leaving([&] { archive::compact(path, path); })});
    find<QAction>("mnuGestArc")->trigger();
    EXPECT_EQ(prompts.size(), 1) << "the code is the one that was given";
    EXPECT_TRUE(user.messages.isEmpty()) << user.messages.join('\n').toStdString();
}

TEST_F(Program, WhoRenamesTheOpenArchiveGoesOnInIt) {
    bScriviStr(scfIni("ManArc"), "db_DirArc", folder.path());
    inDialogs({[](QWidget *manager) {
        inDialogs({[](QWidget *prompt) {
            prompt->findChild<QLineEdit *>("txtAsk")->setText("miei libri");
            ProgramTest::press(prompt, "cmdConferma");
        }});
        ProgramTest::press(manager, "cmdRinominare");
        ProgramTest::press(manager, "cmdEsci");
    }});
    find<QAction>("mnuGestArc")->trigger();
    EXPECT_EQ(count(), 7);
    EXPECT_EQ(session().sArchivioCorrente, folder.filePath("miei libri.mdb"));
}

TEST_F(Program, ALogoutEndsTheProgramThoughADialogIsOpen) {
    for (const char *file : {"/scf98", "/SIN.SIN", "/scf.ini"})
        ASSERT_TRUE(QFile::copy(PROGRAMS + QString(file), folder.path() + file));
    bScriviStr({folder.filePath("scf.ini"), "Application"}, "SuggAvvio", "1"); // the tip is that dialog
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("XDG_RUNTIME_DIR", folder.path()); // a lock of its own
    QProcess programs[2];                                 // the second one only says that there is another
    for (QProcess &program : programs) {
        program.setProcessEnvironment(environment);
        program.start(folder.filePath("scf98"), {path});
        ASSERT_TRUE(program.waitForStarted());
        QTest::qWait(2000);
    }
    for (QProcess &program : programs) {
        program.terminate();
        EXPECT_TRUE(program.waitForFinished(20000));
        EXPECT_EQ(program.exitStatus(), QProcess::NormalExit);
        program.kill();
        program.waitForFinished();
    }
}

TEST_F(Program, ALogoutFindsWhatWasTypedInAnyWindow) {
    window->SelezionaRaccolta(2);
    inDialogs({[this](QWidget *sub) {
        find<QLineEdit>("txtTitolo")->setText("Disco");
        find<QLineEdit>("txtDtaAcq")->setText("31-12-");
        sub->findChild<QLineEdit *>("txtSubAudTitolo")->setText("Brano");
        window->ScriviTutto();
        EXPECT_EQ(sql("SELECT count(*) FROM MAIN WHERE Titolo = 'Disco'"), "1");
        EXPECT_EQ(sql("SELECT count(*) FROM AUDSUB WHERE Titolo = 'Brano'"), "1");
        ProgramTest::press(sub, "cmdEsci");
    }});
    press("cmdSubRac");
}

TEST_F(Program, WhatIsTypedIsWrittenWhenTheScreenGoes) {
    window->close();
    QProcess program;
    startChild(program, "*LosesItsScreen");
    ASSERT_TRUE(program.waitForFinished(60000));
    EXPECT_EQ(program.exitCode(), 7) << program.readAllStandardError().toStdString();
    EXPECT_EQ(sql("SELECT Titolo, Valore, DtaAcq FROM MAIN WHERE ID = 1"), "Ultima|1500.0|35322");
    start();
}

TEST(Child, DISABLED_LosesItsScreen) {
    forms::Answers user;
    frmMain window;
    ASSERT_TRUE(window.bApriDB(Apertura::Percorso, qEnvironmentVariable("SCF_TEST_ARCHIVE"), true));
    window.Avvia();
    for (const auto &[field, text] :
         {std::pair("txtTitolo", "Ultima"), {"txtValore", "1.500"}, {"txtDtaAcq", "31-12-"}})
        window.findChild<QLineEdit *>(field)->setText(text);
    exit(7); // as Qt does
}

// An archive from elsewhere, whose list never ends.
TEST_F(Program, EscapeEndsALongFirstQueryAndTheNextStartDoesNotRepeatIt) {
    const auto noted = [] {
        QString last;
        bLeggiStr(scfIni("ManArc"), "db_LastNameOpen", &last);
        return last;
    };
    EXPECT_EQ(noted(), path);
    bScriviStr(scfIni("ManArc"), "db_LastNameOpen", "prima");
    window->close();
    sql("PRAGMA legacy_alter_table = ON; ALTER TABLE MAIN RENAME TO VERA; CREATE VIEW MAIN AS SELECT VERA.* "
        "FROM VERA, VERA b, VERA c, VERA d, VERA e, "
        "VERA f, VERA g, VERA h, VERA i, VERA j WHERE b.ID + c.ID + d.ID + e.ID + f.ID + g.ID + h.ID + i.ID "
        "+ j.ID < 0");
    QTimer escape;
    int pressed = 0;
    QObject::connect(&escape, &QTimer::timeout, [&] {
        ++pressed;
        QTest::keyClick(qApp->topLevelWidgets().first(), Qt::Key_Escape);
    });
    escape.start(50);
    start();
    escape.stop();
    EXPECT_GT(pressed, 0);
    EXPECT_FALSE(window->list());
    EXPECT_TRUE(user.messages.join(' ').contains("interrotta")) << user.messages.join('\n').toStdString();
    EXPECT_EQ(noted(), "prima");
}

// Killed at any moment, the program leaves whole items only.
TEST_F(Program, KilledWhileItCreatesItemsLeavesNoHalfOne) {
    window->close();
    for (int round = 0; round < 6; ++round) {
        QProcess program;
        startChild(program, "*CreatesForEver");
        QByteArray output;
        while (!output.contains("created")) {
            ASSERT_TRUE(program.waitForReadyRead(60000)) << output.toStdString();
            output += program.readAllStandardOutput();
        }
        QTest::qWait(20 + 37 * round);
        ::kill(pid_t(program.processId()), SIGKILL);
        program.waitForFinished();
        EXPECT_EQ(sql("PRAGMA integrity_check"), "ok");
        EXPECT_EQ(sql("SELECT count(*) FROM MAIN LEFT JOIN LIB ON LIB.ID = RacID WHERE TipoRac = 0 AND "
                      "LIB.ID IS NULL"),
                  "0");
        EXPECT_EQ(sql("SELECT count(*) FROM LIB WHERE ID NOT IN (SELECT RacID FROM MAIN)"), "0");
    }
    EXPECT_GT(sql("SELECT count(*) FROM LIB").toInt(), 7); // more than the samples
    start();
}

TEST(Child, DISABLED_CreatesForEver) {
    forms::Answers user;
    frmMain window;
    ASSERT_TRUE(window.bApriDB(Apertura::Percorso, qEnvironmentVariable("SCF_TEST_ARCHIVE"), true));
    window.Avvia();
    while (true) {
        window.TastoAddNew();
        puts("created");
        fflush(stdout);
    }
}
