#include "tools/gallery/gallery.h"
#include "tools/gallery/window.h"

#include <QAction>
#include <QDir>
#include <QMdiSubWindow>
#include <QMenu>
#include <QPainter>
#include <QPdfWriter>
#include <QProcess>
#include <QTemporaryDir>
#include <QtTest>
#include <gtest/gtest.h>

using namespace gallery;

namespace {

// Other versions of a font move single dots. So pictures are compared by the mean colour of squares, and a
// few squares may differ.
double differentSquares(const QImage &a, const QImage &b, int side) {
    if (a.size() != b.size()) return 1;
    int squares = 0, different = 0;
    for (int top = 0; top + side <= a.height(); top += side)
        for (int left = 0; left + side <= a.width(); left += side) {
            double sums[3] = {};
            for (int y = top; y < top + side; ++y)
                for (int x = left; x < left + side; ++x) {
                    const QRgb p = a.pixel(x, y), q = b.pixel(x, y);
                    sums[0] += qRed(p) - qRed(q);
                    sums[1] += qGreen(p) - qGreen(q);
                    sums[2] += qBlue(p) - qBlue(q);
                }
            ++squares;
            different +=
                std::any_of(sums, sums + 3, [&](double s) { return std::abs(s) / (side * side) > 20; });
        }
    return double(different) / squares;
}

QImage picture(double scale) {
    Canvas canvas(QSize(GalleryWidth, GalleryHeight), scale);
    drawGallery(canvas);
    return canvas.image();
}

constexpr double Tolerated = 0.004;

} // namespace

// When a change is meant: look at the new pictures that the failure names, and copy them over the old ones.
TEST(Gallery, LooksAsItDid) {
    for (const int percent : {100, 200}) {
        const QString name = QString("gallery-%1.png").arg(percent);
        const QImage now = picture(percent / 100.0), reference(SOURCE_DIR "/reference/" + name);
        const double different = differentSquares(now, reference, 10 * percent / 100);
        EXPECT_LE(different, Tolerated) << QDir::temp().filePath(name).toStdString();
        if (different > Tolerated) now.save(QDir::temp().filePath(name));
    }
}

TEST(Gallery, TheComparisonNoticesOneMissingPattern) {
    const QImage whole = picture(1);
    QImage damaged = whole.copy();
    QPainter(&damaged).fillRect(QRect(36, 92, 28, 16), Qt::white);
    EXPECT_GT(differentSquares(whole, damaged, 10), Tolerated / 4);
    EXPECT_EQ(differentSquares(whole, whole, 10), 0);
}

// Inverting and blending dots differ on paper, and it has finer letters; all else is in its place.
TEST(Gallery, ThePageAgreesWithThePicture) {
    QTemporaryDir folder;
    {
        QPdfWriter pdf(folder.filePath("page.pdf"));
        pdf.setPageSize(QPageSize(QPageSize::A4));
        pdf.setPageMargins({0, 0, 0, 0});
        Canvas canvas(pdf);
        drawGallery(canvas);
    }
    ASSERT_EQ(QProcess::execute("pdftoppm", {"-r", "144", "-png", "-singlefile", folder.filePath("page.pdf"),
                                             folder.filePath("page")}),
              0);
    const QImage page = QImage(folder.filePath("page.png")).copy(0, 0, 2 * GalleryWidth, 2 * GalleryHeight);
    EXPECT_LE(differentSquares(page, picture(2), 20), 0.02);
}

TEST(GalleryWindow, TextIsTypedSelectedAndFormattedByKeysMouseAndMenus) {
    GalleryFrame frame;
    frame.show();
    pumpEvents(3);
    QWidget *widget = frame.textWindow().widget();
    EditRecord &text = frame.text();
    const int length = text.QTEGetTextLen();
    text.QTESetSelect(0, 0);
    QTest::keyClicks(widget, "Ecco: ");
    QTest::keyClick(widget, Qt::Key_Left);
    QTest::keyClick(widget, Qt::Key_Backspace);
    EXPECT_EQ(text.QTEGetText().substr(0, 5), "Ecco ");
    EXPECT_EQ(text.QTEGetTextLen(), length + 5);

    // Twice on the first word, then Bold from the menu.
    text.QTESetSelect(0, 2);
    const QPoint at = text.QTEGetSelectionRgn().boundingRect().center();
    for (int click = 0; click < 2; ++click) {
        QTimer::singleShot(0, [&] { QTest::mouseRelease(widget, Qt::LeftButton, {}, at); });
        QTest::mousePress(widget, Qt::LeftButton, {}, at);
    }
    EXPECT_EQ(text.QTEGetSelRange(), std::pair(0, 4));
    frame.textWindow().frame()->resize(400, 300);
    pumpEvents(3);
    EXPECT_EQ(text.QTEGetSelRange(), std::pair(0, 4));
    const QImage before = frame.textWindow().port().image().copy();
    Menu &style = *Menus::GetMHandle(14);
    style.widget()->popup({0, 0});
    QTest::keyClick(style.widget(), Qt::Key_C);
    EXPECT_NE(frame.textWindow().port().image(), before);
    CharStyle first;
    text.QTEContinuousStyle(StyleFace, first);
    EXPECT_TRUE(first.text.face & Face::Italic);
    if (qEnvironmentVariableIsSet("SCREENSHOT")) frame.grab().save(qEnvironmentVariable("SCREENSHOT"));
}
