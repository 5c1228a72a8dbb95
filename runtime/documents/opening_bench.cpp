// How long a file takes to open, by its number of records.
#include "runtime/documents/test_document.h"

#include <benchmark/benchmark.h>

namespace documents {
namespace {

void open(benchmark::State &state) {
    TestDocument file;
    {
        Action action;
        FileSlot slot = file->write(), records;
        DBFindOrPutPtr(slot, Key({RecordData}), records);
        for (int64_t n = 0; n < state.range(0); ++n) {
            Bytes key;
            DBNewSerialKey(records, key);
            DBPut(records, key + Key({1}), "Rossi");
            action.note({Change::Added, file->id(), key, {}});
        }
        if (action.commit()) return state.SkipWithError("not written");
    }
    const std::string path = file->path();
    closeDocument(*file);
    for (auto _ : state) {
        Document *document = openDocument(path).valueOr(nullptr);
        if (!document || document->recordCount() != state.range(0)) return state.SkipWithError("not opened");
        state.PauseTiming();
        closeDocument(*document);
        state.ResumeTiming();
    }
}
BENCHMARK(open)->Arg(100)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace documents

BENCHMARK_MAIN();
