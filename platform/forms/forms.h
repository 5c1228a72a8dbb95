// What the catalogue's windows are made of: fields bound to a recordset, the grid, lookup combos, number,
// date and time edits, dialogs that hide instead of closing, messages that a test can answer.
//
// Sizes that are stored or computed by callers are in twips (15 to a pixel at 96 dots an inch).
#pragma once

#include "platform/archive/archive.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QTableView>

class QPrinter;
class QScrollArea;

namespace forms {

constexpr int twipsPerPixel = 15;
inline int pixels(double twips) {
    return qRound(twips / twipsPerPixel);
}
inline int twips(int pixels) {
    return pixels * twipsPerPixel;
}

// Once, after the application object is made: the look, fonts and Italian texts of Qt's own parts, the same
// on every machine. From then on Return held down presses one button only.
void prepareApplication();

// ---- Questions to the user --------------------------------------------------------------------------

enum class Icon { None, Exclamation, Question, Critical };
enum class Answer { Ok, Yes, No, Cancel };

// Every message, file and printer dialog goes through the current service. Tests put in their own.
class Questions {
public:
    virtual ~Questions() = default;
    // buttons: Ok alone, or Yes and No. Enter says Yes, but No to an exclamation.
    virtual Answer message(const QString &title, const QString &text, Icon icon, bool yesNo) = 0;
    // Answer an empty text when the user cancels. filter as for QFileDialog.
    virtual QString openFile(QWidget *owner, const QString &title, const QString &folder,
                             const QString &filter) = 0;
    // A proposed name without a folder is offered in the user's documents.
    virtual QString saveFile(QWidget *owner, const QString &title, const QString &proposed,
                             const QString &filter) = 0;
    // Offers the printer that was chosen last since the program began. False: cancelled.
    virtual bool choosePrinter(QWidget *owner, QPrinter &printer) = 0;
};
Questions &questions();
// Returns the former service; nullptr brings the real one back.
Questions *setQuestions(Questions *service);

// The waiting pointer while it lives; nested ones count.
class Hourglass {
public:
    Hourglass();
    ~Hourglass();
    Hourglass(const Hourglass &) = delete;
    Hourglass &operator=(const Hourglass &) = delete;
};
// Lets windows draw themselves in the midst of a work; keys and clicks wait until it is over.
void letEventsThrough();
// The same, and whether Escape has been pressed meanwhile; other keys and clicks are lost. It looks ten times
// a second at most, so that long work may ask often.
bool escapePressed();

// ---- Fields ----------------------------------------------------------------------------------------

class DataControl;

// The common side of every field control. A concrete control is also the Qt widget of its kind, and its
// documented name is its objectName.
class Field {
public:
    virtual ~Field();
    virtual QWidget *widget() = 0;

    // What the column stores: text, number, date as day number, seconds, -1/0, number of the voice.
    // Invalid = Null, which an empty field gives too. setValue() counts as a change, as typing does.
    virtual QVariant value() const = 0;
    virtual void setValue(const QVariant &value) = 0;
    virtual bool isValid() const { return true; } // false: "12a" in a number, 31/02 in a date
    virtual void mend() {}                        // before its row is written: takes back an obvious slip

    // The column shown, from the next DataControl::updateControls() on; empty unbinds.
    void setDataField(const QString &column) { column_ = column; }
    QString dataField() const { return column_; }
    void setDataSource(DataControl *source);

    bool changed() const { return changed_; } // since the row was shown
    void setChanged(bool changed) { changed_ = changed; }

protected:
    void markChanged() { changed_ = true; }

private:
    friend class DataControl;
    DataControl *source_ = nullptr;
    QString column_;
    bool changed_ = false;
};

// Shows the current row of a recordset in its fields and writes changed fields back. Several data controls
// may share one recordset. A move away from an edited row writes it first; when that fails, the move throws,
// the fields keep what the user typed and the cursor stays. An edit belongs to its row: when another program
// has deleted that, the edit is dropped and failed() tells.
class DataControl : public QObject {
    Q_OBJECT
public:
    explicit DataControl(QObject *parent = nullptr);
    ~DataControl() override;

