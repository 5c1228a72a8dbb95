// The edit itself, as the files of this folder share it. Private to them.
#pragma once

#include "platform/toolbox/clipboard.h"
#include "runtime/fields/fields.h"

#include <cmath>

namespace fields {

// Last kinds of change, see noteUndo().
enum class Undo : uint8_t {
    Nothing = 0,
    Typing = 1,
    Deleting = 4,
    Format = 5,
    Cut = 6,
    Paste = 7,
    Clearing = 8
};

// What belongs to one entry into a field or a row, and goes with it.
struct Entry {
    enum Kind : uint8_t { Nothing, Typed, Buttons, Menu, Container, Row };

    Kind kind = Nothing;
    FieldPlace place;
    CatalogKey field; // as named from the last record
    FieldDefinition definition;
    Document *home = nullptr; // holds the field
    bool writable = false, modified = false;
    uint32_t usedAt = 0;     // when a person has clicked there or typed last; 0: not yet
    int quickKeys = 0;       // that came right behind another one, in a row
    bool isByStep = false;   // see isEnteredByStep()
    Text before;             // what the text was when it was loaded, or stored last
    bool isByScript = false; // what was changed since then, or some of it

    // Check boxes and menus keep their value in it too, undrawn.
    std::unique_ptr<EditRecord> text;
    int scrollMaximum = 0, scrolled = 0; // of a field with a scroll bar
    Point16 corner;                      // of the field when the text was placed...
    Rect16 area;                         // ...and where records were shown

    struct {
        Undo last = Undo::Nothing;
        bool clicked = false; // since then: typing begins a new step
        bool done = false;    // taken back
        StyledText text;
        std::pair<int, int> selection;
        CharStyle typing;  // of what is typed next, where nothing is selected
        Contents contents; // of a container, before
        // Check boxes and menus store at once, with what follows in other fields: that is taken back, too.
        Followers before, left;
        bool isGoingBack = false;
    } undo;

    // Value lists
    std::vector<Choice> choices;
    Text noChoices;   // said in their place
    int current = -1; // among them, for the keys
    Text letters;     // typed quickly, to find one
    Text found;       // the value marked in the list below the field; known also once that has closed
    uint32_t lettersAt = 0;
    bool pending = false; // list or menu open as soon as there is time
};

struct Edit : LiveField, Entry {
    struct Open {
        RecordCursor cursor;
        bool inEdit = false;      // a new row's record begins when something is typed
        bool isCorrected = false; // an old row that was changed, or that somebody came to from such a one
    };

    FieldHost *host = nullptr;
    std::vector<Open> records;           // of the window, then the related one that holds the field
    int entries = 0;                     // how often a field or a row was entered
    int begun = 0;                       // how many empty rows have become a record...
    std::vector<RecordCursor> lastBegun; // ...and the last ones, with duplicates, all below the same record
    CatalogKey refused;                  // a value that the person wants to correct
    RecordCursor doomed;                 // about to be deleted: nothing is asked about it

    RecordCursor &record() { return records.back().cursor; }
    const LayoutObject &object() const { return host->layout().objects[size_t(place.object)]; }
    const ObjectData &data() const { return host->layout().objects[size_t(place.object)].data; }
    const FieldFormat &format() const { return data().field; }
    double zoom() const { return host->drawing().zoom; }
    bool isGlobal() const { return definition.storageKind == FieldDefinition::Global; }
    bool isText() const { return definition.dataType == TextType; }
    bool hasList() const { return kind == Typed && object().displayStyle == PopupList && writable; }
    bool hasLines() const;                // it is high enough for texts of several lines
    bool isValue() const;                 // it is typed anew rather than continued
    bool isSelected() const;              // all of it, or there is nothing yet
    bool isName(const Text &typed) const; // nobody's number has letters: it is a row's name
    ParaStyle paragraph() const;          // as the layout has them, in points

