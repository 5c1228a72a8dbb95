#include "platform/archive/text.h"

#include "platform/archive/archive.h"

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

// Most texts are as people type them: of two-byte letters they have only "à" and its like.
bool isTyped(std::string_view utf8) {
    return std::none_of(utf8.begin(), utf8.end(), [](char c) {
        const auto byte = static_cast<unsigned char>(c);
        return byte >= 0xc2 && byte != 0xc3;
    });
}

std::string typed(std::string_view utf8) {
    return asTyped(QString::fromUtf8(utf8.data(), qsizetype(utf8.size()))).toStdString();
}

void appendUtf8(std::string &text, char32_t c) {
    const QByteArray bytes = QString::fromUcs4(&c, 1).toUtf8();
    text.append(bytes.constData(), bytes.size());
}

// In lower case and without accents.
std::string letters(std::string_view utf8) {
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
    return key;
}

} // namespace

QString asTyped(const QString &text) {
    const auto isKey = [](QChar c) { return c < QChar(0x80) || (c >= QChar(0xc0) && c <= QChar(0xff)); };
    if (std::all_of(text.begin(), text.end(), isKey)) return text;
    QString result = text.normalized(QString::NormalizationForm_C);
    const auto isUnseen = [&](QChar c) { return !isKey(c) && c.category() == QChar::Other_Format; };
    result.removeIf(isUnseen);
    for (QChar &c : result) {
        if (isKey(c)) continue;
        if (QStringView(u"‘’ʼ").contains(c)) c = '\'';
        if (c.category() == QChar::Separator_Space) c = ' ';
    }
    return result;
}

Pattern::Pattern(std::string_view utf8, char32_t escape) {
    const std::string text = typed(utf8);
    const char *at = text.data(), *end = at + text.size();
    while (at < end) {
        const char32_t c = next(at, end);
        if (escape && c == escape && at < end)
            symbols_ += lowerCase(next(at, end));
        else
            symbols_ += c == '%' ? anyText : c == '_' ? anyCharacter : lowerCase(c);
    }
}

bool Pattern::matches(std::string_view utf8) const {
    return matchesTyped(isTyped(utf8) ? utf8 : typed(utf8));
}

bool Pattern::matchesTyped(std::string_view utf8) const {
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
    std::string key = letters(isTyped(utf8) ? utf8 : typed(utf8));
    // Texts that differ in these alone still come one after the other, each with its like.
    key.append(1, '\1').append(utf8);
    return key;
}

} // namespace archive
