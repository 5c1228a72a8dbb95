#include "runtime/plugins/pluginpage.h"

#include "platform/profile/profile.h"
#include "runtime/dialogs/user_test.h"
#include "runtime/scripts/test_solution.h"

#include <QFile>

namespace plugins {
namespace {

using scripts::Solution;

constexpr const char *Source = R"(
field Nome text
field Esito text = FunzioneEsterna("Prova"; Nome)
  unstored
  always
layout Scheda
  body 100
    field Nome 10 10 200 18
record
  Nome: IT60 X054 2811 1010 0000 0123 456
record
  Nome: Anna
script Controlla
  set Nome = FunzioneEsterna("IbanValido"; Nome) & FunzioneEsterna("PartitaIvaValida"; "IT 07643520567")
)";

struct Plugins : testing::Test {
    QTemporaryDir folder;

    Plugins() {
        QStandardPaths::setTestModeEnabled(true);
        QFile::remove(Profile::varelo().path());
        qputenv("TB_PROVA_LOG", QFile::encodeName(folder.filePath("log")));
        does("");
        for (const char *name : {"/SYSTEM/Utili.TBX", "/test-plugins/Prova.TBX"})
            EXPECT_TRUE(
                QFile::copy(QString(PROGRAMS) + name, folder.filePath(QString(name).section('/', -1))));
        QFile broken(folder.filePath("Rotto.TBX"));
        EXPECT_TRUE(broken.open(QFile::WriteOnly));
        broken.write("\x7F"
                     "ELF and nothing else");
    }
    ~Plugins() override { unload(); }

    static void does(const char *what) { qputenv("TB_PROVA", what); }
    void start() { load({folder.path()}); }
    static std::string names() { // with "-" behind those that are off
        std::string names;
        for (const Plugin &plugin : all())
            names += plugin.name + (plugin.enabled ? " " : "- ");
        return names;
    }
    std::string log() {
        QFile file(folder.filePath("log"));
        const std::string text = file.open(QFile::ReadOnly) ? file.readAll().toStdString() : "";
        file.remove();
        return text;
    }
};

TEST_F(Plugins, AddFunctionsToFormulas) {
    Solution solution(Source);
    addPluginCommands();
    start();
    EXPECT_EQ(names(), "Prova Utili ");
    solution.window().goToRecord(1);
    solution.run("Controlla");
    EXPECT_EQ(solution.value("Nome"), "11");
    solution.run("Controlla");
    EXPECT_EQ(solution.value("Nome"), "01");
}

TEST_F(Plugins, ReadInFunctionsAndChangeRecordsOtherwise) {
    Solution solution(Source);
    addPluginCommands();
    start();
    QTest::qWait(10);
    log();
    EXPECT_EQ(solution.value("Esito"), ""); // it answers nothing
    EXPECT_EQ(log().substr(0, 38), "IT60 X054 2811 1010 0000 0123 456 3 2 ") << "3: it may only read";
    configure(0, &solution.document());
    EXPECT_EQ(solution.value("Nome"), "IT60 X054 2811 1010 0000 0123 456!");
    QTest::qWait(10);
    EXPECT_EQ(log(), "IT60 X054 2811 1010 0000 0123 456 0 2 3\nevent 1\n");
    for (const char *nonsense : {"huge", "gone"}) {
        does(nonsense);
        EXPECT_EQ(solution.value("Esito"), "") << nonsense;
    }
    ASSERT_FALSE(closeDocument(solution.document()));
    EXPECT_NE(log().find("event 5"), std::string::npos);
}

// One that runs would go on in another record.
TEST_F(Plugins, StartNoScriptWhileOneRuns) {
    Solution solution(Source);
    addPluginCommands();
    start();
    log();
    ASSERT_FALSE(solution.start("Controlla"));
    configure(0, &solution.document(), true);
    EXPECT_EQ(log(), "script 3\n");
    scripts::runToEnd();
    configure(0, &solution.document(), true);
    EXPECT_EQ(log(), "script 0\n");
    scripts::runToEnd();
}

TEST_F(Plugins, HarmNothingWhenTheyFail) {
    does("refuse");
    start();
    EXPECT_EQ(names(), "Prova- Utili ");
    EXPECT_FALSE(enable(0, true));
    does("");
    EXPECT_TRUE(enable(0, true));
    unload();

    does("nonsense");
    start();
    EXPECT_EQ(names(), "Utili ");
    unload();

    does("end");
    EXPECT_DEATH(start(), "");
    start(); // it would end the program again
    EXPECT_EQ(names(), "Prova- Utili ");
    does("");
    EXPECT_TRUE(enable(0, true));
    unload();
    start();
    EXPECT_EQ(names(), "Prova Utili ");
}

TEST_F(Plugins, StayAsThePersonSwitchesThem) {
    start();
    const DialogTemplate *page = dialogs::makeTemplate(R"(
rows 60 40 8
static 61 ""
button 62 "Configura"
button 1 "OK" default
)");
    for (const char *expected : {"Prova- Utili ", "Prova Utili "}) {
        dialogs::Dialog dialog(page);
        PluginPage plugins(dialog);
        const dialogs::User user({[] {
                                      dialogs::item(60)->setFocus();
                                      QTest::keyClick(dialogs::item(60), Qt::Key_Home);
                                  },
                                  [] { QTest::keyClick(dialogs::item(60), Qt::Key_Space); },
                                  [] { dialogs::click(1); }});
        for (int hit = 0; (hit = dialog.next()) != 1;)
            plugins.hit(hit);
        EXPECT_TRUE(plugins.save());
        EXPECT_EQ(names(), expected);
        unload();
        start();
        EXPECT_EQ(names(), expected);

        dialogs::Dialog again(page);
        PluginPage cancelled(again);
        ASSERT_TRUE(enable(0, !all()[0].enabled));
        cancelled.cancel();
        EXPECT_EQ(names(), expected);
    }
    unload();
    does("refuse"); // this time only
    start();
    dialogs::Dialog untouched(page);
    EXPECT_TRUE(PluginPage(untouched).save());
    unload();
    does("");
    start();
    EXPECT_EQ(names(), "Prova Utili ");
}

} // namespace
} // namespace plugins
