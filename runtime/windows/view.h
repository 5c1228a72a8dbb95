// The window of one file.
#pragma once

#include "platform/toolbox/windows.h"
#include "runtime/windows/bars.h"
#include "runtime/windows/contents.h"
#include "runtime/windows/dragscroll.h"
#include "runtime/windows/ruler.h"

#include <QPointer>
#include <QScrollBar>

class QMdiArea;
class QMdiSubWindow;

namespace windows {

class View : public DocumentWindow {
public:
    View(Document &document, Frame &frame, QMdiArea &area);
    ~View() override;

    QMdiSubWindow *subWindow() const { return m_sub; }
    void changed(const std::vector<Change> &changes); // of any file
    void fileOpened() { m_relatedChanged = true; }
    void fileClosed();
    void toFront();
    Clicked clickedAt(const QWidget *pressed, const QPoint &onScreen);
    void use(const Clicked &clicked); // the record, and a portal's row as a whole
    void idle();
    void rememberPlace();         // in the file, for the next time
    void showAtPlace(bool alone); // as it was remembered; alone: no other file has a window yet
    bool staysBehind = false;     // does not come to the front by itself

    // FieldHost
    Window &window() override { return *m_window; }
    RecordCursor &cursor() override { return m_mode == Find ? m_requests : m_records; }
    const Layout &layout() override { return m_layout; }
    const DrawSettings &drawing() override;
    Rect16 placeOf(const FieldPlace &place) override;
    Rect16 area() override { return m_content->extent().area; }
    bool scrollTo(const Rect16 &rect) override;
    void showRow(int portal, int row) override { m_content->showRow(portal, row); }
    void showRecord() override {
        if (isList()) m_content->showRecord();
    }
    void redraw(const Rect16 &rect) override { m_window->port().invalRect(rect); }
    bool findMode() override { return m_mode == Find; }
    bool isShownEmpty() override { return m_content->isShownEmpty(); }
    Access access() override { return m_access; }
    void selectionChanged() override { followText(); }

    // DocumentWindow
    Document &document() override { return m_document; }
    QWidget *widget() override;
    WindowMode mode() override { return m_mode; }
    bool setMode(WindowMode mode) override;
    bool goToLayout(const Bytes &key) override;
    bool isList() override { return m_layout.isList() && partOfKind(m_layout, Body) >= 0; }
    void showAsList(bool list) override;
    bool goToRecord(int number) override;
    bool goToRecord(const Bytes &record) override;
    void recordsChanged() override;
    Book pages() override { return m_mode == Preview ? m_content->book() : Book(); }
    QImage pagePicture() override { return m_mode == Preview ? content()->picture() : QImage(); }
    Bytes recordOnPage() override { return m_mode == Preview ? content()->recordOnPage() : Bytes(); }
    bool goToPage(int number) override { return m_mode == Preview && content()->turnTo(number); }
    int zoom() override { return m_zoom; }
    double scale() override;
    void setZoom(int percent) override;
    void stepZoom(bool in) override;
    bool statusAreaShown() override { return m_status->isVisibleTo(m_pane); }
    void showStatusArea(bool show) override;
    void lockZoom(bool lock) override;
    void lockStatusArea(bool lock) override;
    // For who uses the solution: the drawing tools lie there.
    bool isStatusAreaLocked() override { return m_isStatusLocked && m_mode != LayoutMode; }
    bool textRulerShown() override { return m_layout.header.flags & ShowsRuler; }
    void showTextRuler(bool show) override;
    RulerUnit rulerUnit() override { return m_ruler->unit(); }
    void setRulerUnit(RulerUnit unit) override { m_ruler->setUnit(unit); }
    Place scrolled() override;
    void scrollBy(int h, int v) override;
    void scrollPage(bool down) override;
    void scrollToEnd(bool bottom) override;
    void contentChanged() override;
    void refresh() override;
    void updateNow() override;
    void openSymbols() override;
    void showPaused(std::function<void()> goOn, std::function<void()> cancel) override;

private:
    bool leave(Leave how = Leave::Record); // what is edited in this window

    void buildControls();
    void followDrags();
    void showPointer(Point16 at);
    void adoptLayout(Layout layout);
    void makeContent();
    std::shared_ptr<ContentHandler> content() { return m_content; }
    void showLayouts();
    void showStatus();
    void followText(); // soon, in the ruler
    void setExtent();
    void arrived(); // on another record

    void draw();
    bool key(const KeyPress &key);
    bool scrollKey(const KeyPress &key);
    void wheel(int distance, int modifiers);
    void zoomByUser(bool in);
    int largestZoom() const;

    Document &m_document;
    Frame &m_frame;
    QPointer<QMdiSubWindow> m_sub;
    QRect m_instead; // of its own place, which is for a larger screen and stays stored
    DragScroll m_dragScroll{[this](int h, int v) {
        const Place before = scrolled();
        scrollBy(h, v);
        if (before.h != scrolled().h || before.v != scrolled().v) m_content->endDrag(); // it frames a place
    }};
    QWidget *m_pane;
    std::unique_ptr<Window> m_window;
    QScrollBar *m_vertical, *m_horizontal;
    StatusArea *m_status;
    FrameRow *m_row;
    TextRuler *m_ruler;
    bool m_follows = false; // is about to

    WindowMode m_mode = Browse;
    bool m_isZoomLocked = false, m_isStatusLocked = false;
    int m_zoom = 100, m_otherZoom = 100, m_previewZoom = 100;
    Place m_beforePreview; // how far the records were scrolled
    Layout m_layout;
    std::map<Bytes, uint16_t> m_viewOptions; // of layouts, as they were chosen here
    Access m_access = FullAccess;
    std::shared_ptr<ContentHandler> m_content;
    RecordCursor m_records, m_requests;
    DrawSettings m_drawing;
    std::function<void()> m_goOn, m_cancel;
    bool m_missed = false;      // while drawing something was left out
    size_t m_triedWith = 0;     // how many files were open when it was fetched last; 0: not since a change
    bool m_hasFetched = false;  // since it opened
    bool m_lacksClosed = false; // perhaps: a file was closed
    bool m_hasArrived = false;  // on a record, which may need a file that was missing
    void fetchMissed();         // once among the same files; may open one, or ask for its password
    void keepViewOptions();

    bool m_layoutChanged = false, m_relatedChanged = false; // related files, perhaps
    bool m_menuOutdated = false;                            // of layouts
    bool m_statusOutdated = false;
};

} // namespace windows
