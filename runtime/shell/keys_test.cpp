// Keys, wheel and status area while somebody types: what they change is seen, and can be undone.
#include "runtime/shell/program_test.h"

#include <QLineEdit>
#include <QSpinBox>
#include <QWheelEvent>

using namespace shell;
using dialogs::User;

namespace {

constexpr const char *Orders = R"(
value list Stati
  Bozza
  Urgente
  Fatto
field Numero number
field Nota text
field Stati text
relationship Righe
  file Righe.TB3
  match Numero = Ordine
  create related
layout Lunga
  body 2000
    field Nota 10 10 200 18
    field Stati 10 40 300 60 checks Stati
    portal Righe 10 120 300 60 rows 3 scrolling may delete
      field Righe::Voce 1 1 100 18 popup Stati
      field Righe::Segni 110 1 100 18 radios Stati
layout Breve
  body 100
    field Nota 10 10 200 18
    field Stati 10 70 200 18 popup Stati
layout Elenco list
  body 40
    field Nota 10 10 200 18
records 120
  Numero: 1
file Righe.TB3
field Ordine number
field Voce text
field Segni text
records 40
  Ordine: 1
  Voce: voce {n}
file Prova.TB3
)";

void show(Program &program, const char *layout) {
    for (const LayoutName &one : layoutNames(program.document()))
        if (one.name == layout) program.window().goToLayout(one.key);
    program.settle();
}

void turnWheel(Program &program, QWidget *over, QPoint at, int notches) {
    QTest::mouseMove(over, at);
    QWheelEvent turn(at, over->mapToGlobal(at), {}, {0, 120 * notches}, Qt::NoButton, Qt::NoModifier,
                     Qt::NoScrollPhase, false);
    QApplication::sendEvent(over, &turn);
    program.settle();
}

template <class Control> Control *control(Program &program, const char *name) {
    return program.shell().frame().findChild<Control *>(name);
}

uint16_t faceTyped() {
    CharStyle style;
    ActiveEdit::style(StyleFace, style);
    return style.text.face;
}

} // namespace

TEST(Keys, UndoTakesBackOneChoiceOrFormat) {
    const auto undo = [](Program &program) { program.key(Qt::Key_Z, Qt::ControlModifier); };
    const struct {
        const char *typed; // among the boxes
        int undone;
        const char *value;
    } choices[] = {{"b u ", 0, "Bozza\nUrgente"},   {"b u u ", 0, "Bozza"},
                   {"b u b ", 0, "Urgente"},        {"b b ", 0, ""},
                   {"b u f ", 1, "Bozza\nUrgente"}, {"b u ", 2, "Bozza\nUrgente"},
                   {"b u u ", 1, "Bozza\nUrgente"}};
    for (const auto &[typed, undone, value] : choices) {
        Program program(Orders);
        program.click("Nota");
        program.key(Qt::Key_Tab);
        ASSERT_EQ(program.inField(), "Stati");
        program.type(typed);
        for (int i = 0; i < undone; ++i)
            undo(program);
        EXPECT_EQ(program.value("Stati"), value) << typed << undone;
    }

    for (const char *before : {"", "ciao"}) {
        Program program(Orders);
        program.click("Nota");
        program.type(before);
        program.choose(Do::StyleMenu, 2); // bold
        EXPECT_EQ(faceTyped(), Face::Bold) << before;
        undo(program);
        EXPECT_EQ(faceTyped(), Face::Plain) << before;
        program.type("x");
        EXPECT_EQ(faceTyped(), Face::Plain) << before;
    }
    Program program(Orders);
    program.click("Nota");
    program.type("ciao");
    {
        User user({[] { dialogs::click(7); }, [] { dialogs::click(19); }, [] { dialogs::click(2); }});
        program.choose(Do::ParagraphFormat.menu, Do::ParagraphFormat.item);
    }
    ParaStyle style;
    ActiveEdit::paragraph(ParaAlignment, style);
    EXPECT_EQ(style.alignment, JustLeft);
    EXPECT_FALSE(isEnabled(Do::Undo, frontCall())) << "a cancelled one doesn't come back";
}

TEST(Keys, ANumberBeyondTheLastGoesThere) {
    Program program(Orders);
    const struct {
        Command mode;
        const char *typed;
        int number;
    } cases[] = {{Do::BrowseMode, "999", 120},  {Do::BrowseMode, "7", 7},     {Do::BrowseMode, "120", 120},
                 {Do::BrowseMode, "0", 1},      {Do::PreviewMode, "9999", 0}, {Do::PreviewMode, "2", 2},
                 {Do::PreviewMode, "99999", 0}, {Do::BrowseMode, "121", 120}};
    for (const auto &[mode, typed, number] : cases) {
        program.choose(mode.menu, mode.item);
        program.key(Qt::Key_Escape);
        program.type(typed);
        program.key(Qt::Key_Return);
        const bool pages = mode == Do::PreviewMode;
        const windows::Book book =
            pages ? program.window().pages() : windows::Book{program.window().cursor().number(), 120, true};
        EXPECT_EQ(book.number, number ? number : book.count) << typed;
        EXPECT_EQ(control<QSpinBox>(program, "item12")->value(), book.number) << typed;
    }
    EXPECT_GT(program.window().cursor().count(), 100);
}

