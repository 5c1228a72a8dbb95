// The one field that is being edited in the whole program, and the ways into it and out of it.
//
// A window lends it its canvas and its places (FieldHost) and hands it keys and clicks. While it is open, the
// record layer reads the live text. Everything that may disturb it asks leave() first, and stays when that is
// refused.
//
// A portal's rows keep their numbers from when it is entered until the record is left, or a field outside all
// portals is entered: see records/portalrows.h.
#pragma once

#include "platform/toolbox/clipboard.h"
#include "platform/toolbox/styledtext.h"
#include "platform/toolbox/windows.h"
#include "runtime/dialogs/dialogs.h"
#include "runtime/documents/contents.h"
#include "runtime/documents/rights.h"
#include "runtime/layouts/layouts.h"

namespace fields {
using namespace layouts;
using namespace resources;
using dialogs::isScriptRunning;
using dialogs::Refusal;
using dialogs::Refused;

struct FieldPlace {
    int object = -1; // index in the layout
    int row = 1;     // of its portal, from 1; one beyond the last makes a new related record when typed into
    int repetition = 1;
    bool operator==(const FieldPlace &) const = default;
};

enum class Leave {
    Stay,  // store what was typed, and go on editing
    Field, // store, and leave the field; the record stays in edit
    Record // store, leave, validate and write the record
};

// What the edit needs of the window around it.
class FieldHost {
public:
    virtual ~FieldHost() = default;
    virtual Window &window() = 0;
    virtual RecordCursor &cursor() = 0; // on the record shown
    virtual const Layout &layout() = 0;
    virtual const DrawSettings &drawing() = 0;
    virtual Rect16 placeOf(const FieldPlace &place) = 0; // on the window's canvas
    virtual Rect16 area() = 0;                           // where records are shown; the edit stays within
    virtual bool scrollTo(const Rect16 &rect) = 0;       // makes it visible
    virtual void showRow(int portal, int row) = 0;       // scrolls the portal to it
    virtual void showRecord() = 0;                       // in a list: scrolls to its row
    virtual void redraw(const Rect16 &rect) = 0;
    virtual bool findMode() = 0;
    virtual bool isShownEmpty() { return false; } // with no record, too: people enter its global fields then
    virtual void selectionChanged() {}            // or its formats; while the text is at work
    virtual Access access() {
        return FullAccess;
    } // of the user to the layout: none at all, or fields are only read, but for finding
};

enum class Typing {
    Typed, // a character, behind the others
    Moved, // the person types elsewhere now, or the text was changed in another way
    Left   // a changed text is about to be stored
};

// An option of the file, for all that is typed in it.
bool usesTypographicQuotes(const Document &document);

// What a person does in the portal's row that holds the field. None also for an old one that was not changed.
enum class RowWork { None, Fills, Corrects };

class ActiveEdit {
public:
    // Leaves what was edited before. False: the user stays there, or the place cannot be entered. A field
    // that may only be read can be entered too, to copy from it.
    static bool enter(FieldHost &host, const FieldPlace &place, const MousePress *press = nullptr);
    // Whether there is a field in the layout's object that can be entered now, if only to copy from it.
    static bool mayEnter(FieldHost &host, int object);
    // The same for a place that was taken earlier, when `record` held the field: in a portal it is that
    // record's row, wherever that is now. False also when it has none any more.
    static bool enterFor(FieldHost &host, FieldPlace place, const RecordCursor &record);
    // A row of a portal as a whole, to delete or duplicate its record.
    static bool enterRow(FieldHost &host, int portal, int row);
    // False: the user stays; field, text and selection are as before.
    static bool leave(Leave how = Leave::Record);
    static void revert(); // the records as they were; nothing is edited afterwards
    // Leaves in any case, with as much as can be stored: all but a value that its field refuses, or but a
    // record that is refused even so.
    static void end();
    // The same with the one that holds the field only: the window's stays in edit when that is a related one.
    static void revertRecord();
    // For a record that is about to be deleted: what its rules refuse is taken back without a question, and
    // what was typed into the empty row with it.
    // False: another record may not be left.
    static bool leaveFor(const RecordCursor &deleted);
    // The next place in tab order, round from the last to the first; through the rows of a portal. Without a
    // field in edit: the first one.
    static bool enterNext(FieldHost &host, bool forward);
    // The list below the field closes, and one that is about to open does not: it would take the next click.
    // A letter or click on the selected value opens it.
    static void keepListClosed();

