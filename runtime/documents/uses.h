// Who needs a field: it cannot go without them.
#pragma once

#include "runtime/documents/document.h"

namespace documents {

struct FieldUse {
    enum Kind : uint8_t { Field, Relationship, ValueList, Script } kind = Field;
    Text name;
};
std::vector<FieldUse> fieldUses(Document &document, const Bytes &field);
bool readsField(std::string_view code, const Bytes &field); // of the same file: a formula, itself

} // namespace documents
