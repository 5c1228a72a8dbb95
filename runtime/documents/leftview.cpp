// What a password leaves behind in a file: the records it found, their order, and what it asked for.
#include "runtime/documents/document_data.h"
#include "runtime/documents/rights.h"

namespace documents {

Failure withdrawView(Document &document, FileSlot lists) {
    Bytes leftBy;
    FileSlot file = document.read();
    const bool isLeftByUser =
        DBGet(file, at::ViewLeftBy, leftBy) && leftBy == OpenFiles::data(document).passwordKey;
    if (isLeftByUser || document.may(PrivilegeFullAccess)) return {};
    for (const Bytes &key : {at::Found, at::Sorted, at::LastRecord, at::SortFields, at::RequestTree})
        if (DBDelete(lists, key).failed()) return engineFailure(document.title());
    return {};
}

} // namespace documents
