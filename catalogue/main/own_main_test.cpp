#include "platform/forms/forms.h"

#include <QApplication>
#include <gtest/gtest.h>

int main(int argc, char **argv) {
    QApplication application(argc, argv);
    forms::prepareApplication();
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
