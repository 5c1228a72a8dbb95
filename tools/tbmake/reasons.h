// What went wrong, in the words of whoever writes a source.
#pragma once

#include "runtime/documents/answer.h"

namespace maker {

std::string reason(const documents::Failure &failure);
// Of a formula that is not understood from `wrong` on; a function's foreign name is answered with its own.
std::string formulaReason(int16_t code, const std::string &wrong);

} // namespace maker
