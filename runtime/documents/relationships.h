// How records of one file belong to records of another.
#pragma once

#include "runtime/documents/document.h"

namespace documents {

struct Relationship {
    enum Option : uint16_t { DeletesRelated = 1, CreatesRelated = 2, Sorted = 4 };

    Bytes key;
    Text name;                       // at most 60 characters, no colon
    Bytes masterField, relatedField; // whose values match
    Bytes file;                      // key of the file reference, see references.h; empty: the file itself
    uint16_t options = 0;            // bits of Option
    Bytes sort;                      // the stored sort order of related records; empty when unsorted

    bool matchesBy(const Bytes &field) const { // of the file that has the relationship, on either side
        return masterField == field || (file.empty() && relatedField == field);
    }
};
Answer<Relationship> relationship(Document &document, const Bytes &key);
Answer<Relationship> relationshipByName(Document &document, std::string_view name);
std::vector<Relationship> relationships(Document &document); // in the order that people see
// In an Action. A new one gets its key, which is the answer.
Answer<Bytes> addRelationship(Document &document, const Relationship &relationship);
Failure writeRelationship(Document &document, const Relationship &relationship);

// The file on its other side; the document itself for an empty key. `open` false: absent unless it is open
// already, as painting needs it. One that is not found is asked for, and one that another program has is
// told, each once, unless an Action is going on; both are absent until they are there: they are looked
// for once a second at most, and for a tenth of the time.
Answer<Document *> relatedDocument(Document &document, const Bytes &relationship, bool open = true);
// Of a relationship that was read before: quicker for whoever asks for many values.
Answer<Document *> relatedDocument(Document &document, const Relationship &through, bool open = true);
Failure missingFile(Document &document,
                    const Bytes &relationship); // for where an absent one is needed: why it is
Text relatedTitle(Document &document, const Bytes &relationship); // of that file, open or not

// An action asks nothing: it fails with 100 where it needs a related file that is not found. Afterwards the
// user may show it, or do without it. True: it is worth trying the action again.
bool askForMissing();

} // namespace documents