TEST(Keys, TheBookLeadsWhereOnePoints) {
    Program program(Orders);
    const auto record = [&] { return program.window().cursor().number(); };
    QTest::mouseClick(control<QSpinBox>(program, "item12")->findChild<QLineEdit *>(), Qt::LeftButton, {},
                      {3, 9});
    program.type("25\n");
    EXPECT_EQ(record(), 25) << "the click marks the number that was there";
    auto *slider = control<QWidget>(program, "item15");
    QTest::mouseClick(slider, Qt::LeftButton, {}, slider->rect().center());
    program.settle();
    EXPECT_NEAR(record(), 60, 2);
    const int before = record();
    turnWheel(program, slider, slider->rect().center(), -1);
    EXPECT_EQ(record(), before + 1) << "as over the form";
    auto *next = control<QWidget>(program, "item14");
    QTest::mousePress(next, Qt::LeftButton);
    QTest::qWait(500);
    QTest::mouseRelease(next, Qt::LeftButton);
    EXPECT_EQ(record(), before + 2) << "however long it is held down";
}

TEST(Keys, TheWheelChoosesNothingThatTheMousePasses) {
    Program program(Orders);
    program.window().goToRecord(5);
    for (const char *name : {"item0", "item12", "item27"}) {
        auto *over = control<QWidget>(program, name);
        turnWheel(program, over, over->rect().center(), -1);
        EXPECT_EQ(program.window().layout().name, "Lunga") << name;
        EXPECT_EQ(program.window().mode(), windows::Browse) << name;
        EXPECT_EQ(control<QSpinBox>(program, "item12")->value(), 5) << name;
    }
}

TEST(Keys, TheWheelLeadsNoLettersIntoAnotherRecord) {
    Program program(Orders);
    show(program, "Breve");
    const auto turn = [&](int from, int notches) {
        program.window().goToRecord(from);
        program.click("Nota");
        if (from == 2) program.type("a");
        turnWheel(program, program.window().window().widget(), {300, 50 + from % 2}, notches);
        const documents::Answers told;
        program.type("b");
        EXPECT_EQ(told.reports.size(), program.inField().empty() ? 1u : 0u) << "not typed in vain";
        return program.window().cursor().number();
    };
    EXPECT_EQ(turn(2, -1), 2);
    EXPECT_EQ(program.edited(), "ab") << "it isn't stored yet";
    EXPECT_EQ(turn(3, -1), 4);
    EXPECT_EQ(program.inField(), "") << "the field that was only clicked is left first";
    EXPECT_EQ(program.value("Nota"), "");
    for (const auto &[end, notches] : {std::pair(1, 1), {120, -1}}) {
        EXPECT_EQ(turn(end, notches), end);
        EXPECT_EQ(program.edited(), "b") << "no record is there";
    }
    program.window().goToRecord(3);
    program.click("Stati");
    const Rect16 box = program.window().placeOf(ActiveEdit::place());
    turnWheel(program, program.window().window().widget(), {box.left + 9, box.top + 9}, -1);
    EXPECT_EQ(program.window().cursor().number(), 3) << "what is chosen next was meant for it";
    EXPECT_TRUE(control<QWidget>(program, "values"));
}

TEST(Keys, NothingUnseenTakesThem) {
    Program program(Orders);
    program.window().showStatusArea(false);
    for (const Qt::Key key : {Qt::Key_Escape, Qt::Key_F2}) {
        program.key(key);
        EXPECT_EQ(program.keys(), program.window().window().widget());
        EXPECT_FALSE(QApplication::activePopupWidget());
    }
    program.window().showStatusArea(true);
    program.key(Qt::Key_Escape);
    ASSERT_EQ(program.keys(), control<QWidget>(program, "item12"));
    program.window().showStatusArea(false);
    EXPECT_EQ(program.keys(), program.window().window().widget());
}

// An alert that is answered at once takes the focus with it.
TEST(Keys, CommandsHearThemWithoutAFocus) {
    Program program(Orders);
    {
        QWidget alert;
        alert.show();
        alert.activateWindow();
        program.settle();
    }
    ASSERT_FALSE(QApplication::activeWindow());
    ASSERT_FALSE(QGuiApplication::focusWindow());
    QTest::keyClick(program.shell().frame().windowHandle(), Qt::Key_F, Qt::ControlModifier);
    program.settle();
    EXPECT_EQ(program.window().mode(), windows::Find);
}

TEST(Keys, HeldDownTheyPerformAScriptOnce) {
    Program program("field Nome text\nscript Nuovo\n  new record\nrecords 2\n  Nome: {n}\n");
    for (int i = 0; i < 4; ++i) {
        QTest::simulateEvent(program.keys(), true, Qt::Key_1, Qt::ControlModifier, {}, i > 0);
        program.settle();
    }
    QTest::simulateEvent(program.keys(), false, Qt::Key_1, Qt::ControlModifier, {}, false);
    EXPECT_EQ(program.document().recordCount(), 3);
}

