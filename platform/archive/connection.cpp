#include "platform/archive/connection.h"

#include "platform/archive/recordset.h"
#include "platform/archive/text.h"

#include <QFileInfo>
#include <QScopedValueRollback>

namespace archive {
namespace {

struct Meaning {
    int code;
    Error::Kind kind;
    const char *description; // nullptr: SQLite's own
};

const Meaning meanings[] = {
    {SQLITE_NOTADB, Error::NotAnArchive, "Il file non e' un archivio di questo programma"},
    {SQLITE_CORRUPT, Error::Damaged, "L'archivio e' danneggiato"},
    {SQLITE_BUSY, Error::InUse, "L'archivio e' in uso da un altro programma"},
    {SQLITE_LOCKED, Error::InUse, "L'archivio e' in uso"},
    {SQLITE_READONLY_DBMOVED, Error::ReadOnly,
     "L'archivio e' stato sostituito da un altro programma mentre era aperto: chiudere e riavviare il "
     "programma"},
    {SQLITE_READONLY, Error::ReadOnly,
     "L'archivio non puo' essere modificato: il file o la cartella sono di sola lettura"},
    {SQLITE_PERM, Error::ReadOnly, "Accesso al file non consentito"},
    {SQLITE_CANTOPEN, Error::ReadOnly, "Impossibile aprire il file o scrivere nella sua cartella"},
    {SQLITE_FULL, Error::Full, "Spazio su disco esaurito"},
    {SQLITE_CONSTRAINT, Error::Constraint, nullptr},
    {SQLITE_INTERRUPT, Error::Stopped, "La ricerca dei dati e' stata interrotta"},
    {SQLITE_AUTH, Error::Invalid, "L'archivio contiene una query ricorsiva, che potrebbe non finire mai"},
};

std::string_view textOf(sqlite3_value *value) {
    const auto *text = reinterpret_cast<const char *>(sqlite3_value_text(value));
    return text ? std::string_view(text, sqlite3_value_bytes(value)) : std::string_view();
}

// like(pattern, text [, escape])
void like(sqlite3_context *context, int count, sqlite3_value **arguments) {
    if (sqlite3_value_type(arguments[0]) == SQLITE_NULL || sqlite3_value_type(arguments[1]) == SQLITE_NULL)
        return;
    const char32_t escape = count > 2 && !textOf(arguments[2]).empty() ? textOf(arguments[2])[0] : 0;
    auto *pattern = static_cast<Pattern *>(sqlite3_get_auxdata(context, 0));
    std::unique_ptr<Pattern> made;
    if (!pattern) {
        made = std::make_unique<Pattern>(textOf(arguments[0]), escape);
        pattern = made.get();
    }
    sqlite3_result_int(context, pattern->matches(textOf(arguments[1])));
    if (made)
        sqlite3_set_auxdata(context, 0, made.release(), [](void *p) { delete static_cast<Pattern *>(p); });
}

void sortkey(sqlite3_context *context, int, sqlite3_value **arguments) {
    if (sqlite3_value_type(arguments[0]) != SQLITE_TEXT) return sqlite3_result_value(context, arguments[0]);
    const std::string key = sortKey(textOf(arguments[0]));
    sqlite3_result_text64(context, key.data(), key.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
}

void addFunctions(sqlite3 *db) {
    constexpr int flags = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS;
    sqlite3_create_function_v2(db, "like", 2, flags, nullptr, like, nullptr, nullptr, nullptr);
    sqlite3_create_function_v2(db, "like", 3, flags, nullptr, like, nullptr, nullptr, nullptr);
    sqlite3_create_function_v2(db, "sortkey", 1, flags, nullptr, sortkey, nullptr, nullptr, nullptr);
}

// Before anybody opens a file.
[[maybe_unused]] const int locksOnShares = [] {
    sqlite3_vfs *system = sqlite3_vfs_find(nullptr);
    return system->xSetSystemCall(system, "fcntl", reinterpret_cast<sqlite3_syscall_ptr>(fcntlOnShares));
}();

} // namespace

Error sqliteError(int code, const QString &description) {
    for (const Meaning &m : meanings)
        if (m.code == code || m.code == (code & 0xff))
            return Error(m.kind, m.code, m.description ? QString(m.description) : description);
    return Error(Error::General, code & 0xff, description);
}

Error::Error(Kind kind, int number, const QString &description)
    : std::runtime_error(description.toStdString()), kind(kind), number(number), description(description) {}

void fail(Error::Kind kind, const QString &description) {
    throw Error(kind, 3000 + kind, description);
}

Connection::Connection(const QString &path, bool readOnly) {
    // SQLite would take a missing or an empty file for a new database.
    const QFileInfo file(path);
    if (!file.isFile()) fail(Error::Missing, "File non trovato: " + path);
    if (file.size() == 0) throw sqliteError(SQLITE_NOTADB, {});
    use_ = useOf(path);
    const int flags = readOnly ? SQLITE_OPEN_READONLY : SQLITE_OPEN_READWRITE;
    const int result = sqlite3_open_v2(file.absoluteFilePath().toUtf8(), &db_, flags, nullptr);
    try {
        if (result != SQLITE_OK) failed();
        // An archive is an outside file: nothing stored in it may reach further than its own rows.
        sqlite3_db_config(db_, SQLITE_DBCONFIG_DEFENSIVE, 1, nullptr);
        sqlite3_db_config(db_, SQLITE_DBCONFIG_TRUSTED_SCHEMA, 0, nullptr);
        sqlite3_db_config(db_, SQLITE_DBCONFIG_DQS_DML, 0, nullptr);
        sqlite3_busy_timeout(db_, 3000);
        addFunctions(db_);
        sqlite3_set_authorizer(
            db_,
            [](void *self, int action, auto...) {
                const bool refused = action == SQLITE_RECURSIVE && !static_cast<Connection *>(self)->mayRecur;
                return refused ? SQLITE_DENY : SQLITE_OK;
            },
            this);
        run("PRAGMA cell_size_check = ON");
        run("SELECT count(*) FROM sqlite_schema");
        if (readOnly) return;
        if (sqlite3_db_readonly(db_, "main")) throw sqliteError(SQLITE_READONLY, {});
        run("PRAGMA journal_mode = DELETE"); // the archive stays a single file
    } catch (...) {
        close();
        throw;
    }
}

void Connection::close() {
    if (!db_) return;
    while (!rows.empty()) {
        Rows *set = rows.back();
        rows.pop_back();
        set->close();
    }
    sqlite3_close_v2(std::exchange(db_, nullptr));
    use_.reset();
}

sqlite3 *Connection::handle() const {
    if (!db_) fail(Error::Closed, "L'archivio e' chiuso");
    if (asking_) throw sqliteError(SQLITE_BUSY, {}); // a statement is running
    return db_;
}

void Connection::failed() const {
    throw sqliteError(sqlite3_extended_errcode(db_), QString::fromUtf8(sqlite3_errmsg(db_)));
}

void Connection::run(const char *sql) {
    if (sqlite3_exec(handle(), sql, nullptr, nullptr, nullptr) != SQLITE_OK) failed();
}

qint64 Connection::changesElsewhere() {
    Statement version(*this, "PRAGMA data_version");
    return version.step() ? version.integer(0) : 0;
}

void Connection::transaction(const std::function<void()> &work) {
    const bool outermost = depth_ == 0;
    run(outermost ? "BEGIN IMMEDIATE" : "SAVEPOINT inner_work");
    ++depth_;
    try {
        work();
        run(outermost ? "COMMIT" : "RELEASE inner_work");
    } catch (...) {
        --depth_;
        undo(outermost);
        throw;
    }
    --depth_;
}

void Connection::setStop(const std::function<bool()> &isWanted) {
    constexpr int Steps = 100'000; // of the database engine: some milliseconds
    stop_ = isWanted;
    const auto ask = [](void *self) {
        auto &connection = *static_cast<Connection *>(self);
        const QScopedValueRollback asking(connection.asking_, true);
        return int(connection.stop_());
    };
    sqlite3_progress_handler(handle(), stop_ ? Steps : 0, stop_ ? +ask : nullptr, this);
}

void Connection::undo(bool outermost) {
    if (!db_) return;
    // A full disk may have undone everything already.
    if (!sqlite3_get_autocommit(db_))
        sqlite3_exec(db_, outermost ? "ROLLBACK" : "ROLLBACK TO inner_work; RELEASE inner_work", nullptr,
                     nullptr, nullptr);
    ++undone_;
    std::vector<std::weak_ptr<Rows>> sets; // whoever hears of it may close others
    for (Rows *set : rows)
        sets.push_back(set->weak_from_this());
    for (const auto &set : sets)
        if (const auto open = set.lock()) open->undone();
}

Translation Connection::translated(const QString &sql) {
    return translate(sql, [this](const QString &object) {
        QStringList names;
        if (statementOf(object).isEmpty()) return names;
        Statement info(*this, "SELECT name FROM pragma_table_info(?)", {object});
        while (info.step())
            names << info.value(0).toString();
        return names;
    });
}

QString Connection::statementOf(const QString &view) {
    Statement found(*this, "SELECT sql FROM sqlite_schema WHERE type = 'view' AND name = ? COLLATE NOCASE",
                    {view});
    return found.step() ? found.value(0).toString() : QString();
}

Statement::Statement(Connection &connection, const QString &sql, const QVariantList &values)
    : connection_(connection) {
    const QByteArray text = sql.toUtf8();
    const char *rest = nullptr;
    connection.mayRecur = sql.startsWith("WITH ", Qt::CaseInsensitive);
    if (sqlite3_prepare_v2(connection.handle(), text, text.size() + 1, &statement_, &rest) != SQLITE_OK)
        connection.failed();
    if (!statement_ || !QByteArray(rest).trimmed().isEmpty()) {
        sqlite3_finalize(statement_);
        fail(Error::General, "Una sola istruzione per volta: " + sql);
    }
    try {
        for (int i = 0; i < values.size(); ++i)
            bind(i + 1, values[i]);
    } catch (...) {
        sqlite3_finalize(statement_);
        throw;
    }
}

void Statement::bind(int index, const QVariant &value) {
    int result = SQLITE_OK;
    switch (value.typeId()) {
    case QMetaType::UnknownType:
        result = sqlite3_bind_null(statement_, index);
        break;
    case QMetaType::Bool:
        result = sqlite3_bind_int(statement_, index, value.toBool() ? -1 : 0);
        break;
    case QMetaType::QDate:
        result = sqlite3_bind_int(statement_, index, daysFromDate(value.toDate()));
        break;
    case QMetaType::Double:
    case QMetaType::Float:
        result = sqlite3_bind_double(statement_, index, value.toDouble());
        break;
    case QMetaType::QString: {
        const QByteArray text = value.toString().toUtf8();
        result = sqlite3_bind_text64(statement_, index, text.constData(), text.size(), SQLITE_TRANSIENT,
                                     SQLITE_UTF8);
        break;
    }
    default:
        if (!value.canConvert<qlonglong>()) fail(Error::General, "Valore non ammesso in un archivio");
        result = sqlite3_bind_int64(statement_, index, value.toLongLong());
    }
    if (result != SQLITE_OK) connection_.failed();
}

bool Statement::step() {
    const int result = sqlite3_step(statement_);
    if (result == SQLITE_ROW) return true;
    if (result == SQLITE_DONE) return false;
    sqlite3 *db = connection_.handle();
    const Error error = sqliteError(sqlite3_extended_errcode(db), QString::fromUtf8(sqlite3_errmsg(db)));
    reset(); // lets go of its locks
    throw error;
}

QVariant Statement::value(int column) const {
    switch (sqlite3_column_type(statement_, column)) {
    case SQLITE_NULL:
        return {};
    case SQLITE_INTEGER:
        return qlonglong(sqlite3_column_int64(statement_, column));
    case SQLITE_FLOAT:
        return sqlite3_column_double(statement_, column);
    default: {
        const auto *text = reinterpret_cast<const char *>(sqlite3_column_text(statement_, column));
        return QString::fromUtf8(text ? text : "", sqlite3_column_bytes(statement_, column));
    }
    }
}

QString identifier(const QString &name) {
    return '"' + QString(name).replace('"', "\"\"") + '"';
}

} // namespace archive
