// What the menus offer in each state of the program.
#include "runtime/scripts/scripts.h"
#include "runtime/shell/program_test.h"

#include <QMenu>
#include <QMenuBar>
#include <QToolButton>
#include <QWindow>

using namespace shell;

namespace {

constexpr const char *Solution = R"(
field Nome text
field Totale global number
field Doppio text = Nome & Nome
field Foto container
layout Scheda
  body 300
    field Nome 10 10 200 18
    field Totale 10 40 100 18
    field Doppio 10 70 100 18
    field Foto 10 100 100 60
script Saluta
  beep
record
  Nome: Anna
)";

constexpr Command Exchange{Do::FileMenu, 6}, Insert{Do::EditMenu, 11}, TextColour{Do::FormatMenu, 6},
    FirstScript{Do::ScriptsMenu, 1};

bool isOffered(Command command) {
    adjustMenus();
    return Menus::GetMHandle(command.menu)->itemEnabled(command.item);
}

void expect(bool offered, std::initializer_list<Command> commands, const char *where) {
    for (const Command &each : commands)
        EXPECT_EQ(isOffered(each), offered) << where << ": " << each.menu << ' ' << each.item;
}

TEST(Menus, GiveTheKeysBackToTheField) {
    Program program(Solution);
    QWindow *frame = program.shell().frame().windowHandle();
    program.click("Nome");
    const auto press = [&](Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        QTest::keyClick(frame, key, modifiers);
        program.settle();
    };
    const QString title = program.shell().frame().menuBar()->actions()[2]->text();
    const Qt::Key letter = Qt::Key(title[title.indexOf('&') + 1].toUpper().unicode());
    for (const Qt::Key last : {Qt::Key_Escape, Qt::Key_Return}) {
        press(letter, Qt::AltModifier);
        press(Qt::Key_Escape);
        press(letter, Qt::AltModifier);
        press(last);
        press(Qt::Key_Escape);
        press(Qt::Key_X);
        EXPECT_TRUE(QString::fromStdString(program.edited()).contains('x', Qt::CaseInsensitive)) << last;
        program.key(Qt::Key_Backspace);
    }
}

// By keys as from the right button.
TEST(Menus, OfTheFieldOpenByKeys) {
    Program program(Solution);
    program.click("Nome");
    for (const auto &[key, modifiers] :
         {std::pair(Qt::Key_Menu, Qt::KeyboardModifiers()), {Qt::Key_F10, Qt::ShiftModifier}}) {
        bool opened = false;
        QTimer timer;
        QObject::connect(&timer, &QTimer::timeout, [&] {
            QWidget *menu = QApplication::activePopupWidget();
            opened = opened || menu;
            if (menu) menu->close();
        });
        timer.start(20);
        program.key(key, modifiers);
        EXPECT_TRUE(opened) << key;
    }
}

TEST(Menus, TypingGoesOnInTheFieldOfACommand) {
    Program program(Solution);
    program.shell().frame().findChild<QWidget *>("item12")->setFocus();
    program.choose(Do::NewRecord.menu, Do::NewRecord.item);
    program.type("Bea");
    EXPECT_EQ(program.edited(), "Bea");
    EXPECT_EQ(program.window().cursor().number(), 2);
    documents::Answers answers;
    program.choose(Do::NextRecord.menu, Do::NextRecord.item);
    EXPECT_TRUE(answers.reports.empty()) << "the last one";
    EXPECT_EQ(program.window().cursor().number(), 2);
}

TEST(Menus, FollowTheModeAndTheField) {
    Program program(Solution);
    expect(true, {Do::SaveCopy, Do::ImportRecords, Do::ExportRecords, Exchange, Do::FindMode}, "browse");
    expect(false, {Insert, TextColour, Do::Replace}, "without a field");
    program.click("Nome");
    expect(false, {Do::Copy, Do::Cut, Do::Clear}, "nothing selected");
    program.choose(Do::EditMenu, Do::SelectAll.item);
    expect(true, {Do::Copy, Do::Cut, Do::Clear}, "a selection");
    expect(true, {Insert, Do::InsertDate, Do::InsertFromIndex, Do::Replace, TextColour}, "a text");
    program.click("Totale");
    expect(true, {Do::InsertDate}, "a global field");
    expect(false, {Do::InsertFromIndex, Do::Replace}, "a global field");
    program.click("Doppio");
    expect(false, {Do::InsertDate, Do::Replace}, "a calculation");
    program.click("Foto");
    expect(true, {Do::InsertPicture, Exchange}, "a container");
    expect(false, {Do::Copy, Do::Cut, Do::Clear}, "an empty container");
    expect(false, {Do::InsertDate, Do::InsertTime, Do::InsertUser, Do::InsertFromIndex}, "a container");
    program.window().setMode(Preview);
    expect(true, {Do::SaveCopy, Do::ImportRecords, Do::ExportRecords}, "preview");
    program.choose(Do::FindMode.menu, Do::FindMode.item);
    expect(true, {Do::SaveCopy}, "find");
    expect(false, {Do::Print, Do::ImportRecords, Do::ExportRecords, Exchange}, "find");
}

