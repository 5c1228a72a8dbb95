// What the tools draw, while the mouse is down.
#include "runtime/design/drawcontent.h"
#include "runtime/design/partdialogs.h"

#include <cmath>

namespace design {
namespace {

int kindOf(Tool tool) {
    switch (tool) {
    case Tool::RoundedRectangle:
    case Tool::Button:
        return LayoutObject::RoundedRectangle;
    case Tool::Oval:
        return LayoutObject::Oval;
    default:
        return LayoutObject::Rectangle;
    }
}

// Some parts have nothing above or below them that a new one could be.
bool mayBegin(const Layout &layout, int place) {
    const auto has = [&](int kind) { return partOfKind(layout, PartKind(kind)) >= 0; };
    if (place >= int(layout.parts.size())) return !has(TitleFooter);
    switch (layout.parts[size_t(place)].kind) {
    case TitleHeader:
        return false;
    case Header:
        return !has(TitleHeader);
    case LeadingGrandSummary:
        return !has(Header);
    case Footer:
        return !has(TrailingGrandSummary);
    case TitleFooter:
        return !has(Footer);
    default:
        return true;
    }
}

} // namespace

void DrawContent::drawNew(const MousePress &press) {
    const Tool tool = m_editor.tool;
    if (tool == Tool::Part) return newPart(press.at);
    if (points(press.at).v >= layout().height() || points(press.at).v < 0)
        return SysBeep(); // beside the paper
    if (tool == Tool::Text)
        if (const std::optional<Block> block = blockAt(press.at)) {
            const int text = block->first == block->last ? block->last : textIn(*block, press);
            if (text >= 0 && layout().objects[size_t(text)].kind == LayoutObject::TextObject)
                return editText(layout().objects[size_t(text)].id, &press);
        }
    m_editor.select({});
    const GraphicAttributes look = defaultFormats(m_window.document()).objects;
    const TextFormat lines = tool == Tool::Text ? defaultFormats(m_window.document()).text : TextFormat();
    const Point16 pressed = snapped(press.at);
    const auto begin = [&](int down) { // all but shapes are a line high at least
        const int height = down < 0 ? 0 : std::max(down, isShape(tool) ? 0 : LineHeight);
        return Point16{pressed.h, int16_t(beginningAt(layout(), pressed.v, height))};
    };
    Point16 from = begin(0), to = from;
    track(press.at, [&](Point16 at) {
        to = snapped(at);
        from = begin(to.v - pressed.v);
        if (to.v >= pressed.v) to.v = std::max(to.v, from.v);
        if (currentModifiers() & ShiftKey) to = straightened(from, to, tool == Tool::Line);
        if (tool == Tool::Line) {
            const LineShape shape = lineBetween(from, to, look.penWidth);
            m_outlines = {{shape.rect, shape.kind}};
        } else {
            m_outlines = {{rectOf(from, to), kindOf(tool), lines}};
        }
    });
    if (tool == Tool::Text) {
        useArrow();
        return typeNew(rectOf(from, to));
    }
    addDrawn(m_editor, m_window.document(), from, to);
    useArrow();
}

void DrawContent::dragTool(Tool tool) {
    endText();
    m_editor.select({});
    takeView();
    const Point16 start = m_window.window().mouse();
    if (tool == Tool::Part) return newPart(start);
    const TextFormat text = defaultFormats(m_window.document()).text;
    const int width = 150, height = text.lineHeight + 4;
    Point16 corner = snapped(start, height);
    const auto inside = [&] {
        return area().contains(m_window.window().mouse()) &&
               points(m_window.window().mouse()).v < layout().height();
    };
    track(start, [&](Point16 at) {
        corner = snapped(at, height);
        m_outlines.clear();
        if (inside())
            m_outlines = {{{corner.h, corner.v, int16_t(corner.h + width), int16_t(corner.v + height)},
                           kindOf(tool),
                           tool == Tool::Text ? text : TextFormat()}};
    });
    if (inside()) {
        const Tool before = std::exchange(m_editor.tool, tool);
        addDrawn(m_editor, m_window.document(), corner, corner);
        m_editor.tool = before;
    }
    useArrow();
}

// On the lower edge of a part: that one is asked about. Elsewhere it begins where that part began, and ends
// here.
void DrawContent::newPart(Point16 from) {
    Point16 at = from;
    track(from, [&](Point16 now) {
        at = now;
        m_outlines = {levelLine(snapped(now).v)};
        if (points(now).v > layout().height()) m_outlines = {levelLine(onLayout(points(now)).v)};
    });
    useArrow();
    if (!area().contains(at)) return;
    if (const int edge = boundaryAt(at); edge >= 0) {
        m_editor.selectPart(edge);
        return changeSelectedPart(m_editor, m_window.document());
    }
    const int v = points(at).v, inside = partAt(layout(), std::max(0, v)),
              place = inside < 0 ? int(layout().parts.size()) : inside;
    if (!mayBegin(layout(), place)) return questions().report({Fail::NoPlaceForPart, {}, {}});
    LayoutPart part;
    if (!askPart(m_window.document(), layout(), {PartPlace::Before, place}, part)) return;
    const int bottom = inside < 0 ? std::min(v, HighestLayout)
                                  : std::max<int>(snapped(at).v, layout().parts[size_t(inside)].top + 1);
    m_editor.change([&](Layout &layout, Selection &) { splitPart(layout, part, place, bottom); });
    m_editor.selectPart(place);
}

} // namespace design
