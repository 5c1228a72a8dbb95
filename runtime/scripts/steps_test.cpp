// What single steps leave behind.
#include "runtime/dialogs/user_test.h"
#include "runtime/scripts/ownsteps.h"
#include "runtime/scripts/test_solution.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace scripts {
namespace {

const char *const Source = R"(
field Codice number
field Nome text
  required
field Età number
field Giorno date
field Somma summary total Età
field Esito global text
field Stato text
value list Nomi
  Carla
  Anna
  Bruno
value list Anni from Età
relationship Righe
  file Righe.TB3
  match Codice = Cliente
  create related
relationship Fornitori
  file Righe.TB3
  match Nome = Ditta
file Righe.TB3
field Cliente number
field Articolo text
field Ditta text
table Cliente | Articolo
  1 | Pane
  1 | Vino
file Prova.TB3
layout Scheda
  body 200
    field Esito 10 5 50 10
    field Codice 10 20 50 10
    field Nome 10 35 50 10
    field Età 10 50 50 10
    field Somma 10 65 50 10
    field Stato 70 65 50 10 popup Nomi
    field Giorno 190 65 50 10
    field Fornitori::Ditta 130 65 50 10
    portal Righe 10 80 200 100 rows 3 scrolling
      field Righe::Articolo 1 1 100 15
table Codice | Nome | Età | Giorno
  1 | Anna | 30 | 1/5/2026
  2 | Bruno | 41 | 20/5/2026
  3 | Carla | 52 |
script Prova
)";

