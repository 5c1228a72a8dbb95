#include "platform/toolbox/menus.h"
#include "platform/toolbox/texts.h"
#include "platform/toolbox/windows.h"

#include <QDialog>
#include <QLineEdit>
#include <QMainWindow>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QScrollBar>
#include <QTimer>
#include <QtTest>
#include <ctime>
#include <gtest/gtest.h>

using namespace toolbox;

namespace {

class Windows : public testing::Test {
protected:
    void SetUp() override {
        frame.setCentralWidget(area);
        frame.resize(600, 400);
        frame.show();
    }
    static void at(int milliseconds, std::function<void()> what) { QTimer::singleShot(milliseconds, what); }
    static void compose(QWidget *widget, const char *letters) { // of several keys
        QInputMethodEvent composed;
        composed.setCommitString(QString::fromUtf8(letters));
        QCoreApplication::sendEvent(widget, &composed);
    }

    QMainWindow frame;
    QMdiArea *area = new QMdiArea;
};

} // namespace

TEST_F(Windows, OutdatedAreasAreDrawnOnceSoonAndClipped) {
    Window window(WindowKind::Document, area, "Archivio");
    std::vector<QRegion> updates;
    window.update = [&](const QRegion &outdated) {
        updates.push_back(outdated);
        window.port().foreColor(0x00FF00);
        window.port().paintRect(window.port().bounds());
    };
    window.show();
    window.frame()->resize(300, 200);
    pumpEvents();
    ASSERT_FALSE(updates.empty());
    EXPECT_EQ(window.widget()->grab().toImage().pixel(5, 5), qRgb(0, 255, 0));

    updates.clear();
    window.port().eraseRect({0, 0, 100, 100});
    window.port().invalRect({10, 10, 20, 20});
    window.port().invalRect({40, 10, 50, 20});
    pumpEvents();
    ASSERT_EQ(updates.size(), 1u);
    EXPECT_EQ(updates[0], QRegion(10, 10, 10, 10) + QRegion(40, 10, 10, 10));
    const QImage seen = window.widget()->grab().toImage();
    EXPECT_EQ(seen.pixel(15, 15), qRgb(0, 255, 0));
    EXPECT_EQ(seen.pixel(30, 15), qRgb(255, 255, 255));

    updates.clear();
    window.holdUpdates(true);
    window.port().invalRect({0, 0, 5, 5});
    pumpEvents(2);
    EXPECT_TRUE(updates.empty());
    window.holdUpdates(false);
    pumpEvents(2);
    EXPECT_EQ(updates.size(), 1u);

    // What becomes outdated during an update that waits for events has its turn afterwards.
    updates.clear();
    window.update = [&](const QRegion &outdated) {
        updates.push_back(outdated);
        if (updates.size() > 1) return;
        window.port().invalRect({50, 50, 60, 60});
        pumpEvents(2);
    };
    window.port().invalRect({0, 0, 5, 5});
    pumpEvents(2);
    pumpEvents(2);
    ASSERT_EQ(updates.size(), 2u);
    EXPECT_EQ(updates[1], QRegion(50, 50, 10, 10));
}

