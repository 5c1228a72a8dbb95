#include "platform/network/network.h"

#include <gtest/gtest.h>

#include <thread>

using namespace network;

namespace {

struct Pair {
    explicit Pair(const char *password = "segreta", const char *given = "segreta") {
        EXPECT_TRUE(listener.open("127.0.0.1", 0, password, &why)) << why;
        std::thread other([&] { guest = Connection::to(listener.address(), given, 3000, &why); });
        while (!host && !(host = listener.next()))
            std::this_thread::yield();
        for (int i = 0; i < 200 && host->isOpen() && !host->next() && !joined; ++i) {
            Connection::wait({host.get()}, 10);
            joined = guest != nullptr;
        }
        other.join();
    }
    std::string why;
    Listener listener;
    std::unique_ptr<Connection> host, guest;
    std::atomic<bool> joined = false;
};

Bytes received(Connection &connection) {
    for (int i = 0; i < 500; ++i) {
        if (auto message = connection.next()) return *message;
        if (!connection.isOpen()) return "lost";
        Connection::wait({&connection}, 10);
    }
    return "nothing";
}

TEST(Network, MessagesArriveWholeAndInOrder) {
    Pair pair;
    ASSERT_TRUE(pair.guest) << pair.why;
    EXPECT_TRUE(pair.guest->send("one"));
    EXPECT_TRUE(pair.guest->send(""));
    const Bytes large(9 << 20, 'x');
    std::thread sends([&] {
        EXPECT_TRUE(pair.guest->send(large));
        for (int i = 0; i < 1000; ++i)
            Connection::wait({pair.guest.get()}, 1);
    });
    EXPECT_EQ(received(*pair.host), "one");
    EXPECT_EQ(received(*pair.host), "");
    EXPECT_TRUE(received(*pair.host) == large);
    sends.join();
    pair.host->send("last");
    pair.host->close();
    EXPECT_EQ(received(*pair.guest), "last");
    EXPECT_EQ(received(*pair.guest), "lost");
    EXPECT_FALSE(pair.guest->send("more"));
}

TEST(Network, AWrongPasswordIsRefused) {
    Pair pair("segreta", "Segreta");
    EXPECT_FALSE(pair.guest);
    EXPECT_FALSE(pair.host->isOpen());
    std::string why;
    EXPECT_FALSE(Listener().open("127.0.0.1", 0, "", &why));
    EXPECT_FALSE(Connection::to("127.0.0.1:1", "x", 500, &why));
    EXPECT_NE(why, "");
}

} // namespace
