#include "platform/toolbox/bytes.h"
#include "runtime/formulas/tokens.h"

#include <algorithm>
#include <limits>

namespace formulas {
namespace {

constexpr size_t MostOperators = 255;

// An operator waits on the stack until one arrives that does not bind tighter.
struct Binding {
    int arriving, waiting;
};
constexpr int Never = std::numeric_limits<int>::max(); // arriving: pushed whatever waits

Binding bindingOf(uint8_t opcode) {
    switch (opcode) {
    case StackBottom:
        return {Never, 0};
    case Parenthesis:
        return {Never, 1};
    case FormulaEnd:
        return {2, 0};
    case ArgumentSlot:
        return {Never, 3};
    case ClosingParenthesis:
        return {4, 0};
    case Separator:
        return {5, 0};
    case Or:
    case ExclusiveOr:
        return {6, 6};
    case And:
        return {7, 7};
    case Not:
        return {14, 8};
    case Equal:
    case NotEqual:
    case Greater:
    case GreaterOrEqual:
    case Less:
    case LessOrEqual:
        return {9, 9};
    case Add:
    case Subtract:
    case Concatenate:
        return {10, 10};
    case Multiply:
    case Divide:
        return {11, 11};
    case Negate:
        return {14, 12};
    case Power:
        return {13, 13};
    default: // functions
        return {15, 15};
    }
}

// Functions whose first argument may be a field with all its repetitions or related records.
bool takesField(uint8_t opcode) {
    constexpr uint8_t all[] = {Average, Count,           First,     Repetition,     Last, Maximum,
                               Minimum, NetPresentValue, Deviation, DeviationOfAll, Sum};
    return std::find(std::begin(all), std::end(all), opcode) != std::end(all);
}

bool alwaysTakesField(uint8_t opcode) {
    return opcode == Repetition || opcode == NetPresentValue;
}

class Compiler {
public:
    Compiler(Document &document, std::string_view text, const Bytes &owner, Names names)
        : m_document(document), m_owner(owner), m_tokens(document, text, names) {}

    int16_t run() {
        int16_t error = m_tokens.next(m_token);
        for (size_t typed = 0; !error && m_token.kind != Token::End;) {
            text += m_tokens.text().substr(typed, m_token.start - typed); // blanks
            typed = m_token.end;
            error = take();
            text += m_token.stored;
            if (!error) error = m_tokens.next(m_token);
        }
        if (!error) error = push(FormulaEnd);
        if (!error && !m_operandSeen) error = OperandMissing;
        return !error && m_operators.size() > 1 ? int16_t(NotClosed) : error;
    }

    const Token &token() const { return m_token; }

    Bytes text, code;

private:
    enum class FieldArgumentState { None, Expected, Read };

    int16_t take();
    int16_t takeOperator();
    int16_t takeOperand();
    int16_t push(uint8_t opcode);
    int16_t pushFunction();

