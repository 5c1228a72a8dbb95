#pragma once

#include "runtime/design/editor.h"
#include "runtime/design/taborder.h"
#include "runtime/windows/windows.h"

class QWidget;

namespace design {

struct ToolBarCalls {
    std::function<void()> chosen;      // another tool
    std::function<void(Tool)> dragged; // the mouse leaves a tool's button, which is down still
    std::function<void()> left;        // the keys go back to the layout
    std::function<windows::RulerUnit()> unit;
};

// The buttons of the tools, for the status area. A double click keeps a tool until another one is chosen.
// Below them stand the place and the size of what is selected: a typed value moves or resizes it.
QWidget *makeToolBar(Document &document, ToolBarCalls calls);
// Shows the tool that the editor has, and the place of what is selected. All of these take no bar too.
void followTool(QWidget *bar, const Editor &editor);
void followPlace(QWidget *bar, const Rect16 &rect); // of what follows the mouse
void focusTools(QWidget *bar);                      // the chosen one; Escape leads back
void focusPlace(QWidget *bar);                      // the first value that can be typed

// While tabs are ordered, their buttons stand in place of the tools. Null: the tools are back.
enum class TabButton : uint8_t { Ok, Cancel, All, Rest, Clear };
void showTabPanel(QWidget *bar, const TabNumbers *numbers, const std::function<void(TabButton)> &pressed);
void followTabs(QWidget *bar, const TabNumbers &numbers);

} // namespace design
