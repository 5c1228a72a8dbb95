#include "platform/desktop/desktop.h"

#include <QEvent>
#include <QGuiApplication>
#include <QWidget>
#include <QWindow>

namespace desktop {

namespace {

// GNOME forgets what a window of X asked for before it was there, and takes the state away: nobody can have
// done that. It listens again once the window, or a dialog in front of it, gets the keys.
class AsksAgain : public QObject {
public:
    explicit AsksAgain(QWidget &window) : QObject(&window), window_(window) {
        window.installEventFilter(this);
        connect(qApp, &QGuiApplication::focusWindowChanged, this, [this](QWindow *inUse) {
            if (!inUse || !isThere()) return;
            if (isTaken_) window_.setWindowState(window_.windowState() | Qt::WindowMaximized);
            disconnect(qApp, nullptr, this, nullptr); // from now on people choose
            deleteLater();                            // a dialog may delay it
        });
    }

    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() == QEvent::WindowStateChange && event->spontaneous() && !isThere())
            isTaken_ = !window_.isMaximized();
        return false;
    }

private:
    bool isThere() const { return window_.windowHandle() && window_.windowHandle()->isExposed(); }

    QWidget &window_;
    bool isTaken_ = false;
};

} // namespace

void maximize(QWidget &window) {
    window.setWindowState(Qt::WindowMaximized);
    new AsksAgain(window);
}

} // namespace desktop
