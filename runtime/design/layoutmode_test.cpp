#include "runtime/design/designer_test.h"
#include "runtime/design/drawcontent.h"
#include "runtime/design/namesource.h"
#include "runtime/design/partdialogs.h"
#include "runtime/design/selectedobjects.h"
#include "runtime/documents/rights.h"
#include "runtime/scripts/scripts.h"
#include "runtime/spelling/spelling.h"
#include "runtime/windows/texttarget.h"

#include "platform/toolbox/fonts.h"

#include <QDoubleSpinBox>
#include <QLineEdit>
#include <QListWidget>
#include <QMenuBar>
#include <QPushButton>
#include <QScrollBar>
#include <QTabBar>
#include <QToolButton>
#include <QWheelEvent>

namespace design {
namespace {

constexpr char Card[] =
    "value list Colori\n  Rosso\nfield Nome text\nfield Città text\nfield Tel text\n  repeats 4\nlayout "
    "Scheda\n  header 40\n  body 300\n    field Nome 10 60 110 78\n    field Città 10 90 110 108\n"
    "layout Altro\n  body 100\nrelationship Stessi\n  match Nome = Nome\n"
    "relationship Vicini\n  match Città = Città\nrecord\n  Nome: Rossi\n";

struct LayoutMode : testing::Test {
    Designer designer{Card};
    LayoutMode() { designer.choose(Do::DrawMode.menu, Do::DrawMode.item); }
    Editor &editor() { return editorOf(designer.document()); }
    const Layout &layout() { return editor().layout(); }
    int id(int index) { return layout().objects[size_t(index)].id; }
    Rect16 rect(int index) { return layout().objects[size_t(index)].rect; }
    // Where a point of the layout is on the canvas.
    Point16 at(int h, int v) {
        const Rect16 place =
            toUnits({int16_t(h), int16_t(v), int16_t(h), int16_t(v)}, designer.window().drawing());
        return {place.left, place.top};
    }
};

TEST_F(LayoutMode, TextsAreStoredWhereverOneGoesNext) {
    const auto typeAt = [&](Point16 place, const char *text) {
        editor().tool = Tool::Text;
        designer.clickAt(place);
        designer.type(text);
    };
    typeAt(at(200, 60), "Uno");
    ASSERT_EQ(layout().objects.size(), 2u) << "nothing is stored before it is finished";
    designer.key(Qt::Key_Escape);
    ASSERT_EQ(layout().objects.size(), 3u);
    EXPECT_EQ(layout().objects[2].data.text.text, "Uno");
    designer.key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(layout().objects.size(), 2u) << "one step for the text and its object";

    typeAt(at(200, 100), "Due");
    Document &document = designer.document();
    const std::vector<LayoutName> names = layoutNames(document);
    designer.window().goToLayout(names[1].key); // its text stays with the layout that it was typed on
    EXPECT_EQ(loadLayout(document, names[0].key)->objects.size(), 3u);
    EXPECT_EQ(loadLayout(document, names[1].key)->objects.size(), 0u);

    typeAt(at(20, 20), "Oggi: //");
    designer.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
    ASSERT_EQ(designer.window().layout().objects.size(), 1u);
    EXPECT_TRUE(designer.window().layout().objects[0].textFlags & Merges);

    designer.choose(Do::DrawMode.menu, Do::DrawMode.item);
    typeAt(at(20, 60), "");
    designer.key(Qt::Key_Escape);
    EXPECT_EQ(layout().objects.size(), 1u) << "an empty one leaves nothing behind";

    typeAt(at(20, 60), "Ultimo");
    designer.choose(Do::Close.menu, Do::Close.item);
    Document *closed = openDocument(designer.path()).valueOr(nullptr);
    ASSERT_TRUE(closed);
    EXPECT_EQ(loadLayout(*closed, layoutNames(*closed)[1].key)->objects.size(), 2u) << "closing keeps it too";
    closeDocument(*closed);
}

TEST_F(LayoutMode, WhatIsDrawnAndTypedIsPrinted) {
    editor().select({id(0)});
    designer.key(Qt::Key_Right);
    editor().tool = Tool::Text;
    designer.clickAt(at(200, 60));
    designer.type("Uno");
    dialogs::User user({[&] {
        const std::vector<LaidObject> &printed = designer.window().layout().objects;
        ASSERT_EQ(printed.size(), 3u);
        EXPECT_EQ(printed[0].rect, rect(0));
        EXPECT_EQ(printed[2].data.text.text, "Uno");
        dialogs::click(2);
    }});
    designer.choose(Do::Print.menu, Do::Print.item);
    EXPECT_EQ(designer.window().mode(), windows::LayoutMode);
    designer.key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(layout().objects.size(), 2u) << "drawing goes on where it was";
}

// What is defined there changes the layout, and with it who has which id.
TEST_F(LayoutMode, TextsAreStoredBeforeDefinitionsChange) {
    size_t count = layout().objects.size();
    for (const auto &command : {Do::DefineFields, Do::DefineRelationships, Do::DefineValueLists}) {
        editor().tool = Tool::Text;
        designer.clickAt(at(200, 60 + 30 * int(count)));
        designer.type("Uno");
        dialogs::User user({[&] {
            EXPECT_EQ(loadLayout(designer.document(), layout().key)->objects.size(), ++count);
            dialogs::click(2);
        }});
        designer.choose(command.menu, command.item);
    }
}

TEST_F(LayoutMode, CommandsWorkWithTheTextThatIsBeingTyped) {
    using dialogs::click;
    editor().change([](Layout &layout, Selection &) {
        insertPart(layout, {.kind = LeadingSummary, .height = 20, .breakField = "1"});
        insertPart(layout, {.kind = LeadingSummary, .height = 30, .breakField = "2"});
    });
    editor().tool = Tool::Text;
    designer.clickAt(at(200, 120));
    designer.type("Uno");
    movePartAsked(editor(), 1, 2);
    ASSERT_EQ(layout().objects.size(), 3u);
    EXPECT_EQ(layout().parts[1].height, 30);

    const auto type = [&](const char *text) {
        editor().select({id(2)});
        designer.key(Qt::Key_Return);
        designer.key(Qt::Key_Delete);
        designer.type(text);
    };
    type("Gentile cliente");
    auto *width = designer.shell().frame().findChild<QDoubleSpinBox *>("place4");
    width->setFocus();
    width->selectAll();
    QTest::keyClicks(width, "5");
    QTest::keyClick(width, Qt::Key_Enter);
    EXPECT_NEAR(rect(2).width(), 5 * 72 / 2.54, 1);

    type("Due");
    const Bytes original = layout().key;
    designer.choose(Do::DuplicateLayout.menu, Do::DuplicateLayout.item);
    ASSERT_NE(layout().key, original);
    EXPECT_EQ(layout().objects[2].data.text.text, "Due");

    type("");
    {
        dialogs::User user(
            {[] { QTest::keyClicks(dialogs::item(3), "Vai"); }, [] { click(1); }, [] { click(1); }});
        designer.choose(23, 21); // a button of nothing: refused
    }
    EXPECT_EQ(layout().objects.size(), 2u);
    ASSERT_TRUE(editor().undo());
    EXPECT_EQ(layout().objects[2].data.text.text, "Due");
}

TEST_F(LayoutMode, ATextBelowAllPartsStaysThereAndTheLastPartReachesIt) {
    editor().tool = Tool::Text;
    designer.clickAt(at(100, 380));
    designer.type("Sotto");
    designer.key(Qt::Key_Escape);
    EXPECT_NEAR(rect(2).top, 380, 2);
    EXPECT_EQ(layout().height(), rect(2).bottom);
}

TEST_F(LayoutMode, AClickIntoALetterGoesOnInIt) {
    editor().tool = Tool::Text;
    designer.drag(at(200, 60), at(400, 320));
    designer.type("Gentile <<Nome>>");
    designer.key(Qt::Key_Escape);
    ASSERT_GT(rect(2).height(), 200);
    editor().tool = Tool::Text;
    designer.clickAt(at(250, 250)); // below its lines
    designer.type(" Saluti");
    designer.key(Qt::Key_Escape);
    ASSERT_EQ(layout().objects.size(), 3u);
    EXPECT_TRUE(layout().objects[2].data.text.text.ends_with(" Saluti"));
}

TEST_F(LayoutMode, BarsAndRulerFollowWhatIsChanged) {
    QWidget &frame = designer.shell().frame();
    designer.choose(Do::ShowTextRuler.menu, Do::ShowTextRuler.item);
    CharStyle large;
    large.text.size = 36;
    ASSERT_EQ(textTarget(&designer.window()).setStyle(StyleSize, large), 0);
    designer.settle();
    EXPECT_EQ(frame.findChild<QToolButton *>("ruler1")->text(), "36") << "of the texts to come";

    editor().select({id(1)});
    ASSERT_TRUE(editor().moveBy(2000, 0));
    designer.settle();
    const QScrollBar *bar = frame.findChild<QScrollBar *>("horizontal");
    EXPECT_GE(bar->maximum() + bar->pageStep(), rect(1).right);
}

TEST_F(LayoutMode, DrawingLeavesTheListAndTheRulerThatWereChosenMeanwhile) {
    editor().select({id(0)});
    ASSERT_TRUE(editor().moveBy(5, 0));
    designer.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
    designer.choose(Do::ViewAsList.menu, Do::ViewAsList.item);
    designer.choose(Do::DrawMode.menu, Do::DrawMode.item);
    designer.choose(Do::ShowTextRuler.menu, Do::ShowTextRuler.item);
    const int steps = editor().steps();
    ASSERT_TRUE(editor().change([](Layout &, Selection &) {}));
    EXPECT_EQ(editor().steps(), steps) << "nothing to undo";
    const auto isKept = [&] {
        const Layout stored = *loadLayout(designer.document(), layout().key);
        return stored.isList() && stored.header.flags & ShowsRuler;
    };
    ASSERT_TRUE(editor().moveBy(5, 0));
    EXPECT_TRUE(isKept());
    ASSERT_TRUE(editor().undo());
    EXPECT_TRUE(isKept());
}

TEST_F(LayoutMode, WhatIsSetUpMeanwhileStays) {
    const int left = rect(0).left;
    editor().select({id(0)});
    ASSERT_TRUE(editor().moveBy(5, 0));
    designer.window().showAsList(true); // as a script does it
    designer.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
    EXPECT_EQ(designer.window().layout().objects[0].rect.left, left + 5);

    const auto stored = [&] { return *loadLayout(designer.document(), layout().key); };
    Layout changed = stored();
    changed.header.flags |= NotInMenu;
    Action action;
    ASSERT_FALSE(saveLayout(designer.document(), changed));
    ASSERT_FALSE(action.commit());
    designer.window().showTextRuler(true);
    EXPECT_FALSE(stored().inMenu());
    EXPECT_TRUE(stored().header.flags & ShowsRuler);

    designer.choose(Do::DrawMode.menu, Do::DrawMode.item);
    editor().undo();
    EXPECT_FALSE(stored().inMenu());
}

TEST_F(LayoutMode, ThePaletteShowsTheColourOfNewObjects) {
    const auto shown = [&] {
        return designer.shell().frame().findChild<QToolButton *>("look0")->icon().pixmap(20, 20).toImage();
    };
    const QImage before = shown();
    designer.choose(Do::FillColourMenu, 5);
    EXPECT_TRUE(shown() != before);
}

TEST_F(LayoutMode, TheWindowFollowsTheCaretBelowAllParts) {
    editor().tool = Tool::Text;
    designer.clickAt(at(20, 200));
    const auto isSeen = [&](int line) {
        const EditRecord &text = *editedText(designer.window());
        const auto [top, bottom] = text.QTEGetLineBand(line);
        const Rect16 seen = designer.window().window().port().bounds();
        return top >= seen.top && bottom <= seen.bottom;
    };
    designer.type(QString(80, '\n'));
    EXPECT_TRUE(isSeen(80));
    designer.key(Qt::Key_Home, Qt::ControlModifier);
    EXPECT_TRUE(isSeen(0));
}

TEST_F(LayoutMode, NewTextsLookLikeTheLastOne) {
    const auto begin = [&](int v) {
        editor().tool = Tool::Text;
        designer.clickAt(at(200, v));
    };
    const auto isBold = [&](size_t object) {
        return (layout().objects[object].data.field.text.face & Face::Bold) != 0;
    };
    begin(60);
    designer.choose(Do::StyleMenu, 2);
    designer.type("Uno");
    begin(100);
    designer.type("Due");
    designer.key(Qt::Key_Escape);
    ASSERT_EQ(layout().objects.size(), 4u);
    EXPECT_TRUE(isBold(2) && isBold(3));

    editor().select({id(2)}); // changing one that was there says nothing of others
    designer.key(Qt::Key_Return);
    designer.choose(Do::StyleMenu, 2);
    designer.type("Tre");
    begin(140);
    designer.type("Quattro");
    designer.key(Qt::Key_Escape);
    EXPECT_FALSE(isBold(2));
    EXPECT_TRUE(isBold(4));

    // The way back leads to the object alone: what is taken away from it is not given to later ones.
    designer.choose(Do::StyleMenu, 2);
    designer.key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_TRUE(isBold(4));
    designer.choose(Do::StyleMenu, 2);
    EXPECT_FALSE(isBold(4));
    EXPECT_FALSE(defaultFormats(designer.document()).text.face & Face::Bold);
}

// Coloured, say. But other objects are not centred as its title is, which has room at the right.
TEST_F(LayoutMode, OnlyWhatIsDoneToANewButtonIsDoneForLaterObjects) {
    editor().tool = Tool::Button;
    {
        dialogs::User user(
            {[] { QTest::keyClick(dialogs::item(3), Qt::Key_Down); },
             [] {
                 qobject_cast<QLineEdit *>(dialogs::item(4))->setText("Elenco di tutti i clienti di Bologna");
             },
             [] { dialogs::click(1); }});
        designer.drag(at(198, 60), at(240, 80));
    }
    ASSERT_EQ(layout().objects.size(), 5u);
    EXPECT_EQ(rect(4).left, 198);
    EXPECT_EQ(rect(4).right, rect(3).right);
    EXPECT_GE(rect(3).width(), widthFor(designer.document(), layout().objects[3].data.text.text,
                                        layout().objects[3].data.field.text) -
                                   2);
    const DefaultTextFormat before = defaultFormats(designer.document());
    designer.choose(Do::FillColourMenu, 5);
    designer.choose(Do::StyleMenu, 2);
    const DefaultTextFormat now = defaultFormats(designer.document());
    EXPECT_TRUE(now.text.face & Face::Bold);
    EXPECT_EQ(now.text.flags, before.text.flags);
    EXPECT_EQ(now.objects, before.objects);
}

// The menu bar flashes for a misspelled word.
TEST_F(LayoutMode, SpellingIsCheckedWhileTextsAreTyped) {
    struct Flashes : QObject {
        int count = 0;
        bool eventFilter(QObject *, QEvent *event) override {
            count += event->type() == QEvent::PaletteChange;
            return false;
        }
    } flashes;
    spelling::StoredDictionarySettings settings = spelling::settingsOf(designer.document());
    settings.alertMode = 7;
    ASSERT_FALSE(spelling::writeSettings(designer.document(), settings));
    designer.shell().frame().menuBar()->installEventFilter(&flashes);
    editor().tool = Tool::Text;
    designer.clickAt(at(200, 60));
    designer.type("la casa e");
    EXPECT_EQ(flashes.count, 0);
    designer.type(" la csaa e");
    EXPECT_EQ(flashes.count, 2) << "there and back";
    designer.type(" il gtto");
    designer.key(Qt::Key_Escape);
    EXPECT_EQ(flashes.count, 4) << "the last word when it is finished";

    // In the library's dialog: 11 the word, 21 replaces it, or is done.
    const auto press = [] { dialogs::front()->findChild<QPushButton *>("21")->click(); };
    const auto correct = [&](const char *word, const char *by) {
        return [=] {
            auto *edit = dialogs::front()->findChild<QLineEdit *>("11");
            EXPECT_EQ(edit->text(), word);
            dialogs::front()->findChild<QListWidget *>("10")->clearSelection();
            edit->setText(by);
            press();
        };
    };
    const auto text = [&](size_t index) { return toQString(layout().objects[index].data.text.text); };
    designer.clickAt(at(200, 120));
    designer.type("il nrro gatto");
    {
        const dialogs::User user({correct("nrro", "nero")});
        designer.choose(Do::CorrectWord.menu, Do::CorrectWord.item);
    }
    designer.shell().frame().activateWindow(); // no desktop does it here
    designer.settle();
    designer.type("e");
    designer.key(Qt::Key_Escape);
    EXPECT_EQ(text(layout().objects.size() - 1), "il nero gattoe");
    const dialogs::User user(
        {correct("csaa", "casa"), correct("gtto", "gatto"), correct("gattoe", "gatto"), press});
    designer.choose(Do::CheckRecord.menu, Do::CheckRecord.item);
    EXPECT_EQ(text(layout().objects.size() - 1), "il nero gatto");
    EXPECT_EQ(text(layout().objects.size() - 2), "la casa e la casa e il gatto");
}

TEST_F(LayoutMode, HandlesResizeAllThatIsSelected) {
    editor().select({id(0), id(1)});
    const Rect16 first = rect(0);
    designer.drag(at(first.right, first.top), at(first.right + 50, first.top));
    EXPECT_NEAR(rect(0).right, first.right + 50, 4) << "the handle follows the mouse";
    EXPECT_EQ(rect(0).right, rect(1).right);
    EXPECT_EQ(rect(0).left, first.left);

    // A typed size, in centimetres.
    const int before = rect(0).width();
    QWidget *tools = designer.window().widget()->window()->findChild<QWidget *>("tools");
    auto *width = tools->findChild<QDoubleSpinBox *>("place4");
    width->setFocus();
    width->selectAll();
    QTest::keyClicks(width, "5.08");
    QTest::keyClick(width, Qt::Key_Return);
    EXPECT_EQ(rect(0).width(), 144);
    EXPECT_EQ(QApplication::focusWidget()->objectName(), "place5") << "on to the height";
    for (const int undone : {before, 144}) { // and done again
        designer.key(Qt::Key_Z, Qt::ControlModifier);
        EXPECT_EQ(rect(0).width(), undone);
        EXPECT_NEAR(width->value(), undone / 72. * 2.54, .001);
    }
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Escape);
    EXPECT_EQ(designer.keys(), designer.window().window().widget());

