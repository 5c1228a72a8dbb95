// The dialog in which people write a formula.
#pragma once

#include "runtime/dialogs/dialogs.h"
#include "runtime/formulas/formulas.h"

namespace commands {

// False when they gave it up. The formula compiles.
bool askFormula(documents::Document &document, formulas::Formula &formula);

} // namespace commands
