#include "runtime/formulas/vocabulary.h"

#include "platform/resources/resources.h"

#include <algorithm>

namespace formulas {
namespace {

using resources::GetIndString;

constexpr int FirstOperator = 7;
constexpr int FirstOpcode = 29; // what a function's byte in the last item counts from

Template parsed(const Text &text, uint8_t opcode) {
    Template function{text.substr(0, text.find(' ')), text, opcode};
    int optional = 0;
    for (char c : std::string_view(text).substr(function.name.size())) {
        if (c == '[') ++optional;
        if (c == ']') --optional;
        if (c == '(') function.parentheses = true;
        if (c == Ellipsis || c == '.') function.list = true;
        if ((c == ',' || c == ';') && optional == 0) ++function.separators;
    }
    return function;
}

// A list's last item: a code for each one before it.
Text codesOf(int list) {
    return GetIndString(list, resources::CountIndStrings(list));
}

Vocabulary read(int functionList, int operatorList) {
    constexpr int selectorList = 28, placeholderList = 16, unknown = 17;
    Vocabulary words;
    const Text opcodes = codesOf(functionList), selectors = codesOf(selectorList);
    for (size_t i = 0; i < opcodes.size(); ++i)
        words.functions.push_back(
            parsed(GetIndString(functionList, int(i) + 1), uint8_t(opcodes[i] + FirstOpcode)));
    for (size_t i = 0; i < words.operators.size(); ++i)
        words.operators[i] = GetIndString(operatorList, FirstOperator + int(i));
    for (size_t i = 0; i < selectors.size(); ++i)
        words.selectors.push_back({GetIndString(selectorList, int(i) + 1), uint8_t(selectors[i])});
    words.unknown = GetIndString(placeholderList, unknown);
    return words;
}

Text compared(std::string_view name) {
    Text key = NormalizeNameKey(name);
    key.erase(std::remove(key.begin(), key.end(), ' '), key.end());
    return key;
}

template <class Word, class Test> const Word *find(const std::vector<Word> &words, const Test &test) {
    const auto found = std::find_if(words.begin(), words.end(), test);
    return found == words.end() ? nullptr : &*found;
}

} // namespace

const Template *Vocabulary::function(std::string_view name, bool parentheses) const {
    return find(functions, [&, key = compared(name)](const Template &function) {
        return function.parentheses == parentheses && compared(function.name) == key;
    });
}

const Selector *Vocabulary::selector(std::string_view name) const {
    return find(selectors, [key = compared(name)](const Selector &s) { return compared(s.name) == key; });
}

const Template *Vocabulary::function(uint8_t opcode) const {
    return find(functions, [=](const Template &function) { return function.opcode == opcode; });
}

const Selector *Vocabulary::selector(uint8_t code) const {
    return find(selectors, [=](const Selector &selector) { return selector.code == code; });
}

const Vocabulary &vocabulary(Names names) {
    static const Vocabulary today = read(7, 6), former = read(25, 34);
    return names == Names::Today ? today : former;
}

} // namespace formulas
