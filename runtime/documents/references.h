// How a file names other files, so that they are found again when they were moved together, or left in their
// place. Related files, files that scripts open, and pictures that are not kept in the file are named so.
#pragma once

#include "runtime/documents/document.h"

namespace documents {

// Paths of this machine in UTF-8. A reference is an item: releaseItem() when nothing needs it any more.
Answer<Bytes> addFileReference(Document &document, const std::string &path); // its key; in an Action
Failure replaceFileReference(Document &document, const Bytes &key, const std::string &path);

// The file that it means: in the document's own folder, else where it lay as seen from the document, else in
// its old place. Absent when there is none.
Answer<std::string> resolveFileReference(Document &document, const Bytes &key);
// Where a file that is still to be written belongs: there it is found afterwards. Absent: its folder is gone too.
Answer<std::string> placeOfFileReference(Document &document, const Bytes &key);
Text fileReferenceName(Document &document, const Bytes &key); // for messages; empty for an unknown reference

} // namespace documents
