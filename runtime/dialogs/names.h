// Names that nobody has yet.
#pragma once

#include "platform/toolbox/texts.h"

#include <functional>
#include <string>

namespace dialogs {
using namespace toolbox;

// The name with "copia" behind it, or with the next number when it has that; at most `longest` characters.
// With `taken` it goes on until the name is free, and asks for a shorter one when it has to; without, one
// round.
Text uniqueName(const Text &name, size_t longest, const std::function<bool(const Text &)> &taken = {});

// A path in the same folder with `suffix` behind the name, "Vini copia.tbp", then with 2, 3... until there is
// no such file. The name is shortened where the disk takes no longer one. Paths of this machine in UTF-8.
std::string uniqueFile(const std::string &path, const Text &suffix);

} // namespace dialogs
