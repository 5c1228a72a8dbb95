#include "platform/toolbox/windows.h"

#include "platform/keys/keys.h"
#include "platform/toolbox/texts.h"

#include <QAction>
#include <QApplication>
#include <QCloseEvent>
#include <QInputMethod>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMenu>
#include <QPainter>
#include <QPointer>
#include <QScrollBar>
#include <QTimer>
#include <QWindow>
#include <algorithm>

namespace toolbox {

static std::vector<Window *> windows;

struct Window::State {
    class Inside;

    Window &window;
    WindowKind kind;
    Canvas port{QSize(1, 1)};
    QPointer<Inside> inside;
    QPointer<QWidget> frame;
    bool held = false;
    bool waiting = false, updating = false;
    QObject life; // what is to be called later ends with it

    State(Window &window, WindowKind kind) : window(window), kind(kind) {}

    void toFront() {
        const auto at = std::find(windows.begin(), windows.end(), &window);
        std::rotate(windows.begin(), at, at + 1);
    }
    void updateSoon();
    void activate(bool active) {
        if (active) toFront();
        if (window.activated) window.activated(active);
    }
};

// Copies the canvas to the screen and turns Qt's events into the window's calls.
class Window::State::Inside : public QWidget {
public:
    Inside(State &state, QWidget *parent) : QWidget(parent), state(&state) {
        setAttribute(Qt::WA_OpaquePaintEvent);
        setFocusPolicy(Qt::StrongFocus);
        setMouseTracking(true);
        setAttribute(Qt::WA_InputMethodEnabled); // else dead keys write nothing
    }

    // Qt may still be handing over the event that ended the window.
    void end() {
        state = nullptr;
        hide();
        deleteLater();
    }

protected:
    void paintEvent(QPaintEvent *event) override {
        QPainter painter(this);
        painter.setClipRegion(event->region());
        painter.drawImage(0, 0, state->port.image());
    }

    void resizeEvent(QResizeEvent *event) override {
        const QRegion uncovered = QRegion(rect()) - QRect(QPoint(), event->oldSize());
        state->port.resize(size(), devicePixelRatioF());
        Saver saver(state->port);
        state->port.setOrigin(0, 0);
        state->port.invalRgn(uncovered);
        if (state->window.resized) state->window.resized();
    }

    void mousePressEvent(QMouseEvent *event) override { press(event, 1); }
    void mouseDoubleClickEvent(QMouseEvent *event) override { press(event, 2); }
    void mouseMoveEvent(QMouseEvent *event) override {
        if (state->window.mouseMoved) state->window.mouseMoved(point(event->position()));
    }
    // A touchpad tells of a notch in many little parts, and of moves to the side as no distance.
    void wheelEvent(QWheelEvent *event) override {
        constexpr int Notch = QWheelEvent::DefaultDeltasPerStep;
        if (!state->window.wheel) return event->ignore();
        const int distance = event->angleDelta().y();
        if (distance * turned < 0) turned = 0; // the other way begins anew
        turned += distance;
        const int notches = turned / Notch;
        turned %= Notch;
        for (int i = 0; i < std::abs(notches) && state; ++i)
            state->window.wheel(notches > 0 ? Notch : -Notch, modifiers(event));
    }

    bool event(QEvent *event) override {
        if (!state) return QObject::event(event);
        // Tab is a key like any other here, not a step to the next control.
        if (event->type() == QEvent::KeyPress) {
            auto *key = static_cast<QKeyEvent *>(event);
            if (key->key() == Qt::Key_Tab || key->key() == Qt::Key_Backtab) {
                keyPressEvent(key);
                return true;
            }
        }
        if (isWindow() && event->type() == QEvent::WindowActivate) state->activate(true);
        if (isWindow() && event->type() == QEvent::WindowDeactivate) state->activate(false);
        return QWidget::event(event);
    }

