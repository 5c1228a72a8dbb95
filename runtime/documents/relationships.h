// How records of one file belong to records of another.
#pragma once

#include "runtime/documents/document.h"

namespace documents {

struct Relationship {
    Bytes key;
    Text name;
    Bytes masterField, relatedField; // whose values match
    Bytes file;                      // key of the file reference; empty: the file itself
    uint16_t options = 0;            // bits as stored: see the constants
    Bytes sort;                      // key of the stored sort order, empty when unsorted
};
Answer<Relationship> relationship(Document &document, const Bytes &key);
Answer<Relationship> relationshipByName(Document &document, std::string_view name);
std::vector<Relationship> relationships(Document &document);
Answer<Bytes> addRelationship(Document &document, const Relationship &relationship); // in an Action

// The file on its other side. `open` false: absent unless it is open already, as painting needs it.
Answer<Document *> relatedDocument(Document &document, const Bytes &relationship, bool open = true);

} // namespace documents
