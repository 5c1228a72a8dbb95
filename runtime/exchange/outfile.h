// The file that a format is written to, and how values become texts in it. Private to this folder.
#pragma once

#include "runtime/exchange/filetypes.h"
#include "runtime/exchange/writers.h"

#include <cstdio>
#include <memory>

namespace exchange {

// Bytes on their way into a file that exists already. The first failure is kept; writing goes on without
// effect. Numbers stand with their least significant byte first.
class OutFile {
public:
    explicit OutFile(const std::string &path);

    OutFile &operator<<(std::string_view bytes);
    OutFile &operator<<(char byte);
    OutFile &line(std::string_view text); // and what ends lines in exchanged files
    OutFile &word(int value);             // 16 bits
    OutFile &number(uint32_t value);      // 32 bits
    OutFile &real(double value);
    void seek(long position);

    const Failure &failure() const { return m_failure; }
    Failure close();

private:
    void check(bool done);

    std::unique_ptr<std::FILE, int (*)(std::FILE *)> m_file;
    Failure m_failure;
};

inline constexpr std::string_view LineEnd = "\r\n";

// What most formats have in common.
class FileWriter : public RowWriter {
public:
    explicit FileWriter(const WriterOptions &options) : m_options(options), m_out(options.path) {}

    Failure begin(const std::vector<Column> &columns, int64_t count) override;
    Failure finish() override;
    std::vector<Failure> remarks() const override;

protected:
    virtual void header() {}
    virtual void trailer() {}

    // In the internal character set: what a person saw, if that is wanted, else what is stored.
    const Text &textOf(const Cell &cell) const;
    std::string encoded(std::string_view text) const { return toSet(text, m_options.characterSet); }
    // Cut to a length, and counted as cut. Not within a character.
    void cut(Text &text, size_t length);

    WriterOptions m_options;
    OutFile m_out;
    std::vector<Column> m_columns;
    int64_t m_announced = 0, m_rows = 0;
    int m_cut = 0;
};

const IntlFormats &formatsOf(const Cell &cell);
// Digits with a point, whatever the file's separators; empty for a text without any digit.
Text plainNumber(const Cell &cell);
Text plainNumber(const Text &text, const Cell &cell); // in the formats of that cell
Text padded(int64_t number, size_t width);            // with zeros in front
// As stored: only formats with one value in each place need it.
const Cell &firstOf(const std::vector<Cell> &repetitions);
// Without the empty ones at the end.
size_t filledRepetitions(const std::vector<Cell> &repetitions);

// For a new field: "Cliente::Nome" becomes "Cliente:Nome". A long name keeps its beginning and its end, where
// the questions of a form differ. Where another field has the name, numbers take the place of its end.
Text freeName(Text name, const std::function<bool(const Text &)> &isFree);

MakeWriter tabWriter, commaWriter, basicWriter, mergeWriter, sylkWriter, difWriter, worksheetWriter,
    dbfWriter, htmlWriter, solutionWriter;

} // namespace exchange
