// A canvas is something to draw on at any moment: the contents of a window, a page on a printer or in a
// PDF, or a picture in memory. All drawing of the runtime goes through it.
//
//     Canvas page(QSize(300, 200));
//     page.textStyle({.font = 1, .size = 12, .face = Face::Bold});
//     page.moveTo(10, 20);
//     page.drawString("Vorina");
//     page.image().save("vorina.png");
//
// Coordinates are device units: points of 1/72 inch on paper, pixels elsewhere (on a screen of 200 % one unit
// is two real pixels). Zoom is the caller's: it converts sizes and positions before it draws, see scaling.h.
// Lines and frames lie to the right of and below the pen's position; nothing reaches beyond the rectangle
// given.
#pragma once

#include "platform/toolbox/geometry.h"
#include "platform/toolbox/paint.h"
#include "platform/toolbox/texts.h"
#include "platform/toolbox/textstyles.h"

#include <QImage>
#include <QRegion>
#include <QString>
#include <functional>
#include <memory>

class QPainter;
class QPaintDevice;

namespace toolbox {

QColor toQColor(Colour colour);

QRect toQRect(const Rect16 &r);
Rect16 toRect16(const QRect &r); // sides beyond 16 bits are cut to the nearest value

// The half of a rectangle's area that lies towards (x1, y1), where its light edge is drawn: the border leaves
// the other two corners at 45 degrees and runs straight between. The points are opposite corners.
QRegion LineBand(Point16 first, Point16 second);

// How new dots meet those that are there. Stored pen modes are 8 higher. On paper Invert works like Or.
enum class Mode : int16_t {
    Copy = 0,   // clear bits paint the back colour; texts get a background
    Or = 1,     // clear bits leave what is there
    Invert = 2, // set bits invert; the same drawing again restores what was there
    Clear = 3,  // set bits paint the back colour
    Dimmed = 16 // texts only: half way to the background
};

struct FontInfo {
    int16_t ascent = 0, descent = 0, widMax = 0, leading = 0; // the line height is all but widMax together
};

// Measures that hold on every canvas, screen and paper alike, and need none. Widths add up: the width of a
// text is the sum of its characters' widths (there is no kerning), and twice the size is twice as wide.
FontInfo fontInfo(const TextStyle &style);
double textWidth(const TextStyle &style, QStringView text);
inline double textWidth(const TextStyle &style, std::string_view text) {
    return textWidth(style, toQString(text));
}

// What a printer can show; the colour calls of colours.h go by it.
enum class Inks { All, Eight, Black };

// The text, shortened from its end and followed by "..." when it is wider than `width`.
Text TruncatePStrToWidth(const TextStyle &style, Text text, int width);

class Canvas {
public:
    Inks inks = Inks::All;

    // A picture in memory, white; scale = real pixels per unit.
    explicit Canvas(QSize size, double scale = 1);
    // A printer, PDF writer, QPicture or anything else that Qt paints on. The device must outlive the canvas;
    // the drawing is complete when the canvas is gone.
    // `zoom`: where 1 makes a unit 1/72 inch of paper, or a dot of anything else.
    explicit Canvas(QPaintDevice &paper, double zoom = 1);
    ~Canvas();
    Canvas(const Canvas &) = delete;
    Canvas &operator=(const Canvas &) = delete;

    bool isPaper() const;
    Rect16 bounds() const;                 // the whole canvas in current coordinates
    const QImage &image() const;           // what has been drawn; empty for paper
    void resize(QSize size, double scale); // keeps the drawing; new area is white
    bool newPage();                        // paper only; false when the device refuses

    // Everything set below (origin, turn, clip, pen, colours, text style) is kept by save() and brought back
    // by restore(). Saver does both for a block of code.
    void save();
    void restore();

    // Coordinates and clipping. The clip region is in current coordinates; setOrigin() keeps its numbers.
    void setOrigin(int h, int v); // the coordinates of the top-left corner
    Point16 origin() const;
    // Turns all further drawing clockwise by 900, 1800 or 2700 tenths of a degree, so that an upright drawing
    // of a rectangle at area's top-left corner (with its sides exchanged for 900 and 2700) fills area.
    // Any other angle changes nothing.
    void turn(int tenths, const Rect16 &area);
    QRegion clip() const;
    void setClip(const QRegion &region);
    void clipRect(const Rect16 &rect);
    void addClip(const QRegion &region); // the part of the present clip that lies in region

