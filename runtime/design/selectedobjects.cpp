#include "runtime/design/selectedobjects.h"

#include "platform/toolbox/colours.h"

#include <algorithm>
#include <tuple>

namespace design {
namespace {

constexpr int16_t NoBorders = 3412;

// What fields have in common with the formats of new ones, in one order on both sides: for either direction.
template <class Formats> auto formatsOfNew(Formats &formats) {
    return std::tie(formats.text, formats.number, formats.date, formats.time, formats.pictureFormat,
                    formats.objects, formats.borders, formats.valueList, formats.fieldOptions,
                    formats.displayStyle);
}
template <class Object> auto formatsOfField(Object &object) {
    auto &field = object.data.field;
    return std::tie(field.text, field.number, field.date, field.time, field.pictureFormat, field.box,
                    field.borders, field.valueList, object.fieldOptions, object.displayStyle);
}

// What new objects get, as if one of this kind had it.
LaidObject sampleOf(const DefaultTextFormat &formats, uint8_t kind, uint8_t type) {
    LaidObject object;
    object.kind = kind;
    object.dataType = type;
    object.storageKind = FieldDefinition::Data;
    object.rect = {0, 0, 200, 20};
    object.attributes = formats.objects;
    formatsOfField(object) = formatsOfNew(formats);
    ParaStyle lines = formats.paragraph;
    lines.alignment = int16_t(alignmentOf(formats.text)); // it is kept there
    if (!QTEIsDefaultParaStyle(lines, lines.alignment, SpacingSingle)) object.data.paragraph = lines;
    return object;
}

void take(DefaultTextFormat &formats, const LaidObject &object) {
    if (isField(object)) {
        formatsOfNew(formats) = formatsOfField(object);
        formats.paragraph = object.data.paragraph.value_or(ParaStyle());
    } else if (object.kind == LayoutObject::TextObject) {
        formats.text = object.data.field.text;
    } else if (object.kind != LayoutObject::Portal) {
        formats.objects = object.attributes;
    }
}

std::optional<LaidObject> sampleFor(Document &document, Fits fits) {
    const DefaultTextFormat formats = defaultFormats(document);
    for (const int type : {TextType, NumberType, DateType, TimeType, ContainerType})
        if (const LaidObject field = sampleOf(formats, LayoutObject::Field, uint8_t(type)); fits(field))
            return field;
    for (const int kind : {LayoutObject::Rectangle, LayoutObject::TextObject})
        if (const LaidObject object = sampleOf(formats, uint8_t(kind), TextType); fits(object)) return object;
    return {};
}

// The same change is made to what new objects get: all else of it stays.
void changeUsual(Document &document, LaidObject sample, const std::function<void(LaidObject &)> &use) {
    changeDefaults(document, [&](DefaultTextFormat &formats) {
        use(sample);
        take(formats, sample);
    });
}

bool hasLook(const LaidObject &object) {
    return object.kind != LayoutObject::GroupBegin && object.kind != LayoutObject::GroupEnd &&
           object.kind != LayoutObject::Inert;
}

// Chosen colours and patterns are seen: none of them leaves the other one at "none" or at white.
void change(GraphicAttributes &box, Look look, int choice) {
    switch (look) {
    case Look::LineWidth: {
        const int width = LineWidths[std::clamp(choice, 1, int(std::size(LineWidths))) - 1];
        if (width) giveLine(box);
        box.penWidth = int8_t(width);
        break;
    }
    case Look::LineColour:
        giveLine(box);
        box.penColour = PaletteColourAt(choice);
        break;
    case Look::LinePattern:
        box.penPattern = uint8_t(choice);
        if (box.penColour == White) box.penColour = Black;
        break;
    case Look::FillColour:
        box.fillColour = PaletteColourAt(choice);
        box.fillPattern = std::max<uint8_t>(2, box.fillPattern);
        break;
    case Look::FillPattern:
        box.fillPattern = uint8_t(choice);
        if (choice > 2 && box.fillColour == White) box.fillColour = Black;
        break;
    }
}

void changePartFill(Editor &editor, Look look, int choice) {
    if (look != Look::FillColour && look != Look::FillPattern) return;
    editor.change([&](Layout &layout, Selection &) {
        LayoutPart &part = layout.parts[size_t(editor.part())];
        GraphicAttributes box;
        box.fillPattern = part.fillPattern, box.fillColour = part.fillColour;
        change(box, look, choice);
        part.fillPattern = box.fillPattern, part.fillColour = box.fillColour;
    });
}

} // namespace

bool hasLine(const GraphicAttributes &box) {
    return box.penPattern > 1 && box.penWidth != 0;
}

Colour lineColour(const GraphicAttributes &box) {
    return !hasLine(box) && box.penColour == White ? Black : box.penColour;
}

void giveLine(GraphicAttributes &box) {
    box.penColour = lineColour(box);
    box.penPattern = std::max<uint8_t>(2, box.penPattern);
    if (box.penWidth == 0) box.penWidth = 1;
}

bool isField(const LaidObject &object) {
    return object.kind == LayoutObject::Field;
}

void eachFormat(const Editor &editor, Document &document, Fits fits,
                const std::function<void(const LaidObject &)> &use) {
    const Layout &layout = editor.layout();
    for (const Block &block : selectedBlocks(layout, editor.selection()))
        for (int i = block.first; i <= block.last; ++i)
            if (fits(layout.objects[size_t(i)])) use(layout.objects[size_t(i)]);
    if (!editor.selection().empty() || editor.part() >= 0) return;
    if (const std::optional<LaidObject> sample = sampleFor(document, fits)) use(*sample);
}

std::optional<LaidObject> formatsOf(const Editor &editor, Document &document, Fits fits) {
    std::optional<LaidObject> first;
    eachFormat(editor, document, fits, [&](const LaidObject &object) {
        if (!first) first = object;
    });
    return first;
}

bool isRoomy(Document &document, const LaidObject &text) {
    constexpr uint16_t NotAtTop = 0x0180; // such texts fill their boxes, whatever they need
    Layout fitted;
    fitted.objects.push_back(text);
    fitted.objects[0].data.field.text.flags &= uint16_t(~NotAtTop);
    fitText(document, fitted, 0);
    const Rect16 needed = fitted.objects[0].rect;
    return needed.width() < text.rect.width() || needed.height() < text.rect.height();
}

void changeFormats(Editor &editor, Document &document, Fits fits,
                   const std::function<void(LaidObject &)> &use) {
    if (editor.finish) editor.finish(); // a new text is selected then
    if (editor.selection().empty()) {
        if (const std::optional<LaidObject> sample = sampleFor(document, fits))
            changeUsual(document, *sample, use);
        if (editor.redraw) editor.redraw(); // the palette shows them
        return;
    }
    bool locked = false;
    const bool fresh = editor.hasMade();
    std::optional<LaidObject> last;
    editor.change([&](Layout &layout, Selection &selection) {
        Rect16 lowest; // of those that have become higher
        for (const Block &block : selectedBlocks(layout, selection)) {
            locked = locked || isLocked(layout, block);
            for (int i = block.first; i <= block.last && !isLocked(layout, block); ++i) {
                LaidObject &object = layout.objects[size_t(i)];
                if (!fits(object)) continue;
                const LaidObject before = object;
                keepBreaks(document, object);
                const bool isText = object.kind == LayoutObject::TextObject,
                           roomy = isText && isRoomy(document, object);
                use(object);
                followLine(layout, i, before);
                if ((isField(object) || object.kind == LayoutObject::Portal) &&
                    object.rect.bottom > std::max(before.rect.bottom, lowest.bottom))
                    lowest = object.rect;
                last = object;
                if (isText) fitText(document, layout, i, !roomy);
            }
        }
        growFor(layout, lowest);
    });
    if (fresh && last) {
        changeUsual(document, sampleOf(defaultFormats(document), last->kind, last->dataType), use);
        editor.noteMade();
    }
    if (locked) questions().report({Fail::ObjectsLocked, {}, {}});
}

// `change` may enter new fonts.
void changeDefaults(Document &document, const std::function<void(DefaultTextFormat &)> &change) {
    DefaultTextFormat formats = defaultFormats(document);
    Failure failure;
    {
        Action action;
        change(formats);
        FileSlot slot = document.write();
        failure =
            DBPutRecord(slot, at::NewObjects, formats) ? action.commit() : engineFailure(document.title());
    }
    if (failure) questions().report(failure);
}

void nameFor(const Editor &editor, dialogs::Dialog &dialog) {
    constexpr int Texts = 8332;
    if (editor.selection().empty()) dialog.setTitle(resources::GetIndString(Texts, 1));
}

void setLook(Editor &editor, Document &document, Look look, int choice) {
    if (editor.part() >= 0) return changePartFill(editor, look, choice);
    const bool line = look == Look::LineWidth || look == Look::LineColour || look == Look::LinePattern;
    bool unseen = line && !editor.selection().empty(); // fields have lines only at the sides that are chosen
    eachFormat(editor, document, hasLook, [&](const LaidObject &object) {
        const uint8_t style = object.displayStyle; // boxes and buttons to tick have lines of their own
        const bool plain = style == PlainBox || style == PopupList || style == SelectList;
        unseen = unseen && isField(object) && plain && !(object.data.field.borders & Box);
    });
    changeFormats(editor, document, hasLook,
                  [&](LaidObject &object) { change(boxOf(object), look, choice); });
    if (unseen) questions().report({NoBorders, {}, {}});
}

int lookOf(const Editor &editor, Document &document, Look look) {
    GraphicAttributes box;
    if (editor.part() >= 0) {
        const LayoutPart &part = editor.layout().parts[size_t(editor.part())];
        box.fillPattern = part.fillPattern, box.fillColour = part.fillColour;
    } else {
        std::optional<LaidObject> first = formatsOf(editor, document, hasLook);
        if (!first) return 0;
        box = boxOf(*first);
    }
    switch (look) {
    case Look::LineWidth:
        return box.penPattern <= 1 || box.penWidth == 0
                   ? 1
                   : int(std::ranges::find(LineWidths, int(box.penWidth)) - LineWidths) %
                             int(std::size(LineWidths)) +
                         1;
    case Look::LineColour:
        return box.penPattern > 1 && box.penWidth ? PlaceOfColour(box.penColour) : 0;
    case Look::LinePattern:
        return box.penPattern;
    case Look::FillColour:
        return box.fillPattern > 1 ? PlaceOfColour(box.fillColour) : 0;
    case Look::FillPattern:
        return box.fillPattern;
    }
    return 0;
}

} // namespace design
