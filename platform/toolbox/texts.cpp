#include "platform/toolbox/texts.h"

#include "platform/toolbox/charsets.h"

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

namespace toolbox {

namespace {

// One character set: its characters, and for every character its code (0 where it has none).
struct CharacterSet {
    explicit CharacterSet(const char16_t (&upperHalf)[128]) : codes(std::make_unique<uint8_t[]>(0x10000)) {
        for (int code = 0; code < 256; ++code) {
            characters[code] = code < 128 ? char16_t(code) : upperHalf[code - 128];
            codes[characters[code]] = uint8_t(code);
        }
    }
    bool has(QChar c) const { return c.unicode() == 0 || codes[c.unicode()] != 0; }

    std::array<char16_t, 256> characters;
    std::unique_ptr<uint8_t[]> codes;
};

const CharacterSet &internalSet() {
    static const CharacterSet set(InternalCharacters);
    return set;
}

// Characters that look like others without being composed of them.
constexpr struct {
    char16_t character;
    const char *replacement;
} Lookalikes[] = {
    {0x00D7, "x"},  {0x00A6, "|"},  {0x00F0, "d"},  {0x00D0, "D"}, {0x00FE, "th"}, {0x00DE, "Th"},
    {0x2212, "-"},  {0x2010, "-"},  {0x2011, "-"},  {0x2032, "'"}, {0x2033, "\""}, {0x0142, "l"},
    {0x0141, "L"},  {0x0111, "d"},  {0x0110, "D"},  {0x2044, "/"}, {0x20A4, "L."}, {0x25CF, "*"},
    {0x2018, "'"},  {0x2019, "'"},  {0x201A, "'"},  {0x2039, "'"}, {0x203A, "'"},  {0x2013, "-"},
    {0x201C, "\""}, {0x201D, "\""}, {0x201E, "\""}, {0x2014, "-"},
};

void appendNearest(QChar c, const CharacterSet &set, Text &out) {
    // Hyphens and breaks that nobody sees, and accents that no letter of the set takes.
    if (c.category() == QChar::Other_Format || c.isMark()) return;
    for (const auto &lookalike : Lookalikes) {
        if (c.unicode() == lookalike.character) {
            out += lookalike.replacement;
            return;
        }
    }
    const QString parts = QString(c).normalized(QString::NormalizationForm_KD);
    bool found = false;
    for (QChar part : parts) {
        if (part.isMark()) continue;
        if (part == QChar(0x2044)) part = u'/';
        if (!set.has(part)) continue;
        out += char(set.codes[part.unicode()]);
        found = true;
    }
    if (!found) out += '?';
}

Text encode(QStringView text, const CharacterSet &set) {
    Text out;
    out.reserve(size_t(text.size()));
    for (qsizetype i = 0; i < text.size(); ++i) {
        const QChar c = text[i];
        if (c.isLowSurrogate() && i > 0 && text[i - 1].isHighSurrogate()) continue;
        if (set.has(c))
            out += char(set.codes[c.unicode()]);
        else
            appendNearest(c, set, out);
    }
    return out;
}

QString decode(std::string_view text, const CharacterSet &set) {
    QString out(qsizetype(text.size()), Qt::Uninitialized);
    std::transform(text.begin(), text.end(), out.begin(),
                   [&](char c) { return QChar(set.characters[uint8_t(c)]); });
    return out;
}

} // namespace

QString toQString(std::string_view text) {
    QString out = decode(text, internalSet());
    out.replace(u'\r', u'\n');
    return out;
}

Text toText(QStringView text) {
    // Accents typed as characters of their own join their letters.
    QString composed = text.toString().normalized(QString::NormalizationForm_C);
    composed.replace(QLatin1String("\r\n"), QLatin1String("\r"));
    for (QChar &c : composed) {
        if (c == u'\n' || c == QChar::LineSeparator || c == QChar::ParagraphSeparator) c = u'\r';
    }
    return encode(composed, internalSet());
}

Text MapText(std::string_view text, TextMapping mapping) {
    static const CharacterSet others[] = {CharacterSet(WindowsCharacters), CharacterSet(DosCharacters),
                                          CharacterSet(DosCharacters)};
    const CharacterSet &other = others[mapping / 2];
    const bool outwards = mapping % 2 == 0;
    return encode(decode(text, outwards ? internalSet() : other), outwards ? other : internalSet());
}

namespace {

// Letters of the internal set. A letter changes case only where the set has both forms.
struct Letters {
    Letters() {
        const CharacterSet &set = internalSet();
        for (int code = 0; code < 256; ++code) {
            const QChar c(set.characters[code]);
            letter[code] = c.isLetter();
            number[code] = c.isDigit();
            upper[code] = lower[code] = char(code);
            if (c.isLower() && set.has(c.toUpper()) && c.toUpper().toLower() == c)
                upper[code] = char(set.codes[c.toUpper().unicode()]);
            if (c.isUpper() && set.has(c.toLower())) lower[code] = char(set.codes[c.toLower().unicode()]);
        }
    }
    std::array<char, 256> upper, lower;
    std::array<bool, 256> letter, number;
};

const Letters &letters() {
    static const Letters table;
    return table;
}

} // namespace

Text VIUChangeCase(std::string_view text, LetterCase letterCase) {
    const Letters &table = letters();
    Text out(text);
    bool inWord = false;
    for (char &c : out) {
        const uint8_t code = uint8_t(c);
        const bool raise = letterCase == UpperCase || (letterCase == TitleCase && !inWord);
        c = raise ? table.upper[code] : table.lower[code];
        inWord = table.letter[code] || table.number[code];
    }
    return out;
}

Text UpperString(std::string_view text) {
    return VIUChangeCase(text, UpperCase);
}

namespace {

char straight(char c) {
    return c == LeftApostrophe || c == RightApostrophe ? '\'' : c;
}

// Weights of each character on three levels. Weight 1 ends a level, 2 is the lowest.
struct Weights {
    Weights() {
        const CharacterSet &set = internalSet();
        // Blank and control characters, then signs, digits and letters; within a kind by code.
        std::vector<std::pair<int, char16_t>> order;
        for (int code = 0; code < 256; ++code) {
            const QString base = baseOf(set.characters[code]);
            for (QChar c : base)
                order.emplace_back(kindOf(c), c.unicode());
        }
        std::sort(order.begin(), order.end());
        order.erase(std::unique(order.begin(), order.end()), order.end());
        for (int code = 0; code < 256; ++code) {
            const QChar c(set.characters[uint8_t(straight(char(code)))]);
            const QString base = baseOf(c);
            for (QChar part : base) {
                const auto place = std::lower_bound(order.begin(), order.end(),
                                                    std::pair(kindOf(part), char16_t(part.unicode())));
                primary[code] += char(2 + (place - order.begin()));
            }
            const QChar folded = c.toLower();
            // Any number that differs between the accents of one letter will do; the code in the set has it.
            const bool plain = base.size() == 1 && folded == base[0];
            secondary[code] = plain ? char(2) : char(std::max<int>(3, set.codes[folded.unicode()]));
            tertiary[code] = c.isUpper() ? 3 : 2;
        }
    }

