// What a window shows while its layout is drawn. Its parts: layoutmode.cpp what clicks and keys do, layouthits.cpp what lies
// under the pointer, layoutdrags.cpp what follows the mouse, layoutview.cpp outlines and parts over the objects,
// layouttexts.cpp typing, layouttabs.cpp the tab order.
#pragma once

#include "runtime/design/layoutmode.h"
#include "runtime/design/objectdialogs.h"

#include <QColor>
#include <QPointer>
#include <QWidget>

class QPainter;

namespace design {

inline const QColor Mark(0x2A, 0x7A, 0xD8); // of what is selected
constexpr int Handle = 6;
constexpr int Near = 3; // units between the pointer and a line that is meant

enum ViewFlag : uint32_t { SnapsToGrid = 0x2, ShowsGuides = 0x8 }; // of the stored window state

inline bool contains(const Rect16 &r, Point16 p) {
    return p.h >= r.left && p.h < r.right && p.v >= r.top && p.v < r.bottom;
}

class DrawContent : public ContentHandler {
public:
    explicit DrawContent(DocumentWindow &window);
    ~DrawContent() override;

    Extent extent() override;
    QWidget *tools() override;

    void changed() override { m_editor.open(m_window.layout()); }
    void idle() override;

    void draw(Canvas &canvas) override;
    void press(const MousePress &press) override;
    bool key(const KeyPress &key) override;
    bool drag(const Parts &parts, Point16) override { return takesParts(parts); }
    bool drop(const Parts &parts, Point16 at, int) override {
        dropParts(m_window, parts, points(at));
        return true;
    }

    void endText();
    void orderTabs(); // by clicks, until the return key
    EditRecord *text() { return m_text.get(); }

private:
    const Layout &layout() const { return m_editor.layout(); }
    DrawSettings settings() const { return drawing(); }
    Place points(Point16 at) const { return toPoints(at, settings()); }
    WindowStateRecord view() const { return windowState(m_window.document()); }
    Point16 snapped(Point16 at) const; // in points
    void useArrow();

    // What is under the pointer: the frontmost block that is hit for sure, else the frontmost one nearby.
    std::optional<Block> blockAt(Point16 at) const;
    bool isHit(const LaidObject &object, Point16 at, bool exactly) const;
    int handleAt(Point16 at) const; // of the selection, 1 to 4 from the top left row by row; 0 none
    int boundaryAt(Point16 at) const;
    int labelAt(Point16 at) const;
    Rect16 labelOf(int part) const;

    void drawParts(QPainter &painter);
    void drawSelection(QPainter &painter);
    void drawTabs(QPainter &painter);
    bool tabKey(int key);

    // ---- Following the mouse
    template <class Follow> Rect16 track(Point16 from, Follow follow);
    void drawNew(const MousePress &press);
    void moveSelection(const MousePress &press);
    void resizeSelection(const MousePress &press, int handle);
    bool isElsewhere(Point16 at) const; // over another window, or another program
    void selectWithin(const MousePress &press);
    void dragBoundary(const MousePress &press, int part);
    bool dragGuide(const MousePress &press); // false: none is there
    void click(const MousePress &press, const Block &block);
    void open(const Block &block, const MousePress &press);

    void editText(int id, const MousePress *press);
    std::vector<int> wholeOrder() const;

    Editor &m_editor;
    QPointer<QWidget> m_tools;
    std::optional<Rect16> m_outline; // being dragged, in points
    std::vector<Rect16> m_outlines;  // of all that moves
    std::unique_ptr<EditRecord> m_text;
    std::optional<std::vector<int>> m_tabs; // ids of fields in the order clicked so far
    int m_textId = 0;
};

} // namespace design
