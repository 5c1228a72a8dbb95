// Run by the build: check_resources SOURCE_FOLDER...
// Lists every mistake in the resource files, and every number that the sources ask for and no file has; and
// alerts that nobody asks for.
#include "platform/resources/store.h"

#include <QGuiApplication>
#include <iostream>

using namespace resources;

int main(int argc, char **argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QGuiApplication app(argc, argv);
    Store store = Store::get();
    store.checkReferences();
    for (int i = 1; i < argc; ++i) {
        checkSources(QString::fromLocal8Bit(argv[i]), store.mistakes);
        checkAlerts(store.errors, QString::fromLocal8Bit(argv[i]), store.mistakes);
    }
    for (const std::string &mistake : store.mistakes)
        std::cerr << mistake << '\n';
    return store.mistakes.empty() ? 0 : 1;
}