    // So does the click behind the key that has led there.
    auto *height = tools->findChild<QDoubleSpinBox *>("place5");
    QTest::keyClick(width, Qt::Key_Return);
    QTest::mouseClick(height->findChild<QLineEdit *>(), Qt::LeftButton, {}, {3, 5});
    QTest::keyClicks(height, "2,54");
    QTest::keyClick(height, Qt::Key_Enter);
    EXPECT_EQ(boundsOf(layout(), editor().selection()).height(), 72);

    // A click leads into the whole value; neither wheel nor arrow keys turn one.
    auto *left = tools->findChild<QDoubleSpinBox *>("place0");
    const double value = left->value();
    QWheelEvent wheel({5, 5}, left->mapToGlobal(QPointF(5, 5)), {}, {0, 120}, {}, {}, Qt::NoScrollPhase,
                      false);
    QApplication::sendEvent(left, &wheel);
    EXPECT_EQ(left->value(), value);
    QTest::mouseClick(left->findChild<QLineEdit *>(), Qt::LeftButton, {}, {3, 5});
    QTest::keyClick(left, Qt::Key_Up);
    QApplication::sendEvent(left, &wheel);
    EXPECT_EQ(left->value(), value);
    QTest::keyClicks(left, "2,54");
    QTest::keyClick(left, Qt::Key_Return);
    EXPECT_EQ(rect(0).left, 72);

