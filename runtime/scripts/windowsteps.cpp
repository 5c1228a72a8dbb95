// Steps that change windows or talk to the person.
#include "runtime/documents/stepparameters.h"
#include "runtime/fields/rows.h"
#include "runtime/scripts/ownsteps.h"
#include "runtime/windows/order.h"

#include <QMdiArea>
#include <QMdiSubWindow>
#include <array>

namespace scripts {
namespace {

QMdiSubWindow *frameOf(DocumentWindow &window) {
    for (QWidget *widget = window.widget(); widget; widget = widget->parentWidget())
        if (auto *frame = qobject_cast<QMdiSubWindow *>(widget)) return frame;
    return nullptr;
}

// As large as its records' layout, as far as there is room; a list takes all the height.
void fit(DocumentWindow &window, QMdiSubWindow &frame) {
    const Layout &layout = window.layout();
    const double zoom = window.scale();
    const QSize around = frame.size() - window.widget()->size();
    constexpr int Endless = 8000;
    const bool list = window.isList() && window.mode() != Preview;
    const QSize wanted(toUnits(layout.width() + 16, zoom), list ? Endless : toUnits(layout.height(), zoom));
    frame.showNormal();
    const QSize room = frame.mdiArea()->viewport()->size();
    frame.resize((wanted + around).boundedTo(room));
    const QRect all(QPoint(), room);
    if (!all.contains(frame.geometry())) frame.move(0, 0);
}

} // namespace

Failure viewAsListStep(StepCall &call) {
    const bool list =
        call.has(Step::SecondChoice) ? false : call.has(Step::FirstChoice) || !call.window->isList();
    call.window->showAsList(list);
    return {};
}

// Files behind tabs fill the frame whatever is asked: there they only come to the front, or go behind.
Failure adjustWindowStep(StepCall &call) {
    QMdiSubWindow *frame = frameOf(*call.window);
    const bool restore = call.has(Step::FirstChoice), enlarge = call.has(Step::SecondChoice);
    if (!frame || frame->mdiArea()->viewMode() == QMdiArea::TabbedView) {
        if (restore || enlarge) {
            showDocument(call.document);
            return {};
        }
        if (ActiveEdit::host() == call.window && !ActiveEdit::leave()) return Fail::Stopped;
        if (frontWindow() != call.window || showFormer(*call.window)) call.engine.showFrontAtEnd();
        return {};
    }
    if (restore && enlarge) {
        fit(*call.window, *frame);
    } else if (restore || enlarge) {
        showDocument(call.document);
        restore ? frame->showNormal() : frame->showMaximized();
    } else {
        frame->showMinimized();
        if (frame->isMinimized()) call.engine.showFrontAtEnd();
    }
    call.engine.showNow(*call.window);
    return {};
}

// Windows do not follow a running script anyway; from now on they do so at the next refresh only.
Failure freezeStep(StepCall &call) {
    call.engine.freeze();
    return {};
}

Failure refreshStep(StepCall &call) {
    if (call.has(Step::Refreshes)) {
        if (ActiveEdit::isActive() && ActiveEdit::host() != call.window && !ActiveEdit::leave())
            return Fail::Stopped;
        showDocument(call.document);
    }
    call.window->refresh();
    call.engine.showNow(*call.window);
    return {};
}

Failure scrollStep(StepCall &call) {
    DocumentWindow &window = *call.window;
    switch (call.choice()) {
    case 1:
    case 2:
        window.scrollToEnd(call.choice() == 2);
        break;
    case 3:
    case 4:
        window.scrollPage(call.choice() == 4);
        break;
    case 5:
        if (ActiveEdit::host() == &window && ActiveEdit::place().object >= 0)
            fields::scrollToField();
        else
            window.recordsChanged(); // stays on its record and shows it
        break;
    }
    return {};
}

Failure zoomStep(StepCall &call) {
    const int choice = call.choice();
    if (choice >= 1 && choice <= 10) call.window->lockZoom(call.has(Step::LocksControls));
    if (choice >= 1 && choice <= int(std::size(ZoomSteps))) call.window->setZoom(ZoomSteps[choice - 1]);
    if (choice == 9 || choice == 10) call.window->stepZoom(choice == 9);
    return {};
}

Failure messageStep(StepCall &call) {
    constexpr int MessageDialog = 5512;
    AlertParameters step;
    if (!fromParameters(call.step.parameters, step)) return Fail::NoParameter;
    std::array<Text, 3> &titles = step.buttons;
    if (titles[0].empty() && titles[1].empty() && titles[2].empty()) titles[0] = "OK";
    call.engine.showWork();
    dialogs::Dialog dialog(MessageDialog, {step.text});
    int last = 1;
    for (int item = 1; item <= 3; ++item) {
        const Text &title = titles[size_t(item - 1)];
        dialog.setText(item, title);
        dialog.setVisible(item, !title.empty());
        dialog.enable(item, !title.empty());
        if (!title.empty()) last = item;
    }
    dialog.setCancelItem(last);
    int chosen = 0;
    while (chosen < 1 || chosen > 3)
        chosen = dialog.next();
    call.engine.messageChoice = chosen;
    return {};
}

Failure beepStep(StepCall &) {
    SysBeep();
    return {};
}

} // namespace scripts
