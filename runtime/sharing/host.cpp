#include "runtime/sharing/host.h"

#include "runtime/records/records.h"

#include <QFileInfo>
#include <QTimer>

#include <algorithm>

namespace sharing {
namespace {

constexpr size_t PartSize = 1 << 20;
constexpr int MostWrongPasswords = 20;

Text nameOf(const Document &document) {
    return toText(QFileInfo(QString::fromStdString(document.path())).fileName());
}

} // namespace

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

// A new record that its user did not finish is nobody's now.
void Host::tidy() {
    for (const int id : std::exchange(m_abandoned, {})) {
        Document *document = documentById(id);
        if (!document || document->readOnly()) continue;
        if (Failure failure = records::removeUnfinished(*document)) questions().report(failure);
    }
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

// Each hears of all locks but his own.
void Host::publishState(int id) {
    Document *document = documentById(id);
    if (!document) return;
    struct Held {
        const Guest *guest;
        OthersLock lock;
    };
    std::vector<Held> all;
    const std::vector<Bytes> &own = m_ownLocks[id] = ownLocks(*document);
    for (const Bytes &key : own)
        all.push_back({nullptr, {key, document->userName()}});
    for (const auto &guest : m_guests)
        for (const auto &[number, opening] : guest->files)
            if (opening.document == id)
                for (const Bytes &key : opening.locks)
                    all.push_back({guest.get(), {key, guest->user}});
    const auto withoutThoseOf = [&](const Guest *guest) {
        std::vector<OthersLock> others;
        for (const Held &held : all)
            if (held.guest != guest) others.push_back(held.lock);
        return others;
    };
    setOthersLocks(*document, withoutThoseOf(nullptr));
    const double size = double(QFileInfo(QString::fromStdString(document->path())).size());
    for (const auto &guest : m_guests)
        for (const auto &[number, opening] : guest->files) {
            if (opening.document != id) continue;
            const std::vector<OthersLock> others = withoutThoseOf(guest.get());
            Message told(Say::State);
            told.u32(number).u16(unsigned(guestsOf(id).size() + 1)).real(size).u32(uint32_t(others.size()));
            for (const OthersLock &lock : others)
                told.pstr(lock.key).pstr(lock.user);
            guest->connection->send(told.bytes());
        }
}

// ---- Requests

void Host::answer(Guest &guest, ByteReader &in) {
    switch (Say(in.u8())) {
    case Say::Hello:
        guest.user = in.pstr().substr(0, 31);
        break;
    case Say::ListFiles:
        listFiles(guest);
        break;
    case Say::Open:
        open(guest, in);
        break;
    case Say::ReadOn:
        readOn(guest, in);
        break;
    case Say::Turn:
        if (m_turn != &guest && !std::ranges::count(m_waiting, &guest)) m_waiting.push_back(&guest);
        break;
    case Say::Commit: {
        Failure failure = commit(guest, in);
        if (!in.ok()) guest.connection->close();
        if (m_turn == &guest) m_turn = nullptr;
        Message done(Say::Done);
        write(done, failure);
        guest.connection->send(done.bytes());
        break;
    }
    case Say::GiveBack:
        if (m_turn == &guest) m_turn = nullptr;
        std::erase(m_waiting, &guest);
        break;
    case Say::Leave:
        leave(guest, in.u32());
        break;
    case Say::Working:
        break;
    default:
        in.fail();
    }
    if (!in.ok()) guest.connection->close(); // whoever speaks otherwise is none of ours
}

// Which records come and go is seen in the changes themselves: a guest may say anything.
static std::vector<Change> movesIn(Document &document, std::string_view changes) {
    std::map<Bytes, bool> there;
    FileSlot file = document.read();
    engine::chooseChanges(changes, [&](const engine::OneChange &change) {
        const Bytes list = Key({RecordLists});
        const std::string_view record =
            std::string_view(change.key).substr(std::min(list.size(), change.key.size()));
        if (change.key.starts_with(list) && IsValidKey(record)) there[Bytes(record)] = !change.removes;
        return true;
    });
    std::vector<Change> moves;
    for (const auto &[record, stays] : there) {
        const bool was = DBKeyExists(file, Key({RecordLists}) + record);
        if (was != stays)
            moves.push_back({stays ? Change::Added : Change::Deleted, document.id(), record, {}});
    }
    return moves;
}

void Host::listFiles(Guest &guest) {
    std::vector<Text> names;
    for (const int id : m_shared)
        if (const Document *document = documentById(id)) names.push_back(nameOf(*document));
    std::ranges::sort(names, [](const Text &a, const Text &b) { return a < b; });
    Message files(Say::Files);
    files.pstr(documentSettings().userName);
    write(files, names);
    guest.connection->send(files.bytes());
}

void Host::open(Guest &guest, ByteReader &in) {
    const Text name = in.pstr();
    const bool own = in.u8();
    const Privilege needs = Privilege(in.u16());
    const std::vector<Bytes> proofs = readKeys(in);
    if (!in.ok()) return;
    const auto refuse = [&](const Failure &failure) {
        Message refused(Say::Refused);
        write(refused, failure);
        guest.connection->send(refused.bytes());
    };
    Document *found = nullptr;
    for (const int id : m_shared) {
        Document *shared = documentById(id);
        const Text own = shared ? nameOf(*shared) : Text();
        if (EqualString(own, name)) found = shared;
        if (!found && EqualString(own.substr(0, LongestHosted), name))
            found = shared; // as others read it in the file
    }
    if (!found) return refuse({Fail::NoFile, {}, name});
    Document &document = *found;
    const PasswordTask task = std::exchange(guest.task, {});
    const Answer<GuestRights> rights =
        guestRights(document, task, task.challenge.empty() ? std::vector<Bytes>() : proofs, needs, own);
    if (rights.failed()) {
        if (++guest.wrongPasswords >= MostWrongPasswords) guest.connection->close();
        return refuse(rights.failure());
    }
    if (!rights) {
        guest.task = passwordTask(document, needs);
        Message password(Say::Password);
        password.pstr(guest.task.challenge).u8(guest.task.mayBeEmpty);
        write(password, guest.task.kinds);
        guest.connection->send(password.bytes());
        return;
    }
    if (guestsOf(document.id()).empty()) {
        engine::keepChanges(document.read().cursor, true);
    } else {
        publish({document.id(), engine::takeChanges(document.read().cursor), {}}, nullptr);
    }
    const uint32_t number = ++m_lastFile;
    guest.files[number] = {document.id(), {}, GuestAccess(document, *rights)};
    Message opened(Say::Opened);
    opened.u32(number)
        .u8(document.readOnly())
        .u32(uint32_t(document.recordCount()))
        .u16(rights->privileges)
        .pstr(rights->passwordKey)
        .pstr(document.userName());
    guest.connection->send(opened.bytes());
    publishState(document.id());
}

void Host::readOn(Guest &guest, ByteReader &in) {
    const auto opening = guest.files.find(in.u32());
    Bytes place(readLarge(in)), records;
    if (!in.ok() || opening == guest.files.end()) return in.fail();
    Document *document = documentById(opening->second.document);
    if (!document || engine::readOn(document->read().cursor, place, PartSize, records)) return in.fail();
    Message part(Say::Part);
    part.large(place);
    part.large(opening->second.access.visible(records));
    guest.connection->send(part.bytes());
}

void Host::leave(Guest &guest, uint32_t file) {
    const auto opening = guest.files.find(file);
    if (opening == guest.files.end()) return;
    const int id = opening->second.document;
    const bool held = !opening->second.locks.empty();
    guest.files.erase(opening);
    Document *document = documentById(id);
    if (!document) return;
    publishState(id);
    if (held) m_abandoned.insert(id);
    if (guestsOf(id).empty()) engine::keepChanges(document->read().cursor, false);
}

// All of it comes into the files, or nothing.
Failure Host::commit(Guest &guest, ByteReader &in) {
    struct Part {
        Document *document;
        std::vector<Bytes> locks;
        Written written;
        Opening *opening;
    };
    std::vector<Part> parts;
    engine::Transaction transaction;
    Failure failure;
    if (m_turn != &guest) failure = Fail::FileInUse;
    for (unsigned count = in.u8(); count > 0 && in.ok(); --count) {
        const auto opening = guest.files.find(in.u32());
        const Bytes changes = withoutOwn(Bytes(readLarge(in)), nullptr);
        std::vector<Bytes> locks = readKeys(in);
        const int id = opening == guest.files.end() ? 0 : opening->second.document;
        std::vector<Change> notes = readNotes(in, id);
        Document *document = documentById(id);
        if (!in.ok()) return Fail::FileInUse;
        if (!document && !failure) failure = Fail::NoFile;
        if (failure) continue;
        const FileSlot file = document->read();
        transaction.join(file.cursor);
        std::erase_if(notes, [](const Change &note) {
            return note.kind == Change::Added || note.kind == Change::Deleted;
        });
        std::ranges::move(movesIn(*document, changes), std::back_inserter(notes));
        bool passwords = false;
        if (!changes.empty()) failure = opening->second.access.check(*document, changes, passwords);
        if (!changes.empty() && !failure && engine::makeChanges(file.cursor, changes))
            failure = engineFailure(document->title());
        if (passwords && !failure) failure = renewPasswordCheck(*document);
        for (const Bytes &key : locks)
            if (!failure && !std::ranges::count(opening->second.locks, key)) {
                for (const Bytes &own : ownLocks(*document))
                    if (own == key) failure = {Fail::RecordInUse, {}, document->userName()};
            }
        parts.push_back({document, std::move(locks), {id, {}, std::move(notes)}, &opening->second});
    }
    if (!failure && !transaction.commit()) failure = engineFailure();
    if (failure) transaction.takeBack();
    for (Part &part : parts)
        part.written.changes = engine::takeChanges(part.document->read().cursor);
    if (failure) return failure;
    for (Part &part : parts) {
        publish(part.written, &guest);
        if (part.opening->locks != part.locks) {
            part.opening->locks = part.locks;
            publishState(part.document->id());
        }
        for (const Change &note : part.written.notes)
            if (note.kind == Change::Added || note.kind == Change::Deleted)
                for (const Bytes &field : part.opening->access.hiddenFields())
                    m_unindexed.insert({part.document->id(), field});
        bool onlyRecords = true;
        withoutOwn(part.written.changes, &onlyRecords);
        if (!part.written.changes.empty() || !part.written.notes.empty())
            follow(*part.document, part.written.notes, onlyRecords);
    }
    return {};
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
