// The Format menu in layout mode: fonts, sizes, faces, colours and alignment of the selected texts and fields.
#include "platform/toolbox/colours.h"
#include "runtime/design/layoutmode.h"
#include "runtime/design/objectdialogs.h"

#include <algorithm>

namespace design {
namespace {

bool hasText(const LaidObject &object) {
    return object.kind == LayoutObject::TextObject || (object.kind == LayoutObject::Field && object.dataType != ContainerType);
}

void changeStyle(CharStyle &style, int mask, const CharStyle &by, bool takesAway) {
    if (mask & StyleFont) style.text.font = by.text.font;
    if (mask & StyleSize) style.text.size = by.text.size;
    if (mask & StyleAddSize) style.text.size = int16_t(std::clamp(style.text.size + by.text.size, 1, 500));
    if (mask & StyleColour) style.colour = by.colour;
    if (!(mask & StyleFace)) return;
    if (by.text.face == Face::Plain)
        style.text.face = Face::Plain;
    else
        style.text.face = uint16_t(takesAway ? style.text.face & ~by.text.face : style.text.face | by.text.face);
}

class ObjectsTarget : public TextTarget {
public:
    DocumentWindow *window = nullptr;

    bool canFormat() override { return window && first(); }

    int style(int mask, CharStyle &style) override {
        const LaidObject *object = first();
        if (!object) return 0;
        style = styleOf(*object);
        int same = mask;
        each([&](const LaidObject &other) {
            const CharStyle its = styleOf(other);
            if (its.text.font != style.text.font) same &= ~StyleFont;
            if (its.text.size != style.text.size) same &= ~StyleSize;
            if (its.text.face != style.text.face) same &= ~StyleFace;
            if (its.colour != style.colour) same &= ~StyleColour;
        });
        return same;
    }

    int16_t setStyle(int mask, CharStyle by) override {
        CharStyle now;
        const bool takesAway = mask & StyleToggle && style(StyleFace, now) & StyleFace && (now.text.face & by.text.face) == by.text.face;
        return change([&](Layout &layout, int index) {
            LaidObject &object = layout.objects[size_t(index)];
            CharStyle style = styleOf(object);
            changeStyle(style, mask, by, takesAway);
            setStyleOf(object, style);
            for (auto &run : object.data.text.styles) { // its own words look as they are told too
                run.style.text.font = document().localFont(run.style.text.font);
                changeStyle(run.style, mask, by, takesAway);
                run.style.text.font = document().storedFont(run.style.text.font);
            }
        });
    }

    int paragraph(int mask, ParaStyle &style) override {
        const LaidObject *object = first();
        if (!object) return 0;
        style.alignment = int16_t(alignmentOf(object->data.field.text));
        bool same = true;
        each([&](const LaidObject &other) { same = same && alignmentOf(other.data.field.text) == style.alignment; });
        return same ? mask & ParaAlignment : 0;
    }

    int16_t setParagraph(int mask, ParaStyle style) override {
        return change([&](Layout &layout, int index) {
            ObjectData &data = layout.objects[size_t(index)].data;
            if (mask & ParaAlignment) {
                setAlignment(data.field.text, style.alignment);
                if (data.paragraph) data.paragraph->alignment = style.alignment;
                for (auto &para : data.text.paras) para.style.alignment = style.alignment;
            }
            if (!(mask & ParaSpacing)) return;
            constexpr uint16_t Lines = 0x0018, TwoLines = 0x0010, OneLine = 0x0008;
            const bool two = style.spacing[LineSpacing] > toFixed(1);
            data.field.text.flags = uint16_t((data.field.text.flags & ~Lines) | (two ? TwoLines : OneLine));
            for (auto &para : data.text.paras) std::ranges::copy(style.spacing, std::begin(para.style.spacing));
        });
    }

private:
    Document &document() const { return window->document(); }
    Editor &editor() const { return editorOf(window->document()); }

    CharStyle styleOf(const LaidObject &object) const {
        const documents::TextFormat &format = object.data.field.text;
        return {.text = {document().localFont(format.font), format.size, format.face}, .colour = toRgb(format.colour)};
    }
    void setStyleOf(LaidObject &object, const CharStyle &style) const {
        documents::TextFormat &format = object.data.field.text;
        const uint16_t flags = format.flags;
        format = textFormat(document(), style.text, toColour(style.colour));
        format.flags = flags;
    }

    template <class Use> void each(Use use) const {
        const Layout &layout = editor().layout();
        for (const Block &block : selectedBlocks(layout, editor().selection()))
            for (int i = block.first; i <= block.last; ++i)
                if (hasText(layout.objects[size_t(i)])) use(layout.objects[size_t(i)]);
    }
    const LaidObject *first() const {
        const LaidObject *found = nullptr;
        each([&](const LaidObject &object) { found = found ? found : &object; });
        return found;
    }

    int16_t change(const std::function<void(Layout &, int)> &use) {
        const bool done = editor().change([&](Layout &layout, Selection &selection) {
            for (const Block &block : selectedBlocks(layout, selection))
                for (int i = block.first; i <= block.last && !isLocked(layout, block); ++i) {
                    if (!hasText(layout.objects[size_t(i)])) continue;
                    use(layout, i);
                    if (layout.objects[size_t(i)].kind == LayoutObject::TextObject) fitText(document(), layout, i);
                }
        });
        return int16_t(done ? Fail::None : Fail::Stopped);
    }
};

} // namespace

void formatObjectTexts() {
    otherTextTarget = [](DocumentWindow &window) -> TextTarget * {
        static ObjectsTarget target;
        target.window = &window;
        return window.mode() == LayoutMode ? &target : nullptr;
    };
}

} // namespace design
