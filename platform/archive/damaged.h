// Reads the rows of a database file page by page, as far as they can be read. Inside this folder only.
//
// SQLite gives up at the first damaged page; here every page is looked at by itself. A table is a tree: inner
// pages (kind 5) name the pages below them, leaves (kind 13) hold the rows.
#pragma once

#include <QFile>
#include <QVariant>

#include <set>

namespace archive {

struct StoredRow {
    qint64 number;
    QVariantList values;
};

struct Leaf {
    QList<StoredRow> rows;
    int unreadable = 0; // rows
};

struct Tree {
    QList<quint32> leaves;
    bool broken = false; // a page of it cannot be read, and all below that are missing
};

class DamagedFile {
public:
    explicit DamagedFile(const QString &path);

    quint32 pageCount() const { return pageCount_; }
    Tree tree(quint32 root) const;
    bool isLeaf(quint32 page) const;
    Leaf leaf(quint32 page) const;
    std::set<quint32> freePages() const; // they hold deleted rows

private:
    QByteArray page(quint32 number) const;
    std::optional<StoredRow> row(const QByteArray &page, int at) const;
    std::optional<QByteArray> overflow(quint32 page, qint64 size) const;

    mutable QFile file_;
    int pageSize_ = 4096, usable_ = 4096;
    quint32 pageCount_ = 0;
};

} // namespace archive
