// What formulas can ask about windows, layouts and scripts. Private to this folder.
#pragma once

namespace scripts {

void addStatusFunctions();

} // namespace scripts
