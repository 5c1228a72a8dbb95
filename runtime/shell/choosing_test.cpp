// Finding, sorting and replacing, as a person at the keyboard sees it.
#include "runtime/commands/fieldrows.h"
#include "runtime/records/finding.h"
#include "runtime/records/sorting.h"
#include "runtime/scripts/scripts.h"
#include "runtime/shell/program_test.h"

#include <QLineEdit>
#include <QRadioButton>

using namespace shell;
using dialogs::User;

namespace {

constexpr const char *Customers = R"(
field Nome text
field Codice text
field Importo number

layout Scheda
  body 200
    field Nome 10 10 200 18
    field Codice 10 40 200 18
    field Importo 10 70 200 18

table Nome | Importo
  Rossi | 10
  Bianchi | 30
  Rossini | 20
  Verdi | 30
)";

// The records shown, by their names.
std::string shown(Program &program) {
    std::string all;
    RecordCursor cursor(program.document(), shownList(program.document()));
    for (bool more = cursor.goTo(1); more; more = cursor.step(1)) {
        const Answer<FieldValue> name = getValue(cursor, program.field("Nome"));
        all += (all.empty() ? "" : " ") + (name ? name->text.text : Text("?"));
    }
    return all;
}

constexpr Command FindMode{4, 2}, New{4, 5}, Sort{4, 10}, Replace{4, 11}, All{5, 1}, Omitted{5, 2},
    Again{5, 3}, Omit{5, 6}, OmitSeveral{5, 7}, FromIndex{10, 1}, FromLast{10, 2};

void choose(Program &program, Command command) {
    program.choose(command.menu, command.item);
}

// Menus that open by themselves are counted and closed again.
struct OpenMenus {
    int opened = 0;
    QTimer timer;
    OpenMenus() {
        QObject::connect(&timer, &QTimer::timeout, [this] {
            QWidget *menu = QApplication::activePopupWidget();
            if (!menu) return;
            ++opened;
            menu->close();
        });
        timer.start(20);
    }
};

void press(Qt::Key key) { // in the dialog in front
    QTest::keyClick(QApplication::focusWidget() ? QApplication::focusWidget() : dialogs::front(), key);
}

// From the next time that it is opened.
void makeAmerican(Document &document) {
    Action action;
    IntlFormats american = SystemFormats();
    american.dateOrder = MonthDayYear;
    american.decimalSeparator = '.';
    american.thousandsSeparator = ',';
    FileSlot slot = document.write();
    ASSERT_TRUE(DBPutRecord(slot, at::Formats, american));
    ASSERT_FALSE(action.commit());
}

// Its formats become American, but people choose to see the computer's: 3/1 in the file is their 1 March.
void showAsTheComputer(Program &program) {
    makeAmerican(program.document());
    User user({[] { dialogs::click(1); }});
    program.restart();
}

} // namespace

TEST(Choosing, WhatIsInsertedMeansTheSameInTheFormatsOfTheComputer) {
    Program program(R"(
field Giorno date
field Misura number
value list Misure
  1.5
  2.5
layout Scheda
  body 200
    field Giorno 10 10 200 18
    field Misura 10 40 200 40 radios Misure
record
record
)");
    showAsTheComputer(program);
    program.click("Giorno");
    program.type("1/3/2020\t");
    EXPECT_EQ(program.value("Giorno"), "03/01/2020");
    choose(program, Do::NextRecord);
    program.click("Giorno");
    {
        User user({[] {
                       dialogs::item(3)->setFocus();
                       press(Qt::Key_End);
                   },
                   [] { dialogs::click(1); }});
        choose(program, FromIndex);
    }
    EXPECT_EQ(program.edited(), "01/03/2020");
    program.type("\t");
    EXPECT_EQ(program.value("Giorno"), "03/01/2020");
    program.type(" "); // the first choice
    program.click("Giorno");
    EXPECT_EQ(program.value("Misura"), "1.5");
    const LaidObject &radios = program.window().layout().objects[size_t(program.object("Misura"))];
    EXPECT_EQ(
        recordSource(program.window().cursor())->choices(radios.data.field.valueList, radios)->front().shown,
        "1,5");
    program.key(Qt::Key_A, Qt::ControlModifier);
    choose(program, Do::InsertDate);
    program.type("\t");
    EXPECT_EQ(program.value("Giorno"), QDate::currentDate().toString("MM/dd/yyyy").toStdString());
}

