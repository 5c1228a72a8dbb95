#include "platform/forms/forms.h"

#include "platform/keys/keys.h"

#include <QAbstractButton>
#include <QApplication>
#include <QKeyEvent>
#include <QLabel>
#include <QLibraryInfo>
#include <QLocale>
#include <QMenu>
#include <QMenuBar>
#include <QPointer>
#include <QProxyStyle>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QStyleFactory>
#include <QTimer>
#include <QTranslator>
#include <QVBoxLayout>
#include <QWindow>

namespace forms {

namespace {

// Combo lists open below their field and scroll, instead of covering it with a menu of all voices.
class Style : public QProxyStyle {
public:
    Style() : QProxyStyle("Fusion") {}
    int styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget,
                  QStyleHintReturn *result) const override {
        return hint == SH_ComboBox_Popup ? 0 : QProxyStyle::styleHint(hint, option, widget, result);
    }
};

// A key held down presses one button: what opens then is another question. In dialogs only a text of several
// lines takes Return again and again, and anywhere only the one where it was pressed.
class HeldKeys : public QObject {
public:
    using QObject::QObject;
    bool eventFilter(QObject *object, QEvent *event) override {
        if (event->type() != QEvent::KeyPress || !object->isWidgetType()) return false;
        const auto &key = *static_cast<QKeyEvent *>(event);
        const bool enter = key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter;
        if (!enter && key.key() != Qt::Key_Space) return false;
        if (!keys::isRepeat(key)) {
            pressedAt_ = object;
            return false;
        }
        if (qobject_cast<QAbstractButton *>(object)) return true;
        if (qobject_cast<QPlainTextEdit *>(object)) return enter && object != pressedAt_;
        return enter && qobject_cast<QDialog *>(static_cast<QWidget *>(object)->window());
    }

private:
    QPointer<QObject> pressedAt_;
};

// An access key that nothing in the window has would type its letter there, or choose a voice that begins
// with it.
class StrayAccessKeys : public QObject {
public:
    using QObject::QObject;
    bool eventFilter(QObject *object, QEvent *event) override {
        if (event->type() != QEvent::KeyPress || !object->isWidgetType()) return false;
        const auto &key = *static_cast<QKeyEvent *>(event);
        const auto held = key.modifiers() & (Qt::AltModifier | Qt::ControlModifier); // both are AltGr to some
        return held == Qt::AltModifier && !key.text().isEmpty() && key.text().at(0).isPrint() &&
               !qobject_cast<QMenu *>(object) && !qobject_cast<QMenuBar *>(object);
    }
};

// The second click of two is for the window that got the first one. What has opened under the mouse since, or
// came to light, nobody has seen yet.
class SecondClicks : public QObject {
public:
    using QObject::QObject;
    bool eventFilter(QObject *object, QEvent *event) override {
        const bool presses =
            event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonDblClick;
        if (!presses || !object->isWindowType()) return false;
        // Lists and menus judge for themselves.
        if (keys::isSecondClick(*event) && object != pressed_ &&
            static_cast<QWindow *>(object)->type() != Qt::Popup)
            return true;
        pressed_ = object;
        return false;
    }

private:
    QPointer<QObject> pressed_;
};

struct Flash {
    QPointer<QWidget> button;
    QPalette own;
    QTimer timer;
};

Flash &flash() {
    static auto *state =
        new Flash; // outlives the application object, as a timer must not be destroyed after it
    return *state;
}

} // namespace

