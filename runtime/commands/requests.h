// What other commands ask about the requests of find mode.
#pragma once

#include "runtime/commands/commands.h"

namespace commands {

// Asks once each time that find mode is entered, when somebody adds many requests, or criteria that all must
// hold: the two are easily confused.
bool wantsAnotherRequest(DocumentWindow &window);

} // namespace commands
