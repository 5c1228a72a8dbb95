// What follows from a layout's objects and parts: who stands where, what shows which field, what overlaps.
#include "runtime/layouts/layouts.h"
#include "runtime/layouts/merging.h"
#include "runtime/layouts/taborder.h"

#include <algorithm>
#include <cmath>

namespace layouts {
namespace {

constexpr uint8_t Removed = 0x80; // an object, waiting for undo
constexpr uint16_t RemovedPart = 0x0020;
constexpr uint16_t DerivedOptions = NotOverlapped | OnWhite | Opaque | DependsOnFormat;

bool hasPen(const GraphicAttributes &look) {
    return look.penPattern != 1 && look.penWidth != 0;
}

bool isText(const LayoutObject &object) {
    return object.kind == LayoutObject::Field || object.kind == LayoutObject::TextObject;
}

bool meet(const Rect16 &a, const Rect16 &b) {
    return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
}

bool within(const Rect16 &inner, const Rect16 &outer) {
    return inner.left >= outer.left && inner.top >= outer.top && inner.right <= outer.right &&
           inner.bottom <= outer.bottom;
}

bool isOpaque(const LayoutObject &object, const ObjectData &data) {
    switch (object.kind) {
    case LayoutObject::Field:
        return data.field.box.fillPattern > 1;
    case LayoutObject::Portal:
        return data.portal.rows.fillPattern > 1 &&
               (!(object.portalFlags & Alternates) || data.portal.alternatePattern > 1);
    default:
        return object.attributes.fillPattern > 1;
    }
}

// Whether drawing a field again shows more than its text.
bool dependsOnFormat(const LayoutObject &object, const FieldFormat &format) {
    if (object.kind != LayoutObject::Field) return false;
    if ((format.borders && hasPen(format.box)) ||
        (format.borders & 0x40 && format.baselinePattern != 1 && format.baselineWidth != 0))
        return true;
    return (object.dataType == NumberType && !(format.number.flags & NumberFormat::AsEntered)) ||
           (object.dataType == DateType && format.date.form != 0) ||
           (object.dataType == TimeType && !(format.time.flags & TimeFormat::AsEntered));
}

struct Overlap {
    bool overlapped = false, covered = false;
};

Overlap overlapOf(const Layout &layout, size_t index, bool opaque) {
    const Rect16 &rect = layout.objects[index].rect;
    Overlap found;
    // Behind an object that hides them, others do not count.
    for (size_t j = opaque ? index + 1 : 0; j < layout.objects.size() && !found.overlapped; ++j) {
        const LayoutObject &other = layout.objects[j];
        if (j == index || other.flags & Removed || other.kind == LayoutObject::GroupBegin ||
            other.kind == LayoutObject::GroupEnd)
            continue;
        const Rect16 area = isText(other) ? insetRect(other.rect, 1, 1) : other.rect;
        if (!meet(area, rect)) continue;
        found.overlapped = true;
        const bool shape =
            other.kind == LayoutObject::Rectangle || other.kind == LayoutObject::RoundedRectangle;
        if (!shape && other.kind != LayoutObject::TextObject && other.kind != LayoutObject::Graphic) continue;
        if (other.attributes.fillPattern > 1) {
            found.covered |= area == rect;
        } else if (shape) {
            const int pen = std::abs(other.attributes.penWidth);
            found.overlapped = !within(rect, insetRect(other.rect, pen, pen));
        }
    }
    return found;
}

void setOptions(Layout &layout, size_t index) {
    LayoutObject &object = layout.objects[index];
    const ObjectData &data = layout.objects[index].data;
    const bool opaque = isOpaque(object, data);
    const Overlap overlap = overlapOf(layout, index, opaque);
    const Colour fill = object.kind == LayoutObject::Field    ? data.field.box.fillColour
                        : object.kind == LayoutObject::Portal ? data.portal.rows.fillColour
                                                              : object.attributes.fillColour;
    const bool framed = object.kind == LayoutObject::Field && data.field.borders && hasPen(data.field.box);
    const bool white = (!opaque || fill == White) && !framed;

    object.options &= uint16_t(~DerivedOptions);
    if (!overlap.overlapped) object.options |= NotOverlapped;
    if (!overlap.overlapped && white) object.options |= OnWhite;
    if (opaque || overlap.covered) object.options |= Opaque;
    if (dependsOnFormat(object, data.field) || (overlap.overlapped && !opaque))
        object.options |= DependsOnFormat;
}

int portalAt(const Layout &layout, int object) {
    for (size_t i = 0; i < layout.objects.size(); ++i)
        if (beginsInRow(layout, int(i), object)) return int(i);
    return -1;
}

void place(Layout &layout, int index) {
    Layout::Derived &derived = layout.derived;
    LayoutObject &object = layout.objects[size_t(index)];
    object.portal = int16_t(portalAt(layout, index));
    if (object.portal >= 0) {
        derived.ofPortal[size_t(object.portal)].push_back(index);
        if (layout.objects[size_t(object.portal)].options & Opaque) object.options |= Opaque;
        return;
    }
    const int part = partAt(layout, object.rect.top);
    if (part < 0 || object.rect.top < 0) return;
    LayoutPart &on = layout.parts[size_t(part)];
    if (object.options & (SlidesUp | SlidesLeft)) on.flags |= Slides;
    if (on.fillPattern > 1 && on.fillColour != White) object.options &= uint16_t(~OnWhite);
    derived.ofPart[size_t(part)].push_back(index);
}

void restack(std::vector<LayoutPart> &parts) {
    int top = 0;
    for (LayoutPart &part : parts) {
        part.top = int16_t(std::min(top, 32767));
        part.height = std::max<int16_t>(part.height, 0);
        part.flags &= uint16_t(~Slides);
        if (!(part.flags & RemovedPart)) top += part.height;
    }
}

constexpr uint16_t ByPlace = 65535, Apart = 65534; // a person who leaves a field out stores 0: that holds

// Numbered places first, then the others as people read.
std::vector<TabPlace> orderOfTabs(const Layout &layout, bool isWhole) {
    std::map<int, TabPlace> numbered;
    std::map<std::tuple<int, int, int, int>, TabPlace> others;
    for (size_t i = 0; i < layout.objects.size(); ++i) {
        const LayoutObject &object = layout.objects[i];
        if (object.kind != LayoutObject::Field || object.flags & Removed ||
            object.storageKind == FieldDefinition::Summary)
            continue;
        const std::vector<uint16_t> &numbers = layout.objects[i].data.tabOrder;
        for (int r = 1; r <= shownRepetitions(object); ++r) {
            const uint16_t number = size_t(r) <= numbers.size() ? numbers[size_t(r) - 1] : ByPlace;
            const Rect16 box = repetitionRect(layout, int(i), r, true); // lines around them do not count
            if (int16_t(number) > 0)
                numbered[number] = {int(i), r};
            else if (number == ByPlace || (isWhole && number == Apart))
                others[{box.top, box.left, int(i), r}] = {int(i), r};
        }
    }
    std::vector<TabPlace> order;
    for (const auto &[number, tab] : numbered)
        order.push_back(tab);
    for (const auto &[where, tab] : others)
        order.push_back(tab);
    return order;
}

// The counts that group records carry are not relied on: begins and ends nest like brackets.
std::vector<int> buttonsAround(const std::vector<LaidObject> &objects) {
    std::vector<int> button(objects.size(), -1), open;
    for (int i = int(objects.size()) - 1; i >= 0; --i) {
        const LayoutObject &object = objects[size_t(i)];
        if (object.kind == LayoutObject::GroupEnd)
            open.push_back(object.stepCode ? i : open.empty() ? -1 : open.back());
        if (!open.empty()) button[size_t(i)] = open.back();
        if (object.kind == LayoutObject::GroupBegin && !open.empty()) open.pop_back();
    }
    return button;
}

} // namespace

void arrange(Layout &layout) {
    restack(layout.parts);
    Layout::Derived &derived = layout.derived;
    derived = {};
    derived.ofPart.resize(layout.parts.size());
    derived.ofPortal.resize(layout.objects.size());
    for (size_t i = 0; i < layout.objects.size(); ++i) {
        LayoutObject &object = layout.objects[i];
        if (layout.objects[i].id == 0) layout.objects[i].id = ++layout.lastId;
        object.portal = -1;
        if (object.flags & Removed) continue;
        const bool merges = object.kind == LayoutObject::TextObject && object.textFlags & Merges;
        if (object.kind == LayoutObject::Field)
            derived.ofField[{object.relationship, object.field}].push_back(int(i));
        if (object.kind == LayoutObject::Portal && !object.relationship.empty())
            derived.ofField[{object.relationship, {}}].push_back(int(i));
        if (merges) {
            for (const MergedField &merged : mergedFields(layout.objects[i].data.text.text)) {
                std::vector<int> &showing = derived.ofField[{merged.field.relationship, merged.field.field}];
                if (showing.empty() || showing.back() != int(i)) showing.push_back(int(i));
            }
        }
        if (object.kind == LayoutObject::Field || object.kind == LayoutObject::Portal || merges)
            setOptions(layout, i);
    }
    derived.button = buttonsAround(layout.objects);
    for (size_t i = 0; i < layout.objects.size(); ++i) {
        if (!(layout.objects[i].flags & Removed)) place(layout, int(i));
    }
    derived.tabOrder = orderOfTabs(layout, false);
}

bool beginsInRow(const Layout &layout, int portal, int object) {
    const LayoutObject &around = layout.objects[size_t(portal)], &inside = layout.objects[size_t(object)];
    if (around.kind != LayoutObject::Portal || inside.kind == LayoutObject::Portal || around.flags & Removed)
        return false;
    Rect16 row = portalRows(layout, portal).first;
    const bool isShape = inside.kind >= LayoutObject::RisingLine && inside.kind <= LayoutObject::Oval;
    if (!isShape || layout.derived.button[size_t(object)] >= 0)
        row.left = around.rect.left, row.top = around.rect.top;
    return row.contains(inside.rect.topLeft());
}

void passRelated(const Layout &before, Layout &layout) {
    const auto isApart = [](const LaidObject &object) {
        return !object.relationship.empty() && object.portal < 0;
    };
    const auto isNumbered = [](uint16_t number) { return int16_t(number) > 0; };
    for (LaidObject &object : layout.objects) {
        if (object.kind != LayoutObject::Field) continue;
        std::vector<uint16_t> &numbers = object.data.tabOrder;
        const auto wasApart = [&](const LaidObject &former) {
            return former.id == object.id && isApart(former);
        };
        if (!isApart(object)) {
            std::ranges::replace(numbers, Apart, ByPlace);
        } else if (std::ranges::none_of(numbers, isNumbered) &&
                   (std::ranges::count(numbers, Apart) > 0 ||
                    std::ranges::none_of(before.objects, wasApart))) {
            numbers.resize(std::max(numbers.size(), size_t(shownRepetitions(object))), ByPlace);
            std::ranges::replace(numbers, ByPlace, Apart);
        }
    }
}

std::vector<TabPlace> wholeTabOrder(const Layout &layout) {
    return orderOfTabs(layout, true);
}

std::vector<int> objectsShowing(const Layout &layout, const CatalogKey &field) {
    const auto &index = layout.derived.ofField;
    if (!field.field.empty()) {
        const auto found = index.find({field.relationship, field.field});
        return found == index.end() ? std::vector<int>() : found->second;
    }
    std::set<int> all;
    for (const auto &[key, objects] : index) {
        if (key.first == field.relationship) all.insert(objects.begin(), objects.end());
    }
    return {all.begin(), all.end()};
}

int Layout::height() const {
    int bottom = 0;
    for (const LayoutPart &part : parts) {
        if (!(part.flags & RemovedPart)) bottom = part.top + part.height;
    }
    return bottom;
}

int Layout::width() const {
    int right = 0;
    for (const LayoutObject &object : objects)
        right = std::max<int>(right, object.rect.right);
    return right;
}

bool hasLabels(const Layout &layout) {
    return layout.header.flags & InColumns && layout.parts.size() == 1 && layout.parts[0].kind == Body;
}

int partOfKind(const Layout &layout, PartKind kind) {
    for (size_t i = 0; i < layout.parts.size(); ++i) {
        if (layout.parts[i].kind == kind && !(layout.parts[i].flags & RemovedPart)) return int(i);
    }
    return -1;
}

int partAt(const Layout &layout, int v) {
    for (size_t i = 0; i < layout.parts.size(); ++i) {
        const LayoutPart &part = layout.parts[i];
        if (!(part.flags & RemovedPart) && part.top + part.height > v) return int(i);
    }
    return -1;
}

ListMetrics listMetrics(const Layout &layout) {
    const auto height = [&](PartKind kind) {
        const int part = partOfKind(layout, kind);
        return part < 0 ? 0 : int(layout.parts[size_t(part)].height);
    };
    ListMetrics metrics;
    metrics.header = height(Header);
    metrics.leading = height(LeadingGrandSummary);
    metrics.trailing = height(TrailingGrandSummary);
    metrics.footer = height(Footer);
    metrics.body = partOfKind(layout, Body);
    if (metrics.body < 0) return metrics;
    const LayoutPart &body = layout.parts[size_t(metrics.body)];
    metrics.bodyTop = body.top;
    metrics.rowHeight = std::max<int>(1, body.height);
    for (const int i : layout.derived.ofPart[size_t(metrics.body)]) {
        const LayoutObject &object = layout.objects[size_t(i)];
        if (object.kind == LayoutObject::Field && object.storageKind != FieldDefinition::Summary)
            metrics.rowHeight = std::max(metrics.rowHeight, object.rect.bottom - body.top);
    }
    return metrics;
}

} // namespace layouts
