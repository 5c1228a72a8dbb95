#include "platform/toolbox/colours.h"
#include "platform/toolbox/cursors.h"
#include "platform/toolbox/events.h"
#include "platform/toolbox/locale.h"
#include "platform/toolbox/menus.h"
#include "platform/toolbox/numbers.h"
#include "runtime/dialogs/dialogstate.h"
#include "runtime/dialogs/modal.h"

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QRadioButton>
#include <QSignalBlocker>
#include <QStandardItemModel>
#include <QTabWidget>
#include <QTimer>
#include <QToolButton>
#include <cmath>

namespace dialogs {

bool nobodyThere = false;

Dialog::Dialog(int number, const std::vector<Text> &texts) : Dialog(GetDialog(number), texts) {
    if (d->box) d->box->setObjectName(QString("dialog%1").arg(number));
}

Dialog::Dialog(const DialogTemplate *source, const std::vector<Text> &texts) : d(std::make_unique<State>()) {
    refuseInAction();
    if (!source) return;
    d->up.emplace();
    d->box = new Box(*source, texts, frontWidget());
    d->watchLeaving();
    d->watchPages();
}

Dialog::~Dialog() {
    if (!d->box) return;
    const QPointer<QWidget> behind = d->box->parentWidget();
    delete d->box;
    if (behind) behind->window()->activateWindow(); // not every desktop gives it the keys back
}

QWidget *Dialog::widget() const {
    return d->box;
}

void Dialog::show() {
    if (!d->box || d->box->isVisible() || nobodyThere) return;
    if (CursorTopKind() >= StoppableCursor) d->pointer.emplace();
    d->box->fitScreen();
    d->box->show();
    const bool isAlert = d->box->isAlert();
    for (const auto &[number, item] : d->box->items) {
        const auto *button = qobject_cast<QPushButton *>(item.widget);
        if (isAlert && button && button->isDefault()) return focus(number); // GNOME puts another one first
        if ((item.kind == DialogItem::Edit || item.kind == DialogItem::Password) &&
            item.widget->isVisible() && item.widget->isEnabled()) {
            return selectText(number);
        }
    }
}

int Dialog::next() {
    refuseInAction();
    if (!d->box) return 2;
    show();
    for (;;) {
        if (!nobodyThere) pumpUntil([this] { return !d->box || !d->box->hits.empty(); });
        if (!d->box) return 2;
        const int cancel = d->box->cancelItem != 0 ? d->box->cancelItem : 1;
        if (d->box->hits.empty()) return cancel; // the program ends
        const int hit = d->box->hits.front();
        d->box->hits.pop_front();
        if (hit == d->box->cancelItem || !d->widget<QPushButton>(hit) || d->checkRanges()) return hit;
        d->box->hits.clear();
    }
}

void Dialog::setCancelItem(int item) {
    if (d->box) d->box->cancelItem = item;
}

void Dialog::setTexts(const std::vector<Text> &texts) {
    if (!d->box) return;
    d->box->texts = texts;
    d->box->showTexts();
}

void Dialog::setTitle(const Text &title) {
    if (d->box) d->box->setWindowTitle(toQString(title));
}

// ---- Texts

Text Dialog::text(int item) const {
    const Item *found = d->find(item);
    if (!found) return {};
    if (qobject_cast<QLineEdit *>(found->widget) || qobject_cast<QPlainTextEdit *>(found->widget))
        return plainText(found->widget);
    QString text = found->text;
    if (qobject_cast<QAbstractButton *>(found->widget)) text.remove(text.indexOf('&'), text.contains('&'));
    return toText(text);
}

void Dialog::setText(int item, const Text &text) {
    Item *found = d->find(item);
    if (!found) return;
    const QSignalBlocker silent(found->widget);
    found->changed = found->undecided = false;
    if (auto *line = qobject_cast<QLineEdit *>(found->widget)) {
        line->setPlaceholderText({});
        return line->setText(toQString(text));
    }
    if (auto *lines = qobject_cast<QPlainTextEdit *>(found->widget))
        return lines->setPlainText(toQString(text));
    found->text = toQString(text);
    d->box->showText(*found);
}

void Dialog::selectText(int item) {
    focus(item);
    if (auto *line = d->widget<QLineEdit>(item)) line->selectAll();
    if (auto *lines = d->widget<QPlainTextEdit>(item)) lines->selectAll();
}

void Dialog::selectText(int item, int start, int end) {
    focus(item);
    if (auto *line = d->widget<QLineEdit>(item)) line->setSelection(start, end - start);
    if (auto *lines = d->widget<QPlainTextEdit>(item)) {
        QTextCursor cursor = lines->textCursor();
        cursor.setPosition(start);
        cursor.setPosition(end, QTextCursor::KeepAnchor);
        lines->setTextCursor(cursor);
    }
}

void Dialog::insertText(int item, const Text &text, int from, int to) {
    const int back = from < 0 ? 0 : int(text.size()) - from;
    if (auto *line = d->widget<QLineEdit>(item)) {
        line->insert(toQString(text));
        if (from >= 0) line->setSelection(line->cursorPosition() - back, to - from);
    }
    if (auto *lines = d->widget<QPlainTextEdit>(item)) {
        lines->insertPlainText(toQString(text));
        QTextCursor cursor = lines->textCursor();
        const int end = cursor.position();
        if (from >= 0) {
            cursor.setPosition(end - back);
            cursor.setPosition(end - back + to - from, QTextCursor::KeepAnchor);
            lines->setTextCursor(cursor);
        }
    }
    focus(item);
}

void Dialog::setMaxLength(int item, int characters) {
    if (Item *found = d->find(item)) {
        found->maxLength = characters;
        d->setCheck(item, *found);
    }
}

void Dialog::setReadOnly(int item, bool readOnly) {
    if (auto *line = d->widget<QLineEdit>(item)) line->setReadOnly(readOnly);
    if (auto *lines = d->widget<QPlainTextEdit>(item)) lines->setReadOnly(readOnly);
}

bool Dialog::changed(int item) const {
    const Item *found = d->find(item);
    return found && found->changed;
}

// ---- Numbers

void Dialog::setRange(int item, int32_t least, int32_t most) {
    Item *found = d->find(item);
    if (!found) return;
    found->integers = true;
    found->reals = false;
    found->least = least;
    found->most = most;
    found->decimals = 0;
    d->setCheck(item, *found);
}

void Dialog::setRealRange(int item, double least, double most, int decimals) {
    Item *found = d->find(item);
    if (!found) return;
    found->reals = true;
    found->integers = false;
    found->least = least;
    found->most = most;
    found->decimals = decimals;
    d->setCheck(item, *found);
}

int32_t Dialog::number(int item) const {
    const Item *found = d->find(item);
    if (!found) return 0;
    const int32_t value = PStrToLong(plainText(found->widget));
    return found->integers ? std::clamp(value, int32_t(found->least), int32_t(found->most)) : value;
}

void Dialog::setNumber(int item, int32_t value) {
    setText(item, std::to_string(value));
}

double Dialog::real(int item) const {
    const Item *found = d->find(item);
    if (!found) return 0;
    const double value = realOf(plainText(found->widget), found->reals ? found->decimals : 18);
    return found->reals ? std::clamp(value, found->least, found->most) : value;
}

void Dialog::setReal(int item, double value) {
    const Item *found = d->find(item);
    if (!found) return;
    setText(item, decimalText(value, found->reals ? found->decimals : 2));
}

// ---- Boxes and choices

bool Dialog::checked(int item) const {
    const auto *button = d->widget<QAbstractButton>(item);
    return button && button->isChecked() && !isUndecided(item);
}

void Dialog::setChecked(int item, bool on) {
    if (auto *box = d->widget<QCheckBox>(item)) return box->setCheckState(on ? Qt::Checked : Qt::Unchecked);
    if (auto *button = d->widget<QAbstractButton>(item)) button->setChecked(on);
}

int Dialog::radio(int first, int last) const {
    for (int item = first; item <= last; ++item)
        if (checked(item)) return item;
    return 0;
}

void Dialog::makeExclusive(int first, int last) {
    for (int item = first; item <= last; ++item)
        if (auto *button = d->widget<QAbstractButton>(item))
            QObject::connect(button, &QAbstractButton::toggled, d->box, [this, first, last, item](bool on) {
                for (int other = first; on && other <= last; ++other)
                    if (other != item) setChecked(other, false);
            });
}

void Dialog::setChoices(int item, const std::vector<Choice> &choices, int choice) {
    auto *popup = d->widget<QComboBox>(item);
    if (!popup) return;
    popup->clear();
    for (const Choice &each : choices) {
        if (each.text == "-") {
            popup->insertSeparator(popup->count());
            continue;
        }
        popup->addItem(QIcon(QPixmap::fromImage(each.picture)), toQString(each.text));
        auto *model = qobject_cast<QStandardItemModel *>(popup->model());
        model->item(popup->count() - 1)->setEnabled(each.enabled);
    }
    popup->setMaxVisibleItems(20);
    setChoice(item, choice);
}

void Dialog::setPalette(int item, const std::vector<QImage> &pictures, int columns, int choice) {
    auto *button = d->widget<QToolButton>(item);
    if (!button) return;
    Item &found = *d->find(item);
    const bool isNew = found.pictures.empty();
    found.pictures = pictures;
    found.columns = columns;
    setChoice(item, choice);
    if (!isNew) return;
    QObject::connect(button, &QToolButton::clicked, d->box, [this, item, button, &found] {
        Menu menu(0, {});
        menu.setPalette(found.pictures, found.columns);
        if (found.areColours) offerOtherColour(menu);
        const Command chosen =
            PopUpMenuSelect(menu, button->mapToGlobal(QPoint(0, button->height())), found.choice);
        if (chosen.item == 0 || !d->box) return;
        const std::optional<Colour> colour = found.areColours ? chosenColour(chosen.item) : std::nullopt;
        if (found.areColours && !colour) return;
        colour ? setColours(item, *colour) : setChoice(item, chosen.item);
        d->box->hit(item);
    });
}

void Dialog::setColours(int item, Colour colour) {
    if (Item *found = d->find(item)) found->areColours = true;
    std::vector<QImage> swatches;
    const int place = PlaceOfColour(colour);
    for (int position = 1; position <= std::max(place, PaletteColours); ++position) {
        QImage swatch(14, 14, QImage::Format_RGB32);
        swatch.fill(toQColor(PaletteColourAt(position)));
        swatches.push_back(swatch);
    }
    setPalette(item, swatches, PaletteColumns, place);
}

int Dialog::choice(int item) const {
    if (const auto *popup = d->widget<QComboBox>(item)) return popup->currentIndex() + 1;
    const Item *found = d->find(item);
    return found ? found->choice : 0;
}

void Dialog::setChoice(int item, int choice) {
    if (auto *popup = d->widget<QComboBox>(item)) return popup->setCurrentIndex(choice - 1);
    Item *found = d->find(item);
    if (!found) return;
    found->choice = choice;
    auto *button = d->widget<QToolButton>(item);
    if (!button || found->pictures.empty()) return;
    const size_t last = found->pictures.size();
    QPixmap picture = QPixmap::fromImage(found->pictures[std::clamp<size_t>(size_t(choice), 1, last) - 1]);
    if (choice <= 0) picture.fill(Qt::transparent);
    button->setIcon(QIcon(picture));
    button->setIconSize(picture.size());
}

List *Dialog::list(int item) {
    const Item *found = d->find(item);
    return found ? found->list.get() : nullptr;
}

// ---- Undecided items

static QList<QRadioButton *> groupOf(const QRadioButton *button) {
    return button->parentWidget()->findChildren<QRadioButton *>(QString(), Qt::FindDirectChildrenOnly);
}

void Dialog::setUndecided(int item) {
    Item *found = d->find(item);
    if (!found) return;
    if (auto *box = qobject_cast<QCheckBox *>(found->widget)) {
        box->setCheckState(Qt::PartiallyChecked);
    } else if (auto *button = qobject_cast<QRadioButton *>(found->widget)) {
        for (QRadioButton *each : groupOf(button)) {
            each->setAutoExclusive(false); // one is always on otherwise
            each->setChecked(false);
            each->setAutoExclusive(true);
        }
    } else if (auto *line = qobject_cast<QLineEdit *>(found->widget)) {
        setText(item, {});
        line->setPlaceholderText(QStringLiteral("–"));
        found->undecided = true;
    } else {
        setChoice(item, 0);
    }
}

bool Dialog::isUndecided(int item) const {
    const Item *found = d->find(item);
    if (!found) return false;
    if (const auto *box = qobject_cast<QCheckBox *>(found->widget))
        return box->checkState() == Qt::PartiallyChecked;
    if (const auto *button = qobject_cast<QRadioButton *>(found->widget))
        return std::ranges::none_of(groupOf(button), &QRadioButton::isChecked);
    if (const auto *line = qobject_cast<QLineEdit *>(found->widget)) {
        const bool number = found->integers || found->reals; // typed and taken out again: as it was
        return found->undecided && line->text().isEmpty() && (number || !found->changed);
    }
    return choice(item) == 0;
}

// ---- Progress, pages and drawn items

void showProgress(Item &item, int64_t done, int64_t total) {
    auto *bar = qobject_cast<QProgressBar *>(item.widget);
    if (!bar) return;
    bar->setRange(0, total > 0 ? 1000 : 0); // 0, 0: it only moves
    if (total > 0) bar->setValue(int(double(std::clamp<int64_t>(done, 0, total)) / double(total) * 1000));
}

void Dialog::setProgress(int item, int64_t done, int64_t total) {
    if (Item *found = d->find(item)) showProgress(*found, done, total);
}

int Dialog::page(int item) const {
    const auto *tabs = d->widget<QTabWidget>(item);
    return tabs ? tabs->currentIndex() : 0;
}

void Dialog::setPage(int item, int page) {
    if (auto *tabs = d->widget<QTabWidget>(item)) {
        const QSignalBlocker silent(tabs);
        tabs->setCurrentIndex(page);
        d->find(item)->choice = page;
    }
}

void Dialog::setMayLeave(int item, const std::function<bool(int page)> &mayLeave) {
    d->mayLeave[item] = mayLeave;
}

void Dialog::setDraw(int item, const Draw &draw) {
    if (auto *drawing = dynamic_cast<Drawing *>(d->widget<QWidget>(item))) {
        drawing->draw = draw;
        drawing->update();
    }
}

void Dialog::redraw(int item) {
    if (auto *widget = d->widget<QWidget>(item)) widget->update();
}

void Dialog::setPicture(int item, const QImage &picture) {
    if (auto *label = d->widget<QLabel>(item)) label->setPixmap(QPixmap::fromImage(picture));
}

// ---- State of any item

void Dialog::enable(int item, bool on) {
    if (auto *widget = d->widget<QWidget>(item)) widget->setEnabled(on);
}

bool Dialog::isEnabled(int item) const {
    const auto *widget = d->widget<QWidget>(item);
    return widget && widget->isEnabled();
}

void Dialog::setVisible(int item, bool visible) {
    if (auto *widget = d->widget<QWidget>(item)) widget->setVisible(visible);
}

void Dialog::focus(int item) {
    if (auto *widget = d->widget<QWidget>(item)) widget->setFocus();
}

int Dialog::focused() const {
    if (!d->box) return 0;
    const QWidget *focus = d->box->focusWidget();
    for (const auto &[number, item] : d->box->items)
        if (focus && (item.widget == focus || item.widget->isAncestorOf(focus)) &&
            item.kind != DialogItem::Group && item.kind != DialogItem::Tabs)
            return std::max(0, number);
    return 0;
}

void Dialog::setDefault(int item) {
    if (auto *button = d->widget<QPushButton>(item)) button->setDefault(true);
}

bool confirmed(Dialog &dialog, const std::function<void(int item)> &update) {
    for (int item = 0;;) {
        if (update) update(item);
        item = dialog.next();
        if (item == 1 || item == 2) return item == 1;
    }
}

} // namespace dialogs
