// Steps and commands in a portal's row: that row is meant, whether a field in it is edited or its button was
// pressed.
#include "runtime/dialogs/user_test.h"
#include "runtime/records/sorting.h"
#include "runtime/scripts/ownsteps.h"
#include "runtime/scripts/test_solution.h"

#include <gtest/gtest.h>

namespace scripts {
namespace {

// Buttons in the order of the table below, one below the other in each row.
std::string solutionWith(const std::vector<const char *> &steps, std::string script = "beep") {
    for (size_t at = 0; (at = script.find('\n', at)) != std::string::npos; at += 3)
        script.replace(at, 1, "\n  ");
    std::string source = R"(
field Numero number
field Esito global text
relationship Righe
  file Righe.TB3
  match Numero = Fattura
  create related
  delete related
file Righe.TB3
field Fattura number
field Articolo text
field Prezzo number
field Doppio number = Prezzo * 2
field Quanti number
field Importo number = Prezzo * Quanti
table Fattura | Articolo | Prezzo
  1 | Pane | 1
  1 | Vino | 8
  1 | Sale | 2
  2 | Olio | 9
file Prova.TB3
script Triplo
  set Righe::Prezzo = Righe::Prezzo * 3
script Leggi
  set Esito = Righe::Articolo & Righe::Doppio
script "Se vino"
  if Righe::Articolo = "Vino"
    set Righe::Prezzo = Righe::Prezzo + 1
    set Esito = Righe::Articolo & " " & Righe::Doppio & " di " & Somma (Righe::Prezzo)
)" + ("script Prova\n  " + script) +
                         R"(
layout Scheda
  body 400
    field Numero 10 10 100 18
    portal Righe 10 40 400 300 rows 4 may delete
      field Righe::Articolo 1 1 100 18
      field Righe::Prezzo 110 1 50 18
      field Righe::Doppio 300 1 50 18
)";
    int left = 170;
    for (const char *step : steps)
        source += "      button \"b\" " + std::to_string(left++) + " 1 20 18\n        " + step + '\n';
    return source + "table Numero\n  1\n  2\n";
}

std::string rowsOf(Solution &solution) {
    const Bytes relationship = relationships(solution.document())[0].key;
    Answer<RecordCursor> row = RecordCursor::related(solution.window().cursor(), relationship);
    std::string all;
    for (bool more = bool(row); more; more = row->step(1)) {
        for (const Bytes &field : fieldsInOrder(*row->document()))
            if (fieldName(*row->document(), {{}, field}) == "Articolo" ||
                fieldName(*row->document(), {{}, field}) == "Prezzo")
                all += getValue(*row, {{}, field})->text.text + ' ';
    }
    return all;
}

struct RowCase {
    const char *step;
    int row;
    const char *rows; // of the first record afterwards
    const char *result = "";
};
const RowCase Cases[] = {
    {"delete record without dialog", 2, "Pane 1 Sale 2 "},
    {"delete record without dialog", 4, "Pane 1 Vino 8 Sale 2 "}, // no record there: the button does nothing
    {"perform Triplo", 2, "Pane 1 Vino 24 Sale 2 "},
    {"perform Leggi", 3, "Pane 1 Vino 8 Sale 2 ", "Sale4"},
    {"perform \"Se vino\"", 2, "Pane 1 Vino 9 Sale 2 ", "Vino 18 di 12"},
    {"perform \"Se vino\"", 1, "Pane 1 Vino 8 Sale 2 "},
    {"duplicate record", 2, "Pane 1 Vino 8 Sale 2 Vino 8 "},
};

TEST(Rows, AreWhatTheirButtonsWorkOn) {
    std::vector<const char *> steps;
    for (const RowCase &each : Cases)
        steps.push_back(each.step);
    size_t number = 0;
    for (const RowCase &each : Cases) {
        Solution solution(solutionWith(steps));
        const auto &objects = solution.window().layout().objects;
        std::vector<int> buttons;
        for (size_t i = 0; i < objects.size(); ++i)
            if (objects[i].kind == LayoutObject::GroupEnd) buttons.push_back(int(i));
        ASSERT_EQ(buttons.size(), steps.size());
        EXPECT_FALSE(pressButton(solution.window(), buttons[number++], each.row)) << each.step;
        runToEnd();
        ActiveEdit::leave();
        EXPECT_EQ(rowsOf(solution), each.rows) << each.step << " in row " << each.row;
        EXPECT_EQ(solution.value("Esito"), each.result) << each.step;
        EXPECT_EQ(solution.window().cursor().count(), 2) << "the window's record stays";
        EXPECT_FALSE(inUse(solution.window()).row) << "the button is done";
    }
}

