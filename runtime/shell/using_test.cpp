// What people expect of windows and commands while they work in a solution.
#include "platform/toolbox/clipboard.h"
#include "runtime/commands/recordtext.h"
#include "runtime/records/finding.h"
#include "runtime/scripts/scripts.h"
#include "runtime/shell/program_test.h"

#include <QLabel>
#include <QMdiSubWindow>
#include <QPushButton>
#include <QWheelEvent>

using namespace shell;
using dialogs::User;

namespace {

constexpr const char *Orders = R"(
field Numero number
  enter serial 1 by 1
field Cliente text
  required
field Nota text
field Cifra text
  enter "x"
  protected
relationship Righe
  file Righe.TB3
  match Numero = Ordine
  create related
  delete related
layout Ordine
  body 400
    field Cliente 10 10 200 18
    field Nota 10 40 200 18 size 10
    field Cifra 10 70 200 18
    portal Righe 10 100 300 60 rows 3 scrolling may delete
      field Righe::Articolo 1 1 100 18
    button "Nuovo" 10 300 100 20
      new record
file Righe.TB3
field Ordine number
field Articolo text
table Ordine | Articolo
  1 | Pane
  1 | Vino
  1 | Sale
  1 | Olio
  2 | Riso
file Prova.TB3
table Numero | Cliente
  1 | Anna
  2 | Bruno
  3 | Carla
)";

Point16 middleOf(Program &program, const char *field, int row = 1) {
    const Rect16 box = program.window().placeOf({program.object(field), row, 1});
    return {int16_t(box.left + 3), int16_t(box.top + box.height() / 2)};
}

} // namespace

TEST(Using, GoesOnInTheSameFieldOfTheNextRecord) {
    Program program(Orders);
    program.click("Nota");
    program.type("prima");
    program.choose(Do::NextRecord.menu, Do::NextRecord.item);
    EXPECT_EQ(program.window().cursor().number(), 2);
    EXPECT_EQ(program.inField(), "Nota");
    program.type("seconda");
    program.key(Qt::Key_Enter);
    EXPECT_EQ(program.value("Nota"), "seconda");
}

TEST(Using, FillsTheNewRowOfEachRecord) {
    Program program(Orders);
    const auto go = [&](const auto &command) { program.choose(command.menu, command.item); };
    const auto type = [&](const char *article) {
        program.type(article);
        program.key(Qt::Key_Enter);
    };
    go(Do::NextRecord);
    program.click("Righe::Articolo", 2);
    program.type("Burro");
    go(Do::PreviousRecord);
    type("Latte");
    EXPECT_EQ(program.value("Righe::Articolo", 2), "Vino");
    EXPECT_EQ(program.value("Righe::Articolo", 5), "Latte");

    program.click("Righe::Articolo", 5);
    type("Latte fresco"); // he corrects what he has just typed
    program.click("Righe::Articolo", 5);
    go(Do::NextRecord);
    type("Miele");
    EXPECT_EQ(program.value("Righe::Articolo", 3), "Miele");

    program.click("Righe::Articolo", 3);
    program.key(Qt::Key_Tab); // to the empty one
    go(Do::PreviousRecord);
    type("Riso");
    EXPECT_EQ(program.value("Righe::Articolo", 6), "Riso");
}

TEST(Using, FillsNewRowsAfterALookAtAnOldOne) {
    Program program(Orders);
    program.click("Righe::Articolo", 3);
    program.choose(Do::NextRecord.menu, Do::NextRecord.item);
    program.click("Righe::Articolo", 2);
    program.type("Burro");
    program.key(Qt::Key_Tab);
    program.choose(Do::PreviousRecord.menu, Do::PreviousRecord.item);
    program.type("Latte");
    program.key(Qt::Key_Enter);
    EXPECT_EQ(program.value("Righe::Articolo", 3), "Sale");
}

TEST(Using, ARowIsNewUntilSomebodyComesBackToIt) {
    Program program(Orders);
    const auto go = [&](const auto &command) { program.choose(command.menu, command.item); };
    go(Do::NextRecord);
    for (const int row : {2, 3}) {
        program.click("Righe::Articolo", row);
        program.type("Aglio");
        program.key(Qt::Key_Enter);
    }
    program.click("Righe::Articolo", 2);
    go(Do::PreviousRecord);
    program.type("Mais");
    program.key(Qt::Key_Enter);
    EXPECT_EQ(program.value("Righe::Articolo", 2), "Vino");
    EXPECT_EQ(program.value("Righe::Articolo", 5), "Mais");

    go(Do::NextRecord);
    program.click("Righe::Articolo", 2);
    go(Do::PreviousRecord);
    program.type("Aceto");
    program.key(Qt::Key_Enter);
    EXPECT_EQ(program.value("Righe::Articolo", 2), "Aceto");
}

TEST(Using, CorrectsTheSameRowOfEachRecord) {
    Program program(Orders);
    const auto go = [&](const auto &command) { program.choose(command.menu, command.item); };
    program.click("Righe::Articolo", 2);
    program.type("Aceto");
    go(Do::NextRecord); // where the second row is empty
    go(Do::PreviousRecord);
    program.type("Olio");
    program.key(Qt::Key_Enter);
    EXPECT_EQ(program.value("Righe::Articolo", 2), "Olio");

    program.click("Righe::Articolo", 2);
    program.type("Buon ");
    go(Do::NextRecord);
    program.click("Nota");
    program.click("Righe::Articolo", 2); // by himself
    go(Do::PreviousRecord);
    program.type("Miele");
    program.key(Qt::Key_Enter);
    EXPECT_EQ(program.value("Righe::Articolo", 2), "Buon Olio");
}

TEST(Using, CopiesSizesAsTheyAreWhateverTheZoom) {
    Program program(Orders);
    program.window().setZoom(75);
    program.click("Nota");
    program.type("a");
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.key(Qt::Key_C, Qt::ControlModifier);
    std::vector<StyleRun> runs;
    SwapStyleScrap(GetScrap().get("styl").value_or(""), runs);
    ASSERT_FALSE(runs.empty());
    EXPECT_EQ(runs[0].style.text.size, 10);
}

