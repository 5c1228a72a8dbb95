// Finding records by what is asked of their fields; criteria.h tells how people write it.
//
//     Answer<std::vector<Bytes>> found = findRecords(document, {{{{field, "ros"}}}});
//     if (found) showFoundSet(document, *found);
//
// A field's index is made when it is first asked; with many records that waits until there is time, and what
// they have stored is read meanwhile. Fields that have no index are read record by record.
#pragma once

#include "runtime/records/criteria.h"
#include "runtime/records/records.h"

namespace records {

struct Request {
    struct Wish {
        CatalogKey field; // also of a related file; a repetition does not matter
        Text criterion;   // in the formats of the file that asks

        bool operator==(const Wish &) const = default;
    };
    std::vector<Wish> wishes; // all of them must hold
    bool omits = false;       // takes what it finds out of what those before it have found

    bool operator==(const Request &) const = default;
};

// By key. Requests are worked off in turn; when the first one omits, it takes from all records. Failed: 1 the
// user stopped it, 400 nothing was asked, 202 for a field that the password hides, or the key that leads to
// it, 500 to 508 for what is no criterion.
Answer<std::vector<Bytes>> findRecords(Document &document, const std::vector<Request> &requests);

// The requests of find mode. Writing is part of an action.
std::vector<Request> requestsOf(Document &document);
std::vector<Request> requestsIn(Document &document, const FileSlot &slot,
                                const Bytes &list); // wherever they are kept
Failure writeRequests(Document &document, const std::vector<Request> &requests);
bool omits(const RecordCursor &request);
Failure setOmits(const RecordCursor &request, bool on);

} // namespace records
