// A script goes on in the records that it was in, whatever it gave away and whatever a person does meanwhile.
#include "runtime/dialogs/user_test.h"
#include "runtime/records/sorting.h"
#include "runtime/scripts/ownsteps.h"
#include "runtime/scripts/test_solution.h"

#include <gtest/gtest.h>

namespace scripts {
namespace {

std::string indented(std::string steps) {
    for (size_t at = 0; (at = steps.find('\n', at)) != std::string::npos; at += 3)
        steps.replace(at, 1, "\n  ");
    return steps;
}

// Jobs 1 to 3; their rows lie by date. Job 1 has pane, vino, sale; job 3 olio.
std::string jobs(const std::string &steps, const std::string &more = "") {
    return R"(
field Numero number
field Esito global text
field Giri global number
relationship Lavori
  file Lavori.TB3
  match Numero = Commessa
  create related
layout Scheda
  body 400
    field Numero 10 10 100 18
    portal Lavori 10 40 600 120 rows 5 may delete
      field Lavori::Nome 1 1 100 18
      field Lavori::Data 110 1 50 18
      field Lavori::Commessa 170 1 50 18
      button "p" 230 1 20 18
        perform Prova
      button "x" 260 1 20 18
        delete record without dialog
      button "a" 290 1 20 18
        perform Altro
      button "h" 320 1 20 18
        perform Altro halting paused
      button "r" 350 1 20 18
        perform Altro resuming paused
    button "fuori" 10 300 20 18
      perform Altro
    button "vai" 40 300 20 18
      go to related Lavori only
table Numero
  1
  2
  3
script Altro
  set Lavori::Nome = Lavori::Nome & "+"
script Togli
  delete record without dialog
script Prova
  )" + indented(steps) +
           "\n" + more + R"(
file Lavori.TB3
field Nome text
field Data number
field Commessa number
table Nome | Data | Commessa
  pane | 1 | 1
  vino | 2 | 1
  sale | 3 | 1
  olio | 4 | 3
layout Lavoro
  body 100
    field Nome 10 10 100 18
    field Commessa 10 40 100 18
script Elenco
  go to layout Lavoro
script "Nuovo lavoro"
  new record
  go to field Nome
script Scrivi
  go to field Nome
script Chiudi
  close Lavori.TB3
script Svuota
  delete all records without dialog
script "Togli vino"
  perform find Nome vino
  delete record without dialog
)";
}

Document &rowsFile(Solution &solution) {
    return **relatedDocument(solution.document(), relationships(solution.document())[0].key);
}

void sortByDate(Solution &solution) {
    Relationship through = relationships(solution.document())[0];
    through.options |= Relationship::Sorted;
    through.sort = storedRelatedOrder(
        {{{{}, fieldKeyByName(rowsFile(solution), "Data")}, SortField::Up, {}, false, {}}});
    Action action;
    ASSERT_FALSE(writeRelationship(solution.document(), through));
    action.note({Change::Items, solution.document().id(), {}, {}});
    ASSERT_FALSE(action.commit());
}

// All rows of the file, with the jobs they belong to.
std::string all(Solution &solution) {
    Document &file = rowsFile(solution);
    RecordCursor cursor(file, AllRecords);
    std::string rows;
    for (bool more = cursor.goTo(1); more; more = cursor.step(1))
        rows += getValue(cursor, {{}, fieldKeyByName(file, "Nome")})->text.text + ':' +
                getValue(cursor, {{}, fieldKeyByName(file, "Commessa")})->text.text + ' ';
    return rows;
}

int objectOf(DocumentWindow &window, const char *button) { // the end of its group
    const auto &objects = window.layout().objects;
    int end = -1;
    for (size_t i = 0; i < objects.size(); ++i)
        if (objects[i].data.text.text == button)
            for (end = int(i); objects[size_t(end)].kind != LayoutObject::GroupEnd;)
                ++end;
    return end;
}

void press(Solution &solution, const char *button, int row = 1) {
    EXPECT_FALSE(pressButton(solution.window(), objectOf(solution.window(), button), row)) << button;
    runToEnd();
}

void enter(Solution &solution, const char *field, int row = 1) {
    const Answer<CatalogKey> key = findFieldByName(solution.document(), field);
    const std::vector<int> objects = objectsShowing(solution.window().layout(), *key);
    ASSERT_FALSE(objects.empty()) << field;
    EXPECT_TRUE(ActiveEdit::enter(solution.window(), {objects[0], row, 1})) << field;
}

