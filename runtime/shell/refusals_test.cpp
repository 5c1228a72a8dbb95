// Values that their fields refuse, and how a person gets on.
#include "runtime/scripts/scripts.h"
#include "runtime/shell/program_test.h"

#include <QLabel>

using namespace shell;
using dialogs::User;

namespace {

// The alert for a refused value: "Accetta il valore" where it is offered, "Modifica", "Ripristina".
enum Reply : uint8_t { Accepts, Corrects, TakesBack, Closes };

std::vector<std::string> offered() {
    std::vector<std::string> buttons;
    for (const auto *button : dialogs::front()->findChildren<QPushButton *>())
        if (button->isVisible()) buttons.push_back(button->text().remove('&').toStdString());
    return buttons;
}

std::function<void()> answer(Reply wanted) {
    return [wanted] {
        static constexpr const char *Texts[] = {"Accetta il valore", "Modifica", "Ripristina", "OK"};
        for (auto *button : dialogs::front()->findChildren<QPushButton *>())
            if (button->isVisible() && button->text().remove('&') == Texts[wanted]) return button->click();
        ADD_FAILURE() << Texts[wanted] << " is not offered, but " << testing::PrintToString(offered());
        QTest::keyClick(dialogs::front(), Qt::Key_Escape);
    };
}

std::vector<std::function<void()>> answers(const std::vector<Reply> &wanted) {
    std::vector<std::function<void()>> all;
    for (const Reply one : wanted)
        all.push_back(answer(one));
    return all;
}

// As records are that were imported, or made before there was a rule.
void empty(Program &program, const std::vector<const char *> &fields) {
    RecordCursor record = program.window().cursor();
    for (const char *field : fields)
        ASSERT_FALSE(setValue(record, program.field(field), {}, {false, {}}));
}

} // namespace

TEST(Refusals, WhatIsTakenBackTakesNothingElseAlong) {
    constexpr const char *Jobs = R"(
field Articolo text
  check at commit = Articolo ≠ "Ferro"
field Prezzo number
  lookup Listino::Prezzo
field Iva number = Prezzo * 2
field Inizio number
field Fine number
  check at commit = Fine ≥ Inizio
field Nota text
relationship Listino
  file Listino.TB3
  match Articolo = Articolo
layout Scheda
  body 300
    field Articolo 10 10 200 18
    field Prezzo 10 40 200 18
    field Inizio 10 70 200 18
    field Fine 10 100 200 18
    field Nota 10 130 200 18
file Listino.TB3
field Articolo text
field Prezzo number
table Articolo | Prezzo
  Legno | 10
  Ferro | 20
file Prova.TB3
table Articolo | Inizio | Fine | Nota
  Legno | 3 | 5 | prima
)";
    const struct {
        const char *what, *typed; // from the first field on
        std::vector<Reply> answers;
        const char *expected; // article, price, calculation, beginning, end, note
    } cases[] = {
        {"the article alone, with its price", "Ferro\t\t\t\tdopo", {TakesBack}, "Legno 10 20 3 5 dopo"},
        {"a price that was typed stays", "Ferro\t15\t\t\tdopo", {TakesBack}, "Legno 15 30 3 5 dopo"},
        {"an end before its beginning", "\t\t7\t\tdopo", {TakesBack}, "Legno 10 20 3 5 prima"},
        {"one after the other", "Ferro\t\t\t1\tdopo", {TakesBack, TakesBack}, "Legno 10 20 3 5 dopo"},
        {"one accepted, one taken back", "Ferro\t\t\t1\tdopo", {Accepts, TakesBack}, "Ferro 20 40 3 5 dopo"}};
    for (const auto &one : cases) {
        Program program(Jobs);
        program.click("Articolo");
        program.key(Qt::Key_A, Qt::ControlModifier);
        if (one.typed[0] == '\t') program.key(Qt::Key_Right);
        program.type(one.typed);
        {
            User user(answers(one.answers));
            program.key(Qt::Key_Enter);
        }
        EXPECT_FALSE(ActiveEdit::isActive()) << one.what;
        std::string values;
        for (const char *field : {"Articolo", "Prezzo", "Iva", "Inizio", "Fine", "Nota"})
            values += (values.empty() ? "" : " ") + program.value(field);
        EXPECT_EQ(values, one.expected) << one.what;
    }
}

