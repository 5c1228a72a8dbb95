// One open SQLite file and the statements run on it. Inside this folder only.
#pragma once

#include "platform/archive/archive.h"
#include "platform/archive/dialect.h"
#include "platform/archive/use.h"

#include <sqlite3.h>

#include <vector>

namespace archive {

class Rows;

[[noreturn]] void fail(Error::Kind kind, const QString &description);

// What an SQLite result code means to the user; description serves where that has no words of ours.
Error sqliteError(int code, const QString &description);

class Connection {
public:
    Connection(const QString &path, bool readOnly);
    ~Connection() { close(); }
    Connection(const Connection &) = delete;
    Connection &operator=(const Connection &) = delete;

    void close();
    sqlite3 *handle() const; // throws Closed
    bool isOpen() const { return db_; }
    [[noreturn]] void failed() const; // throws what the last call reported
    void run(const char *sql);

    // Another number whenever rows may have changed.
    qint64 changes() const { return sqlite3_total_changes64(handle()) + undone_; }
    qint64 changesElsewhere(); // another number whenever another program has written
    void transaction(const std::function<void()> &work);
    void setStop(const std::function<bool()> &isWanted);

    Translation translated(const QString &sql);
    QString statementOf(const QString &view); // of a stored query; empty for a table

    std::vector<Rows *> rows; // open recordsets
    bool mayRecur = false; // the statement being prepared: the program's own, not one that the archive brings

private:
    void undo(bool outermost);

    std::shared_ptr<FileUse> use_;
    sqlite3 *db_ = nullptr;
    int depth_ = 0;
    qint64 undone_ = 0;
    std::function<bool()> stop_;
    bool asking_ = false;
};

class Statement {
public:
    Statement(Connection &connection, const QString &sql, const QVariantList &values = {});
    ~Statement() { sqlite3_finalize(statement_); }
    Statement(const Statement &) = delete;
    Statement &operator=(const Statement &) = delete;

    void bind(int index, const QVariant &value); // from 1
    bool step();
    void reset() { sqlite3_reset(statement_); }
    QVariant value(int column) const; // from 0
    qint64 integer(int column) const { return sqlite3_column_int64(statement_, column); }
    int columnCount() const { return sqlite3_column_count(statement_); }
    sqlite3_stmt *handle() const { return statement_; }

private:
    Connection &connection_;
    sqlite3_stmt *statement_ = nullptr;
};

// A name as SQLite quotes it.
QString identifier(const QString &name);

} // namespace archive
