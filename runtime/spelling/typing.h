// Misspelled words give a sign as soon as the next one begins. Private to this folder.
#pragma once

#include "runtime/spelling/spelling.h"

namespace spelling {

void followTyping();
void resumeTyping(); // after a check
// The one that gave a sign last, in the text that is being edited.
std::optional<std::pair<int, int>> typedWord(const EditRecord *edited);

} // namespace spelling