void type(const char *text) {
    ActiveEdit::selectAll();
    EXPECT_EQ(ActiveEdit::insert({TextType, {text, {}, {}}}), 0);
}

const char *const EachAway =
    "go to row first\nloop\n  set Lavori::Commessa = 3\n  go to row next or exit loop\n";
const char *const AllAway =
    "loop\n  set Giri = Giri + 1\n  exit loop if Conteggio (Lavori::Commessa) = 0 or Giri > 8\n"
    "  go to row first\n  ";

TEST(GoingOn, RowsGivenAwayAreLeftAlone) {
    const std::string none = "pane:3 vino:3 sale:3 olio:3 ";
    const struct {
        std::string steps, rows, result;
    } cases[] = {
        {EachAway + std::string("delete record without dialog\nset Esito = Stato (UltimoErrore)"), none,
         "101"},
        {"go to row 2\nset Lavori::Commessa = 3\nset Lavori::Nome = \"vino rosso\"\nperform Togli", // by any
                                                                                                    // of its
                                                                                                    // scripts
         "pane:1 vino rosso:3 sale:1 olio:3 ", ""},
        {"go to row 2\nset Lavori::Commessa = 3\nset Lavori::Commessa = 1\ndelete record without dialog", // it is back
         "pane:1 sale:1 olio:3 ", ""},
        {"insert result Lavori::Commessa all = 3\ndelete record without dialog",
         "pane:3 vino:1 sale:1 olio:3 ", ""},
        {AllAway + std::string("set Lavori::Commessa = 3\nset Esito = Giri"), none, "4"},
        {AllAway + std::string("insert result Lavori::Commessa all = 3\nset Esito = Giri"), none, "4"},
        {"go to row 3\nset Lavori::Data = 0\ngo to row first\nset Lavori::Nome = \"primo\"",
         "pane:1 vino:1 primo:1 olio:3 ", ""},
    };
    for (const auto &each : cases) {
        Solution solution(jobs(each.steps));
        sortByDate(solution);
        solution.run("Prova");
        EXPECT_TRUE(ActiveEdit::leave()) << each.steps;
        EXPECT_EQ(all(solution), each.rows) << each.steps;
        EXPECT_EQ(solution.value("Esito"), each.result) << each.steps;
        EXPECT_EQ(solution.window().cursor().count(), 3) << each.steps;
        EXPECT_TRUE(solution.answers.reports.empty()) << each.steps;
    }
}

// The button's row is the script's, whatever the person does meanwhile.
TEST(GoingOn, ScriptsThatWaitComeBackToTheirRow) {
    const struct {
        const char *what;
        void (*meanwhile)(Solution &);
        const char *rows;
    } cases[] = {
        {"another row's script", [](Solution &s) { press(s, "a", 3); }, "pane:1 vino12:1 sale+:1 olio:3 "},
        {"another row's step", [](Solution &s) { press(s, "x", 3); }, "pane:1 vino12:1 olio:3 "},
        {"its own row is deleted", [](Solution &s) { press(s, "x", 2); }, "pane:1 sale:1 olio:3 "},
        {"a button of the job", [](Solution &s) { press(s, "fuori"); }, "pane+:1 vino12:1 sale:1 olio:3 "},
        {"a button that halts", [](Solution &s) { press(s, "h", 3); }, "pane:1 vino1:1 sale+:1 olio:3 "},
        {"the job", [](Solution &s) { enter(s, "Numero"); }, "pane:1 vino12:1 sale:1 olio:3 "},
        {"the same row", [](Solution &s) { enter(s, "Lavori::Data", 2); }, "pane:1 vino12:1 sale:1 olio:3 "},
        {"another row", [](Solution &s) { enter(s, "Lavori::Data", 3); }, "pane:1 vino12:1 sale:1 olio:3 "},
    };
    for (const auto &each : cases) {
        Solution solution(jobs("set Lavori::Nome = Lavori::Nome & \"1\"\npause\n"
                               "set Lavori::Nome = Lavori::Nome & \"2\""));
        press(solution, "p", 2);
        ASSERT_EQ(state(), State::Paused) << each.what;
        each.meanwhile(solution);
        resume();
        runToEnd();
        EXPECT_TRUE(ActiveEdit::leave()) << each.what;
        EXPECT_EQ(all(solution), each.rows) << each.what;
        EXPECT_EQ(state(), State::Idle) << each.what;
        EXPECT_FALSE(inUse(solution.window()).row) << each.what;
    }
}

