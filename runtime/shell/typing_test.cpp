// Typing into fields, as a person at the keyboard sees it.
#include "platform/toolbox/fonts.h"
#include "runtime/scripts/scripts.h"
#include "runtime/shell/program_test.h"

#include <QClipboard>
#include <QMenuBar>
#include <QPlainTextEdit>
#include <QTableView>
#include <QToolButton>

using namespace shell;
using dialogs::User;

namespace {

constexpr const char *Invoices = R"(
value list Stati
  Bozza
  Emessa
  Pagata
value list Articoli
  Vaso
  Piatto
  Piattino

field Numero number
  enter serial 1 by 1
field Data date
field Cliente text
  required
field Sconto number
  from 0 to 50
field Stato text
field Segni text
field Tipo text
field Voci text
  repeats 3
field Note text
field Totale number = Somma (Righe::Importo)

relationship Righe
  file Righe.TB3
  match Numero = Fattura
  create related
  delete related

layout Fattura
  body 500
    field Cliente 10 10 200 18
    field Data 10 40 100 18
    field Sconto 10 70 100 18
    field Stato 10 100 200 18 radios Stati
    field Segni 10 130 200 60 checks Stati
    field Tipo 10 200 100 18 menu Stati
    field Voci 10 434 100 60 repetitions 3
    portal Righe 10 230 400 100 rows 5 may delete
      field Righe::Articolo 6 1 100 17 popup Articoli
      field Righe::Quantità 110 1 60 17
      field Righe::Prezzo 180 1 60 17
    field Totale 10 340 100 18
    field Note 10 370 300 60 scrolling

record
  Cliente: Rossi

file Righe.TB3
field Fattura number
field Articolo text
  required
field Quantità number
  enter "1"
field Prezzo number
field Importo number = Quantità * Prezzo

file Prova.TB3
)";

} // namespace

TEST(Typing, TheRulerFormatsTheTextInEdit) {
    Program program(Invoices);
    program.choose(6, 10);
    const auto control = [&](const char *name) { return program.shell().frame().findChild<QWidget *>(name); };
    const auto pressed = [&](const char *name) {
        return static_cast<QToolButton *>(control(name))->isChecked();
    };
    const auto tabs = [] {
        ParaStyle style;
        ActiveEdit::paragraph(ParaTabs, style);
        return style.tabs;
    };
    ASSERT_TRUE(control("ruler")->isVisible());
    EXPECT_FALSE(control("ruler8")->isEnabled()) << "nothing is edited";

    program.click("Cliente");
    program.key(Qt::Key_A, Qt::ControlModifier);
    QWidget *keys = program.keys();
    QTest::mouseClick(control("ruler8"), Qt::LeftButton);
    QTest::mouseClick(control("ruler12"), Qt::LeftButton);
    program.settle();
    EXPECT_EQ(program.keys(), keys) << "typing goes on in the field";
    EXPECT_EQ(program.selected(), "Rossi");
    CharStyle style;
    ActiveEdit::style(StyleFace, style);
    EXPECT_EQ(style.text.face, Face::Bold);
    EXPECT_TRUE(pressed("ruler8") && pressed("ruler12") && !pressed("ruler11"));

    // A stop is set, moved, and dragged out.
    QWidget *scale = control("scale");
    const int left = ActiveEdit::text()->QTEGetViewRect().left;
    const auto drag = [&](int from, QPoint to) {
        QTest::mousePress(scale, Qt::LeftButton, {}, {left + from, 15});
        QTest::mouseMove(scale, to);
        QTest::mouseRelease(scale, Qt::LeftButton, {}, to);
        program.settle();
    };
    QTest::mouseClick(scale, Qt::LeftButton, {}, {left + 50, 15});
    program.settle();
    ASSERT_EQ(tabs().size(), 1u);
    EXPECT_NEAR(fromFixed(tabs()[0].position), 50, 0.5);
    drag(50, {left + 80, 15});
    ASSERT_EQ(tabs().size(), 1u);
    EXPECT_NEAR(fromFixed(tabs()[0].position), 80, 0.5);
    drag(80, {left + 80, 60});
    EXPECT_TRUE(tabs().empty());

    program.choose(6, 10);
    EXPECT_FALSE(control("ruler")->isVisible());
    EXPECT_EQ(program.inField(), "Cliente");
}

TEST(Typing, TabGoesThroughTheFieldsAndStoresWhatWasTyped) {
    Program program(Invoices);
    program.key(Qt::Key_Tab);
    EXPECT_EQ(program.inField(), "Cliente");
    EXPECT_EQ(program.selected(), "Rossi");
    program.type("Bianchi\t5/3/24\t12\t");
    EXPECT_EQ(program.value("Cliente"), "Bianchi");
    EXPECT_EQ(program.value("Data"), "05/03/2024") << "in the file's own form";
    EXPECT_EQ(program.value("Sconto"), "12");
    EXPECT_EQ(program.inField(), "Stato");
    program.key(Qt::Key_Backtab, Qt::ShiftModifier);
    EXPECT_EQ(program.inField(), "Sconto");

    program.type("7");
    program.key(Qt::Key_Enter);
    EXPECT_FALSE(ActiveEdit::isActive());
    EXPECT_EQ(program.value("Sconto"), "7");
}

TEST(Typing, TheGroundOfAFieldStaysAsItIsSeenBesideItsLetters) {
    Program program(R"(
field Nome text
field Titolo text
layout Scheda
  body 100
    field Nome 10 10 200 18
    field Titolo 10 40 200 18 colour white
record
  Nome: a
)");
    {
        Layout layout = program.window().layout();
        GraphicAttributes &box = layout.objects[size_t(program.object("Nome"))].data.field.box;
        box.fillPattern = 9; // a few dots of black
        box.fillColour = Black;
        Action action;
        ASSERT_FALSE(saveLayout(program.document(), layout));
        ASSERT_FALSE(action.commit());
    }
    program.restart();
    const auto ground = [&](const char *field) {
        const Rect16 box = program.window().placeOf({program.object(field), 1, 1});
        const QImage seen = program.window().window().widget()->grab().toImage();
        return seen.pixelColor(box.left + box.width() * 3 / 4, box.top + box.height() / 2);
    };
    const QColor before = ground("Nome");
    program.click("Nome");
    EXPECT_EQ(ground("Nome"), before);
    program.click("Titolo");
    EXPECT_LT(ground("Titolo").lightness(), 128) << "its letters are for a picture";
}

TEST(Typing, TabLeadsBehindNotesAndSelectsShortTextsAndCriteria) {
    Program program(R"(
field Nome text
field Luogo text
field Nota text
layout Scheda
  body 200
    field Nome 10 10 200 18
    field Luogo 10 40 200 24 size 9 middle
    field Nota 10 80 200 60
table Nome | Luogo | Nota
  Anna | Roma | freni
)");
    program.type("\tBea\tPisa\t, olio\t");
    EXPECT_EQ(program.value("Nome"), "Bea");
    EXPECT_EQ(program.value("Luogo"), "Pisa");
    EXPECT_EQ(program.value("Nota"), "freni, olio");
    program.choose(Do::ModeMenu, Do::FindMode.item);
    program.click("Nota");
    program.type("olio\t\t\tfreni\t");
    EXPECT_EQ(program.value("Nota"), "freni");
}

TEST(Typing, AHighBoxIsTypedAnewWhereItHasAListAndByScripts) {
    Program program(R"(
value list Clienti
  Rossi
  Bianchi
field Cliente text
field Indirizzo text
layout Scheda
  body 200
    field Cliente 10 10 200 60 popup Clienti
    field Indirizzo 10 80 200 60
script Copia
  go to field Cliente
  copy
  go to field Indirizzo
  paste
table Cliente | Indirizzo
  Rossi | Roma
  Bianchi | Pisa
)");
    program.click("Cliente");
    program.window().goToRecord(2);
    program.type("Verdi\t");
    EXPECT_EQ(program.value("Cliente"), "Verdi");
    program.key(Qt::Key_1, Qt::ControlModifier);
    ASSERT_TRUE(scripts::runToEnd());
    EXPECT_TRUE(ActiveEdit::leave());
    EXPECT_EQ(program.value("Indirizzo"), "Verdi");
}

TEST(Typing, NumbersAreStoredAsImportsStoreThem) {
    Program program(Invoices);
    program.click("Righe::Articolo");
    program.type("Vaso\t2\t10\tVaso\t1\t5\tPiatto\t1\t(1.234,50)\t"); // in the third row
    EXPECT_EQ(program.value("Righe::Prezzo", 3), "-1234,5");
    EXPECT_EQ(program.value("Totale"), "-1209,5");
    const struct {
        const char *typed, *stored, *total;
    } cases[] = {{"200,00-", "-200", "-175"}, {"1.234,50", "1.234,50", "1259,5"},
                 {"25,-", "25,-", "50"},      {"7-", "7-", "32"}, // a school mark
                 {"50-", "-50", "-25"},       {"(7", "(7", "32"}};
    for (const auto &each : cases) {
        program.click("Righe::Prezzo", 3);
        program.key(Qt::Key_A, Qt::ControlModifier);
        program.type(each.typed);
        program.key(Qt::Key_Tab);
        EXPECT_EQ(program.value("Righe::Prezzo", 3), each.stored);
        EXPECT_EQ(program.value("Totale"), each.total) << each.typed;
    }
    program.click("Righe::Prezzo", 3);
    program.key(Qt::Key_A, Qt::ControlModifier);
    QApplication::clipboard()->setText("–12,50\u00A0€"); // from a bank's page
    program.key(Qt::Key_V, Qt::ControlModifier);
    program.key(Qt::Key_Tab);
    EXPECT_EQ(program.value("Totale"), "12,5");

    // What has been stored keeps its meaning until it is typed anew.
    {
        Action action;
        RecordCursor record = program.window().cursor();
        FieldValue stored{NumberType, {}, 0, &program.document()};
        stored.text.text = "(7)";
        ASSERT_FALSE(setValue(record, program.field("Sconto"), stored));
        ASSERT_FALSE(action.commit());
    }
    program.click("Sconto");
    program.type("1");
    program.key(Qt::Key_Z, Qt::ControlModifier);
    program.key(Qt::Key_Tab);
    EXPECT_EQ(program.value("Sconto"), "(7)");
    program.click("Sconto");
    program.key(Qt::Key_End);
    program.type("1");
    program.key(Qt::Key_Backspace);
    program.key(Qt::Key_Tab);
    EXPECT_EQ(program.value("Sconto"), "(7)");
}

