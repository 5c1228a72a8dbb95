// Parts of a layout, as people define them.
#pragma once

#include "runtime/design/editor.h"
#include "runtime/dialogs/dialogs.h"

namespace design {

Text partName(int kind);
Text partLabel(Document &document, const LayoutPart &part); // with the field that a summary goes by

struct PartPlace {
    enum How {
        Anywhere,
        Before,
        Change
    } how = Anywhere; // a new one by its kind, or before one; or that one itself
    int index = -1;   // as many as there are: at the end
};
bool askPart(Document &document, const Layout &layout, PartPlace place, LayoutPart &part); // false: given up

// What people do with parts. Refusals are told.
void changeSelectedPart(Editor &editor, Document &document);
void removePartAsked(Editor &editor, int part, bool keepsObjects); // its room then goes to the part below
void movePartAsked(Editor &editor, int from, int to);
void setUpParts(Editor &editor, Document &document); // all of them, in a list

} // namespace design
