// Passwords, and groups that see some fields and layouts only.
#include "runtime/documents/rights.h"
#include "tools/tbmake/steps.h"

#include <algorithm>

namespace maker {
namespace {

constexpr std::pair<const char *, uint16_t> Privileges[] = {
    {"full access", AllPrivileges},
    {"edit", PrivilegeEditRecords},
    {"print", PrivilegePrint},
    {"design", PrivilegeDesignLayouts},
    {"create", PrivilegeCreateRecords},
    {"delete", PrivilegeDeleteRecords},
    {"scripts", PrivilegeScripts},
    {"override", PrivilegeValidationOverride},
    {"export", PrivilegeExport},
    {"value lists", PrivilegeDefineValueLists},
    {"few menus", PrivilegeLimitedMenus},
    {"no menus", PrivilegeMinimalMenus},
};

Bytes groupNamed(Place &place, const Line &line, const std::string &name) {
    for (const Group &group : groups(place.document)) {
        if (NormalizeNameKey(group.name) == NormalizeNameKey(toText(name))) return group.key;
    }
    throw Mistake(line, "there is no group \"" + name + "\".");
}

Access access(Words &words) {
    if (words.take("hidden")) return NoAccess;
    if (words.take("read only")) return ReadOnlyAccess;
    if (words.take("full access")) return FullAccess;
    words.mistake("here follows what the group may do with it: hidden, read only or full access.");
}

struct Rule {
    bool isForField;
    Bytes item;
    Access access;
};

Rule readRule(Place &place, const Line &line) {
    Words words(line);
    if (words.take("field")) {
        const Bytes field = fieldNamed(place, line, words.name("the field's name")).field;
        return {true, field, access(words)};
    }
    if (!words.take("layout"))
        words.mistake("a group has rules for fields and layouts: field NAME read only");
    const Bytes layout = readLayout(place, words);
    return {false, layout, access(words)};
}

Failure setRule(Document &document, const Rule &rule, const Bytes &group, Access access) {
    return (rule.isForField ? setFieldRule : setLayoutRule)(document, rule.item, group, access);
}

bool hasRule(Document &document, const Rule &rule, const Bytes &group) {
    FileSlot file = document.read();
    return DBKeyExists(file,
                       (rule.isForField ? at::Fields : at::Layouts) + rule.item + at::field::Access + group);
}

} // namespace

void makeGroup(Place &place, const Line &line) {
    Words words(line);
    words.take("group");
    const Bytes group = demand(addGroup(place.document, words.text("the group's name")), line, "");
    words.end();
    for (const Line &below : line.below) {
        const Rule rule = readRule(place, below);
        demand(setRule(place.document, rule, group, rule.access), below);
    }
}

// A rule for one group would shut out all that have none.
void completeGroup(Place &place, const Line &line) {
    for (const Line &below : line.below) {
        const Rule rule = readRule(place, below);
        for (const Group &other : groups(place.document))
            if (!hasRule(place.document, rule, other.key))
                demand(setRule(place.document, rule, other.key, FullAccess), below);
    }
}

void makePassword(Place &place, const Line &line) {
    Words words(line);
    words.take("password");
    const Text password = words.text("the password, \"\" for whoever gives none");
    uint16_t privileges = PrivilegeOpen;
    std::vector<Bytes> groups;
    bool opens = false;
    while (!words.atEnd()) {
        const auto known =
            std::ranges::find_if(Privileges, [&](const auto &each) { return words.take(each.first); });
        if (known != std::end(Privileges)) {
            privileges |= known->second;
        } else if (words.take("group")) {
            groups.push_back(groupNamed(place, line, words.name("the group's name")));
        } else if (words.take("default")) {
            opens = true;
        } else {
            std::string all;
            for (const auto &each : Privileges)
                all += std::string(each.first) + ", ";
            words.mistake("\"" + words.rest() + "\" is no right. There are: " + all + "group NAME, default.");
        }
    }
    const Bytes key = demand(addPassword(place.document, password, privileges, groups), line, "");
    if (opens) demand(setDefaultPassword(place.document, key), line);
}

} // namespace maker
