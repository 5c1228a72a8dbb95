// A place in a list of records.
#pragma once

#include "runtime/documents/documents.h"

namespace records {
using namespace documents;

// Keys of the lists that every file has.
inline const Bytes AllRecords = at::AllRecords, FoundSetList = at::Found, RequestList = at::Requests;

// A value that can be kept and copied. Its list may change under it: it stays on its record, whose number is
// worked out anew.
class RecordCursor {
public:
    RecordCursor() = default; // on nothing
    RecordCursor(Document &document, Bytes list);
    // The records that belong to the master's record; on the row asked for, from 1. Absent when there is
    // none. Row 0 stands on none: storing a value there makes a new related record, where the relationship
    // allows it.
    static Answer<RecordCursor> related(const RecordCursor &master, const Bytes &relationship, int row = 1);
    // The same as a portal has them, see portalrows.h: for whatever shows, counts or addresses its rows. A
    // matching value that is still being typed does not count.
    static Answer<RecordCursor> inPortal(const RecordCursor &master, const Bytes &relationship, int row = 1);

    Document *document() const; // null when the file has been closed
    const Bytes &list() const;
    const Bytes &record() const;        // its key; empty when on none
    const RecordCursor *master() const; // of a related one
    const Bytes &relationship() const;
    bool isRequest() const; // on a find request

    int count() const;
    int number() const;             // from 1, in the list's order; 0 on none
    bool goTo(int number);          // false when there is none; the cursor stands on none then
    bool goTo(const Bytes &record); // false, and unmoved, when the list does not hold it
    bool step(int by);              // false at the end, unmoved

    // On a record, whether the list holds it or not; empty: on none. `near` tells where the list may have it,
    // from 0.
    void place(const Bytes &record, int near = -1);

    // Values through a relationship are those of its first record, unless one of the others is chosen. Holds
    // as long as the cursor stays on its record.
    void choose(RecordCursor related);
    const RecordCursor *chosen(const Bytes &relationship) const; // null: none
    RecordCursor withoutChoice() const;

private:
    struct Place;
    Place &mine();
    Answer<RecordCursor> onRow(int row); // of related ones
    std::shared_ptr<Place> m_place;      // copied when written
};

} // namespace records
