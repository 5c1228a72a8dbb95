// SYLK: a line for each cell, format or setting, with fields that a letter names.
#include "platform/toolbox/numbers.h"
#include "runtime/exchange/sheet.h"

#include <algorithm>
#include <cstring>

namespace exchange {
namespace {

constexpr int Escape = 27;

// What follows ESC N: a character, or an accent for the letter behind it.
constexpr char16_t Accents[16] = {0,      0x0300, 0x0301, 0x0302, 0x0303, 0x0304, 0x0306, 0x0307,
                                  0x0308, 0,      0x030A, 0x0327, 0,      0x030B, 0x0328, 0x030C};
struct Sign {
    char code;
    char16_t character;
};
constexpr Sign Signs[] = {
    {'!', u'¡'}, {'"', u'¢'}, {'#', u'£'}, {'$', u'$'}, {'%', u'¥'}, {'\'', u'§'}, {'+', u'«'}, {'0', u'°'},
    {'1', u'±'}, {'2', u'²'}, {'3', u'³'}, {'5', u'µ'}, {'6', u'¶'}, {'7', u'·'},  {';', u'»'}, {'<', u'¼'},
    {'=', u'½'}, {'>', u'¾'}, {'?', u'¿'}, {'a', u'Æ'}, {'b', u'Ð'}, {'c', u'ª'},  {'i', u'Ø'}, {'j', u'Œ'},
    {'k', u'º'}, {'l', u'Þ'}, {'q', u'æ'}, {'s', u'ð'}, {'y', u'ø'}, {'z', u'œ'},  {'{', u'ß'}, {'|', u'þ'},
};

// Which format each cell of a column has. Some files tell the formats of all cells before the first value.
class ColumnFormats {
public:
    void add(int64_t row, int format) {
        if (!m_runs.empty() && m_runs.back().format == format && row == m_runs.back().last + 1)
            m_runs.back().last = row;
        else if (m_runs.empty() || row > m_runs.back().last)
            m_runs.push_back({row, row, format});
    }
    int at(int64_t row) const {
        const auto run = std::ranges::lower_bound(m_runs, row, {}, &Run::last);
        return run != m_runs.end() && run->first <= row ? run->format : -1;
    }

private:
    struct Run {
        int64_t first, last;
        int format;
    };
    std::vector<Run> m_runs;
};

class SylkReader : public SheetReader {
public:
    explicit SylkReader(const ReaderOptions &options) : m_options(options), m_file(options.path) {}

    const Failure &failure() const { return m_file.failure(); }
    double done() const override { return m_file.done(); }

private:
    struct Field {
        char letter;
        Text text;
        bool quoted;
    };

    bool begin() override {
        m_file.rewind();
        m_row = m_column = 1;
        m_format = -1;
        m_pictures.clear();
        m_formats.clear();
        return readRecord() && m_type == "ID";
    }

    Answer<SheetCell> nextCell() override {
        while (readRecord() && m_type != "E") {
            if (m_type == "P") addPicture();
            if (m_type == "O" && text('V') == "4") countFrom1904();
            if (m_type != "C" && m_type != "F") continue;
            if (m_type == "F" && !text('C').empty()) continue; // of a whole column
            move('X', m_column);
            move('Y', m_row);
            const Text format = text('P');
            if (!format.empty()) m_format = std::atoi(format.c_str());
            if (m_type == "F") {
                if (!format.empty()) m_formats[m_column].add(m_row, m_format);
            } else if (const Field *value = field('K')) {
                const auto known = m_formats.find(m_column);
                const int placed = known == m_formats.end() ? -1 : known->second.at(m_row);
                if (placed >= 0 && format.empty()) m_format = placed;
                return SheetCell{m_row, m_column, cell(*value, std::exchange(m_format, -1))};
            }
        }
        return m_file.failure();
    }

    void move(char letter, int64_t &place) const {
        const int64_t to = std::strtoll(text(letter).c_str(), nullptr, 10);
        if (to >= 1) place = to;
    }

    void addPicture() {
        // Fonts have records of this kind too, without a number.
        if (const Field *picture = field('P')) m_pictures.push_back(picture->text);
    }

    // "39988.879999999999999": how some programs write 39988.88.
    static Text withoutNoise(const Text &text) {
        constexpr size_t SureDigits = 15;
        if (text.size() <= SureDigits + 1 || text.find('.') == text.npos) return text;
        const double number = PStrToDouble(text);
        const Text digits = digitsOf(number);
        return PStrToDouble(digits) == number ? digits : text;
    }

    Cell cell(const Field &value, int format) const {
        if (value.quoted) return textCell(value.text);
        const Text text = withoutNoise(value.text);
        std::optional<Cell> number = numberCell(text);
        if (!number) return textCell(value.text);
        const bool known = format >= 0 && size_t(format) < m_pictures.size();
        const std::string_view picture =
            known ? std::string_view(m_pictures[size_t(format)]) : std::string_view();
        const double days = PStrToDouble(text);
        const DataType type = isDay(days) ? pictureType(picture) : TextType;
        if (type == DateType) {
            const int32_t day = calculatedDate().value_or(dayOf(days));
            return typedCell(DateType, day, showDate(day, picture));
        }
        if (type == TimeType) return typedCell(TimeType, secondsOf(days), showTime(secondsOf(days), picture));
        if (text.find_first_of("eE") != text.npos)
            number->shown =
                Intl_XlatString(NumberType, SystemFormats(), m_options.formats, number->value.text.text);
        else
            std::ranges::replace(number->shown, '.', m_options.formats.decimalSeparator);
        return *number;
    }

