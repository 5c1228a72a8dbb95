// Translates the dialect of the catalogue's clauses into SQLite's. Inside this folder only.
//
//   MAIN.Titolo over a stored query       "Titolo", or "MAIN.ID" where the query names a column so
//   LIKE '*100%*'                         LIKE '%100\%%' ESCAPE '\'
//   = 'Èlite'                             LIKE 'Èlite' ESCAPE '\', which compares texts as they are typed;
//                                         only IN ('Èlite') is looked up in an index
//   [Desc], True, False                   "Desc", -1, 0
#pragma once

#include <QStringList>

#include <functional>

namespace archive {

struct OrderTerm {
    QString expression; // as SQLite reads it
    QString column;     // its name, when the expression is one column
    QString direction;  // "", "ASC" or "DESC"
};

struct Translation {
    QString text;
    // Filled when the text reads rows of one object: SELECT columns FROM source WHERE where ORDER BY order.
    QString columns, source, where;
    QList<OrderTerm> order;
};

// Answers the columns of a stored query; nothing for a table.
using ColumnsOf = std::function<QStringList(const QString &object)>;

Translation translate(const QString &sql, const ColumnsOf &queryColumns);
// The columns that a stored query's statement, as SQLite keeps it, orders its rows by.
QList<OrderTerm> orderOf(const QString &statement);
// A condition alone, over rows that have these columns.
QString translateCondition(const QString &condition, const QStringList &columns);

} // namespace archive
