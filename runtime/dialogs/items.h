// The widgets behind the items of a dialog, found by their numbers.
#pragma once

#include "runtime/dialogs/dialogs.h"

#include <QDialog>
#include <QPointer>
#include <deque>
#include <map>
#include <span>

class QAbstractButton;
class QGridLayout;
class QLabel;

namespace dialogs {

// A text of a template with its marks ^0 to ^3 replaced, in one pass; what stands in braces goes when a text
// in it is empty. Where "&" marks a key, inserted ones are doubled.
QString substitute(const QString &text, const std::vector<Text> &texts, bool hasKey);

struct Item {
    DialogItem::Kind kind = DialogItem::User;
    QPointer<QWidget> widget;
    QString text;           // with its marks
    QChar key;              // found for a text that names none
    bool changed = false;   // by the user
    bool undecided = false; // until the user decides
    int maxLength = 32760;
    bool integers = false, reals = false; // has a range
    double least = 0, most = 0;
    int decimals = 0;
    int choice = 0; // of a palette
    std::vector<QImage> pictures;
    bool areColours = false;
    int columns = 0;
    std::shared_ptr<List> list;
};

void showProgress(Item &item, int64_t done, int64_t total);

// The window of a dialog. It makes its widgets from a template, keeps them by number and collects what is
// hit.
class Box : public QDialog {
public:
    Box(const DialogTemplate &source, const std::vector<Text> &texts, QWidget *parent);
    ~Box() override;

    std::map<int, Item> items;
    std::vector<Text> texts;
    std::deque<int> hits;
    int cancelItem = 0;

    Item *find(int number);
    bool isAlert() const; // only texts and buttons
    void hit(int number);
    void fitScreen();
    void showTexts(); // with the present texts
    void showText(Item &item);
    void reject() override; // Escape and the close box

private:
    QString title;
    void addIcon(QGridLayout *grid, DialogTemplate::Kind kind);
    int unnamed = -32768;       // counts up, for items that are never asked for
    QLabel *labelFor = nullptr; // the static text just made, whose access key belongs to the next item

    void place(QWidget *parent, QGridLayout *grid, std::span<const DialogItem> items, bool dialog);
    void buttons(QGridLayout *grid, std::span<const DialogItem> items, int defaultItem);
    void keep(const DialogItem &item, QWidget *widget);
    void findKeys();
    QString textWithKey(const Item &item) const;
    QWidget *make(const DialogItem &item, QWidget *parent);
    QWidget *makeGroup(const DialogItem &item, QWidget *parent);
    QWidget *makeTabs(const DialogItem &item, QWidget *parent);
    QWidget *makeEdit(const DialogItem &item, QWidget *parent);
    QAbstractButton *makeButton(const DialogItem &item, QWidget *parent);
};

// Widgets that Qt lacks
class Drawing : public QWidget {
public:
    using QWidget::QWidget;
    Dialog::Draw draw;
    std::function<void()> clicked;

protected:
    void paintEvent(QPaintEvent *) override;
    void mouseReleaseEvent(QMouseEvent *) override;
};

ScriptErrors &scriptErrors(); // those of the engine, or of nobody

} // namespace dialogs