TEST(Typing, TruthValuesAreTypedAsTheyAreShown) {
    Program program(R"(
field Pagata number
field Spedita number
layout Scheda
  body 100
    field Pagata 10 10 200 18
    field Spedita 10 40 200 18
record
  Pagata: Falso
  Spedita: 1
)");
    Layout layout = program.window().layout();
    for (const auto &[name, zero] : {std::pair("Pagata", "Falso"), {"Spedita", ""}}) {
        NumberFormat &format = layout.objects[size_t(program.object(name))].data.field.number;
        format.flags = NumberFormat::AsBoolean;
        format.nonZeroText = "Vero";
        format.zeroText = zero;
    }
    {
        Action action;
        ASSERT_FALSE(saveLayout(program.document(), layout));
        ASSERT_FALSE(action.commit());
    }
    program.restart();
    program.type("\tFalso\t");
    program.key(Qt::Key_Delete);
    program.type("\t");
    EXPECT_EQ(program.value("Pagata"), "0");
    EXPECT_EQ(program.value("Spedita"), "") << "it was emptied";
    program.choose(Do::ModeMenu, Do::FindMode.item);
    program.type("vero\t");
    EXPECT_EQ(program.value("Pagata"), "1");
}

// Seven minus is no number below zero.
TEST(Typing, NumbersThatAListOffersStayAsTheyStandThere) {
    Program program(R"(
value list Voti
  6
  7-
field Scritto number
field Orale number
layout Scheda
  body 200
    field Scritto 10 10 200 18 popup Voti
    field Orale 10 60 200 40 radios Voti offers other
record
  Scritto: 6
  Orale: (7)
)");
    program.click("Scritto");
    program.key(Qt::Key_Down);
    program.key(Qt::Key_Down);
    program.key(Qt::Key_Return);
    EXPECT_EQ(program.value("Scritto"), "7-");
    program.click("Orale");
    EXPECT_EQ(program.value("Orale"), "7-");
    program.key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(program.value("Orale"), "(7)");
    User user({[] {
        qobject_cast<QPlainTextEdit *>(dialogs::item(3))->setPlainText("(8)");
        dialogs::click(1);
    }});
    program.type("a ");
    EXPECT_EQ(program.value("Orale"), "-8") << "typed into the dialog";
}

TEST(Typing, WhatIsTypedIntoDialogsForValuesJoinsThoseThatAreThere) {
    Program program(R"(
value list Stati
  Bozza
  Pagata
field Segni text
field Stato text
field Tipo text
layout Scheda
  body 300
    field Segni 10 10 200 60 checks Stati offers other
    field Stato 10 80 200 60 radios Stati offers other
    field Tipo 10 150 200 18 popup Stati
record
  Stato: Bozza
)");
    const auto type = [](const char *typed, Qt::KeyboardModifiers held = {}) {
        return [=] {
            QTest::keyClicks(dialogs::item(3), typed);
            QTest::keyClick(dialogs::item(3), Qt::Key_Return);
            QTest::mouseClick(dialogs::item(1), Qt::LeftButton, held);
        };
    };
    User user({type("Persa", Qt::ShiftModifier), type("Persa"), type("Nuova"), type("Usata")});
    program.key(Qt::Key_Tab);
    program.type("b p a ");
    EXPECT_EQ(program.value("Segni"), "Bozza\nPagata\nPersa");
    program.type("\ta ");
    EXPECT_EQ(program.value("Stato"), "Persa") << "there is one only";

    Layout layout = program.window().layout();
    layout.objects[size_t(program.object("Tipo"))].fieldOptions |= OfferEdit;
    program.key(Qt::Key_Enter);
    {
        Action action;
        ASSERT_FALSE(saveLayout(program.document(), layout));
        ASSERT_FALSE(action.commit());
    }
    program.restart();
    for (const auto &[before, behind, after] : {std::tuple("", "nuo", "Nuova"), {"usa", "", "Usata"}}) {
        program.click("Tipo");
        program.type(before);
        program.key(Qt::Key_Up);
        program.key(Qt::Key_Return);
        program.type(QString(behind) + '\n');
        EXPECT_EQ(program.value("Tipo"), after) << "found right after it was added";
    }
}

TEST(Typing, ARefusedValueKeepsFieldTextAndSelection) {
    Program program(Invoices);
    program.click("Sconto");
    program.type("99");
    EditRecord *text = ActiveEdit::text();
    text->QTESetSelect(0, 1);
    {
        User user({[] { dialogs::click(2); }}); // goes back to it
        program.key(Qt::Key_Tab);
    }
    EXPECT_EQ(program.inField(), "Sconto");
    EXPECT_EQ(program.edited(), "99");
    EXPECT_EQ(program.selected(), "9");
    {
        User user({[] {
            // Meant for the next fields; the first letters came before the alert had the keys.
            QTest::keyClicks(dialogs::front()->focusWidget(), " Ugo Verdi");
            dialogs::click(1); // accepts it
        }});
        program.key(Qt::Key_Tab);
    }
    EXPECT_EQ(program.value("Sconto"), "99");
    EXPECT_EQ(program.inField(), "Stato");
    program.click("Sconto");
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.type("77");
    {
        User user({[] { dialogs::click(3); }}); // takes back what was there
        program.key(Qt::Key_Tab);
    }
    EXPECT_EQ(program.value("Sconto"), "99");
}

TEST(Typing, ARecordIsNotLeftWithoutWhatItNeeds) {
    Program program(Invoices);
    program.key(Qt::Key_Tab);
    program.key(Qt::Key_Delete);
    program.type("\t1/2/2024");
    {
        User user({[] { dialogs::click(2); }});
        program.key(Qt::Key_Enter);
    }
    EXPECT_EQ(program.inField(), "Cliente") << "where something is missing";
    program.type("Verdi");
    program.key(Qt::Key_Enter);
    EXPECT_FALSE(ActiveEdit::isActive());
    EXPECT_EQ(program.value("Cliente"), "Verdi");
    EXPECT_EQ(program.value("Data"), "01/02/2024");
}

TEST(Typing, ARowThatCannotBeginSaysSoBeforeAnythingIsTyped) {
    Program program(
        "field Codice text\nrelationship Righe\n  file Righe.TB3\n  match Codice = Codice\n  create related\n"
        "layout Scheda\n  body 300\n    field Codice 10 10 200 18\n    portal Righe 10 50 300 100 rows 4\n   "
        "   field Righe::Voce 1 1 200 18\n"
        "record\nfile Righe.TB3\nfield Codice text\nfield Voce text\nfile Prova.TB3\n");
    documents::Answers answers;
    program.click("Righe::Voce");
    program.type("V");
    ASSERT_EQ(answers.reports.size(), 1u);
    EXPECT_EQ(answers.reports[0].code, Fail::MasterFieldEmpty);
    EXPECT_EQ(program.edited(), "");
    // What comes otherwise is refused when it is to be stored, and lets the person go then.
    EXPECT_EQ(ActiveEdit::insert({TextType, {"Vaso", {}, {}}}), 0);
    program.click("Codice");
    EXPECT_EQ(answers.reports.size(), 2u);
    EXPECT_EQ(program.edited(), "");
    program.click("Codice");
    program.type("A1");
    program.click("Righe::Voce");
    program.type("Vaso\t");
    EXPECT_EQ(program.value("Righe::Voce"), "Vaso");
    EXPECT_EQ(answers.reports.size(), 2u);
}

TEST(Typing, ThePortalsEmptyRowMakesARecordAndTabGoesFromRowToRow) {
    Program program(Invoices);
    program.click("Righe::Articolo");
    program.type("Vaso\t2\t10\t");
    EXPECT_EQ(program.inField(), "Righe::Articolo");
    EXPECT_EQ(ActiveEdit::row(), 2);
    program.type("Piatto\t3\t5\t");
    EXPECT_EQ(ActiveEdit::row(), 3);
    EXPECT_EQ(program.value("Totale"), "35");
    program.type("\t\t\t"); // nothing in the third one: on to what follows
    EXPECT_EQ(program.inField(), "Note");
    EXPECT_EQ(RecordCursor::related(program.window().cursor(), program.field("Righe::Articolo").relationship)
                  ->count(),
              2);

    program.click("Righe::Prezzo", 2);
    program.key(Qt::Key_Backtab, Qt::ShiftModifier);
    program.key(Qt::Key_Backtab, Qt::ShiftModifier);
    program.key(Qt::Key_Backtab, Qt::ShiftModifier);
    EXPECT_EQ(program.inField(), "Righe::Prezzo");
    EXPECT_EQ(ActiveEdit::row(), 1);
    {
        User user({[] {
                       QTest::keyClicks(dialogs::front()->focusWidget(), "rosso e\r"); // unseen
                       dialogs::click(2);
                   },
                   [] { dialogs::click(1); }}); // the row, not the invoice
        program.key(Qt::Key_E, Qt::ControlModifier);
        program.key(Qt::Key_E, Qt::ControlModifier);
    }
    EXPECT_EQ(program.value("Righe::Articolo"), "Piatto");
    EXPECT_EQ(program.value("Totale"), "15");
}

TEST(Typing, WhoTypesOnAfterAWrongButtonAnswersNoQuestionUnseen) {
    Program program(R"(
field Nome text
layout Scheda
  body 100
    field Nome 10 10 200 18
    button "Elimina" 10 40 80 30
      delete record
    button "Chiudi" 100 40 80 30
      perform Chiudi
script Chiudi
  message "Chiudere la serata?" "Chiudi" "Annulla"
  set Nome = Stato (PulsanteMessaggio)
table Nome
  Anna
  Bruno
)");
    const auto typeOn = [] {
        QTest::keyClicks(dialogs::front()->focusWidget(), "Ugo Verdi\r");
        dialogs::click(2);
    };
    User user({typeOn, typeOn});
    program.clickAt({50, 55});
    EXPECT_EQ(RecordCursor(program.document(), AllRecords).count(), 2);
    program.clickAt({140, 55});
    scripts::runToEnd();
    EXPECT_EQ(program.value("Nome"), "2");
}

TEST(Typing, WhoWorksByKeysAnswersAQuestionAtOnce) {
    Program program("field Nome text\nlayout Scheda\n  body 100\n    field Nome 10 10 200 18\n"
                    "table Nome\n  Anna\n  Bruno\n  Carla\n");
    for (const Qt::Key answer : {Qt::Key_Space, Qt::Key_Return}) {
        User user({[answer] { QTest::keyClick(dialogs::front()->focusWidget(), answer); }});
        program.key(Qt::Key_E, Qt::ControlModifier);
    }
    EXPECT_EQ(RecordCursor(program.document(), AllRecords).count(), 1);
}

