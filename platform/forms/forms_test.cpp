#include "platform/forms/forms.h"

#include "platform/forms/answers.h"

#include <QAbstractItemView>
#include <QAccessible>
#include <QApplication>
#include <QClipboard>
#include <QHeaderView>
#include <QLabel>
#include <QMenuBar>
#include <QPushButton>
#include <QScreen>
#include <QScrollBar>
#include <QTest>
#include <QTimer>
#include <QToolTip>
#include <QVBoxLayout>
#include <gtest/gtest.h>

using namespace forms;

// Rows in memory, with an update that can fail and a count of the rows that a list fetched.
class Rows : public archive::Recordset {
public:
    QStringList names{"Titolo", "Anno", "Letto", "Data", "GenereID", "Durata"};
    QStringList types{"TEXT", "INTEGER", "BOOL", "DATE", "INTEGER", "TIME"};
    QList<QVariantList> rows;
    bool full = false; // the disk
    int unreadable = -1;
    mutable QSet<int> fetched;

    int count() const override { return int(rows.size()); }
    bool bof() const override { return at_ < 0; }
    bool eof() const override { return at_ >= count(); }
    void moveLast() override { moveTo(count() - 1); }
    void moveNext() override { moveTo(at_ + 1); }
    int row() const override { return hasCurrent() ? at_ : -1; }
    void moveTo(int row) override {
        emit aboutToMove();
        at_ = row;
        emit moved();
    }
    QVariant bookmark() const override { return at_; }
    QVariant bookmarkAt(int row) const override { return row; }
    void setBookmark(const QVariant &mark) override { moveTo(mark.toInt()); }
    QVariant lastModified() const override { return last_; }
    bool find(Find, const QString &) override { return false; }
    QStringList columns() const override { return names; }
    QString columnType(const QString &column) const override { return types.value(names.indexOf(column)); }
    QVariant field(const QString &column) const override {
        if (at_ == unreadable) throw archive::Error(archive::Error::InUse, 5, "in uso");
        return rows.at(at_).at(names.indexOf(column));
    }
    QVariant fieldAt(int row, const QString &column) const override {
        fetched.insert(row);
        return rows.at(row).value(names.indexOf(column));
    }
    int rowWith(int from, const QString &column,
                const std::function<bool(const QVariant &)> &isWanted) const override {
        for (int tried = 0; tried < count(); ++tried)
            if (const int row = (from + tried) % count(); isWanted(rows.at(row).value(names.indexOf(column))))
                return row;
        return -1;
    }
    void edit() override { begin(false, rows.at(at_)); }
    void addNew() override { begin(true, QVariantList(names.size())); }
    bool editing() const override { return editing_; }
    bool adding() const override { return adding_; }
    void setField(const QString &column, const QVariant &value) override {
        buffer_[names.indexOf(column)] = value;
    }
    void update() override {
        if (full) throw archive::Error(archive::Error::Full, 13, "disco pieno");
        const bool added = std::exchange(adding_, false);
        editing_ = false;
        last_ = added ? count() : at_;
        if (added)
            rows.append(buffer_);
        else
            rows[at_] = buffer_;
        added ? emit rowsReset() : emit rowChanged(at_);
    }
    void cancel() override { editing_ = adding_ = false; }
    void remove() override {
        rows.removeAt(at_);
        emit rowsReset();
    }
    void requery() override {}
    std::shared_ptr<Recordset> clone() const override { return nullptr; }
    void close() override { emit closed(); }

private:
    void begin(bool adding, const QVariantList &values) {
        editing_ = true;
        adding_ = adding;
        buffer_ = values;
    }
    int at_ = 0, last_ = 0;
    bool editing_ = false, adding_ = false;
    QVariantList buffer_;
};

// A list and a record form on one recordset, as in the main window.
class Bound : public testing::Test {
protected:
    void SetUp() override {
        rows->rows = {{"Rosa", 1980, -1, 29221, 2, 3725},
                      {"Viola", 1999, 0, QVariant(), 0, 0},
                      {"Zinnia", {}, {}, {}, {}, {}}};
        genre.setRows({{"", 0}, {"Giallo", 1}, {"Rosa", 2}});
        const QList<std::pair<Field *, QString>> fields = {{&title, "Titolo"},   {&year, "Anno"},
                                                           {&read, "Letto"},     {&date, "Data"},
                                                           {&genre, "GenereID"}, {&time, "Durata"}};
        for (auto [field, column] : fields) {
            field->setDataSource(&form);
            field->setDataField(column);
        }
        grid.insertColumn(0, "Titolo", "Titolo");
        grid.insertColumn(1, "Data", "Data", 1500);
        grid.insertColumn(1, "Letto", "Letto");
        grid.setDataSource(&list);
        QObject::connect(&list, &DataControl::failed,
                         [this](const archive::Error &error) { failures.append(error.description); });
        list.setRecordset(rows);
        form.setRecordset(rows);
    }
    std::shared_ptr<Rows> rows = std::make_shared<Rows>();
    DataControl list, form;
    TextBox title{100};
    NumberEdit year{4};
    CheckBox read{"Letto"};
    DateEdit date;
    DataCombo genre;
    TimeEdit time;
    Grid grid;
    QStringList failures;
};

TEST_F(Bound, FormShowsTheRowChosenInTheList) {
    EXPECT_EQ(title.text(), "Rosa");
    EXPECT_EQ(year.text(), "1980");
    EXPECT_TRUE(read.isChecked());
    EXPECT_EQ(date.text(), "01-01-1980");
    EXPECT_EQ(genre.text(), "Rosa");
    EXPECT_EQ(time.text(), "1:02:05");
    EXPECT_EQ(grid.cell(0, 1) + grid.cell(0, 2) + grid.cell(1, 2), "Sì01-01-1980");
    EXPECT_FALSE(form.dirty());

    grid.setCurrentRow(2);
    EXPECT_EQ(rows->row(), 2);
    EXPECT_EQ(title.text() + year.text() + date.text() + genre.text(), "Zinnia");
    EXPECT_FALSE(read.isChecked());
    rows->moveTo(1);
    EXPECT_EQ(grid.currentRow(), 1);
    EXPECT_EQ(title.text(), "Viola");
    EXPECT_FALSE(form.dirty());
}

