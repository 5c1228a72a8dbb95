#include "runtime/documents/guestrights.h"

#include "runtime/documents/passwords.h"

#include <QMessageAuthenticationCode>
#include <QRandomGenerator>

#include <algorithm>

namespace documents {
namespace {

constexpr size_t ChallengeSize = 16;

Bytes proofOf(const Bytes &digest, const Bytes &challenge) {
    return QMessageAuthenticationCode::hash(QByteArray::fromStdString(challenge),
                                            QByteArray::fromStdString(digest), QCryptographicHash::Sha256)
        .toStdString();
}

bool suffices(const StoredPassword *one, Privilege needs) {
    return one && one->privileges & (needs | PrivilegeFullAccess);
}

const StoredPassword *nobody(const std::vector<StoredPassword> &all) {
    const auto found = std::ranges::find(all, true, &StoredPassword::isEmpty);
    return found == all.end() ? nullptr : &*found;
}

} // namespace

PasswordTask passwordTask(Document &document, Privilege needs) {
    PasswordTask task;
    for (size_t i = 0; i < ChallengeSize; ++i)
        task.challenge += char(QRandomGenerator::system()->generate());
    FileSlot file = document.read();
    const std::vector<StoredPassword> all = storedPasswords(file);
    for (const StoredPassword &one : all) {
        const Bytes kind = passwordKind(one.hash);
        if (!kind.empty() && !std::ranges::count(task.kinds, kind)) task.kinds.push_back(kind);
    }
    task.mayBeEmpty = suffices(nobody(all), needs);
    return task;
}

// The empty password needs no proof: it is an empty one.
std::vector<Bytes> provePassword(const PasswordTask &task, const Text &password) {
    if (password.empty()) return {Bytes()};
    std::vector<Bytes> proofs;
    for (const Bytes &kind : task.kinds)
        proofs.push_back(proofOf(passwordDigest(kind, password), task.challenge));
    return proofs;
}

Answer<GuestRights> guestRights(Document &document, const PasswordTask &task,
                                const std::vector<Bytes> &proofs, Privilege needs, bool own) {
    FileSlot file = document.read();
    const std::vector<StoredPassword> all = storedPasswords(file);
    const auto rightsOf = [&](const StoredPassword &one) {
        DocumentData data;
        data.file = file;
        takeRights(data, one, {});
        return GuestRights{data.privileges, data.passwordKey};
    };
    if (all.empty()) return GuestRights();
    const StoredPassword *everyone = nobody(all);
    if (everyone && everyone->privileges & PrivilegeFullAccess) return rightsOf(*everyone);
    if (!proofs.empty()) {
        const auto isProved = [&](const StoredPassword &one) {
            if (one.isEmpty) return proofs[0].empty();
            const Bytes digest = storedDigest(one.hash);
            return !digest.empty() && std::ranges::count(proofs, proofOf(digest, task.challenge)) > 0;
        };
        const auto found = std::ranges::find_if(all, isProved);
        if (found == all.end()) return Fail::WrongPassword;
        if (!suffices(&*found, needs)) return Fail::PasswordNotEnough;
        return rightsOf(*found);
    }
    const auto usual = std::ranges::find(all, defaultPassword(file), &StoredPassword::key);
    if (!own && usual != all.end() && suffices(&*usual, needs)) return rightsOf(*usual);
    return {};
}

Access guestAccess(Document &document, const GuestRights &rights, const Bytes &field) {
    if (rights.privileges & PrivilegeFullAccess) return FullAccess;
    FileSlot file = document.read();
    return accessTo(file, at::Fields + field, groupsOf(file, rights.passwordKey));
}

Failure renewPasswordCheck(Document &document) {
    FileSlot file = document.read();
    std::vector<Bytes> hashes;
    for (const StoredPassword &one : storedPasswords(file))
        if (!one.hash.empty()) hashes.push_back(one.hash);
    std::ranges::sort(hashes);
    if (std::ranges::adjacent_find(hashes) != hashes.end()) return Fail::PasswordsDiffer; // another one's
    return storeCheckValue(file) ? Failure() : engineFailure(document.title());
}

} // namespace documents
