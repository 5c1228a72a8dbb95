#include "runtime/windows/dragscroll.h"

#include "platform/toolbox/clipboard.h"
#include "platform/toolbox/events.h"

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
    if (now != before || !m_timer.isActive()) m_timer.start(milliseconds(toolbox::dragSettings().scrollDelay));
}

void DragScroll::stop() {
    m_timer.stop();
    m_h = m_v = 0;
}

} // namespace windows
