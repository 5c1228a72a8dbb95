#include "platform/keys/keys.h"

#include <QAction>
#include <QPushButton>
#include <QTest>
#include <QVBoxLayout>
#include <gtest/gtest.h>

// As X tells of a key that is held down, and Qt of most repeats: a release and a press at one time.
TEST(Keys, HeldDownTheyPressOnceWhatDoesNotRepeat) {
    keys::watch();
    QWidget window;
    auto *column = new QVBoxLayout(&window);
    auto *button = new QPushButton("&Nuovo");
    column->addWidget(button);
    QAction once, next;
    once.setAutoRepeat(false);
    once.setShortcut(QKeySequence("Ctrl+N"));
    next.setShortcut(QKeySequence("Ctrl+Down"));
    window.addActions({&once, &next});
    int pressed = 0, made = 0, moved = 0;
    QObject::connect(button, &QPushButton::pressed, [&] { ++pressed; });
    QObject::connect(&once, &QAction::triggered, [&] { ++made; });
    QObject::connect(&next, &QAction::triggered, [&] { ++moved; });
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));

    ulong time = 1000;
    const auto press = [&](Qt::Key key, Qt::KeyboardModifier modifier) {
        qt_sendShortcutOverrideEvent(&window, time, key, modifier, {}, false, 1);
        time += 40;
        QKeyEvent release(QEvent::KeyRelease, key, modifier);
        release.setTimestamp(time);
        QApplication::sendEvent(&window, &release);
    };
    for (int i = 0; i < 3; ++i) {
        press(Qt::Key_N, Qt::ControlModifier);
        press(Qt::Key_Down, Qt::ControlModifier);
    }
    EXPECT_EQ(made, 3) << "not one key held down";
    made = moved = 0;
    for (const auto &[key, modifier] : {std::pair(Qt::Key_N, Qt::ControlModifier),
                                        {Qt::Key_Down, Qt::ControlModifier},
                                        {Qt::Key_N, Qt::AltModifier}}) {
        for (int i = 0; i < 5; ++i)
            press(key, modifier);
        time += 500;
    }
    EXPECT_EQ(made, 1);
    EXPECT_EQ(moved, 5);
    EXPECT_EQ(pressed, 1);
}
