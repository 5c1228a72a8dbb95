#include "runtime/design/editor.h"
#include "runtime/design/taborder.h"

#include "runtime/layouts/taborder.h"
#include "tools/tbmake/maker.h"

#include <QBuffer>
#include <QImage>
#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <random>

namespace design {
namespace {

constexpr char Source[] = R"(
field Nome text
field Prezzo number
layout Scheda
  header 40
    text "Listino" 10 10 120 26
  body 200
    field Nome 10 50 200 66
    field Prezzo 10 80 200 96
    line 10 110 200 110
  footer 30
)";

struct Drawing {
    Drawing() {
        EXPECT_EQ(maker::make(Source, path()), "");
        document = openDocument(path()).valueOr(nullptr);
        editor().open(*loadLayout(*document, layoutNames(*document)[0].key));
    }
    ~Drawing() { closeDocument(*document); }
    std::string path() const { return folder.filePath("Prova.TB3").toStdString(); }
    Editor &editor() { return editorOf(*document); }
    const Layout &layout() { return editor().layout(); }

    QTemporaryDir folder;
    Document *document = nullptr;
};

// All that people see and that a button does; keys that the file gives are its own business.
std::string contentsOf(const Layout &layout, Document &document) {
    std::string all;
    for (const LayoutPart &part : layout.parts)
        all += std::to_string(part.kind) + ":" + std::to_string(part.height) + " ";
    for (const LaidObject &object : layout.objects) {
        LayoutObject plain = object;
        plain.dataKey.clear();
        FieldFormat format = object.data.field;
        if (object.kind != LayoutObject::Field) { // texts keep their text's format only
            format = {};
            format.text = object.data.field.text;
        }
        all += "\n" + toStored(LayoutObjects{plain}) + "|" + object.data.text.text + "|" + toStored(format) +
               "|";
        if (object.kind != LayoutObject::Graphic) continue;
        LaidObject held = object;
        if (!held.data.picture) holdPicture(document, held);
        if (!held.data.picture) {
            ADD_FAILURE() << "a picture is gone";
            continue;
        }
        for (const ItemPart &part : held.data.picture->parts())
            all += part.type + part.data;
    }
    return all;
}

Rect16 shifted(Rect16 r, int dh, int dv) {
    return {int16_t(r.left + dh), int16_t(r.top + dv), int16_t(r.right + dh), int16_t(r.bottom + dv)};
}

TEST(Editing, GroupsStackAndMoveAsOne) {
    Drawing drawing;
    Editor &editor = drawing.editor();
    const std::vector<Block> blocks = blocksOf(drawing.layout());
    ASSERT_EQ(blocks.size(), 4u);
    const int title = idOf(drawing.layout(), blocks[0]), name = idOf(drawing.layout(), blocks[1]);
    editor.select({title, name});
    editor.change([](Layout &layout, Selection &selection) { selection = group(layout, selection); });
    ASSERT_EQ(editor.selection().size(), 1u);
    EXPECT_EQ(blocksOf(drawing.layout()).size(), 3u);

    const Rect16 before = boundsOf(drawing.layout(), editor.selection());
    editor.change([](Layout &layout, Selection &selection) { moveBy(layout, selection, 5, 7); });
    EXPECT_EQ(boundsOf(drawing.layout(), editor.selection()), shifted(before, 5, 7));
    editor.change([](Layout &layout, Selection &selection) { restack(layout, selection, true, false); });
    EXPECT_EQ(idOf(drawing.layout(), blocksOf(drawing.layout()).back()), *editor.selection().begin());

    editor.change([](Layout &layout, Selection &selection) { setLocked(layout, selection, true); });
    const std::string locked = contentsOf(drawing.layout(), *drawing.document);
    editor.change([](Layout &layout, Selection &selection) {
        moveBy(layout, selection, 5, 7);
        remove(layout, selection);
        selection = ungroup(layout, selection);
    });
    EXPECT_EQ(contentsOf(drawing.layout(), *drawing.document), locked) << "locked objects stay as they are";
    editor.change([](Layout &layout, Selection &selection) {
        setLocked(layout, selection, false);
        selection = ungroup(layout, selection);
    });
    EXPECT_EQ(editor.selection(), (Selection{title, name})) << "the members have their ids still";
}

TEST(Editing, ObjectsAlignToLockedOnesAndSpread) {
    Layout layout;
    addPart(layout, Body, 500);
    for (const int left : {10, 40, 100})
        addShape(layout, LayoutObject::Rectangle,
                 {int16_t(left), int16_t(left), int16_t(left + 10), int16_t(left + 10)}, {});
    arrange(layout);
    const Selection all{1, 2, 3};
    Layout spread = layout;
    align(spread, all, Align::Spread, Align::None);
    EXPECT_EQ(spread.objects[1].rect.left, 55);
    setLocked(layout, {3}, true);
    align(layout, all, Align::Start, Align::Middle);
    EXPECT_EQ(layout.objects[0].rect, layout.objects[2].rect);
    EXPECT_EQ(layout.objects[1].rect.left, 100);
}

TEST(Editing, PlacesSnap) {
    EXPECT_EQ(snap({8, -9}, 6), (Point16{6, -12}));
    EXPECT_EQ(snap({9, 3}, 6), (Point16{12, 6}));
    EXPECT_EQ(snap({9, 3}, 1), (Point16{9, 3}));
    EXPECT_EQ(snapToGuide(45, 145, 40), -5);
    EXPECT_EQ(snapToGuide(46, 146, 40), 0);
    EXPECT_EQ(snapToGuide(0, 80, 46), 6) << "the middle reaches a little further";
}

TEST(Editing, PartsTakeTheirObjectsAlong) {
    Layout layout;
    addPart(layout, Header, 40);
    addPart(layout, Body, 100);
    addPart(layout, Footer, 20);
    for (const int top : {10, 60, 145})
        addShape(layout, LayoutObject::Rectangle, {0, int16_t(top), 10, int16_t(top + 5)}, {});
    arrange(layout);
    const auto tops = [&] {
        return std::vector<int>{layout.objects[0].rect.top, layout.objects[1].rect.top,
                                layout.objects[2].rect.top};
    };
    LayoutPart summary;
    summary.kind = LeadingSummary, summary.height = 30, summary.breakField = Bytes(1, '\1');
    insertPart(layout, summary);
    EXPECT_EQ(tops(), (std::vector{10, 90, 175}));
    EXPECT_FALSE(mayMovePart(layout, 1, 0)) << "the header stays the first one";
    ASSERT_TRUE(mayMovePart(layout, 1, 2));
    ASSERT_TRUE(movePart(layout, 1, 2));
    EXPECT_EQ(layout.parts[2].kind, TrailingSummary) << "it stands below the body now";
    EXPECT_EQ(tops(), (std::vector{10, 60, 175}));

    setPartHeight(layout, 1, 60, true); // the boundary alone
    EXPECT_EQ(layout.parts[2].height, 70);
    EXPECT_EQ(tops(), (std::vector{10, 60, 175}));
    splitPart(layout, summary, 1, 50);
    EXPECT_EQ(layout.parts[1].height, 10);
    EXPECT_EQ(layout.parts[2].height, 50);
    EXPECT_FALSE(movePart(layout, 1, 2)) << "two that trail by the same field";
    removePart(layout, 0, true);
    EXPECT_EQ(layout.objects.size(), 2u);
    EXPECT_EQ(layout.objects[0].rect.top, 20);
}

TEST(Editing, GroupsFollowTheirMembers) {
    Layout layout;
    addPart(layout, Body, 500);
    for (const int left : {10, 40})
        addShape(layout, LayoutObject::Rectangle, {int16_t(left), 10, int16_t(left + 10), 20}, {});
    arrange(layout);
    const Selection inner = group(layout, {1, 2});
    layout.objects[2].rect.right += 10;
    fitGroups(layout);
    EXPECT_EQ(boundsOf(layout, inner).right, 60);
    layout.objects.erase(layout.objects.begin() + 1, layout.objects.begin() + 3);
    fitGroups(layout);
    EXPECT_TRUE(layout.objects.empty()) << "a group of nothing is none";
}

TEST(Editing, TabsAreNumberedByClicks) {
    Layout layout;
    addPart(layout, Body, 500);
    for (const int repetitions : {1, 1, 3, 3}) {
        LaidObject field;
        field.kind = LayoutObject::Field;
        const auto top = int16_t(10 + 70 * layout.objects.size());
        field.rect = {10, top, 100, int16_t(top + 60)};
        field.repetitions = int16_t(repetitions);
        layout.objects.push_back(field);
    }
    arrange(layout);
    TabNumbers tabs(layout); // by place: 0, 1, then three of each
    const auto numbers = [&] {
        std::vector<int> all;
        for (const TabNumbers::Place &place : tabs.places())
            all.push_back(place.number);
        return all;
    };
    EXPECT_TRUE(tabs.click(1) && tabs.click(0));
    EXPECT_FALSE(tabs.click(1)) << "that would leave a gap";
    EXPECT_TRUE(tabs.click(0) && tabs.click(0)) << "taken back and given again";
    // Two fields with repetitions: first all first ones, then all second ones.
    EXPECT_TRUE(tabs.click(2) && tabs.click(2) && tabs.click(5) && tabs.click(2));
    EXPECT_EQ(numbers(), (std::vector{2, 1, 3, 5, 7, 4, 6, 8}));
    EXPECT_TRUE(tabs.isWhole() && tabs.click(7) && tabs.setNumber(1)) << "typed for the one clicked last";
    EXPECT_EQ(numbers(), (std::vector{2, 0, 3, 5, 7, 4, 6, 1}));
    tabs.store(layout);
    EXPECT_EQ(layout.objects[1].data.tabOrder, std::vector<uint16_t>{0}) << "the tab key passes it by";
    EXPECT_EQ(layout.objects[3].data.tabOrder, (std::vector<uint16_t>{4, 6, 1}));
}

// Else a choice in the field before leads into another file's record, and the next word typed changes it.
TEST(Editing, TheTabKeyPassesRelatedFieldsThatComeToStandOutsidePortals) {
    Layout layout;
    addPart(layout, Body, 500);
    const auto add = [&](const char *relationship, int top) {
        LaidObject field;
        field.kind = LayoutObject::Field;
        field.relationship = relationship;
        field.rect = {10, int16_t(top), 100, int16_t(top + 20)};
        layout.objects.push_back(field);
    };
    Layout before;
    const auto order = [&] { // by the objects' indexes
        arrange(layout);
        passRelated(std::exchange(before, layout), layout);
        arrange(layout);
        std::vector<int> all;
        for (const TabPlace &place : layout.derived.tabOrder)
            all.push_back(place.object);
        return all;
    };
    addPortal(layout, "r", {0, 300, 200, 400}, 2);
    add("", 10);
    add("r", 40);
    arrange(layout);
    before = layout; // the second field has been there for years
    add("r", 70);
    add("r", 100);
    add("r", 310);
    layout.objects[4].data.tabOrder = {0}; // by a person
    EXPECT_EQ(order(), (std::vector<int>{1, 2, 5}));
    for (const size_t moved : {2, 3, 4})
        layout.objects[moved].rect = offsetRect(layout.objects[5].rect, int(moved), 0);
    EXPECT_EQ(order(), (std::vector<int>{1, 5, 2, 3}));
    layout.objects[2].rect.top = 40, layout.objects[2].rect.bottom = 60;
    EXPECT_EQ(order(), (std::vector<int>{1, 5, 3})) << "out of the portal again";
    layout.objects[1].relationship = "r"; // it shows another field now
    EXPECT_EQ(order(), (std::vector<int>{5, 3}));
}

// What is drawn is what the file has, and every action can be taken back and done again.
TEST(Editing, ALongSessionKeepsMemoryAndFileAlike) {
    Drawing drawing;
    Editor &editor = drawing.editor();
    std::mt19937 random(7);
    const auto upTo = [&](int most) { return int(random() % unsigned(most)); };
    Bytes picture;
    {
        QByteArray png;
        QBuffer buffer(&png);
        QImage(9, 7, QImage::Format_Mono).save(&buffer, "PNG");
        picture.assign(png.constData(), size_t(png.size()));
    }
    using Apply = std::function<void(Layout &, Selection &)>;
    const Apply actions[] = {
        [&](Layout &l, Selection &s) { moveBy(l, s, upTo(40) - 20, upTo(40) - 20); },
        [&](Layout &l, Selection &s) {
            resize(*drawing.document, l, s, boundsOf(l, s), shifted(boundsOf(l, s), upTo(9), upTo(9)),
                   upTo(2), upTo(2));
        },
        [&](Layout &l, Selection &s) { s = duplicate(l, s, 6, 6); },
        [&](Layout &l, Selection &s) { s = group(l, s); },
        [&](Layout &l, Selection &s) { s = ungroup(l, s); },
        [&](Layout &l, Selection &s) { restack(l, s, upTo(2), upTo(2)); },
        [&](Layout &l, Selection &s) { setLocked(l, s, upTo(3) == 0); },
        [&](Layout &l, Selection &s) { align(l, s, Align(upTo(5)), Align(upTo(5))); },
        [&](Layout &l, Selection &) {
            addShape(l, LayoutObject::Kind(LayoutObject::RisingLine + upTo(5)), {10, 20, 60, 50}, {});
        },
        [&](Layout &l, Selection &) { addPicture(l, {10, 20, 60, 50}, picture); },
        [&](Layout &l, Selection &) {
            addText(*drawing.document, l, "Uno", {10, 20, 60, 50}, defaultFormats(*drawing.document).text);
        },
        [&](Layout &l, Selection &) { setPartHeight(l, upTo(int(l.parts.size())), upTo(300), upTo(2)); },
        [&](Layout &l, Selection &s) { turn(l, s, 900 * (1 + upTo(3))); },
        [&](Layout &l, Selection &) {
            if (l.parts.size() > 4) return removePart(l, upTo(int(l.parts.size())), upTo(2));
            LayoutPart part;
            part.kind = uint8_t(upTo(TitleFooter + 1)), part.height = int16_t(1 + upTo(200));
            insertPart(l, part);
        },
        [&](Layout &l, Selection &s) {
            if (l.objects.size() > 12) remove(l, s);
        },
        [&](Layout &l, Selection &) {
            if (l.objects.size() > 60)
                remove(l, [&] {
                    Selection all;
                    for (const Block &b : blocksOf(l))
                        all.insert(idOf(l, b));
                    return all;
                }());
        },
    };
    constexpr int Usual = 1500;
    const int steps = std::max(Usual, qEnvironmentVariableIntValue("DRAW_STEPS")); // more, to be thorough
    for (int step = 0; step < steps; ++step) {
        Selection some;
        for (const Block &block : blocksOf(drawing.layout()))
            if (upTo(3) == 0) some.insert(idOf(drawing.layout(), block));
        editor.select(some);
        const std::string before = contentsOf(drawing.layout(), *drawing.document);
        ASSERT_TRUE(editor.change(actions[size_t(upTo(int(std::size(actions))))]));
        const std::string after = contentsOf(drawing.layout(), *drawing.document);
        if (after == before || (step % 10 && steps == Usual)) continue; // no step to undo
        if (step % 10 == 0) {
            ASSERT_TRUE(contentsOf(*loadLayout(*drawing.document, drawing.layout().key), *drawing.document) ==
                        after)
                << "step " << step;
        }
        ASSERT_TRUE(editor.undo());
        ASSERT_TRUE(contentsOf(drawing.layout(), *drawing.document) == before) << "step " << step;
        ASSERT_TRUE(editor.undo());
        ASSERT_TRUE(contentsOf(drawing.layout(), *drawing.document) == after) << "step " << step;
    }
}

} // namespace
} // namespace design
