// The program around the windows: start, files to open, end.
//
//     Shell shell;
//     shell.open(files);      // none: the solution that the program is made for
//     QApplication::exec();
#pragma once

#include "runtime/commands/commands.h"
#include "runtime/shell/damagedfiles.h"
#include "runtime/shell/indexing.h"

#include <QStringList>

class QLocalServer;

namespace shell {
using namespace commands;

// Hands files to a program of this user that runs already at this screen. False: there is none, and this one
// is the first.
bool handToRunning(const QStringList &files);

bool isForKiosk(); // whether the program is made to show its solution alone on the whole screen

class Shell {
public:
    explicit Shell(bool kiosk = isForKiosk());
    ~Shell();
    Shell(const Shell &) = delete;
    Shell &operator=(const Shell &) = delete;

    void open(const QStringList &files);
    // Stores or takes back what is being edited and closes all files. False: the user stays. `must`: nobody
    // is asked, and what is refused is given up.
    bool quit(bool must = false);
    // The person logs out. False, and told why: something has to be finished first.
    bool endWithSession();
    bool isToEnd() const { return m_isToEnd; } // the event loop need not begin
    Frame &frame() { return *m_frame; }

private:
    void listen();
    void openWaiting();
    void end();
    void bringToFront();
    void restorePlace();
    void savePlace();
    void watchSession();
    void watchSignals();

    dialogs::People m_people;
    std::unique_ptr<Frame> m_frame;
    std::vector<QStringList> m_waiting; // files that came while a dialog was up, as they came
    std::unique_ptr<QLocalServer> m_server;
    Indexing m_indexing;
    DamagedFiles m_damaged;
    bool m_hasOpened = false, m_isToEnd = false;
    QRect m_place; // where the frame has opened; of one that fills its screen, the screen
};

void addFileCommands();
bool isMainSolution(const Document &document); // the one that lies beside the program

} // namespace shell
