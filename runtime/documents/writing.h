// Turns what a writing operation on a slot answers into a reason that can be handed on.
#pragma once

#include "runtime/documents/answer.h"
#include "runtime/documents/slots.h"

namespace documents {

inline Failure failureUnless(bool written) {
    if (written) return {};
    const int16_t code = EngineError();
    return {code ? code : int16_t(engine::kInputOutput), {}, {}};
}

} // namespace documents
