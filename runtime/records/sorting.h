// Sorting what is shown, and the order that it is sorted by.
#pragma once

#include "runtime/records/records.h"

namespace records {

struct SortField {
    enum Order : uint8_t { Up = 1, Down = 2, ByList = 4 };
    CatalogKey field; // of a related file: the first related record's value counts
    Order order = Up;
    Bytes valueList;                 // key, for ByList; values that it lacks come last
    bool isSummary = false;          // does not sort records: printing orders groups by it
    std::optional<uint8_t> language; // other than the field's

    bool operator==(const SortField &) const = default;
};
using SortOrder = std::vector<SortField>;

// As stored: entries of 15 bytes and more below numbers. Writing is part of an action.
SortOrder readSortOrder(FileSlot slot, const Bytes &key);
SortOrder relatedOrder(std::string_view stored); // of a relationship: entries of 20 bytes
Bytes storedRelatedOrder(const SortOrder &order);
Failure writeSortOrder(FileSlot slot, const Bytes &key, const SortOrder &order);
SortOrder sortOrder(Document &document); // of the window
// A window that is sorted by other fields is sorted no longer: its groups would be taken for those of the new
// ones.
Failure setSortOrder(Document &document, const SortOrder &order);
// Other definitions have changed all values of some fields: windows that are sorted by one, of any open file,
// are so in part only. `isOther` gets the file, and the field as it is named there. In an action.
Failure noteOtherValues(const std::function<bool(Document &file, const CatalogKey &field)> &isOther);

// Corrects what changed definitions have made of it. Failed: 404 it names a field that is gone or cannot be
// sorted by, 4050 two summaries, 4053 nothing but a summary.
Failure checkSortOrder(Document &document, SortOrder &order);
// Why a field cannot be added, or nothing: 102, 200, 4050 to 4052.
Failure checkSortField(Document &document, const SortOrder &order, const CatalogKey &field);

// Sorts what is shown and keeps the order. Failed: 404 nothing to sort by, 1 the user stopped it; all is as
// before then. Makes an action of its own.
Failure sortRecords(Document &document, const SortOrder &order);
Failure unsortRecords(Document &document);
// Whether records may hold other values by now than those that they were sorted by.
bool mayDiffer(Document &document);

// The keys by which a list of any records would be sorted: never empty, and compared byte by byte.
Answer<std::vector<Bytes>> sorted(Document &document, const std::vector<Bytes> &records,
                                  const SortOrder &order);

} // namespace records