// Keys that came while the program was still busy with the click before them.
TEST(Typing, WhatIsTypedBehindAMenuChoosesNoCommandThere) {
    Program program("field Nome text\ntable Nome\n  Anna\n");
    QMenu *menu = Menus::GetMHandle(Do::ModeMenu)->widget();
    program.shell().frame().menuBar()->setActiveAction(menu->menuAction());
    menu->close();
    program.click("Nome");
    program.key(Qt::Key_End);
    QTest::keyClick(menu->windowHandle(), Qt::Key_D);
    program.settle();
    EXPECT_EQ(program.value("Nome"), "Annad");
    EXPECT_EQ(RecordCursor(program.document(), AllRecords).count(), 1);
}

TEST(Typing, WhatIsTypedBehindAScriptsStartGoesWhereItsStepsLead) {
    Program program(R"(
field Nome text
field Nota text
layout Scheda
  body 100
    field Nome 10 10 200 18
    field Nota 10 40 200 18
script Nuovo
  new record
  go to field Nome
script Chiede
  message "Pronto?"
  go to field Nota
table Nome | Nota
  Anna | Torna
)");
    const auto start = [&](const char *script) {
        ASSERT_FALSE(scripts::startScript(program.document(), scriptByName(program.document(), script)));
    };
    program.click("Nota");
    start("Nuovo");
    QTest::keyClicks(program.keys(), "No");
    QInputMethodEvent composed; // of an accent and its letter
    composed.setCommitString(QString::fromUtf8("è"));
    QCoreApplication::sendEvent(program.keys(), &composed);
    program.type("mi");
    EXPECT_EQ(program.value("Nome"), "Noèmi");
    EXPECT_EQ(RecordCursor(program.document(), AllRecords).count(), 2);

    start("Nuovo");
    QTest::keyClicks(program.keys(), "Ada");
    program.key(Qt::Key_Escape);
    EXPECT_EQ(program.value("Nome"), "Ada");

    start("Nuovo");
    program.key(Qt::Key_1, Qt::ControlModifier);
    EXPECT_EQ(RecordCursor(program.document(), AllRecords).count(), 4) << "hit twice";

    User user({[] { dialogs::click(1); }});
    start("Chiede");
    program.type("Zoe");
    EXPECT_EQ(program.value("Nota"), "") << "nobody had seen the question yet";
}

TEST(Typing, RowsCheckTheirValuesBeforeTheyAreLeft) {
    Program program(Invoices);
    program.click("Righe::Prezzo");
    program.type("4");
    {
        User user({[] { dialogs::click(2); }}); // the article is missing
        program.key(Qt::Key_Tab);
    }
    EXPECT_EQ(program.inField(), "Righe::Articolo");
    EXPECT_EQ(ActiveEdit::row(), 1);
    program.type("Vaso\t\t\t");
    EXPECT_EQ(ActiveEdit::row(), 2);
    EXPECT_EQ(program.value("Righe::Articolo"), "Vaso");
}

TEST(Typing, RadioButtonsAndCheckBoxesByKeysAndClicks) {
    Program program(Invoices);
    program.click("Sconto");
    program.type("\t ");
    EXPECT_EQ(program.value("Stato"), "Bozza");
    program.key(Qt::Key_Down);
    program.type(" ");
    EXPECT_EQ(program.value("Stato"), "Bozza") << "the buttons stand side by side";
    program.key(Qt::Key_Right);
    program.type(" ");
    EXPECT_EQ(program.value("Stato"), "Emessa");
    program.type("pa ");
    EXPECT_EQ(program.value("Stato"), "Pagata");
    program.type("\t e ");
    EXPECT_EQ(program.value("Segni"), "Bozza\nEmessa");
    program.type("b ");
    EXPECT_EQ(program.value("Segni"), "Emessa");
    program.key(Qt::Key_Enter);

    program.click("Segni");
    EXPECT_EQ(program.value("Segni"), "Emessa\nPagata") << "the third box is under the mouse";
}

TEST(Typing, AChoiceIsTakenBackWithWhatItHasLookedUp) {
    Program program(R"(
value list Codici
  A1
  B2
field Codice text
field Prezzo number
  lookup Listino::Valore
field Foto container
  lookup Listino::Foto
field Nome text
  enter = Codice & "!"
field Doppio number = Prezzo * 2
relationship Listino
  file Listino.TB3
  match Codice = Articolo
relationship Righe
  file Righe.TB3
  match Numero = Fattura
  create related
field Numero number
layout Scheda
  body 300
    field Codice 10 10 300 18 radios Codici
    field Prezzo 10 40 200 18
    portal Righe 10 100 400 100 rows 5
      field Righe::Codice 6 1 200 17 checks Codici
      field Righe::Prezzo 210 1 60 17
    field Doppio 10 220 100 18
    field Foto 10 240 100 50
file Listino.TB3
field Articolo text
field Valore number
field Foto container
table Articolo | Valore
  A1 | 10
  B2 | 20
file Righe.TB3
field Fattura number
field Codice text
field Quantità number
  enter "1"
field Prezzo number
  lookup Listino::Valore
relationship Listino
  file Listino.TB3
  match Codice = Articolo
file Prova.TB3
record
  Numero: 1
  Codice: A1
  Prezzo: 7
)");
    const auto choose = [&](const char *code) { program.type(QString(code) + ' '); };
    const auto undo = [&] { program.choose(Do::EditMenu, Do::Undo.item); };
    const auto now = [&] {
        return program.value("Codice") + ' ' + program.value("Prezzo") + ' ' + program.value("Doppio") + ' ' +
               program.value("Nome");
    };
    program.click("Prezzo");
    program.type("7");
    program.key(Qt::Key_Tab, Qt::ShiftModifier);
    ASSERT_EQ(program.inField(), "Codice");
    const std::string before = now();
    choose("b");
    EXPECT_EQ(now(), "B2 20 40 A1!");
    undo();
    EXPECT_EQ(now(), before) << "the agreed price";
    undo();
    EXPECT_EQ(now(), "B2 20 40 A1!") << "done again";
    choose("a");
    undo();
    EXPECT_EQ(now(), "B2 20 40 A1!") << "one step only";

    program.click("Righe::Prezzo");
    program.key(Qt::Key_Tab, Qt::ShiftModifier);
    ASSERT_EQ(program.inField(), "Righe::Codice");
    choose("b");
    EXPECT_EQ(program.value("Righe::Prezzo"), "20");
    undo();
    EXPECT_EQ(program.value("Righe::Codice") + program.value("Righe::Prezzo"), "") << "nothing stood there";
    EXPECT_EQ(program.value("Righe::Quantità"), "1") << "entered with the row";
}

TEST(Typing, MenusOpenForTheKeyboardAndTabLeavesThem) {
    Program program(Invoices);
    program.click("Segni");
    const auto menuKey = [](Qt::Key key) {
        return [key] { QTest::keyClick(QApplication::activePopupWidget(), key); };
    };
    const auto later = [&](std::vector<Qt::Key> keys) {
        int wait = 60;
        for (const Qt::Key key : keys)
            QTimer::singleShot(wait += 30, menuKey(key));
    };
    later({Qt::Key_Down, Qt::Key_Down, Qt::Key_Return});
    program.key(Qt::Key_Tab);
    EXPECT_EQ(program.inField(), "Tipo");
    EXPECT_EQ(program.value("Tipo"), "Emessa");
    later({Qt::Key_Tab});
    program.key(Qt::Key_Escape);
    EXPECT_EQ(program.inField(), "Righe::Articolo");
    EXPECT_EQ(program.value("Tipo"), "Emessa");

    program.click("Segni");
    later({Qt::Key_P, Qt::Key_Tab});
    program.key(Qt::Key_Tab);
    EXPECT_EQ(program.inField(), "Righe::Articolo");
    EXPECT_EQ(program.value("Tipo"), "Pagata") << "found by its letter";
    later({Qt::Key_X, Qt::Key_Tab});
    program.key(Qt::Key_Backtab, Qt::ShiftModifier);
    EXPECT_EQ(program.value("Tipo"), "Pagata") << "nothing begins so";
    for (const Qt::Key last : {Qt::Key_Tab, Qt::Key_Escape}) {
        program.click("Segni");
        later({Qt::Key_Up, last});
        program.key(Qt::Key_Tab);
        EXPECT_EQ(program.value("Tipo"), "Emessa") << "marked by an arrow, and left or given up";
    }
}

TEST(Typing, AMenuStoresWhatWasTypedOrNothing) {
    Program program(R"(
value list Stati
  In forno
  In consegna
  Pagato in parte
  Pagato
  12
  1
field Nome text
field Stato text
layout Scheda
  body 100
    field Nome 10 10 100 18
    field Stato 10 40 100 18 menu Stati
record
  Nome: Rossi
file Prova.TB3
)");
    const struct {
        const char *typed, *stored; // the value before, where nothing fits
    } cases[] = {
        {"\r", ""}, // only marks the first one
        {"in consegna", "In consegna"},
        {"incassato", "In consegna"},
        {"pagato", "Pagato"},
        {"in c", "In consegna"},
        {"pp", "Pagato"}, // on to the next one
        {"pp\ba", "Pagato in parte"},
        {"in c", "In consegna"},
        {"ppp\ba", "Pagato in parte"},
        {"in c", "In consegna"},
        {"pp\b\bin f", "In forno"},
        {"ix\bn f", "In forno"}, // one letter is taken back
        {"p\b", "In forno"},
        {"1", "1"},
        {"in forno alle sette, pagato", "1"},
        {"xin", "1"},
        {"pax\r\r", "1"},
        {"11", "1"},
        {"\x1bxin", "1"}, // the first letter opens it
        {"\x1bin c", "In consegna"},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.typed);
        std::string left = std::string(each.typed) + '\t';
        const auto next = [&] {
            const char key = left.front();
            left.erase(0, 1);
            return key;
        };
        QTimer typing;
        typing.callOnTimeout([&] {
            QWidget *menu = QApplication::activePopupWidget();
            if (menu && !left.empty()) QTest::keyClick(menu, next());
        });
        program.click("Nome");
        typing.start(5);
        program.key(Qt::Key_Tab);
        if (!left.empty()) program.type(QString(next()));
        EXPECT_EQ(program.inField(), "Nome");
        EXPECT_EQ(program.value("Stato"), each.stored);
    }

    // The key of a command takes it along, too, and what is typed on belongs to the next record.
    program.click("Nome");
    QTimer::singleShot(90, [] {
        QWidget *menu = QApplication::activePopupWidget();
        QTest::keyClicks(menu, "pagato");
        QTest::keyClick(menu, Qt::Key_N, Qt::ControlModifier);
    });
    program.key(Qt::Key_Tab);
    EXPECT_EQ(program.window().cursor().count(), 2);
    EXPECT_EQ(program.value("Stato"), "");
    program.type("Verdi");
    EXPECT_TRUE(ActiveEdit::leave());
    EXPECT_EQ(program.value("Nome"), "Verdi");
    program.window().goToRecord(1);
    EXPECT_EQ(program.value("Nome") + ", " + program.value("Stato"), "Rossi, Pagato");
}

