// Solution files that several machines have open at once.
//
//     // Only tests do this. Nothing listens and nothing connects before:
//     Failure failure = sharing::start({.password = "..."});
//     sharing::share(document, true);                   // others may open it now
//     openDocument("tb3://127.0.0.1:4711/Clienti.TB3"); // there
//
// The host is the program that has the file. A guest has a copy that stays like it; documents/sharedfiles.h
// tells how both work on it. Whoever changes something holds the turn of the host until it is committed.
#pragma once

#include "runtime/documents/documents.h"

#include <functional>

namespace sharing {
using namespace documents;

struct Settings {
    std::string host = "127.0.0.1"; // for others to connect to; empty: only a guest
    int port = 0;                   // any
    Text password;                  // of each connection
    int mostGuests = 32;
    std::vector<std::string> hosts = {}; // addresses of others that may share files
    int patience = 30;                   // seconds that a guest or a host may say nothing while others wait
};
Failure start(const Settings &settings);
void stop(); // files of other machines are lost then, those of this one are its own
bool isOn();
std::string address(); // of this host, "127.0.0.1:4711"

void share(Document &document, bool on); // off: guests lose it
bool isShared(const Document &document);
std::vector<Text> guestsOf(const Document &document); // their users' names
struct HostedFile {
    Text name, host;  // its user
    std::string path; // for openDocument()
};
std::vector<HostedFile> hostedFiles(); // of all hosts that answer
void askToClose(const Document &document);
void tellGuests(const Document &document, const Text &message);
// What the host of a file wants of the person here; from the event loop. Set by the program.
struct Visits {
    std::function<void(int document, const Text &host)> closeWanted;
    std::function<void(const Text &host, const Text &message)> told;
};
Visits &visits();

// Where a file that is open tells other programs its host: 460 bytes, a name and up to six addresses.
constexpr size_t LongestHosted = 31; // characters of the name
Bytes hostingRecord(const Text &name, const std::string &address);
std::string
hostedPlace(std::string_view record); // "tb3://..."; empty without a host that this program can reach

} // namespace sharing