struct StepCase {
    const char *steps; // separated by lines
    const char *result;
};
const StepCase Cases[] = {
    {"capture errors on\nperform find Nome Zoe\nset Esito = Stato (ConteggioTrovati) & \" \" & Nome", "0 "},
    {"replace Età = Età + 1\ngo to record last\nset Esito = Età", "53"},
    {"replace Età with serials 10 by 5\ngo to record last\nset Esito = Età", "20"},
    {"go to record 2\nreplace Età with contents\ngo to record last\nset Esito = Età", "41"},
    {"omit several 2\nset Esito = Nome", "Carla"},
    {"find mode Nome Bruno\nperform find\nset Esito = Nome", "Bruno"},
    {"capture errors on\nfind mode\nset Giorno = \"2/5/2026\" & \"...\" & \"31/5/2026\"\nperform find\nset "
     "Esito = Nome",
     "Bruno"},
    {"capture errors on\nfind mode\nset Giorno = \"=\"\nperform find\nset Esito = Nome", "Carla"},
    {"capture errors on\nfind mode\nset Giorno = Data (5; 2; 2026) - 1\nperform find\nset Esito = Nome",
     "Anna"},
    // An empty word finds all of them, but nobody means to delete or to replace all but one.
    {"capture errors on\nfind mode\nset Nome = Esito\nperform find\nomit\ndelete all records without dialog\n"
     "set Esito = Stato (UltimoErrore) & \" \" & Stato (ConteggioTrovati)",
     "400 2"},
    {"capture errors on\nfind mode\nperform find\nreplace Età = 1\nset Esito = Somma", "123"},
    {"capture errors on\nfind mode\nperform find\nfind all\nreplace Età = 1\nset Esito = Somma", "3"},
    {"sort by Nome in Nomi\nset Esito = Nome", "Carla"},
    {"sort by Nome Somma down\nset Esito = Nome", "Anna"},
    {"pause 0\nset Esito = \"subito\"", "subito"},
    {"set Nome = \"n. 2\"\ngo to record by Nome\nset Esito = Nome", "Bruno"},
    {"capture errors on\ngo to field Nome all\nclear\ngo to record next\nset Esito = Stato (UltimoErrore)",
     "509"},
    {"close Righe.TB3\nclose Righe.TB3\nset Esito = \"aperto\"", "aperto"},
    {"go to field Righe::Articolo\ngo to row last\nset Righe::Articolo = \"Sale\"\ngo to row first\nset "
     "Esito = Righe::Articolo & Conteggio (Righe::Articolo)",
     "Pane3"},
    {"go to field Righe::Articolo\ngo to row first\nloop\n  set Righe::Articolo = \"x\"\n  go to row next or "
     "exit loop\nset Esito = Conteggio (Righe::Articolo)",
     "2"},
    {"capture errors on\ndelete all records without dialog\nperform find Nome Zoe\nset Esito = Stato "
     "(UltimoErrore)",
     "401"},
    {"set Nome = \"a\"\ninsert text \"b\" in Nome\ngo to field Nome\ninsert text \"c\" in Nome\nset Esito = "
     "Nome",
     "abc"},
    {"insert text \"b\" in Nome all\nset Esito = Nome", "b"},
    {"insert text \"5\" in Età\nset Esito = Età", "5"}, // a number is one value
    {"insert result Età = 7\ninsert result Età = 8\ninsert result = 9\nset Esito = Età", "9"},
    {"insert text \"7\" in Età\ninsert text \"8\" in Età\ninsert text \"9\"\nset Esito = Età",
     "789"}, // a keypad
    {"go to record last\npreview\nset Esito = Stato (NumeroPagina)", "1"},
    // What is inserted stands behind what is there, unless all of it is chosen.
    {"go to field Nome\ninsert text \"!\"\ninsert text \"?\"\nset Esito = Nome", "Anna!?"},
    {"go to field Nome\ngo to record next\ninsert text \"!\"\nset Esito = Nome", "Bruno!"},
    {"go to field Nome\nselect all\ninsert text \"!\"\nset Esito = Nome", "!"},
    {"go to field Nome\ncopy\ngo to record next\npaste\nset Esito = Nome", "Anna"},
    // A pasted text replaces a single line, and a value of a list is replaced.
    {"copy in Nome\ngo to record next\npaste in Nome\nset Esito = Nome", "Anna"},
    {"copy in Età\nset Nome = \"uno\\ndue \"\npaste in Nome\nset Esito = ParoleDestra (Nome; 2)", "due 30"},
    {"set Nome = \"uno\\ndue\"\ngo to field Nome\ncopy\npaste in Stato\nset Esito = Lunghezza (Stato)", "7"},
    {"set Stato = \"Anna\"\ngo to field Stato\ninsert text \"Carla\"\nset Esito = Stato", "Carla"},
    {"insert text \"1/2/26\" in Giorno\ninsert text \"3/4/26\" in Giorno\ngo to field\nset Esito = Mese "
     "(Giorno)",
     "4"},
    {"insert text \"Anna\" in Stato\ninsert text \"Carla\" in Stato\nset Esito = Stato", "Carla"},
    // An empty field is copied, too, and a calculation.
    {"copy in Nome\ngo to record 2\nclear in Età\ncopy in Età\npaste in Nome all\nset Esito = Nome", "Bruno"},
    {"copy in Somma\npaste in Nome all\nset Esito = Nome", "123"},
    {"copy in Nome\ngo to record 2\ncopy in Fornitori::Ditta\npaste in Nome all\nset Esito = Nome", "Bruno"},
    // A text that would be too long stays as it was.
    {"set Stato = \"x\"\nloop\n  set Età = Età + 1\n  set Stato = Stato & Stato\n  exit loop if Stato "
     "(UltimoErrore) = 2 OR Età > 60\nset Esito = Lunghezza (Stato)\nreplace Stato = Sostituisci (Stato; "
     "\"x\"; \"xx\")\nset Esito = Stato (UltimoErrore) & \" \" & Esito & \" \" & Lunghezza (Stato)",
     "2 32768 32768"},
    {"copy record without dialog\npaste in Nome all\nset Esito = ContaOccorrenze (Nome; \"Carla\")", "0"},
    {"go to row first\nloop\n  set Righe::Articolo = \"x\"\n  go to row next\n"
     "  exit loop if Stato (UltimoErrore) = 101 OR Conteggio (Righe::Articolo) > 5\ndelete record without "
     "dialog\n"
     "set Esito = Conteggio (Righe::Articolo)",
     "2"},
    {"go to row last\nloop\n  set Righe::Articolo = \"x\"\n  set Età = Età + 1\n  exit loop if Età = 33\n"
     "  go to row next\nset Esito = Conteggio (Righe::Articolo)",
     "5"},
    // Loops end by the error of their last step; one that finds none begins nothing. Behind a condition none
    // is left: a loop in it has ended by one as it should.
    {"go to row first\nloop\n  exit loop if Stato (UltimoErrore) <> 0 OR Conteggio (Righe::Articolo) > 5\n"
     "  set Righe::Articolo = \"x\"\n  go to row next\nset Esito = Conteggio (Righe::Articolo)",
     "2"},
    {"if Nome <> \"\"\n  loop\n    go to record next or exit loop\nset Esito = Stato (UltimoErrore)", "0"},
    {"capture errors on\nperform find Nome Zoe\nloop\n  exit loop if Stato (UltimoErrore) = 401 OR Esito = "
     "\"x\"\n  set Esito = \"x\"\nset Esito = Esito & Stato (UltimoErrore)",
     "0"},
    {"go to row first\nloop\n  exit loop if Vuoto (Righe::Articolo) OR Età > 40\n  set Età = Età + 1\n"
     "  go to row next\nset Esito = Età",
     "32"},
};

