#include "runtime/documents/sharedfiles.h"

#include "runtime/documents/document_data.h"

#include <algorithm>
#include <map>
#include <utility>

namespace documents {
namespace {

SharedFiles *shared = nullptr;

struct Locks {
    explicit Locks(Document &) {}
    std::map<int, Bytes> held;
    int last = 0;
    std::vector<OthersLock> others;
};

// Keys are whole elements with their lengths, so one lies below another when it begins with it.
bool overlap(const Bytes &a, const Bytes &b) {
    return a.starts_with(b) || b.starts_with(a);
}

} // namespace

void setSharedFiles(SharedFiles *files) {
    shared = files;
}

SharedFiles *sharedFiles() {
    return shared;
}

bool isOnHost(const Document &document) {
    return OpenFiles::data(const_cast<Document &>(document)).onHost;
}

Failure makeAlone(Document &document) {
    if (isOnHost(document)) return {Fail::OnlyOnHost, {}, document.title()};
    return shared ? shared->waitForOthers(document) : Failure();
}

KeyLock::KeyLock(KeyLock &&other) noexcept
    : m_document(std::exchange(other.m_document, 0)), m_number(std::exchange(other.m_number, 0)) {}

KeyLock &KeyLock::operator=(KeyLock &&other) noexcept {
    std::swap(m_document, other.m_document);
    std::swap(m_number, other.m_number);
    return *this;
}

KeyLock::~KeyLock() {
    Document *document = documentById(m_document);
    if (!document) return;
    document->state<Locks>().held.erase(m_number);
    if (shared && !Action::current()) Action().commit(); // the others hear of it
}

Failure lockedByOthers(Document &document, const Bytes &key) {
    if (!shared) return {};
    for (const OthersLock &lock : document.state<Locks>().others)
        if (overlap(lock.key, key)) return {Fail::RecordInUse, {}, lock.user};
    return {};
}

Answer<KeyLock> lockKey(Document &document, const Bytes &key, Fail::Number refusal) {
    Locks &locks = document.state<Locks>();
    const int number = ++locks.last;
    if (!shared) {
        locks.held[number] = key;
        return KeyLock(document.id(), number);
    }
    Action action; // the turn: nobody else asks now
    if (Failure failure = lockedByOthers(document, key)) {
        failure.code = refusal;
        return failure;
    }
    locks.held[number] = key;
    if (Failure failure = action.commit()) {
        locks.held.erase(number);
        return failure;
    }
    return KeyLock(document.id(), number);
}

void loseHost(Document &document) {
    OpenFiles::data(document).readOnly = true;
    document.state<Locks>().others.clear();
    tellChanged({{Change::TakenBack, document.id(), {}, {}}});
}

std::vector<Bytes> heldKeys(Document &document) {
    std::vector<Bytes> keys;
    for (const auto &[number, key] : document.state<Locks>().held)
        keys.push_back(key);
    return keys;
}

void setOthersLocks(Document &document, std::vector<OthersLock> locks) {
    document.state<Locks>().others = std::move(locks);
}

} // namespace documents
