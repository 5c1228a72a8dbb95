#include "tools/spellcheck/spellhost.h"

#include "platform/profile/profile.h"
#include "platform/proofing/proofing.h"
#include "spelling/spelling.h"

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QApplication>
#include <QDeadlineTimer>
#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <deque>
#include <gtest/gtest.h>

namespace {

// Plays the user: each step gets the dialog that is open when its turn comes. SCREENSHOTS names a folder for
// a picture before each step.
class User {
public:
    using Step = std::function<void(QWidget *)>;

    explicit User(std::initializer_list<Step> steps) : steps_(steps) { wait(); }
    ~User() { EXPECT_TRUE(steps_.empty()) << steps_.size() << " steps not reached"; }

    static inline QDeadlineTimer pause;

private:
    void wait() {
        QTimer::singleShot(10, &guard_, [this] {
            QWidget *dialog = QApplication::activeModalWidget();
            wait();
            if (!dialog || QApplication::overrideCursor() || !pause.hasExpired()) return;
            if (steps_.empty()) {
                ADD_FAILURE() << "unexpected: " << dialog->windowTitle().toStdString();
                static_cast<QDialog *>(dialog)->done(0);
                return;
            }
            takePicture(dialog);
            Step step = steps_.front();
            steps_.pop_front();
            step(dialog);
        });
    }

    static void takePicture(QWidget *dialog) {
        static int number = 0;
        QString folder = qEnvironmentVariable("SCREENSHOTS");
        if (!folder.isEmpty())
            dialog->grab().save(QString("%1/%2.png").arg(folder).arg(++number, 3, 10, QChar('0')));
    }

