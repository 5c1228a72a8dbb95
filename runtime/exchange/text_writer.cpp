// Text with tabs or commas, BASIC and merge files: a line for each row.
#include "runtime/exchange/outfile.h"

#include <algorithm>

namespace exchange {
namespace {

constexpr size_t LongestBasicText = 255;

class TextWriter : public FileWriter {
public:
    using FileWriter::FileWriter;

    Failure write(const Row &row) override {
        m_line.clear();
        for (size_t i = 0; i < row.size(); ++i) {
            if (i > 0) m_line += separator();
            field(row[i], m_columns[i].type);
        }
        m_out.line(m_line);
        return m_out.failure();
    }

protected:
    virtual char separator() const { return BetweenValues; }
    virtual void field(const std::vector<Cell> &repetitions, DataType type) { values(repetitions, type); }
    virtual void value(const Cell &cell, DataType type) = 0;

    void values(const std::vector<Cell> &repetitions, DataType type) {
        const size_t count = std::max<size_t>(1, filledRepetitions(repetitions));
        for (size_t i = 0; i < count; ++i) {
            if (i > 0) m_line += BetweenRepetitions;
            value(repetitions.empty() ? firstOf(repetitions) : repetitions[i], type);
        }
    }

    Text m_line;
};

class TabWriter : public TextWriter {
    using TextWriter::TextWriter;

    char separator() const override { return BetweenTabbed; }
    void value(const Cell &cell, DataType) override {
        Text text = encoded(textOf(cell));
        std::ranges::replace(text, '\t', ' ');
        std::ranges::replace(text, '\r', BreakInValue);
        m_line += text;
    }
};

// Everything in quotes, whatever its type.
class QuotingWriter : public TextWriter {
protected:
    using TextWriter::TextWriter;

    void field(const std::vector<Cell> &repetitions, DataType type) override {
        m_line += '"';
        values(repetitions, type);
        m_line += '"';
    }
    void value(const Cell &cell, DataType) override { quoted(textOf(cell)); }

    void quoted(const Text &text) {
        for (const char c : encoded(text)) {
            if (c == '"') m_line += '"';
            m_line += c == '\r' ? BreakInValue : c;
        }
    }
};

class CommaWriter : public QuotingWriter {
    using QuotingWriter::QuotingWriter;

    void value(const Cell &cell, DataType type) override {
        const Text number = type == NumberType && !m_options.formatted ? plainNumber(cell) : Text();
        quoted(number.empty() ? textOf(cell) : number);
    }
};

class MergeWriter : public QuotingWriter {
    using QuotingWriter::QuotingWriter;

    void header() override {
        Text names;
        for (const Column &column : m_columns) {
            if (&column != &m_columns[0]) names += BetweenValues;
            Text name = encoded(column.name);
            std::ranges::replace(name, ' ', '_');
            std::ranges::replace(name, BetweenValues, '_');
            names += name;
        }
        m_out.line(names);
    }
};

class BasicWriter : public TextWriter {
    using TextWriter::TextWriter;

    void value(const Cell &cell, DataType type) override {
        const Text number = type == NumberType ? plainNumber(textOf(cell), cell) : Text();
        if (type == NumberType && (!number.empty() || cell.isEmpty())) {
            m_line += number;
            return;
        }
        Text text = encoded(textOf(cell));
        cut(text, LongestBasicText);
        std::ranges::replace(text, '"', '\'');
        std::ranges::replace(text, '\r', ' ');
        m_line += '"' + text + '"';
    }
};

} // namespace

std::unique_ptr<RowWriter> tabWriter(const WriterOptions &options) {
    return std::make_unique<TabWriter>(options);
}
std::unique_ptr<RowWriter> commaWriter(const WriterOptions &options) {
    return std::make_unique<CommaWriter>(options);
}
std::unique_ptr<RowWriter> basicWriter(const WriterOptions &options) {
    return std::make_unique<BasicWriter>(options);
}
std::unique_ptr<RowWriter> mergeWriter(const WriterOptions &options) {
    return std::make_unique<MergeWriter>(options);
}

} // namespace exchange
