#include "runtime/documents/action.h"

#include "runtime/documents/document.h"
#include "runtime/documents/sharedfiles.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace documents {
namespace {

Action *innermost = nullptr;

std::vector<Observer *> &observers() {
    static auto &all = *new std::vector<Observer *>; // outlives files that are still open at the end
    return all;
}

// An observer may go, or another one come, while it is told.
template <class Tell> void tellAll(Tell tell) {
    const std::vector<Observer *> told = observers();
    for (Observer *observer : told) {
        if (std::ranges::count(observers(), observer)) tell(*observer);
    }
}

} // namespace

Observer::Observer() {
    observers().push_back(this);
}

Observer::~Observer() {
    std::erase(observers(), this);
}

void tellOpened(Document &document) {
    tellAll([&](Observer &observer) { observer.opened(document); });
}

void tellClosing(Document &document) {
    tellAll([&](Observer &observer) { observer.closing(document); });
}

void tellChanged(const std::vector<Change> &changes) {
    if (!changes.empty()) tellAll([&](Observer &observer) { observer.changed(changes); });
}

Action::Action() : m_outer(nullptr) {
    m_shared = !innermost && sharedFiles();
    if (m_shared) m_failure = sharedFiles()->begin();
    m_outer = std::exchange(innermost, this);
    static int64_t last = 0;
    m_id = ++last;
}

// What begins after a commit is an action of its own, even while this object still stands.
void Action::leave() {
    if (innermost != this) {
        std::fputs("An action ended before the one inside it.\n", stderr);
        std::abort();
    }
    innermost = m_outer;
}

Action::~Action() {
    if (m_committed) return;
    leave();
    m_transaction.takeBack();
    while (!m_undos.empty()) {
        m_undos.back()();
        m_undos.pop_back();
    }
    if (m_shared && sharedFiles()) sharedFiles()->end(false);
    if (!m_joined) return;
    std::vector<Change> taken;
    for (const Document *document : openDocuments())
        taken.push_back({Change::TakenBack, document->id(), {}, {}});
    tellAll([&](Observer &observer) { observer.changed(taken); });
}

Action *Action::current() {
    return innermost;
}

void Action::join(const FileSlot &slot) {
    if (m_outer) m_outer->join(slot); // first: transactions on one file end in the reverse order
    m_transaction.join(slot);
    m_joined = m_joined || slot.isOpen();
}

void Action::note(Change change) {
    const std::hash<Bytes> hash;
    const size_t name = hash(change.key) * 31 + hash(change.field.field) * 7 + size_t(change.kind);
    const auto [first, last] = m_places.equal_range(name);
    if (std::any_of(first, last, [&](const auto &place) { return m_changes[place.second] == change; }))
        return;
    m_places.emplace(name, m_changes.size());
    m_changes.push_back(std::move(change));
}

void Action::whenTakenBack(std::function<void()> undo) {
    m_undos.push_back(std::move(undo));
}

Failure Action::commit() {
    if (m_failure) return m_failure;
    if (m_shared && sharedFiles())
        if (Failure failure = sharedFiles()->commit(m_changes)) return failure;
    if (!m_transaction.commit()) return engineFailure();
    m_committed = true;
    leave();
    if (m_shared && sharedFiles()) sharedFiles()->end(true);
    if (m_outer) {
        for (Change &change : m_changes)
            m_outer->note(std::move(change));
        std::ranges::move(m_undos, std::back_inserter(m_outer->m_undos));
    } else {
        tellChanged(m_changes);
    }
    return {};
}

} // namespace documents