    // Pen and colours
    struct Pen {
        Point16 at, size{1, 1};
        Mode mode = Mode::Copy;
        Pattern pattern = Patterns::Black;
        bool hairline = false; // on paper a fifth as wide
    };
    const Pen &pen() const;
    void setPen(const Pen &pen);
    void penNormal(); // size 1 x 1, Copy, black pattern; stays where it is
    void penSize(int width, int height);
    void penMode(Mode mode);
    void penPat(const Pattern &pattern);
    void foreColor(Colour colour);
    void backColor(Colour colour);
    Colour foreColor() const;
    Colour backColor() const;

    // Lines and shapes. frame: with the pen, inside the edge; paint: the pen's pattern and mode; fill:
    // another pattern; erase: the back colour; invert: every dot.
    void moveTo(int h, int v);
    void move(int dh, int dv);
    void lineTo(int h, int v);
    void line(int dh, int dv);
    void frameRect(const Rect16 &r);
    void paintRect(const Rect16 &r);
    void fillRect(const Rect16 &r, const Pattern &pattern);
    void eraseRect(const Rect16 &r);
    void invertRect(const Rect16 &r);
    void frameOval(const Rect16 &r);
    void paintOval(const Rect16 &r);
    void fillOval(const Rect16 &r, const Pattern &pattern);
    void frameRoundRect(const Rect16 &r, int ovalWidth, int ovalHeight);
    void paintRoundRect(const Rect16 &r, int ovalWidth, int ovalHeight);
    void fillRoundRect(const Rect16 &r, int ovalWidth, int ovalHeight, const Pattern &pattern);
    void frameRgn(const QRegion &region);
    void paintRgn(const QRegion &region);
    void fillRgn(const QRegion &region, const Pattern &pattern);
    void eraseRgn(const QRegion &region);
    void invertRgn(const QRegion &region);

    // Texts stand on the pen's position, their baseline, and move the pen behind them.
    void textStyle(const TextStyle &style);
    const TextStyle &textStyle() const;
    void textMode(Mode mode); // Or at the start
    void drawString(QStringView text);
    void drawString(std::string_view text) { drawString(toQString(text)); } // a Text of the runtime
    // One line within a rectangle: 0 left, 1 centred, -1 right; `ascent` down to the baseline; all turned
    // clockwise by 900, 1800 or 2700 tenths of a degree. The pen stays where it is.
    void drawStringIn(const Rect16 &rect, std::string_view text, int alignment, int ascent, int rotation = 0);
    int stringWidth(QStringView text) const; // rounded up
    int stringWidth(std::string_view text) const { return stringWidth(toQString(text)); }
    FontInfo fontInfo() const;

    // Pictures and dots
    void drawImage(const QImage &image, const Rect16 &to, Mode mode = Mode::Copy);
    QImage copyBits(const Rect16 &from) const; // without paper
    // Moves the dots of a rectangle; dots do not leave it. What is uncovered is erased and returned;
    // that is all of it where a unit is a broken number of dots and so is the way.
    QRegion scrollRect(const Rect16 &r, int dh, int dv);

    // What still has to be drawn: whoever finds a drawing outdated notes it here, and the window's update
    // draws it later. In current coordinates.
    void invalRect(const Rect16 &r);
    void invalRgn(const QRegion &region);
    void validRect(const Rect16 &r);
    void validRgn(const QRegion &region);
    QRegion invalid() const;

    // For what the calls above cannot draw. Set up with the current coordinates and clip; use it at once.
    QPainter &painter();

    // Called with the area (from the canvas's corner) after each drawing; a window copies it to the screen.
    std::function<void(const QRect &)> drawn;
    // Called when invalid() has grown; a window asks for an update.
    std::function<void()> invalidated;

private:
    struct State;
    std::unique_ptr<State> d;
};

class Saver {
public:
    explicit Saver(Canvas &canvas) : canvas(canvas) { canvas.save(); }
    ~Saver() { canvas.restore(); }
    Saver(const Saver &) = delete;
    Saver &operator=(const Saver &) = delete;

private:
    Canvas &canvas;
};

} // namespace toolbox
