// The fields of a file: names, definitions, and the options that make values by themselves.
#pragma once

#include "runtime/documents/document.h"
#include "runtime/documents/storedrecords.h"
#include "runtime/documents/value.h"

namespace documents {

constexpr size_t LongestFieldName = 60; // characters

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

// False for an unknown one: storage kind and data type are 0 then. A repetition behind the key does not
// matter.
bool GetFieldDefinition(Document &document, const Bytes &field, FieldDefinition &definition);
// What the current password may do with a field, as definitions tell it: 0 nothing, 1 all, 2 read. Never
// stored.
void setFieldAccess(Document &document, const Bytes &field, uint8_t access);
Bytes fieldKeyByName(Document &document,
                     std::string_view name); // a field of this file; empty when there is none
// "Cliente::Nome" as well; a repetition behind "-". Absent when there is no such field.
Answer<CatalogKey> findFieldByName(Document &document, std::string_view name);
Text fieldName(Document &document, const CatalogKey &key); // as people see it, the relationship included
Failure fieldFailure(int16_t code, Document &document, const CatalogKey &key); // its message names the field
std::vector<Bytes> fieldsInOrder(Document &document); // keys, in the order of their creation

enum FieldOption : uint16_t {  // FieldDefinition::options
    EntersMoment = 0x0001,     // AutoEnter::kind
    EntersSerial = 0x0002,     // AutoEnter::nextSerial
    EntersData = 0x0004,       // AutoEnter::data
    EntersFormula = 0x0008,    // the field's formula, into an empty field
    EntersLastRecord = 0x0010, // the value of the record visited before
    AlwaysEvaluated = 0x0020,  // a formula whose fields are all empty is worked out too
    NotModifiable = 0x0100,    // by people
    Repeating = 0x0200,
    LooksUp = 0x0400
};
enum ValidationOption : uint16_t { // FieldDefinition::validation
    ValidFormula = 0x0001,
    ValidInList = 0x0002,
    ValidStrict = 0x0004, // a person cannot override it
    ValidNotEmpty = 0x0008,
    ValidUnique = 0x0010,
    ValidExisting = 0x0020,
    ValidType = 0x0040,
    ValidRange = 0x0080,
    ValidMessage = 0x0100,
    ValidFormulaAtCommit = 0x0200 // with ValidFormula
};

// Options of a field; defaults where none are stored.
struct AutoEnter {
    uint8_t kind = 0; // 0, 1 date, time of creation; 2, 3 of modification; 4, 5 name of the user who did it
    int16_t increment = 1;
    Text nextSerial = "1", data;
};
bool suitsMoment(DataType type, uint8_t kind); // whether a field of the type can hold it
struct Lookup {
    uint8_t options = 0; // bits 0, 1: nearest lower, higher value; 2: else `otherwise`; 3: also empty values
    Bytes field, relationship;
    Text otherwise;
};
struct Validation {
    uint8_t options = 0, strictType = NumberType;
    Text from, to, message;
    Bytes valueList; // key
};
struct SummaryOptions {
    enum Kind : uint8_t { Total = 1, Average, Count, Minimum, Maximum, Deviation, Fraction };
    uint8_t kind = Total;
    uint8_t option = 0; // Average: weighted; Fraction: of a group; Deviation: of all; else running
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
DataType summaryType(Document &document, const SummaryOptions &summary); // of its results
StoredFormula formulaOf(Document &document, const Bytes &field);         // calculated or auto-entered
StoredFormula validationFormulaOf(Document &document, const Bytes &field);
Failure setNextSerial(Document &document, const Bytes &field, const Text &text); // in an Action

// A whole field, for making and changing definitions. Writing keeps the name index, the sets by type, the
// count and the order of creation; options that do not suit the field's type are left out. Records, indexes
// and layouts stay as they are: upkeep changes definitions together with them. It is also upkeep that
// rebuilds the dependencies, which do not exist from the first write on.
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
// Its key: `field`, which no other has had, or a new one; in an Action.
Answer<Bytes> addField(Document &document, const FieldEntry &entry, Bytes field = {});
Failure writeField(Document &document, const Bytes &field, const FieldEntry &entry);
Failure deleteField(Document &document, const Bytes &field);
int16_t checkFieldName(Document &document, std::string_view name,
                       const Bytes &own = {}); // 0, or an alert's number

// Changes to a definition since the field was made: of its kind, type or repetitions, and of any sort.
// Layouts compare them.
struct FieldChanges {
    int16_t structure = 0, all = -1;
};
FieldChanges fieldChanges(Document &document, const Bytes &field);
Failure countFieldChange(Document &document, const Bytes &field, bool structure);

// A calculation whose values are not kept in records any more. Values that are there stay until upkeep clears
// them.
Failure makeUnstored(Document &document, const Bytes &field);
Failure markIndexed(Document &document, const Bytes &field);
Failure dropIndex(Document &document, const Bytes &field); // it is made anew when it is needed
// False for a file that cannot be written where a former version has changed records since: those do not keep
// up the indexes of this one.
bool hasIndexes(const Document &document);
// Files of older programs may lack the order and the sets by type. Called when a file is opened for writing.
Failure completeFieldCatalogue(Document &document);

} // namespace documents
