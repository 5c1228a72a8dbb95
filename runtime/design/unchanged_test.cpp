// What a person confirms without having changed it stays as it is, to the byte; and what is changed of
// several objects leaves the rest of each as it was.
#include "runtime/design/designer_test.h"
#include "runtime/design/layoutmode.h"
#include "runtime/design/selectedobjects.h"
#include "runtime/design/taborder.h"
#include "runtime/documents/references.h"
#include "runtime/windows/texttarget.h"

#include "platform/engine/engine.h"
#include "platform/toolbox/fonts.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>

namespace design {
namespace {

using dialogs::click;
using dialogs::item;
using dialogs::User;

constexpr char Source[] = R"(
value list Colori
  Rosso
  -
  Verde
value list Taglie
  Piccola
  Grande
field Nome text
field Prezzo number
  from 1 to 99
field Giorno date
  enter creation date
field Alle time
field Foto container
field Telefoni text
  repeats 4
field Codice text
  enter serial F1 by 2
  unique
  message "Manca."
field Altro text
  lookup Altri::Nome or lower
field Controllato text
  check = Lunghezza (Controllato) > 2
  in Colori
field Doppio number = Prezzo * 2
field Unito text = Nome & Altri::Nome
field Somma summary total Prezzo
field Media summary average Prezzo weighted by Altri::Peso
field Oggi global date
relationship Altri
  file Altri.TB3
  match Nome = Nome
  create related
script Avanti
  beep
layout Scheda
  header 60 fill #2F6F73
    text "Pagina ## <<Nome>>" 16 8 300 24 size 20 bold colour white font "Carattere che manca"
    text "Solo parole" 330 8 100 24 centre
  body 700
    field Nome 10 10 200 18 boxed line #CFD6D5
    field Nome 10 40 200 18 popup Colori offers other read only
    field Nome 10 70 200 58 scrolling font "Carattere che manca" size 13 italic
    field Nome 10 140 200 58 radios Taglie right
    field Prezzo 250 10 100 18 decimals 2 currency "€" thousands red when negative hide zero
    field Prezzo 250 40 100 18 percent underlined line #FF0000 width 4
    field Giorno 250 70 100 18 long date
    field Giorno 250 100 100 18 short date
    field Alle 250 130 100 18 hours and minutes
    field Foto 370 10 100 80 fitted picture left
    field Foto 370 100 100 80 stretched
    field Telefoni 10 210 200 76 repetitions 4 boxed line #000000 width 2
    field Telefoni 10 300 200 18 repetitions 2 side by side
    field Doppio 250 160 100 18 turned 90
    field Somma 250 300 100 18
    rectangle 10 330 50 50 line #000000 width 5 fill #FFEEAA
    oval 70 330 50 50 no line fill #FFEEAA
    rounded 130 330 50 50
    line 190 330 100 1
    line 190 340 100 40 width 3
    portal Altri 10 400 400 100 rows 4 alternate #F7F9F8 may delete
      field Altri::Nome 4 2 180 17 slides up by above shrinks part
    button "Avanti" 10 510 100 24
      perform Avanti
    button "Suona" 120 510 100 24
      beep
    text "//  @@" 250 520 100 18 slides left not printed
  trailing summary by Nome 40
    field Media 10 10 100 18
layout Colonne margins 48 42 48 36 facing pages columns 3 column width 170 down
  body 100
    field Nome 10 10 100 18
file Altri.TB3
field Nome text
field Peso number
file Prova.TB3
record
  Nome: Rossi
)";

using Stored = std::map<std::string, Bytes>;

void addTree(engine::Cursor tree, const std::string &above, Stored &all) {
    Bytes key;
    engine::Datum datum;
    while (tree.next(key, &datum)) {
        const std::string path = above + engine::keyText(key);
        if (datum.large) tree.getLarge(key, datum.bytes);
        all[path] = datum.bytes;
        engine::Cursor below;
        if (tree.enter(below)) addTree(below, path, all);
    }
}

struct Unchanged : testing::Test {
    Designer designer{Source};
    std::set<std::string> opened;

