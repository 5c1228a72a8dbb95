#include "runtime/exchange/sheet.h"

#include "runtime/exchange/outfile.h"

#include <algorithm>
#include <cmath>

namespace exchange {

Failure SheetReader::open() {
    if (!begin()) return Fail::WrongImportData;
    int64_t first = 0, last = 0, widest = 0, row = 0;
    bool inOrder = true;
    Answer<SheetCell> cell = nextCell();
    for (; cell; cell = nextCell()) {
        if (cell->column > MostColumns || cell->column < 0) continue;
        inOrder &= cell->row >= row;
        m_count += cell->row != row || m_count == 0;
        row = cell->row;
        first = widest == 0 ? cell->column : std::min(first, cell->column);
        last = std::max(last, cell->column);
        widest = last + 1;
    }
    if (cell.failed()) return cell.failure();
    m_firstColumn = std::min(m_declaredFirst, first);
    m_columns.resize(size_t(std::max<int64_t>(0, last - m_firstColumn + 1)));
    if (inOrder) return rewind();
    begin();
    for (cell = nextCell(); cell; cell = nextCell())
        if (cell->column >= m_firstColumn && cell->column <= MostColumns)
            m_rows[cell->row][size_t(cell->column - m_firstColumn)] = std::move(cell->cell);
    m_count = int64_t(m_rows.size());
    return rewind();
}

Failure SheetReader::rewind() {
    m_row = m_rows.cbegin();
    if (!m_rows.empty()) return {};
    if (!begin()) return Fail::WrongImportData;
    m_ahead = nextCell();
    return m_ahead.failure();
}

void SheetReader::put(Row &row, size_t column, Cell cell) {
    if (row.size() <= column) row.resize(column + 1);
    row[column] = {std::move(cell)};
}

Answer<Row> SheetReader::next() {
    if (m_rows.empty()) return collected();
    if (m_row == m_rows.cend()) return {};
    Row row;
    for (const auto &[column, cell] : m_row->second)
        put(row, column, cell);
    ++m_row;
    return row;
}

Answer<Row> SheetReader::collected() {
    if (!m_ahead) return m_ahead.failure();
    Row row;
    const int64_t number = m_ahead->row;
    while (m_ahead && m_ahead->row == number) {
        const int64_t column = m_ahead->column - m_firstColumn;
        if (column >= 0 && column < MostColumns) put(row, size_t(column), std::move(m_ahead->cell));
        m_ahead = nextCell();
    }
    return m_ahead.failed() ? Answer<Row>(m_ahead.failure()) : Answer<Row>(std::move(row));
}

void SheetReader::countFrom1904() {
    m_dayZero = Intl_DRecToDays({1, 1, 1904, DateRec::Good});
}

// ---- Pictures

namespace {

// Calls use(letter, times) for runs of the picture's letters and text(characters) for what stands between
// them.
template <class Use, class Other>
void eachElement(std::string_view picture, std::string_view letters, Use use, Other other) {
    for (size_t at = 0; at < picture.size();) {
        const char letter = char(std::tolower(uint8_t(picture[at])));
        const size_t start = at;
        if (letters.find(letter) == letters.npos) {
            if (picture[at] != '\\' && picture[at] != '"') other(picture[at]);
            ++at;
            continue;
        }
        while (at < picture.size() && std::tolower(uint8_t(picture[at])) == letter)
            ++at;
        use(letter, at - start);
    }
}

// Without a language or a colour in front. "[h]" stays: hours that go on beyond a day.
std::string_view withoutPrefixes(std::string_view picture) {
    while (picture.starts_with('[')) {
        const size_t end = picture.find(']');
        if (end == picture.npos || picture.substr(1, end - 1).find_first_not_of("hHmMsS") == picture.npos)
            break;
        picture.remove_prefix(end + 1);
    }
    return picture;
}

} // namespace

DataType pictureType(std::string_view picture) {
    picture = withoutPrefixes(picture);
    const char first =
        picture.empty() ? '\0' : char(std::tolower(uint8_t(picture[picture[0] == '[' ? 1 : 0])));
    if (first == 'd' || first == 'm' || first == 'y') {
        const bool time = first == 'm' && picture.find_first_of("dDyY") == picture.npos &&
                          picture.find(':') != picture.npos;
        return time ? TimeType : DateType;
    }
    return first == 'h' ? TimeType : TextType;
}

Text showDate(int32_t day, std::string_view picture) {
    picture = withoutPrefixes(picture);
    const DateRec date = Intl_DaysToDRec(day);
    const IntlNames &names = SystemNames();
    const Text &month = names.months[size_t(std::clamp<int>(date.month, 1, 12) - 1)],
               &weekday = names.days[size_t(day % 7)];
    Text shown;
    eachElement(
        picture.substr(0, picture.find_first_of("hH;")), "dmy",
        [&](char letter, size_t times) {
            if (letter == 'y')
                shown += times > 2 ? std::to_string(date.year) : padded(date.year % 100, 2);
            else if (times > 2)
                shown += letter == 'm' ? (times > 3 ? month : month.substr(0, names.abbreviation))
                                       : (times > 3 ? weekday : weekday.substr(0, names.abbreviation));
            else
                shown += padded(letter == 'm' ? date.month : date.day, times);
        },
        [&](char c) { shown += c; });
    shown.erase(shown.find_last_not_of(" ,-./") + 1);
    return shown;
}

Text showTime(int32_t seconds, std::string_view picture) {
    picture = withoutPrefixes(picture);
    const size_t marker = picture.find_first_of("aA"); // "AM/PM" or "A/P", whose M are no minutes
    const bool twelve = marker != picture.npos;
    const int hours = seconds / 3600, shownHours = twelve ? (hours + 11) % 12 + 1 : hours;
    Text shown;
    eachElement(
        picture.substr(0, std::min(marker, picture.find(';'))), "hms",
        [&](char letter, size_t times) {
            shown += padded(letter == 'h'   ? shownHours
                            : letter == 'm' ? seconds / 60 % 60
                                            : seconds % 60,
                            times);
        },
        [&](char c) {
            if (c == ':' || c == '.') shown += c;
        });
    return twelve ? shown + (hours < 12 ? " AM" : " PM") : shown;
}

} // namespace exchange
