// Layouts: the objects that show a record, their drawing on any canvas, and finding what a point hits.
//
//     Answer<Layout> layout = loadLayout(document, key);
//     DrawSettings settings{.zoom = 1.5};
//     drawRecord(canvas, *layout, cursor, settings);
//
// A Layout is a value: it holds everything that its file stores of it, and is written back whole. Positions
// in it are points of 1/72 inch; on the canvas they are units, `zoom` of them for each point.
#pragma once

#include "runtime/documents/contents.h"
#include "runtime/documents/scripts.h"
#include "runtime/records/records.h"

#include <map>
#include <set>

namespace toolbox {
class Canvas;
struct EditSetup;
} // namespace toolbox

namespace layouts {
using namespace records;

// ---- The model

enum HeaderFlag : uint16_t {
    Unchangeable = 0x0001,
    FixedMargins = 0x0040, // on paper: the layout's own
    FacingPages = 0x0080,  // left and right margins change places on even pages
    ColumnsDown = 0x0100,  // one column after the other, else row by row
    ListView = 0x0200,
    InColumns = 0x0400, // on paper
    ShowsRuler = 0x1000,
    NotInMenu = 0x2000
};
constexpr uint16_t ViewOptions = ListView | ShowsRuler; // which windows store by themselves

enum PartFlag : uint16_t { // on paper
    BreaksBefore = 0x0001,
    BreaksAfter = 0x0002, // every `everyCount` times
    RestartsNumbers = 0x0004,
    MaySplit = 0x0040,
    Slides = 0x0080, // some object does; worked out by arrange()
    DropsRest = 0x0100
};
enum ObjectOption : uint16_t {
    Locked = 0x0002,
    NotOverlapped = 0x0004, // these four are worked out by arrange()
    OnWhite = 0x0100,
    Opaque = 0x0400,
    DependsOnFormat = 0x0800,
    SlidesUp = 0x0010, // when printing
    SlidesLeft = 0x0020,
    ShrinksPart = 0x0040, // with it, when it slides up
    NotPrinted = 0x0200,
    SlidesByAbove = 0x8000 // up by what is freed right above it, not beside that too
};
enum TextFlag : uint16_t {
    ManyLines = 1,
    Wraps = 2,
    HasTab = 4,
    Merges = 8,
    RoundCorners = 16,
    SizedToText = 32
};
enum PortalFlag : uint16_t { Scrolls = 1, Alternates = 2, MayDelete = 4 };
enum DisplayStyle : uint8_t {
    PlainBox,
    PopupList,
    PopupMenu,
    CheckBoxes,
    RadioButtons,
    ScrollingBox,
    SelectList
};
enum EntryOption : uint16_t {
    OfferOther = 0x0001,
    SelectOnEntry = 0x0002,
    NoEntry = 0x0004,
    OfferEdit = 0x0008
};
enum Border : uint8_t {
    TopLine = 1,
    LeftLine = 2,
    BottomLine = 4,
    RightLine = 8,
    Box = 15,
    BetweenRepetitions = 16
};
enum PictureFlag : uint16_t { // how it is fitted into its frame; in the middle where no side is said
    Reduces = 1,
    Enlarges = 2,
    KeepsShape = 4,
    AtLeft = 0x08,
    AtTop = 0x10,
    AtRight = 0x20,
    AtBottom = 0x80
};
enum PartKind : uint8_t {
    TitleHeader,
    Header,
    LeadingGrandSummary,
    LeadingSummary, // by a field
    Body,
    TrailingSummary,
    TrailingGrandSummary,
    Footer,
    TitleFooter
};

struct ObjectData {    // what is stored beside an object
    FieldFormat field; // fields and texts; texts that merge no values store its text format only
    PortalFormat portal;
    StyledText text;                    // of text objects; fonts by the file's numbers
    uint16_t ownStyles = 0xFF0F;        // as in FieldValue
    std::optional<ParaStyle> paragraph; // of fields
    Bytes stepParameters;               // of a button
    std::vector<uint16_t> tabOrder;     // for each repetition: from 1; 65535 by its place, others left out
    // Of a graphic that the file may not have (any more): saveLayout() enters it. See holdPicture().
    std::shared_ptr<const Contents> picture;
};

// An object with all that belongs to it. Its place among the others changes, its id stays while the layout is
// in memory; arrange() gives it, and copies of a layout keep it.
struct LaidObject : LayoutObject {
    LaidObject() = default;
    explicit LaidObject(LayoutObject object, ObjectData beside = {})
        : LayoutObject(std::move(object)), data(std::move(beside)) {}