TEST(Typing, AClickBesideAnOpenMenuIsMeantForWhatLiesThere) {
    Program program(Invoices);
    const struct {
        const char *pressed, *released;
        Qt::Key key;
        bool isTaken;
    } cases[] = {{"Note", "Note", Qt::Key_Shift, false},
                 {"Tipo", "Tipo", Qt::Key_P, false},
                 {"Note", "Tipo", Qt::Key_X, false},
                 {"Note", "Note", Qt::Key_Down, false},
                 {"Note", "Note", Qt::Key_P, true}};
    for (const auto &[pressed, released, key, isTaken] : cases) {
        const std::string before = program.value("Tipo");
        SCOPED_TRACE(std::string(pressed) + ' ' + released);
        program.click("Segni");
        QTimer::singleShot(90, [&] {
            QWidget *canvas = program.window().window().widget(), *menu = QApplication::activePopupWidget();
            const auto send = [&](QEvent::Type type, const char *field) {
                const Rect16 box = program.window().placeOf({program.object(field), 1, 1});
                const QPoint at =
                    canvas->mapToGlobal(QPoint(box.left, box.top + 5)); // the menu begins right of it
                QMouseEvent mouse(type, menu->mapFromGlobal(at), at, Qt::LeftButton, Qt::LeftButton, {});
                QApplication::sendEvent(menu, &mouse);
            };
            QTest::keyClick(menu, key);
            send(QEvent::MouseButtonPress, pressed);
            send(QEvent::MouseButtonRelease, released);
        });
        program.key(Qt::Key_Tab);
        EXPECT_FALSE(QApplication::activePopupWidget());
        EXPECT_EQ(program.inField(), pressed);
        EXPECT_EQ(program.value("Tipo"), isTaken ? "Pagata" : before);
    }
}

TEST(Typing, TheListBelowAFieldFollowsWhatIsTyped) {
    Program program(Invoices);
    program.click("Righe::Articolo");
    EXPECT_TRUE(program.shell().frame().findChild<QWidget *>("values"));
    program.type("pia\n");
    EXPECT_EQ(program.value("Righe::Articolo"), "Piatto");
    EXPECT_EQ(program.inField(), "Righe::Quantità") << "the return key chooses and goes on";
    EXPECT_FALSE(program.shell().frame().findChild<QWidget *>("values"));
    program.click("Righe::Articolo");
    program.type("vas");
    program.key(Qt::Key_Enter);
    EXPECT_EQ(program.edited(), "Vaso") << "the other one stays";
    program.type("!\t");
    EXPECT_EQ(program.value("Righe::Articolo"), "Vaso!") << "what no row has can be typed too";
}

TEST(Typing, TheListBelowAFieldFollowsWhatIsDeleted) {
    Program program(R"(
value list Codici
  LA-01
  LA-02
  LA-03
  LA-04
field Nota text
field Codice text
layout Scheda
  body 200
    field Nota 10 10 200 18
    field Codice 10 40 200 18 popup Codici
record
)");
    const struct {
        const char *before;
        bool anew; // the list is opened again behind what is there
        const char *typed;
        int back, deleted; // from there
        const char *then, *after;
    } cases[] = {{"", false, "LA-04", 0, 1, "3", "LA-03"},
                 {"", false, "LA-04", 0, 5, "", ""},
                 {"LA-04", false, "", 0, 1, "", ""},
                 {"LA-04", true, "", 0, 5, "la-02", "LA-02"},
                 {"LA-04", true, "", 0, 1, "3", "LA-03"},
                 {"Altro", false, "Altri", 0, 1, "a", "Altra"},
                 {"", false, "la-13", 1, 1, "0", "LA-03"},
                 {"Altro", false, "lb-02", 3, 1, "a", "LA-02"},
                 {"Con ", true, "la-13", 1, 1, "0", "Con LA-03"}};
    for (const auto &[before, anew, typed, back, deleted, then, after] : cases) {
        SCOPED_TRACE(std::string(before) + ' ' + typed + ' ' + then);
        RecordCursor record = program.window().cursor();
        ASSERT_FALSE(setValue(record, program.field("Codice"), {TextType, {before, {}, {}}}));
        program.click("Nota");
        program.type("\t");
        if (anew) program.key(Qt::Key_End);
        if (anew) program.key(Qt::Key_Escape);
        program.type(typed);
        for (int i = 0; i < back; ++i)
            program.key(Qt::Key_Left);
        for (int i = 0; i < deleted; ++i)
            program.key(Qt::Key_Backspace);
        EXPECT_TRUE(program.shell().frame().findChild<QWidget *>("values"));
        program.type(then);
        program.key(Qt::Key_Return);
        EXPECT_EQ(program.inField(), "Nota");
        EXPECT_EQ(program.value("Codice"), after);
        program.key(Qt::Key_Enter);
    }
}

// People look for a customer by his name; the payment needs his number.
TEST(Typing, LettersInANumberFieldMeanTheRowThatTheyHaveFound) {
    Program program(R"(
field Codice number
field Nome text
field Cliente number
field Scritto text
field Righe text
field Nota text
value list Clienti from Codice with Nome
layout Scheda
  body 300
    field Cliente 10 10 200 18 popup Clienti
    field Scritto 10 40 200 18 popup Clienti
    field Righe 10 70 200 80 popup Clienti
    field Nota 10 250 200 18
table Codice | Nome
  40 | Serra Dario
  41 | Serra Luca
  7 | Galleria Blu
  2 | Pane 1 kg
  3 | Pane 2 kg
  8 | 3M Italia
)");
    const struct {
        const char *field, *typed;
        std::vector<Qt::Key> then;
        const char *after;
    } cases[] = {{"Cliente", "serra", {}, "40"},
                 {"Cliente", "3m", {}, "8"},
                 {"Cliente", "3m", {Qt::Key_Return}, "8"},
                 {"Cliente", "galleria b", {}, "7"},
                 {"Cliente", "serra", {Qt::Key_Down}, "41"},
                 {"Cliente", "serra", {Qt::Key_Escape}, "40"},
                 {"Cliente", "serra", {Qt::Key_Backspace, Qt::Key_X}, "serrx"},
                 {"Cliente", "4", {}, "4"},
                 {"Cliente", "pane 2", {}, "3"},
                 {"Scritto", "serra", {}, "serra"}};
    for (const auto &[field, typed, then, after] : cases)
        for (const bool byClick : {false, true}) {
            SCOPED_TRACE(std::string(field) + ' ' + typed + (byClick ? ", click" : ", Tab"));
            program.click(field);
            program.type(typed);
            for (const Qt::Key key : then)
                program.key(key);
            byClick ? program.click("Nota") : program.type("\t");
            EXPECT_EQ(program.value(field), after);
            program.key(Qt::Key_Enter);
        }

    program.click("Cliente"); // holds 4, which no row has
    program.type("40\t");
    program.click("Cliente");
    program.type("galleria");
    ActiveEdit::undo();
    ActiveEdit::undo();
    EXPECT_TRUE(ActiveEdit::leave());
    EXPECT_EQ(program.value("Cliente"), "7") << "taken back, and done again";

    for (const char *before : {"", "41"}) { // a second click has closed the list
        SCOPED_TRACE(before);
        program.click("Cliente");
        program.key(Qt::Key_Backspace);
        program.type(QString(before) + '\t');
        ASSERT_EQ(program.value("Cliente"), before);
        program.click("Cliente");
        program.click("Cliente");
        ActiveEdit::selectAll();
        program.type("ser");
        program.click("Cliente");
        program.key(Qt::Key_End);
        program.type("ra\t");
        EXPECT_EQ(program.value("Cliente"), "40");
        program.click("Scritto");
        program.click("Scritto");
        ActiveEdit::selectAll();
        program.type("gall\n");
        EXPECT_EQ(program.value("Scritto"), "7") << "Return takes the row in texts, too";
        program.click("Cliente");
        program.click("Cliente");
        ActiveEdit::selectAll();
        program.type("40\n");
        EXPECT_NE(program.inField(), "Cliente") << "what is typed next belongs to the next field";
        program.click("Righe");
        program.click("Righe");
        ActiveEdit::selectAll();
        program.type("gall\nblu\t");
        EXPECT_EQ(program.value("Righe"), "gall\nblu") << "where there is room for lines, Return begins one";
    }
}

// A code counts before a name that begins so. What a list shows follows the file, whoever changes it
// meanwhile.
TEST(Typing, MenusAndButtonsKnowNamesBesideTheirCodes) {
    Program program(R"(
field Codice text
field Nome text
field Nota text
field Menu text
field Tasti text
value list Clienti from Codice with Nome
layout Scheda
  body 300
    field Nota 10 10 200 18 size 18 popup Clienti
    field Menu 10 40 200 18 size 18 menu Clienti
    field Tasti 10 70 200 18 radios Clienti
table Codice | Nome
  A1 | Bianchi
  BO | Carla
  BO2 | Rosa
)");
    for (const auto &[typed, code] : {std::pair("b", "BO"), {"bi", "A1"}, {"bo2", "BO2"}, {"ca", "BO"}}) {
        program.click("Nota");
        ActiveEdit::keepListClosed();
        QTimer::singleShot(100, [typed = typed] {
            QTest::keyClicks(QApplication::activePopupWidget(), typed);
            QTest::keyClick(QApplication::activePopupWidget(), Qt::Key_Tab);
        });
        program.type("\t");
        EXPECT_EQ(program.value("Menu"), code) << typed;
        ASSERT_EQ(program.inField(), "Tasti");
        QTest::qWait(QApplication::doubleClickInterval());
        program.type(QString(typed) + ' ');
        EXPECT_EQ(program.value("Tasti"), code) << typed;
    }
    RecordCursor first = program.window().cursor();
    ASSERT_FALSE(setValue(first, program.field("Codice"), {TextType, {"Z", {}, {}}}));
    program.click("Tasti");
    EXPECT_EQ(program.value("Tasti"), "Z") << "as the button says by now";

    program.window().setZoom(200);
    int menuSize = 0;
    QTimer::singleShot(100, [&] {
        menuSize = QApplication::activePopupWidget()->font().pixelSize();
        QApplication::activePopupWidget()->close();
    });
    program.click("Menu");
    EXPECT_EQ(menuSize, 36);
    program.click("Nota");
    const QWidget *list = program.shell().frame().findChild<QWidget *>("values");
    ASSERT_TRUE(list);
    EXPECT_EQ(list->findChild<QTableView *>()->font().pixelSize(), 36);
    EXPECT_GE(list->findChild<QTableView *>()->rowHeight(0), 36);
}

