#include "embedding/storage.h"

#include <QStringList>
#include <QUuid>
#include <QtEndian>
#include <cstdlib>
#include <gsf/gsf.h>
#include <memory>

namespace embedding {
namespace {

struct Unref {
    void operator()(void *object) const { g_object_unref(object); }
};
template <class Object> using Held = std::unique_ptr<Object, Unref>;

template <class Object> Held<Object> held(Object *object) {
    return Held<Object>(object);
}

void start() {
    static const bool started = [] {
        gsf_init();
        // What is damaged is told by the callers.
        return g_log_set_handler(
                   "libgsf:msole", GLogLevelFlags(G_LOG_LEVEL_MASK | G_LOG_FLAG_RECURSION),
                   [](const char *, GLogLevelFlags, const char *, void *) {}, nullptr) != 0;
    }();
    (void)started;
}

Held<GsfInput> inputOf(const QByteArray &bytes) {
    start();
    return held(
        gsf_input_memory_new(reinterpret_cast<const guint8 *>(bytes.constData()), bytes.size(), FALSE));
}

std::optional<QByteArray> readAll(GsfInput *input, qsizetype most) {
    const gsf_off_t size = gsf_input_size(input);
    if (size < 0 || size > most) return {};
    QByteArray bytes(qsizetype(size), Qt::Uninitialized);
    if (size && !gsf_input_read(input, size_t(size), reinterpret_cast<guint8 *>(bytes.data()))) return {};
    return bytes;
}

bool writeStream(GsfOutfile *file, const QString &name, const QByteArray &bytes) {
    const auto stream = held(gsf_outfile_new_child(file, name.toUtf8().constData(), FALSE));
    return stream &&
           gsf_output_write(stream.get(), size_t(bytes.size()),
                            reinterpret_cast<const guint8 *>(bytes.constData())) &&
           gsf_output_close(stream.get());
}

} // namespace

QByteArray toCompoundFile(const Storage &storage) {
    if (!storage.whole.isEmpty()) return storage.whole;
    start();
    const auto sink = held(gsf_output_memory_new());
    const auto file = held(gsf_outfile_msole_new(sink.get()));
    gsf_outfile_msole_set_class_id(GSF_OUTFILE_MSOLE(file.get()), storage.type.bytes);
    bool whole = true;
    for (const auto &[name, bytes] : storage.streams)
        whole = whole && writeStream(file.get(), name, bytes);
    whole = gsf_output_close(GSF_OUTPUT(file.get())) && whole;
    if (!whole) return {};
    const guint8 *bytes = gsf_output_memory_get_bytes(GSF_OUTPUT_MEMORY(sink.get()));
    return QByteArray(reinterpret_cast<const char *>(bytes), qsizetype(gsf_output_size(sink.get())));
}

std::optional<Storage> fromCompoundFile(const QByteArray &bytes) {
    if (bytes.isEmpty()) return {};
    const auto input = inputOf(bytes);
    const auto file = held(gsf_infile_msole_new(input.get(), nullptr));
    if (!file) return {};
    Storage storage;
    gsf_infile_msole_get_class_id(GSF_INFILE_MSOLE(file.get()), storage.type.bytes);
    for (int i = 0; i < gsf_infile_num_children(file.get()); ++i) {
        const auto child = held(gsf_infile_child_by_index(file.get(), i));
        if (!child) return {};
        if (GSF_IS_INFILE(child.get()) && gsf_infile_num_children(GSF_INFILE(child.get())) >= 0) continue;
        std::optional<QByteArray> stream = readAll(child.get(), bytes.size());
        if (!stream) return {};
        storage.streams[QString::fromUtf8(gsf_infile_name_by_index(file.get(), i))] = std::move(*stream);
    }
    return storage;
}

QByteArray zipMember(const QByteArray &archive, const QString &path, qsizetype most) {
    if (!archive.startsWith("PK")) return {};
    const auto input = inputOf(archive);
    Held<GsfInput> member(GSF_INPUT(gsf_infile_zip_new(input.get(), nullptr)));
    for (const QString &name : path.split('/')) {
        if (!member || !GSF_IS_INFILE(member.get())) return {};
        member = held(gsf_infile_child_by_name(GSF_INFILE(member.get()), name.toUtf8().constData()));
    }
    return member ? readAll(member.get(), most).value_or(QByteArray()) : QByteArray();
}

QString classText(const TbOleClass &type) {
    const uint8_t *b = type.bytes;
    return QUuid(qFromLittleEndian<quint32>(b), qFromLittleEndian<quint16>(b + 4),
                 qFromLittleEndian<quint16>(b + 6), b[8], b[9], b[10], b[11], b[12], b[13], b[14], b[15])
        .toString()
        .toUpper();
}

TbOleBlock blockOf(const QByteArray &bytes) {
    TbOleBlock block{static_cast<uint8_t *>(malloc(size_t(bytes.size()) + 1)), 0};
    if (!block.data) return block;
    block.size = size_t(bytes.size());
    memcpy(block.data, bytes.constData(), block.size);
    block.data[block.size] = 0;
    return block;
}

} // namespace embedding