TEST(Choosing, FilesOpenedFromAnotherTakeItsChoiceOfFormats) {
    constexpr int OfComputer = 1, OfFile = 2;
    const std::string files = R"(
field Codice number
relationship Righe
  file Righe.TB3
  match Codice = Cliente
layout Scheda
  body 100
    field Codice 10 10 200 18
record
  Codice: 1
file Righe.TB3
field Cliente number
field Giorno date
file Prova.TB3
)";
    const struct {
        const char *opened, *by;
        int answer;
    } cases[] = {
        {"later", "", OfComputer},
        {"later", "", OfFile},
        {"for today's values",
         "field Oggi number = DataOdierna + NumeroCasuale\nfield Ultimo date\n  lookup Odierne::Giorno\n"
         "relationship Odierne\n  file Righe.TB3\n  match Oggi = Cliente\n",
         OfComputer},
        {"for the order", "open with script Ordina\nscript Ordina\n  sort by Righe::Giorno\n", OfComputer},
        {"by a script", "open with script Apri\nscript Apri\n  open Righe.TB3\n", OfComputer},
        {"by a script", "open with script Apri\nscript Apri\n  open Righe.TB3\n", OfFile},
    };
    for (const auto &[opened, by, answer] : cases) {
        Program program((files + by).c_str());
        const auto own = [&]() -> Document & { return *documentAt(program.path()); };
        const auto related = [&]() -> Document & {
            return **relatedDocument(own(), relationships(own())[0].key);
        };
        makeAmerican(related());
        makeAmerican(own());
        {
            Action action; // the last time was on another day
            FileSlot slot = own().write();
            ASSERT_TRUE(DBDelete(slot, at::Today));
            ASSERT_FALSE(action.commit());
        }
        User user({[answer = answer] { dialogs::click(answer); }});
        for (const char *choice : {"just made", "kept"}) {
            program.restart();
            EXPECT_EQ(related().formatsInUse().dateOrder == MonthDayYear, answer == OfFile)
                << "opened " << opened << ", with the choice " << choice;
        }
    }
}

TEST(Choosing, AFileThatAScriptBringsToTheFrontKeepsItsOwnChoiceOfFormats) {
    for (const std::string how : {"", " hidden"}) {
        Program program(
            ("field Nome text\nscript Apri\n  open Righe.TB3" + how + "\nfile Righe.TB3\nfield Giorno date\n")
                .c_str());
        const std::string other = QFileInfo(program.path().c_str()).dir().filePath("Righe.TB3").toStdString();
        Document &made = **openDocument(other);
        makeAmerican(made);
        ASSERT_FALSE(closeDocument(made));
        {
            User user({[] { dialogs::click(1); }}); // the computer's
            program.shell().open({QString::fromStdString(other)});
        }
        program.restart();
        ASSERT_FALSE(documentAt(other));
        program.key(Qt::Key_1, Qt::ControlModifier);
        ASSERT_TRUE(documentAt(other));
        EXPECT_EQ(documentAt(other)->formatsInUse().dateOrder == MonthDayYear, !how.empty()) << how;
    }
}

TEST(Choosing, FindingInTheFormatsOfTheComputer) {
    Program program(R"(
field Nome text
field Giorno date
layout Scheda
  body 200
    field Nome 10 10 200 18
    field Giorno 10 40 200 18
table Nome | Giorno
  prima | 3/1/2020
  dopo | 2/2/2020
)");
    showAsTheComputer(program);
    choose(program, FindMode);
    program.click("Giorno");
    program.type("<2/3/2020\t"); // 2 March
    program.click("Giorno");     // shown again, and left without a change
    program.key(Qt::Key_Enter);
    EXPECT_EQ(shown(program), "prima dopo");
}

