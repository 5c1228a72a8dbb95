// Scrolls a window while a drag waits near its edge: the farther out the mouse is, the faster.
#pragma once

#include "platform/toolbox/geometry.h"

#include <QTimer>
#include <functional>

namespace windows {
using toolbox::Point16;
using toolbox::Rect16;

class DragScroll {
public:
    explicit DragScroll(std::function<void(int h, int v)> scroll);
    void follow(Point16 mouse, const Rect16 &inner, const Rect16 &seen); // `inner`: where nothing scrolls
    void stop();

private:
    QTimer m_timer;
    int m_h = 0, m_v = 0; // of one step
};

} // namespace windows
