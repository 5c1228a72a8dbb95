#include "platform/forms/forms.h"
#include "platform/forms/keys.h"

#include <QApplication>
#include <QClipboard>
#include <QKeyEvent>
#include <QMimeData>
#include <QRegularExpression>
#include <QSignalBlocker>
#include <QStyleOptionButton>
#include <QToolTip>

#include <cmath>
#include <utility>

namespace forms {

static QVariant textOrNull(const QString &text) {
    return text.isEmpty() ? QVariant() : QVariant(text);
}

QString oneLine(QString text) {
    static const QRegularExpression ends("[\r\n\t]+$"), breaks("\r\n|[\r\n\t]");
    return text.remove(ends).replace(breaks, " ");
}

// What is too long is cut: half a phone number looks like a whole one.
static void tellCut(QWidget *field, int limit) {
    beep();
    QToolTip::showText(field->mapToGlobal(QPoint(0, -4 * field->fontMetrics().height())),
                       QString("Il campo contiene al massimo %1 caratteri").arg(limit), field);
}

// What does not arrive whole also stays where it was dragged from.
static void copyDropped(QDropEvent *event) {
    event->setDropAction(Qt::CopyAction);
    event->accept();
}

// ---- TextBox

TextBox::TextBox(int maxLength, QWidget *parent)
    : QLineEdit(parent), limit_(maxLength > 0 ? maxLength : 32767) {
    setMaxLength(limit_);
    connect(this, &QLineEdit::textChanged, this, [this] { markChanged(); });
    connect(this, &QLineEdit::inputRejected, this, [this] {
        if (text().size() >= QLineEdit::maxLength()) tellCut(this, QLineEdit::maxLength());
    });
}

QVariant TextBox::value() const {
    return textOrNull(oneLine(text()));
}

void TextBox::setValue(const QVariant &value) {
    const QString text = value.toString();
    setMaxLength(qMax(limit_, int(text.size()))); // a longer text from elsewhere is not cut by an edit
    setText(text);
    setCursorPosition(0);
}

void TextBox::dropEvent(QDropEvent *event) {
    const bool fits = text().size() + event->mimeData()->text().size() <= QLineEdit::maxLength();
    QLineEdit::dropEvent(event);
    if (!fits) copyDropped(event);
}

// ---- MemoBox

static constexpr int memoLimit = 30000;

MemoBox::MemoBox(QWidget *parent) : QPlainTextEdit(parent) {
    setTabChangesFocus(true);
    connect(this, &QPlainTextEdit::textChanged, this, [this] { markChanged(); });
}

QVariant MemoBox::value() const {
    return textOrNull(toPlainText());
}

void MemoBox::setValue(const QVariant &value) {
    setPlainText(value.toString());
}

static int room(const QPlainTextEdit &box) {
    const int selected = box.textCursor().selectionEnd() - box.textCursor().selectionStart();
    return qMax(0, memoLimit - (box.document()->characterCount() - 1) + selected);
}

void MemoBox::keyPressEvent(QKeyEvent *event) {
    const QString text = event->text();
    const bool inserts = !text.isEmpty() && (text[0].isPrint() || text[0] == '\r') &&
                         !(event->modifiers() & (Qt::ControlModifier | Qt::AltModifier));
    if (inserts && room(*this) == 0) return beep();
    QPlainTextEdit::keyPressEvent(event);
}

void MemoBox::insertFromMimeData(const QMimeData *source) {
    const QString text = source->text();
    const int most = room(*this);
    if (text.size() > most) tellCut(this, memoLimit);
    insertPlainText(text.left(most));
}

void MemoBox::dropEvent(QDropEvent *event) {
    const bool fits = document()->characterCount() - 1 + event->mimeData()->text().size() <= memoLimit;
    QPlainTextEdit::dropEvent(event);
    if (!fits) copyDropped(event);
}

// Qt scrolls on behind a text that was dragged out, and begins to drag it anew with no button held.
void MemoBox::timerEvent(QTimerEvent *event) {
    if (QGuiApplication::mouseButtons() != Qt::NoButton) QPlainTextEdit::timerEvent(event);
}

// ---- ValueEdit

ValueEdit::ValueEdit(QWidget *parent) : QLineEdit(parent) {
    connect(this, &QLineEdit::textChanged, this, [this] { markChanged(); });
    connect(this, &QLineEdit::returnPressed, this, &ValueEdit::settle);
}

QVariant ValueEdit::value() const {
    return text() == shown_ ? value_ : read(text().simplified());
}

void ValueEdit::setValue(const QVariant &value) {
    if (value != this->value()) markChanged();
    display(value);
}

void ValueEdit::display(const QVariant &value) {
    const QSignalBlocker blocker(this);
    value_ = value.isNull() ? read({}) : value;
    setText(shown_ = written(value_));
    markText();
}

bool ValueEdit::isValid() const {
    return text().simplified().isEmpty() || value().isValid();
}

// Words or a blank over a record's value were meant for another field.
void ValueEdit::mend() {
    static const QRegularExpression wordsOrBlank(R"(^\D+$)");
    if (dataField().isEmpty() || shown_.isEmpty() || text() == shown_ || !text().contains(wordsOrBlank))
        return;
    beep();
    display(value_);
}

// What cannot be read stays, to be typed over.
void ValueEdit::settle() {
    mend();
    isValid() ? display(value()) : markText();
}

bool ValueEdit::inUse() const {
    return window()->focusWidget() == this;
}

void ValueEdit::markText() {
    setModified(false);
    if (inUse()) setSelection(int(text().size()), -int(text().size())); // with the caret at the beginning
}

void ValueEdit::replaceBy(const QString &text) {
    if (text.isEmpty()) return;
    selectAll();
    insert(text);
}

// A look at another window or a menu leaves half a value as it is. A whole one is marked anew, also by the
// click that brings its window back: what was copied there is pasted next.
void ValueEdit::focusInEvent(QFocusEvent *event) {
    QLineEdit::focusInEvent(event);
    if (isModified() || event->reason() == Qt::PopupFocusReason) return;
    settle();
    clicked_ = event->reason() == Qt::MouseFocusReason || event->reason() == Qt::ActiveWindowFocusReason;
}

void ValueEdit::focusOutEvent(QFocusEvent *event) {
    QLineEdit::focusOutEvent(event);
    if (!inUse() && event->reason() != Qt::MenuBarFocusReason) settle();
}

void ValueEdit::mouseReleaseEvent(QMouseEvent *event) {
    const bool marks = std::exchange(clicked_, false);
    if (event->button() == Qt::MiddleButton)
        return replaceBy(QApplication::clipboard()->text(QClipboard::Selection));
    QLineEdit::mouseReleaseEvent(event);
    if (marks && !isModified()) markText();
}

// Qt marks one part of a date, and what is typed would run on into the others.
void ValueEdit::mouseDoubleClickEvent(QMouseEvent *) {
    markText();
    clicked_ = true;
}

void ValueEdit::dropEvent(QDropEvent *event) {
    replaceBy(event->mimeData()->text());
    copyDropped(event);
}

// ---- NumberEdit

NumberEdit::NumberEdit(int digits, bool grouped, QWidget *parent)
    : ValueEdit(parent), digits_(digits), grouped_(grouped) {}

QVariant NumberEdit::read(const QString &text) const {
    bool ok = false;
    const double number = std::round(typedNumber(text, &ok));
    return ok && number >= 0 && number < std::pow(10, digits_) ? QVariant(qlonglong(number)) : QVariant();
}

QString NumberEdit::written(const QVariant &value) const {
    return formatValue(value, grouped_ && !inUse() ? "#,##0" : QString());
}

// ---- DateEdit

DateEdit::DateEdit(QWidget *parent) : ValueEdit(parent) {
    setPlaceholderText("__-__-____");
}

QDate DateEdit::date() const {
    return parseDate(text());
}

QVariant DateEdit::read(const QString &text) const {
    const QDate date = parseDate(text);
    return date.isValid() ? QVariant(qlonglong(archive::daysFromDate(date))) : QVariant();
}

QString DateEdit::written(const QVariant &value) const {
    return formatValue(value, "dd-mm-yyyy");
}

void DateEdit::setRawData(const QString &ddmmyyyy) {
    setValue(read(ddmmyyyy));
}

// ---- TimeEdit

TimeEdit::TimeEdit(Of of, QWidget *parent) : ValueEdit(parent), of_(of) {
    setPlaceholderText("0:00:00");
    setValue({});
}

QVariant TimeEdit::read(const QString &text) const {
    static const QRegularExpression sixDigits(R"(^(\d\d)(\d\d)(\d\d)$)"),
        numbers(R"(^(\d{1,3})(?:[:.,](\d\d?))?(?:[:.,](\d\d?))?$)");
    if (text.isEmpty()) return 0;
    const auto parts = numbers.match(QString(text).replace(sixDigits, R"(\1:\2:\3)"));
    const qlonglong first = parts.captured(1).toInt(), second = parts.captured(2).toInt();
    const bool isFilm = of_ == Of::Film, isAlone = parts.capturedLength(2) == 0;
    if (!parts.hasMatch() || (isAlone && !isFilm && first >= 100)) return {}; // "412" may be 4:12
    const bool hasHours = parts.capturedLength(3) > 0 || (isFilm && !isAlone && first < 10);
    return hasHours ? first * 3600 + second * 60 + parts.captured(3).toInt() : first * 60 + second;
}

QString TimeEdit::written(const QVariant &value) const {
    return value.toDouble() > 0 ? formatValue(value, "hh:mm:ss") : QString();
}

// ---- CheckBox

CheckBox::CheckBox(const QString &caption, QWidget *parent) : QCheckBox(caption, parent) {
    setLayoutDirection(Qt::RightToLeft);
    connect(this, &QCheckBox::toggled, this, [this] { markChanged(); });
}

QVariant CheckBox::value() const {
    return isChecked() ? -1LL : 0LL;
}

void CheckBox::setValue(const QVariant &value) {
    setChecked(value.toDouble() != 0);
}

// The style leaves room beside the caption, which then would not stand below other labels.
QSize CheckBox::sizeHint() const {
    const QSize usual = QCheckBox::sizeHint();
    QStyleOptionButton option;
    initStyleOption(&option);
    option.rect = QRect({}, usual);
    const int room = style()->subElementRect(QStyle::SE_CheckBoxContents, &option, this).width();
    return usual - QSize(room - fontMetrics().horizontalAdvance(text()), 0);
}

} // namespace forms
