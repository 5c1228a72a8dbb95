// The scripts of a file, as they are stored. What their steps do is told in runtime/scripts.
#pragma once

#include "runtime/documents/document.h"

namespace documents {

struct Step {
    enum Option : uint32_t { // what all steps understand alike
        InField = 0x1,       // `name` is a field: gone to first, or read
        HasFile = 0x8,
        HasName = 0x10,
        WithoutDialog = 0x20,
        RestoresSettings = 0x40, // that are stored with the script
        SelectsAll = 0x1000,
        HasParameters = 0x4000
    };
    uint8_t code = 0; // 1 to 114
    uint32_t options = 0;
    Text name;        // a key or a choice, at most 15 bytes; by step
    Bytes parameters; // of any length: a text, a formula; by step
    Bytes file;       // reference to a file

    bool operator==(const Step &) const = default;
};

struct Script {
    Bytes key; // empty: not stored yet
    Text name;
    bool inMenu = true;
    std::vector<Step> steps;
};

struct ScriptName {
    Bytes key;
    Text name;
    bool inMenu = true;
};
std::vector<ScriptName> scriptNames(Document &document);       // in the order of the menu
Bytes scriptByName(Document &document, std::string_view name); // empty when there is none
Answer<Script> loadScript(Document &document, const Bytes &key);
// In an Action. A new one gets its key and comes last. Settings stored with it stay.
Failure saveScript(Document &document, Script &script);
Failure deleteScript(Document &document, const Bytes &key);

Text stepName(int code); // as people read it; empty for an unknown one

// Steps name their partners, the end of a loop or of a condition, by this.
Bytes stepKey(size_t index); // from 0
size_t stepPlace(const Bytes &key); // and back; beyond every script for what is no such key

// The long parameter of steps that work out a formula: the type of its result, the formula as entered and
// compiled.
struct StepFormula {
    uint8_t type = 0;
    Bytes text, code;
};
Bytes toParameters(const StepFormula &formula);
bool fromParameters(std::string_view parameters, StepFormula &formula);

} // namespace documents
