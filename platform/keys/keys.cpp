#include "platform/keys/keys.h"

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QAccessible>
#include <QComboBox>
#include <QDialog>
#include <QGroupBox>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QPointer>
#include <QPushButton>
#include <QStyleHints>
#include <QTextBoundaryFinder>
#include <QWindow>
#include <algorithm>
#include <dlfcn.h>

namespace keys {

namespace {

// Qt lets a moment pass between an access key and its click: Return would find what was chosen before, and
// what is typed behind an answer would still go to the question.
class ClicksAtOnce : public QObject {
protected:
    bool eventFilter(QObject *object, QEvent *event) override {
        if (event->type() != QEvent::Shortcut || static_cast<QShortcutEvent *>(event)->isAmbiguous())
            return false;
        auto &button = static_cast<QAbstractButton &>(*object);
        if (button.isCheckable() && button.focusPolicy() & Qt::ClickFocus) button.setFocus();
        button.click();
        return true;
    }
};

// GNOME has Return press check boxes and open lists, and group boxes keep it from all that lies in them.
// Where no button is the default one, Return may have a meaning of its own.
bool isForDefaultButton(QObject *object, const QKeyEvent &press) {
    if (press.key() != Qt::Key_Return && press.key() != Qt::Key_Enter) return false;
    const auto *list = qobject_cast<QComboBox *>(object);
    const bool isBox = qobject_cast<QAbstractButton *>(object) && !qobject_cast<QPushButton *>(object);
    if (!isBox && !(list && !list->isEditable()) && !qobject_cast<QGroupBox *>(object)) return false;
    const auto *dialog = qobject_cast<QDialog *>(static_cast<QWidget *>(object)->window());
    return dialog && std::ranges::any_of(dialog->findChildren<QPushButton *>(), &QPushButton::isDefault);
}

// Since version 6.8 Qt opens a list where it was left: on what somebody passed over before Escape. A choice
// that was just made is told behind the closing.
void markChoiceAgain(const QObject &closed) {
    auto *list = qobject_cast<QComboBox *>(closed.parent());
    if (!list || list->view()->parent() != &closed) return;
    const auto mark = [list] {
        const QModelIndex choice =
            list->model()->index(list->currentIndex(), list->modelColumn(), list->rootModelIndex());
        // Not by the view: without a choice it would no longer open on its first row.
        list->view()->selectionModel()->setCurrentIndex(choice, QItemSelectionModel::ClearAndSelect);
    };
    QMetaObject::invokeMethod(list, mark, Qt::QueuedConnection);
}

// Not to be judged again. Of the second of two Qt tells by a press that widgets do not get, and by the double
// click that they get in its place.
struct Judged : QMouseEvent {
    Judged(const QMouseEvent &press, Type type, bool isSecond) : QMouseEvent(press) {
        t = type;
        m_doubleClick = isSecond;
        m_source = Qt::MouseEventSynthesizedByApplication;
    }
};

class Watch : public QObject {
public:
    using QObject::QObject;

    // X tells of a repeat by a release and a press of one time. Qt looks for the press as the release
    // arrives, and it may not be there yet.
    bool isRepeat(const QKeyEvent &press) const {
        const bool known = press.timestamp() != 0;
        return press.isAutoRepeat() ||
               (known && press.timestamp() == releasedAt_ && press.key() == released_);
    }

    bool eventFilter(QObject *object, QEvent *event) override {
        switch (event->type()) {
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonDblClick:
        case QEvent::MouseMove:
            return object->isWindowType() &&
                   isSentAnew(static_cast<QWindow &>(*object), static_cast<QMouseEvent &>(*event));
        case QEvent::KeyRelease:
            released_ = static_cast<QKeyEvent *>(event)->key();
            releasedAt_ = static_cast<QKeyEvent *>(event)->timestamp();
            repeats_ = false; // a shortcut that comes without its press was kept back, and judged before
            return false;
        case QEvent::KeyPress:
            if (!isForDefaultButton(object, *static_cast<QKeyEvent *>(event))) return false;
            event->ignore(); // Qt goes on to what lies around it, up to the dialog
            return true;
        case QEvent::ShortcutOverride: // comes before the shortcut
            repeats_ = isRepeat(*static_cast<QKeyEvent *>(event));
            return false;
        case QEvent::Shortcut:
            if (repeats_ && !object->property("autoRepeat").toBool()) return true;
            // The button's own filter comes last: those of the application may keep the key for later.
            if (qobject_cast<QAbstractButton *>(object)) object->installEventFilter(&clicksAtOnce_);
            return false;
        case QEvent::Hide:
            markChoiceAgain(*object);
            return false;
        case QEvent::Wheel: // would choose what nobody looks at
            if (!qobject_cast<QComboBox *>(object)) return false;
            event->ignore(); // what lies around it may scroll
            return true;
        default:
            return false;
        }
    }

private:
    int released_ = 0;
    quint64 releasedAt_ = 0;
    bool repeats_ = false;
    ClicksAtOnce clicksAtOnce_;

    QPointer<QWindow> clicked_; // by the first of two
    Qt::MouseButton button_ = Qt::NoButton;
    quint64 clickedAt_ = 0;
    QPointF place_;

