#include "runtime/sharing/guest.h"

#include "platform/resources/resources.h"

#include <QTimer>

#include <algorithm>
#include <chrono>
#include <filesystem>

namespace sharing {

using Clock = std::chrono::steady_clock;

Link::Link(std::string address, std::unique_ptr<network::Connection> connection, const Settings &settings,
           std::function<void()> serveOthers)
    : m_address(std::move(address)), m_connection(std::move(connection)), m_settings(settings),
      m_serveOthers(std::move(serveOthers)) {
    Message hello(Say::Hello);
    hello.pstr(documentSettings().userName);
    m_connection->send(hello.bytes());
    m_connection->whenReady([this] { serve(); });
}

bool Link::has(const Document &document) const {
    return std::ranges::any_of(m_files,
                               [&](const auto &file) { return file.second.path == document.path(); });
}

SharedFiles::Use Link::use(const Document &document) const {
    for (const auto &[number, copy] : m_files)
        if (copy.path == document.path()) return copy.use;
    return {};
}

Answer<Bytes> Link::ask(const Message &message, std::initializer_list<Say> answers) {
    const Failure lost{HostLost};
    if (!m_connection->send(message.bytes())) return lost;
    std::unique_ptr<Progress> progress;
    Clock::time_point asked = Clock::now(), heard = asked;
    for (;;) {
        while (std::optional<Bytes> arrived = m_connection->next()) {
            heard = Clock::now();
            ByteReader in(*arrived);
            if (std::ranges::count(answers, Say(in.u8()))) return std::move(*arrived);
            in.seek(0);
            take(in);
        }
        if (isLost()) return lost;
        network::Connection::wait({m_connection.get()}, 20);
        if (!Action::current()) m_serveOthers();
        const Clock::time_point now = Clock::now();
        if (now - heard > std::chrono::seconds(m_settings.patience)) {
            m_connection->close();
            return lost;
        }
        if (now - asked < std::chrono::seconds(1)) continue;
        if (!progress) progress = questions().progress(WaitingTitle, 0, true);
        if (!progress->step(0)) return Failure(Fail::Stopped);
    }
}

// ---- Files

Answer<std::vector<Text>> Link::listFiles() {
    const Answer<Bytes> files = ask(Message(Say::ListFiles), {Say::Files});
    if (!files) return files.failure();
    ByteReader in(*files);
    in.u8();
    m_hostUser = in.pstr();
    return readKeys(in);
}

// With whatever password it takes: as documents::openDocument() goes about it.
Answer<uint32_t> Link::logIn(const Text &name, const OpenOptions &options, SharedFiles::File &file,
                             Text &host) {
    const auto open = [&](bool own, const std::vector<Bytes> &proofs) {
        Message message(Say::Open);
        message.pstr(name).u8(own).u16(options.needs);
        write(message, proofs);
        return ask(message, {Say::Opened, Say::Password, Say::Refused});
    };
    const auto is = [](const Answer<Bytes> &answer, Say say) { return answer && Say((*answer)[0]) == say; };
    const auto taskOf = [](const Bytes &answer) {
        ByteReader in(answer);
        in.u8();
        PasswordTask task;
        task.challenge = in.pstr();
        task.mayBeEmpty = in.u8();
        task.kinds = readKeys(in);
        return task;
    };
    const auto prove = [&](const Bytes &answer, const Text &password) {
        file.password = password;
        return open(true, provePassword(taskOf(answer), password));
    };
    const auto refusal = [](const Bytes &answer) {
        ByteReader in(answer);
        in.u8();
        return readFailure(in);
    };
    const bool given = options.password && !options.password->empty();
    Answer<Bytes> answer = open(given || options.askPassword, {});
    if (given && is(answer, Say::Password)) answer = prove(*answer, *options.password);
    if (given && !options.askPassword && is(answer, Say::Refused)) answer = open(false, {});
    const Text title = name.substr(0, name.rfind('.'));
    while (is(answer, Say::Password)) {
        if (Action::current()) return Failure(Fail::WrongPassword, {}, title);
        const Text hint = taskOf(*answer).mayBeEmpty ? resources::GetString(5230) : Text();
        const std::optional<Text> typed = questions().ask(523, {}, {title, hint});
        if (!typed) return Failure(Fail::Stopped, {}, title);
        answer = prove(*answer, *typed);
        if (!is(answer, Say::Refused)) break;
        const Failure failure = refusal(*answer);
        if (failure.code != Fail::WrongPassword && failure.code != Fail::PasswordNotEnough) break;
        if (!questions().confirm(failure.code)) return Failure(Fail::Stopped, {}, title);
        answer = open(true, {});
    }
    if (!answer) return answer.failure();
    if (is(answer, Say::Refused)) return refusal(*answer);
    ByteReader in(*answer);
    in.u8();
    const uint32_t number = in.u32();
    file.readOnly = in.u8();
    file.recordCount = int(in.u32());
    file.privileges = in.u16();
    file.passwordKey = in.pstr();
    host = in.pstr();
    return in.ok() ? Answer<uint32_t>(number) : Failure(HostLost);
}

Answer<SharedFiles::File> Link::open(const std::string &path, const Text &name, const OpenOptions &options) {
    if (Action::current() && !m_turn)
        if (Failure failure = takeTurn()) return failure;
    SharedFiles::File file;
    Text host;
    const Answer<uint32_t> number = logIn(name, options, file, host);
    if (!number) return number.failure();
    Copy &copy = m_files[*number];
    copy.path = path;
    copy.use.host = host;
    const std::string &wanted = documentSettings().temporaryFolder;
    const bool isMade = (!wanted.empty() && DBCreateTemporary(copy.slot, wanted)) ||
                        DBCreateTemporary(copy.slot, std::filesystem::temp_directory_path().string());
    Failure failure = isMade ? fill(*number, copy) : Failure(Fail::NoTemporaryFile);
    if (failure) {
        close(path);
        return failure;
    }
    engine::keepChanges(copy.slot.cursor, true);
    file.slot = copy.slot;
    return file;
}

Answer<SharedFiles::File> Link::openAgain(Document &document, const Text &password) {
    const auto former =
        std::ranges::find(m_files, document.path(), [](const auto &file) { return file.second.path; });
    if (former == m_files.end()) return Failure(HostLost, {}, document.title());
    SharedFiles::File file;
    const Text name = toText(QString::fromStdString(document.path().substr(document.path().rfind('/') + 1)));
    const Answer<uint32_t> number =
        logIn(name, {.password = password, .askPassword = true}, file, former->second.use.host);
    if (!number) return number.failure();
    Copy copy = former->second;
    close(document.path());
    copy.locks.clear();
    Copy &again = m_files[*number] = std::move(copy);
    engine::keepChanges(again.slot.cursor, false);
    const Failure failure = fill(*number, again);
    engine::keepChanges(again.slot.cursor, true);
    if (failure) return failure;
    return file;
}

// What others change meanwhile comes between the parts.
Failure Link::fill(uint32_t file, Copy &copy) {
    constexpr int Title = 528;
    const std::unique_ptr<Progress> progress = questions().progress(Title, 0, true);
    Bytes place;
    int64_t done = 0;
    do {
        Message readOn(Say::ReadOn);
        readOn.u32(file).raw(ByteWriter().u32(uint32_t(place.size())).raw(place).bytes());
        const Answer<Bytes> part = ask(readOn, {Say::Part});
        if (!part) return part.failure();
        ByteReader in(*part);
        in.u8();
        place = readLarge(in);
        const std::string_view records = readLarge(in);
        if (!in.ok()) return Failure(HostLost);
        if (engine::makeChanges(copy.slot.cursor, records)) return engineFailure();
        done += int64_t(records.size());
        if (!progress->step(done)) return Fail::Stopped;
    } while (!place.empty());
    return {};
}

void Link::opened(Document &document) {
    for (const auto &[number, copy] : m_files)
        if (copy.path == document.path()) setOthersLocks(document, copy.others);
}

void Link::close(const std::string &path) {
    for (auto file = m_files.begin(); file != m_files.end(); ++file) {
        if (file->second.path != path) continue;
        Message leave(Say::Leave);
        leave.u32(file->first);
        m_connection->send(leave.bytes());
        m_files.erase(file);
        return;
    }
}

// ---- What the host tells

void Link::serve() {
    if (Action::current() || m_turn) return;
    while (const std::optional<Bytes> message = m_connection->next()) {
        ByteReader in(*message);
        take(in);
    }
    tellLosses();
}

void Link::tellLosses() {
    std::vector<Document *> lost;
    for (auto &[number, copy] : m_files) {
        Document *document = copy.document();
        if (!document || copy.isLost || !(copy.isGone || isLost())) continue;
        copy.isLost = true;
        lost.push_back(document);
    }
    for (Document *document : lost)
        loseHost(*document);
    if (!lost.empty()) questions().report({HostLost, {}, lost[0]->title()});
}

void Link::take(ByteReader &in) {
    switch (Say(in.u8())) {
    case Say::Changed:
        changed(in);
        break;
    case Say::State:
        stateChanged(in);
        break;
    case Say::Gone:
        if (const auto file = m_files.find(in.u32()); file != m_files.end()) file->second.isGone = true;
        break;
    case Say::CloseWanted:
        hears(Say::CloseWanted, in);
        break;
    case Say::Told:
        hears(Say::Told, in);
        break;
    case Say::YourTurn: // it was waited for too long
        m_connection->send(Message(Say::GiveBack).bytes());
        break;
    default:
        break; // an answer that nobody waits for any more
    }
    if (!in.ok()) m_connection->close();
}

void Link::changed(ByteReader &in) {
    const auto file = m_files.find(in.u32());
    const Bytes changes(readLarge(in));
    if (file == m_files.end()) return;
    Document *document = file->second.document();
    const std::vector<Change> notes = readNotes(in, document ? document->id() : 0);
    if (!in.ok()) return;
    const engine::Cursor &cursor = file->second.slot.cursor;
    if (engine::makeChanges(cursor, changes)) {
        m_connection->close(); // the copy is not like the host's file any more
        return;
    }
    engine::takeChanges(cursor);
    if (!document) return;
    bool onlyRecords = true;
    withoutOwn(changes, &onlyRecords);
    follow(*document, notes, onlyRecords);
}

void Link::stateChanged(ByteReader &in) {
    const auto file = m_files.find(in.u32());
    const int users = in.u16();
    const double size = in.real();
    std::vector<OthersLock> locks;
    for (uint32_t count = in.u32(); count > 0 && in.ok(); --count) {
        OthersLock lock;
        lock.key = in.pstr();
        lock.user = in.pstr();
        locks.push_back(std::move(lock));
    }
    if (file == m_files.end() || !in.ok()) return;
    file->second.others = locks;
    file->second.use = {users, true, file->second.use.host, size};
    if (Document *document = file->second.document()) setOthersLocks(*document, std::move(locks));
}

// A person answers, so that it has to wait for the event loop.
void Link::hears(Say say, ByteReader &in) {
    const auto file = m_files.find(in.u32());
    const Text text = in.pstr();
    Document *document = file == m_files.end() ? nullptr : file->second.document();
    if (!document) return;
    const Text host = file->second.use.host;
    QTimer::singleShot(0, [say, id = document->id(), host, text] {
        if (say == Say::Told && visits().told) visits().told(host, text);
        if (say == Say::CloseWanted && visits().closeWanted && documentById(id))
            visits().closeWanted(id, host);
    });
}

// ---- Turns

void Link::sign() {
    if (m_turn) m_connection->send(Message(Say::Working).bytes());
}

Failure Link::takeTurn() {
    if (isLost()) return {}; // what it still changes here is refused
    const Answer<Bytes> turn = ask(Message(Say::Turn), {Say::YourTurn});
    if (!turn) {
        m_connection->send(Message(Say::GiveBack).bytes());
        return turn.failure().code == HostLost ? Failure() : turn.failure();
    }
    m_turn = true;
    return {};
}

Failure Link::commit(const std::vector<Change> &changes) {
    struct Part {
        uint32_t number;
        Copy *copy;
        std::vector<Bytes> locks;
        std::vector<Change> notes;
    };
    std::vector<Part> parts;
    for (auto &[number, copy] : m_files) {
        Document *document = copy.document();
        if (!document) continue;
        Part part{number, &copy, ownLocks(*document), {}};
        copy.sent = withoutOwn(engine::takeChanges(copy.slot.cursor), nullptr);
        const bool isLost = copy.isGone || !m_turn;
        if (copy.sent.empty() && (isLost || part.locks == copy.locks)) continue;
        if (isLost) return {HostLost, {}, document->title()};
        std::ranges::copy_if(changes, std::back_inserter(part.notes), [&](const Change &change) {
            return change.document == document->id() && change.kind != Change::List;
        });
        parts.push_back(std::move(part));
    }
    if (parts.empty()) return {};
    Message commit(Say::Commit);
    commit.u8(unsigned(parts.size()));
    for (const Part &part : parts) {
        commit.u32(part.number);
        commit.large(part.copy->sent);
        write(commit, part.locks);
        write(commit, part.notes);
    }
    const Answer<Bytes> done = ask(commit, {Say::Done});
    if (!done) return done.failure();
    m_turn = false; // it went with the commit
    ByteReader in(*done);
    in.u8();
    if (Failure failure = readFailure(in)) {
        for (const Part &part : parts)
            part.copy->sent.clear();
        return failure;
    }
    for (Part &part : parts)
        part.copy->locks = std::move(part.locks);
    return {};
}

void Link::endTurn(bool kept) {
    for (auto &[number, copy] : m_files) {
        // The host has it, and only another file of the action could not keep its part.
        if (!kept && !copy.sent.empty() && !m_turn && !isLost())
            engine::makeChanges(copy.slot.cursor, copy.sent);
        copy.sent.clear();
        engine::takeChanges(copy.slot.cursor);
    }
    if (m_turn) m_connection->send(Message(Say::GiveBack).bytes());
    m_turn = false;
}

} // namespace sharing
