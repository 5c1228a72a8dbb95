// The Format menu and the text ruler in layout mode: they format the text that is being typed, else all
// selected texts and fields, and with nothing selected the texts to come.
#include "runtime/design/layoutmode.h"
#include "runtime/design/objectdialogs.h"
#include "runtime/design/selectedobjects.h"

#include <algorithm>

namespace design {
namespace {

constexpr int AllStyles = StyleFont | StyleFace | StyleSize | StyleColour;

bool hasText(const LaidObject &object) {
    return object.kind == LayoutObject::TextObject ||
           (object.kind == LayoutObject::Field && object.dataType != ContainerType);
}

// An object's text with all its styles, selected, in points.
class Styled {
public:
    Styled(Document &document, const LaidObject &object) : m_document(document), m_record(object.rect) {
        Layout alone;
        alone.objects.push_back(object);
        const FieldValue value{
            TextType, object.kind == LayoutObject::TextObject ? object.data.text : StyledText{"x", {}, {}},
            object.data.ownStyles, &document};
        m_record.QTESetRecord(
            editSetup(alone, 0, object.rect, toEdit(value, object.data.field, &document), &document, 1));
        m_record.QTESetSelect(0, EndOfText);
    }
    EditRecord *operator->() { return &m_record; }

    void store(LaidObject &object) {
        takeFormat(m_document, m_record, object.data.field.text);
        if (object.kind == LayoutObject::TextObject) {
            const FieldValue typed =
                inFile(fromEdit(m_record.QTECopyData(), object.data.field, &m_document), m_document);
            object.data.text = typed.text;
            object.data.ownStyles = typed.ownStyles;
            return;
        }
        ParaStyle lines;
        m_record.QTEContinuousParaStyle(ParaAll, lines);
        object.data.paragraph =
            QTEIsDefaultParaStyle(lines, alignmentOf(object.data.field.text), m_record.QTEGetSpacing())
                ? std::nullopt
                : std::optional(lines);
    }

private:
    Document &m_document;
    EditRecord m_record;
};

int sameStyle(const CharStyle &a, const CharStyle &b) {
    return (a.text.font == b.text.font ? int(StyleFont) : 0) |
           (a.text.size == b.text.size ? int(StyleSize) : 0) |
           (a.text.face == b.text.face ? int(StyleFace) : 0) | (a.colour == b.colour ? int(StyleColour) : 0);
}

class ObjectsTarget : public TextTarget {
public:
    DocumentWindow *window = nullptr;

    bool canFormat() override { return typed() || formatsOf(editor(), document(), hasText); }

    int style(int mask, CharStyle &style) override {
        if (EditRecord *text = typed()) return text->QTEContinuousStyle(mask, style);
        return compare<CharStyle>(
            mask, style,
            [](Styled &text, int all, CharStyle &its) { return text->QTEContinuousStyle(all, its); },
            sameStyle);
    }
    int paragraph(int mask, ParaStyle &style) override {
        if (EditRecord *text = typed()) return text->QTEContinuousParaStyle(mask, style);
        return compare<ParaStyle>(
            mask, style,
            [](Styled &text, int all, ParaStyle &its) { return text->QTEContinuousParaStyle(all, its); },
            [](const ParaStyle &a, const ParaStyle &b) { return QTEEqualParaStyle(a, b); });
    }

    Faces faces() override {
        if (EditRecord *text = typed()) return facesOf(*text);
        Faces all;
        eachFormat(editor(), document(), hasText, [&](const LaidObject &object) {
            const Faces its = facesOf(*Styled(document(), object).operator->());
            all.all &= its.all, all.any |= its.any;
        });
        return all;
    }

    int16_t setStyle(int mask, CharStyle by, uint16_t without) override {
        // A face that all have is taken away from all, and from texts to come, which may not have it.
        CharStyle now;
        if (mask & StyleToggle && !typed()) {
            const bool allHave =
                style(StyleFace, now) & StyleFace && (now.text.face & by.text.face) == by.text.face;
            mask &= allHave ? ~(StyleToggle | StyleFace) : ~StyleToggle;
            if (allHave) without |= by.text.face;
        }
        return change([&](EditRecord &text) {
            takeFaces(text, without);
            text.QTESetStyle(mask, by, false);
        });
    }
    int16_t setParagraph(int mask, ParaStyle by) override {
        return change([&](EditRecord &text) { text.QTESetParaStyle(mask, by, false); });
    }

