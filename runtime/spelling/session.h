// The check that is going on. Private to this folder.
#pragma once

#include "runtime/spelling/dictionaries.h"

namespace spelling {

bool isChecking();

} // namespace spelling