TEST(Typing, ANumberOrDateStaysAsItWasTypedOverAList) {
    Program program(R"(
value list Diottrie
  -2,00
  -1,75
  -1,00
  007
  50,00
  5,0
  12,5
  300
  30 %
value list Giorni
  1/10/2024
field Lente number
field Giorno date
field Nota text
field Menu number
layout Scheda
  body 300
    field Lente 10 10 100 18 popup Diottrie
    field Giorno 10 40 100 18 popup Giorni
    field Nota 10 220 100 18
    field Menu 10 250 100 18 menu Diottrie
record
)");
    const struct {
        const char *field, *typed, *after;
        bool goes = false; // down the list
    } cases[] = {
        {"Lente", "-1", "-1"}, {"Lente", "-1,7", "-1,75", true},      {"Lente", "5", "5"},
        {"Lente", "30", "30"}, {"Giorno", "1/10/2025", "01/10/2025"}, {"Giorno", "1/1/2024", "01/01/2024"}};
    for (const bool finds : {false, true}) {
        if (finds) program.choose(Do::ModeMenu, Do::FindMode.item);
        for (const auto &[field, typed, after, goes] : cases) {
            EXPECT_TRUE(ActiveEdit::leave());
            program.click(field);
            program.type(typed);
            if (goes) program.key(Qt::Key_Down);
            if (!finds || ActiveEdit::isChoosing()) program.type("\n");
            EXPECT_TRUE(ActiveEdit::leave());
            EXPECT_EQ(program.value(field), finds && *field == 'G' ? typed : after) << typed << finds;
        }
    }
    program.choose(Do::ModeMenu, Do::BrowseMode.item);
    program.click("Nota");
    QTimer typing;
    typing.callOnTimeout([&] {
        QWidget *menu = QApplication::activePopupWidget();
        if (!menu) return;
        typing.stop();
        QTest::keyClicks(menu, "-1");
        QTest::keyClick(menu, Qt::Key_Tab);
    });
    typing.start(20);
    program.key(Qt::Key_Tab);
    EXPECT_EQ(program.value("Menu"), "-1,00");
}

TEST(Typing, ADoubleClickBesideANumberReplacesAllOfIt) {
    Program program(R"(
field Prezzo number
field Misura number
field Giorno date
field Nome text
field Sigla text
value list Sigle
  GR
  LB
layout Scheda
  body 200
    field Prezzo 10 10 200 18
    field Misura 10 40 200 18 right
    field Giorno 10 70 200 18
    field Nome 10 100 200 18
    field Sigla 10 130 200 18 popup Sigle
table Prezzo | Misura | Giorno | Nome | Sigla
  10 | -5 | 1/2/2024 | Anna | GR
)");
    const auto clickTwice = [&](const char *field, bool behind) {
        const Rect16 box = program.window().placeOf({program.object(field), 1, 1});
        const QPoint at(behind ? box.right - 3 : box.left + 3, box.top + 9);
        program.clickAt({int16_t(at.x()), int16_t(at.y())});
        QWidget *canvas = program.window().window().widget();
        QTimer::singleShot(1, canvas, [=] { QTest::mouseRelease(canvas, Qt::LeftButton, {}, at); });
        QTest::mouseDClick(canvas, Qt::LeftButton, {}, at);
        program.settle();
    };
    const struct {
        const char *field;
        bool behind;
        const char *typed, *after;
    } cases[] = {{"Prezzo", true, "20", "20"},
                 {"Misura", false, "20", "20"},
                 {"Giorno", true, "3/4/2025", "03/04/2025"},
                 {"Nome", true, " Maria", "Anna Maria"},
                 {"Sigla", true, "LB", "LB"}};
    for (const auto &[field, behind, typed, after] : cases) {
        clickTwice(field, behind);
        program.type(typed);
        EXPECT_TRUE(ActiveEdit::leave());
        EXPECT_EQ(program.value(field), after);
    }
}

// The character set of solutions lacks it.
TEST(Typing, AKeyForAHalfTypesItsThreeCharacters) {
    Program program(R"(
value list Unita
  1 kg
  1/2 kg
field Nome text
field Unita text
layout Scheda
  body 200
    field Nome 10 100 200 18
    field Unita 10 130 200 18 menu Unita
record
)");
    const auto half = [](QWidget *receiver) {
        QKeyEvent press(QEvent::KeyPress, Qt::Key_onehalf, {}, QString(QChar(0xBD)));
        QApplication::sendEvent(receiver, &press);
    };
    program.click("Nome");
    half(program.keys());
    program.type(" litro");
    EXPECT_EQ(program.edited(), "1/2 litro");
    for (const bool isOpen : {true, false}) {
        int seen = 0;
        QTimer typing;
        typing.callOnTimeout([&] {
            QWidget *menu = QApplication::activePopupWidget();
            if (!menu || ++seen < 3) return; // what was typed has come there
            typing.stop();
            if (isOpen) half(menu);
            QTest::keyClick(menu, isOpen ? Qt::Key_Tab : Qt::Key_Return);
        });
        program.click("Nome");
        if (!isOpen) {
            QTimer closing;
            closing.callOnTimeout([] {
                if (QWidget *menu = QApplication::activePopupWidget()) menu->close();
            });
            closing.start(20);
            program.key(Qt::Key_Tab);
        }
        typing.start(20);
        isOpen ? program.key(Qt::Key_Tab) : half(program.keys());
        EXPECT_EQ(program.value("Unita"), "1/2 kg") << isOpen;
        RecordCursor record = program.window().cursor();
        EXPECT_TRUE(ActiveEdit::leave());
        ASSERT_FALSE(setValue(record, program.field("Unita"), {TextType, {"", {}, {}}}));
    }
}

// It would take the next click, and change another record.
TEST(Typing, BehindAButtonTheListWaitsForALetterOrClickInItsField) {
    Program program(R"(
value list Codici
  40
  41
  7
field Cliente number
field Nota text
relationship Righe
  file Righe.TB3
  match Cliente = Cliente
  create related
layout Scheda
  body 300
    field Cliente 10 10 100 18 popup Codici
    button "Avanti" 300 10 80 18
      go to record next
    button "Aggiungi" 400 10 80 18
      perform Aggiungi
    button "Altro" 500 10 80 18
      perform Altro
    button "Nuovo" 300 40 80 18
      new record
    portal Righe 10 100 400 100 rows 5
      field Righe::Codice 1 1 100 18 popup Codici
      button "+" 200 1 40 18
        perform Segna
script Aggiungi
  go to row last
script Altro
  set Cliente = Cliente + 1
script Segna
  set Nota = Nota & "+"
table Cliente
  40
  41
file Righe.TB3
field Cliente number
field Codice number
table Cliente | Codice
  41 | 7
  41 | 40
file Prova.TB3
)");
    const auto isOpen = [&] { return program.shell().frame().findChild<QWidget *>("values") != nullptr; };
    const auto press = [&](Point16 button) {
        program.clickAt(button);
        scripts::runToEnd();
        program.settle();
        program.shell().frame().idleNow();
    };
    const Point16 next{340, 19}, add{440, 19};
    const auto turn = [&] {
        program.window().goToRecord(1);
        program.click("Cliente");
        ASSERT_TRUE(isOpen());
        press(next);
        ASSERT_EQ(program.window().cursor().number(), 2);
        EXPECT_EQ(program.inField(), "Cliente");
        EXPECT_FALSE(isOpen());
    };
    turn();
    program.click("Cliente");
    EXPECT_TRUE(isOpen());
    turn();
    program.key(Qt::Key_Right);
    program.type("0\t");
    EXPECT_EQ(program.value("Cliente"), "410") << "who goes into the text writes on";
    turn();
    program.type("41");
    EXPECT_TRUE(ActiveEdit::isChoosing());
    program.type("\n");
    EXPECT_EQ(program.value("Cliente"), "41");
    EXPECT_TRUE(ActiveEdit::leave());

    for (const char *typed : {"99", "40"}) {
        program.click("Cliente");
        program.type(typed);
        ActiveEdit::keepListClosed();
        program.type("\n");
        EXPECT_NE(program.inField(), "Cliente") << "what is typed next belongs to the next field";
        EXPECT_EQ(program.value("Cliente"), typed);
        EXPECT_TRUE(ActiveEdit::leave());
    }
    program.click("Cliente");
    ActiveEdit::keepListClosed();
    ActiveEdit::insert({TextType, {"7", {}, {}}});
    program.type("\n");
    EXPECT_EQ(program.value("Cliente"), "7") << "Return takes nothing unseen";
    program.click("Cliente");
    program.type("41\t");
    EXPECT_TRUE(ActiveEdit::leave());

    program.click("Cliente");
    press({540, 19});
    EXPECT_EQ(program.edited(), "42");
    program.type("4");
    EXPECT_EQ(program.edited(), "4") << "in place of what the button has put there";
    program.type("1\t");
    EXPECT_TRUE(ActiveEdit::leave());

    program.click("Righe::Codice");
    ASSERT_TRUE(isOpen());
    const Rect16 code = program.window().placeOf({program.object("Righe::Codice"), 1, 1});
    press({int16_t(code.left + 220), int16_t(code.top + 8)});
    EXPECT_EQ(program.value("Nota"), "+");
    program.click("Righe::Codice", 2);
    EXPECT_EQ(ActiveEdit::row(), 2);
    EXPECT_EQ(program.value("Righe::Codice"), "7");
    press(add);
    EXPECT_EQ(ActiveEdit::row(), 3);
    EXPECT_FALSE(isOpen()) << "a script has gone to the empty row";
    program.type("7");
    EXPECT_TRUE(ActiveEdit::isChoosing());
    press({340, 49});
    EXPECT_EQ(program.inField(), "Cliente");
    EXPECT_FALSE(isOpen()) << "in a new record";
    program.type("7");
    EXPECT_TRUE(ActiveEdit::isChoosing());
}

