// Objects as another system's programs leave them, for tests. Qt's keywords must be off: libgsf has them as
// names.
#pragma once

#include <QByteArray>
#include <gsf/gsf.h>

// A class that nobody here knows, the kind's name "Documento Word", and its document in a stream.
inline QByteArray foreignObject(const char *stream, const QByteArray &document) {
    GsfOutput *memory = gsf_output_memory_new();
    GsfOutfile *file = gsf_outfile_msole_new(memory);
    const guint8 type[16] = {6, 9, 2, 0, 0, 0, 0, 0, 0xC0, 0, 0, 0, 0, 0, 0, 0x46};
    gsf_outfile_msole_set_class_id(GSF_OUTFILE_MSOLE(file), type);
    const QByteArray name = "Documento Word", description = QByteArray(28, '\0') + char(name.size() + 1) +
                                                            QByteArray(3, '\0') + name + '\0';
    for (const auto &[part, bytes] :
         {std::pair<const char *, QByteArray>("\1CompObj", description), {stream, document}}) {
        GsfOutput *child = gsf_outfile_new_child(file, part, FALSE);
        gsf_output_write(child, size_t(bytes.size()), reinterpret_cast<const guint8 *>(bytes.constData()));
        gsf_output_close(child);
        g_object_unref(child);
    }
    gsf_output_close(GSF_OUTPUT(file));
    const QByteArray whole(
        reinterpret_cast<const char *>(gsf_output_memory_get_bytes(GSF_OUTPUT_MEMORY(memory))),
        qsizetype(gsf_output_size(memory)));
    g_object_unref(file);
    g_object_unref(memory);
    return whole;
}
