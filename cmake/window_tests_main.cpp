// Starts the tests of packages with windows.
#include <QApplication>
#include <QTemporaryDir>
#include <gtest/gtest.h>

// Part of every test program that uses the form controls; absent from others.
namespace forms {
[[gnu::weak]] void prepareApplication();
}

namespace {

// What tests start of their own program runs whatever they ask for, also where it belongs to another group.
class OutOfGroups : public testing::Environment {
    void SetUp() override {
        qunsetenv("GTEST_TOTAL_SHARDS");
        qunsetenv("GTEST_SHARD_INDEX");
    }
};

} // namespace

int main(int argc, char **argv) {
    testing::InitGoogleTest(&argc, argv);
    testing::AddGlobalTestEnvironment(new OutOfGroups);
    // What tests store as a user's settings and data stays apart from tests that run at the same time.
    const QTemporaryDir home;
    qputenv("HOME", home.path().toLocal8Bit());
    QApplication application(argc, argv);
    if (forms::prepareApplication) forms::prepareApplication();
    return RUN_ALL_TESTS();
}
