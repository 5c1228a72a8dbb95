// Objects that are edited here: in the host's window, with their menus and tools in its frame, or in a window
// of their own.
#include "embedding/object.h"

#include <QAction>
#include <QApplication>
#include <QCloseEvent>
#include <QKeyEvent>
#include <QMainWindow>
#include <QMenu>
#include <QMenuBar>
#include <QScrollArea>
#include <QToolBar>

using namespace embedding;

namespace {

// The host's menu bar while an object is edited: its first group and its windows stay, the object's menus
// come between.
class JoinedMenus {
public:
    JoinedMenus(const std::vector<QMenu *> &menus, const QString &application) {
        const Frame &frame = embedding::application().frame;
        m_bar = frame.bar;
        if (!m_bar) return;
        const QList<QAction *> former = m_bar->actions();
        QAction *file = former.value(frame.fileMenu), *windows = former.value(frame.windowMenu);
        for (QAction *action : former) {
            if (action == file || action == windows || !action->isVisible()) continue;
            action->setVisible(false);
            m_hidden.push_back(action);
        }
        for (QMenu *menu : menus) {
            m_bar->insertMenu(windows, menu);
            m_added.push_back(menu->menuAction());
        }
        if (file && file->menu() && !file->menu()->actions().isEmpty())
            rename(file->menu()->actions().last(), application);
    }
    ~JoinedMenus() {
        if (!m_bar) return;
        for (const QPointer<QAction> &action : m_added)
            m_bar->removeAction(action);
        for (const QPointer<QAction> &action : m_hidden) {
            if (action) action->setVisible(true);
        }
        if (m_last) m_last->setText(m_lastText);
    }

private:
    // The way out names what it ends: "Esci" becomes "Esci Varelo". Its key follows a tab.
    void rename(QAction *last, const QString &application) {
        m_last = last;
        m_lastText = last->text();
        const qsizetype tab = m_lastText.indexOf('\t');
        last->setText(tab < 0 ? m_lastText + ' ' + application
                              : m_lastText.left(tab) + ' ' + application + m_lastText.mid(tab));
    }

    QPointer<QMenuBar> m_bar;
    std::vector<QPointer<QAction>> m_hidden, m_added;
    QPointer<QAction> m_last;
    QString m_lastText;
};

class InFrame : public EditorPlace, public QObject {
public:
    InFrame(TbOleObject &object, const Editor &editor)
        : m_object(object), m_editor(editor), m_room(new QWidget(object.document.window)) {
        Frame &frame = application().frame;
        frame.inPlace = &object;
        m_room->setObjectName("object");
        editor.view->setParent(m_room);
        follow();
        show(true);
        m_room->show();
        editor.view->show();
        editor.view->installEventFilter(this);
        object.document.window->setFocusProxy(editor.view); // there Delete would clear the whole object
        editor.view->setFocus();
    }
    ~InFrame() override {
        const QPointer<QWidget> window = m_object.document.window;
        show(false);
        m_editor.view->removeEventFilter(this);
        m_editor.view->hide();
        m_editor.view->setParent(nullptr);
        delete m_room;
        application().frame.inPlace = nullptr;
        if (!window) return;
        window->setFocusProxy(nullptr);
        window->setFocus();
    }
    bool isInPlace() const override { return true; }

    // The host knows where the object is, and how much of it can be seen.
    void follow() override {
        TbOleMessage asked{};
        asked.message = TbOleMsgGetWindowContext;
        asked.window = m_object.document.window;
        asked.object = &m_object;
        tellHost(asked);
        if (!m_room) return;
        const QRect place = fromTbOleRect(asked.position), seen = place & fromTbOleRect(asked.clip);
        m_room->setGeometry(seen);
        m_editor.view->setGeometry(place.translated(-seen.topLeft()));
    }

