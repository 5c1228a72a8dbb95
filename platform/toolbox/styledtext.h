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

#include "platform/toolbox/canvas.h"
#include "platform/toolbox/textstyles.h"

#include <functional>
#include <memory>

namespace toolbox {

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
