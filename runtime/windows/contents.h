// What a window shows between its bars, and what the mouse and the keys do there: one handler for each way of
// viewing. The window makes a new one when its mode or its layout changes; it scrolls, zooms and keeps the
// record.
#pragma once

#include "runtime/dialogs/dialogs.h"
#include "runtime/windows/windows.h"

#include <optional>

class QPainter;

namespace windows {

struct Extent {                // in units of the canvas
    int width = 0, height = 0; // of all that can be scrolled to
    Rect16 area;               // where it is seen; beside it stands what does not scroll up and down
    int step = 24;             // up and down, of one key or click
};

// What a press comes to. Buttons of a form that turn records can be pressed twice, those that make or delete
// one cannot.
struct Met {
    WindowMode mode = Browse;
    Bytes layout = {};
    bool isList = false;
    bool isPaused = false; // a script: who presses its button again would begin another one
    Hit::Kind kind = Hit::Nothing;
    int object = -1;
    Bytes record = {};             // of a list's row
    std::optional<Bytes> row = {}; // the record in a portal's row; none beside it
    int records = 0;               // for buttons: how many there are in all open files
    bool operator==(const Met &) const = default;
};

// A record that people see under the mouse. It stays that one, wherever its row is by the time it is used.
struct Clicked {
    Bytes record = {}; // of a list's row; empty beside it
    int portal = -1;
    RecordCursor row = {}; // of the portal; on none beside it
};

class ContentHandler : public std::enable_shared_from_this<ContentHandler> {
public:
    explicit ContentHandler(DocumentWindow &window) : m_window(window) {}
    virtual ~ContentHandler() = default;

    virtual Extent extent() = 0;
    virtual void draw(Canvas &canvas) = 0; // all that is seen; opens no file and asks nothing
    virtual void press(const MousePress &press) = 0;
    virtual Met metAt(Point16) {
        return {m_window.mode(), m_window.layout().key, m_window.isList(), dialogs::isScriptPaused()};
    }
    virtual Clicked clickedAt(Point16) { return {}; }
    virtual bool key(const KeyPress &key) = 0; // false: not for it; the window may scroll
    virtual bool wheel(int) { return false; }  // up is positive; so too

    virtual Book book() { return {m_window.cursor().number(), m_window.cursor().count()}; }
    virtual bool turnTo(int number) { return m_window.goToRecord(number); }
    virtual QImage picture() { return {}; }      // of the page, for the clipboard
    virtual Bytes recordOnPage() { return {}; }  // when it is the only one there
    virtual QWidget *tools() { return nullptr; } // below the book; new, for the status area to keep

    // What is typed in it, apart from fields, is stored: something else comes. False: the person stays.
    virtual bool leave() { return true; }
    virtual void zoomed() {}     // what stood at the corner does so still
    virtual void changed() {}    // values, records, their order or the page setup
    virtual void idle() {}       // about twice a second; may ask
    virtual void arrived() {}    // on another record
    virtual void showRecord() {} // scrolls to where it is seen
    // First and last record of the rows that are seen, beside the current one.
    virtual std::pair<int, int> rowsSeen() { return {1, 0}; }
    // For the field that is edited: how the current record is drawn.
    virtual DrawSettings drawing() const {
        DrawSettings settings;
        settings.zoom = m_window.scale();
        settings.at = {-m_window.scrolled().h, -m_window.scrolled().v};
        return settings;
    }
    virtual void showRow(int, int) {}             // scrolls the portal to its row
    virtual bool isShownEmpty() { return false; } // see FieldHost

    // Drags over the window, from anywhere. True: a drop is taken here.
    virtual bool drag(const Parts &, Point16) { return false; }
    virtual void endDrag() {}
    virtual bool drop(const Parts &, Point16, int) { return false; } // with the modifiers

protected:
    int units(int points) const { return toUnits(points, m_window.scale()); }

    DocumentWindow &m_window;
};

// Records through the layout, in browse and find mode: as a list where the window shows one, else one at a
// time.
std::unique_ptr<ContentHandler> makeRecords(DocumentWindow &window);

std::unique_ptr<ContentHandler> makePages(DocumentWindow &window); // in preview

// The scale of a ruler, 12 units high or wide, with the pen's colour; `origin`: where it counts from. Drawn
// between `from` and `to`.
void drawTicks(QPainter &painter, RulerUnit unit, double zoom, int origin, int from, int to, bool upright);

void drawMessage(Canvas &canvas, const QString &text, int top = 0); // in place of records
// Where there are records and none is shown: the key that shows them, if this person has it.
QString offerOfAll(DocumentWindow &window);

} // namespace windows
