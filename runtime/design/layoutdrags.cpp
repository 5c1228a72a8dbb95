#include "runtime/design/drawcontent.h"
#include "runtime/design/partdialogs.h"
#include "runtime/design/toolbar.h"

#include <QApplication>
#include <cmath>

namespace design {
namespace {

// How far the window scrolls while the mouse is held near, or beyond, an edge.
int scrollAt(int at, int low, int high) {
    constexpr int Edge = 10, Slowest = 4, Fastest = 40;
    const int beyond = at < low + Edge ? at - low - Edge : at >= high - Edge ? at - high + Edge + 1 : 0;
    return beyond == 0 ? 0 : (beyond < 0 ? -1 : 1) * std::clamp(std::abs(beyond), Slowest, Fastest);
}

bool hasMoved(Point16 from, Point16 to) {
    constexpr int Least = 2;
    return std::abs(to.h - from.h) >= Least || std::abs(to.v - from.v) >= Least;
}

} // namespace

int DrawContent::grid() const {
    return m_view.flags & SnapsToGrid && !(currentModifiers() & OptionKey) ? m_view.gridSpacing : 1;
}

Point16 DrawContent::snapped(Point16 at, int height) const {
    const Point16 there = onLayout(points(at));
    Point16 point = snap(there, grid());
    point.v = int16_t(besideEdges(layout(), there.v, point.v, height, grid()));
    if (!(currentModifiers() & OptionKey)) {
        constexpr int Reach = 5;
        if (m_view.flags & ShowsGuides && std::abs(point.h - m_view.guides.h) <= Reach)
            point.h = m_view.guides.h;
        if (m_view.flags & ShowsGuides && std::abs(point.v - m_view.guides.v) <= Reach)
            point.v = m_view.guides.v;
    }
    return {point.h, std::min<int16_t>(point.v, int16_t(layout().height()))};
}

Place DrawContent::moved(Place from, Point16 at) const {
    const auto by = [step = grid()](int by) { return 2 * std::abs(by) < step ? 0 : by; };
    const Place now = points(at);
    return {by(now.h - from.h), by(now.v - from.v)};
}

std::function<Point16(Point16)> DrawContent::held(Point16 corner, Point16 from, int height) const {
    const Rect16 place = toUnits({corner.h, corner.v, corner.h, corner.v}, drawing());
    const Place beside{from.h - place.left, from.v - place.top}, start = points(from);
    return [=, this](Point16 at) {
        const Place by = moved(start, at);
        const Point16 to = snapped({int16_t(at.h - beside.h), int16_t(at.v - beside.v)}, height);
        return Point16{by.h ? to.h : corner.h, by.v ? to.v : corner.v};
    };
}

void DrawContent::track(Point16 from, const std::function<void(Point16)> &follow) {
    m_tracks = true;
    m_behind = {};
    Point16 last = from;
    Place scrolled = m_window.scrolled();
    int keys = currentModifiers();
    uint32_t ticks = TickCount();
    bool moved = false;
    while (m_tracks) {
        m_tracks = StillDown(); // where the button is let go counts too: moves may come all at once
        const Point16 at = m_window.window().mouse();
        moved = moved || hasMoved(from, at);
        if (m_tracks && moved && TickCount() != ticks) {
            const Rect16 seen = area();
            const int h = scrollAt(at.h, seen.left, seen.right), v = scrollAt(at.v, seen.top, seen.bottom);
            if (h || v) m_window.scrollBy(h, v);
            ticks = TickCount();
        }
        const Place now = m_window.scrolled();
        if (at == last && now.h == scrolled.h && now.v == scrolled.v && keys == currentModifiers()) continue;
        last = m_pointer = at, scrolled = now, keys = currentModifiers();
        follow(at);
        if (!m_tracks) break;
        if (!m_outlines.empty()) followPlace(m_tools, m_outlines[0].rect);
        m_window.refresh();
        m_window.window().updateNow();
    }
    m_tracks = false;
    m_behind = {};
    m_outlines.clear();
    if (m_tools) followTool(m_tools, m_editor);
    m_window.refresh();
}

bool DrawContent::isElsewhere(Point16 at) const {
    const QWidget *canvas = m_window.window().widget(),
                  *under = QApplication::widgetAt(canvas->mapToGlobal(QPoint(at.h, at.v)));
    if (!under || under->window() != canvas->window()) return true;
    return std::ranges::any_of(openDocuments(), [&](Document *document) {
        DocumentWindow *other = windowOf(*document);
        return other && other != &m_window && other->window().widget()->parentWidget()->isAncestorOf(under);
    });
}

void DrawContent::moveSelection(const MousePress &press) {
    const Rect16 bounds = boundsOf(layout(), m_editor.selection());
    std::vector<Outline> outlines{{bounds, LayoutObject::Inert}}; // the first one is what the palette shows
    for (const Block &block : selectedBlocks(layout(), m_editor.selection()))
        if (!isLocked(layout(), block))
            outlines.push_back(
                {layout().objects[size_t(block.last)].rect, layout().objects[size_t(block.last)].kind});
    const Place start = points(press.at);
    int dh = 0, dv = 0;
    bool moves = false, leaves = false;
    std::optional<Place> dropped;
    constexpr uint32_t Held = 12; // ticks after which the least move counts
    const uint32_t pressed = TickCount();
    track(press.at, [&](Point16 at) {
        moves = moves || hasMoved(press.at, at) || TickCount() - pressed >= Held;
        if (!moves || leaves) return;
        if (isElsewhere(at)) {
            leaves = true;
            m_outlines.clear();
            if (!m_tracks) return; // let go elsewhere: nothing can be dragged any more, and nothing moves
            dropped = dragSelected(m_window);
            m_tracks = false; // nobody hears of the button that was let go elsewhere
            return;
        }
        const Place by = moved(start, at);
        dh = by.h, dv = by.v;
        const int keys = currentModifiers();
        if (keys & ShiftKey) (std::abs(dh) < std::abs(dv) ? dh : dv) = 0; // straight
        const int from = dv;
        const Point16 corner = snap({int16_t(bounds.left + dh), int16_t(bounds.top + dv)}, grid());
        dh = dh ? corner.h - bounds.left : 0;
        dv = dv ? corner.v - bounds.top : 0;
        for (size_t i = 1; from && i < outlines.size(); ++i) {
            const int top = outlines[i].rect.top, height = outlines[i].rect.height();
            dv = besideEdges(layout(), top + from, top + dv, height, grid()) - top;
        }
        if (m_view.flags & ShowsGuides && !(keys & OptionKey)) {
            if (dh) dh += snapToGuide(bounds.left + dh, bounds.right + dh, m_view.guides.h);
            if (dv) dv += snapToGuide(bounds.top + dv, bounds.bottom + dv, m_view.guides.v);
        }
        keepInside(layout(), bounds, dh, dv);
        m_outlines = outlines;
        for (Outline &outline : m_outlines)
            outline.rect = offsetRect(outline.rect, dh, dv);
    });
    if (leaves) { // back again, it moves after all
        dh = dropped ? dropped->h - start.h : 0, dv = dropped ? dropped->v - start.v : 0;
        keepInside(layout(), bounds, dh, dv);
    }
    if (!moves || (dh == 0 && dv == 0)) return;
    if (currentModifiers() & CommandKey)
        duplicateSelected(m_editor, m_window.document(), Place{dh, dv});
    else
        m_editor.moveBy(dh, dv);
}

void DrawContent::resizeLine(const MousePress &press, const Grip &grip) {
    const LaidObject &object = layout().objects[size_t(grip.object)];
    const Rect16 stroke = strokeOf(object);
    const int pen = object.attributes.penWidth;
    const Point16 end{grip.handle.right ? stroke.right : stroke.left,
                      grip.handle.bottom ? stroke.bottom : stroke.top};
    const Point16 anchor{grip.handle.right ? stroke.left : stroke.right,
                         grip.handle.bottom ? stroke.top : stroke.bottom};
    const auto followed = held(end, press.at);
    Point16 to = end;
    track(press.at, [&](Point16 at) {
        if (to == end && !hasMoved(press.at, at)) return;
        to = followed(at);
        if (currentModifiers() & ShiftKey) to = straightened(anchor, to, true);
        const LineShape shape = lineBetween(anchor, to, pen);
        m_outlines = {{shape.rect, shape.kind}};
    });
    if (to == end) return;
    m_editor.change([&](Layout &layout, Selection &) {
        const LineShape shape = lineBetween(anchor, to, pen);
        LaidObject &changed = layout.objects[size_t(grip.object)];
        changed.rect = shape.rect;
        changed.kind = shape.kind;
    });
}

void DrawContent::resizeSelection(const MousePress &press, const Grip &grip) {
    Rect16 bounds;
    std::vector<Outline> outlines; // with all their rows and repetitions
    for (const Block &block : selectedBlocks(layout(), m_editor.selection())) {
        if (isLocked(layout(), block)) continue;
        bounds = outlines.empty() ? frameOf(layout(), block.last)
                                  : unionRect(bounds, frameOf(layout(), block.last));
        outlines.push_back(
            {layout().objects[size_t(block.last)].rect, layout().objects[size_t(block.last)].kind});
    }
    const size_t count = outlines.size();
    const LaidObject object = layout().objects[size_t(grip.object)];
    if (count == 1 && isLine(object)) return resizeLine(press, grip);

    // All keep their places between the corner that stays and the one that follows the mouse.
    const bool right = grip.handle.right, bottom = grip.handle.bottom;
    const Rect16 frame = frameOf(layout(), grip.object);
    const Point16 anchor{right ? bounds.left : bounds.right, bottom ? bounds.top : bounds.bottom};
    const Point16 far{right ? bounds.right : bounds.left, bottom ? bounds.bottom : bounds.top};
    const Point16 grabbed{right ? frame.right : frame.left, bottom ? frame.bottom : frame.top};
    const auto followed = held(grabbed, press.at, bottom ? 0 : frame.height());
    const auto scale = [](int from, int to, int now) {
        return to == from ? 1. : double(now - from) / (to - from);
    };
    Point16 to = far;
    track(press.at, [&](Point16 at) {
        if (to == far && !hasMoved(press.at, at)) return;
        const Point16 mouse = followed(at);
        double h = scale(anchor.h, grabbed.h, mouse.h), v = scale(anchor.v, grabbed.v, mouse.v);
        if (currentModifiers() & ShiftKey) { // in its shape
            const double both = std::max(std::abs(h), std::abs(v));
            h = std::copysign(both, h), v = std::copysign(both, v);
        }
        to = onLayout({anchor.h + int(std::lround((far.h - anchor.h) * h)),
                       anchor.v + int(std::lround((far.v - anchor.v) * v))});
        if (count == 1) to = keptLarge(anchor, to, leastSize(object));
        const auto moved = [&](int h, int v) {
            return onLayout({anchor.h + int(std::lround((h - anchor.h) * scale(anchor.h, far.h, to.h))),
                             anchor.v + int(std::lround((v - anchor.v) * scale(anchor.v, far.v, to.v)))});
        };
        m_outlines = outlines;
        for (Outline &outline : m_outlines)
            outline.rect = rectOf(moved(outline.rect.left, outline.rect.top),
                                  moved(outline.rect.right, outline.rect.bottom));
        if (count > 1)
            m_outlines.insert(m_outlines.begin(),
                              {rectOf(anchor, to), LayoutObject::Inert}); // what the palette shows
        else if (object.kind == LayoutObject::TextObject)
            m_outlines[0].text = object.data.field.text;
    });
    if (to == far) return;
    m_editor.change([&](Layout &layout, Selection &selected) {
        resize(m_window.document(), layout, selected, bounds, rectOf(anchor, to), (to.h < anchor.h) == right,
               (to.v < anchor.v) == bottom);
    });
}

void DrawContent::selectWithin(const MousePress &press) {
    const Selection before = press.modifiers & ShiftKey ? m_editor.selection() : Selection();
    const Point16 from = onLayout(points(press.at));
    Rect16 rect{from.h, from.v, from.h, from.v};
    track(press.at, [&](Point16 at) {
        if (m_outlines.empty() && !hasMoved(press.at, at)) return;
        rect = rectOf(from, onLayout(points(at)));
        m_outlines = {{rect, LayoutObject::Rectangle}};
    });
    if (rect.width() == 0 && rect.height() == 0) return;
    const bool touches = currentModifiers() & CommandKey;
    Selection selection = before;
    for (const Block &block : blocksOf(layout())) {
        const Rect16 &r = layout().objects[size_t(block.last)].rect;
        const bool meets =
            r.left < rect.right && r.right > rect.left && r.top < rect.bottom && r.bottom > rect.top;
        const bool inside =
            r.left >= rect.left && r.right <= rect.right && r.top >= rect.top && r.bottom <= rect.bottom;
        if (!inside && !(touches && meets)) continue;
        const int id = idOf(layout(), block);
        if (before.contains(id))
            selection.erase(id);
        else
            selection.insert(id);
    }
    m_editor.select(selection);
}

// ---- Guides and parts

DrawContent::Outline DrawContent::levelLine(int v) const {
    return {{0, int16_t(v), WidestLayout, int16_t(v)}, LayoutObject::Inert};
}

void DrawContent::dragGuide(GuideLine line, Point16 from) {
    WindowStateRecord state = m_view;
    const bool upright = line == GuideLine::Upright;
    track(from, [&](Point16 at) {
        const Point16 place = onLayout(points(at));
        (upright ? state.guides.h : state.guides.v) =
            upright ? place.h : std::min<int16_t>(place.v, int16_t(layout().height()));
        m_view.guides = state.guides; // it goes along itself
        const auto [h, v] = state.guides;
        followPlace(m_tools, {h, v, h, v});
    });
    if (const Failure failure = keepWindowState(m_window.document(), state)) questions().report(failure);
}

// What lies below goes along. With Ctrl the part below gives or takes the room; with Shift a summary or the
// body goes to another place. Up to its upper edge, the part is removed.
bool DrawContent::dragPart(const MousePress &press, int index, bool byLabel) {
    const LayoutPart part = layout().parts[size_t(index)];
    const bool shares = press.modifiers & CommandKey;
    const bool moves =
        byLabel && press.modifiers & ShiftKey && part.kind >= LeadingSummary && part.kind <= TrailingSummary;
    const int least = shares ? 1 : leastPartHeight(layout(), index), start = points(press.at).v;
    int height = part.height, by = 0;
    bool dragged = false;
    m_editor.selectPart(index);
    track(press.at, [&](Point16 at) {
        dragged = dragged || hasMoved(press.at, at);
        if (!dragged) return;
        by = std::clamp(points(at).v, 0, HighestLayout) - start;
        if (moves) {
            m_outlines = {{{0, int16_t(part.top + by), WidestLayout, int16_t(part.top + part.height + by)},
                           LayoutObject::Rectangle}};
            return;
        }
        height = snap({0, int16_t(part.top + part.height + by)}, grid()).v - part.top;
        if (height > 0) height = std::max(height, least);
        const int bottom = part.top + std::max(0, height);
        m_outlines = {levelLine(bottom)};
        followPlace(m_tools, {0, part.top, int16_t(layout().width()), int16_t(bottom)});
    });
    if (!dragged) {
        if (shares && byLabel) turnLabels();
        return false;
    }
    if (moves)
        movePartAsked(m_editor, index,
                      partAt(layout(), std::clamp(start + by, 0, std::max(0, layout().height() - 1))));
    else if (height <= 0)
        removePartAsked(m_editor, index, shares);
    else if (height != part.height)
        m_editor.change([&](Layout &layout, Selection &) { setPartHeight(layout, index, height, shares); });
    return true;
}

void DrawContent::turnLabels() {
    m_editor.change([](Layout &layout, Selection &) { layout.header.flags ^= UprightLabels; });
    m_window.contentChanged();
}

} // namespace design
