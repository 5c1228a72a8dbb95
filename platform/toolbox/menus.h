// Menus whose commands are numbers: menu * 256 + item. An item keeps its number wherever it stands in its
// menu.
#pragma once

#include <QImage>
#include <QKeySequence>
#include <QList>
#include <QString>
#include <functional>
#include <memory>
#include <vector>

class QAction;
class QMenu;
class QMenuBar;
class QPoint;
class QWidget;

namespace toolbox {

class Menu {
public:
    Menu(int id, const QString &title);
    ~Menu();
    Menu(const Menu &) = delete;
    Menu &operator=(const Menu &) = delete;

    int id() const;
    QString title() const; // "&" marks the access key
    void setTitle(const QString &title);

    // Texts are shown as they are but for "&"; doubleAmpersands() keeps that too. number 0: the next free
    // one.
    int append(const QString &text, int number = 0);
    void appendSeparator();
    void removeItem(int item);
    void clear();
    std::vector<int> items() const; // the numbers from top to bottom, 0 for separators; a palette has none
    QString itemText(int item) const;
    void setItemText(int item, const QString &text);

    void enableItem(int item, bool on); // item 0 is the menu as a whole
    bool itemEnabled(int item) const;   // the menu and the item. Items that do not exist: the menu
    void checkItem(int item, bool on);
    void checkOneItem(int item); // and none of the others
    bool isChecked(int item) const;
    void hideItem(int item, bool hidden = true); // it can still be commanded by its key
    void setSubmenu(int item, int menuId);       // 0: none
    int submenu(int item) const;
    void setDefaultItem(int item); // in bold
    void setPicture(int item, const QImage &picture);

    // Turns the menu into a palette: items 1, 2, ... are pictures that read row by row.
    void setPalette(const std::vector<QImage> &pictures, int columns);

    QMenu *widget() const;

private:
    struct State;
    std::unique_ptr<State> d;
};

QString doubleAmpersands(QString text);

struct Command {
    int menu = 0, item = 0; // 0: none
    bool operator==(const Command &) const = default;
};

// The program's menu bar and the menus that its items open.
class Menus {
public:
    static void attach(QMenuBar *bar); // where InsertMenu puts menus; once the frame exists
    static std::function<void(Command, bool fromMenu)> chosen;
    static std::function<void()> opening; // before a menu of the bar shows: time to enable and check items

    // Owns the menu from now on. before: the menu to stand before, 0 at the end of the bar, -1 not in the bar
    // but ready to be opened by an item.
    static Menu &InsertMenu(std::unique_ptr<Menu> menu, int before = 0);
    static void DeleteMenu(int id);
    static Menu *GetMHandle(int id);
    static void FlashMenuBar();

    // Keys for commands, working in one window; shown behind the items of the menus. Replaces those before.
    struct Key {
        QString key;
        Command command;
        bool repeats = true; // while it is held down
    };
    static void setKeys(QWidget *window, const std::vector<Key> &keys);
    // Each key with Ctrl also works with the Command key, which desktops take for the Super key.
    static void useCommandKey(bool on);
    static QList<QKeySequence> alternatives(const QString &key); // the key itself first
    // Runs the command that has the key, which it doesn't hear while a menu is open. Empty: there is none.
    static std::function<void()> commandOf(const QKeySequence &key);
};

// Shows a menu at a place on the screen, with `current` under the pointer, until something has been chosen.
// Does not call Menus::chosen.
Command PopUpMenuSelect(Menu &menu, const QPoint &at, int current = 0);
// Whether one is open, and somebody may still choose. Closes it once nobody has done anything for ten
// seconds.
bool waitsForPopUp();

} // namespace toolbox
