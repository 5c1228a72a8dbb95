// Lists as people see and click them: rows between what stays where it is.
#include "runtime/scripts/scripts.h"
#include "runtime/shell/program_test.h"

using namespace shell;
using dialogs::User;

namespace {

constexpr const char *People = R"(
field Nome text
field Nota text
layout Elenco list
  header 30
    field Nota 10 5 100 18
  leading grand summary 40
  body 20 fill #FFEECC
    field Nome 10 1 200 18
    field Nota 220 1 100 30
  footer 30
    text "Fine" 10 5 60 18
table Nome | Nota
  Anna | uno
  Bruno | due
  Carla | tre
)";

constexpr int Above = 30, Leading = 40, Row = 31; // a field hangs below the part

} // namespace

TEST(Lists, AClickBesideTheRowsGoesToTheNearestRecordAndEntersNoField) {
    Program program(People);
    const int end = program.window().window().port().bounds().bottom;
    const struct {
        int v, record;
    } clicks[] = {{Above + Leading + 3 * Row + 50, 3},
                  {15, 3},
                  {Above + Leading + Row + 25, 2},
                  {end - 10, 2},
                  {Above + 10, 1}};
    for (const auto &[v, record] : clicks) {
        program.clickAt({400, int16_t(v)});
        EXPECT_EQ(program.window().cursor().number(), record) << v;
        program.clickAt({40, 15}); // on the field of the header
        EXPECT_FALSE(ActiveEdit::isActive()) << v;
    }
}

TEST(Lists, WhoDeletesARecordSeesItFirst) {
    Program program("field Nome text\nlayout Elenco list\n  body 20\n    field Nome 10 1 200 18\n"
                    "records 200\n  Nome: {n}\n");
    program.window().goToRecord(3);
    program.window().scrollBy(0, 2000);
    program.settle();
    User user({[&] {
        EXPECT_LE(program.window().scrolled().v, 40);
        QTest::keyClick(dialogs::front(), Qt::Key_Escape);
    }});
    program.choose(Do::DeleteRecord.menu, Do::DeleteRecord.item);
    EXPECT_EQ(program.window().cursor().count(), 200);
}

TEST(Lists, TheGroundOfTheRowsGoesOnToTheEnd) {
    Program program(People);
    const auto colour = [&](int v) {
        return program.window().window().port().image().pixelColor(500, v).name().toStdString();
    };
    const int end = program.window().window().port().bounds().bottom - 30;
    for (const int v : {Above + Leading + 5, Above + Leading + 25, end - 5})
        EXPECT_EQ(colour(v), "#ffeecc") << v;
    for (const int v : {5, Above + 5, end + 5})
        EXPECT_EQ(colour(v), "#ffffff") << v;
    for (const int v : {Above - 1, end})
        EXPECT_EQ(colour(v), "#000000") << v;
}

TEST(Lists, TheHeaderFollowsWhatIsUndone) {
    Program program(People);
    program.clickAt({300, Above + Leading + 10});
    program.key(Qt::Key_A, Qt::ControlModifier); // no caret blinks where all is selected
    program.type("sei");
    program.window().refresh();
    program.settle();
    program.key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(program.selected(), "uno");
    const QImage undone = program.window().window().port().image().copy();
    program.window().refresh();
    program.settle();
    EXPECT_TRUE(program.window().window().port().image() == undone);
}

TEST(Lists, ALastRowHalfSeenIsEnteredWhereItWasClicked) {
    std::string rows;
    for (int i = 0; i < 20; ++i)
        rows += "  Anna Maria Luisa Rossi\n";
    Program program(("field Nome text\nlayout Elenco list\n  body 70\n    field Nome 10 1 60 66\n"
                     "table Nome\n" +
                     rows)
                        .c_str());
    const int last = program.window().window().port().bounds().bottom / 70;
    program.clickAt({16, int16_t(last * 70 + 6)});
    EXPECT_GT(program.window().scrolled().v, 20);
    ASSERT_TRUE(ActiveEdit::text());
    const auto [from, to] = ActiveEdit::text()->QTEGetSelRange();
    EXPECT_EQ(from, to) << program.selected();
    EXPECT_LT(to, 4) << "in the first line";
}

TEST(Lists, WhoeverWantsToTypeWithoutRecordsIsToldThatThereAreNone) {
    for (const char *layout : {"layout L\n  body 200\n    field Nome 10 10 200 18\n",
                               "layout L list\n  body 20\n    field Nome 10 1 200 18\n"}) {
        Program program((std::string("field Nome text\n") + layout).c_str());
        int told = 0;
        const auto reads = [&] {
            ++told;
            QTest::keyClick(dialogs::front(), Qt::Key_Return);
        };
        User user({reads, reads, reads, reads});
        program.clickAt({40, 15});
        program.key(Qt::Key_Tab);
        program.key(Qt::Key_Enter);
        program.type("a");
        EXPECT_EQ(told, 4) << layout;
    }
}

