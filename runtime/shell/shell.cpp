#include "runtime/shell/shell.h"

#include "platform/desktop/desktop.h"
#include "platform/profile/profile.h"
#include "runtime/media/media.h"
#include "runtime/plugins/plugins.h"
#include "runtime/printing/printing.h"
#include "runtime/scripts/scripts.h"
#include "runtime/services/services.h"
#include "runtime/sharing/sharing.h"
#include "runtime/shell/hosts.h"
#include "runtime/shell/lostfiles.h"
#include "runtime/shell/preferences.h"
#include "runtime/spelling/spelling.h"
#include "runtime/transfer/transfer.h"
#include "runtime/upkeep/former.h"
#include "runtime/windows/unseen.h"

#include <QApplication>
#include <QDir>
#include <QFileInfo>
#include <QLocalServer>
#include <QLocalSocket>
#include <QLockFile>
#include <QScreen>
#include <QSessionManager>
#include <QSocketNotifier>
#include <QStandardPaths>
#include <QStyle>
#include <QThread>
#include <csignal>
#include <map>
#include <sys/socket.h>
#include <unistd.h>

namespace shell {
namespace {

// In the user's own runtime folder, which no other user can enter. Each screen has its own, or windows would
// come up where the person does not sit; as a number, since a socket's name has to be short.
QString socketName() {
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation);
    QByteArray screen = qgetenv("DISPLAY");
    if (screen.isEmpty()) screen = qgetenv("WAYLAND_DISPLAY");
    if (screen.endsWith(".0")) screen.chop(2); // :0 and :0.0 are one
    return folder + '/' + QCoreApplication::applicationName().toLower() + '-' +
           QString::number(qChecksum(screen));
}

// The solution beside the program, with or without its extension.
QString solution() {
    const QString path = programFolder() + '/' + toQString(GetIndString(18, 14));
    const QString named = path + '.' + toQString(GetString(2081));
    return QFileInfo::exists(path) ? path : named;
}

int signalPipe[2]; // one for all shells, as tests start them

void onSignal(int) {
    const char byte = 1;
    [[maybe_unused]] const ssize_t written = write(signalPipe[0], &byte, 1);
}

// Without its display the program is ended from within the window library: what is open is closed on the way
// out.
Shell *running = nullptr;

void closeAtExit() {
    if (running) running->quit(true);
}

Failure quitCommand(CommandCall &) {
    Frame::current()->close();
    return {};
}

std::map<int, int32_t> followed; // the day, by file

// What depends on today's date follows it: when a file is opened, and at midnight. Files that are opened for
// others have done so by then, unless it failed: that is asked about and told here.
void followToday() {
    const int32_t day = SecondsToTypedValue(DateType, GetDateTime());
    std::vector<int> open;
    for (const Document *document : openDocuments())
        open.push_back(document->id());
    for (const int id : open) {
        Document *document = documentById(id);
        const bool isNew = !followed.contains(id);
        if (!document || std::exchange(followed[id], day) == day) continue;
        Failure failure = updateForToday(*document);
        if (failure && askForMissing() && documentById(id)) failure = updateForToday(*document);
        if (failure.code > 1) questions().report(failure);
        // Sums and what is shown may hold values of yesterday, in files that cannot be written too.
        if (!isNew && documentById(id)) tellChanged({{Change::TakenBack, id, {}, {}}});
    }
}

// The program ends when nothing is open: a person could not reach File > Recover for its only file.
Answer<Document *> openOrRecover(const std::string &given, const OpenOptions &options) {
    constexpr int Offer = 6931, Recover = 1;
    const std::string path = upkeep::fileToOpen(given).valueOr(given);
    const Answer<Document *> document = openDocument(path, options);
    const Failure &failure = document.failure();
    const bool damaged = failure.code == Fail::FileDamaged || failure.code == Fail::NoSolution;
    if (!damaged || dialogs::isScriptRunning()) return document;
    if (questions().choose(Offer, {failure.about}) != Recover) return Failure(Fail::Stopped);
    if (Failure lost = transfer::recoverAndTell(path)) return lost;
    return openDocument(path, options);
}

// With Shift it asks for another password than the caller's, or the file's default one.
Failure openFile(const std::string &path, bool front = true, std::optional<bool> callersChoice = {},
                 Document *caller = nullptr) {
    constexpr int ReadOnlyNotice = 16, ReadElsewhereNotice = 18;
    OpenOptions options;
    options.askPassword = heldModifiers() & ShiftKey;
    if (!options.askPassword) options.origin = caller;
    const size_t openBefore = openDocuments().size();
    const Answer<Document *> document = openOrRecover(path, options);
    if (!document) return document.failure();
    const int id = (*document)->id();
    if (!windowOf(**document)) {
        // Files opened from it take its choice; those that its order or its requests name came before that.
        const bool ofSystem = askFormats(**document, callersChoice, front);
        for (size_t i = openBefore + 1; i < openDocuments().size(); ++i)
            openDocuments()[i]->useSystemFormats(ofSystem);
    }
    followToday();
    if (!documentById(id)) return Fail::Stopped;
    const bool isNew = !windowOf(**document);
    scripts::present(**document, front);
    const Document *open = documentById(id);
    constexpr auto Change = Privilege(PrivilegeEditRecords | PrivilegeCreateRecords | PrivilegeDeleteRecords);
    const bool isLocked = open && open->readOnly() && open->may(Change); // who may only read does not mind
    if (isNew && isLocked && !dialogs::doesScriptHearErrors())
        questions().choose(open->isReadElsewhere() ? ReadElsewhereNotice : ReadOnlyNotice, {open->title()});
    return {};
}

// Without its opening script; one that was not open before is closed again.
Failure printFile(const std::string &path) {
    const size_t openBefore = openDocuments().size();
    OpenOptions options;
    options.needs = PrivilegePrint;
    const Answer<Document *> document = openDocument(path, options);
    if (!document) return document.failure();
    const bool wasOpen = openDocuments().size() == openBefore;
    const int id = (*document)->id();
    followToday();
    if (!documentById(id)) return Fail::Stopped;
    const Failure failure = printing::printFile(**document);
    if (Document *still = documentById(id); still && !wasOpen) closeWithUnseen(*still);
    return failure;
}

// Beside the solution that is open.
std::string askSolution(DocumentWindow *window) {
    FileRequest request;
    request.prompt = toQString(GetIndString(3001, 12));
    request.types = {{toQString(GetIndString(3001, 19)), "*.TB3 *.tb3 *.TB *.tb"}};
    if (window) request.path = QString::fromStdString(folderForFiles(window->document())) + '/';
    offerHosts(request);
    return questions().file(request) ? QFile::encodeName(request.path).toStdString() : std::string();
}

// Of formats, by the file whose script calls.
std::optional<bool> choiceOf(const CommandCall &call) {
    if (!call.window || !dialogs::isScriptRunning()) return {};
    return usesSystemFormats(call.window->document());
}

Failure openCommand(CommandCall &call) {
    const std::optional<bool> choice = choiceOf(call);
    const bool isStep = call.step == Step::OpenFile, hidden = isStep && call.options & Step::OpensHidden;
    std::string path = call.file;
    if (path.empty() && isStep && call.options & Step::HasFile && dialogs::doesScriptHearErrors())
        return Fail::NoFile; // nor its folder
    if (path.empty()) path = askSolution(call.window);
    Document *caller = isStep && call.window ? &call.window->document() : nullptr;
    return path.empty() ? Failure(Fail::Stopped) : openFile(path, !hidden, choice, caller);
}

Failure openHostedCommand(CommandCall &call) {
    const std::optional<bool> choice = choiceOf(call);
    if (call.file.empty()) call.file = askHostedFile();
    return call.file.empty() ? Failure(Fail::Stopped) : openFile(call.file, true, choice);
}

bool hasHosts(const CommandCall &) {
    return sharing::isOn();
}

} // namespace

