#include "runtime/upkeep/settings.h"

namespace upkeep {
namespace {

// Steps through the records below a key and deletes those for which `remove` answers true.
template <class Remove> bool removeBelow(FileSlot &slot, const Bytes &root, Remove remove) {
    FileSlot list;
    if (!DBFindPtr(slot, root, list)) return true;
    Datum datum;
    for (Bytes key; DBNextAt(list, key, datum);) {
        if (remove(key, datum.bytes) && DBDelete(slot, root + key).failed()) return false;
    }
    return true;
}

bool isField(const CatalogKey &key, const Bytes &field) {
    return key.relationship.empty() && key.field == field;
}

bool removeFromRequests(FileSlot &slot, const Bytes &root, const Bytes &field) {
    const Bytes requests = root + at::Requests;
    bool good = true;
    const auto removeCriteria = [&](const Bytes &request, const Bytes &) {
        good = good && removeBelow(slot, requests + request, [&](const Bytes &criterion, const Bytes &) {
                   return isField(SplitCatalogKey(criterion), field);
               });
        return false;
    };
    return removeBelow(slot, requests, removeCriteria) && good;
}

bool removeFromSort(FileSlot &slot, const Bytes &root, const Bytes &field) {
    return removeBelow(slot, root + at::SortFields, [&](const Bytes &, const Bytes &entry) {
        ByteReader in(entry);
        in.skip(2);
        const Bytes sorted = in.pstr(6), relationship = in.pstr(6);
        return in.ok() && sorted == field && relationship.empty();
    });
}

bool removeFromImport(FileSlot &slot, const Bytes &root, const Bytes &field, bool deleted) {
    const Bytes list = root + at::ImportFields;
    bool good = true;
    const auto leaveOut = [&](const Bytes &key, const Bytes &entry) {
        if (entry.empty() || entry.substr(1) != field) return false;
        if (!deleted) good = good && DBPut(slot, list + key, '\0' + entry.substr(1));
        return deleted;
    };
    return removeBelow(slot, list, leaveOut) && good;
}

bool removeFromExport(FileSlot &slot, const Bytes &root, const Bytes &field) {
    return removeBelow(slot, root + at::ExportFields, [&](const Bytes &, const Bytes &entry) {
        return entry.starts_with('\0' + field); // behind it only what its summary is made by
    });
}

// Only lists that somebody has stored: the others are made of all fields when they are needed.
bool addToImport(FileSlot &slot, const Bytes &root, const Bytes &field, bool imports) {
    FileSlot list;
    Bytes last;
    if (!DBFindPtr(slot, root + at::ImportFields, list)) return true;
    for (Bytes key; DBNextKey(list, key);)
        last = key;
    if (last.empty()) return true;
    DBIncSerialNumber(last);
    return DBPut(list, last, char(imports) + field);
}

std::vector<Bytes> scriptPlaces(FileSlot &slot) {
    std::vector<Bytes> places;
    FileSlot scripts;
    if (DBFindPtr(slot, at::Scripts, scripts)) {
        for (Bytes script; DBNextKey(scripts, script);)
            places.push_back(at::Scripts + script);
    }
    return places;
}

} // namespace

Failure addToSettings(Document &document, const Bytes &field) {
    FileSlot slot = document.write();
    if (!addToImport(slot, {}, field, true)) return engineFailure();
    for (const Bytes &place : scriptPlaces(slot))
        if (!addToImport(slot, place, field, false)) return engineFailure();
    return {};
}

Failure removeFromSettings(Document &document, const Bytes &field, bool deleted) {
    FileSlot slot = document.write();
    std::vector<Bytes> places = scriptPlaces(slot);
    places.insert(places.end(), {{}, at::PluginSettings});
    for (const Bytes &place : places) {
        const bool done = removeFromRequests(slot, place, field) && removeFromSort(slot, place, field) &&
                          removeFromImport(slot, place, field, deleted) &&
                          removeFromExport(slot, place, field);
        if (!done) return engineFailure();
    }
    return {};
}

} // namespace upkeep
