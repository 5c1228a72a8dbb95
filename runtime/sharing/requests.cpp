// What a host does for its guests.
#include "runtime/sharing/host.h"

#include <algorithm>

namespace sharing {
namespace {

constexpr size_t PartSize = 1 << 20;
constexpr int MostWrongPasswords = 20;

bool isMove(const Change &note) {
    return note.kind == Change::Added || note.kind == Change::Deleted;
}

} // namespace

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
std::vector<Change> Host::movesIn(Document &document, std::string_view changes) {
    std::map<Bytes, bool> there;
    FileSlot file = document.read();
    engine::chooseChanges(changes, [&](const engine::OneChange &change) {
        const Bytes &list = at::AllRecords;
        const std::string_view record =
            std::string_view(change.key).substr(std::min(list.size(), change.key.size()));
        if (change.key.starts_with(list) && IsValidKey(record)) there[Bytes(record)] = !change.removes;
        return true;
    });
    std::vector<Change> moves;
    for (const auto &[record, stays] : there) {
        const bool was = DBKeyExists(file, at::AllRecords + record);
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
    guest.files.erase(opening);
    Document *document = documentById(id);
    if (!document) return;
    publishState(id);
    if (guestsOf(id).empty()) engine::keepChanges(document->read().cursor, false);
}

Host::Written Host::readPart(ByteReader &in, Guest &guest, Opening *&opening) {
    const auto found = guest.files.find(in.u32());
    opening = found == guest.files.end() ? nullptr : &found->second;
    Written part;
    part.document = opening ? opening->document : 0;
    part.changes = withoutOwn(Bytes(readLarge(in)), nullptr);
    part.locks = readKeys(in);
    part.notes = readNotes(in, part.document);
    return part;
}

Failure Host::keep(const Written &part, Guest &guest, Opening &opening) {
    Document &document = *documentById(part.document);
    const std::vector<OthersLock> others = locksBeside(part.document, &guest);
    for (const Bytes &key : part.locks)
        for (const OthersLock &other : others)
            if (other.key == key) return {Fail::RecordInUse, {}, other.user};
    if (part.changes.empty()) return {};
    bool passwords = false;
    if (Failure failure = opening.access.check(document, part.changes, passwords)) return failure;
    if (engine::makeChanges(document.read().cursor, part.changes)) return engineFailure(document.title());
    return passwords ? renewPasswordCheck(document) : Failure();
}

// All of it comes into the files, or nothing.
Failure Host::commit(Guest &guest, ByteReader &in) {
    std::vector<std::pair<Written, Opening *>> parts;
    engine::Transaction transaction;
    Failure failure;
    if (m_turn != &guest) failure = Fail::FileInUse;
    for (unsigned count = in.u8(); count > 0 && in.ok(); --count) {
        Opening *opening = nullptr;
        Written part = readPart(in, guest, opening);
        Document *document = documentById(part.document);
        if (!in.ok() || !document) failure = Fail::NoFile;
        if (failure) continue;
        std::erase_if(part.notes, [](const Change &note) { return isMove(note); });
        std::ranges::move(movesIn(*document, part.changes), std::back_inserter(part.notes));
        transaction.join(document->read().cursor);
        failure = keep(part, guest, *opening);
        parts.emplace_back(std::move(part), opening);
    }
    if (!failure && !transaction.commit()) failure = engineFailure();
    if (failure) transaction.takeBack();
    for (auto &[part, opening] : parts) // with what the host has added
        part.changes = engine::takeChanges(documentById(part.document)->read().cursor);
    if (failure) return failure;
    for (auto &[part, opening] : parts)
        tellOf(part, guest, *opening);
    return {};
}

void Host::tellOf(const Written &part, Guest &guest, Opening &opening) {
    publish(part, &guest);
    if (opening.locks != part.locks) {
        opening.locks = part.locks;
        publishState(part.document);
    }
    if (std::ranges::any_of(part.notes, isMove))
        for (const Bytes &field : opening.access.hiddenFields())
            m_unindexed.insert({part.document, field});
    if (part.changes.empty() && part.notes.empty()) return;
    bool onlyRecords = true;
    withoutOwn(part.changes, &onlyRecords);
    follow(*documentById(part.document), part.notes, onlyRecords);
}

} // namespace sharing
