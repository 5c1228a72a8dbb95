// The dialogs in which a field's options are chosen. Each changes the entry only when the person confirms;
// nothing is written to the file.
#pragma once

#include "runtime/commands/commands.h"

namespace design {
using namespace commands;

constexpr int LongestOption = 255; // characters of a text that the file keeps among a field's options

// By the field's kind. `field` is its key, empty for one that is still to be made. False: given up.
bool askFieldOptions(Document &document, const Bytes &field, FieldEntry &entry);

// ---- Its parts
bool askEntryOptions(Document &document, const Bytes &field, FieldEntry &entry);
bool askCalculation(Document &document, const Bytes &field, FieldEntry &entry);
bool askSummary(Document &document, FieldEntry &entry);
bool askGlobalOptions(FieldEntry &entry);
bool askLookup(Document &document, FieldEntry &entry);
// Of a calculation, or of any other field. `unstored`: why its result can't be kept.
bool askStorage(FieldEntry &entry, const Failure &unstored = {});

} // namespace design