// "4" and a "5" behind it must not become 54, nor may a stamp go when somebody types on.
TEST(Typing, GoesOnBehindATextThatAButtonHasSetAndReplacesANumberThatWasSelected) {
    Program program(R"(
field Litri number
field Nota text
field Parte text
field Ora time
value list Parti
  freni
layout Scheda
  body 300
    field Litri 10 10 100 18
    field Nota 10 40 200 60
    field Parte 10 110 200 18 popup Parti
    field Ora 10 140 200 18
script Raddoppia
  set Litri = Litri * 2
script Timbra
  set Nota = "28/12: " & Nota
script "Aggiunge al testo"
  set Nota = Nota & ","
  pause
  insert text "olio"
script Azzera
  set Litri = Litri * 2
  pause
  clear
script Segna
  insert text "!"
script Tasto
  insert text ":30"
record
)");
    const struct {
        const char *field, *typed;
        bool selected;
        Qt::Key script;
        const char *behind, *after;
    } cases[] = {{"Litri", "2", false, Qt::Key_1, "5", "45"},
                 {"Litri", "54", true, Qt::Key_1, "3", "3"},
                 {"Litri", "54", true, Qt::Key_4, "", ""},
                 {"Nota", "", true, Qt::Key_2, "freni", "28/12: freni"},
                 {"Nota", "freni", true, Qt::Key_2, ", olio", "28/12: freni, olio"},
                 {"Nota", "freni", true, Qt::Key_3, "", "freni,olio"},
                 {"Parte", "fr", false, Qt::Key_5, "", "fr!"},
                 {"Ora", "8", false, Qt::Key_6, "", "8:30"}};
    for (const auto &[field, typed, selected, script, behind, after] : cases) {
        program.click(field);
        program.key(Qt::Key_A, Qt::ControlModifier);
        program.key(Qt::Key_Delete);
        program.type(typed);
        if (selected) program.key(Qt::Key_A, Qt::ControlModifier);
        program.key(script, Qt::ControlModifier);
        scripts::runToEnd();
        program.settle();
        program.shell().frame().idleNow();
        scripts::resume();
        scripts::runToEnd();
        const Text set = program.edited();
        program.type(behind);
        EXPECT_EQ(program.edited(), after) << field;
        if (*behind) ActiveEdit::undo();
        EXPECT_EQ(program.edited(), set) << field << ": only what was typed since then is taken back";
        EXPECT_TRUE(ActiveEdit::leave());
    }
}

// A script has gone to the field, and the first key replaces the former value, as typing does.
TEST(Typing, KeypadsTypeAndOnlyValuesOfTheListReplaceEachOther) {
    Program program(R"(
field Codice text
field Giorno date
field Ora time
field Tavoli number
value list Codici
  Vaso
  Piatto
  \n
  1
layout Scheda
  body 420
    field Codice 10 10 200 18 popup Codici
    field Giorno 10 40 200 18
    field Ora 10 70 200 18
    field Tavoli 10 100 200 18 popup Codici
    button "1" 300 10 80 18
      insert text "1"
    button "2" 300 40 80 18
      insert text "2"
    button "/" 300 70 80 18
      insert text "/"
    button "Vaso" 300 100 80 18
      insert text "Vaso"
    button "Piatto" 300 130 80 18
      insert text "Piatto"
    button "Due punti" 300 160 80 18
      perform "Due punti"
    button "Mattina" 300 190 80 18
      perform Mattina
    button "Due" 300 220 80 18
      perform Due
    button "Tre" 300 250 80 18
      perform Tre
    button "Spazio" 300 280 80 18
      insert text " "
    button "Dieci" 300 310 80 18
      insert text "10"
    button "Venti" 300 340 80 18
      insert text "20"
    button "Zeri" 300 370 80 18
      insert text "00"
script "Due punti"
  insert text ":"
script "Due"
  insert text "2" in Giorno
script "Tre"
  insert text "3" in Codice
script Mattina
  go to field Ora
  insert text "08:30"
script Codice
  go to field Codice
script Giorno
  go to field Giorno
script Ora
  go to field Ora
script Tavoli
  go to field Tavoli
script Cerca
  find mode
  insert text "=" in Codice
  insert text "Vaso" in Codice
table Codice | Giorno | Ora | Tavoli
  Piatto | 3/4/2026 | 7:15 | 5
)");
    const struct {
        const char *field, *buttons, *text; // the buttons from the top
    } cases[] = {{"Codice", "12", "12"},           {"Codice", "21", "21"},       {"Codice", "45", "Piatto"},
                 {"Codice", "99", "33"},           {"Giorno", "83881", "2/221"}, {"Codice", "1234", "Vaso"},
                 {"Codice", "133", "1//"},         {"Giorno", "12321", "12/21"}, {"Ora", "12621", "12:21"},
                 {"Ora", "17", "08:30"},           {"Tavoli", "121", "121"},     {"Codice", "1:2", "1 2"},
                 {"Codice", "4:5", "Vaso Piatto"}, {"Tavoli", ";<", "20"},       {"Tavoli", ";=", "1000"},
                 {"Tavoli", "1;<1", "201"},        {"Tavoli", "3<", "/20"},      {"Codice", ";<", "1020"}};
    for (const auto &[field, buttons, text] : cases) {
        SCOPED_TRACE(std::string(field) + ' ' + buttons);
        ASSERT_FALSE(scripts::startScript(program.document(), scriptByName(program.document(), field)));
        scripts::runToEnd();
        for (const char *button = buttons; *button; ++button) {
            program.clickAt({340, int16_t(30 * (*button - '0') - 11)});
            scripts::runToEnd();
        }
        EXPECT_EQ(program.edited(), text);
        ActiveEdit::revert();
    }
    ASSERT_FALSE(scripts::startScript(program.document(), scriptByName(program.document(), "Cerca")));
    scripts::runToEnd();
    EXPECT_EQ(program.edited(), "=Vaso") << "a criterion is put together";
}

// Nobody leaves the field first to pay what has just been typed there.
TEST(Typing, ButtonsCalculateWithWhatIsBeingTyped) {
    Program program(R"(
field Vasi number
  from 1 to 100
field Prezzo number
field Importo number = Vasi * Prezzo
field Totale number = Somma (Righe::Importo)
field Pagato number
relationship Righe
  file Righe.TB3
  match Prezzo = Fattura
  create related
script Salda
  set Pagato = Importo
script "Salda tutto"
  set Pagato = Totale
script "Salda la riga"
  set Righe::Pagato = Righe::Importo
script "Sopra venti"
  if Importo > 20
    set Pagato = 20
script "Ne aggiunge"
  go to field Vasi
  insert text "0"
  set Pagato = Importo
script Rinuncia
  if Vasi > 100
    undo
    set Pagato = Vasi
layout Scheda
  body 300
    field Vasi 10 10 100 18
    field Pagato 10 40 100 18
    button "Paga" 300 10 80 18
      perform Salda
    button "Venti" 400 10 80 18
      perform "Sopra venti"
    button "Zero" 500 10 80 18
      perform "Ne aggiunge"
    button "Tutto" 600 10 80 18
      perform "Salda tutto"
    button "Rinuncia" 700 10 80 18
      perform Rinuncia
    portal Righe 10 100 400 100 rows 5
      field Righe::Vasi 1 1 100 18
      button "Paga" 200 1 80 18
        perform "Salda la riga"
file Righe.TB3
field Fattura number
field Vasi number
field Importo number = Vasi * 2
field Pagato number
table Fattura | Vasi
  5 | 1
  5 | 1
  5 | 1
file Prova.TB3
table Vasi | Prezzo
  3 | 5
)");
    const struct {
        const char *field;
        int row;
        const char *typed;
        Point16 button;
        const char *paid, *paidRow, *behind, *after;
    } cases[] = {{"Vasi", 1, "7", {340, 19}, "35", "", "1", "71"},
                 {"Vasi", 1, "8", {440, 19}, "20", "", "", "8"},
                 {"Vasi", 1, "9", {540, 19}, "450", "", "", "90"},
                 {"Vasi", 1, "500", {740, 19}, "90", "", "", "90"},
                 {"Righe::Vasi", 3, "4", {640, 19}, "12", "", "2", "42"},
                 {"Righe::Vasi", 3, "12-", {640, 19}, "-20", "", "5", "-125"},
                 {"Righe::Vasi", 3, "5", {250, 150}, "-20", "10", "1", "51"},
                 {"Righe::Vasi", 4, "6", {250, 170}, "-20", "12", "", "6"}};
    for (const auto &[field, row, typed, button, paid, paidRow, behind, after] : cases) {
        SCOPED_TRACE(std::string(field) + " " + typed);
        program.click(field, row);
        program.key(Qt::Key_A, Qt::ControlModifier);
        program.type(typed);
        program.clickAt(button);
        scripts::runToEnd();
        program.settle();
        EXPECT_EQ(program.value("Pagato"), paid);
        if (*paidRow) {
            EXPECT_EQ(program.value("Righe::Pagato", row), paidRow);
        }
        program.type(behind);
        EXPECT_EQ(program.edited(), after);
        EXPECT_TRUE(ActiveEdit::leave());
    }
}

