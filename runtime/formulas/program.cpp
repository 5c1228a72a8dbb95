// Functions that tell of the program: the status function, plug-ins and the contents of open files.
#include "runtime/formulas/evaluation.h"
#include "runtime/formulas/files.h"

namespace formulas {
namespace {

std::map<int, Function> &added() {
    static std::map<int, Function> functions = fileFunctions();
    return functions;
}

void add(int number, Function function) {
    if (function)
        added()[number] = std::move(function);
    else
        added().erase(number);
}

FieldValue asValue(Evaluation &e, Entry &entry) {
    FieldValue value;
    value.home = &e.document;
    value.text.text = e.text(entry);
    return value;
}

// The function's arguments go, and its result comes in their place.
void callAdded(Evaluation &e, int function, size_t count, Entry missing) {
    std::vector<FieldValue> arguments(count);
    for (size_t i = count; i-- > 0; e.pop())
        arguments[i] = asValue(e, e.top());
    Entry &result = e.push(0, Empty);
    const auto found = added().find(function);
    if (found == added().end()) {
        result = std::move(missing);
        return;
    }
    const Answer<FieldValue> value = found->second(Call{e.document, e.values, arguments});
    e.setValue(result, value);
    if (!value || result.validity == Invalid) return;
    const bool text = value->type == TextType;
    result.isText |= text;
    if (!text || function > 0) result.validity = Constant;
}

void status(Evaluation &e) {
    const int selector = e.integer(e.top()) & 0xFF;
    e.pop();
    Entry zero;
    zero.type = NumberType;
    zero.validity = Constant;
    callAdded(e, -selector, 0, zero);
}

template <uint8_t opcode, int arguments> void function(Evaluation &e) {
    Entry nothing;
    nothing.type = TextType;
    nothing.isText = true;
    nothing.validity = opcode == External ? Invalid : Constant;
    callAdded(e, opcode, arguments, nothing);
}

} // namespace

void setFunction(uint8_t opcode, Function function) {
    add(opcode, std::move(function));
}

void setStatus(int selector, Function function) {
    add(-selector, std::move(function));
}

void addProgram(Operations &table) {
    table[Status] = {1, status};
    table[External] = {2, function<External, 2>};
    table[FileNames] = {0, function<FileNames, 0>};
    table[LayoutNames] = {1, function<LayoutNames, 1>};
    table[FieldNames] = {2, function<FieldNames, 2>};
    table[ValueListNames] = {1, function<ValueListNames, 1>};
    table[ValueListItemsOf] = {2, function<ValueListItemsOf, 2>};
    table[ScriptNames] = {1, function<ScriptNames, 1>};
    table[RelationshipNames] = {1, function<RelationshipNames, 1>};
    table[RelationshipInfo] = {2, function<RelationshipInfo, 2>};
    table[FieldInfo] = {2, function<FieldInfo, 2>};
    table[FieldStyle] = {3, function<FieldStyle, 3>};
    table[FieldRepetitions] = {3, function<FieldRepetitions, 3>};
    table[FieldBounds] = {3, function<FieldBounds, 3>};
}

} // namespace formulas
