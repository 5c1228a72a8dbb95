#include "runtime/documents/keys.h"

#include "platform/engine/engine.h"

#include <algorithm>

namespace documents {

namespace {

// Bytes of a serial key, told by its first byte: 0xxxxxxx 1, 10xxxxxx 2, 110xxxxx 3 and so on up to 8.
size_t serialSize(uint8_t first) {
    size_t size = 1;
    while (size < 8 && first & (0x80 >> (size - 1)))
        ++size;
    return size;
}

using engine::element;

} // namespace

Bytes Key(std::initializer_list<int> codes) {
    return engine::codes(codes);
}

Bytes IdKey(uint16_t id) {
    return element(ByteWriter().u16(id).bytes());
}

Bytes IdPairKey(uint16_t first, uint16_t second) {
    return element(ByteWriter().u16(first).u16(second).bytes());
}

Bytes IdTripleKey(uint16_t first, uint16_t second, uint16_t third) {
    return element(ByteWriter().u16(first).u16(second).u16(third).bytes());
}

Bytes MakeLongKey(uint32_t number) {
    return element(ByteWriter().u32(number).bytes());
}

double NumberKeyToReal(std::string_view key) {
    double number = 0;
    for (char c : engine::firstElement(key).substr(std::min<size_t>(1, key.size())))
        number = number * 256 + uint8_t(c);
    return number;
}

void EncodeKeyNumber(Bytes &key, int number) {
    if (number <= 1) return;
    const bool alone = key.empty();
    if (number < 128) {
        key += char(number);
    } else {
        key += char(0x80 + ((number - 128) >> 8));
        key += char(number - 128);
    }
    if (!alone) key[0] = char(key.size() - 1);
}

int DecodeKeyNumber(Bytes &key) {
    const Bytes whole = key;
    ShortenKey(key);
    const std::string_view number = std::string_view(whole).substr(key.size());
    if (number.empty()) return 1;
    const uint8_t first = uint8_t(number[0]);
    return number.size() == 1 ? first : (first & 0x7F) * 256 + uint8_t(number[1]) + 128;
}

void ShortenKey(Bytes &key) {
    if (key.size() < 2) return;
    const size_t size = serialSize(uint8_t(key[1]));
    if (key.size() <= size + 1) return;
    key.resize(size + 1);
    key[0] = char(size);
}

bool IsValidKey(std::string_view key) {
    return key.size() >= 2 && size_t(uint8_t(key[0])) == key.size() - 1 && uint8_t(key[1]) != 0xFF &&
           serialSize(uint8_t(key[1])) == key.size() - 1;
}

Bytes MakeCatalogKey(const CatalogKey &parts) {
    Bytes key = parts.field;
    if (!parts.relationship.empty()) key = element('\0' + parts.relationship + parts.field);
    EncodeKeyNumber(key, parts.repetition);
    return key;
}

CatalogKey SplitCatalogKey(std::string_view key) {
    CatalogKey parts;
    if (key.size() > 2 && key[1] == 0) {
        const std::string_view inner = key.substr(2);
        parts.relationship = engine::firstElement(inner);
        key = inner.substr(parts.relationship.size());
    }
    parts.field = key;
    parts.repetition = DecodeKeyNumber(parts.field);
    return parts;
}

bool KeyGreaterIgnoringLengthByte(std::string_view a, std::string_view b) {
    return a.substr(std::min<size_t>(1, a.size())) > b.substr(std::min<size_t>(1, b.size()));
}

} // namespace documents
