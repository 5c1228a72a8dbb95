#include "runtime/formulas/evaluation.h"

#include "platform/toolbox/bytes.h"
#include "platform/toolbox/numbers.h"

#include <algorithm>
#include <cmath>

namespace formulas {
namespace {

const Operations &operations() {
    static const Operations all = [] {
        Operations table;
        addOperators(table);
        addMathematics(table);
        addTexts(table);
        addDates(table);
        addAggregates(table);
        addProgram(table);
        return table;
    }();
    return all;
}

CatalogKey operandKey(std::string_view element, const Values &values) {
    CatalogKey key = SplitCatalogKey(element);
    if (key.repetition == 1) key.repetition = values.repetitionOf(key);
    return key;
}

void pushField(Evaluation &e, std::string_view element) {
    for (const auto &[key, entry] : e.known)
        if (key == element) {
            e.stack.push_back(entry);
            return;
        }
    Entry &entry = e.push(0, Empty);
    e.setValue(entry, e.values.value(operandKey(element, e.values)));
    e.known.emplace_back(element, entry);
}

void pushOperand(Evaluation &e, const Instruction &instruction) {
    switch (instruction.opcode) {
    case TextConstant:
        e.setText(e.push(TextType, Constant), Text(instruction.operand));
        break;
    case NumberConstant:
        e.push(NumberType, Constant).number = ByteReader(instruction.operand).real();
        break;
    case ByteConstant:
        e.push(0, Constant).number = uint8_t(instruction.operand[0]);
        break;
    case FieldOperand:
        pushField(e, instruction.operand);
        break;
    case FieldArgument:
        e.setText(e.push(0, Argument), Text(instruction.operand), 0);
        break;
    case ListMarker:
        e.push(0, Marker);
        break;
    default: // a summary's value
        e.setValue(e.push(0, Empty), e.values.summary(SplitCatalogKey(instruction.operand),
                                                      SplitCatalogKey(instruction.second)));
        break;
    }
}

// Damaged code can call a function with too little on the stack, or with what is no value.
bool hasArguments(Evaluation &e, const Operation &operation) {
    if (e.stack.size() < size_t(operation.arguments)) return false;
    for (int i = 0; i < operation.arguments; ++i)
        if (e.top(size_t(i)).validity >= Marker && !operation.list) return false;
    return true;
}

bool run(Evaluation &e, std::string_view code) {
    Instruction next;
    while (takeInstruction(code, next)) {
        if ((next.opcode >= TextConstant && next.opcode <= ListMarker) || next.opcode == SummaryValue) {
            pushOperand(e, next);
        } else {
            if (next.opcode >= OpcodeCount) return false;
            const Operation &operation = operations()[next.opcode];
            if (!operation.run || !hasArguments(e, operation)) return false;
            operation.run(e);
        }
        if (e.stopped || e.stack.empty()) return false;
    }
    return code.empty() && e.stack.size() == 1 && e.top().hasValue();
}

// As text, for a field of the type. Dates and times are whole numbers.
Text written(DataType type, double number, const IntlFormats &formats) {
    if (type == TextType || type == NumberType) return NumberToText(formats, number);
    return std::isfinite(number) ? Intl_IntToStr(type, IntPartTolerantLong(asSeen(number)), formats) : "?";
}

void deliver(Evaluation &e, FieldValue &result) {
    Entry &value = e.top();
    const bool container = value.isText && value.type == ContainerType;
    if (result.type == ContainerType || container) {
        if (!container || result.type != ContainerType) return;
        result.text.text = std::move(value.text);
        result.home = value.home;
        return;
    }
    const bool takesTexts = result.type == TextType || result.type == NumberType || e.wanted.isCriterion;
    if (takesTexts && value.isText) {
        result.text.text = std::move(value.text);
        return;
    }
    if (result.type == TextType) {
        if (value.type != 0) result.text.text = written(DataType(value.type), value.number, e.formats);
        return;
    }
    // A text that says a date is that date, not the number of its digits.
    int32_t whole = 0;
    if (value.isText && Intl_StrToInt(result.type, value.text, e.formats, whole)) {
        result.text.text = Intl_IntToStr(result.type, whole, e.formats);
        return;
    }
    const double number = e.number(value);
    if (value.validity != Empty) result.text.text = written(result.type, number, e.formats);
}

} // namespace

Answer<FieldValue> evaluate(std::string_view code, Document &document, Values &values, const Wanted &wanted) {
    Evaluation e{document, values, wanted, document.formats(), {}};
    e.stack.reserve(8);
    FieldValue result;
    result.type = wanted.type;
    result.home = &document;
    if (run(e, code)) deliver(e, result);
    if (e.failure) return e.failure;
    return result;
}

// As people read it: nothing and "0" are false.
bool isTrue(const FieldValue &value) {
    return !value.isEmpty() && value.text.text != "0";
}

} // namespace formulas