TEST(Using, GoesToTheFieldThatWasRefused) {
    Program program(Orders);
    program.click("Cliente");
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.key(Qt::Key_Delete);
    program.click("Nota");
    {
        User user({[] { QTest::keyClick(dialogs::front(), Qt::Key_Return); }}); // back to the value
        program.key(Qt::Key_Enter);
    }
    EXPECT_EQ(program.inField(), "Cliente");
    ActiveEdit::revert();
}

TEST(Using, ProtectedFieldsAreForScriptsOnly) {
    Program program(Orders);
    program.click("Cifra");
    {
        User user({[] { dialogs::click(1); }}); // tells that it cannot be changed
        program.type("9");
    }
    program.key(Qt::Key_Enter);
    EXPECT_EQ(program.value("Cifra"), "x");
    RecordCursor cursor = program.window().cursor();
    EXPECT_FALSE(setValue(cursor, program.field("Cifra"), {TextType, {"9", {}, {}}}));
}

TEST(Using, PortalsScrollAndLoseTheirSelectedRow) {
    Program program(Orders);
    const Rect16 first = program.window().placeOf({program.object("Righe::Articolo"), 1, 1});
    const Point16 beside{int16_t(first.right + 60), int16_t(first.top + 5)};
    program.clickAt(beside);
    ASSERT_TRUE(ActiveEdit::isRow());
    {
        User user({[] { dialogs::click(1); }});
        program.key(Qt::Key_Delete);
    }
    EXPECT_EQ(program.value("Righe::Articolo", 1), "Vino");
    EXPECT_EQ(program.window().cursor().count(), 3);
    program.window().goToRecord(3);
    program.clickAt(middleOf(program, "Righe::Articolo", 3)); // there is one row, for a new record
    EXPECT_FALSE(ActiveEdit::isInField(&program.window()));
    program.clickAt(middleOf(program, "Righe::Articolo", 1));
    EXPECT_EQ(program.inField(), "Righe::Articolo");
}

TEST(Using, RevertingARowLeavesTheRecordAroundIt) {
    Program program(Orders);
    program.click("Nota");
    program.type("prima");
    program.click("Righe::Articolo", 2);
    EXPECT_FALSE(isEnabled(Do::RevertRecord, frontCall())) << "the row is as it was";
    program.type("x");
    {
        User user({[] { dialogs::click(1); }});
        program.choose(Do::RevertRecord.menu, Do::RevertRecord.item);
    }
    EXPECT_EQ(program.inField(), "Righe::Articolo");
    EXPECT_EQ(program.edited(), "Vino");
    program.key(Qt::Key_Enter);
    EXPECT_EQ(program.value("Nota"), "prima");
    EXPECT_EQ(program.value("Righe::Articolo", 2), "Vino");
}

TEST(Using, NewRowsTakeValuesFromTheRowBefore) {
    Program program(Orders);
    program.window().goToRecord(3);
    program.click("Righe::Articolo");
    program.type("Uno");
    ASSERT_TRUE(ActiveEdit::leave(Leave::Stay)); // there is an empty row below it now
    program.click("Righe::Articolo", 2);
    ASSERT_EQ(program.edited(), "");
    program.choose(Do::InsertFromLast.menu, Do::InsertFromLast.item);
    EXPECT_EQ(program.edited(), "Uno");
    program.key(Qt::Key_Enter);
    EXPECT_EQ(program.value("Righe::Articolo", 2), "Uno");
}

TEST(Using, PortalsScrollByTheirBarAndTheWheel) {
    Program program(Orders);
    const int field = program.object("Righe::Articolo");
    const Rect16 first = program.window().placeOf({field, 1, 1});
    const Point16 below{int16_t(first.left + 293), int16_t(first.top + 56)},
        thumb{below.h, int16_t(first.top + 5)};
    const auto firstRow = [&] { // of the five, with the empty one; three are seen
        for (int row = 1; row <= 3; ++row)
            if (program.window().placeOf({field, row, 1}).top == first.top) return row;
        return 0;
    };
    ASSERT_EQ(firstRow(), 1);
    program.clickAt(below);
    EXPECT_EQ(firstRow(), 3) << "by a page, as far as there are rows";
    QWidget *canvas = program.window().window().widget();
    const QPointF at(thumb.h - 100, thumb.v);
    QWheelEvent up(at, canvas->mapToGlobal(at), {}, {0, 120}, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase,
                   false);
    QTest::mouseMove(canvas, at.toPoint());
    QApplication::sendEvent(canvas, &up);
    program.settle();
    EXPECT_EQ(firstRow(), 2);
    program.window().goToRecord(2);
    program.window().goToRecord(1);
    EXPECT_EQ(firstRow(), 1) << "another record begins at its start";
}

TEST(Using, AScrolledPortalShowsTheRowsThatAreLeft) {
    Program program(Orders);
    const int field = program.object("Righe::Articolo");
    const int portal = program.window().layout().objects[size_t(field)].portal;
    program.window().showRow(portal, 5);
    ASSERT_EQ(program.window().drawing().firstRow(portal), 3);
    for (int rest = 4; rest > 1; --rest) {
        ASSERT_TRUE(ActiveEdit::enterRow(program.window(), portal, rest));
        program.choose(Do::DeleteWithoutAsking.menu, Do::DeleteWithoutAsking.item);
    }
    EXPECT_EQ(program.value("Righe::Articolo", 1), "Pane");
    EXPECT_EQ(program.window().drawing().firstRow(portal), 1);
}

TEST(Using, TheRowInUseGoesWithItsRecord) {
    Program program(Orders);
    const int portal = program.window().layout().objects[size_t(program.object("Righe::Articolo"))].portal;
    const Bytes relationship = program.window().layout().objects[size_t(portal)].relationship;
    for (const int row : {3, 4}) { // the second time it is the empty one
        ASSERT_TRUE(ActiveEdit::enter(program.window(), {program.object("Righe::Articolo"), row, 1}));
        program.type("Pepe");
        Answer<RecordCursor> first = RecordCursor::related(program.window().cursor(), relationship);
        ASSERT_TRUE(first);
        Action elsewhere;
        ASSERT_FALSE(deleteRecord(*first));
        ASSERT_FALSE(elsewhere.commit());
        program.settle();
        EXPECT_EQ(ActiveEdit::row(), row - 1);
        ASSERT_TRUE(ActiveEdit::leave());
    }
    EXPECT_EQ(program.value("Righe::Articolo", 1), "Pepe");
    EXPECT_EQ(program.value("Righe::Articolo", 3), "Pepe");
}

