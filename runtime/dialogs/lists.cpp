#include "runtime/dialogs/lists.h"

#include "platform/toolbox/cursors.h"
#include "platform/toolbox/events.h"

#include <QAbstractTableModel>
#include <QApplication>
#include <QElapsedTimer>
#include <QHeaderView>
#include <QKeyEvent>
#include <QPainter>
#include <QPointer>
#include <QScrollBar>
#include <QStyledItemDelegate>
#include <QTableView>
#include <QTextDocument>
#include <QTimer>
#include <map>
#include <optional>

namespace dialogs {
namespace {

// What typing compares: "::" in front of related fields is nobody's first letter.
std::string_view firstText(const Row &row) {
    for (const Cell &cell : row.cells) {
        std::string_view text = cell.text;
        if (text.starts_with("::")) text.remove_prefix(2);
        if (!text.empty()) return text;
    }
    return {};
}

bool isLine(const Row &row) {
    return row.cells.size() == 1 && row.cells[0].text == "-";
}

class Model : public QAbstractTableModel {
public:
    std::vector<Row> rows;
    std::unique_ptr<Rows> source; // in place of them
    std::vector<List::Column> columns{{}};
    std::vector<QImage> marks;
    bool checkMarks = false;

    int count() const { return source ? source->count() : int(rows.size()); }
    const Row &row(int number) const {
        static const Row none;
        if (number < 0 || number >= count()) return none;
        if (!source) return rows[size_t(number)];
        if (const auto at = seen.find(number); at != seen.end()) return at->second;
        if (seen.size() > 300) seen.clear(); // more than any screen shows
        return seen[number] = source->row(number);
    }
    void set(std::vector<Row> newRows, std::unique_ptr<Rows> newSource) {
        beginResetModel();
        rows = std::move(newRows);
        source = std::move(newSource);
        seen.clear();
        endResetModel();
    }
    void change(const std::function<void()> &change) {
        beginResetModel();
        change();
        endResetModel();
    }
    void redraw(int first, int last) { emit dataChanged(index(first, 0), index(last, columnCount({}) - 1)); }
    bool hasMarks() const { return checkMarks || !marks.empty(); }
    int states() const { return checkMarks ? 2 : int(marks.size()); }

    int rowCount(const QModelIndex &parent) const override { return parent.isValid() ? 0 : count(); }
    int columnCount(const QModelIndex &) const override { return int(columns.size()) + hasMarks(); }

    QVariant headerData(int section, Qt::Orientation orientation, int role) const override {
        section -= hasMarks();
        if (orientation != Qt::Horizontal || section < 0) return {};
        if (role == Qt::TextAlignmentRole)
            return int(columns[size_t(section)].right ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignVCenter;
        return role == Qt::DisplayRole ? toQString(columns[size_t(section)].title) : QVariant();
    }

    QVariant data(const QModelIndex &index, int role) const override {
        const Row &shown = row(index.row());
        const int column = index.column() - hasMarks();
        if (column < 0) return mark(shown, role);
        if (role == Qt::FontRole && shown.italic) {
            QFont font;
            font.setItalic(true);
            return font;
        }
        if (role == Qt::TextAlignmentRole)
            return int(columns[size_t(column)].right ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignVCenter;
        if (size_t(column) >= shown.cells.size() || isLine(shown)) return {};
        const Cell &cell = shown.cells[size_t(column)];
        if (role == Qt::DisplayRole || role == Qt::ToolTipRole) {
            const QString text = toQString(cell.text).replace('\n', ' ');
            const bool looksRich = role == Qt::ToolTipRole && Qt::mightBeRichText(text); // tips would obey it
            return looksRich ? "<p>" + text.toHtmlEscaped() + "</p>" : text;
        }
        if (role == Qt::DecorationRole && !cell.picture.isNull()) return QPixmap::fromImage(cell.picture);
        return {};
    }

    Qt::ItemFlags flags(const QModelIndex &index) const override {
        const Row &shown = row(index.row());
        if (shown.disabled || isLine(shown)) return Qt::NoItemFlags;
        return Qt::ItemIsEnabled | Qt::ItemIsSelectable;
    }

private:
    mutable std::map<int, Row> seen;

    QVariant mark(const Row &shown, int role) const {
        if (shown.markLocked && shown.key.empty()) return {}; // an empty place among others
        if (checkMarks && role == Qt::CheckStateRole) return shown.mark ? Qt::Checked : Qt::Unchecked;
        if (!checkMarks && role == Qt::DecorationRole && size_t(shown.mark) < marks.size())
            return QPixmap::fromImage(marks[size_t(shown.mark)]);
        return {};
    }
};

class Delegate : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;
    void paint(QPainter *painter, const QStyleOptionViewItem &option,
               const QModelIndex &index) const override {
        if (isLine(static_cast<const Model *>(index.model())->row(index.row()))) {
            painter->setPen(option.palette.color(QPalette::Mid));
            painter->drawLine(option.rect.left(), option.rect.center().y(), option.rect.right(),
                              option.rect.center().y());
            return;
        }
        QStyleOptionViewItem plain = option; // the row has the focus, not a cell
        plain.state &= ~QStyle::State_HasFocus;
        QStyledItemDelegate::paint(painter, plain, index);
    }
};

} // namespace

bool beginsWith(std::string_view text, std::string_view typed) {
    return text.size() >= typed.size() && IUMagIDString(text.substr(0, typed.size()), typed) == 0;
}

struct List::State : QTableView {
    Model model;
    List &list;
    bool reorder = false, swap = false, changed = false;
    int doubleClickItem = 0, deleteItem = 0;
    Action action = None;
    Text typed;
    QElapsedTimer typedAt;

