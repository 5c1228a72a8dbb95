// Styled text: a text in which every character has a font, size, face and colour and every paragraph its
// indents, spacing, alignment and tab stops. EditRecord draws such a text on a canvas and lets the user edit
// it. It measures, edits and draws in device units; zoom is applied to the styles before they come in.
//
//     EditRecord edit({10, 10, 210, 60});
//     edit.setPort(&canvas);
//     edit.QTEInsert("Vorina", true);
//     edit.QTESetSelect(0, EndOfText);
//     edit.QTESetStyle(StyleFace, {.text = {.face = Face::Bold}});
//
// Positions count characters, which are bytes of the internal character set; EndOfText stands for the end of
// any text. A text takes up to 64,000 characters; a longer one can be loaded and shortened.
#pragma once

#include "platform/toolbox/bytes.h"
#include "platform/toolbox/canvas.h"
#include "platform/toolbox/texts.h"

#include <functional>
#include <memory>
#include <vector>

namespace toolbox {

constexpr int EndOfText = 64000;

using Fixed = int32_t; // 16 bits before and 16 bits behind the point
constexpr Fixed toFixed(double value) {
    return Fixed(value * 65536 + (value < 0 ? -0.5 : 0.5));
}
constexpr double fromFixed(Fixed value) {
    return value / 65536.0;
}
using ZoomProc = std::function<Fixed(Fixed)>; // from document to device units, or back

// ---- Characters

struct RgbColour {
    uint16_t red = 0, green = 0, blue = 0;
    bool operator==(const RgbColour &) const = default;
};
RgbColour toRgb(Colour colour);
Colour toColour(const RgbColour &rgb);

struct CharStyle {
    TextStyle text;
    RgbColour colour;
    // Of the font, noted for whoever reads the runs; the edit record measures for itself.
    int16_t lineHeight = 0, ascent = 0;
    bool operator==(const CharStyle &) const = default;
};

// From `start` up to the next run. The first run starts at 0, and starts grow.
struct StyleRun {
    int start = 0;
    CharStyle style;
    bool operator==(const StyleRun &) const = default;
};
using StyleRuns = std::vector<StyleRun>;

// What is stored: a 16-bit count and 20 bytes a run. Reading answers false, and leaves `runs` alone, when the
// bytes hold no such table.
Bytes SwapStyleScrap(const StyleRuns &runs);
bool SwapStyleScrap(std::string_view stored, StyleRuns &runs);
// Takes out the styles other programs do not know (the low byte of the face).
void QTEClearXStyle(StyleRuns &runs);

// ---- Paragraphs

struct Tab {
    enum Kind : int16_t { Left, Centre, Right, Character };
    int16_t kind = Left;
    int16_t fill = 0;      // a character repeated up to the stop, 0 none
    int16_t character = 0; // for kind Character: what stands at the stop
    int16_t reserved = 0;
    Fixed position = 0; // from the text's left edge
    bool operator==(const Tab &) const = default;
};

enum Justification : int16_t { JustLeft = 0, JustCentre = 1, JustRight = -1, JustFull = 2, JustMixed = -2 };
enum SpacingCode { SpacingSingle = 0, SpacingDouble = 1, SpacingOther = -1, SpacingMixed = -2 };
enum SpacingIndex { LineSpacing, SpaceBefore, SpaceAfter };
enum SpacingUnit { UnitLines, UnitPixels, UnitInches, UnitCentimetres };

struct ParaStyle {
    static constexpr int MaxTabs = 20;

