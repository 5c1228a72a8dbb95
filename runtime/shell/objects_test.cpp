// Embedded objects as a person uses them. The desktop's program is a line of shell.
#include "embedding/foreign_test.h"
#include "platform/printers/queue_test.h"
#include "runtime/documents/scripts.h"
#include "runtime/fields/edit.h"
#include "runtime/objects/otherprograms_test.h"
#include "runtime/pages/setup.h"
#include "runtime/scripts/scripts.h"
#include "runtime/shell/containers_test.h"
#include "runtime/windows/menucommands.h"

#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QDialog>
#include <QDir>
#include <QFileDialog>
#include <QLineEdit>
#include <QMimeData>
#include <QPointer>
#include <QProgressBar>
#include <QPushButton>
#include <QRadioButton>
#include <QTextEdit>
#include <QTreeWidget>
#include <QUrl>
#include <utime.h>

namespace shell {
namespace {

constexpr int Patience = 20000; // milliseconds: another program has to start, on a busy machine too

class ObjectsTest : public ContainersTest {
protected:
    void SetUp() override {
        desktop.emplace();
        write("lettera.txt", "Prima");
        ContainersTest::SetUp();
    }
    void TearDown() override {
        program.reset();
        desktop.reset();
    }

    void insert(const char *field, const char *name, bool link = false) {
        program->click(field);
        dialogs::User user({[&] {
            dialogs::front()->findChild<QRadioButton *>("file")->click();
            dialogs::front()->findChild<QLineEdit *>("path")->setText(path(name));
            if (link) dialogs::front()->findChild<QCheckBox *>("link")->click();
            static_cast<QDialog *>(dialogs::front())->accept();
        }});
        program->choose(21, 2);
    }
    void doubleClick(const char *field) {
        program->click(field);
        const Rect16 box = program->window().placeOf({program->object(field), 1, 1});
        QWidget *canvas = program->window().window().widget();
        const QPoint point(box.left + 20, box.top + 20);
        QTest::mouseClick(canvas, Qt::LeftButton, {}, point);
        QTest::mouseDClick(canvas, Qt::LeftButton, {}, point);
        program->settle();
    }

    std::string text(const char *field) {
        const Contents found = contents(field);
        objects::LiveObject object({program->document().id(), {}, {}, 1}, &program->shell().frame(), true);
        TbOleBlock block{};
        if (!object.load(found) || !TbOleCopyData(object.object, "text/plain", nullptr, &block))
            return "none";
        const std::string text(reinterpret_cast<char *>(block.data), block.size);
        free(block.data);
        return text;
    }
    bool becomes(const char *field, const char *expected) {
        return QTest::qWaitFor([&] { return text(field) == expected; }, Patience);
    }

