// Stored texts of formulas, and what people see of them.
#include "runtime/formulas/code.h"
#include "runtime/formulas/tokens.h"

namespace formulas {
namespace {

using UseField = std::function<void(CatalogKey &)>;

Bytes used(std::string_view element, const UseField &use) {
    CatalogKey field = SplitCatalogKey(element);
    use(field);
    return MakeCatalogKey(field);
}

// How much stands behind a mark.
size_t detailSize(char mark, std::string_view behind) {
    if (mark == FieldMark) return behind.empty() ? 0 : 1 + uint8_t(behind[0]);
    return mark == OperatorMark || mark == CallMark || mark == FunctionMark || mark == SelectorMark;
}

Bytes usedText(std::string_view text, const UseField &use) {
    Bytes all;
    while (!text.empty()) {
        const size_t mark = text.find('\0');
        if (mark == Text::npos || mark + 1 == text.size()) return all.append(text);
        const char kind = text[mark + 1];
        all += text.substr(0, mark + 2);
        text.remove_prefix(mark + 2);
        const std::string_view detail = text.substr(0, detailSize(kind, text));
        all += kind == FieldMark ? used(detail, use) : Bytes(detail);
        text.remove_prefix(detail.size());
    }
    return all;
}

Bytes usedCode(std::string_view code, const UseField &use) {
    Bytes all;
    for (std::string_view rest = code; !rest.empty();) {
        Instruction one;
        std::string_view bytes = rest;
        if (!takeInstruction(rest, one)) return all.append(bytes);
        bytes.remove_suffix(rest.size());
        const bool names =
            one.opcode == FieldOperand || one.opcode == FieldArgument || one.opcode == SummaryValue;
        for (const std::string_view key : {one.operand, one.second}) {
            if (!names || key.empty()) continue;
            const size_t at = size_t(key.data() - bytes.data());
            all += bytes.substr(0, at);
            all += used(key, use);
            bytes.remove_prefix(at + key.size());
        }
        all += bytes;
    }
    return all;
}

// What a mark stands for. Takes it off the text, which begins behind its 0 byte.
Text shownMark(Document &document, std::string_view &text) {
    const auto take = [&](size_t size) {
        const std::string_view taken = text.substr(0, size);
        text.remove_prefix(taken.size());
        return taken;
    };
    const std::string_view mark = take(1);
    if (mark.empty()) return {};
    if (mark[0] == PointMark) return Text(1, document.formats().decimalSeparator);
    if (mark[0] == FieldMark)
        return fieldName(document, SplitCatalogKey(take(text.empty() ? 0 : 1 + uint8_t(text[0]))));

    const Vocabulary &words = vocabulary(Names::Today);
    if (mark[0] != OperatorMark && mark[0] != CallMark && mark[0] != FunctionMark && mark[0] != SelectorMark)
        return {};
    const std::string_view detail = take(1);
    if (detail.empty()) return {};
    const uint8_t code = uint8_t(detail[0]);
    if (mark[0] == OperatorMark) {
        if (code == 0) return Text(1, document.formats().listSeparator);
        return code <= words.operators.size() ? words.operators[code - 1] : Text();
    }
    if (mark[0] == SelectorMark) {
        const Selector *selector = words.selector(code);
        return selector ? selector->name : words.unknown;
    }
    const Template *function = words.function(code);
    return function ? function->name : words.unknown;
}

} // namespace

Text formulaText(Document &document, std::string_view stored) {
    Text shown;
    while (!stored.empty()) {
        const size_t plain = std::min(stored.find('\0'), stored.size());
        shown.append(stored.substr(0, plain));
        stored.remove_prefix(plain);
        if (stored.empty()) break;
        stored.remove_prefix(1);
        shown += shownMark(document, stored);
    }
    return shown;
}

void eachField(StoredFormula &formula, const UseField &use) {
    formula.text = usedText(formula.text, use);
    formula.code = usedCode(formula.code, use);
}

Text withPlainSigns(std::string_view formula, bool keepQuoted, bool dropReturns) {
    Text out;
    bool quoted = false;
    for (char c : formula) {
        if (c == '"') quoted = !quoted;
        const bool keep = keepQuoted && quoted;
        if (c == '\r' && dropReturns) continue;
        if (!keep && c == LessOrEqualSign)
            out += "<=";
        else if (!keep && c == GreaterOrEqualSign)
            out += ">=";
        else if (!keep && c == NotEqualSign)
            out += "<>";
        else
            out += c;
    }
    return out;
}

} // namespace formulas