    // One that is being typed when the mode changes counts too.
    width->setFocus();
    width->selectAll();
    QTest::keyClicks(width, "2,54");
    designer.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
    EXPECT_EQ(designer.window().layout().objects[0].rect.width(), 72);
}

// The grid is on, and both stand between its lines.
TEST_F(LayoutMode, AHandThatSlipsLeavesRowsAndSizes) {
    constexpr Rect16 Field{11, 101, 111, 119}, Line{200, 101, 260, 102};
    editor().change([&](Layout &layout, Selection &) {
        layout.objects[0].rect = Field;
        addShape(layout, LayoutObject::FallingLine, Line, {2, 1, Black, 1, 0, White});
    });
    designer.drag(at(60, 110), at(92, 112));
    EXPECT_NEAR(rect(0).left, Field.left + 32, 3);
    EXPECT_EQ(rect(0).top, Field.top);
    const Rect16 moved = rect(0);
    designer.drag(at(moved.right, moved.bottom), at(moved.right + 50, moved.bottom - 2));
    EXPECT_NEAR(rect(0).right, moved.right + 50, 3);
    EXPECT_EQ(rect(0).height(), Field.height());
    editor().select({id(2)});
    designer.drag(at(Line.right, Line.top), at(Line.right + 50, Line.top + 2));
    EXPECT_GT(rect(2).width(), Line.width() + 40);
    EXPECT_EQ(rect(2).height(), Line.height());
}

TEST_F(LayoutMode, FramesAreDrawnFromALockedPanelToo) {
    editor().change([&](Layout &layout, Selection &) {
        const Rect16 around{5, int16_t(layout.objects[0].rect.top - 20), 300,
                            int16_t(layout.objects[1].rect.bottom + 20)};
        const int panel = addShape(layout, LayoutObject::Rectangle, around, {2, 1, Black, 2, 0, White});
        layout.objects[size_t(panel)].options |= Locked;
        std::ranges::rotate(layout.objects, layout.objects.begin() + panel);
    });
    const Point16 corner = at(rect(0).left + 1, rect(0).top + 6);
    designer.clickAt(corner);
    EXPECT_EQ(editor().selection(), Selection{id(0)}) << "to unlock it, say";
    designer.drag(corner, at(200, rect(2).bottom + 5));
    EXPECT_EQ(editor().selection(), (Selection{id(1), id(2)}));
}

TEST_F(LayoutMode, ACopyShowsTheFieldThatOneChoosesAsFarAwayAsTheLastOne) {
    const auto duplicate = [&](int button, bool next = false) {
        dialogs::User user({[=] {
            if (next) QTest::keyClick(dialogs::item(3), Qt::Key_Down);
            dialogs::click(button);
        }});
        designer.choose(DuplicateObjects.menu, DuplicateObjects.item);
    };
    editor().select({id(0)});
    duplicate(2);
    EXPECT_EQ(layout().objects.size(), 2u);
    EXPECT_FALSE(editor().canUndo());
    duplicate(1);
    ASSERT_EQ(layout().objects.size(), 3u);
    EXPECT_EQ(layout().objects[2].field, layout().objects[0].field);
    auto *left = designer.shell().frame().findChild<QDoubleSpinBox *>("place0");
    left->setFocus();
    left->selectAll();
    QTest::keyClicks(left, "5,08");
    QTest::keyClick(left, Qt::Key_Enter);
    ASSERT_EQ(rect(2).left, 144);
    duplicate(1, true);
    ASSERT_EQ(layout().objects.size(), 4u);
    EXPECT_EQ(layout().objects[3].field, layout().objects[1].field);
    EXPECT_EQ(rect(3).left - rect(2).left, rect(2).left - rect(0).left);
    editor().select({id(0), id(1)});
    designer.choose(DuplicateObjects.menu, DuplicateObjects.item);
    EXPECT_EQ(layout().objects.size(), 6u) << "several ask nothing";
}

TEST_F(LayoutMode, WhatIsChosenForNewObjectsLeavesTheirAlignment) {
    designer.choose(Do::AlignmentMenu, 3);
    designer.choose(Do::StyleMenu, 2);
    const documents::TextFormat text = defaultFormats(designer.document()).text;
    EXPECT_TRUE(text.face & Face::Bold);
    EXPECT_EQ(alignmentOf(text), JustRight);
}

TEST_F(LayoutMode, TypedPlacesAreAskedAboutOnReturnAndElseStopAtTheLayoutsEnd) {
    constexpr int Yes = 1, No = 2;
    const int height = layout().height();
    auto *top = designer.window().window().widget()->window()->findChild<QDoubleSpinBox *>("place1");
    const auto type = [&] {
        editor().select({id(0)});
        top->setFocus();
        top->selectAll();
        QTest::keyClicks(top, "30");
    };
    documents::Answers answers;
    answers.choices = {No, Yes};
    type();
    designer.clickAt(at(300, 200));
    EXPECT_EQ(rect(0).bottom, height);
    designer.key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_TRUE(answers.asked.empty());
    for (const bool grows : {false, true}) {
        type();
        QTest::keyClick(top, Qt::Key_Return);
        EXPECT_EQ(layout().height() > height, grows);
    }
    EXPECT_EQ(answers.asked, (std::vector<int>{Fail::LayoutMustGrow, Fail::LayoutMustGrow}));
    EXPECT_NEAR(rect(0).top, 850, 1);
}

TEST_F(LayoutMode, PartsAreDraggedWithWhatStandsBelow) {
    const int top = rect(0).top;
    designer.drag(at(300, 39), at(300, 79));
    EXPECT_NEAR(layout().parts[0].height, 80, 3);
    EXPECT_EQ(rect(0).top - top, layout().parts[0].height - 40);
    designer.key(Qt::Key_Delete); // it is selected
    ASSERT_EQ(layout().parts.size(), 1u);
    EXPECT_EQ(rect(0).top, top - 40);
    {
        documents::Answers answers;
        designer.key(Qt::Key_Z, Qt::ControlModifier);
        editor().selectPart(1);
        answers.choices = {2}; // not with its objects
        designer.key(Qt::Key_Delete);
        EXPECT_EQ(answers.asked, std::vector<int>{3754});
        EXPECT_EQ(layout().parts.size(), 2u);
    }
}

// The edge lies a point below a line of the grid.
TEST_F(LayoutMode, WhatIsDraggedToAPartsUpperEdgeBelongsToThatPart) {
    constexpr int Edge = 43;
    editor().change([&](Layout &layout, Selection &) {
        setPartHeight(layout, 0, Edge);
        addShape(layout, LayoutObject::FallingLine, {200, 200, 300, 201}, {2, 1, Black, 1, 0, White});
    });
    const int top = rect(0).top;
    for (const int to : {Edge - 2, Edge, Edge + 1}) {
        designer.drag(at(60, top + 20), at(60, to + 20));
        EXPECT_EQ(rect(0).top, Edge) << to;
        designer.key(Qt::Key_Z, Qt::ControlModifier);
        ASSERT_EQ(rect(0).top, top);
    }
    editor().tool = Tool::Rectangle;
    designer.drag(at(200, Edge + 1), at(260, 100));
    EXPECT_EQ(rect(3).top, Edge);
    designer.drag(at(280, 200), at(280, Edge - 1));
    EXPECT_EQ(rect(2).top, Edge - 1) << "a line has room above it";
    for (const int to : {Edge - 2, Edge + 1}) {
        editor().tool = Tool::Text;
        designer.clickAt(at(300, to));
        designer.type("Uno");
        designer.key(Qt::Key_Escape);
        EXPECT_EQ(layout().objects.back().rect.top, Edge) << to;
        designer.key(Qt::Key_Delete);
        editor().tool = Tool::Text; // as wide as one draws it
        designer.drag(at(300, to), at(360, to));
        designer.type("Uno");
        designer.key(Qt::Key_Escape);
        EXPECT_EQ(layout().objects.back().rect.top, Edge) << to;
        designer.key(Qt::Key_Delete);
    }
    editor().select({id(0), id(2)});
    designer.drag(at(60, top + 9), at(66, top + 8));
    EXPECT_EQ(rect(2).top, Edge - 1) << "with what stands below it, too";
}

// An unsteady click moves a portal, too. Outside of it, its fields write into the first related record.
TEST_F(LayoutMode, WhatStandsInAPortalsRowsGoesWhereItIsMoved) {
    constexpr Rect16 Portal{240, 120, 480, 200};
    constexpr int Row = 2;
    editor().change([&](Layout &layout, Selection &) {
        addPortal(layout, itemByName(designer.document(), ItemStore::Relationships, "Stessi"), Portal, 4);
        layout.objects[0].rect = offsetRect(layout.objects[0].rect, 242 - layout.objects[0].rect.left,
                                            122 - layout.objects[0].rect.top);
        layout.objects[0].relationship = layout.objects[Row].relationship;
    });
    ASSERT_EQ(layout().objects[0].portal, Row);
    const Rect16 field = rect(0), portal = rect(Row), apart = rect(1);
    const auto select = [&](std::set<int> objects) {
        Selection selection;
        for (const int object : objects)
            selection.insert(id(object));
        editor().select(selection);
    };
    const struct {
        const char *what;
        std::function<void()> move;
    } cases[] = {
        {"an unsteady click", [&] { designer.drag(at(400, 180), at(403, 184)); }},
        {"by key", [&] { select({Row}), designer.key(Qt::Key_Down), designer.key(Qt::Key_Down); }},
        {"with its field", [&] { select({0, Row}), editor().moveBy(30, 40); }},
        {"aligned, and the field is locked",
         [&] {
             select({0});
             editor().change(
                 [](Layout &layout, Selection &selection) { setLocked(layout, selection, true); });
             select({1, Row});
             editor().change([](Layout &layout, Selection &selection) {
                 align(layout, selection, Align::Start, Align::None);
             });
         }},
    };
    for (const auto &[what, move] : cases) {
        SCOPED_TRACE(what);
        move();
        const int h = rect(Row).left - portal.left, v = rect(Row).top - portal.top;
        EXPECT_TRUE(h || v);
        EXPECT_EQ(rect(0), offsetRect(field, h, v));
        EXPECT_EQ(layout().objects[0].portal, Row);
        editor().change([&](Layout &layout, Selection &) {
            layout.objects[0].rect = field, layout.objects[1].rect = apart, layout.objects[Row].rect = portal;
            setLocked(layout, {layout.objects[0].id}, false);
        });
        EXPECT_EQ(rect(0), field);
    }
    select({0});
    editor().moveBy(0, -60);
    EXPECT_EQ(layout().objects[0].portal, -1) << "alone it leaves the row";
    const int down = apart.top - 6 - portal.top, right = apart.left - 6 - portal.left;
    select({Row});
    editor().moveBy(right, down);
    EXPECT_EQ(layout().objects[1].portal, Row);
    editor().moveBy(-right, -down);
    EXPECT_EQ(rect(1), apart) << "the portal was put down on it";
}

TEST_F(LayoutMode, APortalTakesOnlyItsOwnAlong) {
    constexpr Rect16 Portal{240, 120, 480, 200}, Other{200, 220, 480, 300};
    constexpr int Row = 2, Apart = 3;
    editor().change([&](Layout &layout, Selection &) {
        const auto through = [&](const char *name) {
            return itemByName(designer.document(), ItemStore::Relationships, name);
        };
        addPortal(layout, through("Vicini"), Other, 4);
        addPortal(layout, through("Stessi"), Portal, 4);
        layout.objects[0].rect = {250, 122, 300, 145}; // sticks out of its row
        layout.objects[0].relationship = layout.objects[Apart].relationship;
        layout.objects[1].rect = {300, 100, 340, 110};
    });
    const Rect16 field = rect(0), label = rect(1);
    editor().select({id(Apart)});
    editor().moveBy(0, 100);
    EXPECT_EQ(layout().objects[0].portal, Row) << "both have it in their row";
    editor().moveBy(0, -100);
    EXPECT_EQ(rect(0), field) << "it came from the one that was put down on the other";
    editor().select({id(Row)});
    editor().moveBy(0, -100);
    editor().moveBy(0, 100);
    EXPECT_EQ(rect(0), field) << "which leaves it there";

    editor().select({id(Apart)});
    for (int i = 0; i < 30; ++i)
        designer.key(Qt::Key_Up);
    EXPECT_EQ(rect(Apart).top, Portal.top - 30);
    EXPECT_EQ(rect(0), offsetRect(field, 0, -30));
    EXPECT_EQ(rect(1), label) << "it was met on the way";
}

// On the line, a button that deletes a row would delete the whole record.
TEST_F(LayoutMode, WhatBeginsOnAPortalsLineIsTheRowsButForShapes) {
    constexpr Rect16 Portal{240, 120, 480, 200};
    constexpr int Row = 2, Frame = 3, Line = 4, Button = 5;
    editor().change([&](Layout &layout, Selection &) {
        addPortal(layout, itemByName(designer.document(), ItemStore::Relationships, "Stessi"), Portal, 4);
        layout.objects[0].relationship = layout.objects[Row].relationship;
        const GraphicAttributes look{2, 1, Black, 1, 0, White};
        addShape(layout, LayoutObject::Rectangle, Portal, look); // around all rows
        addShape(layout, LayoutObject::FallingLine, {240, 120, 480, 121}, look);
    });
    const Rect16 from = rect(0);
    designer.drag(at(from.left + 50, from.top + 9), at(Portal.left + 50, Portal.top + 9));
    EXPECT_EQ(rect(0).topLeft(), Portal.topLeft());
    EXPECT_EQ(layout().objects[0].portal, Row);
    for (const int shape : {Frame, Line})
        EXPECT_EQ(layout().objects[size_t(shape)].portal, -1);

    editor().tool = Tool::Button;
    const dialogs::User user(
        {[] { QTest::keyClick(dialogs::item(3), Qt::Key_Down); }, [] { dialogs::click(1); }});
    designer.drag(at(300, 162), at(324, 176)); // in another row
    ASSERT_GT(layout().objects.size(), size_t(Button));
    editor().change([&](Layout &layout, Selection &selection) {
        moveBy(layout, selection, 0, Portal.top - boundsOf(layout, selection).top);
    });
    for (size_t i = Button; i < layout().objects.size(); ++i)
        EXPECT_EQ(layout().objects[i].portal, Row) << "also the shape that a button consists of";

    editor().select({id(Row)});
    ASSERT_TRUE(editor().moveBy(0, 30));
    EXPECT_EQ(rect(0).top, Portal.top + 30);
    EXPECT_EQ(rect(Button).top, Portal.top + 30);
    EXPECT_EQ(rect(Frame), Portal);
}

// Lifted into the part above, a total would stand below each record.
TEST_F(LayoutMode, TheLastPartGrowsForWhatIsPutIntoIt) {
    constexpr int Edge = 340, Yes = 1, No = 2;
    editor().change([](Layout &layout, Selection &) {
        LayoutPart footer;
        footer.kind = Footer, footer.height = 12;
        insertPart(layout, footer);
    });
    const Rect16 before = rect(0);
    Parts text;
    text.put("TEXT", "Uno\rDue\rTre");
    copyParts(text);
    const struct {
        const char *what;
        std::function<void()> put;
    } cases[] = {
        {"dragged", [&] { designer.drag(at(60, before.top + 9), at(60, Edge + 15)); }},
        {"pasted",
         [&] {
             designer.clickAt(at(300, Edge + 6));
             designer.key(Qt::Key_V, Qt::ControlModifier);
         }},
        {"drawn by keys",
         [&] {
             designer.clickAt(at(300, Edge + 6));
             editor().tool = Tool::Rectangle;
             designer.key(Qt::Key_Return);
         }},
    };
    for (const auto &[what, put] : cases) {
        SCOPED_TRACE(what);
        documents::Answers answers;
        answers.choices = {No, Yes};
        const size_t count = layout().objects.size();
        put();
        EXPECT_EQ(layout().objects.size(), count);
        EXPECT_EQ(rect(0), before);
        EXPECT_EQ(layout().height(), Edge + 12);
        put();
        EXPECT_EQ(answers.asked, (std::vector<int>{Fail::LayoutMustGrow, Fail::LayoutMustGrow}));
        const Rect16 there = boundsOf(layout(), editor().selection());
        EXPECT_NEAR(there.top, Edge + 6, 3);
        EXPECT_EQ(layout().height(), there.bottom);
        designer.key(Qt::Key_Right);
        designer.key(Qt::Key_Up);
        EXPECT_EQ(answers.asked.size(), 2u) << "sideways and up there is room";
        editor().change([&](Layout &layout, Selection &selection) {
            layout.objects.resize(2);
            layout.objects[0].rect = before;
            selection.clear();
            setPartHeight(layout, 2, 12);
        });
    }
}

TEST_F(LayoutMode, WhatIsPastedIntoATextLooksLikeWhatStandsThere) {
    editor().tool = Tool::Text;
    designer.clickAt(at(200, 100));
    designer.type("Uno");
    EditRecord &text = *editedText(designer.window());
    text.QTESetSelect(0, 3);
    text.QTESetStyle(StyleSize, {.text = {.size = 24}, .colour = {}});
    Parts foreign;
    foreign.put("TEXT", "Due");
    foreign.put("styl", SwapStyleScrap({{0, {{.size = 36}, {}}}}));
    copyParts(foreign);
    designer.key(Qt::Key_V, Qt::ControlModifier);
    text.QTESetSelect(0, 3);
    CharStyle style;
    text.QTEContinuousStyle(StyleSize, style);
    EXPECT_EQ(text.QTEGetText(), "Due");
    EXPECT_EQ(style.text.size, 24);
}

// Somebody selects a word, and types over it by mistake.
TEST_F(LayoutMode, WhatReplacesASelectionIsUndoneByItself) {
    const struct {
        const char *what;
        std::function<void()> replace;
        const char *text;
    } cases[] = {{"typed", [&] { designer.type("xy"); }, "Uno xy"},
                 {"deleted", [&] { designer.key(Qt::Key_Delete); }, "Uno "},
                 {"cut", [&] { designer.key(Qt::Key_X, Qt::ControlModifier); }, "Uno "},
                 {"pasted", [&] { designer.key(Qt::Key_V, Qt::ControlModifier); }, "Uno Tre"},
                 {"inserted", [&] { designer.choose(Do::InsertMenu, 22); }, "Uno ::"}};
    for (const auto &[what, replace, text] : cases) {
        SCOPED_TRACE(what);
        Parts other;
        other.put("TEXT", "Tre");
        copyParts(other);
        editor().tool = Tool::Text;
        designer.clickAt(at(200, 60));
        designer.type("Uno due");
        designer.key(Qt::Key_Left, Qt::ControlModifier | Qt::ShiftModifier);
        replace();
        EXPECT_EQ(editedText(designer.window())->QTEGetText(), text);
        designer.key(Qt::Key_Z, Qt::ControlModifier);
        ASSERT_EQ(layout().objects.size(), 3u);
        EXPECT_EQ(layout().objects[2].data.text.text, "Uno due");
        designer.key(Qt::Key_Delete);
    }
}

TEST_F(LayoutMode, PastesWhereOneClickedLast) {
    Parts text;
    text.put("TEXT", "Uno");
    copyParts(text);
    const auto pasted = [&] {
        designer.key(Qt::Key_V, Qt::ControlModifier);
        return layout().objects.back().rect.topLeft();
    };
    designer.clickAt(at(200, 100));
    EXPECT_EQ(pasted(), (Point16{200, 100}));
    designer.clickAt(at(700, 120)); // right of the page
    EXPECT_EQ(pasted(), (Point16{700, 120}));
    designer.drag(at(600, 339), at(600, 359));
    ASSERT_GT(layout().height(), 340);
    EXPECT_EQ(pasted(), (Point16{700, 120})) << "a part's line was dragged";
}

TEST_F(LayoutMode, SummariesLeadOrTrailAsOneSays) {
    using dialogs::click;
    const auto summary = [](int where) {
        return std::vector<std::function<void()>>{[] { click(2); }, [] { click(7); },
                                                  [] { QTest::keyClicks(dialogs::item(11), "Nome"); },
                                                  [] { click(1); }, [where] { click(where); }};
    };
    std::vector<std::function<void()>> doings = summary(3), again = summary(1), twice = summary(1);
    doings.insert(doings.end(), again.begin(), again.end());
    doings.insert(doings.end(), twice.begin(), twice.end());
    doings.insert(doings.end(),
                  {[] { click(1); }, [] { click(2); }, [] { click(1); }}); // told, given up, finished
    dialogs::User user(doings);
    designer.choose(23, 13);
    std::vector<int> kinds;
    for (const LayoutPart &part : layout().parts)
        kinds.push_back(part.kind);
    EXPECT_EQ(kinds, (std::vector<int>{Header, LeadingSummary, Body, TrailingSummary}));
    EXPECT_EQ(rect(0).top, 100 + layout().parts[1].height) << "what stands below has moved down";
}

TEST_F(LayoutMode, WorksWithoutAMouse) {
    editor().tool = Tool::Rectangle;
    designer.key(Qt::Key_Return);
    ASSERT_EQ(layout().objects.size(), 3u);
    const Rect16 drawn = rect(2);
    EXPECT_GT(drawn.width(), 20);
    designer.key(Qt::Key_Right);
    designer.key(Qt::Key_Down, Qt::ShiftModifier);
    EXPECT_EQ(rect(2), offsetRect(drawn, 1, 6));
    designer.key(Qt::Key_D, Qt::ControlModifier);
    designer.key(Qt::Key_Right); // the copy's distance is kept for the next one
    designer.key(Qt::Key_D, Qt::ControlModifier);
    ASSERT_EQ(layout().objects.size(), 5u);
    EXPECT_EQ(rect(4).left - rect(3).left, 7);
    designer.key(Qt::Key_Tab); // round to the first one
    EXPECT_EQ(editor().selection(), Selection{id(0)});
    {
        dialogs::User user({[] { QTest::keyClicks(dialogs::item(3), "Vai"); }, [] { dialogs::click(1); }});
        designer.choose(23, 21);
    }
    ASSERT_EQ(layout().objects.size(), 7u) << "the field stands in a button now";
    EXPECT_NE(layout().objects[size_t(indexOf(layout(), *editor().selection().begin()))].stepCode, 0);
}

// What is aligned to the right or in the middle stays there, typed and stored.
TEST_F(LayoutMode, TextsStayWhereTheyAreAligned) {
    const auto edge = [](const Rect16 &box, int alignment) {
        return alignment == JustRight ? int(box.right) : (box.left + box.right) / 2;
    };
    for (const int alignment : {JustRight, JustCentre}) {
        editor().change([&](Layout &layout, Selection &) {
            TextFormat format =
                textFormat(designer.document(), {ApplicationFont, 12, Face::Plain}, Black, alignment);
            format.flags |= 0x0080; // in the middle of its height, as the names of new fields
            addText(designer.document(), layout, "Nome", {200, 100, 300, 140}, format);
        });
        const int index = int(layout().objects.size()) - 1;
        const Rect16 before = rect(index), place = toUnits(before, designer.window().drawing());
        designer.window().refresh();
        editText(designer.window(), id(index));
        const auto typed = [&] { return editedText(designer.window())->QTEGetViewRect(); };
        const int middle = (place.top + place.bottom) / 2;
        EXPECT_NEAR(edge(typed(), alignment), edge(place, alignment), 2);
        EXPECT_NEAR((typed().top + typed().bottom) / 2, middle, 2);
        designer.type(" di chi ha ordinato la merce");
        EXPECT_NEAR(edge(typed(), alignment), edge(place, alignment), 2);
        designer.key(Qt::Key_Escape);
        EXPECT_GT(rect(index).width(), before.width());
        EXPECT_NEAR(edge(rect(index), alignment), edge(before, alignment), 1);
    }
}

// The bar of a title, say.
TEST_F(LayoutMode, TextsThatHaveMoreRoomThanTheyNeedKeepIt) {
    const Rect16 bar{10, 200, 410, 240};
    editor().change([&](Layout &layout, Selection &selection) {
        const int text = addText(designer.document(), layout, "Titolo", bar,
                                 textFormat(designer.document(), {ApplicationFont, 12, Face::Plain}));
        arrange(layout);
        selection = {layout.objects[size_t(text)].id};
    });
    designer.choose(Do::FillColourMenu, 40);
    designer.choose(Do::StyleMenu, 2);
    {
        dialogs::User user({[] { dialogs::click(5); }, [] { dialogs::click(1); }}); // it is not printed
        designer.choose(Do::ObjectPrinting.menu, Do::ObjectPrinting.item);
    }
    EXPECT_TRUE(layout().objects[2].options & NotPrinted);
    EXPECT_EQ(rect(2), bar);
    for (const char *text : {"Titolo", "Due"}) {
        designer.key(Qt::Key_Return);
        designer.type(text);
        designer.key(Qt::Key_Escape);
        EXPECT_EQ(layout().objects[2].data.text.text, text);
        EXPECT_EQ(rect(2), bar);
    }
    for (const uint16_t vertical : {0x0080, 0}) { // in the middle, and at the top again
        changeFormats(
            editor(), designer.document(), [](const LaidObject &) { return true; },
            [&](LaidObject &text) { text.data.field.text.flags = vertical; });
        EXPECT_EQ(rect(2), bar);
    }
    CharStyle large;
    large.text.size = 72;
    ASSERT_EQ(textTarget(&designer.window()).setStyle(StyleSize, large), 0);
    EXPECT_EQ(rect(2).width(), bar.width());
    EXPECT_GT(rect(2).height(), bar.height());
}

// Those of a letter, say, whoever has made it.
TEST_F(LayoutMode, TextsThatBreakAtTheSidesOfTheirBoxesGoOnDoingSo) {
    const Text line = "siamo lieti di invitarla alla festa che daremo in giardino. ";
    const struct {
        Text text;
        bool breaks;
    } cases[] = {{"Cara amica,\r" + line + line + "\rA presto", true},
                 {"Gentile <<Nome>>,\r" + line + line + "\rA presto", true},
                 {"Gentile <<Nome>>,\r" + line + line + "\r\r\r\r\r\r\r\rA presto", true}, // the box is full
                 {"Gentile <<Nome>>,\r<<Città>>\rA presto", true},                         // they may be long
                 {"Via Roma 1\rBologna", false}};
    for (const auto &[text, breaks] : cases) {
        const auto add = [&] {
            editor().change([&](Layout &layout, Selection &selection) {
                const int index =
                    addText(designer.document(), layout, text, {10, 100, 260, 240},
                            textFormat(designer.document(), {ApplicationFont, 12, Face::Plain}));
                arrange(layout);
                selection = {layout.objects[size_t(index)].id};
            });
        };
        const auto isKept = [&] { return rect(2).width() == 250; };
        add();
        const LaidObject before = layout().objects[2];
        for (int twice = 0; twice < 2; ++twice) {
            designer.key(Qt::Key_Return);
            designer.type((", " + line).c_str());
            designer.key(Qt::Key_Escape);
            EXPECT_EQ(isKept(), breaks) << text;
        }
        designer.key(Qt::Key_Delete);
        add();
        CharStyle large;
        large.text.size = 72;
        ASSERT_EQ(textTarget(&designer.window()).setStyle(StyleSize, large), 0);
        EXPECT_EQ(isKept(), breaks) << text;
        designer.key(Qt::Key_Z, Qt::ControlModifier);
        EXPECT_EQ(rect(2), before.rect);
        EXPECT_EQ(layout().objects[2].textFlags, before.textFlags);
        designer.key(Qt::Key_Delete);
    }
}

// Signs that stand for values take the room of those.
TEST_F(LayoutMode, TextsHaveRoomForTheirValues) {
    for (const char *text : {"Bologna, //", "Alle ::", "Record @@"}) {
        editor().tool = Tool::Text;
        designer.clickAt(at(200, 60));
        designer.type(text);
        designer.key(Qt::Key_Escape);
        const LaidObject &object = layout().objects.back();
        const Text value =
            text[0] == 'B'   ? "Bologna, " + CurrentDateTimeText(DateType, designer.document().formats())
            : text[0] == 'A' ? "Alle " + CurrentDateTimeText(TimeType, designer.document().formats())
                             : "Record 1234";
        EXPECT_GE(object.rect.width(), widthFor(designer.document(), value, object.data.field.text) - 2)
            << text;
        EXPECT_LT(object.rect.height(), 2 * object.data.field.text.lineHeight) << text;
        designer.key(Qt::Key_Delete);
    }
}

TEST_F(LayoutMode, WhatChangesNothingIsNoStepToUndo) {
    const int height = layout().parts[1].height;
    editor().selectPart(1);
    QWidget *tools = designer.window().widget()->window()->findChild<QWidget *>("tools");
    auto *box = tools->findChild<QDoubleSpinBox *>("place5");
    box->setFocus();
    box->selectAll();
    QTest::keyClicks(box, "0,1"); // less than its fields need
    QTest::keyClick(box, Qt::Key_Return);
    const int least = layout().parts[1].height;
    EXPECT_LT(least, height);
    designer.window().window().widget()->setFocus(); // leaving the box stores nothing more
    editor().change([](Layout &layout, Selection &) { setPartHeight(layout, 1, layout.parts[1].height); });
    designer.key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(layout().parts[1].height, height);

    documents::Answers answers;
    editor().selectPart(0);
    designer.key(Qt::Key_Delete);
    designer.key(Qt::Key_Delete);
    EXPECT_EQ(layout().parts.size(), 1u) << "the next part is not meant";
    EXPECT_EQ(editor().part(), -1);
}

TEST_F(LayoutMode, TextsOfButtonsAndGroupsCanBeChanged) {
    int button = 0, group = 0;
    editor().change([&](Layout &layout, Selection &) {
        addButton(designer.document(), layout, "Avanti", {200, 100, 300, 124}, Step::Beep);
        const int text = addText(designer.document(), layout, "Uno", {200, 150, 230, 170},
                                 defaultFormats(designer.document()).text);
        const int shape =
            addShape(layout, LayoutObject::Rectangle, {240, 150, 260, 170}, {2, 1, Black, 1, 0, White});
        arrange(layout);
        button = layout.objects[size_t(text) - 1].id;
        group = *design::group(layout, {layout.objects[size_t(text)].id, layout.objects[size_t(shape)].id})
                     .begin();
    });
    const auto textOf = [&](size_t index) { return layout().objects[index].data.text.text; };
    editor().select({button});
    {
        dialogs::User user({[] {
                                auto *title = qobject_cast<QLineEdit *>(dialogs::item(4));
                                EXPECT_EQ(title->text(), "Avanti");
                                title->setText("Indietro");
                            },
                            [] { dialogs::click(1); }});
        designer.key(Qt::Key_Return);
    }
    EXPECT_EQ(textOf(3), "Indietro");
    EXPECT_EQ(layout().objects[size_t(indexOf(layout(), button))].stepCode, Step::Beep);
    editor().select({group});
    designer.key(Qt::Key_Return);
    EXPECT_EQ(editor().selection(), Selection{group});
    designer.type("Uno e due"); // over all of it
    designer.key(Qt::Key_Escape);
    EXPECT_EQ(textOf(6), "Uno e due");
    EXPECT_GE(layout().objects[size_t(indexOf(layout(), group))].rect.right, rect(6).right);

    // With the text tool too. Only to the right, or the button would leave the row of a portal.
    const size_t count = layout().objects.size();
    for (const auto &[place, index] : {std::pair(at(250, 112), 3), {at(205, 160), 6}}) {
        editor().tool = Tool::Text;
        designer.clickAt(place);
        designer.key(Qt::Key_A, Qt::ControlModifier);
        designer.type("Torna all'elenco di tutti i clienti");
        designer.key(Qt::Key_Escape);
        EXPECT_EQ(layout().objects.size(), count);
        EXPECT_EQ(textOf(size_t(index)), "Torna all'elenco di tutti i clienti");
        EXPECT_EQ(rect(index).left, 200);
        EXPECT_GT(rect(index).right, 300);
    }
}

TEST_F(LayoutMode, ToolsAreReachedByKeyboard) {
    designer.choose(23, 23);
    EXPECT_EQ(QApplication::focusWidget()->objectName(), "tool0");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Right);
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Right);
    EXPECT_EQ(QApplication::focusWidget()->objectName(), "tool2");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Space);
    EXPECT_EQ(editor().tool, Tool::Line);
    EXPECT_EQ(designer.keys(), designer.window().window().widget());
    designer.choose(23, 23);
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Escape);
    EXPECT_EQ(designer.keys(), designer.window().window().widget());
}