TEST(Choosing, FindingShowsWhatWasAskedFor) {
    Program program(Customers);
    choose(program, FindMode);
    EXPECT_EQ(program.inField(), "Nome");
    program.type("ros");
    program.key(Qt::Key_Enter);
    EXPECT_EQ(program.window().mode(), windows::Browse);
    EXPECT_EQ(shown(program), "Rossi Rossini");
    program.window().goToRecord(2);
    choose(program, Omitted);
    EXPECT_EQ(shown(program), "Bianchi Verdi");
    EXPECT_EQ(program.window().cursor().number(), 1);
    choose(program, Omit);
    EXPECT_EQ(shown(program), "Verdi");

    choose(program, Again);
    EXPECT_EQ(program.edited(), "ros") << "the last requests are still there";
    program.type("=");
    {
        User user({[] { dialogs::click(1); }}); // goes on with the requests
        program.type("x");
        program.key(Qt::Key_Enter);
    }
    EXPECT_EQ(program.window().mode(), windows::Find);
    {
        User user({[] { dialogs::click(2); }});
        program.key(Qt::Key_Enter);
    }
    EXPECT_EQ(shown(program), "Rossi Bianchi Rossini Verdi");
    choose(program, All);
    choose(program, Omitted);
    EXPECT_EQ(shown(program), "");
}

TEST(Choosing, OmittingSeveralAsksForAPossibleNumber) {
    Program program(Customers);
    program.window().goToRecord(3);
    User user({[] {
                   QTest::keyClicks(dialogs::item(3), "9");
                   dialogs::click(1);
               },
               [] { dialogs::click(1); }, // only two are left
               [] { dialogs::click(1); }});
    choose(program, OmitSeveral);
    EXPECT_EQ(shown(program), "Rossi Bianchi");
}

TEST(Choosing, TheSortDialogKeepsItsOrder) {
    Program program(Customers);
    {
        User user({[] {
                       dialogs::item(6)->setFocus();
                       press(Qt::Key_End);
                   },
                   [] { dialogs::click(9); }, [] { dialogs::click(3); },
                   [] {
                       dialogs::item(6)->setFocus();
                       press(Qt::Key_Home);
                   },
                   [] { dialogs::click(8); }, [] { dialogs::click(3); }, [] { dialogs::click(1); }});
        choose(program, Sort);
    }
    EXPECT_EQ(shown(program), "Bianchi Verdi Rossini Rossi");
    EXPECT_EQ(sortOrder(program.document()).size(), 2u);
    {
        User user({[] { dialogs::click(4); }});
        choose(program, Sort);
    }
    EXPECT_EQ(shown(program), "Rossi Bianchi Rossini Verdi");
    EXPECT_EQ(sortOrder(program.document()).size(), 2u);
}

TEST(Choosing, AnOrderForLaterMayBeEmpty) {
    Program program(Customers);
    SortOrder order{{program.field("Nome"), SortField::Up, {}, false, {}}};
    User user({[] { dialogs::click(5); }, [] { dialogs::click(1); }});
    EXPECT_TRUE(askSortOrder(program.document(), order));
    EXPECT_TRUE(order.empty());
}

TEST(Choosing, ReplacesWithNumbersAndFormulas) {
    Program program(Customers);
    program.click("Codice");
    {
        User user({[] { dialogs::click(5); },
                   [] {
                       qobject_cast<QLineEdit *>(dialogs::item(7))->setText("A009");
                       dialogs::click(1);
                   }});
        choose(program, Replace);
    }
    EXPECT_EQ(program.inField(), "Codice");
    EXPECT_EQ(program.value("Codice"), "A009");
    program.window().goToRecord(4);
    EXPECT_EQ(program.value("Codice"), "A012");

    program.click("Codice");
    {
        User user({[] { dialogs::click(11); }, [] { QTest::keyClicks(dialogs::item(6), "Importo * 2"); },
                   [] { dialogs::click(1); }, [] { dialogs::click(1); }});
        choose(program, Replace);
    }
    EXPECT_EQ(program.value("Codice"), "60");
}

