#include "platform/archive/text.h"

#include <QString>

namespace archive {
namespace {

// Beyond every Unicode character.
constexpr char32_t anyText = 0x110000, anyCharacter = 0x110001;

char32_t lowerCase(char32_t c) {
    if (c < 0x80) return c >= 'A' && c <= 'Z' ? c + 32 : c;
    return QChar::toCaseFolded(c);
}

// Takes one character off the front. Bytes that are no UTF-8 count as one character each.
char32_t next(const char *&at, const char *end) {
    const auto first = static_cast<unsigned char>(*at++);
    if (first < 0xc0) return first;
    const int more = first >= 0xf0 ? 3 : first >= 0xe0 ? 2 : 1;
    if (end - at < more) return first;
    char32_t c = first & (0x3f >> more);
    for (int i = 0; i < more; ++i) {
        const auto byte = static_cast<unsigned char>(at[i]);
        if ((byte & 0xc0) != 0x80) return first;
        c = c << 6 | (byte & 0x3f);
    }
    at += more;
    return c;
}

char32_t baseLetter(char32_t c) {
    const QString parts = QChar::decomposition(c);
    return parts.isEmpty() || QChar::decompositionTag(c) != QChar::Canonical ? c
                                                                             : baseLetter(parts[0].unicode());
}

void appendUtf8(std::string &text, char32_t c) {
    const QByteArray bytes = QString::fromUcs4(&c, 1).toUtf8();
    text.append(bytes.constData(), bytes.size());
}

} // namespace

Pattern::Pattern(std::string_view utf8, char32_t escape) {
    const char *at = utf8.data(), *end = at + utf8.size();
    while (at < end) {
        const char32_t c = next(at, end);
        if (escape && c == escape && at < end)
            symbols_ += lowerCase(next(at, end));
        else
            symbols_ += c == '%' ? anyText : c == '_' ? anyCharacter : lowerCase(c);
    }
}

bool Pattern::matches(std::string_view utf8) const {
    const char *at = utf8.data(), *end = at + utf8.size();
    size_t symbol = 0;
    // After a failure the last % takes one character more.
    size_t afterAny = std::u32string::npos;
    const char *retry = nullptr;
    while (at < end) {
        if (symbol < symbols_.size() && symbols_[symbol] == anyText) {
            afterAny = ++symbol;
            if (afterAny == symbols_.size()) return true;
            retry = at;
            continue;
        }
        const char32_t c = lowerCase(next(at, end));
        if (symbol < symbols_.size() && (symbols_[symbol] == c || symbols_[symbol] == anyCharacter)) {
            ++symbol;
            continue;
        }
        if (!retry) return false;
        next(retry, end);
        at = retry;
        symbol = afterAny;
    }
    while (symbol < symbols_.size() && symbols_[symbol] == anyText)
        ++symbol;
    return symbol == symbols_.size();
}

std::string sortKey(std::string_view utf8) {
    std::string key;
    key.reserve(2 * utf8.size() + 1);
    const char *at = utf8.data(), *end = at + utf8.size();
    while (at < end) {
        const char32_t c = next(at, end);
        if (c < 0x80)
            key += static_cast<char>(lowerCase(c));
        else
            appendUtf8(key, lowerCase(baseLetter(c)));
    }
    // Texts that differ in these alone still come one after the other, each with its like.
    return key.append(1, '\1').append(utf8);
}

} // namespace archive
