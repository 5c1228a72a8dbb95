// What a dialog knows of its items while it is open: their widgets, and whether they hold what they may.
// Private to this folder.
#pragma once

#include "platform/toolbox/cursors.h"
#include "runtime/dialogs/items.h"

#include <QPlainTextEdit>
#include <QTabWidget>

#include <optional>

namespace dialogs {

Text plainText(const QWidget *widget); // of an edit item
Text decimalText(double value, int decimals);
double realOf(Text text, int decimals);

struct Pointer { // above a busy one
    Pointer() { CursorPush(ArrowCursor); }
    ~Pointer() { CursorPop(); }
};

struct Dialog::State {
    std::optional<Pointer> pointer;
    QPointer<Box> box;
    std::optional<Up> up;
    bool telling = false;                             // an alert about an item
    std::map<int, std::function<bool(int)>> mayLeave; // pages, by their tabs' numbers

    Item *find(int number) const { return box ? box->find(number) : nullptr; }
    template <class Widget> Widget *widget(int number) const {
        Item *item = find(number);
        return item ? qobject_cast<Widget *>(item->widget.data()) : nullptr;
    }

    void tell(int number, int alertNumber, const std::vector<Text> &texts);
    bool checkRange(int number); // tells about a number outside of it
    bool checkRanges();
    void watchLeaving();
    void turnPage(int number, QTabWidget *tabs, int page);
    void watchPages();
    void limitLines(int number, Item &item, QPlainTextEdit *lines);
    void setCheck(int number, Item &item);
};

} // namespace dialogs
