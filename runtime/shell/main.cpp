// TBPRO40R [/p] [FILE...]   shows solutions; without a file the one that lies beside the program. /p prints them
#include "runtime/shell/shell.h"

#include <QApplication>

int main(int argc, char **argv) {
    QApplication application(argc, argv);
    QApplication::setApplicationName("TBPRO40R");
    const QStringList files = application.arguments().mid(1);
    if (shell::handToRunning(files)) return 0;
    shell::Shell shell;
    shell.frame().show();
    shell.open(files);
    return application.exec();
}
