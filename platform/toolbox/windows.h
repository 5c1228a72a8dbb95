// Windows that the runtime draws into. Each has a canvas that is always there to draw on; what is outdated on
// it is redrawn by the window's update call, soon after the present event.
#pragma once

#include "platform/toolbox/canvas.h"
#include "platform/toolbox/events.h"

#include <QObject>

class QWidget;

namespace toolbox {

enum class WindowKind : int16_t { DialogPort = 2, Document = 8, Palette = 9, FloatingPalette = 10 };

struct MousePress {
    Point16 at;
    int modifiers = 0; // see events.h; RightButton asks for a context menu
    int clicks = 1;
};

struct KeyPress {
    int key = 0;        // Qt::Key
    char character = 0; // in the internal character set, 0 for none
    int modifiers = 0;
    bool keypad = false;
    bool repeats = false; // it is held down
};

class Window {
public:
    // In a QMdiArea the window gets a frame of its own; otherwise it lies in its parent. Hidden until shown.
    Window(WindowKind kind, QWidget *parent, const QString &title = {});
    ~Window();
    Window(const Window &) = delete;
    Window &operator=(const Window &) = delete;

    WindowKind kind() const;
    Canvas &port(); // as large as the window's inside; its corner is 0, 0 unless somebody has set the origin
    QWidget *widget() const; // the inside
    QWidget *frame() const;  // with title bar, to move, size, minimise and close; or the inside itself
    void show();
    void hide();
    bool isVisible() const; // shown and not minimised
    void select();          // brings it to the front and gives it the keys

    Point16 mouse(); // in the port's present coordinates
    QPoint toScreen(Point16 local);
    Point16 fromScreen(const QPoint &p);

    // Draws what is outdated now instead of soon. The area has been validated, the port is clipped to it.
    void updateNow();
    // While held, outdated areas only collect.
    void holdUpdates(bool hold);
    bool holdsUpdates() const;

    // What the window is for. Points are in the port's coordinates with the origin at 0, 0.
    std::function<void(const QRegion &outdated)> update;
    std::function<void(const MousePress &)> mouseDown; // StillDown() and mouse() follow it from here
    std::function<void(Point16)> mouseMoved;
    std::function<void(int distance, int modifiers)> wheel; // each whole notch: 120 away, -120 towards
    std::function<bool(const KeyPress &)> keyDown;          // false: not for this window
    std::function<void(bool active)> activated;
    std::function<void()> resized;
    std::function<bool()> closing; // false keeps it open; else it is hidden, its owner deletes it

    // All windows from front to back, hidden ones too.
    static const std::vector<Window *> &list();

private:
    struct State;
    std::unique_ptr<State> d;
};

Window *FrontWindow(bool includeHidden = false);
Window *FrontNonFloatingWindow(); // visible, no palette
Window *FrontDocumentWindow();    // visible
Window *FirstNonDialogWindow();   // hidden ones too
// Document: the first document window. Any other kind: the first one that is neither of this kind nor a
// palette.
Window *FindWindowOfKind(Window *start, bool includeHidden, WindowKind kind);

// Follows the mouse, whose button is down, and shows the region pressed while it is inside. Whether the
// button was released inside.
bool TrackMouseInRgn(Window &window, const QRegion &region);
bool TrackMouseInRect(Window &window, const Rect16 &rect);

// A scroll bar inside a window. The thumb acts when it is released.
class ScrollBar {
public:
    enum Part { LineUp = 20, LineDown = 21, PageUp = 22, PageDown = 23, Thumb = 129 };

    ScrollBar(Window &window, bool vertical);
    ~ScrollBar();
    ScrollBar(const ScrollBar &) = delete;
    ScrollBar &operator=(const ScrollBar &) = delete;

    void setRect(const Rect16 &rect);
    void setVisible(bool visible);
    void setEnabled(bool enabled);
    void setMaximum(int32_t maximum, int32_t page); // minimum 0; page: what is seen at once
    void setValue(int32_t value);                   // above the maximum: the maximum. Calls nothing
    int32_t value() const;
    int32_t maximum() const;
    QWidget *widget() const;

    // What the user asks for. The bar has not moved, except for Thumb, where value() tells.
    std::function<void(Part)> scroll;

private:
    struct State;
    std::unique_ptr<State> d;
};

} // namespace toolbox