// A button in another row than the one that the person is typing in.
TEST(GoingOn, AButtonsRowOutlastsThePauseWhileAnotherOneIsEntered) {
    const struct {
        bool pauses;
        const char *button, *rows;
    } cases[] = {{false, "p", "pane12:1 vino:1 sale:1 olio:3 "},
                 {true, "h", "pane+:1 vino1:1 sale:1 olio:3 "}};
    for (const auto &each : cases) {
        Solution solution(jobs("set Lavori::Nome = Lavori::Nome & \"1\"\npause\n"
                               "set Lavori::Nome = Lavori::Nome & \"2\""));
        if (each.pauses) press(solution, "p", 2);
        enter(solution, "Lavori::Data", 3);
        type("7");
        press(solution, each.button, 1);
        resume();
        runToEnd();
        EXPECT_TRUE(ActiveEdit::leave()) << each.button;
        EXPECT_EQ(all(solution), each.rows) << each.button;
    }
}

// Else `delete record` would take the whole job.
TEST(GoingOn, AScriptIsStillInItsRowInAFieldOfTheMaster) {
    const std::string away = "delete record without dialog";
    const struct {
        std::string steps;
        const char *byButton, *alone; // in row 3; the script goes to row 3 itself
    } cases[] = {
        {"go to field Numero\n" + away, "pane:1 vino:1 olio:3 ", "pane:1 vino:1 olio:3 "},
        {"go to field Numero\ninsert text \"\"\nset Lavori::Nome = Stato (NumeroRiga)",
         "pane:1 vino:1 3:1 olio:3 ", "pane:1 vino:1 3:1 olio:3 "},
        {"go to field Numero\ngo to row previous\n" + away, "pane:1 sale:1 olio:3 ", "pane:1 sale:1 olio:3 "},
        {"go to field Numero\nreplace Numero = Numero\n" + away, "pane:1 vino:1 olio:3 ",
         "pane:1 vino:1 olio:3 "},
        {"go to row first\ngo to field\n" + away, "pane:1 vino:1 olio:3 ", nullptr},
        {"go to row first\n" + away + "\nset Lavori::Nome = \"x\"", "vino:1 x:1 olio:3 ",
         "x:1 sale:1 olio:3 "},
    };
    for (const auto &[steps, byButton, alone] : cases)
        for (const bool isButtons : {true, false}) {
            SCOPED_TRACE(steps + (isButtons ? ", button" : ""));
            Solution solution(jobs(isButtons ? steps : "go to row 3\n" + steps));
            isButtons ? press(solution, "p", 3) : solution.run("Prova");
            EXPECT_TRUE(ActiveEdit::leave());
            const char *rows = isButtons ? byButton : alone;
            EXPECT_EQ(all(solution), rows ? rows : "pane:1 vino:1 sale:1 olio:3 ");
            EXPECT_EQ(RecordCursor(solution.document(), AllRecords).count(), rows ? 3 : 2);
        }
}

// What another file's script enters there takes the caller out of no row.
TEST(GoingOn, AScriptIsStillInItsRowBehindOneOfAnotherFile) {
    const struct {
        const char *other, *step, *rows;
    } cases[] = {
        {"Nuovo lavoro", "set Lavori::Nome = \"rosso\"", "pane:1 rosso:1 sale:1 olio:3 : "},
        {"Nuovo lavoro", "delete record without dialog", "pane:1 sale:1 olio:3 : "},
        {"Togli vino", "delete record without dialog", "pane:1 sale:1 olio:3 "},
        {"Chiudi", "set Lavori::Nome = \"rosso\"", "pane:1 rosso:1 sale:1 olio:3 "},
    };
    for (const auto &[other, step, rows] : cases)
        for (const bool byButton : {true, false})
            for (const bool isLast : {true, false}) { // of the steps of a script in between
                SCOPED_TRACE(std::string(other) + ", " + step + (byButton ? ", button" : ", entered"));
                const std::string there = "perform \"" + std::string(other) + "\" in Lavori.TB3\n";
                Solution solution(jobs((isLast ? "perform Mezzo\n" : there) + step + "\nset Giri = 1",
                                       "script Mezzo\n  set Giri = 1\n  " + there));
                if (!byButton) enter(solution, "Lavori::Data", 2);
                byButton ? press(solution, "p", 2) : solution.run("Prova");
                EXPECT_TRUE(ActiveEdit::leave());
                EXPECT_EQ(all(solution), rows);
                EXPECT_EQ(RecordCursor(solution.document(), AllRecords).count(), 3);
            }
}