TEST_F(Bound, TypingGoesToTheRowThatBeginsSoAndReadsNoOther) {
    for (int i = 0; i < 500; ++i)
        rows->rows.insert(1, {"Erica", 1900, 0, 100 + i, 0, 0});
    emit rows->rowsReset();
    grid.setCurrentRow(0);
    rows->fetched.clear();
    QTest::keyClicks(&grid, "zi");
    EXPECT_EQ(title.text(), "Zinnia");
    EXPECT_LT(rows->fetched.size(), 100);
    rows->rows[1][0] = "Lilla";
    rows->rows.last()[0] = "L’erica"; // from a web page
    grid.setCurrentRow(0);
    grid.keyboardSearch({});
    QTest::keyClicks(&grid, "l'e");
    EXPECT_EQ(title.text(), "L’erica");
    grid.keyboardSearch({}); // as after a while
    grid.setCurrentIndex(grid.model()->index(grid.currentRow(), 2));
    QTest::keyClicks(&grid, "01-01-1980");
    EXPECT_EQ(title.text(), "Rosa") << "dates as they are shown, from the beginning again";
}

TEST_F(Bound, LettersSearchTheColumnChosenLast) {
    rows->rows.insert(2, {"Zinnia", 1999, 0, 29222, 0, 0});
    emit rows->rowsReset();
    grid.resize(240, 200);
    grid.show();
    const auto type = [&](const QString &text) {
        grid.keyboardSearch({}); // as after a while
        QTest::keyClicks(&grid, text);
        return rows->row();
    };
    const auto *heading = grid.horizontalHeader();
    const QScrollBar *across = grid.horizontalScrollBar();
    QTest::mouseClick(heading->viewport(), Qt::LeftButton, {}, {heading->sectionViewportPosition(2) + 20, 5});
    EXPECT_GT(across->value(), 0);
    EXPECT_EQ(type("02-01"), 2);
    rows->moveTo(1);
    rows->remove();
    EXPECT_EQ(type("02-01"), 1) << "also when a row has been deleted";
    EXPECT_GT(across->value(), 0);
    QTest::mouseClick(grid.viewport(), Qt::LeftButton, {},
                      grid.visualRect(grid.model()->index(0, 1)).center());
    EXPECT_EQ(type("n"), 1);
    QTest::keyClick(&grid, Qt::Key_Home, Qt::ControlModifier);
    EXPECT_EQ(type("n"), 1) << "also from the first row on";
    grid.horizontalScrollBar()->setValue(across->maximum());
    QTest::keyClick(&grid, Qt::Key_Down);
    EXPECT_EQ(across->value(), across->maximum()) << "another row scrolls nothing sideways";
    grid.removeColumns();
    grid.insertColumn(0, "Titolo", "Titolo");
    EXPECT_EQ(type("r"), 0);
    grid.insertColumn(1, "Letto", "Letto");
    EXPECT_EQ(type("n"), 1) << "also when other columns stood there meanwhile";
}

TEST_F(Bound, LeavingARowWritesWhatChangedAndNothingElse) {
    QTest::keyClicks(&title, "!");
    year.clear();
    const QVariantList before = rows->rows[0];
    grid.setCurrentRow(1);
    EXPECT_EQ(rows->rows[0], (QVariantList{"!Rosa", QVariant(), before[2], before[3], before[4], before[5]}));
    EXPECT_EQ(grid.cell(0, 0), "!Rosa");
    EXPECT_EQ(title.text(), "Viola");
}

TEST_F(Bound, WhatIsTypedReplacesTheYearOfTheNextRowToo) {
    rows->rows[1][1] = 1954;
    year.setFocus();
    rows->moveLast();
    rows->moveTo(0);
    QTest::keyClicks(&year, "1954");
    rows->moveNext();
    QTest::keyClicks(&year, "2001");
    EXPECT_EQ(year.text(), "2001");
}

// They were meant for another field.
TEST_F(Bound, WordsOrABlankWipeNoValue) {
    const QVariantList before = rows->rows[0];
    const struct {
        ValueEdit *field;
        QString typed, shown;
    } cases[] = {{&year, "Giallo", "1980"},
                 {&year, " ", "1980"},
                 {&date, "ieri", "01-01-1980"},
                 {&time, " ", "1:02:05"}};
    for (const auto &[field, typed, shown] : cases)
        for (const bool left : {true, false}) {
            field->selectAll();
            QTest::keyClicks(field, typed);
            if (left)
                QTest::keyClick(field, Qt::Key_Return);
            else
                form.updateRecord();
            EXPECT_EQ(field->text(), shown) << typed.toStdString() << left;
        }
    form.updateRecord();
    EXPECT_EQ(rows->rows[0], before);
    rows->moveLast();
    QTest::keyClicks(&year, "Giallo");
    EXPECT_THROW(form.updateRecord(), archive::Error) << "there is no value to give back";
}

TEST_F(Bound, AFailedWriteKeepsEditAndRow) {
    rows->full = true;
    title.setText("Rosa canina");
    EXPECT_THROW(rows->moveNext(), archive::Error);
    EXPECT_EQ(rows->row(), 0);
    EXPECT_EQ(title.text(), "Rosa canina");

    grid.setCurrentRow(2); // nobody to catch it
    letEventsThrough();
    EXPECT_EQ(failures, QStringList{"disco pieno"});
    EXPECT_EQ(grid.currentRow(), 0);
    EXPECT_EQ(title.text(), "Rosa canina");

    rows->full = false;
    form.updateRecord();
    EXPECT_EQ(rows->rows[0][0], "Rosa canina");
}

