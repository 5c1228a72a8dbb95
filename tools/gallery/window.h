#pragma once

#include "platform/toolbox/menus.h"
#include "platform/toolbox/styledtext.h"
#include "platform/toolbox/windows.h"

#include <QMainWindow>

class QMdiArea;

namespace gallery {
using namespace toolbox;

// A frame like the runtime's: its menus, the gallery in one document window, a text to edit in another.
class GalleryFrame : public QMainWindow {
public:
    GalleryFrame();
    ~GalleryFrame() override;

    EditRecord &text() { return edit; }
    Window &textWindow() { return *document; }

private:
    QMdiArea *area;
    std::unique_ptr<Window> page, document;
    std::unique_ptr<ScrollBar> bar;
    EditRecord edit{{0, 0, 10, 10}};
    StyledText before; // the last change
    std::pair<int, int> selectedBefore;

    void buildMenus();
    void showPage();
    void showText();
    void scrollPage(ScrollBar::Part part);
    void command(Command command);
    void setFace(int item);
    void keepForUndo();
    void undo();
};

} // namespace gallery
