#include "platform/keys/keys.h"
#include "platform/resources/resources.h"
#include "runtime/documents/missing.h"
#include "runtime/documents/replacingfile.h"
#include "runtime/windows/clicks.h"
#include "runtime/windows/order.h"
#include "runtime/windows/unseen.h"
#include "runtime/windows/view.h"

#include <QApplication>
#include <QCloseEvent>
#include <QFileInfo>
#include <QKeyEvent>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMenuBar>
#include <QMimeData>
#include <QTabBar>
#include <QTimer>
#include <QWindow>
#include <algorithm>
#include <cmath>
#include <set>

namespace windows {
namespace {

Frame *theFrame = nullptr;
std::set<std::string> closedFiles; // by their paths

const QString Program = "Vorina-Soluzione";

QStringList filesIn(const QDropEvent &event) {
    QStringList files;
    for (const QUrl &url : event.mimeData()->urls())
        if (url.isLocalFile()) files.append(url.toLocalFile());
    return files;
}

} // namespace

struct Frame::State : Observer {
    State(Frame &frame, bool kiosk) : frame(frame), kiosk(kiosk), area(new QMdiArea(&frame)) {}

    View *view(const Document &document) {
        const auto found = views.find(document.id());
        return found == views.end() ? nullptr : found->second.get();
    }
    View *front() {
        QMdiSubWindow *active = area->activeSubWindow();
        if (!active) active = area->currentSubWindow();
        if (!active || active->isMinimized()) return nullptr; // nobody sees what would happen there
        for (const auto &[id, view] : views)
            if (view->subWindow() == active) return view.get();
        return nullptr;
    }

    // Nobody finds a window that is going.
    void forget(int document) { const auto gone = views.extract(document); }

    // Files of one name are told apart as soon as there are two, seen or not: the rows of last year's orders
    // would be taken for those of this year's.
    void showTitles() {
        for (const auto &[id, view] : views) {
            const QString title = titleAmongOpen(view->document());
            view->subWindow()->setWindowTitle(
                view->document().readOnly() ? title + toQString(GetIndString(3001, 18)) : title);
        }
        showFrontTitle();
        showTabs();
    }
    void showTitlesSoon() { // a file that closes is still open
        QTimer::singleShot(0, &frame, [this] { showTitles(); });
    }
    void showFrontTitle() {
        View *front = this->front();
        frame.setWindowTitle(front ? front->subWindow()->windowTitle() + " - " + Program : Program);
    }
    void showTabs() {
        auto *tabs = area->findChild<QTabBar *>();
        if (!tabs) return;
        tabs->setExpanding(false);
        tabs->setIconSize(QSize(1, 1)); // all would have the program's
        const QList<QMdiSubWindow *> windows = area->subWindowList();
        for (int i = 0; i < windows.size(); ++i) // titles show "&" as it is
            tabs->setTabText(i, doubleAmpersands(windows[i]->windowTitle()));
        // The area keeps their room, hidden or not.
        tabs->setStyleSheet(
            views.size() > 1 && !kiosk ? "" : "QTabBar::tab { height: 0; margin: 0; padding: 0; border: 0 }");
        // It gives the tabs their room then, and only the second time the rest to what fills it.
        for (int i = 0; i < 2; ++i) {
            QResizeEvent measure(area->viewport()->size(), area->viewport()->size());
            QApplication::sendEvent(area->viewport(), &measure);
        }
    }

    void opened(Document &) override {
        for (const auto &[id, view] : views)
            view->fileOpened();
        showTitlesSoon();
    }
    void closing(Document &document) override {
        bool filled = area->viewMode() == QMdiArea::TabbedView;
        if (View *view = this->view(document)) {
            view->rememberPlace();
            filled |= view->subWindow()->isMaximized();
            if (view == front()) {
                frame.holdWindows(false); // else none of the others can take its place
                showFormer(*view);
            }
        }
        closedFiles.insert(document.path());
        forget(document.id());
        for (const auto &[id, view] : views)
            view->fileClosed();
        if (!front()) frame.minimizedOrBack(); // the next one may be small
        // The area gives the next one the size that it would have beside others.
        if (View *next = front(); next && filled) next->subWindow()->showMaximized();
        showTitlesSoon();
    }
    void changed(const std::vector<Change> &changes) override {
        for (const Change &change : changes) {
            const bool isUnseen = change.kind <= Change::Deleted && !views.contains(change.document);
            // In another one's portal people use it again.
            if (const Document *used = isUnseen ? documentById(change.document) : nullptr)
                closedFiles.erase(used->path());
        }
        for (const auto &[id, view] : views)
            view->changed(changes);
    }