TEST(Steps, LeaveWhatTheyShould) {
    for (const StepCase &each : Cases) {
        std::string steps = "  " + std::string(each.steps);
        for (size_t at = 0; (at = steps.find('\n', at)) != std::string::npos; at += 3)
            steps.replace(at, 1, "\n  ");
        Solution solution(Source + steps + '\n');
        solution.run("Prova");
        EXPECT_EQ(state(), State::Idle) << each.steps;
        ASSERT_FALSE(openDocuments().empty()) << each.steps;
        EXPECT_EQ(solution.value("Esito"), each.result) << each.steps;
        ActiveEdit::revert();
    }
}

// The price stands in the field that the person is in, and nobody has typed there.
TEST(Steps, ReadWhatWasLookedUpIntoTheFieldInUse) {
    Solution solution(R"(
field Articolo text
field Prezzo number
  lookup Listino::Prezzo
field Quanti number
field Importo number = Prezzo * Quanti
relationship Listino
  file Listino.TB3
  match Articolo = Articolo
file Listino.TB3
field Articolo text
field Prezzo number
table Articolo | Prezzo
  Pane | 3
  Vino | 8
file Prova.TB3
layout Scheda
  body 100
    field Prezzo 10 10 100 18
script Prova
  go to field Prezzo
  set Articolo = "Vino"
  set Quanti = 2
table Articolo
  Pane
)");
    solution.run("Prova");
    EXPECT_EQ(ActiveEdit::text()->QTEGetText(), "8");
    EXPECT_TRUE(ActiveEdit::leave());
    EXPECT_EQ(solution.value("Importo"), "16");
}

// Else the message would come up behind what shows the work, and the keyboard with it.
struct Careful : Answers {
    struct Counted : Progress {
        Counted(int &open, std::unique_ptr<Progress> shown) : open(open), shown(std::move(shown)) { ++open; }
        ~Counted() override { --open; }
        bool step(int64_t done) override { return shown->step(done); }
        int &open;
        std::unique_ptr<Progress> shown;
    };
    int open = 0;
    std::vector<int> openThen;

    std::unique_ptr<Progress> progress(int title, int64_t total, bool mayStop) override {
        return std::make_unique<Counted>(open, Answers::progress(title, total, mayStop));
    }
    int choose(int alert, const std::vector<Text> &texts) override {
        openThen.push_back(open);
        return Answers::choose(alert, texts);
    }
};

TEST(Steps, EndTheirProgressBeforeTheyTellThatTheyWereStopped) {
    for (const char *step :
         {"replace Età = 7", "look up again in Codice without dialog", "delete all records without dialog"}) {
        Solution solution(Source + std::string("  ") + step +
                          "\nfield Articolo text\n  lookup Righe::Articolo\n");
        Careful person;
        person.stopAt = 2;
        recordsAtOnce = 1;
        solution.run("Prova");
        recordsAtOnce = 20'000;
        EXPECT_EQ(person.openThen, (std::vector{0, 0})) << step; // how far it came, and whether to go on
    }
}

