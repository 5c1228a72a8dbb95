// Checking as you type must cost the same in a long text as in a short one.
#include "spelling/spelling.h"

#include <QByteArray>
#include <QCoreApplication>
#include <benchmark/benchmark.h>

static void typeAWord(benchmark::State &state) {
    int argc = 1;
    char name[] = "spelling_bench", *argv[] = {name, nullptr};
    static QCoreApplication application(argc, argv);
    uint8_t mainOpen = 1, userOpen = 0;
    SP_LoadSpell("Italiano.mpr", nullptr, 0, 0, &mainOpen, &userOpen, nullptr);
    QByteArray text = QByteArray("parola ").repeated(state.range(0) / 7);
    auto length = int32_t(text.size());
    for (auto _ : state) {
        int32_t position = length - 7, start = 0, count = 0;
        benchmark::DoNotOptimize(SP_SpellLastWord(text, length, &position, &start, &count, 0));
    }
    SP_UnloadSpell(&mainOpen, &userOpen);
}
BENCHMARK(typeAWord)->Arg(70)->Arg(64000)->Arg(10000000);

BENCHMARK_MAIN();