    static bool isActive();
    static FieldHost *host(); // null when nothing is edited
    static FieldPlace place();
    static bool
    isInField(const FieldHost *host); // of this window; not between fields, nor on a row as a whole
    static CatalogKey field();        // as named from record()
    static CatalogKey shownField();   // as named from the window's record; in a field only
    static RecordCursor *record();    // that holds the field or is the row; null when nothing is edited
    static EditRecord *text();        // null for fields without a text: check boxes, menus, containers
    static bool isContainer();
    static bool isGlobal();
    static bool isModified(); // what was typed is not stored yet
    static bool isWritable();
    // Rather than continued: a number, a date, one of a list, and where all is selected on entry.
    static bool isTypedAnew();
    // Whether a text that is inserted takes the place of what else would stay there, in a field that is typed
    // anew: a whole date or time does; a number of several digits, but behind a sign; a value of the field's
    // list, but behind a blank. Single digits and "00" are a keypad's, and what is selected is typed over.
    static bool replacesValue(const Text &inserted);
    // A step has gone there, and nobody has clicked, typed or selected anything since.
    static bool isEnteredByStep();
    static int row(); // the portal's row that is entered as a whole or holds the field; 0: none
    static bool isRow();
    static RowWork rowWork();
    static void goOnCorrecting(); // here, too, though nothing was changed yet
    // The row is where its record is: others may have come or gone from elsewhere.
    static void followRow();
    static bool takesKeys(); // a field or a row, not a record between its fields

    static bool key(const KeyPress &key); // false: not for the field
    static bool isChoosing();             // a row of the list below it is chosen: the return key takes it
    static bool isAtWork();               // a person types or chooses: scripts wait for that
    static bool contains(Point16 point);  // the click is for click()
    static void click(const MousePress &press);
    static bool wheel(Point16 at, int distance); // false: not over a text that scrolls
    static void draw();                          // over the record that the window has just drawn
    static void idle();
    static void onTyping(std::function<void(Typing)> follow); // in texts; one listens

    // Changes by commands and scripts, as if typed; one undo step each. The code is an alert's, 0 when done.
    static int16_t insert(const FieldValue &value);
    static int16_t clearSelection();
    // Of a container; empty: nothing is in it afterwards. `home` as in contentsValue().
    static int16_t setContents(const Contents &contents, Document *home = nullptr);
    static void selectAll();
    static bool canUndo();
    static void undo(); // and again: does it again
    static void undoForGood();
    static int
    undoKind(); // what it was: 1 typing, 4 deleting, 5 format, 6 cut, 7 paste, 8 clearing; 0 nothing
    static bool isUndone(); // undo() does it again

    // The clipboard. Check boxes and menus give and take their whole value. Without a selection: 3000.
    static int16_t copy();
    static int16_t cut();
    static int16_t paste(bool withStyles);
    static int16_t pasteOnly(const std::vector<std::string> &types); // these parts, whatever else there is
    static bool canPaste();

    static bool canDragText(Point16 at); // a press there begins a drag, as far as the person wants such drags
    // Drags from anywhere. takesDrop(): whether they fit, asked while the mouse moves; `record`: the one that
    // the place is shown of. drop() returns at once; the field is entered then, and a refusal is told.
    static bool takesDrop(FieldHost &host, const RecordCursor &record, const FieldPlace &place,
                          const Parts &parts);
    // Shows in a text where a drop would go, until endDrop(). `box`: where the place is shown of the record.
    static void followDrop(FieldHost &host, const RecordCursor &record, const FieldPlace &place,
                           const Rect16 &box, Point16 at);
    static void endDrop();
    // `at`: from the place's corner, for it may be scrolled to.
    static void drop(FieldHost &host, const FieldPlace &place, Point16 at, const Parts &parts, int modifiers);

    // Containers: a file as what it holds, or a link to it, and what a double click does, with its name for a
    // menu; empty: nothing.
    static int16_t insertFile(const std::string &path, bool asLink = false);
    static Text toolOfContents();
    static void openContents();