const struct {
    const char *steps, *rows;
} InPortal[] = {
    {"go to row last\nset Righe::Articolo = \"Olio\"\nset Righe::Prezzo = 7", "Pane 1 Vino 8 Sale 2 Olio 7 "},
    {"go to row last all\nset Righe::Prezzo = 7\nset Righe::Articolo = \"Olio\"\ninsert text \"!\" in "
     "Righe::Articolo",
     "Pane 1 Vino 8 Sale 2 Olio! 7 "},
    {"go to row last\ninsert text \"Olio\"\nset Righe::Prezzo = Lunghezza (Righe::Articolo)",
     "Pane 1 Vino 8 Sale 2 Olio 4 "},
    {"go to row last\ninsert from last record\nset Righe::Prezzo = 7\ngo to row first\nset Righe::Prezzo = 0",
     "Pane 0 Vino 8 Sale 2 Sale 7 "},
    {"go to row last\ninsert text \"Olio\"\ngo to row last\ninsert text \"Pepe\"",
     "Pane 1 Vino 8 Sale 2 Olio  Pepe  "},
    {"go to row 2\ndelete record without dialog", "Pane 1 Vino 8 Sale 2 "},
};

// The first value makes the empty row a record, and the others come into the same one.
TEST(Rows, StayInUseWhenAStepBeginsThem) {
    for (const auto &each : InPortal) {
        std::string source =
            solutionWith({}, "go to field Righe::Articolo\ngo to row 3\n" + std::string(each.steps));
        source.erase(source.find(" may delete"), 11);
        Solution solution(source);
        solution.run("Prova");
        EXPECT_TRUE(ActiveEdit::leave()) << each.steps;
        EXPECT_EQ(rowsOf(solution), each.rows) << each.steps;
        EXPECT_EQ(solution.window().cursor().count(), 2) << each.steps;
    }
}

// Nothing is shown of where the script has gone meanwhile.
TEST(Rows, OfTheirOwnFileLeaveTheNextRecordInTheirPlace) {
    Solution solution(R"(
field Numero number
field Esito global text
relationship Pari
  file Prova.TB3
  match Numero = Numero
  delete related
script Prova
  go to record 3
  go to field Pari::Numero
  delete record without dialog
  set Esito = Numero
layout Scheda
  body 100
    portal Pari 10 10 300 60 rows 2 may delete
      field Pari::Numero 1 1 100 18
table Numero
  1
  2
  3
  4
)");
    solution.run("Prova");
    EXPECT_EQ(solution.value("Esito"), "4");
}

bool enterRow(DocumentWindow &window, int row) {
    for (const TabPlace &place : window.layout().derived.tabOrder)
        if (window.layout().objects[size_t(place.object)].portal >= 0)
            return ActiveEdit::enter(window, {place.object, row, 1});
    return false;
}

// With a field of the second row in edit.
TEST(Rows, AreWhatCommandsWorkOn) {
    Solution solution(solutionWith({}));
    ASSERT_TRUE(enterRow(solution.window(), 2));
    CommandCall call;
    call.window = &solution.window();
    EXPECT_FALSE(perform(Do::DeleteWithoutAsking, call));
    EXPECT_EQ(rowsOf(solution), "Pane 1 Sale 2 ");
    ASSERT_TRUE(enterRow(solution.window(), 3));
    ASSERT_EQ(ActiveEdit::insert({TextType, {"Olio", {}, {}}}), 0);
    EXPECT_FALSE(perform(Do::DeleteWithoutAsking, call)) << "typed, but no record yet";
    EXPECT_EQ(rowsOf(solution), "Pane 1 Sale 2 ");
    EXPECT_EQ(solution.window().cursor().count(), 2);
}

std::string without(std::string source, const std::string &words) {
    const size_t at = source.find(words);
    return at == source.npos ? "no " + words : source.erase(at, words.size());
}

