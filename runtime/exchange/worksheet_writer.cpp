// WKS: a binary worksheet of typed cells.
#include "platform/toolbox/numbers.h"
#include "runtime/exchange/outfile.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace exchange {
namespace {

constexpr int64_t MostRows = 65536;
constexpr size_t LongestLabel = 240;
constexpr long EndRowPlace = 16; // in the file

enum Opcode {
    Begin = 0,
    End = 1,
    Range = 6,
    Integer = 13,
    Number = 14,
    Label = 15,
    Formula = 16,
    ColumnRows = 150
};
enum CellFormat : uint8_t {
    Fixed = 0x80,
    Currency = 0xA0,
    Percent = 0xB0,
    Commas = 0xC0,
    General = 0x71,
    Date = 0xF2,
    TimeWithSeconds = 0xF7,
    TimeWithoutSeconds = 0xF8,
    Default = 0xFF
};
enum Code : uint8_t {
    EndOfFormula = 3,
    IntegerFollows = 5,
    False = 0x33,
    True = 0x34,
    DateFunction = 0x36,
    TimeFunction = 0x40
};

// What stands between the sizes and the cells: how the sheet would be sorted, printed and shown.
struct Setting {
    int opcode;
    std::string bytes;
};
std::vector<Setting> settings() {
    const auto zeros = [](size_t count) { return std::string(count, '\0'); };
    const auto nowhere = [](int times) { // empty ranges
        std::string all;
        for (; times > 0; --times)
            all += std::string("\xFF\xFF\xFF\xFF\0\0\0\0", 8);
        return all;
    };
    const std::string window = std::string("\0\0\0\0\x71\0\x09\0\x08\0\x14\0", 12) + zeros(12) +
                               std::string("\4\0\4\0\x48\0\0\0", 8);
    const std::string graph =
        nowhere(13) + std::string("\4\0\0\3\3\3\3\3\3", 9) + zeros(320) + "\x71\x71\1" + zeros(1);
    return {
        {47, "\1"},
        {2, "\xFF"},
        {3, zeros(1)},
        {4, zeros(1)},
        {5, "\xFF"},
        {7, window},
        {100, zeros(32)},
        {24, zeros(1) + nowhere(3)},
        {25, nowhere(3) + zeros(1)},
        {26, nowhere(1)},
        {48, zeros(1)},
        {28, nowhere(1)},
        {27, nowhere(1)},
        {29, nowhere(1) + zeros(1)},
        {35, nowhere(1) + zeros(1)},
        {103, nowhere(3) + zeros(1)},
        {105, nowhere(5)},
        {32, nowhere(2)},
        {102, nowhere(2)},
        {36, zeros(1)},
        {37, zeros(242)},
        {38, zeros(242)},
        {39, zeros(40)},
        {40, std::string("\4\0\x4C\0\x42\0\2\0\2\0", 10)},
        {41, "\x27"},
        {66, nowhere(2)},
        {45, graph},
    };
}

class WorksheetWriter : public FileWriter {
public:
    explicit WorksheetWriter(const WriterOptions &options) : FileWriter(options) {
        if (options.characterSet == Utf8Set) m_options.characterSet = WorksheetSet; // these sheets are older
    }

private:
    OutFile &record(int opcode, size_t length) { return m_out.word(opcode).word(int(length)); }

    void header() override {
        record(Begin, 2).word(0x0406);
        record(Range, 8).word(0).word(0).word(int(m_columns.size()) - 1);
        rowCounts(m_announced);
        for (const Setting &setting : settings())
            record(setting.opcode, setting.bytes.size()) << setting.bytes;
    }

    void rowCounts(int64_t rows) {
        m_out.word(int(rows - 1));
        record(ColumnRows, 6 * m_columns.size());
        for (size_t i = 1; i <= m_columns.size(); ++i)
            m_out.word(int(i)).word(0).word(int(std::min(rows, MostRows - 1)));
    }

    Failure write(const Row &row) override {
        if (m_rows == MostRows) return {Fail::TooManyRows, {}, {}};
        ++m_rows;
        for (m_column = 0; m_column < row.size(); ++m_column) {
            const Cell &value = firstOf(row[m_column]);
            if (!value.value.isEmpty()) cell(value, m_columns[m_column].type);
        }
        return m_out.failure();
    }