TEST_F(LayoutMode, BackFromAnotherFileTheLayoutHasTheKeys) {
    editor().select({id(0)});
    QWidget *canvas = designer.window().window().widget();
    QTemporaryDir folder;
    const QString other = folder.filePath("Altra.TB3");
    ASSERT_EQ(maker::make("field Nome text\n", other.toStdString()), "");
    designer.shell().open({other});
    designer.settle();
    ASSERT_NE(designer.window().window().widget(), canvas);
    designer.shell().frame().findChild<QTabBar *>()->setCurrentIndex(0);
    designer.settle();
    ASSERT_EQ(designer.window().window().widget(), canvas);
    EXPECT_EQ(designer.keys(), canvas);
}

TEST_F(LayoutMode, DrawnFieldsHoldALine) {
    editor().tool = Tool::Field;
    dialogs::User user({[] { QTest::keyClick(dialogs::item(5), Qt::Key_Down); }, [] { dialogs::click(1); }});
    designer.drag(at(200, 200), at(300, 203));
    ASSERT_EQ(layout().objects.size(), 4u) << "with its name";
    EXPECT_EQ(layout().objects[2].data.text.text, "Stessi::Nome");
    EXPECT_GE(rect(2).width(),
              widthFor(designer.document(), "Stessi::Nome", layout().objects[2].data.field.text));
    EXPECT_FALSE(layout().objects[2].textFlags & Merges) << "no time of day in it";
    EXPECT_GE(rect(3).height(), layout().objects[3].data.field.text.lineHeight);
    EXPECT_EQ(layout().derived.tabOrder.size(), 2u) << "the tab key stays in this file";
    for (const auto &[added, merges] : {std::pair(":", false), {" ::", true}}) {
        editor().select({id(2)});
        designer.key(Qt::Key_Return);
        designer.key(Qt::Key_End);
        designer.type(added);
        designer.key(Qt::Key_Escape);
        EXPECT_EQ(bool(layout().objects[2].textFlags & Merges), merges) << added;
    }
}