// The second click of two is meant for what the first one has met.
TEST(Lists, ADoubleClickPressesNothingThatItsFirstClickHasBrought) {
    Program program(R"(
field Nome text
field Stato text
layout Elenco list
  body 40
    field Nome 10 1 100 18
    button "Apri" 200 1 80 30
      go to layout Scheda
    button "Avanti" 300 1 80 30
      go to record next
layout Scheda
  body 200
    field Stato 10 50 100 18
    button "Incassa" 200 1 80 30
      perform Incassa
    button "Avanti" 300 1 80 30
      go to record next
script Incassa
  set Stato = Stato & "Pagato "
table Nome
  Anna
  Bruno
  Carla
)");
    const auto clickAgain = [&](int h) {
        QWidget *canvas = program.window().window().widget();
        QTimer::singleShot(1, canvas, [=] { QTest::mouseRelease(canvas, Qt::LeftButton, {}, {h, 15}); });
        QTest::mouseDClick(canvas, Qt::LeftButton, {}, {h, 15});
        program.settle();
        scripts::runToEnd();
    };
    program.clickAt({240, 15});
    clickAgain(240);
    EXPECT_FALSE(program.window().isList());
    EXPECT_EQ(program.value("Stato"), "");
    program.clickAt({340, 15});
    clickAgain(340);
    EXPECT_EQ(program.window().cursor().number(), 3) << "the same button is pressed twice";
    program.clickAt({240, 15});
    scripts::runToEnd();
    EXPECT_EQ(program.value("Stato"), "Pagato ");
    QWidget menu; // it lies over the button, and goes with the first click
    QTest::mouseClick(&menu, Qt::LeftButton);
    clickAgain(240);
    EXPECT_EQ(program.value("Stato"), "Pagato ");
}

namespace {

constexpr const char *Orders = R"(
field Nome text
field Stato text
field Colore text
field Misura text
value list Valori
  alto
  basso
relationship Righe
  file Righe.TB3
  match Nome = Ordine
  create related
layout Elenco list
  header 40
    button "Nuovo" 10 5 80 30
      new record
    button "Avanti" 100 5 80 30
      go to record next
  body 40
    button "Elimina" 10 5 80 30
      delete record without dialog
    button "Copia" 100 5 80 30
      duplicate record
    button "Apri" 200 5 80 30
      go to layout Scheda
    field Nome 300 5 80 18
layout Scheda
  body 400
    field Stato 10 10 100 18
    button "Incassa" 200 40 80 40
      perform Incassa
    button "Aggiungi" 300 40 80 40
      perform Aggiungi
    field Colore 10 100 80 18 popup Valori
    field Misura 10 120 80 80 menu Valori
    button "Avanti" 100 100 80 30
      go to record next
    button "Elimina" 200 100 80 30
      delete record without dialog
    button "Copia" 300 100 80 30
      duplicate record
    button "Chiedi" 400 100 80 30
      delete record
    button "Aspetta" 500 100 80 30
      perform Aspetta
    portal Righe 10 250 400 90 rows 4 may delete
      field Righe::Articolo 1 1 100 18
      button "Togli" 200 1 80 20
        delete record without dialog
script Incassa
  set Stato = "pagato"
script Aggiungi
  go to row last
  set Righe::Articolo = "Sale"
script Aspetta
  pause
  set Stato = Stato & "pronto"
file Righe.TB3
field Ordine text
field Articolo text
table Ordine | Articolo
  Anna | Pane
  Anna | Vino rosso
  Anna | Olio
file Prova.TB3
table Nome
  Anna
  Bruno
  Carla
  Dino
)";

class Hasty : public Program {
public:
    Hasty() : Program(Orders) {}

