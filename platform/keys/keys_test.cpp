#include "platform/keys/keys.h"

#include <QAbstractItemView>
#include <QAccessible>
#include <QAction>
#include <QDialog>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>
#include <QTest>
#include <QVBoxLayout>
#include <QWheelEvent>
#include <QWindow>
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

TEST(Keys, ReturnBehindAnAccessKeyFindsWhatThatHasChosen) {
    keys::watch();
    QDialog window;
    auto *column = new QVBoxLayout(&window);
    auto *text = new QRadioButton("&Testo"), *number = new QRadioButton("&Numero");
    auto *make = new QPushButton("Crea");
    for (QAbstractButton *button : std::initializer_list<QAbstractButton *>{text, number, make})
        column->addWidget(button);
    text->setChecked(true);
    make->setDefault(true);
    bool isNumber = false;
    QObject::connect(make, &QPushButton::clicked, [&] { isNumber = number->isChecked(); });
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    QTest::keyClick(window.windowHandle(), Qt::Key_N, Qt::AltModifier);
    QTest::keyClick(window.windowHandle(), Qt::Key_Return);
    EXPECT_TRUE(isNumber);
}

// What GNOME has react to Return.
template <class Widget> struct Gnome : Widget {
    using Widget::Widget;
    void keyPressEvent(QKeyEvent *event) override { event->accept(); }
};

TEST(Keys, ReturnPressesADialogsDefaultButtonOnGnomeToo) {
    keys::watch();
    QDialog dialog;
    Gnome<QGroupBox> group(&dialog);
    QLineEdit name(&group);
    Gnome<QCheckBox> box(&group);
    Gnome<QRadioButton> choice(&group);
    Gnome<QComboBox> list(&dialog);
    QPushButton usual(&dialog);
    usual.setDefault(true);
    int pressed = 0, expected = 0;
    QObject::connect(&usual, &QPushButton::clicked, [&] { ++pressed; });
    dialog.show();
    for (QWidget *inUse : QWidgetList{&name, &box, &choice, &list}) {
        QTest::keyClick(inUse, Qt::Key_Return);
        EXPECT_EQ(pressed, ++expected) << inUse->metaObject()->className();
    }
    box.setParent(nullptr);
    QKeyEvent press(QEvent::KeyPress, Qt::Key_Return, {});
    QApplication::sendEvent(&box, &press);
    EXPECT_TRUE(press.isAccepted()) << "only in dialogs";
}

TEST(Keys, AListOpensOnItsChoiceNotOnWhatWasPassedOver) {
    keys::watch();
    QComboBox list;
    list.addItems({"Tutti i record", "Il record corrente", "Record vuoto"});
    const auto openAndPress = [&](std::initializer_list<Qt::Key> keys) {
        list.showPopup();
        for (const Qt::Key key : keys)
            QTest::keyClick(list.view(), key);
        QCoreApplication::processEvents();
        return list.currentIndex();
    };
    list.setCurrentIndex(-1);
    list.show();
    EXPECT_EQ(openAndPress({Qt::Key_Escape}), -1);
    EXPECT_EQ(openAndPress({Qt::Key_Return}), 0) << "without a choice the first one";
    EXPECT_EQ(openAndPress({Qt::Key_Down, Qt::Key_Escape}), 0);
    EXPECT_EQ(openAndPress({Qt::Key_Return}), 0);
    EXPECT_EQ(openAndPress({Qt::Key_Down, Qt::Key_Return}), 1);
    EXPECT_EQ(openAndPress({Qt::Key_Down, Qt::Key_Return}), 2);
}

// A double click on a word beside an open list: the list has taken the first click.
TEST(Keys, AClickThatIsPassedOnIsTheFirstOfTwo) {
    struct List : QObject {
        std::optional<QPointF> pressed;
        bool isOpen = true;
        bool eventFilter(QObject *, QEvent *event) override {
            const auto *mouse = dynamic_cast<QMouseEvent *>(event);
            if (!isOpen || !mouse || mouse->type() == QEvent::MouseMove) return false;
            if (mouse->type() == QEvent::MouseButtonPress) pressed = mouse->globalPosition();
            if (mouse->type() != QEvent::MouseButtonRelease) return true;
            isOpen = false;
            keys::passClick(*pressed, *mouse);
            return true;
        }
    } list;
    QLineEdit field("Ottocento italiano");
    field.resize(300, 30);
    field.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&field));
    for (int i = 0; i < 3; ++i) // the program has been running for a while
        QTest::mouseClick(field.windowHandle(), Qt::LeftButton, {}, {20, 15});
    field.windowHandle()->installEventFilter(&list);
    QTest::mouseDClick(field.windowHandle(), Qt::LeftButton, {}, {20, 15});
    EXPECT_FALSE(list.isOpen);
    EXPECT_EQ(field.selectedText(), "Ottocento");
}

