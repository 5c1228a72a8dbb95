// A file's scripts: stored steps, run one after the other.
#pragma once

#include "runtime/commands/commands.h"

namespace scripts {
using namespace commands;

// Stored scripts and their steps: runtime/documents/scripts.h.

// Runs it to its end, or until it pauses. The answer is that of the last step that failed.
Failure performScript(Document &document, const Bytes &key);
Failure performStep(Document &document, const Step &step); // a button's single step

bool isRunning();
bool isPaused();
void resume();
void halt(); // after the present step

} // namespace scripts
