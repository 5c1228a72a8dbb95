// Styles and paragraphs of the text that is being edited.
#include "runtime/fields/edit.h"

#include <algorithm>

namespace fields {
namespace {

void zoomParagraph(ParaStyle &style, double zoom) {
    QTEZoomParaStyle(style, zoomedBy(zoom));
}

int16_t change(const std::function<void(EditRecord &)> &format) {
    Edit &e = edit();
    if (!ActiveEdit::canFormat()) return NotWritable;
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
    const double zoom = edit().host ? edit().zoom() : 1;
    const int points = style.text.size;
    style.text.size = int16_t(std::lround(points * zoom));
    if (mask & StyleAddSize && style.text.size == 0) style.text.size = points < 0 ? -1 : 1;
    if (mask & StyleSize) style.lineHeight = int16_t(points); // what it is when it is stored
    return change([&](EditRecord &text) {
        // Faces add up: when all is new, what is not wanted goes first.
        const int all = StyleFont | StyleFace | StyleSize | StyleColour;
        if (mask == all) text.QTESetStyle(StyleFace, {}, false);
        text.QTESetStyle(mask, style);
    });
}

int16_t ActiveEdit::setParagraph(int mask, ParaStyle style) {
    if (edit().host) zoomParagraph(style, edit().zoom());
    return change([&](EditRecord &text) { text.QTESetParaStyle(mask, style); });
}

int ActiveEdit::style(int mask, CharStyle &style) {
    if (!text()) return 0;
    const int same = text()->QTEContinuousStyle(mask, style);
    style.text.size = int16_t(std::max<long>(1, std::lround(style.text.size / edit().zoom())));
    return same;
}

int ActiveEdit::paragraph(int mask, ParaStyle &style) {
    if (!text()) return 0;
    const int same = text()->QTEContinuousParaStyle(mask, style);
    zoomParagraph(style, 1 / edit().zoom());
    return same;
}

int ActiveEdit::width() {
    return text() ? int(text()->QTEGetViewRect().width() / edit().zoom()) : 32767;
}

} // namespace fields
