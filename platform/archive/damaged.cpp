#include "platform/archive/damaged.h"

#include "platform/archive/archive.h"
#include "platform/archive/connection.h"

#include <QStringDecoder>
#include <QtEndian>

#include <bit>

namespace archive {
namespace {

constexpr uchar innerPage = 5, leafPage = 13;

// Reads forwards within its bytes; what lies beyond them makes it fail.
class Reader {
public:
    Reader(const QByteArray &bytes, qsizetype at) : bytes_(bytes), at_(at) {}

    bool failed() const { return failed_; }
    qsizetype at() const { return at_; }

    QByteArray take(qint64 size) {
        if (size < 0 || at_ < 0 || size > bytes_.size() - at_) failed_ = true;
        if (failed_) return {};
        at_ += size;
        return bytes_.mid(at_ - size, size);
    }

    template <typename T> T number() {
        const QByteArray bytes = take(sizeof(T));
        return failed_ ? T() : qFromBigEndian<T>(bytes.constData());
    }

    // Seven bits a byte, the first ones first; the ninth byte holds eight.
    qint64 varint() {
        quint64 value = 0;
        for (int i = 0; i < 9; ++i) {
            const uchar byte = number<uchar>();
            if (i == 8) return value << 8 | byte;
            value = value << 7 | (byte & 0x7f);
            if (!(byte & 0x80)) break;
        }
        return value;
    }

private:
    const QByteArray &bytes_;
    qsizetype at_;
    bool failed_ = false;
};

qint64 sizeOf(qint64 type) {
    constexpr int sizes[] = {0, 1, 2, 3, 4, 6, 8, 8, 0, 0, 0, 0};
    return type < 12 ? sizes[std::max<qint64>(type, 0)] : (type - 12) / 2;
}

std::optional<QVariant> valueOf(qint64 type, const QByteArray &bytes) {
    if (type == 0) return QVariant();
    if (type == 8 || type == 9) return QVariant(type - 8);
    if (type == 7) return QVariant(std::bit_cast<double>(qFromBigEndian<quint64>(bytes.constData())));
    if (type >= 12) {
        QStringDecoder decoder(QStringDecoder::Utf8);
        const QString text = decoder(bytes);
        if (decoder.hasError() || text.contains(QChar(0))) return {}; // no text that was typed
        return QVariant(text);
    }
    qint64 value = static_cast<signed char>(bytes[0]);
    for (qsizetype i = 1; i < bytes.size(); ++i)
        value = value * 256 + static_cast<uchar>(bytes[i]);
    return QVariant(qlonglong(value));
}

// The record tells the kinds of its values first; they must fill it exactly.
std::optional<QVariantList> valuesOf(const QByteArray &record) {
    Reader header(record, 0);
    const qint64 headerSize = header.varint();
    if (header.failed() || headerSize < 1 || headerSize > record.size()) return {};
    Reader body(record, headerSize);
    QVariantList values;
    while (header.at() < headerSize) {
        const qint64 type = header.varint();
        const QByteArray bytes = body.take(sizeOf(type));
        if (header.failed() || body.failed() || type < 0 || type == 10 || type == 11) return {};
        const auto value = valueOf(type, bytes);
        if (!value) return {};
        values << *value;
    }
    if (values.isEmpty() || header.at() != headerSize || body.at() != record.size()) return {};
    return values;
}

int headerAt(quint32 page) {
    return page == 1 ? 100 : 0; // the file's own header comes first
}

} // namespace

DamagedFile::DamagedFile(const QString &path) : file_(path) {
    if (!file_.open(QIODevice::ReadOnly)) fail(Error::Missing, "Impossibile leggere " + path);
    const QByteArray header = file_.read(100);
    if (header.size() < 100) fail(Error::NotAnArchive, "Il file non e' un archivio di questo programma");
    if (header.startsWith("SQLite format 3")) {
        const int size = qFromBigEndian<quint16>(header.constData() + 16);
        if (size >= 512 && std::has_single_bit(unsigned(size))) pageSize_ = size;
        if (size == 1) pageSize_ = 65536;
        usable_ = pageSize_ - static_cast<uchar>(header[20]);
    }
    pageCount_ = quint32((file_.size() + pageSize_ - 1) / pageSize_);
}

QByteArray DamagedFile::page(quint32 number) const {
    if (number < 1 || number > pageCount_ || !file_.seek(qint64(number - 1) * pageSize_)) return {};
    const QByteArray bytes = file_.read(pageSize_);
    return bytes.size() == pageSize_ ? bytes : QByteArray();
}

Tree DamagedFile::tree(quint32 root) const {
    Tree tree;
    std::set<quint32> seen;
    QList<quint32> open = {root};
    while (!open.isEmpty()) {
        const quint32 number = open.takeLast();
        const QByteArray bytes = page(number);
        const int header = headerAt(number);
        const uchar kind = bytes.isEmpty() ? 0 : bytes[header];
        if (!seen.insert(number).second || (kind != innerPage && kind != leafPage)) {
            tree.broken = true;
            continue;
        }
        if (kind == leafPage) {
            tree.leaves << number;
            continue;
        }
        Reader cells(bytes, header + 3);
        const int count = cells.number<quint16>();
        open << Reader(bytes, header + 8).number<quint32>();
        for (int i = 0; i < count; ++i) {
            Reader pointer(bytes, header + 12 + 2 * i);
            Reader child(bytes, pointer.number<quint16>());
            open << child.number<quint32>();
        }
    }
    return tree;
}

bool DamagedFile::isLeaf(quint32 number) const {
    const QByteArray bytes = page(number);
    return !bytes.isEmpty() && uchar(bytes[headerAt(number)]) == leafPage;
}

Leaf DamagedFile::leaf(quint32 number) const {
    Leaf leaf;
    const QByteArray bytes = page(number);
    if (bytes.isEmpty()) return leaf;
    const int header = headerAt(number);
    const int count = Reader(bytes, header + 3).number<quint16>();
    for (int i = 0; i < count && header + 10 + 2 * i <= bytes.size(); ++i) {
        const auto found = row(bytes, Reader(bytes, header + 8 + 2 * i).number<quint16>());
        if (found)
            leaf.rows << *found;
        else
            ++leaf.unreadable;
    }
    return leaf;
}

std::optional<StoredRow> DamagedFile::row(const QByteArray &page, int at) const {
    Reader cell(page, at);
    const qint64 size = cell.varint();
    const qint64 number = cell.varint();
    if (cell.failed() || size < 2 || size > file_.size()) return {};
    // Long rows keep their beginning here and the rest on pages of its own.
    const qint64 most = usable_ - 35, least = (usable_ - 12) * 32 / 255 - 23;
    qint64 here = size;
    if (size > most) {
        here = least + (size - least) % (usable_ - 4);
        if (here > most) here = least;
    }
    QByteArray record = cell.take(here);
    if (here < size) {
        const auto rest = overflow(cell.number<quint32>(), size - here);
        if (!rest) return {};
        record += *rest;
    }
    if (cell.failed()) return {};
    const auto values = valuesOf(record);
    if (!values) return {};
    return StoredRow{number, *values};
}

std::optional<QByteArray> DamagedFile::overflow(quint32 number, qint64 size) const {
    QByteArray rest;
    while (rest.size() < size) {
        const QByteArray bytes = page(number);
        if (bytes.isEmpty()) return {};
        rest += bytes.mid(4, std::min<qint64>(usable_ - 4, size - rest.size()));
        number = qFromBigEndian<quint32>(bytes.constData());
    }
    return rest;
}

std::set<quint32> DamagedFile::freePages() const {
    std::set<quint32> pages;
    const QByteArray first = page(1);
    if (!first.startsWith("SQLite format 3")) return pages;
    quint32 trunk = qFromBigEndian<quint32>(first.constData() + 32);
    while (trunk && pages.insert(trunk).second) {
        const QByteArray bytes = page(trunk);
        if (bytes.isEmpty()) break;
        Reader reader(bytes, 0);
        trunk = reader.number<quint32>();
        for (quint32 left = reader.number<quint32>(); left && !reader.failed(); --left)
            pages.insert(reader.number<quint32>());
    }
    return pages;
}

} // namespace archive
