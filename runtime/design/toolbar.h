#pragma once

#include "runtime/design/editor.h"

class QWidget;

namespace design {

// The buttons of the tools, for the status area. A double click keeps a tool until another one is chosen.
QWidget *makeToolBar(Editor &editor, const std::function<void()> &chosen);
// Shows the tool that the editor has.
void followTool(QWidget *bar, const Editor &editor);

} // namespace design
