#include "platform/toolbox/canvas.h"
#include "platform/toolbox/fonts.h"
#include "platform/toolbox/scaling.h"

#include <QPainter>
#include <cmath>
#include <gtest/gtest.h>

using namespace toolbox;

namespace {

// The smallest rectangle around all dots that are not white.
QRect inked(const Canvas &canvas) {
    const QImage &image = canvas.image();
    QRegion dots;
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            if (image.pixel(x, y) != qRgb(255, 255, 255)) dots += QRect(x, y, 1, 1);
    return dots.boundingRect();
}

struct Shape {
    const char *name;
    std::function<void(Canvas &, const Rect16 &)> draw;
};

const std::vector<Shape> shapes{
    {"frameRect", [](Canvas &c, const Rect16 &r) { c.frameRect(r); }},
    {"paintRect", [](Canvas &c, const Rect16 &r) { c.paintRect(r); }},
    {"frameOval", [](Canvas &c, const Rect16 &r) { c.frameOval(r); }},
    {"paintOval", [](Canvas &c, const Rect16 &r) { c.paintOval(r); }},
    {"frameRoundRect", [](Canvas &c, const Rect16 &r) { c.frameRoundRect(r, 12, 12); }},
    {"paintRoundRect", [](Canvas &c, const Rect16 &r) { c.paintRoundRect(r, 12, 12); }},
    {"frameRgn", [](Canvas &c, const Rect16 &r) { c.frameRgn(toQRect(r)); }},
    {"lineDown",
     [](Canvas &c, const Rect16 &r) {
         c.moveTo(r.left, r.top);
         c.lineTo(r.right - c.pen().size.h, r.bottom - c.pen().size.v);
     }},
    {"lineUp",
     [](Canvas &c, const Rect16 &r) {
         c.moveTo(r.left, r.bottom - c.pen().size.v);
         c.lineTo(r.right - c.pen().size.h, r.top);
     }},
};

} // namespace

TEST(Canvas, ShapesFillTheirRectangleExactlyAndInvertTwiceLeavesNothing) {
    const Rect16 r{10, 20, 70, 60};
    for (const double scale : {1.0, 2.0})
        for (const Shape &shape : shapes)
            for (const Point16 pen : {Point16{1, 1}, Point16{3, 2}, Point16{4, 4}}) {
                SCOPED_TRACE(testing::Message() << shape.name << " pen " << pen.h << " scale " << scale);
                Canvas canvas(QSize(100, 80), scale);
                canvas.penSize(pen.h, pen.v);
                shape.draw(canvas, r);
                const QRect expected(QPoint(10, 20) * scale, QSize(60, 40) * scale);
                EXPECT_EQ(inked(canvas), expected);

                canvas.eraseRect(canvas.bounds());
                canvas.foreColor(0x3060C0);
                canvas.fillRect({0, 0, 50, 80}, Patterns::Gray);
                const QImage before = canvas.image().copy();
                canvas.penMode(Mode::Invert);
                canvas.penPat(Patterns::Gray);
                shape.draw(canvas, r);
                EXPECT_NE(canvas.image(), before);
                shape.draw(canvas, r);
                EXPECT_EQ(canvas.image(), before);
            }
}

TEST(Canvas, TextInvertedTwiceLeavesNothing) {
    for (const double scale : {1.0, 1.5, 2.0})
        for (const int turn : {0, 900, 1800}) {
            SCOPED_TRACE(testing::Message() << "scale " << scale << " turn " << turn);
            Canvas canvas(QSize(160, 160), scale);
            canvas.foreColor(0x3060C0);
            canvas.fillRect({0, 0, 80, 160}, Patterns::Gray);
            const QImage before = canvas.image().copy();
            canvas.textStyle({1, 18, Face::Italic | Face::Underline});
            canvas.textMode(Mode::Invert);
            const auto draw = [&] { canvas.drawStringIn({10, 10, 150, 150}, "Vasi & affini", 1, 30, turn); };
            draw();
            EXPECT_NE(canvas.image(), before);
            draw();
            EXPECT_EQ(canvas.image(), before);
        }
}

TEST(Canvas, ModesMeetWhatIsThere) {
    const struct {
        Mode mode;
        QRgb set, clear; // what dots of the pattern make of a green ground
    } cases[] = {{Mode::Copy, 0xFFFF0000, 0xFF0000FF},
                 {Mode::Or, 0xFFFF0000, 0xFF00FF00},
                 {Mode::Invert, 0xFFFF00FF, 0xFF00FF00},
                 {Mode::Clear, 0xFF0000FF, 0xFF00FF00}};
    for (const auto &c : cases) {
        Canvas canvas(QSize(8, 8));
        canvas.foreColor(0x00FF00);
        canvas.paintRect(canvas.bounds());
        canvas.foreColor(0x0000FF);
        canvas.backColor(0xFF0000);
        canvas.penPat(Patterns::Gray);
        canvas.penMode(c.mode);
        canvas.paintRect(canvas.bounds());
        EXPECT_EQ(canvas.image().pixel(0, 0), c.set) << int(c.mode);
        EXPECT_EQ(canvas.image().pixel(1, 0), c.clear) << int(c.mode);
    }
}

