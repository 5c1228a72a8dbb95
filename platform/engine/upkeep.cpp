#include "platform/engine/file.h"
#include "platform/engine/head.h"
#include "platform/engine/vfs.h"

#include <algorithm>
#include <fstream>
#include <optional>

namespace engine {

namespace {

// Runs a long SQLite work under a progress routine.
template <class Work> Error withProgress(sqlite3 *db, const Progress &progress, Work work) {
    auto ask = [](void *routine) { return int(!(*static_cast<const Progress *>(routine))(0, 0)); };
    if (progress) sqlite3_progress_handler(db, 1 << 14, ask, const_cast<Progress *>(&progress));
    Error error = work();
    sqlite3_progress_handler(db, 0, nullptr, nullptr);
    return error;
}

} // namespace

Error flush(const Cursor &cursor) {
    if (!cursor.isOpen()) return kOk;
    if (cursor.file()->waiting() > 0)
        cursor.file()->flushOthers(); // first: lastError() is the file's own then
    return cursor.file()->flush();
}

Error flushAll() {
    Error result = kOk;
    for (File *file : File::openFiles())
        if (Error error = file->flush()) result = error;
    return result;
}

Error idleFlush() {
    return std::ranges::any_of(File::openFiles(), &File::waitedLong) ? flushAll() : kOk;
}

int64_t cacheSize() {
    int64_t size = 0;
    for (File *file : File::openFiles()) {
        int used = 0, most = 0;
        sqlite3_db_status(file->db(), SQLITE_DBSTATUS_CACHE_USED, &used, &most, 0);
        size += used;
    }
    return size;
}

Error compress(const Cursor &cursor) {
    if (!cursor.isOpen() || cursor.readOnly()) return fail(kWriteProtected, cursor.path());
    return cursor.file()->compress();
}

Error compressTo(const Cursor &cursor, const std::string &path, const Progress &progress) {
    return cursor.isOpen() ? cursor.file()->compressTo(path, progress)
                           : fail(kMissing, "a cursor without a file");
}

bool isWorthCompressing(const Cursor &cursor) {
    return cursor.isOpen() && cursor.file()->isWorthCompressing();
}

Error verify(const Cursor &cursor, const Progress &progress) {
    return cursor.isOpen() ? cursor.file()->verify(progress) : fail(kMissing, "a cursor without a file");
}

int64_t File::number(const char *pragma) {
    sqlite3_stmt *statement = nullptr;
    sqlite3_prepare_v2(db_, pragma, -1, &statement, nullptr);
    int64_t value = sqlite3_step(statement) == SQLITE_ROW ? sqlite3_column_int64(statement, 0) : 0;
    sqlite3_finalize(statement);
    return value;
}

// Rewriting the file is worth its time only when a fair part of it is free.
bool File::isWorthCompressing() {
    return number("PRAGMA freelist_count") * 20 >= number("PRAGMA page_count");
}

// More takes so long that people end the program meanwhile.
constexpr int64_t kMostRewritten = (512 << 20) / kPageSize;

Error File::compress() {
    fail(kOk);
    if (Error error = flush()) return error;
    const int64_t used = number("PRAGMA page_count") - number("PRAGMA freelist_count");
    if (depth_ > 0 || used > kMostRewritten || !isWorthCompressing()) return kOk;
    return rewrite("VACUUM", {});
}

Error File::compressTo(const std::string &path, const Progress &progress) {
    fail(kOk);
    if (Error error = flush()) return error;
    if (depth_ > 0) return fail(kInputOutput, path_ + ": a transaction is going on");
    Head head; // the database finds its place behind it
    if (Error error = head.read(fd_)) return error;
    std::ofstream target(path, std::ios::binary | std::ios::trunc);
    target.write(head.bytes.data(), std::streamsize(head.bytes.size()));
    target.close();
    if (!target) return fail(kDiskFull, path);
    char *sql = sqlite3_mprintf("VACUUM INTO %Q", path.c_str());
    const Error error = rewrite(sql, progress);
    sqlite3_free(sql);
    return error;
}

// Tells how many of the pages in use have been read: each is read once, as none stays in memory before.
Error File::rewrite(const char *sql, const Progress &progress) {
    if (isOverwritten()) return fail(kInputOutput, path_ + ": another program has written into it");
    resetScans();
    const int64_t pages = number("PRAGMA page_count") - number("PRAGMA freelist_count");
    run("COMMIT; PRAGMA cache_spill = ON; PRAGMA shrink_memory");
    const auto pagesRead = [this] {
        int read = 0, most = 0;
        sqlite3_db_status(db_, SQLITE_DBSTATUS_CACHE_MISS, &read, &most, 0);
        return int64_t(read);
    };
    const int64_t before = pagesRead();
    const Progress tell = [&](int64_t, int64_t) {
        return progress(std::min(pagesRead() - before, pages), pages);
    };
    Error error = withProgress(db_, progress ? tell : Progress(), [&] { return run(sql); });
    std::string message = lastMessage();
    run("PRAGMA cache_spill = OFF; BEGIN");
    return error ? fail(error, message) : kOk;
}

Error File::verify(const Progress &progress) {
    auto pages = [&] {
        sqlite3_stmt *check = nullptr;
        sqlite3_prepare_v2(db_, "PRAGMA integrity_check(1)", -1, &check, nullptr);
        int result = sqlite3_step(check);
        std::string found =
            result == SQLITE_ROW ? (const char *)sqlite3_column_text(check, 0) : sqlite3_errmsg(db_);
        sqlite3_finalize(check);
        if ((result & 0xFF) == SQLITE_INTERRUPT) return fail(kCancelled);
        return found == "ok" ? kOk : fail(kDamaged, path_ + ": " + found);
    };
    // Every record but the topmost must hang from another one.
    auto records = [&] {
        Row row;
        Bytes last;
        for (bool more = seek(true, {}, row); more; more = step(true, last, row)) {
            std::string_view parent = row.path.substr(0, parentLength(row.path));
            if (!validPath(row.path) || last.compare(0, parent.size(), parent) != 0 || row.kind < kPlain ||
                row.kind > kLarge)
                return fail(kDamaged, path_ + ": a record without its place in the tree");
            last.assign(row.path);
        }
        return kOk;
    };
    fail(kOk);
    Error error = withProgress(db_, progress, pages);
    if (!error) error = withProgress(db_, progress, records);
    return error ? error : lastError();
}

// Copies

namespace {

struct Record {
    Bytes path, datum;
    Kind kind;
};

// The next records from `from` on, up to `end`: all of them, or some megabytes.
std::vector<Record> readRecords(File &file, Bytes &from, std::string_view end, bool all) {
    std::vector<Record> records;
    size_t size = 0;
    Row row;
    bool more = file.seek(true, from, row);
    while (more && (end.empty() || row.path < end) && (all || size < (4 << 20))) {
        Record &record = records.emplace_back(Record{Bytes(row.path), Bytes(row.datum), row.kind});
        if (record.kind == kLarge) file.getLarge(record.path, record.datum);
        size += record.path.size() + record.datum.size() + sizeof record;
        more = file.step(true, record.path, row);
    }
    if (!records.empty()) from = records.back().path + '\0';
    return records;
}

} // namespace

Error copy(const Cursor &source, std::string_view key, const Cursor &target, std::string_view targetKey,
           bool replace, const Progress &progress) {
    if (!source.isOpen() || !target.isOpen() || !validKey(key) || !validKey(targetKey)) return fail(kMissing);
    if (target.readOnly()) return fail(kWriteProtected, target.path());
    File &from = *source.file(), &to = *target.file();
    Bytes first = source.base_, place = target.base_;
    appendPath(first, key);
    appendPath(place, targetKey);
    first = withoutMarker(first);
    place = withoutMarker(place);
    fail(kOk);
    if (!first.empty() && !from.get(first, nullptr)) return lastError() ? lastError() : kMissing;
    bool sameFile = &from == &to;
    if (sameFile && first == place) return kOk;

    // Either all is copied or nothing, but for whole files: those are not worth the memory.
    std::optional<Transaction> transaction;
    if (!place.empty()) transaction.emplace(target);
    size_t common = std::min(first.size(), place.size());
    bool overlap = sameFile && first.compare(0, common, place, 0, common) == 0;
    Bytes at = first, end = first.empty() ? Bytes() : behind(first);
    std::vector<Record> records = readRecords(from, at, end, overlap);
    if (replace && to.remove(place) < 0) return lastError();
    if (!place.empty() && first.empty() && !to.isSubTree(place) && !to.put(place, kSubTree, {}))
        return lastError();
    if (!place.empty() && !to.putParents(place)) return lastError();
    for (int64_t done = 0; !records.empty();
         records = overlap ? decltype(records)() : readRecords(from, at, end, false)) {
        for (Record &record : records) {
            record.path.replace(0, first.size(), place);
            if (!record.path.empty() && !to.putRow({record.path, record.datum, record.kind}))
                return lastError();
            if (++done % 256 != 0 || !progress) continue;
            // All files may be flushed meanwhile. What fails beside this copy is not its failure.
            const Error error = lastError();
            if (!progress(done, 0)) return fail(kCancelled);
            if (!to.get(record.path, nullptr)) return fail(kInputOutput, to.path() + " could not be written");
            fail(error);
        }
    }
    if (lastError()) return lastError(); // the source could not be read to its end
    return !transaction || transaction->commit() ? kOk : lastError();
}

} // namespace engine
