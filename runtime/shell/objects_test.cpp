// Embedded objects as a person uses them. The desktop's program is a line of shell.
#include "runtime/objects/live.h"
#include "runtime/pages/setup.h"
#include "runtime/shell/program_test.h"
#include "runtime/windows/menucommands.h"

#include <QCheckBox>
#include <QClipboard>
#include <QDialog>
#include <QDir>
#include <QLineEdit>
#include <QMimeData>
#include <QPushButton>
#include <QRadioButton>
#include <QTextEdit>
#include <QTreeWidget>

namespace shell {
namespace {

const char *Solution = R"(
field Nome text
field Allegato container
field Altro container
relationship Righe
  file Righe.TB3
  match Nome = Chi
  create related
layout Scheda
  body 400
    field Nome 10 10 200 18
    field Allegato 10 40 300 200
    field Altro 320 40 200 200
    portal Righe 10 260 500 120 rows 3
      field Righe::Pianta 10 2 100 34
record
  Nome: Uno
record
  Nome: Due

file Righe.TB3
field Chi text
field Pianta container
record
  Chi: Uno
record
  Chi: Uno

file Prova.TB3
)";

class ObjectsTest : public testing::Test {
protected:
    void SetUp() override {
        QStandardPaths::setTestModeEnabled(true);
        QDir(QString::fromStdString(objects::folderForFiles())).removeRecursively();
        formerPath = qgetenv("PATH");
        qputenv("PATH", folder.path().toLocal8Bit() + ':' + formerPath);
        write("lettera.txt", "Prima");
        program = std::make_unique<Program>(Solution);
        program->choose(4, 1);
    }
    void TearDown() override {
        program.reset();
        qputenv("PATH", formerPath);
    }