TEST(Refusals, NobodyIsKeptByAFieldThatCannotBeReached) {
    constexpr const char *Visits = R"(
field Codice text
  required
  strict
field Targa text
  required
field Nome text
  check = Lunghezza (Nome) > 2
relationship Righe
  file Righe.TB3
  match Nome = Nome
  create related
layout Scheda
  body 300
    field Nome 10 10 200 18
    portal Righe 10 50 300 100 rows 4
      field Righe::Voce 1 1 200 18
layout Tutto
  body 300
    field Nome 10 10 200 18
    field Codice 10 40 200 18
    field Targa 10 70 200 18
file Righe.TB3
field Nome text
field Voce text
field Peso number
  required
  strict
file Prova.TB3
record
  Nome: Anna
  Codice: a
  Targa: b
)";
    const struct {
        const char *what, *layout, *field, *typed;
        std::vector<Reply> answers;
        const char *left; // in this field
    } cases[] = {{"both are told", "Scheda", "Nome", "Bruno", {Closes, Closes}, ""},
                 {"a row's too", "Scheda", "Righe::Voce", "Pane", {Closes}, ""},
                 {"each is asked about", "Tutto", "Nome", "Bruno", {Corrects}, "Codice"},
                 {"accepting one is not accepting the other", "Tutto", "Codice", "x", {Corrects}, "Targa"},
                 {"accepted", "Tutto", "Codice", "x", {Accepts}, ""},
                 {"a value that is checked can go", "Scheda", "Nome", "", {Closes, Closes}, ""}};
    for (const auto &one : cases) {
        Program program(Visits);
        empty(program, {"Codice", "Targa"});
        for (const LayoutName &layout : layoutNames(program.document()))
            if (layout.name == one.layout) program.window().goToLayout(layout.key);
        program.settle();
        program.click(one.field);
        program.key(Qt::Key_A, Qt::ControlModifier);
        program.key(Qt::Key_Delete);
        program.type(one.typed);
        SCOPED_TRACE(one.what);
        {
            User user(answers(one.answers));
            program.key(Qt::Key_Enter);
        }
        EXPECT_EQ(program.inField(), one.left) << one.what;
        EXPECT_EQ(program.value(one.field), one.typed) << one.what;
    }
}

TEST(Refusals, WhoCorrectsAValueComesToItWhereverItStands) {
    const struct {
        const char *what, *layout, *field;
        int row;
    } cases[] = {{"Tab passes it by", "field Sigla 10 40 90 18 tab 0", "Sigla", 0},
                 {"its first place may only be read",
                  "field Sigla 10 5 90 18 read only\n    field Sigla 10 40 90 18", "Sigla", 0},
                 {"in its row, not in the first one beside the portal",
                  "field Righe::Voce 10 40 90 18\n    portal Righe 10 90 300 80 rows 4\n"
                  "      field Righe::Voce 1 1 90 18",
                  "Righe::Voce", 3}};
    for (const auto &[what, layout, field, row] : cases) {
        SCOPED_TRACE(what);
        Program program(
            (std::string("field Numero number\nfield Nota text\nfield Sigla text\n  required\n"
                         "relationship Righe\n  file Righe.TB3\n  match Numero = Numero\nlayout Scheda\n"
                         "  body 200\n    field Nota 10 65 90 18\n    ") +
             layout +
             "\nfile Righe.TB3\nfield Numero number\nfield Voce text\n  required\nrecords 4\n  Numero: 1\n"
             "  Voce: v{n}\nfile Prova.TB3\nrecord\n  Numero: 1\n  Sigla: a\n")
                .c_str());
        const int last = int(program.window().layout().objects.size()) - 1;
        ASSERT_TRUE(ActiveEdit::enter(program.window(), {last, std::max(1, row), 1}));
        program.key(Qt::Key_A, Qt::ControlModifier);
        program.key(Qt::Key_Delete);
        if (row == 0) program.click("Nota");
        {
            User user(answers({Corrects}));
            program.key(Qt::Key_Enter);
        }
        EXPECT_EQ(program.inField(), field);
        EXPECT_EQ(ActiveEdit::place().object, last);
        EXPECT_EQ(ActiveEdit::row(), row);
    }
}

