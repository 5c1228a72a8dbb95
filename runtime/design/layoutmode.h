// Layout mode: a window's contents while its layout is drawn.
#pragma once

#include "runtime/design/editor.h"
#include "runtime/windows/contents.h"

namespace design {
using namespace windows;

std::shared_ptr<ContentHandler> makeLayoutMode(DocumentWindow &window);

void orderTabs(DocumentWindow &window);         // by clicking the fields one after the other
void focusTools(DocumentWindow &window);        // by keyboard
EditRecord *editedText(DocumentWindow &window); // that is being typed in layout mode; null for none
bool hasTyped(DocumentWindow &window);          // something in it
// The same, for who replaces what is selected in it: what was typed until then is stored, and undo goes back
// to it.
EditRecord *textToReplace(DocumentWindow &window);
bool leaveDrawing(DocumentWindow &window); // all of it is stored; false: the person stays
void endTextEdit(DocumentWindow &window);  // and store it
bool editText(DocumentWindow &window,
              int id); // of that object, all of it selected; false: it is locked, or gone

} // namespace design
