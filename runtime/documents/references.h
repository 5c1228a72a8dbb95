// How a file names other files, so that they are found again when they were moved together, or left in their
// place. Related files, files that scripts open, and pictures that are not kept in the file are named so.
#pragma once

#include "runtime/documents/items.h"

namespace documents {

// ---- References as parts of an item; contents of containers hold them beside their own parts

// To a path of this machine in UTF-8, also as seen from the folder of the file that keeps it. Without a
// folder: from nowhere yet.
Item fileReference(const std::string &path, const std::string &folder = {});
std::string folderOf(const Document &document); // empty for another machine's file
std::string
folderForFiles(const Document &document);     // in which new files are proposed: the same, or the user's own
std::string ownPdf(const Document &document); // that scripts print: beside it, with its name
bool isReferencePart(const ItemPart &part);
Text referenceName(const Item &item);       // of the file, for messages
std::string placeNamedBy(const Item &item); // the path that it was made for, whether there is a file or not

// The file that it means: where it lay as seen from the document, else in the document's own folder or in its
// old place. A solution that was copied takes the files beside it, and none that belong to the original; of
// pictures many have the same names. Empty when there is none.
enum class FirstPlace { Own, Old };
std::string findFile(const Item &reference, const Document *document, FirstPlace first);

// ---- References of their own: related files and those of scripts. releaseItem() when nothing needs one any
// more.

Answer<Bytes> addFileReference(Document &document, const std::string &path); // its key; in an Action
Failure replaceFileReference(Document &document, const Bytes &key, const std::string &path);
// Absent when there is none. The PDF of the solution's former name is its present one.
Answer<std::string> resolveFileReference(Document &document, const Bytes &key);
// Where a file that is to be written belongs, under exactly its name: there it is found afterwards. Absent:
// its folder is gone too; a copy of the solution never takes that of the original, unless the file is only
// read.
Answer<std::string> placeOfFileReference(Document &document, const Bytes &key, bool isRead = false);
Text fileReferenceName(Document &document, const Bytes &key); // for messages; empty for an unknown reference

} // namespace documents