TEST(Refusals, AClickWhereNothingCanBeTypedTellsWhy) {
    Program program(R"(
field Cliente text
field Nota text
relationship Clienti
  file Clienti.TB3
  match Cliente = Codice
field Sigla text = Cliente
relationship Sigle
  file Clienti.TB3
  match Sigla = Codice
relationship Righe
  file Righe.TB3
  match Nota = Nota
  create related
layout Scheda
  body 300
    field Cliente 10 10 200 18
    field Clienti::Nome 10 40 200 18
    field Sigle::Nome 220 40 200 18
    portal Righe 10 70 300 100 rows 4
      field Righe::Voce 1 1 200 18
file Clienti.TB3
field Codice text
field Nome text
record
  Codice: a
  Nome: Anna
file Righe.TB3
field Nota text
field Voce text
record
  Nota: b
  Voce: Pane
file Prova.TB3
record
  Nota: b
)");
    const auto told = [&](const char *field, int row) {
        QString text;
        User user({[&] {
            for (const QLabel *label : dialogs::front()->findChildren<QLabel *>())
                text += label->text();
            QTest::keyClick(dialogs::front(), Qt::Key_Return);
        }});
        program.click(field, row);
        return text.toStdString();
    };
    program.idle();
    EXPECT_NE(told("Clienti::Nome", 1).find("“Cliente”"), std::string::npos);
    EXPECT_EQ(told("Sigle::Nome", 1).find("“Sigla”"), std::string::npos) << "nobody can type there";
    program.click("Righe::Voce", 2);
    EXPECT_EQ(program.inField(), "Righe::Voce") << "the empty row";

    program.end();
    engine::Cursor reader;
    ASSERT_EQ(engine::open(program.path("Righe.TB3"), true, reader), engine::kOk);
    program.start();
    program.idle();
    program.click("Righe::Voce", 1);
    EXPECT_EQ(program.inField(), "Righe::Voce");
    EXPECT_NE(told("Righe::Voce", 2).find("“Righe”"), std::string::npos);
}

// Else Return would end a line in the text, unseen.
TEST(Refusals, TheListBelowARefusedValueOpensAgain) {
    Program program(
        "field Codice text\n  required\n  in Codici\nvalue list Codici\n  LA-03\n  LA-04\nlayout Scheda\n"
        "  body 300\n    field Codice 10 10 200 18 popup Codici\nrecord\n  Codice: LA-04\n");
    program.click("Codice");
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.key(Qt::Key_Delete);
    for (int i = 0; i < 2; ++i) {
        User user(answers({Corrects}));
        EXPECT_FALSE(ActiveEdit::leave());
    }
    program.settle();
    program.shell().frame().idleNow();
    program.type("LA-03");
    program.key(Qt::Key_Return);
    EXPECT_TRUE(ActiveEdit::leave());
    EXPECT_EQ(program.value("Codice"), "LA-03");

    program.click("Codice");
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.type("LA-05");
    {
        User user(answers({Corrects}));
        program.key(Qt::Key_Tab);
    }
    program.key(Qt::Key_Backspace);
    program.type("4\n");
    EXPECT_TRUE(ActiveEdit::leave());
    EXPECT_EQ(program.value("Codice"), "LA-04") << "refused by its own list";
}

TEST(Refusals, EachRequiredFieldIsAskedAboutForItself) {
    Program program("field Nome text\nfield Codice text\n  required\nfield Targa text\n  required\nrecord\n  "
                    "Codice: a\n  Targa: b\n");
    empty(program, {"Codice", "Targa"});
    program.click("Nome");
    program.type("a");
    {
        User user(answers({Accepts, Accepts}));
        program.key(Qt::Key_Enter);
    }
    EXPECT_FALSE(ActiveEdit::isActive());
}

TEST(Refusals, ACriterionThatCannotBeReadIsOnlyCorrected) {
    Program program("field Giorno date\nrecord\n");
    program.choose(Do::ModeMenu, Do::FindMode.item);
    program.click("Giorno");
    program.type("//x");
    std::vector<std::string> buttons;
    {
        User user({[&] {
            buttons = offered();
            answer(Corrects)();
        }});
        program.key(Qt::Key_Tab);
    }
    EXPECT_EQ(std::ranges::count(buttons, "Accetta il valore"), 0) << testing::PrintToString(buttons);
    EXPECT_EQ(program.edited(), "//x");
}

// The click that leads to the alert ends below it, unseen.
TEST(Refusals, KeysGoOnAfterAnAlertThatAClickHasBrought) {
    Program program("field Sconto number\n  from 0 to 50\nfield Nota text\nrecord\n");
    program.click("Sconto");
    program.type("99");
    const Rect16 nota = program.window().placeOf({program.object("Nota"), 1, 1});
    QWidget *canvas = program.window().window().widget();
    {
        User user({[] { QTest::keyClick(dialogs::front(), Qt::Key_Return); }});
        QTest::mousePress(canvas, Qt::LeftButton, {}, {nota.left + 3, nota.top + 5});
    }
    program.settle();
    EXPECT_FALSE(toolbox::StillDown());
    program.key(Qt::Key_End);
    program.type("1");
    EXPECT_EQ(program.inField(), "Sconto");
    EXPECT_EQ(program.edited(), "991");
}