TEST(Using, AValueOutsideItsListCanBeAcceptedInTheEmptyRowToo) {
    Program program("field Numero number\nrelationship Righe\n  file Righe.TB3\n  match Numero = Ordine\n  "
                    "create related\n"
                    "layout Ordine\n  body 300\n    portal Righe 10 50 300 100 rows 4\n      field "
                    "Righe::Articolo 1 1 200 18\n"
                    "table Numero\n  1\nfile Righe.TB3\nvalue list Pane\n  Bianco\nfield Ordine "
                    "number\nfield Articolo text\n  in Pane\nfile Prova.TB3\n");
    for (const int row : {1, 2}) {
        program.click("Righe::Articolo", row);
        program.type("Nero");
        User user({[] { dialogs::click(1); }});
        program.key(Qt::Key_Tab);
        EXPECT_EQ(program.value("Righe::Articolo", row), "Nero");
    }
}

TEST(Using, ButtonsWorkInSummariesAndWithoutRecords) {
    const char *const layouts[] = {
        "layout A\n  body 100\n",
        "layout A list\n  body 20\n    field Nome 1 1 90 18\n  trailing grand summary 60\n"};
    for (const char *layout : layouts) {
        Program program(
            (std::string("field Nome text\n") + layout + "    button Nuovo 10 10 90 20\n      new record\n")
                .c_str());
        const int top = program.window().isList() ? 10 : 14;
        program.clickAt({30, int16_t(top + 6)});
        program.settle();
        EXPECT_EQ(program.window().cursor().count(), 1) << layout;
    }
}

TEST(Using, TabGoesFromLeftToRightWhateverTheFieldsLookLike) {
    Program program("value list Sigle\n  BO\nfield Città text\nfield Sigla text\nlayout Scheda\n  body 100\n"
                    "    field Città 10 10 90 18\n    field Sigla 110 10 90 18 menu Sigle\nrecord\n");
    program.key(Qt::Key_Tab);
    EXPECT_EQ(program.inField(), "Città");
}

TEST(Using, WhatAPersonBeginsAtARecordStaysThereWhenAScriptShowsTheNextOne) {
    Program program("value list Sigle\n  BO\n  RM\nfield Sigla text\nlayout Scheda\n  body 100\n"
                    "    field Sigla 10 10 90 18 menu Sigle\nscript Mostra\n  go to record first\n  pause 1\n"
                    "  go to record next\n  pause 1\n  go to record next\ntable Sigla\n  MI\n  TO\n  GE\n");
    program.choose(Do::ScriptsMenu, 1);
    scripts::runToEnd();
    ASSERT_EQ(scripts::state(), scripts::State::Paused);
    QTimer::singleShot(1500, [] {
        if (QWidget *menu = QApplication::activePopupWidget()) {
            QTest::keyClicks(menu, "RM");
            QTest::keyClick(menu, Qt::Key_Return);
        }
    });
    program.click("Sigla");
    EXPECT_TRUE(QTest::qWaitFor([&] { return program.window().cursor().number() == 2; }));
    EXPECT_EQ(program.value("Sigla"), "TO");
    QWidget *held = program.shell().frame().menuBar(); // it might be a picture that is taken along
    QTest::mousePress(held, Qt::LeftButton);
    QTest::qWait(1500);
    EXPECT_EQ(program.window().cursor().number(), 2);
    QTest::mouseRelease(held, Qt::LeftButton);
    EXPECT_TRUE(QTest::qWaitFor([] { return scripts::state() == scripts::State::Idle; }));
    EXPECT_EQ(program.window().cursor().number(), 3);
    program.window().goToRecord(1);
    EXPECT_EQ(program.value("Sigla"), "RM") << "the script has waited until it was chosen";
}

TEST(Using, AScriptThatGoesOnByItselfWaitsForWhoTypesOrChooses) {
    Program program("value list Sigle\n  BO\n  RM\nfield Nota text\nfield Sigla text\nlayout Scheda\n"
                    "  body 100\n    field Nota 10 10 200 60\n    field Sigla 10 80 90 18 popup Sigle\n"
                    "script Mostra\n  loop\n    pause 1\n    go to record next or exit loop\n"
                    "table Nota\n  uno\n  due\n  tre\n  quattro\n  cinque\n");
    program.choose(Do::ScriptsMenu, 1);
    scripts::runToEnd();
    program.click("Nota");
    program.key(Qt::Key_A, Qt::ControlModifier);
    for (const char letter : std::string("adagio")) {
        program.type(QChar(letter));
        QTest::qWait(300);
    }
    const auto isOn = [&](int record) {
        return QTest::qWaitFor([&] { return program.window().cursor().number() == record; }, 3000);
    };
    EXPECT_TRUE(isOn(2));
    program.click("Sigla");
    QTest::qWait(2500);
    program.type("R\n");
    EXPECT_TRUE(isOn(3));
    program.click("Sigla");
    program.type("bo"); // as by a scanner: nothing is left to choose
    EXPECT_TRUE(isOn(4));
    EXPECT_TRUE(isOn(5));
    program.click("Nota");
    for (int i = 0; i < 10 && scripts::state() != scripts::State::Idle; ++i) {
        program.type("8001234567890"); // code upon code
        QTest::qWait(400);
    }
    EXPECT_EQ(scripts::state(), scripts::State::Idle);
    const std::pair<const char *, const char *> stored[] = {
        {"adagio", ""}, {"due", "RM"}, {"tre", "bo"}, {"quattro", ""}};
    for (int i = 0; i < 4; ++i) {
        program.window().goToRecord(i + 1);
        EXPECT_EQ(program.value("Nota"), stored[i].first);
        EXPECT_EQ(program.value("Sigla"), stored[i].second);
    }
}

