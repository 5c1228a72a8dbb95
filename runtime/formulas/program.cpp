// Functions that tell of the program: the status function, plug-ins and the contents of open files.
#include "runtime/formulas/evaluation.h"
#include "runtime/formulas/files.h"

#include <utility>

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
    if (value.failed()) { // a function knows why; hidden fields alone count as empty
        e.failure = value.failure();
        e.stopped = true;
    }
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

constexpr int Arguments[] = {2, 0, 1, 2, 1, 2, 1, 1, 2, 2, 3, 3, 3}; // in the order of Asks
static_assert(External + std::size(Arguments) == OpcodeCount);

template <size_t... i> void addAsked(Operations &table, std::index_sequence<i...>) {
    ((table[External + i] = {Arguments[i], function<External + i, Arguments[i]>}), ...);
}

} // namespace

void setFunction(Asks function, Function does) {
    add(keyOf(function), std::move(does));
}

void setFunction(Tells what, Function does) {
    add(keyOf(what), std::move(does));
}

void addProgram(Operations &table) {
    table[Status] = {1, status};
    addAsked(table, std::make_index_sequence<std::size(Arguments)>());
}

} // namespace formulas