    static int kindOf(QChar c) {
        if (c.isSpace() || c.unicode() < 32) return 0;
        return c.isLetter() ? 3 : c.isDigit() ? 2 : 1;
    }
    // The letters a character sorts with: "é" as e, "Æ" as ae; anything but a letter as itself.
    static QString baseOf(QChar c) {
        static constexpr std::pair<char16_t, const char *> joined[] = {
            {0x00E6, "ae"}, {0x0153, "oe"}, {0x00DF, "ss"}, {0x00F8, "o"}, {0x0131, "i"}, {0x0192, "f"}};
        c = c.toLower();
        for (const auto &[character, base] : joined) {
            if (c.unicode() == character) return QLatin1String(base);
        }
        if (c == QChar::Nbsp) return QStringLiteral(" ");
        if (!c.isLetter()) return c;
        QString base = QString(c).normalized(QString::NormalizationForm_KD);
        base.removeIf([](QChar part) { return part.isMark(); });
        return base.toLower();
    }

    std::array<Text, 256> primary;
    std::array<char, 256> secondary, tertiary;
};

// Appends one level; lowest weights at its end say nothing and are left out.
void appendLevel(Text &key, std::string_view text, const std::array<char, 256> &weights) {
    key += '\1';
    const size_t start = key.size();
    for (char c : text)
        key += weights[uint8_t(c)];
    while (key.size() > start && key.back() == 2)
        key.pop_back();
}

} // namespace

Text CollationKey(std::string_view text) {
    static const Weights weights;
    Text key;
    key.reserve(text.size() + 2);
    for (char c : text)
        key += weights.primary[uint8_t(c)];
    appendLevel(key, text, weights.secondary);
    appendLevel(key, text, weights.tertiary);
    while (!key.empty() && key.back() == 1)
        key.pop_back();
    return key;
}

int IUMagString(std::string_view a, std::string_view b) {
    return a == b ? 0 : CollationKey(a).compare(CollationKey(b));
}

bool EqualString(std::string_view a, std::string_view b) {
    const Letters &table = letters();
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [&](char x, char y) { return table.upper[uint8_t(x)] == table.upper[uint8_t(y)]; });
}

