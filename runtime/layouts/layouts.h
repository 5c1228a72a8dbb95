// Layouts: the objects that show a record, their drawing on any canvas, and finding what a point hits.
//
//     Answer<Layout> layout = loadLayout(document, key);
//     DrawSettings settings{.zoom = 1.5};
//     drawRecord(canvas, *layout, cursor, settings);
//
// A Layout is a value: it holds everything that its file stores of it, and is written back whole.
#pragma once

#include "runtime/records/records.h"

namespace layouts {
using namespace records;

struct ObjectData {              // what is stored beside an object
    FieldFormat field;           // fields, and texts that merge values
    PortalFormat portal;
    StyledText text;             // of text objects
    std::optional<ParaStyle> paragraph;
    Bytes stepParameters;        // of a button
    std::vector<uint16_t> tabOrder;
};

struct Layout {
    Bytes key; // empty: not stored yet
    Text name;
    bool inMenu = true;
    LayoutHeader header;
    std::vector<LayoutPart> parts; // from top to bottom
    LayoutObjects objects;         // from back to front
    std::vector<ObjectData> data;  // one for each object
};
std::vector<std::pair<Bytes, Text>> layoutNames(Document &document); // in the order of the menu; all of them
Answer<Layout> loadLayout(Document &document, const Bytes &key);
Failure saveLayout(Document &document, Layout &layout); // in an Action; gives a new one its key
Failure deleteLayout(Document &document, const Bytes &key);
// A layout for a file that has none: `form` one field below the other, else a list.
Layout defaultLayout(Document &document, const Text &name, bool form);

// How values are shown, and edited. fromEdit() undoes toEdit().
StyledText show(const FieldValue &value, const FieldFormat &format, double zoom);
StyledText toEdit(const FieldValue &value, const FieldFormat &format, double zoom);
FieldValue fromEdit(const StyledText &text, const FieldFormat &format, double zoom, Document &home);

struct DrawSettings {
    double zoom = 1;
    bool printing = false;
    bool findMode = false;
    int leaveOut = -1; // the object that is being edited, drawn by its editor...
    int leaveOutRow = 0, leaveOutRepetition = 1;
    std::function<int(int portal)> firstRow; // how far a portal is scrolled: its first row shown, from 1
};
// Size on the canvas. A list shows the body once for each record, between headers and footers.
int partTop(const Layout &layout, int part, double zoom);
// Draws the record with the body's top-left corner, or the layout's, at the canvas's origin.
void drawRecord(Canvas &canvas, const Layout &layout, const RecordCursor &cursor, const DrawSettings &settings);
void drawPart(Canvas &canvas, const Layout &layout, int part, const RecordCursor &cursor,
              const DrawSettings &settings);

struct Hit {
    enum Kind { Nothing, Field, Button, Row, ScrollBar } kind = Nothing;
    int object = -1;    // index
    int portal = -1;    // that it stands in
    int row = 1;        // of the portal, from 1
    int repetition = 1;
    Rect16 rect;        // on the canvas: of this repetition in this row
};
Hit hit(const Layout &layout, const RecordCursor &cursor, Point16 point, const DrawSettings &settings);
// Where a field's repetition is, in a portal's row.
Rect16 fieldRect(const Layout &layout, int object, int row, int repetition, const DrawSettings &settings);

} // namespace layouts
