#include "runtime/dialogs/modal.h"

#include "platform/toolbox/filedialogs.h"
#include "runtime/dialogs/dialogs.h"
#include "runtime/documents/action.h"

#include <QApplication>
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
    return QApplication::activeWindow();
}

Up::Up() {
    ++count;
}

Up::~Up() {
    --count;
}

bool isDialogUp() {
    return count > 0 || IsStdFileUp() || QApplication::activeModalWidget(); // of a library
}

} // namespace dialogs
