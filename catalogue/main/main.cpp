#include "catalogue/archives/archives.h"
#include "catalogue/core/ini.h"
#include "catalogue/core/util.h"
#include "catalogue/main/mainwindow.h"
#include "catalogue/windows/windows.h"
#include "platform/profile/profile.h"
#include "platform/reports/reports.h"

#include <QApplication>
#include <QDir>
#include <QLockFile>
#include <QSocketNotifier>
#include <QStandardPaths>
#include <QThread>
#include <QTimer>

#include <csignal>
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

// Dialogs go first, and what waits for them runs to its end: it may still need the archive, which the main
// window closes.
void closeWindows() {
    session().bFineImposta = true;
    QWidget *dialog = QApplication::activeModalWidget(), *preview = reports::previewWindow();
    QTimer messages; // on the way: nobody may be there to read them
    messages.callOnTimeout([dialog] {
        QWidget *message = QApplication::activeModalWidget();
        if (message && message != dialog) message->close();
    });
    messages.start(20);
    // The window beside a preview waits for it, and it stays open while it prints.
    const bool previewFirst = preview && (dialog == preview || dialog == preview->parentWidget());
    if (previewFirst)
        preview->close();
    else if (dialog && !dialog->close()) {
        session().bFineImposta = false; // the program goes on
        return;
    }
    if (dialog || previewFirst || QThread::currentThread()->loopLevel() != 1)
        return QTimer::singleShot(20, qApp, closeWindows);
    QApplication::closeAllWindows();
    session().bFineImposta = false; // unless it has ended
}

int signalPipe[2];

void askToEnd(int = 0) {
    [[maybe_unused]] const auto sent = ::write(signalPipe[1], "", 1);
}

// A logout or a kill ends the program as its close box does: edits are written and the archive is closed.
void closeOnSignals(QApplication &application) {
    if (::pipe(signalPipe) != 0) return;
    auto *arrived = new QSocketNotifier(signalPipe[0], QSocketNotifier::Read, &application);
    QObject::connect(arrived, &QSocketNotifier::activated, &application, [] {
        char byte;
        if (::read(signalPipe[0], &byte, 1) == 1) closeWindows();
    });
    for (int number : {SIGTERM, SIGINT, SIGHUP})
        std::signal(number, askToEnd);
}

// A session manager sends no signal at a logout: Qt hears of it, and would only close what is in sight.
class Application : public QApplication {
public:
    using QApplication::QApplication;

protected:
    bool event(QEvent *event) override {
        if (event->type() != QEvent::Quit) return QApplication::event(event);
        askToEnd();
        return true;
    }
};

} // namespace

int main(int argc, char *argv[]) {
    Application application(argc, argv);
    QApplication::setApplicationName("scf98");
    QApplication::setApplicationVersion("98.0.2");
    QApplication::setQuitOnLastWindowClosed(false);
    forms::prepareApplication();
    closeOnSignals(application);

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
    // quit() would only ask for it, see Application.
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
