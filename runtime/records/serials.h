// Serial numbers: the last digits of a text count, what stands around them stays. Private to this folder, but
// for commands that number records anew, and for whoever makes a file with records.
#pragma once

#include "runtime/documents/documents.h"

namespace records {
using namespace documents;

// "INV0099" and 1 make "INV0100". A text without digits stays as it is. A number alone goes on below 0;
// failed for others there, whose sign would be taken for a dash, and beyond 255 characters.
Answer<Text> advanceSerial(const Text &text, int64_t by);
// Hands out a field's next number, and stores the one behind it. The last one that there can be stays.
Answer<Text> nextSerial(Document &document, const Bytes &field);

// For a serial field whose records come with numbers of their own: new ones go on beyond the furthest of
// these.
class BroughtSerials {
public:
    BroughtSerials(Document &document, const Bytes &field); // before any record is made
    void add(const Text &number);
    Failure pass() const; // in an Action, when the records are there

private:
    Document &m_document;
    Bytes m_field;
    int64_t m_by = 0;
    Text m_furthest;
    bool m_any = false;
};

} // namespace records
