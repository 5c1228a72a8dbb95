// Run by the build: check_resources SOURCE_FOLDER...
// Lists every mistake in the resource files, and every number that the sources ask for and no file has.
#include "platform/resources/store.h"

#include <QDirIterator>
#include <QFile>
#include <QGuiApplication>
#include <QRegularExpression>
#include <functional>
#include <iostream>

using namespace resources;

// Calls with plain numbers, such as GetIndString(26, 3); others are known at run time only.
static void checkSources(const QString &folder, std::vector<std::string> &mistakes) {
    const Store &store = Store::get();
    const auto item = [](const auto &lists, int list, int number) {
        const auto at = lists.find(list);
        return at != lists.end() && at->second.count(number) > 0;
    };
    using Exists = std::function<bool(int, int)>;
    static const std::pair<const char *, Exists> calls[] = {
        {"GetIndString\\((\\d+), (\\d+)\\)", [&](int a, int b) { return item(store.lists, a, b); }},
        {"GetIndPattern\\((\\d+), (\\d+)\\)", [&](int a, int b) { return item(store.patterns, a, b); }},
        {"GetString\\((\\d+)\\)", [&](int a, int) { return store.strings.count(a) > 0; }},
        {"(?:GetDialog|Dialog(?: \\w+)?|alert|choose|ask)\\((\\d+)\\b",
         [&](int a, int) { return store.dialogs.count(a) > 0; }},
        {"GetMenu\\((\\d+)\\)", [&](int a, int) { return store.menus.count(a) > 0; }},
        {"GetPicture(?:InStrip)?\\((\\d+)\\b", [](int a, int) { return !GetPicture(a).isNull(); }},
        {"GetCursor\\((\\d+)\\)", [](int a, int) { return HasCursor(a); }},
    };
    QDirIterator files(folder, {"*.cpp", "*.h"}, QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        QFile file(files.next());
        if (file.fileName().endsWith("_test.cpp") || !file.open(QFile::ReadOnly)) continue;
        const QString source = QString::fromUtf8(file.readAll());
        for (const auto &[pattern, exists] : calls) {
            auto found = QRegularExpression(QString("\\b") + pattern).globalMatch(source);
            while (found.hasNext()) {
                const auto call = found.next();
                if (!exists(call.captured(1).toInt(), call.captured(2).toInt()))
                    mistakes.push_back(file.fileName().toStdString() + ": " + call.captured(0).toStdString() +
                                       " has no resource");
            }
        }
    }
}

int main(int argc, char **argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QGuiApplication app(argc, argv);
    Store store = Store::get();
    store.checkReferences();
    for (int i = 1; i < argc; ++i)
        checkSources(QString::fromLocal8Bit(argv[i]), store.mistakes);
    for (const std::string &mistake : store.mistakes)
        std::cerr << mistake << '\n';
    return store.mistakes.empty() ? 0 : 1;
}
