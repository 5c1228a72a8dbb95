#include "platform/archive/connection.h"
#include "platform/archive/damaged.h"
#include "platform/archive/newfile.h"

namespace archive {
namespace {

struct Column {
    QString name, type;
    bool rowNumber; // an INTEGER that is the whole PRIMARY KEY, stored as NULL
};

struct Table {
    QString name;
    QList<Column> columns;
    quint32 root = 0; // in the damaged file; 0: not known
    bool damaged = false;
    int lost = 0, recovered = 0;
};

QList<Table> tablesOf(Connection &target) {
    QList<Table> tables;
    Statement all(target,
                  "SELECT t.name, c.name, upper(c.type), c.pk AND max(c.pk) OVER (PARTITION BY t.name) = 1 "
                  "FROM sqlite_schema t, pragma_table_info(t.name) c "
                  "WHERE t.type = 'table' AND t.name NOT LIKE 'sqlite%' ORDER BY t.rowid, c.cid");
    while (all.step()) {
        if (tables.isEmpty() || tables.last().name != all.value(0).toString())
            tables << Table{all.value(0).toString(), {}};
        const QString type = all.value(2).toString();
        tables.last().columns << Column{all.value(1).toString(), type,
                                        type == "INTEGER" && all.integer(3) != 0};
    }
    return tables;
}

// Page 1 is the table of all tables: kind, name, table, first page, statement.
void findRoots(const DamagedFile &file, QList<Table> &tables) {
    for (quint32 page : file.tree(1).leaves)
        for (const StoredRow &row : file.leaf(page).rows)
            for (Table &table : tables)
                if (row.values.size() == 5 && row.values[0] == "table" &&
                    table.name.compare(row.values[1].toString(), Qt::CaseInsensitive) == 0)
                    table.root = row.values[3].toUInt();
}

bool fits(const QVariant &value, const Column &column) {
    if (column.rowNumber || !value.isValid()) return !value.isValid();
    const bool text = value.typeId() == QMetaType::QString;
    if (column.type.startsWith("TEXT")) return text;
    if (column.type == "BOOL") return value == 0 || value == -1;
    if (column.type == "DATE") return !text && value.toLongLong() > 0;
    return !text;
}

bool fits(const Leaf &leaf, const Table &table) {
    for (const StoredRow &row : leaf.rows) {
        if (row.values.size() != table.columns.size()) return false;
        for (int i = 0; i < row.values.size(); ++i)
            if (!fits(row.values[i], table.columns[i])) return false;
    }
    return !leaf.rows.isEmpty();
}

class Writer {
public:
    Writer(Connection &target, Table &table, const char *conflict) : target_(target), table_(table) {
        QStringList names = {"rowid"}, marks = {"?"};
        for (const Column &column : table.columns) {
            if (column.rowNumber) continue;
            names << identifier(column.name);
            marks << "?";
        }
        insert_ = std::make_unique<Statement>(
            target, QString("INSERT OR %1 INTO %2 (%3) VALUES (%4)")
                        .arg(conflict, identifier(table.name), names.join(','), marks.join(',')));
    }

    void write(const Leaf &leaf) {
        for (const StoredRow &row : leaf.rows) {
            if (row.values.size() > table_.columns.size()) continue; // another table's: a wrong page led here
            int mark = 0;
            insert_->bind(++mark, row.number);
            // A row may be shorter than its table: columns added later are empty in it.
            for (int i = 0; i < table_.columns.size(); ++i)
                if (!table_.columns[i].rowNumber) insert_->bind(++mark, row.values.value(i));
            const qint64 before = sqlite3_total_changes64(target_.handle());
            insert_->step();
            insert_->reset();
            table_.recovered += sqlite3_total_changes64(target_.handle()) != before;
        }
        table_.lost += leaf.unreadable;
    }

private:
    Connection &target_;
    Table &table_;
    std::unique_ptr<Statement> insert_;
};

void readTable(const DamagedFile &file, Connection &target, Table &table, std::set<quint32> &read) {
    const Tree tree = file.tree(table.root);
    table.damaged = tree.broken;
    Writer writer(target, table, "REPLACE");
    for (quint32 page : tree.leaves) {
        writer.write(file.leaf(page));
        read.insert(page);
    }
}

// Leaves that no tree leads to any more go to the table that their rows fit.
void readStrays(const DamagedFile &file, Connection &target, QList<Table> &tables,
                const std::set<quint32> &read) {
    const std::set<quint32> free = file.freePages();
    for (quint32 page = 2; page <= file.pageCount(); ++page) {
        if (read.contains(page) || free.contains(page) || !file.isLeaf(page)) continue;
        const Leaf leaf = file.leaf(page);
        for (Table &table : tables) {
            if (!table.damaged || !fits(leaf, table)) continue;
            Writer(target, table, "IGNORE").write(leaf);
            break;
        }
    }
}

// Indexes may still know how many rows there were.
void countLosses(const QString &damaged, QList<Table> &tables) {
    std::unique_ptr<Connection> source;
    try {
        source = std::make_unique<Connection>(damaged, true);
    } catch (const Error &) {
    }
    for (Table &table : tables) {
        if (!table.damaged) continue;
        table.lost = -1;
        try {
            if (!source) continue;
            Statement count(*source, "SELECT count(*) FROM " + identifier(table.name));
            if (count.step()) table.lost = std::max(0, int(count.integer(0)) - table.recovered);
        } catch (const Error &) {
        }
    }
}

} // namespace

Recovery recover(const QString &damaged, const QString &templateFile, const QString &target) {
    const DamagedFile file(damaged);
    NewFile made(target);
    copy(templateFile, made.path());
    Connection connection(made.path(), false);
    Statement(connection, "ATTACH ? AS model", {templateFile}).step();
    connection.run("PRAGMA model.synchronous = OFF"); // it is only read, and some folders cannot be synced
    QList<Table> tables = tablesOf(connection);
    findRoots(file, tables);
    connection.transaction([&] {
        std::set<quint32> read = {1};
        for (Table &table : tables) {
            Statement(connection, "DELETE FROM main." + identifier(table.name)).step();
            if (table.root)
                readTable(file, connection, table, read);
            else
                table.damaged = true;
        }
        if (std::any_of(tables.begin(), tables.end(), [](const Table &table) { return table.damaged; }))
            readStrays(file, connection, tables, read);
        // Rows that every archive starts with stand in for those that are lost.
        for (const Table &table : tables)
            if (table.damaged)
                Statement(connection, QString("INSERT OR IGNORE INTO main.%1 SELECT * FROM model.%1")
                                          .arg(identifier(table.name)))
                    .step();
    });
    countLosses(damaged, tables);

    Recovery result{true, {}, {}};
    for (const Table &table : tables) {
        if (table.recovered) result.recovered.append({table.name, table.recovered});
        if (table.lost) result.lost.append({table.name, table.lost});
    }
    result.complete = result.lost.isEmpty();
    if (result.recovered.isEmpty()) fail(Error::NotAnArchive, "Nel file non si trovano dati di un archivio");
    connection.close();
    made.commit();
    return result;
}

} // namespace archive