TEST_F(Bound, ANewRowIsWrittenWholeAndBecomesCurrent) {
    form.addNew([&] {
        EXPECT_EQ(title.text() + genre.text(), "");
        title.setText("Dalia");
        genre.selectText("Giallo");
        rows->setField("Anno", 1900); // overruled by its field
    });
    EXPECT_EQ(rows->rows.last(), (QVariantList{"Dalia", QVariant(), 0, QVariant(), 1, 0}));
    EXPECT_EQ(rows->row(), 3);
    EXPECT_EQ(grid.currentRow(), 3);

    rows->full = true;
    EXPECT_THROW(form.addNew([&] { title.setText("Erica"); }), archive::Error);
    EXPECT_EQ(title.text(), "Dalia"); // the text of the lost row must not reach this one
    EXPECT_FALSE(form.dirty());
}

TEST_F(Bound, ARowThatCannotBeReadDoesNotLookLikeTheFormer) {
    rows->unreadable = 1;
    grid.setCurrentRow(1);
    letEventsThrough();
    EXPECT_EQ(failures.size(), 1);
    EXPECT_EQ(title.text(), "");
    EXPECT_FALSE(form.dirty());
}

TEST_F(Bound, AGridMayGoWhileACellIsOpen) {
    auto other = std::make_unique<Grid>();
    other->insertColumn(0, "Titolo", "Titolo");
    other->setDataSource(&list);
    other->setEditable(true);
    other->show();
    other->activateWindow();
    letEventsThrough();
    other->edit(other->model()->index(1, 0));
    other.reset();
    EXPECT_EQ(grid.currentRow(), 0);
}

TEST_F(Bound, ClosingTheArchiveEmptiesListAndForm) {
    rows->close();
    EXPECT_EQ(grid.rowCount(), 0);
    EXPECT_EQ(title.text(), "");
    EXPECT_EQ(form.recordset(), nullptr);
}

TEST_F(Bound, ARefusedCellStaysOpenUntilItIsMended) {
    grid.setEditable(true);
    grid.show();
    QObject::connect(&grid, &Grid::beforeUpdate,
                     [](int, const QString &text, bool *cancel) { *cancel = text == "no"; });
    const auto editor = [&] { return grid.findChildren<QLineEdit *>().last(); };
    const auto type = [&](const QString &text) {
        grid.edit(grid.model()->index(1, 0));
        editor()->setText(text);
    };
    type("no");
    EXPECT_FALSE(grid.commitEdit());
    letEventsThrough();
    EXPECT_EQ(editor()->text(), "no");
    EXPECT_EQ(rows->rows[1][0], "Viola");
    editor()->setText("sì");
    EXPECT_TRUE(grid.commitEdit());
    EXPECT_EQ(rows->rows[1][0], "sì");
}

TEST_F(Bound, ALongListFetchesOnlyWhatItShows) {
    rows->rows = QList<QVariantList>(100000, {"Rosa", 1980, 0, 0, 0, 0});
    rows->fetched.clear();
    emit rows->rowsReset();
    grid.resize(400, 400);
    grid.show();
    grid.grab();
    rows->moveLast();
    grid.grab();
    EXPECT_EQ(grid.currentRow(), 99999);
    EXPECT_TRUE(rows->fetched.contains(99999));
    EXPECT_LT(rows->fetched.size(), 100);
}

TEST(Fields, TakeOnlyWhatTheirColumnCanHold) {
    NumberEdit number(12, true);
    number.setValue(9876543);
    EXPECT_EQ(number.text(), "9.876.543");
    EXPECT_EQ(number.value(), 9876543);
    number.setText("12a");
    EXPECT_FALSE(number.isValid());
    EXPECT_FALSE(number.value().isValid());
    NumberEdit year(4);
    year.setValue(19.5); // from another program
    EXPECT_EQ(year.value(), 19.5);
    number.setValue(1234.75);
    EXPECT_EQ(number.text(), "1.235");
    EXPECT_EQ(number.value(), 1234.75);

    const std::pair<QString, QVariant> pages[] = {{"7/8", {}},   {"320+16", {}}, {"120-125", {}},
                                                  {"30x40", {}}, {"24,000", {}}, {"12,50", 13},
                                                  {"999,5", {}}, {"-12", {}},    {"1234", {}}};
    for (const auto &[typed, stored] : pages) {
        NumberEdit page(3);
        QTest::keyClicks(&page, typed);
        EXPECT_EQ(page.value(), stored) << typed.toStdString();
        EXPECT_EQ(page.isValid(), stored.isValid()) << "what may mean another number is refused";
    }

    struct {
        QString typed;
        QDate read;
        bool valid;
    } dates[] = {{"31121999", {1999, 12, 31}, true},
                 {"5/3/1998", {1998, 3, 5}, true},
                 {"31021999", {}, false},
                 {"", {}, true}};
    for (const auto &[typed, read, valid] : dates) {
        DateEdit date;
        QTest::keyClicks(&date, typed);
        EXPECT_EQ(date.date(), read) << typed.toStdString();
        EXPECT_EQ(date.isValid(), valid) << typed.toStdString();
        EXPECT_EQ(date.value().isValid(), valid && !typed.isEmpty()) << typed.toStdString();
    }

    TimeEdit time;
    EXPECT_EQ(time.placeholderText(), "0:00:00");
    QTest::keyClicks(&time, "012345");
    EXPECT_EQ(time.value(), 5025);

    TextBox text(5);
    text.setValue("lungo testo");
    EXPECT_EQ(text.value(), "lungo testo"); // what another program stored is not cut
    MemoBox memo;
    memo.setValue(QString(29999, 'x'));
    QTest::keyClicks(&memo, "ab");
    EXPECT_EQ(memo.value().toString().size(), 30000);
}

