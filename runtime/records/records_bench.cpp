// Reading, calculating and writing many records, beside the plain work on the file that it takes.
#include "runtime/records/test_solution.h"

#include <benchmark/benchmark.h>

using namespace records;

namespace {

constexpr int Many = 100000;

struct Big : Solution {
    Big() {
        for (const char *name : {"A", "B", "C", "D"})
            numbers.push_back(data(name, NumberType));
        name = data("Nome");
        total = calculation("Totale", "A + B + C + D");
        formula = compiled("(A + B) * C - D / 2 + A * 3 - B + C * D - 1 + 4").code;
        for (int at = 0; at < Many;) {
            Action action;
            for (const int end = at + 1000; at < end; ++at) {
                RecordCursor cursor(*document, AllRecords);
                must(addRecord(cursor));
                for (const CatalogKey &field : numbers)
                    must(setValue(cursor, field, value(std::to_string(at % 97))));
                must(setValue(cursor, name, value("Nome " + std::to_string(at))));
                must(endEdit(cursor));
            }
            must(action.commit());
        }
    }
    std::vector<CatalogKey> numbers;
    CatalogKey name, total;
    Bytes formula;
};

Big &big() {
    static Big file;
    return file;
}

void readRecords(benchmark::State &state) {
    Big &file = big();
    for (auto _ : state) {
        FileSlot slot = file->read();
        Bytes text;
        for (const Bytes &record : recordsOf(*file, AllRecords)) {
            FileSlot values;
            DBFindPtr(slot, at::Records + record, values);
            for (Bytes key; DBNext(values, key, text);)
                benchmark::DoNotOptimize(text);
        }
    }
    state.SetItemsProcessed(state.iterations() * Many);
}

void calculate(benchmark::State &state) {
    Big &file = big();
    for (auto _ : state) {
        RecordCursor cursor(*file, AllRecords);
        for (bool more = cursor.goTo(1); more; more = cursor.step(1)) {
            benchmark::DoNotOptimize(workOut(cursor, file.formula, NumberType));
        }
    }
    state.SetItemsProcessed(state.iterations() * Many);
}

// What a change of one number writes: the number, the total and the count of changes.
void writePlain(benchmark::State &state) {
    Big &file = big();
    const std::vector<Bytes> all = recordsOf(*file, AllRecords);
    size_t at = 0;
    for (auto _ : state) {
        Action action;
        for (int count = 0; count < 200; ++count) {
            FileSlot slot = file->write();
            const Bytes place = at::Records + all[at++ % all.size()];
            DBPut(slot, place + file.numbers[0].field, std::to_string(at));
            DBPut(slot, place + file.total.field, std::to_string(at * 2));
            DBPut(slot, place + Key({252}), Bytes(5, '\0'));
        }
        must(action.commit());
    }
    state.SetItemsProcessed(state.iterations() * 200);
}

void writeRecords(benchmark::State &state) {
    Big &file = big();
    const std::vector<Bytes> all = recordsOf(*file, AllRecords);
    RecordCursor cursor(*file, AllRecords);
    size_t at = 0;
    for (auto _ : state) {
        Action action;
        for (int count = 0; count < 200; ++count) {
            cursor.place(all[at++ % all.size()]);
            must(setValue(cursor, file.numbers[0], file.value(std::to_string(at))));
        }
        must(action.commit());
    }
    state.SetItemsProcessed(state.iterations() * 200);
}

void moveAbout(benchmark::State &state) {
    RecordCursor cursor(*big(), AllRecords);
    int at = 0;
    for (auto _ : state) {
        cursor.goTo(1 + (at += 7919) % Many);
        RecordCursor other(*big(), AllRecords);
        other.place(cursor.record());
        benchmark::DoNotOptimize(other.number());
        cursor.step(1);
    }
}

void readRelated(benchmark::State &state) {
    Solution file;
    const CatalogKey name = file.data("Nome"), city = file.data("Città");
    const Bytes same = file.relate("Omonimi", name, name);
    const RecordCursor cursor = file.record({{name, "Anna"}, {city, "Roma"}});
    for (auto _ : state)
        benchmark::DoNotOptimize(getValue(cursor, {same, city.field}));
}

BENCHMARK(readRecords)->Unit(benchmark::kMillisecond);
BENCHMARK(calculate)->Unit(benchmark::kMillisecond);
BENCHMARK(writePlain);
BENCHMARK(writeRecords);
BENCHMARK(moveAbout);
BENCHMARK(readRelated);

} // namespace

BENCHMARK_MAIN();