TEST(Choosing, InsertsFromTheIndexAndTheRecordBefore) {
    Program program(Customers);
    program.window().goToRecord(2);
    program.click("Nome");
    program.key(Qt::Key_A, Qt::ControlModifier);
    {
        User user({[] {
                       dialogs::item(3)->setFocus();
                       press(Qt::Key_End);
                   },
                   [] { dialogs::click(1); }});
        choose(program, FromIndex);
    }
    EXPECT_EQ(program.edited(), "Verdi");
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.key(Qt::Key_Delete);
    {
        User user({[] {
                       dialogs::item(3)->setFocus();
                       press(Qt::Key_Down);
                   },
                   [] { dialogs::click(1); }});
        choose(program, FromIndex);
    }
    EXPECT_EQ(program.edited(), "Bianchi") << "the first one comes first";
    program.window().goToRecord(3);
    program.click("Importo");
    program.key(Qt::Key_A, Qt::ControlModifier);
    choose(program, FromLast);
    program.key(Qt::Key_Enter);
    EXPECT_EQ(program.value("Importo"), "30");
}

TEST(Choosing, LettersFindNumbersOfTheIndexAsTheyAreWritten) {
    Program program("field Codice number\nlayout Scheda\n  body 100\n    field Codice 10 10 90 18\n"
                    "table Codice\n  3\n  20\n  100\n  1000\n");
    program.click("Codice");
    program.key(Qt::Key_A, Qt::ControlModifier);
    User user({[] { QTest::keyClicks(dialogs::item(3), "100"); }, [] { dialogs::click(1); }});
    choose(program, FromIndex);
    EXPECT_EQ(program.edited(), "100");
}

TEST(Choosing, ACancelledCommandLeavesWhatIsBeingTyped) {
    Program program(R"(
field Codice text
field Nome text
  lookup Altri::Nome
relationship Altri
  match Codice = Codice
layout Scheda
  body 100
    field Codice 10 10 90 18
table Codice | Nome
  ab | Anna
)");
    const auto cancel = [&](Command command, int button) {
        User user({[=] { dialogs::click(button); }});
        choose(program, command);
    };
    for (const Command command : {Do::DeleteAllRecords, Do::LookUpAgain, Replace}) {
        program.click("Codice");
        program.key(Qt::Key_End);
        program.type("c");
        cancel(command, 2);
        EXPECT_EQ(program.edited(), "abc");
        EXPECT_TRUE(isEnabled(Do::RevertRecord, frontCall()));
        choose(program, Do::Undo);
        EXPECT_EQ(program.edited(), "ab");
    }
    program.key(Qt::Key_Home);
    cancel(Replace, 2);
    program.type("x");
    EXPECT_EQ(program.edited(), "xab") << "where the caret was";
}

// Its rule is asked about when the record is left, behind the question.
TEST(Choosing, AValueThatIsTakenBackReplacesNoOthers) {
    Program program(R"(
field Sconto number
  check at commit = Sconto <= 10
layout Scheda
  body 100
    field Sconto 10 10 90 18
table Sconto
  5
  6
)");
    program.click("Sconto");
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.type("50");
    {
        constexpr int TakesBack = 3;
        User user({[] { dialogs::click(1); }, [] { dialogs::click(TakesBack); }});
        choose(program, Replace);
    }
    EXPECT_EQ(program.edited(), "5");
    program.window().goToRecord(2);
    EXPECT_EQ(program.value("Sconto"), "6");
}

