// Draws the objects of a layout. One painter serves one part, or one record, on one canvas.
#pragma once

#include "platform/resources/resources.h"
#include "platform/toolbox/styledtext.h"
#include "runtime/layouts/paper.h"

namespace layouts {
using namespace resources;

constexpr int ClearWhite = 0x40;   // of a picture: its ground shows through, where it has one
constexpr int ScrollBarWidth = 13; // of fields and portals, in points

// Whether records can be found and sorted by the field.
bool isComparable(const FieldDefinition &definition);

Rect16 repetitionBox(const LayoutObject &object, const FieldFormat &format, int repetition,
                     bool whole = false);

PortalRows rowsOf(const LayoutObject &portal, const PortalFormat &format);

inline Canvas::Pen squarePen(int size, const Pattern &pattern = Patterns::Black, bool hairline = false) {
    return {{}, {int16_t(size), int16_t(size)}, Mode::Copy, pattern, hairline};
}

// How a text stands in its box.
struct TextLook {
    CharStyle style;
    int alignment = JustLeft, spacing = SpacingSingle, vertical = 0;
    std::optional<ParaStyle> paragraph = {}; // of texts without paragraphs of their own, in units
    bool wraps = true;
    bool cuts = false; // shows no parts of lines; in a box of one line, "..." for the rest
};
TextLook textLook(const TextFormat &format, Document *document, double zoom);
TextLook fieldLook(const ObjectData &data, Document *document, double zoom);
// What a text takes: as wide as `view` when it wraps, else as its longest line.
struct TextSize {
    int width = 0, height = 0, lines = 1;
};
TextSize measureText(const Rect16 &view, const StyledText &text, const TextLook &look, bool wraps);
void drawText(Canvas &canvas, const Rect16 &box, const StyledText &text, const TextLook &look);
// The lines that are asked for alone.
void drawLines(Canvas &canvas, const Rect16 &box, const StyledText &text, const TextLook &look,
               const std::function<bool(int top, int bottom)> &draws);
QSize textSize(const Rect16 &box, const StyledText &text, const TextLook &look); // of its lines

// The picture of an item; null when there is none that can be shown. With a size: made smaller for so many
// dots.
QImage pictureOf(Document &document, ItemStore store, const Bytes &item, QSize dots = {});
// Options as stored: bit 0 reduce, 1 enlarge, 2 keep proportions, 3 left, 4 top, 5 right, 7 bottom.
Rect16 fitPicture(QSize picture, const Rect16 &frame, uint16_t options);

// Notes what would be drawn where, in place of drawing it.
struct Measure {
    struct Content { // of a field's repetition, or a merging text
        int object, repetition;
        int freeWidth, freeHeight; // that it leaves at its right and bottom
    };
    struct Band {
        int top, bottom;
    };
    bool slidingOnly = true;
    std::vector<Content> contents;
    std::vector<Band> lines; // and whatever else is not to be cut
};

class Painter {
public:
    Painter(Canvas &canvas, const Layout &layout, const DrawSettings &settings)
        : m_canvas(canvas), m_layout(layout), m_settings(settings) {}

    void part(int index, Source &source); // its top at settings.at

    // For paper.
    Measure *measure = nullptr;
    const PartShape *closed = nullptr;
    const PartSlice *slice = nullptr;

private:
    struct Object { // as it is drawn: upright, where the canvas is turned for it
        int index;
        LayoutObject object;
        const ObjectData &data;
        Source *source;            // of the record, or of the portal's row; null: the row has no record
        Source *base;              // of the record that the layout shows
        const Bytes *relationship; // of the portal
    };
    // What measuring notes and slices leave to other pages; false for what is not to be drawn here.
    bool isHere(const Rect16 &rect); // of what is not to be cut
    void putText(const Object &o, int repetition, const Rect16 &box, const StyledText &text,
                 const TextLook &look);
    void note(const Object &o, int repetition, QSize free, const TextLook &look);
    bool move(Object &o) const; // false: closed up altogether
    QRect seen() const;
    void object(int index, Source *source, Source &base, int portal);
    void content(const Object &o);
    void line(const Object &o);
    void shape(const LayoutObject &object, const Rect16 &rect, int kind, const GraphicAttributes &look);
    void text(const Object &o);
    void graphic(const Object &o);
    void field(const Object &o);
    void fieldBox(const Object &o, const Rect16 &rect, bool enterable);
    void betweenRepetitions(const Object &o, bool enterable);
    void repetition(const Object &o, const FieldDefinition &definition, int number);
    void menuBox(const Object &o, Rect16 &box);
    void choices(const Object &o, int repetition, const Rect16 &box, DataType type, const Text &value);
    void drawMark(const Object &o, const Rect16 &rect, bool on, Colour ink);
    void container(const Object &o, int repetition, const Rect16 &box, const FieldValue &value);
    Rect16 placeOfPicture(Document &document, ItemStore store, const Bytes &item, const Rect16 &frame,
                          uint16_t options) const;
    void frameObject(Document &home, const Bytes &item, const Rect16 &rect);
    void drawPicture(Document &document, ItemStore store, const Bytes &item, const Rect16 &frame,
                     uint16_t options);
    void portal(const Object &o);
    void scrollBar(const Rect16 &strip, const GraphicAttributes &look, int seen, int all, int before);
    StyledText mergedText(const Object &o, const CharStyle &style);
    Rect16 roomFor(const StyledText &text, const Object &o, const Rect16 &box, const TextLook &look) const;

    Answer<FieldDefinition> definitionOf(const Object &o, const CatalogKey &field);
    Answer<FieldValue> valueOf(const Object &o, const CatalogKey &field);
    Shown shownIn(const FieldValue &value, const FieldFormat &format, Document *display) const;
    Rect16 units(const Rect16 &rect) const { return toUnits(rect, m_settings); }
    int penWidth(int points) const;
    bool setPen(int pattern, int width, Colour colour); // false: an invisible one

    Canvas &m_canvas;
    const Layout &m_layout;
    DrawSettings m_settings; // at: the layout's corner
    QRect m_seen;
    int m_top = 0;                      // of the part, on the canvas
    bool m_inOne = false;               // within something that is not to be cut: a row, or a turned object
    const LayoutPart *m_part = nullptr; // the one that is drawn
};

} // namespace layouts
