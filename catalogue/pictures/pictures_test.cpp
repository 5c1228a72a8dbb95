#include "catalogue/pictures/pictures.h"

#include <QDir>
#include <QGuiApplication>
#include <gtest/gtest.h>

// Every picture of the folder is compiled in and shows something at the sizes of the buttons.
TEST(Pictures, AllCanBeDrawn) {
    int argc = 1;
    char name[] = "test", *argv[] = {name, nullptr};
    QGuiApplication app(argc, argv);
    const QStringList files = QDir(SOURCE_DIR).entryList({"*.svg"});
    ASSERT_GT(files.size(), 30);
    for (const QString &file : files)
        for (const int size : {16, 24, 48}) {
            const QImage image = picture(file.chopped(4)).pixmap(size, size).toImage();
            ASSERT_FALSE(image.isNull()) << file.toStdString();
            bool drawn = false;
            for (int y = 0; y < image.height() && !drawn; ++y)
                for (int x = 0; x < image.width() && !drawn; ++x)
                    drawn = image.pixelColor(x, y).alpha() > 200;
            EXPECT_TRUE(drawn) << file.toStdString() << " at " << size;
        }
    EXPECT_EQ(splashPicture(2).size(), QSize(960, 560));
}