bool isMainSolution(const Document &document) {
    return QFileInfo(QFile::decodeName(document.path().c_str())) == QFileInfo(solution());
}

bool handToRunning(const QStringList &files) {
    // Of programs started at the same time one goes on; the others wait until it listens.
    constexpr int Pause = 100, Tries = 150;  // milliseconds between them
    static std::unique_ptr<QLockFile> first; // held while the program runs
    first.reset();
    first = std::make_unique<QLockFile>(socketName() + ".lock");
    first->setStaleLockTime(0);
    QLocalSocket socket;
    for (int tried = 0;; ++tried) {
        socket.connectToServer(socketName());
        if (socket.waitForConnected(500)) break;
        if (first->tryLock() || first->error() != QLockFile::LockFailedError || tried == Tries) return false;
        QThread::msleep(Pause);
    }
    QStringList absolute;
    for (const QString &file : files)
        absolute.append(QFileInfo(file).absoluteFilePath());
    socket.write(absolute.join('\n').toUtf8());
    socket.flush();
    socket.waitForBytesWritten(2000);
    socket.disconnectFromServer();
    return true;
}

bool isForKiosk() {
    constexpr size_t Kiosk = 39;
    const Text settings = GetResource("TBKY", 1024);
    return settings.size() > Kiosk && settings[Kiosk] != 0;
}

