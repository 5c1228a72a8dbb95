// What parts show on paper.
#pragma once

#include "runtime/pages/pages.h"

namespace pages {

// The walk's record, numbered as it is printed.
std::unique_ptr<Source> walkSource(const Walk &walk, int number);
// A record by itself.
std::unique_ptr<Source> singleSource(const RecordCursor &cursor);
// No record: fields without values, to be filled in by hand. `hasRows`: portals too have lines to write on.
std::unique_ptr<Source> emptySource(Document &document, bool hasRows = false);
// Whatever the layout shows, its fields have boxes or lines to write on.
void prepareForm(Layout &layout, EmptyFields style);

} // namespace pages
