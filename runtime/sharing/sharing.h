// Solution files that several machines have open at once.
//
//     Failure failure = sharing::start({.password = "..."});  // only tests do: nothing listens, nothing connects before
//     sharing::share(document, true);                          // others may open it now
//     openDocument("tb3://127.0.0.1:4711/Clienti.TB3");        // there
//
// The host is the program that has the file. A guest has a copy that stays like it; documents/sharedfiles.h tells how
// both work on it. Whoever changes something holds the turn of the host until it is committed.
#pragma once

#include "runtime/documents/documents.h"

namespace sharing {
using namespace documents;

struct Settings {
    std::string host = "127.0.0.1"; // for others to connect to; empty: only a guest
    int port = 0;                   // any
    Text password;                  // of each connection
    int mostGuests = 32;
    int patience = 30; // seconds that a guest or a host may say nothing while others wait
};
Failure start(const Settings &settings);
void stop(); // files of other machines are lost then, those of this one are its own
bool isOn();
std::string address(); // of this host, "127.0.0.1:4711"

void share(Document &document, bool on); // off: guests lose it
bool isShared(const Document &document);
std::vector<Text> guestsOf(const Document &document); // their users' names
std::vector<Text> filesOf(const std::string &address); // that a host shares
bool isLost(const Document &document);                 // its host is gone: nothing can be written any more

} // namespace sharing
