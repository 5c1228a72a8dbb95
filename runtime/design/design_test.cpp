#include "platform/printers/queue_test.h"
#include "runtime/commands/fieldrows.h"
#include "runtime/design/designer_test.h"
#include "runtime/design/fieldoptions.h"
#include "runtime/design/layoutmode.h"
#include "runtime/design/objectdialogs.h"
#include "runtime/design/selectedobjects.h"
#include "runtime/documents/references.h"
#include "runtime/documents/rights.h"
#include "runtime/documents/scripts.h"
#include "runtime/layouts/newfields.h"
#include "runtime/pages/output.h"
#include "runtime/pages/setup.h"
#include "runtime/scripts/scripts.h"
#include "runtime/upkeep/definitions.h"
#include "runtime/upkeep/leading.h"
#include "runtime/upkeep/uses.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <filesystem>
#include <fstream>

namespace design {
namespace {

using dialogs::click;
using dialogs::item;
using dialogs::User;

void type(int number, const char *text) {
    item(number)->setFocus();
    QTest::keyClick(item(number), Qt::Key_A, Qt::ControlModifier);
    QTest::keyClicks(item(number), text);
}

TEST(Design, FieldsMadeByDialogsEqualThoseOfASource) {
    Designer designer("field Nome text\nrecord\n");
    {
        User user({[] { type(9, "Prezzo"), click(11); }, [] { click(1); },
                   [] { type(9, "Doppio"), click(15); }, [] { click(1); }, [] { type(6, "Prezzo * 2"); },
                   [] { click(1); }, [] { type(9, "Somma"), click(16); }, [] { click(1); },
                   [] { QTest::keyClick(item(11), Qt::Key_P); }, [] { click(1); }, [] { click(2); }});
        designer.choose(Do::DefineFields.menu, Do::DefineFields.item);
    }
    QTemporaryDir folder;
    const std::string wanted = folder.filePath("Prova.TB3").toStdString();
    ASSERT_EQ(maker::make("field Nome text\nfield Prezzo number\nfield Doppio number = Prezzo * 2\nfield "
                          "Somma summary total Prezzo\n",
                          wanted),
              "");
    Document *other = *openDocument(wanted);
    const auto fields = [](Document &document) {
        std::string all;
        for (const Bytes &field : fieldsInOrder(document)) {
            const FieldEntry entry = *readField(document, field);
            all += entry.name + ' ' + toStored(entry.definition) + ' ' +
                   formulas::formulaText(document, entry.formula.text) + ' ' +
                   char('0' + entry.summary.kind) + fieldName(document, entry.summary.field) + '\n';
        }
        return all;
    };
    EXPECT_EQ(fields(designer.document()), fields(*other));
    closeDocument(*other);
}

// Saves another type for the first field, and answers the question that comes. Refused, the old one is chosen
// again.
void changeType(Designer &designer, int radio, int answer) {
    std::vector<std::function<void()>> doings = {
        [] { item(7)->setFocus(), QTest::keyClick(QApplication::focusWidget(), Qt::Key_Home); },
        [radio] { click(radio); }, [] { click(5); }, [answer] { click(answer); }};
    if (answer != 1) doings.push_back([] { click(10); });
    doings.push_back([] { click(2); });
    User user(doings);
    designer.choose(Do::DefineFields.menu, Do::DefineFields.item);
}

TEST(Design, ValuesAreLostOnlyWhenThatIsAgreedTo) {
    Designer designer("field Nome text\nrecord\n  Nome: Rossi\n");
    const auto type = [&] {
        return int(
            readField(designer.document(), fieldKeyByName(designer.document(), "Nome"))->definition.dataType);
    };
    constexpr int Container = 14, No = 2, Yes = 1;
    changeType(designer, Container, No);
    EXPECT_EQ(type(), TextType);
    EXPECT_EQ(designer.value("Nome"), "Rossi");
    changeType(designer, Container, Yes);
    EXPECT_EQ(type(), ContainerType);
}

// After whatever was done to a field, the next name typed is another one's.
TEST(Design, ANewFieldRenamesNoOther) {
    Designer designer("field Nome text\nfield Via text\nfield Tel text\nlayout Scheda\n  body 100\n");
    const auto choose = [](Qt::Key which) {
        return [which] { item(7)->setFocus(), QTest::keyClick(QApplication::focusWidget(), which); };
    };
    const auto typed = [](const char *name) {
        return [name] { QTest::keyClicks(dialogs::front()->focusWidget(), name); };
    };
    const auto done = [] { QTest::keyClick(dialogs::front()->focusWidget(), Qt::Key_Return); };
    constexpr int Given = 1, GivenUp = 2, Options = 4;
    {
        User user({choose(Qt::Key_Home),
                   [] { click(Options); },
                   [] { click(Given); },
                   typed("Uno"),
                   done,
                   choose(Qt::Key_Home),
                   [] { click(Options); },
                   [] { click(GivenUp); },
                   typed("Due"),
                   done,
                   choose(Qt::Key_Home),
                   [] { type(9, "Cognome"); },
                   [] { click(5); },
                   typed("Tre"),
                   done,
                   choose(Qt::Key_Home),
                   [] { click(3); },
                   [] { click(1); }, // deleted
                   typed("Quattro"),
                   done,
                   choose(Qt::Key_Home),
                   choose(Qt::Key_Delete),
                   [] { click(1); }, // the next one is chosen, and the list has the keys
                   typed("u"),
                   [] { type(9, "Primo"); },
                   [] { click(5); },
                   [] { click(2); }});
        designer.choose(Do::DefineFields.menu, Do::DefineFields.item);
    }
    std::string names;
    for (const Bytes &field : fieldsInOrder(designer.document()))
        names += fieldName(designer.document(), {{}, field}) + ' ';
    EXPECT_EQ(names, "Tel Primo Due Tre Quattro ");
}

TEST(Design, ATypedNameOutlastsAnotherOrderAndIsAskedAboutBeforeACopy) {
    Designer designer("field Via text\nfield Nome text\nlayout Scheda\n  body 100\n");
    const auto first = [] {
        item(7)->setFocus(), QTest::keyClick(QApplication::focusWidget(), Qt::Key_Home);
    };
    const auto byName = [] { QTest::keyClick(item(29), Qt::Key_Down); };
    constexpr int Number = 11, Copy = 6, Save = 1, GivenUp = 3, Done = 2;
    {
        User user({first, [] { type(9, "Indirizzo"), click(Number); }, byName, [] { click(Copy); },
                   [] { click(GivenUp); }, [] { click(Copy); }, [] { click(Save); }, [] { click(Done); }});
        designer.choose(Do::DefineFields.menu, Do::DefineFields.item);
    }
    std::string fields;
    for (const Bytes &field : fieldsInOrder(designer.document())) {
        const FieldEntry entry = *readField(designer.document(), field);
        fields += entry.name + ' ' + char('0' + entry.definition.dataType) + ", ";
    }
    EXPECT_EQ(fields, "Indirizzo 2, Nome 1, Indirizzo copia 2, ");
}

TEST(Design, ARowThatWasDraggedIsTheOneThatIsDeleted) {
    Designer designer("field Uno text\nfield Due text\nfield Tre text\nlayout Scheda\n  body 100\n");
    const auto names = [&] {
        std::string all;
        for (const dialogs::Row &row :
             fieldRows(designer.document(), [](const FieldDefinition &) { return true; }))
            all += row.cells[0].text + ' ';
        return all;
    };
    const auto drag = [] { // the last one to the top
        auto *rows = qobject_cast<QAbstractItemView *>(item(7));
        const auto at = [&](int row) { return rows->visualRect(rows->model()->index(row, 0)).center(); };
        QTest::mousePress(rows->viewport(), Qt::LeftButton, {}, at(2));
        QMouseEvent move(QEvent::MouseMove, at(0), rows->viewport()->mapToGlobal(at(0)), Qt::NoButton,
                         Qt::LeftButton, {});
        QApplication::sendEvent(rows->viewport(), &move);
        QTest::mouseRelease(rows->viewport(), Qt::LeftButton, {}, at(0));
    };
    constexpr int Delete = 3, Yes = 1, Done = 2;
    {
        User user(
            {[] { QTest::keyClick(item(29), Qt::Key_End); },
             [] { item(7)->setFocus(), QTest::keyClick(QApplication::focusWidget(), Qt::Key_Home); }, drag,
             [&] {
                 EXPECT_EQ(names(), "Tre Uno Due ");
                 click(Delete);
             },
             [] { click(Yes); }, drag, [] { QTest::keyClick(item(29), Qt::Key_Home); }, [] { click(Done); }});
        designer.choose(Do::DefineFields.menu, Do::DefineFields.item);
    }
    EXPECT_EQ(names(), "Uno Due ") << "in the order in which they were made";
}

TEST(Design, WhoWantsAnotherValueInPlaceOfALookupTypesItAtOnce) {
    Designer designer(
        "field Nome text\nlayout Scheda\n  body 100\nrelationship Stessi\n  match Nome = Nome\n");
    FieldEntry entry;
    const auto choose = [](Qt::Key letter) {
        return [letter] { QTest::keyClick(dialogs::front()->windowHandle(), letter, Qt::AltModifier); };
    };
    const auto type = [](const char *value) {
        return [value] { QTest::keyClicks(dialogs::front()->focusWidget(), value); };
    };
    User user({[] { item(5)->setFocus(), QTest::keyClick(QApplication::focusWidget(), Qt::Key_Home); },
               choose(Qt::Key_U), type("altro"), choose(Qt::Key_N), choose(Qt::Key_U), type("nessuno"),
               [] { click(1); }});
    ASSERT_TRUE(askLookup(designer.document(), entry));
    EXPECT_EQ(entry.lookup.otherwise, "nessuno");
}

TEST(Design, OptionsTakeNoMoreLettersThanTheFileKeeps) {
    Designer designer("field Nome text\nlayout Scheda\n  body 100\n");
    std::vector<std::function<void()>> doings = {
        [] { item(7)->setFocus(), QTest::keyClick(QApplication::focusWidget(), Qt::Key_Home); },
        [] { click(4); }};
    const auto fill = [&](int box, int edit, int most) {
        doings.push_back([=] { click(box); });
        doings.push_back([=] {
            qobject_cast<QLineEdit *>(item(edit))->setText(QString(most - 1, 'x'));
            QTest::keyClicks(item(edit), "yz");
        });
        doings.push_back(
            [] { QTest::keyClick(dialogs::front(), Qt::Key_Return); }); // the last one is refused
    };
    fill(13, 27, 255);
    doings.push_back([] { QTest::keyClick(item(4)->findChild<QTabBar *>(), Qt::Key_Right); });
    fill(118, 132, 255);
    fill(115, 130, 63);
    doings.push_back([] { QTest::keyClicks(item(131), "z"), click(1); });
    doings.push_back([] { click(2); });
    {
        User user(doings);
        designer.choose(Do::DefineFields.menu, Do::DefineFields.item);
    }
    const FieldEntry entry = *readField(designer.document(), fieldKeyByName(designer.document(), "Nome"));
    EXPECT_EQ(entry.autoEnter.data, Text(254, 'x') + 'y');
    EXPECT_EQ(entry.validation.message, Text(254, 'x') + 'y');
    EXPECT_EQ(entry.validation.from, Text(62, 'x') + 'y');
}

// Alt is still held then, as Shift is by those who want no question.
TEST(Design, AnAccessKeyDeletesNoFieldUnasked) {
    Designer designer("field Nome text\nlayout Scheda\n  body 100\n");
    const auto enter = [] { QTest::keyClick(dialogs::front()->focusWidget(), Qt::Key_Return); };
    {
        constexpr int No = 2, Done = 2;
        User user({[] { item(7)->setFocus(), QTest::keyClick(QApplication::focusWidget(), Qt::Key_Home); },
                   [] { QTest::keyClick(dialogs::front()->windowHandle(), Qt::Key_E, Qt::AltModifier); },
                   [] { click(No); }, enter, enter, [] { click(Done); }});
        designer.choose(Do::DefineFields.menu, Do::DefineFields.item);
    }
    EXPECT_EQ(fieldsInOrder(designer.document()).size(), 1u);
}

TEST(Design, AnotherEnterDeletesNoOtherList) {
    Designer designer("value list Uno\n  1\nvalue list Due\n  2\nfield Nome text\n");
    {
        User user({[] { click(3); }, [] { click(1); },
                   [] {
                       EXPECT_EQ(dialogs::front()->focusWidget(), item(7));
                       click(2);
                   }});
        designer.choose(Do::DefineValueLists.menu, Do::DefineValueLists.item);
    }
    EXPECT_EQ(valueLists(designer.document()).size(), 1u);
}

TEST(Design, NewFieldsJoinTheLayoutDuplicatesToo) {
    Designer designer("field Nome text\nlayout Scheda\n  body 100\n    field Nome 10 10 100 18\n");
    {
        User user({[] { item(7)->setFocus(), QTest::keyClick(QApplication::focusWidget(), Qt::Key_Home); },
                   [] { click(6); }, [] { click(2); }});
        designer.choose(Do::DefineFields.menu, Do::DefineFields.item);
    }
    const std::vector<Bytes> fields = fieldsInOrder(designer.document());
    ASSERT_EQ(fields.size(), 2u);
    const Layout layout = *loadLayout(designer.document(), designer.window().layout().key);
    EXPECT_EQ(std::ranges::count(layout.objects, fields[1], &LayoutObject::field), 1);

    const QTemporaryDir settings;
    qputenv("XDG_CONFIG_HOME", QFile::encodeName(settings.path()));
    QStandardPaths::setTestModeEnabled(false);
    for (const bool joins : {true, false, true}) { // as it was left
        User user({[joins] {
                       EXPECT_EQ(qobject_cast<QCheckBox *>(item(30))->isChecked(), joins);
                       click(30);
                   },
                   [] { click(2); }});
        designer.choose(Do::DefineFields.menu, Do::DefineFields.item);
    }
    QStandardPaths::setTestModeEnabled(true);
}

// Finds and groups by its values go on.
TEST(Design, ATextThatIsWorkedOutStaysAText) {
    Designer designer(
        "field Nome text\nfield Sigla text\nlayout Scheda\n  body 100\nrecord\n  Nome: Rossi\n");
    {
        constexpr int Calculation = 15, Options = 4;
        User user({[] { item(7)->setFocus(), QTest::keyClick(QApplication::focusWidget(), Qt::Key_End); },
                   [] { click(Calculation); }, [] { click(Options); }, [] { click(1); } /* it is saved */,
                   [] { type(6, "Nome"); }, [] { click(1); }, [] { click(1); } /* its values are lost */,
                   [] { click(2); } /* the formula is asked once */});
        designer.choose(Do::DefineFields.menu, Do::DefineFields.item);
    }
    const FieldEntry entry = *readField(designer.document(), fieldKeyByName(designer.document(), "Sigla"));
    EXPECT_TRUE(entry.definition.isCalculation());
    EXPECT_EQ(entry.definition.dataType, TextType);
}

TEST(Design, ANewCalculationHasTheTypeThatWasChosenLast) {
    Designer designer("field Nome text\nrecord\n");
    std::vector<std::function<void()>> doings;
    const auto make = [&](const char *name, int chosen = 0) {
        constexpr int Calculation = 15, Result = 11;
        doings.insert(doings.end(),
                      {[=] { type(9, name), click(Calculation); }, [] { click(1); },
                       [=] {
                           type(6, "Nome");
                           if (chosen) static_cast<QComboBox *>(item(Result))->setCurrentIndex(chosen - 1);
                       },
                       [] { click(1); }});
    };
    make("Uno", TextType), make("Due"), make("Tre", NumberType), make("Quattro");
    doings.push_back([] { click(2); });
    {
        User user(doings);
        designer.choose(Do::DefineFields.menu, Do::DefineFields.item);
    }
    std::vector<int> types;
    for (const Bytes &field : fieldsInOrder(designer.document()))
        types.push_back(readField(designer.document(), field)->definition.dataType);
    EXPECT_EQ(types, (std::vector<int>{TextType, TextType, TextType, NumberType, NumberType}));
}

TEST(Design, WhatTheListShowsIsOnTheDisk) {
    Designer designer("field Nome text\nrecord\n");
    const QTemporaryDir folder;
    const QString copy = folder.filePath("Copia.TB3");
    {
        User user({[] { type(9, "Prezzo"); }, [] { click(1); },
                   [&] { QFile::copy(QString::fromStdString(designer.path()), copy); }, [] { click(2); }});
        designer.choose(Do::DefineFields.menu, Do::DefineFields.item);
    }
    Document *kept = openDocument(copy.toStdString()).valueOr(nullptr);
    ASSERT_TRUE(kept);
    EXPECT_FALSE(fieldKeyByName(*kept, "Prezzo").empty());
    closeDocument(*kept);
}

TEST(Design, AFileOfAnotherKindBecomesASolution) {
    Designer designer("field Nome text\nrecord\n");
    const QTemporaryDir folder;
    const std::string source = folder.filePath("clienti.csv").toStdString(),
                      made = folder.filePath("Clienti.TB3").toStdString();
    std::ofstream(source) << "Nome;Città\nRossi;Roma\nBianchi;Forlì\n";
    documents::Answers answers;
    answers.files = {source, made};
    designer.choose(Do::NewSolutionFromFile.menu, Do::NewSolutionFromFile.item);
    EXPECT_TRUE(answers.reports.empty());
    DocumentWindow &window = *frontWindow();
    EXPECT_EQ(window.document().path(), made);
    EXPECT_EQ(window.cursor().count(), 2);
    ASSERT_EQ(fieldsInOrder(window.document()).size(), 2u);
    EXPECT_EQ(fieldName(window.document(), {{}, fieldsInOrder(window.document())[1]}), toText(u"Città"));
}

// Though another window shows of it what it showed before.
TEST(Design, ANewSolutionTakesThePlaceOfAClosedOne) {
    const QTemporaryDir folder;
    const std::string source = folder.filePath("clienti.csv").toStdString();
    std::ofstream(source) << "Nome;Città\nRossi;Roma\n";
    for (const Command make : {Do::NewSolution, Do::NewSolutionFromFile}) {
        Designer designer(R"(
field Nome text
relationship Clienti
  file Clienti.TB3
  match Nome = Nome
layout Scheda
  body 100
    field Clienti::Nome 10 10 200 18
file Clienti.TB3
field Nome text
file Prova.TB3
record
  Nome: Rossi
)");
        const Answer<Document *> clients =
            relatedDocument(designer.document(), relationships(designer.document())[0].key);
        ASSERT_TRUE(clients);
        const std::string path = (*clients)->path();
        showDocument(**clients);
        designer.key(Qt::Key_W, Qt::ControlModifier);
        designer.shell().frame().idleNow();
        ASSERT_TRUE(documentAt(path));
        documents::Answers answers;
        answers.files = {path};
        if (make == Do::NewSolutionFromFile) answers.files.insert(answers.files.begin(), source);
        designer.choose(make.menu, make.item);
        EXPECT_TRUE(answers.reports.empty());
        EXPECT_EQ(designer.document().path(), path);
    }
}

TEST(Design, AScriptLocksNobodyOut) {
    Designer designer("field Nome text\nlayout Scheda\n  body 100\nscript Menu\n  allow stop off\n  loop\n"
                      "    pause\n");
    designer.key(Qt::Key_1, Qt::ControlModifier);
    ASSERT_TRUE(QTest::qWaitFor([] { return scripts::state() == scripts::State::Paused; }, 20'000));
    EXPECT_TRUE(dialogs::mayStopScript());
    EXPECT_TRUE(scripts::mayQuit());
}

TEST(Design, LayoutsAreDrawnByMouseAndKeyboard) {
    Designer designer(
        "field Nome text\nlayout Scheda\n  body 300\n    field Nome 10 10 100 18\nrecord\n  Nome: Rossi\n");
    designer.choose(Do::DrawMode.menu, Do::DrawMode.item);
    ASSERT_EQ(designer.window().mode(), LayoutMode);
    Editor &editor = editorOf(designer.document());
    editor.tool = Tool::Rectangle;
    designer.drag({40, 60}, {140, 120});
    ASSERT_EQ(editor.layout().objects.size(), 2u);
    const Rect16 drawn = editor.layout().objects[1].rect;
    EXPECT_NEAR(drawn.width(), 100, 6);

    designer.drag({60, 61}, {90, 91}); // by its line: what it holds may lie behind it
    EXPECT_NEAR(editor.layout().objects[1].rect.left, drawn.left + 30, 6);
    designer.key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(editor.layout().objects[1].rect, drawn);
    designer.key(Qt::Key_Delete);
    EXPECT_EQ(editor.layout().objects.size(), 1u);

    designer.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
    EXPECT_EQ(designer.value("Nome"), "Rossi");
    EXPECT_EQ(designer.window().layout().objects.size(), 1u) << "the window shows what was drawn";
}

TEST(Design, ListsOfFieldsStandInColumnsThatHoldTheirNames) {
    Designer designer("field \"Cognome e nome di chi ha ordinato la merce\" text\nfield Foto "
                      "container\nfield Nota text\nfield Prezzo number\n"
                      "field Luogo text\nfield Data date\nlayout Scheda\n  body 300\n");
    using dialogs::click;
    for (const int type : {7, 8}) {
        std::vector<std::function<void()>> doings = {[type] { click(type); }, [] { click(1); },
                                                     [] {
                                                         dialogs::item(3)->setFocus();
                                                         QTest::keyClick(QApplication::focusWidget(),
                                                                         Qt::Key_Home);
                                                     }};
        for (int i = 0; i < 6; ++i)
            doings.push_back([] { click(4); });
        doings.push_back([] { click(1); });
        dialogs::User user(doings);
        designer.choose(Do::NewLayout.menu, Do::NewLayout.item);
        const Layout &layout = designer.window().layout();
        ASSERT_EQ(layout.objects.size(), 12u);
        int rows = 0;
        for (size_t i = 0; i < layout.objects.size(); ++i) {
            const Rect16 &rect = layout.objects[i].rect;
            rows += rect.left == 10;
            EXPECT_LE(rect.right, type == 8 ? 523 : 8000) << "A4 without its margins";
            EXPECT_EQ(partAt(layout, rect.top), i % 2);
            EXPECT_EQ(partAt(layout, rect.bottom - 1), i % 2);
            for (size_t j = 0; j < i; ++j)
                EXPECT_TRUE(sectRect(rect, layout.objects[j].rect).isEmpty()) << i << ' ' << j;
        }
        EXPECT_EQ(rows, type == 8 ? 4 : 2) << "names and values";
        EXPECT_GT(layout.objects[0].rect.width(), 200);
    }
}

// Drawn last, it is what new texts look like.
void drawHeading(Document &document) {
    changeDefaults(document, [](DefaultTextFormat &formats) { formats.text.size = 48; });
}

TEST(Design, ALongLetterHasRoomOnItsLayout) {
    Designer designer(
        "field Nome text\nlayout Scheda\n  body 300\nrecord\n  Nome: Anna\nrecord\n  Nome: Bruno\n");
    drawHeading(designer.document());
    const auto make = [&](const QString &text) {
        User user({[] { click(10); }, [] { click(1); },
                   [&] { qobject_cast<QPlainTextEdit *>(item(12))->setPlainText(text); }, [] { click(1); }});
        designer.choose(Do::NewLayout.menu, Do::NewLayout.item);
        return designer.window().layout();
    };
    const Layout layout = make(QString("Gentile signora, le scriviamo ancora una volta.\n").repeated(100));
    ASSERT_EQ(layout.objects.size(), 1u);
    EXPECT_GT(layout.height(), 1000);
    EXPECT_EQ(layout.height(), layout.objects[0].rect.bottom);

    const Layout merged = make("Gentile <<Nome>>,\na presto");
    ASSERT_EQ(merged.objects.size(), 1u);
    const LaidObject &letter = merged.objects[0];
    EXPECT_EQ(letter.data.field.text.size, programFormats(designer.document()).text.size);
    EXPECT_GT(letter.rect.height(), 40 * letter.data.field.text.lineHeight) << "for values of many lines";
    EXPECT_LT(letter.rect.bottom, merged.height());

    pages::Setup setup = pages::setupOf(designer.document());
    std::tie(setup.width, setup.height) = std::pair(420, 595);
    ASSERT_FALSE(pages::setSetup(designer.document(), setup));
    const Layout small = make("Gentile <<Nome>>");
    EXPECT_EQ(small.height(), 595 - 72) << "or each letter would take two sheets";
    EXPECT_EQ(small.objects[0].rect.right, 420 - 72);
    for (const pages::Sheet &sheet : {setup.sheet(), pages::Sheet{842, 1191}}) {
        pages::Pages letters(designer.document(), small, {.sheet = sheet});
        while (letters.next()) {
        }
        EXPECT_EQ(letters.count(), 2) << "a sheet for each";
    }
}

TEST(Design, LabelsFitThePaper) {
    Designer designer("field Nome text\nlayout Scheda\n  body 300\n");
    drawHeading(designer.document());
    using dialogs::click;
    using dialogs::item;
    const auto type = [](int number, const char *text) {
        item(number)->setFocus();
        QTest::keySequence(QApplication::focusWidget(), QKeySequence::SelectAll);
        QTest::keyClicks(QApplication::focusWidget(), text);
    };
    const auto insert = [] {
        item(3)->setFocus();
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Home);
    };
    const auto refused = [] { click(1); }; // the alert's button
    const auto make = [&](std::vector<std::function<void()>> size) {
        std::vector<std::function<void()>> doings = {[] { click(9); }, [] { click(1); }};
        doings.insert(doings.end(), size.begin(), size.end());
        for (const auto &doing :
             std::vector<std::function<void()>>{insert, [] { click(4); }, [] { click(1); }})
            doings.push_back(doing);
        dialogs::User user(doings);
        designer.choose(Do::NewLayout.menu, Do::NewLayout.item);
        return designer.window().layout();
    };
    const Layout sheet = make({[] { click(1); }});
    EXPECT_EQ(sheet.header.columns, 3);
    EXPECT_EQ(sheet.objects[0].data.field.text.size, programFormats(designer.document()).text.size);
    EXPECT_TRUE(sheet.header.flags & FixedMargins);
    EXPECT_EQ(842 - sheet.header.margins.top - sheet.header.margins.bottom, 7 * sheet.height());
    const Layout own = make({[] { click(11); }, [] { click(1); }});
    EXPECT_LE(own.header.columns * own.header.columnWidth, 523) << "the size that is proposed";
    make({[] { click(11); }, [&] { type(4, "10"); }, [] { click(1); }, refused, [&] { type(4, "6"); },
          [&] { type(5, "30"); }, [] { click(1); }, refused, [&] { type(5, "5"); }, [] { click(1); },
          refused /* a strip stays: go on */});
    EXPECT_EQ(designer.window().layout().height(), 142);

    // Stickers stay as large as they are, whatever the other pages are printed like.
    pages::Setup setup = pages::setupOf(designer.document());
    std::tie(setup.width, setup.height) = std::pair(842, 1191);
    for (const int scale : {73, 99, 101, 150}) {
        setup.print.scale = int16_t(scale);
        setup.print.portrait = scale != 73;
        ASSERT_FALSE(pages::setSetup(designer.document(), setup));
        EXPECT_EQ(setup.options(own).scale, scale) << "sizes of one's own are for any paper";
        Layout narrower = sheet;
        narrower.header.columnWidth -= 2;
        for (const Layout &labels : {sheet, narrower, make({[] { click(1); }})}) {
            pages::Options options = setup.options(labels);
            EXPECT_EQ(options.scale, 100);
            EXPECT_EQ(options.sheet.width, 595);
            options.kind = pages::EmptyForm;
            const Rect16 room = pages::Pages(designer.document(), labels, options).printable(1);
            EXPECT_EQ(room.height() / labels.height(), 7);
            EXPECT_EQ(room.width(), 3 * sheet.header.columnWidth);
        }
    }
    designer.choose(Do::DrawMode.menu, Do::DrawMode.item);
    const Layout &drawn = editorOf(designer.document()).layout();
    const int height = drawn.height();
    editText(designer.window(), drawn.objects[0].id);
    for (int line = 0; line < 20; ++line)
        designer.key(Qt::Key_Return);
    designer.type("CAP");
    designer.key(Qt::Key_Escape);
    EXPECT_GT(drawn.objects[0].rect.bottom, height);
    EXPECT_EQ(drawn.height(), height) << "nor do longer texts make all labels higher";
}

TEST(Design, ColumnsShareThePaperUntilSomebodySaysHowWideTheyAre) {
    Designer designer("field Nome text\nlayout Scheda\n  body 20\n    field Nome 10 2 100 16\n");
    constexpr int InColumnsBox = 10, Count = 11, Width = 12;
    const auto setUp = [&](std::vector<std::function<void()>> doings) {
        doings.push_back([] { click(1); });
        User user(doings);
        designer.choose(Do::SetUpLayout.menu, Do::SetUpLayout.item);
        return loadLayout(designer.document(), designer.window().layout().key)->header;
    };
    const LayoutHeader shared = setUp({[] { click(InColumnsBox); }, [] { type(Count, "3"); }});
    EXPECT_TRUE(shared.flags & InColumns);
    EXPECT_EQ(shared.columns, 3);
    EXPECT_EQ(shared.columnWidth, 0);
    EXPECT_EQ(setUp({[] { type(Width, "5"); }}).columnWidth, std::lround(5 * 72 / 2.54));
}

TEST(Design, ANewSolutionSaysWhatItLacks) {
    Designer designer("field Nome text\nlayout Scheda\n  body 300\n");
    const auto isOpen = [&] { return Menus::GetMHandle(Do::ScriptsMenu)->itemEnabled(0); };
    EXPECT_FALSE(isOpen());
    designer.choose(Do::DrawMode.menu, Do::DrawMode.item);
    editorOf(designer.document()).tool = Tool::Portal;
    documents::Answers answers;
    designer.drag({200, 100}, {400, 200});
    ASSERT_EQ(answers.reports.size(), 1u);
    EXPECT_EQ(answers.reports[0].code, 3157);
}

TEST(Design, ToolsAreToBeHadThoughAScriptHasLockedTheStatusArea) {
    Designer designer("field Nome text\nscript Apre\n  status area locked off\nlayout Scheda\n  body 100\n");
    designer.choose(Do::ScriptsMenu, 1);
    scripts::runToEnd();
    designer.settle();
    EXPECT_TRUE(designer.window().isStatusAreaLocked());
    designer.choose(Do::DrawMode.menu, Do::DrawMode.item);
    designer.choose(Do::ShowStatusArea.menu, Do::ShowStatusArea.item);
    EXPECT_TRUE(designer.window().statusAreaShown());
}

TEST(Design, ALayoutThatNobodyHasDrawnFollowsTheFields) {
    Designer designer("field Nome text\nfield Nota text\nrecord\n");
    ASSERT_TRUE(designer.window().layout().key.empty());
    const size_t before = designer.window().layout().objects.size();
    ASSERT_TRUE(
        upkeep::changeFields(designer.document(), {{fieldKeyByName(designer.document(), "Nota"), {}}}));
    EXPECT_TRUE(QTest::qWaitFor([&] { return designer.window().layout().objects.size() != before; }));
    EXPECT_EQ(designer.window().layout().objects.size(), before - 2) << "the field and its name";
}

// A list of layouts, as the menu beside the records shows it.
std::string layoutMenu(Designer &designer) {
    std::string names;
    const auto *menu = designer.window().widget()->window()->findChild<QComboBox *>("item0");
    for (int i = 0; menu && i < menu->count(); ++i)
        names += (i ? ", " : "") + menu->itemText(i).toStdString();
    return names;
}

TEST(Design, TheFormWithAllFieldsOutlivesTheFirstLayout) {
    Designer designer("field Nome text\nrecord\n");
    {
        constexpr int Blank = 11;
        User user({[] { type(4, "Vuoto"), click(Blank), click(1); }});
        designer.choose(Do::NewLayout.menu, Do::NewLayout.item);
    }
    const std::vector<LayoutName> layouts = layoutNames(designer.document());
    ASSERT_EQ(layouts.size(), 2u);
    EXPECT_FALSE(loadLayout(designer.document(), layouts[0].key)->objects.empty());
    EXPECT_EQ(designer.window().layout().name, "Vuoto");
    {
        User user({[] { click(1); }});
        designer.choose(Do::DeleteLayout.menu, Do::DeleteLayout.item);
    }
    EXPECT_TRUE(QTest::qWaitFor([&] {
        return layoutMenu(designer) == toQString(layouts[0].name).toStdString();
    })) << layoutMenu(designer);
}

TEST(Design, AButtonWithAnotherTitleDoesTheSame) {
    Designer designer("field Nome text\nscript Avanti\n  beep\nlayout Scheda\n  body 300\n"
                      "    button \"Vai\" 10 10 90 18\n      perform Avanti replacing paused\n"
                      "    button \"Incolla\" 10 40 90 18\n      paste plain\n");
    designer.choose(Do::DrawMode.menu, Do::DrawMode.item);
    Editor &editor = editorOf(designer.document());
    const std::vector<LaidObject> before = editor.layout().objects;
    for (const LaidObject &button : before) {
        if (button.kind != LayoutObject::GroupEnd) continue;
        User user({[] { type(4, "Via"), click(1); }});
        openObject(editor, designer.window(), button.id, false);
    }
    for (size_t i = 0; i < before.size(); ++i) {
        const LaidObject &now = editor.layout().objects[i];
        EXPECT_EQ(now.stepOptions, before[i].stepOptions);
        EXPECT_EQ(now.dataKey, before[i].dataKey);
        EXPECT_EQ(now.data.text.text, now.kind == LayoutObject::TextObject ? "Via" : "");
    }
}

TEST(Design, WhatStandsInAPortalsRowStaysWithThatRowThroughAnotherRelationship) {
    Designer designer("field Nome text\nrelationship Stessi\n  match Nome = Nome\n"
                      "relationship Copia\n  match Nome = Nome\n"
                      "relationship Fuori\n  file Altri.TB3\n  match Nome = Nome\n"
                      "layout Scheda\n  body 400\n    portal Stessi 10 100 300 100 rows 4\n"
                      "      field Stessi::Nome 4 2 60 17\n      field Nome 70 2 40 17\n"
                      "      text \"<<Stessi::Nome>>\" 120 2 60 17\n"
                      "      button \"Vai\" 190 2 40 17\n        go to related Stessi\n"
                      "      button \"Segna\" 240 2 40 17\n        set = Stessi::Nome & \"!\"\n"
                      "    field Stessi::Nome 10 10 90 18\n"
                      "file Altri.TB3\nfield Nome text\n");
    Document &document = designer.document();
    designer.choose(Do::DrawMode.menu, Do::DrawMode.item);
    Editor &editor = editorOf(document);
    const auto uses = [&](const char *name) { // in the layout
        const Bytes wanted = itemByName(document, ItemStore::Relationships, name);
        int count = 0;
        const Failure failure =
            upkeep::eachUse(document, [&](const upkeep::Use &use, upkeep::Named kind, Bytes &key) {
                if (use.by != upkeep::Use::Layout) return;
                count += kind == upkeep::Named::Field ? SplitCatalogKey(key).relationship == wanted
                                                      : kind == upkeep::Named::Relationship && key == wanted;
            });
        EXPECT_FALSE(failure);
        return count;
    };
    const int all = uses("Stessi");
    ASSERT_GE(all, 6);
    const struct {
        const char *next;
        int left;
    } cases[] = {{"Copia", 1}, {"Fuori", all - 1}}; // the field outside; all but the portal itself
    for (const auto &[next, left] : cases) {
        SCOPED_TRACE(next);
        const auto portal =
            std::ranges::find(editor.layout().objects, int(LayoutObject::Portal), &LaidObject::kind);
        {
            const User user({[next = next] {
                static_cast<QComboBox *>(item(4))->setCurrentText(next);
                click(1);
            }});
            openObject(editor, designer.window(), portal->id, false);
        }
        EXPECT_EQ(uses("Stessi"), left);
        EXPECT_EQ(uses(next), all - left);
        ASSERT_TRUE(editor.undo());
        EXPECT_EQ(uses("Stessi"), all);
    }
}

TEST(Design, UndoNamesNoFieldsOfAFileThatIsNoLongerRelated) {
    Designer designer("field Codice text\nrelationship Clienti\n  file Uno.TB3\n  match Codice = Codice\n"
                      "layout Scheda\n  body 300\n    field Clienti::Nome 10 10 90 18\n"
                      "file Uno.TB3\nfield Codice text\nfield Nome text\n"
                      "file Due.TB3\nfield Nome text\nfield Codice text\n");
    Document &document = designer.document();
    designer.choose(Do::DrawMode.menu, Do::DrawMode.item);
    Editor &editor = editorOf(document);
    Relationship clients = *relationshipByName(document, "Clienti");
    Document &former = **relatedDocument(document, clients);
    editor.change([](Layout &layout, Selection &) { layout.objects.clear(); });
    const std::string folder = document.path().substr(0, document.path().rfind('/'));
    Document &next = **openDocument(folder + "/Due.TB3");
    {
        Action action;
        ASSERT_FALSE(upkeep::leadElsewhere(document, clients.key, former, next));
        clients.file = *addFileReference(document, next.path());
        ASSERT_FALSE(writeRelationship(document, clients));
        ASSERT_FALSE(action.commit());
    }
    editor.undo();
    EXPECT_TRUE(editor.layout().objects.empty());
}

TEST(Design, ARelationshipIsNamedAfterItsFile) {
    Designer designer("relationship Clienti\n  file Clienti.TB3\n  match Codice = Codice\nfield Codice text\n"
                      "file Clienti.TB3\nfield Codice text\n");
    dialogs::User user({[] { click(1); }, // a new one
                        [] { QTest::keyClick(item(5), Qt::Key_Down); },
                        [] {
                            EXPECT_EQ(qobject_cast<QLineEdit *>(item(4))->text(), "Clienti 2");
                            click(2);
                        },
                        [] { click(2); }});
    designer.choose(Do::DefineRelationships.menu, Do::DefineRelationships.item);
}

TEST(Design, ARelationshipKnowsItsFieldOnceTheFileHasItsPassword) {
    Designer designer("relationship Clienti\n  file Clienti.TB3\n  match Codice = Codice\nfield Codice text\n"
                      "file Clienti.TB3\nfield Codice text\npassword chiave full access\n");
    dialogs::User user({[] { click(2); }, // not now
                        [] { click(4); }, [] { type(3, "chiave"), click(1); },
                        [] {
                            EXPECT_TRUE(item(1)->isEnabled());
                            click(2);
                        },
                        [] { click(2); }});
    designer.choose(Do::DefineRelationships.menu, Do::DefineRelationships.item);
}

TEST(Design, AListFromAMissingFileNamesNoFieldOfThisOne) {
    Designer designer("value list Nomi from Nome in Clienti.TB3\nfield Codice text\n"
                      "file Clienti.TB3\nfield Nome text\n");
    const std::string &path = designer.document().path();
    ASSERT_TRUE(std::filesystem::remove(path.substr(0, path.rfind('/')) + "/Clienti.TB3"));
    dialogs::User user({[] { click(4); }, // changes it
                        [] {
                            EXPECT_FALSE(item(1)->isEnabled());
                            click(2);
                        },
                        [] { click(2); }});
    designer.choose(Do::DefineValueLists.menu, Do::DefineValueLists.item);
}

TEST(Design, DefinitionsOnPaperTellAll) {
    Designer designer(R"(
        value list Stati
          Nuovo
        field Numero text
          enter serial F10 by 5
          unique
        field Stato text
          in Stati
          message "Scegli."
        field Anno number
          from 1900 to 2100
        field Altro text
          lookup Stessi::Stato
        relationship Stessi
          match Numero = Numero
        script Lavora
          set Stato = "Nuovo" & Numero
          perform find Stato Nuovo or Anno 2024
          sort by Anno down Stato
          send mail to "a@b.it" subject "Ciao"
          open address "www.esempio.it"
          message "Fatto."
          capture errors on
          capture errors off
          pause 5
          zoom 150
          omit several 3
          delete record without dialog
          print landscape copies 2
          window fit
          paste plain in Stato
    )");
    Document &document = designer.document();
    for (const auto &[field, parts] :
         std::initializer_list<std::pair<const char *, std::vector<const char *>>>{
             {"Numero", {"F10", "5", "unico"}},
             {"Stato", {"Stati", "Scegli."}},
             {"Anno", {"1900", "2100"}},
             {"Altro", {"Stessi::Stato"}}})
        for (const char *part : parts)
            EXPECT_NE(fieldRulesText(document, fieldKeyByName(document, field)).find(part), Text::npos)
                << field << ' ' << part;
    const Bytes key = scriptNames(document)[0].key;
    const std::vector<std::vector<const char *>> told = {{"Stato", "\"Nuovo\" & Numero"},
                                                         {"Stato: Nuovo", "Anno: 2024"},
                                                         {"Anno", "decrescente"},
                                                         {"a@b.it", "Ciao"},
                                                         {"www.esempio.it"},
                                                         {"Fatto."},
                                                         {"s"},
                                                         {"no"},
                                                         {"5 secondi"},
                                                         {"150%"},
                                                         {"3", "senza dialogo"},
                                                         {"senza dialogo"},
                                                         {"orizzontale", "2 copie"},
                                                         {"adatta"},
                                                         {"Stato", "senza stile"}};
    const Answer<Script> script = loadScript(document, key);
    ASSERT_EQ(script->steps.size(), told.size());
    for (size_t i = 0; i < told.size(); ++i)
        for (const char *part : told[i])
            EXPECT_NE(stepText(document, key, script->steps[i]).find(part), Text::npos)
                << stepText(document, key, script->steps[i]);

    const printers::TestQueue queue;
    pages::setUsualPrinter(queue.Other);
    User user({[] { click(1); }});
    designer.choose(Do::PrintDefinitions.menu, Do::PrintDefinitions.item);
    EXPECT_TRUE(queue.last("job-printer-uri").ends_with(queue.Other))
        << "the printer that a person has chosen";
}

TEST(Design, ACopyOfAFieldIsHiddenFromWhomTheFieldIs) {
    documentSettings().passwordRounds = 1;
    Designer designer("field Nome text\nfield Sconto number\nlayout Scheda\n  body 100\ngroup Banco\n  field "
                      "Sconto hidden\npassword capo full access default\npassword banco edit group Banco\n");
    {
        User user({[] { item(7)->setFocus(), QTest::keyClick(QApplication::focusWidget(), Qt::Key_End); },
                   [] { click(6); }, [] { click(30); }, [] { click(2); }});
        designer.choose(Do::DefineFields.menu, Do::DefineFields.item);
    }
    Document &document = designer.document();
    const std::vector<Bytes> fields = fieldsInOrder(document);
    ASSERT_EQ(fields.size(), 3u);
    ASSERT_FALSE(ApplyPassword(document, "banco"));
    for (const Bytes &field : fields) {
        FieldDefinition definition;
        GetFieldDefinition(document, field, definition);
        EXPECT_EQ(definition.state, field == fields[0] ? FullAccess : NoAccess)
            << fieldName(document, {{}, field});
    }
}

// The relationship needs a number that can be looked for.
TEST(Design, ARefusedFormulaIsAskedAgainAsItWasTyped) {
    Designer designer(
        "field Nome text\nfield Doppio number = 2\nfield Sopra number = Doppio\nrelationship Stessi\n"
        "  match Doppio = Doppio\nlayout Scheda\n  body 100\n");
    Text again;
    {
        User user({[] {
                       item(7)->setFocus();
                       QTest::keyClick(QApplication::focusWidget(), Qt::Key_Home);
                       QTest::keyClick(QApplication::focusWidget(), Qt::Key_Down);
                   },
                   [] { click(4); }, [] { type(6, "2 + 2"); },
                   [] { QTest::keyClick(item(11), Qt::Key_End); }, // a container
                   [] { click(1); }, [] { click(1); } /* the refusal */,
                   [&] {
                       again =
                           dialogs::front()->findChild<QWidget *>("item6")
                               ? toText(dialogs::front()->findChild<QPlainTextEdit *>("item6")->toPlainText())
                               : Text("gone");
                       click(2);
                   },
                   [] { click(2); }});
        designer.choose(Do::DefineFields.menu, Do::DefineFields.item);
    }
    EXPECT_EQ(again, "2 + 2");
}

// Who may only work with the records is offered nothing that changes the solution.
TEST(Design, WithoutTheRightNothingCanBeDefined) {
    Designer designer(
        "field Nome text\nlayout Scheda\n  body 300\n    field Nome 10 10 100 18\npassword capo full access\n"
        "password banco edit create print default\n");
    const CommandCall call = frontCall();
    ASSERT_TRUE(call.window);
    for (const Command command :
         {Do::DefineFields, Do::DefineRelationships, Do::DefineValueLists, Do::PrintDefinitions, Do::DrawMode,
          Do::NewLayout, Do::DuplicateLayout, Do::SetUpLayout, Do::OrderLayouts, Do::DeleteLayout})
        EXPECT_FALSE(isEnabled(command, call)) << command.menu << ' ' << command.item;
    EXPECT_TRUE(isEnabled(Do::NewRecord, call));
}

} // namespace
} // namespace design
