// The side that has the files.
#pragma once

#include "platform/network/network.h"
#include "runtime/sharing/access.h"
#include "runtime/sharing/messages.h"

#include <chrono>
#include <deque>
#include <map>
#include <set>

namespace sharing {

using Clock = std::chrono::steady_clock;

class Host {
public:
    explicit Host(const Settings &settings) : m_settings(settings) {}
    ~Host();
    Failure listen();
    std::string address() const { return m_listener.address(); }

    void share(Document &document, bool on);
    Failure waitForGuests(Document &document);
    void tell(int document, Say say, const Text &text); // all its guests
    bool isShared(int document) const { return m_shared.contains(document); }
    std::vector<Text> guestsOf(int document) const;

    void serve(); // all that has arrived; not in an Action
    void sign();  // of life, during long work
    // This program's own turn.
    Failure takeTurn();
    void prepare(const std::vector<Change> &changes); // before its writes are kept
    void endTurn(bool kept, bool outermost);

private:
    struct Opening {
        int document = 0;
        std::vector<Bytes> locks;
        GuestAccess access;
    };
    struct Guest {
        PasswordTask task; // of the file that he wants to open
        int wrongPasswords = 0;
        std::unique_ptr<network::Connection> connection;
        Text user;
        std::map<uint32_t, Opening> files; // by number
        Clock::time_point lastWord = Clock::now();
    };
    struct Written { // by an action, to one file
        int document = 0;
        Bytes changes;
        std::vector<Change> notes;
        std::vector<Bytes> locks = {}; // of a guest, once it is kept
    };

    void answer(Guest &guest, ByteReader &in);
    void listFiles(Guest &guest);
    void open(Guest &guest, ByteReader &in);
    void readOn(Guest &guest, ByteReader &in);
    void leave(Guest &guest, uint32_t file);
    Failure commit(Guest &guest, ByteReader &in);
    static Written readPart(ByteReader &in, Guest &guest, Opening *&opening);
    static std::vector<Change> movesIn(Document &document, std::string_view changes);
    Failure keep(const Written &part, Guest &guest, Opening &opening);
    void tellOf(const Written &part, Guest &guest, Opening &opening);
    std::vector<OthersLock> locksBeside(int document, const Guest *except) const;
    void grant();
    void publish(const Written &written, const Guest *except);
    void publishState(int document);
    void dropLost();
    void tidy();

    Settings m_settings;
    network::Listener m_listener;
    std::vector<std::unique_ptr<Guest>> m_guests;
    std::set<int> m_shared;
    std::map<int, std::vector<Bytes>> m_ownLocks; // as the guests know them
    std::vector<Written> m_written;
    std::deque<Guest *> m_waiting;
    Guest *m_turn = nullptr;
    // Fields of records that came or went with a guest who does not see them.
    std::set<std::pair<int, Bytes>> m_unindexed;
    bool m_ownTurn = false, m_ownWaits = false, m_serving = false;
    uint32_t m_lastFile = 0;
};

} // namespace sharing
