// What the mouse does over a window without a click: it tells what is below it, and drags come and go.
#include "runtime/windows/view.h"

#include "platform/toolbox/clipboard.h"
#include "platform/toolbox/cursors.h"
#include "platform/toolbox/events.h"

#include <QMdiSubWindow>
#include <algorithm>
#include <cstdlib>

namespace windows {
namespace {

int step(int at, int start, int end) {
    const int distance = at < start ? at - start : at > end ? at - end : 0;
    const int most = toolbox::currentModifiers() & toolbox::ShiftKey ? 6 : 3;
    return std::min(std::abs(distance), most) * distance;
}

int milliseconds(uint32_t ticks) {
    return int(ticks * 1000 / 60);
}

} // namespace

DragScroll::DragScroll(std::function<void(int, int)> scroll) {
    QObject::connect(&m_timer, &QTimer::timeout, &m_timer, [this, scroll = std::move(scroll)] {
        m_timer.setInterval(milliseconds(toolbox::dragSettings().scrollInterval));
        scroll(m_h, m_v);
    });
}

void DragScroll::follow(Point16 mouse, const Rect16 &inner, const Rect16 &seen) {
    const auto direction = [](int h, int v) { return h ? (h > 0 ? 1 : 2) : v ? (v > 0 ? 3 : 4) : 0; };
    const int before = direction(m_h, m_v);
    m_h = seen.contains(mouse) ? step(mouse.h, inner.left, inner.right) : 0;
    m_v = seen.contains(mouse) ? step(mouse.v, inner.top, inner.bottom) : 0;
    const int now = direction(m_h, m_v);
    if (now == 0) return stop();
    if (now != before || !m_timer.isActive())
        m_timer.start(milliseconds(toolbox::dragSettings().scrollDelay));
}

void DragScroll::stop() {
    m_timer.stop();
    m_h = m_v = 0;
}

// Solutions are opened by the frame around.
void View::followDrags() {
    const auto given = [](bool taken) { return taken ? DragCopy : DragNone; };
    SetDropTarget(*m_window, {.wants =
                                  [this](const Parts &parts) {
                                      if (m_mode == Preview) return false;
                                      const QString file =
                                          QString::fromStdString(parts.get("OFN ").value_or("")).toUpper();
                                      return !file.endsWith(".TB3") && !parts.types().empty();
                                  },
                              .within =
                                  [this, given](const Parts &parts, Point16 at, int, int) {
                                      const int inset = dragSettings().scrollInset, bar = 16;
                                      Rect16 inner = insetRect(m_window->port().bounds(), inset, inset);
                                      inner.top = int16_t(inner.top + bar);
                                      if (!statusAreaShown()) inner.left = int16_t(inner.left + bar);
                                      m_dragScroll.follow(at, inner, m_window->port().bounds());
                                      return given(content()->drag(parts, at));
                                  },
                              .leave =
                                  [this] {
                                      m_dragScroll.stop();
                                      content()->endDrag();
                                  },
                              .drop =
                                  [this, given](const Parts &parts, Point16 at, int modifiers, int) {
                                      m_window->select();
                                      return given(content()->drop(parts, at, modifiers));
                                  }});
}

// Over a text it tells that a click puts the insertion point there; over what can be dragged it is the arrow.
void View::showPointer(Point16 at) {
    if (m_mode == LayoutMode) return;
    const bool isText = ActiveEdit::host() == this && ActiveEdit::text() && ActiveEdit::contains(at);
    const int kind = isText && !ActiveEdit::canDragText(at) ? TextCursor : ArrowCursor;
    if (CursorTopKind() != kind && CursorTopKind() <= CrossCursor) CursorSetKind(kind);
}

} // namespace windows
