// New records that a person has not left yet stand in the file, so that others see them. A mark tells which
// of them are not fit to stay there: what a killed program leaves of these goes when the file is opened
// again.
#include "runtime/records/state.h"

namespace records {
namespace {} // namespace

Failure markUnfinished(Document &document, const Bytes &record, bool on) {
    FileSlot slot = document.write();
    if (on) return failureUnless(DBPutKey(slot, at::Unfinished + record));
    return DBDelete(slot, at::Unfinished + record).failed() ? engineFailure() : Failure();
}

Failure removeUnfinished(Document &document) {
    FileSlot slot = document.read(), marks;
    if (document.readOnly() || !DBFindPtr(slot, at::Unfinished, marks)) return {};
    std::vector<Bytes> records;
    for (Bytes record; DBNextKey(marks, record);)
        if (!stateOf(document).edit(at::Records + record) && !lockedByOthers(document, at::Records + record))
            records.push_back(record);
    if (records.empty()) return {};
    Action action;
    for (const Bytes &record : records) {
        RecordCursor cursor(document, AllRecords);
        cursor.place(record);
        if (Failure failure = removeRecord(cursor)) return failure;
        if (Failure failure = markUnfinished(document, record, false)) return failure;
    }
    return action.commit();
}

} // namespace records
