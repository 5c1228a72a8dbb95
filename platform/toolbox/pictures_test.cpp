#include "platform/toolbox/bytes.h"
#include "platform/toolbox/pictures.h"

#include <QBuffer>
#include <QColorSpace>
#include <QPainter>
#include <gtest/gtest.h>

#include <random>

namespace toolbox {
namespace {

// 40 by 20: a red rectangle at the left, and two rows of dots in eight colours at the right.
Bytes pict() {
    ByteWriter out;
    out.u16(0).u16(10).u16(10).u16(30).u16(50).raw({"\0\x11\x02\xFF\x0C\0", 6}).zeros(24);
    out.u16(0x1A).u16(0xFFFF).u16(0).u16(0);           // colour
    out.u16(0xA1).u16(100).u16(3).raw("abc").zeros(1); // a comment of odd length
    out.u16(0x31).u16(10).u16(10).u16(30).u16(30);     // painted
    out.u16(0x98).u16(0x8000 | 8).u16(0).u16(0).u16(2).u16(8);
    out.u16(0).u16(0).u32(0).u32(72 << 16).u32(72 << 16).u16(0).u16(8).u16(1).u16(8).u32(0).u32(0).u32(0);
    out.u32(0).u16(0).u16(1);
    out.u16(0).u16(0).u16(0xFFFF).u16(0).u16(1).u16(0).u16(0).u16(0xFFFF);
    out.u16(0).u16(0).u16(2).u16(8).u16(10).u16(30).u16(30).u16(50).u16(0);
    out.u8(2).u8(0xF9).u8(0).u8(2).u8(0xF9).u8(1); // green above, blue below
    out.u16(0xFF);
    return out.bytes();
}

void word(Bytes &out, int value) {
    out += char(value);
    out += char(value >> 8);
}
void record(Bytes &out, int function, std::initializer_list<int> words) {
    word(out, int(words.size()) + 3);
    word(out, 0);
    word(out, function);
    for (const int one : words)
        word(out, one);
}
Bytes metafile() {
    Bytes out;
    for (const int one : {1, 9, 0x300, 0, 0, 0, 0, 0, 0})
        word(out, one);
    record(out, 0x020B, {0, 0});
    record(out, 0x020C, {50, 100});
    record(out, 0x02FC, {0, 0x00FF, 0, 0}); // a red brush
    record(out, 0x012D, {0});
    record(out, 0x041B, {50, 50, 0, 0});
    record(out, 0x0999, {1, 2, 3}); // nobody knows this
    record(out, 0x0521, {2, 'a' | 'b' << 8, 10, 60});
    record(out, 0, {});
    return out;
}

void longs(Bytes &out, std::initializer_list<int> numbers) {
    for (const int number : numbers) {
        word(out, number);
        word(out, number >> 16);
    }
}
// 100 by 50 points, on a screen with 10 dots a millimetre: the left half is red, below lies a line on blue.
Bytes enhanced() {
    Bytes out;
    longs(out, {1,       88, 0, 0, 353, 176, 0, 0,    3528, 1764, 0x464D4520,
                0x10000, 0,  0, 3, 0,   0,   0, 1000, 1000, 100,  100});
    longs(out, {17, 12, 8, 9, 16, 1000, 500, 11, 16, 353, 176});                 // its own units
    longs(out, {39, 24, 1, 0, 0x0000FF, 0, 37, 12, 1, 37, 12, int(0x80000008)}); // a red brush, no pen
    longs(out, {43, 24, 0, 0, 500, 500});
    longs(out, {33, 8, 39, 24, 2, 0, 0xFF0000, 0, 37, 12, 2}); // for a while a blue one
    longs(out, {59, 8,  27,  16,  600, 0, 54, 16, 900, 0,  54, 16, 900, 400,
                54, 16, 600, 400, 61,  8, 60, 8,  62,  24, 0,  0,  0,   0});
    longs(out, {34, 12, -1, 999, 12, 7, 14, 20, 0, 16, 20}); // back; nobody knows 999
    return out;
}

TEST(Pictures, DrawingsOfFormerSystems) {
    const QImage old = DecodePicture(pict());
    ASSERT_EQ(old.size(), QSize(40, 20));
    EXPECT_EQ(old.pixelColor(5, 10), QColor(Qt::red));
    EXPECT_EQ(old.pixelColor(30, 2), QColor(Qt::green));
    EXPECT_EQ(old.pixelColor(30, 18), QColor(Qt::blue));
    EXPECT_EQ(PictureSize(Bytes(512, '\0') + pict()), QSize(40, 20)) << "as a file";
    EXPECT_EQ(DecodePicture(pict(), {400, 200}).pixelColor(50, 100), QColor(Qt::red)) << "sharp in any size";

    const QImage drawn = DecodePicture(metafile());
    ASSERT_EQ(drawn.size(), QSize(100, 50));
    EXPECT_EQ(drawn.pixelColor(25, 25), QColor(Qt::red));
    EXPECT_EQ(drawn.pixelColor(95, 45).alpha(), 0);

    const QImage today = DecodePicture(enhanced(), {200, 100});
    ASSERT_EQ(PictureSize(enhanced()), QSize(100, 50));
    ASSERT_EQ(today.size(), QSize(200, 100));
    EXPECT_EQ(today.pixelColor(50, 50), QColor(Qt::red));
    EXPECT_EQ(today.pixelColor(150, 40), QColor(Qt::blue));
    EXPECT_EQ(today.pixelColor(195, 40).alpha(), 0);
    EXPECT_EQ(today.pixelColor(150, 95).alpha(), 0);
}

TEST(Pictures, DrawingsOfTodayAreSharpInAnySize) {
    const Bytes svg = "<svg xmlns='http://www.w3.org/2000/svg' width='20' height='10'>"
                      "<rect width='10' height='10' fill='red'/></svg>";
    EXPECT_EQ(DecodePicture(svg).size(), QSize(20, 10));
    const QImage large = DecodePicture(svg, {2000, 500});
    ASSERT_EQ(large.size(), QSize(2000, 500));
    EXPECT_EQ(large.pixelColor(995, 250), QColor(Qt::red));
    EXPECT_EQ(large.pixelColor(1005, 250).alpha(), 0);
    const QSize most = DecodePicture(svg, {200'000, 100'000}).size();
    EXPECT_TRUE(most.width() > 2000 && most.width() < 10'000) << most.width();
}

QByteArray png(const QImage &image) {
    QBuffer file;
    file.open(QIODevice::WriteOnly);
    image.save(&file, "PNG");
    return file.data();
}

TEST(Pictures, PhotographsHaveTheirOwnColours) {
    QImage photo(30, 20, QImage::Format_ARGB32);
    photo.fill(QColor(234, 51, 35, 128)); // which phones write for the red of screens
    const auto red = [](const QByteArray &file, QSize dots) {
        return DecodePicture(file.toStdString(), dots).pixelColor(5, 5).red();
    };
    for (const auto format : {QImage::Format_RGB32, QImage::Format_ARGB32, QImage::Format_RGBA64})
        for (const QSize dots : {QSize(), QSize(15, 10)}) {
            QImage stored = photo.convertToFormat(format);
            const int as = stored.pixelColor(5, 5).red();
            QByteArray plain = png(stored);
            EXPECT_NEAR(red(plain, dots), as, 1) << format;
            plain.insert(33, QByteArray("\0\0\0\4gAMA\0\0\xB1\x8F\x0B\xFC\x61\x05", 16));
            EXPECT_NEAR(red(plain, dots), as, 1) << format << " without a profile";
            stored.setColorSpace(QColorSpace::DisplayP3);
            EXPECT_NEAR(red(png(stored), dots), 255, 3) << format;
        }
}

TEST(Pictures, PhotographsAreReadInTheSizeShown) {
    QImage photo(4000, 2000, QImage::Format_RGB32);
    photo.fill(QColor(234, 51, 35));
    photo.setColorSpace(QColorSpace::DisplayP3);
    QBuffer file;
    file.open(QIODevice::WriteOnly);
    photo.save(&file, "JPEG");
    Bytes bytes = file.data().toStdString();
    EXPECT_EQ(PictureSize(bytes), QSize(4000, 2000));
    EXPECT_EQ(DecodePicture(bytes, {200, 100}).size(), QSize(200, 100));
    // Taken with the camera turned.
    bytes.insert(2, Bytes("\xFF\xE1\0\x22"
                          "Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0",
                          36));
    EXPECT_EQ(PictureSize(bytes), QSize(2000, 4000));
    const QImage turned = DecodePicture(bytes, {100, 200});
    EXPECT_EQ(turned.size(), QSize(100, 200));
    EXPECT_GT(turned.pixelColor(50, 50).red(), 250) << "in its own colours";
}

TEST(Pictures, SmallerOnesWithAPaletteKeepTheirColours) {
    for (const auto format : {QImage::Format_Mono, QImage::Format_Indexed8}) {
        QImage stamp(200, 260, format);
        stamp.setColorTable({qRgb(255, 255, 255), qRgb(200, 0, 0)});
        stamp.fill(1);
        QBuffer file;
        file.open(QIODevice::WriteOnly);
        stamp.save(&file, "BMP");
        const QImage shown = DecodePicture(file.data().toStdString(), {95, 124});
        EXPECT_EQ(shown.size(), QSize(95, 124));
        EXPECT_EQ(shown.pixelColor(40, 60), QColor(200, 0, 0)) << format;
    }
}

// Whatever stands in them: they end soon, and stay within their bytes.
TEST(Pictures, DamagedOnesDoNoHarm) {
    std::mt19937 random(7);
    const Bytes part = ByteWriter().u16(0).u16(0).u16(50).u16(100).zeros(16).raw(metafile()).bytes();
    EXPECT_EQ(PictureSize(part), QSize(100, 50)) << "as solutions keep it";
    for (const Bytes &whole : {pict(), metafile(), part, enhanced()}) {
        for (int round = 0; round < 4000; ++round) {
            Bytes damaged = whole;
            for (int i = 0; i < 1 + round % 4; ++i) {
                static constexpr char Extremes[] = {0, 1, 127, '\x80', '\xFF'};
                damaged[random() % damaged.size()] = random() % 2 ? char(random()) : Extremes[random() % 5];
            }
            if (random() % 4 == 0) damaged.resize(random() % damaged.size());
            PictureSize(damaged);
            QImage canvas(60, 40, QImage::Format_ARGB32_Premultiplied);
            QPainter painter(&canvas);
            DrawPict(damaged, painter);
            DrawMetafile(damaged, painter);
        }
    }
}

} // namespace
} // namespace toolbox
