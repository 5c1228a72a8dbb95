// DIF: two lines for each value, behind a header of three lines for each entry.
#include "runtime/exchange/infile.h"

#include <algorithm>

namespace exchange {
namespace {

class DifReader : public RowReader {
public:
    explicit DifReader(const ReaderOptions &options)
        : m_characters(options.characters), m_file(options.path, true) {}

    Failure open() {
        if (m_file.failure()) return m_file.failure();
        int64_t vectors = 0, tuples = 0;
        if (!readHeader(vectors, tuples)) return Fail::WrongImportData;
        m_first = m_file.position();
        return measure(vectors, tuples);
    }

    const std::vector<Column> &columns() const override { return m_columns; }
    int64_t count() const override { return m_count; }
    double done() const override { return m_file.done(); }
    std::optional<int32_t> dayZero() const override { return usualDayZero(); }

    Answer<Row> next() override {
        Row row;
        const bool found = read(row);
        if (m_file.failure()) return m_file.failure();
        return found ? Answer<Row>(std::move(row)) : Answer<Row>();
    }

    Failure rewind() override {
        m_file.seek(m_first);
        return m_file.failure();
    }

private:
    // "0,12": the number behind the comma.
    static int64_t valueIn(const std::string &line) {
        const size_t comma = line.find(',');
        return comma == line.npos ? 0 : std::strtoll(line.c_str() + comma + 1, nullptr, 10);
    }

    Text quotedText() { // on a line of its own
        const std::vector<Cell> cells = readTexts();
        return cells[0].shown;
    }

    bool readHeader(int64_t &vectors, int64_t &tuples) {
        while (m_file.peek() == TextFile::LineEnd)
            m_file.next();
        if (!m_file.line().starts_with("TABLE") || valueIn(m_file.line()) != 1) return false;
        quotedText();
        bool named = false, afterNames = false; // names stand side by side
        for (std::string topic = m_file.line(); !topic.starts_with("DATA"); topic = m_file.line()) {
            if (m_file.peek() == TextFile::End) return false;
            const std::string numbers = m_file.line();
            const Text text = quotedText();
            const int64_t value = valueIn(numbers);
            if (topic.starts_with("VECTORS")) vectors = value;
            if (topic.starts_with("TUPLES")) tuples = value;
            const bool label = topic.starts_with("LABEL");
            if (label && !afterNames) addName(std::atoi(numbers.c_str()), text);
            afterNames |= named && !label;
            named |= label;
        }
        m_file.skipLine();
        m_file.skipLine();
        return vectors > 0 && tuples > 0;
    }

    void addName(int column, const Text &name) {
        constexpr int MostColumns = 16384;
        if (column < 1 || column > MostColumns) return;
        if (size_t(column) > m_columns.size()) m_columns.resize(size_t(column));
        if (m_columns[size_t(column) - 1].name.empty()) m_columns[size_t(column) - 1].name = name;
    }

    // Some programs exchange the two numbers.
    Failure measure(int64_t vectors, int64_t tuples) {
        constexpr int Measured = 500;
        size_t widest = m_columns.size();
        int64_t rows = 0;
        for (Row row; rows < Measured && read(row); ++rows)
            widest = std::max(widest, row.size());
        m_count = rows < Measured ? rows : int64_t(widest) == tuples && tuples != vectors ? vectors : tuples;
        m_columns.resize(widest);
        return rewind();
    }

    bool read(Row &row) {
        row.clear();
        // A row begins where the last one ends.
        if (!m_file.line().starts_with("-1") || !m_file.line().starts_with("BOT")) return false;
        while (m_file.peek() != '-' && m_file.peek() != TextFile::End)
            row.push_back(readItem());
        return true;
    }

    std::vector<Cell> readItem() {
        const std::string first = m_file.line();
        if (first.starts_with("1")) return readTexts();
        m_file.skipLine(); // tells only that it is a number
        const size_t comma = first.find(',');
        std::string_view numbers =
            std::string_view(first).substr(comma == first.npos ? first.size() : comma + 1);
        std::vector<Cell> cells;
        for (;;) {
            const size_t end = numbers.find(BetweenRepetitions);
            const Text text(numbers.substr(0, end));
            cells.push_back(itemCell(text));
            if (end == numbers.npos) return cells;
            numbers.remove_prefix(end + 1);
        }
    }

    // Programs write the decimals as their country does, and no thousands.
    static Cell itemCell(const Text &text) {
        Text plain = text;
        std::ranges::replace(plain, ',', '.');
        std::optional<Cell> number = numberCell(plain);
        if (!number) return textCell(text);
        number->shown = text;
        return *number;
    }

    // One line: texts in quotes, or without.
    std::vector<Cell> readTexts() {
        std::vector<Cell> cells;
        m_value.clear();
        m_quoted = false;
        for (;;) {
            const int c = m_file.next();
            if (c == TextFile::End || (c == TextFile::LineEnd && !m_quoted)) break;
            if (c == BetweenRepetitions) {
                cells.push_back(textCell(fromSet(m_value, m_characters)));
                m_value.clear();
            } else if (c == QuoteMark && !m_quoted && m_value.empty()) {
                m_quoted = true;
            } else if (c == QuoteMark && m_quoted) {
                readQuotes();
            } else if (m_value.size() <= 4 * LongestValue) {
                m_value += c == TextFile::LineEnd || c == BreakInValue ? '\r' : char(c);
            }
        }
        cells.push_back(textCell(fromSet(m_value, m_characters)));
        return cells;
    }

    // Most programs double the quotes within a text, some do not. At a line's end they end it, unless they
    // may all be doubled and the text goes on below.
    void readQuotes() {
        size_t count = 1;
        for (; m_file.peek() == QuoteMark; ++count)
            m_file.next();
        const int c = m_file.peek();
        m_quoted = c == TextFile::LineEnd ? count % 2 == 0 && goesOnBelow()
                                          : c != TextFile::End && c != BetweenRepetitions;
        m_value.append((count + m_quoted) / 2, QuoteMark);
    }

    bool goesOnBelow() {
        if (m_first == 0) return false; // names have one line
        const int64_t end = m_file.position();
        m_file.next();
        const std::string below = m_file.bytes(3);
        m_file.seek(end);
        return !below.empty() && !below.starts_with("0,") && !below.starts_with("1,") && below != "-1,";
    }

    CharacterSet m_characters;
    TextFile m_file;
    std::vector<Column> m_columns;
    int64_t m_first = 0, m_count = 0;
    std::string m_value; // that is being read
    bool m_quoted = false;
};

} // namespace

Answer<std::unique_ptr<RowReader>> openDif(const ReaderOptions &options) {
    auto reader = std::make_unique<DifReader>(options);
    if (Failure failure = reader->open()) return failure;
    return std::unique_ptr<RowReader>(std::move(reader));
}

} // namespace exchange