// As without going there.
TEST(GoingOn, AScriptIsStillInItsRowBehindARelatedRecord) {
    const std::string each = "go to row first\nloop\n  set Giri = Giri + 1\n  exit loop if Giri > 8\n"
                             "  go to related Lavori\n  perform Scrivi in Lavori.TB3\n"
                             "  set Lavori::Nome = Lavori::Nome & Giri\n  go to row next or exit loop\n";
    const std::string away = "delete record without dialog";
    const struct {
        std::string steps, rows;
        int records;
    } cases[] = {
        {each, "pane1:1 vino2:1 sale3:1 olio:3 ", 3},
        {each + away, "pane1:1 vino2:1 olio:3 ", 3},
        {"go to row 3\ngo to related Lavori\n" + away, "pane:1 vino:1 olio:3 ", 3},
        {"go to row 3\ngo to related Lavori\ngo to field\n" + away, "pane:1 vino:1 sale:1 olio:3 ", 2},
        {"go to row last\ngo to related Lavori\nset Lavori::Nome = \"rosso\"\ngo to related Lavori\n"
         "set Lavori::Nome = Lavori::Nome & 1",
         "pane:1 vino:1 sale:1 olio:3 rosso1:1 ", 3},
        {"go to related Lavori\n" + away, "pane:1 sale:1 olio:3 ", 3},
        {"go to row 3\ngo to related Lavori\ngo to layout original\n" + away, "pane:1 vino:1 sale:1 olio:3 ",
         2},
        {"go to row 3\ngo to related Lavori\ngo to record next\ngo to record previous\n" + away,
         "pane:1 vino:1 sale:1 olio:3 ", 2},
        {"go to row 2\ngo to related Lavori\nperform \"Togli vino\" in Lavori.TB3\n" + away,
         "pane:1 sale:1 olio:3 ", 3},
    };
    for (const auto &[steps, rows, records] : cases) {
        SCOPED_TRACE(steps);
        Solution solution(jobs(steps));
        enter(solution, "Lavori::Data", 2);
        solution.run("Prova");
        EXPECT_TRUE(ActiveEdit::leave());
        EXPECT_EQ(all(solution), rows);
        EXPECT_EQ(RecordCursor(solution.document(), AllRecords).count(), records);
    }
}

// Else a loop over the rows would not end, and the order would go with its last row.
TEST(GoingOn, AScriptIsStillInItsRowAlsoBehindARecordOfAnotherRelationship) {
    std::string source = jobs("go to row first\nloop\n  set Giri = Giri + 1\n  exit loop if Giri > 8\n"
                              "  go to related Altri\n  set Lavori::Nome = Lavori::Nome & Giri\n"
                              "  go to row next or exit loop\ndelete record without dialog");
    source.insert(source.find("layout Scheda"),
                  "relationship Altri\n  file Lavori.TB3\n  match Numero = Commessa\n");
    Solution solution(source);
    solution.run("Prova");
    EXPECT_TRUE(ActiveEdit::leave());
    EXPECT_EQ(all(solution), "pane1:1 vino2:1 olio:3 ");
    EXPECT_EQ(RecordCursor(solution.document(), AllRecords).count(), 3);
}

