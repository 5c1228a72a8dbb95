// A relationship that is to lead to another file: keys of fields tell nothing there, so whatever reads
// through it goes on with the fields of the same names. Failed with 3065: the other file lacks one, and who
// needs it is told.
#pragma once

#include "runtime/records/sorting.h"

namespace upkeep {
using namespace records;

// In the Action that changes the relationship, before it is written.
Failure leadElsewhere(Document &document, const Bytes &relationship, Document &former, Document &next);

// The order of its records. What the other file lacks is left out all the same.
Failure followNames(SortOrder &order, const Text &relationship, Document &former, Document &next);

} // namespace upkeep
