// Formulas and code that nobody would write, for tests that look for crashes.
#pragma once

#include "runtime/formulas/test_record.h"

namespace formulas {

// Compiles any text. What compiles must be shown so that it compiles to the same code.
inline void tryText(TestRecord &record, std::string_view typed) {
    Document &document = record.file.document;
    Formula formula, again;
    isUsableName(document, typed);
    formulaText(document, typed);
    if (const SyntaxError error = compile(document, typed, formula)) {
        if (error.start < 0 || error.start > error.end || size_t(error.end) > typed.size())
            throw std::logic_error("an error outside the text " + Text(typed));
        return;
    }
    const Text shown = formulaText(document, formula.text);
    if (compile(document, shown, again) || again.code != formula.code)
        throw std::logic_error(Text(typed) + " is shown as " + shown);
    evaluate(formula.code, document, record);
}

// Evaluates any code, for every type of result.
inline void tryCode(TestRecord &record, std::string_view code) {
    readsOf(code);
    for (DataType type : {TextType, NumberType, DateType, TimeType, ContainerType})
        if (evaluate(code, record.file.document, record, {type, type == NumberType}).failed())
            throw std::logic_error("a failure without a cause");
}

} // namespace formulas
