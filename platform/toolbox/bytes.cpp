#include "platform/toolbox/bytes.h"

#include <algorithm>

namespace toolbox {

void ByteReader::seek(size_t position) {
    if (position > m_bytes.size()) {
        m_ok = false;
        position = m_bytes.size();
    }
    m_at = position;
}

std::string_view ByteReader::raw(size_t count) {
    if (count > remaining()) {
        m_ok = false;
        m_at = m_bytes.size();
        return {};
    }
    m_at += count;
    return m_bytes.substr(m_at - count, count);
}

uint64_t ByteReader::number(size_t width) {
    uint64_t value = 0;
    for (char c : raw(width))
        value = value << 8 | uint8_t(c);
    return value;
}

Bytes ByteReader::pstr() {
    const size_t length = u8();
    return Bytes(raw(length));
}

Bytes ByteReader::pstr(size_t width) {
    ByteReader field(raw(width));
    Bytes text = field.pstr();
    m_ok = m_ok && field.ok();
    return text;
}

ByteWriter &ByteWriter::number(uint64_t value, size_t width) {
    while (width > 0)
        m_bytes.push_back(char(value >> 8 * --width));
    return *this;
}

ByteWriter &ByteWriter::raw(std::string_view bytes) {
    m_bytes += bytes;
    return *this;
}

ByteWriter &ByteWriter::zeros(size_t count) {
    m_bytes.append(count, '\0');
    return *this;
}

ByteWriter &ByteWriter::pstr(std::string_view text) {
    text = text.substr(0, 255);
    return u8(unsigned(text.size())).raw(text);
}

ByteWriter &ByteWriter::pstr(std::string_view text, size_t width) {
    text = text.substr(0, std::min<size_t>(width - 1, 255));
    return pstr(text).zeros(width - 1 - text.size());
}

} // namespace toolbox