TEST_F(Windows, KeysAndClicksArriveWithTheirModifiers) {
    Window window(WindowKind::Document, area);
    window.show();
    window.select();
    std::vector<KeyPress> keys;
    std::vector<MousePress> clicks;
    window.keyDown = [&](const KeyPress &key) { return keys.push_back(key), true; };
    window.mouseDown = [&](const MousePress &press) { clicks.push_back(press); };
    QTest::keyClick(window.widget(), Qt::Key_Tab, Qt::ShiftModifier);
    QKeyEvent accented(QEvent::KeyPress, Qt::Key_Egrave, {}, QString::fromUtf8("è"));
    QCoreApplication::sendEvent(window.widget(), &accented);
    QTest::mouseClick(window.widget(), Qt::RightButton, Qt::ControlModifier, {12, 13});
    for (const Qt::MouseButton other : {Qt::MiddleButton, Qt::BackButton, Qt::ForwardButton})
        QTest::mouseClick(window.widget(), other, {}, {12, 13});
    compose(window.widget(), "ê");
    QTest::keyClick(window.widget(), Qt::Key_K, Qt::MetaModifier);
    ASSERT_EQ(keys.size(), 4u);
    EXPECT_EQ(keys[3].character, 0);
    EXPECT_EQ(toQString(Text(1, keys[2].character)), QString::fromUtf8("ê"));
    EXPECT_EQ(keys[0].modifiers, ShiftKey);
    EXPECT_EQ(toQString(Text(1, keys[1].character)), QString::fromUtf8("è"));
    ASSERT_EQ(clicks.size(), 1u);
    EXPECT_EQ(clicks[0].at, (Point16{12, 13}));
    EXPECT_EQ(clicks[0].modifiers, CommandKey | RightButton);
}

TEST_F(Windows, TheWheelTellsOfWholeNotchesOnly) {
    const struct {
        const char *what;
        std::vector<QPoint> turns;
        std::vector<int> told;
    } cases[] = {
        {"a mouse", {{0, 120}, {0, -120}}, {120, -120}},
        {"turned fast", {{0, -240}}, {-120, -120}},
        {"short of a notch", {{0, 60}, {0, 59}}, {}},
        {"a touchpad", {{0, 0}, {0, -90}, {0, -90}, {0, 0}, {0, -60}}, {-120, -120}},
        {"to the side", {{120, 0}, {-240, 0}}, {}},
        {"back again", {{0, 100}, {0, -120}}, {-120}},
    };
    for (const auto &[what, turns, expected] : cases) {
        Window window(WindowKind::Document, area);
        std::vector<int> told;
        window.wheel = [&](int distance, int) { told.push_back(distance); };
        for (const QPoint &by : turns) {
            QWheelEvent turn({5, 5}, {5, 5}, {}, by, Qt::NoButton, {}, Qt::NoScrollPhase, false);
            QCoreApplication::sendEvent(window.widget(), &turn);
        }
        EXPECT_EQ(told, expected) << what;
    }
}

TEST_F(Windows, AnAreaFollowsTheMouseUntilItIsReleased) {
    Window window(WindowKind::Document, area);
    window.show();
    window.frame()->resize(300, 200);
    pumpEvents();
    window.port().resize(window.widget()->size(), 1.5); // as on a screen of 150 %
    window.port().moveTo(12, 25);
    window.port().drawString(u"Vorina");
    const QImage before = window.port().image().copy();
    for (const bool inside : {true, false}) {
        bool answer = !inside, pressed = false;
        int moves = 0;
        window.mouseMoved = [&](Point16) { ++moves; };
        window.mouseDown = [&](const MousePress &) { answer = TrackMouseInRect(window, {11, 11, 60, 60}); };
        at(20, [&] { pressed = window.port().image() != before; });
        at(40, [&] { QTest::mouseMove(window.widget(), inside ? QPoint(50, 50) : QPoint(90, 90)); });
        at(80, [&] {
            QTest::mouseRelease(window.widget(), Qt::LeftButton, {},
                                inside ? QPoint(50, 50) : QPoint(90, 90));
        });
        QTest::mousePress(window.widget(), Qt::LeftButton, {}, {20, 20});
        EXPECT_EQ(answer, inside);
        EXPECT_TRUE(pressed);
        EXPECT_EQ(moves, 0) << "the tracking loop keeps moves from the window";
        EXPECT_EQ(window.port().image(), before);
        pumpEvents();
    }

    // A press on what is outdated does not bring it back.
    window.update = [&](const QRegion &) { window.port().paintRect(window.port().bounds()); };
    window.mouseDown = [&](const MousePress &) {
        window.port().invalRect({0, 0, 70, 70});
        TrackMouseInRect(window, {11, 11, 60, 60});
    };
    at(40, [&] { QTest::mouseRelease(window.widget(), Qt::LeftButton, {}, {20, 20}); });
    QTest::mousePress(window.widget(), Qt::LeftButton, {}, {20, 20});
    EXPECT_EQ(window.port().image().pixel(80, 80), qRgb(0, 0, 0));
}

