#include "platform/engine/file.h"

#include <cstring>

namespace engine {

namespace {

size_t zeroFrom(std::string_view text, size_t from) {
    return text.find('\0', from);
}

// A serial key's first byte tells its length: below 0x80 one byte, below 0xC0 two, and so on to 0xFE, eight.
size_t serialLength(uint8_t first) {
    size_t length = 1;
    for (int bit = 0x80; bit & first; bit >>= 1)
        ++length;
    return length;
}

} // namespace

Bytes element(std::string_view bytes) {
    bytes = bytes.substr(0, 255);
    Bytes key(1, char(bytes.size()));
    return key.append(bytes);
}

Bytes codes(std::initializer_list<int> codes) {
    Bytes key;
    for (int code : codes)
        key.append({1, char(code)});
    return key;
}

std::string_view firstElement(std::string_view key) {
    size_t size = key.empty() ? 0 : size_t(uint8_t(key[0])) + 1;
    return size > key.size() ? std::string_view() : key.substr(0, size);
}

bool nextSerial(Bytes &key) {
    Bytes serial = key.empty() ? Bytes() : key.substr(1);
    if (serial.empty()) serial.assign(1, '\0');
    size_t length = serialLength(uint8_t(serial[0]));
    if (length > 8) return false;
    serial.resize(length); // a damaged counter must still rise
    size_t at = length;
    while (at > 0 && ++serial[at - 1] == 0)
        --at;
    if (serialLength(uint8_t(serial[0])) > 8) return false;
    serial.resize(serialLength(uint8_t(serial[0])));
    key = element(serial);
    return true;
}

std::string keyText(std::string_view key) {
    static const char digits[] = "0123456789ABCDEF";
    std::string text;
    while (!key.empty()) {
        std::string_view one = firstElement(key);
        if (one.empty()) return text + "[broken]";
        key.remove_prefix(one.size());
        one.remove_prefix(1);
        text += '[';
        if (one.size() == 1) {
            text += std::to_string(uint8_t(one[0]));
        } else if (!one.empty()) {
            text += "0x";
            for (char c : one)
                text.append({digits[uint8_t(c) >> 4], digits[c & 15]});
        }
        text += ']';
    }
    return text;
}

bool validKey(std::string_view key) {
    while (!key.empty()) {
        size_t size = size_t(uint8_t(key[0])) + 1;
        if (size > key.size()) return false;
        key.remove_prefix(size);
    }
    return true;
}

void appendPath(Bytes &path, std::string_view key) {
    while (!key.empty()) {
        std::string_view bytes = key.substr(1, uint8_t(key[0]));
        key.remove_prefix(bytes.size() + 1);
        for (size_t zero; (zero = zeroFrom(bytes, 0)) != Bytes::npos; bytes.remove_prefix(zero + 1))
            path.append(bytes.substr(0, zero)).append("\0\xFF", 2);
        path.append(bytes).append(2, '\0');
    }
}

size_t elementEnd(std::string_view path, size_t begin) {
    for (size_t zero = begin; (zero = zeroFrom(path, zero)) != Bytes::npos; zero += 2) {
        if (zero + 1 >= path.size()) return Bytes::npos;
        if (path[zero + 1] == 0) return zero + 2;
        if (path[zero + 1] != '\xFF') return Bytes::npos;
    }
    return Bytes::npos;
}

bool appendElement(Bytes &key, std::string_view path, size_t begin) {
    size_t end = elementEnd(path, begin), length = key.size();
    if (end == Bytes::npos) return false;
    key += '\0';
    std::string_view bytes = path.substr(begin, end - 2 - begin);
    for (size_t zero; (zero = zeroFrom(bytes, 0)) != Bytes::npos; bytes.remove_prefix(zero + 2))
        key.append(bytes.substr(0, zero + 1)); // without the byte that marks it as no end
    key.append(bytes);
    if (key.size() - length > 256) {
        key.resize(length);
        return false;
    }
    key[length] = char(key.size() - length - 1);
    return true;
}

size_t parentLength(std::string_view path) {
    size_t parent = 0;
    for (size_t end; (end = elementEnd(path, parent)) < path.size();)
        parent = end;
    return parent;
}

bool validPath(std::string_view path) {
    Bytes key;
    size_t at = 0;
    while (at < path.size() && appendElement(key, path, at))
        at = elementEnd(path, at);
    return at > 0 && at == path.size();
}

Bytes behind(std::string_view path) {
    Bytes bound(path);
    if (!bound.empty()) bound.back() = 1;
    return bound;
}

std::string_view withoutMarker(std::string_view path) {
    size_t parent = parentLength(path);
    return path.size() == parent + 2 ? path.substr(0, parent) : path;
}

} // namespace engine
