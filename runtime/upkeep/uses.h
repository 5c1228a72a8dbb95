// Who needs what: the one walk over all that a solution's design names by keys, in definitions, scripts and
// layouts. Settings that a script no longer works with count for nothing, nor does one field among all that
// it exports.
//
//     // Before asking a person:
//     if (Failure failure = mayDelete(document, Named::Layout, key)) return failure;
#pragma once

#include "runtime/upkeep/named.h"

namespace upkeep {

struct Use {
    enum By : uint8_t { Field = 1, Relationship, ValueList, Script, Layout };
    enum As : uint8_t {
        Value,   // in a formula, a look-up, a summary, a step
        Match,   // on either side of a relationship
        Choices, // of a value list
        Order,   // to sort by: of a script or a relationship
        Requests,
        Import, // only where it is imported
        Export,
        Shown // on a layout, which does without
    };
    By by = Field;
    As as = Value;
    Bytes user;               // its key
    Text name;                // and name
    Document *home = nullptr; // whose keys are named, from where relationships lead on; null: it is not open
};

// `use` may put another key in the place of one: it is stored then, in an Action.
using EachUse = std::function<void(const Use &use, Named kind, Bytes &key)>;
Failure eachUse(Document &document, const EachUse &use);

// Whoever can't do without it, in every open file. Those of other files have names like "Fatture::Chiudi".
std::vector<Use> usesOf(Document &document, Named kind, const Bytes &key);
Text userText(const Use &use); // "lo script “Chiudi”"

// Why a field, a relationship, a value list or a layout has to stay, if so (3050 to 3052, 3060 to 3063).
Failure mayDelete(Document &document, Named kind, const Bytes &key);

} // namespace upkeep
