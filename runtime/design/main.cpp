// tbdesign [FILE...]   opens solutions to change their design; a file that does not exist is made
#include "runtime/design/design.h"

#include <QApplication>
#include <QFileInfo>
#include <QLibraryInfo>
#include <QTranslator>

int main(int argc, char **argv) {
    QApplication application(argc, argv);
    QApplication::setApplicationName("tbdesign");
    QTranslator italian; // what the window library says itself, as in file dialogs
    if (italian.load("qtbase_it", QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QApplication::installTranslator(&italian);
    const QStringList files = application.arguments().mid(1);
    if (shell::handToRunning(files)) return 0;
    resources::showDesignItems();
    shell::Shell shell(false);
    design::install(shell.frame());
    shell.frame().show();
    QStringList there;
    for (const QString &file : files) {
        if (QFileInfo::exists(file)) {
            there.append(file);
        } else if (const documents::Failure failure = design::makeSolution(QFile::encodeName(file).toStdString())) {
            documents::questions().report(failure);
        }
    }
    if (!there.isEmpty()) shell.open(there);
    return application.exec();
}
