// The dialogs for texts: characters, size, paragraphs, tab stops. Private to this folder.
#pragma once

#include "runtime/commands/commands.h"

namespace commands {

// They change the selection of the field in edit. Cancelled: false, and nothing has changed.
bool textDialog();
bool paragraphDialog();
bool tabsDialog();
std::optional<int> sizeDialog(int size);

} // namespace commands
