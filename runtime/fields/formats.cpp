// Styles and paragraphs of the text that is being edited.
#include "runtime/fields/edit.h"

#include <algorithm>

namespace fields {
namespace {

int16_t change(const std::function<void(EditRecord &)> &format) {
    Edit &e = edit();
    if (!ActiveEdit::canFormat()) return Fail::FieldNotWritable;
    noteUndo(Undo::Format);
    changeText([&] { format(*e.text); });
    e.modified = true;
    return 0;
}

} // namespace

bool ActiveEdit::canFormat() {
    const Edit &e = edit();
    return e.kind == Edit::Typed && e.writable && e.isText() && !e.host->findMode();
}

int16_t ActiveEdit::setStyle(int mask, CharStyle style) {
    return change([&](EditRecord &text) {
        // Faces add up: when all is new, what is not wanted goes first.
        const int all = StyleFont | StyleFace | StyleSize | StyleColour;
        if (mask == all) text.QTESetStyle(StyleFace, {}, false);
        text.QTESetStyle(mask, style);
    });
}

int16_t ActiveEdit::setParagraph(int mask, ParaStyle style) {
    return change([&](EditRecord &text) { text.QTESetParaStyle(mask, style); });
}

int ActiveEdit::style(int mask, CharStyle &style) {
    return text() ? text()->QTEContinuousStyle(mask, style) : 0;
}

int ActiveEdit::paragraph(int mask, ParaStyle &style) {
    return text() ? text()->QTEContinuousParaStyle(mask, style) : 0;
}

} // namespace fields
