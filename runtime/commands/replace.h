// What Replace puts into a field, as a script's step keeps it.
#pragma once

#include "runtime/documents/scripts.h"

namespace commands {
using namespace documents;

struct Replacement {
    enum Kind : uint8_t { Contents = 0, Serials = 1, Formula = 2 };
    uint8_t unused = 0;
    uint8_t kind = Contents;
    bool keepsNext = false; // the field's next new record goes on behind the last number
    bool asField = true;    // numbers go on as the field's own do
    int32_t step = 1;
    Text first = "1";
    StepFormula formula; // without code: none
};
Bytes toStored(const Replacement &replacement);
bool fromStored(std::string_view stored, Replacement &replacement); // false, and unchanged, for a damaged one

} // namespace commands
