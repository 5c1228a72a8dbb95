// Whatever records a damaged file may hold: they are arranged, hit and drawn. The input begins with the
// format and the text that all objects share; objects follow, 50 bytes each.
#include "platform/toolbox/offscreen_fuzz.h"
#include "runtime/layouts/sample_record.h"

using namespace layouts;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
    constexpr size_t Format = 166, TextLength = 30, Object = 50;
    const std::string_view bytes(reinterpret_cast<const char *>(data), size);
    if (size < Format + TextLength + 3) return 0;
    ObjectData shared;
    if (!fromStored(bytes.substr(3, Format), shared.field))
        fromStored(bytes.substr(3, FieldFormat::MergeTextSize), shared.field);
    fromStored(bytes.substr(3, 18), shared.portal);
    shared.text.text = bytes.substr(3 + Format, TextLength);

    Layout layout;
    addPart(layout, Header, data[0]);
    addPart(layout, Body, 300);
    SampleRecord record;
    for (size_t at = 3 + Format + TextLength; at + Object <= size; at += Object) {
        LayoutObjects one;
        if (!fromStored(bytes.substr(at, Object), one)) continue;
        const LayoutObject &object = one.front();
        layout.objects.emplace_back(object, shared);
        record.set({object.relationship, object.field, 1}, DataType(object.dataType % 5 + 1),
                   {shared.text.text, "12,5", "3/4/2026"});
        if (record.related.size() < 3) record.related[object.relationship] = std::vector<SampleRecord>(3);
    }
    arrange(layout);
    Canvas canvas(QSize(300, 300));
    DrawSettings settings;
    settings.zoom = 0.25 + data[1] % 16 / 4.0;
    settings.outlines = data[1] & 128;
    drawRecord(canvas, layout, record, settings);
    hit(layout, record, {int16_t(data[1]), int16_t(data[2])}, settings);
    listMetrics(layout);
    return 0;
}