    Unchanged() { designer.choose(Do::DrawMode.menu, Do::DrawMode.item); }
    Editor &editor() { return editorOf(designer.document()); }
    const Layout &layout() { return editor().layout(); }
    LaidObject &object(int index) { return const_cast<LaidObject &>(layout().objects[size_t(index)]); }
    int id(int index) { return layout().objects[size_t(index)].id; }

    Stored stored() {
        Stored all;
        addTree(designer.document().read().cursor, "", all);
        return all;
    }
    // Each dialog is confirmed as it comes; one that offers no way to is left.
    void confirm(const char *what, Command command, std::vector<std::function<void()>> before = {}) {
        const Stored was = stored();
        const int steps = editor().steps();
        before.push_back([] { click(item(1)->isEnabled() ? 1 : 2); });
        {
            User user(before);
            designer.choose(command.menu, command.item);
        }
        const Stored is = stored();
        for (const auto &[key, bytes] : is)
            EXPECT_TRUE(was.contains(key) && was.at(key) == bytes) << what << ": " << key;
        EXPECT_EQ(is.size(), was.size()) << what;
        EXPECT_EQ(editor().steps(), steps) << what;
    }
    void confirmAll(const std::string &what) {
        static constexpr std::pair<Command, const char *> Dialogs[] = {
            {Do::TextFormat, "text"},         {Do::ParagraphFormat, "paragraph"},
            {Do::FirstTabStop, "tabs"},       {Do::OtherSize, "size"},
            {Do::ObjectBox, "box"},           {Do::FieldDisplay, "display"},
            {Do::ObjectPrinting, "printing"}, {{Do::ValuesMenu, 1}, "number"},
            {{Do::ValuesMenu, 2}, "date"},    {{Do::ValuesMenu, 3}, "time"},
            {{Do::ValuesMenu, 4}, "picture"}};
        for (const auto &[command, name] : Dialogs) {
            CommandCall call = frontCall();
            call.item = command.item;
            if (!isEnabled(command, call)) continue;
            confirm((what + ", " + name).c_str(), command);
            opened.insert(name);
        }
    }
};

// Letters of several looks and paragraphs of several kinds
void mix(Document &document, LaidObject &text) {
    const auto style = [&](int size, uint16_t face, Colour colour, const char *font) {
        CharStyle its;
        its.text = {document.storedFontByName(font), int16_t(size), face};
        its.colour = toRgb(colour);
        return its;
    };
    text.data.text.text = "Uno due\rtre";
    text.data.text.styles = {{0, style(12, Face::Bold, Black, "Liberation Sans")},
                             {4, style(30, Face::UpperCase, 0x0000FF, "Altro che manca")},
                             {8, style(9, Face::Underline, Black, "Liberation Serif")}};
    text.data.ownStyles = 0x0F;
    ParaStyle centred, indented;
    centred.alignment = JustCentre;
    indented.leftIndent = toFixed(20.3);
    QTEAddTab({Tab::Right, '.', 0, 0, toFixed(50.7)}, indented);
    text.data.text.paras = {{0, centred}, {8, indented}};
    text.data.ownStyles |= 0xFF00;
}

TEST_F(Unchanged, FormatsOfObjects) {
    ASSERT_TRUE(editor().change([&](Layout &layout, Selection &) {
        mix(designer.document(), layout.objects[1]);
        layout.objects[2].data.field.box.penWidth = -1; // a hairline
    }));
    const int count = int(layout().objects.size());
    confirmAll("nothing selected");
    Selection all, fields;
    for (const Block &block : blocksOf(layout())) {
        all.insert(idOf(layout(), block));
        if (isField(layout().objects[size_t(block.last)])) fields.insert(idOf(layout(), block));
    }
    editor().select(all);
    confirmAll("all");
    editor().select(fields);
    confirmAll("fields");
    for (int i = 0; i < count; ++i) {
        if (!all.contains(id(i))) continue;
        editor().select({id(i)});
        confirmAll(std::to_string(i));
    }
    EXPECT_EQ(opened.size(), 11u) << "all dialogs";
    designer.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
}

// What a double click asks
TEST_F(Unchanged, WhatObjectsShowAndDo) {
    for (const Block &block : blocksOf(layout())) {
        const LaidObject &opened = layout().objects[size_t(block.last)];
        if (opened.kind != LayoutObject::Field && opened.kind != LayoutObject::Portal && !opened.stepCode)
            continue;
        const Stored was = stored();
        editor().select({opened.id});
        {
            User user({[] {
                EXPECT_TRUE(item(1)->isEnabled());
                click(1);
            }});
            designer.key(Qt::Key_Return);
        }
        EXPECT_EQ(stored(), was) << block.last;
    }
    for (int part = 0; part < int(layout().parts.size()); ++part) {
        const Stored was = stored();
        editor().selectPart(part);
        {
            User user({[] { click(1); }});
            designer.key(Qt::Key_Return);
        }
        EXPECT_EQ(stored(), was) << "part " << part;
    }
    confirm("layout", Do::SetUpLayout);
    designer.window().goToLayout(layoutNames(designer.document())[1].key);
    confirm("layout with columns", Do::SetUpLayout);
    designer.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
}

TEST_F(Unchanged, OptionsOfFields) {
    const auto choose = [](int row) {
        return [row] {
            item(7)->setFocus();
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_Home);
            for (int i = 0; i < row; ++i)
                QTest::keyClick(QApplication::focusWidget(), Qt::Key_Down);
        };
    };
    std::vector<std::function<void()>> doings;
    for (int row = 0; row < int(fieldsInOrder(designer.document()).size()); ++row) {
        doings.push_back(choose(row));
        doings.push_back([] { click(4); });
        doings.push_back([] {
            EXPECT_TRUE(item(1)->isEnabled());
            click(1);
        });
    }
    const Stored was = stored();
    {
        doings.push_back([] { click(2); });
        User user(doings);
        designer.choose(Do::DefineFields.menu, Do::DefineFields.item);
    }
    const Stored is = stored();
    for (const auto &[key, bytes] : is)
        EXPECT_TRUE(was.contains(key) && was.at(key) == bytes) << key;
    EXPECT_EQ(is.size(), was.size());
}

