// Whatever is typed, clicked or set in a sorted portal reaches the record that was meant.
#include "runtime/records/sorting.h"
#include "runtime/scripts/scripts.h"
#include "runtime/shell/program_test.h"

#include <QDir>
#include <gtest/gtest.h>

namespace shell {
namespace {

const char *Invoices = R"(
field Numero number
  enter serial 1 by 1
field Cliente text
value list Si
  si
relationship Righe
  file Righe.TB3
  match Numero = Fattura
  create related
layout Scheda
  body 300
    field Numero 10 10 60 18
    field Cliente 100 10 100 18
    portal Righe 10 40 500 156 rows 6 may delete
      field Righe::Articolo 1 1 100 18
      field Righe::Prezzo 110 1 50 18
      field Righe::Quanti 170 1 50 18
      field Righe::Fattura 230 1 50 18
      field Righe::Ok 290 1 50 18 checks Si
      button "X" 350 1 40 18
        delete record without dialog
      button "+" 400 1 40 18
        perform Alza
script Alza
  set Righe::Prezzo = Righe::Prezzo + 10
script Aggiungi
  go to row last
  set Righe::Articolo = "Sale"
  set Righe::Prezzo = 0
  go to row next
  set Righe::Articolo = "Pepe"
script Rincara
  go to row first
  loop
    set Righe::Prezzo = Righe::Prezzo + 10
    go to row next or exit loop
script Sostituisci
  go to field Righe::Prezzo
  set Righe::Prezzo = 9
  replace Righe::Quanti = Prezzo + 3
  set Righe::Quanti = 7
script Riprendi
  go to record 2
  go to row last
  set Numero = 1
  insert text "Sale"
  insert text "7" in Righe::Quanti
script Passa
  go to row first
  set Numero = 2
  go to row first
  set Righe::Quanti = 7
script Nuova
  new record
  set Cliente = "Rossi"
file Righe.TB3
field Fattura number
field Articolo text
field Prezzo number
field Quanti number
field Ok text
table Fattura | Articolo | Prezzo
  1 | Mele | 1
  1 | Vino | 2
  1 | Olio | 3
  2 | Riso | 4
file Prova.TB3
table Cliente
  Bianchi
  Verdi
)";

class Clerk : public Program {
public:
    Clerk() : Program(Invoices) {
        Relationship through = relationships(document())[0];
        through.options |= Relationship::Sorted;
        through.sort =
            storedRelatedOrder({{{{}, field("Righe::Prezzo").field}, SortField::Up, {}, false, {}}});
        Action action;
        EXPECT_FALSE(writeRelationship(document(), through));
        action.note({Change::Items, document().id(), {}, {}});
        EXPECT_FALSE(action.commit());
        settle();
    }
    void overwrite(const char *name, int row, const QString &text) {
        click(name, row);
        ActiveEdit::selectAll();
        type(text);
    }
    Point16 inRow(int row, int left) { // from the row's first field
        const Rect16 first = window().placeOf({object("Righe::Articolo"), row, 1});
        return {int16_t(first.left + left * first.width() / 100), int16_t(first.top + first.height() / 2)};
    }
    void doubleClick(Point16 at) {
        clickAt(at);
        window().window().mouseDown({at, 0, 2});
        settle();
    }
    void pressDelete(int row) { clickAt(inRow(row, 370)); }
    void run(const char *script) {
        EXPECT_FALSE(scripts::startScript(document(), scriptByName(document(), script)));
        scripts::runToEnd();
        settle();
    }
    std::string shown() { // the articles, as they are drawn
        const CatalogKey article = field("Righe::Articolo");
        const auto source = recordSource(window().cursor());
        std::string all;
        for (int row = 1; row <= source->rows(article.relationship); ++row)
            all += source->row(article.relationship, row)->value(article)->text.text + ' ';
        return all;
    }
    std::string stored() { // all rows of all invoices, as they were made
        RecordCursor row(**relatedDocument(document(), relationships(document())[0].key), AllRecords);
        std::string all;
        for (bool more = row.goTo(1); more; more = row.step(1)) {
            for (const Bytes &key : fieldsInOrder(*row.document()))
                if (const Text text = getValue(row, {{}, key})->text.text; !text.empty()) all += text + ' ';
            all.back() = ',';
        }
        return all;
    }
};

const struct {
    const char *what;
    void (*work)(Clerk &);
    const char *shown, *afterwards; // the rows then, and once the portal is left
    const char *stored;
} Cases[] = {
    {"a new row that belongs above",
     [](Clerk &c) {
         c.overwrite("Righe::Articolo", 4, "Pane\t0\t7\t\t\tSale"), ActiveEdit::leave(Leave::Stay);
     },
     "Mele Vino Olio Pane Sale ", "Sale Pane Mele Vino Olio ",
     "1 Mele 1,1 Vino 2,1 Olio 3,2 Riso 4,1 Pane 0 7,1 Sale,"},
    {"on into the next row", [](Clerk &c) { c.overwrite("Righe::Prezzo", 1, "99\t\t\t\tRum\t8\t"); },
     "Mele Rum Olio ", "Olio Rum Mele ", "1 Mele 99,1 Rum 8,1 Olio 3,2 Riso 4,"},
    {"a double click",
     [](Clerk &c) {
         c.overwrite("Righe::Prezzo", 4, "0");
         c.doubleClick(c.inRow(2, 190));
         c.type("7");
     },
     "Mele Vino Olio  ", " Mele Vino Olio ", "1 Mele 1,1 Vino 2 7,1 Olio 3,2 Riso 4,1 0,"},
    {"a double click in a list beside a scrolled portal",
     [](Clerk &c) {
         c.window().goToRecord(2);
         c.overwrite("Righe::Articolo", 2,
                     "a\t5\t\t\t\tb\t6\t\t\t\tc\t7\t\t\t\td\t8\t\t\t\te\t9\t\t\t\tf\t10");
         c.window().showAsList(true);
         c.window().showRow(c.window().layout().objects[size_t(c.object("Righe::Quanti"))].portal, 7);
         Point16 at = c.inRow(2, 190); // the first one in sight, of the invoice above
         at.v = int16_t(at.v - toUnits(300, c.window().drawing().zoom));
         c.doubleClick(at);
         c.type("7");
     },
     "Mele Vino Olio ", "Mele Vino Olio ",
     "1 Mele 1 7,1 Vino 2,1 Olio 3,2 Riso 4,2 a 5,2 b 6,2 c 7,2 d 8,2 e 9,2 f 10,"},
    {"a double click on a button that changes the order, from outside the portal",
     [](Clerk &c) { c.doubleClick(c.inRow(1, 420)); }, "Vino Olio Mele ", "Vino Olio Mele ",
     "1 Mele 11,1 Vino 2,1 Olio 3,2 Riso 4,"},
    {"and from within", [](Clerk &c) { c.click("Righe::Articolo", 2), c.doubleClick(c.inRow(1, 420)); },
     "Mele Vino Olio ", "Vino Olio Mele ", "1 Mele 21,1 Vino 2,1 Olio 3,2 Riso 4,"},
    {"a double click on a value that the empty row gets with its first click",
     [](Clerk &c) { c.overwrite("Righe::Articolo", 4, "Pane"), c.doubleClick(c.inRow(4, 235)), c.type("2"); },
     "Mele Vino Olio Pane ", "Mele Vino Olio ", "1 Mele 1,1 Vino 2,1 Olio 3,2 Riso 4,2 Pane,"},
    {"and on its button",
     [](Clerk &c) { c.overwrite("Righe::Articolo", 4, "Pane"), c.doubleClick(c.inRow(4, 420)); },
     "Mele Vino Olio Pane ", "Mele Vino Olio Pane ", "1 Mele 1,1 Vino 2,1 Olio 3,2 Riso 4,1 Pane 20,"},
    {"a check box", [](Clerk &c) { c.overwrite("Righe::Prezzo", 1, "99"), c.clickAt(c.inRow(2, 297)); },
     "Mele Vino Olio ", "Vino Olio Mele ", "1 Mele 99,1 Vino 2 si,1 Olio 3,2 Riso 4,"},
    {"a row that is given to another invoice", [](Clerk &c) { c.overwrite("Righe::Fattura", 1, "2\t\tRum"); },
     "Mele Rum Olio ", "Rum Olio ", "2 Mele 1,1 Rum 2,1 Olio 3,2 Riso 4,"},
    {"a row that begins as another invoice's",
     [](Clerk &c) { c.overwrite("Righe::Fattura", 4, "2"), c.overwrite("Righe::Articolo", 4, "Pane"); },
     "Mele Vino Olio Pane ", "Mele Vino Olio ", "1 Mele 1,1 Vino 2,1 Olio 3,2 Riso 4,2 Pane,"},
    {"deleting such a row", [](Clerk &c) { c.overwrite("Righe::Fattura", 1, "2\t"), c.pressDelete(1); },
     "Vino Olio ", "Vino Olio ", "1 Vino 2,1 Olio 3,2 Riso 4,"},
    {"a button of a row that another key takes away",
     [](Clerk &c) { c.overwrite("Numero", 1, "2"), c.pressDelete(1); }, "Riso ", "Riso ",
     "1 Mele 1,1 Vino 2,1 Olio 3,2 Riso 4,"},
    {"a button of a row that stays", [](Clerk &c) { c.overwrite("Cliente", 1, "Neri"), c.pressDelete(1); },
     "Vino Olio ", "Vino Olio ", "1 Vino 2,1 Olio 3,2 Riso 4,"},
    {"a drop on a row that another key takes away",
     [](Clerk &c) {
         c.overwrite("Numero", 1, "2");
         QMimeData data;
         data.setText("x");
         const Point16 at = c.inRow(1, 90);
         EXPECT_TRUE(c.drop(data, {at.h, at.v}));
     },
     "Riso ", "Riso ", "1 Mele 1,1 Vino 2,1 Olio 3,2 Riso 4,"},
    {"a script that adds rows", [](Clerk &c) { c.run("Aggiungi"); }, "Mele Vino Olio Sale Pepe ",
     "Pepe Sale Mele Vino Olio ", "1 Mele 1,1 Vino 2,1 Olio 3,2 Riso 4,1 Sale 0,1 Pepe,"},
    {"a loop that changes the order", [](Clerk &c) { c.run("Rincara"); }, "Mele Vino Olio ",
     "Mele Vino Olio ", "1 Mele 11,1 Vino 12,1 Olio 13,2 Riso 4,"},
    {"the empty row when a script sets another key", [](Clerk &c) { c.run("Riprendi"); },
     "Mele Vino Olio Sale ", "Sale Mele Vino Olio ", "1 Mele 1,1 Vino 2,1 Olio 3,2 Riso 4,1 Sale 7,"},
    {"the same row of another key", [](Clerk &c) { c.run("Passa"); }, "Riso ", "Riso ",
     "1 Mele 1,1 Vino 2,1 Olio 3,2 Riso 4 7,"},
    {"after replacing", [](Clerk &c) { c.run("Sostituisci"); }, "Vino Olio Mele ", "Vino Olio Mele ",
     "1 Mele 9 7,1 Vino 2 5,1 Olio 3 6,2 Riso 4 7,"},
};

TEST(PortalRows, KeepTheirPlacesUntilThePortalIsLeft) {
    for (const auto &each : Cases) {
        SCOPED_TRACE(each.what);
        Clerk clerk;
        each.work(clerk);
        EXPECT_EQ(clerk.shown(), each.shown);
        clerk.click("Cliente");
        EXPECT_EQ(clerk.shown(), each.afterwards);
        EXPECT_TRUE(ActiveEdit::leave());
        EXPECT_EQ(clerk.stored(), each.stored);
    }
}

TEST(PortalRows, StayWhileOneOfThemIsTheMaster) {
    Program program(R"(
field Nome text
field Famiglia text
relationship Parenti
  match Famiglia = Famiglia
layout Scheda
  body 300
    field Nome 10 10 100 18
    portal Parenti 10 40 300 100 rows 5
      field Parenti::Famiglia 1 1 100 18
      field Parenti::Nome 110 1 100 18
table Nome | Famiglia
  Anna | Rossi
  Bruno | Rossi
  Carla | Verdi
  Dino | Verdi
)");
    program.window().goToRecord(2);
    program.click("Parenti::Famiglia", 2);
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.type("Verdi\tBeppe\t");
    EXPECT_EQ(program.inField(), "Nome") << "it was the last row";
    ASSERT_TRUE(ActiveEdit::leave());
    EXPECT_EQ(program.value("Nome"), "Beppe");
    EXPECT_EQ(program.value("Parenti::Nome", 2), "Carla");
}

// Else the next invoice with its number would get its rows.
TEST(PortalRows, AreShownOnceNobodyElseHasTheirFile) {
    Program program(
        "field Ordine number\nrelationship Righe\n  file Righe.TB3\n  match Ordine = Ordine\n"
        "layout Scheda\n  body 200\n    field Ordine 10 10 90 18\n"
        "    portal Righe 10 40 300 100 rows 5\n      field Righe::Voce 1 1 200 18\n"
        "file Righe.TB3\nfield Ordine number\nfield Voce text\nrecord\n  Ordine: 1\n  Voce: Pane\n"
        "file Prova.TB3\nrecords 2\n  Ordine: {n}\n");
    const std::string rows = program.path("Righe.TB3");
    program.end();
    engine::Cursor elsewhere;
    ASSERT_EQ(engine::open(rows, false, elsewhere), engine::kOk);
    {
        dialogs::User user({[] { QTest::keyClick(dialogs::front(), Qt::Key_Return); }});
        program.start();
        program.idle(2);
        QTest::qWait(1100); // it is not looked for all the time
    }
    program.window().goToRecord(2);
    program.idle(2);
    EXPECT_FALSE(documentAt(rows));
    elsewhere = {};
    QTest::qWait(1100);
    program.window().goToRecord(1);
    program.idle(2);
    EXPECT_TRUE(documentAt(rows));
}

TEST(PortalRows, KeepTheirNewMasterAfterAKill) {
    void (*const cases[])(Clerk &) = {
        [](Clerk &c) { c.run("Nuova"); },
        [](Clerk &c) {
            c.choose(Do::NewRecord.menu, Do::NewRecord.item), c.overwrite("Righe::Articolo", 1, "Pane\t");
        },
        [](Clerk &c) { c.choose(Do::NewRecord.menu, Do::NewRecord.item), c.click("Righe::Articolo"); },
    };
    for (const auto &each : cases) {
        const QTemporaryDir killed; // the files as they are on the disk meanwhile
        Clerk clerk;
        each(clerk);
        ASSERT_TRUE(isNewRecord(clerk.window().cursor()));
        ASSERT_TRUE(DBFlushBuffers());
        for (const QFileInfo &file :
             QFileInfo(QString::fromStdString(clerk.path())).dir().entryInfoList({"*.TB3*"}))
            ASSERT_TRUE(QFile::copy(file.filePath(), killed.filePath(file.fileName())));
        clerk.shell().open({killed.filePath("Prova.TB3")});
        clerk.settle();
        ASSERT_EQ(clerk.document().path(), killed.filePath("Prova.TB3").toStdString());
        EXPECT_EQ(clerk.window().cursor().count(), 3) << "case " << &each - cases;
    }
}

} // namespace
} // namespace shell
