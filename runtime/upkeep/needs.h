// What a field must be like for those that use it, and what its records lose by another type.
#pragma once

#include "runtime/documents/documents.h"

namespace upkeep {
using namespace documents;

// For a summary, whose kind is as SummaryOptions has it: what it sums up, and its weights or groups.
bool canBeSummed(const FieldDefinition &field, uint8_t kind);
bool canBeSecond(const FieldDefinition &field, uint8_t kind);
bool canMatch(const FieldDefinition &field);     // in a relationship, where it leads from
bool canBeMatched(const FieldDefinition &field); // where it leads to: that needs an index

// Whether a calculation, a summary, a relationship or another one needs the field as it was (3056, 3057,
// 3059, 3064).
Failure checkType(Document &document, const Bytes &field, const FieldDefinition &before,
                  const FieldDefinition &after);

// Texts, numbers, dates and times keep their values when they turn into one another.
bool losesValues(const FieldDefinition &before, const FieldDefinition &after);
// What a person has to agree to before such a change, if there are records: the number of the question, or 0.
int16_t questionFor(const FieldDefinition &before, const FieldDefinition &after);

} // namespace upkeep