// Else the script goes on as if they were done, and changes another record.
TEST(Steps, TellThatThePasswordDoesNotAllowThem) {
    Solution solution(std::string(Source) + R"(  new record
  duplicate record
  delete record without dialog
  delete all records without dialog
password capo full access
password ospite print default
)");
    solution.run("Prova");
    std::vector<int> codes;
    for (const Failure &failure : solution.answers.reports)
        codes.push_back(failure.code);
    EXPECT_EQ(codes, std::vector<int>(4, Fail::NoAccess));
    EXPECT_EQ(solution.document().recordCount(), 3);
}

TEST(Steps, EnterNothingOnALayoutThatThePasswordHides) {
    Solution solution(R"(
field Nome text
layout Scheda
  body 60
    field Nome 10 10 200 18
record
script Prova
  go to field Nome
  insert text "a" in Nome
  go to row first
group Banco
  layout Scheda hidden
password capo full access
password banco edit default group Banco
)");
    solution.run("Prova");
    std::vector<int> codes;
    for (const Failure &failure : solution.answers.reports)
        codes.push_back(failure.code);
    EXPECT_EQ(codes, std::vector<int>(3, Fail::NoAccess));
}

// Nothing else would end the loop, and the record that is there is written over each time.
TEST(Steps, ThatMakeNoRecordOfferToStop) {
    Solution solution(R"(
field Nome text
layout Scheda
  body 60
    field Nome 10 10 200 18
record
  Nome: Ada
script Prova
  loop
    new record
    set Nome = "Bea"
    exit loop if Stato (ConteggioRecord) = 3
password capo full access
password ospite edit default
)");
    const dialogs::People people;
    const dialogs::User user({[] { dialogs::click(1); }, [] { dialogs::click(2); }});
    solution.run("Prova");
    EXPECT_EQ(state(), State::Idle);
    EXPECT_EQ(solution.value("Nome"), "Ada");
}

// Else each of the records brings its message.
TEST(Steps, ThatAreRefusedInALoopOfferToStop) {
    Solution solution(R"(
field Nome text
field Sconto number
layout Scheda
  body 60
    field Nome 10 10 200 18
records 9
  Nome: Ada
script Nascosto
  go to record first
  loop
    set Sconto = 5
    go to record next or exit loop
group Banco
  field Sconto hidden
password capo full access
password banco edit default group Banco
)");
    const dialogs::People people;
    const dialogs::User user({[] { dialogs::click(1); }, [] { dialogs::click(2); }});
    solution.run("Nascosto");
    EXPECT_EQ(state(), State::Idle);
    EXPECT_EQ(solution.window().cursor().number(), 1);
}

// As where people type it.
TEST(Steps, TellWhichRuleAValueBreaks) {
    Solution solution(R"(
field Età number
  from 0 to 120
field Codice number
  from 1 to 9
  message "Il codice ha una cifra."
layout Scheda
  body 60
    field Età 10 10 200 18
record
script Prova
  set Età = 200
  set Codice = 12
)");
    solution.run("Prova");
    std::vector<QString> told;
    for (const Failure &failure : solution.answers.reports)
        told.push_back(toQString(failure.about));
    EXPECT_EQ(told, (std::vector<QString>{"Il valore del campo “Età” deve essere compreso tra “0” e “120”.",
                                          "Il codice ha una cifra."}));
}

// Neither the field's name alone nor its message, which is about values.
TEST(Steps, TellWhatIsWrongWithACriterion) {
    Solution solution(
        Source + std::string("  perform find Nato ieri\nfield Nato date\n  unique\n  message \"Quando?\"\n"));
    solution.run("Prova");
    ASSERT_EQ(solution.answers.reports.size(), 1u);
    EXPECT_EQ(solution.answers.reports[0].code, Fail::NoDate);
    EXPECT_EQ(solution.answers.reports[0].alert, 0) << "the code's own text";
}