Shell::Shell(bool kiosk) {
    dialogs::nobodyThere = false;
    whenNeeded = [](Document &document) { updateForToday(document); };
    loadPreferences();
    resources::InitCursorTable();
    m_frame = std::make_unique<Frame>(kiosk);
    installMenus(*m_frame);
    addFileCommands();
    installHosts();
    upkeep::addFormerFiles();
    addPreferenceCommands();
    transfer::addImportCommands();
    transfer::addExportCommands();
    transfer::addCopyCommands();
    printing::install();
    transfer::addRecoverCommand();
    static const CommandRow rows[] = {
        {Do::Quit, Needs::Nothing, {}, nullptr, quitCommand, nullptr},
        {Do::Open, Needs::Nothing, Leave::Record, nullptr, openCommand, nullptr},
        {Do::OpenFromHost, Needs::Nothing, Leave::Record, hasHosts, openHostedCommand, nullptr},
    };
    addCommands(rows);
    scripts::install(*m_frame);
    services::addServiceSteps();
    media::install();
    objects::install(*m_frame);
    media::addForms();
    spelling::addSpellingCommands();
    plugins::addPluginCommands();
    plugins::load();
    m_frame->quit = [this] {
        const bool ends = quit();
        if (ends) end();
        return ends;
    };
    const auto openSaved = [this](const std::string &path) { open({QString::fromStdString(path)}); };
    m_frame->closing = [openSaved] { tellLostFiles(openSaved); };
    m_frame->idle = [this, openSaved] {
        DBIdleFlush();
        plugins::idle();
        openWaiting();
        m_damaged.tell([this](const std::string &path) { open({QString::fromStdString(path)}); });
        followToday();
        answerHosts();
        objects::idle();
        m_indexing.idle();
        watchFiles(openSaved);
        // With its last file the program ends.
        const auto isShown = [](const Document *document) { return windowOf(*document) != nullptr; };
        if (m_hasOpened && std::ranges::none_of(openDocuments(), isShown)) m_frame->close();
    };
    m_frame->dropped = [this](const QStringList &files) {
        m_waiting.push_back(files);
        openWaiting();
    };
    dialogs::quitAfterFailure = [this] { quit(true); };
    listen();
    watchSession();
    watchSignals();
    restorePlace();
    adjustMenus();
}

Shell::~Shell() {
    m_isToEnd = true;
    quit(true);
    plugins::unload();
    media::uninstall();
    objects::uninstall();
    running = nullptr;
    whenNeeded = nullptr;
    dialogs::quitAfterFailure = nullptr;
}

