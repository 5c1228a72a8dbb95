#include "runtime/design/drawcontent.h"

#include <QApplication>
#include <cmath>

namespace design {
namespace {

Rect16 between(Point16 a, Point16 b) {
    return {std::min(a.h, b.h), std::min(a.v, b.v), std::max(a.h, b.h), std::max(a.v, b.v)};
}

} // namespace

Point16 DrawContent::snapped(Point16 at) const {
    const Place place = points(at);
    const Point16 point{int16_t(std::clamp(place.h, 0, WidestLayout)), int16_t(std::clamp(place.v, 0, layout().height()))};
    const WindowStateRecord state = view();
    return state.flags & SnapsToGrid && !(currentModifiers() & OptionKey) ? snap(point, state.gridSpacing) : point;
}

// Calls `follow` with each new place while the button is down; what it answers is shown as an outline, and is the
// result.
template <class Follow> Rect16 DrawContent::track(Point16 from, Follow follow) {
    Point16 last = from;
    Rect16 rect = follow(from);
    while (StillDown()) {
        const Point16 at = m_window.window().mouse();
        if (at == last) continue;
        last = at;
        m_outline = rect = follow(at);
        m_window.refresh();
        m_window.window().updateNow();
    }
    m_outline.reset();
    m_outlines.clear();
    m_window.refresh();
    return rect;
}

bool DrawContent::isElsewhere(Point16 at) const {
    const QWidget *canvas = m_window.window().widget(), *under = QApplication::widgetAt(canvas->mapToGlobal(QPoint(at.h, at.v)));
    if (!under || under->window() != canvas->window()) return true;
    return std::ranges::any_of(openDocuments(), [&](Document *document) {
        DocumentWindow *other = windowOf(*document);
        return other && other != &m_window && other->window().widget() == under;
    });
}

void DrawContent::moveSelection(const MousePress &press) {
    const Selection &selection = m_editor.selection();
    const Rect16 bounds = boundsOf(layout(), selection);
    const WindowStateRecord state = view();
    std::vector<Rect16> rects;
    for (const Block &block : selectedBlocks(layout(), selection))
        if (!isLocked(layout(), block)) rects.push_back(layout().objects[size_t(block.last)].rect);
    const Place start = points(press.at);
    int dh = 0, dv = 0;
    bool moves = false, leaves = false;
    std::optional<Place> dropped;
    track(press.at, [&](Point16 at) {
        moves = moves || std::abs(at.h - press.at.h) > 2 || std::abs(at.v - press.at.v) > 2;
        if (!moves || leaves) return bounds;
        if (isElsewhere(at)) {
            leaves = true;
            m_outlines.clear();
            dropped = dragSelected(m_window);
            return bounds;
        }
        const Place now = points(at);
        dh = now.h - start.h, dv = now.v - start.v;
        const int keys = currentModifiers();
        if (keys & ShiftKey) (std::abs(dh) < std::abs(dv) ? dh : dv) = 0; // straight
        if (!(keys & OptionKey)) {
            if (state.flags & SnapsToGrid) {
                const Point16 corner = snap({int16_t(bounds.left + dh), int16_t(bounds.top + dv)}, state.gridSpacing);
                dh = dh ? corner.h - bounds.left : 0;
                dv = dv ? corner.v - bounds.top : 0;
            }
            if (state.flags & ShowsGuides) {
                dh += snapToGuide(bounds.left + dh, bounds.right + dh, state.guides.h);
                dv += snapToGuide(bounds.top + dv, bounds.bottom + dv, state.guides.v);
            }
        }
        keepInside(layout(), bounds, dh, dv);
        m_outlines = rects;
        for (Rect16 &rect : m_outlines)
            rect = {int16_t(rect.left + dh), int16_t(rect.top + dv), int16_t(rect.right + dh), int16_t(rect.bottom + dv)};
        return Rect16{int16_t(bounds.left + dh), int16_t(bounds.top + dv), int16_t(bounds.right + dh), int16_t(bounds.bottom + dv)};
    });
    if (leaves) { // back again, it moves after all
        dh = dropped ? dropped->h - start.h : 0, dv = dropped ? dropped->v - start.v : 0;
        keepInside(layout(), bounds, dh, dv);
    }
    if (!moves || (dh == 0 && dv == 0)) return;
    const bool copies = currentModifiers() & CommandKey;
    m_editor.change([&](Layout &layout, Selection &selected) {
        if (copies)
            selected = duplicate(layout, selected, dh, dv);
        else
            moveBy(layout, selected, dh, dv);
    });
}

void DrawContent::resizeSelection(const MousePress &press, int handle) {
    const Rect16 bounds = boundsOf(layout(), m_editor.selection(), false);
    const bool left = handle % 2 == 1, top = handle <= 2;
    const Point16 anchor{left ? bounds.right : bounds.left, top ? bounds.bottom : bounds.top};
    Point16 corner{left ? bounds.left : bounds.right, top ? bounds.top : bounds.bottom};
    bool moved = false;
    const Rect16 rect = track(press.at, [&](Point16 at) {
        if (at == press.at && !moved) return bounds;
        moved = true;
        corner = snapped(at);
        if (currentModifiers() & ShiftKey) { // in its shape
            const double scale = std::max(std::abs(corner.h - anchor.h) / std::max(1., double(bounds.width())),
                                          std::abs(corner.v - anchor.v) / std::max(1., double(bounds.height())));
            corner = {int16_t(anchor.h + (corner.h < anchor.h ? -1 : 1) * std::lround(bounds.width() * scale)),
                      int16_t(anchor.v + (corner.v < anchor.v ? -1 : 1) * std::lround(bounds.height() * scale))};
        }
        return between(anchor, corner);
    });
    if (!moved || rect == bounds) return;
    m_editor.change([&](Layout &layout, Selection &selected) {
        resize(m_window.document(), layout, selected, bounds, rect, (corner.h < anchor.h) != left, (corner.v < anchor.v) != top);
    });
}

void DrawContent::selectWithin(const MousePress &press) {
    const Selection before = press.modifiers & ShiftKey ? m_editor.selection() : Selection();
    m_editor.select(before);
    const Place start = points(press.at);
    const Point16 from{int16_t(start.h), int16_t(start.v)};
    const Rect16 rect = track(press.at, [&](Point16 at) {
        const Place now = points(at);
        return between(from, {int16_t(now.h), int16_t(now.v)});
    });
    const bool touches = currentModifiers() & CommandKey;
    Selection selection = before;
    for (const Block &block : blocksOf(layout())) {
        const Rect16 &r = layout().objects[size_t(block.last)].rect;
        const bool meets = r.left < rect.right && r.right > rect.left && r.top < rect.bottom && r.bottom > rect.top;
        const bool inside = r.left >= rect.left && r.right <= rect.right && r.top >= rect.top && r.bottom <= rect.bottom;
        if (inside || (touches && meets)) selection.insert(idOf(layout(), block));
    }
    m_editor.select(selection);
}

void DrawContent::dragBoundary(const MousePress &press, int part) {
    const LayoutPart &dragged = layout().parts[size_t(part)];
    const int top = dragged.top, bottom = top + dragged.height;
    int height = dragged.height;
    track(press.at, [&](Point16 at) {
        height = std::max(0, at == press.at ? bottom - top : snapped(at).v - top);
        if (points(at).v > layout().height()) height = points(at).v - top; // the last one grows
        return Rect16{0, int16_t(top + height), int16_t(std::max(540, layout().width())), int16_t(top + height + 1)};
    });
    if (height != bottom - top) m_editor.change([&](Layout &layout, Selection &) { setPartHeight(layout, part, height); });
}

bool DrawContent::dragGuide(const MousePress &press) {
    WindowStateRecord state = view();
    if (!(state.flags & ShowsGuides)) return false;
    const Rect16 lines = toUnits({state.guides.h, state.guides.v, state.guides.h, state.guides.v}, settings());
    const bool upright = std::abs(press.at.h - lines.left) <= Near;
    if (!upright && std::abs(press.at.v - lines.top) > Near) return false;
    track(press.at, [&](Point16 at) {
        const Place place = points(at);
        (upright ? state.guides.h : state.guides.v) = int16_t(std::clamp(upright ? place.h : place.v, 0, WidestLayout));
        return upright ? Rect16{state.guides.h, 0, int16_t(state.guides.h + 1), int16_t(layout().height())}
                       : Rect16{0, state.guides.v, int16_t(std::max(540, layout().width())), int16_t(state.guides.v + 1)};
    });
    if (const Failure failure = keepWindowState(m_window.document(), state)) questions().report(failure);
    return true;
}

void DrawContent::drawNew(const MousePress &press) {
    m_editor.select({});
    const Point16 from = snapped(press.at);
    const Rect16 rect = track(press.at, [&](Point16 at) { return between(from, snapped(at)); });
    const int id = addDrawn(m_editor, m_window.document(), rect);
    const bool types = m_editor.tool == Tool::Text;
    useArrow();
    if (id && types) editText(id, nullptr);
}

} // namespace design
