// Stored calculations, where something that they read has changed. Private to this folder.
#pragma once

#include "runtime/records/state.h"

namespace records {

// `changed`: the repetition that did; 0: any. It is worked out, with those before it that never were; what
// lies beyond all that the calculation reads is emptied. The others stay as they are: they may tell a time,
// or a number drawn by chance. `changed` becomes 0 when another one has a new value too.
Failure recalculate(const Held &held, int &changed);

// What was worked out, into the record's edit; nothing when there is no value.
Failure putResult(const Held &held, const Answer<FieldValue> &result);
bool isBlank(const Held &held); // as stored

} // namespace records
