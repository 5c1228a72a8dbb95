// 100,000 records of ten fields into each format, beside the time that making them takes. Tells the memory
// that the program took meanwhile.
#include "runtime/documents/questions.h"
#include "runtime/exchange/export.h"
#include "runtime/exchange/filetypes.h"
#include "tools/tbmake/maker.h"

#include <QApplication>
#include <QTemporaryDir>
#include <benchmark/benchmark.h>
#include <fstream>

using namespace exchange;

namespace {

constexpr char Source[] = R"(
    field A text
    field B text
    field C text
    field D number
    field E number
    field F number
    field G date
    field H time
    field I text
    field L number
    records 100000
      A: Nome
      B: Una via lunga
      C: Torino
      D: number 1 to 1000
      E: number 1 to 100000
      F: 12,5
      G: 01/03/1998
      H: 09:05:00
      I: nota
      L: number 1 to 9
)";

struct Big {
    Big() { document = *openDocument(make("Prova.TB3")); }
    ~Big() { closeDocument(*document); }
    std::string make(const char *name) const {
        const std::string path = folder.filePath(name).toStdString();
        if (const std::string mistake = maker::make(Source, path); !mistake.empty())
            throw std::runtime_error(mistake);
        return path;
    }
    QTemporaryDir folder;
    Answers answers;
    Document *document;
};
Big &big() {
    static Big file;
    return file;
}

// The most that the program took since it was asked last.
double memory() {
    std::string word;
    std::ifstream status("/proc/self/status");
    while (status >> word && word != "VmHWM:") {
    }
    double most = 0;
    status >> most;
    std::ofstream("/proc/self/clear_refs") << 5;
    return most / 1024;
}

void make(benchmark::State &state) {
    for (auto _ : state)
        big().make("Altra.TB3");
}

void write(benchmark::State &state, Text type) {
    Big &file = big();
    ExportRequest request{.path = file.folder.filePath("uscita").toStdString(), .settings = {.type = type}};
    for (const Bytes &key : fieldsInOrder(*file.document))
        request.order.fields.push_back({{{}, key}});
    std::vector<Failure> remarks;
    memory();
    for (auto _ : state)
        if (const Failure failure = exportRecords(*file.document, request, remarks))
            state.SkipWithError(std::to_string(failure.code).c_str());
    state.counters["MB"] = memory();
}

} // namespace

int main(int count, char **words) {
    const QApplication application(count, words); // layouts have fonts
    benchmark::Initialize(&count, words);
    const auto add = [](const std::string &name, auto run) {
        benchmark::RegisterBenchmark(name.c_str(), run)->Unit(benchmark::kMillisecond);
    };
    for (const FileType &type : fileTypes())
        if (type.write)
            add(std::string(type.code),
                [code = Text(type.code)](benchmark::State &state) { write(state, code); });
    add("make", make);
    benchmark::RunSpecifiedBenchmarks();
}