// Zooming leaves the field and goes on with the record.
TEST(Choosing, BetweenFieldsThereIsNothingToFill) {
    Program program(Customers);
    program.click("Nome");
    program.window().setZoom(200);
    ASSERT_TRUE(ActiveEdit::isActive());
    ASSERT_EQ(program.inField(), "");
    for (const Command command : {Replace, FromLast})
        EXPECT_FALSE(isEnabled(command, frontCall()));
}

TEST(Choosing, CommandsLeadBackToAFieldWithoutOpeningItsMenu) {
    Program program(R"(
value list Sigle
  BO
  MI
field Nome text
field Sigla text
layout Scheda
  body 100
    field Nome 10 10 90 18
    field Sigla 110 10 90 18 menu Sigle
layout Sigle
  body 100
    field Sigla 10 10 90 18 menu Sigle
table Nome | Sigla
  Anna | BO
  Bruno | BO
)");
    OpenMenus menus;
    choose(program, FindMode);
    program.type("Zoe");
    choose(program, New);
    program.type("Ugo\t");
    QTest::qWait(100);
    ASSERT_EQ(program.inField(), "Sigla");
    ASSERT_EQ(menus.opened, 1);
    {
        User user({[] { dialogs::click(1); }}); // corrects the requests
        program.key(Qt::Key_Enter);
    }
    QTest::qWait(100);
    EXPECT_EQ(program.inField(), "Sigla");
    EXPECT_EQ(program.window().cursor().number(), 2) << "the request that was being typed";
    choose(program, {4, 1});

    program.click("Nome");
    program.type("\t");
    QTest::qWait(100);
    ASSERT_EQ(menus.opened, 2);
    {
        User user({[] { dialogs::click(1); }});
        choose(program, Replace);
    }
    QTest::qWait(100);
    EXPECT_EQ(program.inField(), "Sigla");
    choose(program, FindMode);
    QTest::qWait(100);
    EXPECT_EQ(program.inField(), "Sigla");
    choose(program, {4, 1});
    ASSERT_TRUE(program.window().goToLayout(layoutNames(program.document())[1].key));
    choose(program, FindMode);
    QTest::qWait(100);
    EXPECT_EQ(program.inField(), "Sigla") << "the first one";
    EXPECT_EQ(menus.opened, 2);
}

// A word looked for goes where the person was, a value chosen from a list stays there for the key that finds.
TEST(Choosing, RequestsKeepThePersonInTheField) {
    Program program(R"(
field Nome text
field Stato text
value list Stati
  Nuovo
  Pagato
relationship Uguali
  match Stato = Stato
layout Scheda
  body 300
    field Stato 10 10 200 18 popup Stati
    field Nome 10 40 200 18 popup Stati
    portal Uguali 10 70 300 100 rows 4
      field Uguali::Nome 1 1 100 18
table Nome | Stato
  Anna | Nuovo
  Bruno | Nuovo
  Carla | Pagato
)");
    program.click("Uguali::Nome", 2);
    choose(program, FindMode);
    EXPECT_EQ(program.inField(), "Uguali::Nome");
    program.click("Stato");
    program.type("pag\n");
    EXPECT_EQ(program.edited(), "Pagato");
    EXPECT_EQ(program.inField(), "Stato");
    program.type("\n");
    EXPECT_EQ(shown(program), "Carla");
}

TEST(Choosing, TheTenthRequestIsAskedAboutOnce) {
    Program program(Customers);
    choose(program, FindMode);
    for (int request = 2; request <= 10; ++request)
        choose(program, New);
    {
        User user({[] { dialogs::click(2); }});
        choose(program, New);
    }
    EXPECT_EQ(program.window().cursor().count(), 10);
    choose(program, New);
    EXPECT_EQ(program.window().cursor().count(), 11);
}

