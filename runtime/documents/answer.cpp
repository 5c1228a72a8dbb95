#include "runtime/documents/answer.h"

#include "runtime/documents/slots.h"

#include <map>

namespace documents {

int16_t errorOfEngine(int code) {
    static const std::map<int, int16_t> numbers{{engine::kOk, Fail::None},
                                                {engine::kCancelled, Fail::Stopped},
                                                {engine::kDamaged, Fail::NoSolution},
                                                {engine::kNotOurs, Fail::NoSolution},
                                                {engine::kDiskFull, Fail::CannotCreateFile},
                                                {engine::kTooManyFiles, Fail::TooManyFiles},
                                                {engine::kMissing, Fail::NoFile},
                                                {engine::kWriteProtected, Fail::NotChangeable},
                                                {engine::kOpenElsewhere, Fail::FileLocked}};
    const auto at = numbers.find(code);
    return at != numbers.end() ? at->second : int16_t(Fail::CannotOpenFile);
}

Failure engineFailure(const Text &about) {
    const int16_t code = errorOfEngine(EngineError());
    // It has failed, whatever the engine remembers of it.
    return {code ? code : int16_t(Fail::CannotOpenFile), {}, about};
}

} // namespace documents