// Else what it sets would go into the first row.
TEST(GoingOn, AScriptIsStillInTheEmptyRowAndBeginsItOnce) {
    const std::string steps = "\nset Lavori::Data = 9\nset Lavori::Nome = Lavori::Nome & \"rosso\"";
    const struct {
        const char *step;
        void (*meanwhile)(Solution &);
        const char *rows;
    } cases[] = {
        {"perform \"Nuovo lavoro\" in Lavori.TB3", nullptr, "pane:1 vino:1 sale:1 olio:3 : rosso:1 "},
        {"perform \"E ritorno\" in Lavori.TB3", nullptr, "pane:1 vino:1 sale:1 olio:3 +rosso:1 : "},
        {"perform \"Un altro\" in Lavori.TB3", nullptr, "pane:1 vino:1 sale:1 olio:3 :1 rosso:1 "},
        {"perform Chiudi in Lavori.TB3", nullptr, "pane:1 vino:1 sale:1 olio:3 rosso:1 "},
        {"go to field Numero", nullptr, "pane:1 vino:1 sale:1 olio:3 rosso:1 "},
        {"pause", [](Solution &) {}, "pane:1 vino:1 sale:1 olio:3 rosso:1 "},
        {"pause", [](Solution &s) { enter(s, "Numero"); }, "pane:1 vino:1 sale:1 olio:3 rosso:1 "},
        {"pause", [](Solution &s) { enter(s, "Lavori::Nome", 2); }, "pane:1 vinorosso:1 sale:1 olio:3 "},
        {"pause", [](Solution &) { type("vetro"); }, "pane:1 vino:1 sale:1 olio:3 vetrorosso:1 "},
        {"pause", [](Solution &s) { type("vetro"), enter(s, "Numero"); },
         "pane:1 vino:1 sale:1 olio:3 vetrorosso:1 "},
        {"pause", [](Solution &s) { type("vetro"), press(s, "x", 4), enter(s, "Numero"); },
         "pane:1 vino:1 sale:1 olio:3 "},
    };
    for (size_t number = 0; const auto &each : cases) {
        SCOPED_TRACE(number++);
        Solution solution(jobs(each.step + steps) +
                          "script \"E ritorno\"\n  perform Altro in Prova.TB3\n  new record\n"
                          "script \"Un altro\"\n  new record\n  insert text \"1\" in Commessa\n");
        sortByDate(solution);
        enter(solution, "Lavori::Nome", 4);
        solution.run("Prova");
        if (each.meanwhile) each.meanwhile(solution);
        resume();
        runToEnd();
        EXPECT_TRUE(ActiveEdit::leave());
        EXPECT_EQ(all(solution), each.rows);
        EXPECT_FALSE(inUse(solution.window()).row);
    }
}

// What leaves the record leaves a row that the script has gone to itself, also behind a pause or another
// file's script; its button's stays.
TEST(GoingOn, AScriptLeavesItsRowBehindAPause) {
    for (const std::string before : {"pause", "perform Scrivi in Lavori.TB3"})
        for (const std::string leaving : {"go to field", "browse", "perform find Numero 1"})
            for (const bool byButton : {false, true}) {
                SCOPED_TRACE(before + ", " + leaving + (byButton ? ", button" : ""));
                const std::string steps = before + "\n" + leaving + "\ndelete record without dialog";
                Solution solution(jobs(byButton ? steps : "go to row 3\n" + steps));
                if (byButton)
                    press(solution, "p", 3);
                else
                    solution.run("Prova");
                if (state() == State::Paused) enter(solution, "Numero");
                resume();
                runToEnd();
                EXPECT_EQ(all(solution), byButton ? "pane:1 vino:1 olio:3 " : "pane:1 vino:1 sale:1 olio:3 ");
                EXPECT_EQ(RecordCursor(solution.document(), AllRecords).count(), byButton ? 3 : 2);
            }
}

// One that had no row gets none from the button that lets it go on.
TEST(GoingOn, AScriptWithoutARowStaysWithoutOne) {
    for (const char *button : {"a", "r"}) {
        Solution solution(jobs("set Lavori::Nome = Lavori::Nome & \"1\"\npause\n"
                               "set Lavori::Nome = Lavori::Nome & \"2\""));
        solution.run("Prova");
        press(solution, button, 3);
        resume();
        runToEnd();
        EXPECT_TRUE(ActiveEdit::leave()) << button;
        EXPECT_EQ(all(solution), "pane12:1 vino:1 sale+:1 olio:3 ") << button;
    }
}

TEST(GoingOn, RowsThatThePersonGaveAwayAreDeletedByNoScript) {
    const struct {
        const char *what;
        void (*act)(Solution &);
        const char *rows;
    } cases[] = {
        {"its button", [](Solution &s) { press(s, "x", 2); }, "pane:1 sale:1 olio:3 "},
        {"its button's script", [](Solution &s) { press(s, "p", 2); }, "pane:1 vino:3 sale:1 olio:3 "},
        {"a script by its key", [](Solution &s) { s.run("Togli"); }, "pane:1 vino:3 sale:1 olio:3 "},
        {"one that deletes all", [](Solution &s) { s.run("Tutte"); }, "vino:3 olio:3 "},
    };
    for (const auto &each : cases) {
        Solution solution(
            jobs("delete record without dialog",
                 "script Tutte\n  loop\n    exit loop if Conteggio (Lavori::Commessa) = 0 OR Giri > 9\n"
                 "    set Giri = Giri + 1\n    go to field Lavori::Nome\n"
                 "    delete record without dialog\n"));
        enter(solution, "Lavori::Commessa", 2);
        type("3");
        enter(solution, "Lavori::Data", 2);
        each.act(solution);
        EXPECT_TRUE(ActiveEdit::leave()) << each.what;
        EXPECT_EQ(all(solution), each.rows) << each.what;
        EXPECT_EQ(solution.window().cursor().count(), 3) << each.what;
    }
}