TEST(Canvas, QuarterTurnsFillTheirArea) {
    const Rect16 area{20, 10, 60, 90};
    const struct {
        int angle;
        Rect16 corner; // where the upright drawing's top-left corner goes
    } cases[] = {{0, {20, 10, 25, 13}},    {900, {57, 10, 60, 15}},  {1800, {55, 87, 60, 90}},
                 {2700, {20, 85, 23, 90}}, {-900, {20, 85, 23, 90}}, {450, {20, 10, 25, 13}}};
    for (const auto &c : cases) {
        Canvas canvas(QSize(100, 100));
        canvas.setOrigin(5, 5);
        canvas.clipRect(area);
        {
            Saver saver(canvas);
            canvas.turn(c.angle, area);
            canvas.paintRect({20, 10, 25, 13});
        }
        EXPECT_EQ(inked(canvas), toQRect(offsetRect(c.corner, -5, -5))) << c.angle;
        EXPECT_EQ(canvas.clip(), QRegion(toQRect(area)));
    }
}

TEST(Canvas, WidthsAddUpGrowWithTheSizeAndMatchTheDrawing) {
    const QString text = "Affittò la villa AV, Tè: 1.234,56";
    for (const uint16_t face : {0, +Face::Bold, +Face::Italic, +Face::SmallCapitals, +Face::UpperCase,
                                +Face::Condensed, +Face::Superscript}) {
        SCOPED_TRACE(face);
        const TextStyle style{.font = 1, .size = 20, .face = face};
        EXPECT_NEAR(textWidth(style, text.left(9)) + textWidth(style, text.mid(9)), textWidth(style, text),
                    0.01);
        EXPECT_NEAR(textWidth({1, 40, face}, text), 2 * textWidth(style, text), 2);

        Canvas canvas(QSize(800, 60));
        canvas.textStyle(style);
        canvas.moveTo(10, 40);
        canvas.drawString(text + "|");
        const QRect ink = inked(canvas);
        const double bar = textWidth(style, u"|");
        EXPECT_NEAR(ink.right(), 10 + textWidth(style, text) + bar / 2, bar) << "the last character strays";
        EXPECT_EQ(canvas.pen().at.h, 10 + std::lround(textWidth(style, text + "|")));
    }
}

TEST(Canvas, LinesAreAsFarApartAsTheirFontWantsThem) {
    EXPECT_EQ(fontInfo({.font = fontNumber("Liberation Serif"), .size = 100}).leading, 4);
}

TEST(Canvas, OneLineIsAlignedTurnedAndShortened) {
    const Rect16 area{10, 10, 110, 30};
    const struct {
        int alignment, rotation;
        QPoint near; // the ink's middle
    } cases[] = {
        {0, 0, {21, 20}}, {1, 0, {60, 20}}, {-1, 0, {99, 20}}, {0, 1800, {99, 20}}, {-1, 1800, {21, 20}}};
    for (const auto &c : cases) {
        Canvas canvas(QSize(120, 40));
        canvas.drawStringIn(area, "HHH", c.alignment, 15, c.rotation);
        const QPoint middle = inked(canvas).center();
        EXPECT_LE((middle - c.near).manhattanLength(), 5)
            << c.alignment << " " << c.rotation << " " << middle.x();
    }
    const TextStyle style;
    EXPECT_EQ(TruncatePStrToWidth(style, "Solo", 100), "Solo");
    EXPECT_EQ(TruncatePStrToWidth(style, "Solo          ", int(textWidth(style, "Solo...") + 1)), "Solo");
    const Text cut = TruncatePStrToWidth(style, "Una frase troppo lunga", 60);
    EXPECT_TRUE(cut.ends_with("...") && cut.starts_with("Una f")) << cut;
    EXPECT_LE(textWidth(style, cut), 60);
}

