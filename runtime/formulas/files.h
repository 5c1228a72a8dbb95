// What formulas can ask about open files. The folders above answer in the same way for what they know.
#pragma once

#include "runtime/formulas/formulas.h"

#include <map>

namespace formulas {

constexpr int keyOf(Asks function) {
    return int(function);
}
constexpr int keyOf(Tells what) {
    return -int(what);
}
// By their keys.
std::map<int, Function> fileFunctions();

// What such functions are made of: results in the formats of the call's file, and what their arguments name.
FieldValue textResult(const Call &call, const Text &text);
FieldValue numberResult(const Call &call, double number);
Text lineOf(const Call &call, size_t argument); // the first one
Document *fileOf(const Call &call); // that the first argument names, the nearest one; null when none is open

template <class List, class Name> // one line for each
FieldValue linesResult(const Call &call, const List &list, const Name &name) {
    Text all;
    for (const auto &item : list)
        all += (&item == &*list.begin() ? "" : "\r") + name(item);
    return textResult(call, all);
}

} // namespace formulas