// As typing does.
TEST(Steps, AskForAMovedFileThatALookUpNeeds) {
    Solution solution(R"(
field Codice number
field Nome text
  lookup Altri::Nome
relationship Altri
  file Altri.TB3
  match Codice = Codice
layout Scheda
  body 60
    field Codice 10 10 200 18
record
script Prova
  set Codice = 7
file Altri.TB3
field Codice number
field Nome text
table Codice | Nome
  7 | Bruno
)");
    namespace fs = std::filesystem;
    ASSERT_EQ(openDocuments().size(), 1u);
    const fs::path folder = fs::path(solution.document().path()).parent_path(),
                   moved = folder / "altrove" / "Spostato.TB3";
    fs::create_directory(moved.parent_path());
    fs::rename(folder / "Altri.TB3", moved);
    solution.answers.files = {moved};
    solution.answers.choices = {2}; // its name is another one
    solution.run("Prova");
    EXPECT_TRUE(solution.answers.reports.empty());
    EXPECT_TRUE(solution.answers.files.empty());
    EXPECT_EQ(solution.value("Codice") + solution.value("Nome"), "7Bruno");
}

// A condition takes what the user may not see as empty; stored, that would clear the field for good.
TEST(Steps, StoreNothingOfWhatTheUserMayNotSee) {
    for (const char *step : {"set Nome = Età", "replace Nome = Età", "insert result Nome = Età",
                             "set Nome = VociListaValori (\"Prova\"; \"Anni\")",
                             "replace Nome = VociListaValori (\"Prova\"; \"Anni\") & \"!\""}) {
        Solution solution(Source + std::string("  ") + step +
                          "\n  set Esito = \"vuoto\"\n  if Età > 1\n    set Esito = \"letto\"\n");
        const Bytes age = findFieldByName(solution.document(), toText(QString::fromUtf8("Età")))->field;
        setFieldAccess(solution.document(), age, NoAccess);
        tellChanged({{Change::Items, solution.document().id(), {}, {}}});
        solution.run("Prova");
        EXPECT_EQ(solution.value("Nome") + " " + solution.value("Esito"), "Anna vuoto") << step;
        ASSERT_EQ(solution.answers.reports.size(), 1) << step;
        EXPECT_EQ(solution.answers.reports[0].code, Fail::FieldHidden) << step;
        ActiveEdit::revert();
    }
}

