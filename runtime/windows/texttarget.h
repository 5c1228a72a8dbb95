// Whose text the Format menu, its dialogs and the text ruler change: the field in edit, or what a mode of a
// folder above has selected.
#pragma once

#include "runtime/windows/windows.h"

namespace windows {

class TextTarget {
public:
    virtual ~TextTarget() = default;
    virtual bool canFormat() = 0;
    // As those of ActiveEdit: masks of the edit record, sizes in points, local fonts. The code is an alert's,
    // 0 when done.
    virtual int16_t setStyle(int mask, CharStyle style, uint16_t without = 0) = 0;
    virtual int16_t setParagraph(int mask, ParaStyle style) = 0;
    virtual int style(int mask, CharStyle &style) = 0;
    virtual int paragraph(int mask, ParaStyle &style) = 0;
    virtual Faces faces() = 0;
    virtual void undo() = 0; // the last change of these, for good; nothing when it changed nothing
    virtual Rect16
    lines() = 0; // between whose sides lines run, on the window's canvas; empty when there are none
};

TextTarget &textTarget(DocumentWindow *window); // null: no window is there; then nothing can be formatted
extern std::function<TextTarget *(DocumentWindow &)> otherTextTarget; // null: the field

} // namespace windows
