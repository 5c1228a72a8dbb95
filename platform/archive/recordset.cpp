#include "platform/archive/recordset.h"

#include <QPointer>

#include <unordered_set>

namespace archive {
namespace {

// Rows kept for showing them again; enough for a screenful.
constexpr int cachedRows = 256;
// A find looks at this many rows one by one before it asks for all matches at once.
constexpr int nearRows = 200;

bool isNumeric(const QString &type) {
    for (const char *name : {"INTEGER", "REAL", "DATE", "TIME", "BOOL", "LONG", "NUMERIC"})
        if (type == QLatin1String(name)) return true;
    return false;
}

QString typeOf(const char *declared) {
    const QString type = QString::fromUtf8(declared).section('(', 0, 0).trimmed().toUpper();
    return type.isEmpty() ? "TEXT" : type;
}

// The column is a table's own INTEGER PRIMARY KEY, which numbers its rows.
bool isRowNumber(Connection &connection, const char *table, const char *column) {
    const char *type = nullptr;
    int primary = 0;
    return table && column &&
           sqlite3_table_column_metadata(connection.handle(), "main", table, column, &type, nullptr, nullptr,
                                         &primary, nullptr) == SQLITE_OK &&
           primary && qstricmp(type, "INTEGER") == 0;
}

[[noreturn]] void failDeleted(const char *consequence = "") {
    fail(Error::Missing, QString("Il record e' stato cancellato da un altro programma") + consequence);
}

constexpr char notSaved[] = ": la modifica non e' stata salvata";

template <typename Emit> void tell(const std::vector<Cursor *> &cursors, Emit emitOne) {
    QList<QPointer<Cursor>> listeners;
    for (Cursor *cursor : cursors)
        listeners << cursor;
    for (const auto &cursor : listeners)
        if (cursor) emitOne(cursor.data());
}

} // namespace

// ---- Rows ------------------------------------------------------------------------------------------

Rows::Rows(std::shared_ptr<Connection> connection, Kind kind, const QString &sql)
    : connection_(std::move(connection)) {
    statement_ = connection_->translated(sql);
    if (kind != Snapshot && !statement_.source.isEmpty()) describeSource();
    describe();
    if (statement_.order.isEmpty()) takeOrder();
    version_ = connection_->changesElsewhere();
    load();
    connection_->rows.push_back(this);
}

Rows::~Rows() {
    std::erase(connection_->rows, this);
}

Connection &Rows::connection() const {
    connection_->handle();
    return *connection_;
}

void Rows::close() {
    fetch_.reset();
    tell(cursors, [](Cursor *cursor) { cursor->close(); });
}

// Finds out what numbers the rows of the source. A stored query shows the key of its first table as a column.
void Rows::describeSource() {
    const QString source = identifier(statement_.source);
    if (connection_->statementOf(statement_.source).isEmpty()) {
        keyColumn_ = "rowid";
        targets_ << Target{statement_.source};
        return;
    }
    Statement all(*connection_, "SELECT * FROM " + source);
    for (int i = 0; i < all.columnCount(); ++i) {
        const char *table = sqlite3_column_table_name(all.handle(), i);
        if (!isRowNumber(*connection_, table, sqlite3_column_origin_name(all.handle(), i))) continue;
        keyColumn_ = identifier(QString::fromUtf8(sqlite3_column_name(all.handle(), i)));
        targets_ << Target{QString::fromUtf8(table)};
        return;
    }
}

void Rows::describe() {
    Statement all(*connection_, statement_.text);
    for (int i = 0; i < all.columnCount(); ++i) {
        const char *table = sqlite3_column_table_name(all.handle(), i);
        const char *origin = sqlite3_column_origin_name(all.handle(), i);
        Column column{QString::fromUtf8(sqlite3_column_name(all.handle(), i)),
                      typeOf(sqlite3_column_decltype(all.handle(), i)), -1, QString::fromUtf8(origin)};
        const QString owner = QString::fromUtf8(table);
        const auto known = [&](const Target &target) {
            return target.table.compare(owner, Qt::CaseInsensitive) == 0;
        };
        if (keyed() && isRowNumber(*connection_, table, origin) &&
            std::none_of(targets_.begin(), targets_.end(), known))
            targets_ << Target{owner, i};
        if (!names_.contains(column.name.toLower())) names_.insert(column.name.toLower(), i);
        columns << column;
    }
    for (Column &column : columns) {
        const int i = int(&column - columns.constData());
        const QString owner = QString::fromUtf8(sqlite3_column_table_name(all.handle(), i));
        for (int target = 0; target < targets_.size(); ++target)
            if (!column.origin.isEmpty() && targets_[target].table.compare(owner, Qt::CaseInsensitive) == 0)
                column.target = target;
    }
}

// A stored query is ordered in SQLite's way, so that any program can read it. Here its texts are to come as
// in every list.
void Rows::takeOrder() {
    if (statement_.source.isEmpty()) return;
    const QList<OrderTerm> order = orderOf(connection_->statementOf(statement_.source));
    const auto shown = [this](const OrderTerm &term) { return names_.contains(term.column.toLower()); };
    if (std::all_of(order.begin(), order.end(), shown))
        statement_.order = order;
    else
        ownOrder_ = true;
}

void Rows::load(bool keepsCurrent) {
    // Where every cursor stands, to bring it back there.
    QList<std::pair<Cursor *, qint64>> places;
    for (Cursor *cursor : cursors)
        if (cursor->row_ >= 0 && cursor->row_ < count()) places.append({cursor, key(cursor->row_)});
    cache_.clear();
    if (keyed()) {
        std::vector<qint64> keys = readKeys();
        // A current row may be new, or changed by others, and not be what the list asks for.
        for (const auto &[cursor, key] : std::as_const(places))
            if (keepsCurrent && std::find(keys.begin(), keys.end(), key) == keys.end() &&
                !values(key).isEmpty())
                keys.insert(keys.begin() + std::min(cursor->row_, int(keys.size())), key);
        keys_ = std::move(keys);
    } else {
        readValues();
    }
    // Where a row is gone another one takes its place, the last one if need be.
    const int end = std::max(0, count() - 1);
    for (auto [cursor, key] : places) {
        const int row = indexOf(key, cursor->row_);
        cursor->row_ = row >= 0 ? row : std::min(cursor->row_, end);
    }
}

std::vector<qint64> Rows::readKeys() {
    Statement all(connection(), select(keyColumn_));
    std::vector<qint64> keys;
    while (all.step())
        keys.push_back(all.integer(0));
    // Without an order rows come as they were made. Asking SQLite for that would make it read whole rows.
    if (orderClause().isEmpty() && !ownOrder_) std::sort(keys.begin(), keys.end());
    return keys;
}

void Rows::readValues() {
    Statement all(connection(), statement_.source.isEmpty() ? statement_.text : select(statement_.columns));
    std::vector<QVariantList> rows;
    while (all.step()) {
        QVariantList &row = rows.emplace_back();
        for (int i = 0; i < columns.size(); ++i)
            row << all.value(i);
    }
    values_ = std::move(rows);
}

QString Rows::select(const QString &what) const {
    QString sql = "SELECT " + what + " FROM " + identifier(statement_.source);
    if (!statement_.where.isEmpty()) sql += " WHERE " + statement_.where;
    const QString order = orderClause();
    return order.isEmpty() ? sql : sql + " ORDER BY " + order;
}

// Texts come in the order of their letters, whatever their case; equal rows in the order they were made.
QString Rows::orderClause() const {
    QStringList terms;
    for (const OrderTerm &term : statement_.order) {
        const int column = names_.value(term.column.toLower(), -1);
        const bool text = !term.column.isEmpty() && (column < 0 || !isNumeric(columns[column].type));
        terms << (text ? "sortkey(" + term.expression + ')' : term.expression) + ' ' + term.direction;
    }
    if (!terms.isEmpty() && keyed()) terms << keyColumn_;
    return terms.join(", ");
}

void Rows::undone() {
    cache_.clear();
    if (!keyed()) return;
    try {
        reload();
    } catch (const Error &) {
        return; // the rows as they were are the best there is; using them reports the error
    }
}

void Rows::reload() {
    load();
    tell(cursors, [](Cursor *cursor) { emit cursor->rowsReset(); });
}

// True also when the rows have been read again meanwhile for another reason: who asks may show more than
// them.
bool Rows::follow() {
    if (!keyed()) return false;
    const qint64 version = connection().changesElsewhere();
    if (version == version_) return false;
    load();
    version_ = version;
    tell(cursors, [](Cursor *cursor) { emit cursor->rowsReset(); });
    return true;
}

int Rows::indexOf(qint64 key, int near) const {
    if (!keyed()) return key >= 0 && key < count() ? int(key) : -1;
    if (near >= 0 && near < count() && keys_[near] == key) return near;
    const auto found = std::find(keys_.begin(), keys_.end(), key);
    return found == keys_.end() ? -1 : int(found - keys_.begin());
}

const QVariantList &Rows::values(qint64 key) {
    if (!keyed()) return values_.at(key);
    if (cachedAt_ != connection().changes() || cache_.size() >= cachedRows) cache_.clear();
    cachedAt_ = connection().changes();
    if (const auto found = cache_.constFind(key); found != cache_.constEnd()) return *found;
    if (!fetch_)
        fetch_ = std::make_unique<Statement>(connection(), "SELECT " + statement_.columns + " FROM " +
                                                               identifier(statement_.source) + " WHERE " +
                                                               keyColumn_ + " = ?");
    fetch_->bind(1, key);
    QVariantList row;
    if (fetch_->step())
        for (int i = 0; i < columns.size(); ++i)
            row << fetch_->value(i);
    fetch_->reset();
    return *cache_.insert(key, row);
}

// A row is read anew when someone comes to it: another program may have changed it.
void Rows::check(qint64 key) {
    cache_.remove(key);
    bool found = true;
    try {
        found = !values(key).isEmpty();
    } catch (const Error &) {
        return; // showing the row reports the error
    }
    if (found) return;
    reload();
    failDeleted();
}

int Rows::columnIndex(const QString &name) const {
    const int column = names_.value(name.toLower(), -1);
    if (column < 0) fail(Error::General, "Campo non trovato: " + name);
    return column;
}

// The next row from `from` on, in steps of 1 or -1, that meets the condition; -1 without one.
int Rows::find(int from, int step, const QString &criterion) {
    QStringList names;
    for (const Column &column : columns)
        names << column.name;
    const QString condition = translateCondition(criterion, names);
    if (!keyed()) return findInValues(from, step, condition);
    const QString matching =
        "SELECT " + keyColumn_ + " FROM " + identifier(statement_.source) + " WHERE (" + condition + ')';
    Statement one(connection(), matching + " AND " + keyColumn_ + " = ?");
    int row = from;
    for (int tried = 0; row >= 0 && row < count() && tried < nearRows; row += step, ++tried) {
        one.bind(1, keys_[row]);
        const bool found = one.step();
        one.reset();
        if (found) return row;
    }
    if (row < 0 || row >= count()) return -1;
    std::unordered_set<qint64> matches;
    Statement all(connection(), matching);
    while (all.step())
        matches.insert(all.integer(0));
    for (; row >= 0 && row < count() && !matches.empty(); row += step)
        if (matches.contains(keys_[row])) return row;
    return -1;
}

int Rows::rowWith(int from, int column, const std::function<bool(const QVariant &)> &isWanted) {
    const int near = keyed() ? std::min(nearRows, count()) : count();
    for (int tried = 0; tried < near; ++tried) {
        const int row = (from + tried) % count();
        if (isWanted(values(key(row)).value(column))) return row;
    }
    if (near == count()) return -1;
    std::unordered_set<qint64> matches;
    Statement all(connection(), "SELECT " + keyColumn_ + ", " + identifier(columns[column].name) + " FROM " +
                                    identifier(statement_.source));
    while (all.step())
        if (isWanted(all.value(1))) matches.insert(all.integer(0));
    for (int tried = near; tried < count() && !matches.empty(); ++tried) {
        const int row = (from + tried) % count();
        if (matches.contains(keys_[row])) return row;
    }
    return -1;
}

int Rows::findInValues(int from, int step, const QString &condition) {
    QStringList row;
    for (const Column &column : columns)
        row << (isNumeric(column.type) ? "? AS " : "? COLLATE NOCASE AS ") + identifier(column.name);
    Statement matches(connection(), "SELECT 1 FROM (SELECT " + row.join(',') + ") WHERE " + condition);
    for (int at = from; at >= 0 && at < count(); at += step) {
        for (int i = 0; i < columns.size(); ++i)
            matches.bind(i + 1, values_[at][i]);
        const bool found = matches.step();
        matches.reset();
        if (found) return at;
    }
    return -1;
}

void Rows::write(const QString &table, qint64 key, const QHash<QString, QVariant> &changes) {
    QStringList assignments;
    QVariantList values;
    for (auto change = changes.begin(); change != changes.end(); ++change) {
        assignments << identifier(change.key()) + " = ?";
        values << change.value();
    }
    Statement(connection(),
              "UPDATE " + identifier(table) + " SET " + assignments.join(", ") + " WHERE rowid = ?",
              values << key)
        .step();
    if (sqlite3_changes(connection().handle()) == 0) failDeleted(notSaved);
}

void Rows::update(qint64 key, const QHash<int, QVariant> &changes) {
    connection().transaction([&] {
        cache_.remove(key);
        const QVariantList old = values(key);
        if (old.isEmpty()) failDeleted(notSaved);
        for (int target = 0; target < targets_.size(); ++target) {
            QHash<QString, QVariant> own;
            for (auto change = changes.begin(); change != changes.end(); ++change)
                if (columns[change.key()].target == target)
                    own.insert(columns[change.key()].origin, change.value());
            const int keyColumn = targets_[target].keyColumn;
            if (!own.isEmpty())
                write(targets_[target].table, keyColumn < 0 ? key : old[keyColumn].toLongLong(), own);
        }
    });
}

qint64 Rows::insert(const QHash<int, QVariant> &changes) {
    qint64 key = 0;
    connection().transaction([&] {
        for (int target = 0; target < targets_.size(); ++target) {
            QStringList names, marks;
            QVariantList values;
            for (auto change = changes.begin(); change != changes.end(); ++change) {
                if (columns[change.key()].target != target) continue;
                names << identifier(columns[change.key()].origin);
                marks << "?";
                values << change.value();
            }
            const QString row = names.isEmpty()
                                    ? " DEFAULT VALUES"
                                    : '(' + names.join(',') + ") VALUES (" + marks.join(',') + ')';
            Statement(connection(), "INSERT INTO " + identifier(targets_[target].table) + row, values).step();
            if (target == 0) key = sqlite3_last_insert_rowid(connection().handle());
        }
        // Rows of two tables that do not refer to each other would be lost to every list.
        if (values(key).isEmpty()) fail(Error::Constraint, "Il nuovo record non e' completo");
    });
    keys_.push_back(key);
    return key;
}

void Rows::remove(qint64 key) {
    const QVariantList old = values(key);
    connection().transaction([&] {
        for (const Target &target : targets_)
            if (target.keyColumn < 0 || !old.isEmpty())
                Statement(connection(), "DELETE FROM " + identifier(target.table) + " WHERE rowid = ?",
                          {target.keyColumn < 0 ? QVariant(key) : old[target.keyColumn]})
                    .step();
    });
    const int row = indexOf(key);
    if (row < 0) return;
    keys_.erase(keys_.begin() + row);
    for (Cursor *cursor : cursors)
        if (cursor->row_ > row) --cursor->row_;
}

// ---- Cursor ----------------------------------------------------------------------------------------

Cursor::Cursor(std::shared_ptr<Rows> rows, int row) : rows_(std::move(rows)), row_(row) {
    rows_->cursors.push_back(this);
}

Cursor::~Cursor() {
    if (rows_) std::erase(rows_->cursors, this);
}

Rows &Cursor::rows() const {
    if (!rows_) fail(Error::Closed, "L'elenco dei record e' chiuso");
    return *rows_;
}

int Cursor::count() const {
    return rows().count();
}

bool Cursor::bof() const {
    return count() == 0 || row_ < 0;
}

bool Cursor::eof() const {
    return row_ >= count();
}

int Cursor::row() const {
    return hasCurrent() ? row_ : -1;
}

qint64 Cursor::currentKey() const {
    if (!hasCurrent()) fail(Error::General, "Nessun record corrente");
    return rows().key(row_);
}

void Cursor::leave() {
    emit aboutToMove();
    cancel();
}

void Cursor::go(int row) {
    // The list may be read again as the row is left: the way leads to a record, not to a place.
    const bool mayChange = rows().keyed() && row >= 0 && row < count();
    const qint64 target = mayChange ? rows().key(row) : 0;
    leave();
    if (mayChange) {
        rows().check(target);
        row = rows().indexOf(target, row);
    }
    row_ = std::clamp(row, -1, count());
    emit moved();
}

QVariant Cursor::bookmark() const {
    return currentKey();
}

void Cursor::setBookmark(const QVariant &mark) {
    const int row = mark.isValid() ? rows().indexOf(mark.toLongLong(), row_) : -1;
    if (row < 0) fail(Error::Missing, "Il record cercato non e' nell'elenco");
    go(row);
}

bool Cursor::find(Find from, const QString &criterion) {
    leave();
    const int step = from == First || from == Next ? 1 : -1;
    const int start = from == First ? 0 : from == Last ? count() - 1 : row_ + step;
    const int found = rows().find(start, step, criterion);
    if (found < 0) return false;
    row_ = found;
    emit moved();
    return true;
}

QStringList Cursor::columns() const {
    QStringList names;
    for (const Rows::Column &column : rows().columns)
        names << column.name;
    return names;
}

QString Cursor::columnType(const QString &column) const {
    return rows().columns[rows().columnIndex(column)].type;
}

QVariant Cursor::field(const QString &column) const {
    const int index = rows().columnIndex(column);
    if (const auto change = changes_.constFind(index); change != changes_.constEnd()) return *change;
    return mode_ == Adding ? QVariant() : rows().values(currentKey()).value(index);
}

QVariant Cursor::fieldAt(int row, const QString &column) const {
    if (row < 0 || row >= count()) return {};
    return rows().values(rows().key(row)).value(rows().columnIndex(column));
}

int Cursor::rowWith(int from, const QString &column,
                    const std::function<bool(const QVariant &)> &isWanted) const {
    if (from < 0 || from >= count()) return -1;
    return rows().rowWith(from, rows().columnIndex(column), isWanted);
}

void Cursor::edit() {
    currentKey();
    changes_.clear();
    mode_ = Editing;
}

void Cursor::addNew() {
    leave();
    mode_ = Adding;
}

void Cursor::setField(const QString &column, const QVariant &value) {
    const int index = rows().columnIndex(column);
    if (mode_ == Reading) fail(Error::General, "Il record non e' in modifica");
    if (rows().columns[index].target < 0)
        fail(Error::General, "Il campo non puo' essere modificato: " + column);
    changes_.insert(index, value);
}

void Cursor::update() {
    if (mode_ == Reading) fail(Error::General, "Il record non e' in modifica");
    if (!rows().keyed()) fail(Error::General, "Questi record non possono essere modificati");
    const bool adding = mode_ == Adding;
    // Until the row is written the edit is not over.
    const qint64 key = adding ? rows().insert(changes_) : currentKey();
    if (!adding && !changes_.isEmpty()) rows().update(key, changes_);
    lastModified_ = key;
    changes_.clear();
    mode_ = Reading;
    if (adding) return tell(rows().cursors, [](Cursor *cursor) { emit cursor->rowsReset(); });
    tell(rows().cursors, [row = row_](Cursor *cursor) { emit cursor->rowChanged(row); });
}

void Cursor::cancel() {
    changes_.clear();
    mode_ = Reading;
}

void Cursor::remove() {
    const qint64 key = currentKey();
    if (!rows().keyed()) fail(Error::General, "Questi record non possono essere cancellati");
    cancel();
    rows().remove(key);
    tell(rows().cursors, [](Cursor *cursor) {
        emit cursor->rowsReset();
        emit cursor->moved();
    });
}

void Cursor::requery() {
    leave();
    const bool stays = row() >= 0;
    rows().load(false);
    if (!stays) row_ = 0;
    emit rowsReset();
    emit moved();
}

bool Cursor::follow() {
    return rows().follow();
}

std::shared_ptr<Recordset> Cursor::clone() const {
    return std::make_shared<Cursor>(rows().shared_from_this(), row_);
}

void Cursor::close() {
    if (!rows_) return;
    std::erase(rows_->cursors, this);
    const auto keepAlive = std::exchange(rows_, nullptr);
    cancel();
    emit closed();
}

} // namespace archive
