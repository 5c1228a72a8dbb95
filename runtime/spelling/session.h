// One check, with the library's dialog. Private to this folder.
#pragma once

#include "runtime/spelling/dictionaries.h"

namespace spelling {

enum class Scope { Word, Selection, Record, AllRecords };

// `word`: where it is in the text that is being edited, for Scope::Word.
Failure check(DocumentWindow &window, Scope scope, std::pair<int, int> word = {});
bool isChecking();

} // namespace spelling
