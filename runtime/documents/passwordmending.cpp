// The entries of passwords are stored twice, far apart: who may open a file must not hang on one page of it.
#include "runtime/documents/passwords.h"

#include "runtime/documents/storedrecords.h"

#include <QRandomGenerator>

#include <algorithm>
#include <map>

namespace documents {
namespace {

const Bytes Aside = Key({254});
const Bytes &Stored = at::PasswordTree, &Second = at::PasswordsAgain;

bool exchange(FileSlot &file, const Bytes &from, const Bytes &to) {
    if (!DBKeyExists(file, from)) return !DBDelete(file, to).failed();
    return bool(DBMakeCopy(file, from, file, to, true));
}

std::map<Bytes, StoredPassword> usable(FileSlot &file) {
    std::map<Bytes, StoredPassword> all;
    for (StoredPassword &one : storedPasswords(file))
        if (IsValidKey(one.key) && isUsable(one)) all.emplace(one.key, std::move(one));
    return all;
}

// What is readable in either place; rights that both have.
bool merge(FileSlot &file, const std::map<Bytes, StoredPassword> &second) {
    const std::map<Bytes, StoredPassword> first = usable(file);
    bool good = !DBDelete(file, at::DefaultPassword).failed();
    for (const Bytes &key : DBKeysBelow(file, at::Passwords))
        if (!first.contains(key)) good = good && !DBDelete(file, at::Passwords + key).failed();
    for (const auto &[key, one] : second) {
        const auto known = first.find(key);
        if (known == first.end()) {
            good = good && DBMakeCopy(file, Second + at::store::Items + key, file, at::Passwords + key, true);
            continue;
        }
        PasswordEntry entry;
        good = good && DBGetRecord(file, at::Passwords + key + at::password::Entry, entry);
        entry.privileges &= one.privileges;
        good = good && DBPutRecord(file, at::Passwords + key + at::password::Entry, entry);
    }
    return good;
}

// A password that nobody knows.
bool lock(FileSlot &file) {
    Text password(LongestPassword, ' ');
    for (char &c : password)
        c = char(QRandomGenerator::system()->bounded(33, 127));
    FileSlot entries;
    Bytes key;
    return DBFindOrPutPtr(file, at::Passwords, entries) && DBNewSerialKey(entries, key) &&
           storePassword(file, key, password, PrivilegeFullAccess, {});
}

} // namespace

bool storeSecondPasswords(FileSlot &file) {
    return bool(DBMakeCopy(file, Stored, file, Second, true));
}

PasswordsFound mendPasswords(FileSlot &file) {
    for (const Bytes &key : DBKeysBelow(file, at::Rights))
        if (at::Rights + key != at::PasswordTree && at::Rights + key != at::GroupTree)
            DBDelete(file, at::Rights + key);
    if (passwordsAreIntact(file))
        return storeSecondPasswords(file) ? PasswordsFound::All : PasswordsFound::Failed;

    Text check;
    const bool hadEntries = !DBKeysBelow(file, at::Passwords).empty(),
               hadCheck = bool(DBGet(file, at::PasswordCheck, check));
    bool good = exchange(file, Stored, Aside) && exchange(file, Second, Stored);
    const bool secondHadEntries = !DBKeysBelow(file, at::Passwords).empty();
    if (good && passwordsAreIntact(file) && (secondHadEntries || !hadEntries))
        return DBDelete(file, Aside).failed() ? PasswordsFound::Failed : PasswordsFound::All;
    const std::map<Bytes, StoredPassword> second = usable(file);
    good = good && exchange(file, Aside, Stored) && !DBDelete(file, Aside).failed() && merge(file, second);

    PasswordsFound found = PasswordsFound::Some;
    if (DBKeysBelow(file, at::Passwords).empty()) {
        good = good && DBPutKey(file, at::Passwords + Bytes(1, '\0'));
        const bool hadThem = hadEntries || secondHadEntries || (hadCheck && !passwordsAreIntact(file));
        good = good && (!hadThem || lock(file));
        // Without a check value nothing tells whether there were any.
        found = hadThem ? PasswordsFound::None : hadCheck ? PasswordsFound::All : PasswordsFound::Some;
    }
    return good && storeCheckValue(file) ? found : PasswordsFound::Failed;
}

} // namespace documents
