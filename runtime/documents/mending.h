// Mending a file that nobody has open.
#pragma once

#include "runtime/documents/document.h"

namespace documents {

struct Mended {
    int records = 0, values = 0, entries = 0; // taken out, since they could not be read
    int lost = 0;                             // records that are known of, and were not found
    int doubtful = 0;                         // records that were in no list: perhaps deleted ones
    std::vector<Text> notes;                  // for people: what is as it was not before, by name
};
// Takes out what the description of files finds unsound, and makes anew what must be there and what follows
// from the rest.
Failure mendFile(const std::string &path, Mended &mended);

// With all rights and without a question, for whoever mends or makes a file under another name. Observers
// hear nothing of its opening.
Answer<Document *> openUnasked(const std::string &path);

} // namespace documents
