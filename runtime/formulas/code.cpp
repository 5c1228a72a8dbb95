#include "runtime/formulas/code.h"

namespace formulas {
namespace {

bool take(std::string_view &code, size_t size, std::string_view &taken) {
    if (code.size() < size) return false;
    taken = code.substr(0, size);
    code.remove_prefix(size);
    return true;
}

// With its length byte, as keys are written.
bool takeElement(std::string_view &code, std::string_view &element) {
    return !code.empty() && take(code, 1 + uint8_t(code[0]), element);
}

bool takeFieldOperand(std::string_view &code, std::string_view &element) {
    std::string_view opcode;
    return take(code, 1, opcode) && opcode[0] == FieldOperand && takeElement(code, element);
}

} // namespace

bool takeInstruction(std::string_view &code, Instruction &instruction) {
    if (code.empty()) return false;
    instruction = {uint8_t(code[0]), {}, {}};
    code.remove_prefix(1);
    switch (instruction.opcode) {
    case TextConstant:
        if (!takeElement(code, instruction.operand)) return false;
        instruction.operand.remove_prefix(1);
        return true;
    case NumberConstant:
        return take(code, 8, instruction.operand);
    case FieldOperand:
    case FieldArgument:
        return takeElement(code, instruction.operand);
    case ByteConstant:
        return take(code, 1, instruction.operand);
    case SummaryValue:
        return takeFieldOperand(code, instruction.operand) && takeFieldOperand(code, instruction.second);
    default:
        return true;
    }
}

} // namespace formulas
