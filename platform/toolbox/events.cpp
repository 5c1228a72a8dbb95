#include "platform/toolbox/events.h"

#include "platform/keys/keys.h"
#include "platform/toolbox/cursors.h"
#include "platform/toolbox/heldinput.h"

#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QCursor>
#include <QElapsedTimer>
#include <QEventLoop>
#include <QKeyEvent>
#include <QMenu>
#include <QPointer>
#include <QTimer>
#include <QWidget>
#include <QWindow>
#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

namespace toolbox {

namespace {

struct Placed : QMouseEvent {
    Placed(const QMouseEvent &mouse, const QPointF &inWindow, const QPointF &onScreen)
        : QMouseEvent(mouse.type(), mouse.position(), inWindow, onScreen, mouse.button(), mouse.buttons(),
                      mouse.modifiers(), mouse.source()) {
        setTimestamp(mouse.timestamp());
        // Else the second press of two would count twice: the double click follows.
        m_doubleClick = bool(mouse.flags() & Qt::MouseEventCreatedDoubleClick);
    }
};

// Whoever waits for a dialog holds what the work may end.
bool mayNotStart() {
    return isOccupied() || QApplication::activeModalWidget();
}

// Not so a combo box's list: that closes before it gets the key that closes it.
bool isClosedMenu(QObject &receiver) {
    auto *window = qobject_cast<QWindow *>(&receiver);
    return window && window->type() == Qt::Popup && !window->isVisible() &&
           qobject_cast<QMenu *>(QWidget::find(window->winId()));
}

struct PutOff : QEvent {
    PutOff(QObject *context, std::function<void()> work)
        : QEvent(QEvent::User), context(context), work(std::move(work)) {}

    QPointer<QObject> context;
    std::function<void()> work;
};

bool isByHand(QEvent::Type type) {
    return type == QEvent::KeyPress || type == QEvent::MouseButtonPress || type == QEvent::MouseMove ||
           type == QEvent::Wheel;
}

// Sees every event of the program first and remembers what the calls of this file ask for.
class Watcher : public QObject {
public:
    static Watcher &get() {
        static QPointer<Watcher> watcher; // one for each application, of which tests may have several
        if (!watcher) {
            watcher = new Watcher;
            watcher->setParent(qApp);
            qApp->installEventFilter(watcher);
            keys::watch(); // knows a repeat as it arrives, not when it is given back
        }
        return *watcher;
    }

    Qt::MouseButtons buttons;
    QPoint mouse = QCursor::pos();
    bool tracking = false, polling = false, holding = false, escape = false;
    uint32_t lastInput = 0;

    // Gives back the input that arrived during a long operation or while the mouse was followed. One event
    // after another: what handles a press may wait for its release.
    void release() {
        if (held.empty()) return;
        Dialogs up;
        for (QWidget *window : QApplication::topLevelWidgets())
            if (window->isModal() && window->isVisible()) up.push_back(window);
        for (Held &h : std::exchange(held, {})) {
            if (!h.up) h.up = up;
            ++toGive;
            const auto next = [this, h = std::make_shared<Held>(std::move(h))] {
                --toGive;
                give(*h);
            };
            QMetaObject::invokeMethod(this, next, Qt::QueuedConnection);
        }
    }