TEST_F(LayoutMode, BoxesOfOneLineGrowWithTheirFont) {
    const auto line = [&] { return int(layout().objects[0].data.field.text.lineHeight); };
    const auto setSize = [&](int16_t size) {
        CharStyle style;
        style.text.size = size;
        ASSERT_EQ(textTarget(&designer.window()).setStyle(StyleSize, style), 0);
    };
    for (const auto &[higher, grows] : {std::pair(6, true), {20, false}}) { // new files have them 6 higher
        const int height = line() + higher;
        editor().change([&](Layout &layout, Selection &selection) {
            layout.objects[0].rect.bottom = int16_t(layout.objects[0].rect.top + height);
            selection = {layout.objects[0].id};
        });
        setSize(24);
        EXPECT_EQ(rect(0).height(), grows ? line() + 6 : height);
        setSize(12);
    }
}

// What stands in the middle of its box leaves no room below it.
TEST_F(LayoutMode, FieldsOfSeveralLinesThatCloseUpBeginAtTheTop) {
    constexpr uint16_t InTheMiddle = 0x0080;
    for (const auto &[height, stays] : {std::pair(18, true), {80, false}}) {
        editor().change([height = height](Layout &layout, Selection &selection) {
            LaidObject &field = layout.objects[1];
            field.rect.bottom = int16_t(field.rect.top + height);
            field.data.field.text.flags |= InTheMiddle;
            field.options &= uint16_t(~SlidesUp);
            selection = {field.id};
        });
        dialogs::User user({[] { dialogs::click(3); }, [] { dialogs::click(1); }});
        designer.choose(Do::ObjectPrinting.menu, Do::ObjectPrinting.item);
        EXPECT_TRUE(layout().objects[1].options & SlidesUp);
        EXPECT_EQ(bool(layout().objects[1].data.field.text.flags & InTheMiddle), stays);
    }
}

