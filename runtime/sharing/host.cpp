#include "runtime/sharing/host.h"

#include "runtime/records/records.h"

#include <QFileInfo>
#include <algorithm>

namespace sharing {
Host::~Host() {
    for (const int id : m_shared)
        if (Document *document = documentById(id)) {
            engine::keepChanges(document->read().cursor, false);
            engine::writeHosting(document->read().cursor, {});
            setOthersLocks(*document, {});
        }
}

Failure Host::listen() {
    std::string why;
    if (!m_listener.open(m_settings.host, m_settings.port, m_settings.password, &why))
        return {4000, {}, toText(QString::fromStdString(why))};
    m_listener.whenReady([this] { serve(); });
    return {};
}

void Host::share(Document &document, bool on) {
    const int id = document.id();
    if (on == isShared(id)) return;
    const engine::Cursor file = document.read().cursor;
    if (on) {
        m_shared.insert(id);
        engine::writeHosting(file, hostingRecord(nameOf(document), address()));
        return;
    }
    engine::writeHosting(file, {});
    for (const auto &guest : m_guests) {
        std::vector<uint32_t> open;
        for (const auto &[number, opening] : guest->files)
            if (opening.document == id) open.push_back(number);
        for (const uint32_t number : open) {
            Message gone(Say::Gone);
            gone.u32(number);
            guest->connection->send(gone.bytes());
            guest->files.erase(number);
        }
    }
    engine::keepChanges(file, false);
    setOthersLocks(document, {});
    m_ownLocks.erase(id);
    m_shared.erase(id);
}

std::vector<Text> Host::guestsOf(int document) const {
    std::vector<Text> users;
    for (const auto &guest : m_guests)
        for (const auto &[number, opening] : guest->files)
            if (opening.document == document) users.push_back(guest->user);
    return users;
}

void Host::tell(int document, Say say, const Text &text) {
    for (const auto &guest : m_guests)
        for (const auto &[number, opening] : guest->files) {
            if (opening.document != document) continue;
            Message told(say);
            told.u32(number).pstr(text);
            guest->connection->send(told.bytes());
        }
}

Failure Host::waitForGuests(Document &document) {
    constexpr int Ask = 6940, Title = 530;
    const int id = document.id();
    if (m_serving || guestsOf(id).empty()) return {};
    Text names;
    for (const Text &user : guestsOf(id))
        names += (names.empty() ? "" : ", ") + user;
    if (questions().choose(Ask, {document.title(), names}) != 1) return Fail::Stopped;
    tell(id, Say::CloseWanted, document.userName());
    const std::unique_ptr<Progress> progress = questions().progress(Title, 0, true);
    while (!guestsOf(id).empty()) {
        std::vector<network::Connection *> connections;
        for (const auto &guest : m_guests)
            connections.push_back(guest->connection.get());
        network::Connection::wait(connections, 50);
        serve();
        if (!progress->step(0)) return Fail::Stopped;
    }
    return {};
}

// ---- Turns

void Host::sign() {
    for (const auto &guest : m_guests)
        guest->connection->send(Message(Say::Working).bytes());
}

void Host::serve() {
    if (m_serving || m_ownTurn || Action::current()) return;
    m_serving = true;
    while (std::unique_ptr<network::Connection> connection = m_listener.next()) {
        if (int(m_guests.size()) >= m_settings.mostGuests) continue;
        m_guests.push_back(std::make_unique<Guest>());
        m_guests.back()->connection = std::move(connection);
        m_guests.back()->connection->whenReady([this] { serve(); });
    }
    for (size_t at = 0; at < m_guests.size(); ++at) {
        Guest &guest = *m_guests[at];
        while (const std::optional<Bytes> message = guest.connection->next()) {
            guest.lastWord = Clock::now();
            ByteReader in(*message);
            answer(guest, in);
        }
    }
    dropLost();
    m_serving = false;
    if (!m_turn && !m_ownWaits) tidy();
    grant();
}

void Host::tidy() {
    const auto unindexed = std::exchange(m_unindexed, {});
    if (unindexed.empty()) return;
    Action action;
    for (const auto &[id, field] : unindexed) {
        Document *document = documentById(id);
        if (document && dropIndex(*document, field)) return;
        if (document) action.note({Change::Items, id, {}, {}});
    }
    action.commit();
}

void Host::grant() {
    if (m_turn || m_ownTurn || m_ownWaits || m_waiting.empty()) return;
    m_turn = m_waiting.front();
    m_waiting.pop_front();
    m_turn->lastWord = Clock::now();
    m_turn->connection->send(Message(Say::YourTurn).bytes());
}

// Whoever waited goes first, one of them.
Failure Host::takeTurn() {
    if (m_serving) return {}; // it follows what a guest has changed
    serve();
    m_ownWaits = true;
    std::unique_ptr<Progress> progress;
    for (const Clock::time_point begun = Clock::now(); m_turn;) {
        network::Connection::wait({m_turn->connection.get()}, 20);
        serve();
        if (!m_turn) break;
        const Clock::time_point now = Clock::now();
        if (now - m_turn->lastWord > std::chrono::seconds(m_settings.patience)) {
            m_turn->connection->close();
            continue;
        }
        if (now - begun < std::chrono::seconds(1)) continue;
        if (!progress) progress = questions().progress(WaitingTitle, 0, true);
        if (progress->step(0)) continue;
        m_ownWaits = false;
        return Fail::Stopped;
    }
    m_ownWaits = false;
    m_ownTurn = true;
    return {};
}

void Host::prepare(const std::vector<Change> &changes) {
    m_written.clear();
    for (const int id : m_shared) {
        Document *document = documentById(id);
        if (!document || guestsOf(id).empty()) continue;
        Written written{id, engine::takeChanges(document->read().cursor), {}};
        std::ranges::copy_if(changes, std::back_inserter(written.notes),
                             [&](const Change &change) { return change.document == id; });
        m_written.push_back(std::move(written));
    }
}

void Host::endTurn(bool kept, bool outermost) {
    if (kept) {
        for (const Written &written : m_written) {
            publish(written, nullptr);
            Document *document = documentById(written.document);
            if (document && ownLocks(*document) != m_ownLocks[written.document])
                publishState(written.document);
        }
    }
    m_written.clear();
    if (m_serving || !outermost) return;
    m_ownTurn = false;
    grant();
}

// ---- What guests hear

void Host::publish(const Written &written, const Guest *except) {
    const Bytes changes = withoutOwn(written.changes, nullptr);
    std::vector<Change> notes = written.notes;
    std::erase_if(notes, [](const Change &note) { return note.kind == Change::List; });
    if (changes.empty() && notes.empty()) return;
    for (const auto &guest : m_guests) {
        if (guest.get() == except) continue;
        for (const auto &[number, opening] : guest->files) {
            if (opening.document != written.document) continue;
            Message told(Say::Changed);
            told.u32(number);
            told.large(opening.access.visible(changes));
            write(told, notes);
            guest->connection->send(told.bytes());
        }
    }
}

// Nobody's guest: this program.
std::vector<OthersLock> Host::locksBeside(int id, const Guest *except) const {
    std::vector<OthersLock> locks;
    if (const auto own = m_ownLocks.find(id); except && own != m_ownLocks.end())
        for (const Bytes &key : own->second)
            locks.push_back({key, documentSettings().userName});
    for (const auto &guest : m_guests)
        for (const auto &[number, opening] : guest->files)
            if (opening.document == id && guest.get() != except)
                for (const Bytes &key : opening.locks)
                    locks.push_back({key, guest->user});
    return locks;
}

// Each hears of all locks but his own.
void Host::publishState(int id) {
    Document *document = documentById(id);
    if (!document) return;
    m_ownLocks[id] = ownLocks(*document);
    setOthersLocks(*document, locksBeside(id, nullptr));
    const double size = double(QFileInfo(QString::fromStdString(document->path())).size());
    for (const auto &guest : m_guests)
        for (const auto &[number, opening] : guest->files) {
            if (opening.document != id) continue;
            const std::vector<OthersLock> others = locksBeside(id, guest.get());
            Message told(Say::State);
            told.u32(number).u16(unsigned(guestsOf(id).size() + 1)).real(size).u32(uint32_t(others.size()));
            for (const OthersLock &lock : others)
                told.pstr(lock.key).pstr(lock.user);
            guest->connection->send(told.bytes());
        }
}

void Host::dropLost() {
    for (size_t at = m_guests.size(); at-- > 0;) {
        Guest &guest = *m_guests[at];
        if (guest.connection->isOpen()) continue;
        if (m_turn == &guest) m_turn = nullptr;
        std::erase(m_waiting, &guest);
        while (!guest.files.empty())
            leave(guest, guest.files.begin()->first);
        m_guests.erase(m_guests.begin() + long(at));
    }
}

} // namespace sharing
