#include "platform/toolbox/menus.h"

#include "platform/toolbox/events.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QComboBox>
#include <QDialog>
#include <QMainWindow>
#include <QMenu>
#include <QMenuBar>
#include <QPushButton>
#include <QTimer>
#include <QToolButton>
#include <QtTest>
#include <gtest/gtest.h>

using namespace toolbox;

namespace {

class MenuBar : public testing::Test {
protected:
    void SetUp() override {
        Menus::attach(frame.menuBar());
        Menus::chosen = [this](Command command, bool fromMenu) { commands.push_back({command, fromMenu}); };
        auto file = std::make_unique<Menu>(2, "&File");
        file->append("&Apri...", 22);
        file->appendSeparator();
        file->append("&Altro", 6);
        file->setSubmenu(6, 20);
        file->append("Esci", 9);
        Menus::InsertMenu(std::move(file));
        auto more = std::make_unique<Menu>(20, "Altro");
        more->append("Importa");
        Menus::InsertMenu(std::move(more), -1);
        frame.show();
        frame.activateWindow();
        QApplication::setActiveWindow(&frame);
    }
    void TearDown() override {
        Menus::setKeys(&frame, {});
        Menus::DeleteMenu(2);
        Menus::DeleteMenu(20);
        Menus::chosen = nullptr;
    }
    static void keys(std::initializer_list<int> keys) { // to whatever menu is open then
        for (const int key : keys)
            QTimer::singleShot(0, [key] {
                if (QWidget *popup = QApplication::activePopupWidget()) QTest::keyClick(popup, Qt::Key(key));
            });
    }

    QMainWindow frame;
    std::vector<std::pair<Command, bool>> commands;
};

} // namespace

TEST_F(MenuBar, ChoicesAndKeysBecomeCommands) {
    Menus::setKeys(&frame, {{"Ctrl+O", {2, 22}}, {"Ctrl+K", {20, 1}}});
    QTest::keyClick(&frame, Qt::Key_O, Qt::ControlModifier);
    ASSERT_EQ(commands.size(), 1u);
    EXPECT_EQ(commands[0], std::pair(Command({2, 22}), false));

    QMenu *file = Menus::GetMHandle(2)->widget();
    file->popup({10, 10});
    EXPECT_EQ(file->actions().first()->text(), "&Apri...\tCtrl+O");
    QTest::keyClick(file, Qt::Key_A); // the access key of two items; marks the first
    QTest::keyClick(file, Qt::Key_Return);
    EXPECT_EQ(commands.back(), std::pair(Command({2, 22}), true));

    Menus::GetMHandle(2)->checkOneItem(22);
    file->popup({10, 10});
    QTest::keyClick(file, Qt::Key_A);
    QTest::keyClick(file, Qt::Key_Return);
    EXPECT_EQ(commands.size(), 3u);
    EXPECT_TRUE(Menus::GetMHandle(2)->isChecked(22)) << "choosing takes no mark away";

    Menus::useCommandKey(true);
    QTest::keyClick(&frame, Qt::Key_O, Qt::MetaModifier);
    QTest::keyClick(&frame, Qt::Key_O, Qt::ControlModifier);
    EXPECT_EQ(commands.size(), 5u);
    Menus::useCommandKey(false);
    QTest::keyClick(&frame, Qt::Key_O, Qt::MetaModifier);
    EXPECT_EQ(commands.size(), 5u);
    {
        QWidget closed;
        Menus::setKeys(&closed, {{"Ctrl+O", {2, 22}}});
    }
    Menus::useCommandKey(false); // with the window that had them gone
}

TEST(Menus, OnesWithTooManyColumnsForTheScreenScroll) {
    for (const int count : {60, 1000}) {
        Menu menu(30, "");
        for (int i = 0; i < count; ++i)
            menu.append("Una voce");
        QMenu *shown = menu.widget();
        shown->popup({});
        const bool hasColumns = shown->actionGeometry(shown->actions().back()).left() > shown->width() / 3;
        EXPECT_EQ(hasColumns, count == 60);
    }
}

TEST_F(MenuBar, AKeyHeldDownRepeatsOnlyWhereItMay) {
    Menus::setKeys(&frame, {{"Ctrl+Down", {2, 22}}, {"Ctrl+N", {2, 9}, false}});
    for (const Qt::Key key : {Qt::Key_Down, Qt::Key_N})
        for (int i = 0; i < 3; ++i)
            QTest::simulateEvent(&frame, true, key, Qt::ControlModifier, {}, i > 0);
    ASSERT_EQ(commands.size(), 4u);
    EXPECT_EQ(commands[3].first, (Command{2, 9}));
}

TEST_F(MenuBar, KeysPressedDuringALongOperationCountOnceToo) {
    Menus::setKeys(&frame, {{"Ctrl+N", {2, 9}, false}});
    const auto press = [this](Qt::Key key, int times) {
        for (int i = 0; i < times; ++i)
            QTest::simulateEvent(&frame, true, key, Qt::ControlModifier, {}, i > 0);
        QTest::simulateEvent(&frame, false, key, Qt::ControlModifier, {}, false);
    };
    for (const int times : {1, 3}) {
        press(Qt::Key_Down, 3);
        commands.clear();
        QTimer::singleShot(0, [&] { press(Qt::Key_N, times); });
        UserAbortRequested();
        EXPECT_TRUE(commands.empty());
        QApplication::processEvents();
        EXPECT_EQ(commands.size(), 1u) << times;
    }
}