// "Pagato" is no "Non pagato"; who types it looks for the word.
TEST(Choosing, AChosenValueIsFoundAsItStands) {
    Program program(R"(
value list Stati
  Pagato
  Non pagato
field Stato text
layout Scheda
  body 100
    field Stato 10 10 200 40 radios Stati
layout Elenco list
  body 20
    field Stato 10 1 200 18
script Chiede
  find mode
  pause
  perform find
table Stato
  Pagato
  Non pagato
)");
    for (const Command begins : {FindMode, Command{Do::ScriptsMenu, 1}}) {
        program.choose(begins.menu, begins.item);
        scripts::runToEnd();
        program.click("Stato"); // the first button
        program.key(Qt::Key_Enter);
        scripts::runToEnd();
        EXPECT_EQ(program.window().cursor().count(), 1) << begins.menu;
    }
    program.window().goToLayout(layoutNames(program.document())[1].key);
    program.choose(FindMode.menu, FindMode.item);
    program.click("Stato");
    program.type("pagato");
    program.key(Qt::Key_Enter);
    EXPECT_EQ(program.window().cursor().count(), 2);
}

// In a pop-up list people type too: there the field must be checked against a list.
TEST(Choosing, APopupListOfACheckedFieldDoesTheSame) {
    for (const bool isChecked : {true, false}) {
        const std::string source = std::string(R"(
value list Stati
  Pagato
  Non pagato
field Stato text
)") + (isChecked ? "  in Stati\n" : "") +
                                   R"(
layout Scheda
  body 100
    field Stato 10 10 200 40 popup Stati
table Stato
  Pagato
  Non pagato
)";
        Program program(source.c_str());
        program.choose(FindMode.menu, FindMode.item);
        program.click("Stato");
        program.type("Pagato");
        program.key(Qt::Key_Escape);
        program.key(Qt::Key_Enter);
        EXPECT_EQ(program.window().cursor().count(), isChecked ? 1 : 2);
    }
}

TEST(Choosing, AFindThatIsGivenUpLeavesTheOrder) {
    Program program(Customers);
    ASSERT_FALSE(sortRecords(program.document(), {{program.field("Nome"), SortField::Up, {}, false, {}}}));
    choose(program, FindMode);
    program.type("zoe");
    {
        User user({[] { dialogs::click(2); }});
        program.key(Qt::Key_Enter);
    }
    EXPECT_EQ(shown(program), "Bianchi Rossi Rossini Verdi");
}

TEST(Choosing, RequestsTakeValuesFromTheRecordBeforeThem) {
    Program program(Customers);
    program.click("Nome");
    program.window().goToRecord(2);
    ASSERT_EQ(program.edited(), "Bianchi");
    choose(program, FindMode);
    choose(program, FromLast);
    EXPECT_EQ(program.edited(), "Bianchi");
}

TEST(Choosing, TurnedButtonsStandWhereTheyAreSeen) {
    const struct {
        int turned;
        bool first[2]; // whether the first value lies at the right, at the bottom
        Qt::Key next;
    } cases[] = {{0, {false, false}, Qt::Key_Down},
                 {90, {true, false}, Qt::Key_Left},
                 {180, {true, true}, Qt::Key_Up},
                 {270, {false, true}, Qt::Key_Right}};
    for (const auto &[turned, first, next] : cases)
        for (const char *style : {"radios", "checks"}) {
            const bool upright = turned % 180 == 0;
            const std::string size = upright ? "200 50" : "50 200",
                              turn = turned ? " turned " + std::to_string(turned) : "";
            Program program(("value list Stati\n  Uno\n  Due\n  Tre\nfield Stato text\nlayout Scheda\n  body "
                             "300\n    field Stato 20 20 " +
                             size + ' ' + style + " Stati" + turn + "\nrecord\n")
                                .c_str());
            const Rect16 box = program.window().placeOf({program.object("Stato"), 1, 1});
            const auto inside = [](int from, int to, bool end) { return int16_t(end ? to - 6 : from + 6); };
            program.clickAt({inside(box.left, box.right, first[0]), inside(box.top, box.bottom, first[1])});
            EXPECT_EQ(program.value("Stato"), "Uno") << style << turn;
            if (style[0] == 'c') continue;
            program.key(Qt::Key_Escape);
            program.key(next);
            program.key(next);
            program.key(Qt::Key_Space);
            EXPECT_EQ(program.value("Stato"), "Due") << style << turn;
        }
}

