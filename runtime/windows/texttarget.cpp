#include "runtime/windows/texttarget.h"

namespace windows {

std::function<TextTarget *(DocumentWindow &)> otherTextTarget;

namespace {

struct FieldTarget : TextTarget {
    DocumentWindow *window = nullptr;

    bool canFormat() override {
        return window && ActiveEdit::host() == window && ActiveEdit::isInField(window) &&
               ActiveEdit::text() && ActiveEdit::canFormat();
    }
    int16_t setStyle(int mask, CharStyle style, uint16_t without) override {
        return ActiveEdit::setStyle(mask, style, without);
    }
    int16_t setParagraph(int mask, ParaStyle style) override { return ActiveEdit::setParagraph(mask, style); }
    int style(int mask, CharStyle &style) override { return ActiveEdit::style(mask, style); }
    int paragraph(int mask, ParaStyle &style) override { return ActiveEdit::paragraph(mask, style); }
    Faces faces() override { return canFormat() ? facesOf(*ActiveEdit::text()) : Faces{0, 0}; }
    void undo() override { ActiveEdit::undoForGood(); }
    Rect16 lines() override { return canFormat() ? ActiveEdit::text()->QTEGetViewRect() : Rect16(); }
};

} // namespace

TextTarget &textTarget(DocumentWindow *window) {
    static FieldTarget field;
    TextTarget *other = otherTextTarget && window ? otherTextTarget(*window) : nullptr;
    field.window = window;
    return other ? *other : field;
}

} // namespace windows
