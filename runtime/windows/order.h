// Which file's window comes up when another one goes back.
#pragma once

#include "runtime/windows/windows.h"

namespace windows {

// Files behind tabs cannot be minimised: the one that was in front before comes there instead, and this one
// stays behind until somebody wants it. False: no other was in front yet, and it stays.
bool showFormer(DocumentWindow &window);

} // namespace windows