TEST(Fields, AreEditedAsAnyLineOnceTheCaretIsSet) {
    QWidget window, elsewhere;
    QLineEdit other(&window);
    QMenuBar bar(&window);
    NumberEdit year(4, false, &window), worth(12, true, &window);
    DateEdit date(&window);
    TimeEdit film(TimeEdit::Of::Film, &window);
    const auto lookAt = [](QWidget &shown) {
        shown.show();
        shown.activateWindow();
        letEventsThrough();
    };
    const auto click = [](ValueEdit *field, int from, int to) {
        const QPointF end(to, 10);
        QMouseEvent move(QEvent::MouseMove, end, field->mapToGlobal(end), Qt::NoButton, Qt::LeftButton, {});
        QTest::mousePress(field, Qt::LeftButton, {}, {from, 10});
        QApplication::sendEvent(field, &move);
        QTest::mouseRelease(field, Qt::LeftButton, {}, {to, 10});
    };
    // c: one more click, u: an unsteady one, d: a double one, w: a look at another window, m: at the menu bar
    const QHash<QChar, std::function<void(ValueEdit *)>> steps{
        {'>', [](auto *field) { QTest::keyClick(field, Qt::Key_Right); }},
        {'|', [](auto *field) { QTest::keyClick(field, Qt::Key_End); }},
        {'<', [](auto *field) { QTest::keyClick(field, Qt::Key_Backspace); }},
        {'V', [](auto *field) { QTest::keyClick(field, Qt::Key_V, Qt::ControlModifier); }},
        {'Z', [](auto *field) { QTest::keyClick(field, Qt::Key_Z, Qt::ControlModifier); }},
        {'c', [&](auto *field) { click(field, 80, 80); }},
        {'u', [&](auto *field) { click(field, 30, 4); }},
        {'d', [](auto *field) { QTest::mouseDClick(field, Qt::LeftButton, {}, {30, 10}); }},
        {'o', [&](auto *) { other.setFocus(); }},
        {'w', [&](auto *) { lookAt(elsewhere), lookAt(window); }},
        {'m', [&](auto *field) {
             bar.setFocus(Qt::MenuBarFocusReason);
             field->setFocus(Qt::MenuBarFocusReason);
         }}};
    const struct {
        ValueEdit *field;
        QVariant before;
        QString steps, after;
    } cases[] = {{&worth, 24000, "", "24.000"},
                 {&worth, 24000, "|<5", "24.005"},
                 {&worth, 24000, "<", ""},
                 {&worth, 24000, "ou7", "7"},
                 {&worth, 24000, "c7", "240.007"},
                 {&worth, 24000, "wcV", "24.000"},
                 {&worth, 24000, "w12c3", "123"},
                 {&worth, 7, "V", "24.000"},
                 {&worth, 7, "V<<<<<", "24"},
                 {&worth, 7, "VZ", "7"},
                 {&worth, 1234.75, "7Z", "1.235"},
                 {&year, 2001, "|5", "20015"}, // no year, but not lost either
                 {&year, 2001, "19wm54", "1954"},
                 {&year, 2001, "m1954", "1954"},
                 {&date, 29221, "19w-12m-99", "19-12-1999"},
                 {&date, 29221, "d25121999", "25-12-1999"},
                 {&film, 6300, "10xou1:45", "1:45:00"}};
    lookAt(window);
    QApplication::clipboard()->setText("24.000\n");
    for (const auto &[field, before, typed, after] : cases) {
        field->setValue(before);
        field->setFocus(Qt::TabFocusReason);
        EXPECT_EQ(field->cursorPosition(), 0);
        EXPECT_EQ(field->selectedText(), field->text());
        for (const QChar step : typed)
            steps.value(step, [step](auto *box) { QTest::keyClick(box, step.toLatin1()); })(field);
        other.setFocus();
        EXPECT_EQ(field->text(), after) << before.toString().toStdString() << ' ' << typed.toStdString();
        EXPECT_TRUE(before != 1234.75 || field->value() == before) << "decimals of another program";
    }
}

// Every way in gives the same, and nothing of what stood there before mixes with it.
TEST(Fields, ReplaceTheirValueByWhatIsTypedOrPasted) {
    QWidget window;
    QLineEdit other(&window);
    NumberEdit worth(12, true, &window);
    DateEdit date(&window);
    TimeEdit film(TimeEdit::Of::Film, &window), music(TimeEdit::Of::Music, &window);
    window.show();
    window.activateWindow();
    letEventsThrough();
    const QString soon = QString::number(QDate::currentDate().year() + 5);
    const struct {
        ValueEdit *field;
        QString text, shown;
    } cases[] = {{&worth, "9000", "9.000"},
                 {&worth, "1.250", "1.250"},
                 {&worth, "8.000", "8.000"},
                 {&worth, "12,50", "13"},
                 {&worth, "24 000", "24.000"},
                 {&worth, "12 15", "12 15"}, // two numbers are none
                 {&worth, "L. 24.000", "L. 24.000"},
                 {&date, "5-3-98", "05-03-1998"},
                 {&date, "05031998", "05-03-1998"},
                 {&date, "070499", "07-04-1999"},
                 {&date, "5/3/98", "05-03-1998"},
                 {&date, "31.10." + soon.right(2), "31-10-" + soon},
                 {&date, "31-02-2020", "31-02-2020"}, // no date, but not lost either
                 {&date, "ieri", "ieri"},             // a search says what it needs
                 {&film, "1:45:00", "1:45:00"},
                 {&film, "1:30", "1:30:00"},
                 {&film, "45:30", "0:45:30"},
                 {&film, "105", "1:45:00"},
                 {&film, "0:75:00", "1:15:00"},
                 {&film, "1:045", "1:045"},
                 {&music, "74.10", "1:14:10"},
                 {&music, "3", "0:03:00"},
                 {&music, "3:45", "0:03:45"},
                 {&music, "000345", "0:03:45"},
                 {&music, "412", "412"}}; // minutes, or 4:12
    const QList<std::pair<const char *, std::function<void(ValueEdit *, const QString &)>>> ways{
        {"typed", [](ValueEdit *field, const QString &text) { QTest::keyClicks(field, text); }},
        {"key",
         [](ValueEdit *field, const QString &) { QTest::keyClick(field, Qt::Key_V, Qt::ControlModifier); }},
        {"menu",
         [](ValueEdit *field, const QString &) {
             QContextMenuEvent event(QContextMenuEvent::Mouse, {5, 5}, field->mapToGlobal(QPoint(5, 5)));
             QApplication::sendEvent(field, &event);
             QWidget *menu = QApplication::activePopupWidget();
             for (QAction *action : menu->actions())
                 if (action->text().endsWith("Ctrl+V")) action->trigger();
             menu->close();
         }},
        {"dropped", [](ValueEdit *field, const QString &text) {
             QMimeData data;
             data.setText(text);
             QDragEnterEvent over({30, 5}, Qt::CopyAction, &data, Qt::LeftButton, {});
             QApplication::sendEvent(field, &over);
             QDropEvent event({30, 5}, Qt::CopyAction, &data, Qt::LeftButton, {});
             QApplication::sendEvent(field, &event);
         }}};
    for (const auto &[field, text, shown] : cases)
        for (const auto &[way, enter] : ways) {
            worth.setValue(120000);
            date.setRawData("31121997");
            for (TimeEdit *time : {&film, &music})
                time->setValue(45296);
            field->setFocus(Qt::TabFocusReason);
            QApplication::clipboard()->setText(text);
            enter(field, text);
            QTest::keyClick(field, Qt::Key_Backspace); // typing goes on behind it
            QTest::keyClicks(field, text.right(1));
            other.setFocus();
            EXPECT_EQ(field->text(), shown) << text.toStdString() << ' ' << way;
        }
}

