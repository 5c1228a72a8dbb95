// The tree of a file, read from its pages without SQLite: to save what is left of a damaged one, and to read
// through millions of records at once.
#pragma once

#include "platform/engine/file.h"
#include "platform/engine/vfs.h"

namespace engine {

constexpr uint32_t kRoot = 2; // the only table's first page
constexpr uint8_t kInner = 2, kLeaf = 10;
// Bytes of a record that lie in its page: all, else some between these.
constexpr size_t kMostLocal = (kPageSize - 12) * 64 / 255 - 23,
                 kLeastLocal = (kPageSize - 12) * 32 / 255 - 23;

struct Broken {};

// Big-endian numbers of a page or a record. Reading past the end throws Broken.
struct Reader {
    std::string_view bytes;
    size_t at = 0;

    std::string_view take(uint64_t count) {
        if (at > bytes.size() || count > bytes.size() - at) throw Broken();
        at += count;
        return bytes.substr(at - count, count);
    }
    uint32_t number(int size) {
        uint32_t value = 0;
        for (char c : take(size))
            value = value << 8 | uint8_t(c);
        return value;
    }
    uint64_t varint() {
        uint64_t value = 0;
        for (int i = 0; i < 8; ++i) {
            uint8_t byte = uint8_t(take(1)[0]);
            value = value << 7 | (byte & 0x7F);
            if (byte < 0x80) return value;
        }
        return value << 8 | uint8_t(take(1)[0]);
    }
};

// Of a cell behind its child's number; what does not fit into the page goes on in a chain of others, which
// `more` reads by their numbers. The result lies in the cell or in `whole`.
template <class More> std::string_view payload(Reader &cell, Bytes &whole, More more) {
    const uint64_t size = cell.varint();
    if (size <= kMostLocal) return cell.take(size);
    uint64_t local = kLeastLocal + (size - kLeastLocal) % (kPageSize - 4);
    if (local > kMostLocal) local = kLeastLocal;
    whole = cell.take(local);
    uint32_t next = cell.number(4);
    while (whole.size() < size) {
        const Bytes page = more(next);
        Reader reader{page};
        next = reader.number(4);
        whole.append(reader.take(std::min<uint64_t>(size - whole.size(), kPageSize - 4)));
    }
    if (next != 0) throw Broken(); // the last page names no other
    return whole;
}

Row readRow(std::string_view payload);
// Shorter than a page where the file was cut.
Bytes readPage(int fd, uint32_t number);

} // namespace engine
