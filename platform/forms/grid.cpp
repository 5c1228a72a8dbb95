#include "platform/forms/forms.h"

#include <QAbstractTableModel>
#include <QHeaderView>
#include <QPointer>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <QStyledItemDelegate>
#include <QTimer>

namespace forms {

namespace {

constexpr int defaultColumnPixels = 96;

// Remembers the open cell editor, so that a dialog can have it written before it closes.
class CellDelegate : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;
    mutable QPointer<QWidget> editor;

    QWidget *createEditor(QWidget *parent, const QStyleOptionViewItem &, const QModelIndex &) const override {
        auto *line = new QLineEdit(parent);
        line->setFrame(false);
        editor = line;
        return line;
    }
};

QString formatOfType(const QString &type) {
    static const QHash<QString, QString> formats = {
        {"DATE", "dd-mm-yyyy"}, {"TIME", "hh:mm:ss"}, {"BOOL", QStringLiteral("Sì/No")}, {"REAL", "#,##0"}};
    return formats.value(type.toUpper());
}

bool isText(const QString &type) {
    return type.isEmpty() || type.startsWith("TEXT", Qt::CaseInsensitive);
}

} // namespace

class Grid::Model : public QAbstractTableModel {
public:
    struct Column {
        QString field, title, format, type;
    };
    explicit Model(Grid *grid) : QAbstractTableModel(grid), grid_(grid) {}

    archive::RecordsetPtr rows;
    QList<QStringList> cells; // unbound
    QList<Column> columns;
    bool bound = false, editable = false;
    // A cell text that beforeUpdate() or the archive refused: it stays in the editor until it is mended.
    QPersistentModelIndex refusedCell;
    QString refusedText;

    int rowCount(const QModelIndex &parent = {}) const override { return parent.isValid() ? 0 : count_; }
    int columnCount(const QModelIndex &parent = {}) const override {
        return parent.isValid() ? 0 : int(columns.size());
    }
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    bool setData(const QModelIndex &index, const QVariant &value, int role) override;

    QModelIndexList match(const QModelIndex &start, int role, const QVariant &value, int hits,
                          Qt::MatchFlags flags) const override;

    void reset(const std::function<void()> &change = [] {});
    void append(const QStringList &row) {
        beginInsertRows({}, count_, count_);
        cells.append(row);
        ++count_;
        endInsertRows();
    }

private:
    QString typeOf(const QString &field) const;
    int alignment(const Column &column) const;
    static QString textOf(const Column &column, const QVariant &value);
    QVariant shown(const QModelIndex &index) const;
    void write(const QModelIndex &index, const QString &text);
    bool refuse(const QModelIndex &index, const QString &text);

    Grid *grid_;
    int count_ = 0;
    bool writing_ = false;
};

struct Grid::Private {
    explicit Private(Grid *grid) : model(new Model(grid)), delegate(new CellDelegate(grid)) {}

    Model *model;
    CellDelegate *delegate;
    QPointer<DataControl> source;
    bool following = false; // the grid is being set to the recordset's row
    QString searched;       // the field of the column that the user chose last

    int searchedColumn() const {
        const auto isSearched = [this](const Model::Column &column) { return column.field == searched; };
        const auto found = std::find_if(model->columns.begin(), model->columns.end(), isSearched);
        return found == model->columns.end() ? 0 : int(found - model->columns.begin());
    }
    void follow(Grid *grid);
    void moveTo(Grid *grid, int row);
    void takeRecordset(Grid *grid);
    void fail(Grid *grid, const archive::Error &error);
};

// ---- Model

void Grid::Model::reset(const std::function<void()> &change) {
    beginResetModel();
    change();
    refusedCell = QModelIndex();
    for (Column &column : columns)
        column.type = typeOf(column.field);
    count_ = bound ? (rows ? rows->count() : 0) : int(cells.size());
    endResetModel();
}

QVariant Grid::Model::headerData(int section, Qt::Orientation orientation, int role) const {
    if (orientation != Qt::Horizontal) return {};
    if (role == Qt::DisplayRole) return columns.at(section).title;
    if (role == Qt::TextAlignmentRole) return alignment(columns.at(section));
    return {};
}

