// What each tool adds to a layout.
#include "runtime/design/objectdialogs.h"

namespace design {
namespace {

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
    return {rect.left, rect.top, int16_t(std::min(rect.left + width, WidestLayout)),
            int16_t(rect.top + height)};
}

// Of a field's name beside it.
TextFormat labelFormat(Document &document, const TextFormat &text) {
    TextFormat format =
        textFormat(document, {document.localFont(text.font), text.size, uint16_t(text.face | Face::Bold)},
                   text.colour, JustRight);
    format.flags |= 0x0080; // in the middle of its height, as fields of one line are
    return format;
}

// A portal's fields and buttons stand in its first row: one drawn in another row goes there. The
// relationship; empty outside of them.
Bytes intoPortal(const Layout &layout, Rect16 &field) {
    for (int i = int(layout.objects.size()) - 1; i >= 0; --i) {
        const LaidObject &portal = layout.objects[size_t(i)];
        if (portal.kind != LayoutObject::Portal || !portal.rect.contains(field.topLeft())) continue;
        const PortalRows rows = portalRows(layout, i);
        field = offsetRect(
            field, 0, -std::clamp((field.top - rows.first.top) / rows.step, 0, rows.count - 1) * rows.step);
        field = offsetRect(
            field, 0,
            std::max(rows.first.top, int16_t(std::min<int>(field.top, rows.first.bottom - field.height()))) -
                field.top);
        return portal.relationship;
    }
    return {};
}

// What a tool draws, and how it is added: no function when there is nothing to add, or it was given up.
struct Drawn {
    Editor &editor;
    Document &document;
    Point16 from, to;
    DefaultTextFormat formats;

    Rect16 rect() const { return rectOf(from, to); }
};
using Add = std::function<int(Layout &)>; // the new object's index

Add line(const Drawn &drawn) {
    if (std::max(std::abs(drawn.to.h - drawn.from.h), std::abs(drawn.to.v - drawn.from.v)) <= Click)
        return {};
    return [=](Layout &layout) {
        const LineShape line = lineBetween(drawn.from, drawn.to, drawn.formats.objects.penWidth);
        return addShape(layout, LayoutObject::Kind(line.kind), line.rect, drawn.formats.objects);
    };
}

Add shape(const Drawn &drawn) {
    if (drawn.rect().width() <= Click && drawn.rect().height() <= Click) return {};
    if (!drawn.editor.mayReach(drawn.rect().bottom)) return {};
    return [=, kind = shapeOf(drawn.editor.tool)](Layout &layout) {
        growLastPart(layout, drawn.rect().bottom - layout.height());
        const int index = addShape(layout, kind, drawn.rect(), drawn.formats.objects);
        LaidObject &shape = layout.objects[size_t(index)];
        shape.rect = rectOf(drawn.from, keptLarge(drawn.from, drawn.to, leastSize(shape)));
        return index;
    };
}

Add field(const Drawn &drawn) {
    Rect16 box = sized(drawn.rect(), 150, drawn.formats.text.lineHeight + 4);
    CatalogKey field{intoPortal(drawn.editor.layout(), box), {}};
    bool labelled = field.relationship.empty(); // portals have heads
    if (!askField(drawn.document, field, &labelled) || !drawn.editor.mayReach(box.bottom)) return {};
    return [=](Layout &layout) {
        if (labelled) {
            constexpr int Gap = 11;
            const Text name = fieldName(drawn.document, field);
            const TextFormat format = labelFormat(drawn.document, drawn.formats.text);
            const int width = widthFor(drawn.document, name, format),
                      left = std::max(0, box.left - Gap - width);
            const int label = addText(drawn.document, layout, name,
                                      {int16_t(left), box.top, int16_t(left + width), box.bottom}, format);
            layout.objects[size_t(label)].textFlags &= uint16_t(~Merges); // a name is a name
        }
        const int index = addField(drawn.document, layout, field, box);
        LaidObject &made = layout.objects[size_t(index)];
        made.rect.bottom = int16_t(std::max<int>(made.rect.bottom, made.rect.top + leastSize(made).v));
        growLastPart(layout, made.rect.bottom - layout.height());
        return index;
    };
}

Add portal(const Drawn &drawn) {
    const TextFormat &text = drawn.formats.text;
    LaidObject portal;
    portal.kind = LayoutObject::Portal;
    portal.rect = sized(drawn.rect(), 300, 100);
    portal.portalRows =
        uint16_t(std::max(1, portal.rect.height() / std::max(5, text.lineHeight + text.ascent / 2)));
    portal.portalFlags = Scrolls;
    if (!askPortal(drawn.document, portal) || !drawn.editor.mayReach(portal.rect.bottom)) return {};
    return [=](Layout &layout) {
        const int index = addPortal(layout, portal.relationship, portal.rect, portal.portalRows);
        LaidObject &made = layout.objects[size_t(index)];
        made.portalFlags = portal.portalFlags;
        made.data.portal.alternatePattern = portal.data.portal.alternatePattern;
        made.data.portal.alternateColour = portal.data.portal.alternateColour;
        growLastPart(layout, made.rect.bottom - layout.height());
        return index;
    };
}

Add button(const Drawn &drawn) {
    ButtonStep step;
    Rect16 box = sized(drawn.rect(), 110, 24);
    intoPortal(drawn.editor.layout(), box);
    if (!askButton(drawn.document, step) || !drawn.editor.mayReach(box.bottom)) return {};
    return [=](Layout &layout) {
        const int index =
            addButton(drawn.document, layout, step.title, box, step.code, step.options, step.parameters);
        layout.objects[size_t(index)].dataKey = step.name;
        fitText(drawn.document, layout, index - 1); // it has room for its title
        growLastPart(layout, layout.objects[size_t(index) - 1].rect.bottom - layout.height());
        return index;
    };
}

} // namespace

int addDrawn(Editor &editor, Document &document, Point16 from, Point16 to) {
    const Drawn drawn{editor, document, from, to, defaultFormats(document)};
    const Add add = editor.tool == Tool::Line     ? line(drawn)
                    : editor.tool == Tool::Field  ? field(drawn)
                    : editor.tool == Tool::Portal ? portal(drawn)
                    : editor.tool == Tool::Button ? button(drawn)
                                                  : shape(drawn);
    int id = 0;
    const bool done = add && editor.change([&](Layout &layout, Selection &selection) {
        const int index = add(layout);
        arrange(layout);
        id = layout.objects[size_t(index)].id;
        selection = {id};
    });
    if (!done) return 0;
    editor.noteMade();
    return id;
}

} // namespace design
