#include "runtime/documents/action.h"

#include "runtime/documents/document.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace documents {
namespace {

Action *innermost = nullptr;

std::vector<Observer *> &observers() {
    static std::vector<Observer *> all;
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

struct Action::Part {
    explicit Part(const FileSlot &slot) : slot(slot), transaction(slot) {}
    FileSlot slot;
    DBTransaction transaction;
};

Action::Action() : m_outer(std::exchange(innermost, this)) {}

Action::~Action() {
    if (innermost != this) {
        std::fputs("An action ended before the one inside it.\n", stderr);
        std::abort();
    }
    innermost = m_outer;
    if (m_committed) return;
    const bool wrote = !m_parts.empty();
    while (!m_parts.empty()) m_parts.pop_back();
    while (!m_undos.empty()) {
        m_undos.back()();
        m_undos.pop_back();
    }
    if (!wrote) return;
    std::vector<Change> taken;
    for (const Document *document : openDocuments()) taken.push_back({Change::TakenBack, document->id(), {}, {}});
    tellAll([&](Observer &observer) { observer.changed(taken); });
}

Action *Action::current() {
    return innermost;
}

void Action::join(const FileSlot &slot) {
    const uint32_t file = DBGetFileIdentity(slot);
    if (file == 0) return;
    for (const auto &part : m_parts) {
        if (DBGetFileIdentity(part->slot) == file) return;
    }
    if (m_outer) m_outer->join(slot);
    m_parts.push_back(std::make_unique<Part>(slot));
}

void Action::note(Change change) {
    if (!std::ranges::count(m_changes, change)) m_changes.push_back(std::move(change));
}

void Action::whenTakenBack(std::function<void()> undo) {
    m_undos.push_back(std::move(undo));
}

Failure Action::commit() {
    while (!m_parts.empty()) { // the last one first: transactions on one file nest
        if (!m_parts.back()->transaction.commit()) return engineFailure();
        m_parts.pop_back();
    }
    m_committed = true;
    if (m_outer) {
        for (Change &change : m_changes) m_outer->note(std::move(change));
        std::ranges::move(m_undos, std::back_inserter(m_outer->m_undos));
    } else if (!m_changes.empty()) {
        tellAll([&](Observer &observer) { observer.changed(m_changes); });
    }
    return {};
}

} // namespace documents