// Some fields have no number when all is done: they get one, are left out, or the person goes on.
TEST_F(LayoutMode, TheQuestionOnTheTabOrderHasThreeAnswers) {
    const auto numbers = [&] {
        std::vector<int> all;
        for (const LaidObject &object : layout().objects)
            all.push_back(object.data.tabOrder.empty() ? -1 : object.data.tabOrder[0]);
        return all;
    };
    documents::Answers answers;
    answers.choices = {3, 2, 1};
    designer.choose(23, 15);
    designer.clickAt(at(20, 140)); // the second field
    designer.key(Qt::Key_Return);
    EXPECT_NE(numbers(), (std::vector<int>{0, 1})) << "given up";
    designer.key(Qt::Key_Return);
    EXPECT_EQ(numbers(), (std::vector<int>{0, 1}));
    designer.choose(23, 15);
    designer.key(Qt::Key_Return);
    EXPECT_EQ(numbers(), (std::vector<int>{2, 1}));
    EXPECT_EQ(answers.asked, (std::vector<int>{3650, 3650, 3650}));
}

TEST_F(LayoutMode, NumbersOfTheTabOrderAreStoredBeforeAnotherLayoutOrModeComes) {
    const std::vector<LayoutName> names = layoutNames(designer.document());
    const auto second = [&] {
        return loadLayout(designer.document(), names[0].key)->objects[1].data.tabOrder;
    };
    documents::Answers answers;
    designer.choose(23, 15); // only looked at
    ASSERT_TRUE(designer.window().goToLayout(names[1].key));
    ASSERT_TRUE(designer.window().goToLayout(names[0].key));
    EXPECT_EQ(second(), std::vector<uint16_t>{});
    EXPECT_EQ(answers.asked, std::vector<int>{});
    answers.choices = {3, 2, 2};
    designer.choose(23, 15);
    designer.clickAt(at(20, 140)); // the second field
    EXPECT_FALSE(designer.window().goToLayout(names[1].key)) << "the person goes on";
    ASSERT_TRUE(designer.window().goToLayout(names[1].key));
    EXPECT_EQ(second(), std::vector<uint16_t>{1});
    ASSERT_TRUE(designer.window().goToLayout(names[0].key));
    designer.choose(23, 15);
    designer.clickAt(at(20, 140));
    designer.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
    EXPECT_EQ(designer.window().mode(), windows::Browse);
    EXPECT_EQ(second(), std::vector<uint16_t>{0}) << "a second click takes it back";
    designer.choose(Do::DrawMode.menu, Do::DrawMode.item);
    designer.choose(23, 15);
    designer.clickAt(at(20, 140));
    answers.choices = {3, 2};
    designer.choose(Do::Close.menu, Do::Close.item);
    ASSERT_TRUE(frontWindow()) << "the person goes on";
    designer.choose(Do::Close.menu, Do::Close.item);
    Document *closed = openDocument(designer.path()).valueOr(nullptr);
    ASSERT_TRUE(closed);
    EXPECT_EQ(loadLayout(*closed, names[0].key)->objects[1].data.tabOrder, std::vector<uint16_t>{1});
    closeDocument(*closed);
}