    archive::RecordsetPtr recordset() const { return recordset_; }
    // An edit that was not written is dropped.
    void setRecordset(archive::RecordsetPtr recordset);

    // Runs sql as a dynaset of the database and shows its first row.
    void setDatabase(archive::DatabasePtr database) { database_ = std::move(database); }
    void setRecordSource(const QString &sql) { recordSource_ = sql; }
    void refresh();

    void updateControls(); // row -> fields; a row that cannot be read leaves them empty
    bool dirty() const;
    // Changed fields -> row; throws archive::Error and keeps the edit, unless its row is gone. A changed
    // field that is not valid is refused (Error::Invalid).
    void updateRecord();
    // Begins a new row with empty fields, lets fill set them and the recordset's other columns, writes the
    // row and makes it the current one. When any of that fails, the former row is shown again.
    void addNew(const std::function<void()> &fill);

signals:
    void beforeUpdate(); // something is about to be written: the last chance to mend fields
    void recordsetChanged();
    // An error with no caller to catch it, as when the user leaves an edited row by a click in the grid.
    void failed(const archive::Error &error);

private:
    friend class Field;
    bool showsCurrent() const;
    void leaveRow();

    archive::RecordsetPtr recordset_;
    archive::DatabasePtr database_;
    QString recordSource_;
    QList<Field *> fields_;
    QVariant shown_; // bookmark of the row in the fields
    bool writing_ = false;
};

// What is pasted into a line may have breaks and tabs: they become spaces, and go at the end. To be asked
// when the text is taken: changed in the line itself, it could no longer be undone.
QString oneLine(QString text);

class TextBox : public QLineEdit, public Field {
    Q_OBJECT
public:
    explicit TextBox(int maxLength = 0, QWidget *parent = nullptr);
    QWidget *widget() override { return this; }
    QVariant value() const override;
    void setValue(const QVariant &value) override;

protected:
    void dropEvent(QDropEvent *event) override;

private:
    int limit_;
};

class MemoBox : public QPlainTextEdit, public Field { // up to 30,000 characters; Tab leaves it
    Q_OBJECT
public:
    explicit MemoBox(QWidget *parent = nullptr);
    QWidget *widget() override { return this; }
    QVariant value() const override;
    void setValue(const QVariant &value) override;

protected:
    void keyPressEvent(QKeyEvent *event) override;
    void insertFromMimeData(const QMimeData *source) override;
    void dropEvent(QDropEvent *event) override;
    void timerEvent(QTimerEvent *event) override;
};

// An ordinary line for a value that is written in digits. Entering it, by key or by click, marks its text, so
// that what comes first replaces it. Leaving it, or Return, shows the value in the usual way. What cannot be
// read stays, and is not valid; but where a record's value stood, a text without a digit gives it back with a
// beep. A value of another program is kept as it is until the text is changed.
class ValueEdit : public QLineEdit, public Field {
    Q_OBJECT
public:
    QWidget *widget() override { return this; }
    QVariant value() const override;
    void setValue(const QVariant &value) override;
    bool isValid() const override;
    void mend() override;

protected:
    explicit ValueEdit(QWidget *parent);
    virtual QVariant read(const QString &text) const = 0; // invalid: it cannot be read
    virtual QString written(const QVariant &value) const = 0;

    bool inUse() const; // entered, and not left for another field