int IUMagIDString(std::string_view a, std::string_view b) {
    const auto plain = [&table = letters()](char c) { return table.upper[uint8_t(straight(c))]; };
    return std::ranges::equal(a, b, {}, plain, plain) ? 0 : 1;
}

std::string_view visible(std::string_view text) {
    while (!text.empty() && (uint8_t(text.back()) <= ' ' || text.back() == HardBlank))
        text.remove_suffix(1);
    return text;
}

Text NormalizeNameKey(std::string_view name) {
    Text key = UpperString(name);
    key.erase(std::unique(key.begin(), key.end(), [](char a, char b) { return a == ' ' && b == ' '; }),
              key.end());
    if (!key.empty() && key.back() == ' ') key.pop_back();
    return key;
}

std::pair<size_t, size_t> VIUFindWordEx(std::string_view text, size_t position) {
    const Letters &table = letters();
    const auto isNumber = [&](size_t i) { return i < text.size() && table.number[uint8_t(text[i])]; };
    const auto inWord = [&](size_t i) {
        if (isNumber(i) || table.letter[uint8_t(text[i])]) return true;
        // "1.234,56" is one word; an apostrophe always parts two, as in "l'arte".
        return (text[i] == '.' || text[i] == ',') && i > 0 && isNumber(i - 1) && isNumber(i + 1);
    };
    size_t start = std::min(position, text.size());
    while (start < text.size() && !inWord(start))
        ++start;
    size_t end = start;
    while (end < text.size() && inWord(end))
        ++end;
    while (start > 0 && start < end && inWord(start - 1))
        --start;
    return {start, end};
}

Text PStrTruncateEllipsis(std::string_view text, size_t maximum) {
    if (text.size() <= maximum) return Text(text);
    return Text(text.substr(0, maximum - std::min<size_t>(3, maximum))) + "...";
}

void PStrTrimTrailingBlanks(Text &text) {
    text.erase(text.find_last_not_of(' ') + 1);
}

void ReplaceAll(Text &text, std::string_view pattern, std::string_view replacement) {
    if (pattern.empty()) return;
    Text out;
    size_t from = 0;
    for (size_t at; (at = text.find(pattern, from)) != Text::npos; from = at + pattern.size())
        out.append(text, from, at - from).append(replacement);
    if (from > 0) text = out.append(text, from);
}

size_t CountTextLines(std::string_view text) {
    const size_t returns = size_t(std::count(text.begin(), text.end(), '\r'));
    return returns + (!text.empty() && text.back() != '\r');
}

bool GetTextLine(std::string_view text, int n, size_t &position, Text &line) {
    size_t start = position, end = 0;
    if (n > 0) {
        for (; n > 0; --n, start = end + 1) {
            if (start >= text.size()) {
                if (n == 1) position = EndOfLines;
                line.clear();
                return false;
            }
            end = std::min(text.find('\r', start), text.size());
            line = text.substr(start, end - start);
        }
    } else {
        if (position == 0) return false;
        end = std::min(position - 1, text.size());
        for (;; ++n, end = start - 1) {
            start = end == 0 ? 0 : text.rfind('\r', end - 1) + 1; // npos + 1 is 0
            if (n == 0) break;
            if (start == 0) return false;
        }
        line = text.substr(start, end - start);
    }
    position = end + 1;
    return true;
}

FoundLine FindLine(std::string_view line, Text &text, bool remove) {
    FoundLine found;
    for (size_t start = 0; start < text.size();) {
        const size_t end = std::min(text.find('\r', start), text.size());
        ++found.number;
        if (IUMagIDString(visible(line), visible(std::string_view(text).substr(start, end - start))) == 0) {
            found.start = start;
            if (remove) text.erase(start, end + 1 - start);
            return found;
        }
        start = end + 1;
    }
    return {};
}

Text BytesToLetterPairs(std::string_view bytes) {
    Text text = "\1";
    for (char c : bytes) {
        text += char('A' + (uint8_t(c) >> 4));
        text += char('A' + (c & 15));
    }
    return text;
}

bool LetterPairsToBytes(std::string_view text, Text &bytes, size_t size) {
    if (text.empty() || text[0] != 1 || text.size() % 2 == 0 || text.size() / 2 > size) return false;
    Text out;
    for (size_t i = 1; i < text.size(); i += 2)
        out += char((text[i] - 'A') * 16 + (text[i + 1] - 'A'));
    bytes = out;
    return true;
}

} // namespace toolbox
