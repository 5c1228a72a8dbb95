// The rows of a recordset, shared by its clones, and one cursor over them. Inside this folder only.
#pragma once

#include "platform/archive/connection.h"
#include "platform/archive/dialect.h"

#include <QHash>

namespace archive {

class Cursor;

class Rows : public std::enable_shared_from_this<Rows> {
public:
    enum Kind { Dynaset, Snapshot };
    struct Column {
        QString name, type;
        int target = -1; // in targets; -1: cannot be written
        QString origin;  // its name in that table
    };
    // A table that rows are written to. The first one's key is the row's.
    struct Target {
        QString table;
        int keyColumn = -1; // in columns; -1: the row's own key
    };

    Rows(std::shared_ptr<Connection> connection, Kind kind, const QString &sql);
    ~Rows();

    Connection &connection() const;
    // Reads the keys again; every cursor finds its row. That stays as long as it exists, also where the
    // conditions no longer hold.
    void load(bool keepsCurrent = true);
    void reload(); // and every listener hears of it
    bool follow(); // the same if another program has written
    void undone(); // a transaction was rolled back
    void close();

    int count() const { return int(keyed() ? keys_.size() : values_.size()); }
    bool keyed() const { return !keyColumn_.isEmpty(); }
    qint64 key(int row) const { return keyed() ? keys_.at(row) : row; }
    int indexOf(qint64 key, int near = 0) const;
    // Empty when the row has been deleted since.
    const QVariantList &values(qint64 key);
    // Throws Missing, and the row leaves the set, when another program has deleted it.
    void check(qint64 key);
    int columnIndex(const QString &name) const; // throws for an unknown one

    int find(int from, int step, const QString &criterion);
    int rowWith(int from, int column, const std::function<bool(const QVariant &)> &isWanted);

    qint64 insert(const QHash<int, QVariant> &changes);
    void update(qint64 key, const QHash<int, QVariant> &changes);
    void remove(qint64 key);

    QList<Column> columns;
    std::vector<Cursor *> cursors;

private:
    void describe();
    void describeSource();
    void takeOrder();
    std::vector<qint64> readKeys();
    void readValues();
    QString select(const QString &what) const;
    QString orderClause() const;
    void write(const QString &table, qint64 key, const QHash<QString, QVariant> &changes);
    int findInValues(int from, int step, const QString &condition);

    std::shared_ptr<Connection> connection_;
    Translation statement_;
    QString keyColumn_;     // quoted; empty: the rows' values are kept
    bool ownOrder_ = false; // that of the stored query, which shows not all columns it goes by
    QList<Target> targets_;
    QHash<QString, int> names_; // in lower case
    std::vector<qint64> keys_;
    std::vector<QVariantList> values_;
    QHash<qint64, QVariantList> cache_;
    std::unique_ptr<Statement> fetch_;
    qint64 cachedAt_ = -1, version_ = 0;
};

class Cursor : public Recordset {
    Q_OBJECT
public:
    explicit Cursor(std::shared_ptr<Rows> rows, int row = 0);
    ~Cursor() override;

    int count() const override;
    bool bof() const override;
    bool eof() const override;
    void moveLast() override { go(count() - 1); }
    void moveNext() override { go(row_ + 1); }
    int row() const override;
    void moveTo(int row) override { go(row); }
    QVariant bookmark() const override;
    QVariant bookmarkAt(int row) const override { return rows().key(row); }
    void setBookmark(const QVariant &mark) override;
    QVariant lastModified() const override { return lastModified_; }
    bool find(Find from, const QString &criterion) override;
    QStringList columns() const override;
    QString columnType(const QString &column) const override;
    QVariant field(const QString &column) const override;
    QVariant fieldAt(int row, const QString &column) const override;
    int rowWith(int from, const QString &column,
                const std::function<bool(const QVariant &)> &isWanted) const override;
    void edit() override;
    void addNew() override;
    bool editing() const override { return mode_ != Reading; }
    bool adding() const override { return mode_ == Adding; }
    void setField(const QString &column, const QVariant &value) override;
    void update() override;
    void cancel() override;
    void remove() override;
    void requery() override;
    bool follow() override;
    std::shared_ptr<Recordset> clone() const override;
    void close() override;

private:
    friend class Rows;
    enum Mode { Reading, Editing, Adding };

    Rows &rows() const; // throws Closed
    qint64 currentKey() const;
    void leave();
    void go(int row);

    std::shared_ptr<Rows> rows_;
    int row_;
    Mode mode_ = Reading;
    QHash<int, QVariant> changes_;
    QVariant lastModified_;
};

} // namespace archive
