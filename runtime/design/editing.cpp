#include "runtime/design/editing.h"

#include <algorithm>
#include <cmath>

namespace design {
namespace {

using Objects = std::vector<LaidObject>;

void offset(Rect16 &rect, int dh, int dv) {
    const auto add = [](int16_t &side, int by) { side = int16_t(std::clamp(side + by, -32768, 32767)); };
    add(rect.left, dh), add(rect.right, dh), add(rect.top, dv), add(rect.bottom, dv);
}

template <class Use> void eachUnlocked(Layout &layout, const Selection &selection, Use use) {
    for (const Block &block : selectedBlocks(layout, selection))
        if (!isLocked(layout, block)) use(block);
}

const Rect16 &rectOf(const Layout &layout, const Block &block) {
    return layout.objects[size_t(block.last)].rect;
}

bool overlap(const Rect16 &a, const Rect16 &b) {
    return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
}

// The objects in the order of these blocks.
void reorder(Layout &layout, const std::vector<Block> &blocks) {
    Objects objects;
    objects.reserve(layout.objects.size());
    for (const Block &block : blocks)
        std::move(layout.objects.begin() + block.first, layout.objects.begin() + block.last + 1,
                  std::back_inserter(objects));
    layout.objects = std::move(objects);
    arrange(layout);
}

int16_t mapped(int value, int from, int fromEnd, int to, int toEnd) {
    if (fromEnd == from) return int16_t(to);
    return int16_t(std::clamp<int64_t>(
        std::llround(to + double(value - from) * (toEnd - to) / (fromEnd - from)), -32768, 32767));
}

} // namespace

std::vector<Block> blocksOf(const Layout &layout) {
    std::vector<Block> blocks;
    int depth = 0, first = 0;
    for (int i = 0; i < int(layout.objects.size()); ++i) {
        const uint8_t kind = layout.objects[size_t(i)].kind;
        if (depth == 0) first = i;
        if (kind == LayoutObject::GroupBegin) ++depth;
        if (kind == LayoutObject::GroupEnd && depth > 0) --depth;
        if (depth == 0) blocks.push_back({first, i});
    }
    return blocks;
}

std::vector<Block> selectedBlocks(const Layout &layout, const Selection &selection) {
    std::vector<Block> blocks = blocksOf(layout);
    std::erase_if(blocks, [&](const Block &block) { return !selection.contains(idOf(layout, block)); });
    return blocks;
}

int idOf(const Layout &layout, const Block &block) {
    return layout.objects[size_t(block.last)].id;
}

int indexOf(const Layout &layout, int id) {
    const auto found = std::ranges::find(layout.objects, id, &LaidObject::id);
    return found == layout.objects.end() ? -1 : int(found - layout.objects.begin());
}

bool isLocked(const Layout &layout, const Block &block) {
    return layout.objects[size_t(block.last)].options & Locked;
}

Block blockWith(const Layout &layout, int index) {
    const std::vector<Block> blocks = blocksOf(layout);
    return *std::ranges::find_if(blocks, [&](const Block &block) { return index <= block.last; });
}

Rect16 boundsOf(const Layout &layout, const Selection &selection, std::optional<bool> locked) {
    Rect16 bounds;
    bool any = false;
    for (const Block &block : selectedBlocks(layout, selection)) {
        if (locked && isLocked(layout, block) != *locked) continue;
        bounds = any ? unionRect(bounds, rectOf(layout, block)) : rectOf(layout, block);
        any = true;
    }
    return bounds;
}

// ---- Objects

void moveBlock(Layout &layout, const Block &block, int dh, int dv) {
    for (int i = block.first; i <= block.last; ++i)
        offset(layout.objects[size_t(i)].rect, dh, dv);
}

void moveBy(Layout &layout, const Selection &selection, int dh, int dv) {
    eachUnlocked(layout, selection, [&](const Block &block) { moveBlock(layout, block, dh, dv); });
    arrange(layout);
}

// The portal that a block goes with: the one that its fields are related through, else the next one behind
// it. What a portal was put down on stays, but for a button: outside it would mean the whole record. -1:
// none.
static int portalOf(const Layout &layout, const Block &block) {
    int behind = -1;
    for (int i = 0; i < int(layout.objects.size()); ++i) {
        if ((i >= block.first && i <= block.last) || !beginsInRow(layout, i, block.last)) continue;
        const auto isIts = [&](const LaidObject &object) {
            return object.kind == LayoutObject::Field &&
                   object.relationship == layout.objects[size_t(i)].relationship;
        };
        if (std::any_of(layout.objects.begin() + block.first, layout.objects.begin() + block.last + 1, isIts))
            return i;
        const bool isButton = layout.objects[size_t(block.last)].stepCode;
        if (i < block.first || (isButton && behind < 0)) behind = i;
    }
    return behind;
}

void followPortals(const Layout &before, Layout &layout) {
    for (const Block &block : blocksOf(before)) {
        const int portal = portalOf(before, block), at = indexOf(layout, idOf(before, block));
        const int moved = portal < 0 ? -1 : indexOf(layout, before.objects[size_t(portal)].id);
        if (at < 0 || moved < 0 || layout.objects[size_t(at)].rect != rectOf(before, block)) continue;
        const Rect16 &from = before.objects[size_t(portal)].rect, &to = layout.objects[size_t(moved)].rect;
        if (to.width() == from.width() && to.height() == from.height())
            moveBlock(layout, blockWith(layout, at), to.left - from.left, to.top - from.top);
    }
    arrange(layout);
}

void resize(Document &document, Layout &layout, const Selection &selection, const Rect16 &from,
            const Rect16 &to, bool mirrorsH, bool mirrorsV) {
    eachUnlocked(layout, selection, [&](const Block &block) {
        for (int i = block.first; i <= block.last; ++i) {
            LaidObject &object = layout.objects[size_t(i)];
            keepBreaks(document, object);
            const Rect16 old = object.rect;
            Rect16 rect{mapped(old.left, from.left, from.right, to.left, to.right),
                        mapped(old.top, from.top, from.bottom, to.top, to.bottom),
                        mapped(old.right, from.left, from.right, to.left, to.right),
                        mapped(old.bottom, from.top, from.bottom, to.top, to.bottom)};
            if (mirrorsH)
                rect = {int16_t(to.left + to.right - rect.right), rect.top,
                        int16_t(to.left + to.right - rect.left), rect.bottom};
            if (mirrorsV)
                rect = {rect.left, int16_t(to.top + to.bottom - rect.bottom), rect.right,
                        int16_t(to.top + to.bottom - rect.top)};
            const bool line =
                object.kind == LayoutObject::RisingLine || object.kind == LayoutObject::FallingLine;
            if (line && mirrorsH != mirrorsV && old.width() > 1 && old.height() > 1)
                object.kind = object.kind == LayoutObject::RisingLine ? LayoutObject::FallingLine
                                                                      : LayoutObject::RisingLine;
            if (rect.right <= rect.left) rect.right = int16_t(rect.left + 1);
            if (rect.bottom <= rect.top) rect.bottom = int16_t(rect.top + 1);
            object.rect = rect;
            if (object.kind == LayoutObject::TextObject) {
                if (rect.width() != old.width())
                    object.textFlags |= Wraps; // its width is the person's from now on
                fitText(document, layout, i, false);
            }
        }
    });
    arrange(layout);
}

void turn(Layout &layout, const Selection &selection, int tenths) {
    eachUnlocked(layout, selection, [&](const Block &block) {
        for (int i = block.first; i <= block.last; ++i) {
            LaidObject &object = layout.objects[size_t(i)];
            const bool group =
                object.kind == LayoutObject::GroupBegin || object.kind == LayoutObject::GroupEnd;
            if (group || object.kind == LayoutObject::Portal || object.kind == LayoutObject::Inert) continue;
            object.rect = RotateRectQuarter(object.rect, tenths);
            if (isLine(object) && tenths != 1800)
                object.kind = object.kind == LayoutObject::RisingLine ? LayoutObject::FallingLine
                                                                      : LayoutObject::RisingLine;
            if (object.kind > LayoutObject::Graphic) continue;
            object.rotation = int16_t((object.rotation + tenths) % 3600);
            // Turned, they need a ground of their own to be drawn on.
            GraphicAttributes &box =
                object.kind == LayoutObject::Field ? object.data.field.box : object.attributes;
            const bool choices = object.displayStyle == CheckBoxes || object.displayStyle == RadioButtons ||
                                 object.displayStyle == ScrollingBox;
            if (object.kind == LayoutObject::TextObject ||
                (object.kind == LayoutObject::Field && object.dataType != ContainerType && choices))
                continue;
            if (object.rotation != 0 && box.fillPattern <= 1)
                box.fillPattern = 2, box.fillColour = White;
            else if (object.rotation == 0 && object.kind == LayoutObject::Graphic && box.fillPattern == 2 &&
                     box.fillColour == White)
                box.fillPattern = 1;
        }
    });
    fitGroups(layout);
    int dh = 0, dv = 0;
    const Rect16 bounds = boundsOf(layout, selection);
    dh = std::max(0, -bounds.left), dv = std::max(0, -bounds.top);
    moveBy(layout, selection, dh, dv);
}

void remove(Layout &layout, const Selection &selection) {
    std::vector<Block> gone = selectedBlocks(layout, selection);
    for (auto block = gone.rbegin(); block != gone.rend(); ++block)
        if (!isLocked(layout, *block))
            layout.objects.erase(layout.objects.begin() + block->first,
                                 layout.objects.begin() + block->last + 1);
    arrange(layout);
}

Selection duplicate(Layout &layout, const Selection &selection, int dh, int dv) {
    Objects copies;
    for (const Block &block : selectedBlocks(layout, selection))
        for (int i = block.first; i <= block.last; ++i) {
            copies.push_back(layout.objects[size_t(i)]);
            copies.back().id = 0;
            // Formats and parameters beside it in the file become its own; pictures and what a button names
            // are shared.
            const LaidObject &copy = copies.back();
            const bool group = copy.kind == LayoutObject::GroupBegin || copy.kind == LayoutObject::GroupEnd;
            if (copy.kind != LayoutObject::Graphic && !(group && !(copy.stepOptions & Step::HasParameters)))
                copies.back().dataKey.clear();
            copies.back().options &= uint16_t(~Locked);
            for (uint16_t &place : copies.back().data.tabOrder)
                if (int16_t(place) > 0) place = uint16_t(-1); // that is the original's
            offset(copies.back().rect, dh, dv);
        }
    const int first = int(layout.objects.size());
    std::ranges::move(copies, std::back_inserter(layout.objects));
    arrange(layout);
    Selection made;
    for (const Block &block : blocksOf(layout))
        if (block.first >= first) made.insert(idOf(layout, block));
    return made;
}

void setLocked(Layout &layout, const Selection &selection, bool locked) {
    for (const Block &block : selectedBlocks(layout, selection))
        for (int i = block.first; i <= block.last; ++i) {
            uint16_t &options = layout.objects[size_t(i)].options;
            options = uint16_t(locked ? options | Locked : options & ~Locked);
        }
}

void restack(Layout &layout, const Selection &selection, bool forward, bool oneStep) {
    std::vector<Block> blocks = blocksOf(layout);
    if (!forward) std::ranges::reverse(blocks); // backward is the same, seen from behind
    const auto isSelected = [&](const Block &block) { return selection.contains(idOf(layout, block)); };
    if (!oneStep) {
        std::ranges::stable_partition(blocks, [&](const Block &block) { return !isSelected(block); });
    } else {
        for (int i = int(blocks.size()) - 1; i >= 0; --i) {
            if (!isSelected(blocks[size_t(i)])) continue;
            const Block moved = blocks[size_t(i)];
            int to = i + 1;
            while (to < int(blocks.size()) && !isSelected(blocks[size_t(to)]) &&
                   !overlap(rectOf(layout, moved), rectOf(layout, blocks[size_t(to)])))
                ++to;
            const bool found = to < int(blocks.size()) && !isSelected(blocks[size_t(to)]);
            if (!found) to = i + 1; // overlaps nothing in front: past its neighbour
            if (to >= int(blocks.size()) || isSelected(blocks[size_t(to)])) continue;
            std::rotate(blocks.begin() + i, blocks.begin() + i + 1, blocks.begin() + to + 1);
        }
    }
    if (!forward) std::ranges::reverse(blocks);
    reorder(layout, blocks);
}

Selection group(Layout &layout, const Selection &selection) {
    const std::vector<Block> members = selectedBlocks(layout, selection);
    if (members.empty() || (members.size() == 1 && members[0].first != members[0].last)) return selection;
    const Rect16 bounds = boundsOf(layout, selection);
    const bool locked =
        std::ranges::any_of(members, [&](const Block &block) { return isLocked(layout, block); });
    LayoutObject edge;
    edge.rect = bounds;
    edge.options = locked ? Locked : 0;

    Objects objects;
    int count = 2;
    for (const Block &block : members)
        count += block.last - block.first + 1;
    edge.memberCount = uint16_t(count);
    for (const Block &block : blocksOf(layout)) {
        const bool frontmost = block.last == members.back().last;
        if (!selection.contains(idOf(layout, block))) {
            std::copy(layout.objects.begin() + block.first, layout.objects.begin() + block.last + 1,
                      std::back_inserter(objects));
        } else if (frontmost) {
            edge.kind = LayoutObject::GroupBegin;
            objects.emplace_back(edge);
            for (const Block &member : members)
                for (int i = member.first; i <= member.last; ++i) {
                    objects.push_back(layout.objects[size_t(i)]);
                    if (locked) objects.back().options |= Locked;
                }
            edge.kind = LayoutObject::GroupEnd;
            objects.emplace_back(edge);
        }
    }
    layout.objects = std::move(objects);
    arrange(layout); // gives the new edges their ids, the end the last one
    return {layout.lastId};
}

Selection ungroup(Layout &layout, const Selection &selection, bool buttons) {
    Selection left = selection;
    std::vector<Block> groups = selectedBlocks(layout, selection);
    for (auto block = groups.rbegin(); block != groups.rend(); ++block) {
        const LaidObject &end = layout.objects[size_t(block->last)];
        if (end.kind != LayoutObject::GroupEnd || end.options & Locked || (end.stepCode && !buttons))
            continue;
        left.erase(end.id);
        layout.objects.erase(layout.objects.begin() + block->last);
        layout.objects.erase(layout.objects.begin() + block->first);
        for (const Block &member : blocksOf(layout))
            if (member.first >= block->first && member.last <= block->last - 2)
                left.insert(idOf(layout, member));
    }
    arrange(layout);
    return left;
}

void fitGroups(Layout &layout) {
    struct Open {
        int begin = 0, plain = 0, groups = 0;
        std::optional<Rect16> bounds;
        void hold(const Rect16 &rect) { bounds = bounds ? unionRect(*bounds, rect) : rect; }
    };
    std::vector<Open> open;
    for (int i = 0; i < int(layout.objects.size()); ++i) {
        LaidObject &object = layout.objects[size_t(i)];
        if (object.kind == LayoutObject::GroupBegin) {
            open.push_back({i, 0, 0, {}});
        } else if (object.kind != LayoutObject::GroupEnd) {
            if (!open.empty()) open.back().hold(object.rect), ++open.back().plain;
        } else if (!open.empty()) {
            const Open group = open.back();
            open.pop_back();
            if (group.plain == 0 &&
                (group.groups == 0 || (group.groups == 1 && !object.stepCode))) { // it groups nothing
                layout.objects.erase(layout.objects.begin() + i);
                layout.objects.erase(layout.objects.begin() + group.begin);
                return fitGroups(layout);
            }
            LaidObject &begin = layout.objects[size_t(group.begin)];
            begin.rect = object.rect = *group.bounds;
            begin.memberCount = object.memberCount = uint16_t(i - group.begin + 1);
            if (!open.empty()) open.back().hold(object.rect), ++open.back().groups;
        }
    }
}

// ---- Aligning

namespace {

int aligned(Align way, int low, int high, int from, int to) { // how far a range has to go
    switch (way) {
    case Align::Start:
        return from - low;
    case Align::Middle:
        return from + (to - from) / 2 - (high - low) / 2 - low;
    case Align::End:
        return to - high;
    default:
        return 0;
    }
}

// The same room between all of them, in the order in which they stand.
template <class Low, class High, class Move>
void spread(std::vector<Block> blocks, int from, int to, Low low, High high, Move move) {
    std::ranges::stable_sort(blocks, {}, low);
    int taken = 0;
    for (const Block &block : blocks)
        taken += high(block) - low(block);
    const int gap = (to - from - taken) / std::max(1, int(blocks.size()) - 1);
    int at = from;
    for (const Block &block : blocks) {
        const int size = high(block) - low(block);
        move(block, at - low(block));
        at += size + gap;
    }
}

} // namespace

void align(Layout &layout, const Selection &selection, Align across, Align down) {
    const std::vector<Block> blocks = selectedBlocks(layout, selection);
    const bool anyLocked =
        std::ranges::any_of(blocks, [&](const Block &block) { return isLocked(layout, block); });
    const Rect16 bounds = boundsOf(layout, selection),
                 fixed = anyLocked ? boundsOf(layout, selection, true) : bounds;
    const auto rect = [&](const Block &block) -> const Rect16 & { return rectOf(layout, block); };
    const auto move = [&](const Block &block, int dh, int dv) {
        if (!isLocked(layout, block)) moveBlock(layout, block, dh, dv);
    };
    for (const Block &block : blocks)
        move(block, aligned(across, rect(block).left, rect(block).right, fixed.left, fixed.right),
             aligned(down, rect(block).top, rect(block).bottom, fixed.top, fixed.bottom));
    if (across == Align::Spread)
        spread(
            blocks, bounds.left, bounds.right, [&](const Block &b) { return int(rect(b).left); },
            [&](const Block &b) { return int(rect(b).right); },
            [&](const Block &b, int by) { move(b, by, 0); });
    if (down == Align::Spread)
        spread(
            blocks, bounds.top, bounds.bottom, [&](const Block &b) { return int(rect(b).top); },
            [&](const Block &b) { return int(rect(b).bottom); },
            [&](const Block &b, int by) { move(b, 0, by); });
    arrange(layout);
}

} // namespace design