void Shell::open(const QStringList &files) {
    QStringList wanted = files;
    const bool prints = wanted.removeAll("/p") > 0;
    const bool isUsual = wanted.isEmpty();
    if (isUsual) wanted = {solution()};
    constexpr int Both = CommandKey | OptionKey;
    if (!m_hasOpened && (heldModifiers() & Both) == Both) commands::choose(Do::Recover);
    for (const QString &file : wanted) {
        const std::string path = QFile::encodeName(file).toStdString();
        const Failure failure = prints ? printFile(path) : openFile(path);
        if (!failure) continue;
        questions().report(failure);
        if (isUsual && !prints && failure.code == Fail::NoFile)
            commands::choose(Do::Open); // it lies elsewhere
    }
    // Late, so that it runs while everything that files need is still there.
    if (!std::exchange(m_hasOpened, true)) std::atexit(closeAtExit);
    running = this;
    adjustMenus();
}

bool Shell::quit(bool must) {
    dialogs::nobodyThere = must;
    if (must)
        scripts::halt();
    else if (!scripts::mayQuit())
        return false;
    ActiveEdit::end();
    if (!objects::leaveActive() && !must) return false; // a note on a layout, while its window is whole
    savePlace();
    while (!openDocuments().empty()) {
        Document &document = *openDocuments().back();
        Failure failure = closeDocument(document, must);
        if (failure && !must) failure = scripts::closeDamaged(document, failure);
        if (!failure || must) continue;
        // What it has not stored would be lost.
        if (failure.code == Fail::CannotCreateFile || failure.code == Fail::CannotOpenFile ||
            failure.code == Fail::NotChangeable)
            dialogs::tellUnsaved();
        else
            questions().report(failure);
        return false;
    }
    return true;
}

// By itself the window library goes on as long as any window is there, be it a menu that has just opened.
void Shell::end() {
    m_isToEnd = true;
    if (QThread::currentThread()->loopLevel() > 0) QCoreApplication::exit();
}

// ---- One program for each user at each screen

void Shell::listen() {
    m_server = std::make_unique<QLocalServer>();
    m_server->setSocketOptions(QLocalServer::UserAccessOption);
    if (!m_server->listen(socketName())) { // what a program that was killed has left
        QLocalServer::removeServer(socketName());
        m_server->listen(socketName());
    }
    QObject::connect(m_server.get(), &QLocalServer::newConnection, m_frame.get(), [this] {
        while (QLocalSocket *socket = m_server->nextPendingConnection()) {
            QObject::connect(socket, &QLocalSocket::disconnected, m_frame.get(), [this, socket] {
                const QStringList sent = QString::fromUtf8(socket->readAll()).split('\n', Qt::SkipEmptyParts);
                if (!sent.isEmpty()) m_waiting.push_back(sent);
                socket->deleteLater();
                bringToFront();
                openWaiting();
            });
        }
    });
}

void Shell::bringToFront() {
    m_frame->setWindowState(m_frame->windowState() & ~Qt::WindowMinimized);
    desktop::bringToFront(*m_frame);
}

void Shell::openWaiting() {
    const auto mayOpen = [this] {
        return !m_isToEnd && !m_waiting.empty() && !dialogs::isDialogUp() && !Action::current() &&
               !isOccupied() && scripts::state() == scripts::State::Idle;
    };
    while (mayOpen()) {
        const QStringList next = m_waiting.front();
        m_waiting.erase(m_waiting.begin());
        open(next);
    }
}

// ---- The frame's place

// Numbers of the profile, with blanks between them.
static std::vector<int> storedNumbers(const char *key) {
    std::vector<int> numbers;
    for (const QString &number :
         Profile::varelo().text(settingsSection(), key, "").split(' ', Qt::SkipEmptyParts))
        numbers.push_back(number.toInt());
    return numbers;
}