TEST_F(LayoutMode, FieldsThatGoWhileTheTabOrderIsSetLeaveNoNumbersToOthers) {
    designer.choose(23, 15);
    designer.clickAt(at(20, 140)); // the second field
    Layout without = *loadLayout(designer.document(), layout().key);
    without.objects.erase(without.objects.begin());
    {
        Action action;
        ASSERT_FALSE(saveLayout(designer.document(), without));
        ASSERT_FALSE(action.commit());
    }
    designer.clickAt(at(20, 140));
    designer.key(Qt::Key_Return);
    ASSERT_EQ(layout().objects.size(), 1u);
    EXPECT_EQ(layout().objects[0].data.tabOrder, std::vector<uint16_t>{1});
}

TEST_F(LayoutMode, PressedSeveralTimesTheTabOrderAsksOnce) {
    designer.choose(23, 15);
    designer.clickAt(at(20, 140));
    auto *ok = designer.window().window().widget()->window()->findChild<QPushButton *>("tabs0");
    std::set<QWidget *> asked;
    int ticks = 0;
    QTimer person;
    QObject::connect(&person, &QTimer::timeout, [&] {
        QWidget *question = dialogs::front();
        if (!question) return;
        asked.insert(question);
        if (++ticks % 5 == 0) QTest::keyClick(question, Qt::Key_Return);
    });
    person.start(20);
    for (int i = 0; i < 3; ++i)
        ok->click();
    designer.settle();
    EXPECT_TRUE(QTest::qWaitFor([&] { return !asked.empty() && !dialogs::isDialogUp(); }));
    EXPECT_EQ(asked.size(), 1u);
}

TEST_F(LayoutMode, MoreRepetitionsAskForRoom) {
    editor().change([&](Layout &layout, Selection &) {
        addField(designer.document(), layout, designer.field("Tel"), {10, 300, 110, 320});
    });
    const Rect16 before = rect(2);
    const int height = layout().height();
    for (const int answer : {2, 1}) {
        editor().select({id(2)});
        dialogs::User user({[] {
                                qobject_cast<QLineEdit *>(dialogs::item(15))->selectAll();
                                QTest::keyClicks(dialogs::item(15), "4");
                            },
                            [] { dialogs::click(1); }, [answer] { dialogs::click(answer); }});
        designer.choose(Do::FieldDisplay.menu, Do::FieldDisplay.item);
        EXPECT_EQ(rect(2).height(), answer == 1 ? 80 : before.height());
        EXPECT_EQ(layout().height(), answer == 1 ? 380 : height);
    }
}

