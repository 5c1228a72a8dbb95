// Damaged layouts are read, arranged, hit and drawn. Inputs: parts' and objects' records, then formats.
#include "runtime/documents/test_document.h"
#include "runtime/layouts/sample_record.h"

#include <QGuiApplication>

using namespace layouts;

extern "C" int LLVMFuzzerInitialize(int *argc, char ***argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    static QGuiApplication application(*argc, *argv);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
    static auto &file = *new TestDocument;
    static const CatalogKey field = [] {
        Action action;
        FieldEntry entry;
        entry.name = "Nome";
        const CatalogKey made{{}, *addField(*file, entry), 1};
        action.commit();
        return made;
    }();
    if (size < 8) return 0;
    Action action; // taken back
    Layout layout;
    addPart(layout, Body, 300);
    for (int i = 0; i < 4; ++i) addField(*file, layout, field, {10, int16_t(10 + i * 30), 200, int16_t(35 + i * 30)});
    if (saveLayout(*file, layout)) return 0;
    const Bytes bytes(reinterpret_cast<const char *>(data), size), tree = Key({4, 5}) + layout.key;
    FileSlot root = file->write();
    const size_t objects = std::min<size_t>(size, data[0] * 5u);
    objects > engine::kMaxDatum ? DBBigPut(root, tree + Key({4}), bytes.substr(0, objects)) : DBPut(root, tree + Key({4}), bytes.substr(0, objects));
    DBPut(root, tree + Key({3}) + layout.objects[0].dataKey, bytes.substr(objects, 166));

    const Answer<Layout> read = loadLayout(*file, layout.key);
    if (!read) return 0;
    SampleRecord record;
    record.home = &*file;
    record.set(field, TextType, {"Testo\rdi prova", "uno"});
    for (const LayoutObject &object : read->objects) record.set({object.relationship, object.field, 1}, DataType(object.dataType % 5 + 1), {"12,5", "3"});
    Canvas canvas(QSize(300, 300));
    drawRecord(canvas, *read, record, {});
    hit(*read, record, {int16_t(data[1]), int16_t(data[2])}, {});
    Layout again = *read;
    saveLayout(*file, again);
    return 0;
}
