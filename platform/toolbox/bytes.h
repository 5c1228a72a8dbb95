// Reads and writes stored records: numbers most significant byte first, length-prefixed texts.
//
// A reader never leaves its record. Reading beyond the end gives zeros and empty texts and makes ok() false
// for good, so a record is read straight through and judged once at the end.
#pragma once

#include <bit>
#include <cstdint>
#include <string>
#include <string_view>

namespace toolbox {

using Bytes = std::string; // the same type as texts, keys and data of a solution file

class ByteReader {
public:
    explicit ByteReader(std::string_view bytes) : m_bytes(bytes) {}

    bool ok() const { return m_ok; }
    void fail() { m_ok = false; } // for a reader's user who finds an impossible value
    bool atEnd() const { return m_at == m_bytes.size(); }
    size_t position() const { return m_at; }
    size_t remaining() const { return m_bytes.size() - m_at; }
    void seek(size_t position);
    void skip(size_t count) { raw(count); }

    uint8_t u8() { return uint8_t(number(1)); }
    int8_t i8() { return int8_t(number(1)); }
    uint16_t u16() { return uint16_t(number(2)); }
    int16_t i16() { return int16_t(number(2)); }
    uint32_t u32() { return uint32_t(number(4)); }
    int32_t i32() { return int32_t(number(4)); }
    double real() { return std::bit_cast<double>(number(8)); }
    std::string_view raw(size_t count); // a view into the record
    Bytes pstr();                       // a length byte and that many bytes
    Bytes pstr(size_t width);           // the same in a field of fixed width, length byte included

private:
    uint64_t number(size_t width);

    std::string_view m_bytes;
    size_t m_at = 0;
    bool m_ok = true;
};

class ByteWriter {
public:
    const Bytes &bytes() const { return m_bytes; }
    size_t size() const { return m_bytes.size(); }

    ByteWriter &u8(unsigned value) { return number(value, 1); }
    ByteWriter &u16(unsigned value) { return number(value, 2); }
    ByteWriter &u32(uint32_t value) { return number(value, 4); }
    ByteWriter &real(double value) { return number(std::bit_cast<uint64_t>(value), 8); }
    ByteWriter &raw(std::string_view bytes);
    ByteWriter &zeros(size_t count);
    ByteWriter &pstr(std::string_view text);               // cut at 255 characters
    ByteWriter &pstr(std::string_view text, size_t width); // cut to the field, the rest of it zeros

private:
    ByteWriter &number(uint64_t value, size_t width);

    Bytes m_bytes;
};

} // namespace toolbox
