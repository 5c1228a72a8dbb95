#include "platform/desktop/desktop.h"

#include <QDir>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <QTest>
#include <QWindow>
#include <gtest/gtest.h>

// Wherever the program lies. Asks the desktop's own reader of such entries.
TEST(Desktop, StartsTheProgramFromAnyFolder) {
    const QTemporaryDir data;
    const QString folder = data.filePath("a=b $casa \"c\""), program = folder + "/prova",
                  told = data.filePath("detto");
    ASSERT_TRUE(QDir().mkpath(folder));
    QFile script(program);
    ASSERT_TRUE(script.open(QIODevice::WriteOnly));
    script.write("#!/bin/sh\nprintf %s \"$1\" > '" + told.toUtf8() + "'\n");
    script.setPermissions(QFile::ReadOwner | QFile::ExeOwner);
    script.close();
    ASSERT_TRUE(desktop::writeEntry({"prova", "Prova", {}, "%f"}, program, data.path()));
    const QString file = data.filePath("Una al 5%.sca");
    QProcess starter;
    starter.start("gio", {"launch", data.filePath("applications/prova.desktop"), file});
    if (!starter.waitForStarted()) GTEST_SKIP() << "no gio here";
    starter.waitForFinished();
    QFile answer(told);
    EXPECT_TRUE(QTest::qWaitFor([&] { return answer.size() > 0; }))
        << starter.readAllStandardError().toStdString();
    ASSERT_TRUE(answer.open(QIODevice::ReadOnly));
    EXPECT_EQ(QString::fromUtf8(answer.readAll()), file);
}

TEST(Desktop, AnEntryStaysAsPeopleHaveChangedItUntilTheProgramMoves) {
    const QTemporaryDir data;
    const desktop::Entry entry{"prova", "Prova", {}, "%f"};
    const QString path = data.filePath("applications/prova.desktop");
    const auto read = [&] {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    };
    ASSERT_TRUE(desktop::writeEntry(entry, "/opt/casa mia/prova", data.path()));
    const QByteArray changed =
        read().replace("Name=Prova", "Name=Libri").replace("\nExec=", "\nExec=env QT_SCALE_FACTOR=2 ");
    ASSERT_TRUE(desktop::update(path, changed));
    EXPECT_FALSE(desktop::writeEntry(entry, "/opt/casa mia/prova", data.path()));
    EXPECT_EQ(read(), changed);
    EXPECT_TRUE(desktop::writeEntry(entry, "/opt/casa/prova", data.path()));
    EXPECT_TRUE(read().contains("\nExec=\"/opt/casa/prova\" %f\n")) << read().toStdString();
}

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
