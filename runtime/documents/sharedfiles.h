// Files that several machines have open at once. The folder `sharing` answers here; while nobody does, every
// file is this program's alone.
//
// A guest works on a copy of the host's file that stays alike: everything above reads and writes it as any
// other file. Whoever begins an outermost Action waits for his turn, and finds in the files what the others
// have done. What the action wrote goes to the host as one request; refused there, it is taken back here.
#pragma once

#include "runtime/documents/document.h"

namespace documents {

class SharedFiles {
public:
    virtual ~SharedFiles() = default;
    virtual Failure begin() = 0;                                    // of an outermost Action
    virtual Failure commit(const std::vector<Change> &changes) = 0; // before the files keep what it wrote
    virtual void end(bool kept) = 0;                                // after each begin()

    struct File {
        FileSlot slot;
        bool readOnly = false;
        int recordCount = 0;
        uint16_t privileges = AllPrivileges;
        Text password;
        Bytes passwordKey;
    };
    virtual Answer<File> open(const std::string &path, const OpenOptions &options) = 0;
    // With the rights of another password; the file stays the same one.
    virtual Answer<File> openAgain(Document &document, const Text &password) = 0;
    // Where a file is shared that another program has open; empty: nowhere.
    virtual std::string hostedAs(const std::string &path) = 0;
    // The first of these names that the document's host shares; empty: none.
    virtual std::string findBeside(const Document &document, const std::vector<Text> &names) = 0;
    // Asks the others to close the file. Stopped: the user gave up.
    virtual Failure waitForOthers(Document &document) = 0;

    struct Use {
        int users = 1;
        bool isShared = false;
        Text host; // its user
        double size = 0;
    };
    virtual Use use(const Document &document) = 0;
};
void setSharedFiles(SharedFiles *files); // null: none any more
SharedFiles *sharedFiles();

// "tb3://127.0.0.1:4711/Clienti.TB3"
constexpr std::string_view HostScheme = "tb3://";
inline bool isOnHost(std::string_view path) {
    return path.starts_with(HostScheme);
}

bool isOnHost(const Document &document);
// For what only works alone: closing, copying, changing fields. Others are asked to close the file; 903: it
// is another machine's. Not in an Action.
Failure makeAlone(Document &document);

// Keeps two users from changing the same thing at once: a layout, the passwords. Records are locked by being
// in edit.
//
//     Answer<KeyLock> lock = lockKey(document, layoutKey, Fail::LayoutInUse);
//     if (!lock) return lock.failure();     // with the name of whoever holds it
//
// A lock on a key holds for all below it too. It goes with its object, and with the file. Not in an Action.
class KeyLock {
public:
    KeyLock(KeyLock &&other) noexcept;
    KeyLock &operator=(KeyLock &&other) noexcept;
    ~KeyLock();

private:
    friend Answer<KeyLock> lockKey(Document &, const Bytes &, Fail::Number);
    KeyLock(int document, int number) : m_document(document), m_number(number) {}
    int m_document, m_number; // 0: moved away
};
Answer<KeyLock> lockKey(Document &document, const Bytes &key, Fail::Number refusal);
Failure lockedByOthers(Document &document, const Bytes &key); // 301 too

// For `sharing`: the file's host is gone. It can still be read, and nothing be written.
void loseHost(Document &document);
// The keys that this program holds, and those of all others with their users' names.
std::vector<Bytes> heldKeys(Document &document);
struct OthersLock {
    Bytes key;
    Text user;
};
void setOthersLocks(Document &document, std::vector<OthersLock> locks);

} // namespace documents
