// DIF: two lines for each value.
#include "runtime/exchange/outfile.h"

#include <algorithm>

namespace exchange {
namespace {

constexpr size_t LongestText = 255;

class DifWriter : public FileWriter {
    using FileWriter::FileWriter;

    // The row count has a fixed width: it is written again at the end if other rows came than announced.
    void counts(int64_t rows) {
        m_out.line("TABLE").line("0,1").line(quoted(encoded(m_options.title)));
        m_out.line("VECTORS").line("0," + std::to_string(m_columns.size())).line("\"\"");
        m_out.line("TUPLES").line("0," + padded(rows, 8)).line("\"\"");
    }

    void header() override {
        counts(m_announced);
        for (size_t i = 0; i < m_columns.size(); ++i)
            if (!m_columns[i].name.empty())
                m_out.line("LABEL")
                    .line(std::to_string(i + 1) + ",0")
                    .line(quoted(encoded(m_columns[i].name)));
        m_out.line("DATA").line("0,0").line("\"\"");
    }

    Failure write(const Row &row) override {
        ++m_rows;
        m_out.line("-1,0").line("BOT");
        for (size_t i = 0; i < row.size(); ++i)
            if (m_columns[i].type != NumberType || !numbers(row[i])) texts(row[i]);
        return m_out.failure();
    }

    void trailer() override {
        m_out.line("-1,0").line("EOD");
        if (m_rows == m_announced) return;
        m_out.seek(0);
        counts(m_rows);
    }

    // False, and nothing is written, when some of it is no number.
    bool numbers(const std::vector<Cell> &repetitions) {
        const size_t count = filledRepetitions(repetitions);
        Text all;
        for (size_t i = 0; i < count; ++i) {
            const Text number = plainNumber(repetitions[i]);
            if (number.empty() && !repetitions[i].isEmpty()) return false;
            if (i > 0) all += BetweenRepetitions;
            all += withDecimals(number, formatsOf(repetitions[i]).decimalSeparator);
        }
        if (count > 0) m_out.line("0," + all).line("V");
        return count > 0;
    }

    // Spreadsheets read the decimals of their own country only: "-0,5" for "-.5".
    static Text withDecimals(Text number, char separator) {
        const size_t point = number.find('.');
        if (point == number.npos) return number;
        number[point] = separator;
        if (point == 0 || number[point - 1] == '-') number.insert(point, 1, '0');
        return number;
    }

    void texts(const std::vector<Cell> &repetitions) {
        const size_t count = std::max<size_t>(1, filledRepetitions(repetitions));
        m_out.line("1,0");
        for (size_t i = 0; i < count; ++i) {
            if (i > 0) m_out << BetweenRepetitions;
            Text text = encoded(repetitions.empty() ? Text() : repetitions[i].value.text.text);
            cut(text, LongestText);
            m_out << quoted(std::move(text));
        }
        m_out << LineEnd;
    }

    static Text quoted(Text text) {
        std::ranges::replace(text, '\r', BreakInValue);
        std::ranges::replace(text, '"', '\'');
        return '"' + text + '"';
    }
};

} // namespace

std::unique_ptr<RowWriter> difWriter(const WriterOptions &options) {
    return std::make_unique<DifWriter>(options);
}

} // namespace exchange
