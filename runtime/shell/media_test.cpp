// Pictures, sounds, the clipboard and drags as a person uses them.
#include "runtime/layouts/painter.h"
#include "runtime/media/media.h"
#include "runtime/scripts/scripts.h"
#include "runtime/shell/containers_test.h"
#include "runtime/windows/menucommands.h"

#include <QBuffer>
#include <QClipboard>
#include <QDir>
#include <QDropEvent>
#include <QMimeData>
#include <QRegularExpression>
#include <QUrl>

namespace shell {
namespace {

QByteArray fileOf(const QImage &image, const char *format) {
    QBuffer file;
    file.open(QIODevice::WriteOnly);
    image.save(&file, format);
    return file.data();
}

class MediaTest : public ContainersTest {
protected:
    void SetUp() override {
        ContainersTest::SetUp();
        image.fill(Qt::red);
    }

    void copied(const QString &format, const QByteArray &data) {
        auto *mime = new QMimeData;
        mime->setData(format, data);
        QApplication::clipboard()->setMimeData(mime);
    }
    QColor middle(const char *field) { // as it is seen
        program->window().refresh();
        program->window().updateNow();
        const Rect16 box = program->window().placeOf({program->object(field), 1, 1});
        return program->window().window().widget()->grab().toImage().pixelColor(box.left + box.width() / 2,
                                                                                box.top + box.height() / 2);
    }
    // From another program, or a file manager.
    bool drop(const char *field, const QMimeData &data, int row = 1, Qt::KeyboardModifiers held = {}) {
        const Rect16 box = program->window().placeOf({program->object(field), row, 1});
        return program->drop(data, {box.left + 1, box.top + box.height() / 2}, held);
    }