    // Newer versions of Qt see a double click only where both presses come to one window. What the first one
    // has opened, or what lies behind a list that it has closed, would take the second for a first. Of taps
    // older versions make none, newer ones one of any two, however far apart.
    bool isSentAnew(QWindow &window, const QMouseEvent &mouse) {
        if (mouse.source() == Qt::MouseEventSynthesizedByApplication) return false; // passed on
        const QStyleHints &hints = *QGuiApplication::styleHints();
        const bool isTap = mouse.source() == Qt::MouseEventSynthesizedByQt;
        const QPointF way = mouse.globalPosition() - place_;
        const bool isNear =
            isTap ? std::max(std::abs(way.x()), std::abs(way.y())) <= hints.touchDoubleTapDistance()
                  : way.manhattanLength() <= 2 * hints.mouseDoubleClickDistance();
        if (isTap && !isNear) button_ = Qt::NoButton; // the finger drags, or taps elsewhere
        if (mouse.type() != QEvent::MouseButtonPress)
            return isTap && mouse.type() == QEvent::MouseButtonDblClick;
        const bool isSecond =
            (isTap || clicked_ != &window) && mouse.button() == button_ && mouse.timestamp() > clickedAt_ &&
            mouse.timestamp() - clickedAt_ < quint64(hints.mouseDoubleClickInterval()) && isNear;
        if (!isSecond) {
            clicked_ = &window;
            button_ = mouse.button();
            clickedAt_ = mouse.timestamp();
            place_ = mouse.globalPosition();
        } else if (isTap) {
            button_ = Qt::NoButton; // a third one is a first again
        }
        if (!isTap && (!isSecond || isSecondClick(mouse))) return false;
        const QPointer<QWindow> there(&window);
        Judged press(mouse, QEvent::MouseButtonPress, isSecond),
            twice(mouse, QEvent::MouseButtonDblClick, true);
        qApp->notify(there, &press);
        if (isSecond && there) qApp->notify(there, &twice);
        return true;
    }
};

QPointer<Watch> current; // goes with the application

} // namespace

// As in Xlib.h, whose macros have the names of Qt's events.
extern "C" int (*XSetIOErrorHandler(int (*)(struct _XDisplay *)))(struct _XDisplay *);

void preferX() {
    qAddPreRoutine([] { XSetIOErrorHandler(nullptr); }); // GTK, which some desktops bring, has set its own
    static constexpr char Choice[] = "QT_QPA_PLATFORM";
    if (!qEnvironmentVariableIsSet("WAYLAND_DISPLAY") || !qEnvironmentVariableIsEmpty(Choice)) return;
    qputenv(Choice, "xcb;wayland");
    qAddPreRoutine([] { qunsetenv(Choice); }); // the screen is chosen by then
}

void watch() {
    if (!current) current = new Watch(qApp);
    qApp->installEventFilter(current); // again: in front of all others
}

bool isRepeat(const QKeyEvent &press) {
    return current ? current->isRepeat(press) : press.isAutoRepeat();
}

bool isSecondClick(const QEvent &press) {
    return press.type() == QEvent::MouseButtonDblClick ||
           static_cast<const QMouseEvent &>(press).flags() & Qt::MouseEventCreatedDoubleClick;
}

void passClick(const QPointF &pressed, const QMouseEvent &release) {
    const QPointer<QWindow> below = QGuiApplication::topLevelAt(pressed.toPoint());
    const auto pass = [&](QEvent::Type type, const QPointF &at, Qt::MouseButtons held) {
        if (!below) return;
        const QPointF place = below->mapFromGlobal(at);
        QMouseEvent passed(type, place, place, at, release.button(), held, release.modifiers(),
                           Qt::MouseEventSynthesizedByApplication);
        passed.setTimestamp(release.timestamp()); // else the next click is not the second of two
        QCoreApplication::sendEvent(below, &passed);
    };
    pass(QEvent::MouseButtonPress, pressed, release.button());
    pass(QEvent::MouseButtonRelease, release.globalPosition(), Qt::NoButton);
}

} // namespace keys

// A screen reader asks for the word or sentence at the end of a text, or for the word at its start where that
// is a sign such as "-", and Qt would look for it for ever. Qt's own widgets ask here, as a program's
// functions go before those of its libraries. In a file of its own this one might not be linked, since no
// line of the program calls it.
QString QAccessibleTextInterface::textAtOffset(int offset, QAccessible::TextBoundaryType unit, int *start,
                                               int *end) const {
    using Replaced =
        QString (*)(const QAccessibleTextInterface *, int, QAccessible::TextBoundaryType, int *, int *);
    static const auto replaced = reinterpret_cast<Replaced>(dlsym(
        RTLD_NEXT, "_ZNK24QAccessibleTextInterface12textAtOffsetEiN11QAccessible16TextBoundaryTypeEPiS2_"));
    const bool isWord = unit == QAccessible::WordBoundary;
    const QString all = text(0, characterCount());
    const int size = int(all.size());
    if ((!isWord && unit != QAccessible::SentenceBoundary) || size == 0 || offset < -1 || offset > size)
        return replaced(this, offset, unit, start, end);
    QTextBoundaryFinder parts(isWord ? QTextBoundaryFinder::Word : QTextBoundaryFinder::Sentence, all);
    const auto isEdge = [&](int place) {
        parts.setPosition(place);
        return place == 0 || place == size ||
               parts.boundaryReasons() & (QTextBoundaryFinder::StartOfItem | QTextBoundaryFinder::EndOfItem);
    };
    *start = offset == -1 || offset == size ? size - 1 : offset; // behind the end it is the last one
    while (!isEdge(*start))
        --*start;
    *end = *start + 1;
    while (!isEdge(*end))
        ++*end;
    return all.mid(*start, *end - *start);
}
