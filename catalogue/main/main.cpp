#include "catalogue/archives/archives.h"
#include "catalogue/core/ini.h"
#include "catalogue/core/util.h"
#include "catalogue/main/mainwindow.h"
#include "catalogue/windows/windows.h"
#include "platform/profile/profile.h"

#include <QApplication>
#include <QDir>
#include <QLockFile>
#include <QStandardPaths>

using namespace catalogue;

namespace {

// The words of the command line as one path: quotes count as blanks.
QString archiveArgument() {
    QString text = QApplication::arguments().mid(1).join(' ');
    // One argument that is an existing file is taken as it stands.
    if (QApplication::arguments().size() == 2 && QFileInfo::exists(text)) return text;
    return text.replace('"', ' ').trimmed();
}

} // namespace

int main(int argc, char *argv[]) {
    QApplication application(argc, argv);
    QApplication::setApplicationName("scf98");
    QApplication::setApplicationVersion("98.0.2");
    QApplication::setQuitOnLastWindowClosed(false);
    forms::prepareApplication();

    const QString folder = programFolder();
    QLockFile only(QStandardPaths::writableLocation(QStandardPaths::TempLocation) + "/scf98-" +
                   qEnvironmentVariable("USER", "user") + ".lock");
    only.setStaleLockTime(0);
    if (!only.tryLock()) {
        forms::questions().message("Zelvani Scaffaro 98", "Attenzione: programma gia' in esecuzione!",
                                   forms::Icon::None, false);
        return 0;
    }

    const QString path = QDir::fromNativeSeparators(archiveArgument());
    const QString given =
        path.isEmpty() || !QFileInfo::exists(path) ? path : QFileInfo(path).absoluteFilePath();
    QDir::setCurrent(folder);

    AttivaGuida();
    MostraSplash();
    frmMain window;
    QObject::connect(&window, &frmMain::ended, &application, &QApplication::quit);
    bool opened = false;
    Esegui("modMain!main", [&] {
        const auto mode = given.isEmpty() ? Apertura::DaImpostazioni : Apertura::Percorso;
        opened = window.bApriDB(int(mode), given, true);
        if (opened) window.Avvia();
    });
    ChiudiSplash();
    int tip = 0;
    if (opened && bLeggiInt(scfIni("Application"), "SuggAvvio", &tip) && tip == 1)
        MostraSuggerimenti("MAIN", &window);
    return opened ? QApplication::exec() : 0;
}
