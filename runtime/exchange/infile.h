// What the formats read from, and how texts become values. Private to this folder.
#pragma once

#include "runtime/exchange/filetypes.h"
#include "runtime/exchange/readers.h"

#include <cstdio>

namespace exchange {

constexpr size_t LongestValue = 64000; // of any field

// The bytes of a file, one after the other. After a failure there are none left.
class InFile {
public:
    static constexpr int End = -1;

    explicit InFile(const std::string &path);

    int peek() { return m_at < m_block.size() || refill() ? uint8_t(m_block[m_at]) : End; }
    int next() {
        const int byte = peek();
        if (byte != End) ++m_at;
        return byte;
    }
    std::string bytes(size_t count); // fewer at the end
    uint16_t word();                 // least significant byte first; 0 at the end

    void seek(int64_t position);
    int64_t position() const { return m_start + int64_t(m_at); }
    int64_t size() const { return m_size; }
    double done() const { return m_size > 0 ? double(position()) / double(m_size) : 1; }
    const Failure &failure() const { return m_failure; }

protected:
    void endAt(int64_t size); // seek() has to follow

private:
    bool refill();

    std::unique_ptr<std::FILE, int (*)(std::FILE *)> m_file;
    std::string m_block;
    size_t m_at = 0;
    int64_t m_start = 0; // of the block in the file
    int64_t m_size = 0;
    Failure m_failure;
};

// A text, without what is none of its characters or rows: marks around it, and a first line "sep=;" that
// tells spreadsheets what parts the values. Lines end with CR, CR LF or LF; in a text without quotes that has
// any CR, a LF that ends no line is a break within a value.
class TextFile : public InFile {
public:
    static constexpr int LineEnd = 256;

    explicit TextFile(const std::string &path, bool quotes = false);

    int next();
    int peek();
    void rewind() { seek(m_first); }
    std::string line(); // the rest of it, up to LongestValue bytes
    void skipLine();
    char toldSeparator() const { return m_separator; } // by its first line; 0: none

private:
    void skipSeparatorLine();
    bool hasReturns();

    int64_t m_first = 0;
    bool m_feedsEndLines = true;
    char m_separator = 0;
};

// What parts the values of a text with commas: spreadsheets write semicolons where a comma begins the
// decimals. Then most lines have some, and one of them has no comma, or no line has commas alone.
char separatorOfValues(const std::string &path);

inline Cell textCell(Text text) {
    return {{TextType, {text, {}, {}}}, text};
}
// A number written with a decimal point, maybe with an exponent: all its digits. `shown` is the text itself.
std::optional<Cell> numberCell(const Text &text);
// The same of a number as accounts, old programs and people write it: "(1.234,50)" and "1234,50-" are
// "-1234.50". Empty: it is no number as a whole; nor is the round price "25,-", whose dash is no sign.
// Amounts with one of the Currencies tell by themselves what parts their decimals.
constexpr std::string_view Currencies = "$\xA3\xDB"; // $, £ and €
std::string usualNumber(std::string_view text, char decimal, char thousands);
Cell numberCell(double number, Text shown);
// Day numbers and seconds.
Cell typedCell(DataType type, int32_t value, Text shown);

// Sheets count days from 30 December 1899, as if there had been a 29 February 1900; some from 1 January 1904.
int32_t usualDayZero();
int32_t dayOf(double number, int32_t dayZero); // from 0; without its fraction
int32_t secondsOf(double number);              // of the day

// What the formats offer. The path in the options is that of a regular file.
MakeReader openTabbed, openCommas, openMerge, openSylk, openDif, openWorksheet, openSolution;

} // namespace exchange
