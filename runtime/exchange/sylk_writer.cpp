// SYLK: a line for each cell.
#include "runtime/exchange/outfile.h"

namespace exchange {
namespace {

constexpr size_t LongestNumber = 245, LongestText = 243;

class SylkWriter : public FileWriter {
    using FileWriter::FileWriter;

    // The row count has a fixed width: it is written again at the end if other rows came than announced.
    void bounds(int64_t rows) { m_out.line("ID;PTabulo Rud") << "B;Y" + padded(rows, 8); }

    void header() override {
        bounds(m_announced);
        m_out.line(";X" + std::to_string(m_columns.size()));
    }

    Failure write(const Row &row) override {
        ++m_rows;
        for (size_t i = 0; i < row.size(); ++i) {
            const Text value = prepared(firstOf(row[i]), m_columns[i].type);
            m_out << (i == 0 ? "C;Y" + std::to_string(m_rows) : "C") << ";X" << std::to_string(i + 1);
            m_out.line(value.empty() ? value : ";K" + value);
        }
        return m_out.failure();
    }

    void trailer() override {
        m_out.line("E");
        if (m_rows == m_announced) return;
        m_out.seek(0);
        bounds(m_rows);
    }

    Text prepared(const Cell &cell, DataType type) {
        if (type == NumberType) {
            Text number = fixedPoint(cell);
            if (!number.empty() && number.size() <= LongestNumber) return number;
            if (cell.isEmpty()) return {};
        }
        Text text;
        for (const char c : encoded(cell.value.text.text)) {
            if (c == ';') text += c;
            text += c == '\r' ? ' ' : c;
        }
        cut(text, LongestText);
        // Half of a doubled sign would end the value.
        if (const size_t signs = text.size() - (text.find_last_not_of(';') + 1); signs % 2 == 1)
            text.pop_back();
        return '"' + text + '"';
    }

    // With as many decimals as were typed.
    static Text fixedPoint(const Cell &cell) {
        const Text &typed = cell.value.text.text;
        Text number = plainNumber(cell);
        const size_t separator = typed.rfind(formatsOf(cell).decimalSeparator);
        if (number.empty() || separator == typed.npos) return number;
        size_t decimals = 0;
        while (separator + 1 + decimals < typed.size() && isdigit(uint8_t(typed[separator + 1 + decimals])))
            ++decimals;
        const size_t point = number.find('.');
        const size_t present = point == number.npos ? 0 : number.size() - point - 1;
        if (point == number.npos && decimals > 0) number += '.';
        return number.append(decimals > present ? decimals - present : 0, '0');
    }
};

} // namespace

std::unique_ptr<RowWriter> sylkWriter(const WriterOptions &options) {
    return std::make_unique<SylkWriter>(options);
}

} // namespace exchange
