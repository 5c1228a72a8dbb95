#include "catalogue/archives/archives.h"
#include "catalogue/core/ini.h"
#include "catalogue/core/util.h"
#include "catalogue/main/mainwindow.h"
#include "catalogue/windows/windows.h"
#include "platform/desktop/desktop.h"
#include "platform/keys/keys.h"
#include "platform/profile/profile.h"

#include <QApplication>
#include <QDir>
#include <QLockFile>
#include <QSocketNotifier>
#include <QStandardPaths>

#include <csignal>
#include <cstdlib>
#include <unistd.h>

using namespace catalogue;

namespace {

// The words of the command line as one path: quotes count as blanks.
QString archiveArgument() {
    QString text = QApplication::arguments().mid(1).join(' ');
    // One argument that is an existing file is taken as it stands.
    if (QApplication::arguments().size() == 2 && QFileInfo::exists(text)) return text;
    return text.replace('"', ' ').trimmed();
}

// A logout or a kill: what was typed is written. The archive is whole at any moment.
void endNow() {
    if (auto *window = dynamic_cast<frmMain *>(mainWindow())) window->ScriviTutto();
    std::_Exit(0);
}

int signalPipe[2];

void endOnSignals(QApplication &application) {
    if (::pipe(signalPipe) != 0) return;
    auto *arrived = new QSocketNotifier(signalPipe[0], QSocketNotifier::Read, &application);
    QObject::connect(arrived, &QSocketNotifier::activated, endNow);
    for (int number : {SIGTERM, SIGINT, SIGHUP})
        std::signal(number, [](int) { [[maybe_unused]] const auto sent = ::write(signalPipe[1], "", 1); });
}

// A session manager sends no signal at a logout: Qt hears of it.
class Application : public QApplication {
public:
    using QApplication::QApplication;

protected:
    bool event(QEvent *event) override {
        if (event->type() == QEvent::Quit) endNow();
        return QApplication::event(event);
    }
};

} // namespace

int main(int argc, char *argv[]) {
    keys::preferX();
    Application application(argc, argv);
    QApplication::setApplicationName("scf98");
    QApplication::setApplicationVersion("98.0.2");
    QApplication::setQuitOnLastWindowClosed(false);
    QApplication::setQuitLockEnabled(false); // else the last job of a desktop's file dialog ends the program
    forms::prepareApplication();
    endOnSignals(application);

    const QString folder = programFolder();
    // In the user's own runtime folder, which no other user can enter.
    QLockFile only(QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation) + "/scf98.lock");
    only.setStaleLockTime(0);
    if (!only.tryLock() && only.error() == QLockFile::LockFailedError) {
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
    desktop::writeEntry(
        {"scf98", "Zelvani Scaffaro 98", window.windowIcon(), "%f", {"Categories=Office;Database;"}});
    QObject::connect(&window, &frmMain::ended, &application, [] { QApplication::exit(); });
    bool started = false;
    Esegui("modMain!main", [&] {
        const auto mode = given.isEmpty() ? Apertura::DaImpostazioni : Apertura::Percorso;
        if (!window.bApriDB(mode, given, true)) return;
        window.Avvia();
        started = true;
    });
    ChiudiSplash();
    int tip = 0;
    if (started && bLeggiInt(scfIni("Application"), "SuggAvvio", &tip) && tip == 1)
        MostraSuggerimenti("MAIN", &window);
    return started ? QApplication::exec() : 0;
}
