// TBPRO40R [/p] [FILE...]   shows solutions; without a file the one that lies beside the program. /p prints
// them
#include "platform/keys/keys.h"
#include "runtime/shell/desktop.h"
#include "runtime/shell/shell.h"

#include <QApplication>
#include <QLibraryInfo>
#include <QTranslator>

int main(int argc, char **argv) {
    keys::preferX();
    QApplication application(argc, argv);
    QApplication::setApplicationName("TBPRO40R");
    // What the window library says itself, as in file dialogs.
    QTranslator italian;
    if (italian.load("qtbase_it", QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QApplication::installTranslator(&italian);
    const QStringList files = application.arguments().mid(1);
    if (shell::handToRunning(files)) return 0;
    shell::Shell shell;
    shell.frame().show();
    shell::tellDesktop();
    shell.open(files);
    return shell.isToEnd() ? 0 : application.exec();
}
