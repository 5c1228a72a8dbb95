// What travels between a host and its guests: a byte that tells what it is, and its parts.
#pragma once

#include "runtime/sharing/sharing.h"

namespace sharing {

enum class Say : uint8_t {
    // guest to host
    Hello = 1, // user
    ListFiles, //
    Open,      // name, flags, rights needed, proofs of a password
    ReadOn,    // file, place
    Turn,      //
    Commit,    // files with their changes and locks, notes
    GiveBack,  // the turn
    Leave,     // file
    Working,   // it is not dead; a host says so too
    // host to guest
    Files = 64,  // the host's user, names
    Opened,      // file, read-only, records, privileges, password, the host's user
    Password,    // what a proof is made of
    Refused,     // failure
    Part,        // place to go on from, records
    YourTurn,    //
    Done,        // failure, or none
    Changed,     // file, changes, notes
    State,       // file, its users, its size, locked keys and their users
    Gone,        // file
    CloseWanted, // file
    Told         // text
};

class Message : public ByteWriter {
public:
    explicit Message(Say say) { u8(unsigned(say)); }
    Message &large(std::string_view bytes) {
        u32(uint32_t(bytes.size()));
        raw(bytes);
        return *this;
    }
};
inline std::string_view readLarge(ByteReader &in) {
    return in.raw(in.u32());
}

Text nameOf(const Document &document); // with its extension
void write(Message &out, const Failure &failure);
Failure readFailure(ByteReader &in);
void write(Message &out, const std::vector<Change> &notes); // those of one file
std::vector<Change> readNotes(ByteReader &in, int document);
void write(Message &out, const std::vector<Bytes> &keys);
std::vector<Bytes> readKeys(ByteReader &in);

// What does not travel: where a window stands, what it shows.
bool isOwn(std::string_view key);
Bytes withoutOwn(const Bytes &changes, bool *onlyRecords);
// What this program has in edit or holds otherwise.
std::vector<Bytes> ownLocks(Document &document);
// Another machine's changes are in the file: memory, lists and windows follow.
constexpr int WaitingTitle = 532; // of the progress
bool isFollowing();               // then actions only touch lists of this program, and need no turn
void follow(Document &document, std::vector<Change> notes, bool onlyRecords);

} // namespace sharing
