// Functions that had other names, or their arguments in another order, in files of the former generation.
#pragma once

#include "platform/toolbox/locale.h"

namespace formulas {
using namespace toolbox;

struct FormerFormula {
    Text text;
    bool isUnstored = false; // it calls a function whose result cannot be kept
};
// `formats`: of the file, as people typed the formula in it.
FormerFormula formulaToday(std::string_view then, const IntlFormats &formats);
Text formulaThen(std::string_view today, const IntlFormats &formats);

} // namespace formulas
