// How long recovering takes, beside a copy by records in the same run: at most three times that.
//
//     recovery_bench [RECORDS]      100000
#include "runtime/upkeep/copies.h"
#include "runtime/upkeep/recovery.h"
#include "tools/tbmake/maker.h"

#include <QGuiApplication>
#include <QTemporaryDir>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

using namespace upkeep;

namespace {

template <class Work> double secondsFor(Work work) {
    const auto begin = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

[[noreturn]] void fail(const char *what) {
    std::fprintf(stderr, "%s fails\n", what);
    std::exit(1);
}

} // namespace

int main(int argc, char **argv) {
    QGuiApplication program(argc, argv);
    const std::string records = argc > 1 ? argv[1] : "100000";
    const QTemporaryDir folder;
    const std::string path = folder.filePath("Prova.TB3").toStdString(),
                      copy = folder.filePath("Copia.TB3").toStdString();
    const std::string mistake =
        maker::make("field Nome text\nfield Importo number\nfield Data date\nfield Note text\n"
                    "field Doppio number = Importo * 2\nlayout Scheda\n  body 100\n"
                    "    field Nome 1 1 90 20\nrecords " +
                        records +
                        "\n  Nome: Persona {n} con un nome\n  Importo: {n}\n"
                        "  Data: 1/2/1998\n  Note: Una nota che dice qualcosa di {n}\n",
                    path);
    if (!mistake.empty()) fail(mistake.c_str());
    const double copying = secondsFor([&] {
        Document *document = openUnasked(path).valueOr(nullptr);
        if (!document || saveCopy(*document, copy, CopyKind::Compacted)) fail("copying");
        closeDocument(*document);
    });
    const double recovering = secondsFor([&] {
        if (!recoverFile(path)) fail("recovering");
    });
    std::printf("%s records, %.0f MB: copied in %.2f s, recovered in %.2f s, %.2f times\n", records.c_str(),
                double(std::filesystem::file_size(path)) / 1e6, copying, recovering, recovering / copying);
}
