// Stored calculations, where something that they read has changed. Private to this folder.
#pragma once

#include "runtime/records/state.h"

#include <set>

namespace records {

// `due`: the repetitions that something read has changed in; 0: any. They are worked out, with those before
// them that never were; what lies beyond all that the calculation reads is emptied. The others stay as they
// are: they may tell a time, or a number drawn by chance. `changed` gets those that have another value then.
Failure recalculate(const Held &held, const std::set<int> &due, std::set<int> &changed);

// What was worked out, into the record's edit; nothing when there is no value.
Failure putResult(const Held &held, const Answer<FieldValue> &result);
bool isBlank(const Held &held); // as stored

} // namespace records