TEST_F(Windows, WaitingEndsWithTheProgramAndTrackingWithItsTurn) {
    bool late = false;
    int ended = 0;
    at(0, [&] {
        pumpUntil([&] { return late; });
        ended += !late;
    });
    QTimer::singleShot(30, [] { QCoreApplication::exit(); });
    QTimer::singleShot(3000, &frame, [&] {
        late = true;
        QCoreApplication::exit();
    });
    QCoreApplication::exec();
    EXPECT_EQ(ended, 1);

    // Another program has come to the front: the release may never arrive.
    QTest::mousePress(&frame, Qt::LeftButton, {}, {20, 20});
    EXPECT_TRUE(StillDown());
    QEvent away(QEvent::ApplicationDeactivate);
    QCoreApplication::sendEvent(qApp, &away);
    EXPECT_FALSE(StillDown());
}

TEST_F(Windows, EscapeStopsALongOperationAndOtherKeysWait) {
    Window window(WindowKind::Document, area);
    window.show();
    window.select();
    QString typed;
    int clicks = 0;
    window.mouseDown = [&](const MousePress &) {
        WaitMouseUp();
        ++clicks;
    };
    window.keyDown = [&](const KeyPress &key) { return typed += QChar(key.character), true; };
    const auto during = [&](std::function<void()> input) {
        bool stopped = false;
        at(0, input);
        for (int i = 0; i < 20 && !stopped; ++i) {
            stopped = UserAbortRequested();
            QTest::qSleep(1);
        }
        EXPECT_EQ(typed, "");
        return stopped;
    };
    EXPECT_TRUE(during([&] {
        QTest::mouseClick(window.widget(), Qt::LeftButton, {}, {20, 20});
        QTest::keyClick(window.widget(), Qt::Key_A);
        QTest::keyClick(window.widget(), Qt::Key_Escape);
    }));
    pumpEvents(3);
    EXPECT_EQ(clicks, 1) << "a press is never left without its release";
    EXPECT_FALSE(during([&] {
        QTest::keyClicks(window.widget(), "bc");
        QKeyEvent held(QEvent::KeyPress, Qt::Key_Escape, {}, {}, true);
        QCoreApplication::sendEvent(window.widget(), &held);
    })) << "it was pressed for something else";
    compose(window.widget(), "d"); // the others are on their way
    QTest::keyClick(frame.windowHandle(), Qt::Key_E);
    pumpEvents(3);
    EXPECT_EQ(typed, "bcde");
}