TEST(DataCombo, TypingFindsTheVoiceInAnOpenOrClosedList) {
    QWidget window;
    DataCombo combo(&window);
    combo.setRows({{"", 0}, {"Eco Umberto", 7}, {"Eco Ugo", 5}, {"Édith", 9}, {"Levi", 3}, {"D’Amico", 4}});
    window.show();
    combo.setFocus();
    EXPECT_FALSE(combo.changed());
    QTest::keyClicks(&combo, "eco ug");
    EXPECT_TRUE(combo.droppedDown());
    EXPECT_EQ(combo.value(), 5);
    EXPECT_TRUE(combo.changed());
    QTest::keyClicks(&combo, "9le"); // no voice goes on so, and "le" begins no new word
    EXPECT_EQ(combo.value(), 0);
    EXPECT_FALSE(combo.changed());
    for (int i = 0; i < 3; ++i)
        QTest::keyClick(&combo, Qt::Key_Backspace);
    EXPECT_EQ(combo.value(), 5);
    QTest::keyClick(combo.view(), Qt::Key_Escape);
    EXPECT_FALSE(combo.droppedDown());
    EXPECT_EQ(combo.value(), 0);
    for (const auto modifiers : {Qt::ControlModifier, Qt::NoModifier}) {
        combo.hidePopup();
        QTest::keyClick(&combo, Qt::Key_PageDown, modifiers); // shows the voices first
        EXPECT_TRUE(combo.droppedDown());
        EXPECT_EQ(combo.value(), 0);
    }
    for (const auto &[typed, voice] : {std::pair{"d'a", "D’Amico"}, {"l", "Levi"}}) {
        QTest::keyClicks(&combo, typed);
        QTest::keyClick(combo.view(), Qt::Key_Return);
        EXPECT_FALSE(combo.droppedDown());
        EXPECT_EQ(combo.text(), voice);
    }
    combo.setValue(7); // the next record's
    QTest::keyClick(&combo, Qt::Key_Backspace);
    EXPECT_EQ(combo.value(), 7);
    combo.setValue(3);

    combo.setRows({{"", 0}, {"Levi Primo", 3}});
    EXPECT_EQ(combo.text(), "Levi Primo"); // the same voice, renamed
    EXPECT_FALSE(combo.selectText("Nessuno"));
    EXPECT_EQ(combo.value(), 0);
}

TEST(Keys, AnAccessKeyThatNothingHereHasTypesNothing) {
    QWidget window;
    DataCombo combo(&window);
    combo.setRows({{"", 0}, {"Egitto", 7}});
    QLineEdit line("Cabiria", &window);
    window.show();
    for (QWidget *field : {static_cast<QWidget *>(&combo), static_cast<QWidget *>(&line)}) {
        field->setFocus();
        line.selectAll();
        QTest::keyClick(field, 'e', Qt::AltModifier);
    }
    EXPECT_EQ(combo.value(), 0);
    EXPECT_EQ(line.text(), "Cabiria");
    QTest::keyClick(&line, 'e', Qt::ControlModifier | Qt::AltModifier); // AltGr, to some
    EXPECT_EQ(line.text(), "e");
}

TEST(Dialog, TheSecondClickOfTwoPressesNothingThatTheFirstHasOpened) {
    QPushButton opening("Elenco"), inDialog("Predefinito");
    int pressed = 0;
    QObject::connect(&inDialog, &QPushButton::clicked, [&] { ++pressed; });
    for (QWidget *window : {&opening, &inDialog}) {
        window->setGeometry(50, 50, 100, 40);
        window->show();
    }
    const auto click = [](QWidget &button, ulong time) {
        for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease})
            qt_handleMouseEvent(button.windowHandle(), {20, 20}, button.mapToGlobal(QPoint(20, 20)),
                                type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton,
                                Qt::LeftButton, type, {}, int(time));
        QCoreApplication::processEvents();
    };
    for (const auto &[later, expected] : {std::pair{40, 0}, {200, 0}, {2000, 1}}) {
        static ulong time = 100'000'000;
        click(opening, time += 10'000);
        click(inDialog, time + later);
        EXPECT_EQ(pressed, expected) << later;
    }
}

