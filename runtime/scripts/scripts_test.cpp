#include "runtime/dialogs/user_test.h"
#include "runtime/scripts/engine.h"
#include "runtime/scripts/ownsteps.h"
#include "runtime/scripts/test_solution.h"

#include <QTest>
#include <ctime>
#include <gtest/gtest.h>
#include <set>

namespace scripts {
namespace {

const char *const People = R"(
field Nome text
field Età number
field Esito global text
field Somma global number
relationship Altri
  match Nome = Nome
layout Scheda
  body 100
    field Nome 10 10 200 18
    field Età 10 40 200 18
layout Elenco list
  body 20
    field Nome 10 1 200 18
table Nome | Età
  Anna | 30
  Bruno | 41
  Carla | 52
)";

TEST(Scripts, BranchLoopAndCallEachOther) {
    Solution solution(std::string(People) + R"(
script Somma
  go to layout Elenco
  go to record first
  set Somma = 0
  loop
    set Somma = Somma + Età
    go to record next or exit loop
  if Somma = 123
    perform Giudizio
    set Esito = Esito & "!"
  else
    set Esito = "sbagliato"
script Giudizio
  loop
    exit loop if Somma < 100
    set Somma = Somma - 10
  set Esito = "ridotta a " & Somma
  exit script
  set Esito = "mai"
)");
    for (int times = 0; times < 2; ++times) {
        solution.run("Somma");
        EXPECT_EQ(solution.value("Esito"), "ridotta a 93!");
        EXPECT_EQ(state(), State::Idle);
        EXPECT_EQ(solution.window().cursor().number(), 3);
        EXPECT_TRUE(solution.window().isList());
    }
    EXPECT_TRUE(solution.answers.reports.empty()) << "the end of the records is no failure";
}

TEST(Scripts, PauseUntilThePersonGoesOn) {
    Solution solution(std::string(People) + R"(
script Attesa
  set Esito = "prima"
  pause
  set Esito = "dopo"
script Altro
  set Esito = Esito & " altro"
)");
    solution.run("Attesa");
    EXPECT_EQ(state(), State::Paused);
    solution.run("Altro");
    EXPECT_EQ(solution.value("Esito"), "prima altro");
    EXPECT_EQ(state(), State::Paused) << "it goes on waiting";
    const int records = solution.document().recordCount();
    commands::choose(Do::NewRecord);
    EXPECT_EQ(solution.document().recordCount(), records) << "the script waits on this one";
    resume();
    runToEnd();
    EXPECT_EQ(solution.value("Esito"), "dopo");
    commands::choose(Do::NewRecord);
    EXPECT_EQ(solution.document().recordCount(), records + 1);
    ActiveEdit::revert();
    solution.run("Attesa");
    halt();
    EXPECT_EQ(solution.value("Esito"), "prima");
}

// The step's failure is still the script's, although it waits for the person then.
TEST(Scripts, CaptureTheErrorOfAPause) {
    Solution solution(std::string(People) + R"(
script Attesa
  capture errors on
  delete all records without dialog
  pause by Nome
  set Esito = Stato (UltimoErrore)
)");
    const dialogs::People people; // a question would never be answered
    solution.run("Attesa");
    EXPECT_EQ(state(), State::Paused);
    resume();
    runToEnd();
    EXPECT_EQ(solution.value("Esito"), "101");
}

TEST(Scripts, EscapeStopsAnEndlessLoop) {
    Solution solution(std::string(People) + R"(
script "Senza fine"
  loop
    set Somma = Somma + 1
)");
    EXPECT_FALSE(solution.start("Senza fine"));
    QTest::qWait(200);
    ASSERT_EQ(state(), State::Running);
    EXPECT_NE(solution.value("Somma"), "") << "it does something meanwhile";
    const std::clock_t start = std::clock(); // of the processor, which others may be using too
    QTest::keyClick(solution.window().widget(), Qt::Key_Escape);
    QTest::qWait(1);
    EXPECT_EQ(state(), State::Idle);
    EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC);
}

// Presses Escape whenever a step begins long work.
struct Impatient : dialogs::People {
    QWidget *keys = nullptr;
    std::unique_ptr<Progress> progress(int title, int64_t total, bool mayStop) override {
        Delay(10); // keys are looked at now and then only
        QCoreApplication::postEvent(keys, new QKeyEvent(QEvent::KeyPress, Qt::Key_Escape, {}));
        return People::progress(title, total, mayStop);
    }
};