TEST_F(Windows, CommandsClicksAndAccentsWaitForTheEndOfALongOperation) {
    Window window(WindowKind::Document, area);
    window.show();
    window.select();
    window.frame()->resize(300, 200);
    auto *field = new QLineEdit(&frame);
    field->setGeometry(400, 300, 100, 30);
    field->show();
    pumpEvents(2);
    const QPoint inWindow = window.widget()->mapTo(&frame, QPoint(80, 80));
    std::string log;
    Menus::chosen = [&](Command, bool) { log += "command "; };
    Menus::setKeys(&frame, {{"Ctrl+W", {2, 23}}});
    window.keyDown = [&](const KeyPress &) { return log += "key ", true; };
    window.mouseDown = [&](const MousePress &) {
        int rounds = 0;
        while (StillDown() && ++rounds < 30) {
        }
        log += rounds < 30 ? "click " : "endless ";
    };
    at(0, [&] {
        compose(window.widget(), "ê");
        QTest::mouseClick(frame.windowHandle(), Qt::LeftButton, {}, inWindow);
        QTest::keyClick(frame.windowHandle(), Qt::Key_X); // is for what was clicked
        QTest::keyClick(frame.windowHandle(), Qt::Key_W, Qt::ControlModifier);
        QTest::mousePress(frame.windowHandle(), Qt::LeftButton, {}, {450, 310});
        QTest::mouseRelease(frame.windowHandle(), Qt::LeftButton, {}, {450, 350}); // each where it was
    });
    for (int i = 0; i < 5; ++i)
        EXPECT_FALSE(UserAbortRequested());
    EXPECT_EQ(log, "");
    EXPECT_FALSE(field->hasFocus());
    pumpEvents(3);
    EXPECT_EQ(log, "key click key command ");
    EXPECT_TRUE(field->hasFocus());

    // A command does not come in between while the mouse is followed either.
    log.clear();
    at(0, [&] { QTest::keyClick(frame.windowHandle(), Qt::Key_W, Qt::ControlModifier); });
    at(60, [&] { QTest::mouseRelease(window.widget(), Qt::LeftButton, {}, {20, 20}); });
    QTest::mousePress(window.widget(), Qt::LeftButton, {}, {20, 20});
    EXPECT_EQ(log, "click ");
    pumpEvents(3);
    EXPECT_EQ(log, "click command ");
    Menus::setKeys(&frame, {});
    Menus::chosen = nullptr;
}

// Nobody could see it when he typed; but a button that went down comes up again.
TEST_F(Windows, WhatWaitedIsNotForWindowsBehindANewDialog) {
    Window window(WindowKind::Document, area);
    window.show();
    window.select();
    pumpEvents(2);
    std::string typed;
    bool isReleased = false;
    window.mouseDown = [&](const MousePress &) {
        WaitMouseUp();
        isReleased = true;
    };
    window.keyDown = [&](const KeyPress &key) {
        typed += char(key.character);
        if (key.character != 'a') return true;
        QDialog question(&frame);
        question.setModal(true);
        question.show();
        compose(window.widget(), "e"); // of an accent that ends as the keys go to the dialog
        QTimer::singleShot(50, &question, &QDialog::accept);
        pumpUntil([&] { return !question.isVisible(); });
        return true;
    };
    at(0, [&] {
        QTest::keyClicks(window.widget(), "ab");
        QTest::mouseClick(window.widget(), Qt::LeftButton, {}, {20, 20});
        QTest::keyClick(window.widget(), Qt::Key_C);
    });
    UserAbortRequested();
    QTest::qWait(100);
    EXPECT_EQ(typed, "a");
    EXPECT_FALSE(isReleased) << "it was not pressed";
    QTest::keyClick(window.widget(), Qt::Key_D);
    EXPECT_EQ(typed, "ad");
}

// A long operation shows how far it is only after a while.
TEST_F(Windows, WhatWasTypedBeforeAProgressDialogCameComesInItsOrder) {
    Window window(WindowKind::Document, area);
    window.show();
    window.select();
    pumpEvents(2);
    std::string typed;
    const auto poll = [&](char key) {
        at(0, [&, key] { QTest::keyClick(window.widget(), key); });
        UserAbortRequested();
    };
    window.keyDown = [&](const KeyPress &key) {
        typed += char(key.character);
        if (key.character != 'a') return true;
        poll('b');
        poll('c');
        QDialog progress(&frame);
        progress.setModal(true);
        progress.show();
        poll('d');
        poll('e');
        EXPECT_EQ(typed, "a");
        return true;
    };
    at(0, [&] { QTest::keyClick(window.widget(), 'a'); });
    QTest::qWait(50);
    EXPECT_EQ(typed, "abcde");
}