TEST(Using, AFieldsMenuDoesNotOpenAboveAnotherOne) {
    Program program("value list Sigle\n  BO\n  RM\nfield Sigla text\nlayout Scheda\n  body 100\n"
                    "    field Sigla 10 10 90 18 menu Sigle\nscript Mostra\n  go to field Sigla\n  pause 1\n"
                    "  go to record next\ntable Sigla\n  MI\n  TO\n");
    QMenu *file = program.shell().frame().menuBar()->actions()[0]->menu();
    file->popup({0, 0});
    program.choose(Do::ScriptsMenu, 1);
    scripts::runToEnd();
    program.shell().frame().idleNow();
    EXPECT_EQ(QApplication::activePopupWidget(), file);
    EXPECT_TRUE(QTest::qWaitFor([&] { return program.window().cursor().number() == 2; }));
    file->close();
}

TEST(Using, AnotherModeEndsAScriptThatWaits) {
    Program program("field Nome text\nscript Attende\n  pause\n  set Nome = \"dopo\"\nrecord\n");
    program.choose(Do::ScriptsMenu, 1);
    scripts::runToEnd();
    ASSERT_EQ(scripts::state(), scripts::State::Paused);
    program.choose(Do::FindMode.menu, Do::FindMode.item);
    EXPECT_EQ(program.window().mode(), windows::Find);
    EXPECT_EQ(scripts::state(), scripts::State::Idle);
    program.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
    EXPECT_EQ(program.value("Nome"), "");
}

TEST(Using, AScriptThatNobodyMayStopEndsTheProgramItself) {
    Program program("field Nome text\nscript Attende\n  allow stop off\n  pause\n  quit\n  set Nome = "
                    "\"dopo\"\nrecord\n");
    program.choose(Do::ScriptsMenu, 1);
    scripts::runToEnd();
    program.shell().frame().close();
    ASSERT_FALSE(openDocuments().empty()) << "a person cannot";
    scripts::resume();
    scripts::runToEnd();
    EXPECT_TRUE(openDocuments().empty());
    EXPECT_FALSE(program.shell().frame().isVisible());
}

// Whoever ends it, and whatever else runs.
TEST(Using, ScriptsOfOtherFilesEndWithTheProgram) {
    constexpr int Waits = 1, Quits = 2, GoesRound = 3;
    for (const std::vector<int> &scripts : {std::vector{Waits}, {Waits, Quits}, {GoesRound}}) {
        SCOPED_TRACE(scripts.back());
        Program program("field Nome text\nclose with script Chiude\nscript Chiude\n  set Nome = \"chiuso\"\n"
                        "record\nfile Altra.TB3\nfield Nota text\n"
                        "script Attende\n  pause\n  set Nota = \"dopo\"\nscript Esce\n  quit\n"
                        "script Gira\n  loop\n    exit loop if Nota = \"mai\"\nrecord\n");
        const QString other = QString::fromStdString(program.path()).replace("Prova.TB3", "Altra.TB3");
        program.shell().open({other});
        for (const int script : scripts)
            program.choose(Do::ScriptsMenu, script);
        if (scripts.back() != Quits) program.shell().frame().close();
        EXPECT_TRUE(QTest::qWaitFor([] { return openDocuments().empty(); }));
        program.restart();
        EXPECT_EQ(program.value("Nome"), "chiuso");
        program.shell().open({other});
        EXPECT_EQ(program.value("Nota"), "");
    }
}

TEST(Using, AScriptWaitsOnWhereItsRecordKeepsTheProgramOpen) {
    Program program("field Nome text\n  required\nfield Nota text\nlayout Scheda\n  body 100\n"
                    "    field Nome 10 10 200 18\nscript Nuovo\n  new record\n  pause\n  set Nota = Nome\n");
    program.choose(Do::ScriptsMenu, 1);
    ASSERT_TRUE(QTest::qWaitFor([] { return scripts::state() == scripts::State::Paused; }));
    {
        User user({[] { QTest::keyClick(dialogs::front(), Qt::Key_Escape); }});
        program.shell().frame().close();
    }
    program.type("Dora");
    scripts::resume();
    scripts::runToEnd();
    EXPECT_EQ(program.value("Nota"), "Dora");
}

TEST(Using, APersonCancelsAScriptThatWaitsForRequests) {
    Program program("field Nome text\nscript Chiede\n  find mode\n  pause\n  set Nome = \"dopo\"\nrecord\n");
    program.choose(Do::ScriptsMenu, 1);
    scripts::runToEnd();
    ASSERT_EQ(scripts::state(), scripts::State::Paused);
    ASSERT_EQ(program.window().mode(), windows::Find);
    program.shell().frame().findChild<QPushButton *>("item35")->click();
    EXPECT_EQ(scripts::state(), scripts::State::Idle);
    EXPECT_EQ(program.window().mode(), windows::Browse);
}

TEST(Using, ALayoutsButtonsAnswerAScriptThatWaitsForRequests) {
    constexpr const char *Source = R"(
field Nome text
field Esito global text
field Conta global number
layout Cerca
  body 200
    field Nome 10 10 200 18
    button "Trova" 10 40 80 20
      perform find
    button "Annulla" 100 40 80 20
      browse
    button "Bruno" 190 40 80 20
      perform Bruno
script Chiede
  find mode
  pause
  set Nome = Nome & "a"
  perform find
  set Esito = Nome
script "Chiede solo"
  if Esito = ""
    find mode
    pause
script Ripete
  loop
    if Conta = 1
      perform find
      set Esito = Nome
    exit loop if Conta = 1
    set Conta = 1
    find mode
    pause
script "Aspetta in un record"
  pause
  set Esito = Nome
script Bruno
  perform find Nome Bruno
table Nome
  Anna
  Bruno
  Carla
)";
    constexpr int Finds = 0, Cancels = 1, FindsElse = 2;
    const struct {
        int script, button;
        scripts::State state;
        const char *shown, *outcome;
    } cases[] = {
        {1, Finds, scripts::State::Idle, "Carla", "Carla"}, {1, Cancels, scripts::State::Idle, "Anna", ""},
        {1, FindsElse, scripts::State::Idle, "Bruno", ""},  {2, Finds, scripts::State::Idle, "Carla", ""},
        {3, Finds, scripts::State::Idle, "Carla", "Carla"}, {4, Cancels, scripts::State::Paused, "Anna", ""},
        {4, FindsElse, scripts::State::Paused, "Bruno", ""}};
    for (const auto &[script, button, state, shown, outcome] : cases) {
        SCOPED_TRACE(std::to_string(script) + " " + std::to_string(button));
        Program program(Source);
        program.choose(Do::ScriptsMenu, script);
        scripts::runToEnd();
        ASSERT_EQ(scripts::state(), scripts::State::Paused);
        if (program.window().findMode()) {
            program.choose(Do::NewRecord.menu, Do::NewRecord.item);
            EXPECT_EQ(program.window().cursor().count(), 2) << "another request";
            program.choose(Do::DeleteRecord.menu, Do::DeleteRecord.item);
            program.click("Nome");
            program.type("c");
        }
        program.clickAt({int16_t(20 + 90 * button), 50});
        scripts::runToEnd();
        EXPECT_EQ(scripts::state(), state);
        EXPECT_EQ(program.window().mode(), windows::Browse);
        EXPECT_EQ(program.value("Nome"), shown);
        EXPECT_EQ(program.value("Esito"), outcome);
    }
}