// Its maker wrote the dates and numbers of a list in another way than the file writes them.
TEST(Choosing, DatesAndNumbersOfAListAreTakenByTheirValues) {
    Program program(R"(
value list Giorni
  1/2/2024
  2/2/2024
value list Misure
  2.50
  3,5
field Giorno date
  in Giorni
  strict
field Misura number
  in Misure
  strict
layout Scheda
  body 200
    field Giorno 10 10 100 50 radios Giorni
    field Misura 10 70 100 50 checks Misure
record
)");
    const auto looks = [&](const char *field) {
        const Rect16 box = program.window().placeOf({program.object(field), 1, 1});
        return program.window().window().widget()->grab().toImage().copy(toQRect(box));
    };
    const QImage noDay = looks("Giorno"), noSize = looks("Misura");
    program.click("Giorno");
    EXPECT_EQ(program.value("Giorno"), "02/02/2024");
    program.click("Misura");
    program.key(Qt::Key_Up);
    program.key(Qt::Key_Space);
    EXPECT_EQ(program.value("Misura"), "3,5\n2.50");
    program.key(Qt::Key_Space);
    EXPECT_EQ(program.value("Misura"), "3,5") << "the one that was marked is taken back";
    program.key(Qt::Key_Enter);
    EXPECT_FALSE(ActiveEdit::isActive()) << "nothing is refused";
    EXPECT_NE(looks("Giorno"), noDay) << "the chosen one is marked";
    EXPECT_NE(looks("Misura"), noSize);
}

TEST(Choosing, ArrowsOpenTheListOfASelectedValue) {
    Program program(R"(
value list Clienti
  Bianchi
  Neri
  Verdi
field Cliente text
field Note text
layout Scheda
  body 200
    field Cliente 10 10 200 18 popup Clienti
    field Note 10 40 200 90 popup Clienti
table Cliente | Note
  Bianchi | Neri
  Bianchi\n | Neri
)");
    for (const char *field : {"Cliente", "Note"}) {
        program.window().goToRecord(1);
        program.click(field);
        program.window().goToRecord(2);
        program.key(Qt::Key_A, Qt::ControlModifier);
        for (int i = 0; i < 3; ++i)
            program.key(Qt::Key_Down);
        program.key(Qt::Key_Return);
        ActiveEdit::leave();
    }
    EXPECT_EQ(program.value("Cliente"), "Verdi");
    EXPECT_EQ(program.value("Note"), "Neri\n") << "several lines are gone through";
}

TEST(Choosing, TheListBelowAFieldOffersAllValues) {
    std::string source = "field Codice text\nvalue list Codici from Codice\nlayout Scheda\n  body 100\n    "
                         "field Codice 10 10 200 18 popup Codici\ntable Codice\n";
    for (int i = 1000; i < 3500; ++i)
        source += "  C" + std::to_string(i) + '\n';
    Program program(source.c_str());
    program.click("Codice");
    program.type("C3499");
    EXPECT_TRUE(ActiveEdit::isChoosing());
    const Bytes list = valueLists(program.document())[0].key;
    EXPECT_EQ(choicesOf(program.document(), list, 0, MostListed)->size(), 1024u) << "as a text";

    // What it keeps of a long list follows the records.
    const auto ends = [&](const char *typed) {
        program.window().goToRecord(1);
        program.click("Codice");
        program.key(Qt::Key_Escape);
        program.key(Qt::Key_A, Qt::ControlModifier);
        program.type(typed);
        program.window().goToRecord(2);
        const std::vector<Choice> all = *choicesOf(program.document(), list);
        return all.front().value + " " + all.back().value;
    };
    EXPECT_EQ(ends("C9"), "C1001 C9");
    EXPECT_EQ(ends("c9"), "C1001 c9");
    EXPECT_EQ(ends("C1000"), "C1000 C3499");
}
