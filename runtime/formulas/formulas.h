// Formulas: from the text that people type to code, and from code to a value.
//
//     Formula formula;
//     if (SyntaxError error = compile(document, "Prezzo * 1,22", formula)) ...
//     Answer<FieldValue> value = evaluate(formula.code, document, record);
//
// Code read from a damaged file gives no result; it does no harm.
#pragma once

#include "runtime/documents/documents.h"

namespace formulas {
using namespace documents;

// The record that a formula is worked out for. The record layer is one; tests make others.
class Values {
public:
    virtual ~Values() = default;
    // An empty field is found, and empty, with its data type. Absent: the field, or the record on the other
    // side, does not exist. A field that may not be read (202) counts as empty; other failures end the
    // formula.
    virtual Answer<FieldValue> value(const CatalogKey &field) = 0;
    // The first repetition of the field, empty or not, and all later ones that hold a value; so for every
    // related record. `use` answers whether it wants more. Absent: as above.
    virtual Answer<DataType> each(const CatalogKey &field,
                                  const std::function<bool(const FieldValue &)> &use) = 0;
    // The summary over the found records, or those of the record's group when sorted by another field.
    virtual Answer<FieldValue> summary(const CatalogKey &field, const CatalogKey &breakField) = 0;
    // The repetition that the result is for.
    virtual int repetition() const { return 1; }
    // The one that a field is asked for at where the formula names none: it is up to value() what a field
    // that does not repeat gives there.
    virtual int repetitionOf(const CatalogKey &) const { return repetition(); }
    // Whether the result takes what is made of a whole field, as sums are: a calculation only in its first
    // repetition.
    virtual bool takesWholeFields() const { return repetition() == 1; }
};

struct SyntaxError {
    int16_t code = 0;       // the alert's number
    int start = 0, end = 0; // the mistake, in the text as typed
    explicit operator bool() const { return code != 0; }
};

struct Formula {
    Bytes text; // as stored: names as keys, so that renamed fields show today's names
    Bytes code;
};
// The names that a text was typed with: those of today, or of the former file format.
enum class Names { Today, Former };
// `owner`: the field that the formula works out, if any; it must not read itself, not even through other
// fields.
SyntaxError compile(Document &document, std::string_view typed, Formula &formula, const Bytes &owner = {},
                    Names names = Names::Today);
Text formulaText(Document &document, std::string_view stored); // as people read and type it
// Each field that a formula names, in its text and in its code: `use` may put another one in its place.
void eachField(StoredFormula &formula, const std::function<void(CatalogKey &)> &use);
// The signs for "not equal", "at most" and "at least" as two characters each, for places without these signs.
Text withPlainSigns(std::string_view formula, bool keepQuoted, bool dropReturns);
// Whether formulas can name a field so: not a number, a function, an operator.
bool isUsableName(Document &document, std::string_view name);

struct Wanted { // of the result
    DataType type = TextType;
    bool alwaysValid = false; // empty fields count as values
    bool isCriterion = false; // a text stays as it is: "=" or "1/5/2024...31/5/2024" is no date
};
// The result as its file stores it. An empty value when the formula has no result for this record. Failed
// only when a value could not be read, or a text would be longer than a field holds.
Answer<FieldValue> evaluate(std::string_view code, Document &document, Values &values,
                            const Wanted &wanted = {});
bool isTrue(const FieldValue &value);

// Functions that tell of windows, scripts and plug-ins are added by the folders that know them. Absent: no
// valid value.
struct Call {
    Document &document;
    Values &values; // the record: its folder knows its own class
    const std::vector<FieldValue> &arguments;
};
using Function = std::function<Answer<FieldValue>(const Call &)>;
enum class Asks : uint8_t { // functions of several folders
    Plugin = 124,
    FileNames,
    LayoutNames,
    FieldNames,
    ValueListNames,
    ValueListItems,
    ScriptNames,
    RelationshipNames,
    RelationshipInfo,
    FieldInfo,
    FieldStyle,
    FieldRepetitions,
    FieldBounds
};
enum class Tells : uint8_t { // what the status function tells, without arguments
    ProgramVersion = 1,
    Today,
    LastError,
    FieldName,
    FileName,
    FileSize,
    FoundCount,
    HostName,
    Language,
    LayoutCount,
    LayoutName,
    LayoutNumber,
    MessageChoice,
    Mode,
    Sharing,
    PageNumber,
    Platform,
    RowNumber,
    PrinterName,
    RecordCount,
    RecordNumber,
    Repetition,
    RequestCount,
    ColourDepth,
    ScreenHeight,
    ScreenWidth,
    ScriptName,
    SortState,
    SystemVersion,
    Time,
    UserCount,
    UserName,
    Groups,
    KeysHeld,
    NetworkName,
    RecordId
};
void setFunction(Asks function, Function does); // null: it has no result
void setFunction(Tells what, Function does);

} // namespace formulas
