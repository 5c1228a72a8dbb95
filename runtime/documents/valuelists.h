// Lists of values that fields offer: typed by the solution's author, or taken from a field of this or another
// file.
#pragma once

#include "runtime/documents/document.h"

namespace documents {

struct ValueList {
    Bytes key;
    Text name;
    Text values;       // one a line; of a list typed by its author
    CatalogKey field;  // else whose values it offers
    CatalogKey second; // shown beside them, if any
    Bytes file;        // reference to the file that holds the fields; empty: this one

    bool isFromField() const { return !field.field.empty(); }
};

Answer<ValueList> valueList(Document &document, const Bytes &key);
Answer<ValueList> valueListByName(Document &document, std::string_view name);
std::vector<ValueList> valueLists(Document &document);                 // in the order of their author
Answer<Bytes> addValueList(Document &document, const ValueList &list); // its key; in an Action
Failure writeValueList(Document &document, const ValueList &list);

} // namespace documents
