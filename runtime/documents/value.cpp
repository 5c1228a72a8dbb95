#include "runtime/documents/value.h"

#include "runtime/documents/document.h"
#include "runtime/documents/storedrecords.h"

namespace documents {
namespace {

// Behind the style runs: which of the two tables were written, and what they are for.
const Bytes DescriptorKey = StyleRunsKey + Key({0});
constexpr uint16_t CharacterStyles = 0x000F, ParagraphStyles = 0xFF00, HasDescriptor = 0x0080;

uint16_t descriptorOf(FileSlot &slot, std::string_view dataKey) {
    Text stored;
    if (!DBGet(slot, Bytes(dataKey) + DescriptorKey, stored) || stored.empty()) return CharacterStyles;
    return uint16_t(uint8_t(stored[0]) | (stored.size() > 1 ? uint8_t(stored[1]) << 8 : 0));
}

void readStyles(FileSlot &slot, std::string_view dataKey, FieldValue &value) {
    const uint16_t descriptor = descriptorOf(slot, dataKey);
    if (descriptor & CharacterStyles && DBGetRecord(slot, Bytes(dataKey) + StyleRunsKey, value.text.styles) &&
        !(descriptor & HasDescriptor))
        QTEClearXStyle(value.text.styles);
    if (descriptor & ParagraphStyles) DBGetRecord(slot, Bytes(dataKey) + ParagraphsKey, value.text.paras);
    const bool plain = value.text.styles.empty() && value.text.paras.empty();
    if (!plain) value.ownStyles = descriptor & uint16_t(~HasDescriptor);
}

bool writeStyles(FileSlot &slot, std::string_view dataKey, const StyledText &text, uint16_t own) {
    if (own & CharacterStyles && !DBPutRecord(slot, Bytes(dataKey) + StyleRunsKey, text.styles)) return false;
    if (own & ParagraphStyles && !DBPutRecord(slot, Bytes(dataKey) + ParagraphsKey, text.paras)) return false;
    const Bytes descriptor{char((own & 0xFF) | HasDescriptor), char(own >> 8)};
    return DBPut(slot, Bytes(dataKey) + DescriptorKey, descriptor);
}

const IntlFormats &formatsOf(const Document *document) {
    return document ? document->formats() : SystemFormats();
}

} // namespace

FieldValue inFile(const FieldValue &value, Document &target) {
    FieldValue result = value;
    result.home = &target;
    if (value.home == &target || value.isEmpty()) return result;
    if (value.type == TextType) {
        for (StyleRun &run : result.text.styles) {
            int16_t &font = run.style.text.font;
            if (value.home)
                font = target.storedFontByName(value.home->fontNameOf(font));
            else
                font = target.storedFont(font);
        }
    } else if (value.type != ContainerType) {
        result.text = {
            Intl_XlatString(value.type, formatsOf(value.home), target.formats(), value.text.text), {}, {}};
    }
    return result;
}

Answer<FieldValue> readValue(Document &home, FileSlot &slot, std::string_view dataKey, DataType type) {
    FieldValue value{type, {}, 0xFF0F, &home};
    const uint32_t failures = engine::failures();
    Datum datum;
    const bool found = DBGetAt(slot, dataKey, datum);
    if (found && datum.large && DBBigGet(slot, dataKey, datum.bytes)) readStyles(slot, dataKey, value);
    if (engine::failures() != failures) return engineFailure(home.title());
    if (!found) return {};
    value.text.text = std::move(datum.bytes);
    return value;
}

Failure writeValue(FileSlot &slot, std::string_view dataKey, const FieldValue &value) {
    const uint32_t failures = engine::failures();
    const StyledText &text = value.text;
    uint16_t own = value.type == TextType ? value.ownStyles : uint16_t(0);
    if (text.styles.empty()) own &= uint16_t(~CharacterStyles);
    if (text.paras.empty()) own &= uint16_t(~ParagraphStyles);
    // With the styles of an earlier value; most have none, and looking is quicker than deleting.
    FileSlot styles;
    if (value.isEmpty() || (value.type == TextType && DBFindPtr(slot, dataKey, styles)))
        DBDelete(slot, dataKey);
    bool good = engine::failures() == failures;
    if (good && !value.isEmpty()) {
        if (text.text.size() <= 255 && !own)
            good = DBPut(slot, dataKey, text.text);
        else
            good = DBBigPut(slot, dataKey, text.text) && (!own || writeStyles(slot, dataKey, text, own));
    }
    return failureUnless(good);
}

} // namespace documents