TEST(Canvas, ScrollingMovesDotsAndWhatIsOutdated) {
    Canvas canvas(QSize(60, 60), 2);
    canvas.paintRect({10, 10, 20, 20});
    canvas.paintRect({40, 10, 50, 20});
    canvas.invalRect({10, 10, 20, 20});
    const QRegion uncovered = canvas.scrollRect({0, 0, 30, 60}, 0, 15);
    EXPECT_EQ(uncovered, QRegion(0, 0, 30, 15));
    EXPECT_EQ(canvas.invalid(), QRegion(10, 25, 10, 10));
    Canvas expected(QSize(60, 60), 2);
    expected.paintRect({10, 25, 20, 35});
    expected.paintRect({40, 10, 50, 20});
    EXPECT_EQ(canvas.image(), expected.image());

    // What the clip keeps in its place stays as outdated as it was.
    canvas.validRect(canvas.bounds());
    canvas.invalRect({0, 0, 30, 5});
    canvas.clipRect({0, 10, 60, 60});
    canvas.scrollRect({0, 0, 30, 60}, 0, 20);
    EXPECT_EQ(canvas.invalid(), QRegion(0, 0, 30, 5) + QRegion(0, 20, 30, 5));
}

TEST(Canvas, ScrollingInManyStepsEndsWhereOneStepDoes) {
    for (const double scale : {1.0, 1.25, 1.5, 2.0})
        for (const int step : {1, 4, 15}) {
            Canvas canvas(QSize(40, 200), scale), expected(QSize(40, 200), scale);
            QRect bar(5, 170, 30, 10);
            canvas.paintRgn(bar);
            for (int i = 0; i < 10; ++i) {
                bar.translate(0, -step);
                canvas.paintRgn(canvas.scrollRect(canvas.bounds(), 0, -step) & bar);
            }
            expected.paintRgn(bar);
            EXPECT_EQ(canvas.image(), expected.image()) << scale << " " << step;
        }
}

TEST(Canvas, ReportsWhatWasDrawnAndKeepsCopiesApart) {
    Canvas canvas(QSize(50, 50));
    QRegion seen;
    canvas.drawn = [&](const QRect &r) { seen += r; };
    canvas.setOrigin(100, 100);
    canvas.paintRect({110, 120, 115, 125});
    EXPECT_TRUE(seen.contains(QRect(10, 20, 5, 5)));
    EXPECT_FALSE(seen.contains(QPoint(30, 30)));
    const QImage copy = canvas.image();
    canvas.painter().fillRect(QRect(100, 100, 50, 50), Qt::red);
    EXPECT_EQ(copy.pixel(0, 0), qRgb(255, 255, 255));
    EXPECT_EQ(canvas.image().pixel(0, 0), qRgb(255, 0, 0));
}

TEST(Geometry, QuarterTurnsKeepTheCentreOrThePlaceInTheirFrame) {
    const Rect16 r{10, 20, 50, 40};
    EXPECT_EQ(RotateRectQuarter(r, 900), (Rect16{20, 10, 40, 50}));
    EXPECT_EQ(RotateRectQuarter(r, 1800), r);
    EXPECT_EQ(RotateRectQuarter(r, -900), r);
    const Rect16 frame{0, 0, 100, 60}; // turned: 20, -20, 80, 80
    EXPECT_EQ(RotateRectQuarter(r, 2700, frame), (Rect16{40, -10, 60, 30}));
}

TEST(Geometry, TheTwoBandsOfARectangleShareIt) {
    for (const Rect16 r : {Rect16{0, 0, 60, 20}, Rect16{5, 5, 25, 65}}) {
        const QRegion light = LineBand({r.left, r.top}, {r.right, r.bottom}),
                      dark = LineBand({r.right, r.bottom}, {r.left, r.top});
        EXPECT_TRUE(light.contains(QPoint(r.left + 1, r.top + 1)));
        EXPECT_TRUE(dark.contains(QPoint(r.right - 2, r.bottom - 2)));
        EXPECT_TRUE((light & dark).isEmpty());
        EXPECT_EQ((light + dark).boundingRect(), toQRect(r));
    }
}

TEST(Scaling, RoundsLikeStoredLayoutsExpect) {
    const struct {
        Scaling scaling;
        int doc, device;
    } cases[] = {
        {{100, 72}, 72, 72}, {{50, 72}, 72, 36}, {{33, 72}, 72, 23}, {{100, 96}, 72, 96}, {{50, 96}, 72, 48}};
    for (const auto &c : cases)
        EXPECT_EQ(c.scaling.docToDevice(c.doc), c.device);
    EXPECT_EQ((Scaling{200, 72}.deviceToDoc(-7)), -3);
    EXPECT_EQ((Scaling{0, 72}.deviceToDoc(5)), 0);
    // A long layout at four times its size, on a usual screen.
    EXPECT_EQ((Scaling{400, 96}.docToDevice(8000)), 42668);
    EXPECT_EQ((Scaling{400, 96}.docToDevice(Point16{8000, -8000})), (Point16{32767, -32768}));
    EXPECT_EQ((Scaling{25, 72}.docToDevice(Rect16{0, 0, 2, 2})), (Rect16{0, 0, 1, 1}));
    EXPECT_EQ((Scaling{50, 72}.deviceToDoc(Rect16{4, 4, 5, 10})), (Rect16{8, 8, 9, 20}));
}
