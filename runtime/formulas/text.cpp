// Stored texts of formulas, and what people see of them.
#include "runtime/formulas/tokens.h"

namespace formulas {
namespace {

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