// What follows relies on the work that was stopped.
TEST(Scripts, EscapeDuringAStepEndsAllOfThem) {
    Solution solution(std::string(People) + R"(
script Elimina
  perform find Età >35
  delete all records without dialog
script Cattura
  capture errors on
  perform find Età >35
  delete all records without dialog
script Chiama
  perform Elimina
  delete all records without dialog
script Richieste
  find mode
  set Età = ">35"
  perform find
  delete all records without dialog
script Comunque
  allow stop off
  perform Elimina
)");
    Impatient person;
    person.keys = solution.window().widget();
    for (const char *script : {"Elimina", "Cattura", "Chiama", "Richieste"}) {
        solution.run(script);
        EXPECT_EQ(state(), State::Idle) << script;
        EXPECT_EQ(solution.document().recordCount(), 3) << script;
        EXPECT_EQ(solution.window().mode(), windows::Browse) << script;
    }
    solution.run("Comunque");
    EXPECT_EQ(solution.document().recordCount(), 1) << "nobody may stop it";
}

TEST(Scripts, FindAndSortWithTheirOwnSettings) {
    Solution solution(std::string(People) + R"(
script Cerca
  perform find Età >35
  sort by Nome down
script Altro
  perform find Nome Anna
)");
    for (int times = 0; times < 2; ++times) {
        solution.run("Cerca");
        EXPECT_EQ(solution.window().cursor().count(), 2);
        EXPECT_EQ(solution.value("Nome"), "Carla");
        solution.run("Altro");
        EXPECT_EQ(solution.window().cursor().count(), 1);
        EXPECT_EQ(solution.value("Nome"), "Anna");
    }
    EXPECT_TRUE(solution.answers.reports.empty());
}

// Pressed, each does its one step; what no part of the program can do yet says so.
TEST(Scripts, ButtonsPerformTheirStep) {
    Solution solution(std::string(People) + R"(
script Incassa
  set Esito = "sì"
layout Tasti
  body 200
    field Nome 10 10 100 18
    button Uno 10 40 100 20
      perform Incassa
    button Due 10 70 100 20
      go to record last
    button Tre 10 100 100 20
      print
    button Quattro 10 130 100 20
      insert text Bella
)");
    Bytes key;
    for (const LayoutName &each : layoutNames(solution.document()))
        key = each.key;
    ASSERT_TRUE(solution.window().goToLayout(key));
    std::vector<int> buttons;
    const std::vector<LaidObject> &objects = solution.window().layout().objects;
    for (size_t i = 0; i < objects.size(); ++i)
        if (objects[i].kind == LayoutObject::GroupEnd) buttons.push_back(int(i));
    ASSERT_EQ(buttons.size(), 4u);
    EXPECT_FALSE(pressButton(solution.window(), buttons[0]));
    runToEnd();
    EXPECT_EQ(solution.value("Esito"), "sì");
    EXPECT_FALSE(pressButton(solution.window(), buttons[1]));
    EXPECT_EQ(solution.window().cursor().number(), 3);
    EXPECT_EQ(pressButton(solution.window(), buttons[2]).alert, NotNow);
    EXPECT_EQ(pressButton(solution.window(), buttons[3]).code, 4100) << "no field to insert it into";
    ASSERT_TRUE(ActiveEdit::enterNext(solution.window(), true));
    EXPECT_FALSE(pressButton(solution.window(), buttons[3]));
    ASSERT_TRUE(ActiveEdit::leave());
    EXPECT_EQ(solution.value("Nome"), "Bella") << "in place of what was selected";
}

// What the person answers to a failed step decides; a script that captures errors sees them itself.
TEST(Scripts, ErrorsAreToldOrCaptured) {
    Solution solution(std::string(People) + R"(
relationship Altri
  match Nome = Nome
script Dopo
  set Esito = Esito & "dopo"
script Rotto
  set Esito = ""
  perform Perso
  perform Dopo
script Silenzio
  capture errors on
  set Esito = ""
  perform Perso
  set Esito = "errore " & Stato (UltimoErrore)
  set Esito = Esito & ", poi " & Stato (UltimoErrore)
script Perso
  beep
)");
    {
        Action action;
        FileSlot file = solution.document().write();
        ASSERT_TRUE(DBDelete(file, at::Scripts + scriptByName(solution.document(), "Perso")));
        ASSERT_FALSE(action.commit());
    }
    const dialogs::People people;
    const auto choose = [](int button) { return [button] { dialogs::click(button); }; };
    {
        const dialogs::User user({choose(1), choose(2)});
        solution.run("Rotto");
        EXPECT_EQ(solution.value("Esito"), "") << "stopped";
    }
    for (const Qt::Key key : {Qt::Key_Escape, Qt::Key_Return}) {
        const auto press = [key] { QTest::keyClick(dialogs::front()->focusWidget(), key); };
        const dialogs::User user({press, press});
        solution.run("Rotto");
        EXPECT_EQ(solution.value("Esito"), "") << "whoever only wants to be rid of messages stops it too";
    }
    {
        const dialogs::User user({choose(1), choose(1)});
        solution.run("Rotto");
        EXPECT_EQ(solution.value("Esito"), "dopo");
    }
    solution.run("Silenzio");
    EXPECT_EQ(solution.value("Esito"), "errore 104, poi 0");
}