TEST_F(MenuBar, ItemsKeepTheirNumbers) {
    Menu &file = *Menus::GetMHandle(2);
    EXPECT_EQ(file.items(), (std::vector<int>{22, 0, 6, 9}));
    file.removeItem(6);
    EXPECT_EQ(file.items(), (std::vector<int>{22, 0, 9}));
    EXPECT_EQ(file.append("Chiudi"), 23);
    file.enableItem(9, false);
    EXPECT_FALSE(file.itemEnabled(9));
    EXPECT_TRUE(file.itemEnabled(40)) << "as the menu";
    file.hideItem(9);
    EXPECT_FALSE(file.itemEnabled(9));
    file.enableItem(9, true);
    EXPECT_TRUE(file.itemEnabled(9)) << "keys and scripts still command a hidden item";
    file.enableItem(0, false);
    EXPECT_FALSE(file.itemEnabled(22));
    file.checkOneItem(23);
    EXPECT_TRUE(file.isChecked(23) && !file.isChecked(22));
    file.checkOneItem(0);
    EXPECT_FALSE(file.isChecked(23));
}

TEST_F(MenuBar, PopUpsAnswerTheirCaller) {
    Menu popup(100, "x");
    popup.append("Uno");
    popup.append(doubleAmpersands("Due & tre"));
    popup.append("Altro");
    popup.setSubmenu(3, 20);
    keys({Qt::Key_Down, Qt::Key_Return});
    EXPECT_EQ(PopUpMenuSelect(popup, {20, 20}, 1), (Command{100, 2}));
    keys({Qt::Key_Down, Qt::Key_Right, Qt::Key_Return});
    EXPECT_EQ(PopUpMenuSelect(popup, {20, 20}, 2), (Command{20, 1})) << "an item of a submenu";
    keys({Qt::Key_Escape});
    EXPECT_EQ(PopUpMenuSelect(popup, {20, 20}), Command());
    EXPECT_TRUE(commands.empty());
}

// A script that goes on by itself asks every now and then.
TEST_F(MenuBar, PopUpsStayOpenAsLongAsSomebodyIsThere) {
    Menu popup(100, "Valori");
    popup.append("Uno");
    keys({Qt::Key_Down});
    QTimer script;
    QObject::connect(&script, &QTimer::timeout, waitsForPopUp);
    script.start(50);
    const uint32_t opened = TickCount();
    EXPECT_EQ(PopUpMenuSelect(popup, {20, 20}), Command());
    const uint32_t open = TickCount() - opened;
    EXPECT_TRUE(open >= 600 && open < 1200) << open << " ticks";
    EXPECT_FALSE(waitsForPopUp());
}

TEST_F(MenuBar, WhatIsPressedBehindAChoiceFindsItDone) {
    Menus::setKeys(&frame, {{"Ctrl+O", {2, 22}}});
    Menu popup(100, "Valori");
    popup.append("Uno");
    QTimer::singleShot(0, [&] {
        QTest::keyClick(popup.widget(), Qt::Key_Return);
        QTest::keyClick(&frame, Qt::Key_O, Qt::ControlModifier);
    });
    EXPECT_EQ(PopUpMenuSelect(popup, {20, 20}, 1), (Command{100, 1}));
    EXPECT_TRUE(commands.empty());
    EXPECT_TRUE(QTest::qWaitFor([&] { return !commands.empty(); }));
}

// A script may go on while a menu is open.
TEST_F(MenuBar, ADialogThatClosesAMenuGetsItsInput) {
    Menu popup(100, "Valori");
    popup.append("Uno");
    QDialog message(&frame);
    message.setModal(true);
    QTimer::singleShot(0, [&] {
        message.show();
        QTimer::singleShot(0, &message, [&] { QTest::keyClick(&message, Qt::Key_Escape); });
        QTimer::singleShot(1000, &message, &QDialog::accept);
        pumpUntil([&] { return !message.isVisible(); });
    });
    EXPECT_EQ(PopUpMenuSelect(popup, {20, 20}), Command());
    EXPECT_EQ(message.result(), QDialog::Rejected) << "the key was held back";
}

TEST_F(MenuBar, TheKeyThatClosesAComboBoxsListDoesNotCloseItsDialog) {
    ASSERT_FALSE(isOccupied()); // its keys are watched from now on
    QDialog dialog;
    QComboBox box(&dialog);
    QPushButton button(&dialog);
    button.setDefault(true);
    QObject::connect(&button, &QPushButton::clicked, &dialog, &QDialog::accept);
    box.addItems({"Uno", "Due"});
    dialog.show();
    for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Escape}) {
        box.showPopup();
        QTest::keyClick(box.view()->window()->windowHandle(), key);
        EXPECT_FALSE(box.view()->isVisible());
        EXPECT_TRUE(dialog.isVisible()) << key;
        dialog.show();
    }
}

TEST_F(MenuBar, PalettesAreClicked) {
    Menu colours(18, "Colore");
    std::vector<QImage> swatches(12, QImage(13, 13, QImage::Format_RGB32));
    colours.setPalette(swatches, 4);
    const auto parts = colours.widget()->findChildren<QObject *>().size();
    colours.setPalette(swatches, 4);
    EXPECT_EQ(colours.widget()->findChildren<QObject *>().size(), parts) << "the former ones are gone";
    colours.checkOneItem(7);
    QTimer::singleShot(0, [&] {
        const auto cells = colours.widget()->findChildren<QToolButton *>();
        ASSERT_EQ(cells.size(), 12);
        EXPECT_TRUE(cells[6]->isChecked());
        EXPECT_EQ(cells[4]->y(), cells[7]->y());
        EXPECT_GT(cells[4]->y(), cells[3]->y());
        QTest::mouseClick(cells[4], Qt::LeftButton);
    });
    EXPECT_EQ(PopUpMenuSelect(colours, {20, 20}), (Command{18, 5}));
}