    void frontChanged() {
        View *front = this->front();
        if (front) front->staysBehind = false;
        showFrontTitle();
        // Else the first box beside its contents would have the keys.
        const int id = front ? front->document().id() : shown;
        if (std::exchange(shown, id) != id) front->window().widget()->setFocus();
        // What is typed elsewhere has to be accepted first. Asked later: the area is still about to change.
        if (front && ActiveEdit::isActive() && ActiveEdit::host() != front)
            startSoon(&frame, [this] { leaveOther(); });
        if (frame.windowChanged) frame.windowChanged();
    }

    // A press into another file's window brings that to the front, and the record there into use, but when
    // the edit refuses to be left. True: it goes no further.
    bool keepsPress(const QMouseEvent &press) {
        const QPointer<QWidget> pressed = frame.childAt(press.position().toPoint());
        if (!pressed || isOccupied() || dialogs::isDialogUp() || isScriptRunning()) return false;
        const auto wanted = std::ranges::find_if(views, [&](const auto &each) {
            const QMdiSubWindow *window = each.second->subWindow();
            return window == pressed || window->isAncestorOf(pressed);
        });
        if (wanted == views.end() || wanted->second.get() == front()) return false;
        const QMdiSubWindow *window = wanted->second->subWindow();
        if (!window->isEnabled() || window->isMinimized()) return false;
        const int id = wanted->first;
        const Clicked clicked = wanted->second->clickedAt(pressed, press.globalPosition().toPoint());
        if (!ActiveEdit::leave()) return true;
        const auto found = views.find(id);
        if (found == views.end()) return true;
        found->second->toFront();
        found->second->use(clicked);
        // Its title can be dragged at once, unless a question has got the release.
        return pressed != window || !QApplication::mouseButtons();
    }

    void leaveMenuBar() {
        const auto *bar = qobject_cast<QMenuBar *>(QApplication::focusWidget());
        if (!bar || bar->activeAction() || QApplication::activePopupWidget()) return;
        if (View *front = this->front()) front->window().widget()->setFocus();
    }

    // Another file came to the front while a record is edited. What is asked about that record is asked over
    // it; without a question nobody sees it come back.
    void leaveOther() {
        View *const wanted = front();
        if (dialogs::isDialogUp() || isScriptRunning() || !wanted || !ActiveEdit::isActive()) return;
        const auto edited = std::ranges::find_if(
            views, [](const auto &each) { return each.second.get() == ActiveEdit::host(); });
        if (edited == views.end() || edited->second.get() == wanted) return;
        const int id = wanted->document().id();
        edited->second->toFront();
        if (!ActiveEdit::leave()) return;
        if (const auto found = views.find(id); found != views.end()) found->second->toFront();
    }

    void idle() {
        if (Action::current() || dialogs::isDialogUp() || isOccupied()) return;
        if (ActiveEdit::isActive()) ActiveEdit::idle();
        std::vector<int> ids; // a password dialog may close one of them
        for (const auto &[id, view] : views)
            ids.push_back(id);
        for (const int id : ids)
            if (const auto found = views.find(id); found != views.end()) found->second->idle();
        if (frame.idle) frame.idle();
    }