    void giveLater(QObject *receiver, QEvent *event) {
        hold(receiver, event);
        release();
    }

protected:
    bool eventFilter(QObject *receiver, QEvent *event) override {
        if (isByHand(event->type())) lastInput = TickCount();
        // Below a dialog the release goes unseen.
        if (event->type() == QEvent::ApplicationDeactivate || event->type() == QEvent::WindowUnblocked)
            buttons = Qt::NoButton;
        if (event->type() == QEvent::WindowBlocked) holding = false; // what waits now is a dialog
        // A widget's window sees it first. Input that has to wait does so there, before it moves the focus;
        // keys for commands come to neither of them.
        const bool waits = isLongWork() || overtakes(*receiver, *event), busy = waits || tracking;
        // Hit before the program came to look at the click that has closed the menu: there it would choose a
        // command unseen.
        if (event->type() == QEvent::KeyPress && !waits && isClosedMenu(*receiver)) {
            QWindow *below = static_cast<QWindow *>(receiver)->transientParent();
            if (below) QCoreApplication::sendEvent(below, event); // a submenu's is a closed one, too
            return true;
        }
        if (!receiver->isWidgetType() && !waits && event->type() != QEvent::Shortcut) return false;
        switch (event->type()) {
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonDblClick:
        case QEvent::MouseButtonRelease:
        case QEvent::MouseMove: {
            const auto *e = static_cast<QMouseEvent *>(event);
            const bool move = event->type() == QEvent::MouseMove;
            // What follows the release that somebody waits for is not for him.
            const bool later = waits || (tracking && buttons == Qt::NoButton);
            if (later && !(move && isLongWork())) return hold(receiver, event);
            mouse = e->globalPosition().toPoint();
            if (!later) buttons = e->buttons();
            if (!busy && buttons == Qt::NoButton) release(); // somebody stopped following before
            return busy;
        }
        case QEvent::KeyPress:
            if (polling && static_cast<QKeyEvent *>(event)->key() == Qt::Key_Escape) {
                // One held down since before has closed a message.
                if (keys::isRepeat(*static_cast<QKeyEvent *>(event))) return true;
                escape = true;
                std::erase_if(held, [](const Held &h) { return !h.event->isPointerEvent(); });
                return true;
            }
            [[fallthrough]];
        case QEvent::Shortcut:
        case QEvent::InputMethod:
        case QEvent::ContextMenu:
            return busy && hold(receiver, event);
        case QEvent::Wheel: // would take away what the mouse holds
            if (busy && !polling) return hold(receiver, event);
            [[fallthrough]];
        case QEvent::KeyRelease:
        case QEvent::ShortcutOverride:
        case QEvent::Close:
        case QEvent::DragEnter:
        case QEvent::DragMove:
        case QEvent::Drop:
            if (busy) event->ignore();
            return busy;
        default:
            return false;
        }
    }

    void customEvent(QEvent *event) override {
        auto &put = static_cast<PutOff &>(*event);
        if (!put.context) return;
        mayNotStart() ? startSoon(put.context, std::move(put.work)) : put.work();
    }

private:
    using Dialogs = QList<QPointer<QWidget>>;
    struct Held {
        QPointer<QObject> receiver;
        std::unique_ptr<QEvent> event;
        QPointF inWindow, onScreen; // of the mouse: later events change those of a clone
        bool isBehindMenu;          // whose window is about to go
        std::optional<Dialogs> up;  // when giving back began
    };
    std::vector<Held> held;
    int toGive = 0;                // on their way back
    const QEvent *given = nullptr; // the last that came

    // The mouse's moves go by meanwhile; all else waits.
    bool isLongWork() const { return polling || holding; }

    // New, while others are on their way: it queues up behind them. Widgets get nothing new, but what their
    // window passes on; only commands and composed letters come there at once, and never spontaneous.
    bool overtakes(const QObject &receiver, const QEvent &event) const {
        const bool isDirect = event.type() == QEvent::Shortcut || event.type() == QEvent::InputMethod;
        return toGive > 0 && (isDirect ? &event != given : receiver.isWindowType() && event.spontaneous());
    }

    void send(QObject *receiver, const Held &h) {
        given = h.event.get();
        const auto *mouse = dynamic_cast<QMouseEvent *>(h.event.get());
        if (!mouse) {
            QCoreApplication::sendEvent(receiver, h.event.get());
            return;
        }
        Placed placed(*mouse, h.inWindow, h.onScreen);
        QCoreApplication::sendEvent(receiver, &placed);
    }

