// A walk over the shown records in their groups, for whoever needs them one after the other: running totals,
// copies as text, pages, export.
//
//     for (Walk walk(document); walk.next();) use(walk.cursor(), walk.group());
//
// The order is the one at the start, whatever changes meanwhile; records deleted since are passed over.
#pragma once

#include "runtime/records/sorting.h"

namespace records {

struct WalkOptions {
    Bytes list = {};                        // empty: what is shown
    std::optional<SortField> groupsBy = {}; // a summary by which the innermost groups are ordered
};

class Walk {
public:
    explicit Walk(Document &document, const WalkOptions &options = {});

    bool next(); // on to the first record, to the next one; false behind the last
    bool previous();
    bool goTo(int position); // from 1

    const RecordCursor &cursor() const;
    int position() const; // from 1, among the walk's records; 0 before the first
    int count() const;
    // The outermost sort field whose value differs from the record before, from 1 as summary fields do not count;
    // 1 on the first record; 0 when all agree or nothing is sorted.
    int group() const;

    // The same as getSummary() for the walk's record, without looking for it in the list again.
    Answer<FieldValue> summary(const CatalogKey &field, const CatalogKey &breakField) const;

private:
    struct Order;
    std::shared_ptr<const Order> m_order; // shared by copies: a copied walk is a kept position
    RecordCursor m_cursor;
    int m_position = 0;
};

} // namespace records
