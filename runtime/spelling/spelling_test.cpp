#include "runtime/spelling/spelling.h"

#include "runtime/dialogs/user_test.h"
#include "runtime/scripts/test_solution.h"

#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>

namespace spelling {
namespace {

using scripts::Solution;

constexpr const char *Letters = R"(
field Titolo text
field Nota text
field Copia text = Nota
relationship Righe
  match Titolo = Titolo
layout Scheda
  body 300
    field Titolo 10 10 200 18
    field Nota 10 40 200 18
layout Righe
  body 300
    field Titolo 10 10 200 18
    portal Righe 10 40 300 60 rows 3
      field Righe::Copia 210 2 80 16
      field Righe::Nota 4 2 200 16
)";

// In the library's dialog: 21 replace, 22 go on, 31 cancel.
std::function<void()> press(int item) {
    return [item] { dialogs::front()->findChild<QPushButton *>(QString::number(item))->click(); };
}
std::function<void()> correct(const char *word, const char *by) {
    return [=] {
        auto *edit = dialogs::front()->findChild<QLineEdit *>("11");
        EXPECT_EQ(edit->text().toStdString(), word);
        dialogs::front()->findChild<QListWidget *>("10")->clearSelection();
        edit->setText(by);
        press(21)();
    };
}

int16_t choose(Solution &solution, Command command) {
    CommandCall call;
    call.window = &solution.window();
    return perform(command, call).code;
}

std::string edited() {
    return toQString(ActiveEdit::text()->QTEGetText()).toStdString();
}

void type(Solution &solution, const char *text) {
    for (const char *at = text; *at; ++at)
        QTest::keyClick(solution.window().window().widget(), *at);
}

TEST(Spelling, ChecksAllRecordsAndShowsOnlyThoseWithAFinding) {
    std::string source = Letters;
    source += "table Titolo | Nota\n";
    for (int i = 0; i < 300; ++i)
        source += i == 150 ? "  La casa | Il nerro gatto\n" : "  La casa | Il gatto dorme.\n";
    std::string longText;
    while (longText.size() < 63'000)
        longText += "Il gatto dorme. ";
    source += "  La csaa | " + longText + "fnie\n";
    Solution solution(source);
    addSpellingCommands();
    std::vector<int> shown;
    const auto seen = [&](const std::function<void()> &doing) {
        return [&shown, &solution, doing] {
            shown.push_back(solution.window().cursor().number());
            doing();
        };
    };
    {
        const dialogs::User user({seen(correct("nerro", "nero")), seen(correct("csaa", "casa")),
                                  seen(correct("fnie", "fine, è")), press(21)});
        EXPECT_EQ(choose(solution, Do::CheckAllRecords), 0);
    }
    EXPECT_EQ(shown, (std::vector<int>{151, 301, 301}));
    EXPECT_EQ(solution.value("Titolo"), "La casa");
    EXPECT_EQ(solution.value("Nota"), longText + "fine, è");
    solution.window().goToRecord(151);
    EXPECT_EQ(solution.value("Nota"), "Il nero gatto");
    const dialogs::User user({press(21)}); // nothing is left
    EXPECT_EQ(choose(solution, Do::CheckAllRecords), 0);
}

// Neither the heading of the list nor what people only read keeps a word from being corrected.
TEST(Spelling, BeginsWithWhatCanBeCorrected) {
    Solution solution(R"(
field Nota text
layout Elenco list
  header 40
    field Nota 10 10 200 18
  body 30
    field Nota 10 4 200 18 read only
    field Nota 220 4 200 18
record
  Nota: gatot
)");
    addSpellingCommands();
    const dialogs::User user({correct("gatot", "gatto"), press(21)});
    EXPECT_EQ(choose(solution, Do::CheckRecord), 0);
    EXPECT_EQ(solution.value("Nota"), "gatto");
}

TEST(Spelling, ShowsTheWordInAFieldThatScrollsAndBesideTheDialog) {
    std::string lines;
    for (int i = 0; i < 60; ++i)
        lines += "il gatto dorme ";
    Solution solution("field Nota text\nlayout Scheda\n  body 2000\n    field Nota 10 1500 200 90 scrolling\n"
                      "record\n  Nota: " +
                      lines + "gatot\n");
    addSpellingCommands();
    const auto isSeen = [&] {
        const EditRecord &text = *ActiveEdit::text();
        const QRect word = text.QTEGetSelectionRgn().boundingRect();
        const Rect16 view = text.QTEGetViewRect();
        EXPECT_TRUE(QRect(view.left, view.top, view.width(), view.height()).contains(word));
        const QPoint place = solution.window().window().toScreen({int16_t(word.left()), int16_t(word.top())});
        EXPECT_FALSE(dialogs::front()->frameGeometry().intersects({place, word.size()}));
        correct("gatot", "gatto")();
    };
    const dialogs::User user({isSeen, press(21)});
    EXPECT_EQ(choose(solution, Do::CheckRecord), 0);
}

TEST(Spelling, ShowsTheOtherFileThatAScriptChecks) {
    Solution solution(std::string(Letters) + "record\n");
    addSpellingCommands();
    QTemporaryDir folder;
    const std::string path = folder.filePath("Altra.TB3").toStdString();
    ASSERT_EQ(maker::make(std::string(Letters) + "record\n  Nota: gatot\n", path), "");
    CommandCall call;
    call.window = &showDocument(**openDocument(path), false);
    ASSERT_NE(frontWindow(), call.window);
    const dialogs::User user({[&] {
                                  EXPECT_EQ(frontWindow(), call.window);
                                  correct("gatot", "gatto")();
                              },
                              press(21)});
    EXPECT_EQ(perform(Do::CheckRecord, call).code, 0);
}

TEST(Spelling, CorrectsRowsOfPortalsAndTheSelection) {
    Solution solution(std::string(Letters) + R"(
open with layout Righe
table Titolo | Nota
  Uno | casa
  Uno | gatto
  Uno | canne e canni
)");
    addSpellingCommands();
    {
        const auto end = [] { // the calculation comes last, and has the corrected word
            EXPECT_EQ(dialogs::front()->findChild<QLineEdit *>("11")->text(), "");
            dialogs::front()->close();
        };
        const dialogs::User user({correct("canni", "cani"), end});
        EXPECT_EQ(choose(solution, Do::CheckRecord), 0);
    }
    solution.window().goToRecord(3);
    EXPECT_EQ(solution.value("Nota"), "canne e cani");

    ASSERT_TRUE(ActiveEdit::enter(solution.window(), {0, 1, 1}));
    ActiveEdit::selectAll();
    ActiveEdit::insert({TextType, {"xcasa xgatto xcane", {}, {}}, 0, nullptr});
    ActiveEdit::text()->QTESetSelect(6, 12);
    const dialogs::User user({correct("xgatto", "gatti"), press(21)});
    EXPECT_EQ(choose(solution, Do::CheckSelection), 0);
    EXPECT_EQ(edited(), "xcasa gatti xcane");
    EXPECT_EQ(ActiveEdit::text()->QTEGetSelRange(), std::pair(6, 11));
}

TEST(Spelling, NoSecondClickOrHeldKeyAnswersAnUnseenWord) {
    Solution solution(std::string(Letters) + "record\n  Titolo: gatot csaa\n");
    addSpellingCommands();
    const auto clickTwice = [](int item) {
        return [item] {
            QKeyEvent held(QEvent::KeyPress, Qt::Key_Return, {}, "\r", true);
            QCoreApplication::sendEvent(dialogs::front()->focusWidget(), &held);
            auto *button = dialogs::front()->findChild<QPushButton *>(QString::number(item));
            const QPoint at = button->mapTo(button->window(), button->rect().center());
            QTest::mouseDClick(button->window()->windowHandle(), Qt::LeftButton, {}, at);
        };
    };
    const dialogs::User user({clickTwice(22), correct("csaa", "casa"), press(21)});
    EXPECT_EQ(choose(solution, Do::CheckRecord), 0);
    EXPECT_EQ(solution.value("Titolo"), "gatot casa");
}

TEST(Spelling, SignalsTypedWordsAndCorrectsTheLastOne) {
    Solution solution(std::string(Letters) + "record\n");
    addSpellingCommands();
    StoredDictionarySettings settings = settingsOf(solution.document());
    CommandCall call;
    call.window = &solution.window();
    for (const bool on : {false, true}) {
        settings.alertMode = on ? 7 : 8;
        ASSERT_FALSE(writeSettings(solution.document(), settings));
        ASSERT_TRUE(ActiveEdit::enter(solution.window(), {1, 1, 1}));
        ActiveEdit::selectAll();
        type(solution, "la csaa");
        EXPECT_FALSE(isEnabled(Do::CorrectWord, call)); // it may go on
        type(solution, " e");
        EXPECT_EQ(isEnabled(Do::CorrectWord, call), on);
    }
    ASSERT_TRUE(ActiveEdit::leave(Leave::Stay)); // by the menu: a script that corrects it begins
    const dialogs::User user({correct("csaa", "casa")});
    EXPECT_EQ(choose(solution, Do::CorrectWord), 0);
    EXPECT_EQ(edited(), "la casa e");
    EXPECT_EQ(ActiveEdit::text()->QTEGetSelStart(), 9);
    EXPECT_FALSE(isEnabled(Do::CorrectWord, call));
}

TEST(Spelling, ForgetsATypedWordThatIsNoLongerThere) {
    Solution solution(std::string(Letters) + "record\n");
    addSpellingCommands();
    StoredDictionarySettings settings = settingsOf(solution.document());
    settings.alertMode = 7;
    ASSERT_FALSE(writeSettings(solution.document(), settings));
    CommandCall call;
    call.window = &solution.window();
    const std::function<void()> changes[] = {[&] {
                                                 ActiveEdit::selectAll();
                                                 type(solution, "x");
                                             },
                                             [&] { // a script that does not tell
                                                 ActiveEdit::text()->QTESetSelect(0, EndOfText);
                                                 ActiveEdit::text()->QTEInsert("y");
                                             }};
    for (const auto &change : changes) {
        ASSERT_TRUE(ActiveEdit::enter(solution.window(), {1, 1, 1}));
        ActiveEdit::selectAll();
        type(solution, "la mia csaa e");
        EXPECT_TRUE(isEnabled(Do::CorrectWord, call));
        change();
        EXPECT_FALSE(isEnabled(Do::CorrectWord, call));
    }
}

TEST(Spelling, ANewDictionaryLiesWhereOneSaysAndKeepsItsWordBelowAHeldKey) {
    Solution solution(std::string(Letters) + "record\n");
    addSpellingCommands();
    QTemporaryDir folder;
    const auto open = [&](const char *name, int button) {
        return [=, path = folder.filePath(name)] {
            dialogs::front()->findChild<QLineEdit *>("fileNameEdit")->setText(path);
            if (button) press(button)();
            QTest::keyClick(dialogs::front()->findChild<QLineEdit *>("fileNameEdit"), Qt::Key_Return);
        };
    };
    {
        const dialogs::User user({open("Termini v. 2", 1025)});
        EXPECT_EQ(choose(solution, Do::ChooseDictionaries), 0);
    }
    {
        const auto add = [] {
            auto *word = dialogs::front()->findChild<QLineEdit *>("205");
            QTest::keyClicks(word, "zorbulo");
            for (const bool again : {false, true, true}) {
                QKeyEvent key(QEvent::KeyPress, Qt::Key_Return, {}, "\r", again);
                QCoreApplication::sendEvent(word, &key);
            }
            press(1)();
        };
        const dialogs::User user({add});
        EXPECT_EQ(choose(solution, Do::EditUserDictionary), 0);
    }
    QFile words(folder.filePath("Termini v. 2.upr"));
    ASSERT_TRUE(words.open(QFile::ReadOnly));
    EXPECT_EQ(words.readAll(), "zorbulo\n");
}

// Words that people add are written there, and solutions come from anywhere.
TEST(Spelling, TakesAUserDictionaryFromAnywhereAndNoOtherFile) {
    QTemporaryDir folder;
    for (const char *name : {"altro.upr", "note.txt"}) {
        QFile words(folder.filePath(name));
        ASSERT_TRUE(words.open(QFile::WriteOnly));
        words.write("Zorbulo\n");
    }
    ASSERT_TRUE(QFile::link(folder.filePath("note.txt"), folder.filePath("note.upr")));
    for (const auto &[name, used] :
         {std::pair("altro.upr", "altro.upr"), {"note.txt", "Utente.upr"}, {"note.upr", "Utente.upr"}}) {
        Solution solution(std::string(Letters) + "record\n  Titolo: Zorbulo\n");
        addSpellingCommands();
        StoredDictionarySettings named = settingsOf(solution.document());
        named.user = {toText(folder.path()), name};
        ASSERT_FALSE(writeSettings(solution.document(), named));
        EXPECT_EQ(settingsOf(solution.document()).user.name, used) << name;
        const bool isKnown = std::string(name) == used;
        const dialogs::User user(isKnown ? std::vector{press(21)} : std::vector{press(22), press(21)});
        EXPECT_EQ(choose(solution, Do::CheckRecord), 0);
        EXPECT_TRUE(solution.answers.asked.empty());
    }
}

TEST(Spelling, DictionariesBesideTheProgramsGoByTheirNames) {
    Solution solution(std::string(Letters) + "record\n");
    addSpellingCommands();
    const StoredDictionarySettings beside = settingsOf(solution.document());
    ASSERT_FALSE(writeSettings(solution.document(), beside));
    StoredDictionarySettings stored;
    FileSlot slot = solution.document().read();
    ASSERT_TRUE(DBGetRecord(slot, at::Dictionaries, stored));
    EXPECT_EQ(stored.main.folder + stored.main.name + stored.user.folder + stored.user.name,
              "Italiano.mprUtente.upr");

    QTemporaryDir former; // as a version stored them that lay there
    for (const char *name : {"libvrlngita.so", "Utente.upr", "Medici.upr"})
        ASSERT_TRUE(QFile(former.filePath(name)).open(QFile::WriteOnly));
    stored.user.folder = toText(former.path());
    Action action;
    slot = solution.document().write();
    ASSERT_TRUE(DBPutRecord(slot, at::Dictionaries, stored));
    ASSERT_FALSE(action.commit());
    slot = {};
    ASSERT_FALSE(writeSettings(solution.document(), beside));
    EXPECT_EQ(settingsOf(solution.document()).user.folder, beside.user.folder);

    StoredDictionarySettings chosen = beside; // lies beside those programs only
    chosen.user = {toText(former.path()), "Medici.upr"};
    ASSERT_FALSE(writeSettings(solution.document(), chosen));
    EXPECT_EQ(settingsOf(solution.document()).user.name, "Medici.upr");
}

TEST(Spelling, UsesItsOwnDictionariesForThoseThatAreOnlyElsewhere) {
    Solution solution(std::string(Letters) + "record\n  Titolo: zorbulo\n");
    addSpellingCommands();
    StoredDictionarySettings named = settingsOf(solution.document());
    EXPECT_EQ(named.main.name, "Italiano.mpr");
    EXPECT_EQ(named.user.name, "Utente.upr");
    named.main = {"/nonce", "via.mpr"};
    named.user = {"/nonce", "via.upr"};
    ASSERT_FALSE(writeSettings(solution.document(), named));
    EXPECT_EQ(settingsOf(solution.document()).user.name, "Utente.upr"); // those of this computer
    StoredDictionarySettings stored = settingsOf(solution.document());
    stored.alertMode = 7;
    ASSERT_FALSE(writeSettings(solution.document(), stored));
    FileSlot slot = solution.document().read();
    ASSERT_TRUE(DBGetRecord(slot, at::Dictionaries, stored));
    EXPECT_EQ(stored.main.name + stored.user.name, "via.mprvia.upr") << "other computers have them";
    EXPECT_EQ(stored.alertMode, 7);
}

} // namespace
} // namespace spelling