// A heading stands as its cells do: numbers to the right.
int Grid::Model::alignment(const Column &column) const {
    const QString format = formatOfType(column.type);
    const bool number = !isText(column.type) && (format.isEmpty() || format.startsWith('#'));
    const bool right = bound ? number : !column.format.isEmpty();
    return int((right ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignVCenter);
}

Qt::ItemFlags Grid::Model::flags(const QModelIndex &index) const {
    const auto flags = QAbstractTableModel::flags(index);
    return editable && isText(columns.at(index.column()).type) ? flags | Qt::ItemIsEditable : flags;
}

// Empty when the rows have no such column: columns are set up before their rows arrive.
QString Grid::Model::typeOf(const QString &field) const {
    const bool known = rows && rows->columns().contains(field, Qt::CaseInsensitive);
    return known ? rows->columnType(field) : QString();
}

QString Grid::Model::textOf(const Column &column, const QVariant &value) {
    return formatValue(value, column.format.isEmpty() ? formatOfType(column.type) : column.format)
        .replace('\n', ' ');
}

// The view asks so for the row that goes on as the person types: to read all rows one by one would take
// seconds.
QModelIndexList Grid::Model::match(const QModelIndex &start, int role, const QVariant &value, int hits,
                                   Qt::MatchFlags flags) const {
    const bool isTyped =
        role == Qt::DisplayRole && hits == 1 && flags == (Qt::MatchStartsWith | Qt::MatchWrap);
    if (!isTyped || !bound || !rows || !start.isValid())
        return QAbstractTableModel::match(start, role, value, hits, flags);
    const Column &column = columns.at(start.column());
    const QString typed = archive::asTyped(value.toString());
    const auto goesOn = [&](const QVariant &value) {
        return archive::asTyped(textOf(column, value)).startsWith(typed, Qt::CaseInsensitive);
    };
    try {
        const int row = rows->rowWith(start.row(), column.field, goesOn);
        return row < 0 ? QModelIndexList() : QModelIndexList{index(row, start.column())};
    } catch (const archive::Error &) {
        return {};
    }
}

// Rows are read here, as they are painted; an error must not leave a paint event.
QVariant Grid::Model::shown(const QModelIndex &index) const {
    const Column &column = columns.at(index.column());
    if (!bound) return cells.at(index.row()).value(index.column());
    if (!rows) return {};
    try {
        return textOf(column, rows->fieldAt(index.row(), column.field));
    } catch (const archive::Error &) {
        return QStringLiteral("?");
    }
}

QVariant Grid::Model::data(const QModelIndex &index, int role) const {
    if (role == Qt::EditRole && index == refusedCell) return refusedText;
    if (role == Qt::DisplayRole || role == Qt::EditRole) return shown(index);
    if (role == Qt::TextAlignmentRole) return alignment(columns.at(index.column()));
    return {};
}

void Grid::Model::write(const QModelIndex &index, const QString &text) {
    const auto set = rows; // a slot may replace the recordset
    set->moveTo(index.row());
    set->edit();
    try {
        set->setField(columns.at(index.column()).field, text);
        set->update();
    } catch (...) {
        set->cancel();
        throw;
    }
}

bool Grid::Model::refuse(const QModelIndex &index, const QString &text) {
    refusedCell = index;
    refusedText = text;
    QTimer::singleShot(0, grid_, [this] {
        if (!refusedCell.isValid()) return;
        grid_->setFocus();
        grid_->setCurrentIndex(refusedCell);
        grid_->edit(refusedCell);
    });
    return false;
}

bool Grid::Model::setData(const QModelIndex &index, const QVariant &value, int role) {
    // A message shown by a slot takes the focus from the editor, which then tries to write once more.
    if (role != Qt::EditRole || writing_ || !rows) return false;
    const QScopedValueRollback writing(writing_, true);
    const QString text = oneLine(value.toString());
    refusedCell = QModelIndex();
    if (text == shown(index).toString()) return true;
    const QPersistentModelIndex cell = index;
    bool cancel = false;
    emit grid_->beforeUpdate(index.column(), text, &cancel);
    if (!cell.isValid()) return false;
    if (cancel) return refuse(cell, text);
    try {
        write(cell, text);
    } catch (const archive::Error &error) {
        grid_->d_->fail(grid_, error);
        return refuse(cell, text);
    }
    if (cell.isValid()) emit dataChanged(cell, cell);
    return true;
}

// ---- Keeping the grid and the recordset on one row

void Grid::Private::follow(Grid *grid) {
    const int row = model->rows && model->rows->hasCurrent() ? model->rows->row() : -1;
    if (row == grid->currentRow() && (row < 0 || grid->selectionModel()->isRowSelected(row))) return;
    const QScopedValueRollback guard(following, true);
    if (row < 0) {
        grid->selectionModel()->clear();
    } else {
        grid->setCurrentIndex(model->index(row, searchedColumn()));
    }
}

void Grid::Private::moveTo(Grid *grid, int row) {
    if (following || !model->rows || row < 0 || (model->rows->hasCurrent() && model->rows->row() == row))
        return;
    try {
        model->rows->moveTo(row);
    } catch (const archive::Error &error) {
        fail(grid, error);
    }
}

// Told after the click or key is over: a message box in the midst of one would confuse the view.
void Grid::Private::fail(Grid *grid, const archive::Error &error) {
    QTimer::singleShot(0, grid, [this, grid, error] {
        follow(grid);
        if (source) emit source->failed(error);
    });
}

void Grid::Private::takeRecordset(Grid *grid) {
    const auto reset = [this, grid] {
        const QScopedValueRollback guard(following, true);
        const int scrolled = grid->verticalScrollBar()->value();
        model->reset();
        grid->verticalScrollBar()->setValue(scrolled);
        follow(grid);
        // In the midst of a click, the view goes on to select what now lies below the pointer.
        QTimer::singleShot(0, grid, [this, grid] { follow(grid); });
    };
    if (model->rows) model->rows->disconnect(grid);
    model->rows = source ? source->recordset() : nullptr;
    if (auto *rows = model->rows.get()) {
        QObject::connect(rows, &archive::Recordset::moved, grid, [this, grid] { follow(grid); });
        QObject::connect(rows, &archive::Recordset::rowsReset, grid, reset);
        QObject::connect(rows, &archive::Recordset::rowChanged, grid, [this](int row) {
            emit model->dataChanged(model->index(row, 0), model->index(row, model->columnCount() - 1));
        });
    }
    reset();
}

// ---- Grid

Grid::Grid(QWidget *parent) : QTableView(parent), d_(std::make_unique<Private>(this)) {
    setModel(d_->model);
    setItemDelegate(d_->delegate);
    setSelectionBehavior(SelectRows);
    setSelectionMode(SingleSelection);
    setAlternatingRowColors(true);
    setTabKeyNavigation(false);
    setWordWrap(false);
    setHorizontalScrollMode(ScrollPerPixel);
    setEditTriggers(DoubleClicked | EditKeyPressed); // behind a single click letters look for a row
    verticalHeader()->hide();
    verticalHeader()->setSectionResizeMode(QHeaderView::Fixed);
    verticalHeader()->setDefaultSectionSize(fontMetrics().height() + 5);
    horizontalHeader()->setHighlightSections(false);
    horizontalHeader()->setDefaultSectionSize(defaultColumnPixels);
    connect(horizontalHeader(), &QHeaderView::sectionClicked, this, [this](int column) {
        d_->searched = dataField(column);
        if (currentRow() >= 0) setCurrentIndex(d_->model->index(currentRow(), column));
        emit headClick(column);
    });
    connect(selectionModel(), &QItemSelectionModel::currentRowChanged, this,
            [this](const QModelIndex &current) { d_->moveTo(this, current.row()); });
    connect(d_->delegate, &QAbstractItemDelegate::closeEditor, this,
            [this](QWidget *, QAbstractItemDelegate::EndEditHint hint) {
                if (hint == QAbstractItemDelegate::RevertModelCache) d_->model->refusedCell = QModelIndex();
            });
}

Grid::~Grid() {
    if (d_->model->rows) d_->model->rows->disconnect(this);
}

void Grid::setDataSource(DataControl *source) {
    if (d_->source) d_->source->disconnect(this);
    d_->source = source;
    d_->model->bound = source != nullptr;
    if (source) connect(source, &DataControl::recordsetChanged, this, [this] { d_->takeRecordset(this); });
    d_->takeRecordset(this);
}

void Grid::setEditable(bool editable) {
    d_->model->editable = editable;
}

void Grid::removeColumns() {
    d_->model->reset([this] { d_->model->columns.clear(); });
}

void Grid::insertColumn(int position, const QString &dataField, const QString &title, double width,
                        const QString &format) {
    position = qBound(0, position, columnCount());
    QList<int> widths;
    for (int i = 0; i < columnCount(); ++i)
        widths.append(columnWidth(i));
    widths.insert(position, width > 0 ? pixels(width) : defaultColumnPixels);
    const QScopedValueRollback guard(d_->following, true);
    d_->model->reset([&] { d_->model->columns.insert(position, {dataField, title, format, {}}); });
    for (int i = 0; i < widths.size(); ++i)
        setColumnWidth(i, widths[i]);
    d_->follow(this);
}

int Grid::columnCount() const {
    return d_->model->columnCount();
}
QString Grid::dataField(int column) const {
    return d_->model->columns.value(column).field;
}
QString Grid::title(int column) const {
    return d_->model->columns.value(column).title;
}
double Grid::columnTwips(int column) const {
    return twips(columnWidth(column));
}
void Grid::removeRows() {
    d_->model->reset([this] { d_->model->cells.clear(); });
}

void Grid::addRow(const QStringList &cells) {
    d_->model->append(cells);
}

int Grid::rowCount() const {
    return d_->model->rowCount();
}
QString Grid::cell(int row, int column) const {
    return d_->model->data(d_->model->index(row, column), Qt::DisplayRole).toString();
}
int Grid::currentRow() const {
    return currentIndex().row();
}
void Grid::setCurrentRow(int row) {
    setCurrentIndex(d_->model->index(row, qMax(0, currentIndex().column())));
}

bool Grid::commitEdit() {
    if (QWidget *editor = d_->delegate->editor) {
        commitData(editor);
        closeEditor(editor, QAbstractItemDelegate::NoHint);
    }
    return !d_->model->refusedCell.isValid();
}

void Grid::showOrder(int column, bool descending) {
    horizontalHeader()->setSortIndicatorShown(column >= 0);
    horizontalHeader()->setSortIndicator(column, descending ? Qt::DescendingOrder : Qt::AscendingOrder);
}

QItemSelectionModel::SelectionFlags Grid::selectionCommand(const QModelIndex &index,
                                                           const QEvent *event) const {
    const auto usual = QTableView::selectionCommand(index, event);
    if (!index.isValid()) return QItemSelectionModel::NoUpdate;
    return usual == QItemSelectionModel::NoUpdate
               ? usual
               : QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows;
}

// To the first or the last row, and not also to another column, where letters would search.
QModelIndex Grid::moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) {
    const QModelIndex moved = QTableView::moveCursor(action, modifiers);
    const bool toEnd = (action == MoveHome || action == MoveEnd) && modifiers & Qt::ControlModifier;
    return toEnd ? moved.siblingAtColumn(qMax(0, currentIndex().column())) : moved;
}

// Another row alone scrolls nothing sideways and chooses no column: the chosen one may be missing here.
void Grid::currentChanged(const QModelIndex &current, const QModelIndex &previous) {
    const int across = horizontalScrollBar()->value();
    QTableView::currentChanged(current, previous);
    if (d_->following || current.column() == previous.column())
        horizontalScrollBar()->setValue(across);
    else if (current.isValid())
        d_->searched = dataField(current.column());
}

// Tab ends the edit and stays: the next row would be current though nobody chose it.
void Grid::closeEditor(QWidget *editor, QAbstractItemDelegate::EndEditHint hint) {
    const bool moves =
        hint == QAbstractItemDelegate::EditNextItem || hint == QAbstractItemDelegate::EditPreviousItem;
    QTableView::closeEditor(editor, moves ? QAbstractItemDelegate::NoHint : hint);
}

} // namespace forms