// A script that has led nowhere leaves it so.
TEST(Using, AWindowThatShowsNoRecordSaysHowAllComeBack) {
    for (const char *rights : {"few menus", ""}) {
        Program program(
            (std::string("field Nome text\nrelationship Pari\n  match Nome = Nome\nlayout Scheda\n"
                         "  body 100\n    field Nome 10 10 200 18\n    button \"Pari\" 10 40 80 20\n"
                         "      perform Vai\nscript Vai\n  go to related Pari only\n"
                         "record\nrecord\n  Nome: Anna\npassword capo full access\n"
                         "password banco edit ") +
             rights + " default\n")
                .c_str());
        program.clickAt({20, 50});
        scripts::runToEnd();
        program.settle();
        ASSERT_EQ(program.window().cursor().count(), 0);
        const auto *said = program.shell().frame().findChild<QLabel *>("sorted");
        EXPECT_EQ(said->text().contains("Ctrl+J"), !*rights) << "who has that key";
        program.key(Qt::Key_J, Qt::ControlModifier);
        EXPECT_EQ(program.window().cursor().count(), *rights ? 0 : 2);
    }
}

// Its global field takes the next word.
TEST(Using, ASearchPageGoesOnAfterASearchInVain) {
    Program program(R"(
field Nome text
field Cerca global text
layout Cerca
  body 200
    field Nome 10 10 200 18
    field Cerca 10 40 200 18
    button "Trova" 10 70 80 20
      perform Trova
layout "Senza pulsanti"
  body 200
    field Nome 10 10 200 18
    field Cerca 10 40 200 18
script Trova
  capture errors on
  find mode
  set Nome = Cerca
  perform find
script Copia
  copy in Cerca
script Va
  go to layout "Senza pulsanti"
  go to field Cerca
table Nome
  Anna
)");
    const auto find = [&] {
        program.clickAt({20, 80});
        scripts::runToEnd();
    };
    program.click("Cerca");
    program.type("zoe");
    find();
    ASSERT_EQ(program.window().cursor().count(), 0);
    program.choose(Do::ScriptsMenu, 2);
    scripts::runToEnd();
    EXPECT_EQ(GetScrap().get("TEXT"), "zoe");
    program.key(Qt::Key_Enter);
    program.type("\t");
    EXPECT_EQ(program.inField(), "Cerca") << "others need a record";
    program.type("\t");
    EXPECT_EQ(program.inField(), "Cerca");
    program.key(Qt::Key_Enter);
    program.choose(Do::ScriptsMenu, 3);
    scripts::runToEnd();
    const QImage entered = program.window().widget()->grab().toImage();
    program.key(Qt::Key_Enter);
    EXPECT_NE(program.window().widget()->grab().toImage(), entered) << "the form stood there till then";
    {
        User user({[] { QTest::keyClick(dialogs::front(), Qt::Key_Return); }});
        program.click("Cerca"); // which nobody sees: there is no record
    }
    program.window().goToLayout(layoutNames(program.document())[0].key);
    program.click("Cerca");
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.type("ann");
    find();
    EXPECT_EQ(program.value("Nome"), "Anna");
}

// A script does not replace what an empty word has shown, but another one that the person starts there does.
TEST(Using, WhoSeesAllRecordsMayReplaceThemWhileAScriptWaits) {
    for (const char *waiting : {"", " replacing paused"}) {
        Program program((std::string(R"(
field Nome text
field Nota text
field Cerca global text
layout Scheda
  body 200
    field Nota 10 10 200 18
    button "Segna" 10 70 80 20
      perform Segna)") + waiting +
                         R"(
script Cerca
  capture errors on
  find mode
  set Nome = Cerca
  perform find
  pause
  replace Nota = "cercato"
script Segna
  replace Nota = Nota & "visto"
script "Cerca e mostra"
  capture errors on
  find mode
  perform find
  perform Mostra
  replace Nota = "cercato"
script Mostra
  pause
table Nome
  Anna
  Bruno
)")
                            .c_str());
        program.choose(Do::ScriptsMenu, 1);
        scripts::runToEnd();
        program.clickAt({20, 80});
        scripts::runToEnd();
        EXPECT_EQ(program.value("Nota"), "visto");
        scripts::resume();
        scripts::runToEnd();
        EXPECT_EQ(program.value("Nota"), "visto");
        program.choose(Do::ScriptsMenu, 3);
        scripts::runToEnd();
        program.clickAt({20, 80});
        scripts::runToEnd();
        scripts::resume();
        scripts::runToEnd();
        EXPECT_NE(program.value("Nota"), "cercato") << "the one that called it goes on";
    }
}

