#pragma once

#include "runtime/design/editor.h"

class QWidget;

namespace design {

// The buttons of the tools, for the status area. A double click keeps a tool until another one is chosen.
// Below them stand the place and the size of what is selected: a typed value moves or resizes it.
QWidget *makeToolBar(Document &document, const std::function<void()> &chosen);
// Shows the tool that the editor has, and the place of what is selected.
void followTool(QWidget *bar, const Editor &editor);

} // namespace design