void typeInto(int number, const char *text) {
    item(number)->setFocus();
    QTest::keyClick(item(number), Qt::Key_A, Qt::ControlModifier);
    QTest::keyClicks(item(number), text);
}
int choice(int number) {
    return qobject_cast<QComboBox *>(item(number))->currentIndex();
}

// Fields with a menu of colours and with buttons of sizes
TEST_F(Unchanged, OfSeveralFieldsOnlyWhatWasChosenBecomesTheSame) {
    const LaidObject menu = object(3), buttons = object(5), number = object(6), percent = object(7);
    editor().select({menu.id, buttons.id});
    {
        User user({[] {
                       EXPECT_EQ(choice(5), -1);
                       EXPECT_EQ(choice(7), -1);
                       EXPECT_EQ(qobject_cast<QCheckBox *>(item(8))->checkState(), Qt::PartiallyChecked);
                       click(8); // on: the first one is read only
                   },
                   [] { click(1); }});
        designer.choose(Do::FieldDisplay.menu, Do::FieldDisplay.item);
    }
    for (const auto &[index, was] : {std::pair(3, menu), {5, buttons}}) {
        EXPECT_EQ(object(index).displayStyle, was.displayStyle);
        EXPECT_EQ(object(index).data.field.valueList, was.data.field.valueList);
        EXPECT_EQ(object(index).fieldOptions, was.fieldOptions & ~NoEntry);
    }

    editor().select({number.id, percent.id});
    {
        User user({[] { click(16); }, [] { click(1); }}); // nothing for zero, as the first one has it already
        designer.choose(Do::ValuesMenu, 1);
    }
    EXPECT_EQ(object(6).data.field.number.flags, number.data.field.number.flags);
    EXPECT_EQ(object(7).data.field.number.flags, percent.data.field.number.flags | NumberFormat::HideZero);
    designer.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
}