    Frame &frame;
    const bool kiosk;
    QMdiArea *area;
    std::map<int, std::unique_ptr<View>> views;
    int shown = 0; // the file that was in front last
    QTimer timer;
};

Frame::Frame(bool kiosk) : d(std::make_unique<State>(*this, kiosk)) {
    qputenv("QT_NO_FAST_MOVE", "1"); // else a window that was moved paints over those in front of it
    theFrame = this;
    dialogs::documentInFront = [] {
        DocumentWindow *window = frontWindow();
        return window ? &window->document() : nullptr;
    };
    setObjectName("frame");
    setWindowTitle(Program);
    setAcceptDrops(true);
    QIcon icon;
    for (const int size : {16, 32, 64, 128})
        icon.addPixmap(QPixmap::fromImage(GetPicture(1, size / 64.0)));
    setWindowIcon(icon);
    setCentralWidget(d->area);
    // Files lie behind tabs; with one file there is nothing to choose.
    d->area->setViewMode(QMdiArea::TabbedView);
    d->area->setDocumentMode(true);
    // Beside each other some may lie beyond its edge, as they did on a larger screen.
    d->area->setHorizontalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    d->area->setVerticalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    d->showTabs();
    if (kiosk) {
        menuBar()->hide();
        d->area->setBackground(Qt::black);
        setWindowState(Qt::WindowFullScreen);
    }
    QObject::connect(d->area, &QMdiArea::subWindowActivated, this, [this] { d->frontChanged(); });
    QObject::connect(&d->timer, &QTimer::timeout, this, [this] { d->idle(); });
    d->timer.start(500);
    picturesArrived = [this] {
        for (const auto &[id, view] : d->views)
            view->refresh();
    };
    qApp->installEventFilter(this);
}

Frame::~Frame() {
    d->timer.stop();
    picturesArrived = nullptr;
    while (!d->views.empty())
        d->forget(d->views.begin()->first);
    theFrame = nullptr;
}

Frame *Frame::current() {
    return theFrame;
}

bool Frame::isKiosk() const {
    return d->kiosk;
}

// The area itself would make the frame larger than the screen, to give each window what it would like to
// have.
void Frame::tileWindows() {
    const QList<QMdiSubWindow *> all = d->area->subWindowList();
    const int count = int(all.size()), columns = int(std::ceil(std::sqrt(count))),
              rows = (count + columns - 1) / std::max(1, columns);
    const QSize size = d->area->maximumViewportSize();
    QMdiSubWindow *const front = d->area->activeSubWindow();
    for (int i = 0; i < count; ++i) {
        const int row = i / columns, inRow = std::min(columns, count - row * columns), column = i % columns;
        const int left = size.width() * column / inRow, top = size.height() * row / rows;
        all[i]->showNormal();
        all[i]->setGeometry(left, top, size.width() * (column + 1) / inRow - left,
                            size.height() * (row + 1) / rows - top);
    }
    if (front) d->area->setActiveSubWindow(front); // not one that was minimised
}

void Frame::holdWindows(bool hold) {
    const QMdiSubWindow *front = d->area->currentSubWindow();
    for (QMdiSubWindow *each : d->area->subWindowList())
        each->setEnabled(!hold || each == front);
    if (auto *tabs = d->area->findChild<QTabBar *>()) tabs->setEnabled(!hold);
}

void Frame::minimizedOrBack() {
    if (!d->area->updatesEnabled()) return; // the area is bringing one to the front just now
    const auto isThere = [](const QMdiSubWindow *each) { return each->isVisible() && !each->isMinimized(); };
    const QList<QMdiSubWindow *> all = d->area->subWindowList(QMdiArea::ActivationHistoryOrder);
    const auto last = std::find_if(all.rbegin(), all.rend(), isThere);
    if (!d->front() && last != all.rend()) d->area->setActiveSubWindow(*last);
    d->frontChanged();
}

void Frame::idleNow() {
    d->idle();
}

// Ctrl+Tab goes from window to window, but not away from a script that waits. In a text it is a character:
// Tab alone leaves the field.
bool Frame::eventFilter(QObject *object, QEvent *event) {
    if (Clicks::one().swallows(*object, *event)) return true;
    // The frame's own window sees a press before it moves the focus, and with it the front.
    if (event->type() == QEvent::MouseButtonPress && object == windowHandle() &&
        !keys::isSecondClick(*event) && d->keepsPress(static_cast<QMouseEvent &>(*event))) {
        Clicks::one().forget();
        return true;
    }
    // An alert that is answered at once may take the focus with it, and commands hear no key without one.
    if (event->type() == QEvent::ShortcutOverride && object == windowHandle() &&
        !QApplication::activeWindow() && !QApplication::activeModalWidget())
        QApplication::setActiveWindow(this);
    // Opened from its own keyboard mode, a menu gives the keys back to the bar.
    const auto *bar = qobject_cast<QMenuBar *>(QApplication::focusWidget());
    if (bar && (event->type() == QEvent::KeyRelease || object == bar))
        startSoon(this, [this] { d->leaveMenuBar(); });
    if (event->type() != QEvent::KeyPress) return false;
    const auto &key = static_cast<QKeyEvent &>(*event);
    const bool isTab = key.key() == Qt::Key_Tab || key.key() == Qt::Key_Backtab;
    if (!isTab || !(key.modifiers() & Qt::ControlModifier)) return false;
    if (!ActiveEdit::text() || object != ActiveEdit::host()->window().widget() ||
        key.modifiers() != Qt::ControlModifier)
        return dialogs::isScriptPaused() && !dialogs::isDialogUp();
    ActiveEdit::key({Qt::Key_Tab, '\t', 0, false});
    return true;
}

// An open menu closes first, without a choice: what has opened it goes on, and needs its window.
void Frame::closeEvent(QCloseEvent *event) {
    if (event->spontaneous() && QApplication::activePopupWidget()) {
        while (QWidget *menu = QApplication::activePopupWidget())
            menu->close();
        startSoon(this, [this] { close(); });
        return event->ignore();
    }
    event->setAccepted(!quit || quit());
}

void Frame::dragEnterEvent(QDragEnterEvent *event) {
    if (!filesIn(*event).isEmpty()) event->acceptProposedAction();
}

void Frame::dropEvent(QDropEvent *event) {
    if (dropped) dropped(filesIn(*event));
    event->acceptProposedAction();
}

QString titleAmongOpen(const Document &document) {
    const QString title = toQString(document.title()),
                  folder = QFileInfo(QString::fromStdString(document.path())).path();
    const auto last = [](const QString &path) { return path.section('/', -1); };
    bool isAlone = true, tellsLast = !last(folder).isEmpty();
    for (const Document *other : openDocuments()) {
        if (other == &document || !EqualString(other->title(), document.title())) continue;
        isAlone = false;
        tellsLast =
            tellsLast && last(QFileInfo(QString::fromStdString(other->path())).path()) != last(folder);
    }
    return isAlone ? title : title + " (" + (tellsLast ? last(folder) : folder) + ")";
}

DocumentWindow &showDocument(Document &document, bool front) {
    Frame::State &state = *theFrame->d;
    View *view = state.view(document);
    const bool isNew = !view;
    if (isNew) {
        QMdiSubWindow *before = state.area->currentSubWindow();
        auto made = std::make_unique<View>(document, *theFrame, *state.area);
        view = state.views.emplace(document.id(), std::move(made)).first->second.get();
        state.showTitles();
        view->showAtPlace(state.views.size() == 1);
        if (!front && before) state.area->setActiveSubWindow(before);
        view->staysBehind = !front && before;
    }
    if (front) view->toFront();
    if (front && isNew) view->showAtPlace(false); // the area enlarges what comes to the front
    // It makes new tabs whenever windows go back behind them.
    if (const auto *tabs = state.area->findChild<QTabBar *>(); tabs && tabs->iconSize().width() > 1)
        state.showTabs();
    return *view;
}

DocumentWindow *windowOf(const Document &document) {
    return theFrame ? theFrame->d->view(document) : nullptr;
}

bool closeUnseen(const std::string &path, bool anyway) {
    Document *open = documentAt(path); // it may be gone from there
    if (!open) open = openDocumentOf(path);
    if (!open || windowOf(*open) || !closedFiles.contains(open->path())) return false;
    if (ActiveEdit::isActive() && ActiveEdit::record()->document() == open) return false;
    closeDocument(*open, anyway);
    return true;
}

Failure closeWithUnseen(Document &document) {
    if (const Failure failure = closeDocument(document)) return failure;
    std::set<int> open, seen;
    for (const Document *each : openDocuments()) {
        open.insert(each->id());
        if (windowOf(*each)) seen.insert(each->id());
    }
    seen = withNeeded(std::move(seen));
    for (const int id : open) // those that need others first: they are older
        if (Document *file = documentById(id); file && !seen.contains(id))
            closeDocument(*file); // else it stays, and is told at the end
    return {};
}

bool showFormer(DocumentWindow &window) {
    auto &view = static_cast<View &>(window);
    const QMdiArea &area = *view.subWindow()->mdiArea();
    const bool behindTabs = area.viewMode() == QMdiArea::TabbedView; // there all are in sight
    std::map<const QMdiSubWindow *, View *> wanted;
    for (const Document *document : openDocuments())
        if (auto *other = static_cast<View *>(windowOf(*document));
            other && other != &view && !other->staysBehind &&
            (behindTabs || !other->subWindow()->isMinimized()))
            wanted[other->subWindow()] = other;
    const QList<QMdiSubWindow *> all = area.subWindowList(QMdiArea::ActivationHistoryOrder);
    const auto last =
        std::find_if(all.rbegin(), all.rend(), [&](auto *each) { return wanted.contains(each); });
    if (last == all.rend()) return false;
    wanted[*last]->toFront();
    view.staysBehind = true;
    return true;
}

DocumentWindow *frontWindow() {
    return theFrame ? theFrame->d->front() : nullptr;
}

} // namespace windows
