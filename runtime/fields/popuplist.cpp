// The list that drops down under a field. The keys stay with the field: what is typed there finds its row
// here, and stands in the field even when no row has it.
#include "runtime/fields/edit.h"

#include <QFrame>
#include <QTableView>
#include <QTimer>
#include <QVBoxLayout>
#include <algorithm>

namespace fields {
namespace {

constexpr int FewestRows = 5, Margin = 2, Gap = 3, Inside = 1;

struct DropDown {
    QFrame frame;
    dialogs::List list;
    int before = 0, behind = 0; // characters of the text around what has been typed since the list opened
    bool isUsed = false;        // something was typed to find a row, or the person has gone to one
    int near = -1;              // the row that an arrow goes to when none is marked

    explicit DropDown(QWidget *parent) : frame(parent), list(inFieldFont()) {}

private:
    QWidget *inFieldFont() {
        frame.setFont(listFont());
        return &frame;
    }
};
std::unique_ptr<DropDown> dropDown;

QWidget *canvasWidget() {
    return edit().host->window().widget();
}

void fill() {
    Edit &e = edit();
    loadChoices();
    std::vector<dialogs::Row> rows;
    for (const Choice &choice : e.choices) {
        dialogs::Row row;
        row.cells.push_back(choice.shown);
        if (choice.shown == "-" && choice.kind != Choice::Line)
            row.cells.emplace_back(); // alone it is a line
        row.italic = choice.kind != Choice::Value;
        rows.push_back(std::move(row));
    }
    dropDown->list.setRows(std::move(rows));
}

// Below the field, above it when there is no room; within the program's window.
void place() {
    Edit &e = edit();
    follow();
    QWidget *canvas = canvasWidget(), *window = canvas->window();
    const Rect16 box = e.text->QTEGetBounds();
    const QRect field(canvas->mapTo(window, QPoint(box.left, box.top)), QSize(box.width(), box.height()));
    const QRect area = window->rect().adjusted(Margin, Margin, -Margin, -Margin);

    const QFontMetrics font(dropDown->list.widget()->font());
    int width = field.width();
    const size_t measured = std::min<size_t>(e.choices.size(), size_t(std::max(1, area.height() / 60 * 4)));
    for (size_t i = 0; i < measured; ++i)
        width = std::max(width, font.horizontalAdvance(toQString(e.choices[i].shown)) + 40);
    width = std::min(width, area.width());
    const auto *table = static_cast<QTableView *>(dropDown->list.widget());
    const int line = table->rowHeight(0),
              edges = 2 * (dropDown->frame.frameWidth() + Inside + table->frameWidth());
    const int above = field.top() - area.top(), below = area.bottom() - field.bottom();
    const int rows = std::clamp(int(e.choices.size()), FewestRows, 14);
    const int height = std::min(rows * line + edges, std::max({above, below, line}) - Gap);
    const bool isBelow = height + Gap <= below || below >= above;
    const int left = std::clamp(field.left(), area.left(), std::max(area.left(), area.right() - width));
    dropDown->frame.setGeometry(left, isBelow ? field.bottom() + Gap : field.top() - Gap - height, width,
                                height);
}

// Where what was typed to find a row stands, with the selection.
std::pair<int, int> typedRange() {
    const auto [from, to] = edit().text->QTEGetSelRange();
    const int size = int(edit().text->QTEGetText().size());
    return {std::min(dropDown->before, from), std::max(size - dropDown->behind, to)};
}

// False: no value, but the list itself is to be changed.
bool choose() {
    Edit &e = edit();
    const int row = dropDown->isUsed ? dropDown->list.selected() : -1;
    const auto [start, end] = typedRange();
    const bool isAll = end - start == int(e.text->QTEGetText().size());
    closeList();
    if (row < 0 || row >= int(e.choices.size())) return true;
    const Choice choice = e.choices[size_t(row)];
    if (choice.kind == Choice::Edit) {
        editChoices();
        if (isAll) openList(true); // the new value was added to be chosen
        return false;
    }
    noteUndo(Undo::Typing);
    const StyledText value{choice.value, {}, {}};
    changeText([&] {
        e.text->QTESetSelect(start, end);
        e.text->QTEInsert(value, false);
    });
    e.undo.clicked = true;
    changed();
    return true;
}

// Behind a criterion the next key may already be the one that finds.
void chooseAndGoOn() {
    FieldHost *const host = edit().host;
    if (choose() && edit().host == host && !host->findMode()) ActiveEdit::enterNext(*host, true);
}

// The value that fits best.
int find(const Text &typed, bool wholeOnly) {
    const std::vector<Choice> &choices = edit().choices;
    int best = -1, quality = wholeOnly ? 2 : 0;
    for (size_t i = 0; i < choices.size(); ++i) {
        const int now = choices[i].kind == Choice::Value ? fitOf(choices[i], typed) : 0;
        if (now <= quality) continue;
        best = int(i);
        quality = now;
    }
    return best;
}

void mark(int row) {
    Edit &e = edit();
    dropDown->list.select(row);
    const bool isValue = row >= 0 && e.choices[size_t(row)].kind == Choice::Value;
    e.found = isValue ? e.choices[size_t(row)].value : Text();
}

void selectTyped() {
    const auto [start, end] = typedRange();
    const Text typed = edit().text->QTEGetText().substr(size_t(start), size_t(end - start));
    dropDown->near = typed.empty() ? -1 : find(typed, !dropDown->isUsed);
    mark(dropDown->near);
    // Who types 2 into a number means 2, and not the 20 that begins so: that is only brought into view.
    if (dropDown->near >= 0 && !edit().isText() && !edit().isName(typed)) mark(find(typed, true));
}

} // namespace

bool isListOpen() {
    return bool(dropDown);
}

bool ActiveEdit::isChoosing() {
    return dropDown && dropDown->list.selected() >= 0;
}

// A till's script looks each second at what has been scanned: what is typed holds it up for a second only,
// unless a row of the list is about to take its place. Nor is a code held up until the next one is scanned:
// it comes faster than anybody types. A list that only opened as the person came along does not hold the
// script up: that may have been a scanner's Tab.
bool ActiveEdit::isAtWork() {
    constexpr uint32_t Scanned = 6, Typed = 60, Open = 600; // ticks
    constexpr int Fastest = 4;                              // keys in a row, by hand
    const Edit &e = edit();
    if (e.usedAt == 0) return false;
    const bool isReplaced = !e.found.empty() && IUMagIDString(e.found, e.text->QTEGetText()) != 0;
    if (dropDown && (!e.modified || isReplaced)) return ticksSinceInput() < Open;
    return e.modified && TickCount() - e.usedAt < (e.quickKeys < Fastest ? Typed : Scanned);
}

void openList(bool selectAll) {
    Edit &e = edit();
    if (dropDown || e.kind != Edit::Typed || !e.text) return;
    showField();
    if (selectAll && !e.modified) { // what was typed before it opened stays
        const Clipped clipped;
        e.text->QTESetSelect(0, EndOfText);
    }
    dropDown = std::make_unique<DropDown>(canvasWidget()->window());
    dropDown->frame.setObjectName("values");
    dropDown->frame.setFrameShape(QFrame::StyledPanel);
    dropDown->frame.setAutoFillBackground(true);
    auto *inside = new QVBoxLayout(&dropDown->frame);
    inside->setContentsMargins(Inside, Inside, Inside, Inside);
    inside->addWidget(dropDown->list.widget());
    fill();
    if (e.choices.empty()) return closeList();
    if (!selectAll) {
        const auto [from, to] = e.text->QTEGetSelRange();
        dropDown->before = from;
        dropDown->behind = int(e.text->QTEGetText().size()) - to;
    }
    dropDown->isUsed = selectAll && e.modified;
    if (selectAll) selectTyped();
    place();
    dropDown->frame.show();
    dropDown->frame.raise();
    dropDown->list.widget()->setFocusPolicy(Qt::NoFocus);
    dropDown->list.hit = [](int) {
        if (dropDown->list.lastAction() != dialogs::List::Clicked) return;
        dropDown->isUsed = true;
        // Not while the list is still at work.
        QTimer::singleShot(0, &dropDown->frame, chooseAndGoOn);
    };
}

void placeList() {
    if (dropDown && dropDown->frame.isVisible()) place();
}

void closeList() {
    dropDown.reset();
}

void followTyping() {
    edit().found.clear();
    if (!dropDown) return;
    dropDown->isUsed = edit().modified;     // else all was taken back
    const auto [start, end] = typedRange(); // more than that may have been deleted
    dropDown->before = start;
    dropDown->behind = int(edit().text->QTEGetText().size()) - end;
    selectTyped();
}

void followCaret() {
    if (!dropDown) return;
    const auto [from, to] = edit().text->QTEGetSelRange();
    const int end = int(edit().text->QTEGetText().size()) - dropDown->behind;
    if (from < dropDown->before || to > end) closeList();
}

bool listKey(const KeyPress &key) {
    if (!dropDown) return false;
    dialogs::List &list = dropDown->list;
    const bool held = key.modifiers & (CommandKey | OptionKey);
    const auto go = [&](int by) {
        const std::vector<Choice> &choices = edit().choices;
        const int last = int(choices.size()) - 1, now = list.selected(), step = by > 0 ? 1 : -1;
        int row = now >= 0              ? std::clamp(now + by, 0, last)
                  : dropDown->near >= 0 ? dropDown->near
                  : by > 0              ? 0
                                        : last;
        while (row >= 0 && row <= last && choices[size_t(row)].kind == Choice::Line)
            row += step;
        if (row >= 0 && row <= last) mark(row);
        dropDown->isUsed = true;
        return true;
    };
    switch (key.key) {
    case Qt::Key_Up:
    case Qt::Key_Down:
        if (held) break;
        return go(key.key == Qt::Key_Down ? 1 : -1);
    case Qt::Key_PageUp:
    case Qt::Key_PageDown:
        if (key.modifiers & ShiftKey) break;
        return go(key.key == Qt::Key_PageDown ? 10 : -10);
    case Qt::Key_Return:
        if (!held) {
            chooseAndGoOn();
            return true;
        }
        [[fallthrough]];
    case Qt::Key_Enter:
        choose();
        return true;
    case Qt::Key_Escape:
        closeList();
        return true;
    case Qt::Key_Left:
    case Qt::Key_Right:
    case Qt::Key_Home:
    case Qt::Key_End:
        if (dropDown->isUsed) return false; // what was typed is corrected
        break;                              // the text is meant
    default:
        return false;
    }
    closeList();
    return false;
}

} // namespace fields