TEST_F(Unchanged, TimesOfDifferentFormsShareTheRest) {
    const int time = int(std::ranges::find(layout().objects, int(TimeType), &LaidObject::dataType) -
                         layout().objects.begin());
    editor().select({id(time)});
    ASSERT_TRUE(editor().duplicateBy({}));
    const int copy = indexOf(layout(), *editor().selection().begin());
    ASSERT_TRUE(editor().change([&](Layout &layout, Selection &selection) {
        layout.objects[size_t(copy)].data.field.time.flags = TimeFormat::Hours;
        selection.insert(layout.objects[size_t(time)].id);
    }));
    const int form = object(time).data.field.time.flags;
    {
        User user({[] {
                       EXPECT_EQ(choice(6), -1);
                       EXPECT_TRUE(item(8)->isEnabled());
                       typeInto(8, ".");
                   },
                   [] { click(1); }});
        designer.choose(Do::ValuesMenu, 3);
    }
    for (const auto &[index, flags] : {std::pair(time, form), {copy, int(TimeFormat::Hours)}}) {
        EXPECT_EQ(object(index).data.field.time.separator, '.');
        EXPECT_EQ(object(index).data.field.time.flags, flags);
    }
    designer.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
}

TEST_F(Unchanged, AColourBringsItsLineAlongAndAWidthLeavesColours) {
    const auto kind = [&](int which) {
        return int(std::ranges::find(layout().objects, which, &LaidObject::kind) - layout().objects.begin());
    };
    const int rectangle = kind(LayoutObject::Rectangle), oval = kind(LayoutObject::Oval);
    const int label = 1; // whose line would be white
    const GraphicAttributes red = object(rectangle).attributes, none = object(oval).attributes;
    editor().select({id(rectangle), id(oval), id(label)});
    {
        User user({[] { typeInto(5, "3"); }, [] { click(1); }});
        designer.choose(Do::ObjectBox.menu, Do::ObjectBox.item);
    }
    EXPECT_EQ(object(rectangle).attributes.penWidth, 3);
    EXPECT_EQ(object(rectangle).attributes.penColour, red.penColour);
    EXPECT_EQ(object(oval).attributes.penWidth, 3);
    EXPECT_GT(object(oval).attributes.penPattern, 1);
    EXPECT_EQ(object(oval).attributes.fillColour, none.fillColour);
    EXPECT_EQ(object(label).attributes.penWidth, 3);
    EXPECT_EQ(object(label).attributes.penColour, Black);
    designer.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
}

// In the dialog and from the palette
TEST_F(Unchanged, AThickLineLeavesWhatItGoesAroundInItsPlace) {
    const int portal = int(std::ranges::find(layout().objects, int(LayoutObject::Portal), &LaidObject::kind) -
                           layout().objects.begin());
    const int level = int(std::ranges::find_if(layout().objects, isLine) - layout().objects.begin());
    for (const bool palette : {false, true}) {
        const PortalRows rows = portalRows(layout(), portal);
        const Rect16 field = object(portal + 1).rect;
        ASSERT_EQ(object(portal + 1).portal, portal);
        editor().select({id(portal), id(level)});
        if (palette) {
            designer.choose(Do::LineWidthMenu, 8);
        } else {
            User user({[] { typeInto(5, "4"); }, [] { click(1); }});
            designer.choose(Do::ObjectBox.menu, Do::ObjectBox.item);
        }
        const int pen = palette ? 8 : 4;
        EXPECT_EQ(object(portal).data.portal.rows.penWidth, pen);
        EXPECT_EQ(object(portal + 1).portal, portal);
        EXPECT_EQ(object(portal + 1).rect, field);
        EXPECT_EQ(portalRows(layout(), portal).first, rows.first);
        EXPECT_EQ(portalRows(layout(), portal).count, rows.count);
        EXPECT_EQ(object(level).rect.height(), pen);
    }
    designer.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
}

