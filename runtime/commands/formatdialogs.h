// The dialogs for texts: characters, size, paragraphs, tab stops. Private to this folder.
#pragma once

#include "runtime/commands/commands.h"

namespace commands {

// In the order of their menus and of the dialogs' items.
constexpr int Sizes[] = {8, 9, 10, 11, 12, 14, 18, 24, 36, 48, 72};
constexpr int Alignments[] = {JustLeft, JustCentre, JustRight, JustFull};

// They change what is selected, and only what the person has changed in them: where letters or paragraphs
// differ, items are undecided. Cancelled: false, and nothing has changed.
bool textDialog();
bool paragraphDialog();
bool tabsDialog(int stop = 0);           // with that one chosen
std::optional<int> sizeDialog(int size); // 0: several

} // namespace commands
