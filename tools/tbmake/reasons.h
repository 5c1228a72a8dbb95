// What went wrong, in the words of whoever writes a source.
#pragma once

#include "runtime/documents/answer.h"

namespace maker {

std::string reason(const documents::Failure &failure);

} // namespace maker
