// The program's frame and the window of each open file.
#pragma once

#include "runtime/fields/fields.h"
#include "runtime/windows/menucommands.h"

#include <QMainWindow>

namespace windows {
using namespace fields;

enum WindowMode : uint8_t { Browse = 0, Find = 1, LayoutMode = 2, Preview = 3 };
// What the book of the status area turns: records, requests or pages.
struct Book {
    int number = 0, count = 0;
    bool isWhole = true; // false: there may be more, not counted yet
};
constexpr int ZoomSteps[] = {25, 50, 75, 100, 150, 200, 300, 400}; // percent
// At 100 percent, records are as large as on paper, by the screen's dots for each inch; else a point is a
// dot. Zooming then ends at 200 percent where there are more than 72.
void showRealSizes(bool on);

enum class RulerUnit : uint8_t { Inches = 0, Centimetres = 1, Pixels = 2 }; // as files have it

// One file on the screen: its records through its layouts, with status area, scroll bars and zoom.
class ContentHandler; // see contents.h

class DocumentWindow : public FieldHost {
public:
    virtual Document &document() = 0;
    virtual QWidget *widget() = 0;

    virtual WindowMode mode() = 0;
    virtual bool setMode(WindowMode mode) = 0; // false: the edit refused to be left

    virtual bool goToLayout(const Bytes &key) = 0; // false: the edit refused, or there is no such layout
    virtual bool isList() = 0;                     // one row for each record
    virtual void showAsList(bool list) = 0;

    // In browse mode the records, in find mode the requests. Goes to the nearest one there is. False: the
    // edit refused, or the list is empty.
    virtual bool goToRecord(int number) = 0;
    virtual bool goToRecord(const Bytes &record) = 0; // false too when it is not shown
    virtual Book pages() = 0;                         // in preview; elsewhere there are none
    virtual QImage pagePicture() = 0;                 // to copy it; null elsewhere
    virtual Bytes recordOnPage() = 0;                 // empty where several stand there, and elsewhere
    virtual bool goToPage(int number) = 0; // false when it has to stay at the last one, or is not in preview
    // After another list or order: stays on its record where that is still there.
    virtual void recordsChanged() = 0;

    virtual int zoom() = 0;     // percent
    virtual double scale() = 0; // units of the canvas for each point of the layout, or of the page
    virtual void setZoom(int percent) = 0;
    virtual void stepZoom(bool in) = 0;
    virtual bool statusAreaShown() = 0;
    virtual void showStatusArea(bool show) = 0;
    // A script may take these controls from the person, until another step gives them back.
    virtual void lockZoom(bool lock) = 0;
    virtual void lockStatusArea(bool lock) = 0;
    virtual bool isStatusAreaLocked() = 0;
    virtual bool textRulerShown() = 0; // an option of the layout
    virtual void showTextRuler(bool show) = 0;
    virtual RulerUnit rulerUnit() = 0;
    virtual void setRulerUnit(RulerUnit unit) = 0;
    virtual Place scrolled() = 0; // in units of the canvas
    virtual void scrollBy(int h, int v) = 0;
    virtual void scrollPage(bool down) = 0;
    virtual void scrollToEnd(bool bottom) = 0; // or to the top

    virtual void contentChanged() = 0; // another extent, count or row
    virtual void refresh() = 0;        // soon
    virtual void updateNow() = 0;      // during a script; with all that idle time would fetch for it
    // What its status area offers while a script waits for the user. Null functions: nothing waits.
    virtual void openSymbols() = 0; // of criteria, in find mode
    virtual void showPaused(std::function<void()> goOn, std::function<void()> cancel) = 0;
};

// Its window is made when there is none; `front` brings it there, else it stays behind the others.
DocumentWindow &showDocument(Document &document, bool front = true);
DocumentWindow *windowOf(const Document &document); // null when it has none
// The file's title, with its folder where other open ones have the same one.
QString titleAmongOpen(const Document &document);
DocumentWindow *frontWindow(); // null when no file is shown

// The frame exists while a Frame lives.
class Frame : public QMainWindow {
public:
    // Kiosk: it covers the screen, and people have only what the solution itself offers.
    explicit Frame(bool kiosk = false);
    ~Frame() override;
    static Frame *current();
    bool isKiosk() const;

    std::function<bool()> quit; // the user wants to end the program; false keeps it open
    // Commands that its windows' controls stand for: menu and item.
    std::function<void(Command)> command;
    // The same for keys and buttons that are there whatever menus a password or a waiting script leaves.
    std::function<void(Command)> commandOfKey;
    std::function<void()> windowChanged; // another one is in front, or none
    // A button of a layout, pressed in a row of its portal: the end of its group.
    std::function<void(DocumentWindow &, int object, int row)> button;
    std::function<void(const QStringList &)> dropped; // files, from elsewhere
    // The right button in the field that is being edited.
    std::function<void(DocumentWindow &, Point16)> contextMenu;
    std::function<std::shared_ptr<ContentHandler>(DocumentWindow &)>
        layoutMode;                // null: there is no such mode
    std::function<void()> idle;    // about twice a second while nothing else goes on
    std::function<void()> closing; // before a person's files close: time to tell what would be lost
    void idleNow();
    void holdWindows(bool hold); // in front only the one there can be used
    void minimizedOrBack();      // one of them: the next one is in front, if there is any
    void tileWindows();          // beside each other, each as large as there is room for

protected:
    void closeEvent(QCloseEvent *event) override;
    void dragEnterEvent(QDragEnterEvent *event) override;
    void dropEvent(QDropEvent *event) override;
    bool eventFilter(QObject *object, QEvent *event) override;

private:
    friend DocumentWindow &showDocument(Document &, bool);
    friend DocumentWindow *windowOf(const Document &);
    friend DocumentWindow *frontWindow();
    struct State;
    std::unique_ptr<State> d;
};

} // namespace windows
