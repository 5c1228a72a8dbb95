// Scripts that wait for the person, and what must not make them wait.
#include "runtime/dialogs/user_test.h"
#include "runtime/scripts/test_solution.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace scripts {
namespace {

const char *const Source = R"(
field Nome text
field Quando date
field Attesa number
field Ora time
field Esito global text
layout Scheda
  body 100
    field Nome 10 10 200 18
    field Quando 10 40 200 18
record
  Nome: Anna
  Attesa: 0,3
  Ora: 0:00:01
script Aspetta
  allow stop off
  pause by Attesa
  set Esito = Esito & "dopo"
script "Poco dopo"
  pause by Ora
  set Esito = Esito & "dopo"
script Altro
  set Esito = Esito & "altro "
script "Altro che aspetta"
  pause by Attesa
  set Esito = Esito & "altro "
script Sempre
  pause
)";

void typeDate(Solution &solution, const char *text) {
    DocumentWindow &window = solution.window();
    ASSERT_TRUE(ActiveEdit::enter(
        window, {objectsShowing(window.layout(), *findFieldByName(solution.document(), "Quando"))[0]}));
    ActiveEdit::selectAll();
    QTest::keyClicks(window.window().widget(), text);
}

TEST(Waiting, EndsWhenItsTimeIsUpWhateverHappensMeanwhile) {
    const struct {
        const char *script;
        std::function<void(Solution &)> meanwhile;
        const char *outcome;
    } cases[] = {
        {"Aspetta", [](Solution &) {}, "dopo"},
        {"Poco dopo", [](Solution &) {}, "dopo"},
        {"Aspetta", [](Solution &solution) { solution.run("Altro"); }, "altro dopo"},
        {"Aspetta", [](Solution &solution) { solution.run("Altro che aspetta"); }, "altro dopo"},
        {"Aspetta", [](Solution &solution) { typeDate(solution, "1/2/2024"); }, "dopo"},
        // Refused, it waits until the person has put it right, and asks only once.
        {"Aspetta",
         [](Solution &solution) {
             const dialogs::User user({[] { dialogs::click(1); }});
             typeDate(solution, "31/31/2024");
             QTest::qWait(1500); // a second behind the last key
             EXPECT_EQ(solution.value("Esito"), "");
             typeDate(solution, "1/2/2024");
             QTest::qWait(200);
             EXPECT_EQ(solution.value("Esito"), "");
             QTest::keyClick(solution.window().window().widget(), Qt::Key_Tab);
         },
         "dopo"},
    };
    for (const auto &each : cases) {
        Solution solution(Source);
        solution.run(each.script);
        ASSERT_EQ(state(), State::Paused);
        each.meanwhile(solution);
        EXPECT_TRUE(QTest::qWaitFor([] { return state() == State::Idle; }, 20'000)) << each.outcome;
        EXPECT_EQ(solution.value("Esito"), each.outcome);
    }
}

TEST(Waiting, GoesOnForThePersonWhoNeverSetATime) {
    Solution solution(Source);
    solution.run("Sempre");
    solution.run("Altro");
    QTest::qWait(300);
    EXPECT_EQ(state(), State::Paused);
}

// It finds the number, and nobody is asked: the test would never end.
TEST(Waiting, IsNotForScriptsThatCaptureErrors) {
    const struct {
        const char *step, *error;
        bool isLocked;
    } cases[] = {
        {"set Nome = Altri::Nome", "100", false},
        {"go to related Altri", "100", false},
        {"set Codice = 7", "100", false},
        {"set Nome = Altri::Nome", "803", true},
        {"set Codice = 7", "803", true},
        {"set Altri::Nome = 1", "100", false},
        {"set Altri::Nome = 1", "803", true},
        {"go to field Altri::Nome", "100", false},
        {"insert text \"a\" in Altri::Nome", "100", false},
        {"copy in Altri::Nome", "100", false},
        {"replace Altri::Nome = 1", "100", false},
        {"perform find Altri::Nome Bruno", "100", false},
        {"perform find Altri::Nome Bruno", "803", true},
        {"perform Lavora in Altri.TB3", "100", false},
        {"perform Lavora in Altri.TB3", "803", true},
        {"set Quando = \"31/31/2024\"", "500", false},
        {"insert text \"31/31/2024\" in Quando all\n  pause 1", "500", false},
    };
    for (const auto &each : cases) {
        Solution solution(std::string(R"(
field Codice number
field Nome text
field Copia text
  lookup Altri::Nome
field Quando date
field Esito global text
relationship Altri
  file Altri.TB3
  match Codice = Codice
layout Scheda
  body 60
    field Codice 10 10 200 18
    field Quando 10 40 200 18
record
  Codice: 3
script Prova
  capture errors on
  )") + each.step + R"(
  set Esito = Stato (UltimoErrore)
file Altri.TB3
field Codice number
field Nome text
script Lavora
  beep
table Codice | Nome
  7 | Bruno
)");
        const std::string other =
            std::filesystem::path(solution.document().path()).parent_path() / "Altri.TB3";
        documents::FileSlot held;
        if (each.isLocked)
            ASSERT_TRUE(documents::DBOpenFile(held, other, false));
        else
            std::filesystem::remove(other);
        const dialogs::People people;
        solution.run("Prova");
        held = {};
        EXPECT_TRUE(QTest::qWaitFor([] { return state() == State::Idle; }, 20'000)) << each.step;
        EXPECT_EQ(solution.value("Esito"), each.error) << each.step;
        ActiveEdit::revert();
    }
}

} // namespace
} // namespace scripts
