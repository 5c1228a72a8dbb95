#include "runtime/dialogs/modal.h"

#include "platform/toolbox/filedialogs.h"
#include "runtime/dialogs/dialogs.h"
#include "runtime/documents/action.h"

#include <QApplication>
#include <QMainWindow>
#include <cstdio>
#include <cstdlib>

namespace dialogs {

static int count = 0;

void refuseInAction() {
    if (!Action::current()) return;
    std::fputs("A dialog inside an action.\n", stderr);
    std::abort();
}

QWidget *frontWidget() {
    if (QWidget *modal = QApplication::activeModalWidget()) return modal;
    if (QWidget *active = QApplication::activeWindow()) return active;
    // Between two dialogs no window is active yet.
    for (QWidget *window : QApplication::topLevelWidgets())
        if (qobject_cast<QMainWindow *>(window) && window->isVisible()) return window;
    return nullptr;
}

// Who is asked something may stay away for long: what was done before is on the disk meanwhile, and what was
// done in a dialog once it is over.
static void flush() {
    if (count == 0 && !Action::current()) DBFlushBuffers();
}

Up::Up() {
    flush();
    ++count;
}

Up::~Up() {
    --count;
    flush();
}

bool isDialogUp() {
    return count > 0 || IsStdFileUp() || QApplication::activeModalWidget(); // of a library
}

} // namespace dialogs
