#include "platform/desktop/desktop.h"

#include <QTest>
#include <QWindow>
#include <gtest/gtest.h>

// As GNOME does: the state is gone before the window is there. Whoever takes it away later keeps that.
TEST(Desktop, AWindowOpensMaximizedThoughThatWasForgotten) {
    QWidget window;
    desktop::maximize(window);
    const auto takeAway = [&] {
        window.windowHandle()->setWindowStates(Qt::WindowNoState);
        QCoreApplication::processEvents();
        ASSERT_FALSE(window.isMaximized());
    };
    takeAway();
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowExposed(&window));
    QWidget dialog(&window, Qt::Dialog);
    dialog.show();
    EXPECT_TRUE(QTest::qWaitFor([&] { return window.isMaximized(); }));
    takeAway();
    window.activateWindow();
    ASSERT_TRUE(QTest::qWaitFor([&] { return QGuiApplication::focusWindow() == window.windowHandle(); }));
    EXPECT_FALSE(window.isMaximized());
}
