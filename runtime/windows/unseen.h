// Files that people have closed, and that are open again for what other windows show of them.
#pragma once

#include <string>

namespace windows {

// Before such a file is replaced; the other windows fetch what they lack afterwards.
void closeUnseen(const std::string &path);

} // namespace windows