// People see a button or another field, and go on typing there.
TEST(DataCombo, AClickBesideTheOpenListGoesToWhatWasClicked) {
    QWidget window;
    DataCombo combo(&window);
    combo.setRows({{"", 0}, {"Eco Umberto", 7}, {"Levi", 3}});
    QLineEdit year(&window);
    QPushButton next("Nuovo", &window);
    combo.setGeometry(300, 0, 100, 24);
    year.setGeometry(0, 0, 100, 24);
    next.setGeometry(0, 40, 100, 24);
    window.resize(700, 500);
    window.show();
    int pressed = 0;
    QObject::connect(&next, &QPushButton::clicked, [&] { ++pressed; });
    const auto click = [&](QWidget &on) { // the open list gets it
        QWidget *list = combo.view()->parentWidget();
        QTest::mouseClick(list, Qt::LeftButton, {}, list->mapFromGlobal(on.mapToGlobal(QPoint(5, 5))));
    };
    combo.setFocus();
    QTest::keyClicks(&combo, "le");
    click(year);
    EXPECT_FALSE(combo.droppedDown());
    EXPECT_EQ(combo.value(), 3);
    EXPECT_EQ(window.focusWidget(), &year);
    combo.showPopup();
    QTest::keyClick(combo.view(), Qt::Key_Up);
    click(next);
    EXPECT_EQ(pressed, 1);
    EXPECT_EQ(combo.value(), 7) << "chosen with an arrow key";
    combo.showPopup();
    combo.view()->setCurrentIndex(combo.model()->index(0, 0)); // as a mouse does that is held down
    click(next);
    EXPECT_EQ(combo.value(), 7) << "only passed over";
    combo.showPopup();
    click(combo);
    EXPECT_FALSE(combo.droppedDown()) << "the field itself";
    const int usual = QApplication::doubleClickInterval();
    QApplication::setDoubleClickInterval(1);
    QTest::mousePress(&combo, Qt::LeftButton);
    QTest::qWait(20); // a slow click; the list gets its end
    QWidget *list = combo.view()->parentWidget();
    QTest::mouseRelease(list, Qt::LeftButton, {}, list->mapFromGlobal(combo.mapToGlobal(QPoint(5, 5))));
    QApplication::setDoubleClickInterval(usual);
    EXPECT_TRUE(combo.droppedDown());
    combo.hidePopup();
    combo.showPopup();
    QTest::keyClick(combo.view(), Qt::Key_Down);
    window.close();
    EXPECT_EQ(combo.value(), 3) << "before the window stores its record";
}

TEST(DataCombo, AListThatWasOnlyOpenedChangesNothing) {
    QWidget window;
    DataCombo combo(&window);
    combo.setRows({{"", 0}, {"Eco Umberto", 7}, {"Levi", 3}});
    window.show();
    combo.setFocus();
    const struct {
        qlonglong before; // 99: a voice that is not in the list
        QList<Qt::Key> keys;
        qlonglong after;
    } cases[] = {{99, {Qt::Key_Return}, 99},
                 {99, {Qt::Key_Tab}, 99},
                 {7, {Qt::Key_Return}, 7},
                 {7, {Qt::Key_F12}, 7},
                 {7, {Qt::Key_Down, Qt::Key_Return}, 3},
                 {99, {Qt::Key_Down, Qt::Key_Return}, 0}};
    for (const bool passedOver : {false, true})
        for (const auto &[before, keys, after] : cases) {
            combo.setValue(before);
            combo.setChanged(false);
            combo.showPopup();
            const QPoint last = combo.view()->visualRect(combo.model()->index(2, 0)).center();
            if (passedOver) QTest::mouseMove(combo.view()->viewport(), last);
            for (const Qt::Key key : keys)
                QTest::keyClick(combo.view(), key);
            EXPECT_FALSE(combo.droppedDown());
            EXPECT_EQ(combo.value(), after) << before << keys.last() << passedOver;
            EXPECT_EQ(combo.changed(), before != after);
        }
    QTest::mouseClick(&combo, Qt::LeftButton); // and at once again, in the list
    const QPoint last = combo.view()->visualRect(combo.model()->index(2, 0)).center();
    QTest::mouseClick(combo.view()->viewport(), Qt::LeftButton, {}, last);
    EXPECT_FALSE(combo.droppedDown());
    EXPECT_EQ(combo.text(), "Levi");
}

// What is typed next would be taken for a part of the voice that stands there.
TEST(DataCombo, ReturnStaysWhereTheTypedVoiceIsMissing) {
    struct : QWidget {
        int left = 0;
        void keyPressEvent(QKeyEvent *) override { ++left; }
    } window;
    DataCombo combo(&window);
    combo.setRows({{"", 0}, {"Capitan Bora", 7}, {"Levi", 3}});
    combo.setDataField("TABCollanaID");
    window.show();
    const struct {
        qlonglong before;
        QList<Qt::Key> keys;
        bool leaves;
        qlonglong after;
    } cases[] = {{7, {Qt::Key_V, Qt::Key_Return}, false, 7},
                 {7, {Qt::Key_V, Qt::Key_Tab}, false, 7},
                 {7, {Qt::Key_V, Qt::Key_Down, Qt::Key_Return}, true, 3},
                 {7, {Qt::Key_L, Qt::Key_Return}, true, 3},
                 {0, {Qt::Key_V, Qt::Key_Return}, true, 0}};
    for (const auto &[before, keys, leaves, after] : cases) {
        combo.setValue(before);
        combo.showPopup();
        window.left = 0;
        for (const Qt::Key key : keys)
            QTest::keyClick(combo.view(), key);
        letEventsThrough();
        EXPECT_EQ(window.left, leaves) << before << keys.size();
        EXPECT_EQ(combo.value(), after);
        EXPECT_FALSE(combo.droppedDown());
        QTest::keyClick(&combo, Qt::Key_Return);
        EXPECT_EQ(window.left, leaves + 1) << "the next one goes on";
    }
}

