#include "platform/toolbox/postscript.h"

#include <gtest/gtest.h>

using namespace toolbox;

namespace {

const std::string Drawing = "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 100 200 200 250\n"
                            "1 0 0 setrgbcolor 100 200 50 50 rectfill\n";

// Between a head that tells its place and a preview.
std::string wrapped(uint32_t start, uint32_t length) {
    std::string file = "\xC5\xD0\xD3\xC6";
    for (const uint32_t number : {start, length})
        for (int i = 0; i < 4; ++i)
            file += char(number >> 8 * i);
    return file + std::string(18, '\0') + Drawing + "preview";
}

TEST(PostScript, IsDrawnInItsBounds) {
    for (const std::string &file : {Drawing, Drawing + "showpage\n", wrapped(30, uint32_t(Drawing.size()))}) {
        EXPECT_EQ(PostScriptBounds(file), QRect(100, 200, 100, 50));
        const QImage image = DrawPostScript(file, {200, 100});
        ASSERT_EQ(image.size(), QSize(200, 100));
        EXPECT_EQ(image.pixelColor(50, 50), QColor(Qt::red));
        EXPECT_EQ(image.pixelColor(150, 50).alpha(), 0);
    }
}

TEST(PostScript, DamagedAndHostileFilesGiveNothing) {
    EXPECT_FALSE(PostScriptBounds("%!PS\n%%BoundingBox: (atend)\n").isValid());
    EXPECT_FALSE(PostScriptBounds("%%BoundingBox: 0 0 1e9 5").isValid());
    for (const std::string &file :
         {wrapped(30, 0xFFFFFFFF), wrapped(0xFFFFFFF0, 40), std::string("\xC5\xD0\xD3\xC6")})
        EXPECT_TRUE(DrawPostScript(file, {200, 100}).isNull());
    const QImage first =
        DrawPostScript(Drawing + "{gsave showpage grestore 0 0 1 setrgbcolor} loop", {200, 100});
    ASSERT_EQ(first.size(), QSize(200, 100)) << "of pages without an end";
    EXPECT_EQ(first.pixelColor(50, 50), QColor(Qt::red));
    int asked = 0;
    EXPECT_TRUE(DrawPostScript(Drawing + "{} loop", {200, 100}, [&] { return ++asked < 3; }).isNull());
    EXPECT_EQ(asked, 3);
    const std::string reads =
        Drawing + "(/etc/passwd) (r) file closefile 0 0 1 setrgbcolor 100 200 50 50 rectfill";
    const QImage image = DrawPostScript(reads, {200, 100});
    EXPECT_TRUE(image.isNull() || image.pixelColor(50, 50) != QColor(Qt::blue)) << "no file can be read";
}

} // namespace