    void keyPressEvent(QKeyEvent *event) override {
        static const QList<int> modifierKeys{Qt::Key_Shift, Qt::Key_Control, Qt::Key_Meta,
                                             Qt::Key_Alt,   Qt::Key_AltGr,   Qt::Key_CapsLock};
        if (modifierKeys.contains(event->key())) return;
        KeyPress key{event->key(), 0, modifiers(event), bool(event->modifiers() & Qt::KeypadModifier),
                     keys::isRepeat(*event)};
        // With the Super key it is a command, if a missing one, and no character.
        const Text text = event->modifiers() & Qt::MetaModifier ? Text() : toText(event->text());
        if (text.size() > 1) return typeEach(text, event->modifiers());
        if (text.size() == 1) key.character = text[0];
        if (!state->window.keyDown || !state->window.keyDown(key)) event->ignore();
    }

    // What has been composed of several keys, such as an accent and its letter. As a key of the window it
    // waits for scripts.
    void inputMethodEvent(QInputMethodEvent *event) override {
        // IBus gives a letter again when a dialog takes the keys: it was not typed there.
        if (event->commitString().isEmpty() || QApplication::activeModalWidget()) return;
        QKeyEvent key(QEvent::KeyPress, Qt::Key_unknown, {}, event->commitString());
        QCoreApplication::sendEvent(window()->windowHandle(), &key);
    }

    void focusInEvent(QFocusEvent *event) override {
        QWidget::focusInEvent(event);
        window()->windowHandle()->installEventFilter(this);
    }

    // An accent that was begun is not for what is clicked. Its window sees the click before the keys go
    // elsewhere, where Qt would write down the accent alone.
    bool eventFilter(QObject *receiver, QEvent *event) override {
        if (event->type() == QEvent::MouseButtonPress && hasFocus()) QGuiApplication::inputMethod()->reset();
        return QWidget::eventFilter(receiver, event);
    }

    void closeEvent(QCloseEvent *event) override {
        event->setAccepted(!state->window.closing || state->window.closing());
    }

private:
    State *state;
    int turned = 0; // of the wheel, short of a notch

    // "1/2" for a key that the character set lacks. The first may open a menu, which takes the others.
    void typeEach(const Text &text, Qt::KeyboardModifiers held) {
        QWindow *top = window()->windowHandle();
        for (const char character : text)
            QCoreApplication::postEvent(
                top, new QKeyEvent(QEvent::KeyPress, Qt::Key_unknown, held, toQString(Text(1, character))));
        QCoreApplication::sendPostedEvents(top, QEvent::KeyPress); // before what is typed next
    }

