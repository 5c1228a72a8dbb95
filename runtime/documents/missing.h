// Files that another one names by a reference: related ones, those of value lists and of scripts.
#pragma once

#include "runtime/documents/relationships.h"

#include <functional>
#include <set>

namespace documents {

// As relatedDocument(), of any reference of the document: one that is not found is asked for once, and the
// document remembers where it was shown.
Answer<Document *> referencedDocument(Document &document, const Bytes &reference, bool open = true);
// Where such a file is now. Once it is gone from there, one of its name elsewhere belongs to another copy of
// the solution, and is not taken for it.
Answer<std::string> placeOfSolution(Document &document, const Bytes &reference);
// Looks for those that were missing or busy. True: one is there now, and opens when it is needed.
bool findMissing();
// Whether it was looked for in vain; not those that nobody has needed yet.
bool isMissing(Document &document, const Bytes &reference);
// These files with all that they have led to since they were opened, directly or through others; by their
// ids.
std::set<int> withNeeded(std::set<int> files);

// Meanwhile only files that open by themselves do so. For the others a person is asked when they are next
// needed.
void withoutAsking(const std::function<void()> &work);

// Set by whoever knows: a running script hears of such a file, and nobody is asked until it is over.
extern bool (*doesScriptHearOfFiles)();

} // namespace documents
