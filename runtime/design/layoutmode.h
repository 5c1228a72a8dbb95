// Layout mode: a window's contents while its layout is drawn.
#pragma once

#include "runtime/design/editor.h"
#include "runtime/windows/contents.h"

namespace design {
using namespace windows;

std::shared_ptr<ContentHandler> makeLayoutMode(DocumentWindow &window);

void orderTabs();          // by clicking the fields one after the other
EditRecord *editedText(); // that is being typed in layout mode; null for none
// The window's layout mode in which a text is being typed stores it. False: there was none.
bool endTextEdit(DocumentWindow &window);

} // namespace design