    Document &m_document;
    const Bytes m_owner;
    Tokens m_tokens;
    Token m_token;
    std::vector<uint8_t> m_operators{StackBottom};
    bool m_operandSeen = false;
    FieldArgumentState m_field = FieldArgumentState::None;
};

int16_t Compiler::take() {
    const Token::Kind kind = m_token.kind;
    const bool ends = kind == Token::Close || (kind == Token::Operator && m_token.opcode == Separator);
    if (m_field == FieldArgumentState::Expected && kind != Token::Field) return FieldExpected;
    if (m_field == FieldArgumentState::Read && !ends) return FieldExpected;

    if (kind == Token::Operator) return takeOperator();
    if (kind == Token::Close) return m_operandSeen ? push(ClosingParenthesis) : int16_t(OperandMissing);
    if (m_operandSeen) return OperatorMissing;
    if (kind == Token::Open) return push(Parenthesis);
    if (kind == Token::Function) return pushFunction();
    m_operandSeen = true;
    return kind == Token::FunctionWithoutArguments ? push(m_token.opcode) : takeOperand();
}

int16_t Compiler::takeOperator() {
    if (!m_operandSeen) {
        if (m_token.opcode != Subtract && m_token.opcode != Not) return OperandMissing;
        if (m_token.opcode == Subtract) m_token.opcode = Negate;
    }
    m_operandSeen = false;
    return push(m_token.opcode);
}

int16_t Compiler::takeOperand() {
    switch (m_token.kind) {
    case Token::Number:
        code += ByteWriter().u8(NumberConstant).real(m_token.number).bytes();
        return 0;
    case Token::Constant:
        code += char(TextConstant);
        code += char(m_token.text.size());
        code += m_token.text;
        return 0;
    case Token::Selector:
        code += char(ByteConstant);
        code += char(m_token.opcode);
        return 0;
    default: // a field
        break;
    }
    if (const int16_t error = m_tokens.findField(m_token)) return error;
    const bool argument = m_field == FieldArgumentState::Expected;
    if (argument) m_field = FieldArgumentState::Read;
    const Bytes operand = char(argument ? FieldArgument : FieldOperand) + MakeCatalogKey(m_token.field);
    code += operand;
    return !m_owner.empty() && isCircular(m_document, m_owner, operand) ? Circular : 0;
}

int16_t Compiler::push(uint8_t opcode) {
    while (bindingOf(opcode).arriving <= bindingOf(m_operators.back()).waiting) {
        if (m_operators.back() == ArgumentSlot) return TooFewArguments;
        code += char(m_operators.back());
        m_operators.pop_back();
    }
    const uint8_t top = m_operators.back();
    if (opcode == FormulaEnd) return 0;
    if (opcode == ClosingParenthesis || opcode == Separator) {
        m_field = FieldArgumentState::None;
        if (opcode == ClosingParenthesis && top != Parenthesis)
            return top == ArgumentSlot ? TooFewArguments : NothingToClose;
        if (opcode == Separator && top != ArgumentSlot) return TooManyArguments;
        m_operators.pop_back();
        return 0;
    }
    if (m_operators.size() > MostOperators) return TooLong;
    m_operators.push_back(opcode);
    return 0;
}

int16_t Compiler::pushFunction() {
    if (m_token.opcode == SummaryValue) {
        if (m_tokens.inSummary()) return NestedSummary;
        code += char(SummaryValue); // its fields follow it
        m_tokens.beginSummary();
    } else if (const int16_t error = push(m_token.opcode)) {
        return error;
    }
    int16_t error = push(Parenthesis);
    for (int i = 0; i < m_token.separators && !error; ++i)
        error = push(ArgumentSlot);
    if (m_token.list && m_token.separators > 0) code += char(ListMarker);
    const bool fieldAlone = takesField(m_token.opcode) && m_token.separators == 0;
    if (fieldAlone || alwaysTakesField(m_token.opcode)) m_field = FieldArgumentState::Expected;
    return error;
}

} // namespace

SyntaxError compile(Document &document, std::string_view typed, Formula &formula, const Bytes &owner,
                    Names names) {
    formula = {};
    Text text(typed);
    std::replace(text.begin(), text.end(), '\0', ' '); // it begins marks in stored texts
    while (!text.empty() && uint8_t(text.back()) <= ' ')
        text.pop_back();
    if (text.empty()) return {OperandMissing, 0, int(typed.size())};

    Compiler compiler(document, text, owner, names);
    if (const int16_t error = compiler.run())
        return {error, int(compiler.token().start), int(compiler.token().end)};
    formula = {std::move(compiler.text), std::move(compiler.code)};
    return {};
}

bool isUsableName(Document &document, std::string_view name) {
    Tokens tokens(document, name, Names::Today);
    Token token;
    if (tokens.next(token) || token.kind != Token::Field) return false;
    return !tokens.next(token) && token.kind == Token::End;
}

} // namespace formulas