    // What the first has opened was not there when the others were typed: they mean what lies behind it.
    void give(Held &h) {
        const bool move = h.event->type() == QEvent::MouseMove;
        if (isLongWork() && !move) return held.push_back(std::move(h)); // what shows how far it is goes again
        QWidget *front = QApplication::activeModalWidget();
        const bool isMeant = !front || h.up->contains(front);
        // A menu that has closed leaves its keys to the window that it was opened from.
        QObject *receiver = h.receiver;
        if (!receiver && h.isBehindMenu && h.event->type() == QEvent::KeyPress)
            receiver = QApplication::focusWidget();
        if (receiver && (isMeant || h.event->type() == QEvent::MouseButtonRelease)) send(receiver, h);
    }

    bool hold(QObject *receiver, QEvent *event) {
        const auto *mouse = dynamic_cast<QMouseEvent *>(event);
        held.push_back({receiver,
                        std::unique_ptr<QEvent>(event->clone()),
                        mouse ? mouse->scenePosition() : QPointF(),
                        mouse ? mouse->globalPosition() : QPointF(),
                        holding,
                        {}});
        if (overtakes(*receiver, *event)) release();
        return true;
    }
};

constexpr int milliseconds(uint32_t ticks) {
    return int(ticks * 1000 / 60);
}

class Flag {
public:
    explicit Flag(bool &flag, bool value = true) : flag(flag), before(std::exchange(flag, value)) {}
    ~Flag() { flag = before; }

private:
    bool &flag, before;
};

} // namespace

int toModifiers(Qt::KeyboardModifiers keys) {
    return (keys & Qt::ControlModifier ? CommandKey : 0) | (keys & Qt::ShiftModifier ? ShiftKey : 0) |
           (keys & Qt::AltModifier ? OptionKey : 0);
}

int currentModifiers() {
    return toModifiers(QGuiApplication::keyboardModifiers());
}

int heldModifiers() {
    return toModifiers(QGuiApplication::keyboardModifiers() | QGuiApplication::queryKeyboardModifiers());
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
    QCoreApplication::sendPostedEvents(); // those behind the one that is being handled would wait for another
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
    const Flag open(Watcher::get().tracking, false); // it needs the input, whenever it came up
    QEventLoop loop;                                 // a quitting program ends it too
    QTimer alarm;                                    // for what comes true without an event
    alarm.start(500);
    QObject::connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock, &loop,
                     [&] {
                         if (done()) loop.quit();
                     });
    if (!done()) loop.exec();
}

bool StillDown() {
    Watcher &watcher = Watcher::get();
    if (watcher.buttons == Qt::NoButton) return false;
    const Flag tracking(watcher.tracking);
    pumpEvents(2);
    if (watcher.buttons != Qt::NoButton) return true;
    watcher.release();
    return false;
}

void WaitMouseUp() {
    while (StillDown()) {
    }
}

uint32_t ticksSinceInput() {
    return TickCount() - Watcher::get().lastInput;
}

bool isMouseDown() {
    return (Watcher::get().buttons & QApplication::mouseButtons()) != Qt::NoButton;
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
    CursorIdle();
    return watcher.escape;
}

HeldInput::HeldInput() {
    Watcher::get().holding = true;
}
HeldInput::~HeldInput() {
    Watcher::get().holding = false;
    Watcher::get().release();
}

bool isPolling() {
    return Watcher::get().polling;
}

bool isOccupied() {
    const Watcher &watcher = Watcher::get();
    return watcher.polling || watcher.holding || watcher.tracking;
}

void startSoon(QObject *context, std::function<void()> work) {
    constexpr int Again = 20; // milliseconds
    if (mayNotStart())
        QTimer::singleShot(Again, context, [context, work = std::move(work)] { startSoon(context, work); });
    else // input that is given back comes behind it, and finds it done
        QCoreApplication::postEvent(&Watcher::get(), new PutOff(context, std::move(work)),
                                    Qt::HighEventPriority);
}

void giveLater(QObject *receiver, QEvent *event) {
    Watcher::get().giveLater(receiver, event);
}

void SysBeep() {
    QApplication::beep();
}

} // namespace toolbox