void prepareApplication() {
    QLocale::setDefault(QLocale(QLocale::Italian, QLocale::Italy));
    static QTranslator translator;
    if (translator.load("qtbase_it", QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QCoreApplication::installTranslator(&translator);
    QApplication::setStyle(new Style);
    QApplication::setPalette(QApplication::style()->standardPalette());
    QFont font;
    font.setFamilies({"Liberation Sans", "DejaVu Sans"});
    font.setPointSizeF(9);
    QApplication::setFont(font);
    qApp->installEventFilter(new SecondClicks(qApp));
    keys::watch();
    qApp->installEventFilter(new HeldKeys(qApp));
    qApp->installEventFilter(new StrayAccessKeys(qApp));
}

QString ink(QColor colour) {
    const bool isDark = QApplication::palette().window().color().lightness() < 128;
    if (isDark) colour = QColor::fromHslF(colour.hslHueF(), colour.hslSaturationF(), 1 - colour.lightnessF());
    return colour.name();
}

void nameFields(QWidget *page) {
    for (QLabel *label : page->findChildren<QLabel *>()) {
        const QObjectList &siblings = label->parent()->children();
        auto *next = qobject_cast<QWidget *>(siblings.value(siblings.indexOf(label) + 1));
        const bool isField = qobject_cast<QLineEdit *>(next) || qobject_cast<QComboBox *>(next) ||
                             qobject_cast<QPlainTextEdit *>(next);
        if (!isField || label->buddy() || label->text().isEmpty()) continue;
        label->setText(label->text().replace('&', "&&")); // it made no access key, and makes none now
        label->setBuddy(next);
    }
    // Of a list Qt tells no other name than its label.
    for (auto *list : page->findChildren<QComboBox *>()) {
        if (list->accessibleName().isEmpty()) continue;
        auto *label = new QLabel(list->accessibleName(), list->parentWidget());
        label->hide();
        label->setBuddy(list);
        list->setAccessibleName({});
    }
}

QScrollArea *scrollable(QWidget *page) {
    auto *area = new QScrollArea;
    area->setFrameShape(QFrame::NoFrame);
    area->setWidgetResizable(true);
    area->setFocusPolicy(Qt::NoFocus); // the keys stay with the fields
    area->setWidget(page);
    QObject::connect(qApp, &QApplication::focusChanged, area, [area](QWidget *, QWidget *field) {
        if (field && area->isAncestorOf(field)) area->ensureWidgetVisible(field);
    });
    return area;
}

// ---- Dialog

Dialog::Dialog(const QString &name, const QString &caption, QWidget *owner) : QDialog(owner) {
    setObjectName(name);
    setWindowTitle(caption);
}

void Dialog::showModal() {
    exec();
    // Some window managers leave the keys to none when a question was answered just before.
    if (parentWidget()) parentWidget()->window()->activateWindow();
}

void Dialog::setVisible(bool visible) {
    if (visible && !isVisible()) fitScreen();
    QDialog::setVisible(visible);
}

void Dialog::fitScreen() {
    const QSize room = roomOnScreen(this);
    if (!layout()) return;
    const bool fixed = layout()->sizeConstraint() == QLayout::SetFixedSize;
    const QSize needed = fixed ? layout()->totalSizeHint() : layout()->totalMinimumSize();
    if (needed.width() > room.width() || needed.height() > room.height()) {
        QLayout *contents = layout();
        contents->setSizeConstraint(QLayout::SetDefaultConstraint);
        setMinimumSize(0, 0);
        setMaximumSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
        auto *page = new QWidget;
        page->setLayout(contents); // takes the controls along
        QScrollArea *area = scrollable(page);
        auto *outer = new QVBoxLayout(this);
        outer->setContentsMargins(0, 0, 0, 0);
        outer->addWidget(area);
        const int bar = area->verticalScrollBar()->sizeHint().width();
        resize(needed.expandedTo(fixed ? QSize() : size()) + QSize(bar, bar));
    }
    // One without a size of its own takes that of its contents when it shows.
    if (testAttribute(Qt::WA_Resized)) resize(size().boundedTo(room));
}

void Dialog::reject() {
    if (cancelled()) QDialog::reject();
}

void Dialog::showEvent(QShowEvent *event) {
    for (auto *button : findChildren<QPushButton *>())
        if (!button->isDefault()) button->setAutoDefault(false);
    nameFields(this);
    QDialog::showEvent(event);
}

void Dialog::keyPressEvent(QKeyEvent *event) {
    const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    auto *button = qobject_cast<QAbstractButton *>(focusWidget());
    if (enter && button && button->hasFocus() && !button->isCheckable()) return button->click();
    QDialog::keyPressEvent(event);
}

QWidget *activeOwner() {
    QWidgetList windows{QApplication::activeWindow(), QApplication::activeModalWidget()};
    for (QWidget *window : QApplication::topLevelWidgets())
        if (window->windowType() == Qt::Window && !window->parentWidget()) windows += window;
    for (QWidget *window : std::as_const(windows))
        if (window && window->isVisible() && !window->testAttribute(Qt::WA_DeleteOnClose)) return window;
    return nullptr;
}

QSize roomOnScreen(const QWidget *window) {
    constexpr QSize frame(4, 30);
    return window->screen()->availableSize() - frame;
}

void centreOnScreen(QWidget *window) {
    const QRect area = window->screen()->availableGeometry();
    window->move(area.center() - QPoint(window->width() / 2, window->height() / 2));
}

// ---- Flashing

void startFlash(QWidget *button, const QColor &colour, int milliseconds) {
    stopFlash();
    Flash &state = flash();
    state.button = button;
    state.own = button->palette();
    state.timer.disconnect();
    QObject::connect(&state.timer, &QTimer::timeout, [&state, colour] {
        if (!state.button) return state.timer.stop();
        QPalette palette = state.own;
        if (state.button->palette() == state.own) {
            palette.setColor(QPalette::ButtonText, colour);
            palette.setColor(QPalette::WindowText, colour);
        }
        state.button->setPalette(palette);
    });
    state.timer.start(milliseconds);
}

void stopFlash() {
    Flash &state = flash();
    state.timer.stop();
    if (state.button) state.button->setPalette(state.own);
    state.button = nullptr;
}

} // namespace forms
