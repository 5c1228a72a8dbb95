// Who needs a field: it cannot go without them.
#pragma once

#include "runtime/documents/document.h"

namespace documents {

struct FieldUse {
    enum Kind : uint8_t { Field, Relationship, ValueList, Script } kind = Field;
    Text name;
};
std::vector<FieldUse> fieldUses(Document &document, const Bytes &field);

} // namespace documents
