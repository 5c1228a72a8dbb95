// Sheets: formats that tell cells by row and column. Private to this folder.
#pragma once

#include "runtime/exchange/infile.h"

#include <map>

namespace exchange {

class SheetReader : public RowReader {
public:
    Failure open(); // reads all cells once: 700 when they are no sheet

    const std::vector<Column> &columns() const override { return m_columns; }
    int64_t count() const override { return m_count; }
    Answer<Row> next() override;
    Failure rewind() override;
    std::optional<int32_t> dayZero() const override { return m_dayZero; }

protected:
    struct SheetCell {
        int64_t row = 0, column = 0;
        Cell cell;
    };
    virtual bool begin() = 0; // at the first cell, whatever was read before; false: this is no sheet
    virtual Answer<SheetCell> nextCell() = 0;

    void countFrom1904();
    static bool isDay(double number) { return number >= 0 && number < 2958466; } // up to the year 9999
    int32_t dayOf(double number) const { return exchange::dayOf(number, m_dayZero); }
    int64_t m_declaredFirst = 1; // column; cells may lie before it all the same

private:
    static constexpr int64_t MostColumns = 16384;

    Answer<Row> collected();
    static void put(Row &row, size_t column, Cell cell);

    std::vector<Column> m_columns;
    int64_t m_count = 0, m_firstColumn = 1;
    int32_t m_dayZero = usualDayZero();
    Answer<SheetCell> m_ahead;
    // Only where the file does not tell them row by row: all of them.
    std::map<int64_t, std::map<size_t, Cell>> m_rows;
    std::map<int64_t, std::map<size_t, Cell>>::const_iterator m_row;
};

// "dd/mm/yyyy", "h:mm": numbers that are shown so are dates or times. TextType for other pictures.
DataType pictureType(std::string_view picture);
Text showDate(int32_t day, std::string_view picture);
Text showTime(int32_t seconds, std::string_view picture);

} // namespace exchange