    QImage image{60, 40, QImage::Format_RGB32};
};

// The bytes that another program has are those that come in, and go out again.
TEST_F(MediaTest, PicturesPassTheClipboardUnchanged) {
    const QByteArray jpeg = fileOf(image, "JPEG"), png = fileOf(image, "PNG");
    program->click("Foto");
    copied("image/jpeg", jpeg);
    program->choose(3, 5);
    EXPECT_EQ(part("Foto", "JPEG"), jpeg.toStdString());
    program->choose(3, 4);
    EXPECT_EQ(QApplication::clipboard()->mimeData()->data("image/jpeg"), jpeg);
    EXPECT_EQ(QApplication::clipboard()->image().size(), image.size());
    program->click("Altra");
    program->choose(3, 5);
    EXPECT_EQ(part("Altra", "JPEG"), jpeg.toStdString());
    copied("image/png", png);
    program->choose(3, 5);
    EXPECT_EQ(part("Altra", "PICT"), png.toStdString());

    program->choose(3, 1); // back, and again
    EXPECT_EQ(part("Altra", "JPEG"), jpeg.toStdString());
    program->choose(3, 1);
    EXPECT_EQ(part("Altra", "PICT"), png.toStdString());
    program->choose(3, 3);
    EXPECT_TRUE(contents("Altra").isEmpty());
    program->choose(3, 1);
    EXPECT_EQ(part("Altra", "PICT"), png.toStdString());
}

TEST_F(MediaTest, ThePictureOfTheLastRecordIsTakenBackLikeAnyOther) {
    const QByteArray jpeg = fileOf(image, "JPEG"), png = fileOf(image, "PNG");
    program->click("Foto");
    copied("image/png", png);
    program->choose(3, 5);
    program->window().goToRecord(2);
    program->click("Foto");
    copied("image/jpeg", jpeg);
    program->choose(3, 5);
    program->choose(Do::InsertFromLast.menu, Do::InsertFromLast.item);
    EXPECT_EQ(part("Foto", "PICT"), png.toStdString());
    program->choose(3, 1);
    EXPECT_EQ(part("Foto", "JPEG"), jpeg.toStdString());
}

TEST_F(MediaTest, APictureBeginsARowThatTheNextStepsGoOnIn) {
    for (const std::string step : {"paste in Righe::Pianta", "set Righe::Pianta = Foto"}) {
        use(std::string(Solution) +
            "script Riga\n  paste in Foto\n  go to field Righe::Nota\n  go to row last\n  " + step +
            "\n  set Righe::Nota = \"c\"\n");
        copied("image/png", fileOf(image, "PNG"));
        program->choose(Do::ScriptsMenu, 1);
        scripts::runToEnd();
        EXPECT_TRUE(ActiveEdit::leave());
        EXPECT_NE(program->value("Righe::Pianta", 3), "") << step;
        EXPECT_EQ(program->value("Righe::Nota", 3), "c") << step;
        EXPECT_EQ(program->value("Righe::Nota", 4), "no row") << step;
    }
}

// Each in several forms: the first one that is known here comes in.
TEST_F(MediaTest, OtherProgramsGiveWhatTheyHave) {
    const QByteArray png = fileOf(image, "PNG"), jpeg = fileOf(image, "JPEG"),
                     program9 = "%!PS\n%%BoundingBox: 0 0 9 9\n";
    const char *drawing = "application/x-openoffice-wmf;windows_formatname=\"Image WMF\"";
    const struct {
        std::vector<std::pair<const char *, QByteArray>> offered;
        const char *part;
        QByteArray bytes;
    } cases[] = {{{{"image/png", png}, {drawing, "a drawing"}}, "PICT", png},
                 {{{drawing, "a drawing"}, {"text/html", "<p>x"}}, "PICT", "a drawing"},
                 {{{"text/html", "<img>"}, {"image/png", png}, {"image/jpeg", jpeg}}, "PICT", png},
                 {{{"image/jpeg", jpeg}, {"image/png", png}}, "JPEG", jpeg},
                 {{{"application/postscript", program9}}, "EPS ", program9},
                 {{{"image/bmp", fileOf(image, "BMP")}}, "PICT", png}};
    program->click("Foto");
    for (const auto &c : cases) {
        auto *data = new QMimeData;
        for (const auto &[type, bytes] : c.offered)
            data->setData(type, bytes);
        if (data->hasFormat("image/bmp")) data->setImageData(image);
        QApplication::clipboard()->setMimeData(data);
        program->choose(3, 5);
        EXPECT_EQ(part("Foto", c.part), c.bytes.toStdString()) << c.offered[0].first;
    }
}

TEST_F(MediaTest, TextsKeepTheirStylesBetweenPrograms) {
    program->click("Nome");
    program->choose(3, 9);
    copied("text/html", "<p>Un <b>grande</b> giorno</p><p>perch&eacute;</p>");
    program->choose(3, 5);
    EXPECT_EQ(program->edited(), "Un grande giorno\nperché");
    program->choose(3, 9);
    program->choose(3, 4);
    const QMimeData &data = *QApplication::clipboard()->mimeData();
    EXPECT_EQ(data.text(), "Un grande giorno\nperché");
    EXPECT_TRUE(QRegularExpression("font-weight:bold[^>]*>grande<").match(data.html()).hasMatch())
        << data.html().toStdString();
}

TEST_F(MediaTest, FilesAreDroppedAsWhatTheyAre) {
    QMimeData data;
    data.setUrls({QUrl::fromLocalFile(write("foto.png", fileOf(image, "PNG")))});
    EXPECT_FALSE(drop("Nome", data));
    EXPECT_TRUE(drop("Foto", data));
    EXPECT_EQ(part("Foto", "PICT"), fileOf(image, "PNG").toStdString());
    EXPECT_FALSE(drop("Foto", data)) << "there is something in it";
    EXPECT_TRUE(drop("Righe::Pianta", data, 3)) << "the empty row begins a record";
    EXPECT_NE(program->value("Righe::Pianta", 3), "no row");

    const QByteArray wave(
        "RIFF\x28\0\0\0WAVEfmt \x10\0\0\0\1\0\1\0\x22\x56\0\0\x44\xAC\0\0\2\0\x10\0data\4\0\0\0\0\0\1\0", 48);
    data.setUrls({QUrl::fromLocalFile(write("voce.wav", wave))});
    EXPECT_TRUE(drop("Altra", data));
    EXPECT_EQ(part("Altra", "snd "), wave.toStdString());
    // Films may have sound only.
    data.setUrls({QUrl::fromLocalFile(
        write("voce.mp4", wave.left(40) + QByteArray("\x10\x27\0\0", 4) + QByteArray(10000, '\0')))});
    program->click("Altra");
    program->choose(3, 3);
    EXPECT_TRUE(drop("Altra", data));
    EXPECT_NE(part("Altra", "PATH"), "");

    const struct {
        const char *file, *part;
    } links[] = {{"foto.png", "PTFR"}, {"voce.wav", "PATH"}};
    for (const auto &[file, kind] : links) {
        program->click("Foto");
        program->choose(Do::EditMenu, Do::Clear.item);
        data.setUrls({QUrl::fromLocalFile(path(file))});
        EXPECT_TRUE(drop("Foto", data, 1, Qt::ShiftModifier));
        EXPECT_NE(part("Foto", kind), "") << file;
    }
}

TEST_F(MediaTest, TextsAreDroppedWhereTheMouseIs) {
    QMimeData data;
    data.setText("Io e ");
    EXPECT_TRUE(drop("Nome", data));
    EXPECT_EQ(program->edited(), "Io e Uno");
    EXPECT_FALSE(drop("Foto", data));
    program->choose(3, 1);
    EXPECT_EQ(program->edited(), "Uno");
    EXPECT_FALSE(program->drop(data, {700, 30})) << "beside all fields";
    EXPECT_TRUE(drop("Righe::Nota", data, 2));
    ASSERT_TRUE(ActiveEdit::leave());
    EXPECT_EQ(program->value("Righe::Nota", 2), "Io e b");
}

// A logo on white, in a coloured field: its ground shows through where the layout says so.
TEST_F(MediaTest, WhiteMayLetTheGroundThrough) {
    image.fill(Qt::white);
    program->click("Foto");
    ASSERT_EQ(ActiveEdit::setContents(Contents::picture(fileOf(image, "PNG").toStdString())), 0);
    ASSERT_TRUE(ActiveEdit::leave());
    for (const int clears : {0, 0x40}) {
        Layout layout = program->window().layout();
        FieldFormat &format = layout.objects[size_t(program->object("Foto"))].data.field;
        format.pictureFormat = uint16_t(format.pictureFormat | clears);
        format.box.fillPattern = 2;
        format.box.fillColour = 0x0000FF;
        Action action;
        ASSERT_FALSE(saveLayout(program->document(), layout));
        ASSERT_FALSE(action.commit());
        program->idle();
        EXPECT_EQ(middle("Foto"), clears ? QColor(Qt::red) : QColor(Qt::white));
    }
}

// Moved together with the solution, and gone.
TEST_F(MediaTest, PicturesMayStayInTheirFiles) {
    const QString file = write("foto.png", fileOf(image, "PNG"));
    program->click("Foto");
    CommandCall call = frontCall();
    call.file = file.toStdString();
    call.options = 0x800;
    EXPECT_FALSE(perform(Do::InsertPicture, call));
    EXPECT_EQ(part("Foto", "PTFR").size(), 16u);
    ASSERT_TRUE(ActiveEdit::leave());
    EXPECT_EQ(middle("Foto"), QColor(Qt::red));
    QFile::rename(file, file + ".via");
    program->restart();
    EXPECT_NE(middle("Foto"), QColor(Qt::red));
    for (const bool isScript : {false, true}) { // the reference can be pasted here, and nowhere else
        program->click("Foto");
        call = frontCall();
        call.step = isScript;
        EXPECT_EQ(perform({Do::EditMenu, 3}, call).code, isScript ? 0 : Fail::NoFile);
        EXPECT_EQ(part("Foto", "PTFR"), "");
        EXPECT_FALSE(perform(Do::Paste, call));
        EXPECT_EQ(part("Foto", "PTFR").size(), 16u);
        ASSERT_TRUE(ActiveEdit::leave());
    }
    QFile::rename(file + ".via", file);
    EXPECT_EQ(middle("Foto"), QColor(Qt::red));

    program->click("Foto");
    call = frontCall();
    call.file = write("foto.eps", "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 0 0 90 60\n0 0 1 setrgbcolor 0 0 "
                                  "90 60 rectfill\nshowpage\n")
                    .toStdString();
    call.options = 0x800;
    EXPECT_FALSE(perform(Do::InsertPicture, call));
    EXPECT_EQ(part("Foto", "PTFR").size(), 16u);
    ASSERT_TRUE(ActiveEdit::leave());
    EXPECT_TRUE(QTest::qWaitFor([&] { return middle("Foto") == QColor(Qt::blue); }, 20000));
}

TEST_F(MediaTest, WhatCannotBeReadTellsWhy) {
    program->click("Foto");
    constexpr std::pair<const char *, int> Cases[] = {{"a.heic", 707}, {"a.JPG", 708}, {"a.eps", 708}};
    for (const auto &[name, code] : Cases)
        for (const int options : {0, 0x800}) {
            CommandCall call = frontCall();
            call.file = write(name, "x").toStdString();
            call.options = options;
            EXPECT_EQ(perform(Do::InsertPicture, call).code, code) << name;
        }
}

// The window goes on while they are read.
TEST_F(MediaTest, LargePhotographsShowSoon) {
    QImage photo(4000, 2500, QImage::Format_RGB32);
    photo.fill(Qt::red);
    program->click("Foto");
    ASSERT_EQ(ActiveEdit::setContents(Contents::picture(fileOf(photo, "JPEG").toStdString())), 0);
    const Rect16 box = program->window().placeOf({program->object("Foto"), 1, 1});
    EXPECT_TRUE(QTest::qWaitFor([&] {
        const QColor seen = program->window().window().widget()->grab().toImage().pixelColor(
            box.left + box.width() / 2, box.top + box.height() / 2);
        return seen.red() > 200 && seen.green() < 50;
    }));
}

// With a password that may not change records, and in a file that cannot be written: the old contents stay,
// and can be copied.
TEST_F(MediaTest, WhatMayNotChangeStays) {
    for (const bool isLocked : {false, true}) {
        isLocked ? use(Solution) : useWithoutRights();
        if (isLocked) {
            closeDocument(program->document());
            const Answer<Document *> document = openDocument(program->path(), {.readOnly = true});
            ASSERT_TRUE(document);
            showDocument(**document);
            program->settle();
        }
        QMimeData data;
        data.setText("x");
        EXPECT_FALSE(drop("Nome", data));
        data.setImageData(image);
        EXPECT_FALSE(drop("Foto", data));
        program->click("Foto");
        copied("image/png", fileOf(image, "PNG"));
        EXPECT_FALSE(isEnabled({3, 5}, frontCall()));
        EXPECT_FALSE(isEnabled(Do::InsertPicture, frontCall()));
        program->click("Nome");
        program->choose(3, 9);
        program->choose(3, 4);
        EXPECT_EQ(QApplication::clipboard()->text(), "Uno");
    }
}

TEST_F(MediaTest, RecordsAreCopiedAsTheyAreShown) {
    program->choose(3, 4);
    EXPECT_EQ(QApplication::clipboard()->text(), "Uno\t12\t\t\t\ta\n\t\t\t\t\tb");
    program->choose(3, 17);
    EXPECT_EQ(QApplication::clipboard()->text(), "Uno\t12\t\t\t\ta\n\t\t\t\t\tb\nDue\t\t\t\t\t");
}

} // namespace
} // namespace shell