TEST_F(Windows, AnyOfItsCallsMayEndAWindow) {
    for (QWidget *parent : {static_cast<QWidget *>(area), static_cast<QWidget *>(nullptr)})
        for (const Qt::MouseButton button : {Qt::NoButton, Qt::LeftButton, Qt::RightButton}) {
            auto window = std::make_unique<Window>(WindowKind::Document, parent);
            window->frame()->resize(200, 150);
            window->show();
            window->select();
            pumpEvents(2);
            int calls = 0;
            window->mouseDown = [&](const MousePress &) { ++calls, window.reset(); };
            window->keyDown = [&](const KeyPress &) { return ++calls, window.reset(), true; };
            const QPointer<QWidget> inside = window->widget();
            QWidget *top = inside->window();
            if (button == Qt::NoButton) { // two characters at once
                compose(inside, "ab");
            } else {
                QTest::mouseClick(top->windowHandle(), button, {}, inside->mapTo(top, QPoint(20, 20)));
            }
            EXPECT_EQ(calls, 1);
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
            EXPECT_FALSE(inside);
        }
}

TEST_F(Windows, TheListRunsFromFrontToBack) {
    Window first(WindowKind::Document, area), second(WindowKind::Document, area),
        palette(WindowKind::Palette, &frame), port(WindowKind::DialogPort, &frame);
    EXPECT_EQ(FrontDocumentWindow(), nullptr) << "all are hidden";
    EXPECT_EQ(FirstNonDialogWindow(), &second);
    for (Window *w : {&first, &second, &palette, &port})
        w->show();
    first.select();
    EXPECT_EQ(FrontDocumentWindow(), &first);
    int lost = 0;
    first.activated = [&](bool active) { lost += !active; };
    second.select();
    EXPECT_EQ(FrontDocumentWindow(), &second);
    EXPECT_EQ(lost, 1);
    second.frame()->showMinimized();
    EXPECT_FALSE(second.isVisible());

    first.closing = [] { return false; };
    first.frame()->close();
    EXPECT_TRUE(first.isVisible());
    first.closing = nullptr;
    first.frame()->close();
    EXPECT_FALSE(first.isVisible());
    first.show();
    EXPECT_TRUE(first.isVisible()) << "closing has not deleted it";
}

TEST_F(Windows, AScrollBarAsksAndItsThumbActsOnRelease) {
    Window window(WindowKind::Document, area);
    window.show();
    window.frame()->resize(300, 300);
    ScrollBar bar(window, true);
    bar.setRect({200, 0, 216, 200});
    bar.setVisible(true);
    bar.setMaximum(1000000, 100);
    bar.setValue(2000000);
    EXPECT_EQ(bar.value(), 1000000);
    bar.setValue(500);
    std::vector<int> asked;
    bar.scroll = [&](ScrollBar::Part part) { asked.push_back(part); };
    auto *widget = qobject_cast<QScrollBar *>(bar.widget());
    widget->triggerAction(QAbstractSlider::SliderPageStepAdd);
    widget->triggerAction(QAbstractSlider::SliderSingleStepSub);
    EXPECT_EQ(bar.value(), 500) << "the window decides how far";
    widget->setSliderDown(true);
    widget->setSliderPosition(9000);
    EXPECT_EQ(asked.size(), 2u);
    widget->setSliderDown(false);
    EXPECT_EQ(asked, (std::vector<int>{ScrollBar::PageDown, ScrollBar::LineUp, ScrollBar::Thumb}));
    EXPECT_EQ(bar.value(), 9000);
}

TEST_F(Windows, WaitingLeavesTheProcessorAlone) {
    Window window(WindowKind::Document, area);
    window.show();
    pumpEvents(2);
    int updates = 0;
    window.update = [&](const QRegion &) { ++updates; };
    window.port().invalRect({0, 0, 9, 9});
    const std::clock_t before = std::clock();
    Delay(18);
    EXPECT_LT(std::clock() - before, CLOCKS_PER_SEC / 10) << "of 3 / 10 s";
    EXPECT_EQ(updates, 0);
    at(10, [&] { // a command that waits
        const QDeadlineTimer end(60);
        while (!end.hasExpired())
            pumpEvents(1);
    });
    Delay(9);
    pumpEvents(4);
    EXPECT_EQ(updates, 1);
}