TEST(Scripts, MessagesTellTheChosenButton) {
    Solution solution(std::string(People) + R"(
script Domanda
  message "Continuare?" Sì No Forse
  set Somma = Stato (PulsanteMessaggio)
)");
    for (const int button : {1, 2, 3}) {
        const dialogs::User user({[button] { dialogs::click(button); }});
        solution.run("Domanda");
        EXPECT_EQ(solution.value("Somma"), std::to_string(button));
    }
}

TEST(Scripts, SeeTheRequestThatFindModeBeginsWith) {
    Solution solution(std::string(People) + R"(
script Richieste
  find mode
  if Stato (ConteggioRichieste) = 1
    browse
    set Esito = "una"
)");
    solution.run("Richieste");
    resume(); // it waited for what to look for
    runToEnd();
    EXPECT_EQ(solution.value("Esito"), "una");
}

TEST(Scripts, BeginAndEndWithTheirFile) {
    Solution solution(std::string(People) + R"(
open with script Apertura
close with script Chiusura
script Apertura
  set Esito = "aperto"
script Chiusura
  pause
  set Esito = "chiuso"
)");
    runToEnd();
    EXPECT_EQ(solution.value("Esito"), "aperto");
    EXPECT_FALSE(closeFile(solution.document()));
    runToEnd();
    EXPECT_EQ(state(), State::Paused);
    EXPECT_EQ(openDocuments().size(), 1u) << "it waits for its script";
    resume();
    runToEnd();
    EXPECT_TRUE(openDocuments().empty());
    EXPECT_EQ(state(), State::Idle);
}

TEST(Scripts, CallingWithoutEndIsAFailure) {
    Solution solution(std::string(People) + R"(
script Sempre
  perform Sempre
  set Somma = Somma + 1
)");
    const dialogs::People people;
    // The first moment is too early: the dialog is only opening.
    const dialogs::User user({[] {}, [] { dialogs::click(1); }, [] {}, [] { dialogs::click(2); }});
    solution.run("Sempre");
    EXPECT_EQ(state(), State::Idle);
}

TEST(Scripts, SetTheStatusAreaAsTheyWant) {
    Solution solution(std::string(People) + R"(
script Via
  status area off
script Mostra
  status area on
)");
    for (int times = 0; times < 2; ++times)
        solution.run("Via");
    EXPECT_FALSE(solution.window().statusAreaShown());
    for (int times = 0; times < 2; ++times)
        solution.run("Mostra");
    EXPECT_TRUE(solution.window().statusAreaShown());
}

// All steps, each with what it answers: 0 done, 3 not available. Commands that come later may answer what
// they want.
struct EachStep {
    const char *line;
    int error = 0;
};
const EachStep Steps[] = {
    {"perform Vuoto"},
    {"pause 1"},
    {"pause by Età"},
    {"exit script"},
    {"halt"},
    {"allow stop off"},
    {"capture errors on"},
    {R"(remark "fatto così")"},
    {"go to layout Elenco and refresh"},
    {"go to layout Scheda"},
    {"go to record last"},
    {"go to record 2"},
    {"go to field Nome all"},
    {"go to related Altri"},
    {"go to row first"},
    {"new record"},
    {"duplicate record"},
    {"delete record without dialog"},
    {"revert record without dialog"},
    {"find mode"},
    {"perform find Nome Anna"},
    {"modify last find"},
    {"find all"},
    {"omit"},
    {"find omitted"},
    {"omit several 1"},
    {"browse"},
    {"sort by Nome"},
    {"unsort"},
    {"set Somma = Età * 2"},
    {"insert text Ciao in Nome"},
    {R"(insert result Nome = "a" & "b")"},
    {"insert from index in Nome", 3},
    {"insert from last record in Nome", 3},
    {"insert date in Nome"},
    {"insert time in Nome"},
    {"insert user name in Nome"},
    {"insert picture in Nome", 3},
    {"insert film in Nome", 3},
    {"insert object in Nome", 3},
    {"update link in Nome", 4},
    {"undo", 3},
    {"select all"},
    {"cut"},
    {"copy all records"},
    {"copy record"},
    {"copy"},
    {"paste special", 3},
    {"paste plain in Nome"},
    {"clear"},
    {"look up again in Nome", 402},
    {R"(replace Nome = "x")", 3},
    {"check selection in Nome", 3},
    {"check record", 3},
    {"check all records", 3},
    {"correct word in Nome", 3},
    {"choose dictionaries", 3},
    {"edit dictionary", 3},
    {"status area off"},
    {"text ruler on"},
    {"system formats on", 0},
    {"view as list"},
    {"window enlarge"},
    {"freeze"},
    {"refresh in front"},
    {"scroll to bottom"},
    {"zoom 150"},
    {R"(message "Ciao" Sì No)"},
    {"beep"},
    {"help", 3},
    {"open from host", 3},
    {"open address a", 4},
    {"open Manca.TB3", 3},
    {"save copy Copia.TB3", 3},
    {"recover", 3},
    {"write to disk"},
    {"change password", 3},
    {"preview"},
    {"browse"},
    {"printer", 3},
    {"print", 3},
    {"import", 3},
    {"export", 3},
    {"send message nota", 4},
    {"send mail to a", 4},
    {"send command a to b about c", 4},
    {"dial 1", 4},
    {"quit", 3},
    {"delete all records without dialog"},
    {"close"},
};

