// Records as text, as they are copied: the fields of the layout, in the order of the tab key.
#pragma once

#include "runtime/windows/windows.h"

namespace commands {
using namespace windows;

// The window's record, or all that it shows. Tabs lie between fields; each related record has a line of its
// own. Failed: without the right to export, or stopped.
Answer<Text> recordsAsText(DocumentWindow &window, bool all);

} // namespace commands