    std::optional<objects::OtherPrograms> desktop;
};

// Saved in its own program: it reaches its record, also when another one is shown by then, and after a
// restart.
TEST_F(ObjectsTest, OtherProgramsChangeTheRecord) {
    insert("Foto", "lettera.txt");
    EXPECT_EQ(text("Foto"), "Prima");
    EXPECT_TRUE(contents("Foto").part("PICT"));
    desktop->run("printf Dopo > \"$1\"");
    doubleClick("Foto");
    EXPECT_TRUE(becomes("Foto", "Dopo"));
    const QString file = desktop->openedFile();
    ASSERT_TRUE(QFile::exists(file));

    program->window().goToRecord(2);
    program->settle();
    EXPECT_EQ(text("Foto"), "none");
    writeTo(file, "Infine");
    QTest::qWait(50);
    EXPECT_EQ(text("Foto"), "none");
    program->window().goToRecord(1);
    EXPECT_TRUE(becomes("Foto", "Infine"));
    program->restart();
    EXPECT_EQ(text("Foto"), "Infine");
}

// However many dots there are: the field shows all of it.
TEST_F(ObjectsTest, PicturesFillTheirField) {
    QImage picture(1500, 1500, QImage::Format_RGB32);
    picture.fill(Qt::red);
    ASSERT_TRUE(picture.save(path("rosso.png")));
    insert("Altra", "rosso.png");
    ActiveEdit::leave();
    program->window().updateNow();
    const Rect16 box = program->window().placeOf({program->object("Altra"), 1, 1});
    const QImage shown = program->window().window().widget()->grab().toImage();
    for (const int inset : {6, 100})
        EXPECT_EQ(shown.pixelColor(box.left + inset, box.top + inset), QColor(Qt::red)) << inset;
}

// A copy of the record shares the object until one of them changes.
TEST_F(ObjectsTest, CopiesOfARecordHaveObjectsOfTheirOwn) {
    insert("Foto", "lettera.txt");
    program->choose(4, 6);
    EXPECT_EQ(program->window().cursor().count(), 3);
    EXPECT_EQ(text("Foto"), "Prima");
    desktop->run("printf Copia > \"$1\"");
    program->shell().frame().activateWindow();
    program->click("Foto");
    program->key(Qt::Key_Return, Qt::AltModifier); // as a double click does
    EXPECT_TRUE(becomes("Foto", "Copia"));
    program->window().goToRecord(1);
    EXPECT_EQ(text("Foto"), "Prima");
}

// What was saved after the file was closed is offered; what was stored before is not.
TEST_F(ObjectsTest, OffersWhatWasLeft) {
    insert("Foto", "lettera.txt");
    desktop->run("true");
    doubleClick("Foto");
    ASSERT_TRUE(QTest::qWaitFor([&] { return !desktop->openedFile().isEmpty(); }, Patience));
    const QString file = desktop->openedFile();
    const auto restart = [&] {
        program->start();
        program->shell().frame().idleNow();
        program->shell().frame().idleNow();
    };
    program->end();
    restart();
    for (const char *saved : {"Tardi", "Ancora"}) { // its program has it open all the time
        program->end();
        ASSERT_TRUE(QFile::exists(file));
        QTest::qWait(20);
        writeTo(file, saved);
        dialogs::User user({[] { dialogs::front()->findChildren<QPushButton *>().first()->click(); }});
        restart();
        EXPECT_EQ(text("Foto"), saved);
    }
    for (const int days : {20, 40}) {
        program->end();
        const utimbuf times{time(nullptr), time(nullptr) - days * 24 * 60 * 60};
        ASSERT_EQ(utime(QFileInfo(file).path().toUtf8(), &times), 0);
        restart();
        EXPECT_EQ(QFile::exists(file), days < 30);
    }
}

// The letter stays open in its own program, whatever becomes of the solution.
// The program may ask as soon as it has started: whoever answers is there before.
struct Asked {
    explicit Asked(QList<int> choices, QString file = {})
        : choices(std::move(choices)), file(std::move(file)) {
        QObject::connect(&timer, &QTimer::timeout, [this] { answer(); });
        timer.start(30);
    }
    void answer() {
        QWidget *dialog = dialogs::front();
        if (!dialog || !dialog->isVisible() || dialog->findChild<QProgressBar *>()) return;
        if (auto *chooser = qobject_cast<QFileDialog *>(dialog)) {
            chooser->findChild<QLineEdit *>("fileNameEdit")->setText(file);
            return static_cast<QDialog *>(chooser)->accept();
        }
        const QList<QPushButton *> buttons = dialog->findChildren<QPushButton *>();
        if (buttons.isEmpty() || dialog == answered) return;
        answered = dialog;
        labels += QString::number(buttons.size()); // which tell the questions apart
        (choices.isEmpty() ? buttons.last() : buttons[choices.takeFirst()])->click();
    }
    QList<int> choices; // from 0
    QString file, labels;
    QPointer<QWidget> answered; // on a slow machine it is still there at the next look
    QTimer timer;
};

class LeftoversTest : public ObjectsTest {
protected:
    QString openElsewhere() {
        QFile::remove(desktop->file("xdg-open.got"));
        desktop->run("touch \"$(dirname \"$1\")/.~lock\"");
        program->settle();
        EXPECT_TRUE(objects::openActive(TbOlePrimary));
        EXPECT_TRUE(QTest::qWaitFor([&] { return !desktop->openedFile().isEmpty(); }, Patience));
        const QString file = desktop->openedFile();
        EXPECT_TRUE(
            QTest::qWaitFor([&] { return QFile::exists(QFileInfo(file).path() + "/.~lock"); }, Patience));
        ActiveEdit::leave();
        return file;
    }
    void saveLater(const QString &file, const char *text) {
        program->end();
        QTest::qWait(20); // times of files are no finer
        writeTo(file, text);
    }
    QString start(QList<int> choices = {}, const QString &file = {}) {
        Asked asked(std::move(choices), file);
        program->start();
        for (int round = 0; round < 4; ++round)
            program->shell().frame().idleNow();
        return asked.labels;
    }
    static inline const QString Nothing, Usual = "3", Other = "4", Gone = "3";
};

TEST_F(LeftoversTest, AreOfferedOnceAndNeverOverNewerOnes) {
    insert("Foto", "lettera.txt");
    const QString first = openElsewhere();
    saveLater(first, "Sei");
    EXPECT_EQ(start({0}), Usual);
    EXPECT_EQ(text("Foto"), "Sei");

    program->click("Foto");
    const QString second = openElsewhere();
    ASSERT_NE(first, second);
    writeTo(second, "Sette");
    ASSERT_TRUE(becomes("Foto", "Sette"));
    program->end();
    EXPECT_EQ(start(), Nothing) << "the first one is older";
    EXPECT_EQ(text("Foto"), "Sette");

    // Saved again after all: the field has gone on without it.
    saveLater(first, "Otto");
    EXPECT_EQ(start({0}), Other);
    EXPECT_EQ(text("Foto"), "Sette");
    program->end();
    EXPECT_EQ(start(), Nothing);
    EXPECT_TRUE(QFile::exists(first)) << "for some time";
}

TEST_F(LeftoversTest, CanBeSavedWhenTheirRecordIsGone) {
    insert("Foto", "lettera.txt");
    const QString file = openElsewhere();
    {
        Action action;
        RecordCursor cursor = program->window().cursor();
        ASSERT_FALSE(deleteRecord(cursor));
        ASSERT_FALSE(action.commit());
    }
    saveLater(file, "Salvata");
    EXPECT_EQ(start({0}, path("salvata.txt")), Gone);
    QFile saved(path("salvata.txt"));
    ASSERT_TRUE(saved.open(QFile::ReadOnly));
    EXPECT_EQ(saved.readAll(), "Salvata");
    program->end();
    EXPECT_EQ(start(), Nothing);
}

// Nor could they be thrown away.
TEST_F(LeftoversTest, AreNotOfferedToWhoMayNotChangeRecords) {
    useWithoutRights();
    program->choose(4, 5); // today's records are his own
    insert("Foto", "lettera.txt");
    const QString file = openElsewhere();
    saveLater(file, "Dopo");
    EXPECT_EQ(start({1}), Nothing);
    EXPECT_TRUE(QFile::exists(file));
}

// By the button that Return presses, whatever was put off before.
TEST_F(LeftoversTest, NeverPutAnOlderVersionOverANewerOne) {
    insert("Foto", "lettera.txt");
    const QString first = openElsewhere();
    saveLater(first, "Uno");
    EXPECT_EQ(start(), Usual);
    program->click("Foto");
    const QString second = openElsewhere();
    saveLater(second, "Due");
    EXPECT_EQ(start(), Usual) << "what is older waits, too";
    EXPECT_EQ(text("Foto"), "Prima");
    program->end();
    EXPECT_EQ(start({0, 0}), Usual + Other);
    EXPECT_EQ(text("Foto"), "Due");
    program->end();
    EXPECT_EQ(start(), Nothing);
}

// One letter after the other in the same field, both still open in their program when the file was closed.
TEST_F(LeftoversTest, OfDifferentObjectsAreEachOffered) {
    insert("Foto", "lettera.txt");
    const QString first = openElsewhere();
    write("altra.txt", "Altra");
    insert("Foto", "altra.txt");
    const QString second = openElsewhere();
    program->end();
    QTest::qWait(20);
    writeTo(first, "Prima, dopo");
    QTest::qWait(20);
    writeTo(second, "Altra, dopo");
    EXPECT_EQ(start({0, 1}, path("salvata.txt")), Usual + Other);
    EXPECT_EQ(text("Foto"), "Altra, dopo");
    QFile saved(path("salvata.txt"));
    ASSERT_TRUE(saved.open(QFile::ReadOnly));
    EXPECT_EQ(saved.readAll(), "Prima, dopo");
}

// Another field is being edited when the letter is saved: whoever gives the record up means the title.
TEST_F(LeftoversTest, AreOfferedWhenTheRecordWasGivenUp) {
    insert("Foto", "lettera.txt");
    for (const bool isKept : {false, true}) {
        program->click("Foto");
        const QString file = openElsewhere();
        program->click("Nome");
        program->type("x");
        const char *saved = isKept ? "Infine" : "Dopo";
        writeTo(file, saved);
        ASSERT_TRUE(becomes("Foto", saved));
        isKept ? void(ActiveEdit::leave()) : ActiveEdit::revert();
        EXPECT_EQ(text("Foto"), isKept ? "Infine" : "Prima");
        program->end();
        EXPECT_EQ(start({0}), isKept ? Nothing : Usual);
        EXPECT_EQ(text("Foto"), saved);
    }
}

// Who has undone a letter means what came back, also by the button that Return presses.
TEST_F(LeftoversTest, LeaveAloneWhatUndoingHasBroughtBack) {
    insert("Foto", "lettera.txt");
    openElsewhere();
    program->click("Foto");
    ASSERT_TRUE(objects::openActive(TbOlePrimary));
    writeTo(desktop->openedFile(), "Dopo");
    ASSERT_TRUE(becomes("Foto", "Dopo"));
    program->shell().frame().activateWindow();
    program->key(Qt::Key_Z, Qt::ControlModifier);
    ASSERT_EQ(text("Foto"), "Prima");
    program->end();
    EXPECT_EQ(start({0}), Other);
    EXPECT_EQ(text("Foto"), "Prima");
    program->end();
    EXPECT_EQ(start(), Nothing);
}

// Related files have no window of their own.
TEST_F(LeftoversTest, OfPortalRowsAreOfferedToo) {
    program->click("Righe::Pianta", 2);
    {
        dialogs::User user({[&] {
            dialogs::front()->findChild<QLineEdit *>("path")->setText(path("lettera.txt"));
            dialogs::front()->findChild<QRadioButton *>("file")->click();
            static_cast<QDialog *>(dialogs::front())->accept();
        }});
        program->choose(21, 2);
    }
    const QString file = openElsewhere();
    const std::string before = program->value("Righe::Pianta", 2);
    saveLater(file, "Pianta nuova");
    EXPECT_EQ(start({0}), Usual);
    EXPECT_NE(program->value("Righe::Pianta", 2), before);
}

// The field holds something else by now: that stays, and the user hears where his file is.
TEST_F(ObjectsTest, NeverOverwritesWhatCameLater) {
    insert("Foto", "lettera.txt");
    desktop->run("true");
    doubleClick("Foto");
    ASSERT_TRUE(QTest::qWaitFor([&] { return !desktop->openedFile().isEmpty(); }, Patience));
    write("altra.txt", "Altra");
    insert("Foto", "altra.txt");
    EXPECT_EQ(text("Foto"), "Altra");
    dialogs::User user({[] { dialogs::front()->findChildren<QPushButton *>().first()->click(); }});
    writeTo(desktop->openedFile(), "Vecchia");
    QTest::qWait(200);
    EXPECT_EQ(text("Foto"), "Altra");
    EXPECT_TRUE(QFile::exists(desktop->openedFile()));
}

// Nor what takes its place while its field is still being edited; what comes back is the letter again.
TEST_F(ObjectsTest, StoresOnlyWhileItsFieldHoldsIt) {
    insert("Foto", "lettera.txt");
    desktop->run("true");
    program->shell().frame().activateWindow();
    program->key(Qt::Key_Return, Qt::AltModifier);
    ASSERT_TRUE(QTest::qWaitFor([&] { return !desktop->openedFile().isEmpty(); }, Patience));
    writeTo(desktop->openedFile(), "Seconda");
    ASSERT_TRUE(becomes("Foto", "Seconda"));
    program->key(Qt::Key_X, Qt::ControlModifier);
    EXPECT_TRUE(contents("Foto").isEmpty());
    program->key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(text("Foto"), "Seconda");
    writeTo(desktop->openedFile(), "Terza");
    EXPECT_TRUE(becomes("Foto", "Terza"));

    program->key(Qt::Key_Delete);
    EXPECT_TRUE(contents("Foto").isEmpty());
    {
        dialogs::User user({[] { dialogs::front()->findChildren<QPushButton *>().first()->click(); }});
        writeTo(desktop->openedFile(), "Quarta");
        ASSERT_TRUE(QTest::qWaitFor([&] { return user.doings.empty(); }, Patience));
    }
    program->key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(text("Foto"), "Terza");
    {
        QDialog question(&program->shell().frame());
        question.setModal(true);
        question.show();
        writeTo(desktop->openedFile(), "Quinta");
        ASSERT_TRUE(QTest::qWaitFor([] { return objects::liveObjects().front()->isWaiting; }, Patience));
    }
    EXPECT_TRUE(becomes("Foto", "Quinta")) << "once the question is answered";

    program->key(Qt::Key_Delete);
    ASSERT_TRUE(ActiveEdit::leave());
    EXPECT_TRUE(contents("Foto").isEmpty());
    EXPECT_TRUE(QFile::exists(desktop->openedFile()));
}

TEST_F(ObjectsTest, NotesAreWrittenInTheirField) {
    program->click("Foto");
    {
        dialogs::User user({[] { static_cast<QDialog *>(dialogs::front())->accept(); }});
        program->choose(21, 2);
    }
    QPointer<QTextEdit> note = program->shell().frame().findChild<QTextEdit *>("note");
    ASSERT_TRUE(note && note->isVisible());
    program->shell().frame().activateWindow();
    program->settle();
    program->type("Ciao");
    program->click("Nome"); // gives way
    EXPECT_FALSE(note && note->isVisible());
    EXPECT_TRUE(contents("Foto").part("EMBO"));
    program->restart();
    doubleClick("Foto");
    note = program->shell().frame().findChild<QTextEdit *>("note");
    ASSERT_TRUE(note);
    EXPECT_EQ(note->toPlainText(), "Ciao");

    note->moveCursor(QTextCursor::End);
    program->type(" a tutti");
    program->key(Qt::Key_Escape);
    program->key(Qt::Key_Z, Qt::ControlModifier);
    doubleClick("Foto");
    note = program->shell().frame().findChild<QTextEdit *>("note");
    ASSERT_TRUE(note);
    EXPECT_EQ(note->toPlainText(), "Ciao") << "what was undone stays so";
}

// The keys and the right button are its own, also after a command: the host would empty the field.
TEST_F(ObjectsTest, NotesKeepTheKeysOfTheirField) {
    program->click("Foto");
    {
        dialogs::User user({[] { static_cast<QDialog *>(dialogs::front())->accept(); }});
        program->choose(21, 2);
    }
    auto *note = program->shell().frame().findChild<QTextEdit *>("note");
    ASSERT_TRUE(note);
    note->setFocus();
    program->type("Ciaoo");
    program->key(Qt::Key_Escape);
    program->choose(21, 5); // "Modifica Nota"
    program->window().window().widget()->setFocus();
    program->key(Qt::Key_End, Qt::ControlModifier);
    program->key(Qt::Key_Backspace);
    bool isAsked = false;
    program->shell().frame().contextMenu = [&](DocumentWindow &, Point16) { isAsked = true; };
    note = program->shell().frame().findChild<QTextEdit *>("note");
    ASSERT_TRUE(note);
    QTest::mouseClick(note->viewport(), Qt::RightButton);
    EXPECT_FALSE(isAsked);
    EXPECT_EQ(note->toPlainText(), "Ciao");
    ASSERT_TRUE(ActiveEdit::leave());
    EXPECT_TRUE(contents("Foto").part("EMBO"));
}

// Its own program still has what was undone here.
TEST_F(ObjectsTest, WhatWasUndoneComesBackOnlyWhenItIsSavedAgain) {
    insert("Foto", "lettera.txt");
    desktop->run("true");
    const auto open = [&] {
        QFile::remove(desktop->file("xdg-open.got"));
        program->shell().frame().activateWindow();
        program->key(Qt::Key_Return, Qt::AltModifier);
        EXPECT_TRUE(QTest::qWaitFor([&] { return !desktop->openedFile().isEmpty(); }, Patience));
        return desktop->openedFile();
    };
    const QString first = open();
    writeTo(first, "Seconda");
    ASSERT_TRUE(becomes("Foto", "Seconda"));
    program->key(Qt::Key_Z, Qt::ControlModifier);
    const QString second = open();
    QFile opened(second);
    ASSERT_TRUE(opened.open(QFile::ReadOnly));
    EXPECT_EQ(opened.readAll(), "Prima");
    EXPECT_EQ(text("Foto"), "Prima");
    program->click("Nome");
    writeTo(first, "Terza");
    EXPECT_TRUE(becomes("Foto", "Terza"));
}

// Given up with the record, and where nothing may be changed.
TEST_F(ObjectsTest, NotesThatAreNotKeptLeaveNothing) {
    program->click("Foto");
    {
        dialogs::User user({[] { static_cast<QDialog *>(dialogs::front())->accept(); }});
        program->choose(21, 2);
    }
    ActiveEdit::revert();
    EXPECT_FALSE(program->shell().frame().findChild<QTextEdit *>("note"));
    EXPECT_TRUE(objects::liveObjects().empty());
    EXPECT_TRUE(contents("Foto").isEmpty());

    program->choose(4, 2); // find mode
    program->click("Foto");
    EXPECT_FALSE(isEnabled({21, 2}, frontCall()));
}

// With a password that makes records but does not change them: files can be looked at, notes not written.
TEST_F(ObjectsTest, WhatMayNotChangeStays) {
    useWithoutRights();
    program->choose(4, 5);
    insert("Foto", "lettera.txt");
    ASSERT_TRUE(ActiveEdit::leave());
    EXPECT_EQ(text("Foto"), "Prima");
    program->restart(); // records of today are his own
    program->window().goToRecord(3);
    desktop->run("true");
    doubleClick("Foto");
    ASSERT_TRUE(QTest::qWaitFor([&] { return !desktop->openedFile().isEmpty(); }, Patience));
    EXPECT_FALSE(QFile::permissions(desktop->openedFile()) & QFile::WriteOwner);
    EXPECT_FALSE(isEnabled(Do::InsertObject, frontCall()));
    dialogs::User user({[] { dialogs::front()->findChildren<QPushButton *>().first()->click(); }});
    QFile::remove(desktop->openedFile()); // whoever insists
    writeTo(desktop->openedFile(), "Dopo");
    QTest::qWait(200);
    EXPECT_EQ(text("Foto"), "Prima");
}

// The choice is the script's: nobody is asked.
TEST_F(ObjectsTest, ScriptsInsertWhatTheyName) {
    program->click("Foto");
    CommandCall call = frontCall();
    call.ask = false;
    call.step = Step::InsertObject;
    call.file = path("lettera.txt").toStdString();
    call.settings = ByteWriter().u32(TbOleInsertFile).zeros(16).bytes();
    {
        dialogs::ScriptErrors script;
        script.running = true;
        EXPECT_FALSE(perform(Do::InsertObject, call));
    }
    EXPECT_EQ(text("Foto"), "Prima");
}

// What a source says of objects and pictures is what comes in.
TEST_F(ObjectsTest, SourcesNameWhatScriptsInsert) {
    QImage image(20, 10, QImage::Format_RGB32);
    ASSERT_TRUE(image.save(path("foto.png")));
    const std::string file = path("lettera.txt").toStdString(), picture = path("foto.png").toStdString();
    use(std::string(Solution) + "script Lettera\n  go to field Foto\n  insert object " + file +
        "\n  go to field\n  insert picture " + picture +
        " in Altra\n  go to field\nscript Nota\n  insert object note in Foto\n");
    program->choose(Do::ScriptsMenu, 1);
    scripts::runToEnd();
    EXPECT_EQ(text("Foto"), "Prima");
    EXPECT_TRUE(contents("Altra").part("PICT"));
    program->choose(Do::ScriptsMenu, 2);
    scripts::runToEnd();
    const auto *note = program->shell().frame().findChild<QTextEdit *>("note");
    EXPECT_TRUE(note && note == program->shell().frame().focusWidget()) << "it takes the keys";
}

// Of a file copied in the file manager, and of an object copied here.
TEST_F(ObjectsTest, ObjectsArePasted) {
    auto *files = new QMimeData;
    files->setUrls({QUrl::fromLocalFile(path("lettera.txt"))});
    QApplication::clipboard()->setMimeData(files);
    program->click("Foto");
    {
        dialogs::User user({[] {
            dialogs::front()->findChild<QRadioButton *>("link")->click();
            static_cast<QDialog *>(dialogs::front())->accept();
        }});
        program->choose(3, 6);
    }
    EXPECT_EQ(text("Foto"), "Prima");
    EXPECT_LT(contents("Foto").part("EMBO")->size(), 30000u);
    EXPECT_EQ(objects::findAt({program->document().id(), program->window().cursor().record(),
                               program->field("Foto").field, 1}),
              objects::Found::Link);
    program->choose(3, 4);
    program->click("Altra");
    program->choose(3, 5);
    EXPECT_EQ(text("Altra"), "Prima");
}

// A step may want the link without asking; where the clipboard has none it pastes what there is.
TEST_F(ObjectsTest, StepsPasteLinks) {
    Script script{{}, "Incolla", true, {{Step::Paste, Step::PastesLink, {}, {}, {}}}};
    {
        Action action;
        ASSERT_FALSE(saveScript(program->document(), script));
        ASSERT_FALSE(action.commit());
    }
    const auto paste = [&](const char *field) {
        program->click(field);
        ASSERT_FALSE(scripts::startScript(program->document(), script.key));
        scripts::runToEnd();
    };
    auto *files = new QMimeData;
    files->setUrls({QUrl::fromLocalFile(path("lettera.txt"))});
    QApplication::clipboard()->setMimeData(files);
    paste("Foto");
    EXPECT_EQ(objects::findAt({program->document().id(), program->window().cursor().record(),
                               program->field("Foto").field, 1}),
              objects::Found::Link);
    QApplication::clipboard()->setText("Rossi");
    paste("Nome");
    EXPECT_NE(program->value("Nome").find("Rossi"), std::string::npos);
}

// In the empty row below the last one: the related record begins with the object.
TEST_F(ObjectsTest, PortalsHoldObjectsToo) {
    program->click("Righe::Pianta", 3);
    {
        dialogs::User user({[&] {
            dialogs::front()->findChild<QLineEdit *>("path")->setText(path("lettera.txt"));
            dialogs::front()->findChild<QRadioButton *>("file")->click();
            static_cast<QDialog *>(dialogs::front())->accept();
        }});
        program->choose(21, 2);
    }
    EXPECT_NE(program->value("Righe::Pianta", 3), "");
    EXPECT_EQ(program->value("Righe::Chi", 3), "Uno");
    desktop->run("printf Dopo > \"$1\"");
    const std::string before = program->value("Righe::Pianta", 3);
    ASSERT_TRUE(objects::openActive(TbOlePrimary));
    ASSERT_TRUE(ActiveEdit::leave());
    EXPECT_TRUE(QTest::qWaitFor([&] { return program->value("Righe::Pianta", 3) != before; }, Patience));
}

// By a program that only another system has: as a file any program here can open it.
TEST_F(ObjectsTest, ForeignObjectsBecomeFilesOnceTheyAreOpened) {
    const QByteArray foreign = foreignObject("CONTENTS", "%PDF-1.4\n");
    program->click("Foto");
    ASSERT_EQ(ActiveEdit::setContents(
                  Contents({{"EMBO", foreign.toStdString()}, {"OLER", toStored(OleRefRecord{})}})),
              0);
    desktop->run("true");
    {
        dialogs::User user({[] { dialogs::front()->findChildren<QPushButton *>().last()->click(); },
                            [] { static_cast<QDialog *>(dialogs::front())->accept(); }});
        doubleClick("Foto");
    }
    ASSERT_TRUE(QTest::qWaitFor([&] { return desktop->openedFile().endsWith(".pdf"); }, Patience));
    ASSERT_TRUE(ActiveEdit::leave());
    program->settle();
    EXPECT_NE(*contents("Foto").part("EMBO"), foreign.toStdString());
    EXPECT_TRUE(contents("Foto").part("PICT"));
    writeTo(desktop->openedFile(), "%PDF-1.5\n");
    const std::string before = *contents("Foto").part("EMBO");
    EXPECT_TRUE(QTest::qWaitFor([&] { return *contents("Foto").part("EMBO") != before; }, Patience));
}

// Into a file manager, a mail: the file itself, and of a link where its source is.
TEST_F(ObjectsTest, DraggedObjectsAreFilesToOthers) {
    insert("Foto", "lettera.txt");
    Parts parts = fields::partsToDrag();
    EXPECT_EQ(parts.get("FNAM"), "lettera.txt");
    EXPECT_EQ(parts.get("FILE"), "Prima");
    EXPECT_TRUE(parts.has("EMBO"));
    insert("Altra", "lettera.txt", true);
    parts = fields::partsToDrag();
    EXPECT_FALSE(parts.has("FILE"));
    EXPECT_EQ(parts.get("text/uri-list"),
              QUrl::fromLocalFile(path("lettera.txt")).toEncoded().toStdString() + "\r\n");
}

// Manual ones too, which nothing else brings up to date: of the field that the step names, or of the one in
// edit.
TEST_F(ObjectsTest, StepsUpdateLinks) {
    use(std::string(Solution) + "script Foto\n  update link in Foto\nscript Qui\n  update link\n");
    const auto run = [&](const char *script) {
        ASSERT_FALSE(scripts::startScript(program->document(), scriptByName(program->document(), script)));
        scripts::runToEnd();
        program->settle();
    };
    insert("Foto", "lettera.txt", true);
    {
        dialogs::User user({[] {
            auto *way = dialogs::front()->findChild<QComboBox *>("way");
            way->setCurrentIndex(1);
            Q_EMIT way->activated(1);
            static_cast<QDialog *>(dialogs::front())->accept();
        }});
        program->choose(21, 1);
    }
    insert("Righe::Pianta", "lettera.txt", true);
    ASSERT_TRUE(ActiveEdit::leave());
    const std::string before = part("Foto", "PICT"), row = program->value("Righe::Pianta");
    QTest::qWait(20);
    write("lettera.txt", "Seconda");
    program->click("Righe::Pianta");
    run("Qui");
    EXPECT_NE(program->value("Righe::Pianta"), row);
    EXPECT_EQ(part("Foto", "PICT"), before);
    run("Foto");
    program->restart();
    const std::string after = part("Foto", "PICT");
    EXPECT_NE(after, before);

    QFile::remove(path("lettera.txt"));
    int told = 0;
    {
        const auto hear = [&] {
            ++told;
            QTest::keyClick(dialogs::front(), Qt::Key_Return);
        };
        dialogs::User user({hear, hear});
        run("Foto");
    }
    EXPECT_EQ(told, 2) << "what failed, and whether the script is to go on";
    EXPECT_EQ(part("Foto", "PICT"), after);
    program->click("Altra");
    run("Qui"); // nothing lies there
}

// A folder that was copied has its own; what is pasted elsewhere stays with the file that it showed.
TEST_F(ObjectsTest, LinksLeadToTheFilesOfTheirSolution) {
    insert("Foto", "lettera.txt", true);
    program->end();
    const QString original = QString::fromStdString(program->path()), copied = path("copia/soluzione/"),
                  letters = path("copia/") + QFileInfo(folder.path()).fileName();
    for (const QString &made : {copied, letters})
        ASSERT_TRUE(QDir().mkpath(made));
    writeTo(letters + "/lettera.txt", "Copia");
    for (const char *name : {"Prova.TB3", "Righe.TB3"})
        ASSERT_TRUE(QFile::copy(QFileInfo(original).path() + '/' + name, copied + name));

    program->start();
    EXPECT_EQ(text("Foto"), "Prima");
    program->shell().open({copied + "Prova.TB3"});
    program->settle();
    ASSERT_EQ(program->document().path(), (copied + "Prova.TB3").toStdString());
    EXPECT_EQ(text("Foto"), "Copia");
    program->click("Foto");
    program->choose(3, 4);
    ActiveEdit::clearSelection();
    ActiveEdit::undo();
    EXPECT_EQ(text("Foto"), "Copia") << "undone";

    program->shell().open({original});
    program->settle();
    ASSERT_EQ(program->document().path(), original.toStdString());
    program->click("Altra");
    program->choose(3, 5);
    EXPECT_EQ(text("Altra"), "Copia");
    EXPECT_EQ(text("Foto"), "Prima");
}

TEST_F(ObjectsTest, LinksAreUpdatedAndBroken) {
    program->shell().frame().idle = nullptr; // it follows links by itself
    const printers::TestQueue queue;
    insert("Foto", "lettera.txt", true);
    EXPECT_EQ(text("Foto"), "Prima");
    const Contents before = contents("Foto");
    QTest::qWait(20);
    write("lettera.txt", "Seconda");
    ActiveEdit::leave();
    pages::Setup setup = pages::setupOf(program->document());
    for (const bool updates : {false, true}) {
        EXPECT_EQ(*contents("Foto").part("PICT"), *before.part("PICT")) << "nobody has asked for it yet";
        setup.updatesLinks = updates;
        ASSERT_FALSE(pages::setSetup(program->document(), setup));
        program->choose(Do::PrintAtOnce.menu, Do::PrintAtOnce.item);
    }
    EXPECT_EQ(queue.jobs(), 2);
    const Contents after = contents("Foto");
    EXPECT_NE(*after.part("PICT"), *before.part("PICT"));
    const std::string value = program->value("Foto");
    QFile::remove(path("lettera.txt"));
    objects::updateLinks(program->window(), {});
    EXPECT_NE(program->value("Foto"), value) << "the record knows that its source is gone";
    EXPECT_EQ(*contents("Foto").part("PICT"), *after.part("PICT"));
    const std::string gone = program->value("Foto");
    objects::updateLinks(program->window(), {});
    EXPECT_EQ(program->value("Foto"), gone) << "and is left alone";
    {
        dialogs::User user({[] {
                                EXPECT_EQ(dialogs::front()->findChild<QTreeWidget *>()->topLevelItemCount(),
                                          1);
                                QTimer::singleShot(0, dialogs::front()->findChild<QPushButton *>("break"),
                                                   &QPushButton::click);
                            },
                            [] { dialogs::front()->findChildren<QPushButton *>().first()->click(); },
                            [] { static_cast<QDialog *>(dialogs::front())->accept(); }});
        program->choose(21, 1);
    }
    EXPECT_FALSE(contents("Foto").part("EMBO"));
    EXPECT_TRUE(contents("Foto").part("PICT"));
}

} // namespace
} // namespace shell
