// How long a file takes to open, and to show its first record: with a hundred records and with a million.
#include "runtime/records/records.h"
#include "tools/tbmake/maker.h"

#include <QTemporaryDir>
#include <benchmark/benchmark.h>
#include <map>

using namespace records;

static std::string fileWith(int64_t records) {
    static const QTemporaryDir folder;
    static std::map<int64_t, std::string> made;
    std::string &path = made[records];
    if (!path.empty()) return path;
    const std::string count = std::to_string(records);
    path = folder.filePath(QString::fromStdString(count + ".TB3")).toStdString();
    const std::string mistake =
        maker::make("field Nome text\nfield Numero number\nfield Doppio number = Numero * 2\nrecords " +
                        count + "\n  Nome: Scheda {n}\n  Numero: {1..99}\n",
                    path);
    if (!mistake.empty()) throw std::runtime_error(mistake);
    return path;
}

template <bool show> static void openFile(benchmark::State &state) {
    const std::string path = fileWith(state.range(0));
    for (auto _ : state) {
        Document &document = **openDocument(path);
        if (show) {
            RecordCursor cursor(document, shownList(document));
            cursor.goTo(1);
            benchmark::DoNotOptimize(getValue(cursor, {{}, fieldKeyByName(document, "Doppio")}));
        }
        state.PauseTiming();
        closeDocument(document);
        state.ResumeTiming();
    }
}
BENCHMARK(openFile<false>)->Name("open")->Arg(100)->Arg(1'000'000)->Unit(benchmark::kMillisecond);
BENCHMARK(openFile<true>)
    ->Name("open and show a record")
    ->Arg(100)
    ->Arg(1'000'000)
    ->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
