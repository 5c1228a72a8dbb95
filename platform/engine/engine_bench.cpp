// The engine against plain prepared SQLite statements on a table of the same form: a million records, or
// ENGINE_BENCH_RECORDS. Prints how many times as long the engine takes; get and put should stay below 1.5.

#include "platform/engine/engine.h"
#include "platform/engine/test_folder.h"

#include <sqlite3.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <numeric>
#include <random>

using namespace engine;

namespace {

int records = 1000000;
constexpr int kFields = 10; // of each record in the sub-tree walk

struct Plain {
    sqlite3 *db = nullptr;
    sqlite3_stmt *put, *get, *seek, *walk;

    explicit Plain(const std::string &path) {
        sqlite3_open_v2(path.c_str(), &db, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX,
                        nullptr);
        run("PRAGMA locking_mode = EXCLUSIVE; PRAGMA cache_size = -65536; PRAGMA cache_spill = OFF;"
            "CREATE TABLE tree(path BLOB PRIMARY KEY, kind INTEGER, datum BLOB) WITHOUT ROWID; BEGIN");
        put = prepare("REPLACE INTO tree VALUES (?1, 0, ?2)");
        get = prepare("SELECT kind, datum FROM tree WHERE path = ?1");
        seek = prepare("SELECT path, kind, datum FROM tree WHERE path > ?1 LIMIT 1");
        walk = prepare("SELECT path, kind, datum FROM tree WHERE path > ?1");
    }
    void run(const char *sql) { sqlite3_exec(db, sql, nullptr, nullptr, nullptr); }
    sqlite3_stmt *prepare(const char *sql) {
        sqlite3_stmt *made = nullptr;
        sqlite3_prepare_v3(db, sql, -1, SQLITE_PREPARE_PERSISTENT, &made, nullptr);
        return made;
    }
    static void bind(sqlite3_stmt *statement, int index, const Bytes &bytes) {
        sqlite3_bind_blob(statement, index, bytes.data(), int(bytes.size()), SQLITE_STATIC);
    }
    static void take(sqlite3_stmt *statement, int index, Bytes &bytes) {
        const void *data = sqlite3_column_blob(statement, index);
        bytes.assign(static_cast<const char *>(data), size_t(sqlite3_column_bytes(statement, index)));
    }
};

template <class Work> double seconds(Work work) {
    auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Each side runs several times, in turns: other programs disturb both, and the best run of each counts.
template <class Ours, class Theirs> void compare(const char *what, double limit, Ours ours, Theirs theirs) {
    double best = 1e9, plain = 1e9;
    for (int turn = 0; turn < 3; ++turn) {
        plain = std::min(plain, seconds(theirs));
        best = std::min(best, seconds(ours));
    }
    std::printf("%-34s %8.0f ns %8.0f ns   %.2f", what, best / records * 1e9, plain / records * 1e9,
                best / plain);
    std::printf(limit > 0 && best / plain > limit ? "   above %.1f\n" : "\n", limit);
}

Bytes numberOf(int value) {
    return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
}

} // namespace

int main() {
    if (const char *wish = std::getenv("ENGINE_BENCH_RECORDS")) records = std::atoi(wish);
    TestFolder folder;
    Cursor root;
    if (create(folder / "engine", "", root)) return 1;
    Plain plain(folder / "plain");

    // Records in random order under [5], each found by a serial key of four bytes.
    std::vector<int> order(size_t(records), 0);
    std::iota(order.begin(), order.end(), 0x60000000);
    std::shuffle(order.begin(), order.end(), std::mt19937(1));
    std::vector<Bytes> keys, paths; // the same paths in both tables
    for (int number : order) {
        keys.push_back(codes({5}) + element(numberOf(number)));
        Bytes path("\5\0\0", 3);
        for (char c : numberOf(number))
            path.append(c ? Bytes(1, c) : Bytes("\0\xFF", 2));
        paths.push_back(path.append(2, '\0'));
    }
    const Bytes datum(40, 'x');
    Bytes found, key;
    Datum read;

    std::printf("%-34s %11s %11s   ratio\n", "for each record", "engine", "plain");
    compare(
        "put, random", 1.5,
        [&] {
            root.remove(codes({5}));
            for (const Bytes &one : keys)
                root.put(one, datum);
            flush(root);
        },
        [&] {
            plain.run("DELETE FROM tree");
            for (const Bytes &path : paths) {
                Plain::bind(plain.put, 1, path);
                Plain::bind(plain.put, 2, datum);
                sqlite3_step(plain.put);
                sqlite3_reset(plain.put);
            }
            plain.run("COMMIT; BEGIN");
        });
    compare(
        "get, random", 1.5,
        [&] {
            for (const Bytes &one : keys)
                root.get(one, read);
        },
        [&] {
            for (const Bytes &path : paths) {
                Plain::bind(plain.get, 1, path);
                if (sqlite3_step(plain.get) == SQLITE_ROW) Plain::take(plain.get, 1, found);
                sqlite3_reset(plain.get);
            }
        });
    compare(
        "next, against a fresh seek each", 1,
        [&] {
            Cursor list;
            root.find(codes({5}), list);
            while (list.next(key, &read)) {
            }
        },
        [&] {
            Bytes path;
            for (int i = 0; i < records; ++i) {
                Plain::bind(plain.seek, 1, path);
                if (sqlite3_step(plain.seek) == SQLITE_ROW) {
                    Plain::take(plain.seek, 2, found);
                    Plain::take(plain.seek, 0, key);
                }
                sqlite3_reset(plain.seek);
                path = key;
            }
        });

    // The same number of records, now ten fields below each of a tenth as many.
    root.remove(codes({5}));
    plain.run("DELETE FROM tree");
    for (int i = 0; i < records / kFields; ++i) {
        for (int field = 1; field <= kFields; ++field)
            root.put(codes({5}) + element(numberOf(0x60000000 + i)) + codes({field}), datum);
    }
    flush(root);
    for (int i = 0; i < records; ++i) {
        Plain::bind(plain.put, 1, paths[size_t(i)]);
        Plain::bind(plain.put, 2, datum);
        sqlite3_step(plain.put);
        sqlite3_reset(plain.put);
    }
    plain.run("COMMIT; BEGIN");
    compare(
        "sub-tree walk, against seeks", 0,
        [&] {
            Cursor list, fields;
            root.find(codes({5}), list);
            while (list.next(key)) {
                list.enter(fields);
                while (fields.next(key, &read)) {
                }
            }
        },
        [&] {
            Bytes path;
            for (int i = 0; i < records; ++i) {
                Plain::bind(plain.seek, 1, path);
                if (sqlite3_step(plain.seek) == SQLITE_ROW) {
                    Plain::take(plain.seek, 2, found);
                    Plain::take(plain.seek, 0, key);
                }
                sqlite3_reset(plain.seek);
                path = key;
            }
        });
}
