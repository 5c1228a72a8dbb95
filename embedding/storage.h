// An object as it is stored: the streams of a compound file, and the kind of object that can read them.
#pragma once

#include "embedding/embedding.h"

#include <QByteArray>
#include <QString>
#include <cstring>
#include <map>
#include <optional>

inline bool operator==(const TbOleClass &a, const TbOleClass &b) {
    return !memcmp(a.bytes, b.bytes, 16);
}

namespace embedding {

struct Storage {
    TbOleClass type{};
    std::map<QString, QByteArray> streams;
    QByteArray whole = {}; // of kinds that nobody here reads: the file as it came
};

// Equal contents give equal bytes. Empty when memory runs out.
QByteArray toCompoundFile(const Storage &storage);
// Storages within are left out; nothing when the bytes are damaged.
std::optional<Storage> fromCompoundFile(const QByteArray &bytes);

// A member of a ZIP archive, "Thumbnails/thumbnail.png"; empty when it is missing or larger than `most`.
QByteArray zipMember(const QByteArray &archive, const QString &path, qsizetype most);

QString classText(const TbOleClass &type); // {0003000C-0000-0000-C000-000000000046}
TbOleBlock blockOf(const QByteArray &bytes);

} // namespace embedding
