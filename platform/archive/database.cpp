#include "platform/archive/recordset.h"

namespace archive {
namespace {

class OpenDatabase : public Database {
public:
    OpenDatabase(const QString &path, bool readOnly)
        : path_(path), connection_(std::make_shared<Connection>(path, readOnly)) {}
    ~OpenDatabase() override { connection_->close(); }

    QString path() const override { return path_; }
    void close() override { connection_->close(); }
    bool isOpen() const override { return connection_->isOpen(); }

    RecordsetPtr dynaset(const QString &sql) override { return open(Rows::Dynaset, sql); }
    RecordsetPtr snapshot(const QString &sql) override { return open(Rows::Snapshot, sql); }

    int execute(const QString &sql, const QVariantList &values) override {
        Statement statement(*connection_, connection_->translated(sql).text, values);
        const qint64 before = sqlite3_total_changes64(connection_->handle());
        while (statement.step()) {
        }
        // The last statement's own count stays from an earlier one where this one changes no rows.
        const bool changed = sqlite3_total_changes64(connection_->handle()) != before;
        return changed ? sqlite3_changes(connection_->handle()) : 0;
    }

    QVariant value(const QString &sql, const QVariantList &values) override {
        Statement statement(*connection_, connection_->translated(sql).text, values);
        return statement.step() ? statement.value(0) : QVariant();
    }

    qlonglong lastInsertId() const override { return sqlite3_last_insert_rowid(connection_->handle()); }

    bool hasObject(const QString &name) const override {
        return Statement(*connection_, "SELECT 1 FROM sqlite_schema WHERE name = ? COLLATE NOCASE", {name})
            .step();
    }

    void setQuery(const QString &name, const QString &sql) override {
        const QString view = "CREATE VIEW " + identifier(name) + " AS " + connection_->translated(sql).text;
        if (connection_->statementOf(name) == view) return;
        connection_->transaction([&] {
            Statement(*connection_, "DROP VIEW IF EXISTS " + identifier(name)).step();
            Statement(*connection_, view).step();
            Statement(*connection_, "SELECT * FROM " + identifier(name)); // names that do not exist show now
        });
    }

    // A stored action query is a view of the changes to make, with a trigger that makes them.
    void runQuery(const QString &name) override {
        connection_->transaction([&] {
            Statement(*connection_, QString("INSERT INTO %1 SELECT * FROM %1").arg(identifier(name))).step();
        });
    }

    void setStop(const std::function<bool()> &isWanted) override { connection_->setStop(isWanted); }
    void transaction(const std::function<void()> &work) override { connection_->transaction(work); }

private:
    RecordsetPtr open(Rows::Kind kind, const QString &sql) {
        return std::make_shared<Cursor>(std::make_shared<Rows>(connection_, kind, sql));
    }

    QString path_;
    std::shared_ptr<Connection> connection_;
};

const QDate dayZero(1899, 12, 30);

} // namespace

DatabasePtr Database::open(const QString &path, bool readOnly) {
    return std::make_shared<OpenDatabase>(path, readOnly);
}

int daysFromDate(QDate date) {
    return int(dayZero.daysTo(date));
}

QDate dateFromDays(int days) {
    return dayZero.addDays(days);
}

QString quoted(const QString &text) {
    return '\'' + QString(text).replace('\'', "''") + '\'';
}

QString bracketed(const QString &name) {
    return '[' + QString(name).replace(']', "]]") + ']';
}

} // namespace archive
