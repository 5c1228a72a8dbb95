#include "runtime/exchange/characters.h"

#include <algorithm>

namespace exchange {
namespace {

bool isAscii(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return uint8_t(c) < 0x80; });
}

// Of the character that begins with this byte; 0 for one that begins none.
size_t lengthFrom(uint8_t first) {
    if (first < 0x80) return 1;
    if (first < 0xC2 || first > 0xF4) return 0;
    return first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
}

bool isInRange(uint8_t first,
               uint8_t second) { // no overlong forms, no halves of pairs, nothing beyond the last plane
    switch (first) {
    case 0xE0:
        return second >= 0xA0;
    case 0xED:
        return second < 0xA0;
    case 0xF0:
        return second >= 0x90;
    case 0xF4:
        return second < 0x90;
    default:
        return true;
    }
}

// Line by line, as toText() would make every line end a CR.
Text fromUtf8(std::string_view bytes) {
    const QString text = QString::fromUtf8(bytes.data(), qsizetype(bytes.size()));
    Text result;
    qsizetype start = 0;
    for (qsizetype i = 0; i <= text.size(); ++i) {
        if (i < text.size() && text[i] != u'\n' && text[i] != u'\r') continue;
        result += toText(QStringView(text).sliced(start, i - start));
        if (i < text.size()) result += char(text[i].unicode());
        start = i + 1;
    }
    return result;
}

std::string toUtf8(std::string_view text) {
    std::string result;
    for (size_t start = 0; start <= text.size();) {
        const size_t end = std::min(text.find('\r', start), text.size());
        result += toQString(text.substr(start, end - start)).toStdString();
        if (end < text.size()) result += '\r';
        start = end + 1;
    }
    return result;
}

} // namespace

Text fromSet(std::string_view bytes, CharacterSet set) {
    if (isAscii(bytes)) return Text(bytes);
    switch (set) {
    case DosSet:
        return MapText(bytes, FromDos);
    case InternalSet:
        return Text(bytes);
    case WorksheetSet:
        return MapText(bytes, FromSpreadsheet);
    case Utf8Set:
        return fromUtf8(bytes);
    default:
        return MapText(bytes, FromWindows);
    }
}

std::string toSet(std::string_view text, CharacterSet set) {
    if (isAscii(text)) return std::string(text);
    switch (set) {
    case DosSet:
        return MapText(text, ToDos);
    case InternalSet:
        return std::string(text);
    case WorksheetSet:
        return MapText(text, ToSpreadsheet);
    case Utf8Set:
        return toUtf8(text);
    default:
        return MapText(text, ToWindows);
    }
}

bool isUtf8Text(std::string_view bytes) {
    size_t whole = 0, broken = 0; // characters beyond ASCII; some programs cut one in half
    for (size_t i = 0; i < bytes.size();) {
        const auto first = uint8_t(bytes[i]);
        const size_t length = lengthFrom(first);
        size_t k = 1;
        for (; k < length && i + k < bytes.size(); ++k) {
            const auto next = uint8_t(bytes[i + k]);
            if ((next & 0xC0) != 0x80 || (k == 1 && !isInRange(first, next))) break;
        }
        const bool isWhole = length > 0 && (k == length || i + k == bytes.size());
        broken += !isWhole;
        whole += isWhole && k > 1;
        i += k;
    }
    return whole > broken;
}

} // namespace exchange
