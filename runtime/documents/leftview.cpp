// What a password leaves behind in a file: the records it found, their order, and what it asked for. Where
// that goes through other files, it also ends when the same password comes back, but sees less of these.
// Nobody needs what a script has left empty.
#include "runtime/documents/document_data.h"
#include "runtime/documents/fields.h"
#include "runtime/documents/leftempty.h"
#include "runtime/documents/rights.h"
#include "runtime/documents/sight.h"

#include <algorithm>

namespace documents {
namespace {

struct Use { // of a field, by the order or by a request
    Bytes place;
    CatalogKey field;
    bool isShown; // else what is left of an order or a find that was given up
};

CatalogKey sortedBy(const Bytes &, const Bytes &entry) {
    ByteReader in(entry);
    in.skip(2);
    CatalogKey field;
    field.field = in.pstr(6);
    field.relationship = in.pstr(6);
    return field;
}

CatalogKey askedFor(const Bytes &key, const Bytes &) {
    return key == at::record::Omits ? CatalogKey() : SplitCatalogKey(key);
}

template <class FieldOf>
void addUses(std::vector<Use> &uses, FileSlot file, const Bytes &list, bool areShown, FieldOf fieldOf) {
    FileSlot entries;
    if (!DBFindPtr(file, list, entries)) return;
    Datum datum;
    for (Bytes key; DBNextAt(entries, key, datum);) {
        const CatalogKey field = fieldOf(key, datum.bytes);
        if (!field.field.empty()) uses.push_back({list + key, field, areShown});
    }
}

// As the file was left.
std::vector<Use> usesIn(Document &document) {
    std::vector<Use> uses;
    FileSlot file = document.read();
    const bool isSorted = DBKeyExists(file, at::Sorted), isFound = DBKeyExists(file, at::Found);
    addUses(uses, file, at::SortFields, isSorted, sortedBy);
    for (const Bytes &request : DBKeysBelow(file, at::Requests))
        addUses(uses, file, at::Requests + request, isFound, askedFor);
    return uses;
}

bool seesAllFields(Document &document) {
    return std::ranges::all_of(fieldsInOrder(document), [&](const Bytes &field) {
        FieldDefinition definition;
        return GetFieldDefinition(document, field, definition) && definition.state != NoAccess;
    });
}

bool isLeftByUser(Document &document) {
    Bytes leftBy;
    FileSlot file = document.read();
    return document.may(PrivilegeFullAccess) ||
           (DBGet(file, at::ViewLeftBy, leftBy) && leftBy == OpenFiles::data(document).passwordKey);
}

const Text LeftEmpty = "empty"; // beside the records of the found set: it goes when that is written anew

// A record that was made there since is one that somebody wants to see.
bool isLeftEmptyIn(FileSlot lists) {
    Text mark;
    if (!DBGet(lists, at::Found, mark) || mark != LeftEmpty) return false;
    FileSlot found;
    Bytes record;
    if (!DBFindPtr(lists, at::Found, found)) return false;
    DBSeekFirst(found);
    return !DBNextKey(found, record);
}

} // namespace

Failure markLeftEmpty(Document &document) {
    FileSlot lists = document.lists();
    return failureUnless(DBPut(lists, at::Found, LeftEmpty));
}

bool isLeftEmpty(Document &document) {
    return isLeftEmptyIn(document.lists());
}

void openFilesOfView(Document &document) {
    if (!isLeftByUser(document) && !seesAllFields(document)) return; // it goes anyway
    for (const Use &use : usesIn(document))
        if (use.isShown) checkSight(document, use.field, ReadBy::User);
}

Failure withdrawView(Document &document, FileSlot lists) {
    const bool isOwn = isLeftByUser(document);
    bool tells = !isOwn && !seesAllFields(document);
    std::vector<Bytes> gone;
    for (const auto &[place, field, isShown] : usesIn(document)) {
        if (isOwn && !isShown) continue;
        // The other file may have been opened with a weaker password than before, or not at all.
        const int16_t code = checkSight(document, field, ReadBy::User, false).code;
        const bool isDeleted = code == Fail::NoField || code == Fail::NoRelationship;
        if (code == 0 || (isOwn && isDeleted)) continue;
        gone.push_back(place);
        tells = tells || isShown;
    }
    if (tells) gone.insert(gone.end(), {at::Found, at::Sorted, at::LastRecord});
    if (isLeftEmptyIn(lists)) gone.push_back(at::Found);
    if (OpenFiles::data(document).hasWrongOrder) gone.push_back(at::Sorted);
    for (const Bytes &key : gone)
        if (DBDelete(lists, key).failed()) return engineFailure(document.title());
    return {};
}

} // namespace documents
