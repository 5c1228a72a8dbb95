// Starts the tests of packages with windows.
#include <QApplication>
#include <gtest/gtest.h>

// Part of every test program that uses the form controls; absent from others.
namespace forms {
[[gnu::weak]] void prepareApplication();
}

int main(int argc, char **argv) {
    testing::InitGoogleTest(&argc, argv);
    QApplication application(argc, argv);
    if (forms::prepareApplication) forms::prepareApplication();
    return RUN_ALL_TESTS();
}
