// How long a file takes to open and show its first record. It must not depend on how many records there are.
#include "runtime/records/records.h"
#include "tools/tbmake/maker.h"

#include <QTemporaryDir>
#include <benchmark/benchmark.h>

using namespace records;

static void openFile(benchmark::State &state) {
    const QTemporaryDir folder;
    const std::string path = folder.filePath("Prova.TB3").toStdString();
    const std::string source = "field Nome text\nfield Numero number\nfield Doppio number = Numero * 2\nrecords " +
                               std::to_string(state.range(0)) + "\n  Nome: Scheda {n}\n  Numero: {1..99}\n";
    if (const std::string mistake = maker::make(source, path); !mistake.empty()) return state.SkipWithError(mistake.c_str());
    for (auto _ : state) {
        Document &document = **openDocument(path);
        RecordCursor cursor(document, shownList(document));
        cursor.goTo(1);
        benchmark::DoNotOptimize(getValue(cursor, {{}, fieldKeyByName(document, "Doppio")}));
        state.PauseTiming();
        closeDocument(document);
        state.ResumeTiming();
    }
}
BENCHMARK(openFile)->Arg(100)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
