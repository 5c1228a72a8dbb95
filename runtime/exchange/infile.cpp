#include "runtime/exchange/infile.h"

#include "platform/toolbox/numbers.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <filesystem>

namespace exchange {
namespace {

constexpr size_t BlockSize = 65536;
constexpr int EndOfText = 26; // old programs fill their last block with it

bool isDigit(int c) {
    return c >= '0' && c <= '9';
}

Failure openingFailure(const std::string &path, int error) {
    const Text name = toText(QString::fromStdString(std::filesystem::path(path).filename()));
    switch (error) {
    case ENOENT:
    case ENOTDIR:
        return {Fail::NoFile, {}, name};
    case EMFILE:
    case ENFILE:
        return {Fail::TooManyFiles, {}, name};
    case EACCES:
        return {Fail::CannotOpenFile, {}, name};
    default:
        return {Fail::FileInUse, {}, name};
    }
}

} // namespace

InFile::InFile(const std::string &path) : m_file(nullptr, std::fclose) {
    std::error_code error;
    const auto kind = std::filesystem::status(path, error).type();
    const bool regular = kind == std::filesystem::file_type::regular;
    if (regular) m_file.reset(std::fopen(path.c_str(), "rb"));
    if (!m_file) {
        const bool missing = kind == std::filesystem::file_type::not_found;
        m_failure = openingFailure(path, regular ? errno : missing ? ENOENT : EISDIR);
        return;
    }
    std::setvbuf(m_file.get(), nullptr, _IONBF, 0);
    m_size = int64_t(std::filesystem::file_size(path, error));
    if (error) m_size = 0;
}

bool InFile::refill() {
    const int64_t start = m_start + int64_t(m_block.size());
    const auto wanted = size_t(std::clamp<int64_t>(m_size - start, 0, BlockSize));
    if (wanted == 0 || m_failure) return false;
    m_start = start;
    m_at = 0;
    m_block.resize(wanted);
    m_block.resize(std::fread(m_block.data(), 1, wanted, m_file.get()));
    if (m_block.size() < wanted) m_failure = Fail::FileInUse; // it was there when the file was opened
    return !m_block.empty();
}

std::string InFile::bytes(size_t count) {
    std::string result;
    while (result.size() < count && peek() != End) {
        const size_t part = std::min(count - result.size(), m_block.size() - m_at);
        result.append(m_block, m_at, part);
        m_at += part;
    }
    return result;
}

uint16_t InFile::word() {
    const int low = next(), high = next();
    return high == End ? uint16_t(0) : uint16_t(low | high << 8);
}

void InFile::seek(int64_t position) {
    if (!m_block.empty() && position >= m_start && position <= m_start + int64_t(m_block.size())) {
        m_at = size_t(position - m_start);
        return;
    }
    m_block.clear();
    m_at = 0;
    m_start = position;
    if (m_file && std::fseek(m_file.get(), long(position), SEEK_SET) != 0) m_failure = Fail::FileInUse;
}

void InFile::endAt(int64_t size) {
    m_size = size;
    m_block.clear();
}

// ---- Texts

TextFile::TextFile(const std::string &path, bool quotes) : InFile(path) {
    if (bytes(Utf8Mark.size()) == Utf8Mark) m_first = int64_t(Utf8Mark.size());
    seek(std::max(m_first, size() - 128));
    const std::string last = bytes(128);
    endAt(size() - int64_t(last.size() - (last.find_last_not_of(char(EndOfText)) + 1)));
    rewind();
    if (quotes)
        skipSeparatorLine();
    else
        m_feedsEndLines = !hasReturns();
    rewind();
}

void TextFile::skipSeparatorLine() {
    constexpr std::string_view Start = "sep=";
    const std::string start = bytes(Start.size() + 1);
    if (!start.starts_with(Start) || (start.back() != ';' && start.back() != BetweenValues)) return;
    if (peek() != LineEnd && peek() != End) return;
    next();
    m_separator = start.back();
    m_first = position();
}

bool TextFile::hasReturns() {
    int c = InFile::next();
    while (c != End && c != '\r')
        c = InFile::next();
    return c == '\r';
}

int TextFile::next() {
    const int c = InFile::next();
    if (c == '\r') {
        if (InFile::peek() == '\n') InFile::next();
        return LineEnd;
    }
    if (c == '\n') return m_feedsEndLines ? LineEnd : BreakInValue;
    return c;
}

int TextFile::peek() {
    const int c = InFile::peek();
    if (c == '\r') return LineEnd;
    if (c == '\n') return m_feedsEndLines ? LineEnd : BreakInValue;
    return c;
}

std::string TextFile::line() {
    std::string result;
    for (int c = next(); c != LineEnd && c != End; c = next())
        if (result.size() < LongestValue) result += char(c);
    return result;
}

void TextFile::skipLine() {
    for (int c = next(); c != LineEnd && c != End;)
        c = next();
}

char separatorOfValues(const std::string &path) {
    constexpr int Judged = 100; // lines that are not blank
    constexpr int64_t Most = 1 << 18;
    TextFile file(path, true);
    if (file.toldSeparator()) return file.toldSeparator();
    int lines = 0, withSemicolons = 0;
    bool semicolonsAlone = false, commasAlone = false; // in one line at least
    while (lines < Judged && file.position() < Most && file.peek() != TextFile::End) {
        bool quoted = false, semicolon = false, comma = false, isBlank = true;
        for (int c = file.next(), before = TextFile::LineEnd;
             c != TextFile::End && (quoted || c != TextFile::LineEnd) && file.position() < Most;
             c = file.next()) {
            // Behind a letter or digit they are inches: 24".
            const bool opens = before == TextFile::LineEnd || before == ';' || before == BetweenValues;
            if (c == QuoteMark) quoted = !quoted && (opens || before == QuoteMark);
            semicolon |= !quoted && c == ';';
            comma |= !quoted && c == BetweenValues;
            isBlank = false;
            if (c != ' ') before = c;
        }
        lines += !isBlank;
        withSemicolons += semicolon;
        semicolonsAlone |= semicolon && !comma;
        commasAlone |= comma && !semicolon;
    }
    return 2 * withSemicolons > lines && (semicolonsAlone || !commasAlone) ? ';' : BetweenValues;
}

// ---- Values

namespace {

// "-12.5E3": its parts, when the text is such a number and nothing else.
struct Written {
    bool negative = false;
    std::string digits; // without the point
    int64_t point = 0;  // its place among them
};
std::optional<Written> written(std::string_view text) {
    Written number;
    size_t at = 0;
    const auto sign = [&] {
        const bool minus = at < text.size() && text[at] == '-';
        if (at < text.size() && (minus || text[at] == '+')) ++at;
        return minus;
    };
    const auto digits = [&] {
        const size_t start = at;
        while (at < text.size() && isDigit(text[at]))
            ++at;
        return text.substr(start, at - start);
    };
    number.negative = sign();
    number.digits = digits();
    number.point = int64_t(number.digits.size());
    if (at < text.size() && text[at] == '.') {
        ++at;
        number.digits += digits();
    }
    if (number.digits.empty()) return {};
    if (at < text.size() && (text[at] == 'E' || text[at] == 'e')) {
        ++at;
        const bool down = sign();
        const std::string_view exponent = digits();
        if (exponent.empty() || exponent.size() > 3) return {};
        const int by = std::stoi(std::string(exponent));
        number.point += down ? -by : by;
    }
    return at == text.size() ? std::optional(number) : std::nullopt;
}

// "-1.234.567,8" without what parts its thousands, and with a decimal point.
std::string withoutGroups(std::string_view text, char decimal, char thousands) {
    const size_t end = std::min(text.find(decimal), text.size());
    std::string whole(text.substr(0, end));
    const size_t first = whole.starts_with('-') || whole.starts_with('+');
    bool isGrouped = (end - first) % 4 != 0;
    for (size_t at = first; at < end && isGrouped; ++at)
        isGrouped = (end - at) % 4 == 0 ? whole[at] == thousands : isDigit(whole[at]);
    if (isGrouped) std::erase(whole, thousands);
    return end == text.size() ? whole : whole + '.' + std::string(text.substr(end + 1));
}

// "$1,234.50", "€ 1.234" and "-12,50 €" without the sign, which nobody but the amount itself explains: what
// stands before three digits at its end parts thousands, unless the whole begins with 0, or it is a comma in
// euros: fuel costs € 1,859.
std::string usualAmount(std::string text, size_t sign) {
    const bool isEuro = text[sign] == Currencies.back();
    text.erase(sign, 1);
    while (sign < text.size() && text[sign] == ' ')
        text.erase(sign, 1);
    while (sign > 0 && text[sign - 1] == ' ')
        text.erase(--sign, 1);
    if (text.find_first_of(Currencies) != text.npos) return {};
    if (sign > 0 && sign < text.size() && isDigit(text[sign - 1]) && isDigit(text[sign])) return {};
    const size_t first = text.find_first_of(".,"), last = text.find_last_of(".,");
    char decimal = '.';
    if (last != text.npos) {
        const size_t end = std::min(text.find_first_not_of("0123456789", last + 1), text.size());
        const size_t begin = std::min(text.find_first_of("0123456789"), last);
        const bool alone = first == last && end - last == 4 && text[begin] != '0' && begin < last &&
                           !(isEuro && text[last] == ',');
        const bool repeated = first != last && text[first] == text[last];
        decimal = (text[last] == '.') != (alone || repeated) ? '.' : ',';
    }
    return usualNumber(text, decimal, decimal == '.' ? ',' : '.');
}

Text plainText(Written number) {
    std::string &digits = number.digits;
    if (number.point < 0) digits.insert(0, size_t(-number.point), '0');
    number.point = std::max<int64_t>(number.point, 0);
    if (digits.size() < size_t(number.point)) digits.resize(size_t(number.point), '0');
    std::string whole = digits.substr(0, size_t(number.point)), rest = digits.substr(size_t(number.point));
    whole.erase(0, std::min(whole.find_first_not_of('0'), whole.size()));
    rest.erase(rest.find_last_not_of('0') + 1);
    if (whole.empty()) whole = "0";
    const std::string point = rest.empty() ? "" : std::string(1, SystemFormats().decimalSeparator);
    return (number.negative && whole + rest != "0" ? "-" : "") + whole + point + rest;
}

} // namespace

std::optional<Cell> numberCell(const Text &text) {
    const std::optional<Written> number = written(text);
    if (!number) return {};
    return Cell{{NumberType, {plainText(*number), {}, {}}}, text};
}

std::string usualNumber(std::string_view text, char decimal, char thousands) {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    text.remove_suffix(text.size() - (text.find_last_not_of(' ') + 1));
    if (const size_t sign = text.find_first_of(Currencies); sign != text.npos)
        return usualAmount(std::string(text), sign);
    if (text.find_first_not_of("0123456789+-.(") == 0) return {}; // most texts, at once
    const bool brackets = text.size() > 2 && text.front() == '(' && text.back() == ')';
    const bool behind = text.size() > 1 && text.back() == '-' && isDigit(text[text.size() - 2]);
    if (brackets) text.remove_prefix(1);
    if (brackets || behind) text.remove_suffix(1);
    if ((brackets || behind) && !isDigit(text.front())) return {};
    const std::string number = withoutGroups(text, decimal, thousands);
    if (!written(number)) return {};
    return (brackets || behind ? "-" : "") + number;
}

std::optional<FieldValue> signedNumber(const Text &text, const IntlFormats &formats) {
    const bool isAmount = text.find_first_of(Currencies) != text.npos;
    if (!isAmount && text.find_first_of(")-eE", 1) == text.npos) return {};
    const std::string number = usualNumber(text, formats.decimalSeparator, formats.thousandsSeparator);
    const std::optional<Cell> cell = numberCell(number);
    if (!cell) return {};
    double meant = 0, typed = 0;
    if (isAmount && TextToNumber(text, typed, formats) &&
        TextToNumber(cell->value.text.text, meant, SystemFormats()) && typed == meant)
        return {}; // the field reads it so too
    return cell->value;
}

Cell numberCell(double number, Text shown) {
    std::optional<Cell> cell = numberCell(digitsOf(number));
    if (!cell) return textCell(std::move(shown)); // not a number
    cell->shown = std::move(shown);
    return *cell;
}

int32_t usualDayZero() {
    static const int32_t day = Intl_DRecToDays({12, 30, 1899, DateRec::Good});
    return day;
}

int32_t dayOf(double number, int32_t dayZero) {
    constexpr int LeapDay = 60;
    const auto day = int32_t(std::clamp(std::floor(number), 0.0, 3e6));
    return dayZero + day + (dayZero == usualDayZero() && day < LeapDay);
}

int32_t secondsOf(double number) {
    constexpr double Day = 86400;
    return int32_t(std::lround((number - std::floor(number)) * Day)) % int32_t(Day);
}

Cell typedCell(DataType type, int32_t value, Text shown) {
    return {{type, {Intl_IntToStr(type, value, SystemFormats()), {}, {}}}, std::move(shown)};
}

} // namespace exchange
