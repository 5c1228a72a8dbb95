// tbmake SOURCE.txt FILE.TB3: makes a solution file, and the files that go with it.
#include "tools/tbmake/maker.h"

#include <QGuiApplication>

#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

int main(int count, char **arguments) {
    qputenv("QT_QPA_PLATFORM", "offscreen"); // layouts measure their texts
    QGuiApplication application(count, arguments);
    if (count != 3) {
        std::cerr << "usage: tbmake SOURCE.txt FILE.TB3\n";
        return 2;
    }
    std::ifstream in(arguments[1], std::ios::binary);
    std::stringstream source;
    source << in.rdbuf();
    if (!in) {
        std::cerr << "tbmake: cannot read " << arguments[1] << '\n';
        return 1;
    }
    const std::string folder = std::filesystem::path(arguments[1]).parent_path();
    const std::string mistake = maker::make(source.str(), arguments[2], folder.empty() ? "." : folder);
    if (mistake.empty()) return 0;
    std::cerr << arguments[1] << ": " << mistake << '\n';
    return 1;
}
