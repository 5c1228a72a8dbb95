// What a password leaves behind in a file: the records it found, their order, and what it asked for.
#include "runtime/documents/document_data.h"
#include "runtime/documents/fields.h"
#include "runtime/documents/rights.h"

#include <algorithm>

namespace documents {
namespace {

// A related file that is not open yet may hide it.
bool isSeen(Document &document, const CatalogKey &field) {
    const Answer<FieldRef> known = resolveField(document, field, false);
    return known && known->definition.state != NoAccess;
}

// The keys in `list` whose field, as `fieldOf` tells it, the user may not see.
template <class FieldOf>
std::vector<Bytes> hiddenIn(Document &document, FileSlot lists, const Bytes &list, FieldOf fieldOf) {
    std::vector<Bytes> hidden;
    FileSlot entries;
    if (!DBFindPtr(lists, list, entries)) return hidden;
    Datum datum;
    for (Bytes key; DBNextAt(entries, key, datum);) {
        const CatalogKey field = fieldOf(key, datum.bytes);
        if (!field.field.empty() && !isSeen(document, field)) hidden.push_back(list + key);
    }
    return hidden;
}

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

} // namespace

Failure withdrawView(Document &document, FileSlot lists) {
    Bytes leftBy;
    FileSlot file = document.read();
    const bool isOwn = DBGet(file, at::ViewLeftBy, leftBy) && leftBy == OpenFiles::data(document).passwordKey;
    if (isOwn || document.may(PrivilegeFullAccess)) return {};

    std::vector<Bytes> gone = hiddenIn(document, lists, at::SortFields, sortedBy);
    for (const Bytes &request : DBKeysBelow(lists, at::Requests))
        std::ranges::move(hiddenIn(document, lists, at::Requests + request, askedFor),
                          std::back_inserter(gone));
    const bool seesAll = std::ranges::all_of(fieldsInOrder(document), [&](const Bytes &field) {
        return isSeen(document, {{}, field});
    });
    if (!seesAll || !gone.empty()) gone.insert(gone.end(), {at::Found, at::Sorted});
    for (const Bytes &key : gone)
        if (DBDelete(lists, key).failed()) return engineFailure(document.title());
    return {};
}

} // namespace documents