    State(List &list, QWidget *parent) : QTableView(parent), list(list) {
        setModel(&model);
        setItemDelegate(new Delegate(this));
        setSelectionBehavior(SelectRows);
        setSelectionMode(SingleSelection);
        setShowGrid(false);
        setWordWrap(false);
        setTextElideMode(Qt::ElideMiddle); // long names often differ at their ends
        setTabKeyNavigation(false);
        verticalHeader()->hide();
        verticalHeader()->setSectionResizeMode(QHeaderView::Fixed);
        verticalHeader()->setDefaultSectionSize(fontMetrics().height() + 5);
        horizontalHeader()->setHighlightSections(false);
        QObject::connect(&beyond, &QTimer::timeout, this, [this] { drag(lastY); });
        arrange();
    }

    QSize sizeHint() const override {
        return minimumSize().isEmpty() ? QTableView::sizeHint() : minimumSize();
    }

    void tell(int item) {
        if (list.hit) list.hit(item);
    }

    void arrange() {
        QHeaderView *heads = horizontalHeader();
        const int first = model.hasMarks();
        bool titles = false;
        int widest = int(model.columns.size()) - 1;
        for (size_t i = 0; i < model.columns.size(); ++i)
            if (model.columns[i].width == 0) widest = int(i);
        heads->setMinimumSectionSize(8);
        // One that stretches keeps its width whatever it is told.
        for (int i = 0; i < model.columnCount({}); ++i)
            heads->setSectionResizeMode(i, i == widest + first ? QHeaderView::Stretch
                                                               : QHeaderView::Interactive);
        if (first == 1) heads->resizeSection(0, fontMetrics().height() + 8);
        for (size_t i = 0; i < model.columns.size(); ++i) {
            const Column &column = model.columns[i];
            titles = titles || !column.title.empty();
            heads->resizeSection(int(i) + first, fontMetrics().averageCharWidth() * column.width + 12);
        }
        heads->setVisible(titles);
    }

    int selected() const {
        const QModelIndexList rows = selectionModel()->selectedRows();
        return rows.isEmpty() ? -1 : rows[0].row();
    }

    int firstEnabled() const {
        int row = 0;
        while (row < model.count() && !(model.flags(model.index(row, 0)) & Qt::ItemIsEnabled))
            ++row;
        return row;
    }

