// A walk over the shown records in their groups, for whoever needs them one after the other: running totals,
// copies as text, pages, export.
//
//     for (Walk walk(document); walk.next();) use(walk.cursor(), walk.group());
//
// The order is the one at the start, whatever changes meanwhile; records deleted since are passed over. A
// copy is a kept position: it costs nothing, and goes on from there. It may outlast its file, and then ends.
#pragma once

#include "runtime/records/sorting.h"

namespace records {

struct WalkOptions {
    Bytes list = {}; // empty: what is shown
    // A summary by which groups are ordered, within the groups around them; its list and language do not
    // count. Where it cannot be worked out the order stays as it was.
    std::optional<SortField> groupsBy = {};
    int groupLevel = 0; // of these groups: the sort field that ends them, from 1; 0: the last one
};

struct Order; // see state.h

class Walk {
public:
    explicit Walk(Document &document, const WalkOptions &options = {});

    // False when there is no such record; the walk stays where it is then.
    bool next();             // on to the first record, to the next one
    bool goTo(int position); // from 1

    const RecordCursor &cursor() const { return m_cursor; }
    int position() const { return m_position; } // from 1, among the walk's records; 0 before the first
    int count() const;                          // with those that were deleted since
    const Bytes &recordAt(int position) const;  // from 1 to count()
    // The outermost sort field whose value differs today from the record before, from 1 as summary fields do
    // not count; 1 on the first record; 0 when all agree or nothing is sorted.
    int group() const;

    // The same as getSummary() for the walk's record, without looking for it in the list again. With the
    // summary itself as break field: over all records.
    Answer<FieldValue> summary(const CatalogKey &field, const CatalogKey &breakField) const;

private:
    struct Order;
    bool isThere(int position) const;
    const records::Order &groups() const; // as they were when someone asked first

    std::shared_ptr<const Order> m_order;
    RecordCursor m_cursor;
    int m_position = 0;
};

} // namespace records
