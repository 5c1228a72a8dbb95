#include "runtime/dialogs/choicebox.h"
#include "runtime/dialogs/items.h"

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QGroupBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMimeData>
#include <QMouseEvent>
#include <QPainter>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QRadioButton>
#include <QScreen>
#include <QStyle>
#include <QTabWidget>
#include <QToolButton>
#include <ranges>
#include <span>

namespace dialogs {
namespace {

constexpr int WidestText = 60; // characters; longer ones take several lines

int characters(const QWidget *widget, int count) {
    return widget->fontMetrics().averageCharWidth() * count;
}

// The buttons at the end that begin a line of their own: they become the lower edge.
size_t firstOfEdge(std::span<const DialogItem> items) {
    size_t first = items.size();
    while (first > 0 && items[first - 1].kind == DialogItem::Button)
        --first;
    while (first < items.size() && items[first].beside)
        ++first;
    return first;
}

// As large as asked for, or more; never what Qt finds usual.
class Lines : public QPlainTextEdit {
public:
    using QPlainTextEdit::QPlainTextEdit;
    QSize sizeHint() const override { return minimumSize(); }

protected:
    void insertFromMimeData(const QMimeData *source) override { // Qt 6.4 crashes at an empty clipboard
        if (!source->formats().isEmpty()) QPlainTextEdit::insertFromMimeData(source);
    }
    // Return begins a new line here; with Ctrl, or from the keypad, it is the dialog's.
    void keyPressEvent(QKeyEvent *event) override {
        const bool ends = event->key() == Qt::Key_Enter ||
                          (event->key() == Qt::Key_Return && event->modifiers() & Qt::ControlModifier);
        if (!ends) return QPlainTextEdit::keyPressEvent(event);
        QKeyEvent accepts(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
        QApplication::sendEvent(window(), &accepts);
    }
};

bool isHigh(const DialogItem &item) {
    return item.kind == DialogItem::List || item.kind == DialogItem::Tabs || item.height > 1;
}

} // namespace

QString substitute(const QString &text, const std::vector<Text> &texts, bool hasKey) {
    QString result;
    qsizetype brace = -1; // where its text begins in the result
    bool keep = true;
    for (qsizetype i = 0; i < text.size(); ++i) {
        if (text[i] == '{') {
            brace = result.size();
            keep = true;
            continue;
        }
        if (text[i] == '}' && brace >= 0) {
            if (!keep) result.truncate(brace);
            brace = -1;
            continue;
        }
        const int number = text[i] == '^' && i + 1 < text.size() ? text[i + 1].unicode() - '0' : -1;
        if (number < 0 || number > 3) {
            result += text[i];
            continue;
        }
        ++i;
        QString inserted = size_t(number) < texts.size() ? toQString(texts[size_t(number)]) : QString();
        keep = keep && !inserted.isEmpty();
        result += hasKey ? inserted.replace('&', "&&") : inserted;
    }
    return result;
}

Box::Box(const DialogTemplate &source, const std::vector<Text> &texts, QWidget *parent)
    : QDialog(parent), texts(texts), title(source.title) {
    setWindowModality(Qt::ApplicationModal);
    auto *all = new QGridLayout(this);
    const std::span<const DialogItem> given(source.items);
    const size_t edge = firstOfEdge(given);
    auto *body = new QWidget(this);
    auto *grid = new QGridLayout(body);
    grid->setContentsMargins(0, 0, 0, 0);
    place(body, grid, given.first(edge), true);
    if (source.kind == DialogTemplate::Dialog) {
        all->addWidget(body, 0, 0, 1, 2);
    } else {
        addIcon(all, source.kind);
        all->addWidget(body, 0, 1);
    }
    all->setColumnStretch(1, 1);
    buttons(all, given.subspan(edge), source.defaultItem);
    findKeys();
    showTexts();
}

Box::~Box() {
    disconnect(qApp, nullptr, this, nullptr); // the focus still moves while the widgets go
    hide(); // an edit item that loses the keys looks at its limits once more, and needs them
}

Item *Box::find(int number) {
    const auto at = items.find(number);
    return at == items.end() || !at->second.widget ? nullptr : &at->second;
}

bool Box::isAlert() const {
    return std::ranges::all_of(std::views::values(items), [](const Item &item) {
        return item.kind == DialogItem::Static || item.kind == DialogItem::Button;
    });
}

void Box::hit(int number) {
    if (hits.empty() || hits.back() != number || qobject_cast<QAbstractButton *>(items[number].widget))
        hits.push_back(number);
}

void Box::reject() {
    hit(cancelItem != 0 ? cancelItem : 1);
}

void Box::addIcon(QGridLayout *grid, DialogTemplate::Kind kind) {
    const QStyle::StandardPixmap icon = kind == DialogTemplate::Stop   ? QStyle::SP_MessageBoxCritical
                                        : kind == DialogTemplate::Note ? QStyle::SP_MessageBoxInformation
                                                                       : QStyle::SP_MessageBoxWarning;
    auto *label = new QLabel(this);
    label->setPixmap(style()->standardIcon(icon).pixmap(style()->pixelMetric(QStyle::PM_MessageBoxIconSize)));
    grid->addWidget(label, 0, 0, Qt::AlignTop);
    grid->setHorizontalSpacing(16);
}

// ---- Texts

void Box::showTexts() {
    const QString shown = substitute(title, texts, false);
    setWindowTitle(shown.isEmpty() ? toQString(GetIndString(26, 6)) : shown);
    for (auto &[number, item] : items)
        showText(item);
}

// As large as its contents want to be; on a small screen the lists give way.
void Box::fitScreen() {
    constexpr int Frame = 40, FewestLines = 4, FewestCharacters = 15;
    adjustSize(); // this alone stops at two thirds of the screen
    const QSize room = screen()->availableGeometry().size() - QSize(0, Frame);
    const QSize step(fontMetrics().averageCharWidth(), fontMetrics().height() + 5);
    for (;;) {
        layout()->activate();
        const QSize wanted = layout()->totalSizeHint();
        const int width = std::min(std::max(this->width(), wanted.width()), room.width());
        const int height = std::max(wanted.height(),
                                    layout()->hasHeightForWidth() ? layout()->totalHeightForWidth(width) : 0);
        QSize largest;
        for (const auto &[number, item] : items)
            if (item.kind == DialogItem::List) largest = largest.expandedTo(item.widget->minimumSize());
        QSize most = largest;
        if (wanted.width() > room.width() && largest.width() > FewestCharacters * step.width())
            most.rwidth() -= step.width();
        if (height > room.height() && largest.height() > FewestLines * step.height())
            most.rheight() -= step.height();
        if (most == largest) return resize(width, std::min(height, room.height()));
        for (const auto &[number, item] : items) {
            if (item.kind != DialogItem::List) continue;
            item.widget->setMinimumSize(item.widget->minimumSize().boundedTo(most));
            for (QWidget *around = item.widget->parentWidget(); around != this;
                 around = around->parentWidget()) {
                if (around->layout())
                    around->layout()->activate(); // nothing tells them before they are shown
                around->updateGeometry();
            }
        }
    }
}

void Box::showText(Item &item) {
    if (auto *label = qobject_cast<QLabel *>(item.widget)) {
        label->setText(label->buddy() ? textWithKey(item) : substitute(item.text, texts, false));
        if (!item.text.isEmpty() && label->text().isEmpty()) label->hide(); // nothing was filled in
        label->setWordWrap(false);                                          // as wide as it is, up to a limit
        const bool longText = label->sizeHint().width() > characters(label, WidestText);
        label->setWordWrap(longText);
        label->setMinimumWidth(longText ? characters(label, WidestText) : 0);
    } else if (auto *button = qobject_cast<QAbstractButton *>(item.widget)) {
        button->setText(textWithKey(item));
        constexpr int Beside = 10; // some styles leave none
        if (qobject_cast<QPushButton *>(button))
            button->setMinimumWidth(button->fontMetrics().size(Qt::TextShowMnemonic, button->text()).width() +
                                    2 * Beside);
    } else if (auto *group = qobject_cast<QGroupBox *>(item.widget)) {
        group->setTitle(substitute(item.text, texts, true));
    }
}

// Access keys for what names none: a letter that is still free, best a word's first. OK and cancel have
// Return and Escape.
void Box::findKeys() {
    QString taken;
    for (const auto &[number, item] : items)
        if (const qsizetype at = item.text.indexOf('&'); at >= 0) taken += item.text.mid(at + 1, 1).toUpper();
    for (auto &[number, item] : items) {
        const auto *label = qobject_cast<QLabel *>(item.widget);
        const bool usesKey = qobject_cast<QAbstractButton *>(item.widget) || (label && label->buddy());
        if (!usesKey || item.text.contains('&') || item.text == "OK" || number == cancelItem) continue;
        for (const bool firstOnly : {true, false})
            for (qsizetype i = 0; i < item.text.size() && item.key.isNull(); ++i) {
                const QChar letter = item.text[i].toUpper();
                const bool first = i == 0 || item.text[i - 1] == ' ';
                if (letter.isLetter() && (first || !firstOnly) && !taken.contains(letter)) item.key = letter;
            }
        if (!item.key.isNull()) taken += item.key;
    }
}

QString Box::textWithKey(const Item &item) const {
    QString text = substitute(item.text, texts, true);
    const qsizetype at = item.key.isNull() ? -1 : text.indexOf(item.key, 0, Qt::CaseInsensitive);
    if (at >= 0 && !text.contains('&')) text.insert(at, '&');
    return text;
}

// ---- Places. Each line of items is a line of a grid, so that what stands behind labels is aligned.

void Box::place(QWidget *parent, QGridLayout *grid, std::span<const DialogItem> given, bool dialog) {
    int columns = 1, column = 0;
    for (const DialogItem &item : given)
        columns = std::max(columns, column = item.beside ? column + 1 : 1);
    int line = -1;
    int widest = columns - 1;
    bool stretches = false;
    for (size_t i = 0; i < given.size(); ++i) {
        const DialogItem &item = given[i];
        const bool last = i + 1 == given.size() || !given[i + 1].beside;
        column = item.beside ? column + 1 : 0;
        line += !item.beside;
        QWidget *widget = make(item, parent);
        Qt::Alignment alignment;
        if (item.kind == DialogItem::Static && !last && isHigh(given[i + 1])) alignment = Qt::AlignTop;
        if (item.kind == DialogItem::Group && item.text.isEmpty()) alignment = Qt::AlignTop;
        if (item.kind == DialogItem::Popup || (item.width != 0 && item.width <= 12) ||
            (item.kind == DialogItem::Button && dialog && !item.beside))
            alignment = Qt::AlignLeft;
        grid->addWidget(widget, line, column, 1, last ? columns - column : 1, alignment);
        if (isHigh(item)) {
            if (!last) widest = column; // buttons beside a list stay narrow
            grid->setRowStretch(line, 1);
            stretches = true;
        }
    }
    grid->setColumnStretch(widest, 1);
    if (!stretches) grid->setRowStretch(line + 1, 1);
}

void Box::buttons(QGridLayout *grid, std::span<const DialogItem> given, int defaultItem) {
    if (given.empty()) return;
    auto *edge = new QDialogButtonBox(this);
    for (const DialogItem &item : given)
        if (cancelItem == 0 && toText(item.text) == GetIndString(25000, 1)) cancelItem = item.number;
    const int preferred = defaultItem != 0 ? defaultItem : given.front().number;
    for (const DialogItem &item : given) {
        auto *button = static_cast<QPushButton *>(makeButton(item, this));
        edge->addButton(button, item.number == cancelItem  ? QDialogButtonBox::RejectRole
                                : item.number == preferred ? QDialogButtonBox::AcceptRole
                                                           : QDialogButtonBox::ActionRole);
        button->setDefault(item.number == preferred);
    }
    grid->addWidget(edge, 1, 0, 1, 2);
}

// ---- Items

QWidget *Box::make(const DialogItem &item, QWidget *parent) {
    const int number = item.number;
    const auto hits = [this, number] { hit(number); };
    QWidget *widget = nullptr;
    QLabel *label = std::exchange(labelFor, nullptr); // what a group holds has labels of its own
    switch (item.kind) {
    case DialogItem::Static: {
        auto *label = new QLabel(parent);
        label->setTextFormat(Qt::PlainText);
        label->setText(item.text);
        if (item.picture != 0)
            label->setPixmap(QPixmap::fromImage(GetPicture(item.picture, devicePixelRatioF())));
        widget = label;
        break;
    }
    case DialogItem::Button:
    case DialogItem::Check:
    case DialogItem::Radio:
        return makeButton(item, parent);
    case DialogItem::Edit:
    case DialogItem::Password:
        widget = makeEdit(item, parent);
        break;
    case DialogItem::Popup: {
        auto *popup = new ChoiceBox(parent);
        popup->setSizeAdjustPolicy(QComboBox::AdjustToContents);
        popup->setFocusPolicy(Qt::StrongFocus); // else the wheel leads the keys there
        connect(popup, &QComboBox::activated, this, hits);
        widget = popup;
        break;
    }
    case DialogItem::Palette:
        widget = new QToolButton(parent);
        break;
    case DialogItem::List: {
        auto list = std::make_shared<List>(parent);
        list->hit = [this, number](int other) { hit(other != 0 ? other : number); };
        widget = list->widget();
        widget->setMinimumSize(characters(widget, item.width ? item.width : 30),
                               widget->fontMetrics().lineSpacing() * 5 / 4 * (item.height ? item.height : 8));
        items[number].list = std::move(list);
        break;
    }
    case DialogItem::Progress: {
        auto *bar = new QProgressBar(parent);
        bar->setTextVisible(false);
        bar->setMinimumWidth(characters(this, 40));
        widget = bar;
        break;
    }
    case DialogItem::Group:
        widget = makeGroup(item, parent);
        break;
    case DialogItem::Tabs:
        widget = makeTabs(item, parent);
        break;
    case DialogItem::User:
    case DialogItem::Page: {
        auto *drawing = new Drawing(parent);
        drawing->setFixedSize(std::max(1, item.width), std::max(1, item.height));
        drawing->clicked = hits;
        widget = drawing;
        break;
    }
    }
    if (label && (item.beside || label->text().contains('&')))
        label->setBuddy(widget); // a key of its own leads on
    labelFor = item.kind == DialogItem::Static ? qobject_cast<QLabel *>(widget) : nullptr;
    keep(item, widget);
    return widget;
}

void Box::keep(const DialogItem &item, QWidget *widget) {
    Item &kept = items[item.number != 0 ? item.number : ++unnamed];
    kept.kind = item.kind;
    kept.widget = widget;
    kept.text = item.text;
    if (item.number != 0) widget->setObjectName(QString("item%1").arg(item.number));
}

QAbstractButton *Box::makeButton(const DialogItem &item, QWidget *parent) {
    QAbstractButton *button = nullptr;
    if (item.kind == DialogItem::Button) {
        button = new QPushButton(parent);
    } else if (item.kind == DialogItem::Check) {
        button = new QCheckBox(parent);
    } else {
        button = new QRadioButton(parent);
    }
    connect(button, &QAbstractButton::clicked, this, [this, number = item.number] { hit(number); });
    keep(item, button);
    return button;
}

QWidget *Box::makeEdit(const DialogItem &item, QWidget *parent) {
    const int number = item.number;
    const auto edited = [this, number] {
        items[number].changed = true;
        hit(number);
    };
    const int width = characters(this, item.width ? item.width : 30) + 12;
    if (item.height > 1) {
        auto *edit = new Lines(parent);
        edit->setTabChangesFocus(true);
        edit->setMinimumSize(width, edit->fontMetrics().lineSpacing() * item.height + 12);
        connect(edit, &QPlainTextEdit::textChanged, this, edited);
        return edit;
    }
    auto *edit = new QLineEdit(parent);
    edit->setMinimumWidth(width);
    if (item.width != 0 && item.width <= 12) edit->setMaximumWidth(width);
    if (item.kind == DialogItem::Password) edit->setEchoMode(QLineEdit::Password);
    connect(edit, &QLineEdit::textEdited, this, edited);
    return edit;
}

QWidget *Box::makeGroup(const DialogItem &item, QWidget *parent) {
    QWidget *group = item.text.isEmpty() ? new QWidget(parent) : new QGroupBox(parent);
    auto *grid = new QGridLayout(group);
    if (item.text.isEmpty()) grid->setContentsMargins(0, 0, 0, 0);
    place(group, grid, item.items, false);
    // A title is as high as a pop-up, so that lists side by side stand level below either.
    const QLayoutItem *first = grid->itemAtPosition(0, 0);
    auto *title = first && item.text.isEmpty() ? qobject_cast<QLabel *>(first->widget()) : nullptr;
    if (title && !grid->itemAtPosition(0, 1)) title->setMinimumHeight(QComboBox().sizeHint().height());
    return group;
}

QWidget *Box::makeTabs(const DialogItem &item, QWidget *parent) {
    auto *tabs = new QTabWidget(parent);
    for (const DialogItem &page : item.items) {
        auto *inside = new QWidget(tabs);
        place(inside, new QGridLayout(inside), page.items, false);
        tabs->addTab(inside, page.text);
    }
    return tabs;
}

// ---- Drawn items

void Drawing::paintEvent(QPaintEvent *) {
    if (!draw) return;
    Canvas canvas(size(), devicePixelRatioF());
    const QColor behind = palette().color(QPalette::Window);
    canvas.backColor(Colour(behind.red() | behind.green() << 8 | behind.blue() << 16));
    canvas.eraseRect(canvas.bounds());
    draw(canvas, canvas.bounds(), isEnabled());
    QPainter(this).drawImage(rect(), canvas.image());
}

void Drawing::mouseReleaseEvent(QMouseEvent *event) {
    if (clicked && rect().contains(event->position().toPoint())) clicked();
}

} // namespace dialogs