    ObjectData data;
    int id = 0;
};

struct TabPlace {
    int object = -1, repetition = 1;
    bool operator==(const TabPlace &) const = default;
};

struct Layout {
    Bytes key; // empty: not stored yet
    Text name;
    LayoutHeader header;
    std::vector<LayoutPart> parts;   // from top to bottom
    std::vector<LaidObject> objects; // from back to front
    int lastId = 0;

    bool isList() const { return header.flags & ListView; } // one row for each record
    bool inMenu() const { return !(header.flags & NotInMenu); }
    int height() const; // of all parts
    int width() const;  // to the rightmost object

    // Worked out from what stands above by arrange().
    struct Derived {
        std::vector<std::vector<int>> ofPart,
            ofPortal; // objects, from back to front; by part, by portal's index
        std::map<std::pair<Bytes, Bytes>, std::vector<int>>
            ofField; // by relationship and field; merging texts too
        std::vector<TabPlace> tabOrder;
        std::vector<int> button; // for each object the end of the innermost button that holds it, -1 for none
    } derived;
};
// To be called after changes, before drawing. Restacks the parts.
void arrange(Layout &layout);

struct LayoutName {
    Bytes key;
    Text name;
    bool inMenu = true;
};
std::vector<LayoutName> layoutNames(Document &document); // all, in the order of the menu

Answer<Layout> loadLayout(Document &document, const Bytes &key);
// What fields of related files are by now, as far as those are open: nobody tells this file of changes there.
// True: the layout has changed. Loading does it too.
bool followRelated(Document &document, Layout &layout);
Failure saveLayout(Document &document, Layout &layout); // in an Action; gives a new one its key
// Keeps a graphic's picture with the object: it can then come back after the layout was saved without it.
Failure holdPicture(Document &document, LaidObject &object);
// Another program has changed what a layout shows: `item` is the graphic's key, the answer its new one.
// Absent: it is there no more. In an Action.
Answer<Bytes> replacePicture(Document &document, const Bytes &layout, const Bytes &item,
                             const Contents &contents);
// Why the person may not change its design, if so.
Failure mayDesign(Document &document, const Layout &layout);
Failure saveViewOptions(Document &document, const Layout &layout); // these alone
Failure deleteLayout(Document &document, const Bytes &key);
// All keys, in the order that menus are to show; in an Action.
Failure orderLayoutsAs(Document &document, const std::vector<Bytes> &keys);

// The objects that show a field, merged into a text too. With an empty field: all of a relationship, portals
// too.
std::vector<int> objectsShowing(const Layout &layout, const CatalogKey &field);

// ---- Making layouts. Rectangles are in points from the layout's corner; results are indexes of objects,
// whose format is then changed in layout.objects.

DefaultTextFormat defaultFormats(Document &document); // of new objects: the file's own, else the program's
TextFormat textFormat(Document &document, const TextStyle &style, Colour colour = Black,
                      int alignment = JustLeft);
void setAlignment(TextFormat &format, int alignment); // Justification
int alignmentOf(const TextFormat &format);
int widthFor(Document &document, const Text &text,
             const TextFormat &format); // of an object that shows it on one line

int addPart(Layout &layout, PartKind kind, int height, Colour fill = White); // in its place; its index
int addField(Document &document, Layout &layout, const CatalogKey &field, const Rect16 &rect);
// Fields between "<<" and ">>" show their values, "##" the page, "@@" the record's number, "//" today, "::"
// now.
int addText(Document &document, Layout &layout, const Text &text, const Rect16 &rect,
            const TextFormat &format);
int addShape(Layout &layout, LayoutObject::Kind kind, const Rect16 &rect, const GraphicAttributes &look);
int addPortal(Layout &layout, const Bytes &relationship, const Rect16 &rect,
              int rows);                                               // fields follow, in row 1
int addPicture(Layout &layout, const Rect16 &rect, const Bytes &file); // PNG, JPEG, GIF, BMP
// A text that performs a script step. The parameters are as scripts store them.
int addButton(Document &document, Layout &layout, const Text &text, const Rect16 &rect, uint16_t step,
              uint32_t options = 0, const Bytes &parameters = {});

// A text object takes the room that its text needs; one that wraps keeps its width, and one in a box of its
// own size only grows. `mayShrink` false: the person has just made it that large.
void fitText(Document &document, Layout &layout, int object, bool mayShrink = true);
// To be called before a text, its format or its box changes: where its lines break at the side of its box
// they go on doing so.
void keepBreaks(Document &document, LaidObject &object);

// A layout for a file that has none: `form` one field below the other, else a list. `heading`: above them,
// else the file's title.
Layout defaultLayout(Document &document, const Text &name, bool form, const Text &heading = {});
// Text objects that show a field's name follow it, and so on: for whoever changes definitions. In an Action.
struct FieldChange {
    enum Kind { Deleted, Renamed, TypeChanged, RepetitionsChanged } kind = Deleted;
    Bytes field;
    Text name, oldName;
};
Failure updateLayouts(Document &document, const FieldChange &change);

// ---- Values

// How values are shown, and edited: in fonts of this machine, sizes for the zoom. The format and the result
// belong to `display`, null for the program's own formats. Texts to edit are in points.
struct Shown {
    StyledText text;       // without runs: all of it in the format's style
    bool negative = false; // in the format's colour for it
};
Shown show(const FieldValue &value, const FieldFormat &format, Document *display, double zoom);
// What a request asks of a field: in no format but the file's own, signs and all.
Shown showCriterion(const FieldValue &value, const FieldFormat &format, Document *display, double zoom);
StyledText toEdit(const FieldValue &value, const FieldFormat &format, Document *display);
// The text that was edited, with what differs from the format. It is in no file yet: inFile() enters its
// fonts.
FieldValue fromEdit(const StyledText &text, const FieldFormat &format, Document *display);
CharStyle charStyle(const TextFormat &format, Document *display, double zoom); // of characters without runs
// For an edit record over a field's repetition (see fieldRect): the text stands just where it is drawn.
EditSetup editSetup(const Layout &layout, int object, const Rect16 &rect, StyledText text, Document *display,
                    double zoom);
// "<<Cliente::Nome>>", and back as stored. A field that is not found, or whose file is not open, keeps its
// key.
StyledText withMergedNames(Document &document, const StyledText &stored);
StyledText withMergedKeys(Document &document, const StyledText &typed);
// With other fields in the places that `use` gives them to.
StyledText withMergedFields(const StyledText &stored, const std::function<void(CatalogKey &)> &use);

// What a value list offers, in its order. Absent values have codes: 100 no such file, 102 field, 3154 list,
// 3153 no index; painting (see records::Quiet) opens no file and makes no index. `type`: of the field that
// they are for, which shows numbers, dates and times so.
struct Choice {
    enum Kind { Value, Other, Edit, Line }; // between values, of typed lists only
    Text value, shown; // beside the value that of a second field, in the formats that the person has chosen
    Kind kind = Value;
};
Answer<std::vector<Choice>> choicesOf(Document &document, const Bytes &valueList, uint16_t fieldOptions = 0,
                                      size_t most = SIZE_MAX, DataType type = TextType);
Text whyNoChoices(const Failure &failure); // for people; empty: nothing to tell
constexpr size_t MostListed = 1024;        // values, where they become a text or buttons

// ---- Drawing

struct Place {
    int h = 0, v = 0; // on the canvas; may lie far outside of it
};
struct DrawSettings {
    double zoom = 1;
    Place at;              // of the layout's, or the part's, top-left corner
    bool printing = false; // or in preview
    bool findMode = false;
    bool outlines = false;     // show where something can be typed
    bool objectFrames = false; // around embedded objects
    bool designed = false;     // texts with their symbols, outlines around all fields
    int page = 0;              // when printing
    int64_t clock = -1;        // the job's date and time in seconds, see GetDateTime(); negative: now
    int leaveOut = -1;         // the text that is being edited, drawn by its editor
    std::function<int(int portal)> firstRow; // how far a portal is scrolled: its first row shown, from 1
};

// Large photographs leave a gap on the screen until they are read; then this is called, to draw again.
// Without it they are waited for.
extern std::function<void()> picturesArrived;

// What is shown: a record, or a sample in its place.
class Source {
public:
    virtual ~Source() = default;
    virtual Document *document() = 0;                                        // of the layout
    virtual Answer<FieldDefinition> definition(const CatalogKey &field) = 0; // absent: there is no such field
    virtual Answer<FieldValue> value(const CatalogKey &field) = 0;
    virtual Answer<FieldValue> summary(const CatalogKey &field,
                                       const CatalogKey &breakField) = 0; // of a part
    virtual Answer<std::vector<Choice>> choices(const Bytes &valueList, const LayoutObject &object) = 0;
    virtual int number() = 0; // of the record, from 1; 0 for none
    virtual int rows(const Bytes &relationship) = 0;
    virtual bool makesRows(const Bytes &) { return false; } // typing below the last row makes a record
    virtual std::unique_ptr<Source> row(const Bytes &relationship, int row) = 0; // null when there is none
};
// `quiet` false, for paper: opens related files and makes indexes, so that nothing is missing.
std::unique_ptr<Source> recordSource(const RecordCursor &cursor, bool quiet = true);

void drawRecord(Canvas &canvas, const Layout &layout, const RecordCursor &cursor,
                const DrawSettings &settings);
void drawPart(Canvas &canvas, const Layout &layout, int part, const RecordCursor &cursor,
              const DrawSettings &settings);
void drawRecord(Canvas &canvas, const Layout &layout, Source &source, const DrawSettings &settings);
// A stored pattern in its colour. Patterns of single dots become even tints: dots are too small to be seen
// today.
struct Ink {
    Pattern pattern = Patterns::Black;
    Colour colour = Black;
};
Ink inkOf(int pattern, Colour colour);
void fillGround(Canvas &canvas, const LayoutPart &part,
                const Rect16 &rect); // as the part has it; maybe not at all
void drawPart(Canvas &canvas, const Layout &layout, int part, Source &source, const DrawSettings &settings);

int toUnits(int points, double zoom);
Rect16 toUnits(const Rect16 &rect, const DrawSettings &settings);
Place toPoints(Point16 point, const DrawSettings &settings);

// A list shows header and footer once, and between them the body once for each record.
struct ListMetrics {
    int body = -1;     // the part's index; -1: there is none, and no rows
    int bodyTop = 0;   // in points, as all that follows
    int rowHeight = 0; // fields that hang below the body make rows higher
    int header = 0, leading = 0, trailing = 0,
        footer = 0; // heights; leading and trailing scroll with the rows
};
ListMetrics listMetrics(const Layout &layout);
int partOfKind(const Layout &layout, PartKind kind); // -1 for none
bool hasLabels(const Layout &layout);                // records in columns, and nothing around them
// What a summary goes over in a part, as records::getSummary() has it: a group, itself for all records, or
// nothing where each record shows its own.
CatalogKey breakFieldIn(const LayoutPart &part, const CatalogKey &summary);
int partAt(const Layout &layout, int v); // -1 below the last one

struct PortalRows {
    Rect16 first; // in points
    int step = 1; // from one row to the next
    int count = 1;
    Rect16 scrollBar; // empty without one
};
PortalRows portalRows(const Layout &layout, int portal);
// The thumb of a scroll bar in a layout, on the canvas: `seen` of `all`, with so many before. Empty: there is
// nothing to scroll.
struct Thumb {
    Rect16 rect;
    int travel = 0; // from the first to the last place
};
Thumb thumbIn(const Rect16 &scrollBar, int seen, int all, int before, double zoom);
// What begins on the portal's line counts as its row's, but for shapes: they may frame all rows.
bool beginsInRow(const Layout &layout, int portal, int object);
// In points, of the first row. `whole`: with the lines around and between.
Rect16 repetitionRect(const Layout &layout, int object, int repetition, bool whole = false);
// Where a field's repetition is on the canvas, in a portal's row. Rows are counted from 1, scrolled or not.
Rect16 fieldRect(const Layout &layout, int object, int row, int repetition, const DrawSettings &settings);
int shownRepetitions(const LayoutObject &object); // at least 1
// Check boxes and radio buttons within a repetition, upright; those that fit, which are the same at every
// zoom. `points`: its rectangle on the layout, `corner`: the same corner on the canvas.
struct ChoicePlace {
    int choice;
    Rect16 mark, text;
};
std::vector<ChoicePlace> choicePlaces(const std::vector<Choice> &choices, const Rect16 &points,
                                      Point16 corner, const FieldFormat &format, Document *display,
                                      double zoom);

// ---- Hits

struct Hit {
    enum Kind { Nothing, Field, Button, Row, ScrollBar } kind = Nothing;
    int object = -1; // index; of a button the end of its group
    int portal = -1; // that it stands in
    int row = 1;     // of the portal, from 1; may lie behind the last record
    int repetition = 1;
    Rect16 rect; // on the canvas: of this repetition in this row, of the button, of the row
};
// `part`: only what stands in it, with settings.at as its corner; -1 for the whole layout.
Hit hit(const Layout &layout, Source &source, Point16 point, const DrawSettings &settings, int part = -1);
Hit hit(const Layout &layout, const RecordCursor &cursor, Point16 point, const DrawSettings &settings,
        int part = -1);
bool isEnterable(Source &source, const LayoutObject &object, bool findMode);
// By a script, too, where only people may not enter the field.
bool isFillable(Source &source, const LayoutObject &object, bool findMode);

} // namespace layouts