// Menus are one thing, the keys of a window another.
TEST(Using, WhoHasNoMenusFindsAndDeletesRowsByTheKeys) {
    for (const char *menus : {"no menus", "few menus"}) {
        SCOPED_TRACE(menus);
        const std::string source =
            std::string(Orders) + "script Cerca\n  find mode\nscript Attende\n  pause\n" +
            "password capo full access\npassword banco edit create delete " + menus + " default\n";
        Program program(source.c_str());
        program.choose(Do::ScriptsMenu, 2);
        scripts::runToEnd();
        ASSERT_EQ(scripts::state(), scripts::State::Paused);
        const int portal =
            program.window().layout().objects[size_t(program.object("Righe::Articolo"))].portal;
        ASSERT_TRUE(ActiveEdit::enterRow(program.window(), portal, 2));
        program.key(Qt::Key_Delete, Qt::ControlModifier);
        EXPECT_EQ(program.value("Righe::Articolo", 2), "Sale");
        scripts::resume();
        scripts::runToEnd();

        program.choose(Do::ScriptsMenu, 1);
        scripts::runToEnd();
        program.type("bruno\n");
        EXPECT_EQ(program.window().mode(), windows::Browse);
        EXPECT_EQ(program.value("Cliente"), "Bruno");
    }
}

TEST(Using, TheSecondClickPassesNoOtherPauseOfAScript) {
    Program program("field Nota text\nscript Chiede\n  pause\n  set Nota = \"uno\"\n  pause\n"
                    "  set Nota = \"due\"\nrecord\n");
    program.choose(Do::ScriptsMenu, 1);
    scripts::runToEnd();
    auto *goOn = program.shell().frame().findChild<QPushButton *>("item34");
    const QPointF at(5, 5);
    for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease, QEvent::MouseButtonDblClick,
                            QEvent::MouseButtonRelease}) {
        QMouseEvent mouse(type, at, goOn->mapToGlobal(at), Qt::LeftButton, Qt::LeftButton, {});
        QApplication::sendEvent(goOn, &mouse);
        scripts::runToEnd();
    }
    EXPECT_EQ(scripts::state(), scripts::State::Paused);
    EXPECT_EQ(program.value("Nota"), "uno");
}

TEST(Using, WhileAScriptWaitsOtherWindowsCannotBeUsed) {
    Program program("field Nome text\nscript Attende\n  pause\nrecord\n");
    const std::string path = program.path() + "2.TB3";
    ASSERT_EQ(maker::make("field Altro text\nrecord\n", path, "."), "");
    program.shell().open({QString::fromStdString(path)});
    const auto usable = [&] {
        int count = 0;
        for (const QMdiSubWindow *each : program.shell().frame().findChildren<QMdiSubWindow *>())
            count += each->isEnabled();
        return count;
    };
    Document &other = program.document();
    for (Document *document : openDocuments())
        if (document != &other) showDocument(*document);
    program.settle();
    EXPECT_EQ(usable(), 2);
    program.choose(Do::ScriptsMenu, 1);
    scripts::runToEnd();
    ASSERT_EQ(scripts::state(), scripts::State::Paused);
    EXPECT_EQ(usable(), 1);
    Document &waiting = program.document();
    program.key(Qt::Key_Tab, Qt::ControlModifier);
    EXPECT_EQ(&program.document(), &waiting);
    for (QMdiSubWindow *each : program.shell().frame().findChildren<QMdiSubWindow *>()) {
        if (!each->isEnabled()) continue;
        each->showMinimized();
        EXPECT_FALSE(each->isMinimized());
    }
    showDocument(other); // a button may lead there
    program.settle();
    EXPECT_TRUE(program.window().widget()->isEnabled());
    scripts::halt();
    program.settle();
    EXPECT_EQ(usable(), 2);
}

TEST(Using, ScriptsLockZoomAndStatusArea) {
    Program program("field Nome text\nscript Chiude\n  zoom locked 150\n  status area locked off\n"
                    "script Apre\n  zoom 100\n  status area on\nrecord\n");
    const auto control = [&](const char *name) { return program.shell().frame().findChild<QWidget *>(name); };
    const auto isAt = [&](int zoom, bool status) {
        return program.window().zoom() == zoom && program.window().statusAreaShown() == status;
    };
    program.choose(Do::ScriptsMenu, 1);
    scripts::runToEnd();
    program.settle();
    EXPECT_TRUE(isAt(150, false));
    for (const char *name : {"item23", "item24", "item25", "item26"})
        EXPECT_FALSE(control(name)->isEnabled()) << name;
    program.key(Qt::Key_F3);
    program.choose(Do::ShowStatusArea.menu, Do::ShowStatusArea.item);
    EXPECT_TRUE(isAt(150, false));
    program.choose(Do::ScriptsMenu, 2);
    scripts::runToEnd();
    program.settle();
    EXPECT_TRUE(isAt(100, true));
    for (const char *name : {"item23", "item24", "item25", "item26"})
        EXPECT_TRUE(control(name)->isEnabled()) << name;
}

TEST(Using, AWindowFitsAListByAllItsHeight) {
    Program program("field Nome text\nlayout Elenco list\n  body 20\n    field Nome 10 2 200 16\n"
                    "script Adatta\n  window fit\nrecord\n");
    program.choose(Do::WindowMenu, Do::CascadeWindows.item);
    program.choose(Do::ScriptsMenu, 1);
    scripts::runToEnd();
    program.settle();
    EXPECT_GT(program.window().widget()->height(), 300);
}

TEST(Using, CtrlWithSpaceTypesASpaceWhereNoLineEnds) {
    Program program("field Nome text\nrecord\n");
    program.click("Nome");
    program.type("10");
    program.key(Qt::Key_Space, Qt::ControlModifier);
    program.type("km");
    EXPECT_EQ(program.edited(), "10\u00A0km");
}

TEST(Using, KeysPassARecordWithoutAFieldInEdit) {
    Program program(Orders);
    program.click("Nota");
    program.type("x");
    ASSERT_TRUE(ActiveEdit::leave(Leave::Field)); // as for scrolling a portal
    program.key(Qt::Key_Delete);
    program.key(Qt::Key_PageDown);
    EXPECT_EQ(program.value("Cliente"), "Bruno");
}