TEST_F(Unchanged, LettersKeepTheLooksThatNobodyChose) {
    ASSERT_TRUE(
        editor().change([&](Layout &layout, Selection &) { mix(designer.document(), layout.objects[1]); }));
    editor().select({id(1)});
    const StyleRuns before = object(1).data.text.styles;
    const ParaRuns lines = object(1).data.text.paras;
    {
        User user({[] {
                       EXPECT_EQ(choice(3), -1);
                       EXPECT_EQ(choice(4), -1);
                       EXPECT_EQ(qobject_cast<QCheckBox *>(item(8))->checkState(), Qt::PartiallyChecked);
                       click(8);
                   },
                   [] {
                       click(10); // underlined: one word is, all become so, and then none
                       click(10);
                   },
                   [] { click(1); }});
        designer.choose(Do::TextFormat.menu, Do::TextFormat.item);
    }
    const StyleRuns after = object(1).data.text.styles;
    ASSERT_EQ(after.size(), before.size());
    for (size_t i = 0; i < after.size(); ++i) {
        const CharStyle &was = before[i].style, &is = after[i].style;
        EXPECT_EQ(is.text.face, (was.text.face & ~Face::Underline) | Face::Bold) << i;
        EXPECT_EQ(designer.document().fontNameOf(is.text.font),
                  designer.document().fontNameOf(was.text.font));
        EXPECT_EQ(is.text.size, was.text.size);
        EXPECT_EQ(is.colour, was.colour);
    }
    {
        User user({[] { typeInto(28, "1"); }, [] { click(1); }}); // the right indent
        designer.choose(Do::ParagraphFormat.menu, Do::ParagraphFormat.item);
    }
    const ParaRuns now = object(1).data.text.paras;
    ASSERT_EQ(now.size(), lines.size());
    for (size_t i = 0; i < now.size(); ++i) {
        EXPECT_EQ(QTEEqualParaStyle(now[i].style, lines[i].style), ParaAll & ~ParaRightIndent);
        EXPECT_GT(now[i].style.rightIndent, 0);
    }
    // Another letter case, and at the same time another face less
    ASSERT_TRUE(editor().change([](Layout &layout, Selection &) {
        for (StyleRun &run : layout.objects[1].data.text.styles)
            run.style.text.face = Face::Bold | Face::TitleCase;
    }));
    {
        User user({[] { click(8); }, [] { QTest::keyClick(item(37), Qt::Key_Home); }, [] { click(1); }});
        designer.choose(Do::TextFormat.menu, Do::TextFormat.item);
    }
    for (const StyleRun &run : object(1).data.text.styles)
        EXPECT_EQ(run.style.text.face, Face::UpperCase);
    designer.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
}

TEST_F(Unchanged, AFontThatIsMissingHereKeepsItsName) {
    const auto fontOf = [&](int index) {
        return toQString(designer.document().fontNameOf(object(index).data.field.text.font));
    };
    for (const int index : {0, 4}) {
        ASSERT_EQ(fontOf(index), "Carattere che manca");
        editor().select({id(index)});
        designer.choose(Do::StyleMenu, 3);
        designer.choose(Do::SizeMenu, 8);
        EXPECT_EQ(object(index).data.field.text.size, 24);
        EXPECT_EQ(fontOf(index), "Carattere che manca");
    }
    designer.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
}

// The dialog takes back only what it has done itself.
TEST_F(Unchanged, GivingUpParagraphsLeavesTheStepBeforeAlone) {
    const auto ask = [&](const char *indent) {
        std::vector<std::function<void()>> doings{[] { click(19); }, [] { click(2); }};
        if (indent) doings.insert(doings.begin(), [indent] { typeInto(27, indent); });
        User user(doings);
        designer.choose(Do::ParagraphFormat.menu, Do::ParagraphFormat.item);
    };
    editor().select({id(2)});
    ASSERT_TRUE(editor().moveBy(7, 0));
    const Rect16 moved = object(2).rect;
    const Stored was = stored();
    ask(nullptr);
    EXPECT_EQ(object(2).rect, moved);
    ask("1");
    EXPECT_EQ(object(2).rect, moved);
    EXPECT_FALSE(object(2).data.paragraph);
    editor().select({});
    ask("1"); // of new texts
    EXPECT_EQ(object(2).rect, moved);
    EXPECT_EQ(defaultFormats(designer.document()).paragraph.leftIndent, 0);
    designer.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
}

TEST_F(Unchanged, WhatIsTypedCanBeTakenBackAtOnce) {
    ASSERT_FALSE(editor().canUndo());
    editor().select({id(1)});
    designer.key(Qt::Key_Return);
    EXPECT_FALSE(isEnabled(Do::Undo, frontCall())) << "nothing is typed yet";
    designer.type("Altro");
    designer.choose(Do::Undo.menu, Do::Undo.item);
    EXPECT_EQ(object(1).data.text.text, "Solo parole");
}