    void show(bool front) override {
        if (front == bool(m_menus)) return;
        m_menus = nullptr;
        QMainWindow *window = application().frame.window;
        if (m_editor.tools && window) window->removeToolBar(m_editor.tools);
        if (m_editor.tools) m_editor.tools->setParent(nullptr);
        if (!front) return;
        m_menus = std::make_unique<JoinedMenus>(m_editor.menus, application().name);
        focus(); // back from another window
        if (!m_editor.tools || !window) return;
        const TbOleRect &space = application().frame.space;
        const int height = m_editor.tools->sizeHint().height();
        if (height > std::max(space.top, space.bottom)) return;
        window->addToolBar(height > space.top ? Qt::BottomToolBarArea : Qt::TopToolBarArea, m_editor.tools);
        m_editor.tools->show();
    }
    void focus() override { m_editor.view->setFocus(); }

protected:
    bool eventFilter(QObject *watched, QEvent *event) override {
        const bool key = event->type() == QEvent::KeyPress || event->type() == QEvent::ShortcutOverride;
        if (!key || static_cast<QKeyEvent *>(event)->key() != Qt::Key_Escape)
            return QObject::eventFilter(watched, event);
        event->accept();
        // Not while the view is at work.
        if (event->type() == QEvent::KeyPress)
            QMetaObject::invokeMethod(this, [this] { m_object.endEditing(); }, Qt::QueuedConnection);
        return true;
    }

private:
    TbOleObject &m_object;
    const Editor m_editor;
    QPointer<QWidget> m_room; // shows the part of the object that is not scrolled away
    std::unique_ptr<JoinedMenus> m_menus;
};

class OwnWindow : public EditorPlace, public QMainWindow {
public:
    OwnWindow(TbOleObject &object, const Editor &editor)
        : QMainWindow(application().frame.window), m_object(object), m_editor(editor) {
        setObjectName("objectWindow");
        setWindowTitle(object.server->title() + " - " + application().name);
        setCentralWidget(editor.view);
        for (QMenu *menu : editor.menus)
            menuBar()->addMenu(menu);
        if (editor.tools) addToolBar(editor.tools);
        resize(640, 420);
        QMainWindow::show();
        editor.view->show();
        editor.view->setFocus();
    }
    ~OwnWindow() override {
        takeCentralWidget();
        m_editor.view->hide();
        m_editor.view->setParent(nullptr);
        if (m_editor.tools) m_editor.tools->setParent(nullptr);
        for (QMenu *menu : m_editor.menus)
            menuBar()->removeAction(menu->menuAction());
    }
    bool isInPlace() const override { return false; }
    void focus() override { activateWindow(); }
    void raise() override {
        QMainWindow::raise();
        activateWindow();
    }

protected:
    void closeEvent(QCloseEvent *event) override {
        event->ignore(); // it goes with the place
        QMetaObject::invokeMethod(this, [this] { m_object.endEditing(); }, Qt::QueuedConnection);
    }

private:
    TbOleObject &m_object;
    const Editor m_editor;
};

} // namespace

Error TbOleObject::edit(const Editor &editor, bool ownWindow) {
    if (place) {
        place->raise();
        place->focus();
        return Error::None;
    }
    const bool inPlace = !ownWindow && aspect == TbOleContent && !isListed(type(), "NoInplace");
    if (inPlace) {
        if (TbOleObject *other = application().frame.inPlace) other->endEditing();
        place = std::make_unique<InFrame>(*this, editor);
        tell(TbOleMsgInPlaceActive, 1);
    } else {
        shown(true, {});
        place = std::make_unique<OwnWindow>(*this, editor);
    }
    return Error::None;
}

void TbOleObject::endEditing() {
    if (!place) return;
    const bool inPlace = place->isInPlace(), told = !std::exchange(quiet, false);
    place = nullptr;
    server->edited();
    saveIfDirty();
    extentStale = true;
    if (inPlace) tell(TbOleMsgInPlaceActive, 0);
    tellChanged(0);
    if (!inPlace) {
        store();
        shown(false, {});
    } else if (told) {
        tell(TbOleMsgUIDeactivated);
    }
}

int32_t TbOleIsInPlaceActive(TbOleObject *object) {
    return object && object->place && object->place->isInPlace();
}

int32_t TbOleIsInPlaceUIActive(TbOleObject *object) {
    return TbOleIsInPlaceActive(object);
}

QWidget *TbOleGetInPlaceHwnd(TbOleObject *object) {
    return TbOleIsInPlaceActive(object) ? object->document.window.data() : nullptr;
}

int32_t TbOleInPlaceDeactivate(TbOleObject *object) {
    if (TbOleIsInPlaceActive(object)) object->endEditing();
    return TbOleClearFrameIPVars();
}

int32_t TbOleUIDeactivate(TbOleObject *object, int32_t quiet) {
    if (!object) return 0;
    if (TbOleIsInPlaceActive(object)) {
        object->quiet = quiet;
        object->endEditing();
    }
    return 1;
}

int32_t TbOleReactivateAndUndo(TbOleObject *) {
    return 0;
} // objects keep nothing to undo once they are left

int32_t TbOleOnIPDocWindowActivate(TbOleObject *object, int32_t active) {
    if (!TbOleIsInPlaceActive(object)) return 0;
    object->place->show(active);
    return 1;
}