TEST(Keys, PagesOnlyScrollWhileAFieldIsInEdit) {
    const struct {
        const char *layout;
        bool scrolls; // else all of the record is seen
    } cases[] = {{"Lunga", true}, {"Breve", false}, {"Elenco", true}};
    for (const auto &[layout, scrolls] : cases) {
        Program program(Orders);
        show(program, layout);
        program.click("Nota");
        program.type("a");
        program.key(Qt::Key_PageDown);
        EXPECT_EQ(program.window().scrolled().v > 0, scrolls) << layout;
        EXPECT_EQ(program.window().cursor().number(), 1) << layout;
        EXPECT_EQ(program.inField(), "Nota") << layout;
        program.key(Qt::Key_PageUp);
        EXPECT_EQ(program.window().scrolled().v, 0) << layout;
        EXPECT_EQ(program.edited(), "a") << layout;
        program.key(Qt::Key_Enter);
        program.key(Qt::Key_PageDown);
        EXPECT_EQ(program.window().cursor().number(), scrolls ? 1 : 2) << layout;
    }
}

TEST(Keys, AFieldWaitsWhileItsPortalScrolls) {
    for (const char *field : {"Righe::Voce", "Righe::Segni"}) {
        Program program(Orders);
        const int object = program.object(field);
        const int portal = program.window().layout().objects[size_t(object)].portal;
        const Rect16 place = program.window().placeOf({object, 1, 1});
        const QPoint at(place.left + 5, place.top + 5);
        QWidget *canvas = program.window().window().widget();
        const auto firstRow = [&] { return program.window().drawing().firstRow(portal); };
        const auto seen = [&] {
            program.settle();
            return canvas->grab(toQRect(program.window().area())).toImage();
        };
        turnWheel(program, canvas, at, -1);
        const QImage second = seen(); // without anything in edit
        turnWheel(program, canvas, at, 1);

        program.click(field);
        program.key(Qt::Key_Escape);
        turnWheel(program, canvas, at, -1);
        EXPECT_EQ(firstRow(), 2);
        EXPECT_EQ(program.inField(), field);
        EXPECT_FALSE(control<QWidget>(program, "values")) << "it would lie below another row";
        EXPECT_TRUE(seen() == second) << field << " is drawn over others";
        program.type(field == std::string("Righe::Voce") ? "x" : "f ");
        EXPECT_EQ(firstRow(), 1) << "what is typed is seen";
        program.key(Qt::Key_Enter);
        program.settle();

        program.click("Nota");
        program.type("a");
        turnWheel(program, canvas, at + QPoint(1, 0), -1); // else the pointer has not moved there
        program.type("b");
        EXPECT_EQ(firstRow(), 2);
        EXPECT_EQ(program.edited(), "ab") << "beside the portal nothing has moved";
        turnWheel(program, canvas, at, 1);

        // By the bar, and a click beside it is one into the row that is seen there.
        program.click(field);
        const Rect16 first = program.window().placeOf({program.object("Righe::Voce"), firstRow(), 1});
        program.clickAt({int16_t(first.left + 293), int16_t(first.top + 56)});
        EXPECT_GT(firstRow(), 1);
        EXPECT_EQ(program.inField(), field);
        EXPECT_EQ(ActiveEdit::row(), 1);
        program.clickAt({int16_t(at.x()), int16_t(at.y())});
        EXPECT_EQ(ActiveEdit::row(), firstRow());
    }
}

TEST(Keys, DecimalTabsStandWhereTheFormatsInUseHaveTheirPoint) {
    for (const auto &[formats, point] : {std::pair(1, ","), {2, "."}}) { // the computer's, the file's
        Program program(Orders);
        {
            Action action;
            IntlFormats american = SystemFormats();
            american.decimalSeparator = '.';
            american.thousandsSeparator = ',';
            FileSlot slot = program.document().write();
            ASSERT_TRUE(DBPutRecord(slot, at::Formats, american));
            ASSERT_FALSE(action.commit());
        }
        {
            User user({[formats = formats] { dialogs::click(formats); }});
            program.restart();
        }
        program.click("Nota");
        User user({[] { dialogs::click(8); },
                   [point = point] {
                       EXPECT_EQ(qobject_cast<QLineEdit *>(dialogs::item(10))->text(), point);
                       dialogs::click(2);
                   }});
        program.choose(Do::FirstTabStop.menu, Do::FirstTabStop.item);
    }
}

TEST(Keys, CtrlReturnIsTheKeypadsEnter) {
    Program program("field Nome text\n"
                    "script Aspetta\n"
                    "  allow stop off\n"
                    "  status area locked off\n"
                    "  pause\n"
                    "record\n");
    program.choose(Do::ScriptsMenu, 1);
    ASSERT_TRUE(QTest::qWaitFor(dialogs::isScriptPaused));
    program.key(Qt::Key_Return, Qt::ControlModifier);
    EXPECT_FALSE(dialogs::isScriptPaused()) << "nobody without a keypad gets on";
}