    uint16_t reserved = 0;
    Fixed leftIndent = 0, firstLine = 0, rightIndent = 0; // firstLine counts from leftIndent
    Fixed spacing[3] = {0x10000, 0, 0}; // lines, or device units for the other units. 0 lines work like 1
    int16_t alignment = JustLeft;
    uint16_t units = 0;    // four bits for each spacing; see QTEGetSpacingInfo
    std::vector<Tab> tabs; // in the order of their positions
    bool operator==(const ParaStyle &) const = default;
};

// Parts of a paragraph style. Either tab bit stands for all tabs.
enum ParaMask {
    ParaAlignment = 1,
    ParaSpacing = 2 + 4 + 8,
    ParaLeftIndent = 16,
    ParaRightIndent = 32,
    ParaFirstLine = 64,
    ParaIndents = 16 + 32 + 64,
    ParaTabs = 0x8080,
    ParaAll = 0x80FF
};

struct SpacingInfo {
    Fixed value = 0;
    int unit = UnitLines;
};
SpacingInfo QTEGetSpacingInfo(int index, const ParaStyle &style);
void QTESetSpacingInfo(Fixed value, int index, int unit, ParaStyle &style);
// The height of a line whose font asks for `lineHeight`; at least 1.
int QTEAdjustSpaceLeading(int lineHeight, const ParaStyle &style);

// Tabs stay in order; the results are the tab's index. -1: there is no room, and nothing has changed.
int QTEAddTab(const Tab &tab, ParaStyle &style);
void QTERemoveTab(int index, ParaStyle &style);
int QTEReplaceTab(int index, const Tab &tab, ParaStyle &style);

// The parts of the mask that are equal.
int QTEEqualParaStyle(const ParaStyle &a, const ParaStyle &b, int mask = ParaAll);
// Whether a format's alignment and spacing code already say everything. SpacingOther never does.
bool QTEIsDefaultParaStyle(const ParaStyle &style, int alignment, int spacingCode);
void QTEZoomParaStyle(ParaStyle &style, const ZoomProc &zoom);

// The 272 bytes of a stored paragraph style. Reading as above.
Bytes QTESwapParaStyle(const ParaStyle &style);
bool QTESwapParaStyle(std::string_view stored, ParaStyle &style);

// The paragraphs from the one at `start` up to the next run.
struct ParaRun {
    int start = 0;
    ParaStyle style;
    bool operator==(const ParaRun &) const = default;
};
using ParaRuns = std::vector<ParaRun>; // called a paragraph scrap where it is stored

ParaRuns QTEParaScrapFromParaStyle(const ParaStyle &style);
ParaStyle QTEParaScrapToParaStyle(const ParaRuns &scrap); // the first paragraph's
bool QTEIsDefaultParaScrap(const ParaRuns &scrap, int alignment, int spacingCode);
int QTEIsEqualParaScrap(const ParaRuns &scrap, const ParaStyle &style, int mask = ParaAll);
void QTEZoomParaScrap(ParaRuns &scrap, const ZoomProc &zoom);
Bytes QTESwapParaScrap(const ParaRuns &scrap);
bool QTESwapParaScrap(std::string_view stored, ParaRuns &scrap);

// ---- Text with its styles, as it is stored, copied and kept for undoing. Empty runs: no styles of its own.

struct StyledText {
    Text text;
    StyleRuns styles;
    ParaRuns paras;
    bool operator==(const StyledText &) const = default;
};

// ---- Editing

enum StyleMask {
    StyleFont = 1,
    StyleFace = 2,
    StyleSize = 4,
    StyleColour = 8,
    StyleAddSize = 16,
    StyleToggle = 32
};

// Device units beyond 16 bits: a long text at 400 % is higher than a Rect16 can say.
struct TextArea {
    int left = 0, top = 0, right = 0, bottom = 0;
    bool operator==(const TextArea &) const = default;
};

// How the view follows the text.
enum class Expand {
    None = 0,    // the view stays; a longer text scrolls
    OneLine = 1, // the view stays; lines end at returns only
    Down = 2, // lines are as wide as the view, which grows and shrinks at its bottom, never below its first
              // height
    Right = 3 // lines end at returns only, and the view takes their width and height
};

enum class EditError : int16_t {
    None = 0,
    TextTooLong = 3, // beyond 64,000 characters; the text has not changed
    BadRuns = 4      // runs that do not grow, or do not start at 0; inserted without them
};

// All optional.
struct EditCallbacks {
    // Follows the mouse while it selects: waits a moment, and answers whether the button is still down, and
    // where the mouse is now. Without it a click only places the caret. A window has:
    //     [&](Point16 &at) { const bool down = StillDown(); at = window.mouse(); return down; }
    std::function<bool(Point16 &at)> stillDown;
    // Each time after that, so that the window can scroll. False ends the selecting.
    std::function<bool()> click;
    // The scroll bar of a scrolling field, right of its view: operation 2 draw, 3 track a click, 4 show new
    // values. The record draws nothing there.
    std::function<void(int operation, int maximum, int value, Point16 point, bool active)> control;
    // The view is about to reach down to `bottom`. True: it has been dealt with, and `bottom` holds.
    std::function<bool(int &bottom)> bottomLimit;
    std::function<void()> updateRuler; // selection or formats have changed
    std::function<void(EditError)> error;
    std::function<void(const Rect16 &)> scroll; // make this part of the window visible
};

struct EditSetup {
    Rect16 view;
    int bottomLimit = 32760; // the view never grows beyond
    StyledText text;
    CharStyle style;               // of characters without runs
    int alignment = JustLeft;      // of paragraphs without runs
    int spacing = SpacingSingle;   // the same
    int verticalJustification = 0; // 0 top, 1 centre, 2 bottom, for a text lower than the view
    int rotation = 0;              // 900, 1800, 2700: drawn turned clockwise inside the view
    bool active = false;
    Expand expand = Expand::None;
    double zoom = 1; // units of the view for each point: sizes and paragraphs stay in points
};

struct EditInfo {
    Pattern pattern = Patterns::White; // behind the text
    Colour colour = White;
    Point16 topLeft, bottomRight; // margins between the view and the bounds
    bool scrolling = false;       // the field has a scroll bar, drawn by the control callback
};

class EditRecord {
public:
    explicit EditRecord(const Rect16 &view);
    ~EditRecord();
    EditRecord(const EditRecord &) = delete;
    EditRecord &operator=(const EditRecord &) = delete;

