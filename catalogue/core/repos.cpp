#include "catalogue/core/repos.h"

#include "catalogue/core/util.h"

#include <QHash>
#include <QPointer>

namespace catalogue {

namespace {

constexpr int maxWindows = 11, maxControls = 31;
enum Mode { Stays, Moves, Stretches };

struct Control {
    QPointer<QWidget> widget;
    int horizontal = Stays, vertical = Stays;
    QPoint fromEnd; // from the control's left top to the window's right bottom
    QSize margin;   // from the control's right bottom to the window's right bottom
};

struct Window {
    QSize minimum{0, 0};
    QHash<QString, Control> controls;
};

QHash<QString, Window> windows;

QSize layoutSize(const QWidget *widget, const Window &window) {
    return widget->size().expandedTo(window.minimum);
}

} // namespace

void RegistraControllo(QWidget *window, QWidget *control, int horizontal, int vertical) {
    if (!windows.contains(window->objectName()) && windows.size() == maxWindows) {
        iMessaggio("Superato il limite di registrazione forms in roudine di Repos!", 0);
        return;
    }
    auto &controls = windows[window->objectName()].controls;
    if (!controls.contains(control->objectName()) && controls.size() == maxControls) {
        iMessaggio("Superato il limite di registrazione controlli per un form in roudine di Repos!", 0);
        return;
    }
    Control &entry = controls[control->objectName()];
    entry.widget = control;
    entry.horizontal = horizontal;
    entry.vertical = vertical;
}

void MemorizzaPosizioni(QWidget *window, bool recordMinimum) {
    const auto found = windows.find(window->objectName());
    if (found == windows.end()) return;
    if (recordMinimum && found->minimum.width() == 0) found->minimum = window->size();
    const QSize size = layoutSize(window, *found);
    for (Control &control : found->controls) {
        if (!control.widget) continue;
        control.fromEnd = QPoint(size.width(), size.height()) - control.widget->pos();
        control.margin = QSize(control.fromEnd.x(), control.fromEnd.y()) - control.widget->size();
    }
}

void PosChange(QWidget *window) {
    const auto found = windows.constFind(window->objectName());
    if (found == windows.cend()) return;
    const QSize size = layoutSize(window, *found);
    for (const Control &control : found->controls) {
        if (!control.widget) continue;
        QRect place = control.widget->geometry();
        if (control.horizontal == Moves) place.moveLeft(size.width() - control.fromEnd.x());
        if (control.vertical == Moves) place.moveTop(size.height() - control.fromEnd.y());
        if (control.horizontal == Stretches)
            place.setWidth(size.width() - control.margin.width() - place.left());
        if (control.vertical == Stretches)
            place.setHeight(size.height() - control.margin.height() - place.top());
        control.widget->setGeometry(place);
    }
}

void RimuoviControllo(QWidget *window, QWidget *control) {
    const auto found = windows.find(window->objectName());
    if (found != windows.end()) found->controls.remove(control->objectName());
}

void RimuoviForm(QWidget *window) {
    windows.remove(window->objectName());
}

} // namespace catalogue
