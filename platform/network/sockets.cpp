#include "platform/network/sockets.h"

#include <QCoreApplication>
#include <QSocketNotifier>

#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace network {
namespace {

struct Found {
    addrinfo *first = nullptr;
    ~Found() {
        if (first) freeaddrinfo(first);
    }
};

int failed(int fd, const std::string &where, const char *text, std::string *why) {
    if (why) *why = where + ": " + text;
    if (fd >= 0) close(fd);
    return -1;
}

// One that is gone without a word is noticed within a minute.
void prepare(int fd) {
    const int on = 1, seconds = 20, timeout = 40'000;
    setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    setsockopt(fd, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    setsockopt(fd, IPPROTO_TCP, TCP_KEEPIDLE, &seconds, sizeof seconds);
    setsockopt(fd, IPPROTO_TCP, TCP_USER_TIMEOUT, &timeout, sizeof timeout);
}

bool find(const std::string &host, const std::string &port, bool listens, Found &found) {
    addrinfo wanted{};
    wanted.ai_socktype = SOCK_STREAM;
    wanted.ai_flags = AI_NUMERICSERV | (listens ? AI_PASSIVE : 0);
    return getaddrinfo(host.c_str(), port.c_str(), &wanted, &found.first) == 0 && found.first;
}

} // namespace

int connectTo(const std::string &address, int milliseconds, std::string *why) {
    const size_t colon = address.rfind(':');
    Found found;
    if (colon == std::string::npos ||
        !find(address.substr(0, colon), address.substr(colon + 1), false, found))
        return failed(-1, address, "no such address", why);
    const addrinfo &to = *found.first;
    const int fd = socket(to.ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (fd < 0) return failed(fd, address, std::strerror(errno), why);
    if (connect(fd, to.ai_addr, to.ai_addrlen) != 0) {
        if (errno != EINPROGRESS) return failed(fd, address, std::strerror(errno), why);
        pollfd polled{fd, POLLOUT, 0};
        if (poll(&polled, 1, milliseconds) <= 0) return failed(fd, address, "no answer", why);
        int error = 0;
        socklen_t size = sizeof error;
        getsockopt(fd, SOL_SOCKET, SO_ERROR, &error, &size);
        if (error) return failed(fd, address, std::strerror(error), why);
    }
    prepare(fd);
    return fd;
}

Listener::Listener() = default;

Listener::~Listener() {
    close();
}

bool Listener::open(const std::string &host, int port, std::string_view password, std::string *why) {
    close();
    const std::string where = host + ":" + std::to_string(port);
    Found found;
    if (password.empty()) return failed(-1, where, "a password is needed", why) >= 0;
    if (!find(host, std::to_string(port), true, found)) return failed(-1, where, "no such address", why) >= 0;
    const addrinfo &at = *found.first;
    const int fd = socket(at.ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0), on = 1;
    if (fd >= 0) setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    if (fd < 0 || bind(fd, at.ai_addr, at.ai_addrlen) != 0 || listen(fd, 16) != 0)
        return failed(fd, where, std::strerror(errno), why) >= 0;
    fd_ = fd;
    key_.salt = randomBytes(16);
    key_.key = keyOf(password, key_.salt);
    return true;
}

std::string Listener::address() const {
    sockaddr_storage own{};
    socklen_t size = sizeof own;
    char host[NI_MAXHOST] = {}, port[NI_MAXSERV] = {};
    if (fd_ < 0 || getsockname(fd_, reinterpret_cast<sockaddr *>(&own), &size) != 0 ||
        getnameinfo(reinterpret_cast<sockaddr *>(&own), size, host, sizeof host, port, sizeof port,
                    NI_NUMERICHOST | NI_NUMERICSERV) != 0)
        return {};
    return std::string(host) + ":" + port;
}

void Listener::close() {
    reading_.reset();
    if (fd_ >= 0) ::close(fd_);
    fd_ = -1;
}

std::unique_ptr<Connection> Listener::next() {
    const int fd = fd_ < 0 ? -1 : accept4(fd_, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
    if (fd < 0) return nullptr;
    prepare(fd);
    return std::unique_ptr<Connection>(new Connection(fd, true, key_));
}

void Listener::whenReady(std::function<void()> ready) {
    if (fd_ < 0 || !QCoreApplication::instance()) return;
    reading_ = std::make_unique<QSocketNotifier>(fd_, QSocketNotifier::Read);
    QObject::connect(reading_.get(), &QSocketNotifier::activated, reading_.get(), std::move(ready));
}

} // namespace network
