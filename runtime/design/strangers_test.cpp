// Objects that come from a file with other fields.
#include "runtime/design/designer_test.h"

namespace design {
namespace {

constexpr char Home[] = "field Nome text\nfield Prezzo number \nfield Solo text\nfield Molti text\n  repeats "
                        "4\nlayout Scheda\n  body 200\n"
                        "    field Solo 10 10 200 28 bold\n    field Molti 10 40 200 58 repetitions 4\n";
constexpr char Away[] = "field Altro text\nfield Somma number\nlayout Sua\n  body 300\nrecord\n  Somma: 7\n";

struct Strangers : testing::Test {
    Designer designer{Home};
    QTemporaryDir folder;

    Strangers() {
        toDrawing();
        designer.choose(Do::SelectAll.menu, Do::SelectAll.item);
        designer.choose(Do::Copy.menu, Do::Copy.item);
    }
    void toDrawing() { designer.choose(Do::DrawMode.menu, Do::DrawMode.item); }
    void openAnother(const char *source) {
        const QString other = folder.filePath("Altra.TB3");
        ASSERT_EQ(maker::make(source, other.toStdString()), "");
        designer.shell().open({other});
        designer.settle();
    }
    const Layout &layout() { return editorOf(designer.document()).layout(); }
};

TEST_F(Strangers, AFieldThatTheFileDoesNotHaveIsGivenOne) {
    openAnother(Away);
    toDrawing();
    designer.choose(Do::Paste.menu, Do::Paste.item);
    ASSERT_EQ(layout().objects.size(), 2u);
    const auto give = [&](int index, const char *name, int button) {
        editorOf(designer.document()).select({layout().objects[size_t(index)].id});
        dialogs::User user(
            {[=] { QTest::keyClicks(dialogs::item(3), name); }, [=] { dialogs::click(button); }});
        designer.key(Qt::Key_Return);
    };
    give(1, "Somma", 2);
    EXPECT_EQ(layout().objects[1].field, Bytes()) << "given up";
    give(1, "Somma", 1);
    const LaidObject &given = layout().objects[1];
    EXPECT_EQ(given.field, designer.field("Somma").field);
    EXPECT_EQ(given.dataType, NumberType);
    EXPECT_EQ(shownRepetitions(given), 1) << "no more than the field has";
    EXPECT_TRUE(layout().objects[0].data.field.text.face & Face::Bold);
    designer.choose(Do::BrowseMode.menu, Do::BrowseMode.item);
    designer.click("Somma"); // the other one still has none, and does no harm
    EXPECT_EQ(designer.edited(), "7");
    closeDocument(designer.document());
}

} // namespace
} // namespace design
