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

int code(const Bytes &element) {
    return element.size() == 2 ? uint8_t(element[1]) : -1;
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
            const int first = code(take(key));
            if (first == SecondPasswords) return false;
            if (first == IndexKeys) return !m_hidden.contains(take(key));
            if (first == RecordData) {
                take(key);
                Bytes field = take(key);
                ShortenKey(field);
                return !m_hidden.contains(field);
            }
            // [23][5][5][password][2] is what a password is known by.
            if (first != AccessPrivileges || code(take(key)) != 5 || code(take(key)) != 5) return true;
            return take(key) == m_rights.passwordKey || code(take(key)) != 2;
        },
        &seen);
    return seen;
}

Failure GuestAccess::check(Document &document, std::string_view changes, bool &passwords) {
    if (document.readOnly()) return {Fail::NoAccess, {}, document.title()};
    if (mayAll()) {
        return engine::chooseChanges(changes,
                                     [&](const engine::OneChange &change) {
                                         passwords =
                                             passwords || change.key.starts_with(at::Rights);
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
    constexpr uint16_t Records = PrivilegeEditRecords | PrivilegeCreateRecords | PrivilegeDeleteRecords;
    std::string_view key = change.key;
    switch (const int first = code(take(key)); first) {
    case SerialCounter:
        return may(PrivilegeCreateRecords) && !change.removes;
    case IndexKeys: // built when somebody looks for something; one field's at a time
        return !key.empty();
    case RecordData:
    case RecordLists:
        return mayChangeRecord(document, change);
    case FileInformation: {
        const int second = code(take(key));
        return (second == 249 && may(Records)) || second == 253 || second == 11 || second == 14 ||
               second == 15 || second == 25;
    }
    case FieldCatalogue:
        return mayChangeField(document, change);
    case ImportOrder:
    case ExportOrder:
    case CachedValues:
    case CachedValueKeys:
    case RelatedLists:
    case FontTable:
        return true;
    case GraphicItems:
    case FileReferenceItems:
        return may(Records | PrivilegeDesignLayouts) && !key.empty();
    case LayoutKeys:
    case LayoutDrawing:
    case LayoutExtraData:
    case DefaultFormats:
        return may(PrivilegeDesignLayouts);
    case ScriptKeys:
        return may(PrivilegeScripts);
    case ValueListItems:
        return may(PrivilegeDefineValueLists);
    case AccessPrivileges: { // his own password
        if (code(take(key)) != 5) return false;
        const int place = code(take(key));
        passwords = true;
        if (change.removes || place != 5 || take(key) != m_rights.passwordKey)
            return !change.removes && place == 2;
        // Its rights lie beside it, and stay.
        FileSlot file = document.read();
        Datum now;
        const int part = code(take(key));
        return part == 2 || (part == 1 && DBGetAt(file, change.key, now) && now.bytes == change.datum);
    }
    default:
        return false;
    }
}

bool GuestAccess::mayChangeRecord(Document &document, const engine::OneChange &change) {
    std::string_view key = change.key;
    const bool isList = code(take(key)) == RecordLists;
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
    Bytes field = take(key);
    ShortenKey(field);
    if (may(PrivilegeEditRecords)) return !m_fixed.contains(field);
    return change.removes && may(PrivilegeDeleteRecords);
}

// The next serial number; whether a field has an index.
bool GuestAccess::mayChangeField(Document &document, const engine::OneChange &change) const {
    std::string_view key = change.key;
    take(key);
    if (change.removes || code(take(key)) != 5) return false;
    const Bytes field = take(key);
    const int element = code(take(key));
    if (!key.empty() || field.empty()) return false;
    if (element == 12) return may(PrivilegeCreateRecords | PrivilegeEditRecords);
    FileSlot file = document.read();
    FieldDefinition now, then;
    if (element != 2 || !DBGetRecord(file, change.key, now) || !fromStored(change.datum, then)) return false;
    then.indexFlags = now.indexFlags;
    return now == then;
}

} // namespace sharing