    // "DATE(1995,10,28)" is sure, whatever day the sheet counts from.
    std::optional<int32_t> calculatedDate() const {
        int year = 0, month = 0, day = 0;
        const Text formula = text('E');
        if (std::sscanf(formula.c_str(), "DATE(%5d,%5d,%5d)", &year, &month, &day) != 3) return {};
        if (year < 0 || year > 9999 || month < 1 || month > 12 || day < 1 || day > 31) return {};
        return Intl_DRecToDays(
            {int16_t(month), int16_t(day), int16_t(year < 200 ? year + 1900 : year), DateRec::Good});
    }

    const Field *field(char letter) const {
        const auto found = std::ranges::find(m_fields, letter, &Field::letter);
        return found == m_fields.end() ? nullptr : &*found;
    }
    Text text(char letter) const {
        const Field *found = field(letter);
        return found ? found->text : Text();
    }

    // ---- Characters

    bool readRecord() {
        m_type.clear();
        m_fields.clear();
        while (m_file.peek() == TextFile::LineEnd)
            m_file.next();
        if (m_file.peek() == TextFile::End) return false;
        int c = m_file.next();
        for (; c != ';' && c != TextFile::LineEnd && c != TextFile::End; c = m_file.next())
            if (m_type.size() < 3) m_type += char(c);
        while (c == ';') {
            const int letter = m_file.peek();
            if (letter == TextFile::LineEnd || letter == TextFile::End) break;
            m_fields.push_back({char(m_file.next()), {}, false});
            c = readField(m_fields.back());
        }
        if (c == ';') m_file.skipLine();
        return true;
    }

    // What ended it. Quotes within a text are not doubled; it ends where a field can end. Semicolons are
    // doubled.
    int readField(Field &field) {
        std::string bytes;
        const auto flush = [&] {
            field.text += fromSet(bytes, m_options.characters);
            bytes.clear();
        };
        field.quoted = field.letter == 'K' && m_file.peek() == QuoteMark;
        if (field.quoted) m_file.next();
        bool open = field.quoted;
        for (;;) {
            int c = m_file.next();
            const bool closes = open && c == QuoteMark;
            if (closes) c = m_file.next();
            const bool doubled = c == ';' && m_file.peek() == ';';
            const bool ends = c == TextFile::End ||
                              (!doubled && (c == ';' || (c == TextFile::LineEnd && (closes || !open))));
            if (ends) {
                flush();
                return c;
            }
            if (closes) bytes += QuoteMark;
            if (closes && c == QuoteMark) {
                m_file.seek(m_file.position() - 1); // it may be the last one
                continue;
            }
            if (doubled) m_file.next();
            if (c == Escape) {
                flush();
                field.text += escaped();
            } else if (bytes.size() + field.text.size() <= 4 * LongestValue) {
                bytes += c == TextFile::LineEnd || c == BreakInValue ? '\r' : char(c);
            }
        }
    }

    Text escaped() {
        const int first = m_file.next();
        if (first >= 0x20 && first < 0x30 && m_file.peek() >= 0x30 && m_file.peek() < 0x40) {
            const char byte = char((first & 0x0F) << 4 | (m_file.next() & 0x0F));
            return byte == '\n' ? "\r" : fromSet({&byte, 1}, WindowsSet);
        }
        if (first != 'N') return first >= 0 && first < 256 ? Text(1, char(first)) : Text();
        const int code = m_file.next();
        if (code >= 0x40 && code < 0x50) {
            const int letter = m_file.next();
            if (letter < 0 || letter > 127 || !Accents[code - 0x40]) return "?";
            const QChar accented[] = {QChar(letter), QChar(Accents[code - 0x40])};
            const Text composed = toText(QStringView(accented, 2));
            return composed.size() == 1 ? composed : "?";
        }
        const auto *sign = std::ranges::find(Signs, char(code), &Sign::code);
        return sign == std::end(Signs) ? "?" : toText(QStringView(&sign->character, 1));
    }

    ReaderOptions m_options;
    TextFile m_file;
    std::string m_type;
    std::vector<Field> m_fields;
    int64_t m_row = 1, m_column = 1;
    int m_format = -1; // index of a picture
    std::vector<Text> m_pictures;
    std::map<int64_t, ColumnFormats> m_formats;
};

} // namespace

Answer<std::unique_ptr<RowReader>> openSylk(const ReaderOptions &options) {
    auto reader = std::make_unique<SylkReader>(options);
    if (reader->failure()) return reader->failure();
    if (Failure failure = reader->open()) return failure;
    return std::unique_ptr<RowReader>(std::move(reader));
}

} // namespace exchange