    bool holds(const RecordCursor &cursor, const CatalogKey &key) override;
    StyledText meant() const; // by what was typed
    FieldValue typed();       // as it is to be stored
    FieldValue value() override;
    std::optional<FieldValue> truthValue(const Text &typed) const; // 1 or 0, for the format's words
    std::optional<FieldValue> signedNumber(const Text &typed);     // as people write amounts below zero
    void stored() override;
};
Edit &edit();

struct Unhooked { // while it lives, the record layer reads and writes the record itself
    Unhooked() { setLiveField(nullptr); }
    ~Unhooked() {
        if (edit().text && edit().writable) setLiveField(&edit());
    }
};

// Drawing stays where records are shown. A field whose row was scrolled away draws nothing.
class Clipped {
public:
    Clipped();

private:
    Saver m_saver;
};

Edit::Kind kindOf(const LayoutObject &object, const FieldDefinition &definition);
// Stores what was typed. False: it was refused, and the user goes on with it.
bool storeTyped(bool endsUndo = true);
// Stores in a record that is in edit; within an Action. An empty row's record begins with it: once that is
// committed, keepBegun() makes it the one in edit.
bool isNewRow(const RecordCursor &record);
int numberOfRow(const RecordCursor &row); // 0: it is none of the portal's
void rowEntered(); // behind each way into a field or a row: a script is in that row from now on
Failure storeInEdit(RecordCursor &record, const CatalogKey &field, const FieldValue &value,
                    const Check &check = {});
void keepBegun(const RecordCursor &record);
// The window's record, if it is new, outlasts a kill from now on, as if it had been typed into. Not in an
// Action.
void saveNew(FieldHost &host);
void startEditing(const MousePress *press); // once the place is known
void load();                                // the stored value, into the text
// A value as the text has it: people may see the formats of their computer, not the file's.
StyledText asTyped(FieldValue value);
// Keeps the text for undo(). Typing goes on as one step until something else happens.
void noteUndo(Undo kind);
void tellTyping(Typing what); // to whoever follows it
// Runs a change of the text and redraws what it covered or uncovers.
void changeText(const std::function<void()> &change);
// After a change by something else than a key. Check boxes and menus store at once.
void changed();
// A whole step: changes what is selected, or everything where nothing can be.
void changeSelection(Undo kind, const std::function<void()> &change);
void drawText();
void follow();    // keeps the text where its field is on the canvas
bool isRowSeen(); // of the field's portal; true in none
void showField(); // where a person has scrolled away from it
void drawRow();

// ---- Clipboard and drags
Parts partsInEdit(); // what is selected, or all that the field holds; none when there is nothing
Parts partsToDrag(); // pictures, sounds and films as files too
int16_t putParts(const Parts &parts, bool withStyles);  // in its place; an alert's number
StyledText textOf(const Parts &parts, bool withStyles); // as the field in edit can hold it
void undoContents();
bool dragFrom(const MousePress &press); // false: it is a click

// ---- Containers (containertools.cpp)
std::vector<ContainerTools> &containerTools();
Answer<Contents> contentsInEdit(); // empty ones, too

// The bar at the right edge of a scrolling field, see EditCallbacks::control.
bool hasScrollBar();
void controlScrollBar(int operation, int maximum, int value, Point16 point);

// ---- Value lists (choices.cpp)
void loadChoices();
// How well a choice fits what was typed to find it: 3 the whole value, 2 the value's beginning, 1 that of
// what is shown, such as the name behind a customer's number; 0 not at all.
int fitOf(const Choice &choice, const Text &typed);
QFont listFont(); // the field's, as it is shown
int firstHeld();  // the first choice that is the field's value; else 0
// The one place that opens a list or menu by itself: for a person who has come there by a click or a key, or
// is sent back to correct a value. Else it waits for a letter, an arrow or a click.
void openSoon();
void openPending();
bool choiceKey(const KeyPress &key); // of check boxes, radio buttons and menus
void clickChoice(const MousePress &press);
void drawChoice(); // the one that the keys are on
void openMenu();
void editChoices(); // the author's values, in a dialog

// ---- The list below a field (popuplist.cpp)
void openList(bool selectAll);
void placeList(); // the field has moved
void closeList();
bool isListOpen();
bool listKey(const KeyPress &key); // true: the list has used it
void followTyping();               // after each change of the text
void followCaret();                // the list closes once it has left what was typed to find a row

} // namespace fields
