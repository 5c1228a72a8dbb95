#include "runtime/design/objectdialogs.h"

#include "platform/toolbox/colours.h"
#include "runtime/commands/fieldrows.h"
#include "runtime/design/partdialogs.h"
#include "runtime/design/valueformats.h"

namespace design {
namespace {

constexpr int OkButton = 1, CancelButton = 2;
constexpr int Click = 3; // points that the mouse may move in one

LayoutObject::Kind shapeOf(Tool tool) {
    switch (tool) {
    case Tool::RoundedRectangle:
        return LayoutObject::RoundedRectangle;
    case Tool::Oval:
        return LayoutObject::Oval;
    default:
        return LayoutObject::Rectangle;
    }
}

// A click in place of a drag: as large as such objects usually are.
Rect16 sized(const Rect16 &rect, int width, int height) {
    if (rect.width() > Click || rect.height() > Click) return rect;
    return {rect.left, rect.top, int16_t(std::min(rect.left + width, WidestLayout)), int16_t(rect.top + height)};
}

// Of a field's name beside it.
TextFormat labelFormat(Document &document, const TextFormat &text) {
    TextFormat format = textFormat(document, {document.localFont(text.font), text.size, uint16_t(text.face | Face::Bold)}, text.colour, JustRight);
    format.flags |= 0x0080; // in the middle of its height, as fields of one line are
    return format;
}

// The portal's fields stand in its first row: one drawn in another row goes there. The relationship; empty outside of them.
Bytes intoPortal(const Layout &layout, Rect16 &field) {
    for (int i = int(layout.objects.size()) - 1; i >= 0; --i) {
        const LaidObject &portal = layout.objects[size_t(i)];
        if (portal.kind != LayoutObject::Portal || !portal.rect.contains(field.topLeft())) continue;
        const PortalRows rows = portalRows(layout, i);
        field = offsetRect(field, 0, -std::clamp((field.top - rows.first.top) / rows.step, 0, rows.count - 1) * rows.step);
        field = offsetRect(field, 0, std::max(rows.first.top, int16_t(std::min<int>(field.top, rows.first.bottom - field.height()))) - field.top);
        return portal.relationship;
    }
    return {};
}

} // namespace

bool askField(Document &document, CatalogKey &field, bool *label) {
    enum Item { Fields = 3, LabelBox = 4, Files = 5 };
    const FileChoices files(document);
    dialogs::Dialog dialog(5013);
    int chosen = 1;
    for (int i = 2; i <= int(files.names().size()); ++i)
        if (files.relationship(i) == field.relationship && !field.relationship.empty()) chosen = i;
    dialog.setChoices(Files, files.names(), chosen);
    dialog.setVisible(LabelBox, label != nullptr);
    dialog.setChecked(LabelBox, label && *label);
    dialog.list(Fields)->setDoubleClickItem(OkButton);
    const auto show = [&] {
        Document *home = files.document(dialog.choice(Files));
        dialog.list(Fields)->setRows(home ? fieldRows(*home, [](const FieldDefinition &) { return true; }) : std::vector<dialogs::Row>());
        dialog.list(Fields)->select(std::max(0, field.field.empty() ? 0 : dialog.list(Fields)->find(field.field)));
    };
    show();
    dialog.focus(Fields);
    for (;;) {
        dialog.enable(OkButton, dialog.list(Fields)->selected() >= 0);
        const int item = dialog.next();
        if (item == CancelButton) return false;
        if (item == Files) show();
        if (item != OkButton || dialog.list(Fields)->selected() < 0) continue;
        field = {files.relationship(dialog.choice(Files)), dialog.list(Fields)->selectedKey()};
        if (label) *label = dialog.checked(LabelBox);
        return true;
    }
}

bool askPortal(Document &document, LaidObject &portal) {
    enum Item { Through = 4, ScrollsBox = 5, AlternatesBox = 6, AlternateColour = 8, Rows = 13, DeletesBox = 17 };
    const Colour lightRows = PaletteColourAt(10);
    const std::vector<Relationship> all = relationships(document);
    if (all.empty()) {
        questions().report(Fail::NoRelationship);
        return false;
    }
    dialogs::Dialog dialog(8100);
    std::vector<dialogs::Dialog::Choice> names;
    int chosen = 1;
    for (const Relationship &one : all) {
        names.emplace_back(one.name);
        if (one.key == portal.relationship) chosen = int(names.size());
    }
    dialog.setChoices(Through, names, chosen);
    dialog.setRange(Rows, 1, 1000);
    dialog.setNumber(Rows, std::max<int>(1, portal.portalRows));
    for (const auto &[item, flag] : {std::pair<int, int>{ScrollsBox, Scrolls}, {AlternatesBox, Alternates}, {DeletesBox, MayDelete}})
        dialog.setChecked(item, portal.portalFlags & flag);
    PortalFormat &look = portal.data.portal;
    dialog.setColours(AlternateColour, look.alternatePattern > 1 ? look.alternateColour : lightRows);
    for (;;) {
        dialog.enable(AlternateColour, dialog.checked(AlternatesBox));
        const int item = dialog.next();
        if (item == CancelButton) return false;
        if (item != OkButton) continue;
        portal.relationship = all[size_t(dialog.choice(Through) - 1)].key;
        const int rows = dialog.number(Rows), before = std::max<int>(1, portal.portalRows);
        Layout alone;
        alone.objects.push_back(portal);
        const int step = portalRows(alone, 0).step; // rows stay as high as they are
        portal.rect.bottom = int16_t(std::min(portal.rect.bottom + (rows - before) * step, HighestLayout));
        portal.portalRows = uint16_t(rows);
        portal.portalFlags = uint16_t((dialog.checked(ScrollsBox) ? Scrolls : 0) | (dialog.checked(AlternatesBox) ? Alternates : 0) |
                                      (dialog.checked(DeletesBox) ? MayDelete : 0));
        if (dialog.checked(AlternatesBox)) {
            look.alternatePattern = std::max<uint8_t>(2, look.alternatePattern);
            if (dialog.choice(AlternateColour)) look.alternateColour = PaletteColourAt(dialog.choice(AlternateColour));
            else look.alternateColour = lightRows;
        }
        return true;
    }
}

int addDrawn(Editor &editor, Document &document, Point16 from, Point16 to) {
    const Rect16 rect = rectOf(from, to);
    const DefaultTextFormat formats = defaultFormats(document);
    const auto add = [&](const std::function<int(Layout &)> &make) {
        int id = 0;
        const bool done = editor.change([&](Layout &layout, Selection &selection) {
            const int index = make(layout);
            arrange(layout);
            id = layout.objects[size_t(index)].id;
            selection = {id};
        });
        if (done) editor.noteMade();
        return done ? id : 0;
    };
    switch (editor.tool) {
    case Tool::Line: {
        const LineShape line = lineBetween(from, to, formats.objects.penWidth);
        if (std::max(std::abs(to.h - from.h), std::abs(to.v - from.v)) <= Click) return 0;
        return add([&](Layout &layout) { return addShape(layout, LayoutObject::Kind(line.kind), line.rect, formats.objects); });
    }
    case Tool::Field: {
        Rect16 box = sized(rect, 150, formats.text.lineHeight + 4);
        CatalogKey field{intoPortal(editor.layout(), box), {}};
        bool labelled = field.relationship.empty(); // portals have heads
        if (!askField(document, field, &labelled)) return 0;
        return add([&](Layout &layout) {
            if (labelled) {
                const int label = addText(document, layout, fieldName(document, field), {0, box.top, 100, box.bottom}, labelFormat(document, formats.text));
                Rect16 &place = layout.objects[size_t(label)].rect;
                const int width = place.width(), left = std::max(0, box.left - 11 - width);
                place.left = int16_t(left);
                place.right = int16_t(left + width);
            }
            return addField(document, layout, field, box);
        });
    }
    case Tool::Portal: {
        LaidObject portal;
        portal.kind = LayoutObject::Portal;
        portal.rect = sized(rect, 300, 100);
        portal.portalRows = uint16_t(std::max(1, portal.rect.height() / std::max(5, formats.text.lineHeight + formats.text.ascent / 2)));
        portal.portalFlags = Scrolls;
        if (!askPortal(document, portal)) return 0;
        return add([&](Layout &layout) {
            const int index = addPortal(layout, portal.relationship, portal.rect, portal.portalRows);
            LaidObject &made = layout.objects[size_t(index)];
            made.portalFlags = portal.portalFlags;
            made.data.portal.alternatePattern = portal.data.portal.alternatePattern;
            made.data.portal.alternateColour = portal.data.portal.alternateColour;
            growLastPart(layout, made.rect.bottom - layout.height());
            return index;
        });
    }
    case Tool::Button: {
        ButtonStep step;
        if (!askButton(document, step)) return 0;
        return add([&](Layout &layout) {
            const int index = addButton(document, layout, step.title, sized(rect, 110, 24), step.code, step.options, step.parameters);
            layout.objects[size_t(index)].dataKey = step.name;
            return index;
        });
    }
    default:
        if (rect.width() <= Click && rect.height() <= Click) return 0;
        return add([&](Layout &layout) {
            const int index = addShape(layout, shapeOf(editor.tool), rect, formats.objects);
            LaidObject &shape = layout.objects[size_t(index)];
            shape.rect = rectOf(from, keptLarge(from, to, leastSize(shape)));
            return index;
        });
    }
}

// Of values where the object shows some that have one, else of its text.
static void openFormat(Editor &editor, Document &document) {
    const std::vector<ValueKind> kinds = valueKinds(editor, document);
    if (!kinds.empty())
        askValueFormat(editor, document, kinds[0]);
    else if (textTarget(frontWindow()).canFormat())
        choose(Do::TextFormat);
}

static void setStep(LaidObject &button, const ButtonStep &step) {
    button.stepCode = step.code;
    button.stepOptions = step.options;
    button.dataKey = step.name;
    button.data.stepParameters = step.parameters;
}

void makeButton(Editor &editor, Document &document) {
    constexpr int16_t OnlyOne = 3407;
    if (editor.selection().size() != 1) return questions().report({OnlyOne, {}, {}});
    const int id = *editor.selection().begin(), index = indexOf(editor.layout(), id);
    if (editor.layout().objects[size_t(index)].stepCode) return openObject(editor, *windowOf(document), id, false);
    ButtonStep step;
    if (!askButton(document, step, false)) return;
    editor.change([&](Layout &layout, Selection &selection) {
        selection = group(layout, selection);
        setStep(layout.objects[size_t(indexOf(layout, *selection.begin()))], step);
    });
}

void openObject(Editor &editor, DocumentWindow &window, int id, bool format) {
    Document &document = window.document();
    const int index = indexOf(editor.layout(), id);
    constexpr int16_t IsLocked = 3406;
    if (index < 0) return;
    if (editor.layout().objects[size_t(index)].options & Locked) return questions().report({IsLocked, {}, {}});
    if (format) return openFormat(editor, document);
    LaidObject object = editor.layout().objects[size_t(index)];
    if (object.kind == LayoutObject::Field) {
        CatalogKey field{object.relationship, object.field};
        if (!askField(document, field)) return;
        editor.change([&](Layout &layout, Selection &) {
            const int made = addField(document, layout, field, object.rect); // with the definition's own kind and type
            LaidObject &shown = layout.objects[size_t(index)], &fresh = layout.objects[size_t(made)];
            shown.field = fresh.field, shown.relationship = fresh.relationship;
            shown.storageKind = fresh.storageKind, shown.dataType = fresh.dataType;
            layout.objects.pop_back();
        });
    } else if (object.kind == LayoutObject::Portal) {
        if (askPortal(document, object)) editor.change([&](Layout &layout, Selection &) {
            layout.objects[size_t(index)] = object;
            growLastPart(layout, object.rect.bottom - layout.height());
        });
    } else if (object.kind == LayoutObject::GroupEnd && object.stepCode) {
        ButtonStep step{{}, object.stepCode, object.stepOptions, object.data.stepParameters, object.dataKey};
        if (!askButton(document, step)) return;
        editor.change([&](Layout &layout, Selection &) { setStep(layout.objects[size_t(index)], step); });
    } else if (object.kind == LayoutObject::Graphic) {
        if (objectVerbs().empty())
            openFormat(editor, document);
        else
            openActive();
    }
}

void removeSelected(Editor &editor, bool keepsObjects) {
    if (editor.part() >= 0) return removePartAsked(editor, editor.part(), keepsObjects);
    if (editor.selection().empty()) return;
    editor.change([](Layout &layout, Selection &selection) {
        remove(layout, selection);
        std::erase_if(selection, [&](int id) { return indexOf(layout, id) < 0; });
    });
}

} // namespace design
