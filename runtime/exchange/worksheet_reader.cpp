// WKS and WK1: a binary worksheet of typed cells.
#include "runtime/exchange/sheet.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace exchange {
namespace {

enum Opcode {
    Begin = 0,
    End = 1,
    Range = 6,
    Window = 7,
    Blank = 12,
    Integer = 13,
    Number = 14,
    Label = 15,
    Formula = 16
};
enum FormatType { Fixed = 0x00, Scientific = 0x10, Currency = 0x20, Percent = 0x30, Commas = 0x40 };
enum Format {
    FirstSpecial = 0x50,
    NoDefault = 0x6D,
    General = 0x71,
    FirstDate = 0x72,
    LastDate = 0x74,
    FirstMoment = 0x77,
    LastMoment = 0x7C,
    Default = 0x7F
};
enum Code : uint8_t { EndOfFormula = 3, IntegerFollows = 5, DateFunction = 0x36, TimeFunction = 0x40 };

// ---- Numbers as the sheet showed them, with a point and commas

// Half up, on the digits. `text` has no sign and always a point.
Text rounded(Text text, size_t decimals) {
    const size_t point = text.find('.');
    if (text.size() - point - 1 <= decimals) return text.append(decimals - (text.size() - point - 1), '0');
    bool up = text[point + 1 + decimals] >= '5';
    text.resize(point + 1 + decimals);
    for (size_t at = text.size(); up && at > 0; --at) {
        char &digit = text[at - 1];
        if (digit == '.') continue;
        up = digit == '9';
        digit = up ? '0' : char(digit + 1);
    }
    if (up) text.insert(0, 1, '1');
    return text;
}

Text withDecimals(Text text, int format, int exponent) {
    const int type = format & 0x70;
    int decimals = format & 0x0F;
    if (type & Scientific) decimals = std::max(0, decimals - exponent);
    if (type == Percent) decimals += 2; // 12 % is a value of 0.12
    if (type == Scientific) decimals = std::max(0, decimals - exponent);
    const bool negative = text.starts_with('-');
    text.erase(0, negative);
    if (text.find('.') == text.npos) text += '.';
    text = rounded(std::move(text), size_t(decimals));
    if (type == Currency || type == Commas)
        for (int64_t at = int64_t(text.find('.')) - 3; at > 0; at -= 3)
            text.insert(size_t(at), 1, ',');
    if (text.ends_with('.')) text.pop_back();
    return (type == Currency ? SystemCurrency().symbol : Text()) + (negative ? "-" : "") + text;
}

class WorksheetReader : public SheetReader {
public:
    explicit WorksheetReader(const ReaderOptions &options) : m_options(options), m_file(options.path) {}

    const Failure &failure() const { return m_file.failure(); }
    double done() const override { return m_file.done(); }

private:
    bool begin() override {
        constexpr int OldestVersion = 1028, NewestVersion = 1030;
        m_file.seek(0);
        m_default = NoDefault;
        const int opcode = m_file.word(), length = m_file.word(), version = m_file.word();
        return m_file.peek() != InFile::End && opcode == Begin && length == 2 && version >= OldestVersion &&
               version <= NewestVersion;
    }

    Answer<SheetCell> nextCell() override {
        while (m_file.peek() != InFile::End) {
            const int opcode = m_file.word();
            const std::string data = m_file.bytes(m_file.word());
            if (opcode == End) break;
            if (opcode == Range && data.size() >= 8)
                m_declaredFirst = std::max(0, int(int16_t(wordAt(data, 0))));
            if (opcode == Window && data.size() > 4) m_default = uint8_t(data[4]) & 0x7F;
            if (opcode < Blank || opcode > Formula || data.size() < 5) continue;
            m_format = uint8_t(data[0]) & 0x7F;
            if (m_format == Default && m_default != NoDefault) m_format = m_default;
            return SheetCell{wordAt(data, 3), wordAt(data, 1), cell(opcode, data.substr(5))};
        }
        return m_file.failure();
    }

