#include "runtime/documents/passwords.h"

#include "platform/resources/resources.h"
#include "runtime/documents/questions.h"
#include "runtime/documents/storedrecords.h"

#include <QPasswordDigestor>
#include <QRandomGenerator>

#include <algorithm>

namespace documents {
namespace {

constexpr uint8_t SeeHash = 255; // in place of a password's length
constexpr size_t SaltSize = 16, HashSize = 32;
constexpr uint32_t MostRounds = 10'000'000; // a damaged entry must not keep the program busy for hours

struct Hash {
    uint32_t rounds = 0;
    Bytes salt, digest;

    Bytes stored() const { return ByteWriter().u8(1).u32(rounds).raw(salt).raw(digest).bytes(); }
    static Hash read(std::string_view stored) {
        ByteReader in(stored);
        const bool known = in.u8() == 1;
        Hash hash{in.u32(), Bytes(in.raw(SaltSize)), Bytes(in.raw(HashSize))};
        return known && in.ok() && hash.rounds > 0 && hash.rounds <= MostRounds ? hash : Hash();
    }
};

// Takes half a second, unless a file is open by the same password and salt: related ones often are.
Bytes digestOf(const Text &password, const Bytes &salt, uint32_t rounds) {
    const Text typed = UpperString(password);
    for (Document *open : openDocuments()) {
        const DocumentData &data = OpenFiles::data(*open);
        const Hash known = Hash::read(data.passwordHash);
        if (known.rounds == rounds && known.salt == salt && UpperString(data.password) == typed)
            return known.digest;
    }
    const QByteArray digest =
        QPasswordDigestor::deriveKeyPbkdf2(QCryptographicHash::Sha512, QByteArray::fromStdString(typed),
                                           QByteArray::fromStdString(salt), int(rounds), HashSize);
    return digest.toStdString();
}

Bytes newSalt() {
    Bytes salt(SaltSize, '\0');
    for (char &c : salt)
        c = char(QRandomGenerator::system()->generate());
    return salt;
}

uint32_t checkValue(FileSlot &file) {
    uint32_t value = 2166136261u;
    const auto add = [&](std::string_view bytes) {
        const Bytes counted = ByteWriter().u32(uint32_t(bytes.size())).raw(bytes).bytes();
        for (const char c : counted)
            value = (value ^ uint8_t(c)) * 16777619u;
    };
    add(defaultPassword(file));
    for (const StoredPassword &one : storedPasswords(file)) {
        Datum entry;
        DBGetAt(file, at::Passwords + one.key + at::password::Entry, entry);
        add(one.key);
        add(entry.bytes);
        add(one.hash);
    }
    return value;
}

Bytes storedCheckValue(FileSlot &file) {
    return ByteWriter().u8(0).u32(checkValue(file)).bytes();
}

} // namespace

std::vector<StoredPassword> storedPasswords(FileSlot &file) {
    std::vector<StoredPassword> all;
    FileSlot entries;
    if (!DBFindPtr(file, at::Passwords, entries)) return all;
    DBSeekFirst(entries);
    for (Bytes key; DBNextKey(entries, key);) {
        StoredPassword one;
        one.key = key;
        PasswordEntry entry;
        if (DBGetRecord(file, at::Passwords + key + at::password::Entry, entry)) {
            one.privileges = entry.privileges;
            one.isEmpty = entry.typed[0] == 0;
            one.isReadable = true;
        }
        DBGet(file, at::Passwords + key + at::password::Hash, one.hash);
        one.isEmpty = one.isEmpty && one.hash.empty();
        all.push_back(std::move(one));
    }
    return all;
}

std::vector<Bytes> groupsOf(FileSlot &file, const Bytes &password) {
    std::vector<Bytes> groups;
    FileSlot list;
    if (password.empty() || !DBFindPtr(file, at::Passwords + password + at::password::Groups, list))
        return groups;
    for (Bytes group; DBNextKey(list, group);)
        groups.push_back(group);
    return groups;
}

Bytes defaultPassword(FileSlot &file) {
    Text key;
    DBGet(file, at::DefaultPassword, key);
    return key;
}

const StoredPassword *findPassword(const std::vector<StoredPassword> &all, const Text &password) {
    Hash typed; // the passwords of a file share their salt, so this is made once
    for (const StoredPassword &one : all) {
        if (one.isEmpty || password.empty()) {
            if (one.isEmpty && password.empty()) return &one;
            continue;
        }
        const Hash stored = Hash::read(one.hash);
        if (stored.rounds == 0) continue;
        if (stored.rounds != typed.rounds || stored.salt != typed.salt)
            typed = {stored.rounds, stored.salt, digestOf(password, stored.salt, stored.rounds)};
        if (typed.digest == stored.digest) return &one;
    }
    return nullptr;
}

Bytes passwordKind(const Bytes &hash) {
    const Hash stored = Hash::read(hash);
    return stored.rounds ? Hash{stored.rounds, stored.salt, Bytes(HashSize, '\0')}.stored() : Bytes();
}

Bytes passwordDigest(const Bytes &kind, const Text &password) {
    const Hash stored = Hash::read(kind);
    return stored.rounds ? digestOf(password, stored.salt, stored.rounds) : Bytes();
}

Bytes storedDigest(const Bytes &hash) {
    const Hash stored = Hash::read(hash);
    return stored.rounds ? stored.digest : Bytes();
}

bool storePassword(FileSlot &file, const Bytes &key, const Text &password, uint16_t privileges,
                   const std::vector<StoredPassword> &others) {
    PasswordEntry entry;
    entry.privileges = privileges;
    entry.typed[0] = password.empty() ? 0 : SeeHash;
    const Bytes place = at::Passwords + key;
    if (!DBPutRecord(file, place + at::password::Entry, entry)) return false;
    if (password.empty()) return !DBDelete(file, place + at::password::Hash).failed();
    static const Bytes common = newSalt(); // files that get their passwords together are related ones
    Hash hash{documentSettings().passwordRounds, common, {}};
    for (const StoredPassword &other : others)
        if (const Hash known = Hash::read(other.hash); known.rounds == hash.rounds) hash.salt = known.salt;
    hash.digest = digestOf(password, hash.salt, hash.rounds);
    return DBPut(file, place + at::password::Hash, hash.stored());
}

bool storeCheckValue(FileSlot &file) {
    return DBPut(file, at::PasswordCheck, storedCheckValue(file)) && storeSecondPasswords(file);
}

bool isUsable(const StoredPassword &one) {
    return one.isEmpty || (one.isReadable && Hash::read(one.hash).rounds > 0);
}

bool passwordsAreIntact(FileSlot &file) {
    Text stored;
    FileSlot rights;
    if (!DBKeyExists(file, at::Passwords) || !DBGet(file, at::PasswordCheck, stored) ||
        stored != storedCheckValue(file) || !DBFindPtr(file, at::Rights, rights))
        return false;
    for (Bytes key; DBNextKey(rights, key);)
        if (at::Rights + key != at::PasswordTree && at::Rights + key != at::GroupTree) return false;
    return true;
}

void takeRights(DocumentData &data, const StoredPassword &found, const Text &password) {
    data.passwordKey = found.key;
    data.password = password;
    data.passwordHash = found.hash;
    data.privileges = found.privileges;
    DocumentPrefs prefs;
    constexpr uint16_t WithoutDesign = 0x40;
    if (DBGetRecord(data.file, at::Preferences, prefs) && prefs.flags & WithoutDesign)
        data.privileges &= uint16_t(~(PrivilegeDesignLayouts | PrivilegeFullAccess | PrivilegeScripts));
}

Failure enterPassword(DocumentData &data, const OpenOptions &options) {
    const std::vector<StoredPassword> all = storedPasswords(data.file);
    if (all.empty()) return {};
    const auto suffices = [&](const StoredPassword *one) {
        return one && one->privileges & (options.needs | PrivilegeFullAccess);
    };
    const StoredPassword *nobody = findPassword(all, {});
    if (nobody && nobody->privileges & PrivilegeFullAccess) return takeRights(data, *nobody, {}), Failure();

    std::optional<Text> given = options.password;
    if (!given && options.origin) given = OpenFiles::data(*options.origin).password;
    if (given && !given->empty()) {
        const StoredPassword *found = findPassword(all, *given);
        if (suffices(found)) return takeRights(data, *found, *given), Failure();
    }
    // Files that got their passwords together know one that nobody has typed, too.
    if (const Bytes known = options.origin ? OpenFiles::data(*options.origin).passwordHash : Bytes();
        !known.empty() && !options.password) {
        const auto same = std::ranges::find(all, known, &StoredPassword::hash);
        if (same != all.end() && suffices(&*same))
            return takeRights(data, *same, given.value_or(Text())), Failure();
    }
    if (!options.askPassword) {
        const auto own = std::ranges::find(all, defaultPassword(data.file), &StoredPassword::key);
        if (own != all.end() && suffices(&*own)) return takeRights(data, *own, {}), Failure();
    }
    if (Action::current()) return {Fail::WrongPassword, {}, titleOf(data.path)};
    const Text title = titleOf(data.path);
    for (;;) {
        // The dialog shows its second text, which says that the password may be left out.
        const Text hint = suffices(nobody) ? resources::GetString(5230) : Text();
        std::optional<Text> typed = questions().ask(523, {}, {title, hint});
        if (!typed) return {Fail::Stopped, {}, title};
        const StoredPassword *found = findPassword(all, *typed);
        if (!found) found = findPassword(all, *typed += PastedEnd);
        if (suffices(found)) return takeRights(data, *found, *typed), Failure();
        if (!questions().confirm(found ? 3307 : 3306)) return {Fail::Stopped, {}, title};
    }
}

} // namespace documents
