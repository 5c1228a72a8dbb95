// While a person or a script works in a portal, its rows keep their numbers and new ones come behind: a
// number that was taken before a store, or before a click, still means the same record afterwards.
//
// Only RecordCursor::inPortal() goes by that. Values, sums and lookups go by the true order all the time.
#pragma once

#include "runtime/records/cursor.h"

namespace records {

// From now on, and no longer than the master is in edit. A row stays as long as its record exists, even if it
// belongs to another master by now; another matching value in the master begins anew, unless the master is
// one of the rows.
void keepRows(const RecordCursor &master, const Bytes &relationship);
void releaseRows(const RecordCursor &master); // of all its relationships: they are in order again

// Saves a row in edit when the value that joins it to its master has changed: who counts the master's records
// counts without it. One that breaks its rules waits until it is left.
Failure saveMatch(RecordCursor row);
bool isGivenAway(const RecordCursor &row); // to another master, by what is in edit and typed, too

} // namespace records