TEST_F(LayoutMode, EachFieldShowsAsManyRepetitionsAsItHas) {
    editor().change([&](Layout &layout, Selection &) {
        for (const char *name : {"Nome", "Tel"})
            addField(designer.document(), layout, designer.field(name), {10, 120, 110, 140});
    });
    editor().select({id(2), id(3)});
    dialogs::User user({[] {
                            qobject_cast<QLineEdit *>(dialogs::item(15))->selectAll();
                            QTest::keyClicks(dialogs::item(15), "3");
                        },
                        [] { dialogs::click(1); }});
    designer.choose(Do::FieldDisplay.menu, Do::FieldDisplay.item);
    EXPECT_EQ(layout().objects[2].repetitions, 1);
    EXPECT_EQ(layout().objects[3].repetitions, 3);
    EXPECT_EQ(rect(2).height(), 20);
    EXPECT_EQ(rect(3).height(), 60);
}

TEST_F(LayoutMode, AListOfChoicesStaysOne) {
    editor().change([&](Layout &layout, Selection &) {
        layout
            .objects[size_t(
                addField(designer.document(), layout, designer.field("Nome"), {10, 120, 110, 140}))]
            .displayStyle = SelectList;
    });
    editor().select({id(2)});
    dialogs::User user({[] { dialogs::click(8); }, [] { dialogs::click(1); }});
    designer.choose(Do::FieldDisplay.menu, Do::FieldDisplay.item);
    EXPECT_TRUE(layout().objects[2].fieldOptions & NoEntry);
    EXPECT_EQ(layout().objects[2].displayStyle, SelectList);
}

TEST_F(LayoutMode, OnlyMenusAndListsOfferToChangeTheirValues) {
    for (const auto &[style, offers] : {std::pair(PopupList, true),
                                        {PopupMenu, true},
                                        {CheckBoxes, false},
                                        {RadioButtons, false},
                                        {SelectList, true}}) {
        editor().change([style = style](Layout &layout, Selection &selection) {
            layout.objects[0].displayStyle = style;
            selection = {layout.objects[0].id};
        });
        dialogs::User user({[style = style, offers = offers] {
            EXPECT_EQ(dialogs::item(10)->isEnabled(), offers) << int(style);
            dialogs::click(2);
        }});
        designer.choose(Do::FieldDisplay.menu, Do::FieldDisplay.item);
    }
    LayoutObject buttons; // made from a menu that offered it
    buttons.fieldOptions = OfferOther | OfferEdit;
    const Bytes list = itemByName(designer.document(), ItemStore::ValueLists, "Colori");
    const Answer<std::vector<Choice>> drawn = NameSource(designer.document()).choices(list, buttons);
    ASSERT_TRUE(drawn);
    EXPECT_EQ(drawn->size(), 2u);
    EXPECT_EQ(drawn->back().kind, Choice::Other);
}

// Another layout may be chosen while one is drawn.
TEST(LayoutRights, WhatMayNotBeDrawnStaysAsItIs) {
    documentSettings().passwordRounds = 1;
    Designer designer("field Nome text\nlayout Sua\n  body 300\n    field Nome 10 10 100 28\nlayout Letta\n  "
                      "body 300\n    field Nome 10 10 100 28\n"
                      "layout Fissa\n  body 300\n    field Nome 10 10 100 28\ngroup Banco\n  layout Letta "
                      "read only\npassword capo full access\n"
                      "password banco edit create design group Banco default\n");
    Document &document = designer.document();
    const std::vector<LayoutName> names = layoutNames(document);
    {
        Action action;
        Layout fixed = *loadLayout(document, names[2].key);
        fixed.header.flags |= Unchangeable;
        ASSERT_FALSE(saveLayout(document, fixed));
        ASSERT_FALSE(action.commit());
    }
    designer.choose(Do::DrawMode.menu, Do::DrawMode.item);
    ASSERT_EQ(designer.window().mode(), windows::LayoutMode);
    Editor &editor = editorOf(document);
    const std::vector<size_t> left = {0, 1, 1};
    for (size_t i = 0; i < names.size(); ++i) {
        ASSERT_TRUE(designer.window().goToLayout(names[i].key));
        designer.settle();
        dialogs::User user(i ? std::vector<std::function<void()>>{[] { dialogs::click(1); }}
                             : std::vector<std::function<void()>>());
        editor.select({editor.layout().objects[0].id});
        designer.key(Qt::Key_Delete);
        EXPECT_EQ(loadLayout(document, names[i].key)->objects.size(), left[i]) << i;
    }
    ASSERT_FALSE(ApplyPassword(document, "capo"));
    ASSERT_TRUE(designer.window().goToLayout(names[1].key));
    designer.choose(Do::DuplicateLayout.menu, Do::DuplicateLayout.item);
    ASSERT_EQ(layoutNames(document).size(), 4u);
    ASSERT_FALSE(ApplyPassword(document, "banco"));
    EXPECT_EQ(layoutAccess(document, layoutNames(document)[3].key), ReadOnlyAccess) << "a copy opens nothing";
}

// Texts, menus and keys are those of the window in front.
TEST_F(LayoutMode, TwoSolutionsKeepApart) {
    QTemporaryDir folder;
    const QString other = folder.filePath("Altra.TB3");
    ASSERT_EQ(maker::make("field Voce text\nlayout Sua\n  body 200\n    field Voce 10 10 100 28\n",
                          other.toStdString()),
              "");
    Document &first = designer.document();
    designer.shell().open({other});
    designer.settle();
    Document &second = designer.document();
    ASSERT_NE(&first, &second);
    designer.choose(Do::DrawMode.menu, Do::DrawMode.item);
    for (Document *front : {&first, &second, &first}) {
        Document *behind = front == &first ? &second : &first;
        windowOf(*front)->window().select();
        designer.settle();
        const size_t here = editorOf(*front).layout().objects.size(),
                     there = editorOf(*behind).layout().objects.size();
        editorOf(*front).select({editorOf(*front).layout().objects[0].id});
        editorOf(*behind).select({editorOf(*behind).layout().objects[0].id});
        dialogs::User user({[] { dialogs::click(1); }});
        designer.choose(DuplicateObjects.menu, DuplicateObjects.item);
        designer.choose(Do::StyleMenu, 2);
        EXPECT_EQ(editorOf(*front).layout().objects.size(), here + 1);
        EXPECT_EQ(editorOf(*behind).layout().objects.size(), there);
        EXPECT_TRUE(editorOf(*front).layout().objects.back().data.field.text.face & Face::Bold);
        EXPECT_FALSE(editorOf(*behind).layout().objects[0].data.field.text.face & Face::Bold);
    }
    closeDocument(second);
}

// They mean the records.
TEST(LayoutRights, ScriptsLeaveWhatIsDrawnAlone) {
    Designer designer((std::string(Card) + "script Pulisci\n  clear in Nome\n").c_str());
    designer.choose(Do::DrawMode.menu, Do::DrawMode.item);
    Editor &editor = editorOf(designer.document());
    editor.select({editor.layout().objects[0].id});
    const size_t drawn = editor.layout().objects.size();
    const Bytes script = scripts::scriptByName(designer.document(), "Pulisci");
    ASSERT_FALSE(scripts::startScript(designer.document(), script));
    scripts::runToEnd();
    EXPECT_EQ(designer.window().mode(), windows::Browse);
    EXPECT_EQ(designer.window().layout().objects.size(), drawn);
    EXPECT_EQ(designer.value("Nome"), "");
}

TEST(LayoutHits, HollowShapesAreHitNearTheirLines) {
    Layout layout;
    addPart(layout, Body, 500);
    const Rect16 box{100, 100, 200, 160};
    const GraphicAttributes hollow{2, 1, Black, 1, 0, White}, filled{2, 1, Black, 2, 0, White};
    const struct {
        LayoutObject::Kind kind;
        const GraphicAttributes &look;
        Point16 at;
        bool nearby, exactly;
    } cases[] = {
        {LayoutObject::Rectangle, hollow, {150, 130}, false, true},
        {LayoutObject::Rectangle, filled, {150, 130}, true, true},
        {LayoutObject::Rectangle, hollow, {99, 130}, true, false},
        {LayoutObject::Oval, hollow, {150, 130}, false, true},
        {LayoutObject::Oval, hollow, {102, 102}, false, false},
        {LayoutObject::FallingLine, hollow, {150, 130}, true, true},
        {LayoutObject::FallingLine, hollow, {190, 106}, false, false},
        {LayoutObject::RisingLine, hollow, {190, 106}, true, true},
    };
    for (const auto &one : cases) {
        const int index = addShape(layout, one.kind, box, one.look);
        EXPECT_EQ(isOn(layout, index, one.at, {}, false), one.nearby) << int(one.kind) << ' ' << one.at.h;
        EXPECT_EQ(isOn(layout, index, one.at, {}, true), one.exactly) << int(one.kind) << ' ' << one.at.h;
    }
}

} // namespace
} // namespace design
