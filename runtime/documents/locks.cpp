#include "runtime/documents/locks.h"

#include <map>
#include <utility>

namespace documents {
namespace {

struct Locks {
    explicit Locks(Document &) {}

    struct Lock {
        Bytes key;
        LockMode mode;
    };
    std::map<int, Lock> held;
    int last = 0;
};

bool clash(LockMode a, LockMode b) {
    return a == LockMode::Edit || b == LockMode::Edit || (a == LockMode::Update && b == LockMode::Update);
}

// Keys are whole elements with their lengths, so one lies below another when it begins with it.
bool overlap(const Bytes &a, const Bytes &b) {
    return a.starts_with(b) || b.starts_with(a);
}

Failure refusal(Document &document, const Locks::Lock &wanted, int except) {
    for (const auto &[number, lock] : document.state<Locks>().held)
        if (number != except && clash(lock.mode, wanted.mode) && overlap(lock.key, wanted.key))
            return {301, {}, document.userName()};
    return {};
}

} // namespace

KeyLock::KeyLock(KeyLock &&other) noexcept
    : m_document(std::exchange(other.m_document, 0)), m_number(std::exchange(other.m_number, 0)) {}

KeyLock &KeyLock::operator=(KeyLock &&other) noexcept {
    std::swap(m_document, other.m_document);
    std::swap(m_number, other.m_number);
    return *this;
}

KeyLock::~KeyLock() {
    if (Document *document = documentById(m_document)) document->state<Locks>().held.erase(m_number);
}

Failure KeyLock::change(LockMode mode) {
    Document *document = documentById(m_document);
    if (!document) return {301, {}, {}};
    Locks::Lock &lock = document->state<Locks>().held.at(m_number);
    if (Failure failure = refusal(*document, {lock.key, mode}, m_number)) return failure;
    lock.mode = mode;
    return {};
}

Answer<KeyLock> lockKey(Document &document, const Bytes &key, LockMode mode) {
    if (Failure failure = refusal(document, {key, mode}, 0)) return failure;
    Locks &locks = document.state<Locks>();
    locks.held[++locks.last] = {key, mode};
    return KeyLock(document.id(), locks.last);
}

} // namespace documents
