// Passwords of a file that another machine opens. They are not told over the connection, but proved: the host
// says of what the proof is made, and whoever knows a password can make it.
#pragma once

#include "runtime/documents/rights.h"

namespace documents {

struct PasswordTask {
    Bytes challenge;          // another one each time
    std::vector<Bytes> kinds; // how the file's passwords are kept
    bool mayBeEmpty = false;
};
PasswordTask passwordTask(Document &document, Privilege needs);
std::vector<Bytes> provePassword(const PasswordTask &task, const Text &password);

struct GuestRights {
    uint16_t privileges = AllPrivileges;
    Bytes passwordKey;
};
// Without proofs what the file gives to everyone; absent: a password is needed. 3306, 3307: it is wrong, or
// not enough. `own`: the user wants to give one, although the file has a default.
Answer<GuestRights> guestRights(Document &document, const PasswordTask &task,
                                const std::vector<Bytes> &proofs, Privilege needs, bool own);

Access guestAccess(Document &document, const GuestRights &rights, const Bytes &field);
// After a guest has changed his password: he does not know what the check value is made of. In an Action, or
// a transaction on the file.
Failure renewPasswordCheck(Document &document);

} // namespace documents
