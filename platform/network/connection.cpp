// A message has its length before it, in four bytes. The first ones are the login:
//   host   "TBS1", a salt, a number that is used once
//   guest  its own such number, and a digest of both with the password
//   host   another digest of them
#include "platform/network/sockets.h"

#include <QCoreApplication>
#include <QMessageAuthenticationCode>
#include <QPasswordDigestor>
#include <QRandomGenerator>
#include <QSocketNotifier>

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>

namespace network {
namespace {

constexpr std::string_view kSignature = "TBS1";
constexpr size_t kNumber = 16, kDigest = 32, kLoginMost = 64;
constexpr size_t kMostWaiting = 256 << 20; // that the other side has not taken
constexpr int kRounds = 100'000;

long long now() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

Bytes digest(const Bytes &key, const char *side, const Bytes &first, const Bytes &second) {
    const Bytes text = side + first + second;
    return QMessageAuthenticationCode::hash(QByteArray::fromStdString(text), QByteArray::fromStdString(key),
                                            QCryptographicHash::Sha256)
        .toStdString();
}

// Takes as long for a wrong one as for the right one.
bool same(std::string_view a, std::string_view b) {
    uint8_t differs = a.size() != b.size();
    for (size_t at = 0; at < std::min(a.size(), b.size()); ++at)
        differs |= uint8_t(a[at] ^ b[at]);
    return !differs;
}

} // namespace

Bytes randomBytes(size_t count) {
    Bytes bytes(count, '\0');
    for (char &byte : bytes)
        byte = char(QRandomGenerator::system()->generate());
    return bytes;
}

Bytes keyOf(std::string_view password, const Bytes &salt) {
    return QPasswordDigestor::deriveKeyPbkdf2(QCryptographicHash::Sha256,
                                              QByteArray(password.data(), int(password.size())),
                                              QByteArray::fromStdString(salt), kRounds, kDigest)
        .toStdString();
}

Connection::Connection(int fd, bool isHost, Key key)
    : fd_(fd), isHost_(isHost), key_(std::move(key)), mine_(randomBytes(kNumber)) {
    deadline_ = now() + 10'000;
    if (!isHost_) return;
    queue(Bytes(kSignature) + key_.salt + mine_);
    login_ = Login::kGuestAnswers;
}

Connection::~Connection() {
    close();
}

std::unique_ptr<Connection> Connection::to(const std::string &address, std::string_view password,
                                           int milliseconds, std::string *why) {
    const int fd = connectTo(address, milliseconds, why);
    if (fd < 0) return nullptr;
    std::unique_ptr<Connection> made(new Connection(fd, false, {}));
    made->password_ = password;
    for (const long long end = now() + milliseconds;
         made->login_ != Login::kDone && made->isOpen() && now() < end;) {
        wait({made.get()}, int(end - now()));
        made->receive();
    }
    if (made->login_ == Login::kDone && made->isOpen()) return made;
    if (why) *why = address + ": the password was refused, or another program answers there";
    return nullptr;
}

// It may be one of the notifiers that calls this.
void Connection::close() {
    for (std::unique_ptr<QSocketNotifier> *notifier : {&reading_, &writing_}) {
        if (!*notifier) continue;
        (*notifier)->setEnabled(false);
        notifier->release()->deleteLater();
    }
    if (fd_ >= 0) ::close(fd_);
    fd_ = -1;
}

bool Connection::send(std::string_view message) {
    return login_ == Login::kDone && queue(message);
}

bool Connection::queue(std::string_view message) {
    if (fd_ < 0 || message.size() > kLongest || out_.size() - sent_ > kMostWaiting) {
        close();
        return false;
    }
    for (int shift = 24; shift >= 0; shift -= 8)
        out_ += char(message.size() >> shift);
    out_.append(message);
    return flush();
}

bool Connection::flush() {
    while (fd_ >= 0 && sent_ < out_.size()) {
        const ssize_t done =
            ::send(fd_, out_.data() + sent_, out_.size() - sent_, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (done < 0 && errno == EINTR) continue;
        if (done < 0 && errno == EAGAIN) break;
        if (done <= 0) {
            close();
            return false;
        }
        sent_ += size_t(done);
    }
    if (sent_ == out_.size()) {
        out_.clear();
        sent_ = 0;
    }
    watchWriting();
    return fd_ >= 0;
}

// What did not go at once goes on from the event loop.
void Connection::watchWriting() {
    if (writing_) writing_->setEnabled(sent_ < out_.size());
}

bool Connection::receive() {
    char bytes[1 << 16];
    while (fd_ >= 0) {
        const ssize_t done = recv(fd_, bytes, sizeof bytes, MSG_DONTWAIT);
        if (done < 0 && errno == EINTR) continue;
        if (done < 0 && errno == EAGAIN) break;
        if (done <= 0) {
            close(); // what has arrived can still be taken
            break;
        }
        in_.append(bytes, size_t(done));
        if (in_.size() - taken_ > (login_ == Login::kDone ? kLongest + 4 : kLoginMost)) break;
    }
    while (login_ != Login::kDone) {
        const std::optional<Bytes> message = take();
        if (!message) {
            if (now() > deadline_) close();
            return fd_ >= 0;
        }
        if (!logIn(*message)) {
            close();
            in_.clear();
            taken_ = 0;
            return false;
        }
    }
    return true;
}

std::optional<Bytes> Connection::take() {
    if (in_.size() - taken_ < 4) return {};
    size_t size = 0;
    for (size_t at = 0; at < 4; ++at)
        size = size << 8 | uint8_t(in_[taken_ + at]);
    if (size > (login_ == Login::kDone ? kLongest : kLoginMost)) {
        close();
        in_.clear();
        taken_ = 0;
        return {};
    }
    if (in_.size() - taken_ - 4 < size) return {};
    Bytes message = in_.substr(taken_ + 4, size);
    taken_ += size + 4;
    if (taken_ == in_.size() || taken_ > (1 << 20)) {
        in_.erase(0, taken_);
        taken_ = 0;
    }
    return message;
}

bool Connection::logIn(std::string_view message) {
    if (login_ == Login::kHostSpeaks) {
        if (message.size() != kSignature.size() + 2 * kNumber || !message.starts_with(kSignature))
            return false;
        key_.key = keyOf(password_, Bytes(message.substr(kSignature.size(), kNumber)));
        theirs_ = message.substr(kSignature.size() + kNumber);
        login_ = Login::kHostAnswers;
        return queue(mine_ + digest(key_.key, "guest", theirs_, mine_));
    }
    if (login_ == Login::kGuestAnswers) {
        if (message.size() != kNumber + kDigest) return false;
        theirs_ = message.substr(0, kNumber);
        if (!same(message.substr(kNumber), digest(key_.key, "guest", mine_, theirs_))) return false;
        login_ = Login::kDone;
        return queue(digest(key_.key, "host", theirs_, mine_));
    }
    if (!same(message, digest(key_.key, "host", mine_, theirs_))) return false;
    login_ = Login::kDone;
    return true;
}

std::optional<Bytes> Connection::next() {
    if (std::optional<Bytes> known = login_ == Login::kDone ? take() : std::nullopt) return known;
    receive();
    return login_ == Login::kDone ? take() : std::nullopt;
}

void Connection::whenReady(std::function<void()> ready) {
    ready_ = std::move(ready);
    if (fd_ < 0 || !QCoreApplication::instance()) return;
    reading_ = std::make_unique<QSocketNotifier>(fd_, QSocketNotifier::Read);
    writing_ = std::make_unique<QSocketNotifier>(fd_, QSocketNotifier::Write);
    watchWriting();
    // It may close the connection, and with it the notifier that calls.
    QObject::connect(reading_.get(), &QSocketNotifier::activated, reading_.get(), [this] {
        const std::function<void()> call = ready_; // which may end the connection
        call();
    });
    QObject::connect(writing_.get(), &QSocketNotifier::activated, writing_.get(), [this] { flush(); });
}

void Connection::wait(const std::vector<Connection *> &connections, int milliseconds) {
    std::vector<pollfd> polled;
    for (const Connection *connection : connections) {
        if (connection->fd_ < 0) return;
        const short writes = connection->sent_ < connection->out_.size() ? POLLOUT : 0;
        polled.push_back({connection->fd_, short(POLLIN | writes), 0});
    }
    if (poll(polled.data(), polled.size(), std::max(0, milliseconds)) <= 0) return;
    for (size_t at = 0; at < polled.size(); ++at)
        if (polled[at].revents & POLLOUT) connections[at]->flush();
}

} // namespace network
