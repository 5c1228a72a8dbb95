// What objects and steps name by keys of their file: fields, relationships, value lists, scripts, layouts,
// fonts, formulas. One walk serves whoever notes the names and whoever puts another file's keys in their
// place.
#pragma once

#include "runtime/layouts/layouts.h"

namespace upkeep {
using namespace layouts;

enum class Named : uint8_t {
    Field, // as MakeCatalogKey() makes them
    Relationship,
    ValueList,
    Script,
    Layout,
    Font,   // two bytes: the file's number
    Formula // as toParameters(StepFormula) makes them
};
// May change the key. False: what it names is not there.
using EachKey = std::function<bool(Named kind, Bytes &key)>;

// Fields, portals and texts lose what is not there. Merged fields within texts have names already: see
// withMergedNames().
void eachKey(LaidObject &object, const EachKey &use);
// False: something is not there, and the step can't do its work. Another file's script is no name of this
// one.
bool eachStepKey(Step &step, const EachKey &use);
bool eachStepKey(LaidObject &button, const EachKey &use); // by the end of its group

} // namespace upkeep
