// The scroll bar inside a field with a long text.
#include "runtime/fields/edit.h"

#include "platform/toolbox/colours.h"
#include "platform/toolbox/outline.h"

#include <algorithm>

namespace fields {
namespace {

enum Operation { Draw = 2, Track = 3, Update = 4 };
constexpr int Width = 13; // points, as the layout leaves them free
constexpr Colour Ground = 0xF7F5F4;

struct Bar {
    Rect16 strip;
    Thumb thumb;
};

Bar bar() {
    Edit &e = edit();
    const int seen = e.text->QTEGetViewRect().height();
    const Rect16 bounds = e.text->QTEGetBounds(), strip{int16_t(bounds.right - toUnits(Width, e.zoom()) + 1),
                                                        bounds.top, bounds.right, bounds.bottom};
    return {strip, thumbIn(strip, seen, seen + e.scrollMaximum, e.scrolled, e.zoom())};
}

void draw() {
    const auto [strip, thumb] = bar();
    Canvas &canvas = edit().host->window().port();
    const Saver saver(canvas);
    canvas.penNormal();
    canvas.foreColor(Ground);
    canvas.paintRect(strip);
    canvas.foreColor(DarkenColour(Ground, 90));
    const int round = thumb.rect.width();
    if (!thumb.rect.isEmpty()) canvas.paintRoundRect(thumb.rect, round, round);
    canvas.foreColor(Black);
}

void scrollTo(int value) {
    Edit &e = edit();
    const Clipped clipped;
    e.text->QTEPinScroll(e.scrolled - std::clamp(value, 0, e.scrollMaximum));
}

// The text follows the thumb's outline. Let go far from the bar, both are as before.
void dragThumb(Point16 start, const Bar &first) {
    constexpr int Around = 26; // points
    Edit &e = edit();
    const int from = e.scrolled, around = toUnits(Around, e.zoom()), travel = std::max(1, first.thumb.travel);
    const auto scrollBy = [&](int distance) {
        if (e.text) scrollTo(from + (distance * e.scrollMaximum + travel / 2) / travel);
    };
    OutlineDrag drag{.outline = first.thumb.rect,
                     .limit = first.strip,
                     .tolerance = insetRect(first.strip, -around, -around),
                     .moved = scrollBy};
    drag.scroll = [&](Point16 at) {
        const Point16 before = e.host->placeOf(e.place).topLeft();
        e.host->scrollTo({at.h, at.v, int16_t(at.h + 1), int16_t(at.v + 1)});
        return e.host->placeOf(e.place).topLeft() - before;
    };
    drag.limit.top = int16_t(first.strip.top + first.thumb.rect.height() - 1);
    scrollBy(DragRegionOutline(e.host->window(), start, drag).distance);
}

// Above and below the thumb the text goes on by pages.
void track(Point16 start) {
    Edit &e = edit();
    const Bar first = bar();
    const Rect16 grabbed = first.thumb.rect;
    if (grabbed.isEmpty()) return;
    if (start.v >= grabbed.top && start.v < grabbed.bottom) return dragThumb(start, first);
    const int page = std::max(1, e.text->QTEGetViewRect().height() - 12);
    do {
        const Point16 at = e.host->window().mouse();
        const Rect16 thumb = bar().thumb.rect;
        if (at.v < thumb.top) scrollTo(e.scrolled - page);
        if (at.v >= thumb.bottom) scrollTo(e.scrolled + page);
        Delay(6);
    } while (StillDown() && e.text);
}

} // namespace

bool hasScrollBar() {
    const LayoutObject &object = edit().object();
    return object.displayStyle == ScrollingBox && shownRepetitions(object) == 1;
}

void controlScrollBar(int operation, int maximum, int value, Point16 point) {
    Edit &e = edit();
    if (!e.text) return;
    e.scrollMaximum = maximum;
    e.scrolled = value;
    operation == Track ? track(point) : draw();
}

bool ActiveEdit::wheel(Point16 at, int distance) {
    Edit &e = edit();
    if (isListOpen()) return true; // what is chosen there belongs to this record
    if (!text() || !hasScrollBar() || !contains(at)) return false;
    scrollTo(e.scrolled - distance / 2);
    return true;
}

} // namespace fields
