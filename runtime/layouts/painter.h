// Draws the objects of a layout. One painter serves one part, or one record, on one canvas.
#pragma once

#include "platform/resources/resources.h"
#include "runtime/layouts/layouts.h"

namespace layouts {
using namespace resources;

constexpr int ScrollBarWidth = 13; // of fields and portals, in points

// Whether records can be found and sorted by the field.
bool isComparable(const FieldDefinition &definition);

Rect16 repetitionBox(const LayoutObject &object, const FieldFormat &format, int repetition,
                     bool whole = false);

// A stored pattern in its colour. Patterns of single dots become even tints: dots are too small to be seen
// today.
struct Ink {
    Pattern pattern = Patterns::Black;
    Colour colour = Black;
};
Ink inkOf(int pattern, Colour colour);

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

// The picture of an item; null when there is none that can be shown. With a size: made smaller for so many
// dots.
QImage pictureOf(Document &document, ItemStore store, const Bytes &item, QSize dots = {});
// Options as stored: bit 0 reduce, 1 enlarge, 2 keep proportions, 3 left, 4 top, 5 right, 7 bottom.
Rect16 fitPicture(QSize picture, const Rect16 &frame, uint16_t options);

class Painter {
public:
    Painter(Canvas &canvas, const Layout &layout, const DrawSettings &settings)
        : m_canvas(canvas), m_layout(layout), m_settings(settings) {}

    void part(int index, Source &source); // its top at settings.at

private:
    struct Object { // as it is drawn: upright, where the canvas is turned for it
        int index;
        LayoutObject object;
        const ObjectData &data;
        Source *source;            // of the record, or of the portal's row; null: the row has no record
        Source *base;              // of the record that the layout shows
        const Bytes *relationship; // of the portal
        int row = 1;
    };
    void object(int index, Source *source, Source &base, int portal, int row);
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
    void choices(const Object &o, const Rect16 &box, const Text &value);
    void drawMark(const Object &o, const Rect16 &rect, bool on, Colour ink);
    void container(const Object &o, const Rect16 &box, const FieldValue &value);
    void drawPicture(Document &document, ItemStore store, const Bytes &item, const Rect16 &frame,
                     uint16_t options);
    void portal(const Object &o);
    void scrollBar(const Rect16 &strip, const GraphicAttributes &look, double from, double to);
    StyledText mergedText(const Object &o, const CharStyle &style);

    Answer<FieldDefinition> definitionOf(const Object &o, const CatalogKey &field);
    Answer<FieldValue> valueOf(const Object &o, const CatalogKey &field);
    Rect16 units(const Rect16 &rect) const { return toUnits(rect, m_settings); }
    int penWidth(int points) const;
    bool setPen(int pattern, int width, Colour colour); // false: an invisible one

    Canvas &m_canvas;
    const Layout &m_layout;
    DrawSettings m_settings; // at: the layout's corner
    QRect m_seen;
    CatalogKey m_break; // of the part: its summaries are over one group
};

} // namespace layouts