    // Formats of the selection, or of what will be typed. Everything is in points, fonts are local ones;
    // masks are those of the edit record, and come back as what is the same everywhere. Only texts have
    // formats.
    static bool canFormat();
    static int16_t setStyle(int mask, CharStyle style, uint16_t without = 0); // faces that go
    static int16_t setParagraph(int mask, ParaStyle style);
    static int style(int mask, CharStyle &style);
    static int paragraph(int mask, ParaStyle &style);
};

// The faces of what is selected in a text.
struct Faces {
    uint16_t all = 0xFFFF, any = 0; // that all letters have, and that some have
};
Faces facesOf(const EditRecord &text);
void takeFaces(EditRecord &text, uint16_t faces); // from whatever letters have them

// What a key does in a text: see EditRecord::QTEKey. Absent: it is a command's, or nothing to a text.
struct TextKey {
    uint8_t character = 0;
    int modifiers = 0;
};
std::optional<TextKey> textKey(const KeyPress &key);

// What the folders above do with the contents of the container in edit: they play, open or edit them.
struct ContainerTools {
    std::function<bool(const Contents &)> open; // a double click; false: not of their kind. Empty ones too
    std::function<bool()> store;  // before the field is left, or a command runs; false: the user stays
    std::function<void()> closed; // it is left, stored or not
    std::function<void()> drawn;  // what is shown over it may have to move
    std::function<Text(const Contents &)> name =
        {}; // of what `open` does, for menus; empty: not of their kind
    // Puts a file, or a link to it, into the container in edit. An alert's number; nothing: not a file of
    // their kind.
    std::function<std::optional<int16_t>(const std::string &path, bool asLink)> file = {};
    std::function<void(const Contents &, Parts &)> drag = {}; // adds the file that other programs get of it
};
void addContainerTools(ContainerTools tools); // any may be missing

// What containers hold, as the clipboard and drags carry it.
Parts containerParts(const Contents &contents, const Document *home);
// Of other programs' forms the one they name first; empty: nothing that fits. `dotsFirst`: rather a picture
// than a drawing.
Contents contentsIn(const Parts &parts, bool dotsFirst = false);
bool fitsContainer(const Parts &parts); // files too
// What a drop brings, as long as it can be had: only what will be used, for others make each form when it is
// asked for.
Parts takenFrom(const Parts &parts, bool forContainer);

// Onto the clipboard, with what describes it to other programs.
void copyParts(Parts parts);
void describeCopies(std::function<void(Parts &)> describe);

// What commands, steps, buttons and dialogs work on: all of them ask here.
struct InUse {
    RecordCursor record; // the window's; through the row's relationship it gives the row's values
    std::optional<RecordCursor> row = {}; // of a portal, or another related record: while it is edited, or
                                          // its button does its work. On no record: the empty row
    int portal = -1, number = 0;          // the row's place; -1, 0: none
    bool isWhole = false;                 // it is the row itself, not a field in it

    bool isRowOf(const Bytes &relationship) const { return row && row->relationship() == relationship; }
};
InUse inUse(FieldHost &host);
// Changes data as an action of its own. Where that needs a file that is missing, or is of the former
// generation, it is asked for or converted, and the change is made again.
Failure inAction(const std::function<Failure()> &change);
// What was typed into an empty row begins its record, so that others can read it. False: it was refused.
bool beginTypedRow();
// A value for a field of the layout's file, or a related one, in the records in use. In an empty row it
// begins the record, which stays in use. Not in an Action.
Failure setInUse(FieldHost &host, const CatalogKey &field, const FieldValue &value);
// The key of what a portal shows in a row for `master`. Empty: no record, or no portal (-1).
Bytes recordInRow(FieldHost &host, const RecordCursor &master, int portal, int row);
// Before a click or a drop in a row of the portal that is shown of `master`: stores what was typed outside
// it. False: that was refused, or has brought another record to the row than the one that was seen there.
// Where rows have gone, `row` follows the empty one up.
bool storeBeforeRow(FieldHost &host, const RecordCursor &master, int portal, int &row);
// A button in a row was pressed: the row is in use until forgetRow(), unless a step enters another one. One
// that was just typed is begun first. False: there is no record.
bool useRow(FieldHost &host, int portal, int row);
void forgetRow();
// The rows that can be entered: those with records, and an empty one where a new record may be made.
int portalRowCount(FieldHost &host, int portal);

} // namespace fields
