#include "platform/forms/cut_text.h"
#include "platform/forms/forms.h"
#include "platform/forms/keys.h"

#include <QApplication>
#include <QClipboard>
#include <QKeyEvent>
#include <QMenuBar>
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

QString oneLine(QString text) {
    static const QRegularExpression ends("[\r\n\t]+$"), breaks("\r\n|[\r\n\t]");
    return text.remove(ends).replace(breaks, " ");
}

// ---- TextBox

TextBox::TextBox(int maxLength, QWidget *parent)
    : QLineEdit(parent), limit_(maxLength > 0 ? maxLength : 32767) {
    setMaxLength(limit_);
    connect(this, &QLineEdit::textChanged, this, [this] { markChanged(); });
    // What is too long is cut: half a phone number looks like a whole one.
    connect(this, &QLineEdit::inputRejected, this, [this] {
        const int room = QLineEdit::maxLength();
        if (text().size() < room) return;
        beep();
        showTip(mapToGlobal(QPoint(0, -3 * height())),
                QString("Il campo contiene al massimo %1 caratteri").arg(room), this);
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

// ---- ValueEdit

ValueEdit::ValueEdit(int digits, const QString &separators, QWidget *parent)
    : QLineEdit(parent), digits_(digits), separators_(separators) {
    struct Fitting : QValidator {
        explicit Fitting(ValueEdit *edit) : QValidator(edit), edit(edit) {}
        State validate(QString &text, int &) const override {
            return edit->fits(text) ? Acceptable : Invalid;
        }
        const ValueEdit *edit;
    };
    setValidator(new Fitting(this));
    connect(this, &QLineEdit::textChanged, this, [this] {
        markChanged();
        untouched_ = false;
    });
    connect(this, &QLineEdit::inputRejected, this, &beep);
    // Another window, the menu bar and the box's own menu leave it in use.
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget *, QWidget *now) {
        if (!now || (isVisible() && now->window() != window()) || qobject_cast<QMenuBar *>(now)) return;
        const bool wasInUse = std::exchange(inUse_, now == this);
        if (wasInUse != inUse_) settle();
    });
}

// Digits and what stands between them, also around words that were there before, or a text from elsewhere
// that can be read as a whole. Behind "7/" a further number has room, so that "7/8" is refused and not cut.
bool ValueEdit::fits(const QString &text) const {
    const QString former = displayText(); // still, while a change is judged
    const auto isDigit = [](QChar c) { return c.isDigit(); };
    const auto isTyped = [&](QChar c) { return isDigit(c) || separators_.contains(c) || former.contains(c); };
    const auto ends = [&](QChar c) { return c == ',' || !(isDigit(c) || separators_.contains(c)); };
    const auto first = std::find_if(text.begin(), text.end(), isDigit);
    return std::count_if(first, std::find_if(first, text.end(), ends), isDigit) <= digits_ &&
           (std::all_of(text.begin(), text.end(), isTyped) || read(text.simplified()).isValid());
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
    home(false);
    untouched_ = true;
}

bool ValueEdit::isValid() const {
    return text().simplified().isEmpty() || value().isValid();
}

void ValueEdit::settle() {
    if (isValid()) return display(value());
    selectAll(); // what cannot be read stays, to be typed over
    untouched_ = true;
}

void ValueEdit::replaceBy(const QString &text) {
    if (text.isEmpty()) return;
    selectAll();
    insert(text);
}

void ValueEdit::keyPressEvent(QKeyEvent *event) {
    static const QList<int> arrows{Qt::Key_Left, Qt::Key_Right, Qt::Key_Home, Qt::Key_End};
    static const QRegularExpression longMinutes(":\\d{3}");
    const int key = event->key(), at = cursorPosition();
    if (key == Qt::Key_Return || key == Qt::Key_Enter) settle();
    const QString typed = isCommand(*event) ? QString() : event->text();
    const bool types = !typed.isEmpty() && typed[0].isPrint();
    const bool pastes = event->matches(QKeySequence::Paste) && !QApplication::clipboard()->text().isEmpty();
    if (types || pastes || key == Qt::Key_Delete || key == Qt::Key_Backspace) {
        if (untouched_) selectAll();
    } else if (arrows.contains(key)) {
        untouched_ = false;
    }
    // Where no further digit has room, it takes the place of the next one, also behind a separator, and a
    // separator that of the one that stands there.
    if (types && !hasSelectedText() && at < text().size()) {
        const QString longer = text().insert(at, typed);
        const bool separated = separators_.contains(text().at(at));
        const bool full = typed[0].isDigit() && (!fits(longer) || longer.contains(longMinutes));
        if (full && separated) cursorForward(false);
        if (full || (separated && separators_.contains(typed))) cursorForward(true);
    }
    QLineEdit::keyPressEvent(event);
}

// The click that enters the box sets no caret and selects nothing, however unsteady it is.
bool ValueEdit::event(QEvent *event) {
    const auto type = event->type();
    const auto *mouse = dynamic_cast<QMouseEvent *>(event);
    if (type == QEvent::FocusIn) {
        const auto reason = static_cast<QFocusEvent *>(event)->reason();
        entering_ = reason == Qt::MouseFocusReason || reason == Qt::ActiveWindowFocusReason;
    } else if (type == QEvent::MouseButtonPress) {
        held_ = untouched_ && (std::exchange(entering_, false) || mouse->button() != Qt::LeftButton);
        untouched_ = held_;
    } else if (type == QEvent::MouseButtonRelease && untouched_ && mouse->button() == Qt::MiddleButton) {
        replaceBy(QApplication::clipboard()->text(QClipboard::Selection));
        return true;
    } else if (type == QEvent::ContextMenu && untouched_) {
        selectAll();
    } else if (type == QEvent::Drop) {
        auto *drop = static_cast<QDropEvent *>(event);
        setFocus();
        replaceBy(drop->mimeData()->text());
        drop->setDropAction(Qt::CopyAction); // the text may not fit, and stays where it was
        return true;
    }
    if (held_ && (type == QEvent::MouseButtonPress || type == QEvent::MouseMove)) return true;
    const bool done = QLineEdit::event(event);
    // Qt marks one part of a date, and what is typed would run on into the others.
    if (type == QEvent::MouseButtonDblClick) {
        selectAll();
        held_ = true;
    }
    return done;
}

// What stands around the digits goes.
static QString withoutWords(QString text) {
    static const QRegularExpression words(R"(^[^-\d]*[^-\d.,]\.?(?=\d)|[-+/=xX×*]*([ \p{Sc}]\D*)?$)");
    return text.remove(words);
}

double typedNumber(const QString &text, bool *ok) {
    static const QRegularExpression slip(",\\d{3}");
    const double number = parseNumber(withoutWords(text.simplified()).replace(' ', '.'), ok);
    *ok = *ok && !text.contains(slip);
    return number;
}

// ---- NumberEdit

NumberEdit::NumberEdit(int digits, bool grouped, QWidget *parent)
    : ValueEdit(digits, " .,", parent), grouped_(grouped) {}

QVariant NumberEdit::read(const QString &text) const {
    bool ok = false;
    const double number = typedNumber(text, &ok);
    return ok ? QVariant(qRound64(number)) : QVariant();
}

QString NumberEdit::written(const QVariant &value) const {
    return formatValue(value, grouped_ && !inUse() ? "#,##0" : QString());
}

// ---- DateEdit

DateEdit::DateEdit(QWidget *parent) : ValueEdit(8, "-/.", parent) {
    setPlaceholderText("__-__-____");
}

static QDate dateIn(const QString &text) {
    static const QRegularExpression digitsAlone(R"(^(\d\d)(\d\d)(\d\d|\d{4})$)");
    return parseDate(withoutWords(text).replace(digitsAlone, R"(\1-\2-\3)"));
}

QDate DateEdit::date() const {
    return dateIn(text().simplified());
}

QVariant DateEdit::read(const QString &text) const {
    const QDate date = dateIn(text);
    return date.isValid() ? QVariant(qlonglong(archive::daysFromDate(date))) : QVariant();
}

QString DateEdit::written(const QVariant &value) const {
    return formatValue(value, "dd-mm-yyyy");
}

QString DateEdit::rawData() const {
    return date().toString("ddMMyyyy");
}

void DateEdit::setRawData(const QString &ddmmyyyy) {
    setValue(read(ddmmyyyy));
}

// ---- TimeEdit

TimeEdit::TimeEdit(Of of, QWidget *parent) : ValueEdit(6, ":.,", parent), of_(of) {
    setPlaceholderText("0:00:00");
    setValue({});
}

QVariant TimeEdit::read(const QString &typed) const {
    static const QRegularExpression digits(R"(^\d+$)"),
        separated(R"(^(\d+)[:., ](\d\d?)(?:[:., ](\d\d?))?$)"),
        units(R"(^(?:(\d++) ?[ho]\D*)?(?:(\d++) ?(?:m\D*|'(?!'))?)?(?:(\d++) ?(?:[s"']\D*)?)?$)",
              QRegularExpression::CaseInsensitiveOption);
    QString text = typed;
    if (digits.match(text).hasMatch() && text.size() > (of_ == Of::Track ? 2 : 3))
        for (qsizetype at = text.size() - 2; at > 0; at -= 2)
            text.insert(at, ':');
    auto parts = separated.match(text);
    const bool minutesFirst = parts.hasMatch() && parts.capturedLength(3) == 0 &&
                              (of_ != Of::Film || parts.captured(1).toLongLong() >= 10);
    if (!parts.hasMatch()) parts = units.match(text);
    if (!parts.hasMatch()) return {};
    const auto part = [&](int i) { return parts.captured(i).toLongLong(); };
    const qlonglong seconds = part(1) * 3600 + part(2) * 60 + part(3);
    return minutesFirst ? seconds / 60 : seconds;
}

QString TimeEdit::written(const QVariant &value) const {
    return value.toDouble() > 0 ? formatValue(value, "hh:mm:ss") : QString();
}

QString TimeEdit::rawData() const {
    return formatValue(value(), "hh:mm:ss").rightJustified(8, '0').remove(':');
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