    std::deque<Step> steps_;
    QObject guard_;
};

template <class Widget = QWidget> Widget *item(QWidget *dialog, int number) {
    auto *found = dialog->findChild<Widget *>(QString::number(number));
    EXPECT_TRUE(found) << "no item " << number;
    return found;
}

User::Step click(int number) {
    return [=](QWidget *dialog) { item<QAbstractButton>(dialog, number)->click(); };
}
User::Step type(int number, const QString &text) {
    return [=](QWidget *dialog) {
        auto *edit = item<QLineEdit>(dialog, number);
        edit->setFocus();
        edit->selectAll();
        QTest::keyClicks(edit, text);
    };
}
// With Alt; the button takes a moment to spring back.
User::Step press(Qt::Key key) {
    return [=](QWidget *dialog) {
        QTest::keyClick(dialog, key, Qt::AltModifier);
        User::pause.setRemainingTime(200);
    };
}
User::Step expectMessage(const QString &text, QMessageBox::StandardButton button = QMessageBox::Ok) {
    return [=](QWidget *dialog) {
        auto *box = qobject_cast<QMessageBox *>(dialog);
        ASSERT_TRUE(box) << text.toStdString();
        EXPECT_EQ(box->text().toStdString(), text.toStdString());
        box->button(button)->click();
    };
}
User::Step expectText(int number, const QString &text) {
    return [=](QWidget *dialog) {
        auto *edit = dialog->findChild<QLineEdit *>(QString::number(number));
        EXPECT_EQ((edit ? edit->text() : item<QLabel>(dialog, number)->text()).toStdString(),
                  text.toStdString());
    };
}

class SpellHostTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(host.loaded()) << host.error().toStdString();
        qputenv("XDG_CONFIG_HOME", QFile::encodeName(folder.path()));
        write("it.mpr", "[Dizionario]\nAffissi=it_IT.aff\nParole=it_IT.dic\n");
        write("io.upr", "Zorbulo\n");
    }
    QString path(const QString &name) { return folder.path() + '/' + name; }
    void write(const QString &name, const QByteArray &bytes) {
        QFile file(path(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
    }
    QByteArray read(const QString &name) {
        QFile file(path(name));
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray("(none)");
    }
    QString checked(QString text) {
        EXPECT_TRUE(host.check(text, path("it.mpr"), path("io.upr")));
        return text;
    }
    void editDictionary() {
        uint8_t mainOpen = 1, userOpen = 1;
        host.function<decltype(SP_EditUserDictionary)>("SP_EditUserDictionary")(
            QFile::encodeName(path("it.mpr")), QFile::encodeName(path("io.upr")), 0, 0, &mainOpen, &userOpen,
            1, nullptr);
    }

    QTemporaryDir folder;
    SpellHost host;
};

TEST_F(SpellHostTest, CorrectsAText) {
    User user{expectText(11, "nerro"),
              expectText(25, "Parola incerta"),
              expectText(26, "3 parole nel testo"),
              type(11, "nero"),
              click(21),
              expectText(11, "casetina"), // the second "nerro" is replaced without a question
              click(22),
              expectText(11, "perche'"),
              press(Qt::Key_1), // the first suggestion
              expectText(11, "Pwkw"),
              click(23),
              expectText(25, "Controllo ortografico terminato"),
              expectText(27, "4 parole incerte"),
              click(21)};
    EXPECT_EQ(checked("Il gatto nerro, Юрий: nerro. Una casetina, perche' Pwkw e la casetina di Zorbulo")
                  .toStdString(),
              "Il gatto nero, Юрий: nero. Una casetina, perché Pwkw e la casetina di Zorbulo");
    EXPECT_EQ(read("io.upr"), "Zorbulo\nPwkw\n");
}

// A window that is placed when it shows already climbs by its title bar each time; there is none offscreen.
class PlaceAtShow : public QObject {
public:
    PlaceAtShow() { qApp->installEventFilter(this); }
    QPoint place;

protected:
    bool eventFilter(QObject *object, QEvent *event) override {
        if (event->type() == QEvent::Show && object->objectName() == "SPELLINGDLG")
            place = static_cast<QWidget *>(object)->pos();
        return false;
    }
};

TEST_F(SpellHostTest, TheDialogOpensWhereItWasLeft) {
    SPRect place{120, 140, 0, 0};
    PlaceAtShow shown;
    for (int opening = 0; opening < 2; ++opening) {
        SPDialogRecord *record = nullptr;
        host.function<decltype(SP_OpenSpellDialog)>("SP_OpenSpellDialog")(&record, 0, 0, 0, &place);
        User user{click(31)};
        record->nextWord = [](char *word, char *, int32_t *, int32_t *, SPDialogRecord *) -> int16_t {
            qstrncpy(word, "nerro", 256);
            return 1;
        };
        host.function<decltype(SP_DoSpellDialog)>("SP_DoSpellDialog")(record, "", "", 2, 0, 0, 0, nullptr);
        uint8_t strip = 0;
        host.function<decltype(SP_CloseSpellDialog)>("SP_CloseSpellDialog")(record, &strip, &place);
        EXPECT_EQ(shown.place, QPoint(120, 140));
        EXPECT_EQ(place.left, 120);
        EXPECT_EQ(place.top, 140);
    }
}

TEST_F(SpellHostTest, AWordSkippedOnceIsPassedOverWhateverItsApostrophe) {
    User user{expectText(11, "perche‘"), click(22), expectText(25, "Controllo ortografico terminato"),
              click(21)};
    EXPECT_EQ(checked("perche‘ no, perche‘ si"), "perche‘ no, perche‘ si");
}

TEST_F(SpellHostTest, ChecksWordsTypedIntoTheDialog) {
    User user{type(11, "due parole"),
              click(20),
              [](QWidget *box) {
                  box->grab();
                  expectMessage("L'immissione contiene più di una parola.")(box);
              },
              type(11, "casa"),
              click(20),
              expectText(25, "Ortografia corretta"),
              type(11, "aqua"),
              click(20),
              expectText(25, "Parola incerta"),
              type(11, "-x"),
              click(23),
              expectMessage("Impossibile aggiungere la parola al dizionario: carattere illegale."),
              expectText(25, "Controllo ortografico terminato"),
              type(11, "aqua"), // leaving never replaces the last word
              click(21)};
    EXPECT_EQ(checked("nerro"), "nerro");
}

TEST_F(SpellHostTest, TellsWhenSpellingIsNotAvailable) {
    QString text = "nerro";
    User user{expectMessage("Impossibile aprire il file del Dizionario principale.")};
    write("broken.mpr", "[Dizionario]\nAffissi=none.aff\nParole=none.dic\n");
    EXPECT_FALSE(host.check(text, path("broken.mpr"), {}));
    EXPECT_FALSE(host.check(text, path("broken.mpr"), {})); // told once
}

TEST_F(SpellHostTest, TellsWhenTheUserDictionaryIsDamaged) {
    write("io.upr", QByteArray("Zor\0bulo\xFF", 9));
    User user{expectMessage("Dizionario utente non valido"), expectText(11, "nerro"), click(31)};
    EXPECT_EQ(checked("nerro"), "nerro");
    EXPECT_EQ(read("io.upr"), QByteArray("Zor\0bulo\xFF", 9));
}

TEST_F(SpellHostTest, EditsTheUserDictionary) {
    write("io.upr", "Zorbulo\nroxa\nRoxa\n");
    write("list.txt", "alfaa\tbetaa,gammaa;casa");
    User user{type(205, "a"),
              click(203),
              expectMessage("Parola troppo corta per il Dizionario utente."),
              type(205, "casa"),
              click(203),
              expectMessage("La parola è già nel dizionario."),
              type(205, "Pwkw"),
              click(203),
              [](QWidget *dialog) {
                  auto *list = item<QAbstractItemView>(dialog, 202);
                  EXPECT_EQ(list->currentIndex().data().toString(), "Pwkw");
                  list->setCurrentIndex(list->model()->index(1, 0));
                  EXPECT_EQ(item<QLineEdit>(dialog, 205)->text(), "Roxa");
              },
              click(204),
              click(206),
              click(208),
              [this](QWidget *dialog) {
                  dialog->grab();
                  auto *files = static_cast<QFileDialog *>(dialog);
                  files->findChild<QLineEdit *>("fileNameEdit")->setText(path("list.txt"));
                  QMetaObject::invokeMethod(files, "accept");
              },
              expectMessage("Importazione completata."),
              click(207),
              [this](QWidget *dialog) {
                  dialog->findChild<QLineEdit *>("fileNameEdit")->setText(path("out"));
                  QMetaObject::invokeMethod(dialog, "accept");
              },
              expectMessage("Esportazione completata."),
              [this](QWidget *dialog) {
                  write("io.upr", "Zorbulo\nroxa\nRoxa\nAltrox\n"); // by another program
                  click(1)(dialog);
              }};
    editDictionary();
    EXPECT_EQ(read("io.upr"), "Zorbulo\nroxa\nPwkw\nalfaa\nbetaa\ngammaa\nAltrox\n");
    EXPECT_EQ(read("out.txt"), "alfaa\r\nbetaa\r\ngammaa\r\nPwkw\r\nroxa\r\nZorbulo\r\n");
}

TEST_F(SpellHostTest, DeletesWordsLongerThanTheEntryAndTakesCurlyApostrophes) {
    write("io.upr", "Zorbulo\n" + QByteArray(60, 'x') + '\n');
    User user{[](QWidget *dialog) {
                  auto *list = item<QAbstractItemView>(dialog, 202);
                  list->setCurrentIndex(list->model()->index(0, 0));
              },
              click(204),
              [](QWidget *dialog) {
                  auto *entry = item<QLineEdit>(dialog, 205);
                  entry->selectAll();
                  entry->insert("l’xyz-w");
              },
              click(203), click(1)};
    editDictionary();
    EXPECT_EQ(read("io.upr"), "Zorbulo\nl'xyz-w\n");
}

TEST_F(SpellHostTest, CancellingKeepsTheUserDictionary) {
    User user{
        type(205, "Pwkw"),
        click(203),
        click(2),
        expectMessage("Il Dizionario utente è stato modificato. Vuoi davvero annullare?", QMessageBox::No),
        click(2),
        [](QWidget *box) { static_cast<QMessageBox *>(box)->button(QMessageBox::Yes)->click(); }};
    editDictionary();
    EXPECT_EQ(read("io.upr"), "Zorbulo\n");
}

QByteArray manyWords(int count) {
    QByteArray words;
    for (int i = 0; i < count; ++i) {
        words += "zq";
        for (int digits = i, k = 0; k < 5; ++k, digits /= 26)
            words += char('a' + digits % 26);
        words += '\n';
    }
    return words;
}

TEST_F(SpellHostTest, StopsAnImport) {
    QByteArray words = manyWords(2000000);
    write("list.txt", words);
    User user{[](QWidget *dialog) {
                  if (!item(dialog, 208)->isVisible()) click(206)(dialog);
                  click(208)(dialog);
              },
              [this](QWidget *dialog) {
                  dialog->findChild<QLineEdit *>("fileNameEdit")->setText(path("list.txt"));
                  QMetaObject::invokeMethod(dialog, "accept");
              },
              [](QWidget *progress) {
                  User::pause.setRemainingTime(500);
                  EXPECT_TRUE(QTest::qWaitForWindowActive(progress));
                  QTest::keyClick(progress, Qt::Key_Escape);
              },
              expectMessage("Importazione interrotta."), click(1)};
    editDictionary();
    EXPECT_TRUE(read("io.upr").startsWith("Zorbulo\nzqaaaaa\n"));
    EXPECT_LT(read("io.upr").size(), words.size());
}

TEST_F(SpellHostTest, EditsALargeUserDictionaryWithoutDelay) {
    write("io.upr", manyWords(100000));
    QElapsedTimer timer;
    auto expectSoon = [&](const char *what) { EXPECT_LT(timer.restart(), 30000) << what; };
    User user{[&](QWidget *dialog) {
                  dialog->grab();
                  expectSoon("listing");
                  type(205, "Pwkw")(dialog);
                  click(203)(dialog);
                  expectSoon("adding");
                  click(204)(dialog);
                  expectSoon("deleting");
                  type(205, "Pwkx")(dialog);
                  click(203)(dialog);
                  timer.restart();
              },
              click(1)};
    timer.start();
    editDictionary();
    expectSoon("saving");
    EXPECT_TRUE(read("io.upr").endsWith("\nPwkx\n"));
}

class DictionariesTest : public SpellHostTest {
protected:
    void SetUp() override {
        SpellHostTest::SetUp();
        qstrncpy(mainPath, QFile::encodeName(path("it.mpr")), sizeof mainPath);
        qstrncpy(userPath, QFile::encodeName(path("io.upr")), sizeof userPath);
    }
    int choose() {
        return host.function<decltype(SP_InstallDictionariesFull)>("SP_InstallDictionariesFull")(
            mainPath, userPath, nullptr, nullptr, 0, nullptr);
    }
    static User::Step name(const QString &text) {
        return [=](QWidget *dialog) { dialog->findChild<QLineEdit *>("fileNameEdit")->setText(text); };
    }
    static User::Step call(const char *slot) {
        return [=](QWidget *dialog) { QMetaObject::invokeMethod(dialog, slot); };
    }

    char mainPath[SPPathSize], userPath[SPPathSize];
};

TEST_F(DictionariesTest, NewEmptiesAnOldFileOnlyWhenConfirmed) {
    write("old.upr", "parola\n");
    auto replace =
        expectMessage("OLD.UPR Questo file già esiste. Vuoi sostituire il file corrente?", QMessageBox::Yes);
    {
        User user{name("old"), click(1025), replace, call("reject")};
        EXPECT_EQ(choose(), 0);
    }
    EXPECT_EQ(read("old.upr"), "parola\n");
    EXPECT_EQ(userPath, path("io.upr"));
    {
        User user{name("old"), click(1025), replace, call("accept")};
        EXPECT_EQ(choose(), 0);
    }
    EXPECT_EQ(read("old.upr"), "");
    EXPECT_EQ(userPath, path("old.upr"));
}

TEST_F(DictionariesTest, ABareNameIsLookedForWhereTheLibraryFindsIt) {
    qstrncpy(mainPath, "Italiano.mpr", sizeof mainPath);
    *userPath = 0;
    User user{[](QWidget *dialog) {
                  EXPECT_EQ(static_cast<QFileDialog *>(dialog)->directory(), QDir(programFolder()));
              },
              call("reject")};
    const QString former = QDir::currentPath();
    QDir::setCurrent(folder.path());
    EXPECT_EQ(choose(), 0);
    QDir::setCurrent(former);
}

TEST_F(DictionariesTest, AnotherKindsFileIsNoUserDictionary) {
    const auto refused = expectMessage("Inserisci un nome di file valido per il Dizionario utente.");
    write("altro.mpr", "[Dizionario]\n");
    User user{name("altro.mpr"), click(1025),    refused, call("accept"), refused,
              name("nuovo.mth"), call("accept"), refused, call("reject")};
    EXPECT_EQ(choose(), 0);
    EXPECT_EQ(read("altro.mpr"), "[Dizionario]\n");
    EXPECT_EQ(read("nuovo.mth"), "(none)");
}

TEST_F(DictionariesTest, RemovesOrEditsTheUserDictionary) {
    {
        User user{click(1001), type(205, "Pwkw"), click(203), click(1)};
        EXPECT_EQ(choose(), 0);
        EXPECT_EQ(read("io.upr"), "Zorbulo\nPwkw\n");
    }
    {
        User user{click(1024)};
        EXPECT_EQ(choose(), 1);
        EXPECT_STREQ(userPath, "");
    }
    User user{name("none"), call("accept"), expectMessage("Impossibile trovare il file."), call("reject")};
    EXPECT_EQ(choose(), 0);
    EXPECT_EQ(mainPath, path("it.mpr"));
}

TEST_F(SpellHostTest, Options) {
    int16_t typing = 8, position = 9;
    auto options = host.function<decltype(SP_SpellingOptions)>("SP_SpellingOptions");
    {
        User user{click(201), [](QWidget *dialog) { static_cast<QDialog *>(dialog)->reject(); }};
        EXPECT_EQ(options(&typing, &position), 0);
        EXPECT_EQ(typing, 8);
    }
    User user{click(202), click(204), [](QWidget *dialog) { static_cast<QDialog *>(dialog)->accept(); }};
    EXPECT_EQ(options(&typing, &position), 1);
    EXPECT_EQ(typing, 7);
    EXPECT_EQ(position, 10);
}

TEST_F(SpellHostTest, Thesaurus) {
    write("it.mth", "[Thesaurus]\nIndice=th_it_IT_v2.idx\nDati=th_it_IT_v2.dat\n");
    EXPECT_EQ(
        host.function<decltype(OpenWordFinder)>("OpenWordFinder")(QFile::encodeName(path("it.mth")), 0, 0),
        0);
    char result[64];
    int32_t length = sizeof result;
    auto synonyms = host.function<decltype(WordFinderSynonyms)>("WordFinderSynonyms");
    EXPECT_EQ(synonyms("abbacchio", 9, result, &length), 0);
    EXPECT_STREQ(result, "4\4agnello;");

    User user{expectText(106, "casa:"),
              type(103, "casaa"),
              click(1),
              expectText(106, "Parola non trovata. Parole vicine:"),
              click(101),
              [](QWidget *dialog) {
                  item<QAbstractItemView>(dialog, 101)
                      ->setCurrentIndex(item<QAbstractItemView>(dialog, 101)->model()->index(0, 0));
                  click(1)(dialog);
              },
              expectText(106, "casa:"),
              [](QWidget *dialog) {
                  QWidget *meanings = item(dialog, 104);
                  meanings->setFocus();
                  for (auto key : {Qt::Key_Tab, Qt::Key_Tab, Qt::Key_Return})
                      QTest::keyClick(meanings, key);
              },
              [](QWidget *dialog) { QTest::keyClick(dialog->focusWidget(), Qt::Key_Return); },
              expectText(106, "costruzione:"),
              [](QWidget *dialog) { QTest::keyClicks(dialog->focusWidget(), "gatto"); },
              expectText(103, "gatto"),
              type(103, "costruzione"),
              click(102)};
    EXPECT_EQ(host.function<decltype(WordFinderDialog)>("WordFinderDialog")("casa", 4, result, &length, 0, 0,
                                                                            0, 0, 0),
              1);
    EXPECT_STREQ(result, "costruzione");
    host.function<decltype(CloseWordFinder)>("CloseWordFinder")();
}

} // namespace
