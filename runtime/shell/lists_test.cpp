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
        User user({reads, reads, reads});
        program.clickAt({40, 15});
        program.key(Qt::Key_Tab);
        program.key(Qt::Key_Enter);
        EXPECT_EQ(told, 3) << layout;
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