    // Where editing and QTEUpdate draw. Without one nothing is drawn. The canvas must outlive its use here.
    void setPort(Canvas *port);
    EditCallbacks callbacks;

    // Typed straight quotes become typographic ones, in all records.
    static void QTESmartQuotes(bool on);

    void QTESetRecord(EditSetup setup);
    void QTESetInfo(const EditInfo &info);
    void QTESetExpandOpt(Expand expand); // the view is fitted to the text anew

    // Off: the text is not laid out again until QTECalText, or until somebody asks for a measure. Both return
    // the setting before.
    bool QTESetCalcAlways(bool on);
    bool QTESetEditDraw(bool on); // off: nothing that changes the text or the selection draws
    bool QTEGetEditDraw() const;
    void QTECalText();

    // Text and selection
    const Text &QTEGetText() const;
    int QTEGetTextLen() const;
    bool QTEHasData() const;
    void QTESetSelect(int start, int end);
    std::pair<int, int> QTEGetSelRange() const;
    int QTEGetSelStart() const;
    int QTEGetSelEnd() const;
    bool QTEIsSelected() const; // at least one character
    bool QTEIsPtInSelection(Point16 point) const;
    QRegion QTEGetSelectionRgn() const;
    // Both replace the selection and leave the caret behind the new text. Without styles it takes those at
    // the selection's start. False: an error has been reported.
    bool QTEInsert(const StyledText &text, bool draw = true);
    bool QTEInsert(std::string_view text, bool draw = true);
    void QTEDelete(bool draw = true);
    // Inserted over the whole text, a copy of the whole text brings back every byte of text and runs: so
    // changes are undone.
    StyledText QTECopyData(int start = 0, int end = EndOfText) const;
    Text QTEGetURLText() const; // the address in which the selection stands; empty when there is none