    static Point16 point(const QPointF &p) {
        return {int16_t(std::floor(p.x())), int16_t(std::floor(p.y()))};
    }
    static int modifiers(const QInputEvent *event) { return toModifiers(event->modifiers()); }
    // Buttons at the side mean "back" elsewhere, and the middle one "paste".
    void press(QMouseEvent *event, int clicks) {
        if (event->button() != Qt::LeftButton && event->button() != Qt::RightButton) return;
        const int right = event->button() == Qt::RightButton ? RightButton : 0;
        if (state->window.mouseDown)
            state->window.mouseDown({point(event->position()), modifiers(event) | right, clicks});
    }
};

void Window::State::updateSoon() {
    if (waiting || held > 0) return;
    waiting = true;
    // During a long operation nothing is drawn; asking again at once would keep the processor busy.
    QTimer::singleShot(isPolling() ? 30 : 0, &life, [this] {
        waiting = false;
        if (isPolling()) return updateSoon();
        window.updateNow();
    });
}

static bool isPalette(const Window *w) {
    return w->kind() == WindowKind::Palette || w->kind() == WindowKind::FloatingPalette;
}

Window::Window(WindowKind kind, QWidget *parent, const QString &title)
    : d(std::make_unique<State>(*this, kind)) {
    auto *area = qobject_cast<QMdiArea *>(parent);
    d->inside = new State::Inside(*d, area ? nullptr : parent);
    d->frame = d->inside.data();
    windows.insert(windows.begin(), this);
    if (area) {
        QMdiSubWindow *sub = area->addSubWindow(d->inside);
        d->frame = sub;
        sub->setAttribute(Qt::WA_DeleteOnClose, false);
        // Its own Ctrl+W would make that key ambiguous, and no command would come of it.
        for (QAction *action : sub->systemMenu()->actions())
            if (!action->shortcut().isEmpty()) action->setShortcut(QKeySequence("Ctrl+F4"));
        QObject::connect(sub, &QMdiSubWindow::windowStateChanged, &d->life, [this](auto before, auto now) {
            if ((before ^ now) & Qt::WindowActive) d->activate(now & Qt::WindowActive);
        });
    }
    d->inside->setWindowTitle(title);
    d->port.drawn = [this](const QRect &area) {
        if (d->inside) d->inside->QWidget::update(area);
    };
    d->port.invalidated = [this] { d->updateSoon(); };
}

Window::~Window() {
    std::erase(windows, this);
    activated = nullptr;
    if (d->inside) d->inside->end();
    if (d->frame) d->frame->deleteLater(); // it may be in the middle of its closing
}

WindowKind Window::kind() const {
    return d->kind;
}
Canvas &Window::port() {
    return d->port;
}
QWidget *Window::widget() const {
    return d->inside;
}
QWidget *Window::frame() const {
    return d->frame;
}

void Window::show() {
    d->inside->show();
    d->frame->show();
}

void Window::hide() {
    d->frame->hide();
}
bool Window::isVisible() const {
    return d->frame && d->frame->isVisible() && !d->frame->isMinimized();
}

void Window::select() {
    auto *sub = qobject_cast<QMdiSubWindow *>(d->frame.data());
    d->toFront();
    d->frame->raise();
    if (sub) sub->mdiArea()->setActiveSubWindow(sub);
    // What is being edited inside it has the keys already.
    if (!d->inside->isAncestorOf(d->inside->window()->focusWidget())) d->inside->setFocus();
}

Point16 Window::mouse() {
    return fromScreen(mousePosition());
}
QPoint Window::toScreen(Point16 local) {
    const Point16 p = local - d->port.origin();
    return d->inside->mapToGlobal(QPoint(p.h, p.v));
}
Point16 Window::fromScreen(const QPoint &screen) {
    const QPoint p = d->inside->mapFromGlobal(screen);
    return Point16{int16_t(p.x()), int16_t(p.y())} + d->port.origin();
}

void Window::updateNow() {
    if (d->updating || d->held) return;
    Saver saver(d->port);
    d->port.setOrigin(0, 0);
    const QRegion outdated = d->port.invalid();
    if (outdated.isEmpty()) return;
    d->port.validRgn(outdated);
    d->port.setClip(outdated);
    d->updating = true;
    if (update) update(outdated);
    d->updating = false;
    if (!d->port.invalid().isEmpty()) d->updateSoon(); // its time may have come during this update
}

void Window::holdUpdates(bool hold) {
    d->held = hold;
    if (!hold && !d->port.invalid().isEmpty()) d->updateSoon();
}

bool Window::holdsUpdates() const {
    return d->held;
}

const std::vector<Window *> &Window::list() {
    return windows;
}

// ---- The window list

template <class Wanted> static Window *firstWindow(Window *start, Wanted wanted) {
    auto at = start ? std::find(windows.begin(), windows.end(), start) : windows.begin();
    at = std::find_if(at, windows.end(), wanted);
    return at == windows.end() ? nullptr : *at;
}

Window *FindWindowOfKind(Window *start, bool includeHidden, WindowKind kind) {
    return firstWindow(start, [&](const Window *w) {
        if (!includeHidden && !w->isVisible()) return false;
        return kind == WindowKind::Document ? w->kind() == kind : w->kind() != kind && !isPalette(w);
    });
}

Window *FrontWindow(bool includeHidden) {
    return firstWindow(nullptr, [&](const Window *w) { return includeHidden || w->isVisible(); });
}
Window *FrontNonFloatingWindow() {
    return FindWindowOfKind(nullptr, false, WindowKind::Palette);
}
Window *FrontDocumentWindow() {
    return FindWindowOfKind(nullptr, false, WindowKind::Document);
}
Window *FirstNonDialogWindow() {
    return FindWindowOfKind(nullptr, true, WindowKind::DialogPort);
}

// ---- Following the mouse

bool TrackMouseInRgn(Window &window, const QRegion &region) {
    Canvas &port = window.port();
    window.updateNow(); // else the picture below would bring back what is outdated
    const QImage before = port.image().copy();
    bool pressed = false;
    const auto show = [&](bool inside) {
        if (inside == pressed) return;
        pressed = inside;
        Saver saver(port);
        port.addClip(region);
        const Rect16 all = port.bounds();
        if (pressed)
            port.painter().fillRect(toQRect(all), QColor(0, 0, 0, 60));
        else
            port.painter().drawImage(all.left, all.top, before);
    };
    const auto inside = [&] {
        const Point16 p = window.mouse();
        return region.contains(QPoint(p.h, p.v));
    };
    do
        show(inside());
    while (StillDown());
    const bool released = inside();
    if (released) Delay(4); // long enough to be seen
    show(false);
    return released;
}

bool TrackMouseInRect(Window &window, const Rect16 &rect) {
    return TrackMouseInRgn(window, toQRect(rect));
}

// ---- Scroll bars

struct ScrollBar::State {
    QPointer<QScrollBar> bar;
    int32_t value = 0;
};

ScrollBar::ScrollBar(Window &window, bool vertical) : d(std::make_unique<State>()) {
    d->bar = new QScrollBar(vertical ? Qt::Vertical : Qt::Horizontal, window.widget());
    d->bar->setTracking(false);
    d->bar->setCursor(Qt::ArrowCursor);
    QObject::connect(d->bar, &QScrollBar::actionTriggered, d->bar, [this](int action) {
        static const std::pair<int, Part> parts[] = {{QAbstractSlider::SliderSingleStepSub, LineUp},
                                                     {QAbstractSlider::SliderSingleStepAdd, LineDown},
                                                     {QAbstractSlider::SliderPageStepSub, PageUp},
                                                     {QAbstractSlider::SliderPageStepAdd, PageDown}};
        for (const auto &[qt, part] : parts)
            if (action == qt) {
                d->bar->setSliderPosition(d->value); // whoever scrolls sets the new value
                if (scroll) scroll(part);
            }
    });
    QObject::connect(d->bar, &QScrollBar::valueChanged, d->bar, [this](int value) {
        if (value == d->value) return;
        d->value = value;
        if (scroll) scroll(Thumb);
    });
}

ScrollBar::~ScrollBar() {
    delete d->bar;
}

void ScrollBar::setRect(const Rect16 &rect) {
    d->bar->setGeometry(toQRect(rect));
}
void ScrollBar::setVisible(bool visible) {
    d->bar->setVisible(visible);
}
void ScrollBar::setEnabled(bool enabled) {
    d->bar->setEnabled(enabled);
}

void ScrollBar::setMaximum(int32_t maximum, int32_t page) {
    d->value = std::min(d->value, std::max(0, maximum));
    d->bar->setRange(0, std::max(0, maximum));
    d->bar->setPageStep(std::max(1, page));
}

void ScrollBar::setValue(int32_t value) {
    d->value = std::clamp(value, 0, d->bar->maximum());
    d->bar->setValue(d->value);
}

int32_t ScrollBar::value() const {
    return d->value;
}
int32_t ScrollBar::maximum() const {
    return d->bar->maximum();
}
QWidget *ScrollBar::widget() const {
    return d->bar;
}

} // namespace toolbox
