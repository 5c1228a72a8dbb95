// Writing many records at once: one statement takes them all from memory, which spares each the most of what
// it would cost by itself.
#include "platform/engine/file.h"

#include <new>

namespace engine {

namespace {

constexpr const char *kName = "written";

// SQLite's view of the records, as a table of their paths and data.
struct Table : sqlite3_vtab {
    const std::vector<KeyedDatum> *const *records = nullptr;
};

struct Place : sqlite3_vtab_cursor {
    size_t at = 0;
    const std::vector<KeyedDatum> &records() const { return **static_cast<const Table *>(pVtab)->records; }
};

Place &of(sqlite3_vtab_cursor *cursor) {
    return *static_cast<Place *>(cursor);
}

int connect(sqlite3 *db, void *records, int, const char *const *, sqlite3_vtab **made, char **) {
    auto *table = new (std::nothrow) Table();
    if (!table) return SQLITE_NOMEM;
    table->records = static_cast<const std::vector<KeyedDatum> *const *>(records);
    *made = table;
    return sqlite3_declare_vtab(db, "CREATE TABLE written(path, datum)");
}

int disconnect(sqlite3_vtab *table) {
    delete static_cast<Table *>(table);
    return SQLITE_OK;
}

int open(sqlite3_vtab *, sqlite3_vtab_cursor **made) {
    return (*made = new (std::nothrow) Place()) ? SQLITE_OK : SQLITE_NOMEM;
}

int close(sqlite3_vtab_cursor *cursor) {
    delete &of(cursor);
    return SQLITE_OK;
}

int column(sqlite3_vtab_cursor *cursor, sqlite3_context *context, int index) {
    const KeyedDatum &record = of(cursor).records()[of(cursor).at];
    const Bytes &bytes = index == 0 ? record.key : record.datum;
    if (!bytes.empty()) sqlite3_result_blob64(context, bytes.data(), bytes.size(), SQLITE_STATIC);
    return SQLITE_OK;
}

const sqlite3_module &module() {
    static const sqlite3_module made = [] {
        sqlite3_module methods = {};
        methods.xConnect = connect;
        methods.xDisconnect = disconnect;
        methods.xBestIndex = [](sqlite3_vtab *, sqlite3_index_info *) { return SQLITE_OK; };
        methods.xOpen = open;
        methods.xClose = close;
        methods.xFilter = [](sqlite3_vtab_cursor *cursor, int, const char *, int, sqlite3_value **) {
            of(cursor).at = 0;
            return SQLITE_OK;
        };
        methods.xNext = [](sqlite3_vtab_cursor *cursor) {
            ++of(cursor).at;
            return SQLITE_OK;
        };
        methods.xEof = [](sqlite3_vtab_cursor *cursor) {
            return int(of(cursor).at >= of(cursor).records().size());
        };
        methods.xColumn = column;
        methods.xRowid = [](sqlite3_vtab_cursor *cursor, sqlite3_int64 *row) {
            *row = sqlite3_int64(of(cursor).at);
            return SQLITE_OK;
        };
        return methods;
    }();
    return made;
}

} // namespace

bool File::offerRecords() {
    return sqlite3_create_module(db_, kName, &module(), &written_) == SQLITE_OK;
}

bool File::putMany(const std::vector<KeyedDatum> &records) {
    if (!writable()) return false;
    size_t bytes = 0;
    for (const KeyedDatum &record : records)
        bytes += record.key.size() + record.datum.size() + 1;
    written_ = &records;
    sqlite3_stmt *put = statement(kPutMany);
    const bool good = sqlite3_step(put) == SQLITE_DONE;
    sqlite3_reset(put);
    written_ = nullptr;
    if (!good) return failed();
    if (keepsChanges_)
        for (const KeyedDatum &record : records)
            note(What::kStored, {record.key, record.datum, kPlain});
    return changed(bytes);
}

} // namespace engine
