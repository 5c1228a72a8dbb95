#include "runtime/documents/contents.h"

#include "runtime/documents/test_document.h"

#include <QBuffer>
#include <QImage>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace documents {
namespace {
namespace fs = std::filesystem;

Bytes picture(const char *format, int width, int height) {
    QImage image(width, height, QImage::Format_RGB32);
    image.fill(Qt::red);
    QBuffer buffer;
    image.save(&buffer, format);
    return buffer.data().toStdString();
}

TEST(ContentsTest, TellTheirSizeFromTheHeader) {
    const Bytes frame = ByteWriter().u16(10).u16(20).u16(40).u16(120).bytes(); // top, left, bottom, right
    const Bytes wrong = ByteWriter().u16(40).u16(20).u16(10).u16(120).bytes();
    const struct {
        const char *what;
        Contents contents;
        int width, height;
    } cases[] = {
        {"png", Contents::picture(picture("PNG", 30, 20)), 30, 20},
        {"jpeg, cut off", Contents::picture(picture("JPEG", 300, 200).substr(0, 700)), 300, 200},
        {"former picture", Contents({{"PICT", Bytes(2, '\0') + frame + "\x11\x01"}}), 100, 30},
        {"shown by its metafile", Contents({{"PICT", Bytes(2, '\0')}, {"META", frame}}), 100, 30},
        {"impossible frame", Contents({{"META", wrong}}), 0, 0},
        {"too short", Contents(Item{{"META", "\1"}}), 0, 0},
        {"sound", Contents(Item{{"snd ", "RIFF"}}), 0, 0},
        {"nothing", Contents(), 0, 0},
    };
    for (const auto &one : cases) {
        EXPECT_EQ(one.contents.naturalSize().width, one.width) << one.what;
        EXPECT_EQ(one.contents.naturalSize().height, one.height) << one.what;
    }
}

TEST(ContentsTest, FindTheirFileFromWhereverTheyAreKept) {
    const QTemporaryDir folder;
    const fs::path root = folder.path().toStdString();
    for (const char *sub : {"a/foto", "b", "c"})
        fs::create_directories(root / sub);
    for (const char *file : {"a/foto/IMG_1.jpg", "b/IMG_1.jpg"})
        std::ofstream(root / file) << file;
    const auto make = [&](const char *name) { return *createDocument(root / name); };
    Document *first = make("a/Uno.TB3"), *second = make("b/Due.TB3");

    const Contents contents = Contents::reference({"PTFR", Bytes(16, '\0')}, root / "a/foto/IMG_1.jpg");
    const auto enter = [](const Contents &contents, Document &document, const Document *home) {
        Action action;
        const Bytes key = *enterContents(document, ItemStore::ContainerValues, contents, home);
        EXPECT_FALSE(action.commit());
        return Contents(*readItem(document, ItemStore::ContainerValues, key));
    };
    const Contents inFirst = enter(contents, *first, nullptr), inSecond = enter(inFirst, *second, first);
    EXPECT_EQ(inFirst.fileName(), "IMG_1.jpg");
    EXPECT_EQ(inFirst.file(first), root / "a/foto/IMG_1.jpg");
    EXPECT_EQ(inSecond.file(second), root / "a/foto/IMG_1.jpg") << "another picture of that name lies beside";

    // One that is missing for now is remembered by its old place only.
    fs::rename(root / "a/foto/IMG_1.jpg", root / "away");
    const Contents missing = enter(inFirst, *second, first);
    EXPECT_EQ(missing.file(second), root / "b/IMG_1.jpg");
    fs::rename(root / "away", root / "a/foto/IMG_1.jpg");
    EXPECT_EQ(missing.file(second), root / "a/foto/IMG_1.jpg");

    // Moved together.
    closeDocument(*first);
    fs::rename(root / "a", root / "c/a");
    first = *openDocument(root / "c/a/Uno.TB3");
    EXPECT_EQ(inFirst.file(first), root / "c/a/foto/IMG_1.jpg");
    closeDocument(*first);
    closeDocument(*second);
}

} // namespace
} // namespace documents
