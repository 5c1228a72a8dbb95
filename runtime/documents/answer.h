// What an operation on data answers: found, absent or failed.
//
//     Answer<FieldValue> value = getValue(cursor, field);
//     if (value.failed()) return value.failure();
//     if (value) use(*value);          // else there is none, which is no failure
#pragma once

#include "platform/toolbox/texts.h"
#include "runtime/documents/failures.h"
#include "runtime/documents/keys.h"

#include <optional>
#include <utility>

namespace toolbox {}
namespace documents {
using namespace toolbox;

// Why something did not work. The codes are those that alerts have texts for; a script sees them too.
struct Failure {
    Failure() = default;
    Failure(int16_t code, CatalogKey field = {}, Text about = {}, Text other = {})
        : code(code), field(std::move(field)), about(std::move(about)), other(std::move(other)) {}

    int16_t code = 0;  // see failures.h; 0: all went well
    CatalogKey field;  // that it is about, if any
    Text about;        // a name for the message: of a file, a field, a value
    Text other;        // a second one, where the message has room for it: who stands against it
    int16_t alert = 0; // that tells it in place of the code's own, with `about`

    explicit operator bool() const { return code != 0; }
    Failure told(int16_t by, Text with) const { // the same, by another alert
        Failure same = *this;
        same.alert = by;
        same.about = std::move(with);
        return same;
    }
};

int16_t errorOfEngine(int code); // a failure's number for the engine's, see engine::Error
// The last failure of the slot layer, as alerts number it. `about`: the file, mostly.
Failure engineFailure(const Text &about = {});
inline Failure failureUnless(bool done) {
    return done ? Failure() : engineFailure();
}

template <class T> class Answer {
public:
    Answer() = default; // absent
    Answer(T value) : m_value(std::move(value)) {}
    Answer(Failure failure) : m_failure(std::move(failure)) {}
    Answer(Fail::Number failure) : m_failure(failure) {} // never a value, whatever T is

    explicit operator bool() const { return m_value.has_value(); } // found
    bool failed() const { return bool(m_failure); }
    const Failure &failure() const { return m_failure; } // none when absent: returned, it hands on either
    T &operator*() { return *m_value; }
    const T &operator*() const { return *m_value; }
    T *operator->() { return &*m_value; }
    const T *operator->() const { return &*m_value; }
    T valueOr(T other) const { return m_value ? *m_value : std::move(other); }

private:
    std::optional<T> m_value;
    Failure m_failure;
};

} // namespace documents