TEST(Using, ShowsTheNextRecordWhenItsOwnIsDeletedElsewhere) {
    Program program(Orders);
    program.window().goToRecord(2);
    program.settle();
    RecordCursor other(program.document(), AllRecords);
    ASSERT_TRUE(other.goTo(2));
    {
        Action action;
        ASSERT_FALSE(deleteRecord(other));
        ASSERT_FALSE(action.commit());
    }
    program.settle();
    EXPECT_EQ(program.value("Cliente"), "Carla");
}

// Commands are off before they could ask anything in vain.
TEST(Using, CommandsFollowRightsAndRequests) {
    const struct {
        const char *rights;
        bool adds, deletes, finds;
    } cases[] = {
        {"full access", true, true, true}, {"edit", false, false, true}, {"edit create", true, false, true}};
    for (const auto &[rights, adds, deletes, finds] : cases) {
        const std::string source =
            std::string(Orders) + "password capo full access\npassword tizio " + rights + " default\n";
        Program program(std::string(rights) == "full access" ? Orders : source.c_str());
        EXPECT_EQ(isEnabled(Do::NewRecord, frontCall()), adds) << rights;
        EXPECT_EQ(isEnabled(Do::DuplicateRecord, frontCall()), adds) << rights;
        EXPECT_EQ(isEnabled(Do::DeleteRecord, frontCall()), deletes) << rights;
        program.choose(Do::FindMode.menu, Do::FindMode.item);
        EXPECT_EQ(program.window().mode() == windows::Find, finds) << rights;
        EXPECT_FALSE(isEnabled(Do::DeleteRecord, frontCall())) << "there is always a request";
        EXPECT_TRUE(isEnabled(Do::NewRecord, frontCall()));
    }
}

// Else a required field would keep the person there. What has been left once is the file's.
TEST(Using, WhatWasBegunByMistakeGoesWhateverThePassword) {
    const struct {
        const char *rights;
        Do::Command goes, other;
    } cases[] = {{"edit create", Do::RevertRecord, Do::DeleteRecord},
                 {"edit create delete", Do::DeleteRecord, Do::RevertRecord}};
    for (const auto &[rights, goes, other] : cases) {
        SCOPED_TRACE(rights);
        const std::string passwords =
            std::string("password capo full access\npassword tizio ") + rights + " default\n";
        Program program((Orders + passwords + "file Righe.TB3\n" + passwords + "file Prova.TB3\n").c_str());
        const Document &rows =
            **relatedDocument(program.document(), program.field("Righe::Ordine").relationship);
        const auto giveUp = [&] {
            EXPECT_TRUE(isEnabled(goes, frontCall()));
            User user({[] { dialogs::click(1); }});
            program.choose(goes.menu, goes.item);
        };
        program.choose(Do::NewRecord.menu, Do::NewRecord.item);
        program.click("Righe::Articolo");
        program.type("Pane\tVino");
        ASSERT_TRUE(ActiveEdit::leave(Leave::Stay));
        EXPECT_EQ(rows.recordCount(), 7);
        if (goes == Do::RevertRecord) { // the row alone
            giveUp();
            EXPECT_EQ(rows.recordCount(), 6);
            EXPECT_EQ(program.window().cursor().count(), 4);
        }
        program.click("Nota");
        EXPECT_FALSE(isEnabled(other, frontCall()));
        giveUp();
        EXPECT_EQ(program.window().cursor().count(), 3);
        EXPECT_EQ(program.value("Cliente"), "Carla");
        EXPECT_EQ(rows.recordCount(), 5);
        EXPECT_FALSE(ActiveEdit::isActive());

        program.choose(Do::NewRecord.menu, Do::NewRecord.item);
        program.type("Dario");
        program.key(Qt::Key_Enter);
        program.click("Cliente");
        EXPECT_FALSE(isEnabled(Do::RevertRecord, frontCall()));
    }
}

TEST(Using, ReplacingInARowTellsHowManyRecordsChange) {
    Program program(Orders);
    program.window().goToRecord(2);
    program.click("Righe::Articolo", 2);
    EXPECT_EQ(program.inField(), "Righe::Articolo");
    EXPECT_FALSE(isEnabled(Do::Replace, frontCall())) << "the empty row would clear all others";
    program.window().goToRecord(1);
    program.click("Righe::Articolo", 3);
    EXPECT_TRUE(isEnabled(Do::Replace, frontCall()));
    QString told;
    {
        User user({[&] {
            for (const QLabel *label : dialogs::front()->findChildren<QLabel *>())
                told += label->text();
            dialogs::click(1);
        }});
        program.choose(Do::Replace.menu, Do::Replace.item);
    }
    EXPECT_TRUE(told.contains("in 5 record")) << told.toStdString() << ": all rows of the three orders";
    EXPECT_EQ(program.value("Righe::Articolo", 1), "Sale");
    program.window().goToRecord(2);
    EXPECT_EQ(program.value("Righe::Articolo", 1), "Sale");
}

TEST(Using, WithoutRecordsThereIsNothingToWriteIn) {
    Program program("field Nome text\nlayout Scheda\n  body 100\n    field Nome 10 10 200 18\n");
    {
        const auto read = [] { dialogs::click(1); }; // it says so
        User user({read, read});
        program.click("Nome");
        program.key(Qt::Key_Tab);
    }
    EXPECT_EQ(program.inField(), "");
}

TEST(Using, TabPassesFieldsOfRecordsThatAreNotThere) {
    Program program(R"(
field Codice text
field Nota text
relationship Cliente
  file Clienti.TB3
  match Codice = Codice
layout Scheda
  body 200
    field Codice 10 10 100 18 tab 1
    field Cliente::Nome 10 40 100 18 tab 2
    field Cliente::Anno 10 70 100 18 tab 3
    field Nota 10 100 100 18 tab 4
record
file Clienti.TB3
field Codice text
field Nome text
field Anno global number
table Codice | Nome
  a | Anna
)");
    program.click("Codice");
    program.type("b\t");
    EXPECT_EQ(program.inField(), "Cliente::Anno") << "it has a value for all";
    program.type("2024\t");
    EXPECT_EQ(program.inField(), "Nota");
    EXPECT_EQ(program.value("Cliente::Anno"), "no row");
    program.click("Codice");
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.type("a\t");
    EXPECT_EQ(program.inField(), "Cliente::Nome");
    EXPECT_EQ(program.value("Cliente::Anno"), "2024");
}

