#include "runtime/windows/view.h"

#include "platform/resources/resources.h"
#include "runtime/documents/missing.h"
#include "runtime/records/finding.h"
#include "runtime/records/showing.h"
#include "runtime/windows/clicks.h"

#include <QBoxLayout>
#include <QCloseEvent>
#include <QGridLayout>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QScreen>
#include <QTimer>

namespace windows {
namespace {

// Where the file was left.
constexpr uint32_t StatusAreaShown = 1 << 7, Maximized = 1 << 21;

Bytes stored(FileSlot slot, const Bytes &key) {
    Bytes value;
    DBGet(slot, key, value);
    return value;
}

// The program alone closes the windows of its files.
class SubWindow : public QMdiSubWindow {
public:
    std::function<bool()> mayMinimize;     // asked while it still stands there
    std::function<void()> minimizedOrBack; // it happened

protected:
    void closeEvent(QCloseEvent *event) override { event->ignore(); }
    void changeEvent(QEvent *event) override {
        if (event->type() != QEvent::WindowStateChange) return QMdiSubWindow::changeEvent(event);
        if (m_asks) return;
        const Qt::WindowStates before = static_cast<QWindowStateChangeEvent *>(event)->oldState(),
                               now = windowState();
        const bool changes = (before ^ now) & Qt::WindowMinimized;
        if (changes && isMinimized()) {
            m_asks = true;
            setWindowState(before);
            const bool agreed = mayMinimize();
            if (agreed) setWindowState(now);
            m_asks = false;
            if (!agreed) return;
        }
        QMdiSubWindow::changeEvent(event);
        if (changes) minimizedOrBack();
    }

private:
    bool m_asks = false;
};

} // namespace

View::View(Document &document, Frame &frame, QMdiArea &area)
    : m_document(document), m_frame(frame), m_pane(new QWidget) {
    auto *sub = new SubWindow;
    sub->mayMinimize = [this] { return !dialogs::isScriptPaused() && leave(); };
    sub->minimizedOrBack = [this] { m_frame.minimizedOrBack(); };
    m_sub = sub;
    m_sub->setWidget(m_pane);
    QPixmap nothing(1, 1); // else its tab shows the program's picture
    nothing.fill(Qt::transparent);
    m_sub->setWindowIcon(nothing);
    m_sub->resize(area.size() * 3 / 4); // where windows stand side by side: the area finds a place for it
    area.addSubWindow(m_sub);
    m_sub->setWindowFlags(Qt::SubWindow | Qt::CustomizeWindowHint | Qt::WindowTitleHint |
                          Qt::WindowMinMaxButtonsHint);
    m_window = std::make_unique<Window>(WindowKind::Document, m_pane);
    buildControls();

    m_window->update = [this](const QRegion &) { draw(); };
    m_window->mouseDown = [this](const MousePress &press) {
        m_window->select();
        if (m_access == NoAccess) return; // its buttons are there, unseen
        const std::shared_ptr<ContentHandler> content = this->content();
        if (Clicks::one().isMeant(*this, content->metAt(press.at), press.clicks > 1)) content->press(press);
    };
    m_window->keyDown = [this](const KeyPress &key) { return this->key(key); };
    m_window->mouseMoved = [this](Point16 at) { showPointer(at); };
    m_window->wheel = [this](int distance, int modifiers) { wheel(distance, modifiers); };
    m_window->resized = [this] {
        setExtent();
        refresh(); // a footer stands at its edge, a page in its middle
    };
    followDrags();

    m_records = RecordCursor(document, shownList(document));
    m_requests = RecordCursor(document, RequestList);
    const Bytes record = stored(document.lists(), at::LastRecord);
    if (record.empty() || !m_records.goTo(record)) m_records.goTo(1);
    const WindowStateRecord state = windowState(document);
    m_status->setVisible(state.flags & StatusAreaShown);
    m_ruler->setUnit(RulerUnit(std::min<uint8_t>(state.units, 2)));
    std::vector<Bytes> wanted{prefsOf(document).firstLayout, stored(document.read(), at::LastLayout)};
    for (const LayoutName &each : layoutNames(document))
        wanted.push_back(each.key);
    Answer<Layout> layout;
    for (size_t i = 0; !layout && i < wanted.size(); ++i)
        if (!wanted[i].empty()) layout = loadLayout(document, wanted[i]);
    adoptLayout(layout ? std::move(*layout) : defaultLayout(document, document.title(), true));
}

View::~View() {
    if (ActiveEdit::host() == this) ActiveEdit::revert();
    m_status->setTools(nullptr);
    m_content.reset(); // its mode may have more to put away
    m_window.reset();  // before the pane that it lies in
    delete m_sub;
}

QWidget *View::widget() {
    return m_window->widget();
}

void View::buildControls() {
    auto *grid = new QGridLayout(m_pane);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setSpacing(0);
    m_status = new StatusArea(m_pane);
    m_row = new FrameRow(m_pane);
    m_row->setVisible(!m_frame.isKiosk());
    m_vertical = new QScrollBar(Qt::Vertical, m_pane);
    m_horizontal = new QScrollBar(Qt::Horizontal, m_pane);
    m_vertical->setObjectName("vertical");
    m_horizontal->setObjectName("horizontal");
    grid->addWidget(m_status, 0, 0);
    m_ruler = new TextRuler(m_pane, *this);
    auto *records = new QVBoxLayout;
    records->setSpacing(0);
    records->addWidget(m_ruler);
    records->addWidget(m_window->widget(), 1);
    grid->addLayout(records, 0, 1, 1, 2);
    grid->addWidget(m_vertical, 0, 3);
    // On its own: a hidden status area leaves no room behind.
    auto *bottom = new QHBoxLayout;
    bottom->addWidget(m_row, 0, Qt::AlignLeft);
    bottom->addWidget(m_horizontal, 1);
    grid->addLayout(bottom, 1, 0, 1, 3);
    grid->setColumnStretch(2, 1);
    grid->setRowStretch(0, 1);
    for (QScrollBar *bar : {m_vertical, m_horizontal})
        QObject::connect(bar, &QScrollBar::valueChanged, m_pane, [this] {
            m_triedWith = 0; // other rows may need other files
            refresh();
        });

    const auto run = [this](int menu, int item) {
        toFront();
        if (m_frame.command) m_frame.command({menu, item});
    };
    m_ruler->command = [run](Command command) { run(command.menu, command.item); };
    m_status->layoutChosen = [this, run](const Bytes &key) {
        if (!goToLayout(key))
            showLayouts();
        else if (m_mode == Preview && !dialogs::isScriptPaused())
            run(4, 3); // this layout may have groups
        m_window->widget()->setFocus();
    };
    m_status->numberChosen = [this](int number) {
        if (!content()->turnTo(number)) showStatus();
    };
    m_status->left = [this] { m_window->widget()->setFocus(); };
    m_status->zoomed = [this](bool in) { zoomByUser(in); };
    m_status->find = [this] {
        toFront();
        if (m_frame.commandOfKey) m_frame.commandOfKey(Do::PerformFind);
    };
    m_status->omit = [run] { run(9, 16); };
    m_status->goOn = [this] {
        if (m_goOn) m_goOn();
    };
    m_status->cancel = [this] {
        if (m_cancel) m_cancel();
    };
    m_status->symbolChosen = [this](const Text &symbol) {
        if (ActiveEdit::host() != this) return questions().report(Fail::NoFieldInUse);
        const int16_t failed = ActiveEdit::insert({TextType, {symbol, {}, {}}});
        if (failed) questions().report({failed, {}, {}});
        // Between the two quotes, where the text goes.
        else if (symbol == "\"\"" && ActiveEdit::text())
            ActiveEdit::text()->QTEKey(0x1C);
    };
    m_row->zoomSwitched = [this] { setZoom(m_zoom == 100 ? m_otherZoom : 100); };
    m_row->zoomStepped = [this](bool in) { stepZoom(in); };
    m_row->statusToggled = [this] { showStatusArea(!statusAreaShown()); };
    m_row->modeChosen = [this, run](WindowMode mode) {
        run(4, mode == Browse ? 1 : mode == Find ? 2 : mode == LayoutMode ? 4 : 3);
        showStatus(); // the mode there is, if it was refused
    };
}

// ---- Layouts, modes, records

void View::adoptLayout(Layout layout) {
    m_layout = std::move(layout);
    if (const auto chosen = m_viewOptions.find(m_layout.key); chosen != m_viewOptions.end())
        m_layout.header.flags = uint16_t((m_layout.header.flags & ~ViewOptions) | chosen->second);
    m_access = m_layout.key.empty() ? FullAccess : layoutAccess(m_document, m_layout.key);
    arrange(m_layout);
    m_layoutChanged = false;
    m_triedWith = 0;
    makeContent();
    showLayouts();
    showStatus();
    setExtent();
    m_content->showRecord();
    refresh();
}

// A script that a button runs may change mode and layout: whoever calls the handler holds it.
void View::makeContent() {
    m_status->setTools(nullptr); // before what they belong to
    m_content = m_mode == LayoutMode ? m_frame.layoutMode(*this)
                : m_mode == Preview  ? makePages(*this)
                                     : makeRecords(*this);
    m_status->setTools(m_content->tools());
}

void View::showLayouts() {
    std::vector<std::pair<Bytes, Text>> shown;
    for (const LayoutName &one : layoutNames(m_document))
        if (one.inMenu || one.key == m_layout.key) shown.emplace_back(one.key, one.name);
    if (m_layout.key.empty()) shown.emplace_back(m_layout.key, m_layout.name);
    m_status->setLayouts(shown, m_layout.key);
}

bool View::leave(Leave how) {
    if (m_content && !content()->leave()) return false;
    return (ActiveEdit::isActive() && ActiveEdit::host() != this) || ActiveEdit::leave(how);
}

bool View::goToLayout(const Bytes &key) {
    const bool isOutdated = m_mode == LayoutMode && m_layoutChanged && !key.empty(); // its editor is ahead
    if (key == m_layout.key && !isOutdated) return true;
    if (!leave()) return false;
    Answer<Layout> layout = loadLayout(m_document, key);
    if (layout.failed()) questions().report(layout.failure());
    if (!layout) return false;
    adoptLayout(std::move(*layout));
    return true;
}

void View::showAsList(bool list) {
    if (list == m_layout.isList() || !leave()) return;
    m_layout.header.flags ^= ListView;
    keepViewOptions();
    const bool isOutdated = m_layoutChanged;
    adoptLayout(std::move(m_layout));
    m_layoutChanged = isOutdated;
}

bool View::setMode(WindowMode mode) {
    if ((mode == LayoutMode && !m_frame.layoutMode) || !leave()) return false;
    if (mode == m_mode) return true;
    const bool turns = (mode == Preview) != (m_mode == Preview);
    if (turns) std::swap(m_zoom, m_previewZoom);
    if (mode == Preview) m_beforePreview = scrolled();
    const bool hasDrawn = m_mode == LayoutMode && m_layoutChanged;
    m_mode = mode;
    if (Answer<Layout> drawn = hasDrawn ? loadLayout(m_document, m_layout.key) : Answer<Layout>())
        adoptLayout(std::move(*drawn));
    if (mode == Find) m_requests.goTo(1);
    makeContent();
    if (turns) { // a page begins at its top, and the records stand where they did
        setExtent();
        const Place now = scrolled(), place = mode == Preview ? Place() : m_beforePreview;
        scrollBy(place.h - now.h, place.v - now.v);
    }
    recordsChanged();
    if (m_frame.windowChanged) m_frame.windowChanged();
    return true;
}

bool View::goToRecord(int number) {
    RecordCursor &at = cursor();
    const int count = at.count();
    number = std::clamp(number, 1, std::max(1, count));
    if (number == at.number()) return true;
    if (!leave(Leave::Stay)) return false; // what is typed tells what he does
    FieldPlace field = ActiveEdit::isInField(this) ? ActiveEdit::place() : FieldPlace();
    const RowWork work = ActiveEdit::host() == this ? ActiveEdit::rowWork() : RowWork::None;
    if (!leave()) return false;
    // What was written on leaving may have changed the list.
    number = std::clamp(number, 1, std::max(1, at.count()));
    if (!at.goTo(number)) return false;
    arrived();
    if (work == RowWork::Fills && !dialogs::isScriptInLoop()) { // here, too, the empty row
        const int portal = m_layout.objects[size_t(field.object)].portal;
        const Bytes &relationship = m_layout.objects[size_t(portal)].relationship;
        const Answer<RecordCursor> rows = RecordCursor::inPortal(at, relationship);
        field.row = (rows ? rows->count() : 0) + 1;
    }
    if (field.object >= 0) ActiveEdit::enter(*this, field); // goes on there, as far as this record has it
    if (work == RowWork::Corrects) ActiveEdit::goOnCorrecting();
    return true;
}

bool View::goToRecord(const Bytes &record) {
    RecordCursor &at = cursor();
    if (record == at.record()) return true;
    if (!leave() || !at.goTo(record)) return false;
    arrived();
    return true;
}

void View::arrived() {
    m_content->arrived();
    m_triedWith = 0;
    m_hasArrived = true;
    m_content->showRecord();
    showStatus();
    refresh();
}

void View::recordsChanged() {
    const Bytes list = shownList(m_document), record = m_records.record();
    if (list != m_records.list()) m_records = RecordCursor(m_document, list);
    if (record.empty() || !m_records.goTo(record)) m_records.goTo(1);
    m_triedWith = 0;
    m_hasArrived = true;
    m_content->changed();
    setExtent();
    m_content->showRecord();
    showStatus();
    refresh();
}

void View::changed(const std::vector<Change> &changes) {
    bool counts = false, requests = false;
    for (const Change &change : changes) {
        m_relatedChanged =
            m_relatedChanged || change.kind == Change::Items || change.kind == Change::TakenBack;
        if (change.document != m_document.id()) continue;
        // A layout that nobody has drawn shows the fields that there are.
        m_layoutChanged = m_layoutChanged || (change.kind == Change::Items && m_layout.key.empty());
        m_menuOutdated = m_menuOutdated || change.kind == Change::Layout || change.kind == Change::TakenBack;
        if (change.kind == Change::Layout)
            m_layoutChanged = m_layoutChanged || change.key == m_layout.key || change.key.empty();
        else if (change.kind == Change::Record)
            requests = m_mode == Find; // one may omit now
        else if (change.kind != Change::Field)
            counts = true;
    }
    if (!changes.empty()) m_triedWith = 0; // other records may be related now
    if (counts) setExtent();
    // Its record was deleted from elsewhere: the next one takes its place.
    if (counts && ActiveEdit::host() != this)
        for (RecordCursor *at : {&m_records, &m_requests})
            if (at->number() == 0 && !at->step(1)) at->step(-1);
    m_content->changed();
    if (counts || requests) showStatus();
    refresh(); // another file's record may be shown through a relationship
}

void View::showStatus() {
    if (m_mode == Browse && !m_records.record().empty()) setLastVisited(m_document, m_records.record());
    m_statusOutdated =
        m_window->holdsUpdates(); // a script goes through many records: only the last one is seen
    if (m_statusOutdated) return refresh();
    const Book book = m_content->book();
    StatusArea::Shown shown{
        .mode = m_mode, .number = book.number, .count = book.count, .isWhole = book.isWhole};
    shown.total = RecordCursor(m_document, AllRecords).count();
    shown.isFoundSet = m_records.list() != AllRecords;
    shown.sortState = int(sortState(m_document));
    shown.offer = offerOfAll(*this);
    shown.omits = omits(cursor());
    shown.paused = bool(m_goOn);
    shown.mayCancel = bool(m_cancel);
    m_status->show(shown);
    m_row->show(m_zoom, largestZoom(), statusAreaShown(), m_mode);
    m_row->lock(m_isZoomLocked, isStatusAreaLocked());
    m_ruler->setVisible(textRulerShown() && m_mode != Preview);
}

void View::showPaused(std::function<void()> goOn, std::function<void()> cancel) {
    m_goOn = std::move(goOn);
    m_cancel = std::move(cancel);
    showStatus();
}

void View::openSymbols() {
    m_status->openSymbols();
}

void View::toFront() {
    if (!m_sub) return;
    if (m_sub->isMinimized()) m_sub->showNormal();
    m_sub->mdiArea()->setActiveSubWindow(m_sub);
    m_window->select();
}

Clicked View::clickedAt(const QWidget *pressed, const QPoint &onScreen) {
    const Quiet quiet;
    return pressed == widget() && m_access != NoAccess ? content()->clickedAt(m_window->fromScreen(onScreen))
                                                       : Clicked();
}

void View::use(const Clicked &clicked) {
    if (!clicked.record.empty() && !goToRecord(clicked.record)) return;
    if (const int row = clicked.row.number()) ActiveEdit::enterRow(*this, clicked.portal, row);
}

void View::idle() {
    if (std::exchange(m_menuOutdated, false)) showLayouts();
    if (m_layoutChanged && ActiveEdit::host() != this && m_mode != LayoutMode) { // there it is its editor's
        m_layoutChanged = false;
        Answer<Layout> layout =
            m_layout.key.empty()
                ? Answer<Layout>(defaultLayout(m_document, m_layout.name, !m_layout.isList()))
                : loadLayout(m_document, m_layout.key);
        if (layout) adoptLayout(std::move(*layout));
    }
    if (m_relatedChanged && ActiveEdit::host() != this) {
        m_relatedChanged = false;
        if (followRelated(m_document, m_layout)) refresh();
    }
    content()->idle();
    if (std::exchange(m_hasArrived, false) && findMissing()) fileClosed(); // it may be shown again
    m_hasFetched = true;
    fetchMissed();
}

// What it shows of that file is fetched again.
void View::fileClosed() {
    m_triedWith = 0;
    m_lacksClosed = m_hasFetched; // else it may need others that nobody was asked for yet
    refresh();
}

void View::fetchMissed() {
    const size_t files = openDocuments().size();
    if (!m_missed || m_triedWith == files) return;
    // Whoever has just opened or closed a file is not asked for another one's password.
    if (std::exchange(m_lacksClosed, false) || std::exchange(m_triedWith, 0))
        return withoutAsking([this] { fetchMissed(); });
    m_triedWith = files;
    m_missed = false;
    const ForShowing showing;       // one that is missing keeps no other from being opened
    const Layout layout = m_layout; // a dialog may let another one in
    const std::shared_ptr<ContentHandler> content = this->content();
    // Drawn as for paper, which leaves nothing out; nobody looks at it.
    Canvas aside(QSize(layout.width(), layout.height()), 0.25);
    DrawSettings settings = content->drawing();
    settings.zoom = 1;
    settings.at = {};
    RecordCursor record = cursor();
    const ReadingMany reading;
    const auto fetch = [&] { drawRecord(aside, layout, *recordSource(record, false), settings); };
    fetch();
    settings.firstRow = nullptr; // the others' portals are not scrolled
    const auto [first, last] = content->rowsSeen();
    for (int row = first; row <= last && record.goTo(row); ++row)
        fetch();
    m_triedWith = files; // whatever this has changed; sums are made again once another file has opened
    refresh();
}

// Files beside each other come back where they were; behind tabs they fill the frame.
void View::showAtPlace(bool alone) {
    QMdiArea &area = *m_sub->mdiArea();
    const WindowStateRecord state = windowState(m_document);
    const QRect kept = toQRect(state.window);
    const bool placed = !m_frame.isKiosk() && !(state.flags & Maximized) && !kept.isEmpty();
    if (alone && placed) area.setViewMode(QMdiArea::SubWindowView);
    if (area.viewMode() == QMdiArea::TabbedView) return m_sub->showMaximized();
    m_sub->showNormal();
    // As the program starts, the desktop may still be about to make its window as large as the screen.
    const QRect room({}, m_frame.isMaximized() ? m_frame.screen()->size() : m_frame.size());
    if (placed && room.contains(kept.center())) return m_sub->setGeometry(kept);
    if (placed) m_instead = m_sub->geometry();
}

void View::rememberPlace() {
    if (m_document.readOnly()) return;
    WindowStateRecord state = windowState(m_document);
    const WindowStateRecord before = state;
    const bool fills = m_sub->mdiArea()->viewMode() == QMdiArea::TabbedView || m_sub->isMaximized();
    state.flags = (state.flags & ~(StatusAreaShown | Maximized)) | (statusAreaShown() ? StatusAreaShown : 0) |
                  (fills ? Maximized : 0);
    if (!fills && !m_sub->isMinimized() && m_sub->geometry() != m_instead)
        state.window = state.window2 = toRect16(m_sub->geometry());
    state.units = uint8_t(m_ruler->unit());
    const Bytes layout = m_layout.key.empty() ? stored(m_document.read(), at::LastLayout) : m_layout.key;
    const Bytes record = m_records.record();
    if (state.flags == before.flags && state.window == before.window && state.units == before.units &&
        layout == stored(m_document.read(), at::LastLayout) &&
        record == stored(m_document.read(), at::LastRecord))
        return;
    Action action;
    FileSlot slot = m_document.write();
    if (DBPut(slot, at::LastLayout, layout) && DBPut(slot, at::LastRecord, record) &&
        !writeWindowState(m_document, state))
        action.commit();
}

// ---- Drawing

void View::draw() {
    if (m_statusOutdated) showStatus();
    {
        const Quiet quiet;
        if (m_access == NoAccess) {
            m_window->port().eraseRect(m_window->port().bounds());
            drawMessage(m_window->port(), toQString(GetIndString(3001, 13)));
        } else {
            m_content->draw(m_window->port());
        }
        m_missed = m_missed || quiet.missed();
    }
    if (m_missed && m_triedWith != openDocuments().size())
        QTimer::singleShot(0, m_pane, [this] { m_frame.idleNow(); });
    if (ActiveEdit::host() == this) ActiveEdit::draw();
    followText();
}

} // namespace windows