TEST(Scripts, EveryStepAnswers) {
    documentSettings().userName = "Ada";
    std::string source = std::string(People) + R"(
script Vuoto
  beep
script Pronto
  browse
  find all
  go to layout Scheda
  go to record first
  set Nome = "Anna"
  go to field Nome all
)";
    for (size_t i = 0; i < std::size(Steps); ++i)
        source += "script " + std::to_string(i) + "\n  " + Steps[i].line + "\n";
    Solution solution(source);
    std::set<int> seen{68, 69, 70, 71, 72, 73,        // in the tests above
                       32, 66, 67, 75, 88, 104, 110}; // former codes of others
    QTimer nobody;                                    // closes every dialog
    QObject::connect(&nobody, &QTimer::timeout, [] {
        if (QWidget *front = dialogs::front()) QTest::keyClick(front, Qt::Key_Escape);
    });
    nobody.start(1);
    for (size_t i = 0; i < std::size(Steps); ++i) {
        const Bytes key = scriptByName(solution.document(), std::to_string(i));
        const Step step = loadScript(solution.document(), key)->steps.at(0);
        seen.insert(step.code);
        solution.run("Pronto");
        solution.answers.reports.clear();
        ASSERT_FALSE(startScript(solution.document(), key));
        runToEnd();
        halt();
        const int error = solution.answers.reports.empty() ? 0 : solution.answers.reports[0].code;
        const Command command = stepCommand(step.code).command;
        if (Steps[i].error == 3 && command.menu != 0 && findCommand(command)) continue;
        EXPECT_EQ(error, Steps[i].error) << Steps[i].line << " (" << int(step.code) << ')';
    }
    for (int code = 1; code <= 114; ++code) {
        const bool exists = stepCommand(code).command.menu != 0 || findStep(code);
        EXPECT_TRUE(!exists || seen.contains(code)) << code << ' ' << stepName(code);
    }
}

// Folders above bring their own steps.
TEST(Scripts, NewStepsGetTheScriptsSettingsAndTellTheirErrors) {
    Solution solution(std::string(People) + "script Esporta\n  export records\n");
    static int16_t answer;
    static Text found;
    static int ended;
    answer = 0;
    ended = 0;
    static const StepRow rows[] = {{.code = Step::ExportRecords,
                                    .run = [](StepCall &call) -> Failure {
                                        FileSlot slot = call.document.lists();
                                        found = "none";
                                        DBGet(slot, at::ExportFields, found);
                                        return answer;
                                    },
                                    .restores = Setting::ExportOrder,
                                    .alwaysTold = Fail::NoAccess}};
    addSteps(rows);
    onScriptEnd([] { ++ended; });
    const Bytes key = scriptByName(solution.document(), "Esporta");
    {
        Action action;
        Script script = *loadScript(solution.document(), key);
        script.steps[0].options |= Step::RestoresSettings;
        ASSERT_FALSE(saveScript(solution.document(), script));
        FileSlot slot = solution.document().write();
        ASSERT_TRUE(DBPut(slot, at::Scripts + key + at::ExportFields, "its own"));
        ASSERT_FALSE(action.commit());
    }
    solution.run("Esporta");
    EXPECT_EQ(found, "its own");
    EXPECT_EQ(ended, 1);
    answer = Fail::NoAccess;
    solution.run("Esporta");
    ASSERT_EQ(solution.answers.reports.size(), 1u);
    EXPECT_EQ(solution.answers.reports[0].code, Fail::NoAccess);
}

} // namespace
} // namespace scripts
