#include "platform/engine/pages.h"

#include <algorithm>
#include <unistd.h>
#include <utility>

namespace engine {

Row readRow(std::string_view payload) {
    Reader head{payload}, body{payload};
    const uint64_t headSize = head.varint();
    uint64_t types[3];
    body.at = headSize;
    for (uint64_t &type : types)
        type = head.varint();
    if (head.at != headSize) throw Broken();
    const auto blob = [&](uint64_t type) {
        if (type != 0 && (type < 12 || type % 2 != 0)) throw Broken();
        return type == 0 ? std::string_view() : body.take((type - 12) / 2);
    };
    Row row;
    row.path = blob(types[0]);
    if (types[1] != 1 && types[1] != 8 && types[1] != 9) throw Broken();
    row.kind = Kind(types[1] == 1 ? body.number(1) : types[1] - 8);
    row.datum = blob(types[2]);
    if (body.at != payload.size()) throw Broken();
    return row;
}

Bytes readPage(int fd, uint32_t number) {
    if (number == 0) throw Broken();
    Bytes bytes(kPageSize, '\0');
    const ssize_t size = pread(fd, bytes.data(), bytes.size(), kHeadSize + off_t(number - 1) * kPageSize);
    if (size <= 0) throw Broken();
    bytes.resize(size_t(size));
    return bytes;
}

namespace {

// Goes through the tree from a path on, in order, up to another one.
class PageScan {
public:
    PageScan(int fd, std::string_view from, std::string_view until,
             const std::function<bool(const Row &)> &use)
        : m_fd(fd), m_from(from), m_until(until), m_use(use) {}

    // False: `use` wants no more, or the end was reached.
    bool page(uint32_t number, int depth = 0) {
        constexpr int MostLevels = 20; // a tree that leads into itself has no end
        if (depth > MostLevels) throw Broken();
        const Bytes bytes = treePage(number);
        const bool inner = bytes[0] == kInner;
        if (!inner && bytes[0] != kLeaf) throw Broken();
        Reader head{bytes, 3};
        const uint32_t cells = head.number(2);
        head.at = inner ? 12 : 8;
        bool inside = false; // all of a leaf lies between the two paths
        if (!inner && cells > 0) {
            const size_t last = Reader{bytes, head.at + 2 * (cells - 1)}.number(2);
            inside = begin(bytes, Reader{bytes, head.at}.number(2)) && row(bytes, last).path < m_until;
        }
        for (uint32_t at = 0; at < cells; ++at) {
            const size_t place = head.number(2);
            if (inner) {
                if (!innerCell(bytes, place, depth)) return false;
                continue;
            }
            const Row found = row(bytes, place);
            if (!inside && found.path < m_from) continue;
            if ((!inside && found.path >= m_until) || !m_use(found)) return false;
        }
        return !inner || page(Reader{bytes, 8}.number(4), depth + 1);
    }

private:
    // Neighbours mostly stand side by side: then many are read at once.
    Bytes treePage(uint32_t number) {
        constexpr size_t AtOnce = 32;
        const bool isNext = number == std::exchange(m_number, number) + 1;
        size_t at = size_t(number - m_first) * kPageSize;
        if (number < m_first || at >= m_ahead.size()) {
            if (!isNext) return readPage(m_fd, number);
            m_ahead.resize(AtOnce * kPageSize);
            const ssize_t size =
                pread(m_fd, m_ahead.data(), m_ahead.size(), kHeadSize + off_t(number - 1) * kPageSize);
            m_ahead.resize(size_t(std::max<ssize_t>(size, 0)));
            if (m_ahead.empty()) throw Broken();
            m_first = number;
            at = 0;
        }
        return m_ahead.substr(at, kPageSize);
    }
    // Pages must come in order, or a damaged tree could lead back into itself again and again. Answers
    // whether the page begins behind the start.
    bool begin(const Bytes &bytes, size_t place) {
        const Row first = row(bytes, place);
        if (!m_last.empty() && first.path <= m_last) throw Broken();
        m_last.assign(first.path);
        return first.path >= m_from;
    }
    // A record that stands between what lies below it and what comes behind.
    bool innerCell(const Bytes &bytes, size_t place, int depth) {
        const uint32_t child = Reader{bytes, place}.number(4);
        const Row found = row(bytes, place + 4);
        if (found.path < m_from) return true; // and so does all below it
        const Bytes path(found.path), datum(found.datum);
        return page(child, depth + 1) && path < m_until && m_use({path, datum, found.kind});
    }
    Row row(const Bytes &bytes, size_t place) {
        const auto *cell = reinterpret_cast<const uint8_t *>(bytes.data()) + place;
        if (place + 5 < bytes.size() && (cell[0] | cell[2] | cell[4]) < 0x80 && cell[1] == 4 &&
            cell[3] >> 1 == 4) {
            // Nearly all are so short that each of their numbers is one byte.
            const size_t path = (cell[2] - 12) / 2, datum = cell[4] ? (cell[4] - 12) / 2 : 0;
            if (cell[2] >= 12 && (cell[4] >= 12 || !cell[4]) && 4 + path + datum == cell[0] &&
                place + 5 + path + datum <= bytes.size()) {
                const char *start = bytes.data() + place + 5;
                return {{start, path}, {start + path, datum}, Kind(cell[3] - 8)};
            }
        }
        return longRow({bytes, place});
    }
    Row longRow(Reader cell) {
        const Reader start = cell;
        const uint64_t size = cell.varint();
        if (size > kMostLocal) {
            // Of a large datum only the path is wanted, which mostly stands in the page.
            Reader head = cell;
            const uint64_t headSize = head.varint(), path = head.varint();
            const bool isLarge = head.varint() == 1;
            const uint64_t end = headSize + (path - 12) / 2;
            if (isLarge && path >= 12 && end <= kLeastLocal)
                return {cell.take(end).substr(headSize), {}, kLarge};
            cell = start;
        } else {
            cell = start;
        }
        const Row found =
            readRow(payload(cell, m_whole, [this](uint32_t next) { return readPage(m_fd, next); }));
        return found.kind == kLarge ? Row{found.path, {}, kLarge} : found;
    }

    int m_fd;
    std::string_view m_from, m_until;
    const std::function<bool(const Row &)> &m_use;
    Bytes m_last, m_whole, m_ahead;
    uint32_t m_first = 0, m_number = 0; // the first page of those read ahead, and the last one asked for
};

} // namespace

bool File::isOnDisk() const {
    return ready_ && waiting_ == 0 && !temporary_;
}

void File::scan(std::string_view from, std::string_view until, const std::function<bool(const Row &)> &use) {
    if (!isOnDisk()) return walk(from, [&](const Row &row) { return row.path < until && use(row); });
    try {
        PageScan(fd_, from, until, use).page(kRoot);
    } catch (Broken) {
        fail(kDamaged, path_ + ": a page is damaged");
    }
}

} // namespace engine
