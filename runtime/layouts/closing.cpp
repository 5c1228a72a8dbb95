#include "runtime/layouts/closing.h"

#include <algorithm>
#include <numeric>

namespace layouts {
namespace {

constexpr int Touch = 4; // objects that overlap by less stand beside each other
constexpr int Lines = 8; // the same for lines of text

// Indexes of the objects as they end, from top to bottom or from left to right.
template <class Key> std::vector<int> orderedBy(const std::vector<Sliding> &objects, Key key) {
    std::vector<int> order(objects.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, {}, [&](int i) { return key(objects[size_t(i)].rect); });
    return order;
}

struct Slide {
    int up = 0, shrink = 0;
};

// Each object hands on what it gains: the free room of the one above, as far as that has moved itself. One
// that stays stops all above it.
Slide slideUp(const std::vector<Sliding> &objects, const std::vector<int> &order, const Rect16 &rect,
              int self) {
    const bool byAbove = self >= 0 && objects[size_t(self)].byAbove;
    Slide total;
    int step = 0, lastBottom = 0, lowest = 0, highest = 0;
    bool shrank = false;
    for (const int i : order) {
        const Sliding &above = objects[size_t(i)];
        if (above.rect.bottom > rect.top + Touch || i == self) break;
        const bool isBeside = above.rect.right < rect.left + Touch || above.rect.left > rect.right - Touch;
        if (isBeside && byAbove) continue;
        if (above.up) {
            total.up -= step;
            if (shrank) total.shrink -= step;
            step = std::min(above.rect.bottom - lastBottom + step, above.freeHeight + above.movedUp);
            total.up += step;
            if (above.shrinks) total.shrink += step;
            shrank = above.shrinks;
        } else {
            total = {};
            step = 0;
            shrank = false;
        }
        lastBottom = above.rect.bottom;
        if (isBeside) continue;
        const int end = above.rect.bottom - above.freeHeight;
        const int top = above.up ? std::min<int>(above.rect.top, end) : above.rect.top;
        lowest = std::max({lowest, end - above.movedUp, top - above.movedUp + 1});
        highest = std::max<int>(highest, above.rect.bottom);
    }
    // Never into what stands above.
    const int into = lowest - (rect.top - total.up) - std::max(highest - rect.top, 0);
    total.up -= std::max(0, into);
    return total;
}

int slideLeft(const std::vector<Sliding> &objects, const std::vector<int> &order, int self) {
    const Rect16 &rect = objects[size_t(self)].rect;
    const int inset = rect.height() > Lines ? Lines : 0;
    int total = 0, step = 0, lastRight = 0, nearest = 32767;
    bool emptied = false;
    for (const int i : order) {
        const Sliding &before = objects[size_t(i)];
        if (before.rect.right >= rect.left + Lines || i == self) break;
        if (before.rect.bottom < rect.top + inset || before.rect.top > rect.bottom - inset) continue;
        if (before.left) {
            total -= step;
            step = std::min(before.rect.right - lastRight + step, before.freeWidth + before.movedLeft);
            total += step;
            emptied = before.freeWidth == before.rect.width();
        } else {
            total = step = 0;
            emptied = false;
        }
        lastRight = before.rect.right;
        nearest = std::min<int>(nearest, before.rect.left);
    }
    if (emptied) total += std::max(rect.left - lastRight, 0);
    return std::max(std::min(total, rect.left - nearest), 0);
}

} // namespace

int closeUp(std::vector<Sliding> &objects, int bottom) {
    const std::vector<int> down =
        orderedBy(objects, [](const Rect16 &r) { return std::pair(r.bottom, r.right); });
    int lowest = 0;
    for (const int i : down) {
        Sliding &object = objects[size_t(i)];
        if (object.up) object.movedUp = slideUp(objects, down, object.rect, i).up;
        if (object.rect.bottom <= bottom)
            lowest = std::max(lowest, object.rect.bottom - object.movedUp - object.freeHeight);
    }
    const Rect16 below{0, int16_t(bottom - Touch), 32767, int16_t(bottom)};
    const int shrink = std::min(slideUp(objects, down, below, -1).shrink, std::max(bottom - lowest, 0));

    const std::vector<int> across =
        orderedBy(objects, [](const Rect16 &r) { return std::pair(r.right, r.bottom); });
    for (const int i : across) {
        Sliding &object = objects[size_t(i)];
        if (object.left) object.movedLeft = slideLeft(objects, across, i);
    }
    return std::max(0, shrink);
}

} // namespace layouts