// Two invoices would have one number. What is there twice already is nobody's matter now.
TEST(Refusals, ACopySharesAUniqueValueOnlyWhereThePersonWantsIt) {
    constexpr const char *Invoices = R"(
field Cliente text
field Numero number
  unique
field Serie number
  enter serial 1 by 1
  unique
layout Fattura
  body 300
    field Cliente 10 10 200 18
    field Numero 10 40 200 18
layout Corta
  body 300
    field Cliente 10 10 200 18
script Copia
  duplicate record
script Rinumera
  duplicate record
  set Numero = 7
  go to field
script Prima
  go to record first
script Nuova
  capture errors on
  new record
  set Numero = 9
table Numero | Cliente
  118 | Anna
  117 | Bruno
)";
    constexpr const char *Menu = "", *Nothing = nullptr;
    const struct {
        const char *what, *copies, *typed, *leaves; // a script, or the menu's command; by a script, or Return
        std::vector<Reply> answers;
        const char *left, *number; // in this field; afterwards
        const char *layout = "Fattura";
    } cases[] = {{"corrected", Menu, "Carla", Menu, {Corrects}, "Numero", "118"},
                 {"accepted", Menu, "Carla", Menu, {Accepts}, "", "118"},
                 {"without a word typed", Menu, "", Menu, {Accepts}, "", "118"},
                 {"another number", Menu, "Carla\t119", Menu, {}, "", "119"},
                 {"the same one", Menu, "Carla\t0118", Menu, {Accepts, Accepts}, "", "0118"},
                 {"none", Menu, "Carla", Menu, {Closes}, "", "118", "Corta"},
                 {"a script's copy", "Copia", "Carla", Menu, {Corrects}, "Numero", "118"},
                 {"left by a script", Menu, "Carla", "Prima", {Accepts}, "Cliente", "118"},
                 {"a script's, left by the next one", "Copia", "", "Prima", {Accepts}, "Cliente", "118"},
                 {"left by a script that is told of errors", Menu, "Carla", "Nuova", {}, "Cliente", "118"},
                 {"a script's with a number of its own", "Rinumera", "", Menu, {}, "", "7"},
                 {"an old one", Nothing, "Carla", Menu, {}, "", "118"}};
    for (const auto &one : cases) {
        SCOPED_TRACE(one.what);
        Program program(Invoices);
        for (const LayoutName &layout : layoutNames(program.document()))
            if (layout.name == one.layout) program.window().goToLayout(layout.key);
        program.settle();
        const auto run = [&](const char *script) {
            ASSERT_FALSE(
                scripts::startScript(program.document(), scripts::scriptByName(program.document(), script)));
            scripts::runToEnd();
        };
        if (one.copies == Nothing) {
            RecordCursor second = program.window().cursor();
            ASSERT_TRUE(second.goTo(2));
            ASSERT_FALSE(setValue(second, program.field("Numero"),
                                  *getValue(program.window().cursor(), program.field("Numero")),
                                  {false, {}}));
            program.click("Cliente");
        } else if (*one.copies) {
            run(one.copies);
        } else {
            program.choose(Do::DuplicateRecord.menu, Do::DuplicateRecord.item);
        }
        if (*one.typed) {
            program.key(Qt::Key_A, Qt::ControlModifier);
            program.type(one.typed);
        }
        const RecordCursor record = program.window().cursor();
        {
            User user(answers(one.answers));
            *one.leaves ? run(one.leaves) : program.key(Qt::Key_Enter);
        }
        EXPECT_EQ(program.inField(), one.left);
        EXPECT_EQ(getValue(record, program.field("Numero"))->text.text, one.number);
    }
    Program program(Invoices);
    program.choose(Do::DuplicateRecord.menu, Do::DuplicateRecord.item);
    program.choose(Do::DeleteWithoutAsking.menu, Do::DeleteWithoutAsking.item);
    EXPECT_EQ(program.document().recordCount(), 2);

    program.choose(Do::DuplicateRecord.menu, Do::DuplicateRecord.item);
    program.type("Carla");
    EXPECT_TRUE(program.shell().quit(true)); // the computer is shut down
    program.restart();
    EXPECT_EQ(program.document().recordCount(), 3);
}

// Another code has other rows, and the empty one below them is where the person wants to write.
TEST(Refusals, ACopyWithACodeOfItsOwnGetsRows) {
    Program program(R"(
field Targa text
  unique
relationship Costi
  file Costi.TB3
  match Targa = Targa
  create related
layout Auto
  body 300
    field Targa 10 10 200 18
    portal Costi 10 40 400 80 rows 4
      field Costi::Lavoro 4 2 200 17
table Targa
  AA1
file Costi.TB3
field Targa text
field Lavoro text
table Targa | Lavoro
  AA1 | Gomme
)");
    program.choose(Do::DuplicateRecord.menu, Do::DuplicateRecord.item);
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.type("BB2");
    program.click("Costi::Lavoro", 2); // below the row of the other car
    program.type("Freni");
    program.key(Qt::Key_Enter);
    EXPECT_EQ(program.value("Targa"), "BB2");
    EXPECT_EQ(program.value("Costi::Lavoro"), "Freni");
}
