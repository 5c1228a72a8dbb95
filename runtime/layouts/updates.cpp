// Layouts follow the definitions of the fields that they show.
#include "runtime/layouts/painter.h"

#include <algorithm>
#include <cstdlib>

namespace layouts {
namespace {

// After objects went: groups hold what is left of them, and those of a single member dissolve. Buttons stay.
void mendGroups(Layout &layout) {
    std::vector<size_t> begins;
    for (size_t end = 0; end < layout.objects.size(); ++end) {
        if (layout.objects[end].kind == LayoutObject::GroupBegin) begins.push_back(end);
        if (layout.objects[end].kind != LayoutObject::GroupEnd || begins.empty()) continue;
        const size_t begin = begins.back();
        begins.pop_back();
        const size_t members = end - begin - 1;
        if (members == 0 || (members == 1 && !layout.objects[end].stepCode)) {
            for (const size_t i : {end, begin}) {
                layout.objects.erase(layout.objects.begin() + std::ptrdiff_t(i));
            }
            end -= 2; // the loop goes on behind the group
            continue;
        }
        Rect16 bounds = layout.objects[begin + 1].rect;
        for (size_t i = begin + 1; i < end; ++i)
            bounds = unionRect(bounds, layout.objects[i].rect);
        for (const size_t i : {begin, end}) {
            layout.objects[i].rect = bounds;
            layout.objects[i].memberCount = uint16_t(members + 2);
        }
    }
}

// Summaries by a field that no longer can be sorted by. What follows them takes their place.
bool removeBreaks(Layout &layout, const Bytes &field) {
    bool changed = false;
    for (size_t i = 0; i < layout.parts.size();) {
        LayoutPart &part = layout.parts[i];
        const bool breaks = part.kind == LeadingSummary || part.kind == TrailingSummary;
        if (!breaks || part.breakField != MakeCatalogKey({{}, field})) {
            ++i;
            continue;
        }
        changed = true;
        if (i + 1 < layout.parts.size()) {
            layout.parts[i + 1].height = int16_t(layout.parts[i + 1].height + part.height);
            layout.parts.erase(layout.parts.begin() + std::ptrdiff_t(i));
        } else {
            part.kind = TrailingGrandSummary;
            part.flags = 0;
            part.breakField.clear();
            ++i;
        }
    }
    return changed;
}

bool shows(const LayoutObject &object, const Bytes &field) {
    return object.kind == LayoutObject::Field && object.relationship.empty() && object.field == field;
}

void showRepetitions(LayoutObject &object, const FieldFormat &format, int count) {
    const Rect16 last = repetitionBox(object, format, count, true),
                 first = repetitionBox(object, format, 1, true);
    object.rect = unionRect(first, last);
    object.repetitions = int16_t(object.repetitions < 0 ? -count : count);
}

// True when the object goes.
bool follow(Document &document, Layout &layout, int index, const FieldChange &change,
            const FieldDefinition &definition, bool &changed) {
    LayoutObject &object = layout.objects[size_t(index)];
    ObjectData &data = layout.objects[size_t(index)].data;
    const bool label = object.kind == LayoutObject::TextObject;
    switch (change.kind) {
    case FieldChange::Deleted:
        // A button of the same name does something else.
        return (label && layout.derived.button[size_t(index)] < 0 && data.text.text == change.name) ||
               shows(object, change.field);
    case FieldChange::Renamed:
        if (!label || data.text.text != change.oldName) return false;
        data.text.text = change.name;
        if (data.text.styles.size() > 1) data.text.styles.resize(1);
        if (data.text.paras.size() > 1) data.text.paras.resize(1);
        fitText(document, layout, index);
        break;
    case FieldChange::TypeChanged:
        if (!shows(object, change.field)) return false;
        object.storageKind = definition.storageKind;
        object.dataType = definition.dataType;
        if (definition.dataType == ContainerType) object.displayStyle = PlainBox;
        break;
    case FieldChange::RepetitionsChanged: {
        const int most = std::max<int>(1, definition.repetitions);
        if (!shows(object, change.field) || shownRepetitions(object) <= most) return false;
        showRepetitions(object, data.field, most);
        break;
    }
    }
    changed = true;
    return false;
}

} // namespace

Failure updateLayouts(Document &document, const FieldChange &change) {
    FieldDefinition definition;
    if (change.kind != FieldChange::Deleted) GetFieldDefinition(document, change.field, definition);
    const bool breaksEnd = change.kind == FieldChange::Deleted ||
                           (change.kind == FieldChange::TypeChanged && !isComparable(definition));
    for (const LayoutName &name : layoutNames(document)) {
        Answer<Layout> layout = loadLayout(document, name.key);
        if (layout.failed()) return layout.failure();
        if (!layout) continue;
        bool changed = false, removed = false;
        for (int i = int(layout->objects.size()) - 1; i >= 0; --i) {
            if (!follow(document, *layout, i, change, definition, changed)) continue;
            layout->objects.erase(layout->objects.begin() + i);
            removed = true;
        }
        if (removed || changed) mendGroups(*layout);
        if (breaksEnd) changed |= removeBreaks(*layout, change.field);
        if (!changed && !removed) continue;
        if (Failure failure = saveLayout(document, *layout)) return failure;
    }
    return {};
}

} // namespace layouts
