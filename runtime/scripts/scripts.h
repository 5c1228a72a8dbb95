// A file's scripts: stored steps, run one after the other.
#pragma once

#include "runtime/commands/commands.h"

namespace scripts {
using namespace commands;

struct Step {
    uint8_t code = 0;
    uint32_t options = 0;
    Text name;        // its short parameter
    Bytes parameters; // its long one
};
struct Script {
    Bytes key; // empty: not stored yet
    Text name;
    bool inMenu = true;
    std::vector<Step> steps;
};
std::vector<std::pair<Bytes, Text>> scriptNames(Document &document); // in the order of the menu
Answer<Script> loadScript(Document &document, const Bytes &key);
Failure saveScript(Document &document, Script &script); // in an Action; gives a new one its key

// Runs it to its end, or until it pauses. The answer is that of the last step that failed.
Failure performScript(Document &document, const Bytes &key);
Failure performStep(Document &document, const Step &step); // a button's single step

bool isRunning();
bool isPaused();
void resume();
void halt(); // after the present step

} // namespace scripts
