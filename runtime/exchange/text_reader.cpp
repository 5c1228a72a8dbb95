// Text with tabs or commas, BASIC and merge files: a line for each row.
#include "runtime/exchange/infile.h"

#include <QFileInfo>

namespace exchange {
namespace {

struct Look {
    char separator;
    bool quotes = false;
    bool quotesAnywhere = false; // in a value, not only at its start; blanks behind one do not count
    bool names = false;          // in the first line
    bool points = false;         // numbers have decimal points, whatever the solution has
};
constexpr Look Tabs = {BetweenTabbed}, Commas = {BetweenValues, true, false, false, true},
               Semicolons = {';', true}, Merge = {BetweenValues, true, true, true, false},
               MergeWithSemicolons = {';', true, true, true, false},
               NamedCommas = {BetweenValues, true, false, true, true},
               NamedSemicolons = {';', true, false, true, false};

class TextReader : public RowReader {
public:
    TextReader(const ReaderOptions &options, const Look &look)
        : m_look(look), m_characters(options.characters), m_file(options.path, look.quotes) {}

    Failure open() {
        if (m_file.failure()) return m_file.failure();
        if (m_look.names && m_file.peek() != TextFile::End) {
            Row names = read();
            while (isBlankLine(names) && m_file.peek() != TextFile::End)
                names = read();
            for (const std::vector<Cell> &name : names)
                m_columns.push_back({name.empty() ? Text() : name[0].shown});
            m_first = m_file.position();
        }
        return measure();
    }

    const std::vector<Column> &columns() const override { return m_columns; }
    int64_t count() const override { return m_count; }
    double done() const override { return m_file.done(); }

    Answer<Row> next() override {
        while (m_file.peek() != TextFile::End) {
            Row row = read();
            if (m_columns.size() > 1 && isBlankLine(row)) continue; // no record
            return m_file.failure() ? Answer<Row>(m_file.failure()) : Answer<Row>(std::move(row));
        }
        return m_file.failure();
    }

    Failure rewind() override {
        m_file.seek(m_first);
        return m_file.failure();
    }

private:
    // Without names their number is that of the widest row, which may come late: many programs leave out
    // empty values at a row's end.
    Failure measure() {
        constexpr int Counted = 500;
        if (m_first == 0) m_file.rewind();
        m_first = m_file.position();
        int64_t rows = 0, blank = 0;
        for (; m_file.peek() != TextFile::End && (!m_look.names || rows < Counted); ++rows) {
            const size_t width = skipRow();
            blank += width == 1 && m_value.empty();
            if (!m_look.names && width > m_columns.size()) m_columns.resize(width);
        }
        if (m_file.peek() == TextFile::End) m_count = rows - (m_columns.size() > 1 ? blank : 0);
        return rewind();
    }

    // How many values it has. Making none of them takes an eighth of the time.
    size_t skipRow() {
        size_t width = 0;
        m_quoted = false;
        for (int end = m_look.separator; end == m_look.separator; ++width) {
            do
                end = readValue();
            while (end == BetweenRepetitions);
        }
        return width;
    }

    static bool isBlankLine(const Row &row) {
        return row.size() == 1 && row[0].size() == 1 && row[0][0].isEmpty();
    }

    Row read() {
        Row row;
        m_quoted = false;
        for (int end = m_look.separator; end == m_look.separator;) {
            std::vector<Cell> &repetitions = row.emplace_back();
            do {
                end = readValue();
                repetitions.push_back(cell());
            } while (end == BetweenRepetitions);
        }
        return row;
    }

    Cell cell() const {
        Text text = fromSet(m_value, m_characters);
        if (!m_look.points || m_value.find_first_of(".eE") == m_value.npos) return textCell(std::move(text));
        std::optional<Cell> number = numberCell(text);
        if (!number) number = numberCell(usualNumber(text, '.', ','));
        if (!number) return textCell(std::move(text));
        number->shown = std::move(text);
        return std::move(*number);
    }

    void skipBlanks() {
        while (m_file.peek() == ' ')
            m_file.next();
    }

    // What ended it. Quotes may go around several repetitions.
    int readValue() {
        m_value.clear();
        if (m_look.quotes && !m_quoted) {
            skipBlanks();
            if (m_file.peek() == QuoteMark) {
                m_file.next();
                openQuote();
            }
        }
        for (;;) {
            const int c = m_file.next();
            if (c == TextFile::End || c == BetweenRepetitions) return c;
            if (!m_quoted && (c == m_look.separator || c == TextFile::LineEnd)) return c;
            if (c == QuoteMark && m_look.quotes)
                quote();
            else
                add(c == TextFile::LineEnd || c == BreakInValue ? '\r' : char(c));
        }
    }

    void openQuote() {
        m_quoted = true;
        if (m_look.quotesAnywhere) skipBlanks();
    }

    void quote() {
        if (m_quoted && m_file.peek() != QuoteMark) {
            m_quoted = false;
        } else if (m_quoted) {
            add(char(m_file.next()));
        } else if (m_look.quotesAnywhere) {
            openQuote();
        } else {
            add(QuoteMark);
        }
    }

    void add(char c) {
        if (m_value.size() <= 4 * LongestValue) m_value += c; // of up to four bytes for each character
    }

    const Look &m_look;
    CharacterSet m_characters;
    TextFile m_file;
    std::vector<Column> m_columns;
    int64_t m_first = 0, m_count = 0; // where the first row begins; how many there are
    std::string m_value;
    bool m_quoted = false;
};

Answer<std::unique_ptr<RowReader>> openText(const ReaderOptions &options, const Look &look) {
    auto reader = std::make_unique<TextReader>(options, look);
    if (Failure failure = reader->open()) return failure;
    return std::unique_ptr<RowReader>(std::move(reader));
}

} // namespace

Answer<std::unique_ptr<RowReader>> openTabbed(const ReaderOptions &options) {
    return openText(options, Tabs);
}
Answer<std::unique_ptr<RowReader>> openCommas(const ReaderOptions &options) {
    return openText(options, separatorOfValues(options.path) == ';' ? Semicolons : Commas);
}
Answer<std::unique_ptr<RowReader>> openMerge(const ReaderOptions &options) {
    // Other programs' tables: their numbers and quotes are as in those without names.
    const bool isTable = QFileInfo(QString::fromStdString(options.path)).suffix().toLower() == "csv";
    if (separatorOfValues(options.path) == ';')
        return openText(options, isTable ? NamedSemicolons : MergeWithSemicolons);
    return openText(options, isTable ? NamedCommas : Merge);
}

} // namespace exchange
