// Fields in edit while what is around them scrolls, and while the mouse is held in them.
#include "runtime/scripts/scripts.h"
#include "runtime/shell/program_test.h"

#include <QScrollBar>
#include <QWheelEvent>

using namespace shell;
using dialogs::User;

namespace {

constexpr const char *Notes = R"(
field Codice number
field Nota text
field Coda text
relationship Righe
  file Righe.TB3
  match Codice = Nota
  create related
layout Scheda
  body 900
    field Nota 10 10 200 18
    portal Righe 10 100 300 60 rows 3 scrolling
      field Righe::Voce 1 1 200 18
    field Coda 10 560 200 18
layout Elenco list
  body 40
    field Nota 10 10 200 18
    field Coda 1500 10 200 18
    field Codice 1800 10 100 18
script "Va altrove"
  go to layout Elenco
table Codice | Nota
  1 | uno
  1 | due
  1 | tre
  1 | quattro
  1 | cinque
  1 | sei
  1 | sette
  1 | otto
  1 | nove
  1 | dieci
  1 | undici
  1 | dodici
  1 | tredici
  1 | quattordici
  1 | quindici
  1 | sedici
  1 | diciassette
  1 | diciotto
file Righe.TB3
field Nota number
field Voce text
table Nota | Voce
  1 | Pane
  1 | Vino
  1 | Sale
  1 | Olio
file Prova.TB3
)";

void turnWheel(QWidget *canvas, QPoint at, int notches) {
    QWheelEvent turn(at, canvas->mapToGlobal(at), {}, {0, 120 * notches}, Qt::NoButton, Qt::NoModifier,
                     Qt::NoScrollPhase, false);
    QTest::mouseMove(canvas, at);
    QApplication::sendEvent(canvas, &turn);
}

// What the person sees of the field in edit.
QImage seenField(Program &program) {
    const QRect box = toQRect(program.window().placeOf(ActiveEdit::place()));
    return program.window().widget()->grab(box).toImage();
}

void show(Program &program, const char *layout) {
    for (const LayoutName &one : layoutNames(program.document()))
        if (one.name == layout) program.window().goToLayout(one.key);
    program.settle();
}

struct SteadyCaret {
    const int before = QApplication::cursorFlashTime();
    SteadyCaret() { QApplication::setCursorFlashTime(0); }
    ~SteadyCaret() { QApplication::setCursorFlashTime(before); }
};

} // namespace

TEST(Scrolling, TakesTheTextInEditAlong) {
    const SteadyCaret steady;
    const struct {
        const char *layout, *field;
        int zoom, record, h, v;
    } cases[] = {{"Scheda", "Nota", 100, 1, 0, 8},
                 {"Scheda", "Coda", 200, 1, 0, 60},
                 {"Elenco", "Nota", 100, 3, 0, 40},
                 {"Elenco", "Nota", 100, 1, 7, 0},
                 {"Elenco", "Coda", 100, 2, 30, 0}};
    for (const auto &[layout, field, zoom, record, h, v] : cases) {
        Program program(Notes);
        DocumentWindow &window = program.window();
        show(program, layout);
        window.setZoom(zoom);
        window.goToRecord(record);
        ActiveEdit::enter(window, {program.object(field), 1, 1});
        program.settle();
        program.type("appena scritto");
        const QImage text = seenField(program), whole = window.widget()->grab().toImage();
        const Place before = window.scrolled();
        window.scrollBy(h, v);
        program.settle();
        EXPECT_NE(std::pair(window.scrolled().h, window.scrolled().v), std::pair(before.h, before.v))
            << layout << ' ' << field;
        EXPECT_EQ(seenField(program), text) << layout << ' ' << field;
        program.type("!");
        program.key(Qt::Key_Backspace);
        EXPECT_EQ(seenField(program), text) << layout << ' ' << field;
        window.scrollBy(-h, -v);
        program.settle();
        EXPECT_EQ(window.widget()->grab().toImage(), whole) << layout << ' ' << field;
    }
}

TEST(Scrolling, AClickThatScrollsByItselfKeepsTextAndCaretTogether) {
    const SteadyCaret steady;
    Program program(Notes);
    show(program, "Elenco");
    const int width = program.window().window().port().bounds().width();
    program.window().scrollBy(1500 - width + 60, 0); // the field begins at the edge
    program.settle();
    program.click("Coda");
    program.type("in fondo");
    EXPECT_EQ(ActiveEdit::text()->QTEGetViewRect().topLeft(),
              program.window().placeOf(ActiveEdit::place()).topLeft());
}

