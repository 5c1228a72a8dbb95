#include "runtime/dialogs/user_test.h"

#include <QScrollBar>
#include <QTableView>
#include <QTemporaryDir>

#include <ctime>
#include <utility>

using namespace dialogs;

namespace {

const char *const ListDialog = R"(rows 5 40 10
button 1 "OK"
button 2 "Annulla"
button 3 "Elimina"
)";

QTableView *view() {
    return static_cast<QTableView *>(item(5));
}

QPoint rowPoint(int row, int column = 0) {
    return view()->visualRect(view()->model()->index(row, column)).center();
}

std::vector<Row> named(std::initializer_list<const char *> names) {
    std::vector<Row> rows;
    for (const char *name : names)
        rows.push_back({.cells = {name}, .key = name});
    return rows;
}

Text order(const List &list) {
    Text names;
    for (const Row &row : list.rows())
        names += row.key;
    return names;
}

} // namespace

TEST(Lists, AMillionKeysOpenAtOnceAndAreFoundAsTyped) {
    QTemporaryDir folder;
    FileSlot file, records;
    ASSERT_TRUE(DBCreateFile(file, folder.filePath("many.tbp").toStdString(), "1.0"));
    {
        DBTransaction all(file);
        char name[20];
        for (int i = 0; i < 1'000'000; ++i) { // from "aa0000" on
            std::snprintf(name, sizeof name, "%c%c%04d", 'a' + i / 40000, 'a' + i / 2000 % 20, i % 2000);
            ASSERT_TRUE(DBPut(file, engine::codes({5}) + engine::element(name), name));
        }
        ASSERT_TRUE(all.commit());
    }
    ASSERT_TRUE(DBFindPtr(file, engine::codes({5}), records));

    std::clock_t began = std::clock(); // of the processor, which others may be using too
    const auto lap = [&] {
        const std::clock_t now = std::clock();
        return 1000 * (now - std::exchange(began, now)) / CLOCKS_PER_SEC;
    };
    Dialog dialog(makeTemplate(ListDialog));
    List &list = *dialog.list(5);
    list.setRows(rowsOfKeys(
        records, [](const Bytes &key, const Datum &datum) { return Row{.cells = {datum.bytes}, .key = key}; },
        true));
    dialog.show();
    QTest::qWait(0);
    const std::clock_t opened = lap();
    std::clock_t atEnd = 0, found = 0;
    User user({[&] {
                   lap();
                   QTest::keyClick(view(), Qt::Key_End);
                   view()->grab();
                   atEnd = lap();
                   EXPECT_EQ(list.selected(), 999'999);
               },
               [&] {
                   lap();
                   QTest::keyClicks(view(), "ro");
                   view()->grab();
                   found = lap();
                   EXPECT_EQ(list.row(list.selected()).cells[0].text, "ro0000");
                   QTest::keyClick(view(), Qt::Key_Return);
               }});
    while (dialog.next() != 1) {
    }
    // About 250, 10 and 10 ms; sanitizers need more. Reading all keys would take far longer.
    EXPECT_LT(opened, 15000);
    EXPECT_LT(atEnd, 2000);
    EXPECT_LT(found, 2000);
    RecordProperty("opened", int(opened));
}

TEST(Lists, ARowLandsWhereItIsDroppedWhileTheWheelTurns) {
    for (const bool swaps : {false, true}) {
        Dialog dialog(makeTemplate(ListDialog));
        List &list = *dialog.list(5);
        std::vector<Row> rows(60);
        rows[1].key = "x";
        list.setRows(rows);
        list.setReorder(true, swaps);
        User user({[&] {
            const QPoint from = rowPoint(1), to = rowPoint(4);
            QTest::mousePress(view()->viewport(), Qt::LeftButton, {}, from);
            QTest::mouseMove(view()->viewport(), to);
            view()->verticalScrollBar()->setValue(20);
            QTest::mouseMove(view()->viewport(), to + QPoint(1, 0));
            EXPECT_EQ(view()->verticalScrollBar()->value(), 20);
            view()->verticalScrollBar()->setValue(40); // the last time without moving the mouse
            const int row = view()->rowAt(to.y());
            QTest::mouseRelease(view()->viewport(), Qt::LeftButton, {}, to);
            EXPECT_EQ(list.find("x"), row);
            QTest::keyClick(view(), Qt::Key_Return);
        }});
        while (dialog.next() != 1) {
        }
    }
}

TEST(Lists, RowsAreMarkedMovedAndDeletedByMouseAndKeys) {
    Dialog dialog(makeTemplate(ListDialog));
    List &list = *dialog.list(5);
    std::vector<Row> rows = named({"a", "b", "c", "d", "e"});
    rows[1].markLocked = true;
    rows[4].fixed = true;
    list.setRows(rows);
    list.setCheckMarks();
    list.setReorder(true);
    list.setDeleteItem(3);
    list.setDoubleClickItem(1);
    User user({[&] { // the state of the first mark is painted over the others
                   QTest::mousePress(view()->viewport(), Qt::LeftButton, {}, rowPoint(0));
                   QTest::mouseMove(view()->viewport(), rowPoint(1));
                   QTest::mouseMove(view()->viewport(), rowPoint(2));
                   QTest::mouseRelease(view()->viewport(), Qt::LeftButton, {}, rowPoint(2));
                   EXPECT_EQ(list.lastAction(), List::Marked);
                   EXPECT_EQ(list.row(0).mark, 1);
                   EXPECT_EQ(list.row(1).mark, 0) << "locked";
                   EXPECT_EQ(list.row(2).mark, 1);
               },
               [&] { // a row is carried down, but not past a fixed one
                   QTest::mousePress(view()->viewport(), Qt::LeftButton, {}, rowPoint(0, 1));
                   QTest::mouseMove(view()->viewport(), rowPoint(4, 1));
                   QTest::mouseRelease(view()->viewport(), Qt::LeftButton, {}, rowPoint(4, 1));
                   EXPECT_EQ(order(list), "bcdae");
                   EXPECT_EQ(list.selected(), 3);
               },
               [&] {
                   QTest::keyClick(view(), Qt::Key_Up, Qt::ControlModifier);
                   EXPECT_EQ(order(list), "bcade");
                   EXPECT_TRUE(list.changed());
                   list.select(-1);
                   QTest::keyClick(view(), Qt::Key_Down);
                   EXPECT_EQ(list.selected(), 2) << "where one was";
                   QTest::mouseClick(view()->viewport(), Qt::RightButton, {}, rowPoint(0, 1));
                   EXPECT_EQ(list.selected(), 2) << "the one that the dialog knows of";
               },
               [] { QTest::keyClick(view(), Qt::Key_Delete); },
               [] { QTest::mouseDClick(view()->viewport(), Qt::LeftButton, {}, rowPoint(2, 1)); }});
    int hit = 0;
    do {
        hit = dialog.next();
        if (hit == 3) list.removeRow(list.selected());
    } while (hit != 1);
    EXPECT_EQ(order(list), "bcde");
}

TEST(Lists, AClickThatSlipsOntoTheNextRowStaysOnItsOwn) {
    Dialog dialog(makeTemplate(ListDialog));
    List &list = *dialog.list(5);
    list.setRows(named({"a", "b", "c"}));
    list.setCheckMarks();
    list.setReorder(true, true);
    const auto slip = [](int column) {
        const QRect row = view()->visualRect(view()->model()->index(0, column));
        const QPoint edge(row.center().x(), row.bottom()), beyond = edge + QPoint(0, 3);
        QTest::mousePress(view()->viewport(), Qt::LeftButton, {}, edge);
        QTest::mouseMove(view()->viewport(), beyond);
        QTest::mouseRelease(view()->viewport(), Qt::LeftButton, {}, beyond);
    };
    User user({[&] { slip(0); }, [&] { slip(1); }, [&] { slip(1); }, [] { click(1); }});
    while (dialog.next() != 1) {
    }
    EXPECT_EQ(order(list), "abc");
    EXPECT_EQ(list.selected(), 0);
    EXPECT_EQ(list.row(0).mark, 1);
    EXPECT_EQ(list.row(1).mark, 0);
}

// By the mouse, and by the keys until Ctrl is let go.
TEST(Lists, OnlyTheFirstAndTheLastPlaceAreExchanged) {
    Dialog dialog(makeTemplate(ListDialog));
    List &list = *dialog.list(5);
    list.setRows(named({"a", "b", "c", "d"}));
    list.setReorder(true, true);
    const auto press = [](Qt::Key key, Qt::KeyboardModifiers modifiers = Qt::ControlModifier) {
        QKeyEvent event(QEvent::KeyPress, key, modifiers);
        QApplication::sendEvent(view(), &event);
    };
    User user({[&] {
                   QTest::mousePress(view()->viewport(), Qt::LeftButton, {}, rowPoint(0));
                   for (int row : {1, 2, 3})
                       QTest::mouseMove(view()->viewport(), rowPoint(row));
                   QTest::mouseRelease(view()->viewport(), Qt::LeftButton, {}, rowPoint(3));
                   EXPECT_EQ(order(list), "dbca");
                   EXPECT_EQ(list.selected(), 3);
               },
               [&] {
                   press(Qt::Key_Control);
                   press(Qt::Key_Up);
                   press(Qt::Key_Up);
                   EXPECT_EQ(order(list), "dacb");
                   press(Qt::Key_Up);
                   EXPECT_EQ(order(list), "abcd");
                   press(Qt::Key_Control);
                   press(Qt::Key_Down);
                   EXPECT_EQ(order(list), "bacd");
               },
               [] { click(1); }});
    while (dialog.next() != 1) {
    }
}

TEST(Lists, TypingPassesWhatCannotBeChosen) {
    List list;
    std::vector<Row> rows = named({"Prezzo", "Anno", "-", "::Paese", "Produttore"});
    rows[0].disabled = true;
    list.setRows(rows);
    EXPECT_TRUE(list.selectText("p"));
    EXPECT_EQ(list.selected(), 3);
    EXPECT_TRUE(list.selectText("p"));
    EXPECT_EQ(list.selected(), 4);
    EXPECT_FALSE(list.selectText("x"));
    EXPECT_EQ(list.selected(), 4);
    EXPECT_EQ(list.find("Anno"), 1);
}
