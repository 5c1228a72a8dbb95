#include "runtime/dialogs/dialogstate.h"
#include "platform/toolbox/colours.h"
#include "platform/toolbox/cursors.h"
#include "platform/toolbox/events.h"
#include "platform/toolbox/locale.h"
#include "platform/toolbox/menus.h"
#include "platform/toolbox/numbers.h"
#include "runtime/dialogs/modal.h"

#include <QApplication>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QSignalBlocker>
#include <QStandardItemModel>
#include <QTabWidget>
#include <QTimer>
#include <QToolButton>
#include <cmath>

namespace dialogs {

Text plainText(const QWidget *widget) {
    if (const auto *line = qobject_cast<const QLineEdit *>(widget)) {
        Text text = toText(line->text());
        while (line->isModified() && text.ends_with('\r')) // it was pasted as a whole line
            text.pop_back();
        return text;
    }
    if (const auto *lines = qobject_cast<const QPlainTextEdit *>(widget)) return toText(lines->toPlainText());
    return {};
}

Text decimalText(double value, int decimals) {
    Text text = Num2Str(value, decimals);
    ReplaceAll(text, ".", Text(1, SystemFormats().decimalSeparator));
    return text;
}

double realOf(Text text, int decimals) {
    const char separator = SystemFormats().decimalSeparator;
    if (const size_t at = text.find(separator); at != Text::npos) {
        text.resize(std::min(text.size(), at + 1 + size_t(decimals)));
        text[at] = '.';
    }
    const double value = PStrToDouble(text);
    return std::isnan(value) ? 0 : value;
}

namespace {

constexpr int RangeAlert = 18096, LengthAlert = 18097;

// Takes only what a number of the range can be made of, and only as many characters as there may be.
class TypingCheck : public QValidator {
public:
    TypingCheck(QObject *parent, const Item &item) : QValidator(parent), item(item) {}

    State validate(QString &text, int &) const override {
        if (text.size() > item.maxLength) return Invalid;
        if (!item.integers && !item.reals) return Acceptable;
        const QLatin1Char separator(SystemFormats().decimalSeparator);
        if (item.reals) text.replace('.', separator); // the numeric keypad types a point
        int minus = 0, separators = 0;
        for (const QChar c : text) {
            minus += c == '-';
            separators += c == separator;
            if (!c.isDigit() && !c.isSpace() && c != '-' && c != separator) return Invalid;
        }
        return minus > (item.least < 0) || separators > item.reals ? Invalid : Acceptable;
    }

private:
    const Item &item;
};

double valueOf(const Item &item) {
    const Text text = plainText(item.widget);
    return item.reals ? realOf(text, item.decimals) : PStrToLong(text);
}

} // namespace

// Shows an alert about an edit item and gives it the keys back.
void Dialog::State::tell(int number, int alertNumber, const std::vector<Text> &texts) {
    telling = true;
    alert(alertNumber, texts);
    telling = false;
    if (QWidget *edit = widget<QWidget>(number)) {
        edit->setFocus();
        if (auto *line = qobject_cast<QLineEdit *>(edit)) line->selectAll();
    }
}

bool Dialog::State::checkRange(int number) {
    const Item *item = find(number);
    if (!item || !item->widget->isEnabled() || (!item->integers && !item->reals)) return true;
    if (item->undecided && plainText(item->widget).empty()) return true;
    const double value = valueOf(*item), most = item->most;
    if (value >= item->least && value <= (item->reals ? most + std::abs(most) * 1e-15 : most)) return true;
    for (QWidget *up = item->widget; up; up = up->parentWidget()) // it may be on another page
        if (auto *tabs = qobject_cast<QTabWidget *>(up)) {
            for (int page = 0; page < tabs->count(); ++page)
                if (tabs->widget(page)->isAncestorOf(item->widget)) tabs->setCurrentIndex(page);
        }
    tell(number, RangeAlert, {decimalText(item->least, item->decimals), decimalText(most, item->decimals)});
    return false;
}

bool Dialog::State::checkRanges() {
    std::vector<int> numbers;
    for (const auto &[number, item] : box->items)
        numbers.push_back(number);
    return std::ranges::all_of(numbers, [this](int number) { return checkRange(number); });
}

// An item that is left by mouse or Tab is checked at once; buttons check for themselves.
void Dialog::State::watchLeaving() {
    QObject::connect(qApp, &QApplication::focusChanged, box, [this](QWidget *from, QWidget *to) {
        if (!from || !to || telling || !box->isAncestorOf(from) || !box->isAncestorOf(to)) return;
        if (qobject_cast<QAbstractButton *>(to)) return;
        for (const auto &[number, item] : box->items)
            if (item.widget == from && (item.integers || item.reals))
                QTimer::singleShot(0, box, [this, number = number] {
                    if (!telling && box->hits.empty()) checkRange(number);
                });
    });
}

// The former page stays until it may be left.
void Dialog::State::turnPage(int number, QTabWidget *tabs, int page) {
    Item &item = *find(number);
    const int former = item.choice;
    const auto show = [&](int shown) {
        const QSignalBlocker silent(tabs);
        tabs->setCurrentIndex(shown);
    };
    show(former);
    const auto &may = mayLeave[number];
    if (!checkRanges() || (may && !may(former))) return;
    show(item.choice = page);
    box->hit(number);
}

void Dialog::State::watchPages() {
    for (auto &[number, item] : box->items)
        if (auto *tabs = qobject_cast<QTabWidget *>(item.widget))
            QObject::connect(tabs, &QTabWidget::currentChanged, box,
                             [this, number = number, tabs](int page) { turnPage(number, tabs, page); });
}

// A change that makes the text too long is taken back.
void Dialog::State::limitLines(int number, Item &item, QPlainTextEdit *lines) {
    QObject::connect(lines, &QPlainTextEdit::textChanged, box, [this, number, &item, lines] {
        if (telling || lines->toPlainText().size() <= item.maxLength) return;
        QTimer::singleShot(0, box, [this, number, &item, lines] {
            if (telling || lines->toPlainText().size() <= item.maxLength) return;
            lines->undo();
            tell(number, LengthAlert, {std::to_string(item.maxLength)});
        });
    });
}

void Dialog::State::setCheck(int number, Item &item) {
    if (auto *lines = qobject_cast<QPlainTextEdit *>(item.widget)) return limitLines(number, item, lines);
    auto *edit = qobject_cast<QLineEdit *>(item.widget);
    if (!edit || edit->validator()) return;
    edit->setValidator(new TypingCheck(edit, item));
    QObject::connect(edit, &QLineEdit::inputRejected, box, [this, number, &item, edit] {
        if (edit->text().size() < item.maxLength || item.integers || item.reals) return SysBeep();
        QTimer::singleShot(0, box, [this, number, &item] {
            if (!telling) tell(number, LengthAlert, {std::to_string(item.maxLength)});
        });
    });
}

} // namespace dialogs