// Whoever goes to a row from elsewhere comes to the first portal, never to another record of the window.
TEST(Rows, AreReachedFromAnywhere) {
    const char *Loop = "loop\n  set Righe::Prezzo = Righe::Prezzo + 1\n  go to row next or exit loop";
    const struct {
        const char *steps, *missing, *rows, *error = "0";
    } cases[] = {
        {"go to row last\nset Righe::Articolo = \"Olio\"", "", "Pane 1 Vino 8 Sale 2 Olio  "},
        {"go to field Numero\ngo to row 2\ndelete record without dialog", "", "Pane 1 Sale 2 "},
        {"go to row 3 all\ndelete record without dialog", "", "Pane 1 Vino 8 "},
        {"go to field Righe::Doppio\ndelete record without dialog", "", "Vino 8 Sale 2 "},
        {Loop, "", "Pane 2 Vino 9 Sale 3 ", "101"},
        {"go to row last", "  create related\n", "Pane 1 Vino 8 Sale 2 "},
        {"set Numero = 7\ngo to row last", "  create related\n", "", "101"},
        {"go to row last",
         "    portal Righe 10 40 400 300 rows 4 may delete\n      field Righe::Articolo 1 1 100 "
         "18\n      field Righe::Prezzo 110 1 50 18\n",
         "Pane 1 Vino 8 Sale 2 "},
        {"go to row last all\ndelete record without dialog", // of a portal that only shows them
         "      field Righe::Articolo 1 1 100 18\n      field Righe::Prezzo 110 1 50 18\n", "Pane 1 Vino 8 "},
    };
    for (const auto &each : cases) {
        Solution solution(without(
            solutionWith({}, std::string(each.steps) + "\nset Esito = Stato (UltimoErrore)"), each.missing));
        for (Document *other : std::vector(openDocuments()))
            if (other != &solution.document()) closeDocument(*other);
        solution.run("Prova");
        EXPECT_TRUE(ActiveEdit::leave()) << each.steps;
        EXPECT_EQ(rowsOf(solution), each.rows) << each.steps;
        EXPECT_EQ(solution.value("Esito"), each.error) << each.steps;
        EXPECT_EQ(solution.window().cursor().number(), 1) << each.steps;
        EXPECT_EQ(solution.window().cursor().count(), 2) << each.steps;
    }
}

TEST(Rows, TellThatTheyMayNotBeDeleted) {
    Solution solution(without(solutionWith({}, "go to row 2\ndelete record without dialog"), " may delete"));
    solution.run("Prova");
    ASSERT_EQ(solution.answers.reports.size(), 1u);
    EXPECT_EQ(solution.answers.reports[0].alert, NotNow);
    EXPECT_EQ(rowsOf(solution), "Pane 1 Vino 8 Sale 2 ");
}

TEST(Rows, AndRecordsThatAreNotThereNeedNoDeleting) {
    std::string source = solutionWith({}, "delete record without dialog\nset Esito = Stato (UltimoErrore)");
    Solution solution(source.substr(0, source.rfind("table Numero")));
    solution.run("Prova");
    EXPECT_TRUE(solution.answers.reports.empty());
    EXPECT_EQ(solution.value("Esito"), "101");
}

// However the field in edit shows the value that begins a row, all others read it.
TEST(Rows, KeepTheValueThatBeginsThem) {
    for (const std::string look : {"", " menu Prezzi", " checks Prezzi"}) {
        std::string source = solutionWith({}, R"(go to field Righe::Prezzo
go to row last
set Righe::Prezzo = 3
set Righe::Quanti = 2
set Righe::Articolo = "Olio"
set Esito = Righe::Prezzo & " " & Righe::Importo & " " & Somma (Righe::Prezzo))");
        source.insert(source.find("Righe::Prezzo 110 1 50 18") + 25, look);
        Solution solution(source + "value list Prezzi\n  3\n  4\n");
        solution.run("Prova");
        EXPECT_EQ(solution.value("Esito"), "3 6 14") << look;
        EXPECT_TRUE(ActiveEdit::leave()) << look;
        EXPECT_EQ(rowsOf(solution), "Pane 1 Vino 8 Sale 2 Olio 3 ") << look;
    }
}

// Else the script would write into the last record.
TEST(Rows, AreNewOnesForWhoeverMayNotBeginThem) {
    Solution solution(solutionWith({}, "go to row last\nset Righe::Articolo = \"Olio\"") +
                      "file Righe.TB3\npassword capo full access\npassword banco edit default\n");
    solution.run("Prova");
    ASSERT_EQ(solution.answers.reports.size(), 1u);
    EXPECT_EQ(solution.answers.reports[0].code, Fail::NoAccess);
    EXPECT_TRUE(ActiveEdit::leave());
    EXPECT_EQ(rowsOf(solution), "Pane 1 Vino 8 Sale 2 ");
}

TEST(Rows, ThatScriptsGoToTakeThePlaceOfTheButtonsRow) {
    Solution solution(solutionWith({"perform Prova"}, "go to row first\ndelete record without dialog"));
    const auto &objects = solution.window().layout().objects;
    const auto button = std::ranges::find(objects, LayoutObject::GroupEnd, &LayoutObject::kind);
    ASSERT_TRUE(enterRow(solution.window(), 1)) << "the person is there already";
    EXPECT_FALSE(pressButton(solution.window(), int(button - objects.begin()), 3));
    runToEnd();
    EXPECT_EQ(rowsOf(solution), "Vino 8 Sale 2 ");
}

