// DBF tables of dBASE III: records of fixed width.
#include "runtime/exchange/outfile.h"

#include <algorithm>
#include <set>

namespace exchange {
namespace {

constexpr size_t WidestField = 254, WidestRecord = 4001, LongestName = 10, MostDecimals = 15;
constexpr int FieldsLeftOut = 3904;
constexpr char DosCodePage = 2; // 850
constexpr long CountPlace = 4;

struct Width { // of a column
    size_t text = 1, whole = 0, decimals = 0;
};

class DbfWriter : public FileWriter {
public:
    explicit DbfWriter(WriterOptions options) : FileWriter(ofDos(std::move(options))) {}

    bool measures() const override { return true; }

    void measure(const Row &row) override {
        m_widths.resize(std::max(m_widths.size(), row.size()));
        for (size_t i = 0; i < row.size(); ++i) {
            const Cell &cell = firstOf(row[i]);
            Width &width = m_widths[i];
            if (cell.value.type == NumberType) {
                const Text number = plainNumber(cell);
                const size_t point = std::min(number.find('.'), number.size());
                width.whole = std::max(width.whole, point);
                if (point < number.size())
                    width.decimals =
                        std::max(width.decimals, std::min(MostDecimals, number.size() - point - 1));
            } else {
                width.text = std::max(width.text, encoded(cell.value.text.text).size());
            }
        }
    }

    Failure write(const Row &row) override {
        ++m_rows;
        m_out << ' '; // not deleted
        for (size_t i = 0; i < m_columns.size(); ++i) {
            const auto width = size_t(m_columns[i].width);
            Text text = prepared(firstOf(row[i]), m_columns[i].type, width, m_widths[i].decimals);
            cut(text, width);
            m_out << text.append(width - text.size(), ' ');
        }
        return m_out.failure();
    }

    std::vector<Failure> remarks() const override {
        std::vector<Failure> all = FileWriter::remarks();
        if (m_leftOut) all.push_back({FieldsLeftOut, {}, {}});
        return all;
    }

private:
    static WriterOptions ofDos(WriterOptions options) {
        options.characterSet = DosSet;
        return options;
    }

    void header() override {
        m_widths.resize(m_columns.size());
        size_t length = 1;
        for (size_t i = 0; i < m_columns.size() && !m_leftOut; ++i) {
            const size_t width = widthOf(m_columns[i].type, m_widths[i]);
            m_columns[i].width = int(width);
            m_leftOut = length + width > WidestRecord;
            if (m_leftOut)
                m_columns.resize(i);
            else
                length += width;
        }
        const DateRec today = Intl_DaysToDRec(SecondsToTypedValue(DateType, GetDateTime()));
        const int year = today.year - (today.year < 2000 ? 1900 : 2000);
        m_out << '\3' << char(year) << char(today.month) << char(today.day);
        m_out.number(uint32_t(m_announced)).word(int(32 * m_columns.size() + 33)).word(int(length));
        m_out << Text(17, '\0') << DosCodePage << Text(2, '\0');
        std::set<Text> names;
        for (size_t i = 0; i < m_columns.size(); ++i)
            descriptor(nameOf(m_columns[i].name, names), i);
        m_out << '\r';
    }

    static size_t widthOf(DataType type, const Width &width) {
        if (type == DateType) return 8;
        if (type != NumberType) return std::min(width.text, WidestField);
        const size_t behind = width.decimals > 0 ? width.decimals + 1 : 0;
        return std::clamp(width.whole + behind, behind > 0 ? behind + 2 : 1, WidestField);
    }

    void descriptor(const Text &name, size_t column) {
        const DataType type = m_columns[column].type;
        m_out << name << Text(LongestName + 1 - name.size(), '\0');
        m_out << (type == NumberType ? 'N' : type == DateType ? 'D' : 'C') << Text(4, '\0');
        m_out << char(m_columns[column].width) << char(type == NumberType ? m_widths[column].decimals : 0)
              << Text(14, '\0');
    }

    // Letters, digits and "_"; a letter first; no two alike.
    static Text nameOf(const Text &field, std::set<Text> &names) {
        const auto isLetter = [](char c) { return c >= 'A' && c <= 'Z'; };
        Text name = UpperString(field);
        if (name.empty() || !isLetter(name[0])) name.insert(0, 1, 'X');
        name.resize(std::min(name.size(), LongestName));
        for (char &c : name)
            if (!isLetter(c) && !isdigit(uint8_t(c))) c = '_';
        Text unique = name;
        for (int number = 1; !names.insert(unique).second; ++number) {
            const Text digits = std::to_string(number);
            unique = name.substr(0, LongestName - digits.size()) + digits;
        }
        return unique;
    }

    Text prepared(const Cell &cell, DataType type, size_t width, size_t decimals) const {
        if (type == NumberType) return numberText(plainNumber(cell), width, decimals);
        if (type == DateType) {
            const DateRec date = Intl_DateStrToDRec(cell.value.text.text, formatsOf(cell));
            if (date.status <= DateRec::Completed)
                return padded(date.year, 4) + padded(date.month, 2) + padded(date.day, 2);
        }
        Text text = encoded(cell.value.text.text);
        std::ranges::replace(text, '\t', ' ');
        return text;
    }

    static Text numberText(Text number, size_t width, size_t decimals) {
        if (number.empty() || decimals == 0) return number;
        size_t point = number.find('.');
        if (point == number.npos) {
            point = number.size();
            number += '.';
        }
        number.resize(point + 1 + decimals, '0');
        return number.size() < width ? Text(width - number.size(), ' ') + number : number;
    }

    std::vector<Width> m_widths;
    bool m_leftOut = false;

    void trailer() override {
        if (m_rows == m_announced) return;
        m_out.seek(CountPlace);
        m_out.number(uint32_t(m_rows));
    }
};

} // namespace

std::unique_ptr<RowWriter> dbfWriter(const WriterOptions &options) {
    return std::make_unique<DbfWriter>(options);
}

} // namespace exchange
