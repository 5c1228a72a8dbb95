#include "runtime/windows/view.h"

#include "platform/resources/resources.h"

#include "platform/toolbox/fonts.h"
#include "runtime/records/finding.h"

#include <QCloseEvent>
#include <QGridLayout>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QTimer>

namespace windows {
namespace {

constexpr int RecordBar = 6; // left of a list's rows: marks the current record
// Where the file was left.
const Bytes LastLayout = Key({FileInformation, 1}), LastRecord = Key({FileInformation, 25, 20});
constexpr uint32_t StatusAreaShown = 1 << 7;

Bytes stored(const Document &document, const Bytes &key) {
    Bytes value;
    FileSlot slot = document.read();
    DBGet(slot, key, value);
    return value;
}

// The program alone closes the windows of its files.
class SubWindow : public QMdiSubWindow {
public:
    using QMdiSubWindow::QMdiSubWindow;

protected:
    void closeEvent(QCloseEvent *event) override { event->ignore(); }
};

} // namespace

View::View(Document &document, Frame &frame, QMdiArea &area)
    : m_document(document), m_frame(frame), m_sub(new SubWindow), m_pane(new QWidget) {
    m_sub->setWidget(m_pane);
    area.addSubWindow(m_sub);
    m_sub->setWindowFlags(Qt::SubWindow | Qt::CustomizeWindowHint | Qt::WindowTitleHint | Qt::WindowMinMaxButtonsHint);
    m_sub->resize(area.size() * 3 / 4); // where windows stand side by side
    m_sub->setWindowTitle(toQString(document.title()));
    m_window = std::make_unique<Window>(WindowKind::Document, m_pane);
    buildControls();

    m_window->update = [this](const QRegion &) { draw(); };
    m_window->mouseDown = [this](const MousePress &press) { this->press(press); };
    m_window->keyDown = [this](const KeyPress &key) { return this->key(key); };
    m_window->wheel = [this](int distance, int modifiers) { wheel(distance, modifiers); };
    m_window->resized = [this] { setExtent(); };

    m_records = RecordCursor(document, shownList(document));
    m_requests = RecordCursor(document, RequestList);
    const Bytes record = stored(document, LastRecord), last = stored(document, LastLayout);
    if (record.empty() || !m_records.goTo(record)) m_records.goTo(1);
    m_status->setVisible(windowState(document).flags & StatusAreaShown);
    const std::vector<LayoutName> names = layoutNames(document);
    Answer<Layout> layout = last.empty() ? Answer<Layout>() : loadLayout(document, last);
    for (size_t i = 0; !layout && i < names.size(); ++i) layout = loadLayout(document, names[i].key);
    adoptLayout(layout ? std::move(*layout) : defaultLayout(document, document.title(), true));
}

View::~View() {
    if (ActiveEdit::host() == this) ActiveEdit::revert();
    m_window.reset(); // before the pane that it lies in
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
    m_ruler = new TextRuler(m_pane);
    auto *records = new QVBoxLayout;
    records->setSpacing(0);
    records->addWidget(m_ruler);
    records->addWidget(m_window->widget(), 1);
    grid->addLayout(records, 0, 1, 1, 2);
    grid->addWidget(m_vertical, 0, 3);
    grid->addWidget(m_row, 1, 0, 1, 2, Qt::AlignLeft);
    grid->addWidget(m_horizontal, 1, 2);
    grid->setColumnStretch(2, 1);
    grid->setRowStretch(0, 1);
    for (QScrollBar *bar : {m_vertical, m_horizontal})
        QObject::connect(bar, &QScrollBar::valueChanged, m_pane, [this] { refresh(); });

    const auto run = [this](int menu, int item) {
        toFront();
        if (m_frame.command) m_frame.command({menu, item});
    };
    m_ruler->command = [run](Command command) { run(command.menu, command.item); };
    m_status->layoutChosen = [this](const Bytes &key) {
        if (!goToLayout(key)) showLayouts();
        m_window->widget()->setFocus();
    };
    m_status->numberChosen = [this](int number) {
        if (!goToRecord(number)) showStatus();
    };
    m_status->left = [this] { m_window->widget()->setFocus(); };
    m_status->find = [run] { run(5, 4); };
    m_status->omit = [run] { run(9, 16); };
    m_status->goOn = [this] { if (m_goOn) m_goOn(); };
    m_status->cancel = [this] { if (m_cancel) m_cancel(); };
    m_status->symbolChosen = [this](const Text &symbol) {
        const int16_t failed = ActiveEdit::host() == this ? ActiveEdit::insert({TextType, {symbol, {}, {}}}) : 3850;
        if (failed) questions().report({failed, {}, {}});
        // Between the two quotes, where the text goes.
        else if (symbol == "\"\"" && ActiveEdit::text())
            ActiveEdit::text()->QTEKey(0x1C);
    };
    m_row->zoomSwitched = [this] { setZoom(m_zoom == 100 ? m_otherZoom : 100); };
    m_row->zoomStepped = [this](bool in) { stepZoom(in); };
    m_row->statusToggled = [this] { showStatusArea(!statusAreaShown()); };
    m_row->modeChosen = [this, run](WindowMode mode) {
        run(4, mode == Browse ? 1 : mode == Find ? 2 : 3);
        showStatus(); // the mode there is, if it was refused
    };
}

// ---- Layouts, modes, records

void View::adoptLayout(Layout layout) {
    m_layout = std::move(layout);
    m_access = m_layout.key.empty() ? FullAccess : layoutAccess(m_document, m_layout.key);
    arrange(m_layout);
    m_metrics = listMetrics(m_layout);
    m_firstRows.clear();
    m_layoutChanged = m_triedMissed = false;
    showLayouts();
    showStatus();
    setExtent();
    scrollToCurrent();
    refresh();
}

void View::showLayouts() {
    std::vector<std::pair<Bytes, Text>> shown;
    for (const LayoutName &one : layoutNames(m_document))
        if (one.inMenu || one.key == m_layout.key) shown.emplace_back(one.key, one.name);
    if (m_layout.key.empty()) shown.emplace_back(m_layout.key, m_layout.name);
    m_status->setLayouts(shown, m_layout.key);
}

bool View::leave(Leave how) {
    return ActiveEdit::host() != this || ActiveEdit::leave(how);
}

bool View::goToLayout(const Bytes &key) {
    if (key == m_layout.key) return true;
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
    adoptLayout(std::move(m_layout));
}

bool View::setMode(WindowMode mode) {
    if (!leave()) return false;
    if (mode == m_mode) return true;
    m_mode = mode;
    if (mode == Find && m_requests.number() == 0) m_requests.goTo(1);
    m_firstRows.clear();
    recordsChanged();
    if (m_frame.windowChanged) m_frame.windowChanged();
    return true;
}

bool View::goToRecord(int number) {
    RecordCursor &at = cursor();
    const int count = at.count();
    number = std::clamp(number, 1, std::max(1, count));
    if (number == at.number()) return true;
    if (!leave()) return false;
    // What was written on leaving may have changed the list.
    number = std::clamp(number, 1, std::max(1, at.count()));
    if (!at.goTo(number)) return false;
    arrived();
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
    m_firstRows.clear();
    m_triedMissed = false;
    if (m_mode == Browse) setLastVisited(m_document, m_records.record());
    scrollToCurrent();
    showStatus();
    refresh();
}

void View::recordsChanged() {
    const Bytes list = shownList(m_document), record = m_records.record();
    if (list != m_records.list()) m_records = RecordCursor(m_document, list);
    if (record.empty() || !m_records.goTo(record)) m_records.goTo(1);
    setExtent();
    scrollToCurrent();
    showStatus();
    refresh();
}

void View::changed(const std::vector<Change> &changes) {
    bool counts = false, requests = false;
    for (const Change &change : changes) {
        if (change.document != m_document.id()) continue;
        if (change.kind == Change::Layout)
            m_layoutChanged = m_layoutChanged || change.key == m_layout.key || change.key.empty();
        else if (change.kind == Change::Record)
            requests = m_mode == Find; // one may omit now
        else if (change.kind != Change::Field)
            counts = true;
    }
    if (counts) {
        m_triedMissed = false;
        setExtent();
    }
    if (counts || requests) showStatus();
    refresh(); // another file's record may be shown through a relationship
}

void View::showStatus() {
    RecordCursor &at = cursor();
    StatusArea::Shown shown{.mode = m_mode, .number = at.number(), .count = at.count()};
    shown.total = RecordCursor(m_document, AllRecords).count();
    shown.isFoundSet = m_records.list() != AllRecords;
    shown.sortState = int(sortState(m_document));
    shown.omits = omits(at);
    shown.paused = bool(m_goOn);
    shown.mayCancel = bool(m_cancel);
    m_status->show(shown);
    m_row->show(m_zoom, statusAreaShown(), m_mode);
    m_ruler->setVisible(textRulerShown() && m_mode != Preview);
}

void View::showPaused(std::function<void()> goOn, std::function<void()> cancel) {
    m_goOn = std::move(goOn);
    m_cancel = std::move(cancel);
    showStatus();
}

void View::toFront() {
    if (!m_sub) return;
    m_sub->mdiArea()->setActiveSubWindow(m_sub);
    m_window->select();
}

void View::idle() {
    if (m_layoutChanged && ActiveEdit::host() != this) {
        m_layoutChanged = false;
        Answer<Layout> layout = loadLayout(m_document, m_layout.key);
        if (layout) adoptLayout(std::move(*layout));
    }
    if (!m_missed || m_triedMissed) return;
    // What drawing left out is fetched once: it may open a file, or ask for its password.
    m_triedMissed = true;
    m_missed = false;
    const Layout layout = m_layout; // a dialog may let another one in
    for (const auto &[names, objects] : layout.derived.ofField) {
        const CatalogKey field{names.first, names.second, 1};
        if (field.field.empty())
            RecordCursor::related(m_records, field.relationship);
        else if (!getValue(m_records, field))
            getSummary(m_records, field, {});
    }
    for (const ObjectData &data : layout.data)
        if (!data.field.valueList.empty()) choicesOf(m_document, data.field.valueList);
    refresh();
}

void View::rememberPlace() {
    if (m_document.readOnly()) return;
    WindowStateRecord state = windowState(m_document);
    const uint32_t flags = statusAreaShown() ? state.flags | StatusAreaShown : state.flags & ~StatusAreaShown;
    const Bytes layout = m_layout.key.empty() ? stored(m_document, LastLayout) : m_layout.key;
    const Bytes record = m_records.record();
    if (flags == state.flags && layout == stored(m_document, LastLayout) && record == stored(m_document, LastRecord))
        return;
    state.flags = flags;
    Action action;
    FileSlot slot = m_document.write();
    if (DBPut(slot, LastLayout, layout) && DBPut(slot, LastRecord, record) && !writeWindowState(m_document, state))
        action.commit();
}

// ---- Places

DrawSettings View::settings() const {
    DrawSettings settings;
    settings.zoom = m_zoom / 100.0;
    settings.findMode = m_mode == Find;
    settings.outlines = true;
    settings.at.h = -m_horizontal->value();
    settings.at.v = -m_vertical->value();
    settings.firstRow = [this](int portal) {
        const auto first = m_firstRows.find(portal);
        return first == m_firstRows.end() ? 1 : first->second;
    };
    return settings;
}

View::Rows View::rows() const {
    Rows rows;
    rows.top = units(m_metrics.header);
    rows.bottom = std::max(rows.top, m_window->port().bounds().height() - units(m_metrics.footer));
    rows.height = std::max(1, units(m_metrics.rowHeight));
    rows.first = rows.top + units(m_metrics.leading) - m_vertical->value();
    return rows;
}

int View::rowTop(int number) const {
    const Rows all = rows();
    return all.first + (number - 1) * all.height;
}

// Of the current record.
const DrawSettings &View::drawing() {
    m_drawing = settings();
    if (isList()) {
        m_drawing.at.h += RecordBar;
        m_drawing.at.v = rowTop(std::max(1, cursor().number())) - units(m_metrics.bodyTop);
    }
    return m_drawing;
}

Rect16 View::placeOf(const FieldPlace &place) {
    return fieldRect(m_layout, place.object, place.row, place.repetition, drawing());
}

void View::setExtent() {
    const Rect16 seen = m_window->port().bounds();
    const int barWidth = isList() ? RecordBar : 0;
    int height = units(m_layout.height()), visible = seen.height();
    if (isList()) {
        const Rows all = rows();
        visible = all.bottom - all.top;
        height = units(m_metrics.leading) + cursor().count() * all.height + units(m_metrics.trailing);
        m_vertical->setSingleStep(all.height);
    } else {
        m_vertical->setSingleStep(24);
    }
    m_vertical->setPageStep(std::max(1, isList() ? visible / rows().height * rows().height : visible));
    m_vertical->setRange(0, std::max(0, height - visible));
    m_horizontal->setSingleStep(24);
    m_horizontal->setPageStep(std::max(1, seen.width()));
    m_horizontal->setRange(0, std::max(0, units(m_layout.width()) + barWidth - seen.width()));
    // Its width comes from the height alone, so this cannot go on and on.
    m_vertical->setVisible(m_vertical->maximum() > 0);
    m_horizontal->setVisible(m_horizontal->maximum() > 0);
}

void View::scrollToCurrent() {
    if (!isList()) {
        m_vertical->setValue(0);
        return;
    }
    const int number = cursor().number();
    if (number < 1) return;
    const Rows all = rows();
    const int top = all.first + (number - 1) * all.height;
    if (top < all.top)
        m_vertical->setValue(m_vertical->value() + top - all.top);
    else if (top + all.height > all.bottom)
        m_vertical->setValue(m_vertical->value() + std::min(top - all.top, top + all.height - all.bottom));
}

Rect16 View::area() {
    Rect16 seen = m_window->port().bounds();
    if (isList()) {
        const Rows all = rows();
        seen.top = int16_t(all.top);
        seen.bottom = int16_t(all.bottom);
    }
    return seen;
}

void View::showRow(int portal, int row) {
    const int shown = portalRows(m_layout, portal).count;
    int &first = m_firstRows.try_emplace(portal, 1).first->second;
    const int before = first;
    first = std::max(1, std::clamp(first, row - shown + 1, row));
    if (first != before) refresh();
}

bool View::scrollTo(const Rect16 &rect) {
    const Rect16 seen = area();
    const auto distance = [](int from, int to, int start, int end) {
        if (from < start || to - from > end - start) return from - start;
        return to > end ? to - end : 0;
    };
    const int dh = distance(rect.left, rect.right, seen.left, seen.right);
    const int dv = distance(rect.top, rect.bottom, seen.top, seen.bottom);
    const int h = m_horizontal->value(), v = m_vertical->value();
    m_horizontal->setValue(h + dh);
    m_vertical->setValue(v + dv);
    return h != m_horizontal->value() || v != m_vertical->value();
}

void View::setZoom(int percent) {
    percent = std::clamp(percent, std::begin(ZoomSteps)[0], std::end(ZoomSteps)[-1]);
    if (percent == m_zoom || !leave(Leave::Field)) return;
    const double ratio = double(percent) / m_zoom;
    const int h = int(m_horizontal->value() * ratio), v = int(m_vertical->value() * ratio);
    m_zoom = percent;
    if (percent != 100) m_otherZoom = percent;
    setExtent();
    m_horizontal->setValue(h);
    m_vertical->setValue(v);
    showStatus();
    refresh();
}

void View::stepZoom(bool in) {
    int next = m_zoom;
    for (const int step : ZoomSteps) {
        if (in && step > m_zoom) {
            next = step;
            break;
        }
        if (!in && step < m_zoom) next = step;
    }
    setZoom(next);
}

void View::showStatusArea(bool show) {
    m_status->setVisible(show);
    showStatus();
}

void View::showTextRuler(bool show) {
    m_layout.header.flags = uint16_t(show ? m_layout.header.flags | ShowsRuler : m_layout.header.flags & ~ShowsRuler);
    showStatus();
    followText();
}

void View::followText() {
    if (m_follows || !textRulerShown()) return;
    m_follows = true;
    QTimer::singleShot(0, m_pane, [this] {
        m_follows = false;
        m_ruler->follow(*this, -m_horizontal->value());
    });
}

void View::scrollPage(bool down) {
    m_vertical->triggerAction(down ? QScrollBar::SliderPageStepAdd : QScrollBar::SliderPageStepSub);
}

void View::scrollToEnd(bool bottom) {
    m_vertical->setValue(bottom ? m_vertical->maximum() : 0);
}

void View::refresh() {
    m_window->port().invalRect(m_window->port().bounds());
}

void View::updateNow() {
    m_window->updateNow();
}

// ---- Drawing

void View::draw() {
    Canvas &canvas = m_window->port();
    const LayoutPart *last = m_layout.parts.empty() ? nullptr : &m_layout.parts.back();
    canvas.backColor(last && last->fillPattern > 1 && !isList() ? last->fillColour : White);
    canvas.eraseRect(canvas.bounds()); // the last part goes on to the window's end
    canvas.backColor(White);
    {
        const Quiet quiet;
        if (m_access == NoAccess)
            drawMessage(13);
        else if (isList())
            drawList();
        else if (cursor().number() > 0)
            drawForm();
        else
            drawEmpty();
        m_missed = m_missed || quiet.missed();
    }
    if (m_missed && !m_triedMissed) QTimer::singleShot(0, m_pane, [this] { m_frame.idleNow(); });
    if (ActiveEdit::host() == this) ActiveEdit::draw();
    followText();
}

void View::drawForm() {
    DrawSettings all = settings();
    all.printing = m_mode == Preview;
    all.outlines = m_mode != Preview;
    drawRecord(m_window->port(), m_layout, cursor(), all);
}

void View::drawEmpty() {
    drawMessage(m_document.readOnly() || m_records.list() != AllRecords ? 11 : 10);
}

void View::drawMessage(int text) {
    Canvas &canvas = m_window->port();
    canvas.textStyle(TextStyle{SystemFont, 14, Face::Plain});
    canvas.foreColor(0x707070);
    canvas.moveTo(24, 40);
    canvas.drawString(GetIndString(3001, text));
    canvas.foreColor(Black);
}

void View::drawList() {
    Canvas &canvas = m_window->port();
    const Rect16 seen = canvas.bounds();
    const Rows all = rows();
    const int count = cursor().count(), current = cursor().number();
    DrawSettings each = settings();
    each.at.h += RecordBar;
    const auto fixed = [&](PartKind kind, int v) {
        const int part = partOfKind(m_layout, kind);
        if (part < 0) return;
        each.at.v = v;
        drawPart(canvas, m_layout, part, cursor(), each);
    };
    const auto strip = [&](int top, int bottom) { canvas.eraseRect({seen.left, int16_t(top), seen.right, int16_t(bottom)}); };
    if (count == 0) drawEmpty();
    {
        Saver saver(canvas);
        canvas.clipRect({seen.left, int16_t(all.top), seen.right, int16_t(all.bottom)});
        if (all.first > all.top) fixed(LeadingGrandSummary, all.first - units(m_metrics.leading));
        RecordCursor row = cursor();
        const int first = std::max(1, (all.top - all.first) / all.height + 1);
        for (int number = first; number <= count; ++number) {
            const int top = all.first + (number - 1) * all.height;
            if (top >= all.bottom || !row.goTo(number)) break;
            each.at.v = top;
            drawPart(canvas, m_layout, m_metrics.body, row, each);
            if (number != current) continue;
            canvas.foreColor(0xB06A2C);
            canvas.paintRect({1, int16_t(top + 1), RecordBar - 2, int16_t(top + all.height - 1)});
            canvas.foreColor(Black);
        }
        const int end = all.first + count * all.height;
        if (end < all.bottom) fixed(TrailingGrandSummary, end);
    }
    strip(0, all.top);
    strip(all.bottom, seen.bottom);
    fixed(Header, 0);
    fixed(Footer, all.bottom);
}

// ---- Mouse and keys

View::Located View::locate(Point16 point) {
    Located found{{}, cursor().number(), -1};
    DrawSettings each = settings();
    if (!isList()) {
        if (found.number > 0) found.hit = hit(m_layout, cursor(), point, each);
        return found;
    }
    each.at.h += RecordBar;
    const Rows all = rows();
    RecordCursor at = cursor();
    if (point.v < all.top || point.v >= all.bottom) {
        const bool above = point.v < all.top;
        found.part = partOfKind(m_layout, above ? Header : Footer);
        each.at.v = above ? 0 : all.bottom;
    } else {
        const int number = (point.v - all.first) / all.height + 1;
        if (point.v < all.first || number > at.count() || !at.goTo(number)) return found;
        found.number = number;
        found.part = m_metrics.body;
        each.at.v = all.first + (number - 1) * all.height;
    }
    if (found.part >= 0) found.hit = hit(m_layout, at, point, each, found.part);
    return found;
}

void View::press(const MousePress &press) {
    m_window->select();
    if (m_mode == Preview) return;
    if (press.modifiers & RightButton) return showContextMenu(press);
    if (ActiveEdit::host() == this && ActiveEdit::contains(press.at)) {
        ActiveEdit::click(press);
        return;
    }
    const Located found = locate(press.at);
    if (found.number != cursor().number() && !goToRecord(found.number)) return;
    switch (found.hit.kind) {
    case Hit::Field:
        ActiveEdit::enter(*this, {found.hit.object, found.hit.row, found.hit.repetition}, &press);
        break;
    case Hit::Button:
        if (TrackMouseInRect(*m_window, found.hit.rect) && m_frame.button)
            m_frame.button(*this, found.hit.object, found.hit.row);
        break;
    case Hit::ScrollBar:
        pressInPortal(found.hit);
        break;
    case Hit::Row:
        ActiveEdit::enterRow(*this, found.hit.portal, found.hit.row);
        break;
    default:
        leave();
    }
}

// In another field than the one in use, that one is entered first.
void View::showContextMenu(const MousePress &press) {
    if (ActiveEdit::host() != this || !ActiveEdit::contains(press.at)) {
        const Located found = locate(press.at);
        if (found.hit.kind != Hit::Field || (found.number != cursor().number() && !goToRecord(found.number))) return;
        if (!ActiveEdit::enter(*this, {found.hit.object, found.hit.row, found.hit.repetition})) return;
    }
    if (m_frame.contextMenu) m_frame.contextMenu(*this, press.at);
}

// Above the middle of the bar the portal scrolls up, below it down, as long as the button is held.
void View::pressInPortal(const Hit &hit) {
    if (!leave(Leave::Field)) return;
    const LayoutObject &portal = m_layout.objects[hit.object];
    const int shown = portalRows(m_layout, hit.object).count;
    const Answer<RecordCursor> related = RecordCursor::related(cursor(), portal.relationship);
    const int last = std::max(1, (related ? related->count() : 0) - shown + 2);
    int &first = m_firstRows.try_emplace(hit.object, 1).first->second;
    do {
        const bool down = m_window->mouse().v > (hit.rect.top + hit.rect.bottom) / 2;
        first = std::clamp(first + (down ? 1 : -1), 1, last);
        refresh();
        m_window->updateNow();
        Delay(4);
    } while (StillDown());
}

bool View::key(const KeyPress &key) {
    const bool editing = ActiveEdit::host() == this;
    if (m_mode != Preview) {
        if ((key.key == Qt::Key_Tab || key.key == Qt::Key_Backtab) && !(key.modifiers & (CommandKey | OptionKey))) {
            ActiveEdit::enterNext(*this, key.key == Qt::Key_Tab && !(key.modifiers & ShiftKey));
            return true;
        }
        if (editing && ActiveEdit::isChoosing() && ActiveEdit::key(key)) return true;
        const bool enters = key.key == Qt::Key_Enter || (key.key == Qt::Key_Return && m_mode == Find);
        if (enters && !(key.modifiers & (CommandKey | OptionKey))) {
            if (m_goOn)
                m_goOn();
            else if (m_mode == Find && m_frame.command)
                m_frame.command({5, 4});
            else if (editing)
                ActiveEdit::leave(Leave::Record);
            return true;
        }
        if (editing && ActiveEdit::key(key)) return true;
    }
    if (key.key == Qt::Key_F2) return m_status->openLayouts(), true;
    if (key.key == Qt::Key_F3) return stepZoom(!(key.modifiers & ShiftKey)), true;
    if (key.key == Qt::Key_Escape && !editing) return m_status->editNumber(), true;
    return !editing && scrollKey(key);
}

bool View::scrollKey(const KeyPress &key) {
    QScrollBar *bar = key.modifiers & CommandKey ? m_horizontal : m_vertical;
    switch (key.key) {
    case Qt::Key_Up:
    case Qt::Key_Down: // in a list they go from record to record
        if (isList()) return goToRecord(cursor().number() + (key.key == Qt::Key_Down ? 1 : -1)), true;
        bar->triggerAction(key.key == Qt::Key_Down ? QScrollBar::SliderSingleStepAdd : QScrollBar::SliderSingleStepSub);
        return true;
    case Qt::Key_Left:
    case Qt::Key_Right:
        m_horizontal->triggerAction(key.key == Qt::Key_Right ? QScrollBar::SliderSingleStepAdd
                                                             : QScrollBar::SliderSingleStepSub);
        return true;
    case Qt::Key_PageUp:
    case Qt::Key_PageDown:
        // A form that is seen whole has no page below: the next record is.
        if (!isList() && bar == m_vertical && bar->maximum() == 0)
            return goToRecord(cursor().number() + (key.key == Qt::Key_PageDown ? 1 : -1)), true;
        bar->triggerAction(key.key == Qt::Key_PageDown ? QScrollBar::SliderPageStepAdd : QScrollBar::SliderPageStepSub);
        return true;
    case Qt::Key_Home:
        m_vertical->setValue(0);
        m_horizontal->setValue(0);
        return true;
    case Qt::Key_End:
        m_vertical->setValue(m_vertical->maximum());
        return true;
    }
    return false;
}

void View::wheel(int distance, int modifiers) {
    if (modifiers & CommandKey) return stepZoom(distance > 0);
    if (ActiveEdit::host() == this && ActiveEdit::wheel(m_window->mouse(), distance)) return;
    if (m_mode == Browse && !isList()) {
        goToRecord(cursor().number() + (distance < 0 ? 1 : -1));
        return;
    }
    m_vertical->setValue(m_vertical->value() - distance * 3 * std::min(24, m_vertical->singleStep()) / 120);
}

} // namespace windows
