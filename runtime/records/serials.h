// Serial numbers: the last digits of a text count, what stands around them stays. Private to this folder, but
// for commands that number records anew.
#pragma once

#include "runtime/documents/documents.h"

namespace records {
using namespace documents;

// "INV0099" and 1 make "INV0100". A text without digits stays as it is. A number alone goes on below 0; failed for
// others there, whose sign would be taken for a dash, and beyond 255 characters.
Answer<Text> advanceSerial(const Text &text, int64_t by);
// Hands out a field's next number, and stores the one behind it. The last one that there can be stays.
Answer<Text> nextSerial(Document &document, const Bytes &field);

} // namespace records
