// tbdesign [FILE...]   opens solutions to change their design; a file that does not exist is made
#include "platform/desktop/desktop.h"
#include "platform/keys/keys.h"
#include "runtime/design/design.h"

#include <QApplication>
#include <QFileInfo>
#include <QLibraryInfo>
#include <QTranslator>

int main(int argc, char **argv) {
    keys::preferX();
    QApplication application(argc, argv);
    QApplication::setApplicationName("tbdesign");
    QTranslator italian; // what the window library says itself, as in file dialogs
    if (italian.load("qtbase_it", QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QApplication::installTranslator(&italian);
    QStringList files;
    const bool any = application.arguments().size() > 1;
    for (const QString &file : application.arguments().mid(1)) {
        const documents::Failure failure = QFileInfo::exists(file)
                                               ? documents::Failure()
                                               : design::makeFile(QFile::encodeName(file).toStdString());
        if (!failure) {
            files.append(file);
            continue;
        }
        dialogs::People people;
        const documents::QuestionsScope scope(people);
        people.report(failure);
    }
    if ((any && files.isEmpty()) || shell::handToRunning(files)) return 0;
    resources::showDesignItems();
    shell::Shell shell(false);
    design::install(shell.frame());
    desktop::writeEntry(
        {"tbdesign", "tbdesign", shell.frame().windowIcon(), "%F", {"Categories=Office;Database;"}});
    shell.frame().show();
    if (!files.isEmpty()) shell.open(files);
    return shell.isToEnd() ? 0 : application.exec();
}
