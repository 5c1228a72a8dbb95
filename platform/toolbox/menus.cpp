#include "platform/toolbox/menus.h"

#include "platform/keys/keys.h"
#include "platform/toolbox/events.h"
#include "platform/toolbox/heldinput.h"

#include <QAction>
#include <QApplication>
#include <QGridLayout>
#include <QKeyEvent>
#include <QMenu>
#include <QMenuBar>
#include <QPointer>
#include <QScreen>
#include <QShortcut>
#include <QStyle>
#include <QToolButton>
#include <QWidgetAction>
#include <algorithm>
#include <map>

namespace toolbox {

std::function<void(Command, bool)> Menus::chosen;
std::function<void()> Menus::opening;

namespace {

struct Bar {
    QPointer<QMenuBar> widget;
    std::map<int, std::unique_ptr<Menu>> menus;
    std::vector<QPointer<QShortcut>> shortcuts; // of the window
    std::map<int, QString> keys;                // by command
    bool commandKey = false;
};

// Menus cannot outlive the application, of which a test program may have several.
Bar &bar() {
    static Bar *bar = nullptr;
    if (!bar) {
        bar = new Bar;
        qAddPostRoutine([] { delete std::exchange(bar, nullptr); });
    }
    return *bar;
}

constexpr char Disabled[] = "disabled"; // Qt takes every hidden item for a disabled one

Command *popUpChoice = nullptr; // where a pop-up that is being tracked puts its choice

void closeAll() { // with their submenus
    while (QWidget *popup = QApplication::activePopupWidget())
        popup->close();
}

void choose(Command command) {
    if (popUpChoice)
        *popUpChoice = command;
    else if (Menus::chosen)
        Menus::chosen(command, true);
}

} // namespace

struct Menu::State {
    int id;
    std::unique_ptr<QMenu> widget;
    std::map<int, QAction *> actions;
    std::map<int, int> submenus;
    std::map<int, QToolButton *> palette;
    bool enabled = true;