    static int wordAt(std::string_view data, size_t at) {
        return at + 2 <= data.size() ? uint8_t(data[at]) | uint8_t(data[at + 1]) << 8 : 0;
    }

    static double realAt(std::string_view data) {
        uint64_t bits = 0;
        for (size_t i = 0; i < 8 && i < data.size(); ++i)
            bits |= uint64_t(uint8_t(data[i])) << (8 * i);
        return std::bit_cast<double>(bits);
    }

    Cell cell(int opcode, const std::string &data) const {
        switch (opcode) {
        case Integer:
            return number(int16_t(wordAt(data, 0)));
        case Number:
            return number(realAt(data));
        case Label:
            return label(data);
        case Formula:
            return constant(data).value_or(number(realAt(data)));
        default:
            return {};
        }
    }

    Cell label(std::string text) const {
        text.resize(std::min(text.find('\0'), text.size()));
        if (!text.empty() && std::string_view("'\"^").find(text[0]) != std::string_view::npos)
            text.erase(0, 1);
        return textCell(fromSet(text, m_options.characters));
    }

    // A date or a time made of three whole numbers.
    std::optional<Cell> constant(const std::string &data) const {
        const std::string code = data.size() == 21 && wordAt(data, 8) == 11 ? data.substr(10) : std::string();
        if (code.empty() || code[0] != IntegerFollows || code[3] != IntegerFollows ||
            code[6] != IntegerFollows || code[10] != EndOfFormula)
            return {};
        const auto part = [&](int i) { return int16_t(wordAt(code, size_t(3 * i + 1))); };
        if (code[9] == DateFunction && part(1) >= 1 && part(1) <= 12 && part(2) >= 1 && part(2) <= 31 &&
            part(0) >= 0 && part(0) < 10000) {
            const auto year = int16_t(part(0) < 500 ? part(0) + 1900 : part(0));
            return typed(DateType, Intl_DRecToDays({part(1), part(2), year, DateRec::Good}));
        }
        if (code[9] != TimeFunction) return {};
        return typed(TimeType, part(0) * 3600 + part(1) * 60 + part(2));
    }

    Cell typed(DataType type, int32_t value) const {
        return typedCell(type, value, Intl_IntToStr(type, value, m_options.formats));
    }

    Cell number(double number) const {
        if (!std::isfinite(number)) return textCell(std::signbit(number) ? "NA" : "ERR");
        const bool moment = m_format >= FirstMoment && m_format <= LastMoment;
        if (isDay(number) && moment && (number < 1 || number != std::floor(number)))
            return typed(TimeType, secondsOf(number));
        if (isDay(number) && (moment || (m_format >= FirstDate && m_format <= LastDate)))
            return typed(DateType, dayOf(number));
        Cell cell = numberCell(number, {});
        Text text = cell.value.text.text;
        std::ranges::replace(text, SystemFormats().decimalSeparator, '.');
        const double size = std::abs(number);
        const int exponent =
            size != 0 && (size >= 1e15 || size < 1e-4) ? int(std::floor(std::log10(size))) : 0;
        if (m_format < FirstSpecial) text = withDecimals(std::move(text), m_format, exponent);
        for (char &c : text)
            c = c == ','   ? m_options.formats.thousandsSeparator
                : c == '.' ? m_options.formats.decimalSeparator
                           : c;
        cell.shown = std::move(text);
        return cell;
    }

    ReaderOptions m_options;
    InFile m_file;
    int m_format = General, m_default = NoDefault; // of the cell; of the sheet
};

} // namespace

Answer<std::unique_ptr<RowReader>> openWorksheet(const ReaderOptions &options) {
    auto reader = std::make_unique<WorksheetReader>(options);
    if (reader->failure()) return reader->failure();
    if (Failure failure = reader->open()) return failure;
    return std::unique_ptr<RowReader>(std::move(reader));
}

} // namespace exchange
