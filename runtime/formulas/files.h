#pragma once

#include "runtime/formulas/formulas.h"

#include <map>

namespace formulas {

// By opcode; those of the status function by -selector.
std::map<int, Function> fileFunctions();

} // namespace formulas
