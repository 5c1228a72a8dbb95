// The inside of an EditRecord, shared by the files that implement it.
//
// All positions here are those of an upright text: `frame` at its top-left corner with the sides exchanged
// for quarter turns. Only turnRect() and the canvas know about turning.
#pragma once

#include "platform/toolbox/styledtext_layout.h"

#include <QElapsedTimer>
#include <QRect>
#include <optional>

namespace toolbox {

// Where a line breaks within a word, one position has two places.
struct Place {
    int position = 0;
    bool lineEnd = false; // behind the line's last character, not in front of the next line's first one
};

struct EditRecord::State {
    State(EditRecord &record, const Rect16 &view) : record(record), layout(model), frame(view), view(view) {}

    EditRecord &record;
    StyledModel model;
    TextLayout layout;
    Canvas *port = nullptr;

    // Geometry, on the page
    Rect16 frame; // lines are laid out in it
    Rect16 view;  // what is seen; the same unless somebody widened it
    Rect16 home;  // as it was given: a text that takes its own room stays where that was
    int firstHeight = 0, bottomLimit = 32760;
    int followed = -1; // height of the text that the view has last been fitted to
    int scrolled = 0;  // how far the text has been moved up
    int verticalJustification = 0, rotation = 0;
    Expand expand = Expand::None;
    bool wrap = true;
    EditInfo info;

    // Selection: it grows from `anchor`, the caret is at `caret`.
    int anchor = 0, caret = 0;
    bool caretAtLineEnd = false;
    std::optional<CharStyle> typing; // chosen without a selection, for the next character
    double column = -1;              // that up and down keep to
    bool active = false, caretShown = true;
    int dropCaret = -1;

    bool calcAlways = true, draw = true;
    std::shared_ptr<char> loaded = std::make_shared<char>(); // another one with each text
    Rect16 shown;                                            // bounds when they were last drawn
    bool stale = false;                                      // something has changed without being drawn
    QElapsedTimer blink, lastClick;
    int clicks = 0;
    Point16 clickPoint;

    int start() const { return std::min(anchor, caret); }
    int end() const { return std::max(anchor, caret); }
    int clamped(int position) const {
        return position == EndOfText ? model.length() : std::clamp(position, 0, model.length());
    }

    // ---- Geometry
    bool quarter() const { return rotation == 900 || rotation == 2700; }
    int frameWidth() const { return quarter() ? frame.height() : frame.width(); }
    int frameHeight() const { return quarter() ? frame.width() : frame.height(); }
    void setFrameSize(int width, int height);
    QRect turnRect(const QRect &upright) const; // to the page
    QRect uprightRect(const QRect &page) const;
    Point16 uprightPoint(Point16 page) const;
    std::pair<int, int> calculate(); // brings lines, view and scrolling up to date; returns the changed lines
    void follow();                   // lets the view follow the text
    int textTop() const;
    int furthestScroll() const { return std::max(0, layout.height() - frameHeight()); }
    QRect band(int firstLine, int lastLine) const; // whole lines, both included
    int lineOf(Place place) const;
    QRect caretRect(Place place) const;
    QRect caretRect() const { return caretRect({caret, caretAtLineEnd}); }
    Place placeAt(Point16 upright) const;
    Place placeInLine(int line, double x) const;
    QRegion selectionRegion(const QRect &seen) const;
    QRect visible() const;
    QRegion marks() const;

    // ---- Changes. Everything that changes text, styles or selection runs in here: it draws what has come to
    // look different, once.
    void change(bool drawIt, const std::function<void()> &work);
    void replace(int from, int to, const StyledText &with); // the caret goes behind the new text
    void select(int newAnchor, Place newCaret);
    bool fits(int removed, size_t added) const; // else reports it
    bool insert(const StyledText &text, bool drawIt);
    CharStyle insertionStyle() const;
    void report(EditError error) const;
    void reveal(bool wholeLine); // the caret, in the view and in the window
    void scrollTo(int value);

    // ---- Input
    Place destination(uint8_t arrow, int modifiers);
    void arrow(uint8_t arrow, int modifiers);
    void erase(uint8_t key);
    std::pair<int, int> unitAt(int position) const;
    void countClick(Point16 point, bool isSecond);

    // ---- Drawing
    void paint(const QRect &upright);
    enum ControlOperation { DrawBar = 2, TrackClick = 3, ShowValues = 4 };
    void control(ControlOperation operation, Point16 point = {}) const; // of a scrolling field
    void drawText(Canvas &canvas) const;
    void drawLine(Canvas &canvas, int line, int top, int right) const; // up to the right edge of what is seen
};

} // namespace toolbox
