// Changing the fields of a file that is in use: its records, indexes, calculations, layouts and stored
// settings follow.
//
//     FieldEntry entry = *readField(document, field);
//     entry.definition.dataType = NumberType;
//     if (Failure failure = changeFields(document, {{field, entry}}).failure()) ...
#pragma once

#include "runtime/records/records.h"

namespace upkeep {
using namespace records;

struct DefinitionChange {
    Bytes field;                     // empty: a new one
    std::optional<FieldEntry> entry; // absent: it is deleted
    Bytes copyOf = {};               // a new one: the same groups may see and change it
};

// All of it in one action of its own, or nothing. Answers the keys, new ones too, in the order of the
// changes. No record may be in edit. A field that others need cannot be deleted (see uses.h), or get a type
// that is of no use to them (3056, 3057, 3059, 3064).
Answer<std::vector<Bytes>> changeFields(Document &document, const std::vector<DefinitionChange> &changes);

// The same refusals for one change, before a person is asked about it.
Failure mayChange(Document &document, const DefinitionChange &change);

// Whether a field may be called so: as checkFieldName(), then 3201 for a name that formulas would take for
// something else. That one is only a warning.
int16_t checkNewName(Document &document, std::string_view name, const Bytes &own = {});

} // namespace upkeep
