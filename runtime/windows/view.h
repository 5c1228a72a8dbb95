// The window of one file.
#pragma once

#include "platform/toolbox/windows.h"
#include "runtime/windows/bars.h"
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
    void toFront();
    void idle();
    void rememberPlace(); // in the file, for the next time

    // FieldHost
    Window &window() override { return *m_window; }
    RecordCursor &cursor() override { return m_mode == Find ? m_requests : m_records; }
    const Layout &layout() override { return m_layout; }
    const DrawSettings &drawing() override;
    Rect16 placeOf(const FieldPlace &place) override;
    Rect16 area() override;
    bool scrollTo(const Rect16 &rect) override;
    void showRow(int portal, int row) override;
    void redraw(const Rect16 &rect) override { m_window->port().invalRect(rect); }
    bool findMode() override { return m_mode == Find; }
    Access access() override { return m_access; }
    void selectionChanged() override { followText(); }

    // DocumentWindow
    Document &document() override { return m_document; }
    QWidget *widget() override;
    WindowMode mode() override { return m_mode; }
    bool setMode(WindowMode mode) override;
    bool goToLayout(const Bytes &key) override;
    bool isList() override { return m_layout.isList() && m_metrics.body >= 0; }
    void showAsList(bool list) override;
    bool goToRecord(int number) override;
    bool goToRecord(const Bytes &record) override;
    void recordsChanged() override;
    int zoom() override { return m_zoom; }
    void setZoom(int percent) override;
    void stepZoom(bool in) override;
    bool statusAreaShown() override { return m_status->isVisibleTo(m_pane); }
    void showStatusArea(bool show) override;
    bool textRulerShown() override { return m_layout.header.flags & ShowsRuler; }
    void showTextRuler(bool show) override;
    void scrollPage(bool down) override;
    void scrollToEnd(bool bottom) override;
    void refresh() override;
    void updateNow() override;
    void showPaused(std::function<void()> goOn, std::function<void()> cancel) override;

private:
    // Where rows of a list stand on the canvas.
    struct Rows {
        int top = 0, bottom = 0; // of the area between header and footer
        int first = 0;           // top of record 1, scrolled
        int height = 1;
    };
    Rows rows() const;
    int units(int points) const { return toUnits(points, m_zoom / 100.0); }
    DrawSettings settings() const;
    int rowTop(int number) const;
    bool leave(Leave how = Leave::Record); // what is edited in this window

    void buildControls();
    void adoptLayout(Layout layout);
    void showLayouts();
    void showStatus();
    void followText(); // soon, in the ruler
    void setExtent();
    void scrollToCurrent();
    void arrived(); // on another record

    void draw();
    void drawForm();
    void drawList();
    void drawEmpty();
    void drawMessage(int text); // in place of records

    void press(const MousePress &press);
    void showContextMenu(const MousePress &press);
    void pressInPortal(const Hit &hit);
    bool key(const KeyPress &key);
    bool scrollKey(const KeyPress &key);
    void wheel(int distance, int modifiers);
    struct Located {
        Hit hit;
        int number = 0; // of the record
        int part = -1;
    };
    Located locate(Point16 point);

    Document &m_document;
    Frame &m_frame;
    QPointer<QMdiSubWindow> m_sub;
    QWidget *m_pane;
    std::unique_ptr<Window> m_window;
    QScrollBar *m_vertical, *m_horizontal;
    StatusArea *m_status;
    FrameRow *m_row;
    TextRuler *m_ruler;
    bool m_follows = false; // is about to

    WindowMode m_mode = Browse;
    int m_zoom = 100, m_otherZoom = 100;
    Layout m_layout;
    Access m_access = FullAccess;
    ListMetrics m_metrics;
    RecordCursor m_records, m_requests;
    std::map<int, int> m_firstRows; // of scrolled portals
    DrawSettings m_drawing;
    std::function<void()> m_goOn, m_cancel;
    bool m_missed = false, m_triedMissed = false; // while drawing something was left out
    bool m_layoutChanged = false;
};

} // namespace windows
