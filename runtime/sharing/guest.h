// The side that opens another program's files.
#pragma once

#include "platform/network/network.h"
#include "runtime/sharing/messages.h"

#include <map>

namespace sharing {

class Link { // to one host
public:
    Link(std::string address, std::unique_ptr<network::Connection> connection, const Settings &settings,
         std::function<void()> serveOthers);

    const std::string &address() const { return m_address; }
    bool isLost() const { return !m_connection->isOpen(); }
    bool isUsed() const { return !m_files.empty(); }
    bool has(const Document &document) const;
    SharedFiles::Use use(const Document &document) const;

    Answer<std::vector<Text>> listFiles();
    const Text &hostUser() const { return m_hostUser; } // once it has listed files
    Answer<SharedFiles::File> open(const std::string &path, const Text &name, const OpenOptions &options);
    Answer<SharedFiles::File> openAgain(Document &document, const Text &password);
    void opened(Document &document);
    void close(const std::string &path);

    void serve(); // all that has arrived; not in an Action
    void sign();  // of life, during long work
    Failure takeTurn();
    Failure commit(const std::vector<Change> &changes);
    void endTurn(bool kept);

private:
    struct Copy {
        std::string path;
        FileSlot slot;
        std::vector<Bytes> locks; // as the host knows them
        std::vector<OthersLock> others;
        SharedFiles::Use use;
        Bytes sent;                          // by the action that goes on
        bool isGone = false, isLost = false; // closed by the host; and this program has said so
        Document *document() const { return documentAt(path); }
    };
    // Sends, and waits for one of these answers; what comes before is done.
    Answer<Bytes> ask(const Message &message, std::initializer_list<Say> answers);
    void take(ByteReader &in);
    void tellLosses(); // once
    void changed(ByteReader &in);
    void stateChanged(ByteReader &in);
    void hears(Say say, ByteReader &in);
    // Its number at the host; the slot is still to be filled.
    Answer<uint32_t> logIn(const Text &name, const OpenOptions &options, SharedFiles::File &file, Text &host);
    Failure fill(uint32_t file, Copy &copy);

    std::string m_address;
    Text m_hostUser;
    std::unique_ptr<network::Connection> m_connection;
    Settings m_settings;
    std::map<uint32_t, Copy> m_files;
    std::function<void()> m_serveOthers; // while it waits: they may wait for this program
    bool m_turn = false;
};

constexpr int16_t HostLost = 3952;

} // namespace sharing
