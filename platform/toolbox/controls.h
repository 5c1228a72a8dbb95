// Buttons, pop-up buttons, check boxes and frames that the runtime draws itself, on any canvas.
#pragma once

#include "platform/toolbox/menus.h"
#include "platform/toolbox/windows.h"

namespace toolbox {

struct Control {
    enum Kind { PushButton = 1, PopupButton = 2, PopupList = 3, CheckBox = 4, Box = 5 };
    Kind kind = PushButton;
    QImage picture = {}, secondPicture = {}; // the second one stands at the right edge
    Text title = {};
    bool inactive = false, pressed = false, checked = false;
};

void DrawControl(Canvas &canvas, const Control &control, const Rect16 &rect);

// Follows the mouse, whose button is down. True when it was released inside.
bool TrackControlButton(Window &window, const Control &control, const Rect16 &rect);
// Shows the menu below the pressed control with `item` marked; true, and `item` set, when one was chosen.
bool TrackPopupButton(Window &window, const Control &control, const Rect16 &rect, Menu &menu, int &item);

// Pieces of the same look
enum Sides { LeftSide = 1, TopSide = 2, RightSide = 4, BottomSide = 8, AllSides = 15 };
void DrawEdge3D(Canvas &canvas, const Rect16 &rect, bool sunken, int sides = AllSides);
void DrawTextBox3D(Canvas &canvas, const Rect16 &rect, Colour colour); // sunken and filled
void DrawFrame3D(Canvas &canvas, const Rect16 &rect); // filled like a button, a groove around
void DrawSeparator3D(Canvas &canvas, int h, int v, int length, bool vertical);

struct ButtonColours {
    Colour face, highlight, shadow, text;
};
ButtonColours GetButtonColours(); // of the user's desktop, as they are now

} // namespace toolbox
