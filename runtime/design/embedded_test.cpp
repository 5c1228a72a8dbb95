// What comes onto layouts from elsewhere, and goes from one to another, as a person does it.
#include "runtime/design/designer_test.h"
#include "runtime/objects/otherprograms_test.h"

#include <QBuffer>
#include <QCheckBox>
#include <QClipboard>
#include <QDialog>
#include <QDir>
#include <QLineEdit>
#include <QMimeData>
#include <QPushButton>
#include <QRadioButton>

namespace design {
namespace {

constexpr char Source[] = R"(
field Nome text
layout Scheda
  body 400
    field Nome 10 10 100 18
layout Altra
  body 300
record
  Nome: Rossi
)";

class ObjectsOnLayouts : public testing::Test {
protected:
    void SetUp() override {
        desktop.emplace();
        write("lettera.txt", "Prima");
        designer = std::make_unique<Designer>(Source);
        designer->choose(Do::DrawMode.menu, Do::DrawMode.item);
    }
    void TearDown() override {
        designer.reset();
        desktop.reset();
    }

    QString path(const char *name) const { return folder.filePath(name); }
    void write(const char *name, const QByteArray &bytes) {
        QFile file(path(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
    }

    Editor &editor() { return editorOf(designer->document()); }
    const std::vector<LaidObject> &all() { return editor().layout().objects; }
    size_t items() { return itemKeys(designer->document(), ItemStore::LayoutGraphics).size(); }
    // The embedded text, as the file has it.
    std::string text(size_t object) {
        const Layout stored = *loadLayout(designer->document(), editor().layout().key);
        const Answer<Item> item =
            readItem(designer->document(), ItemStore::LayoutGraphics, stored.objects.at(object).dataKey);
        objects::LiveObject live({designer->document().id(), {}, {}, 1}, &designer->shell().frame(), true);
        TbOleBlock block{};
        if (!item || !live.load(Contents(*item)) ||
            !TbOleCopyData(live.object, "text/plain", nullptr, &block))
            return "none";
        const std::string text(reinterpret_cast<char *>(block.data), block.size);
        free(block.data);
        return text;
    }
    bool becomes(size_t object, const char *expected) {
        return QTest::qWaitFor([&] { return text(object) == expected; }, 5000);
    }
    void insertFile(const char *name, bool link = false) {
        dialogs::User user({[&] {
            dialogs::front()->findChild<QRadioButton *>("file")->click();
            if (link) dialogs::front()->findChild<QCheckBox *>("link")->click();
            dialogs::front()->findChild<QLineEdit *>("path")->setText(path(name));
            static_cast<QDialog *>(dialogs::front())->accept();
        }});
        designer->choose(Do::InsertObject.menu, Do::InsertObject.item);
    }
    void key(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        designer->shell().frame().activateWindow(); // dialogs leave nobody in front here
        designer->window().window().widget()->setFocus();
        designer->settle();
        designer->key(key, modifiers);
    }
    void doubleClick(size_t object) {
        const Rect16 box = toUnits(all().at(object).rect, designer->window().drawing());
        QWidget *canvas = designer->window().window().widget();
        const QPoint point(box.left + 10, box.top + 10);
        designer->clickAt({int16_t(point.x()), int16_t(point.y())});
        QTest::mouseDClick(canvas, Qt::LeftButton, {}, point);
        designer->settle();
    }

    QTemporaryDir folder;
    std::optional<objects::OtherPrograms> desktop;
    std::unique_ptr<Designer> designer;
};

TEST_F(ObjectsOnLayouts, AnEmbeddedFileIsEditedByItsProgramCopiedAndFreed) {
    insertFile("lettera.txt");
    ASSERT_EQ(all().size(), 2u);
    EXPECT_EQ(text(1), "Prima");
    desktop->run("printf Dopo > \"$1\"");
    editor().select({});
    adjustMenus(); // as in a file that has just been opened
    doubleClick(1);
    EXPECT_TRUE(becomes(1, "Dopo"));
    EXPECT_TRUE(all()[1].data.picture->part("EMBO")) << "the editor has it too";
    EXPECT_EQ(editor().selection().size(), 1u);
    key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(text(1), "Prima") << "what its program saved can be taken back";
    key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(text(1), "Dopo");

    key(Qt::Key_C, Qt::ControlModifier);
    key(Qt::Key_V, Qt::ControlModifier);
    ASSERT_EQ(all().size(), 3u);
    EXPECT_EQ(items(), 2u) << "each is edited on its own";
    desktop->run("printf Copia > \"$1\"");
    editor().change([](Layout &layout, Selection &) { layout.objects[2].rect = {200, 200, 300, 300}; });
    doubleClick(2);
    EXPECT_TRUE(becomes(2, "Copia"));
    EXPECT_EQ(text(1), "Dopo");

    key(Qt::Key_Delete);
    EXPECT_EQ(items(), 1u);
    key(Qt::Key_Z, Qt::ControlModifier);
    ASSERT_EQ(all().size(), 3u);
    EXPECT_EQ(text(2), "Copia");
    key(Qt::Key_A, Qt::ControlModifier);
    key(Qt::Key_Delete);
    EXPECT_EQ(items(), 0u);
}

TEST_F(ObjectsOnLayouts, LinksAreUpdatedAndBroken) {
    insertFile("lettera.txt", true);
    ASSERT_EQ(all().size(), 2u);
    const auto part = [&](const char *name) {
        const Bytes *found = all()[1].data.picture->part(name);
        return found ? *found : Bytes();
    };
    const Bytes before = part("PICT");
    QTest::qWait(20);
    write("lettera.txt", "Seconda");
    editor().select({});
    const auto leave = [] { static_cast<QDialog *>(dialogs::front())->accept(); };
    const auto press = [](const char *button) {
        return [=] {
            QTimer::singleShot(0, dialogs::front()->findChild<QPushButton *>(button), &QPushButton::click);
        };
    };
    const auto inDialog = [&](std::vector<std::function<void()>> steps) {
        dialogs::User user(std::move(steps));
        designer->choose(Do::ObjectLinks.menu, Do::ObjectLinks.item);
    };
    inDialog({press("update"), leave});
    const Bytes after = part("PICT");
    EXPECT_NE(after, before);
    inDialog(
        {press("break"), [] { dialogs::front()->findChildren<QPushButton *>().first()->click(); }, leave});
    EXPECT_EQ(part("EMBO"), "");
    EXPECT_EQ(part("PICT"), after);
}

TEST_F(ObjectsOnLayouts, PicturesTextsAndFilesFromElsewhereBecomeObjects) {
    QImage red(40, 30, QImage::Format_RGB32);
    red.fill(Qt::red);
    QMimeData picture, words, file, several;
    picture.setImageData(red);
    words.setText("Uno\ndue");
    file.setUrls({QUrl::fromLocalFile(path("lettera.txt"))});
    several.setUrls({QUrl::fromLocalFile(path("lettera.txt")), QUrl::fromLocalFile(path("xdg-open"))});

    EXPECT_TRUE(designer->drop(picture, {150, 100}));
    ASSERT_EQ(all().size(), 2u);
    EXPECT_EQ(all()[1].rect.width(), 40);
    EXPECT_EQ(all()[1].rect.height(), 30);
    EXPECT_TRUE(designer->drop(words, {250, 200}));
    ASSERT_EQ(all().size(), 3u);
    EXPECT_EQ(all()[2].data.text.text, "Uno\rdue");
    EXPECT_TRUE(all()[2].textFlags & ManyLines);
    EXPECT_TRUE(designer->drop(file, {50, 250}));
    ASSERT_EQ(all().size(), 4u);
    EXPECT_EQ(text(3), "Prima");
    {
        dialogs::User user({[] { dialogs::click(1); }});
        designer->drop(several, {50, 250});
    }
    EXPECT_EQ(all().size(), 4u);

    // Each is one step for undo.
    key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(all().size(), 3u);
    key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(all().size(), 4u);
}

// The clipboard knows no folder from which a file is seen.
TEST_F(ObjectsOnLayouts, FilesThatContainersLeadToAreFoundWhenTheyMoveWithTheSolution) {
    const Contents picture = Contents::reference({"PTFR", Bytes(8, '\1')}, path("lettera.txt").toStdString());
    copyParts(containerParts(picture, nullptr));
    key(Qt::Key_V, Qt::ControlModifier);
    ASSERT_EQ(all().size(), 2u);
    EXPECT_TRUE(all()[1].data.picture->part("RPTH"));
}

TEST_F(ObjectsOnLayouts, ObjectsAreCopiedToAnotherLayoutWhereTheyStood) {
    key(Qt::Key_A, Qt::ControlModifier);
    key(Qt::Key_C, Qt::ControlModifier);
    const QSize canvas = designer->window().window().widget()->size();
    designer->clickAt({int16_t(canvas.width() - 10), 395}); // on the part's label, which is no place for it
    key(Qt::Key_V, Qt::ControlModifier);
    ASSERT_EQ(all().size(), 2u);
    EXPECT_EQ(all()[1].rect, all()[0].rect);
    designer->window().goToLayout(layoutNames(designer->document())[1].key);
    designer->settle();
    ASSERT_EQ(all().size(), 0u);
    key(Qt::Key_V, Qt::ControlModifier);
    ASSERT_EQ(all().size(), 1u);
    EXPECT_EQ(all()[0].rect, (Rect16{10, 10, 110, 28}));
    EXPECT_EQ(all()[0].field, designer->field("Nome").field);
}

// A text higher than the layout: the last part grows when the person wants it, else nothing comes.
TEST_F(ObjectsOnLayouts, TheLayoutGrowsOnlyWhenAsked) {
    QMimeData words;
    words.setText(QString("Riga\n").repeated(100));
    for (const int answer : {2, 1}) {
        dialogs::User user({[answer] { dialogs::click(answer); }});
        designer->drop(words, {100, 100});
        EXPECT_EQ(all().size(), answer == 1 ? 2u : 1u);
        EXPECT_EQ(editor().layout().height() > 400, answer == 1);
    }
}

// On a sheet of 523 by 770 points within its margins.
TEST_F(ObjectsOnLayouts, LargePicturesLieWithinTheirPartAndThePage) {
    editor().change([](Layout &layout, Selection &) {
        LayoutPart header;
        header.kind = Header, header.height = 50;
        insertPart(layout, header);
    });
    const struct {
        QSize dots;
        std::optional<Point16> at; // by default pasted, without a click
        Rect16 place;
    } cases[] = {{{1600, 800}, {}, {0, 50, 523, 311}},
                 {{1600, 800}, Point16{300, 20}, {300, 0, 400, 50}},
                 {{1600, 800}, Point16{500, 20}, {423, 0, 523, 50}},
                 {{200, 800}, Point16{30, 300}, {30, 50, 130, 450}},
                 {{60, 40}, Point16{500, 30}, {500, 30, 560, 70}}};
    for (const auto &[dots, at, place] : cases) {
        QImage image(dots, QImage::Format_RGB32);
        image.fill(Qt::blue);
        auto *data = new QMimeData;
        data->setImageData(image);
        QApplication::clipboard()->setMimeData(data);
        if (at) {
            const Rect16 there = toUnits({at->h, at->v, at->h, at->v}, designer->window().drawing());
            designer->drop(*data, {there.left, there.top});
        } else {
            key(Qt::Key_V, Qt::ControlModifier);
        }
        EXPECT_EQ(all().back().rect, place) << dots.width() << " by " << dots.height();
        key(Qt::Key_Z, Qt::ControlModifier);
    }
}

} // namespace
} // namespace design
