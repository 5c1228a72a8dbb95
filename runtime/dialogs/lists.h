// Lists in dialogs and under fields: columns, marks, rows that can be moved, and any number of rows.
#pragma once

#include "platform/toolbox/texts.h"
#include "runtime/documents/slots.h"

#include <QImage>
#include <functional>
#include <memory>
#include <vector>

class QWidget;

namespace documents {}

namespace dialogs {
using namespace documents;

struct Cell {
    Cell(Text text = {}) : text(std::move(text)) {}
    Cell(const char *text) : text(text) {}
    Cell(QImage picture) : picture(std::move(picture)) {}
    Text text;
    QImage picture;
};

struct Row {
    std::vector<Cell> cells = {}; // one without columns; the text "-" alone is a line
    Bytes key = {};               // of what the row stands for
    int mark = 0;
    bool disabled = false; // cannot be selected
    bool fixed = false;    // cannot be moved, nor others past it
    bool markLocked = false;
    bool italic = false;
};

// As typing finds rows: whatever the case.
bool beginsWith(std::string_view text, std::string_view typed);

// Rows that are made when they are looked at.
class Rows {
public:
    virtual ~Rows() = default;
    virtual int count() = 0;
    virtual Row row(int number) = 0;        // from 0
    virtual bool sorted() { return false; } // by their first texts: typing finds its row without reading all
};

// The records of one sub-tree, in the order of their keys. Their number is taken now; a record that goes
// meanwhile leaves an empty row.
using MakeRow = std::function<Row(const Bytes &key, const Datum &datum)>;
std::unique_ptr<Rows> rowsOfKeys(FileSlot slot, MakeRow make, bool sorted = false);

class List {
public:
    explicit List(QWidget *parent = nullptr); // within a dialog it comes with its item
    ~List();
    List(const List &) = delete;
    List &operator=(const List &) = delete;
    QWidget *widget() const;

    struct Column {
        Text title = {}; // none of them has one: no heads
        int width = 0;   // in characters; 0: what is left
        bool right = false;
    };
    void setColumns(const std::vector<Column> &columns);

    // Rows are numbered from 0; -1 is none. New rows take the selection away.
    void setRows(std::vector<Row> rows);
    void setRows(std::unique_ptr<Rows> rows); // cannot be changed or moved
    int count() const;
    Row row(int number) const;
    std::vector<Row> rows() const; // in their present order
    void setRow(int number, Row row);
    void insertRow(int number, Row row); // -1: at the end
    void removeRow(int number);

    int selected() const;
    Bytes selectedKey() const;
    void select(int row);               // and brings it into view
    int find(const Bytes &key) const;   // the first row with it
    bool selectText(const Text &typed); // as typing does

    // What a user can do besides selecting
    void setMarks(std::vector<QImage> states); // shown in front; a click or a blank goes to the next one
    void setCheckMarks();                      // the same with two states, unchecked and checked
    void setReorder(bool on,
                    bool swap = false); // by dragging and Ctrl with arrows; swap: only two change places
    bool changed() const;               // marks or order, by the user
    void setDoubleClickItem(int item);  // of the dialog: hit when a row is double-clicked
    void setDeleteItem(int item);       // the same for Delete, with a row selected

    enum Action { None, Marked, Moved, Clicked, Deleted };
    Action lastAction() const;
    std::function<void(int item)> hit; // set by the dialog; 0: the list itself

private:
    struct State;
    std::unique_ptr<State> d;
};

} // namespace dialogs
