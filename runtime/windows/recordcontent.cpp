#include "runtime/windows/recordcontent.h"

#include <QGuiApplication>
#include <QPainter>

namespace windows {

std::unique_ptr<ContentHandler> makeRecords(DocumentWindow &window) {
    return window.isList() ? makeList(window) : makeForm(window);
}

void drawMessage(Canvas &canvas, const QString &text) {
    constexpr int Edge = 24, Size = 14;
    const QRect area = toQRect(canvas.bounds()).adjusted(Edge, Edge, -Edge, 0);
    QPainter &painter = canvas.painter();
    QFont font = QGuiApplication::font();
    font.setPixelSize(Size);
    painter.setFont(font);
    painter.setPen(QColor(0x70, 0x70, 0x70));
    painter.drawText(area, Qt::TextWordWrap, text);
}

void RecordContent::drawEmpty(Canvas &canvas) {
    const bool noneHere = m_window.document().readOnly() || m_window.cursor().list() != AllRecords;
    drawMessage(canvas, toQString(GetIndString(3001, noneHere ? 11 : 10)));
}

DrawSettings RecordContent::settings() const {
    DrawSettings settings = ContentHandler::drawing();
    settings.findMode = m_window.findMode();
    settings.outlines = true;
    settings.objectFrames = windowState(m_window.document()).flags & WindowStateRecord::ObjectFrames;
    settings.firstRow = [this](int portal) {
        const auto first = m_firstRows.find(portal);
        return first == m_firstRows.end() ? 1 : first->second;
    };
    return settings;
}

void RecordContent::showRow(int portal, int row) {
    const int shown = portalRows(m_window.layout(), portal).count;
    int &first = m_firstRows.try_emplace(portal, 1).first->second;
    const int before = first;
    first = std::max(1, std::clamp(first, row - shown + 1, row));
    if (first != before) m_window.refresh();
}

bool RecordContent::leave(Leave how) {
    return ActiveEdit::host() != &m_window || ActiveEdit::leave(how);
}

void RecordContent::press(const MousePress &press) {
    if (press.modifiers & RightButton) return showContextMenu(press);
    if (ActiveEdit::host() == &m_window && ActiveEdit::contains(press.at)) {
        ActiveEdit::click(press);
        return;
    }
    const Located found = locate(press.at);
    if (found.number != m_window.cursor().number() && !m_window.goToRecord(found.number)) return;
    Frame &frame = *Frame::current();
    switch (found.hit.kind) {
    case Hit::Field:
        ActiveEdit::enter(m_window, {found.hit.object, found.hit.row, found.hit.repetition}, &press);
        break;
    case Hit::Button:
        if (TrackMouseInRect(m_window.window(), found.hit.rect) && frame.button)
            frame.button(m_window, found.hit.object, found.hit.row);
        break;
    case Hit::ScrollBar:
        pressInPortal(found.hit);
        break;
    case Hit::Row:
        ActiveEdit::enterRow(m_window, found.hit.portal, found.hit.row);
        break;
    default:
        leave();
    }
}

// In another field than the one in use, that one is entered first.
void RecordContent::showContextMenu(const MousePress &press) {
    if (ActiveEdit::host() != &m_window || !ActiveEdit::contains(press.at)) {
        const Located found = locate(press.at);
        if (found.hit.kind != Hit::Field) return;
        if (found.number != m_window.cursor().number() && !m_window.goToRecord(found.number)) return;
        if (!ActiveEdit::enter(m_window, {found.hit.object, found.hit.row, found.hit.repetition})) return;
    }
    if (const Frame &frame = *Frame::current(); frame.contextMenu) frame.contextMenu(m_window, press.at);
}

// Above the middle of the bar the portal scrolls up, below it down, as long as the button is held.
void RecordContent::pressInPortal(const Hit &hit) {
    if (!leave(Leave::Field)) return;
    const LayoutObject &portal = m_window.layout().objects[hit.object];
    const int shown = portalRows(m_window.layout(), hit.object).count;
    const Answer<RecordCursor> related = RecordCursor::related(m_window.cursor(), portal.relationship);
    const int last = std::max(1, (related ? related->count() : 0) - shown + 2);
    int &first = m_firstRows.try_emplace(hit.object, 1).first->second;
    do {
        const bool down = m_window.window().mouse().v > (hit.rect.top + hit.rect.bottom) / 2;
        first = std::clamp(first + (down ? 1 : -1), 1, last);
        m_window.refresh();
        m_window.updateNow();
        Delay(4);
    } while (StillDown());
}

// ---- Drags

bool RecordContent::takesDrop(const Located &found, const Parts &parts) {
    if (found.hit.kind != Hit::Field || found.number < 1) return false;
    RecordCursor record = m_window.cursor();
    return (found.number == record.number() || record.goTo(found.number)) &&
           ActiveEdit::takesDrop(m_window, record, {found.hit.object, found.hit.row, found.hit.repetition}, parts);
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
    return true;
}

bool RecordContent::drop(const Parts &parts, Point16 at, int modifiers) {
    endDrag();
    const Located found = locate(at);
    if (!takesDrop(found, parts)) return false;
    if (found.number != m_window.cursor().number() && !m_window.goToRecord(found.number)) return false;
    ActiveEdit::drop(m_window, {found.hit.object, found.hit.row, found.hit.repetition}, at, parts, modifiers);
    return true;
}

bool RecordContent::key(const KeyPress &key) {
    const bool editing = ActiveEdit::host() == &m_window;
    const bool plain = !(key.modifiers & (CommandKey | OptionKey));
    if (plain && (key.key == Qt::Key_Tab || key.key == Qt::Key_Backtab)) {
        ActiveEdit::enterNext(m_window, key.key == Qt::Key_Tab && !(key.modifiers & ShiftKey));
        return true;
    }
    if (editing && ActiveEdit::isChoosing() && ActiveEdit::key(key)) return true;
    if (plain && (key.key == Qt::Key_Enter || (key.key == Qt::Key_Return && m_window.findMode()))) {
        if (const Frame &frame = *Frame::current(); m_window.findMode() && frame.command)
            frame.command({5, 4});
        else if (editing)
            ActiveEdit::leave(Leave::Record);
        return true;
    }
    if (editing && ActiveEdit::key(key)) return true;
    return !editing && recordKey(key);
}

bool RecordContent::wheel(int distance) {
    return ActiveEdit::host() == &m_window && ActiveEdit::wheel(m_window.window().mouse(), distance);
}

} // namespace windows