    void select(int row) {
        if (row < 0 || row >= model.count()) return clearSelection();
        selectionModel()->setCurrentIndex(model.index(row, 0),
                                          QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
        scrollTo(model.index(row, 0));
    }

    // ---- Marks and moves

    bool hasMark(int row) const {
        return model.hasMarks() && !model.source && row >= 0 && row < model.count() &&
               !model.rows[size_t(row)].markLocked && !model.rows[size_t(row)].disabled;
    }

    void setMark(int row, int mark) {
        model.rows[size_t(row)].mark = mark;
        model.redraw(row, row);
        changed = true;
        action = Marked;
    }

    void cycleMark(int row) { setMark(row, (model.rows[size_t(row)].mark + 1) % model.states()); }

    bool canMove(int row) const {
        return reorder && !model.source && row >= 0 && row < model.count() && !model.rows[size_t(row)].fixed;
    }

    int start = -1; // where the row that is being moved stood

    // One place up or down. A fixed row holds it back. Where only two change places, those that it passes
    // keep theirs.
    bool moveRow(int from, int by) {
        if (!canMove(from) || !canMove(from + by)) return false;
        std::vector<Row> &rows = model.rows;
        if (swap) std::swap(rows[size_t(from)], rows[size_t(start)]);
        std::swap(rows[size_t(from + by)], rows[size_t(swap ? start : from)]);
        model.redraw(0, model.count() - 1);
        changed = true;
        action = Moved;
        return true;
    }

    // ---- Mouse: a mark paints its new state over the rows it is dragged across; a row is carried along

    int pressedMark = -1, dragged = -1;
    int marked = -1;                 // where the mark has come to
    int lastY = 0;                   // of the drag
    QTimer beyond;                   // an edge it goes on by itself
    int scrolled = 0;                // when the row was last carried
    std::optional<QPoint> pressedAt; // a click that slips moves nothing

    // Selected there only: showing each place on the way would scroll back what the wheel has scrolled.
    void carry(int to) {
        const int from = dragged;
        while (to >= 0 && to != dragged && moveRow(dragged, to > dragged ? 1 : -1))
            dragged += to > dragged ? 1 : -1;
        if (dragged != from) select(dragged);
        scrolled = verticalScrollBar()->value();
    }

    // The left button's alone: the dialog would not hear of a row that another one selects.
    void mousePressEvent(QMouseEvent *event) override {
        if (event->button() != Qt::LeftButton) return;
        action = None;
        pressedAt = event->position().toPoint();
        const QModelIndex at = indexAt(*pressedAt);
        if (!at.isValid()) return QTableView::mousePressEvent(event);
        if (model.hasMarks() && at.column() == 0 && hasMark(at.row())) {
            select(at.row()); // the space bar goes on there
            cycleMark(at.row());
            pressedMark = model.rows[size_t(at.row())].mark;
            marked = at.row();
            return;
        }
        QTableView::mousePressEvent(event);
        action = Clicked;
        if (canMove(at.row())) dragged = start = at.row();
    }

    void mouseMoveEvent(QMouseEvent *event) override {
        const QPoint at = event->position().toPoint();
        if (pressedAt && (at - *pressedAt).manhattanLength() < QApplication::startDragDistance()) return;
        pressedAt.reset();
        pressedMark < 0 && dragged < 0 ? QTableView::mouseMoveEvent(event) : drag(at.y());
    }

    void drag(int y) {
        const int height = viewport()->height();
        int row = rowAt(lastY = std::clamp(y, -1, height));
        if (row < 0) row = lastY < 0 ? 0 : model.count() - 1; // below the last row it means that one
        const bool isBeyond = lastY < 0 || lastY == height;
        if (dragged >= 0) carry(row);
        while (pressedMark >= 0 && row >= 0 && marked != row) {
            marked += row > marked ? 1 : -1;
            if (hasMark(marked)) setMark(marked, pressedMark);
        }
        if (isBeyond && pressedMark >= 0) select(marked); // else nobody sees what is marked
        isBeyond ? beyond.start(60) : beyond.stop();
    }

    void mouseReleaseEvent(QMouseEvent *event) override {
        if (event->button() != Qt::LeftButton) return;
        beyond.stop();
        if (dragged >= 0 && !pressedAt && verticalScrollBar()->value() != scrolled)
            carry(rowAt(event->position().toPoint().y()));
        pressedMark = dragged = -1;
        pressedAt.reset();
        const int row = selected();
        QTableView::mouseReleaseEvent(event);
        if (selected() != row) select(row); // else one that was selected before gives way to the one below
        if (action != None) tell(0);
    }

    void mouseDoubleClickEvent(QMouseEvent *event) override {
        if (event->button() != Qt::LeftButton) return;
        const QModelIndex at = indexAt(event->position().toPoint());
        if (at.isValid() && at.column() == 0 && hasMark(at.row()))
            return mousePressEvent(event); // two quick clicks
        if (at.isValid() && at.row() == selected() && doubleClickItem != 0) tell(doubleClickItem);
    }

    // ---- Keys

    void keyPressEvent(QKeyEvent *event) override {
        if (dragged >= 0 || pressedMark >= 0) return; // the mouse holds it
        const int row = selected(), key = event->key();
        const bool moves =
            event->modifiers() & Qt::ControlModifier && (key == Qt::Key_Up || key == Qt::Key_Down);
        if (!moves) start = -1; // pressed again, Ctrl begins another move
        action = None;
        if (moves) {
            const int by = key == Qt::Key_Up ? -1 : 1;
            if (start < 0) start = row;
            if (moveRow(row, by)) {
                select(row + by);
                tell(0);
            }
        } else if ((key == Qt::Key_Delete || key == Qt::Key_Backspace) && deleteItem != 0) {
            if (row >= 0) {
                action = Deleted;
                tell(deleteItem);
            }
        } else if (key == Qt::Key_Space && hasMark(row)) {
            cycleMark(row);
            tell(0);
        } else if (key == Qt::Key_Home || key == Qt::Key_End) {
            select(key == Qt::Key_Home ? 0 : model.count() - 1);
            tell(0);
        } else if (row < 0 && key == Qt::Key_Down) { // the view would go on from the row where one was last
            const QModelIndex last = currentIndex();
            select(last.isValid() && last.flags() & Qt::ItemIsEnabled ? last.row() : firstEnabled());
            tell(0);
        } else if (key == Qt::Key_Return || key == Qt::Key_Enter || key == Qt::Key_Escape) {
            event->ignore(); // the dialog's
        } else {
            QTableView::keyPressEvent(event); // arrows, pages, and letters by way of keyboardSearch()
            if (selected() != row) tell(0);
        }
    }

    void keyboardSearch(const QString &text) override {
        if (!typedAt.isValid() || typedAt.elapsed() > QApplication::doubleClickInterval()) typed.clear();
        typedAt.start();
        if (typed.size() < 10) typed += toText(text);
        list.selectText(typed);
    }

    // The row that a typed beginning leads to: among sorted rows the first one not before it.
    int search(const Text &text) {
        const int count = model.count();
        if (text.empty() || count == 0) return -1;
        if (model.source && model.source->sorted()) {
            int low = 0, high = count;
            while (low < high) {
                const int middle = low + (high - low) / 2;
                if (IUMagString(firstText(model.source->row(middle)), text) < 0)
                    low = middle + 1;
                else
                    high = middle;
            }
            return std::min(low, count - 1);
        }
        return scan(text, count);
    }

    int scan(const Text &text, int count) {
        const int from = selected();
        CursorPushBusy(StoppableCursor);
        int found = -1;
        // A single letter goes on to the next row with it.
        for (int i = from >= 0 && text.size() == 1 ? 1 : 0; i <= count && found < 0; ++i) {
            const int row = (std::max(from, 0) + i) % count;
            if (model.source ? beginsWith(firstText(model.source->row(row)), text)
                             : beginsWith(firstText(model.rows[size_t(row)]), text) &&
                                   !model.rows[size_t(row)].disabled)
                found = row;
            if (i % 20000 == 19999 && UserAbortRequested()) break;
        }
        CursorPop();
        return found;
    }
};

List::List(QWidget *parent) : d(std::make_unique<State>(*this, parent)) {}
List::~List() = default;

QWidget *List::widget() const {
    return d.get();
}

void List::setColumns(const std::vector<Column> &columns) {
    d->model.change([&] { d->model.columns = columns; });
    d->arrange();
}

void List::setRows(std::vector<Row> rows) {
    d->model.set(std::move(rows), nullptr);
}

void List::setRows(std::unique_ptr<Rows> rows) {
    d->model.set({}, std::move(rows));
}

int List::count() const {
    return d->model.count();
}

Row List::row(int number) const {
    return d->model.row(number);
}

std::vector<Row> List::rows() const {
    return d->model.rows;
}

void List::setRow(int number, Row row) {
    if (number < 0 || size_t(number) >= d->model.rows.size()) return;
    d->model.rows[size_t(number)] = std::move(row);
    d->model.redraw(number, number);
}

void List::insertRow(int number, Row row) {
    auto &rows = d->model.rows;
    const int selected = this->selected();
    if (number < 0 || size_t(number) > rows.size()) number = int(rows.size());
    d->model.change([&] { rows.insert(rows.begin() + number, std::move(row)); });
    select(selected >= number ? selected + 1 : selected);
}

void List::removeRow(int number) {
    auto &rows = d->model.rows;
    if (number < 0 || size_t(number) >= rows.size()) return;
    const int selected = this->selected();
    d->model.change([&] { rows.erase(rows.begin() + number); });
    select(selected > number ? selected - 1 : std::min(selected, count() - 1));
}

int List::selected() const {
    return d->selected();
}

Bytes List::selectedKey() const {
    return row(selected()).key;
}

void List::select(int row) {
    d->select(row);
}

int List::find(const Bytes &key) const {
    for (int i = 0; i < count(); ++i)
        if ((d->model.source ? d->model.source->row(i).key : d->model.rows[size_t(i)].key) == key) return i;
    return -1;
}

bool List::selectText(const Text &typed) {
    const int found = d->search(typed);
    if (found >= 0) d->select(found);
    return found >= 0;
}

void List::setMarks(std::vector<QImage> states) {
    d->model.change([&] {
        d->model.marks = std::move(states);
        d->model.checkMarks = false;
    });
    d->arrange();
}

void List::setCheckMarks() {
    d->model.change([&] { d->model.checkMarks = true; });
    d->arrange();
}

void List::setReorder(bool on, bool swap) {
    d->reorder = on;
    d->swap = swap;
}

bool List::changed() const {
    return d->changed;
}

void List::setDoubleClickItem(int item) {
    d->doubleClickItem = item;
}

void List::setDeleteItem(int item) {
    d->deleteItem = item;
}

List::Action List::lastAction() const {
    return d->action;
}

} // namespace dialogs