// A place on a screen that is not there today does not count, and stays stored until people choose another
// one.
void Shell::restorePlace() {
    if (m_frame->isKiosk()) return;
    const std::vector<int> stored = storedNumbers("Window"), middle = storedNumbers("Screen");
    QRect rect;
    if (stored.size() == 4) rect = QRect(stored[0], stored[1], stored[2], stored[3]);
    const QScreen *there = nullptr;
    if (!rect.isEmpty())
        there = QGuiApplication::screenAt(rect.center());
    else if (middle.size() == 2) // which it filled
        there = QGuiApplication::screenAt({middle[0], middle[1]});
    const bool fills = !there || rect.isEmpty(); // the first time too
    if (!there) there = m_frame->screen();
    const QRect screen = there->availableGeometry();
    // About what the desktop puts above it, before it is there.
    const int title = m_frame->style()->pixelMetric(QStyle::PM_TitleBarHeight) + 8;
    const QSize room = screen.size() - QSize(0, title);
    if (fills) {
        rect.setSize(room.boundedTo({1100, 760}));
        rect.moveCenter(screen.center() + QPoint(0, title / 2));
    } else {
        rect.setSize(rect.size().boundedTo(room));
        rect.moveLeft(std::clamp(rect.left(), screen.left(), screen.right() + 1 - rect.width()));
        rect.moveTop(std::clamp(rect.top(), screen.top() + title, screen.bottom() + 1 - rect.height()));
    }
    m_frame->setGeometry(rect);
    if (fills) desktop::maximize(*m_frame);
    m_place = fills ? there->geometry() : rect;
}

void Shell::savePlace() {
    if (m_frame->isKiosk() || m_frame->isMinimized() || !m_frame->isVisible()) return;
    const bool fills = m_frame->isMaximized();
    const QRect rect = fills ? m_frame->screen()->geometry() : m_frame->geometry();
    if (std::exchange(m_place, rect) == rect) return;
    const auto write = [](const char *key, const QString &numbers) {
        Profile::varelo().write(settingsSection(), key, numbers);
    };
    write("Window",
          fills ? QString()
                : QString("%1 %2 %3 %4").arg(rect.x()).arg(rect.y()).arg(rect.width()).arg(rect.height()));
    write("Screen", QString("%1 %2").arg(rect.center().x()).arg(rect.center().y()));
}

// ---- Being told to end: at logout, by a signal

// A desktop that lets nobody answer ends the program by a signal.
void Shell::watchSession() {
    QObject::connect(qApp, &QGuiApplication::commitDataRequest, m_frame.get(),
                     [this](QSessionManager &session) {
                         if (!session.allowsInteraction()) return;
                         if (!endWithSession()) session.cancel();
                         session.release();
                     });
    // Started anew at the next login it would lack its files.
    QObject::connect(qApp, &QGuiApplication::saveStateRequest, m_frame.get(),
                     [](QSessionManager &session) { session.setRestartHint(QSessionManager::RestartNever); });
}

bool Shell::endWithSession() {
    bringToFront();
    const bool busy = dialogs::isDialogUp() || Action::current() || isOccupied() ||
                      scripts::state() != scripts::State::Idle;
    if (!busy && m_frame->close()) return true;
    questions().report(Fail::StaysInSession);
    return false;
}

void Shell::watchSignals() {
    static const bool isThere = socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, signalPipe) == 0;
    if (!isThere) return;
    auto *notifier = new QSocketNotifier(signalPipe[1], QSocketNotifier::Read, m_frame.get());
    QObject::connect(notifier, &QSocketNotifier::activated, m_frame.get(), [this] {
        char byte;
        [[maybe_unused]] const ssize_t got = read(signalPipe[1], &byte, 1);
        m_isToEnd = dialogs::nobodyThere = true; // also while the program still starts
        QCoreApplication::exit(); // a dialog ends first, then what asked it; the files are closed last
    });
    for (const int signal : {SIGTERM, SIGINT, SIGHUP})
        std::signal(signal, onSignal);
}

} // namespace shell