TEST(Menus, ThePaletteMarksTheTextsColour) {
    Program program(Solution);
    program.click("Nome");
    program.choose(Do::EditMenu, Do::SelectAll.item);
    program.choose(Do::ColourMenu, 50);
    adjustMenus();
    const auto cells = Menus::GetMHandle(Do::ColourMenu)->widget()->findChildren<QToolButton *>();
    for (int i = 0; i < cells.size(); ++i)
        EXPECT_EQ(cells[i]->isChecked(), i == 49) << i;
}

TEST(Menus, AnEmptyFileHasNothingToFind) {
    Program program("field Nome text\n");
    expect(false, {Do::FindMode, Do::Sort, Do::FindAll}, "empty");
}

TEST(Menus, PasswordsCutThemDown) {
    const std::string source = Solution;
    const auto with = [&](const char *rights) {
        return source + "password capo full access\npassword banco edit create delete print export " +
               rights + " default\n";
    };
    {
        Program program(with("few menus").c_str());
        program.click("Foto");
        expect(true, {Exchange, Do::InsertPicture, Do::Close, FirstScript}, "few");
        expect(false,
               {Do::ImportRecords, Do::ExportRecords, Do::Print, Do::SaveCopy, Do::ChangePassword,
                Do::NewRecord, Do::FindAll},
               "few");
    }
    Program program(with("no menus").c_str());
    program.click("Nome");
    expect(true, {Do::Close, Do::Quit, Do::Open, FirstScript, Do::ProgramPreferences}, "none");
    expect(false,
           {Do::Print, Do::PageSetup, Do::SaveCopy, Do::ChangePassword, Exchange, Do::Paste, Do::NewRecord,
            Do::FindAll},
           "none");
    // Who types has the clipboard all the same, by keys and by the right button.
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.key(Qt::Key_X, Qt::ControlModifier);
    EXPECT_EQ(program.edited(), "");
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, [] {
        auto *menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
        if (menu) menu->setActiveAction(menu->actions()[2]);
        if (menu) QTest::keyClick(menu, Qt::Key_Return);
    });
    timer.start(20);
    program.key(Qt::Key_Menu);
    EXPECT_EQ(program.edited(), "Anna") << "pasted";
}

TEST(Menus, WhoMayOnlySeeALayoutStillChangesThePassword) {
    Program program("field Nome text\nlayout Scheda\n  body 100\n    field Nome 10 10 200 18\nrecord\n"
                    "group Banco\n  layout Scheda read only\npassword capo full access\npassword banco edit "
                    "group Banco default\n");
    ASSERT_EQ(program.window().access(), ReadOnlyAccess);
    expect(true, {Do::ChangePassword, Do::DocumentPreferences}, "read only");
    expect(false, {Do::NewRecord}, "read only");
}

TEST(Menus, NothingCanBeHadOfALayoutThatTheUserMayNotSee) {
    Program program(
        "field Nome text\nlayout Scheda\n  body 100\n    field Nome 10 10 200 18\nrecord\n  Nome: Anna\n"
        "group Banco\n  layout Scheda hidden\npassword capo full access\npassword banco edit print "
        "export group Banco default\n");
    ASSERT_EQ(program.window().access(), NoAccess);
    expect(true, {Do::Open, Do::PageSetup, Do::FindMode, Do::PreviewMode}, "closed");
    expect(
        false,
        {Do::Copy, Do::Print, Do::ExportRecords, Do::CheckRecord, Do::Sort, Do::FindOmitted, Do::ObjectLinks},
        "closed");
    choose(Do::PreviewMode);
    program.settle();
    ASSERT_EQ(program.window().mode(), Preview);
    expect(false, {Do::Copy}, "closed, preview");
    CommandCall call = frontCall();
    call.step = Step::CopyRecord;
    EXPECT_EQ(perform(Do::Copy, call).code, Fail::NoAccess) << "by a script";
}

} // namespace