    void focusInEvent(QFocusEvent *event) override;
    void focusOutEvent(QFocusEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void dropEvent(QDropEvent *event) override;

private:
    void display(const QVariant &value);
    void settle();
    void markText();
    void replaceBy(const QString &text);

    QVariant value_; // as long as the text is shown_
    QString shown_;
    bool clicked_ = false; // the button's release marks the text, however unsteady the click is
};

// A whole number of at most `digits` digits. Typed decimals are rounded. grouped shows "1.234.567" while the
// field is not being edited.
class NumberEdit : public ValueEdit {
    Q_OBJECT
public:
    explicit NumberEdit(int digits, bool grouped = false, QWidget *parent = nullptr);
    int digits() const { return digits_; } // at most

protected:
    QVariant read(const QString &text) const override;
    QString written(const QVariant &value) const override;

private:
    int digits_;
    bool grouped_;
};

// "31-12-1999", typed also as parseDate() takes it.
class DateEdit : public ValueEdit {
    Q_OBJECT
public:
    explicit DateEdit(QWidget *parent = nullptr);
    void setRawData(const QString &ddmmyyyy);
    QDate date() const; // invalid when empty or no date

protected:
    QVariant read(const QString &text) const override;
    QString written(const QVariant &value) const override;
};

// "1:45:00" or "014500": hours, minutes, seconds; the value is in seconds. "90" alone is minutes. "1:30" is
// hours and minutes of a film, minutes and seconds in music; no film lasts ten hours, so "45:30" is minutes
// and seconds of both.
class TimeEdit : public ValueEdit {
    Q_OBJECT
public:
    enum class Of { Film, Music };
    explicit TimeEdit(Of of = Of::Film, QWidget *parent = nullptr);

protected:
    QVariant read(const QString &text) const override;
    QString written(const QVariant &value) const override;

private:
    Of of_;
};

class CheckBox : public QCheckBox, public Field { // caption left of the box
    Q_OBJECT
public:
    explicit CheckBox(const QString &caption, QWidget *parent = nullptr);
    QWidget *widget() override { return this; }
    QVariant value() const override; // -1 or 0
    void setValue(const QVariant &value) override;
    QSize sizeHint() const override;
};

// Voices with their numbers. Row 0 is, with lookup lists, the empty voice with number 0.
// value() is the number of the chosen voice, text() what is shown. Letters and arrows open the list; typing
// finds the first voice that begins so, and where none does, or after Escape, the choice is what it was when
// the list opened. Delete chooses the first row. However else the list closes, the voice marked by a key is
// taken. Enter then goes on to the window in a bound combo, unless a voice stands there and what was typed
// begins none; function keys and commands reach it, as Tab does.
class DataCombo : public QComboBox, public Field {
    Q_OBJECT
public:
    explicit DataCombo(QWidget *parent = nullptr);
    ~DataCombo() override;
    QWidget *widget() override { return this; }
    QVariant value() const override;
    void setValue(const QVariant &value) override;
    QString text() const { return currentText(); }

    void removeAll();
    void addRow(const QString &text, qlonglong number);
    // All rows at once, and the number chosen before stays chosen. Ten thousand voices fill without delay.
    void setRows(const QList<std::pair<QString, qlonglong>> &rows);
    bool selectText(const QString &text); // else the first row
    bool droppedDown() const;
    void showPopup() override;

protected:
    void keyPressEvent(QKeyEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;
    bool event(QEvent *event) override;
    bool eventFilter(QObject *object, QEvent *event) override;

private:
    class Rows;
    int listWidth() const;
    bool opensList(const QKeyEvent &event) const;
    int typedRow() const; // the voice that begins with all that was typed
    bool findTyped(QKeyEvent *event);
    void selectRow(int row);
    void takeBack();
    void takeMarked();
    bool leaveListBy(const QEvent &event);
    void tellMoved(const QMouseEvent &press);
    bool clicksBeside(const QMouseEvent &event);

    Rows *rows_;
    qlonglong number_ = 0;
    bool loading_ = false;
    bool watched_ = false; // the list's keys pass through eventFilter()
    QString typed_;        // since the list opened
    qlonglong before_ = 0; // the choice at that time
    bool changedBefore_ = false;
    bool byKey_ = false;             // and not by the mouse, a voice was marked
    std::optional<QPointF> pressed_; // beside the open list, on the screen
};

// ---- Grid ------------------------------------------------------------------------------------------

// A list of records. Bound, it shows the recordset of a data control, fetching rows as they scroll into view,
// and its current row is the recordset's. Unbound, it shows the rows added to it. Letters search the column
// that was clicked last, or whose heading was, also when the rows have been read again.
class Grid : public QTableView {
    Q_OBJECT
public:
    explicit Grid(QWidget *parent = nullptr);
    ~Grid() override;

