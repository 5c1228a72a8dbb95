// Formulas: from the text that people type to code, and from code to a value.
//
//     Formula formula;
//     if (SyntaxError error = compile(document, "Prezzo * 1,22", formula)) ...
//     Answer<FieldValue> value = evaluate(formula.code, document, record);
#pragma once

#include "runtime/documents/documents.h"

namespace formulas {
using namespace documents;

// The record that a formula is worked out for. The record layer is one; tests make others.
class Values {
public:
    virtual ~Values() = default;
    // An empty field is found, and empty. Absent: the field, or the record on the other side, does not exist.
    virtual Answer<FieldValue> value(const CatalogKey &field) = 0;
    // Every repetition, or every related record's value; empty ones too.
    virtual Failure each(const CatalogKey &field, const std::function<void(const FieldValue &)> &use) = 0;
    virtual Answer<FieldValue> summary(const CatalogKey &field, const CatalogKey &breakField) = 0;
    // The repetition that the result is for; fields without one of their own are read at it.
    virtual int repetition() const { return 1; }
};

struct SyntaxError {
    int16_t code = 0; // the alert's number
    int start = 0, end = 0; // the mistake, in the text as typed
    explicit operator bool() const { return code != 0; }
};

struct Formula {
    Bytes text;                     // as stored: names as keys, so that renamed fields show today's names
    Bytes code;
    std::vector<CatalogKey> fields; // that it reads, each once
    bool usesToday = false;         // works out anew every day
};
SyntaxError compile(Document &document, std::string_view typed, Formula &formula);
Text formulaText(Document &document, std::string_view stored); // as people read and type it

struct Wanted { // of the result
    DataType type = TextType;
    uint8_t language = 0;
    bool alwaysValid = false; // empty fields count as values
    int depth = 0;            // of calculations within calculations; kept by whoever reads fields
};
// The result as its file stores it. An empty value when the formula has no result for this record. Failed only
// when a value could not be read.
Answer<FieldValue> evaluate(std::string_view code, Document &document, Values &values, const Wanted &wanted = {});
bool isTrue(const FieldValue &value);

// Functions that tell of windows, scripts and plug-ins are added by the folders that know them. Selectors are
// those of the status function; the arguments are as on the evaluator's stack.
using Function = std::function<FieldValue(Document &, const std::vector<FieldValue> &)>;
void setFunction(uint8_t opcode, Function function);
void setStatus(int selector, Function function);

// For the dialog that builds formulas and for help.
struct FunctionInfo {
    uint8_t opcode;
    Text name, template_; // "Arrotonda(numero; decimali)"
};
const std::vector<FunctionInfo> &functions(); // in alphabetical order

} // namespace formulas