    QAction *find(int item) const {
        const auto at = actions.find(item);
        return at == actions.end() ? nullptr : at->second;
    }
    QAction *make(const QString &text, int number) {
        auto *action = new QAction(widget.get());
        action->setText(text);
        action->setData(number);
        QObject::connect(action, &QAction::triggered, action, [this, action, number] {
            if (action->isCheckable()) action->setChecked(true); // Qt has just taken the mark away
            if (!submenus.count(number)) choose({id, number});
        });
        actions[number] = action;
        return action;
    }
    // Submenus and keys may come and go, so they are looked up whenever the menu opens.
    void prepare() {
        for (const auto &[number, action] : actions) {
            const auto submenu = submenus.find(number);
            Menu *opened = submenu == submenus.end() ? nullptr : Menus::GetMHandle(submenu->second);
            action->setMenu(opened ? opened->widget() : nullptr);
            const auto key = bar().keys.find(id * 256 + number);
            const QString text = action->text().section('\t', 0, 0);
            action->setText(key == bar().keys.end() ? text : text + '\t' + key->second);
        }
    }
    // Columns beside the screen are out of reach.
    void scrollIfWide() {
        widget->setStyleSheet({});
        if (widget->sizeHint().width() > widget->screen()->availableSize().width())
            widget->setStyleSheet("QMenu { menu-scrollable: 1 }");
    }
};

Menu::Menu(int id, const QString &title) : d(std::make_unique<State>()) {
    d->id = id;
    d->widget = std::make_unique<QMenu>(title);
    d->widget->setObjectName(QString("menu%1").arg(id));
    QObject::connect(d->widget.get(), &QMenu::aboutToShow, d->widget.get(), [this] {
        if (Menus::opening && !popUpChoice) Menus::opening();
        d->prepare();
        d->scrollIfWide();
    });
    // A menu's title places it by its size, before it is about to show.
    QObject::connect(d->widget->menuAction(), &QAction::hovered, d->widget.get(),
                     [this] { d->scrollIfWide(); });
}

Menu::~Menu() = default;

int Menu::id() const {
    return d->id;
}
QString Menu::title() const {
    return d->widget->title();
}
void Menu::setTitle(const QString &title) {
    d->widget->setTitle(title);
}
QMenu *Menu::widget() const {
    return d->widget.get();
}

int Menu::append(const QString &text, int number) {
    if (number == 0) number = d->actions.empty() ? 1 : d->actions.rbegin()->first + 1;
    d->widget->addAction(d->make(text, number));
    return number;
}

void Menu::appendSeparator() {
    d->widget->addSeparator();
}

void Menu::removeItem(int item) {
    delete d->find(item);
    d->actions.erase(item);
    d->submenus.erase(item);
}

void Menu::clear() {
    for (const auto &[number, action] : d->actions)
        delete action;
    d->actions.clear();
    d->submenus.clear();
    d->palette.clear();
    d->widget->clear();
}

std::vector<int> Menu::items() const {
    std::vector<int> numbers;
    for (const auto &[number, cell] : d->palette)
        numbers.push_back(number);
    for (const QAction *action : d->widget->actions())
        if (d->palette.empty() || action->data().toInt() > 0) numbers.push_back(action->data().toInt());
    return numbers;
}

QString Menu::itemText(int item) const {
    const QAction *action = d->find(item);
    return action ? action->text().section('\t', 0, 0) : QString();
}

void Menu::setItemText(int item, const QString &text) {
    QAction *action = d->find(item);
    if (!action) return;
    const qsizetype key = action->text().indexOf('\t'); // it may be on the screen
    action->setText(key < 0 ? text : text + action->text().mid(key));
}

void Menu::enableItem(int item, bool on) {
    if (item == 0) {
        d->enabled = on;
        d->widget->menuAction()->setEnabled(on);
    } else if (QAction *action = d->find(item)) {
        action->setProperty(Disabled, !on);
        action->setEnabled(on);
        if (const auto cell = d->palette.find(item); cell != d->palette.end()) cell->second->setEnabled(on);
    }
}

bool Menu::itemEnabled(int item) const {
    const QAction *action = d->find(item);
    return d->enabled && !(action && action->property(Disabled).toBool());
}

void Menu::checkItem(int item, bool on) {
    if (const auto cell = d->palette.find(item); cell != d->palette.end()) cell->second->setChecked(on);
    QAction *action = d->find(item);
    if (!action || action->isChecked() == on) return;
    action->setCheckable(on);
    action->setChecked(on);
}

void Menu::checkOneItem(int item) {
    for (const auto &[number, action] : d->actions)
        checkItem(number, number == item);
}

bool Menu::isChecked(int item) const {
    const QAction *action = d->find(item);
    return action && action->isChecked();
}

void Menu::hideItem(int item, bool hidden) {
    if (QAction *action = d->find(item)) action->setVisible(!hidden);
}

void Menu::setSubmenu(int item, int menuId) {
    if (menuId == 0)
        d->submenus.erase(item);
    else
        d->submenus[item] = menuId;
    d->prepare();
}

int Menu::submenu(int item) const {
    const auto found = d->submenus.find(item);
    return found == d->submenus.end() ? 0 : found->second;
}

void Menu::setDefaultItem(int item) {
    d->widget->setDefaultAction(d->find(item));
}

void Menu::setPicture(int item, const QImage &picture) {
    if (QAction *action = d->find(item)) action->setIcon(QPixmap::fromImage(picture));
}

void Menu::setPalette(const std::vector<QImage> &pictures, int columns) {
    clear();
    auto *cells = new QWidget;
    auto *grid = new QGridLayout(cells);
    grid->setSpacing(0);
    grid->setContentsMargins(3, 3, 3, 3);
    for (int i = 0; i < int(pictures.size()); ++i) {
        const int number = i + 1;
        QAction *action = d->make({}, number); // keeps the item's state; the cell shows it
        auto *cell = new QToolButton;
        cell->setAutoRaise(true);
        cell->setCheckable(true);
        cell->setIcon(QPixmap::fromImage(pictures[size_t(i)]));
        cell->setIconSize(
            (QSizeF(pictures[size_t(i)].size()) / pictures[size_t(i)].devicePixelRatio()).toSize());
        QObject::connect(cell, &QToolButton::clicked, action, [action, cell] {
            cell->setChecked(action->isChecked());
            closeAll();
            action->trigger();
        });
        grid->addWidget(cell, i / columns, i % columns);
        d->palette[number] = cell;
    }
    auto *holder = new QWidgetAction(d->widget.get());
    holder->setDefaultWidget(cells);
    d->widget->addAction(holder);
}

QString doubleAmpersands(QString text) {
    return text.replace('&', "&&");
}

void Menus::attach(QMenuBar *widget) {
    bar().widget = widget;
}

Menu &Menus::InsertMenu(std::unique_ptr<Menu> menu, int before) {
    const int id = menu->id();
    DeleteMenu(id);
    Menu &inserted = *(bar().menus[id] = std::move(menu));
    if (before >= 0 && bar().widget) {
        Menu *next = before > 0 ? GetMHandle(before) : nullptr;
        bar().widget->insertMenu(next ? next->widget()->menuAction() : nullptr, inserted.widget());
    }
    return inserted;
}

void Menus::DeleteMenu(int id) {
    bar().menus.erase(id);
}

Menu *Menus::GetMHandle(int id) {
    const auto at = bar().menus.find(id);
    return at == bar().menus.end() ? nullptr : at->second.get();
}

void Menus::FlashMenuBar() {
    if (!bar().widget) return;
    const bool was = bar().widget->autoFillBackground();
    const QPalette colours = bar().widget->palette();
    QPalette inverted = colours;
    inverted.setColor(QPalette::Window, colours.color(QPalette::WindowText));
    bar().widget->setAutoFillBackground(true);
    bar().widget->setPalette(inverted);
    Delay(5);
    bar().widget->setPalette(colours);
    bar().widget->setAutoFillBackground(was);
}

void Menus::setKeys(QWidget *window, const std::vector<Key> &keys) {
    keys::watch();
    for (const auto &shortcut : bar().shortcuts)
        delete shortcut;
    bar().shortcuts.clear();
    bar().keys.clear();
    for (const Key &key : keys) {
        auto *shortcut = new QShortcut(window);
        shortcut->setKeys(alternatives(key.key));
        shortcut->setAutoRepeat(key.repeats);
        QObject::connect(shortcut, &QShortcut::activated, window, [command = key.command] {
            if (chosen) chosen(command, false);
        });
        bar().shortcuts.push_back(shortcut);
        bar().keys.try_emplace(key.command.menu * 256 + key.command.item,
                               shortcut->key().toString(QKeySequence::NativeText));
    }
}

void Menus::useCommandKey(bool on) {
    bar().commandKey = on;
    for (const auto &shortcut : bar().shortcuts)
        if (shortcut) shortcut->setKeys(alternatives(shortcut->key().toString())); // its window may be gone
}

QList<QKeySequence> Menus::alternatives(const QString &key) {
    QList<QKeySequence> all{QKeySequence(key)};
    if (bar().commandKey && key.contains("Ctrl+"))
        all.append(QKeySequence(QString(key).replace("Ctrl+", "Meta+")));
    return all;
}

std::function<void()> Menus::commandOf(const QKeySequence &key) {
    const auto pressing = [&](QObject *command) {
        return [key, command = QPointer(command)] {
            QShortcutEvent event(key, 0);
            if (command) QCoreApplication::sendEvent(command, &event);
        };
    };
    for (const auto &shortcut : bar().shortcuts)
        if (shortcut && shortcut->keys().contains(key)) return pressing(shortcut);
    for (const auto &[id, menu] : bar().menus)
        for (QAction *action : menu->widget()->actions())
            if (action->isEnabled() && action->shortcuts().contains(key)) return pressing(action);
    return {};
}

Command PopUpMenuSelect(Menu &menu, const QPoint &at, int current) {
    Command choice;
    Command *const before = std::exchange(popUpChoice, &choice);
    const QList<QAction *> items = menu.widget()->actions();
    const auto under =
        std::ranges::find(items, current, [](const QAction *item) { return item->data().toInt(); });
    QAction *action = current > 0 && under != items.end() ? *under : nullptr;
    menu.widget()->setAttribute(Qt::WA_NoMouseReplay); // a click beside the menu only closes it
    std::optional<HeldInput> held;                     // what comes after the choice finds it done
    QObject open;
    QObject::connect(menu.widget(), &QMenu::aboutToHide, &open, [&held] { held.emplace(); });
    menu.widget()->popup(at, action);
    if (action) menu.widget()->setActiveAction(action);
    pumpUntil([&] { return !menu.widget()->isVisible(); });
    popUpChoice = before;
    return choice;
}

bool waitsForPopUp() {
    constexpr uint32_t Left = 600; // ticks
    if (popUpChoice && ticksSinceInput() > Left) closeAll();
    return popUpChoice;
}

} // namespace toolbox
