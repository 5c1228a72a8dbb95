// The one field that is being edited in the whole program, and the ways into it and out of it.
//
// A window lends it its canvas and its places (FieldHost) and hands it keys and clicks. While it is open, the record
// layer reads the live text. Everything that may disturb it asks leave() first, and stays when that is refused.
#pragma once

#include "platform/toolbox/windows.h"
#include "runtime/dialogs/dialogs.h"
#include "runtime/layouts/layouts.h"

namespace fields {
using namespace layouts;
using namespace resources;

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
    virtual bool scrollTo(const Rect16 &rect) = 0;       // makes it visible
    virtual void redraw(const Rect16 &rect) = 0;
    virtual bool findMode() = 0;
};

class ActiveEdit {
public:
    // Leaves what was edited before. False: the user stays there, or the place cannot be entered (told already).
    static bool enter(FieldHost &host, const FieldPlace &place, const MousePress *press = nullptr);
    // False: the user stays; field, text and selection are as before.
    static bool leave(Leave how = Leave::Record);
    static void revert(); // the record as it was; nothing is edited afterwards
    // The next place in tab order, round from the last to the first.
    static bool enterNext(FieldHost &host, bool forward);

    static bool isActive();
    static FieldHost *host(); // null when nothing is edited
    static FieldPlace place();
    static CatalogKey field();
    static EditRecord *text(); // null for fields without a text: check boxes, containers
    static bool isWritable();

    static bool key(const KeyPress &key); // false: not for the field
    static void click(const MousePress &press);
    static void draw(); // over the record that the window has just drawn
    static void idle();

    // Changes by commands and scripts, as if typed; one undo step each. The code is an alert's, 0 when done.
    static int16_t insert(const FieldValue &value);
    static int16_t clearSelection();
};

} // namespace fields