    void setDataSource(DataControl *source); // nullptr: unbound
    void setEditable(bool editable);         // cells of the bound grid; default not

    void removeColumns();
    // width in twips, 0 = default; format as for formatValue(), empty = by the column's type. In an unbound
    // grid a format only sets the cells to the right, as numbers stand.
    void insertColumn(int position, const QString &dataField, const QString &title, double width = 0,
                      const QString &format = {});
    int columnCount() const;
    QString dataField(int column) const;
    QString title(int column) const;
    double columnTwips(int column) const;

    void removeRows();
    void addRow(const QStringList &cells); // unbound
    int rowCount() const;
    QString cell(int row, int column) const; // as shown
    int currentRow() const;
    void setCurrentRow(int row);
    // Writes the cell being edited. False: it was refused, and stays open.
    bool commitEdit();
    // The arrow in the heading of the column that the rows go by; -1: none.
    void showOrder(int column, bool descending = false);

protected:
    // One row is always current: no click takes the highlight from it.
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex &index,
                                                         const QEvent *event) const override;
    QModelIndex moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) override;
    void currentChanged(const QModelIndex &current, const QModelIndex &previous) override;
    void closeEditor(QWidget *editor, QAbstractItemDelegate::EndEditHint hint) override;

signals:
    void headClick(int column);
    // Before an edited cell is written.
    void beforeUpdate(int column, const QString &text, bool *cancel);

private:
    class Model;
    struct Private;
    std::unique_ptr<Private> d_;
};

// ---- Dialogs ---------------------------------------------------------------------------------------

// For style sheets: a colour of texts as it is on a light desktop; on a dark one it is as light as it is dark
// here.
QString ink(QColor colour);

// Screen readers call a field by the label right before it, or by its accessible name where it has no label
// of its own. For what lies in no dialog: those see to it when they show.
void nameFields(QWidget *page);

// Around a page that may get less room than it needs; the field in use is always in sight.
QScrollArea *scrollable(QWidget *page);

// A dialog hides when it is done; its owner reads its members afterwards. Escape and the close box run
// cancelled(), which may refuse by returning false. On a screen too small for it, its contents scroll.
class Dialog : public QDialog {
    Q_OBJECT
public:
    explicit Dialog(const QString &name, const QString &caption, QWidget *owner = nullptr);
    void showModal(); // returns when the dialog has hidden itself; its owner has the keys again
    void setVisible(bool visible) override;

protected:
    virtual bool cancelled() { return true; }
    void reject() override;
    // Enter presses the focused button, else the one made default; no other, and no check box or option.
    void showEvent(QShowEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;

private:
    void fitScreen();
};

void centreOnScreen(QWidget *window);
QSize roomOnScreen(const QWidget *window); // for the inside of a window with the usual frame
// The window in front, to own a dialog that opens now. Just after another one has closed none is active yet,
// and it is the one that waits: closing a dialog without an owner may leave the program without an active
// window. One that goes by itself, as the start picture does, owns none: it would take the dialog with it.
QWidget *activeOwner();
void beep();

// Blinks a button's text in a colour until stopped; one button at a time.
void startFlash(QWidget *button, const QColor &colour, int milliseconds);
void stopFlash();

// ---- Italian formats, the same on every machine ------------------------------------------------------

// "#,##0", "0", "##0.0%", "dd-mm-yyyy", "hh:mm:ss", or two texts "Sì/No" for true and false. A Null gives the
// empty text, an empty format the plain value.
QString formatValue(const QVariant &value, const QString &format);
// "1.234,5" and "1234,5"; nothing else. ok tells whether the text is a number.
double parseNumber(const QString &text, bool *ok);
// Also "24 000". Not "24,000", a slip for "24.000": nothing here has thousandths.
double typedNumber(const QString &text, bool *ok);
// "31-12-1999", "31/12/99", "31.12.1999", "311299"; an invalid date when it is none. A year of two digits
// lies at most 5 years ahead, as a medicine's expiry may: "34" on a magazine is 1934.
QDate parseDate(const QString &text);

} // namespace forms
