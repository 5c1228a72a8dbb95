#include "runtime/formulas/code.h"

#include <algorithm>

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

Uses usesOf(std::string_view code) {
    Uses uses;
    for (Instruction next; takeInstruction(code, next);) {
        if (next.opcode == FieldOperand || next.opcode == FieldArgument || next.opcode == SummaryValue)
            uses.fields.push_back({SplitCatalogKey(next.operand), next.opcode == FieldArgument});
        if (next.opcode == SummaryValue) uses.fields.push_back({SplitCatalogKey(next.second)});
        uses.today |= next.opcode == Today;
        uses.emptyTest |= next.opcode == IsEmpty;
        uses.summary |= next.opcode == SummaryValue;
    }
    return uses;
}

bool refersTo(std::string_view code, const CatalogKey &field) {
    const std::vector<Uses::Field> fields = usesOf(code).fields;
    return std::any_of(fields.begin(), fields.end(),
                       [&](const Uses::Field &use) { return use.field == field; });
}

bool mustStayUnstored(Document &document, std::string_view code) {
    const Uses uses = usesOf(code);
    return uses.summary || std::any_of(uses.fields.begin(), uses.fields.end(), [&](const Uses::Field &use) {
               FieldDefinition definition;
               return !use.field.relationship.empty() ||
                      (GetFieldDefinition(document, use.field.field, definition) &&
                       (definition.storageKind == FieldDefinition::Summary ||
                        definition.storageKind == FieldDefinition::Calculation ||
                        definition.storageKind == FieldDefinition::Global));
           });
}

} // namespace formulas