TEST(Keys, TheSecondOfTwoClicksIsOneInAnotherWindowToo) {
    keys::watch();
    struct Window : QWidget {
        int twice = 0;
        void mouseDoubleClickEvent(QMouseEvent *) override { ++twice; }
    } first, opened;
    for (const auto &[later, expected] : {std::pair{1, 1}, {1000, 0}}) {
        for (Window *window : {&first, &opened}) {
            window->setGeometry(50, 50, 300, 30);
            window->show();
            window->twice = 0;
            QTest::mouseClick(window->windowHandle(), Qt::LeftButton, {}, {20, 15});
            QTest::lastMouseTimestamp += later - QTest::mouseDoubleClickInterval;
        }
        EXPECT_EQ(opened.twice, expected) << later;
        QTest::lastMouseTimestamp += 1000;
    }
}

TEST(Keys, TwoTapsAreADoubleClickOnlyInOnePlace) {
    keys::watch();
    struct Window : QWidget {
        int once = 0, twice = 0;
        void mousePressEvent(QMouseEvent *) override { ++once; }
        void mouseDoubleClickEvent(QMouseEvent *) override { ++twice; }
    } window;
    window.resize(300, 200);
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    const std::unique_ptr<QPointingDevice> screen(QTest::createTouchDevice());
    const auto tap = [&](QPoint at, QPoint draggedTo) {
        QTest::touchEvent(&window, screen.get()).press(1, at);
        QTest::touchEvent(&window, screen.get()).move(1, draggedTo);
        QTest::touchEvent(&window, screen.get()).release(1, draggedTo);
        QTest::qWait(5); // their times differ
    };
    const QPoint elsewhere(200, 150), first(50, 50), near(57, 42), below(50, 68);
    struct {
        const char *what;
        std::vector<std::pair<QPoint, QPoint>> taps; // and where the finger is lifted
        int once, twice;
    } const cases[] = {
        {"two", {{first, first}, {near, near}}, 1, 1},
        {"three", {{first, first}, {first, first}, {first, first}}, 2, 1},
        {"rows", {{first, first}, {below, below}, {first, first}}, 3, 0},
        {"drags", {{first, below}, {first, below}}, 2, 0},
    };
    const int usual = QApplication::doubleClickInterval();
    QApplication::setDoubleClickInterval(20000); // on a busy machine, too
    for (const auto &[what, taps, once, twice] : cases) {
        tap(elsewhere, elsewhere);
        window.once = window.twice = 0;
        for (const auto &[at, lifted] : taps)
            tap(at, lifted);
        EXPECT_EQ(window.once, once) << what;
        EXPECT_EQ(window.twice, twice) << what;
    }
    QApplication::setDoubleClickInterval(usual);
}

TEST(Keys, AScreenReaderGetsTheLastWordOfAText) {
    QLineEdit name("Mario Rossi"), sign("-");
    QSpinBox year;
    year.setRange(0, 2099);
    year.setValue(1999);
    for (const auto &[field, word] :
         {std::pair<QWidget *, QString>(&name, "Rossi"), {&sign, "-"}, {&year, "1999"}}) {
        QAccessibleTextInterface *text = QAccessible::queryAccessibleInterface(field)->textInterface();
        int start, end;
        EXPECT_EQ(text->textAtOffset(text->characterCount(), QAccessible::WordBoundary, &start, &end), word);
    }
}

TEST(Keys, TheWheelTurnsNoClosedList) {
    keys::watch();
    QComboBox list;
    list.addItems({"a", "b"});
    list.show();
    QWheelEvent turn({5, 5}, list.mapToGlobal(QPointF(5, 5)), {}, {0, -120}, {}, {}, Qt::NoScrollPhase,
                     false);
    QApplication::sendEvent(&list, &turn);
    EXPECT_EQ(list.currentText(), "a");
}
