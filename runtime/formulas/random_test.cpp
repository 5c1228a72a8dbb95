#include "runtime/formulas/random_formulas.h"

#include "runtime/formulas/code.h"
#include "runtime/formulas/vocabulary.h"

#include <gtest/gtest.h>
#include <random>

namespace formulas {
namespace {

struct RandomFormulas : testing::Test {
    TestFile file;
    TestRecord record{file};
    const std::vector<Template> &functions = vocabulary(Names::Today).functions;
    std::mt19937 random{4711};

    size_t below(size_t limit) { return std::uniform_int_distribution<size_t>(0, limit - 1)(random); }

    Text piece() {
        static const char *const pieces[] = {
            "Prezzo", "Nome", "Misure", "Totale", "Sconto", "Foto", "Boh", "1", "0,5", "\"a b\"", "\"", "(",
            "(",      ")",    ")",      ")",      ";",      ";",    "+",   "-", "*",   "/",       "^",  "&",
            "=",      "<",    ">",      "\xB2",   "AND",    "NOT",  " ",   " ", "\r",  "PiGreco"};
        if (below(4) > 0) return pieces[below(std::size(pieces))];
        const Template &function = functions[below(functions.size())];
        return function.name + (function.text.find('(') == Text::npos ? "" : "(");
    }
    // A formula that a person could have meant.
    Text sensible(int depth) {
        static const char *const operands[] = {
            "Prezzo", "Quantit\x88", "Nome", "Sconto",  "Misure", "Arrivo", "Data di nascita",
            "2",      "0",           ",25",  "\"due\"", "\"\"",   "Foto"};
        static const char *const signs[] = {" + ", "-",    " * ", "/",  "^",     " & ",
                                            "=",   " <> ", " < ", ">=", " AND ", " XOR "};
        if (depth == 0) return operands[below(std::size(operands))];
        switch (below(4)) {
        case 0:
            return "(" + sensible(depth - 1) + ")";
        case 1:
            return (below(2) ? "-" : "NOT ") + sensible(depth - 1);
        case 2:
            return sensible(depth - 1) + signs[below(std::size(signs))] + sensible(depth - 1);
        default:
            return call(functions[below(functions.size())], depth);
        }
    }
    Text call(const Template &function, int depth) {
        if (function.opcode == SummaryValue) return "Riepilogo(Totale; Nome)";
        if (function.opcode == Status) return "Stato(NomeFile)";
        if (function.opcode == Repetition || function.opcode == NetPresentValue)
            return function.name + "(Misure; " + sensible(depth - 1) + ")";
        if (function.text.find('(') == Text::npos) return function.name;
        size_t count = 1 + size_t(std::count(function.text.begin(), function.text.end(), ','));
        if (function.text.find(Ellipsis) != Text::npos) count = count == 1 ? below(4) : 2 + below(5);
        if (count == 0) return function.name + "(Misure)";
        if (function.text.find(Ellipsis) != Text::npos) count = std::max<size_t>(count, 2);
        Text text = function.name + "(";
        for (size_t i = 0; i < count; ++i)
            text += (i ? "; " : "") + sensible(depth - 1);
        return text + ")";
    }
};

TEST_F(RandomFormulas, DoNoHarm) {
    for (int i = 0; i < 20000; ++i) {
        Text text;
        for (size_t n = below(12) + 1; n > 0; --n)
            text += piece();
        ASSERT_NO_THROW(tryText(record, text)) << text;
    }
}

TEST_F(RandomFormulas, CompileAndSurviveDamage) {
    for (int i = 0; i < 5000; ++i) {
        const Text text = sensible(3);
        Formula formula;
        ASSERT_FALSE(compile(file.document, text, formula)) << text;
        ASSERT_NO_THROW(tryText(record, text)) << text;
        Bytes code = formula.code;
        for (size_t n = below(3) + 1; n > 0 && !code.empty(); --n) {
            const size_t at = below(code.size());
            if (below(3) == 0)
                code.erase(at, 1 + below(3));
            else
                code[at] = char(below(2) ? below(OpcodeCount) : below(256));
        }
        ASSERT_NO_THROW(tryCode(record, code)) << text;
    }
}

} // namespace
} // namespace formulas
