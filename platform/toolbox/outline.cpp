#include "platform/toolbox/outline.h"

#include <QPainter>
#include <QWidget>
#include <algorithm>
#include <cstdlib>

namespace toolbox {
namespace {

constexpr int Slack = 25;    // around the limit
constexpr int Threshold = 2; // below, it was a click

// Over what the window shows; seen on light and dark grounds.
class Overlay : public QWidget {
public:
    explicit Overlay(QWidget *parent) : QWidget(parent) {
        setObjectName("outline");
        setAttribute(Qt::WA_TransparentForMouseEvents);
        setGeometry(parent->rect());
    }
    void showAt(const Rect16 &outline, const QList<QLine> &lines) {
        m_outline = toQRect(outline);
        m_lines = lines;
        show();
        update();
    }

protected:
    void paintEvent(QPaintEvent *) override {
        QPainter painter(this);
        for (const auto &[colour, style] :
             {std::pair(Qt::white, Qt::SolidLine), std::pair(Qt::black, Qt::DotLine)}) {
            painter.setPen(QPen(colour, 1, style));
            painter.drawRect(m_outline.adjusted(0, 0, -1, -1));
            painter.drawLines(m_lines);
        }
    }

private:
    QRect m_outline;
    QList<QLine> m_lines;
};

bool within(const Rect16 &rect, Point16 at) { // with its edges
    return at.h >= rect.left && at.h <= rect.right && at.v >= rect.top && at.v <= rect.bottom;
}

class Tracker {
public:
    Tracker(Window &window, Point16 start, const OutlineDrag &drag)
        : m_window(window), m_drag(drag), m_outline(drag.outline), m_start(snapped(start)), m_last(m_start),
          m_seen(m_start), m_overlay(new Overlay(window.widget())) {
        m_edge = m_outline.bottom - m_start.v;
        useLimit(false);
        show();
    }
    ~Tracker() { delete m_overlay; }

    OutlineEnd track() {
        bool held = false, moves = false;
        const auto goOn = [&] {
            const Point16 at = snapped(m_window.mouse());
            if (at == m_seen) return;
            m_seen = at;
            if (m_drag.other) useLimit(held = currentModifiers() & m_drag.other->modifier);
            scroll(at);
            follow(at);
        };
        // On a busy machine the last move and the release come at once.
        for (bool down = true; down;) {
            down = StillDown();
            moves = moves || passes(snapped(m_window.mouse()));
            if (moves) goOn();
        }
        OutlineEnd end{distance(), within(m_tolerance, m_window.mouse()), false};
        const int top = m_drag.limit.top + m_moved.v;
        end.collapsed = end.inside && (m_outline.bottom - 1 <= top ||
                                       (held && m_outline.bottom <= top + m_drag.other->height));
        if (!end.inside) end.distance = 0;
        return end;
    }

private:
    bool upright() const { return m_drag.axis == OutlineDrag::Vertical; }
    Point16 snapped(Point16 at) const { return m_drag.snap ? m_drag.snap(at) : at; }
    int distance() const {
        return upright() ? m_outline.bottom - m_drag.outline.bottom - m_moved.v
                         : m_outline.left - m_drag.outline.left - m_moved.h;
    }
    bool passes(Point16 at) const {
        return std::abs(upright() ? at.v - m_start.v : at.h - m_start.h) >= Threshold;
    }

    // For the mouse, which holds the outline somewhere within.
    void useLimit(bool other) {
        Rect16 limit = m_drag.limit;
        if (other)
            limit.bottom = int16_t(limit.top + m_drag.other->height);
        else if (m_drag.other)
            limit.top = int16_t(limit.top + std::abs(m_drag.other->top));
        if (upright()) {
            limit.top = int16_t(limit.top - m_edge + 1);
            limit.bottom = int16_t(limit.bottom - m_edge);
        } else {
            limit.left = int16_t(limit.left + m_start.h - m_drag.outline.left);
        }
        m_limit = offsetRect(limit, m_moved.h, m_moved.v);
        m_tolerance = m_drag.tolerance ? offsetRect(*m_drag.tolerance, m_moved.h, m_moved.v)
                                       : insetRect(m_limit, upright() ? 0 : -Slack, upright() ? -Slack : 0);
    }

    // Everything moves with the content below it; the mouse stays.
    void scroll(Point16 at) {
        const QRect seen = toQRect(m_window.port().bounds());
        if (!m_drag.scroll || (upright() ? at.v >= seen.top() && at.v <= seen.bottom()
                                         : at.h >= seen.left() && at.h <= seen.right()))
            return;
        m_overlay->hide();
        const auto h = int16_t(seen.center().x()), v = int16_t(seen.center().y());
        const Point16 by = m_drag.scroll(upright() ? Point16{h, at.v} : Point16{at.h, v});
        m_moved = {int16_t(m_moved.h + by.h), int16_t(m_moved.v + by.v)};
        for (Rect16 *rect : {&m_outline, &m_limit, &m_tolerance})
            *rect = offsetRect(*rect, by.h, by.v);
        m_last = {int16_t(m_last.h + by.h), int16_t(m_last.v + by.v)};
    }

    void follow(Point16 at) {
        if (!within(m_tolerance, at)) {
            m_overlay->hide();
            if (m_drag.moved) m_drag.moved(0);
            return;
        }
        at = {std::clamp(at.h, m_limit.left, std::max(m_limit.left, m_limit.right)),
              std::clamp(at.v, m_limit.top, std::max(m_limit.top, m_limit.bottom))};
        m_outline =
            upright() ? offsetRect(m_outline, 0, at.v - m_last.v) : offsetRect(m_outline, at.h - m_last.h, 0);
        m_last = at;
        if (m_drag.moved) m_drag.moved(distance());
        show();
    }

    void show() {
        QList<QLine> lines;
        const Rect16 &o = m_outline;
        if (m_drag.guides && upright()) {
            const int top = m_drag.limit.top + m_moved.v;
            for (const int h : {o.left, int16_t(o.right - 2)})
                lines << QLine(h, top, h, o.bottom - 2);
        } else if (m_drag.guides) {
            for (const int v : {o.top, int16_t(o.bottom - 1)})
                lines << QLine(m_limit.left, v, o.right - 2, v);
        }
        m_overlay->showAt(o, lines);
    }

    Window &m_window;
    const OutlineDrag &m_drag;
    Rect16 m_outline, m_limit, m_tolerance;
    Point16 m_start, m_last, m_seen;
    Point16 m_moved; // the content, while the window scrolled
    int m_edge = 0;  // from the mouse to the outline's bottom
    Overlay *m_overlay;
};

} // namespace

OutlineEnd DragRegionOutline(Window &window, Point16 start, const OutlineDrag &drag) {
    return Tracker(window, start, drag).track();
}

} // namespace toolbox
