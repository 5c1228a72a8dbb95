// Starts the tests of packages with windows.
#include <QApplication>
#include <QTemporaryDir>
#include <gtest/gtest.h>

// Part of every test program that uses the form controls; absent from others.
namespace forms {
[[gnu::weak]] void prepareApplication();
}

int main(int argc, char **argv) {
    testing::InitGoogleTest(&argc, argv);
    // What tests store as a user's settings and data stays apart from tests that run at the same time.
    const QTemporaryDir home;
    qputenv("HOME", home.path().toLocal8Bit());
    QApplication application(argc, argv);
    if (forms::prepareApplication) forms::prepareApplication();
    return RUN_ALL_TESTS();
}
