// The field and the row in use, as scripts show them, go from one row to the next and wait in it.
#pragma once

#include "runtime/fields/fields.h"

namespace fields {

// Brings the field in edit into sight, however far its record is away.
void scrollToField();

// Writes the row, and puts the rows of all portals in order. The window's record stays in edit. False: the
// user stays.
bool beginRowsAnew(FieldHost &host);

// What was typed counts from now on, and can still be undone. False: it was refused.
bool storeSoFar();

// What it answers brings the row in use back: a button's in any case, another one unless the person works in
// that portal by then.
std::function<void()> keepRow();
std::function<void()> putRowAside(); // the same, and takes it out of use, unless it is entered

} // namespace fields
