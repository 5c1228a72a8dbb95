#include "runtime/documents/answer.h"

#include "runtime/documents/slots.h"

namespace documents {

static int16_t errorNumber(int16_t engineError) {
    switch (engineError) {
    case 0:
        return 0;
    case engine::kCancelled:
        return 1;
    case 1:
    case engine::kDiskFull:
        return 800;
    case 5:
        return 801;
    case engine::kOpenElsewhere:
    case -49:
        return 803;
    case 2:
        return 805;
    case engine::kDamaged:
        return 807;
    case engine::kTooManyFiles:
    case -41:
        return 814;
    case -35:
    case -37:
    case engine::kMissing:
        return 100;
    case -46:
    case -45:
    case engine::kWriteProtected:
        return 4003;
    default:
        return 802;
    }
}

Failure engineFailure(const Text &about) {
    const int16_t code = errorNumber(EngineError());
    return {code ? code : int16_t(802), {}, about}; // it has failed, whatever the engine remembers of it
}

} // namespace documents
