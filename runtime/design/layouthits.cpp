#include "runtime/design/drawcontent.h"

#include <cmath>

namespace design {
bool DrawContent::isHit(const LaidObject &object, Point16 at, bool exactly) const {
    const Rect16 rect = toUnits(object.rect, settings());
    const Rect16 around = insetRect(rect, -Near, -Near);
    if (!contains(around, at)) return false;
    const int kind = object.kind;
    if (kind == LayoutObject::RisingLine || kind == LayoutObject::FallingLine) {
        const double x1 = rect.left, x2 = rect.right - 1, y1 = kind == LayoutObject::FallingLine ? rect.top : rect.bottom - 1,
                     y2 = kind == LayoutObject::FallingLine ? rect.bottom - 1 : rect.top, length = std::max(1., std::hypot(x2 - x1, y2 - y1));
        return std::abs((x2 - x1) * (at.v - y1) - (at.h - x1) * (y2 - y1)) / length <= Near + std::abs(object.attributes.penWidth);
    }
    const bool hollow = kind >= LayoutObject::Rectangle && kind <= LayoutObject::Oval && object.attributes.fillPattern <= 1;
    return !exactly || !hollow || !contains(insetRect(rect, 2 * Near, 2 * Near), at);
}

std::optional<Block> DrawContent::blockAt(Point16 at) const {
    std::optional<Block> nearby;
    const std::vector<Block> blocks = blocksOf(layout());
    for (auto block = blocks.rbegin(); block != blocks.rend(); ++block)
        for (int i = block->last; i >= block->first; --i) {
            const LaidObject &object = layout().objects[size_t(i)];
            if (object.kind == LayoutObject::GroupBegin || object.kind == LayoutObject::GroupEnd || object.kind == LayoutObject::Inert) continue;
            if (isHit(object, at, true)) return *block;
            if (!nearby && isHit(object, at, false)) nearby = *block;
        }
    return nearby;
}

int DrawContent::handleAt(Point16 at) const {
    for (const Block &block : selectedBlocks(layout(), m_editor.selection())) {
        if (isLocked(layout(), block)) continue;
        const Rect16 rect = toUnits(layout().objects[size_t(block.last)].rect, settings());
        const Point16 corners[] = {{rect.left, rect.top}, {rect.right, rect.top}, {rect.left, rect.bottom}, {rect.right, rect.bottom}};
        for (int i = 0; i < 4; ++i)
            if (std::abs(at.h - corners[i].h) <= Handle / 2 + 1 && std::abs(at.v - corners[i].v) <= Handle / 2 + 1) return i + 1;
    }
    return 0;
}

int DrawContent::boundaryAt(Point16 at) const {
    for (int i = int(layout().parts.size()) - 1; i >= 0; --i) {
        const LayoutPart &part = layout().parts[size_t(i)];
        const int bottom = toUnits({0, 0, 1, int16_t(part.top + part.height)}, settings()).bottom;
        if (at.v >= bottom - 3 && at.v <= bottom + 1) return i;
    }
    return -1;
}

int DrawContent::labelAt(Point16 at) const {
    for (int i = int(layout().parts.size()) - 1; i >= 0; --i)
        if (contains(labelOf(i), at)) return i;
    return -1;
}

} // namespace design
