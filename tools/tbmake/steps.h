// Steps of scripts and of buttons.
#pragma once

#include "runtime/documents/scripts.h"
#include "tools/tbmake/statements.h"

namespace maker {

Step readStep(Place &place, const Line &line); // a single one, as buttons have it

} // namespace maker