TEST(Scrolling, TheCaretStaysInSightOfALongText) {
    Program program(Notes);
    program.click("Nota");
    {
        Text lines;
        for (int i = 0; i < 120; ++i)
            lines += "riga\r";
        ActiveEdit::insert({TextType, {lines, {}, {}}});
    }
    program.key(Qt::Key_Enter);
    program.click("Nota");
    const auto caret = [] {
        const EditRecord &text = *ActiveEdit::text();
        return text.QTEGetLineBand(text.QTEGetSelStart() == 0 ? 0 : text.QTENumLines() - 1);
    };
    for (const Qt::Key key : {Qt::Key_End, Qt::Key_Home, Qt::Key_End}) {
        program.key(key, Qt::ControlModifier);
        const auto [top, bottom] = caret();
        EXPECT_GE(top, program.window().area().top);
        EXPECT_LE(bottom, program.window().area().bottom);
    }
    program.shell().frame().resize(700, 350);
    program.settle();
    program.key(Qt::Key_End, Qt::ControlModifier);
    EXPECT_LE(caret().second, program.window().area().bottom);
}

// Places on the canvas have 16 bits, lists have more rows than that.
TEST(Scrolling, TypingBringsTheFieldBackIntoSight) {
    Program program(R"(
field Nome text
field Stato text
value list Stati
  Nuovo
  Vecchio
layout Elenco list
  body 30
    field Nome 10 5 200 18
    field Stato 220 5 300 18 radios Stati
script Vai
  scroll to selection
records 5000
  Nome: r{n}
)");
    DocumentWindow &window = program.window();
    const struct {
        int record;
        const char *field;
        bool toBottom;
        std::function<void()> change;
        const char *after;
    } cases[] = {{1, "Nome", true, [&] { program.type("x"); }, "x"},
                 {4900, "Nome", false, [&] { program.key(Qt::Key_Backspace); }, ""},
                 {2, "Stato", true, [&] { program.type(" "); }, "Nuovo"},
                 {3, "Nome", true, [&] { program.key(Qt::Key_Tab); }, "r3"},
                 {4, "Nome", true,
                  [&] {
                      scripts::startScript(program.document(), scriptByName(program.document(), "Vai"));
                      scripts::runToEnd();
                  },
                  "r4"}};
    for (const auto &one : cases) {
        window.goToRecord(one.record);
        ASSERT_TRUE(ActiveEdit::enter(window, {program.object(one.field), 1, 1}));
        program.settle();
        const int before = window.scrolled().v;
        window.scrollToEnd(one.toBottom);
        program.settle();
        ASSERT_GT(std::abs(window.scrolled().v - before), 32768);
        one.change();
        program.settle(); // the text follows when it is drawn
        EXPECT_EQ(window.cursor().number(), one.record);
        EXPECT_EQ(program.value(one.field), one.after) << one.record;
        const Rect16 place = window.placeOf(ActiveEdit::place());
        EXPECT_EQ(sectRect(place, window.area()), place) << one.record;
        EditRecord *text = ActiveEdit::text();
        EXPECT_TRUE(!text || text->QTEGetViewRect().topLeft() == place.topLeft());
    }
}

TEST(Scrolling, SelectingBeyondAnEdgeTakesTheTextAlong) {
    Program program(R"(
field Nota text
layout Scheda
  body 300
    field Nota 10 10 200 60 scrolling
record
)");
    program.click("Nota");
    Text lines;
    for (int i = 0; i < 30; ++i)
        lines += "riga\r";
    ActiveEdit::insert({TextType, {lines + "fine", {}, {}}});
    QWidget *canvas = program.window().window().widget();
    const Rect16 box = program.window().placeOf(ActiveEdit::place());
    const struct {
        Qt::Key from;
        int start, end; // where the mouse goes down and up
        const char *selected;
    } cases[] = {{Qt::Key_Home, box.top + 5, box.bottom + 40, "fine"},
                 {Qt::Key_End, box.bottom - 5, box.top - 8, "riga"}};
    for (const auto &[from, start, end, selected] : cases) {
        program.key(from, Qt::ControlModifier);
        const QPoint down(box.left + 3, start), up(from == Qt::Key_Home ? box.right - 30 : box.left + 1, end);
        const auto isThere = [&, from = from] { // what is selected last is seen
            const auto [first, last] = ActiveEdit::text()->QTEGetSelRange();
            const auto [text, view] = ActiveEdit::text()->QTEGetDVRects();
            return from == Qt::Key_Home ? last == ActiveEdit::text()->QTEGetTextLen() && text.top < view.top
                                        : first == 0 && text.top == view.top;
        };
        QTimer look;
        QObject::connect(&look, &QTimer::timeout, [&] {
            QTest::mouseMove(canvas, up);
            if (isThere()) QTest::mouseRelease(canvas, Qt::LeftButton, {}, up);
        });
        look.start(20);
        QTimer::singleShot(20000, &look, [&] { QTest::mouseRelease(canvas, Qt::LeftButton, {}, up); });
        QTest::mousePress(canvas, Qt::LeftButton, {}, down);
        look.stop();
        EXPECT_TRUE(isThere());
        EXPECT_NE(program.selected().find(selected), std::string::npos);
    }
}