    // As the screen tells of clicks: each goes to what lies there by then.
    void clickTwice(Point16 at, int gap) {
        const QPoint place = window().window().toScreen(at);
        bool isOver = false;
        const auto press = [place](int since) {
            if (QWidget *question = dialogs::front()) // its first button comes to lie there
                question->move(question->pos() + place - dialogs::item(1)->mapToGlobal(QPoint(8, 8)));
            QWindow *there = QGuiApplication::topLevelAt(place);
            QTest::mousePress(there, Qt::LeftButton, {}, there->mapFromGlobal(place), since);
        };
        const auto release = [place] {
            QWindow *there = QGuiApplication::topLevelAt(place);
            QTest::mouseRelease(there, Qt::LeftButton, {}, there->mapFromGlobal(place));
        };
        QTimer::singleShot(0, [=] { press(1); });
        QTimer::singleShot(5, release);
        QTimer::singleShot(gap, [=] {
            QTest::lastMouseTimestamp -= QTest::mouseDoubleClickInterval;
            press(gap);
        });
        QTimer::singleShot(gap + 5, release);
        QTimer leave; // what has come up
        leave.callOnTimeout([&] {
            isOver = true;
            for (QWidget *open : {QApplication::activePopupWidget(), dialogs::front()})
                if (open) QTest::keyClick(open, Qt::Key_Escape);
        });
        leave.start(gap + 150);
        EXPECT_TRUE(QTest::qWaitFor([&] { return isOver; }));
        settle();
        scripts::runToEnd();
    }
    // All records, the number of the one that is shown, its rows, and what is selected.
    std::string seen() {
        std::string seen = ActiveEdit::text() && !selected().empty() ? '"' + selected() + "\" " : "";
        ActiveEdit::leave();
        RecordCursor record(document(), AllRecords);
        for (bool more = record.goTo(1); more; more = record.step(1)) {
            for (const char *name : {"Nome", "Stato", "Colore", "Misura"})
                seen += getValue(record, field(name))->text.text;
            seen += ' ';
        }
        seen += std::to_string(window().cursor().number());
        for (int row = 1; value("Righe::Articolo", row) != "no row"; ++row)
            seen += ' ' + value("Righe::Articolo", row);
        return seen;
    }
};

} // namespace

TEST(Lists, TheSecondClickReachesOnlyWhatTheFirstOneHasMet) {
    const struct {
        const char *what, *layout;
        Point16 at;
        const char *seen;
        const char *entered = nullptr; // before
    } cases[] = {
        {"deletes the row", "Elenco", {40, 100}, "Anna Carla Dino 2"},
        {"copies the row", "Elenco", {140, 100}, "\"Bruno\" Anna Bruno Carla Dino Bruno 5"},
        {"makes a record from beside the rows", "Elenco", {40, 20}, "Anna Bruno Carla Dino  5"},
        {"goes on from there", "Elenco", {140, 20}, "Anna Bruno Carla Dino 3"},
        {"leads to a layout with another button there",
         "Elenco",
         {240, 60},
         "Anna Bruno Carla Dino 1 Pane Vino rosso Olio"},
        {"turns records", "Scheda", {140, 115}, "Anna Bruno Carla Dino 3"},
        {"deletes one", "Scheda", {240, 115}, "Bruno Carla Dino 1"},
        {"copies one", "Scheda", {340, 115}, "Anna Bruno Carla Dino Anna 5 Pane Vino rosso Olio"},
        {"asks", "Scheda", {440, 115}, "Anna Bruno Carla Dino 1 Pane Vino rosso Olio"},
        {"begins a script that pauses",
         "Scheda",
         {540, 115},
         "Annapronto Bruno Carla Dino 1 Pane Vino rosso Olio"},
        {"opens a menu", "Scheda", {30, 150}, "Anna Bruno Carla Dino 1 Pane Vino rosso Olio"},
        {"chooses from a list above a menu",
         "Scheda",
         {30, 135},
         "Annaalto Bruno Carla Dino 1 Pane Vino rosso Olio",
         "Colore"},
        {"adds a row from outside", "Scheda", {340, 60}, "Anna Bruno Carla Dino 1 Pane Vino rosso Olio Sale"},
        {"deletes a portal's row", "Scheda", {240, 285}, "Anna Bruno Carla Dino 1 Pane Olio"},
        {"enters a word", "Scheda", {50, 285}, "\"rosso\" Anna Bruno Carla Dino 1 Pane Vino rosso Olio"},
    };
    for (const auto &each : cases)
        for (const int gap : {20, 200}) {
            SCOPED_TRACE(each.what + (' ' + std::to_string(gap)));
            Hasty person;
            for (const LayoutName &layout : layoutNames(person.document()))
                if (layout.name == each.layout) person.window().goToLayout(layout.key);
            if (each.entered) person.click(each.entered);
            person.settle(); // drawn, it wants the file of its rows
            person.shell().frame().idleNow();
            person.clickTwice(each.at, gap);
            while (scripts::isAnyPaused()) {
                scripts::resume();
                scripts::runToEnd();
            }
            EXPECT_EQ(person.seen(), each.seen);
        }
}
