// Which fields the tab key passes by, in layouts that are drawn or made from a text.
#pragma once

#include "runtime/layouts/layouts.h"

namespace layouts {

// What is typed into a related field changes that record for all who show it. While people browse, the tab
// key passes by those that stand outside portals in `layout` and did not in `before`, until a person numbers
// them or moves them into a portal. Between two calls of arrange(); saveLayout() is one.
void passRelated(const Layout &before, Layout &layout);

// With these among the others: where nothing else can be entered, in find mode, and to copy records.
std::vector<TabPlace> wholeTabOrder(const Layout &layout);

} // namespace layouts
