// Finding and sorting among 100,000 records, beside SQLite with ordinary columns and indexes over the same
// values.
#include "runtime/records/finding.h"
#include "runtime/records/matches.h"
#include "runtime/records/sorting.h"
#include "runtime/records/test_solution.h"

#include <benchmark/benchmark.h>

#include <random>
#include <sqlite3.h>

using namespace records;

namespace {

constexpr int Many = 100000;

struct Big : Solution {
    Answers answers;
    CatalogKey name = data("Nome"), amount = data("Importo", NumberType);
    sqlite3 *plain = nullptr;

    Big() {
        std::mt19937 random(1);
        const char *const names[] = {"Rossi",  "Bianchi", "Esposito", "Ferrari", "Ricci",
                                     "Marino", "Greco",   "Bruno",    "Gallo",   "Conti"};
        sqlite3_open(folder.filePath("plain.db").toUtf8(), &plain);
        run("CREATE TABLE p(id INTEGER PRIMARY KEY, name TEXT COLLATE NOCASE, amount REAL); BEGIN");
        for (int at = 0; at < Many;) {
            Action action;
            for (const int end = at + 1000; at < end; ++at) {
                const std::string who =
                    std::string(names[random() % 10]) + ' ' + std::to_string(random() % 10000);
                const int number = int(random() % 10000);
                RecordCursor cursor(*document, AllRecords);
                must(addRecord(cursor));
                must(setValue(cursor, name, value(who)));
                must(setValue(cursor, amount, value(std::to_string(number))));
                must(endEdit(cursor));
                run("INSERT INTO p(name, amount) VALUES ('" + who + "', " + std::to_string(number) + ")");
            }
            must(action.commit());
        }
        run("COMMIT; CREATE INDEX byname ON p(name); CREATE INDEX byamount ON p(amount)");
    }
    ~Big() { sqlite3_close(plain); }
    void run(const std::string &sql) { sqlite3_exec(plain, sql.c_str(), nullptr, nullptr, nullptr); }
};

Big &big() {
    static Big file;
    return file;
}

void find(benchmark::State &state, CatalogKey Big::*field, const char *criterion) {
    Big &file = big();
    must(makeIndex(*file, (file.*field).field));
    size_t found = 0;
    for (auto _ : state)
        found = must(findRecords(*file, {{{{file.*field, criterion}}}})).size();
    state.counters["found"] = double(found);
}

void plain(benchmark::State &state, const char *sql) {
    Big &file = big();
    sqlite3_stmt *statement = nullptr;
    sqlite3_prepare_v2(file.plain, sql, -1, &statement, nullptr);
    size_t found = 0;
    for (auto _ : state) {
        std::vector<int64_t> records;
        while (sqlite3_step(statement) == SQLITE_ROW)
            records.push_back(sqlite3_column_int64(statement, 0));
        sqlite3_reset(statement);
        found = records.size();
    }
    sqlite3_finalize(statement);
    state.counters["found"] = double(found);
}

void sort(benchmark::State &state, std::vector<CatalogKey Big::*> fields) {
    Big &file = big();
    SortOrder order;
    for (const auto field : fields)
        order.push_back({file.*field, SortField::Up, {}, false, {}});
    for (auto _ : state)
        must(sortRecords(*file, order));
}

void index(benchmark::State &state) {
    Big &file = big();
    for (auto _ : state) {
        {
            Action action;
            must(dropIndex(*file, file.name.field));
            action.note({Change::Items, file->id(), {}, {}});
            must(action.commit());
        }
        must(makeIndex(*file, file.name.field));
    }
}

BENCHMARK_CAPTURE(find, equal_number, &Big::amount, "5000")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(plain, equal_number, "SELECT id FROM p WHERE amount = 5000")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(find, range, &Big::amount, "1000...2000")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(plain, range, "SELECT id FROM p WHERE amount BETWEEN 1000 AND 2000 ORDER BY id")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(find, beginning, &Big::name, "ross")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(plain, beginning, "SELECT id FROM p WHERE name >= 'ross' AND name < 'rost' ORDER BY id")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(find, line, &Big::name, ">=greco")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(plain, line, "SELECT id FROM p WHERE name >= 'greco' ORDER BY id")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(sort, name, {&Big::name})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(plain, sort_name, "SELECT id FROM p ORDER BY name, id")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(plain, sort_name_without_index, "SELECT id FROM p NOT INDEXED ORDER BY name, id")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(sort, amount_name, {&Big::amount, &Big::name})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(plain, sort_amount_name, "SELECT id FROM p NOT INDEXED ORDER BY amount, name, id")
    ->Unit(benchmark::kMillisecond);
BENCHMARK(index)->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