    // Input. Keys: the characters of the internal set; 8, 0x7F and 0x1B delete; 0x1C to 0x1F left, right, up,
    // down. With the modifiers of events.h arrows select (ShiftKey), go by words and paragraphs (OptionKey),
    // to the ends of the line (left, right) and of the text (up, down; CommandKey).
    void QTEKey(uint8_t character, int modifiers = 0);
    // Twice: a word, three times: a paragraph. The callbacks that follow the mouse may end the record.
    // `isSecond`: of two, however far apart, as taps may be.
    void QTEClick(Point16 point, bool extend = false, bool isSecond = false);
    void QTEIdle();     // lets the caret blink
    void QTEActivate(); // shows caret and selection
    void QTEDeactivate();
    bool isActive() const;

    // Drag and drop. The drop caret shows where a drop would insert; with `move` the selection goes there.
    void QTEDragEnter();
    void QTEDragWithin(Point16 point);
    void QTEDragLeave();
    void QTEDoHideDragCaret();
    bool QTEDrop(const StyledText &text, bool move, bool draw = true);

    // Drawing
    void QTEUpdate(); // background, text, selection and caret in the bounds, within the port's clip
    // Only the text, within the rectangle. `clipToView`: also within the view.
    void QTEDraw(const Rect16 &rect, bool clipToView, Canvas &canvas) const;
    // These lines alone, from 0, not even hidden ones beside them; `to` is the first left out. For paper.
    void QTEDrawLines(int from, int to, Canvas &canvas) const;

    // Scrolling. Positive amounts move the text down. The callbacks are told. Like all drawing it stays
    // within the port's clip: a scroll bar takes its own off before.
    void QTEPinScroll(int amount);     // never leaves a gap that the text could fill
    void QTEOffsetView(int h, int v);  // moves all of it, to where the text is now; draws nothing
    void QTESelView(bool fits = true); // fits: the callback gets the line's whole width

    // Geometry. The view is what is seen; the destination is the whole text, wherever it has been scrolled
    // to.
    Rect16 QTEGetViewRect() const;
    // Changes what is seen, not how wide the lines are; for that there is QTESetRecord.
    void QTESetViewRect(const Rect16 &view);
    Rect16 QTEGetBounds() const; // the view and its margins
    Rect16 QTEAdjustForMargin(const Rect16 &rect) const;
    std::pair<TextArea, Rect16> QTEGetDVRects() const; // destination, view
    // Fits the view to the text. noWrap: lines end at returns only. shrink: the view may also become smaller.
    void QTERecalBounds(bool noWrap, bool shrink);
    int QTENumLines() const;
    int QTEGetBaseline(int line) const;                         // from 0; vertical position, as if unturned
    std::pair<int, int> QTEGetLineBand(int line) const;         // its top and bottom, likewise
    int QTEGetWidth(int end = EndOfText, int start = 0) const;  // of the widest line
    int QTEGetHeight(int end = EndOfText, int start = 0) const; // of all lines that hold the range

    // Formats of the selection; without one, of what will be typed. Faces add up: a face clears only what
    // cannot stand with it, Plain clears all. StyleToggle takes a face away that all of the selection has.
    void QTESetStyle(int mask, const CharStyle &style, bool draw = true);
    int QTEContinuousStyle(int mask, CharStyle &style) const; // the parts that are the same everywhere
    void QTESetParaStyle(int mask, const ParaStyle &style, bool draw = true);
    int QTEContinuousParaStyle(int mask, ParaStyle &style) const; // the same; style is the first paragraph's
    int QTEGetJust() const;                                       // Justification
    int QTEGetSpacing() const;                                    // SpacingCode
    void QTESetVertJust(int justification, bool draw = true);
    int QTEGetVertJust() const;

private:
    struct State;
    std::unique_ptr<State> d;
};

} // namespace toolbox
