#include "runtime/windows/recordcontent.h"

#include "platform/toolbox/outline.h"

#include <QGuiApplication>
#include <QPainter>

namespace windows {

std::unique_ptr<ContentHandler> makeRecords(DocumentWindow &window) {
    return window.isList() ? makeList(window) : makeForm(window);
}

void drawMessage(Canvas &canvas, const QString &text, int top) {
    constexpr int Edge = 24, Size = 14;
    const QRect area = toQRect(canvas.bounds()).adjusted(Edge, top + Edge, -Edge, 0);
    QPainter &painter = canvas.painter();
    QFont font = QGuiApplication::font();
    font.setPixelSize(Size);
    painter.setFont(font);
    painter.setPen(QColor(0x70, 0x70, 0x70));
    painter.drawText(area, Qt::TextWordWrap, text);
}

enum MessageText { StartOne = 10, None = 11, DefineFields = 20, ShowAll = 21 };

static QString message(MessageText text) {
    return toQString(GetIndString(3001, text));
}

QString offerOfAll(DocumentWindow &window) {
    const Document &document = window.document();
    const RecordCursor &shown = window.cursor();
    const bool hidesAll = shown.list() == FoundSetList && shown.count() == 0 && document.recordCount() > 0;
    const bool hasKeys = !(document.privileges() & (PrivilegeLimitedMenus | PrivilegeMinimalMenus)) &&
                         window.access() != NoAccess && !Frame::current()->isKiosk() &&
                         !dialogs::isScriptPaused();
    return hidesAll && hasKeys ? message(ShowAll) : QString();
}

void RecordContent::drawEmpty(Canvas &canvas, int top) {
    if (const QString all = offerOfAll(m_window); !all.isEmpty())
        return drawMessage(canvas, message(None) + ' ' + all, top);
    const bool noneHere = m_window.document().readOnly() || m_window.cursor().list() != AllRecords;
    const bool designs = resources::showsDesignItems() && fieldsInOrder(m_window.document()).empty();
    drawMessage(canvas, message(noneHere ? None : designs ? DefineFields : StartOne), top);
}

DrawSettings RecordContent::settings() const {
    DrawSettings settings = ContentHandler::drawing();
    settings.findMode = m_window.findMode();
    settings.outlines = true;
    settings.objectFrames = windowState(m_window.document()).flags & WindowStateRecord::ObjectFrames;
    settings.firstRow = [this](int portal) { return firstRow(portal); };
    return settings;
}

void RecordContent::showRow(int portal, int row) {
    const int shown = portalRows(m_window.layout(), portal).count;
    int &first = m_firstRows.try_emplace({m_window.cursor().record(), portal}, 1).first->second;
    const int before = first;
    first = std::max(1, std::clamp(first, row - shown + 1, row));
    if (first != before) m_window.contentChanged();
}

bool RecordContent::leave(Leave how) {
    return ActiveEdit::host() != &m_window || ActiveEdit::leave(how);
}

RecordCursor RecordContent::recordOf(const Located &found) const {
    RecordCursor record = m_window.cursor();
    if (found.number != record.number()) record.goTo(found.number);
    return record;
}

// Another record is entered where it was clicked, not where the person was before.
bool RecordContent::comeTo(Located &found) {
    const bool isOther = found.number != m_window.cursor().number();
    return storeBeforeRow(m_window, recordOf(found), found.hit.portal, found.hit.row) &&
           (!isOther || (leave() && m_window.goToRecord(found.number)));
}

Met RecordContent::metAt(Point16 point) {
    const Located found = locate(point);
    const Hit &hit = found.hit;
    Met met = ContentHandler::metAt(point);
    met.kind = hit.kind;
    met.object = hit.object;
    if (found.isInRow) met.record = recordOf(found).record();
    if (hit.portal >= 0 && hit.kind != Hit::ScrollBar)
        met.row = recordInRow(m_window, recordOf(found), hit.portal, hit.row);
    if (hit.kind != Hit::Button) return met;
    // The one that was typed into an empty row begins with the click.
    const RecordCursor *typed = ActiveEdit::isModified() ? ActiveEdit::record() : nullptr;
    met.records = m_window.findMode() ? m_window.cursor().count() : typed && typed->record().empty();
    for (const Document *open : openDocuments())
        met.records += open->recordCount();
    return met;
}

Clicked RecordContent::clickedAt(Point16 point) {
    const Located found = locate(point);
    const RecordCursor record = recordOf(found);
    Clicked clicked{found.isInRow ? record.record() : Bytes(), found.hit.portal};
    if (clicked.portal < 0 || m_window.findMode()) return clicked;
    const Bytes &relationship = m_window.layout().objects[size_t(clicked.portal)].relationship;
    clicked.row = RecordCursor::inPortal(record, relationship, found.hit.row).valueOr({});
    return clicked;
}

void RecordContent::press(const MousePress &press) {
    if (press.modifiers & RightButton) return showContextMenu(press);
    Located found = locate(press.at);
    if (ActiveEdit::host() == &m_window && ActiveEdit::contains(press.at)) {
        ActiveEdit::click(press);
        return;
    }
    const Place before = m_window.scrolled();
    const int row = found.hit.row;
    if (!comeTo(found)) return;
    Frame &frame = *Frame::current();
    switch (found.hit.kind) {
    case Hit::Field:
        m_window.scrollBy(before.h - m_window.scrolled().h,
                          before.v - m_window.scrolled().v); // entering shows it whole
        ActiveEdit::enter(m_window, {found.hit.object, found.hit.row, found.hit.repetition},
                          found.hit.row == row ? &press : nullptr);
        break;
    case Hit::Button:
        ActiveEdit::keepListClosed();
        if (TrackMouseInRect(m_window.window(), found.hit.rect) && frame.button)
            frame.button(m_window, found.hit.object, found.hit.row);
        break;
    case Hit::ScrollBar:
        pressInPortal(found.hit);
        break;
    case Hit::Row:
        if (leave(Leave::Field)) ActiveEdit::enterRow(m_window, found.hit.portal, found.hit.row);
        break;
    default:
        leave();
        tellWhenEmpty();
    }
    if (found.hit.kind == Hit::Field || found.hit.kind == Hit::Row)
        tellWhenReadElsewhere(found.hit.portal, found.hit.row);
}

// To whoever wants to add a row.
void RecordContent::tellWhenReadElsewhere(int portal, int row) {
    constexpr int Notice = 18;
    if (portal < 0 || m_window.findMode() || m_window.access() != FullAccess) return;
    if (row <= portalRowCount(m_window, portal)) return;
    Document &document = m_window.document();
    const Answer<Relationship> through =
        relationship(document, m_window.layout().objects[size_t(portal)].relationship);
    if (!through || !(through->options & Relationship::CreatesRelated)) return;
    const Answer<Document *> other = relatedDocument(document, *through);
    if (other && (*other)->isReadElsewhere() && (*other)->may(PrivilegeCreateRecords))
        questions().choose(Notice, {(*other)->title()});
}

// To whoever wants to type something.
void RecordContent::tellWhenEmpty() {
    constexpr int Plain = 9999;
    if (m_window.cursor().count() > 0 || m_window.document().readOnly()) return;
    const Failure none = Fail::NoRecordToWrite;
    const QString all = offerOfAll(m_window);
    questions().report(all.isEmpty() ? none : none.told(Plain, toText(message(None) + ' ' + all)));
}

// In another field than the one in use, that one is entered first.
void RecordContent::showContextMenu(const MousePress &press) {
    if (ActiveEdit::host() != &m_window || !ActiveEdit::contains(press.at)) {
        Located found = locate(press.at);
        if (found.hit.kind != Hit::Field || !comeTo(found)) return;
        if (!ActiveEdit::enter(m_window, {found.hit.object, found.hit.row, found.hit.repetition})) return;
    }
    if (const Frame &frame = *Frame::current(); frame.contextMenu) frame.contextMenu(m_window, press.at);
}

// Of the field in edit, below it.
bool RecordContent::openContextMenu() {
    const Frame &frame = *Frame::current();
    if (!ActiveEdit::isInField(&m_window) || !frame.contextMenu) return false;
    const Rect16 field = m_window.placeOf(ActiveEdit::place()), area = m_window.area();
    frame.contextMenu(m_window, {std::clamp(field.left, area.left, area.right),
                                 std::clamp(field.bottom, area.top, area.bottom)});
    return true;
}

int RecordContent::firstRow(int portal) const {
    const auto first = m_firstRows.find({m_window.cursor().record(), portal});
    return first == m_firstRows.end() ? 1 : first->second;
}

int RecordContent::lastFirstRow(int portal) const {
    return std::max(1, portalRowCount(m_window, portal) - portalRows(m_window.layout(), portal).count + 1);
}

void RecordContent::settleRows() {
    const Quiet quiet;
    if (ActiveEdit::host() == &m_window) ActiveEdit::followRow();
    for (auto &[portal, first] : m_firstRows) {
        const int last = first > 1 ? lastFirstRow(portal.second) : 1;
        if (!quiet.missed()) first = std::min(first, last);
    }
}

// A text waits in its row until that is shown again. What plays or is open in a container would lie on
// others.
bool RecordContent::leaveToScroll(int portal) {
    if (ActiveEdit::host() != &m_window || !ActiveEdit::takesKeys()) return true;
    const int object = ActiveEdit::place().object;
    const int within = ActiveEdit::isRow() ? object : m_window.layout().objects[size_t(object)].portal;
    if (within != portal) return true;
    if (ActiveEdit::isRow() || ActiveEdit::isContainer()) return leave(Leave::Field);
    ActiveEdit::keepListClosed();
    return true;
}

int RecordContent::scrollPortal(int portal, int first) {
    first = std::clamp(first, 1, lastFirstRow(portal));
    m_firstRows[{m_window.cursor().record(), portal}] = first;
    m_window.contentChanged();
    return first;
}

// The rows follow the thumb's outline, and go back when it is let go elsewhere. Beside it the portal turns by
// pages, until the thumb is there.
void RecordContent::pressInPortal(const Hit &hit) {
    constexpr int Around = 26; // points
    if (!leaveToScroll(hit.object)) return;
    const int portal = hit.object, shown = portalRows(m_window.layout(), portal).count,
              from = firstRow(portal), rows = portalRowCount(m_window, portal);
    const auto thumb = [&] { return thumbIn(hit.rect, shown, rows, firstRow(portal) - 1, m_window.scale()); };
    const auto [grabbed, travel] = thumb();
    if (grabbed.isEmpty()) return;
    const Point16 start = m_window.window().mouse();
    if (start.v >= grabbed.top && start.v < grabbed.bottom) {
        OutlineDrag drag{.outline = grabbed,
                         .limit = hit.rect,
                         .tolerance = insetRect(hit.rect, -units(Around), -units(Around))};
        drag.limit.top = int16_t(hit.rect.top + grabbed.height() - 1);
        drag.scroll = [&](Point16 at) {
            const Place before = m_window.scrolled();
            m_window.scrollTo({at.h, at.v, int16_t(at.h + 1), int16_t(at.v + 1)});
            return Point16{int16_t(before.h - m_window.scrolled().h),
                           int16_t(before.v - m_window.scrolled().v)};
        };
        drag.moved = [&, way = double(std::max(1, travel))](int distance) {
            scrollPortal(portal, from + int(std::lround(distance * (rows - shown) / way)));
            m_window.updateNow();
        };
        return drag.moved(DragRegionOutline(m_window.window(), start, drag).distance);
    }
    do {
        const int at = m_window.window().mouse().v;
        const Rect16 now = thumb().rect;
        if (at < now.top || at >= now.bottom)
            scrollPortal(portal, firstRow(portal) + (at < now.top ? -shown : shown));
        m_window.updateNow();
        Delay(8);
    } while (StillDown());
}

// ---- Drags

bool RecordContent::takesDrop(const Located &found, const Parts &parts) {
    if (found.hit.kind != Hit::Field || found.number < 1) return false;
    RecordCursor record = m_window.cursor();
    return (found.number == record.number() || record.goTo(found.number)) &&
           ActiveEdit::takesDrop(m_window, record, {found.hit.object, found.hit.row, found.hit.repetition},
                                 parts);
}

bool RecordContent::drag(const Parts &parts, Point16 at) {
    const Located found = locate(at);
    if (!takesDrop(found, parts)) {
        endDrag();
        return false;
    }
    if (!m_target) m_target = std::make_unique<QRubberBand>(QRubberBand::Rectangle, m_window.widget());
    m_target->setGeometry(toQRect(found.hit.rect).adjusted(-1, -1, 1, 1));
    m_target->show();
    ActiveEdit::followDrop(m_window, recordOf(found), {found.hit.object, found.hit.row, found.hit.repetition},
                           found.hit.rect, at);
    return true;
}

void RecordContent::endDrag() {
    m_target.reset();
    ActiveEdit::endDrop();
}

bool RecordContent::drop(const Parts &parts, Point16 at, int modifiers) {
    endDrag();
    Located found = locate(at);
    if (!takesDrop(found, parts)) return false;
    // In the record that is shown, what was typed is stored once the drag is over.
    if (found.number != m_window.cursor().number() && !comeTo(found)) return false;
    ActiveEdit::drop(m_window, {found.hit.object, found.hit.row, found.hit.repetition},
                     at - found.hit.rect.topLeft(), parts, modifiers);
    return true;
}

bool RecordContent::key(const KeyPress &key) {
    // Between its fields a record has no use for most keys.
    const bool open = ActiveEdit::host() == &m_window, editing = open && ActiveEdit::takesKeys();
    const bool plain = !(key.modifiers & (CommandKey | OptionKey));
    if (key.key == Qt::Key_Menu || (key.key == Qt::Key_F10 && key.modifiers == ShiftKey))
        return openContextMenu();
    if (plain && (key.key == Qt::Key_Tab || key.key == Qt::Key_Backtab)) {
        if (!ActiveEdit::enterNext(m_window, key.key == Qt::Key_Tab && !(key.modifiers & ShiftKey)))
            tellWhenEmpty();
        return true;
    }
    if (editing && ActiveEdit::isChoosing() && ActiveEdit::key(key)) return true;
    if (plain && (key.key == Qt::Key_Enter || (key.key == Qt::Key_Return && m_window.findMode()))) {
        if (const Frame &frame = *Frame::current(); m_window.findMode() && frame.commandOfKey)
            frame.commandOfKey(Do::PerformFind);
        else if (open)
            ActiveEdit::leave(Leave::Record);
        else
            tellWhenEmpty();
        return true;
    }
    if (editing && ActiveEdit::isRow() && (key.key == Qt::Key_Delete || key.key == Qt::Key_Backspace)) {
        const bool asks = plain; // Ctrl or Alt: at once
        if (const Frame &frame = *Frame::current(); frame.commandOfKey)
            frame.commandOfKey(asks ? Do::DeleteRecord : Do::DeleteWithoutAsking);
        return true;
    }
    if (editing && ActiveEdit::key(key)) return true;
    // The next letters belong to the field that is read: its record stays.
    const bool turns =
        !ActiveEdit::isInField(&m_window) && (key.key == Qt::Key_PageUp || key.key == Qt::Key_PageDown);
    if ((!editing || turns) && recordKey(key)) return true;
    const bool isWritten = plain && uint8_t(key.character) > ' ' && key.character != 0x7F;
    const bool takesText = editing && !ActiveEdit::isRow() && !ActiveEdit::isContainer();
    if (takesText || !isWritten) return false;
    // Else people type on, and it is gone.
    m_window.cursor().count() == 0 ? tellWhenEmpty() : questions().report(Fail::NoFieldInUse);
    return true;
}

bool RecordContent::wheel(int distance) {
    if (ActiveEdit::host() == &m_window && ActiveEdit::wheel(m_window.window().mouse(), distance))
        return true;
    if (m_window.mode() != Browse) return false;
    const Located found = locate(m_window.window().mouse());
    const int portal = found.number == m_window.cursor().number() ? found.hit.portal : -1;
    if (portal < 0 || !(m_window.layout().objects[size_t(portal)].portalFlags & Scrolls)) return false;
    const int before = firstRow(portal);
    if (leaveToScroll(portal)) scrollPortal(portal, before + (distance < 0 ? 1 : -1));
    return !m_window.isList() || firstRow(portal) != before; // at its end the list goes on
}

} // namespace windows