    void undo() override {
        EditRecord *text = typed();
        if (!text) {
            if (m_steps != editor().steps()) editor().undo();
            if (toStored(defaultFormats(document())) != toStored(m_formats))
                changeDefaults(document(), [this](DefaultTextFormat &formats) { formats = m_formats; });
            return;
        }
        StyledText now = text->QTECopyData();
        const auto [from, to] = text->QTEGetSelRange();
        text->QTESetSelect(0, EndOfText);
        text->QTEInsert(m_before, false);
        text->QTESetSelect(from, to);
        m_before = std::move(now);
        window->refresh();
    }

    Rect16 lines() override {
        if (const EditRecord *text = typed()) return text->QTEGetViewRect();
        if (editor().selection().empty()) return {};
        const std::optional<LaidObject> first = formatsOf(editor(), document(), hasText);
        return first ? toUnits(insetRect(first->rect, 1, 1), window->drawing()) : Rect16();
    }

private:
    Document &document() const { return window->document(); }
    Editor &editor() const { return editorOf(window->document()); }
    EditRecord *typed() const { return editedText(*window); }

    // What is the same in all selected ones, with the first one's style.
    template <class Style, class Read, class Compare>
    int compare(int mask, Style &style, Read read, Compare equal) {
        bool any = false;
        int same = 0;
        eachFormat(editor(), document(), hasText, [&](const LaidObject &object) {
            Styled text(document(), object);
            Style its;
            const int own = read(text, mask, its);
            same = any ? same & own & equal(style, its) : own;
            if (!std::exchange(any, true)) style = its;
        });
        return same;
    }

    int16_t change(const std::function<void(EditRecord &)> &format) {
        if (EditRecord *text = typed()) {
            m_before = text->QTECopyData();
            format(*text);
            window->refresh();
            window->selectionChanged();
            return Fail::None;
        }
        m_steps = editor().steps();
        m_formats = defaultFormats(document());
        changeFormats(editor(), document(), hasText, [&](LaidObject &object) {
            Styled text(document(), object);
            format(*text.operator->());
            const int before = object.data.field.text.lineHeight;
            text.store(object);
            growWithText(object, before);
        });
        window->selectionChanged(); // with nothing selected nothing is drawn anew
        return Fail::None;
    }

    // A field that is one line high stays so.
    static void growWithText(LaidObject &object, int before) {
        constexpr int Most = 6; // that boxes of one line are higher, as those of new files
        if (object.kind != LayoutObject::Field) return;
        const int count = shownRepetitions(object), by = object.data.field.text.lineHeight - before;
        if (by == 0 || std::abs(roomForLines(object) - before) > Most) return;
        int16_t &side = object.rotation % 1800 == 0 ? object.rect.bottom : object.rect.right;
        side = int16_t(std::clamp(side + by * (object.repetitions > 1 ? count : 1), 1, WidestLayout));
    }

    // Before the last change
    StyledText m_before; // of the text that is being typed
    int m_steps = 0;
    DefaultTextFormat m_formats;
};

} // namespace

void takeFormat(Document &document, EditRecord &text, documents::TextFormat &format) {
    CharStyle style;
    const int same = text.QTEContinuousStyle(AllStyles, style);
    CharStyle usual = charStyle(format, &document, 1);
    if (same & StyleFont) usual.text.font = style.text.font;
    if (same & StyleSize) usual.text.size = style.text.size;
    if (same & StyleFace) usual.text.face = style.text.face;
    if (same & StyleColour) usual.colour = style.colour;
    constexpr uint16_t Lines = 0x0018, OneLine = 0x0008, TwoLines = 0x0010;
    const int spacing = text.QTEGetSpacing(), alignment = text.QTEGetJust();
    const auto flags = uint16_t((format.flags & ~Lines) | (spacing == SpacingSingle   ? OneLine
                                                           : spacing == SpacingDouble ? TwoLines
                                                                                      : 0));
    format = textFormat(document, usual.text, toColour(usual.colour));
    format.flags = flags;
    if (alignment != JustMixed) setAlignment(format, alignment);
}

void formatObjectTexts() {
    otherTextTarget = [](DocumentWindow &window) -> TextTarget * {
        static ObjectsTarget target;
        target.window = &window;
        return window.mode() == LayoutMode ? &target : nullptr;
    };
}

} // namespace design