// A field that the file does not know, as one of a file that is missing
TEST_F(Unchanged, AKeyThatLeadsNowhereStaysInItsText) {
    const Bytes through = relationshipByName(designer.document(), "Altri")->key;
    Text text = object(0).data.text.text;
    ASSERT_TRUE(editor().change([&](Layout &layout, Selection &) {
        StyledText &its = layout.objects[0].data.text;
        its = withMergedFields(its, [&](CatalogKey &field) { field = {through, IdKey(77)}; });
        text = its.text;
    }));
    const Stored was = stored();
    editor().select({id(0)});
    designer.key(Qt::Key_Return);
    designer.key(Qt::Key_Escape);
    EXPECT_EQ(stored(), was);
    designer.key(Qt::Key_Return);
    designer.key(Qt::Key_End);
    designer.type("!");
    designer.key(Qt::Key_Escape);
    EXPECT_EQ(object(0).data.text.text, text + "!");
}

TEST_F(Unchanged, FieldsOfAClosedFileKeepTheirNames) {
    const Relationship through = *relationshipByName(designer.document(), "Altri");
    Document &others = **relatedDocument(designer.document(), through);
    const CatalogKey field{through.key, fieldKeyByName(others, "Peso")};
    ASSERT_TRUE(editor().change([&](Layout &layout, Selection &) {
        layout.objects[1].data.text = withMergedKeys(designer.document(), {"<<Altri::Peso>>", {}, {}});
    }));
    EXPECT_EQ(fieldName(designer.document(), field), "Altri::Peso");
    FieldEntry entry = *readField(others, field.field);
    entry.name = "Massa";
    {
        Action action;
        ASSERT_FALSE(writeField(others, field.field, entry));
        ASSERT_FALSE(action.commit());
    }
    closeDocument(others);
    EXPECT_EQ(fieldName(designer.document(), field), "Altri::Massa");
    EXPECT_FALSE(relatedDocument(designer.document(), through, false)) << "naming it opens nothing";
    editor().select({id(1)});
    designer.key(Qt::Key_Return);
    EXPECT_EQ(editedText(designer.window())->QTEGetText(), "<<Altri::Massa>>");
    designer.key(Qt::Key_Escape);
}

TEST_F(Unchanged, SignsAndFieldsAreInsertedWhereOneTypes) {
    EXPECT_FALSE(isEnabled({Do::InsertMenu, 24}, frontCall()));
    editor().select({id(1)});
    designer.key(Qt::Key_Return);
    designer.key(Qt::Key_End);
    designer.choose(Do::InsertMenu, 24);
    {
        User user({[] { QTest::keyClicks(dialogs::item(3), "Prezzo"); }, [] { click(1); }});
        designer.choose(Do::InsertMenu, 26);
    }
    EXPECT_EQ(editedText(designer.window())->QTEGetText(), "Solo parole##<<Prezzo>>");
    designer.key(Qt::Key_Escape);
    EXPECT_TRUE(object(1).textFlags & Merges);
    EXPECT_EQ(withMergedNames(designer.document(), object(1).data.text).text, "Solo parole##<<Prezzo>>");
}

TEST_F(Unchanged, ACopyTakesNoPlaceInTheTabOrder) {
    ASSERT_TRUE(editor().change([](Layout &layout, Selection &) {
        layout.objects[2].data.tabOrder = {1};
        layout.objects[3].data.tabOrder = {2};
    }));
    editor().select({id(2)});
    ASSERT_TRUE(editor().duplicateBy({}));
    EXPECT_EQ(layout().derived.tabOrder[0], (TabPlace{2, 1}));
    EXPECT_EQ(layout().derived.tabOrder[1], (TabPlace{3, 1}));
    EXPECT_EQ(layout().derived.tabOrder.size(), TabNumbers(layout()).places().size());
}

TEST_F(Unchanged, LockedObjectsSayWhyTheyDoNotTurn) {
    editor().select({id(2)});
    ASSERT_TRUE(
        editor().change([](Layout &layout, Selection &selection) { setLocked(layout, selection, true); }));
    documents::Answers answers;
    const Rect16 before = object(2).rect;
    for (const int item : {18, 3})
        designer.choose(23, item);
    EXPECT_EQ(object(2).rect, before);
    ASSERT_FALSE(answers.reports.empty());
    EXPECT_EQ(answers.reports[0].code, Fail::ObjectsLocked);
}

} // namespace
} // namespace design
