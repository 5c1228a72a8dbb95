#include "runtime/upkeep/settings.h"


namespace upkeep {
namespace {

const Bytes ScriptSettings = Key({ScriptKeys, 5}), DocumentSettings = Key({FileInformation, 25});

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
    const Bytes requests = root + Key({FindRequests, 5});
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
    return removeBelow(slot, root + Key({SortSpecification}), [&](const Bytes &, const Bytes &entry) {
        ByteReader in(entry);
        in.skip(2);
        const Bytes sorted = in.pstr(6), relationship = in.pstr(6);
        return in.ok() && sorted == field && relationship.empty();
    });
}

bool removeFromImport(FileSlot &slot, const Bytes &root, const Bytes &field, bool deleted) {
    const Bytes list = root + Key({ImportOrder});
    bool good = true;
    const auto leaveOut = [&](const Bytes &key, const Bytes &entry) {
        if (entry.empty() || ByteReader(entry.substr(1)).pstr() != field) return false;
        if (!deleted) good = good && DBPut(slot, list + key, '\0' + entry.substr(1));
        return deleted;
    };
    return removeBelow(slot, list, leaveOut) && good;
}

bool removeFromExport(FileSlot &slot, const Bytes &root, const Bytes &field) {
    return removeBelow(slot, root + Key({ExportOrder, 1}), [&](const Bytes &, const Bytes &entry) {
        return !entry.empty() && entry[0] == '\0' &&
               ByteReader(std::string_view(entry).substr(1)).pstr() == field;
    });
}

} // namespace

Failure removeFromSettings(Document &document, const Bytes &field, bool deleted) {
    FileSlot slot = document.write(), scripts;
    std::vector<Bytes> places{{}, DocumentSettings};
    if (DBFindPtr(slot, ScriptSettings, scripts)) {
        for (Bytes script; DBNextKey(scripts, script);)
            places.push_back(ScriptSettings + script);
    }
    for (const Bytes &place : places) {
        const bool done = removeFromRequests(slot, place, field) && removeFromSort(slot, place, field) &&
                          removeFromImport(slot, place, field, deleted) &&
                          removeFromExport(slot, place, field);
        if (!done) return engineFailure();
    }
    return {};
}

} // namespace upkeep
