// Keeps two parts of the program from changing the same thing of a file at once: a record, a layout, the
// passwords.
//
//     Answer<KeyLock> lock = lockKey(document, recordKey, LockMode::Edit);
//     if (!lock) return lock.failure();     // 301, with the name of whoever holds it
//
// A lock on a key holds for all below it too. It goes with its object, and with the file.
#pragma once

#include "runtime/documents/document.h"

namespace documents {

enum class LockMode : uint8_t {
    Shared = 0, // with others that are shared, or one that updates
    Update = 1, // reads now, and will change
    Edit = 2    // nobody else
};

class KeyLock {
public:
    KeyLock(KeyLock &&other) noexcept;
    KeyLock &operator=(KeyLock &&other) noexcept;
    ~KeyLock();

    Failure change(LockMode mode); // refused: it stays as it was

private:
    friend Answer<KeyLock> lockKey(Document &, const Bytes &, LockMode);
    KeyLock(int document, int number) : m_document(document), m_number(number) {}
    int m_document, m_number; // 0: moved away
};

Answer<KeyLock> lockKey(Document &document, const Bytes &key, LockMode mode);

} // namespace documents
