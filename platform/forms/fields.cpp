#include "platform/forms/forms.h"
#include "platform/forms/keys.h"

#include <QApplication>
#include <QClipboard>
#include <QKeyEvent>
#include <QMimeData>
#include <QRegularExpressionValidator>
#include <QSignalBlocker>
#include <QStyleOptionButton>
#include <QTimer>

#include <utility>

namespace forms {

static QVariant textOrNull(const QString &text) {
    return text.isEmpty() ? QVariant() : QVariant(text);
}

namespace {

class OneLine : public QValidator {
public:
    using QValidator::QValidator;
    State validate(QString &text, int &position) const override {
        for (qsizetype i = text.size(); i-- > 0;) {
            if (text[i] == '\n' && i > 0 && text[i - 1] == '\r') {
                text.remove(i, 1);
                if (position > i) --position;
            } else if (text[i] == '\n' || text[i] == '\r' || text[i] == '\t') {
                text[i] = ' ';
            }
        }
        return Acceptable;
    }
};

} // namespace

void keepOneLine(QLineEdit *edit) {
    edit->setValidator(new OneLine(edit));
}

// ---- TextBox

TextBox::TextBox(int maxLength, QWidget *parent)
    : QLineEdit(parent), limit_(maxLength > 0 ? maxLength : 32767) {
    setMaxLength(limit_);
    keepOneLine(this);
    connect(this, &QLineEdit::textChanged, this, [this] { markChanged(); });
}

QVariant TextBox::value() const {
    return textOrNull(text());
}

void TextBox::setValue(const QVariant &value) {
    const QString text = value.toString();
    setMaxLength(qMax(limit_, int(text.size()))); // a longer text from elsewhere is not cut by an edit
    setText(text);
    setCursorPosition(0);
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
    insertPlainText(source->text().left(room(*this)));
}

// ---- PlacesEdit

void PlacesEdit::focusInEvent(QFocusEvent *event) {
    QLineEdit::focusInEvent(event);
    const bool back =
        event->reason() == Qt::ActiveWindowFocusReason || event->reason() == Qt::PopupFocusReason;
    if (!typedOver() || back) return;
    entered_ = true;
    home(false);
    // The click that entered the field moves the caret once more.
    if (event->reason() == Qt::MouseFocusReason) QTimer::singleShot(0, this, [this] { home(false); });
}

void PlacesEdit::startOver() {
    clear();
    home(false);
}

// A click or a key may have put the caret behind free places, where not all digits have room.
void PlacesEdit::closeUp() {
    if (inputMask().isEmpty()) return;
    if (hasSelectedText()) del();
    const QString shown = displayText();
    const bool filled = std::any_of(shown.begin(), shown.end(), [](QChar c) { return c.isDigit(); });
    int at = filled ? cursorPosition() : 0;
    while (at > 0 && (shown[at - 1] == ' ' || shown[at - 1] == '_'))
        --at;
    setCursorPosition(at);
}

void PlacesEdit::keyPressEvent(QKeyEvent *event) {
    if (isModifier(*event)) return QLineEdit::keyPressEvent(event);
    const bool first = std::exchange(entered_, false) && cursorPosition() == 0 && !hasSelectedText();
    const bool pastes = typedOver() && event->matches(QKeySequence::Paste), command = isCommand(*event);
    const bool digit = !command && !event->text().isEmpty() && event->text().at(0).isDigit();
    const bool erases = !command && (event->key() == Qt::Key_Delete || event->key() == Qt::Key_Backspace);
    if (first && erases) return startOver();
    if (pastes || digit) first ? startOver() : closeUp();
    if (!pastes) return typeKey(event);
    static const QRegularExpression currency("^[^\\d.,-]+\\.?"); // "L. 24.000"
    for (const QChar c : QApplication::clipboard()->text().trimmed().remove(currency).trimmed()) {
        QKeyEvent typed(QEvent::KeyPress, 0, Qt::NoModifier, c);
        typeKey(&typed);
    }
}

// Qt marks one part of a date, and what is typed would run on into the others.
void PlacesEdit::mouseDoubleClickEvent(QMouseEvent *event) {
    QLineEdit::mouseDoubleClickEvent(event);
    if (typedOver()) selectAll();
}

// ---- MaskedEdit

MaskedEdit::MaskedEdit(int digits, int maxLength, bool grouped, QWidget *parent)
    : PlacesEdit(parent), digits_(digits), limit_(maxLength > 0 ? maxLength : 32767), grouped_(grouped) {
    if (digits_ > 0) {
        setPrompt(' ');
    } else {
        setMaxLength(limit_);
        keepOneLine(this);
    }
    connect(this, &QLineEdit::textChanged, this, [this] {
        exact_ = {};
        markChanged();
    });
}

void MaskedEdit::setPrompt(QChar prompt) {
    mask_ = QString(digits_, '9') + ';' + prompt;
    showText(text());
}

QVariant MaskedEdit::value() const {
    if (digits_ == 0) return textOrNull(text());
    if (exact_.isValid()) return exact_;
    bool ok = false;
    const double number = parseNumber(text(), &ok);
    if (!ok) return {};
    return qRound64(number);
}

void MaskedEdit::setValue(const QVariant &value) {
    if (digits_ == 0) setMaxLength(qMax(limit_, int(value.toString().size())));
    if (value != this->value()) markChanged();
    exact_ = digits_ > 0 && value.typeId() == QMetaType::Double ? value : QVariant();
    showText(formatValue(value, grouped_ && !hasFocus() ? "#,##0" : QString()));
    setCursorPosition(0);
}

bool MaskedEdit::isValid() const {
    return digits_ == 0 || text().isEmpty() || value().isValid();
}

// Is no change by the user. Places are for typing: a number at rest stands alone, and one that does not fit
// them, from another program, would lose its comma.
void MaskedEdit::showText(const QString &text, bool places) {
    static const QRegularExpression number("^\\d*$");
    static const QRegularExpressionValidator decimals(QRegularExpression("^-?[\\d.]*(,\\d*)?$"));
    const QSignalBlocker blocker(this);
    if (digits_ > 0) {
        places &= text.isEmpty() || (hasFocus() && text.size() <= digits_ && number.match(text).hasMatch());
        setValidator(nullptr); // it would take free places for text
        setInputMask(places ? mask_ : QString());
        if (!places) setValidator(&decimals);
    }
    if (text != this->text()) setText(text);
}

void MaskedEdit::focusInEvent(QFocusEvent *event) {
    if (digits_ > 0 && isValid()) showText(formatValue(value(), {}));
    PlacesEdit::focusInEvent(event);
}

void MaskedEdit::focusOutEvent(QFocusEvent *event) {
    QLineEdit::focusOutEvent(event);
    if (digits_ > 0 && isValid()) showText(formatValue(value(), grouped_ ? "#,##0" : QString()));
}

void MaskedEdit::startOver() {
    exact_ = {};
    showText({});
    home(false);
    markChanged();
}

// "1.250" and "12,50" have no places of their own, and their digits alone would be another number.
void MaskedEdit::typeKey(QKeyEvent *event) {
    if (!inputMask().isEmpty() && (event->text() == "," || event->text() == ".")) {
        const int at = cursorPosition();
        showText(text(), false);
        setCursorPosition(at);
    }
    PlacesEdit::typeKey(event);
}

// ---- DateEdit

DateEdit::DateEdit(QWidget *parent) : PlacesEdit(parent) {
    setInputMask("99-99-9999;_");
    connect(this, &QLineEdit::textChanged, this, [this] { markChanged(); });
}

QString DateEdit::rawData() const {
    QString digits = displayText();
    digits.remove('-');
    return digits.count('_') == digits.size() ? QString() : digits.replace('_', ' ');
}

void DateEdit::setRawData(const QString &ddmmyyyy) {
    const QString text = ddmmyyyy.leftJustified(8, ' ');
    setText(ddmmyyyy.isEmpty() ? QString() : text.left(2) + '-' + text.mid(2, 2) + '-' + text.mid(4, 4));
    setCursorPosition(0);
}

QDate DateEdit::date() const {
    return parseDate(text());
}

QVariant DateEdit::value() const {
    const QDate chosen = date();
    return chosen.isValid() ? QVariant(qlonglong(archive::daysFromDate(chosen))) : QVariant();
}

void DateEdit::setValue(const QVariant &value) {
    bool isNumber = false;
    const double days = value.toDouble(&isNumber);
    const QDate date = isNumber ? archive::dateFromDays(int(days)) : parseDate(value.toString());
    setRawData(date.toString("ddMMyyyy"));
}

bool DateEdit::isValid() const {
    return rawData().isEmpty() || date().isValid();
}

// Between the parts anything usual may stand. It steps to the next part.
static void typeSeparated(QKeyEvent *event, QChar separator, const char *others,
                          const std::function<void(QKeyEvent *)> &type) {
    if (event->text().size() != 1 || !QString(others).contains(event->text())) return type(event);
    QKeyEvent usual(QEvent::KeyPress, 0, Qt::NoModifier, separator);
    type(&usual);
}

void DateEdit::typeKey(QKeyEvent *event) {
    typeSeparated(event, '-', "/.", [this](QKeyEvent *key) { PlacesEdit::typeKey(key); });
}

void DateEdit::focusOutEvent(QFocusEvent *event) {
    QLineEdit::focusOutEvent(event);
    if (date().isValid()) { // "5-3-98" becomes "05-03-1998"
        const QSignalBlocker blocker(this);
        setRawData(date().toString("ddMMyyyy"));
    }
}

// ---- TimeEdit

TimeEdit::TimeEdit(bool shortTimes, QWidget *parent) : PlacesEdit(parent), short_(shortTimes) {
    setInputMask("99:99:99;_");
    setText("00:00:00");
    setCursorPosition(0);
    connect(this, &QLineEdit::textChanged, this, [this] { markChanged(); });
}

QVariant TimeEdit::value() const {
    QStringList parts = text().split(':');
    while (!parts.isEmpty() && parts.last().isEmpty())
        parts.removeLast();
    if (parts.size() == 1 || (parts.size() == 2 && short_)) parts.prepend("0");
    return parts.value(0).toLongLong() * 3600 + parts.value(1).toLongLong() * 60 +
           parts.value(2).toLongLong();
}

void TimeEdit::setValue(const QVariant &value) {
    const qlonglong seconds = qBound(0LL, value.toLongLong(), 99LL * 3600 + 59 * 60 + 59);
    setText(formatValue(seconds, "hh:mm:ss").rightJustified(8, '0'));
    setCursorPosition(0);
}

// One without a time is full of zeros, and behind them no digit has room.
void TimeEdit::closeUp() {
    if (!hasSelectedText() && cursorPosition() == displayText().size() && value() == 0) startOver();
    PlacesEdit::closeUp();
}

QString TimeEdit::rawData() const {
    return formatValue(value(), "hh:mm:ss").rightJustified(8, '0').remove(':');
}

void TimeEdit::typeKey(QKeyEvent *event) {
    typeSeparated(event, ':', ".,", [this](QKeyEvent *key) { PlacesEdit::typeKey(key); });
}

void TimeEdit::focusOutEvent(QFocusEvent *event) {
    QLineEdit::focusOutEvent(event);
    const QSignalBlocker blocker(this);
    setValue(value()); // 0:75:00 becomes 1:15:00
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
