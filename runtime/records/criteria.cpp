#include "runtime/records/criteria.h"

#include "runtime/records/indexes.h"

#include <algorithm>
#include <array>
#include <optional>

namespace records {
namespace {

// A character as typed; those in quotes are above 255 and so never equal to a sign.
using Typed = std::u16string;
using TypedView = std::u16string_view;
constexpr char16_t Quoted = 0x100;
constexpr char OneCharacter = 0, AnyCharacters = 1; // in patterns
constexpr size_t LongestWord = 90;                  // indexes know so much of a text at least

bool isBlank(char16_t c) {
    return c == ' ' || c == '\t' || c == '\r' || c == uint8_t(HardBlank);
}

Typed readTyped(std::string_view text) {
    Typed typed;
    for (size_t at = 0; at < text.size(); ++at) {
        const auto end = std::find_if(text.begin() + at + 1, text.end(), isQuote);
        if (!isQuote(text[at]) || end == text.end()) {
            typed += char16_t(uint8_t(text[at]));
            continue;
        }
        const size_t last = size_t(end - text.begin());
        for (++at; at < last; ++at)
            typed += char16_t(uint8_t(text[at]) | Quoted);
    }
    return typed;
}

TypedView trimmed(TypedView typed) {
    while (!typed.empty() && isBlank(typed.front()))
        typed.remove_prefix(1);
    while (!typed.empty() && isBlank(typed.back()))
        typed.remove_suffix(1);
    return typed;
}

Text plain(TypedView typed) {
    Text text;
    for (const char16_t c : typed)
        text += char(c & 0xFF);
    return text;
}

Bytes weightsOf(std::string_view text) {
    Bytes weights;
    for (const char c : text.substr(0, LongestWord))
        weights += weightOf(c);
    return weights;
}

// Behind everything that begins with the bytes.
Bytes behind(Bytes bytes) {
    while (!bytes.empty() && bytes.back() == '\xFF')
        bytes.pop_back();
    if (!bytes.empty()) ++bytes.back();
    return bytes;
}

bool isWordCharacter(char c) {
    return VIUFindWordEx(std::string_view(&c, 1), 0).first == 0;
}

// ---- Texts

Piece equal(Piece::Kind kind, std::string_view text) {
    const Bytes weights = weightsOf(text);
    Piece piece{kind, weights, weights + '\2'}; // accents come behind a byte 1
    piece.like = Piece::Equals;
    return piece;
}

Piece beginning(Piece::Kind kind, std::string_view text) {
    const Bytes weights = weightsOf(text);
    Piece piece{kind, weights, behind(weights)};
    piece.like = Piece::Begins;
    return piece;
}

bool hasSigns(TypedView typed) {
    return typed.find_first_of(u"@*") != typed.npos;
}

Piece patternOf(TypedView typed) {
    Piece piece{Piece::Pattern};
    for (const char16_t c : typed) {
        if (c == '@')
            piece.pattern += OneCharacter;
        else if (c == '*')
            piece.pattern += AnyCharacters;
        else
            piece.pattern += weightOf(char(c & 0xFF));
    }
    const Text start = plain(typed.substr(0, typed.find_first_of(u"@*")));
    piece.atStart = start.empty() || isWordCharacter(start[0]);
    if (!start.empty() && piece.atStart) {
        const Piece word = beginning(Piece::Word, start.substr(0, VIUFindWordEx(start, 0).second));
        piece.from = word.from;
        piece.until = word.until;
    }
    return piece;
}

Piece wordPiece(TypedView typed, bool exact) {
    while (typed.size() > 1 && typed.back() == '*') { // "ros*" is what begins with "ros"
        typed.remove_suffix(1);
        exact = false;
    }
    const Text text = plain(typed);
    if (!hasSigns(typed) && text.size() < LongestWord &&
        VIUFindWordEx(text, 0) == std::pair(size_t(0), text.size()))
        return exact ? equal(Piece::Word, text) : beginning(Piece::Word, text);
    Piece piece = patternOf(typed);
    piece.toEnd = exact;
    return piece;
}

Piece linePiece(TypedView typed) {
    typed = typed.substr(0, visible(plain(typed)).size());
    if (!hasSigns(typed) && typed.size() < LongestWord) return equal(Piece::Value, plain(typed));
    Piece piece = patternOf(typed);
    piece.whole = true;
    return piece;
}

// What stands in quotes is a piece of its own: in a copied text these stand between it and its neighbours. A
// sign beside them joins both: *"ini".
Criterion wordPieces(TypedView typed) {
    const auto isSign = [](char16_t c) { return (c & 0xFF) == '*' || (c & 0xFF) == '@'; };
    const auto endsWord = [&](char16_t c, char16_t next) {
        const bool areJoined = (c >= Quoted) == (next >= Quoted) || isSign(c) || isSign(next);
        return isBlank(c) || isBlank(next) || !areJoined;
    };
    Criterion criterion;
    while (!(typed = trimmed(typed)).empty()) {
        bool exact = typed[0] == '=';
        if (exact) typed.remove_prefix(1);
        TypedView word =
            typed.substr(0, size_t(std::ranges::adjacent_find(typed, endsWord) - typed.begin()) + 1);
        typed.remove_prefix(word.size());
        if (!trimmed(typed).empty() && word.back() == ',') { // "Rossi, Anna": the first word ends there
            word.remove_suffix(1);
            exact = true;
        }
        if (!trimmed(word).empty()) criterion.push_back(wordPiece(word, exact));
    }
    return criterion;
}

// ---- Comparisons, for all types

struct Bound { // the first entry that a typed value stands for, and the first behind these
    Bytes from, behind;
};

Bound days(int32_t first, int32_t next) {
    return {orderedNumber(first), orderedNumber(next)};
}

// Absent: nothing that anybody could have.
Answer<Bound> dateBound(const Text &text, const IntlFormats &formats) {
    if (text.starts_with("//")) {
        if (text.size() > 2 && !isBlank(uint8_t(text[2]))) return Fail::WrongCriterion;
        const int32_t today = SecondsToTypedValue(DateType, GetDateTime());
        return days(today, today + 1);
    }
    DateRec date = Intl_DateStrToDRec(text, formats);
    if (date.status == DateRec::None) return {};
    if (date.status == DateRec::Invalid) return Fail::NoDate;
    DateRec next = date;
    if (date.status != DateRec::Partial) {
        ++next.day;
    } else {
        ++(date.month ? next.month : next.year);
        for (DateRec *one : {&date, &next}) {
            one->day = 1;
            if (one->month == 0) one->month = 1;
        }
    }
    return days(Intl_DRecToDays(date), Intl_DRecToDays(next));
}

Answer<Bound> boundOf(TypedView typed, DataType type, const IntlFormats &formats) {
    const Text text = plain(trimmed(typed));
    Bytes entry;
    switch (type) {
    case DateType:
        return dateBound(text, formats);
    case TimeType: {
        const TimeRec time = Intl_TimeStrToTRec(text, formats);
        if (time.status == TimeRec::None) return {};
        if (time.status == TimeRec::Invalid) return Fail::NoTime;
        entry = orderedNumber(Intl_TRecToSeconds(time));
        break;
    }
    case NumberType: {
        // ">5 <50" is no number, though it has digits.
        if (typed.find_first_of(u"<>=\u00B2\u00B3\u00C9") != typed.npos || typed.find(u"...") != typed.npos)
            return Fail::NoNumber;
        const NumberRec record = Intl_NumStrToNRec(text, formats);
        double number = 0;
        if (record.status > NumberRec::None && record.text.empty()) return Fail::NoNumber;
        if (record.status == NumberRec::None || !TextToNumber(text, number, formats)) return {};
        entry = orderedNumber(number);
        break;
    }
    default:
        entry = weightsOf(text);
        return Bound{entry, behind(entry)};
    }
    return Bound{entry, entry + '\0'};
}

struct Comparison {
    TypedView from, to;                        // empty: no end on that side
    bool fromBehind = false, toBefore = false; // without the value itself
};

std::optional<Comparison> comparisonOf(TypedView typed, DataType type) {
    static constexpr struct {
        TypedView sign;
        bool up, self;
    } signs[] = {{u"<=", false, true},    {u">=", true, true},  {u"\u00B2", false, true},
                 {u"\u00B3", true, true}, {u"<", false, false}, {u">", true, false}};
    for (const auto &[sign, up, self] : signs) {
        if (!typed.starts_with(sign)) continue;
        const TypedView value = typed.substr(sign.size());
        return up ? Comparison{value, {}, !self, false} : Comparison{{}, value, false, !self};
    }
    for (const TypedView sign : {TypedView(u"..."), TypedView(u"\u00C9")}) {
        const size_t at = typed.find(sign);
        if (at == typed.npos) continue;
        const TypedView from = trimmed(typed.substr(0, at)), to = trimmed(typed.substr(at + sign.size()));
        // "Attendere..." is a text like others.
        if ((from.empty() || to.empty()) && (type == TextType || from.size() == to.size())) continue;
        return Comparison{from, to};
    }
    return {};
}

Answer<Criterion> compared(const Comparison &comparison, DataType type, const IntlFormats &formats) {
    Piece piece{Piece::Value};
    if (trimmed(comparison.from).empty() && trimmed(comparison.to).empty())
        return Criterion{{Piece::Nothing}};
    for (const bool up : {true, false}) {
        const TypedView typed = trimmed(up ? comparison.from : comparison.to);
        if (typed.empty()) continue;
        const Answer<Bound> bound = boundOf(typed, type, formats);
        if (bound.failed()) return bound.failure();
        if (!bound) return Criterion{{Piece::Nothing}};
        if (up)
            piece.from = comparison.fromBehind ? bound->behind : bound->from;
        else
            piece.until = comparison.toBefore ? bound->from : bound->behind;
    }
    return Criterion{piece};
}

std::optional<Piece::Kind> signOf(TypedView typed, DataType type) {
    if (typed == u"=" || typed == u"==") return Piece::Empty;
    if (typed == u"*") return Piece::NotEmpty;
    if (typed == u"!") return Piece::Duplicate;
    if (typed == u"?" && type != TextType) return Piece::Invalid;
    return {};
}

// ---- Patterns in texts

// All ways through the pattern at once: `at[i]`, its first i signs have been met up to here.
bool findPattern(const Piece &piece, std::string_view line) {
    const Bytes &pattern = piece.pattern;
    std::vector<char> at(pattern.size() + 1), next(pattern.size() + 1);
    std::pair<size_t, size_t> word{0, 0};
    for (size_t place = 0;; ++place) {
        if (place >= word.second) word = VIUFindWordEx(line, place);
        const bool inside = place > word.first && place < word.second;
        if (piece.whole ? place == 0 : !piece.atStart || !inside) at[0] = true;
        for (size_t i = 0; i < pattern.size(); ++i)
            if (at[i] && pattern[i] == AnyCharacters) at[i + 1] = true;
        if (at.back() && (piece.whole ? place == line.size() : !piece.toEnd || !inside)) return true;
        if (place == line.size()) return false;

        const Bytes &weight = weightOf(line[place]);
        const bool runs = piece.whole || !isBlank(uint8_t(line[place]));
        std::ranges::fill(next, 0);
        for (size_t i = 0; i < pattern.size(); ++i) {
            if (!at[i]) continue;
            if (pattern[i] == AnyCharacters)
                next[i] |= runs;
            else if (pattern[i] == OneCharacter)
                next[i + 1] |= runs;
            else if (pattern.compare(i, weight.size(), weight) == 0)
                next[i + weight.size()] = true;
        }
        at.swap(next);
    }
}

bool findPattern(const Piece &piece, const std::vector<FieldValue> &values) {
    for (const FieldValue &value : values) {
        size_t at = 0;
        for (Text line; GetTextLine(value.text.text, 1, at, line);)
            if (findPattern(piece, piece.whole ? visible(line) : line)) return true;
    }
    return false;
}

} // namespace

bool isQuote(char c) {
    return c == '"' || c == LeftQuote || c == RightQuote;
}

const Bytes &weightOf(char c) {
    static const auto weights = [] {
        std::array<Bytes, 256> all;
        for (int code = 0; code < 256; ++code) {
            const Bytes key = CollationKey(Text(1, char(code)));
            all[code] = key.substr(0, key.find('\1'));
        }
        return all;
    }();
    return weights[uint8_t(c)];
}

Answer<Criterion> parseCriterion(std::string_view text, DataType type, const IntlFormats &formats) {
    const Typed all = readTyped(text);
    TypedView typed = trimmed(all);
    if (typed.empty()) return Criterion();
    if (const auto sign = signOf(typed, type)) return Criterion{{*sign}};
    if (const auto comparison = comparisonOf(typed, type)) return compared(*comparison, type, formats);
    if (type != TextType) {
        while (typed.starts_with('='))
            typed.remove_prefix(1);
        return compared({typed, typed}, type, formats);
    }
    if (typed.starts_with(u"==")) return Criterion{linePiece(trimmed(typed.substr(2)))};
    return wordPieces(typed);
}

Criterion lineCriterion(std::string_view text, DataType type) {
    const auto isComparison = [](char c) { return c == '<' || c == '>' || c == '\xB2' || c == '\xB3'; };
    if (type != TextType || text.empty() || !isComparison(text[0])) return {};
    Typed line;
    for (const char c : text)
        line += char16_t(uint8_t(c) | Quoted);
    return {linePiece(line)};
}

Text criterionInFormats(DataType type, const IntlFormats &from, const IntlFormats &to,
                        std::string_view text) {
    if (type == TextType || type == ContainerType) return Text(text);
    static constexpr std::string_view signs = "<>=!?*\xB2\xB3\xC9", range = "...", today = "//";
    const auto signAt = [&](size_t at) -> size_t {
        for (const std::string_view sign : {range, today})
            if (text.substr(at).starts_with(sign)) return sign.size();
        return signs.find(text[at]) != signs.npos ? 1 : 0;
    };
    Text changed;
    for (size_t at = 0; at < text.size();) {
        size_t end = at;
        while (end < text.size() && signAt(end) == 0)
            ++end;
        if (end > at) changed += Intl_XlatString(type, from, to, text.substr(at, end - at));
        const size_t sign = end < text.size() ? signAt(end) : 0;
        changed += text.substr(end, sign);
        at = end + sign;
    }
    return changed;
}

bool holds(const Piece &piece, const std::vector<FieldValue> &values, DataType type) {
    if (piece.kind == Piece::Nothing) return false;
    if (piece.kind == Piece::Pattern) return findPattern(piece, values);
    return std::ranges::any_of(entriesOf(values, type),
                               [&](const auto &entry) { return isMeant(piece, entry); });
}

bool holds(const Criterion &criterion, const std::vector<FieldValue> &values, DataType type) {
    return std::ranges::all_of(criterion, [&](const Piece &piece) { return holds(piece, values, type); });
}

} // namespace records
