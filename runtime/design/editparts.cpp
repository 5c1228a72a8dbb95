#include "runtime/design/editing.h"

#include <algorithm>

namespace design {
namespace {

struct NewPart {
    LayoutPart part;
    int before = -1; // its index until now, -1 for a new one
};

std::vector<NewPart> partsOf(const Layout &layout) {
    std::vector<NewPart> parts;
    for (const LayoutPart &part : layout.parts)
        parts.push_back({part, int(parts.size())});
    return parts;
}

// Every object keeps its place in its part; those of parts that are gone go too.
void rebuild(Layout &layout, const std::vector<NewPart> &parts) {
    std::vector<std::optional<int>> moves(layout.parts.size());
    int top = 0;
    for (const NewPart &each : parts) {
        if (each.before >= 0) moves[size_t(each.before)] = top - layout.parts[size_t(each.before)].top;
        top += each.part.height;
    }
    const int below = top - layout.height(); // what hangs below all parts
    const std::vector<Block> blocks = blocksOf(layout);
    for (auto block = blocks.rbegin(); block != blocks.rend(); ++block) {
        const int part = partAt(layout, std::max<int>(0, layout.objects[size_t(block->last)].rect.top));
        const std::optional<int> by = part < 0 ? below : moves[size_t(part)];
        if (by)
            moveBlock(layout, *block, 0, *by);
        else
            layout.objects.erase(layout.objects.begin() + block->first,
                                 layout.objects.begin() + block->last + 1);
    }
    layout.parts.clear();
    for (const NewPart &each : parts)
        layout.parts.push_back(each.part);
    arrange(layout);
}

bool isAmongRecords(const LayoutPart &part) {
    return part.kind == LeadingSummary || part.kind == Body || part.kind == TrailingSummary;
}

int16_t within(const Layout &layout, int height) {
    return int16_t(std::clamp(height, 1, std::max(1, HighestLayout - layout.height())));
}

} // namespace

void setPartHeight(Layout &layout, int part, int height, bool shared) {
    std::vector<NewPart> parts = partsOf(layout);
    LayoutPart &changed = parts[size_t(part)].part;
    if (!shared || part + 1 == int(parts.size())) {
        changed.height =
            int16_t(std::clamp(height, 1, std::max(1, changed.height + HighestLayout - layout.height())));
        return rebuild(layout, parts);
    }
    LayoutPart &next = parts[size_t(part) + 1].part;
    const int both = changed.height + next.height;
    changed.height = int16_t(std::clamp(height, 1, std::max(1, both - 1)));
    next.height = int16_t(std::max(1, both - changed.height));
    for (size_t i = 0; i < parts.size(); ++i)
        layout.parts[i] = parts[i].part;
    arrange(layout);
}

void growLastPart(Layout &layout, int growth) {
    if (growth <= 0 || layout.parts.empty()) return;
    layout.parts.back().height =
        int16_t(layout.parts.back().height + std::min(growth, HighestLayout - layout.height()));
    arrange(layout); // what hung below keeps its place
}

void growFor(Layout &layout, const Rect16 &higher) {
    const bool isOnLabel = hasLabels(layout) && higher.top < layout.height();
    if (!isOnLabel) growLastPart(layout, higher.bottom - layout.height());
}

int leastPartHeight(const Layout &layout, int index) {
    const LayoutPart &part = layout.parts[size_t(index)];
    int lowest = part.top + 1;
    for (const Block &block : blocksOf(layout)) {
        const Rect16 &rect = layout.objects[size_t(block.last)].rect;
        if (partAt(layout, rect.top) == index) lowest = std::max<int>(lowest, rect.bottom);
    }
    return std::min<int>(lowest - part.top, std::max<int>(1, part.height));
}

int placeForPart(const Layout &layout, int kind) {
    return int(
        std::ranges::find_if(layout.parts, [&](const LayoutPart &other) { return other.kind > kind; }) -
        layout.parts.begin());
}

void insertPart(Layout &layout, const LayoutPart &part) {
    std::vector<NewPart> parts = partsOf(layout);
    NewPart made{part};
    made.part.height = within(layout, part.height);
    parts.insert(parts.begin() + placeForPart(layout, part.kind), made);
    rebuild(layout, parts);
}

void splitPart(Layout &layout, const LayoutPart &part, int place, int bottom) {
    LayoutPart made = part;
    if (place >= int(layout.parts.size())) {
        made.height = within(layout, bottom - layout.height());
        layout.parts.push_back(made);
    } else {
        LayoutPart &below = layout.parts[size_t(place)];
        made.height = int16_t(std::clamp(bottom - below.top, 1, std::max(1, below.height - 1)));
        below.height = int16_t(std::max(1, below.height - made.height));
        layout.parts.insert(layout.parts.begin() + place, made);
    }
    arrange(layout);
}

void changePart(Layout &layout, int index, const LayoutPart &part) {
    layout.parts[size_t(index)] = part;
    arrange(layout);
}

bool mayMovePart(const Layout &layout, int from, int to) {
    for (int i = std::min(from, to); i <= std::max(from, to); ++i)
        if (i < 0 || i >= int(layout.parts.size()) || !isAmongRecords(layout.parts[size_t(i)])) return false;
    return from != to;
}

bool movePart(Layout &layout, int from, int to) {
    std::vector<NewPart> parts = partsOf(layout);
    const NewPart moved = parts[size_t(from)];
    parts.erase(parts.begin() + from);
    parts.insert(parts.begin() + to, moved);
    const auto body =
        std::ranges::find(parts, int(Body), [](const NewPart &each) { return int(each.part.kind); });
    for (auto each = parts.begin(); each != parts.end() && body != parts.end(); ++each)
        if (isAmongRecords(each->part) && each != body)
            each->part.kind = each < body ? LeadingSummary : TrailingSummary;
    for (const NewPart &a : parts)
        for (const NewPart &b : parts)
            if (&a != &b && !a.part.breakField.empty() && a.part.kind == b.part.kind &&
                a.part.breakField == b.part.breakField)
                return false;
    rebuild(layout, parts);
    return true;
}

void removePart(Layout &layout, int part, bool withObjects) {
    if (withObjects || part + 1 == int(layout.parts.size())) {
        std::vector<NewPart> parts = partsOf(layout);
        parts.erase(parts.begin() + part);
        return rebuild(layout, parts);
    }
    LayoutPart &next = layout.parts[size_t(part) + 1];
    next.height = int16_t(next.height + layout.parts[size_t(part)].height);
    layout.parts.erase(layout.parts.begin() + part);
    arrange(layout);
}

} // namespace design
