// Dialogs for the formats of values: of all selected fields that have them, or, with nothing selected, of new
// ones.
#pragma once

#include "runtime/design/editor.h"

namespace design {

enum class ValueKind : uint8_t { Number = 1, Date, Time, Picture };          // as in their menu
std::vector<ValueKind> valueKinds(const Editor &editor, Document &document); // that can be formatted now
bool askValueFormat(Editor &editor, Document &document, ValueKind kind);     // false: given up

} // namespace design