// Scripts that fill in fields one by one, take back what was typed, or count, meet a value that may not be
// stored yet.
TEST(Typing, ScriptsStoreWhatIsBeingTypedOnlyForWhatFollowsFromIt) {
    const struct {
        const char *field, *typed, *script, *edited, *result, *value;
    } cases[] = {
        {"Vasi", "7", "Periodo", "no text", "Al", "5"},      {"Vasi", "50", "Troppo", "3", "Vasi", "3"},
        {"Scadenza", "1/5/26", "Tardi", "", "Scadenza", ""}, {"Vasi", "500", "Conta", "500", "Giri", "16"},
        {"Codice", "B", "Sconta", "B", "Prezzo", "5"},       {"Codice", "B", "Prende", "B", "Giri", "20"},
        {"Vasi", "7", "Costa", "7", "Giri", "70"},           {"Codice", "B", "Costa", "B", "Giri", "60"},
        {"Parti::Vasi", "6", "Somma", "6", "Giri", "30"}};
    for (const auto &[field, typed, script, edited, result, value] : cases) {
        SCOPED_TRACE(script);
        Program program(R"(
field Codice text
field Prezzo number
  lookup Articoli::Prezzo
field Vasi number
  from 1 to 100
field Importo number = Vasi * 5
field Scadenza date
field Mese number = Mese (Scadenza)
field Stato text
field Dal number
field Al number
  check = Al > Dal
field Giri global number
relationship Articoli
  file Articoli.TB3
  match Codice = Codice
script Periodo
  insert text "5" in Al all
  if Stato = ""
    set Dal = 1
  go to field
script Troppo
  if Importo > 100
    undo
script Tardi
  if Mese > 3
    undo
script Conta
  capture errors on
  set Giri = 0
  loop
    set Giri = Giri + 1
    exit loop if Giri > Importo
field Costo number = Vasi * Articoli::Prezzo
script Prende
  set Giri = Articoli::Prezzo
script Costa
  set Giri = Costo
script Sconta
  set Prezzo = 5
field Parte number
relationship Parti
  match Dal = Parte
field Totale number = Somma (Parti::Importo)
script Somma
  set Giri = Totale
layout Scheda
  body 300
    field Codice 10 10 100 18
    field Vasi 10 40 100 18
    field Al 10 70 100 18
    field Scadenza 10 100 100 18
    portal Parti 10 130 200 40 rows 2
      field Parti::Vasi 1 1 100 18
file Articoli.TB3
field Codice text
field Prezzo number
table Codice | Prezzo
  A | 10
  B | 20
file Prova.TB3
table Codice | Vasi | Dal | Al | Parte
  A | 3 | 10 | 20 |
  A | 1 |    |    | 10
)");
        program.click(field);
        program.key(Qt::Key_A, Qt::ControlModifier);
        program.type(typed);
        QTimer asked;
        QObject::connect(&asked, &QTimer::timeout, [] {
            if (!dialogs::front()) return;
            ADD_FAILURE() << "a question";
            QTest::keyClick(dialogs::front(), Qt::Key_Return);
        });
        asked.start(20);
        const Bytes key = documents::scriptByName(program.document(), script);
        ASSERT_FALSE(scripts::startScript(program.document(), key));
        scripts::runToEnd();
        EXPECT_EQ(program.edited(), edited);
        asked.stop();
        if (program.edited() == "500") ActiveEdit::revert();
        EXPECT_TRUE(ActiveEdit::leave());
        EXPECT_EQ(program.value(result), value);
    }
}

// It would be stored unseen, and the value equal to no other.
TEST(Typing, LowBoxesStoreNoLineBreakAtTheEnd) {
    Program program(R"(
value list Stati
  Iscritto
  Ritirato
field Nome text
field Stato text
field Nota text
layout Scheda
  body 300
    field Nome 10 10 200 36
    field Stato 10 50 200 60 popup Stati
    field Nota 10 120 200 60
script Metti
  insert result Nome all = "Bea¶"
record
)");
    const struct {
        const char *field, *typed, *after;
    } cases[] = {{"Nome", "Anna\nBea\n", "Anna\nBea"},
                 {"Nome", "Anna\n", "Anna"},
                 {"Stato", "Sospeso\n", "Sospeso\n"},
                 {"Nota", "Anna\n", "Anna\n"}};
    for (const auto &[field, typed, after] : cases) {
        program.click(field);
        program.key(Qt::Key_A, Qt::ControlModifier);
        program.key(Qt::Key_Escape);
        program.type(typed);
        program.key(Qt::Key_Enter);
        EXPECT_EQ(program.value(field), after) << field;
    }
    program.click("Nota");
    program.key(Qt::Key_Tab, Qt::ShiftModifier);
    program.key(Qt::Key_Tab, Qt::ShiftModifier);
    program.type("\n");
    program.key(Qt::Key_Enter);
    EXPECT_EQ(program.value("Nome"), "Anna") << "marked by Tab, it is not replaced";
    program.key(Qt::Key_1, Qt::ControlModifier);
    program.key(Qt::Key_Enter);
    EXPECT_EQ(program.value("Nome"), "Bea\n") << "a script knows what it inserts";
}

TEST(Typing, AListThatWasOnlyOpenedChangesNothing) {
    Program program(R"(
value list Luoghi
  120
  Roma capitale
  Milano
field Nota text
field Luogo text
layout Scheda
  body 200
    field Nota 10 10 200 18
    field Luogo 10 40 200 18 popup Luoghi
record
)");
    const struct {
        const char *before, *typed, *after;
    } cases[] = {{"12", "\n", "12"},         {"Roma", "\n", "Roma"},
                 {"milano", "\n", "milano"}, {"milano", "MIL\n", "Milano"},
                 {"Torino", "12\n", "120"},  {"", "\n", ""},
                 {"Torino", "Rom\t", "Rom"}};
    for (const auto &[before, typed, after] : cases) {
        RecordCursor record = program.window().cursor();
        ASSERT_FALSE(setValue(record, program.field("Luogo"), {TextType, {before, {}, {}}}));
        program.click("Nota");
        program.type("\t");
        ASSERT_TRUE(program.shell().frame().findChild<QWidget *>("values"));
        program.type(typed);
        EXPECT_EQ(program.value("Luogo"), after) << before << ' ' << typed;
        EXPECT_EQ(program.inField(), "Nota");
        program.key(Qt::Key_Enter);
    }
    // The row was found by what has been taken back, or replaced.
    program.click("Luogo");
    program.type("Mil");
    program.key(Qt::Key_Z, Qt::ControlModifier);
    program.type("\n");
    EXPECT_EQ(program.value("Luogo"), "Rom");
    program.type("Bari");
    for (const Qt::Key command : {Qt::Key_A, Qt::Key_C})
        program.key(command, Qt::ControlModifier);
    program.type("\tMil");
    for (const Qt::Key command : {Qt::Key_A, Qt::Key_V})
        program.key(command, Qt::ControlModifier);
    program.type("\n");
    EXPECT_EQ(program.value("Luogo"), "Bari");
}

TEST(Typing, AClickThatEntersNothingLeavesTheFieldInUse) {
    const struct {
        const char *what, *key, *clicked;
        int row;
        bool find;
    } cases[] = {{"a row that has only come with the key", "a", "Righe::Voce", 1, false},
                 {"below the last row", "a", "Righe::Voce", 4, false},
                 {"beside the portal, without a record", "z", "Altre::Voce", 1, false},
                 {"a summary, while finding", "a", "Somma", 1, true}};
    for (const auto &one : cases) {
        Program program(R"(
field Codice text
field Numero number
field Somma summary total Numero
relationship Righe
  file Righe.TB3
  match Codice = Codice
  create related
relationship Altre
  file Righe.TB3
  match Codice = Codice
layout Scheda
  body 400
    field Codice 10 10 200 18
    field Somma 10 40 200 18
    field Altre::Voce 10 70 200 18
    portal Righe 10 100 300 100 rows 5
      field Righe::Voce 1 1 200 18
record
file Righe.TB3
field Codice text
field Voce text
table Codice | Voce
  a | Vino
  a | Olio
file Prova.TB3
)");
        const documents::Answers told;
        if (one.find) program.choose(Do::ModeMenu, Do::FindMode.item);
        program.click("Codice");
        program.type(one.key);
        program.click(one.clicked, one.row);
        EXPECT_TRUE(ActiveEdit::isActive()) << one.what << ": the record stays in edit";
        EXPECT_EQ(program.inField(), "") << one.what;
        program.type("Pane");
        EXPECT_EQ(program.value("Codice"), one.key) << one.what;
    }
}

TEST(Typing, RecordsAreMadeCopiedAndDeleted) {
    Program program(Invoices);
    program.key(Qt::Key_N, Qt::ControlModifier);
    EXPECT_EQ(program.window().cursor().count(), 2);
    EXPECT_EQ(program.inField(), "Cliente");
    program.type("Neri");
    program.key(Qt::Key_D, Qt::ControlModifier);
    EXPECT_EQ(program.window().cursor().count(), 3);
    EXPECT_EQ(program.value("Cliente"), "Neri");
    program.key(Qt::Key_E, Qt::ControlModifier | Qt::ShiftModifier);
    EXPECT_EQ(program.window().cursor().count(), 2);

    program.key(Qt::Key_N, Qt::ControlModifier);
    EXPECT_EQ(program.value("Cliente"), "");
    program.key(Qt::Key_E, Qt::ControlModifier | Qt::ShiftModifier); // new, and refused if it were kept
    EXPECT_EQ(program.window().cursor().count(), 2);

    program.window().goToRecord(1);
    program.click("Cliente");
    program.type("xyz\t");
    {
        User user({[] { dialogs::click(1); }});
        program.choose(4, 14);
    }
    EXPECT_EQ(program.value("Cliente"), "Rossi");
    EXPECT_EQ(program.inField(), "Data");
}

TEST(Typing, TextIsCutCopiedPastedAndUndone) {
    Program program(Invoices);
    program.key(Qt::Key_Tab);
    program.key(Qt::Key_X, Qt::ControlModifier);
    EXPECT_EQ(program.edited(), "");
    program.key(Qt::Key_V, Qt::ControlModifier);
    program.key(Qt::Key_V, Qt::ControlModifier);
    EXPECT_EQ(program.edited(), "RossiRossi");
    program.key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(program.edited(), "Rossi");
    program.key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(program.edited(), "RossiRossi") << "and once more does it again";
    program.type("abc");
    program.key(Qt::Key_Backspace);
    program.type("d");
    program.key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(program.edited(), "RossiRossi") << "typing is one step";
    program.type("\t");
    EXPECT_EQ(program.value("Cliente"), "RossiRossi");

    program.click("Voci");
    program.type("vaso\tpiatto");
    program.click("Note");
    program.type("uno\rdue");
    program.key(Qt::Key_Enter);
    program.key(Qt::Key_C, Qt::ControlModifier); // the record
    program.click("Note");
    program.key(Qt::Key_V, Qt::ControlModifier);
    program.key(Qt::Key_Enter);
    EXPECT_NE(program.value("Note").find("\tuno\ndue"), std::string::npos) << program.value("Note");
    EXPECT_NE(program.value("Note").find("vaso piatto"), std::string::npos) << program.value("Note");
}