// What is typed there changes the other file's record; in find mode it changes nothing.
TEST(Using, TabComesToRelatedFieldsToFindAndWhereNothingElseCanBeEntered) {
    const std::string start = R"(
field Codice text
field Nota text
field Uguale text = Codice
relationship Cliente
  file Clienti.TB3
  match Codice = Codice
layout Scheda
  body 200
    field Cliente::Nome 110 10 90 18
    field Cliente::Anno 210 10 90 18
)",
                      end = R"(
record
  Codice: a
  Nota: n
file Clienti.TB3
field Codice text
field Nome text
field Anno text
table Codice | Nome | Anno
  a | Anna | 1990
)";
    const struct {
        const char *own;
        bool finds;
        const char *from, *next, *copied;
    } cases[] = {
        {"field Codice 10 10 90 18\n    field Nota 310 10 90 18", false, "Codice", "Nota",
         "a\tAnna\t1990\tn"},
        {"field Codice 10 10 90 18\n    field Nota 310 10 90 18", true, "Codice", "Cliente::Nome", ""},
        {"field Uguale 10 10 90 18", false, "Cliente::Nome", "Cliente::Anno", "a\tAnna\t1990"},
        {"field Codice 10 10 90 18 read only", false, "Cliente::Anno", "Cliente::Nome", "a\tAnna\t1990"},
    };
    for (const auto &[own, finds, from, next, copied] : cases) {
        SCOPED_TRACE(std::string(own) + (finds ? ", to find" : ""));
        Program program((start + "    " + own + end).c_str());
        if (finds)
            program.choose(Do::FindMode.menu, Do::FindMode.item);
        else
            EXPECT_EQ(toQString(commands::recordsAsText(program.window(), false).valueOr({})), copied);
        program.click(from);
        program.key(Qt::Key_Tab);
        EXPECT_EQ(program.inField(), next);
    }
}

TEST(Using, TabGoesOnFromAFieldThatItPassesBy) {
    Program program(R"(
field Codice text
field Sigla text
field Nota text
relationship Righe
  file Righe.TB3
  match Codice = Codice
layout Scheda
  body 200
    field Codice 10 10 90 18
    field Sigla 110 10 90 18 tab 0
    field Nota 210 10 90 18
    portal Righe 10 40 400 80 rows 4
      field Righe::Voce 1 1 90 18
      field Righe::Quanti 100 1 90 18 tab 0
      field Righe::Prezzo 200 1 90 18
      field Righe::Resto 300 1 90 18 tab 0
record
  Codice: a
file Righe.TB3
field Codice text
field Voce text
field Quanti number
field Prezzo number
field Resto number
table Codice | Voce
  a | Vaso
  a | Piatto
)");
    const struct {
        const char *field;
        int row;
        const char *next, *before;
        int nextRow, rowBefore;
    } cases[] = {{"Sigla", 1, "Nota", "Codice", 0, 0},
                 {"Righe::Quanti", 2, "Righe::Prezzo", "Righe::Voce", 2, 2},
                 {"Righe::Resto", 1, "Righe::Voce", "Righe::Prezzo", 2, 1},
                 {"Righe::Resto", 2, "Codice", "Righe::Prezzo", 0, 2}};
    for (const auto &[field, row, next, before, nextRow, rowBefore] : cases) {
        SCOPED_TRACE(std::string(field) + ' ' + std::to_string(row));
        program.click(field, row);
        program.key(Qt::Key_Tab);
        EXPECT_EQ(program.inField(), next);
        EXPECT_EQ(ActiveEdit::row(), nextRow);
        program.click(field, row);
        program.key(Qt::Key_Backtab, Qt::ShiftModifier);
        EXPECT_EQ(program.inField(), before);
        EXPECT_EQ(ActiveEdit::row(), rowBefore);
    }
}

TEST(Using, RowsFollowTheFieldThatChoosesThem) {
    Program program(R"(
field Scelto global text
field Nome text
relationship Altri
  file Righe.TB3
  match Nome = Nome
relationship Scelti
  file Righe.TB3
  match Scelto = Tipo
layout Scheda
  body 200
    field Scelto 10 10 200 18
    field Altri::Tipo 10 30 200 18
    portal Scelti 10 50 300 60 rows 3
      field Scelti::Nome 1 1 100 18
record
  Nome: rosetta
file Righe.TB3
field Tipo text
field Nome text
table Tipo | Nome
  pane | rosetta
)");
    const auto isShown = [&] { // something is written in the row
        const Rect16 row = program.window().placeOf({program.object("Scelti::Nome"), 1, 1});
        const QImage image =
            program.window().window().widget()->grab(QRect(row.left + 2, row.top + 2, 90, 14)).toImage();
        for (int at = 0; at < image.width() * image.height(); ++at)
            if (qGray(image.pixel(at % image.width(), at / image.width())) < 100) return true;
        return false;
    };
    program.shell().frame().idleNow();
    EXPECT_FALSE(isShown());
    program.click("Scelto");
    program.type("pane\t");
    EXPECT_TRUE(QTest::qWaitFor(isShown, 5000));
}

// The first find in many records wishes for an index: it comes while nobody types, whatever happens in
// between.
TEST(Using, IndexesAreMadeWhileNobodyTypes) {
    Program program(Orders);
    manyRecords = 1;
    const CatalogKey client = program.field("Cliente");
    EXPECT_EQ(findRecords(program.document(), {{{{client, "bru"}}}})->size(), 1u);
    program.click("Nota");
    program.type("x");
    program.shell().frame().idleNow();
    const auto isIndexed = [&] {
        FieldDefinition definition;
        return GetFieldDefinition(program.document(), client.field, definition) && definition.indexFlags & 1;
    };
    EXPECT_FALSE(isIndexed()) << "somebody types";
    EXPECT_TRUE(QTest::qWaitFor(isIndexed, 10'000));
    EXPECT_EQ(findRecords(program.document(), {{{{client, "bru"}}}})->size(), 1u);
    manyRecords = 20'000;
}