TEST(TextBox, PastedTextStaysInOneLine) {
    TextBox title(100);
    QApplication::clipboard()->setText("La\r\nnotte\te\nil");
    title.setText("xy");
    title.setCursorPosition(1);
    title.paste();
    EXPECT_EQ(title.value(), "xLa notte e ily");

    title.clear();
    QTest::keyClicks(&title, "Il mare, ");
    QApplication::clipboard()->setText("La notte\r\n"); // a whole line
    title.paste();
    EXPECT_EQ(title.value(), "Il mare, La notte");
    QTest::keyClick(&title, Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(title.value(), "Il mare, ");
}

TEST(TextBox, TellsWhatItCuts) {
    TextBox phone(18);
    phone.show();
    for (const char *pasted : {"011 123456", "+39 011 123456 int. 3"}) {
        QApplication::clipboard()->setText(pasted);
        phone.selectAll();
        phone.paste();
        EXPECT_EQ(QToolTip::text().contains("18 caratteri"), phone.text() != pasted) << pasted;
    }
    EXPECT_EQ(phone.text(), "+39 011 123456 int");
    QToolTip::hideText();
    MemoBox notes;
    notes.show();
    for (const int length : {30000, 30001}) {
        QApplication::clipboard()->setText(QString(length, 'x'));
        notes.selectAll();
        notes.paste();
        EXPECT_EQ(QToolTip::text().contains("30000 caratteri"), length > 30000);
    }
    QToolTip::hideText();
}

TEST(Fields, TakeADraggedTextAwayOnlyIfTheyHoldAllOfIt) {
    TextBox title(12);
    MemoBox notes;
    DateEdit date;
    NumberEdit pages(4);
    const QString most(29990, 'x');
    const struct {
        Field *field;
        QString held, dragged;
        Qt::DropAction action;
    } cases[] = {
        {&title, "Il mare", "Rosso", Qt::MoveAction}, {&title, "Il mare", "di notte", Qt::CopyAction},
        {&notes, most, "della zia", Qt::MoveAction},  {&notes, most, "della nonna", Qt::CopyAction},
        {&date, {}, "il 12 maggio", Qt::CopyAction},  {&pages, {}, "circa 300", Qt::CopyAction}};
    for (const auto &[field, held, dragged, action] : cases) {
        field->setValue(held);
        QMimeData data;
        data.setText(dragged);
        const auto *area = qobject_cast<QAbstractScrollArea *>(field->widget());
        QWidget *target = area ? area->viewport() : field->widget();
        const Qt::DropActions actions = Qt::CopyAction | Qt::MoveAction;
        QDragEnterEvent over({5, 5}, actions, &data, Qt::LeftButton, {});
        QApplication::sendEvent(target, &over);
        QDropEvent event({5, 5}, actions, &data, Qt::LeftButton, Qt::ShiftModifier); // moves
        QApplication::sendEvent(target, &event);
        EXPECT_EQ(event.dropAction(), action) << dragged.toStdString();
    }
}

TEST(Formats, AreItalianEverywhere) {
    struct {
        QVariant value;
        QString format, text;
    } values[] = {{1234567, "#,##0", "1.234.567"}, {1234, "#,##0", "1.234"},
                  {0.125, "##0.0%", "12,5%"},      {29221.75, "dd-mm-yyyy", "01-01-1980"},
                  {90061, "hh:mm:ss", "25:01:01"}, {QVariant(), "#,##0", ""},
                  {1234.5, "", "1234,5"},          {-1, "Sì/No", "Sì"},
                  {"abc", "#,##0", "abc"}};
    for (const auto &[value, format, text] : values)
        EXPECT_EQ(formatValue(value, format), text) << text.toStdString();

    struct {
        QString text;
        bool ok;
        double number;
    } numbers[] = {{"1.234,5", true, 1234.5}, {"-12", true, -12}, {"1.5", false, 0},
                   {"&H10", false, 0},        {"", false, 0},     {"1e5", false, 0}};
    for (const auto &[text, ok, number] : numbers) {
        bool fits;
        EXPECT_EQ(parseNumber(text, &fits), number) << text.toStdString();
        EXPECT_EQ(fits, ok) << text.toStdString();
    }
    EXPECT_EQ(parseDate("31/12/99"), QDate(1999, 12, 31));
    const int year = QDate::currentDate().year();
    const auto withShortYear = [](int year) {
        return parseDate(QString("1/2/%1").arg(year % 100, 2, 10, QChar('0')));
    };
    EXPECT_EQ(withShortYear(year + 4), QDate(year + 4, 2, 1)) << "a medicine's expiry";
    EXPECT_EQ(withShortYear(year + 8), QDate(year - 92, 2, 1)) << "an old magazine";
    EXPECT_EQ(parseDate("1.2.2003"), QDate(2003, 2, 1));
    EXPECT_FALSE(parseDate("31-02-1999").isValid());
}

// Typed by somebody who has not seen the question, it would delete.
TEST(Questions, ALetterAnswersWithAltOnlyAndEnterBehindItSaysNo) {
    const std::tuple<QString, Qt::Key, Qt::KeyboardModifiers, Answer> keys[] = {
        {"sn", Qt::Key_Return, {}, Answer::No},
        {"sn", Qt::Key_Escape, {}, Answer::No},
        {"sn", Qt::Key_S, Qt::AltModifier, Answer::Yes},
        {"S.", Qt::Key_Space, {}, Answer::No},
        {"a\t1\t", Qt::Key_Space, {}, Answer::No},
        {"si", Qt::Key_Return, {}, Answer::Yes}}; // as "premere SI" asks for
    for (const auto &[typed, key, modifiers, answer] : keys) {
        QTimer::singleShot(0, [typed = typed, key = key, modifiers = modifiers] {
            QWidget *question = QApplication::activeModalWidget();
            QTest::keyClicks(question->focusWidget(), typed);
            QTest::qWait(200); // a button pressed by its key is so for a moment
            ASSERT_TRUE(question->isVisible());
            QTest::keyClick(question->focusWidget(), key, modifiers);
        });
        EXPECT_EQ(questions().message("Prova", "Eliminare?", Icon::Question, true), answer)
            << typed.toStdString() << key;
    }
}

// Else the next fields' values would go into the one that was refused.
TEST(Questions, AMessageStaysForWhoTypesOn) {
    bool stayed = false;
    QTimer::singleShot(0, [&] {
        QWidget *message = QApplication::activeModalWidget();
        for (const char *typed : {"", "Si", "da 1", "14032026"}) {
            QTest::keyClicks(message, typed);
            QTest::keyClick(message, Qt::Key_Return);
        }
        QTest::qWait(1100);
        stayed = message->isVisible();
        EXPECT_EQ(message->focusWidget(), nullptr) << "its button would take the keys";
        QTest::keyClick(message, Qt::Key_Return);
    });
    questions().message("Prova", "Specificare un valore!", Icon::Exclamation, false);
    EXPECT_TRUE(stayed);
}

TEST(Dialog, EnterPressesTheDefaultButtonOnlyAndEscapeMayBeRefused) {
    struct Asking : Dialog {
        using Dialog::Dialog;
        bool stay = true;
        bool cancelled() override { return !std::exchange(stay, false); }
    } dialog("frmProva", "Prova");
    QPushButton other("Altro", &dialog), usual("Conferma", &dialog);
    QLineEdit text(&dialog);
    QCheckBox box(&dialog);
    int pressed = 0, confirmed = 0;
    QObject::connect(&other, &QPushButton::clicked, [&] { ++pressed; });
    QObject::connect(&usual, &QPushButton::clicked, [&] { ++confirmed; });
    dialog.show();
    text.setFocus();
    QTest::keyClick(&text, Qt::Key_Return);
    EXPECT_EQ(pressed, 0);
    usual.setDefault(true);
    box.setFocus();
    QTest::keyClick(&box, Qt::Key_Return);
    EXPECT_EQ(confirmed, 1);
    EXPECT_FALSE(box.isChecked());
    QTest::keyClick(&dialog, Qt::Key_Escape);
    EXPECT_TRUE(dialog.isVisible());
    QTest::keyClick(&dialog, Qt::Key_Escape);
    EXPECT_FALSE(dialog.isVisible());
}

// Else all that a question stands before would be gone after a second.
TEST(Dialog, AKeyHeldDownAnswersOneQuestion) {
    Dialog dialog("frmProva", "Prova");
    auto *column = new QVBoxLayout(&dialog);
    QPushButton erase("Elimina"), open("Apri");
    MemoBox notes;
    for (QWidget *control : QWidgetList{&erase, &open, &notes})
        column->addWidget(control);
    open.setDefault(true);
    int asked = 0, erased = 0, opened = 0, presses = 0;
    QObject::connect(&open, &QPushButton::clicked, [&] { ++opened; });
    QObject::connect(&erase, &QPushButton::clicked, [&] {
        if (++asked > 1) return;
        erased += questions().message("Prova", "Eliminare?", Icon::Question, true) == Answer::Yes;
        dialog.activateWindow();
    });
    const auto press = [&](bool again) {
        QWidget *front = QApplication::activeModalWidget() ? QApplication::activeModalWidget() : &dialog;
        QWidget *inUse = front->focusWidget() ? front->focusWidget() : front;
        QTest::simulateEvent(inUse, true, Qt::Key_Return, {}, "\r", again);
    };
    dialog.show();
    dialog.activateWindow();
    letEventsThrough();
    QTimer held;
    QObject::connect(&held, &QTimer::timeout, [&] {
        if (QApplication::activeModalWidget() || presses > 0) press(presses++ > 0);
    });
    held.start(0);
    erase.setFocus();
    QTest::mouseClick(&erase, Qt::LeftButton);
    EXPECT_TRUE(QTest::qWaitFor([&] { return presses > 20; }));
    held.stop();
    EXPECT_EQ(erased, 1);
    EXPECT_EQ(asked, 1);
    EXPECT_EQ(opened, 0);
    press(false);
    EXPECT_EQ(asked, 2) << "pressed anew, it counts";
    for (int i = 0; i < 3; ++i)
        for (const bool down : {true, false})
            QTest::simulateEvent(&erase, down, Qt::Key_Space, {}, " ", down && i > 0);
    EXPECT_EQ(asked, 3);
    notes.setFocus();
    for (int i = 0; i < 3; ++i)
        press(i > 0);
    EXPECT_EQ(notes.toPlainText(), "\n\n\n");
    open.setFocus();
    press(false);
    notes.setFocus();
    press(true);
    EXPECT_EQ(notes.toPlainText(), "\n\n\n") << "the key was held down on its way through the fields";
}

TEST(Dialog, HasAnOwnerAlsoWhileNoWindowIsActive) {
    QWidget main, start;
    start.setAttribute(Qt::WA_DeleteOnClose);
    start.show();
    QApplication::setActiveWindow(nullptr);
    EXPECT_EQ(activeOwner(), nullptr);
    main.show();
    QApplication::setActiveWindow(nullptr);
    EXPECT_EQ(activeOwner(), &main);
    Dialog asking("frmProva", "Prova", &main);
    asking.setModal(true);
    asking.show();
    QApplication::setActiveWindow(nullptr);
    EXPECT_EQ(activeOwner(), &asking);
}

TEST(Dialog, TellsScreenReadersWhatItsFieldsAreCalled) {
    Dialog dialog("frmProva", "Prova");
    auto *column = new QVBoxLayout(&dialog);
    auto *first = new DataCombo, *second = new DataCombo;
    second->setAccessibleName("Tipo");
    for (QWidget *widget : {(QWidget *)new QLabel("Rossi & figli"), (QWidget *)first, (QWidget *)second})
        column->addWidget(widget);
    for (int shown = 0; shown < 2; ++shown) {
        dialog.show();
        for (const auto &[list, name] : {std::pair(first, "Rossi & figli"), {second, "Tipo"}}) {
            const auto labels = QAccessible::queryAccessibleInterface(list)->relations(QAccessible::Label);
            ASSERT_EQ(labels.size(), 1);
            EXPECT_EQ(labels[0].first->text(QAccessible::Name), name);
        }
        dialog.hide();
    }
}

TEST(Dialog, ScrollsToTheFieldInUseWhereTheScreenIsTooSmall) {
    Dialog dialog("frmProva", "Prova"), small("frmPiccola", "Piccola");
    auto *column = new QVBoxLayout(&dialog);
    QList<QLineEdit *> fields;
    for (int i = 0; i < 60; ++i)
        column->addWidget(fields.emplaceBack(new QLineEdit));
    dialog.show();
    dialog.activateWindow();
    letEventsThrough();
    EXPECT_LE(dialog.height(), dialog.screen()->availableSize().height());
    EXPECT_TRUE(fields.last()->visibleRegion().isEmpty());
    fields.last()->setFocus();
    EXPECT_FALSE(fields.last()->visibleRegion().isEmpty());

    auto *text = new QLineEdit;
    (new QVBoxLayout(&small))->addWidget(text);
    small.show();
    EXPECT_LT(small.height(), 100);
}