// The field stays as long as the mouse holds its text: what would take it away comes afterwards.
TEST(Scrolling, WaitsWhileTheMouseIsHeldInAText) {
    struct {
        const char *field;
        std::function<void(Program &, QPoint)> meanwhile;
        std::function<bool(Program &)> done;
    } const cases[] = {
        {"Righe::Voce",
         [](Program &program, QPoint at) { turnWheel(program.window().window().widget(), at, -1); },
         [](Program &program) {
             return program.window().drawing().firstRow(
                        program.window().layout().objects[size_t(program.object("Righe::Voce"))].portal) == 2;
         }},
        {"Nota", [](Program &program, QPoint at) { turnWheel(program.window().window().widget(), at, -1); },
         [](Program &program) { return program.window().cursor().number() == 2; }},
        {"Nota",
         [](Program &program, QPoint) {
             ASSERT_FALSE(scripts::startScript(program.document(), scriptNames(program.document())[0].key));
         },
         [](Program &program) { return program.window().layout().name == "Elenco"; }}};
    for (const auto &one : cases) {
        Program program(Notes);
        const Rect16 box = program.window().placeOf({program.object(one.field), 1, 1});
        const QPoint at(box.left + 3, box.top + 8);
        QWidget *canvas = program.window().window().widget();
        bool held = false;
        QTimer::singleShot(30, canvas, [&] { one.meanwhile(program, at); });
        QTimer::singleShot(150, canvas, [&] {
            held = program.inField() == one.field && !one.done(program);
            QTest::mouseRelease(canvas, Qt::LeftButton, {}, at);
        });
        QTest::mousePress(canvas, Qt::LeftButton, {}, at);
        EXPECT_TRUE(held) << one.field;
        EXPECT_TRUE(QTest::qWaitFor([&] { return one.done(program); })) << one.field;
    }
}

// Where there are many rows, the thumb is higher than its part of them.
TEST(Scrolling, TheThumbOfALongPortalLeadsToItsLastRow) {
    constexpr int Rows = 300;
    std::string source = Notes;
    source.insert(source.find("table Nota | Voce"), "records 296\n  Nota: 1\n  Voce: {n}\n");
    Program program(source.c_str());
    DocumentWindow &window = program.window();
    const int row = program.object("Righe::Voce"), portal = window.layout().objects[size_t(row)].portal;
    QWidget *canvas = window.widget();
    for (const int zoom : {100, 200}) {
        window.setZoom(zoom);
        program.settle();
        const QRect bar = toQRect(toUnits(portalRows(window.layout(), portal).scrollBar, window.drawing()));
        const auto top = [&] { return window.placeOf({row, Rows, 1}).top; };
        const auto drag = [&](QPoint from, QPoint to) {
            QTimer::singleShot(30, canvas, [=] { QTest::mouseMove(canvas, to); });
            QTimer::singleShot(60, canvas, [=] { QTest::mouseRelease(canvas, Qt::LeftButton, {}, to); });
            QTest::mousePress(canvas, Qt::LeftButton, {}, from);
            program.settle();
        };
        const QPoint first(bar.center().x(), bar.top() + 8 * zoom / 100),
            last(first.x(), bar.bottom() - 8 * zoom / 100);
        EXPECT_GT(top(), bar.bottom());
        drag(first, last);
        EXPECT_LT(top(), bar.bottom()) << zoom;
        drag(last, first);
        EXPECT_EQ(window.placeOf({row, 1, 1}).top, bar.top() + 2 * zoom / 100) << zoom;
    }
}
