// [23][5][5] holds an entry for each password: [1] its privileges, [2] its hash, [14] the groups that it
// belongs to. [23][5][2] holds a check value over them, [23][5][3] the key of the default one. [23][14][5]
// holds the groups' names. Fields and layouts have the rules for groups below [14].
#include "runtime/documents/rights.h"

#include "runtime/documents/fields.h"
#include "runtime/documents/passwords.h"
#include "runtime/documents/questions.h"
#include "runtime/documents/sharedfiles.h"

#include <algorithm>

namespace documents {
namespace {

Access ruleOf(const Text &datum) {
    return datum.empty() ? FullAccess : Access(uint8_t(datum[0]));
}

const DocumentData &data(const Document &document) {
    return OpenFiles::data(const_cast<Document &>(document));
}

std::vector<Bytes> currentGroups(Document &document) {
    FileSlot file = document.read();
    return groupsOf(file, data(document).passwordKey);
}

Failure setRule(Document &document, const Bytes &item, const Bytes &group, Access access) {
    FileSlot file = document.write();
    const Text datum = access == FullAccess ? Text() : Text(1, char(access));
    if (!DBPut(file, item + at::field::Access + group, datum)) return engineFailure();
    applyFieldRules(document);
    return {};
}

Failure finish(Document &document, FileSlot &file) {
    if (!storeCheckValue(file)) return engineFailure(document.title());
    return {};
}

} // namespace

// The first group with full access decides; without one, the last group that has a rule.
Access accessTo(FileSlot file, const Bytes &item, const std::vector<Bytes> &groups) {
    FileSlot rules;
    if (!DBFindPtr(file, item + at::field::Access, rules)) return FullAccess;
    Access access = NoAccess;
    Text datum;
    for (Bytes group; DBNext(rules, group, datum);) {
        if (!std::ranges::count(groups, group)) continue;
        access = ruleOf(datum);
        if (access == FullAccess) break;
    }
    return access;
}

// Passwords
// --------------------------------------------------------------------------------------------------

Answer<Bytes> addPassword(Document &document, const Text &password, uint16_t privileges,
                          const std::vector<Bytes> &groups) {
    FileSlot file = document.read();
    const bool someoneHasAll = std::ranges::any_of(storedPasswords(file), [](const StoredPassword &one) {
        return one.privileges & PrivilegeFullAccess;
    });
    if (!someoneHasAll && !(privileges & PrivilegeFullAccess)) return Fail::NoFullPassword;
    return keepPassword(document, password, privileges, groups);
}

Answer<Bytes> keepPassword(Document &document, const Text &password, uint16_t privileges,
                           const std::vector<Bytes> &groups) {
    FileSlot file = document.write();
    const std::vector<StoredPassword> all = storedPasswords(file);
    if (password.size() > LongestPassword || findPassword(all, password)) return Fail::PasswordsDiffer;
    FileSlot entries;
    Bytes key;
    bool good = DBFindOrPutPtr(file, at::Passwords, entries) && DBNewSerialKey(entries, key) &&
                storePassword(file, key, password, privileges, all);
    for (const Bytes &group : groups)
        good = good && DBPutKey(file, at::Passwords + key + at::password::Groups + group);
    if (!good) return engineFailure(document.title());
    if (Failure failure = finish(document, file)) return failure;
    return key;
}

Failure setDefaultPassword(Document &document, const Bytes &key) {
    FileSlot file = document.write();
    const bool done = key.empty() ? !DBDelete(file, at::DefaultPassword).failed()
                                  : bool(DBPut(file, at::DefaultPassword, key));
    return done ? finish(document, file) : engineFailure(document.title());
}

Failure ApplyPassword(Document &document, const Text &password) {
    if (DocumentData &data = OpenFiles::data(document); data.onHost) {
        const Answer<SharedFiles::File> file = sharedFiles() ? sharedFiles()->openAgain(document, password)
                                                             : Answer<SharedFiles::File>(Fail::WrongPassword);
        if (!file) return file.failure();
        data.privileges = file->privileges;
        data.password = file->password;
        data.passwordKey = file->passwordKey;
        applyFieldRules(document);
        return {};
    }
    FileSlot file = document.read();
    const std::vector<StoredPassword> all = storedPasswords(file);
    if (all.empty()) return {};
    const StoredPassword *found = findPassword(all, password);
    if (!found) return Fail::WrongPassword;
    if (!(found->privileges & (PrivilegeOpen | PrivilegeFullAccess))) return Fail::PasswordNotEnough;
    takeRights(OpenFiles::data(document), *found, password);
    applyFieldRules(document);
    return {};
}

bool hasPassword(Document &document) {
    FileSlot file = document.read();
    const std::vector<StoredPassword> all = storedPasswords(file);
    const auto own = std::ranges::find(all, data(document).passwordKey, &StoredPassword::key);
    return own != all.end() && !own->isEmpty;
}

Failure changePassword(Document &document, const Text &old, const Text &replacement) {
    DocumentData &user = OpenFiles::data(document);
    FileSlot file = document.read();
    const std::vector<StoredPassword> all = storedPasswords(file);
    const auto own = std::ranges::find(all, user.passwordKey, &StoredPassword::key);
    const Failure refused{Fail::PasswordsDiffer};
    if (own == all.end() || replacement.empty() || replacement.size() > LongestPassword) return refused;
    const auto isOwn = [&](const Text &typed) { return findPassword(all, typed) == &*own; };
    if (own->isEmpty || (!isOwn(old) && !isOwn(old + PastedEnd))) return refused;
    const StoredPassword *same = findPassword(all, replacement);
    if (same && same != &*own) return refused;
    {
        Action action;
        file = document.write();
        const bool opensUnasked = own->key == defaultPassword(file);
        if (!storePassword(file, own->key, replacement, own->privileges, all) ||
            (!same && opensUnasked && !DBDelete(file, at::DefaultPassword)))
            return engineFailure(document.title());
        if (Failure failure = finish(document, file)) return failure;
        if (Failure failure = action.commit()) return failure;
    }
    user.password = replacement;
    user.passwordHash.clear();
    return engine::flush(file.cursor) == engine::kOk ? Failure() : engineFailure(document.title());
}

// Groups
// -----------------------------------------------------------------------------------------------------

std::vector<Group> groups(Document &document) {
    std::vector<Group> all;
    FileSlot file = document.read(), names;
    if (!DBFindPtr(file, at::Groups, names)) return all;
    DBSeekFirst(names);
    Text name;
    for (Bytes key; DBNext(names, key, name);)
        all.push_back({key, name});
    return all;
}

Answer<Bytes> addGroup(Document &document, const Text &name) {
    FileSlot file = document.write(), names;
    Bytes key;
    if (!DBFindOrPutPtr(file, at::Groups, names) || !DBNewSerialKey(names, key) || !DBPut(names, key, name))
        return engineFailure(document.title());
    return key;
}

Failure setFieldRule(Document &document, const Bytes &field, const Bytes &group, Access access) {
    return setRule(document, at::Fields + field, group, access);
}

Failure setLayoutRule(Document &document, const Bytes &layout, const Bytes &group, Access access) {
    return setRule(document, at::Layouts + layout, group, access);
}

Text groupNames(Document &document) {
    const std::vector<Bytes> own = currentGroups(document);
    Text names;
    for (const Group &group : groups(document)) {
        if (!(document.privileges() & PrivilegeFullAccess) && !std::ranges::count(own, group.key)) continue;
        if (!names.empty()) names += '\r';
        names += group.name;
    }
    return names;
}

// The current user
// -------------------------------------------------------------------------------------------

Access layoutAccess(Document &document, const Bytes &layout) {
    if (document.privileges() & PrivilegeFullAccess || layout.empty() || layout == at::EndKey)
        return FullAccess;
    FileSlot file = document.read();
    if (!DBKeyExists(file, at::Layouts + layout)) return NoAccess;
    return accessTo(file, at::Layouts + layout, currentGroups(document));
}

void applyFieldRules(Document &document) {
    const bool all = document.privileges() & PrivilegeFullAccess;
    const std::vector<Bytes> own = currentGroups(document);
    for (const Bytes &field : fieldsInOrder(document))
        setFieldAccess(document, field,
                       all ? FullAccess : accessTo(document.read(), at::Fields + field, own));
}

} // namespace documents
