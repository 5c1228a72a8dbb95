#include "runtime/layouts/paper.h"

#include "runtime/layouts/closing.h"
#include "runtime/layouts/painter.h"

#include <algorithm>

namespace layouts {
namespace {

constexpr int Far = 1 << 20;

bool isQuarter(const LayoutObject &object) {
    return object.kind <= LayoutObject::Graphic && object.rotation % 1800 != 0 && object.rotation % 900 == 0;
}

Measure measured(const Layout &layout, int part, Source &source, const DrawSettings &settings,
                 const PartShape *shape) {
    Measure measure;
    measure.slidingOnly = !shape;
    Canvas nowhere(QSize(1, 1));
    Painter painter(nowhere, layout, settings);
    painter.measure = &measure;
    painter.closed = shape;
    painter.part(part, source);
    return measure;
}

// Repetitions and rows that hold nothing at their end go altogether.
struct Used {
    int count = 0;
    Rect16 rect; // that they need
};

Used usedRows(const Layout &layout, int portal, Source &source) {
    const LayoutObject &object = layout.objects[size_t(portal)];
    const PortalRows rows = portalRows(layout, portal);
    Used used{std::min(rows.count, source.rows(object.relationship)), object.rect};
    used.rect.bottom = int16_t(object.rect.bottom - (rows.count - used.count) * rows.step);
    return used;
}

Used usedRepetitions(const Layout &layout, int field, const Measure &measure) {
    const LayoutObject &object = layout.objects[size_t(field)];
    Used used{0, object.rect};
    for (const Measure::Content &content : measure.contents)
        if (content.object == field) used.count = std::max(used.count, content.repetition);
    if (used.count == 0) return used;
    // Turned ones run the other way: they need as much room, and have it where the object begins.
    const Rect16 first = repetitionRect(layout, field, 1, true),
                 last = repetitionRect(layout, field, used.count, true);
    used.rect.right =
        int16_t(used.rect.left + std::max(first.right, last.right) - std::min(first.left, last.left));
    used.rect.bottom =
        int16_t(used.rect.top + std::max(first.bottom, last.bottom) - std::min(first.top, last.top));
    return used;
}

struct Closing {
    Sliding sliding;
    int count = 0;
    bool isEmpty = false;
};

Closing closingOf(const Layout &layout, int index, Source &source, const Measure &measure) {
    const LayoutObject &object = layout.objects[size_t(index)];
    Closing closing;
    Sliding &s = closing.sliding;
    s.rect = object.rect;
    s.up = object.options & SlidesUp;
    s.byAbove = object.options & SlidesByAbove;
    s.left = object.options & SlidesLeft;
    s.shrinks = s.up && object.options & ShrinksPart;
    if (!s.up && !s.left) return closing;
    const auto free = [&](const Used &used) {
        closing.isEmpty = used.count == 0;
        // Rows and repetitions go only where their room closes up: else the others would share it.
        const bool closes = (s.up && used.rect.bottom < object.rect.bottom) ||
                            (s.left && used.rect.right < object.rect.right);
        if (closes) closing.count = used.count;
        if (s.up)
            s.freeHeight = closing.isEmpty ? object.rect.height() : object.rect.bottom - used.rect.bottom;
        if (s.left) s.freeWidth = closing.isEmpty ? object.rect.width() : object.rect.right - used.rect.right;
    };
    const bool merges = object.kind == LayoutObject::TextObject && object.textFlags & Merges;
    if (object.options & NotPrinted)
        free({});
    else if (object.kind == LayoutObject::Portal)
        free(usedRows(layout, index, source));
    else if (object.kind == LayoutObject::Field && shownRepetitions(object) > 1)
        free(usedRepetitions(layout, index, measure));
    else if (object.kind == LayoutObject::Field || merges) {
        const auto content = std::ranges::find(measure.contents, index, &Measure::Content::object);
        if (content == measure.contents.end()) return free({}), closing;
        if (s.up) s.freeHeight = content->freeHeight;
        if (s.left) s.freeWidth = content->freeWidth;
    }
    return closing;
}

} // namespace

PartShape measurePart(const Layout &layout, int part, Source &source, const DrawSettings &settings) {
    const LayoutPart &on = layout.parts[size_t(part)];
    PartShape shape{on.height, {}};
    if (!(on.flags & Slides)) return shape;
    const Measure measure = measured(layout, part, source, settings, nullptr);
    std::vector<int> indexes;
    std::vector<Closing> closings;
    std::vector<Sliding> objects;
    for (const int i : layout.derived.ofPart[size_t(part)]) {
        const LayoutObject &object = layout.objects[size_t(i)];
        if (object.kind == LayoutObject::GroupBegin || object.kind == LayoutObject::GroupEnd) continue;
        // What paper does not show stops nothing there.
        if ((object.options & (NotPrinted | SlidesUp | SlidesLeft)) == NotPrinted) continue;
        indexes.push_back(i);
        closings.push_back(closingOf(layout, i, source, measure));
        objects.push_back(closings.back().sliding);
    }
    shape.height -= closeUp(objects, on.top + on.height);
    for (size_t i = 0; i < objects.size(); ++i) {
        const Sliding &o = objects[i];
        if (!o.up && !o.left) continue;
        PartShape::Moved moved{indexes[i], offsetRect(o.rect, -o.movedLeft, -o.movedUp), closings[i].count,
                               !closings[i].isEmpty};
        moved.rect.right = int16_t(moved.rect.right - o.freeWidth);
        moved.rect.bottom = int16_t(moved.rect.bottom - o.freeHeight);
        shape.moved.push_back(moved);
    }
    std::ranges::sort(shape.moved, {}, &PartShape::Moved::object);
    return shape;
}

PartSlice nextSlice(const Layout &layout, int part, Source &source, const DrawSettings &settings,
                    const PartShape &shape, const PartSlice &before, int room) {
    PartSlice slice{before.to, before.to, shape.height, before.room};
    if (before.to > 0) {
        // What the page before left whole begins this one.
        for (const Measure::Band &band : measured(layout, part, source, settings, &shape).lines) {
            const bool fits = band.bottom - band.top <= before.room && band.top > before.top;
            if (fits && band.top < before.to && band.bottom > before.to)
                slice.top = std::min(slice.top, band.top);
        }
    }
    slice.to = std::min(shape.height, slice.top + room);
    return slice;
}

void drawPart(Canvas &canvas, const Layout &layout, int part, Source &source, const DrawSettings &settings,
              const PartShape &shape, const PartSlice &slice) {
    Painter painter(canvas, layout, settings);
    painter.closed = &shape;
    if (slice.top > 0 || slice.to < shape.height) painter.slice = &slice;
    painter.part(part, source);
}

// ---- What painting asks

QRect Painter::seen() const {
    return measure ? QRect(-Far, -Far, 2 * Far, 2 * Far) : m_canvas.clip().boundingRect();
}

bool Painter::move(Object &o) const {
    const auto found = std::ranges::lower_bound(closed->moved, o.index, {}, &PartShape::Moved::object);
    if (found == closed->moved.end() || found->object != o.index) return true;
    o.object.rect = found->rect;
    if (found->count > 0 && o.object.kind == LayoutObject::Portal)
        o.object.portalRows = int16_t(found->count);
    if (found->count > 0 && o.object.kind == LayoutObject::Field)
        o.object.repetitions = int16_t(o.object.repetitions < 0 ? -found->count : found->count);
    return found->shown;
}

bool Painter::isHere(const Rect16 &rect) {
    if (m_inOne || (!measure && !slice)) return true;
    const int top = rect.top - m_top, bottom = rect.bottom - m_top;
    if (measure) {
        if (!measure->slidingOnly) measure->lines.push_back({top, bottom});
        return true;
    }
    if (bottom - top > slice->room) return true; // cut, page by page
    // What hangs below the part belongs to its end.
    const int end = std::min(bottom, closed->height);
    return end > slice->from && end <= slice->to;
}

void Painter::note(const Object &o, int repetition, QSize free, const TextLook &look) {
    if (!measure || !measure->slidingOnly || o.relationship) return;
    if (look.alignment != JustLeft) free.setWidth(0);
    if (look.vertical != 0) free.setHeight(0);
    if (isQuarter(m_layout.objects[size_t(o.index)])) free.transpose();
    measure->contents.push_back({o.index, repetition, std::max(0, free.width()), std::max(0, free.height())});
}

void Painter::putText(const Object &o, int repetition, const Rect16 &box, const StyledText &text,
                      const TextLook &look) {
    if (measure && measure->slidingOnly) {
        if (o.relationship || text.text.empty()) return;
        const QSize size = textSize(box, text, look);
        return note(o, repetition, {box.width() - size.width() - 1, box.height() - size.height() - 1}, look);
    }
    if (m_inOne || (!measure && !slice)) return drawText(m_canvas, box, text, look);
    drawLines(m_canvas, box, text, look, [&](int top, int bottom) {
        return isHere({box.left, int16_t(top), box.right, int16_t(bottom)}) && !measure;
    });
}

} // namespace layouts
