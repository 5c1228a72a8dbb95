// The field and the row in use, as scripts show them, go from one row to the next and wait in it.
#pragma once

#include "runtime/fields/fields.h"

namespace fields {

// Brings the field in edit into sight, however far its record is away.
void scrollToField();

// Writes the row, and puts the rows of all portals in order. The window's record stays in edit. False: the
// user stays.
bool beginRowsAnew(FieldHost &host);

// Who works in this row fills new ones.
void rowBegun(const RecordCursor &row);

// What was typed counts from now on, and can still be undone. False: it was refused.
bool storeSoFar();

// What it answers brings a script back to its row, or to another one that a person has entered meanwhile.
std::function<void()> keepRow();
// The script is in no row any more, or in its button's again, unless that is the one that has gone.
void leaveRow(const RecordCursor &gone = {});

} // namespace fields
