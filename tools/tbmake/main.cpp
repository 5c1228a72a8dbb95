// tbmake SOURCE.txt FILE.TB3: makes a solution file, and the files that go with it.
// tbmake --old FILE.TB3 FILE.TB: one as the former generation of the program wrote it, for tests.
// tbmake people.mer FILE.TB3: one with the data of a file that can be imported.
#include "runtime/exchange/newsolution.h"
#include "tools/tbmake/maker.h"
#include "tools/tbmake/reasons.h"
#include "tools/unread.h"

#include <QGuiApplication>

#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

namespace {

std::string fromSource(const char *path, const char *solution) {
    std::ifstream in(path, std::ios::binary);
    std::stringstream source;
    source << in.rdbuf();
    if (!in) return "cannot be read";
    const std::string folder = std::filesystem::path(path).parent_path();
    return maker::make(source.str(), solution, folder.empty() ? "." : folder);
}

std::string fromData(const char *path, const char *solution) {
    using namespace exchange;
    const std::string type = recognizedType(path);
    const CharacterSet characters = type == "WKS " ? WorksheetSet : recognizedCharacters(path, Utf8Set);
    const auto rows = openRows(type, {.path = path, .characters = characters});
    Filled filled;
    const Failure failure = rows ? makeSolution(**rows, solution, {}, filled) : rows.failure();
    if (failure)
        return "no solution came of it: " + maker::reason(failure) +
               (failure.about.empty() ? "" : ": " + toQString(failure.about).toStdString());
    for (const Text &column : filled.unreadColumns)
        std::cerr << "left out, of a type that cannot be read: " << toQString(column).toStdString() << '\n';
    std::cout << filled.added << " records\n";
    return {};
}

} // namespace

int main(int count, char **arguments) {
    qputenv("QT_QPA_PLATFORM", "offscreen"); // layouts measure their texts
    QGuiApplication application(count, arguments);
    if (count == 4 && std::string_view(arguments[1]) == "--old") {
        const Unread unread("tbmake");
        const std::string wrong = maker::makeFormer(arguments[2], arguments[3]);
        if (!wrong.empty()) std::cerr << arguments[2] << ": " << wrong << '\n';
        return unread.result(wrong.empty() ? 0 : 1);
    }
    if (count != 3) {
        std::cerr << "usage: tbmake SOURCE FILE.TB3\n       tbmake --old FILE.TB3 FILE.TB\n";
        return 2;
    }
    const bool isSource = std::filesystem::path(arguments[1]).extension() == ".txt";
    const std::string mistake = (isSource ? fromSource : fromData)(arguments[1], arguments[2]);
    if (mistake.empty()) return 0;
    std::cerr << arguments[1] << ": " << mistake << '\n';
    return 1;
}
