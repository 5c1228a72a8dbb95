// The fields of a file: names, definitions, and the options that make values by themselves.
#pragma once

#include "runtime/documents/document.h"
#include "runtime/documents/records.h"
#include "runtime/documents/value.h"

namespace documents {

// A field as seen from a file, with its definition in the file that holds it.
struct FieldRef {
    Document *document = nullptr; // holds the field
    Document *base = nullptr;     // from which it is named
    CatalogKey key;               // as named from there
    FieldDefinition definition;

    bool isRelated() const { return !key.relationship.empty(); }
};

// Opens a related file when it must, unless `open` is false: then an unopened one is absent.
Answer<FieldRef> resolveField(Document &document, const CatalogKey &key, bool open = true);

bool GetFieldDefinition(Document &document, const Bytes &field, FieldDefinition &definition);
Bytes fieldKeyByName(Document &document, std::string_view name); // a field of this file; empty when there is none
// "Cliente::Nome" as well; a repetition behind "-". Absent when there is no such field.
Answer<CatalogKey> findFieldByName(Document &document, std::string_view name);
Text fieldName(Document &document, const CatalogKey &key); // as people see it, the relationship included
std::vector<Bytes> fieldsInOrder(Document &document);      // keys, in the order of their creation

// Options of a field; defaults where none are stored.
struct AutoEnter {
    uint8_t kind = 0; // 0, 1 date, time of creation; 2, 3 of modification; 4, 5 name of the user who did it
    int16_t increment = 1;
    Text nextSerial = "1", data;
};
struct Lookup {
    uint8_t options = 0; // bits 0, 1: nearest lower, higher value; 2: else `otherwise`; 3: also empty values
    Bytes field, relationship;
    Text otherwise;
};
struct Validation {
    uint8_t options = 0;
    Text from, to, message;
};
struct SummaryOptions {
    uint8_t kind = 1, option = 0;
    CatalogKey field, second;
};
struct StoredFormula { // as entered, and compiled
    Bytes text, code;
    bool isEmpty() const { return code.empty(); }
};
AutoEnter autoEnterOf(Document &document, const Bytes &field);
Lookup lookupOf(Document &document, const Bytes &field);
Validation validationOf(Document &document, const Bytes &field);
SummaryOptions summaryOf(Document &document, const Bytes &field);
StoredFormula formulaOf(Document &document, const Bytes &field);           // calculated or auto-entered
StoredFormula validationFormulaOf(Document &document, const Bytes &field);

// A whole field, for making and changing definitions. Writing keeps the name index, the sets by type, the count
// and the order of creation, and marks the dependency index as outdated (upkeep rebuilds it).
struct FieldEntry {
    Text name;
    FieldDefinition definition;
    AutoEnter autoEnter;
    Lookup lookup;
    Validation validation;
    SummaryOptions summary;
    StoredFormula formula, validationFormula;
};
Answer<FieldEntry> readField(Document &document, const Bytes &field);
Answer<Bytes> addField(Document &document, const FieldEntry &entry); // its key; in an Action
Failure writeField(Document &document, const Bytes &field, const FieldEntry &entry);
Failure deleteField(Document &document, const Bytes &field);

} // namespace documents
