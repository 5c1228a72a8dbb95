#include "runtime/sharing/access.h"

#include <algorithm>

namespace sharing {
namespace {

// The next element of a key, taken off it.
Bytes take(std::string_view &key) {
    const std::string_view one = engine::firstElement(key);
    key.remove_prefix(one.size());
    return Bytes(one);
}

// Whether a key lies at a place or below it. `key` becomes what follows the place.
bool follow(std::string_view &key, const Bytes &place) {
    if (!key.starts_with(place)) return false;
    key.remove_prefix(place.size());
    return true;
}

Bytes takeField(std::string_view &key) { // whichever repetition
    Bytes field = take(key);
    ShortenKey(field);
    return field;
}

bool isMadeByProgram(const FieldDefinition &definition) {
    constexpr int Entered =
        EntersMoment | EntersSerial | EntersData | EntersFormula | EntersLastRecord | LooksUp;
    return definition.storageKind != FieldDefinition::Data || definition.options & Entered;
}

// Fields whose values follow from others, or are checked with them, need these.
std::set<Bytes> neededFields(Document &document) {
    std::set<Bytes> needed;
    for (const Bytes &field : fieldsInOrder(document)) {
        if (!dependencies(document, field).empty()) needed.insert(field);
        const Reads reads = readsOf(validationFormulaOf(document, field).code);
        for (const auto *keys : {&reads.values, &reads.aggregates})
            for (const CatalogKey &key : *keys)
                needed.insert(key.field);
    }
    return needed;
}

// What may be changed with one of the privileges, or without any; the first place that holds a key counts.
struct OpenPlace {
    Bytes place;
    uint16_t needs = 0;
    bool asWhole = true; // else only what lies below it
};

const std::vector<OpenPlace> &openPlaces() {
    constexpr uint16_t Records = PrivilegeEditRecords | PrivilegeCreateRecords | PrivilegeDeleteRecords;
    static const std::vector<OpenPlace> all = {
        {at::Indexes, 0, false}, // built when somebody looks for something; one field's at a time
        {at::Today},
        {at::Dictionaries},
        {at::ImportSettings},
        {at::ExportSettings},
        {at::PluginSettings},
        {at::ImportFields},
        {at::ExportTree},
        {Key({CachedValues})},
        {Key({CachedValueKeys})},
        {at::RelatedRecords},
        {at::Fonts},
        {at::Graphics, Records | PrivilegeDesignLayouts, false},
        {at::FileReferences, Records | PrivilegeDesignLayouts, false},
        {at::LayoutTree, PrivilegeDesignLayouts},
        {Key({LayoutDrawing}), PrivilegeDesignLayouts},
        {Key({LayoutExtraData}), PrivilegeDesignLayouts},
        {at::NewObjects, PrivilegeDesignLayouts},
        {at::ScriptTree, PrivilegeScripts},
        {at::ValueLists, PrivilegeDefineValueLists},
    };
    return all;
}

} // namespace

GuestAccess::GuestAccess(Document &document, GuestRights rights) : m_rights(std::move(rights)) {
    if (mayAll()) return;
    const std::set<Bytes> needed = neededFields(document);
    for (const Bytes &field : fieldsInOrder(document)) {
        const Access access = guestAccess(document, m_rights, field);
        FieldDefinition definition;
        GetFieldDefinition(document, field, definition);
        if (access != FullAccess && !isMadeByProgram(definition)) m_fixed.insert(field);
        if (access == NoAccess && !needed.contains(field)) m_hidden.insert(field);
    }
}

Bytes GuestAccess::visible(const Bytes &changes) const {
    if (mayAll()) return changes;
    Bytes seen;
    engine::chooseChanges(
        changes,
        [&](const engine::OneChange &change) {
            std::string_view key = change.key;
            if (follow(key, at::PasswordsAgain)) return false;
            if (follow(key, at::Indexes)) return !m_hidden.contains(take(key));
            if (follow(key, at::Records)) {
                take(key);
                return !m_hidden.contains(takeField(key));
            }
            return !follow(key, at::Passwords) || take(key) == m_rights.passwordKey ||
                   !key.starts_with(at::password::Hash);
        },
        &seen);
    return seen;
}

Failure GuestAccess::check(Document &document, std::string_view changes, bool &passwords) {
    if (document.readOnly()) return {Fail::NoAccess, {}, document.title()};
    if (mayAll()) {
        return engine::chooseChanges(changes,
                                     [&](const engine::OneChange &change) {
                                         passwords = passwords || change.key.starts_with(at::Rights);
                                         return true;
                                     })
                   ? engineFailure(document.title())
                   : Failure();
    }
    bool allowed = true;
    const engine::Error error = engine::chooseChanges(changes, [&](const engine::OneChange &change) {
        allowed = allowed && mayChange(document, change, passwords);
        return true;
    });
    if (error) return engineFailure(document.title());
    return allowed ? Failure() : Failure(Fail::NoAccess, {}, document.title());
}

bool GuestAccess::mayChange(Document &document, const engine::OneChange &change, bool &passwords) {
    const auto lies = [&](const Bytes &place) { return change.key.starts_with(place); };
    if (lies(at::LastKey)) return may(PrivilegeCreateRecords) && !change.removes;
    if (lies(at::Records) || lies(at::AllRecords)) return mayChangeRecord(document, change);
    if (lies(at::FieldTree)) return mayChangeField(document, change);
    if (lies(at::Rights)) {
        passwords = true;
        return mayChangePassword(document, change);
    }
    for (const OpenPlace &open : openPlaces())
        if (lies(open.place))
            return (open.needs == 0 || may(open.needs)) && (open.asWhole || change.key != open.place);
    return false;
}

// His own one: its rights lie beside it, and stay.
bool GuestAccess::mayChangePassword(Document &document, const engine::OneChange &change) const {
    if (change.removes) return false;
    if (change.key == at::PasswordCheck) return true;
    const Bytes own = at::Passwords + m_rights.passwordKey;
    if (m_rights.passwordKey.empty()) return false;
    if (change.key == own + at::password::Hash) return true;
    FileSlot file = document.read();
    Datum now;
    return change.key == own + at::password::Entry && DBGetAt(file, change.key, now) &&
           now.bytes == change.datum;
}

bool GuestAccess::mayChangeRecord(Document &document, const engine::OneChange &change) {
    std::string_view key = change.key;
    const bool isList = follow(key, at::AllRecords) || !follow(key, at::Records);
    const Bytes record = take(key);
    if (record.empty()) return false; // all of them
    FileSlot file = document.read();
    const bool exists = DBKeyExists(file, at::Records + record);
    const bool isOwn = !m_created.empty() && !KeyGreaterIgnoringLengthByte(m_created, record);
    if (!exists || isOwn) {
        if (!may(PrivilegeCreateRecords) && !(change.removes && !exists)) return false;
        if (m_created.empty() && !change.removes && !exists) m_created = record;
        return true;
    }
    if (isList || (change.removes && key.empty())) return may(PrivilegeDeleteRecords);
    const Bytes field = takeField(key);
    if (may(PrivilegeEditRecords)) return !m_fixed.contains(field);
    return change.removes && may(PrivilegeDeleteRecords);
}

// The next serial number; whether a field has an index.
bool GuestAccess::mayChangeField(Document &document, const engine::OneChange &change) const {
    std::string_view key = change.key;
    if (change.removes || !follow(key, at::Fields) || take(key).empty()) return false;
    if (key == at::field::NextSerial) return may(PrivilegeCreateRecords | PrivilegeEditRecords);
    FileSlot file = document.read();
    FieldDefinition now, then;
    if (key != at::field::Definition || !DBGetRecord(file, change.key, now) ||
        !fromStored(change.datum, then))
        return false;
    then.indexFlags = now.indexFlags;
    return now == then;
}

} // namespace sharing
