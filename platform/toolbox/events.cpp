#include "platform/toolbox/events.h"

#include <QApplication>
#include <QCursor>
#include <QElapsedTimer>
#include <QKeyEvent>
#include <QPointer>
#include <QTimer>
#include <memory>
#include <vector>

namespace {

// Sees every event of the program first and remembers what the calls of this file ask for.
class Watcher : public QObject {
public:
    static Watcher &get() {
        static QPointer<Watcher> watcher; // one for each application, of which tests may have several
        if (!watcher) {
            watcher = new Watcher;
            watcher->setParent(qApp);
            qApp->installEventFilter(watcher);
        }
        return *watcher;
    }

    Qt::MouseButtons buttons;
    QPoint mouse = QCursor::pos();
    bool tracking = false, polling = false, escape = false;

    void release() { // gives back the input that arrived during a long operation
        if (held.empty()) return;
        QTimer::singleShot(0, this, [this] {
            if (polling) return release();
            const auto events = std::move(held);
            held.clear();
            for (const Held &h : events)
                if (h.receiver) QCoreApplication::sendEvent(h.receiver, h.event.get());
        });
    }

protected:
    bool eventFilter(QObject *receiver, QEvent *event) override {
        if (!receiver->isWidgetType()) return false; // a widget's window has seen it, the widget follows
        switch (event->type()) {
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonDblClick:
        case QEvent::MouseButtonRelease:
        case QEvent::MouseMove: {
            const auto *e = static_cast<QMouseEvent *>(event);
            buttons = e->buttons();
            mouse = e->globalPosition().toPoint();
            if (polling && event->type() != QEvent::MouseMove) hold(receiver, event);
            return tracking || polling;
        }
        case QEvent::ApplicationDeactivate:
            buttons = Qt::NoButton;
            return false;
        case QEvent::KeyPress:
            if (!polling) return false;
            hold(receiver, event);
            if (static_cast<QKeyEvent *>(event)->key() == Qt::Key_Escape) {
                escape = true;
                held.clear();
            }
            return true;
        case QEvent::KeyRelease:
        case QEvent::Shortcut:
        case QEvent::ShortcutOverride:
        case QEvent::Wheel:
        case QEvent::Close:
            if (polling) event->ignore();
            return polling;
        default:
            return false;
        }
    }

private:
    struct Held {
        QPointer<QObject> receiver;
        std::shared_ptr<QEvent> event;
    };
    std::vector<Held> held;

    void hold(QObject *receiver, QEvent *event) {
        held.push_back({receiver, std::shared_ptr<QEvent>(event->clone())});
    }
};

constexpr int milliseconds(uint32_t ticks) {
    return int(ticks * 1000 / 60);
}

class Flag {
public:
    explicit Flag(bool &flag) : flag(flag), before(std::exchange(flag, true)) {}
    ~Flag() { flag = before; }

private:
    bool &flag, before;
};

} // namespace

int currentModifiers() {
    const Qt::KeyboardModifiers keys = QGuiApplication::keyboardModifiers();
    return (keys & Qt::ControlModifier ? CommandKey : 0) | (keys & Qt::ShiftModifier ? ShiftKey : 0) |
           (keys & Qt::AltModifier ? OptionKey : 0);
}

uint32_t TickCount() {
    static const QElapsedTimer timer = [] {
        QElapsedTimer t;
        t.start();
        return t;
    }();
    return uint32_t(timer.elapsed() * 60 / 1000);
}

void Delay(uint32_t ticks) {
    const Flag polling(Watcher::get().polling);
    QElapsedTimer timer;
    timer.start();
    while (timer.elapsed() < milliseconds(ticks))
        pumpEvents(1);
    Watcher::get().release();
}

void pumpEvents(uint32_t waitTicks) {
    Watcher::get();
    if (waitTicks == 0) {
        QCoreApplication::processEvents();
        return;
    }
    QTimer alarm; // its event ends the waiting
    alarm.setSingleShot(true);
    alarm.start(std::max(1, milliseconds(waitTicks)));
    QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

void pumpUntil(const std::function<bool()> &done) {
    QPointer<QCoreApplication> app = qApp;
    bool quitting = false;
    const auto quit = QObject::connect(qApp, &QCoreApplication::aboutToQuit, [&] { quitting = true; });
    while (!done() && !quitting && app)
        pumpEvents(30);
    QObject::disconnect(quit);
}

bool StillDown() {
    Watcher &watcher = Watcher::get();
    if (watcher.buttons == Qt::NoButton) return false;
    const Flag tracking(watcher.tracking);
    pumpEvents(2);
    return watcher.buttons != Qt::NoButton;
}

void WaitMouseUp() {
    while (StillDown()) {
    }
}

QPoint mousePosition() {
    return Watcher::get().mouse;
}

bool UserAbortRequested() {
    Watcher &watcher = Watcher::get();
    const Flag polling(watcher.polling);
    watcher.escape = false;
    QCoreApplication::processEvents();
    watcher.release();
    return watcher.escape;
}

bool isPolling() {
    return Watcher::get().polling;
}

void SysBeep() {
    QApplication::beep();
}
