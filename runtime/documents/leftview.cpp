// What a password leaves behind in a file: the records it found, their order, and what it asked for. Nobody
// needs what a script has left empty.
#include "runtime/documents/document_data.h"
#include "runtime/documents/leftempty.h"
#include "runtime/documents/rights.h"

namespace documents {
namespace {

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

Failure withdrawView(Document &document, FileSlot lists) {
    Bytes leftBy;
    FileSlot file = document.read();
    const bool isLeftByUser =
        DBGet(file, at::ViewLeftBy, leftBy) && leftBy == OpenFiles::data(document).passwordKey;
    std::vector<Bytes> gone;
    if (!isLeftByUser && !document.may(PrivilegeFullAccess))
        gone = {at::Found, at::Sorted, at::LastRecord, at::SortFields, at::RequestTree};
    if (isLeftEmptyIn(lists)) gone.push_back(at::Found);
    if (OpenFiles::data(document).hasWrongOrder) gone.push_back(at::Sorted);
    for (const Bytes &key : gone)
        if (DBDelete(lists, key).failed()) return engineFailure(document.title());
    return {};
}

} // namespace documents
