// What stands in an index for a value.
#include "runtime/records/indexes.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace records {
namespace {

constexpr size_t LongestEntry = 200;
constexpr size_t LongestText = 100; // characters of a text that count

Bytes keyOf(std::string_view text) {
    return CollationKey(VIUChangeCase(text, LowerCase));
}

Bytes textEntry(std::string_view text) {
    return keyOf(visible(text).substr(0, LongestText)).substr(0, LongestEntry);
}

void addLine(IndexEntries &entries, std::string_view line) {
    const Bytes whole = textEntry(line);
    if (whole.empty()) return;
    entries.push_back({whole, IndexEntry::Value});
    for (size_t at = 0; at < line.size();) {
        const auto [start, end] = VIUFindWordEx(line, at);
        if (start == end) break;
        const bool isAll = start == 0 && end == line.size();
        entries.push_back({isAll ? whole : textEntry(line.substr(start, end - start)), IndexEntry::Word});
        at = end;
    }
}

} // namespace

Bytes orderedNumber(double number) {
    if (number == 0) number = 0; // -0 is 0
    uint64_t bits = std::bit_cast<uint64_t>(number);
    bits = bits >> 63 ? ~bits : bits | uint64_t(1) << 63;
    return ByteWriter().u32(uint32_t(bits >> 32)).u32(uint32_t(bits)).bytes();
}

Bytes indexEntry(const FieldValue &value, DataType type) {
    const Text &text = value.text.text;
    const IntlFormats &formats = value.home ? value.home->formats() : SystemFormats();
    if (visible(text).empty()) return {};
    double number = 0;
    int32_t whole = 0;
    switch (type) {
    case NumberType:
        return TextToNumber(text, number, formats) && !std::isnan(number)
                   ? engine::element(orderedNumber(number))
                   : Bytes();
    case DateType:
        return TextToDate(text, whole, formats) ? engine::element(orderedNumber(whole)) : Bytes();
    case TimeType:
        return TextToTime(text, whole, formats) ? engine::element(orderedNumber(whole)) : Bytes();
    case TextType:
        return engine::element(textEntry(text));
    case ContainerType:
        break;
    }
    return {};
}

Bytes wholeEntry(const FieldValue &value, DataType type) {
    return type == TextType ? keyOf(visible(value.text.text)) : indexEntry(value, type);
}

bool isShared(std::string_view entry) {
    return entry.size() >= LongestText;
}

void eachLineEntry(const FieldValue &value, DataType type, const std::function<void(const Bytes &)> &use) {
    size_t at = 0;
    for (FieldValue line = value; GetTextLine(value.text.text, 1, at, line.text.text);)
        if (const Bytes entry = wholeEntry(line, type); !entry.empty()) use(entry);
}

IndexEntries entriesOf(const std::vector<FieldValue> &values, DataType type) {
    IndexEntries entries;
    for (const FieldValue &value : values) {
        if (value.isEmpty()) continue;
        if (type != TextType) {
            const Bytes entry = indexEntry(value, type);
            entries.push_back(entry.empty() ? IndexEntry{OtherValue}
                                            : IndexEntry{entry.substr(1), IndexEntry::Value});
            continue;
        }
        // Every line of a text counts by itself.
        size_t at = 0;
        for (Text line; GetTextLine(value.text.text, 1, at, line);)
            addLine(entries, line);
    }
    if (entries.empty()) return {{NoValue}};
    if (entries.size() == 1) return entries;
    std::ranges::sort(entries, {}, &IndexEntry::text);
    size_t last = 0;
    for (size_t at = 1; at < entries.size(); ++at) {
        if (entries[at].text == entries[last].text)
            entries[last].kind |= entries[at].kind;
        else if (++last != at)
            entries[last] = std::move(entries[at]);
    }
    entries.resize(last + 1);
    return entries;
}

bool isMeant(const Piece &piece, const IndexEntry &entry) {
    switch (piece.kind) {
    case Piece::Empty:
        return entry.text == NoValue;
    case Piece::Invalid:
        return entry.text == OtherValue;
    case Piece::NotEmpty:
        return entry.text != NoValue;
    case Piece::Duplicate:
        return entry.kind & IndexEntry::Value;
    default: {
        const int wanted = piece.kind == Piece::Value ? IndexEntry::Value : IndexEntry::Word;
        return entry.kind & wanted && entry.text >= piece.from &&
               (piece.until.empty() || entry.text < piece.until);
    }
    }
}

} // namespace records
