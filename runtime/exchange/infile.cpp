#include "runtime/exchange/infile.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <filesystem>

namespace exchange {
namespace {

constexpr size_t BlockSize = 65536;
constexpr int EndOfText = 26; // old programs fill their last block with it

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

TextFile::TextFile(const std::string &path, bool quotes, char separator) : InFile(path) {
    if (bytes(Utf8Mark.size()) == Utf8Mark) m_first = int64_t(Utf8Mark.size());
    seek(std::max(m_first, size() - 128));
    const std::string last = bytes(128);
    endAt(size() - int64_t(last.size() - (last.find_last_not_of(char(EndOfText)) + 1)));
    rewind();
    m_feedsEndLines = !hasReturns(quotes, separator);
    rewind();
}

bool TextFile::hasReturns(bool quotes, char separator) {
    bool quoted = false, begins = true; // a value; after a quote that may be one of two as well
    for (int c = InFile::next(); c != End; c = InFile::next()) {
        if (quoted) {
            quoted = c != QuoteMark;
            begins = !quoted;
        } else if (c == '\r') {
            return true;
        } else if (quotes && begins && c == QuoteMark) {
            quoted = true;
        } else {
            begins = c == '\n' || c == separator || c == BetweenRepetitions || (begins && c == ' ');
        }
    }
    return false;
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
    constexpr int Lines = 20;
    constexpr int64_t Most = 1 << 18;
    TextFile file(path, true, ';');
    std::vector<int> semicolons(1), commas(1); // in each line
    bool quoted = false, onlyDecimals = true;
    int before = 0;
    while (file.position() < Most) {
        const int c = file.next();
        if (c == TextFile::End) break;
        if (c == QuoteMark) quoted = !quoted;
        if (!quoted && c == TextFile::LineEnd) {
            if (file.peek() == TextFile::End || semicolons.size() == Lines) break;
            semicolons.push_back(0);
            commas.push_back(0);
        }
        semicolons.back() += !quoted && c == ';';
        if (!quoted && c == BetweenValues) {
            ++commas.back();
            const int next = file.peek();
            onlyDecimals = onlyDecimals && before >= '0' && before <= '9' && next >= '0' && next <= '9';
        }
        before = c;
    }
    const auto isEven = [](const std::vector<int> &counts) {
        return counts[0] > 0 && std::ranges::count(counts, counts[0]) == std::ssize(counts);
    };
    return isEven(semicolons) && (onlyDecimals || !isEven(commas)) ? ';' : BetweenValues;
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
        while (at < text.size() && text[at] >= '0' && text[at] <= '9')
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

Cell numberCell(double number, Text shown) {
    char digits[40];
    std::snprintf(digits, sizeof digits, "%.15g", number);
    std::optional<Cell> cell = numberCell(Text(digits));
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