    void trailer() override {
        record(End, 0);
        if (m_rows == m_announced) return;
        m_out.seek(EndRowPlace);
        rowCounts(m_rows);
    }

    void cell(const Cell &value, DataType type) {
        if (type == NumberType && number(value)) return;
        if (type == DateType && date(value)) return;
        if (type == TimeType && time(value)) return;
        if (type != ContainerType) label(value.value.text.text);
    }

    OutFile &place(int opcode, size_t length, int format) {
        return (record(opcode, length) << char(format)).word(int(m_column)).word(int(m_rows - 1));
    }

    void label(std::string_view value) {
        Text text = encoded(value);
        cut(text, LongestLabel);
        std::ranges::replace(text, '\r', ' ');
        std::ranges::replace(text, '\n', ' ');
        place(Label, text.size() + 7, Default) << '\'' << text << '\0';
    }

    const FieldFormat *format() const {
        const bool known = m_options.formatted && m_column < m_options.looks.size();
        return known && m_options.looks[m_column].format ? &*m_options.looks[m_column].format : nullptr;
    }

    // These answer false when the value has to stand there as a text.
    bool number(const Cell &value) {
        if (!format() || format()->number.flags & NumberFormat::AsEntered) return false;
        const NumberFormat &look = format()->number;
        const Text digits = plainNumber(value);
        if (digits.empty()) return false;
        const double real = PStrToDouble(digits);
        if (look.flags & NumberFormat::AsBoolean) {
            place(Formula, 17, Default).real(real != 0).word(2)
                << char(real != 0 ? True : False) << char(EndOfFormula);
        } else if (look.flags & NumberFormat::HideZero && real == 0) {
            label({});
        } else if (digits.find('.') == digits.npos && std::abs(real) <= 32767) {
            place(Integer, 7, formatByte(look)).word(int(real));
        } else {
            place(Number, 13, formatByte(look)).real(real);
        }
        return true;
    }

    static int formatByte(const NumberFormat &look) {
        const int decimals =
            look.flags & NumberFormat::FixedDecimals ? std::clamp<int>(look.decimals, 0, 15) : 0;
        if (look.flags & NumberFormat::HasSymbol) {
            const int kind = look.flags & NumberFormat::Percent       ? Percent
                             : look.flags & NumberFormat::SymbolFirst ? Currency
                                                                      : Fixed;
            return kind + decimals;
        }
        if (look.flags & NumberFormat::FixedDecimals) return Fixed + decimals;
        return look.flags & NumberFormat::Thousands && !(look.flags & NumberFormat::OtherNotation)
                   ? Commas + decimals
                   : General;
    }

    void formula(int format, double result, const std::array<int, 3> &parts, Code function) {
        place(Formula, 26, format).real(result).word(11);
        for (const int part : parts)
            (m_out << char(IntegerFollows)).word(part);
        m_out << char(function) << char(EndOfFormula);
    }

    bool date(const Cell &value) {
        const DateRec date = Intl_DateStrToDRec(value.value.text.text, formatsOf(value));
        if (date.status > DateRec::Completed || date.year < 1900 || date.year > 2099) return false;
        // Such sheets have a 29 February 1900.
        const int32_t first = Intl_DRecToDays({1, 1, 1900, DateRec::Good});
        const int32_t days = Intl_DRecToDays(date) - first + 1;
        formula(Date, days + (days >= 60), {date.year - 1900, date.month, date.day}, DateFunction);
        return true;
    }

    bool time(const Cell &value) {
        constexpr double SecondsOfDay = 86400;
        const TimeRec time = Intl_TimeStrToTRec(value.value.text.text, formatsOf(value));
        if (time.status > TimeRec::HoursMinutesSeconds) return false;
        if (Intl_TRecToSeconds(time) < 0) return false; // such sheets know none below zero
        const bool plain = !format() || format()->time.flags & TimeFormat::AsEntered;
        const bool seconds = plain || format()->time.flags & TimeFormat::Seconds;
        formula(seconds ? TimeWithSeconds : TimeWithoutSeconds, Intl_TRecToSeconds(time) / SecondsOfDay,
                {time.hours, time.minutes, time.seconds}, TimeFunction);
        return true;
    }

    size_t m_column = 0;
};

} // namespace

std::unique_ptr<RowWriter> worksheetWriter(const WriterOptions &options) {
    return std::make_unique<WorksheetWriter>(options);
}

} // namespace exchange
