// Which records a file shows, and in which order.
#pragma once

#include "runtime/records/cursor.h"

namespace records {

// AllRecords, or FoundSetList while only some are shown. Both outlast the closing of the file.
Bytes shownList(Document &document);
// These three leave the records unsorted; all of them keep their order when they are shown already.
Failure showAllRecords(Document &document);
Failure showFoundSet(Document &document, const std::vector<Bytes> &records); // in any order
Failure showOmitted(Document &document);                                     // those that are not shown now
// How often these have chosen what is shown; to omit some of it is no choice.
int choicesOf(Document &document);
// Takes records out of what is shown, from the cursor's on; it comes to stand on the next one.
Failure omitRecords(RecordCursor &cursor, int count);

std::vector<Bytes> recordsOf(Document &document, const Bytes &list); // in the list's order
// Writes a list of any name. Whoever writes one in another way tells listChanged().
Failure writeList(Document &document, const Bytes &list, const std::vector<Bytes> &records);
void listChanged(Document &document, const Bytes &list);

// Told by windows: its values are those that fields of new records may begin with.
void setLastVisited(Document &document, const Bytes &record);
// Told when a person begins to work in a record. From the one before that its values can be inserted, into
// requests from the last one itself; empty when there was none.
void setLastEntered(Document &document, const Bytes &record);
Bytes lastEntered(Document &document, bool before);

// The sorted order of what is shown, a key list under [8]. Changed: records or values have come since.
enum class SortState : uint8_t { Unsorted = 0, Sorted = 1, Changed = 2, Unknown = 255 };
SortState sortState(Document &document);
Failure setSortState(Document &document, SortState state); // Unsorted removes the order
// What a sort has made may still be in memory only: whoever changes or copies its pages calls this first. In
// an action.
Failure writeSortedOrder(Document &document);

// Find requests. There is always one at least.
Failure resetRequests(Document &document);
bool hasCriteria(Document &document);

} // namespace records
