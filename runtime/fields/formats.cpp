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

Faces facesOf(const EditRecord &text) {
    CharStyle style;
    text.QTEContinuousStyle(StyleFace, style);
    Faces faces{style.text.face, style.text.face};
    const auto [from, to] = text.QTEGetSelRange();
    if (from == to) return faces;
    for (const StyleRun &run : text.QTECopyData(from, to).styles)
        faces.all &= run.style.text.face, faces.any |= run.style.text.face;
    return faces;
}

void takeFaces(EditRecord &text, uint16_t faces) {
    if (!(facesOf(text).any & faces)) return; // selecting anew forgets at which end the caret is
    const auto [from, to] = text.QTEGetSelRange();
    const auto take = [&](uint16_t its) {
        CharStyle style;
        style.text.face = its & faces;
        if (style.text.face) text.QTESetStyle(StyleFace | StyleToggle, style, false);
    };
    if (from == to) return take(facesOf(text).all);
    const StyleRuns runs = text.QTECopyData(from, to).styles;
    for (size_t i = 0; i < runs.size(); ++i) {
        text.QTESetSelect(from + runs[i].start, i + 1 < runs.size() ? from + runs[i + 1].start : to);
        take(runs[i].style.text.face);
    }
    text.QTESetSelect(from, to);
}

int16_t ActiveEdit::setStyle(int mask, CharStyle style, uint16_t without) {
    return change([&](EditRecord &text) {
        takeFaces(text, without);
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