// An older copy of a related file came back.
TEST(Steps, StoreNothingOfFieldsThatAreGone) {
    const char *const steps[] = {"set Copia = Altri::Prezzo",
                                 "replace Copia = Altri::Prezzo",
                                 "insert result Copia all = Altri::Prezzo",
                                 "set Copia = Doppio",
                                 "replace Copia = Somma (Altri::Prezzo)",
                                 "set Copia = \"Per \" & Prezzi::Nome"};
    for (const char *step : steps) {
        Solution solution(std::string(R"(
field Codice number
field Copia text
field Doppio number = Altri::Prezzo * 2
  unstored
relationship Altri
  file Altri.TB3
  match Codice = Codice
relationship Prezzi
  file Altri.TB3
  match Codice = Prezzo
layout Scheda
  body 60
    field Copia 10 10 200 18
record
  Codice: 7
  Copia: prima
script Prova
  )") + step + R"(
file Altri.TB3
field Codice number
field Nome text
field Prezzo number
)");
        const std::string other =
            std::filesystem::path(solution.document().path()).parent_path() / "Altri.TB3";
        ASSERT_EQ(openDocuments().size(), 1u);
        ASSERT_EQ(maker::make("field Codice number\nfield Nome text\nrecord\n  Codice: 7\n", other), "");
        solution.run("Prova");
        EXPECT_EQ(solution.value("Copia"), "prima") << step;
        ASSERT_EQ(solution.answers.reports.size(), 1u) << step;
        EXPECT_EQ(solution.answers.reports[0].code, Fail::NoField) << step;
        EXPECT_NE(solution.answers.reports[0].about, "") << step;
        ActiveEdit::revert();
    }
}

// A person may show where they are, once.
TEST(Steps, AskForAMovedFileThatTheyName) {
    for (const char *step :
         {"perform Lavora in Altri.TB3", "set Esito = VociListaValori (\"Prova\"; \"Nomi\")"}) {
        for (const bool isShown : {true, false}) {
            Solution solution(std::string(R"(
field Esito text
value list Nomi from Nome in Altri.TB3
layout Scheda
  body 60
    field Esito 10 10 200 18
record
script Prova
  )") + step + R"(
file Altri.TB3
field Nome text
layout Scheda
  body 60
record
  Nome: Bruno
script Lavora
  beep
)");
            namespace fs = std::filesystem;
            ASSERT_EQ(openDocuments().size(), 1u);
            const fs::path folder = fs::path(solution.document().path()).parent_path(),
                           moved = folder / "altrove" / "Spostato.TB3";
            fs::create_directory(moved.parent_path());
            fs::rename(folder / "Altri.TB3", moved);
            solution.answers.files = {isShown ? moved.string() : "", "non chiesto"};
            if (isShown) solution.answers.choices = {2}; // its name is another one
            solution.run("Prova");
            solution.run("Prova");
            EXPECT_EQ(openDocuments().size(), isShown ? 2u : 1u) << step;
            EXPECT_EQ(solution.answers.files.size(), 1u) << step;
        }
    }
}

TEST(Steps, TellWhyTheyCannotEnterAField) {
    const struct {
        const char *step;
        int16_t failure;
    } cases[] = {{"replace Somma with contents", Fail::FieldNotWritable},
                 {"insert text \"5\" in Somma", Fail::FieldNotWritable},
                 {"copy in Nome\n  go to field Somma\n  paste", Fail::FieldNotWritable},
                 {"go to field Assente", Fail::NoField},
                 {"replace Assente with contents", Fail::NoField}};
    for (const auto &each : cases) {
        Solution solution(std::string("field Assente text\n") + (Source + 1) + "  " + each.step + '\n');
        solution.run("Prova");
        ASSERT_EQ(solution.answers.reports.size(), 1u) << each.step;
        EXPECT_EQ(solution.answers.reports[0].code, each.failure) << each.step;
    }
}

// The field stands in the group's summary, too, and in a part above the list.
TEST(Steps, ReachTheFieldThatAListIsGroupedBy) {
    Solution solution(R"(
field Città text
layout Elenco list
  header 20
    field Città 10 2 100 16
  leading summary by Città 20
    field Città 10 2 100 16
  body 20
    field Città 10 2 100 16
table Città
  Roma
  Pisa
script Prova
  sort by Città
  replace Città = Città & "!"
  insert text "?" in Città
)");
    solution.run("Prova");
    EXPECT_TRUE(solution.answers.reports.empty());
    EXPECT_EQ(solution.value("Città"), "Pisa!?");
}

// Else people type on there: in a field that they may not enter, or in another record than that on the page.
TEST(Steps, LeaveTheFieldsThatOnlyTheyMayEnter) {
    constexpr char Delivered[] = R"(
field Nome text
field Consegnato text
layout Scheda
  body 100
    field Nome 10 10 100 18
    field Consegnato 10 40 100 18 read only
    button "Consegna" 10 70 100 18
      insert date in Consegnato
record
  Consegnato: oggi
script Prova
  )";
    const struct {
        const char *steps, *value;
        bool isInField = false;
    } cases[] = {{"insert text \"!\" in Consegnato", "oggi!"},
                 {"insert text \"!\" in Consegnato\n  pause", "oggi!"},
                 {"preview\n  go to field Nome", "oggi"},
                 {"go to field Nome", "oggi", true}};
    for (const auto &each : cases) {
        Solution solution(std::string(Delivered) + each.steps + '\n');
        solution.run("Prova");
        EXPECT_TRUE(solution.answers.reports.empty()) << each.steps;
        EXPECT_EQ(ActiveEdit::isInField(&solution.window()), each.isInField) << each.steps;
        EXPECT_EQ(solution.value("Consegnato"), each.value) << each.steps;
    }
    Solution solution(std::string(Delivered) + "beep\n");
    const auto &objects = solution.window().layout().objects;
    const auto button = std::ranges::find(objects, LayoutObject::GroupEnd, &LayoutObject::kind);
    EXPECT_FALSE(pressButton(solution.window(), int(button - objects.begin()), 1));
    EXPECT_FALSE(ActiveEdit::isInField(&solution.window()));
    EXPECT_GT(solution.value("Consegnato").size(), 4u);
}

// Where people may not enter the field, "Modifica" leads nowhere.
TEST(Steps, AreNotHeldUpByAFieldThatNobodyCanCorrect) {
    Solution solution(R"(
field Codice text
  required
  strict
field Nome text
layout Scheda
  body 100
    field Codice 10 10 100 18 read only
    field Nome 10 40 100 18
    button "Nuovo" 10 70 100 18
      new record
table Codice | Nome
  1 | Anna
script Nuovo
  new record
)");
    const auto &objects = solution.window().layout().objects;
    const auto button = std::ranges::find(objects, LayoutObject::GroupEnd, &LayoutObject::kind);
    solution.run("Nuovo");
    for (const int records : {3, 4}) {
        const dialogs::User user({[] { dialogs::click(1); }});
        if (records == 3)
            EXPECT_FALSE(pressButton(solution.window(), int(button - objects.begin()), 1));
        else
            solution.run("Nuovo");
        EXPECT_EQ(solution.window().cursor().count(), records);
    }
    ActiveEdit::revert();
}

// Nobody says yes to a record that he does not see.
TEST(Steps, AskAboutRecordsInFront) {
    struct Looking : Answers {
        std::vector<Text> seen;
        bool confirm(int, const std::vector<Text> &) override {
            seen.push_back(frontWindow()->document().title());
            return false;
        }
    };
    Solution solution(R"(
field Nome text
layout Scheda
  body 60
record
script Prova
  perform Togli in Altri.TB3
file Altri.TB3
field Nome text
layout Scheda
  body 60
record
script Togli
  delete record
)");
    Looking person;
    solution.run("Prova");
    EXPECT_EQ(person.seen, std::vector<Text>{"Altri"});
}

// The step of older solutions heeds the key as the menu does.
TEST(Steps, DeleteARecordWithoutAskingWhereTheySaySoOrShiftIsHeld) {
    Solution solution(Source);
    const auto asks = [&](int code, uint32_t options, Qt::KeyboardModifiers held) {
        QTest::keyPress(solution.window().window().widget(), Qt::Key_Shift, held);
        solution.answers.asked.clear();
        solution.answers.choices = {2};
        Step step;
        step.code = uint8_t(code);
        step.options = options;
        StepCall call{solution.document(), &solution.window(), step, Engine::one()};
        performStep(call);
        QTest::keyRelease(solution.window().window().widget(), Qt::Key_Shift);
        return !solution.answers.asked.empty();
    };
    EXPECT_TRUE(asks(Step::DeleteThisRecord, 0, {}));
    EXPECT_TRUE(asks(Step::DeleteRecord, 0, Qt::ShiftModifier));
    EXPECT_EQ(solution.document().recordCount(), 3);
    EXPECT_FALSE(asks(Step::DeleteThisRecord, Step::WithoutDialog, {}));
    EXPECT_FALSE(asks(Step::DeleteThisRecord, 0, Qt::ShiftModifier));
    EXPECT_EQ(solution.document().recordCount(), 1);
}

TEST(Steps, WaitForAnOpenDialog) {
    Solution solution(Source + std::string("  beep\n"));
    const dialogs::Dialog dialog(499);
    ASSERT_FALSE(solution.start("Prova"));
    EXPECT_FALSE(runToEnd());
}

} // namespace
} // namespace scripts
