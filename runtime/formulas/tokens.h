// The tokens of a formula's text.
#pragma once

#include "runtime/formulas/code.h"
#include "runtime/formulas/vocabulary.h"

namespace formulas {

// What is wrong with a formula, as alerts number it.
enum Error : int16_t {
    TooLong = 3100,
    FieldExpected = 3101,
    TooFewArguments = 3102,
    TooManyArguments = 3103,
    NothingToClose = 3104,
    NotClosed = 3105,
    OperandMissing = 3106,
    OperatorMissing = 3107,
    UnknownFunction = 3108,
    BadNumber = 3109,
    UndefinedField = 3110,
    Circular = 3111,
    UnendedText = 3112,
    NestedSummary = 3113,
    SummaryExpected = 3114,
    TwoSummaries = 3115,
    UnknownSelector = 3116
};

struct Token {
    enum Kind {
        End,
        Operator,
        Number,
        Field,
        Open,
        Close,
        Function,
        FunctionWithoutArguments,
        Constant,
        Selector
    };
    Kind kind = End;
    size_t start = 0, end = 0; // in the text as typed
    uint8_t opcode = 0;        // of an operator or a function, code of a selector
    Text text;                 // as typed; a constant without its quotes
    double number = 0;
    CatalogKey field;
    int separators = 0; // that the function's call has
    bool list = false;
    Bytes stored; // what stands for it in the stored text
};

// The summary function takes two fields: a summary, and the field that makes the groups.
enum class SummaryArguments { None, First, Second };

class Tokens {
public:
    Tokens(Document &document, std::string_view text, Names names);

    // 0 or an error's number. The token tells its range in either case. At the end it keeps the last one's.
    int16_t next(Token &token);
    int16_t findField(Token &token); // that a token of the kind Field names
    std::string_view text() const { return m_text; }
    void beginSummary() { m_summary = SummaryArguments::First; }
    bool inSummary() const { return m_summary != SummaryArguments::None; }

private:
    char at(size_t i) const;
    bool isOperator(char c) const;
    int16_t readOperator(Token &token);
    int16_t readNumber(Token &token);
    int16_t readConstant(Token &token);
    int16_t readName(Token &token);
    bool takeWordOperator(Token &token);
    int16_t useFunction(Token &token, const Template *function);
    int16_t checkSummary(const Token &token, const FieldDefinition &definition);
    int separatorsOfCall() const;

    Document &m_document;
    std::string_view m_text;
    const Vocabulary &m_words;
    const char m_separator, m_point;
    size_t m_position = 0;
    bool m_selectorNext = false;
    SummaryArguments m_summary = SummaryArguments::None;
    CatalogKey m_summaryField;
};

// The bytes in a stored text that begin a mark, and what follows them.
enum Mark : char {
    OperatorMark = 0,
    PointMark = 1,
    FieldMark = 2,
    CallMark = 4,
    FunctionMark = 5,
    SelectorMark = 7
};
inline Bytes marked(Mark mark, std::string_view what = {}) {
    return Bytes{'\0', char(mark)}.append(what);
}

} // namespace formulas
