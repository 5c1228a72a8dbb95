// Data on the clipboard and in drags: parts named by four characters, each a run of bytes; or by a media
// type, as all programs know them.
//
// Other programs see "TEXT" as text, with "styl" as HTML too, and "BIT ", the bytes of any picture file, as a
// picture. Their own data arrives in these parts, in "WTXT" (text in the Windows character set), in "OFN "
// (the path of a file; with "OFNS" there are several), and by its media types. File managers take what is
// dragged as a file, when there are "FNAM", its name in UTF-8, and "FILE", its bytes.
#pragma once

#include "platform/toolbox/bytes.h"
#include "platform/toolbox/geometry.h"

#include <QImage>
#include <functional>
#include <optional>
#include <string>
#include <vector>

class QMimeData;
class QWidget;

namespace toolbox {

class Window;

class Parts {
public:
    void put(const std::string &type, Bytes data); // replaces a part of this type
    // Made only when somebody asks for it, and then once. For the clipboard it must hold until it is
    // replaced.
    void promise(const std::string &type, std::function<Bytes()> make);

    bool has(const std::string &type) const;
    std::optional<Bytes> get(const std::string &type) const;
    std::vector<std::string> types() const; // in the order given

private:
    struct Part {
        std::string type;
        std::function<Bytes()> make;
    };
    std::vector<Part> parts;
};

// ---- Clipboard
void PutScrap(const Parts &parts); // nothing else is on it afterwards
void ZeroScrap();
Parts GetScrap();
void StopWinScrap(); // before the program ends: keeps all promises

// ---- Drags

// As the person wants them. Times are in ticks.
struct DragSettings {
    int distance = 2;     // that the mouse moves before a press is a drag...
    uint32_t delay = 12;  // ...or so long the button stays down
    int scrollInset = 11; // from a window's edge: there it scrolls, after the delay and then in these steps
    uint32_t scrollDelay = 12, scrollInterval = 3;
    bool texts = false; // selected texts are dragged too
};
DragSettings &dragSettings();

enum DragAction { DragNone = 0, DragCopy = 1, DragMove = 2, DragLink = 4 };

// Lets the user drag the parts, whose button is down in the window, until they are dropped.
// `actions`: what is allowed. The answer is what the receiver did; after DragMove the source deletes its
// data.
DragAction TrackDrag(Window &window, const Parts &parts, const QImage &picture, int actions);

// What a window does with drags from anywhere. The parts can be read during the call only. Points are in the
// window's port with the origin at 0, 0.
struct DropTarget {
    // Whether a drag can be for this window at all, else those around it hear of it. Without: always.
    std::function<bool(const Parts &)> wants;
    // Asked at every move: what a drop here would do. Draws its own highlight.
    std::function<DragAction(const Parts &, Point16, int modifiers, int allowed)> within;
    std::function<void()> leave; // also before a drop
    std::function<DragAction(const Parts &, Point16, int modifiers, int allowed)> drop;
};
void SetDropTarget(Window &window, DropTarget target);

} // namespace toolbox
