#include "runtime/exchange/outfile.h"

#include <algorithm>
#include <bit>

namespace exchange {
namespace {

constexpr int TooLong = 3908;

std::string littleEndian(uint64_t value, int width) {
    std::string bytes;
    for (; width > 0; --width, value >>= 8)
        bytes += char(value);
    return bytes;
}

} // namespace

OutFile::OutFile(const std::string &path) : m_file(std::fopen(path.c_str(), "r+b"), std::fclose) {
    check(m_file != nullptr);
}

void OutFile::check(bool done) {
    if (!done && !m_failure) m_failure = Fail::DiskFull;
}

OutFile &OutFile::operator<<(std::string_view bytes) {
    if (!m_failure) check(std::fwrite(bytes.data(), 1, bytes.size(), m_file.get()) == bytes.size());
    return *this;
}

OutFile &OutFile::operator<<(char byte) {
    return *this << std::string_view(&byte, 1);
}

OutFile &OutFile::line(std::string_view text) {
    return *this << text << LineEnd;
}

OutFile &OutFile::word(int value) {
    return *this << littleEndian(uint64_t(value), 2);
}

OutFile &OutFile::number(uint32_t value) {
    return *this << littleEndian(value, 4);
}

OutFile &OutFile::real(double value) {
    return *this << littleEndian(std::bit_cast<uint64_t>(value), 8);
}

void OutFile::seek(long position) {
    if (!m_failure) check(std::fseek(m_file.get(), position, SEEK_SET) == 0);
}

Failure OutFile::close() {
    if (m_file) check(std::fclose(m_file.release()) == 0);
    return m_failure;
}

Failure FileWriter::begin(const std::vector<Column> &columns, int64_t count) {
    m_columns = columns;
    m_announced = count;
    header();
    return m_out.failure();
}

Failure FileWriter::finish() {
    trailer();
    return m_out.close();
}

std::vector<Failure> FileWriter::remarks() const {
    if (m_cut == 0) return {};
    return {{TooLong, {}, std::to_string(m_cut)}};
}

const Text &FileWriter::textOf(const Cell &cell) const {
    return m_options.formatted ? cell.shown : cell.value.text.text;
}

void FileWriter::cut(Text &text, size_t length) {
    if (text.size() <= length) return;
    if (m_options.characterSet == Utf8Set)
        while (length > 0 && (uint8_t(text[length]) & 0xC0) == 0x80)
            --length;
    text.resize(length);
    ++m_cut;
}

const IntlFormats &formatsOf(const Cell &cell) {
    return cell.value.home ? cell.value.home->formats() : SystemFormats();
}

Text plainNumber(const Cell &cell) {
    return plainNumber(cell.value.text.text, cell);
}

Text plainNumber(const Text &text, const Cell &cell) {
    return Intl_NumStrToNRec(text, formatsOf(cell)).text;
}

Text padded(int64_t number, size_t width) {
    const Text digits = std::to_string(number);
    return Text(width - std::min(width, digits.size()), '0') + digits;
}

const Cell &firstOf(const std::vector<Cell> &repetitions) {
    static const Cell none;
    return repetitions.empty() ? none : repetitions[0];
}

size_t filledRepetitions(const std::vector<Cell> &repetitions) {
    size_t count = repetitions.size();
    while (count > 0 && repetitions[count - 1].isEmpty())
        --count;
    return count;
}

} // namespace exchange
