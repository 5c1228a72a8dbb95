#include "runtime/formulas/tokens.h"

#include "platform/toolbox/numbers.h"

#include <algorithm>

namespace formulas {
namespace {

constexpr size_t LongestNumber = 250, LongestConstant = 253, LongestName = 254;

struct Sign {
    char sign;
    uint8_t opcode;
};
constexpr Sign Signs[] = {{'+', Add},      {'-', Subtract},
                          {'*', Multiply}, {'/', Divide},
                          {'=', Equal},    {NotEqualSign, NotEqual},
                          {'>', Greater},  {GreaterOrEqualSign, GreaterOrEqual},
                          {'<', Less},     {LessOrEqualSign, LessOrEqual},
                          {'^', Power},    {'&', Concatenate}};
constexpr uint8_t WordOperators[] = {And, Or, ExclusiveOr, Not};

const Sign *signOf(char c) {
    const Sign *found =
        std::find_if(std::begin(Signs), std::end(Signs), [=](const Sign &s) { return s.sign == c; });
    return found == std::end(Signs) ? nullptr : found;
}

bool isDigit(char c) {
    return c >= '0' && c <= '9';
}

} // namespace

Tokens::Tokens(Document &document, std::string_view text, Names names)
    : m_document(document), m_text(text), m_words(vocabulary(names)),
      m_separator(document.formats().listSeparator), m_point(document.formats().decimalSeparator) {}

// Line ends count as blanks everywhere, also inside constants.
char Tokens::at(size_t i) const {
    return i < m_text.size() ? (m_text[i] == '\r' ? ' ' : m_text[i]) : '\0';
}

bool Tokens::isOperator(char c) const {
    return c == m_separator || signOf(c);
}

int16_t Tokens::next(Token &token) {
    while (at(m_position) == ' ')
        ++m_position;
    if (m_position >= m_text.size()) {
        token.kind = Token::End;
        return 0;
    }
    token = {};
    token.start = m_position;
    const char c = at(m_position);
    int16_t error = 0;
    if (isOperator(c)) {
        error = readOperator(token);
    } else if (c == '(' || c == ')') {
        token.kind = c == '(' ? Token::Open : Token::Close;
        token.stored = c;
        ++m_position;
    } else if (isDigit(c) || c == m_point) {
        error = inSummary() ? int16_t(Fail::NoField) : readNumber(token);
    } else if (c == '"') {
        error = inSummary() ? int16_t(Fail::NoField) : readConstant(token);
    } else {
        error = readName(token);
    }
    token.end = std::max(m_position, token.start + 1);
    return error;
}

int16_t Tokens::readOperator(Token &token) {
    token.kind = Token::Operator;
    char c = at(m_position++);
    token.stored = c;
    if (c == m_separator) {
        token.opcode = Separator;
        token.stored = marked(OperatorMark, {"\0", 1});
        return 0;
    }
    if (inSummary()) return Fail::NoField;
    const char second = at(m_position);
    const char both = c == '>' && second == '='   ? GreaterOrEqualSign
                      : c == '<' && second == '=' ? LessOrEqualSign
                      : c == '<' && second == '>' ? NotEqualSign
                                                  : '\0';
    if (both) {
        token.stored += second;
        ++m_position;
        c = both;
    }
    token.opcode = signOf(c)->opcode;
    return 0;
}

int16_t Tokens::readNumber(Token &token) {
    token.kind = Token::Number;
    Text plain;
    while ((isDigit(at(m_position)) || at(m_position) == m_point) && plain.size() < LongestNumber) {
        const char c = at(m_position++);
        plain += c == m_point ? '.' : c;
        token.stored += c == m_point ? marked(PointMark) : Bytes(1, c);
    }
    token.number = PStrToDouble(plain);
    return plain == "." || std::count(plain.begin(), plain.end(), '.') > 1 ? BadNumber : 0;
}

int16_t Tokens::readConstant(Token &token) {
    token.kind = Token::Constant;
    for (size_t i = m_position + 1; i < m_text.size() && token.text.size() <= LongestConstant; ++i) {
        if (at(i) == '"' && at(i + 1) != '"') {
            token.stored = m_text.substr(m_position, i + 1 - m_position);
            m_position = i + 1;
            return 0;
        }
        if (at(i) == '"') ++i;
        token.text += at(i) == TypedReturn ? '\r' : at(i);
    }
    m_position = m_text.size();
    return UnendedText;
}

int16_t Tokens::readName(Token &token) {
    size_t end = m_position;
    while (end < m_text.size() && !isOperator(at(end)) && at(end) != '(' && at(end) != ')')
        ++end;
    const bool call = at(end) == '(';
    if (inSummary() && end < m_text.size() && signOf(at(end))) return m_position = end, FieldExpected;
    for (; m_position < end; ++m_position)
        token.text += at(m_position);
    if (takeWordOperator(token)) return inSummary() ? int16_t(FieldExpected) : int16_t(0);
    const bool whole = m_position == end;
    PStrTrimTrailingBlanks(token.text);
    m_position = token.start + token.text.size();
    if (token.text.size() > LongestName) return Fail::NoField;

    if (call && whole) {
        m_position = end;
        if (inSummary()) return Fail::NoField;
        token.kind = Token::Function;
        return useFunction(token, m_words.function(token.text, true));
    }
    if (std::exchange(m_selectorNext, false)) {
        token.kind = Token::Selector;
        const Selector *selector = m_words.selector(token.text);
        if (!selector) return UnknownSelector;
        token.opcode = selector->code;
        token.stored = marked(SelectorMark, {reinterpret_cast<const char *>(&selector->code), 1});
        return 0;
    }
    if (const Template *function = m_words.function(token.text, false)) {
        if (inSummary()) return Fail::NoField;
        token.kind = Token::FunctionWithoutArguments;
        return useFunction(token, function);
    }
    token.kind = Token::Field;
    return 0;
}

// Operators are words of their own in a run of letters. One at the beginning is the token; one further on
// ends it.
bool Tokens::takeWordOperator(Token &token) {
    const Text run = ' ' + VIUChangeCase(token.text, UpperCase) + ' ';
    size_t first = Text::npos, length = 0;
    uint8_t opcode = 0;
    for (size_t i = 0; i < m_words.operators.size(); ++i) {
        const Text word = ' ' + UpperString(m_words.operators[i]) + ' ';
        const size_t found = run.find(word);
        if (found >= first) continue;
        first = found;
        length = word.size() - 2;
        opcode = WordOperators[i];
        token.stored = marked(OperatorMark, {"\1\2\3\4" + i, 1});
    }
    if (first == Text::npos) return false;
    if (first > 0) {
        token.stored.clear();
        token.text.resize(first - 1);
        m_position = token.start + token.text.size();
        return false;
    }
    token.kind = Token::Operator;
    token.opcode = opcode;
    m_position = token.start + length;
    return true;
}

int16_t Tokens::useFunction(Token &token, const Template *function) {
    if (!function) return UnknownFunction;
    const char opcode = char(function->opcode);
    token.opcode = function->opcode;
    token.list = function->list;
    token.separators = function->separators;
    token.stored = marked(function->parentheses ? CallMark : FunctionMark, {&opcode, 1});
    if (!function->parentheses) return 0;
    // Blanks before the parenthesis stay where they are.
    token.stored.append(m_text, token.start + token.text.size(),
                        m_position - token.start - token.text.size());
    token.stored += '(';
    ++m_position;
    if (token.list) token.separators = std::max(token.separators, separatorsOfCall());
    m_selectorNext = token.opcode == Status;
    return 0;
}

// From behind the opening parenthesis to the closing one.
int Tokens::separatorsOfCall() const {
    int count = 0, depth = 0;
    bool quoted = false;
    for (size_t i = m_position; i < m_text.size(); ++i) {
        const char c = m_text[i];
        if (c == '"') quoted = !quoted;
        if (quoted) continue;
        if (c == '(') ++depth;
        if (c == ')' && --depth < 0) break;
        if (c == m_separator && depth == 0) ++count;
    }
    return count;
}

int16_t Tokens::findField(Token &token) {
    Answer<CatalogKey> field = findFieldByName(m_document, token.text);
    if (!field && token.text.find(HardBlank) != Text::npos) {
        std::replace(token.text.begin(), token.text.end(), HardBlank, ' ');
        field = findFieldByName(m_document, token.text);
    }
    if (!field) return Fail::NoField;
    const Answer<FieldRef> found = resolveField(m_document, *field);
    if (!found) return UndefinedField;
    token.field = *field;
    token.stored = marked(FieldMark, MakeCatalogKey(*field));
    return checkSummary(token, found->definition);
}

int16_t Tokens::checkSummary(const Token &token, const FieldDefinition &definition) {
    const bool summary = definition.storageKind == FieldDefinition::Summary;
    switch (m_summary) {
    case SummaryArguments::None:
        return 0;
    case SummaryArguments::First:
        m_summary = SummaryArguments::Second;
        m_summaryField = token.field;
        return summary ? 0 : SummaryExpected;
    case SummaryArguments::Second:
        m_summary = SummaryArguments::None;
        return summary && token.field != m_summaryField ? TwoSummaries : 0;
    }
    return 0;
}

} // namespace formulas