// Else the step would write into the first row.
TEST(Rows, ThatTheirButtonHasGivenAwayHaveNoFields) {
    Solution solution(solutionWith(
        {"perform Prova"},
        "set Righe::Fattura = 2\ninsert text \"!\" in Righe::Articolo\nset Esito = Stato (UltimoErrore)"));
    const auto &objects = solution.window().layout().objects;
    const auto button = std::ranges::find(objects, LayoutObject::GroupEnd, &LayoutObject::kind);
    EXPECT_FALSE(pressButton(solution.window(), int(button - objects.begin()), 2));
    runToEnd();
    EXPECT_TRUE(ActiveEdit::leave());
    EXPECT_EQ(rowsOf(solution), "Pane 1 Sale 2 ");
    EXPECT_EQ(solution.value("Esito"), "101");
}

// Working out the result begins the row, and the date is written anew.
TEST(Rows, TakeAResultInPlaceOfATypedDate) {
    std::string source = solutionWith({}, "go to field Righe::Quando\ngo to row last\ninsert text "
                                          "\"3/4/25\"\ninsert result = Data (2; 1; 2024)");
    source.insert(source.find("table Fattura"), "field Quando date\n");
    source.insert(source.find("      field Righe::Articolo"), "      field Righe::Quando 170 1 50 18\n");
    Solution solution(source);
    solution.run("Prova");
    EXPECT_EQ(ActiveEdit::text()->QTEGetText(), "01/02/2024");
}

void sortByArticle(Solution &solution) {
    Relationship through = relationships(solution.document())[0];
    Document &others = **relatedDocument(solution.document(), through.key);
    through.options |= Relationship::Sorted;
    through.sort =
        storedRelatedOrder({{{{}, fieldKeyByName(others, "Articolo")}, SortField::Up, {}, false, {}}});
    Action action;
    ASSERT_FALSE(writeRelationship(solution.document(), through));
    action.note({Change::Items, solution.document().id(), {}, {}});
    ASSERT_FALSE(action.commit());
}

// Else whoever adds rows quickly writes over those that are there.
TEST(Rows, AreAddedOneAfterTheOtherWhereverTheyMove) {
    std::string source = solutionWith({});
    source.replace(source.find("rows 4"), 6, "rows 7");
    Solution solution(source);
    sortByArticle(solution);
    ASSERT_TRUE(enterRow(solution.window(), 4));
    for (const char *typed : {"Burro", "9", "Aglio", "7", "Zucca", "5"}) {
        ASSERT_EQ(ActiveEdit::insert({TextType, {typed, {}, {}}}), 0);
        ASSERT_TRUE(ActiveEdit::enterNext(solution.window(), true));
    }
    EXPECT_EQ(rowsOf(solution), "Aglio 7 Burro 9 Pane 1 Sale 2 Vino 8 Zucca 5 ");
}

// Each row goes to the end once it is left. The loop ends all the same, and the field in edit is where it
// belongs.
TEST(Rows, AreGoneThroughThoughTheyMove) {
    Solution solution(solutionWith({}, R"(go to row first
loop
  set Righe::Articolo = "Z" & Righe::Articolo
  exit loop if Lunghezza (Righe::Articolo) > 9
  go to row next or exit loop and refresh)"));
    sortByArticle(solution);
    solution.run("Prova");
    const std::string rows = rowsOf(solution);
    EXPECT_EQ(std::ranges::count(rows, 'Z'), 3) << rows;
    solution.window().updateNow();
    EXPECT_EQ(ActiveEdit::row(), ActiveEdit::record()->number());
}

// The related records lie by their articles: what is typed below the last one belongs above the first.
TEST(Rows, AreBegunByTheirButtonsWhereverTheyMove) {
    const struct {
        const char *step;
        int row;
        const char *rows;
    } cases[] = {
        {"delete record without dialog", 4, "Pane 1 Sale 2 Vino 8 "},
        {"perform Prova", 4, "Aglio 5 Pane 1 Sale 2 Vino 8 "},
        {"delete record without dialog", 1,
         "Aglio  Sale 2 Vino 8 "}, // another row's button: that one is meant
        {"perform Prova", 2, "Aglio  Pane 1 Sale 5 Vino 8 "},
    };
    for (const auto &each : cases) {
        Solution solution(solutionWith({each.step}, "set Righe::Prezzo = 5"));
        sortByArticle(solution);
        ASSERT_TRUE(enterRow(solution.window(), 4));
        ASSERT_EQ(ActiveEdit::insert({TextType, {"Aglio", {}, {}}}), 0);
        const auto &objects = solution.window().layout().objects;
        const auto button = std::ranges::find(objects, LayoutObject::GroupEnd, &LayoutObject::kind);
        EXPECT_FALSE(pressButton(solution.window(), int(button - objects.begin()), each.row)) << each.step;
        runToEnd();
        EXPECT_TRUE(ActiveEdit::leave()) << each.step;
        EXPECT_EQ(rowsOf(solution), each.rows) << each.step << " in row " << each.row;
        EXPECT_EQ(solution.window().cursor().count(), 2) << each.step;
    }
}

} // namespace
} // namespace scripts