TEST(GoingOn, ARowGivenAwayIsSparedThoughItBreaksItsRules) {
    std::string source =
        jobs("capture errors on\ngo to row 2\nclear in Lavori::Nome all\nset Lavori::Commessa = 3\n"
             "delete record without dialog");
    source.insert(source.find("field Data number"), "  required\n");
    Solution solution(source);
    solution.run("Prova");
    EXPECT_EQ(rowsFile(solution).recordCount(), 4);
    EXPECT_EQ(solution.document().recordCount(), 3);
    ActiveEdit::revert(); // nobody is there to be asked for the name
}

TEST(GoingOn, DeletesTheWindowsRecordAlsoWhereARelatedOneBesideItWasGivenAway) {
    Solution solution(
        "field Codice number\nrelationship Clienti\n  file Clienti.TB3\n  match Codice = Codice\n"
        "layout Scheda\n  body 100\n    field Clienti::Codice 10 10 100 18\n"
        "script Togli\n  delete record without dialog\ntable Codice\n  1\n  2\n"
        "file Clienti.TB3\nfield Codice number\ntable Codice\n  1\n  2\n");
    enter(solution, "Clienti::Codice");
    type("3");
    solution.run("Togli");
    EXPECT_EQ(solution.document().recordCount(), 1);
    EXPECT_EQ(rowsFile(solution).recordCount(), 2);
}

const char *const Orders = R"(
field Stato text
layout Scheda
  body 100
    field Stato 10 10 200 18
table Stato
  Vecchio
  Nuovo
  Vecchio
  Sospeso
script Pulisci
  perform find Stato Vecchio
  delete all records without dialog
script Cerca
  perform find Stato Antico
  delete all records without dialog
script Riempi
  set Stato = "Vecchio"
script Altro
  browse
  perform find Stato Nuovo
)";

std::string states(Solution &solution) {
    RecordCursor cursor(solution.document(), AllRecords);
    std::string text;
    for (bool more = cursor.goTo(1); more; more = cursor.step(1))
        text += getValue(cursor, *findFieldByName(solution.document(), "Stato"))->text.text + ' ';
    return text;
}

TEST(GoingOn, AScriptsRequestsAreNotThoseBeingTyped) {
    Solution solution(Orders);
    CommandCall call = frontCall();
    ASSERT_FALSE(perform(Do::FindMode, call));
    enter(solution, "Stato");
    type("Nuovo");
    solution.run("Pulisci");
    EXPECT_EQ(states(solution), "Nuovo Sospeso ");
}

// The step that found nothing finds by the corrected requests, whatever has filled them in. Once other
// records are shown it deletes none.
TEST(GoingOn, ACorrectedFindHoldsWhileItIsShown) {
    constexpr int Change = 1;
    const dialogs::People people;
    for (const std::string other : {"", "Altro", "Riempi"}) {
        Solution solution(Orders);
        const bool findsElse = other == "Altro";
        const dialogs::User user({[] { dialogs::click(Change); }});
        solution.run("Cerca");
        ASSERT_EQ(state(), State::Paused) << other;
        if (other != "Riempi") type("Vecchio");
        if (!other.empty()) solution.run(other.c_str());
        EXPECT_EQ(state(), findsElse ? State::Idle : State::Paused) << other;
        resume();
        runToEnd();
        EXPECT_EQ(states(solution), findsElse ? "Vecchio Nuovo Vecchio Sospeso " : "Nuovo Sospeso ") << other;
        EXPECT_EQ(state(), State::Idle) << other;
    }
}

TEST(GoingOn, AFileThatNothingLedToStaysEmptyUntilItCloses) {
    Solution solution(jobs("go to record 2\ngo to related Lavori only\nperform Svuota in Lavori.TB3"));
    solution.run("Prova");
    Document &rows = rowsFile(solution);
    EXPECT_EQ(rows.recordCount(), 4);
    EXPECT_EQ(windowOf(rows)->cursor().count(), 0);
    const std::string path = rows.path();
    ASSERT_FALSE(closeDocument(rows));
    const Answer<Document *> again = openDocument(path);
    ASSERT_TRUE(again);
    EXPECT_EQ(RecordCursor(**again, shownList(**again)).count(), 4);
}

} // namespace
} // namespace scripts
