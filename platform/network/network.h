// Messages between two programs, on one machine or in one network.
//
//     network::Listener listener;
//     listener.open("127.0.0.1", 0, password);                                  // one program
//     auto connection = network::Connection::to("127.0.0.1:4711", password);   // the other
//     connection->send("hello");
//
// Both sides prove that they know the password, without telling it. The messages themselves travel as they
// are. They arrive whole and in order, or the connection is lost. Nothing here blocks but to() and wait().
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class QSocketNotifier;

namespace network {

using Bytes = std::string;

constexpr size_t kLongest = 512 << 20; // bytes of a message; before the password is proved a few only

class Connection {
public:
    ~Connection(); // what was sent may not arrive any more
    Connection(const Connection &) = delete;
    Connection &operator=(const Connection &) = delete;

    // Null, and why in words for the log, when nobody is there or the password is another one.
    static std::unique_ptr<Connection> to(const std::string &address, std::string_view password,
                                          int milliseconds = 5000, std::string *why = nullptr);

    bool isOpen() const { return fd_ >= 0; }
    // False when the connection is lost. A side that takes nothing for long is cut off.
    bool send(std::string_view message);
    std::optional<Bytes> next(); // that has arrived
    void close();
    // Called from the event loop when there may be a message, or the connection was lost.
    void whenReady(std::function<void()> ready);

    // Until one of them has something to read, or is lost, or the time is over. Sends on meanwhile.
    static void wait(const std::vector<Connection *> &connections, int milliseconds);

private:
    friend class Listener;
    enum class Login { kHostSpeaks, kGuestAnswers, kHostAnswers, kDone };
    struct Key {
        Bytes salt, key;
    };
    Connection(int fd, bool isHost, Key key);
    bool receive();
    bool flush();
    bool queue(std::string_view message);
    bool logIn(std::string_view message);
    std::optional<Bytes> take();
    void watchWriting();

    int fd_;
    bool isHost_;
    Login login_ = Login::kHostSpeaks;
    Key key_;
    Bytes password_, mine_, theirs_; // numbers that are used once
    Bytes in_, out_;
    size_t taken_ = 0, sent_ = 0; // of these
    std::function<void()> ready_;
    std::unique_ptr<QSocketNotifier> reading_, writing_;
    long long deadline_ = 0; // for the password
};

class Listener {
public:
    Listener();
    ~Listener();
    // Port 0: any free one. False: see the text.
    bool open(const std::string &host, int port, std::string_view password, std::string *why = nullptr);
    bool isOpen() const { return fd_ >= 0; }
    std::string address() const; // "127.0.0.1:4711"
    void close();
    std::unique_ptr<Connection> next(); // null: nobody new
    void whenReady(std::function<void()> ready);

private:
    int fd_ = -1;
    Connection::Key key_;
    std::unique_ptr<QSocketNotifier> reading_;
};

} // namespace network
