// Other programs don't heed the lock of an open file, and may write another one over it.
#pragma once

#include "platform/engine/engine.h"

namespace engine {

// Whether that has happened. From then on nothing is written to the file: what was put into it is seen until
// it closes, and can be copied to another one.
bool isOverwritten(const Cursor &cursor);

} // namespace engine