    QString path(const char *name) const { return folder.filePath(name); }
    static void writeTo(const QString &path, const QByteArray &bytes) {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
    }
    void write(const char *name, const QByteArray &bytes) { writeTo(path(name), bytes); }
    void desktopRuns(const QByteArray &shell) {
        write("xdg-open", "#!/bin/sh\necho \"$1\" > \"$0.file\"\n" + shell + '\n');
        QFile::setPermissions(path("xdg-open"), QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }
    QString openedFile() const {
        QFile file(path("xdg-open.file"));
        return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll().trimmed()) : QString();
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

    Contents contents(const char *field) {
        RecordCursor cursor = program->window().cursor();
        const Answer<FieldValue> value = getValue(cursor, program->field(field));
        const Answer<Contents> found = value ? contentsOf(*value) : Answer<Contents>();
        return found.valueOr({});
    }
    std::string text(const char *field) {
        const Contents found = contents(field);
        objects::LiveObject object({program->document().id(), {}, {}, 1}, &program->shell().frame(), true);
        TbOleBlock block{};
        if (!object.load(found) || !TbOleCopyData(object.object, "text/plain", nullptr, &block)) return "none";
        const std::string text(reinterpret_cast<char *>(block.data), block.size);
        free(block.data);
        return text;
    }
    bool becomes(const char *field, const char *expected) {
        return QTest::qWaitFor([&] { return text(field) == expected; }, 3000);
    }

    QTemporaryDir folder;
    QByteArray formerPath;
    std::unique_ptr<Program> program;
};

// Saved in its own program: it reaches its record, also when another one is shown by then, and after a restart.
TEST_F(ObjectsTest, OtherProgramsChangeTheRecord) {
    insert("Allegato", "lettera.txt");
    EXPECT_EQ(text("Allegato"), "Prima");
    EXPECT_TRUE(contents("Allegato").part("PICT"));
    desktopRuns("printf Dopo > \"$1\"");
    doubleClick("Allegato");
    EXPECT_TRUE(becomes("Allegato", "Dopo"));
    const QString file = openedFile();
    ASSERT_TRUE(QFile::exists(file));

    program->window().goToRecord(2);
    program->settle();
    EXPECT_EQ(text("Allegato"), "none");
    writeTo(file, "Infine");
    QTest::qWait(50);
    EXPECT_EQ(text("Allegato"), "none");
    program->window().goToRecord(1);
    EXPECT_TRUE(becomes("Allegato", "Infine"));
    program->restart();
    EXPECT_EQ(text("Allegato"), "Infine");
}

// However many dots there are: the field shows all of it.
TEST_F(ObjectsTest, PicturesFillTheirField) {
    QImage picture(1500, 1500, QImage::Format_RGB32);
    picture.fill(Qt::red);
    ASSERT_TRUE(picture.save(path("rosso.png")));
    insert("Altro", "rosso.png");
    ActiveEdit::leave();
    program->window().updateNow();
    const Rect16 box = program->window().placeOf({program->object("Altro"), 1, 1});
    const QImage shown = program->window().window().widget()->grab().toImage();
    for (const int inset : {6, 100})
        EXPECT_EQ(shown.pixelColor(box.left + inset, box.top + inset), QColor(Qt::red)) << inset;
}

// A copy of the record shares the object until one of them changes.
TEST_F(ObjectsTest, CopiesOfARecordHaveObjectsOfTheirOwn) {
    insert("Allegato", "lettera.txt");
    program->choose(4, 6);
    EXPECT_EQ(program->window().cursor().count(), 3);
    EXPECT_EQ(text("Allegato"), "Prima");
    desktopRuns("printf Copia > \"$1\"");
    doubleClick("Allegato");
    EXPECT_TRUE(becomes("Allegato", "Copia"));
    program->window().goToRecord(1);
    EXPECT_EQ(text("Allegato"), "Prima");
}

// What was saved after the file was closed is offered; what was stored before is not.
TEST_F(ObjectsTest, OffersWhatWasLeft) {
    insert("Allegato", "lettera.txt");
    desktopRuns("true");
    doubleClick("Allegato");
    ASSERT_TRUE(QTest::qWaitFor([&] { return !openedFile().isEmpty(); }));
    const QString file = openedFile();
    program->end();
    ASSERT_TRUE(QFile::exists(file));
    QTest::qWait(20);
    writeTo(file, "Tardi");
    {
        dialogs::User user({[] { dialogs::front()->findChildren<QPushButton *>().first()->click(); }});
        program->start();
        program->shell().frame().idleNow();
        program->shell().frame().idleNow();
    }
    EXPECT_EQ(text("Allegato"), "Tardi");
    EXPECT_FALSE(QFile::exists(file));
}

// The field holds something else by now: that stays, and the user hears where his file is.
TEST_F(ObjectsTest, NeverOverwritesWhatCameLater) {
    insert("Allegato", "lettera.txt");
    desktopRuns("true");
    doubleClick("Allegato");
    ASSERT_TRUE(QTest::qWaitFor([&] { return !openedFile().isEmpty(); }));
    write("altra.txt", "Altra");
    insert("Allegato", "altra.txt");
    EXPECT_EQ(text("Allegato"), "Altra");
    dialogs::User user({[] { dialogs::front()->findChildren<QPushButton *>().first()->click(); }});
    writeTo(openedFile(), "Vecchia");
    QTest::qWait(200);
    EXPECT_EQ(text("Allegato"), "Altra");
    EXPECT_TRUE(QFile::exists(openedFile()));
}

TEST_F(ObjectsTest, NotesAreWrittenInTheirField) {
    program->click("Allegato");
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
    EXPECT_TRUE(contents("Allegato").part("EMBO"));
    program->restart();
    doubleClick("Allegato");
    note = program->shell().frame().findChild<QTextEdit *>("note");
    ASSERT_TRUE(note);
    EXPECT_EQ(note->toPlainText(), "Ciao");
}

// Given up with the record, and where nothing may be changed.
TEST_F(ObjectsTest, NotesThatAreNotKeptLeaveNothing) {
    program->click("Allegato");
    {
        dialogs::User user({[] { static_cast<QDialog *>(dialogs::front())->accept(); }});
        program->choose(21, 2);
    }
    ActiveEdit::revert();
    EXPECT_FALSE(program->shell().frame().findChild<QTextEdit *>("note"));
    EXPECT_TRUE(objects::liveObjects().empty());
    EXPECT_TRUE(contents("Allegato").isEmpty());

    program->choose(4, 2); // find mode
    program->click("Allegato");
    EXPECT_FALSE(isEnabled({21, 2}, frontCall()));
}

// With a password that makes records but does not change them: files can be looked at, notes not written.
TEST_F(ObjectsTest, WhatMayNotChangeStays) {
    program = nullptr;
    documentSettings().passwordRounds = 1;
    program = std::make_unique<Program>((std::string(Solution) + R"(
password capo full access
password ospite create default
)").c_str());
    program->choose(4, 5);
    insert("Allegato", "lettera.txt");
    ASSERT_TRUE(ActiveEdit::leave());
    EXPECT_EQ(text("Allegato"), "Prima");
    program->restart(); // records of today are his own
    program->window().goToRecord(3);
    desktopRuns("true");
    doubleClick("Allegato");
    ASSERT_TRUE(QTest::qWaitFor([&] { return !openedFile().isEmpty(); }));
    EXPECT_FALSE(QFile::permissions(openedFile()) & QFile::WriteOwner);
    EXPECT_FALSE(isEnabled(Do::InsertObject, frontCall()));
    dialogs::User user({[] { dialogs::front()->findChildren<QPushButton *>().first()->click(); }});
    QFile::remove(openedFile()); // whoever insists
    writeTo(openedFile(), "Dopo");
    QTest::qWait(200);
    EXPECT_EQ(text("Allegato"), "Prima");
}

// The choice is the script's: nobody is asked.
TEST_F(ObjectsTest, ScriptsInsertWhatTheyName) {
    program->click("Allegato");
    CommandCall call = frontCall();
    call.ask = false;
    call.step = Step::InsertObject;
    call.file = path("lettera.txt").toStdString();
    call.settings = ByteWriter().u32(TbOleInsertFile).zeros(16).bytes();
    dialogs::scriptErrors().running = true;
    EXPECT_FALSE(perform(Do::InsertObject, call));
    dialogs::scriptErrors().running = false;
    EXPECT_EQ(text("Allegato"), "Prima");
}

// Of a file copied in the file manager, and of an object copied here.
TEST_F(ObjectsTest, ObjectsArePasted) {
    auto *files = new QMimeData;
    files->setUrls({QUrl::fromLocalFile(path("lettera.txt"))});
    QApplication::clipboard()->setMimeData(files);
    program->click("Allegato");
    {
        dialogs::User user({[] {
            dialogs::front()->findChild<QRadioButton *>("link")->click();
            static_cast<QDialog *>(dialogs::front())->accept();
        }});
        program->choose(3, 6);
    }
    EXPECT_EQ(text("Allegato"), "Prima");
    EXPECT_LT(contents("Allegato").part("EMBO")->size(), 30000u);
    EXPECT_EQ(objects::findAt({program->document().id(), program->window().cursor().record(),
                               program->field("Allegato").field, 1}),
              objects::Found::Link);
    program->choose(3, 4);
    program->click("Altro");
    program->choose(3, 5);
    EXPECT_EQ(text("Altro"), "Prima");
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
    desktopRuns("printf Dopo > \"$1\"");
    const std::string before = program->value("Righe::Pianta", 3);
    ASSERT_TRUE(objects::openActive(TbOlePrimary));
    ASSERT_TRUE(ActiveEdit::leave());
    EXPECT_TRUE(QTest::qWaitFor([&] { return program->value("Righe::Pianta", 3) != before; }, 3000));
}

TEST_F(ObjectsTest, LinksAreUpdatedAndBroken) {
    insert("Allegato", "lettera.txt", true);
    EXPECT_EQ(text("Allegato"), "Prima");
    const Contents before = contents("Allegato");
    QTest::qWait(20);
    write("lettera.txt", "Seconda");
    ActiveEdit::leave();
    pages::Setup setup = pages::setupOf(program->document());
    setup.pdf = path("stampa.pdf").toStdString();
    setup.print.toFile = true;
    ASSERT_FALSE(pages::setSetup(program->document(), setup));
    program->choose(Do::PrintAtOnce.menu, Do::PrintAtOnce.item);
    EXPECT_TRUE(QFile::exists(path("stampa.pdf")));
    const Contents after = contents("Allegato");
    EXPECT_NE(*after.part("PICT"), *before.part("PICT"));
    const std::string value = program->value("Allegato");
    QFile::remove(path("lettera.txt"));
    objects::updateLinks(program->window(), true);
    EXPECT_NE(program->value("Allegato"), value) << "the record knows that its source is gone";
    EXPECT_EQ(*contents("Allegato").part("PICT"), *after.part("PICT"));
    const std::string gone = program->value("Allegato");
    objects::updateLinks(program->window(), true);
    EXPECT_EQ(program->value("Allegato"), gone) << "and is left alone";
    {
        dialogs::User user({[] {
                                EXPECT_EQ(dialogs::front()->findChild<QTreeWidget *>()->topLevelItemCount(), 1);
                                QTimer::singleShot(0, dialogs::front()->findChild<QPushButton *>("break"),
                                                   &QPushButton::click);
                            },
                            [] { dialogs::front()->findChildren<QPushButton *>().first()->click(); },
                            [] { static_cast<QDialog *>(dialogs::front())->accept(); }});
        program->choose(21, 1);
    }
    EXPECT_FALSE(contents("Allegato").part("EMBO"));
    EXPECT_TRUE(contents("Allegato").part("PICT"));
}

} // namespace
} // namespace shell
