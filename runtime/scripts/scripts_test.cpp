#include "runtime/dialogs/user_test.h"
#include "runtime/scripts/engine.h"
#include "runtime/scripts/steps.h"
#include "tools/tbmake/maker.h"

#include <QStandardPaths>
#include <QTemporaryDir>
#include <QTest>
#include <gtest/gtest.h>

namespace scripts {
namespace {

// A solution in the program's frame, without the rest of the program.
class Solution {
public:
    explicit Solution(const std::string &source) {
        QStandardPaths::setTestModeEnabled(true);
        const std::string path = m_folder.filePath("Prova.TB3").toStdString();
        EXPECT_EQ(maker::make(source, path), "");
        installMenus(m_frame);
        install(m_frame);
        m_frame.resize(900, 600);
        m_frame.show();
        const Answer<Document *> document = openDocument(path);
        EXPECT_TRUE(document);
        m_document = *document;
        present(*m_document);
    }
    ~Solution() {
        halt();
        while (!openDocuments().empty()) closeDocument(*openDocuments().back(), true);
    }

    Document &document() { return *m_document; }
    DocumentWindow &window() { return *windowOf(*m_document); }
    Failure start(const char *script) { return startScript(*m_document, scriptByName(*m_document, toText(QString::fromUtf8(script)))); }
    void run(const char *script) { // as far as it goes by itself
        const Failure failure = start(script);
        EXPECT_EQ(failure.code, 0) << script;
        runToEnd();
    }
    std::string value(const char *field) {
        const Answer<CatalogKey> key = findFieldByName(*m_document, toText(QString::fromUtf8(field)));
        const Answer<FieldValue> value = getValue(window().cursor(), key.valueOr({}));
        return value ? toQString(value->text.text).toStdString() : "absent";
    }

    Answers answers; // nobody is there to answer

private:
    QTemporaryDir m_folder;
    Frame m_frame;
    Document *m_document = nullptr;
};

const char *const People = R"(
field Nome text
field Età number
field Esito global text
field Somma global number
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
    resume();
    runToEnd();
    EXPECT_EQ(solution.value("Esito"), "dopo");
    solution.run("Attesa");
    halt();
    EXPECT_EQ(solution.value("Esito"), "prima");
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
    QElapsedTimer timer;
    timer.start();
    QTest::keyClick(solution.window().widget(), Qt::Key_Escape);
    QTest::qWait(1);
    EXPECT_EQ(state(), State::Idle);
    EXPECT_LT(timer.elapsed(), 1000);
}

} // namespace
} // namespace scripts