TEST(Typing, FormatsStayWithTheirText) {
    Program program(Invoices);
    program.click("Note");
    program.type("uno due");
    ActiveEdit::text()->QTESetSelect(0, 3);
    program.choose(14, 2); // bold
    program.choose(13, 7); // 18 points
    program.window().setZoom(200);
    program.click("Note");
    program.key(Qt::Key_Enter);

    const Answer<FieldValue> value = getValue(program.window().cursor(), program.field("Note"));
    ASSERT_TRUE(value);
    ASSERT_EQ(value->text.styles.size(), 2u);
    EXPECT_EQ(value->text.styles[0].style.text.face, Face::Bold);
    EXPECT_EQ(value->text.styles[0].style.text.size, 18) << "points, whatever the zoom";
    EXPECT_EQ(value->text.styles[1].start, 3);

    program.window().setZoom(75);
    program.click("Note");
    ActiveEdit::text()->QTESetSelect(0, 3);
    program.choose(3, 4);
    ActiveEdit::text()->QTESetSelect(EndOfText, EndOfText);
    program.choose(3, 5);
    program.key(Qt::Key_Enter);
    const Answer<FieldValue> longer = getValue(program.window().cursor(), program.field("Note"));
    ASSERT_EQ(longer->text.styles.size(), 3u);
    EXPECT_EQ(longer->text.styles[2].style.text.size, 18) << "copied at another zoom";

    program.click("Sconto");
    CommandCall call = frontCall();
    EXPECT_FALSE(isEnabled({14, 2}, call)) << "numbers have no styles of their own";
}

// Each word keeps what was chosen for it alone.
TEST(Typing, PastedTextsTakeTheLookOfTheirNewField) {
    Program program(R"(
field Titolo text
field Nota text
layout Scheda
  body 200
    field Titolo 10 10 300 40 size 24 bold colour #2040C0
    field Nota 10 60 300 100 size 12 centre
table Titolo | Nota
  La mia casa | uno due
)");
    program.click("Titolo");
    ActiveEdit::text()->QTESetSelect(3, 6);
    ActiveEdit::setStyle(StyleFace, {{.face = Face::Italic}, {}});
    ActiveEdit::text()->QTESetSelect(7, 11);
    ActiveEdit::setStyle(StyleSize, {{.size = 36}, {}});
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.key(Qt::Key_C, Qt::ControlModifier);
    program.click("Nota");
    ActiveEdit::text()->QTESetSelect(0, EndOfText);
    ActiveEdit::setStyle(StyleFace, {{.face = Face::Underline}, {}});
    program.key(Qt::Key_V, Qt::ControlModifier);
    const StyledText pasted = ActiveEdit::text()->QTECopyData();
    ASSERT_EQ(pasted.text, "La mia casa");
    ASSERT_EQ(pasted.styles.size(), 4u);
    const int faces[] = {Face::Plain, Face::Italic, Face::Plain, Face::Plain}, sizes[] = {12, 12, 12, 36};
    for (size_t i = 0; i < 4; ++i) {
        const CharStyle &style = pasted.styles[i].style;
        EXPECT_EQ(style.text.face, faces[i]) << i;
        EXPECT_EQ(style.text.size, sizes[i]) << i;
        EXPECT_EQ(style.colour, toRgb(Black)) << i;
    }
    EXPECT_EQ(pasted.paras[0].style.alignment, JustCentre);
}

// A font that the file has not had yet is entered; that of the layout's field belongs to no text.
TEST(Typing, FontsStayAsTheyWereChosen) {
    Program program(R"(
field Numero number
field Nota text
relationship Righe
  file Righe.TB3
  match Numero = Fattura
  create related
layout Scheda
  body 300
    field Nota 10 10 300 40
    portal Righe 10 60 400 100 rows 3
      field Righe::Articolo 6 1 100 17 font "DejaVu Serif"
table Numero
  1
file Righe.TB3
field Fattura number
field Articolo text
file Prova.TB3
)");
    const int16_t chosen = fontNumber("DejaVu Sans Mono");
    const auto fontsIn = [&](const char *field) {
        const CatalogKey key = program.field(field);
        const Answer<FieldValue> value = getValue(program.window().cursor(), key);
        std::vector<int16_t> fonts;
        for (const StyleRun &run : value->text.styles)
            fonts.push_back(value->home->localFont(run.style.text.font));
        return fonts;
    };
    for (const char *field : {"Nota", "Righe::Articolo"}) {
        program.click(field);
        program.type("uno due");
        EXPECT_TRUE(ActiveEdit::leave());
        EXPECT_TRUE(fontsIn(field).empty()) << field;
        program.click(field);
        ActiveEdit::text()->QTESetSelect(4, 7);
        ActiveEdit::setStyle(StyleFont, {{.font = chosen}, {}});
        EXPECT_TRUE(ActiveEdit::leave());
        ASSERT_EQ(fontsIn(field).size(), 2u) << field;
        EXPECT_EQ(fontsIn(field)[1], chosen) << field;
    }
}

TEST(Typing, AStyleLeavesTheCaretAtItsEndOfTheSelection) {
    Program program(Invoices);
    program.click("Note");
    program.type("uno due");
    for (int i = 0; i < 3; ++i)
        program.key(Qt::Key_Left, Qt::ShiftModifier);
    program.choose(14, 2); // bold
    program.key(Qt::Key_Right, Qt::ShiftModifier);
    EXPECT_EQ(ActiveEdit::text()->QTEGetSelRange(), std::pair(5, 7));
}

TEST(Typing, LinesBetweenTheValuesOfAListAreNoValues) {
    Program program(R"(
value list Luoghi
  Terra
  -
  Mare
field Luogo text
field Nota text
layout Scheda
  body 200
    field Luogo 10 10 200 18 popup Luoghi
    field Nota 10 60 200 18
record
  Nota: a
)");
    program.click("Luogo");
    program.key(Qt::Key_Down);
    program.key(Qt::Key_Down);
    program.key(Qt::Key_Return);
    EXPECT_EQ(program.value("Luogo"), "Mare");
    program.click("Luogo");
    program.key(Qt::Key_Up);
    program.key(Qt::Key_Return);
    EXPECT_EQ(program.value("Luogo"), "Terra");
}

// A long step or a slow disk may hold the list back while people type on.
TEST(Typing, LettersTypedBeforeAListOpensStay) {
    Program program(R"(
value list Codici
  P01
  P02
field Nota text
field Codice text
layout Scheda
  body 200
    field Nota 10 10 200 18
    field Codice 10 60 200 18 popup Codici
record
  Codice: vecchio
)");
    program.click("Nota");
    ASSERT_TRUE(ActiveEdit::enterNext(program.window(), true));
    QTest::keyClicks(program.keys(), "P");
    program.settle();
    program.type("02\t");
    EXPECT_EQ(program.value("Codice"), "P02");
}

// A corrected price outlasts a key that was pressed by mistake, but not a script that enters the key anew.
TEST(Typing, TheSameTextLooksUpIntoEmptyFieldsOnly) {
    Program program(R"(
field Codice text
field Prezzo number
  lookup Listino::Valore
field Nome text
  lookup Listino::Descrizione
relationship Listino
  file Listino.TB3
  match Codice = Articolo
layout Scheda
  body 200
    field Codice 10 10 200 18
    field Prezzo 10 40 200 18
    field Nome 10 70 200 18
    button "Riprendi" 10 100 200 18
      insert text "w" all
script Testo
  insert text "w" in Codice all
script Risultato
  insert result Codice all = Codice
script Incolla
  copy in Codice all
  paste in Codice all
file Listino.TB3
field Articolo text
field Descrizione text
field Valore number
table Articolo | Descrizione | Valore
  v | Vaso | 10
  w | Piatto | 20
file Prova.TB3
record
  Codice: v
)");
    const struct {
        const char *what;
        bool undone;
        QString typed;
        const char *price, *name;
    } cases[] = {{"undone", true, "w", "12", ""},
                 {"taken back", false, "w\b", "12", "Vaso"},
                 {"another one", false, "\bw", "20", "Piatto"},
                 {"Testo", false, "", "20", "Piatto"},
                 {"Risultato", false, "", "20", "Piatto"},
                 {"Incolla", false, "", "20", "Piatto"},
                 {"a button", false, "", "20", "Piatto"},
                 {"touched again", false, "w\b", "12", "Piatto"}};
    for (const auto &[what, undone, typed, price, name] : cases) {
        SCOPED_TRACE(what);
        program.click("Prezzo");
        program.key(Qt::Key_A, Qt::ControlModifier);
        program.type("12\t");
        program.click("Nome");
        program.key(Qt::Key_A, Qt::ControlModifier);
        program.key(Qt::Key_Backspace);
        program.click("Codice");
        if (const Bytes script = scriptByName(program.document(), what); !script.empty()) {
            EXPECT_FALSE(scripts::startScript(program.document(), script));
            scripts::runToEnd();
        }
        if (Text(what) == "a button") {
            const int last = int(program.window().layout().objects.size()) - 1;
            EXPECT_FALSE(scripts::pressButton(program.window(), last));
        }
        program.key(Qt::Key_End);
        for (const QChar key : typed)
            key == '\b' ? program.key(Qt::Key_Backspace) : program.type(QString(key));
        if (undone) program.choose(Do::EditMenu, Do::Undo.item);
        program.type("\t");
        EXPECT_EQ(program.value("Prezzo"), price);
        EXPECT_EQ(program.value("Nome"), name);
    }
}

TEST(Typing, QuotesBecomeTypographicWhereTheFileWantsThem) {
    Program program("field Nome text\nrecord\n");
    for (const bool wanted : {false, true}) {
        program.key(Qt::Key_Enter); // out of the field
        {
            Action action;
            DocumentPrefs prefs;
            prefs.flags = wanted ? 0x0008 : 0;
            FileSlot slot = program.document().write();
            ASSERT_TRUE(DBPutRecord(slot, at::Preferences, prefs));
            ASSERT_FALSE(action.commit());
        }
        program.click("Nome");
        program.key(Qt::Key_A, Qt::ControlModifier);
        program.type("l'\"oro\"\t");
        EXPECT_EQ(program.value("Nome"), wanted ? "l’“oro”" : "l'\"oro\"");
    }
    program.choose(Do::ModeMenu, Do::FindMode.item);
    program.type("\"oro\"");
    EXPECT_EQ(program.edited(), "\"oro\"") << "a sign of the criterion";
}
