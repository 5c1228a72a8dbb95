// What a window shows while its layout is drawn. Its parts: layoutmode.cpp what clicks and keys do,
// layouthits.cpp what lies under the pointer, layoutdrags.cpp and newobjects.cpp what follows the mouse,
// layoutview.cpp outlines, parts and rulers over the objects, layouttexts.cpp typing, layouttabs.cpp the tab
// order.
#pragma once

#include "runtime/design/layoutmode.h"
#include "runtime/design/objectdialogs.h"
#include "runtime/design/taborder.h"
#include "runtime/pages/pages.h"

#include <QColor>
#include <QImage>
#include <QPointer>
#include <QWidget>

class QPainter;

namespace design {

inline const QColor Mark(0x2A, 0x7A, 0xD8);                   // of what is selected
constexpr int HandleSize = 6, RulerSize = 18, LabelSize = 16; // units

enum ViewFlag : uint32_t {
    SnapsToGrid = 0x2,
    ShowsGuides = 0x8,
    ShowsRulers = 0x10,
    ShowsPaper = 0x20
}; // of the stored window state
constexpr uint16_t UprightLabels =
    0x0800; // of the layout's header: the parts' names stand left of them, turned

// Whether a point of the canvas lies on an object. Not exactly: within reach, and hollow ones only near their
// lines.
bool isOn(const Layout &layout, int object, Point16 at, const DrawSettings &settings, bool exactly);
// Where the handles stand: the first repetition or row of objects that have several.
Rect16 frameOf(const Layout &layout, int object);

struct HandlePlace {
    Point16 at; // on the canvas
    bool right = false, bottom = false;
};
std::vector<HandlePlace> handlesOf(const Layout &layout, int object, const DrawSettings &settings);

class DrawContent : public ContentHandler {
public:
    explicit DrawContent(DocumentWindow &window);
    ~DrawContent() override;

    Extent extent() override;
    QWidget *tools() override;
    DrawSettings drawing() const override; // the rulers take their room

    void changed() override { m_editor.open(m_window.layout()); }
    void idle() override;
    void zoomed() override;
    bool leave() override;

    void draw(Canvas &canvas) override;
    void press(const MousePress &press) override;
    bool key(const KeyPress &key) override;
    bool drag(const Parts &parts, Point16) override { return takesParts(parts); }
    bool drop(const Parts &parts, Point16 at, int) override {
        dropParts(m_window, parts, points(at));
        return true;
    }

    void dragTool(Tool tool); // the mouse has left its button, which is down still
    void endText();
    void orderTabs();
    void focusTools();
    EditRecord *text() { return m_text.get(); }
    EditRecord *textToReplace();
    bool hasTyped() const { return m_text && m_text->QTECopyData() != m_textBefore; }
    void editText(int id, const MousePress *press);

private:
    const Layout &layout() const { return m_editor.layout(); }
    Place points(Point16 at) const { return toPoints(at, drawing()); }
    // In points, inside the layout, on the grid and the guides. `height`: of what begins there.
    Point16 snapped(Point16 at, int height = 0) const;
    int grid() const; // that the mouse keeps to: 1 for none
    // How far it has gone from a place, in points. In a direction in which it went less than half a step of
    // the grid a hand has slipped: nothing moves there.
    Place moved(Place from, Point16 at) const;
    // Where a corner goes with the mouse that has taken it at `from`, if not by its very point. `height` as
    // above.
    std::function<Point16(Point16 at)> held(Point16 corner, Point16 from, int height = 0) const;
    Rect16 area() const; // of the canvas, without the rulers
    int width() const;   // of the paper, or up to what stands beyond it
    void useArrow();
    void openRelated(); // once for each layout

    // ---- What is under the pointer
    struct Grip {
        int object = -1; // index; -1: none
        HandlePlace handle;
    };
    std::optional<Block> blockAt(Point16 at) const;
    Grip gripAt(Point16 at) const;
    int boundaryAt(Point16 at) const; // of parts: -1 for none, so too below
    int labelAt(Point16 at) const;
    Rect16 labelOf(int part) const;
    enum class GuideLine { None, Upright, Level };
    GuideLine guideAt(Point16 at) const;
    void followPointer(Point16 at); // while no button is down

    // ---- Drawing
    void takeView(); // what the file says of rulers, guides and paper
    void drawPaper(Canvas &canvas);
    void drawSheet(Canvas &canvas);
    void drawParts(QPainter &painter);
    void drawPage(QPainter &painter); // where paper ends
    void drawSelection(QPainter &painter);
    void drawRulers(Canvas &canvas);
    void drawTabs(QPainter &painter);

    // ---- Following the mouse
    struct Outline {
        Rect16 rect; // in points
        int kind = LayoutObject::Rectangle;
        TextFormat text = {}; // of a text: where its lines will stand
    };
    // Calls `follow` with each new place while the button is down, and scrolls at the window's edge.
    void track(Point16 from, const std::function<void(Point16)> &follow);
    void drawNew(const MousePress &press);
    void newPart(Point16 from);
    void moveSelection(const MousePress &press);
    void resizeLine(const MousePress &press, const Grip &grip);
    void resizeSelection(const MousePress &press, const Grip &grip);
    bool isElsewhere(Point16 at) const; // over another window, or another program
    void selectWithin(const MousePress &press);
    bool dragPart(const MousePress &press, int part, bool byLabel); // false: a mere click
    void dragGuide(GuideLine line, Point16 from);
    void turnLabels();              // of the parts
    Outline levelLine(int v) const; // over the layout's width

    void click(const MousePress &press, const Block &block);
    void open(const Block &block, const MousePress &press);
    int textIn(const Block &group,
               const MousePress &press) const; // under the pointer, or the first one; -1 for none
    void selectNext(bool forward);
    bool nudge(const KeyPress &key);
    void placeByKey(); // what the tool draws

    // ---- Typing
    void editText(LaidObject object,
                  const MousePress *press); // without an id: a new one, stored when something is typed
    void typeNew(Rect16 rect);              // in points; as wide as its text unless drawn wider
    void placeText(StyledText text);        // where its object is now, at this zoom
    bool textKey(const KeyPress &key);
    int storeText(EditRecord &text); // in its object, which is answered; 0: there is none
    void followCaret();              // for the spelling, which hears of no click and no command

    bool tabKey(const KeyPress &key);
    void clickTab(Point16 at);
    void takeTyped();
    void followFields();       // others have come or gone while the person numbers them
    bool endTabs(bool stores); // false: the person goes on numbering

    Editor &m_editor;
    QPointer<QWidget> m_tools;
    WindowStateRecord m_view; // of the file, as drawn last
    pages::Sheet m_sheet;     // that this layout is printed on
    std::vector<Outline> m_outlines;
    bool m_tracks = false;
    QImage m_behind; // the objects without what moves over them, while the mouse is followed
    Place m_behindAt;
    Bytes m_opened; // the layout whose other files have been opened
    Point16 m_pointer{-1, -1};

    std::unique_ptr<EditRecord> m_text;
    StyledText m_textBefore;
    LaidObject m_textObject;
    DrawSettings m_textPlace; // drawn there
    int m_typedTo = -1;       // its caret after the last key
    std::optional<TabNumbers> m_tabs;
    std::optional<int> m_typed; // for the place clicked last
    bool m_endsTabs = false;
};

} // namespace design
