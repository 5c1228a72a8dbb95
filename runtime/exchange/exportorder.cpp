// What a file remembers of its exports, byte by byte as files have it.
#include "runtime/exchange/export.h"
#include "runtime/exchange/filetypes.h"

namespace exchange {
namespace {

// The relationship's key without its length, a zero, the field's key; for a summary's groups a zero and the
// key of the field that they are made by. Keys may hold zeros of their own.
Bytes toEntry(const ExportField &field) {
    const Bytes &relationship = field.field.relationship;
    Bytes entry = relationship.substr(std::min<size_t>(1, relationship.size())) + '\0' + field.field.field;
    if (!field.groupBy.field.empty()) entry += '\0' + MakeCatalogKey(field.groupBy);
    return entry;
}

std::optional<ExportField> fromEntry(std::string_view entry) {
    ExportField field;
    if (!entry.empty() && entry[0] != 0) {
        Bytes relationship = char(entry.size()) + Bytes(entry);
        ShortenKey(relationship);
        if (!IsValidKey(relationship)) return {};
        entry.remove_prefix(relationship.size() - 1);
        field.field.relationship = std::move(relationship);
    }
    ByteReader in(entry);
    if (in.u8() != 0) return {};
    const Bytes key = in.pstr();
    field.field.field = char(key.size()) + key;
    if (!in.ok() || !IsValidKey(field.field.field)) return {};
    if (!in.atEnd()) {
        in.skip(1);
        field.groupBy = SplitCatalogKey(in.raw(in.remaining()));
    }
    return field;
}

} // namespace

static std::optional<CharacterSet> ownSet(const Text &type) {
    const FileType *known = fileType(type);
    return known ? known->ownSet : std::nullopt;
}

void ExportSettings::setType(const Text &wanted) {
    if (wanted == type) return;
    if (!ownSet(type)) ofTexts = characterSet;
    type = wanted;
    characterSet = ownSet(type).value_or(ofTexts);
}

ExportSettings exportSettings(Document &document) {
    ExportSettings settings;
    FileSlot own = document.lists(), file = document.read();
    Text stored;
    if (!DBGet(own, at::ExportSettings, stored) && !DBGet(file, at::ExportSettings, stored)) return settings;
    ByteReader in(stored);
    const bool formatted = in.u8();
    const Text type(in.raw(4));
    const uint8_t characterSet = in.u8();
    if (!in.ok() || characterSet > Utf8Set) return settings;
    const uint8_t ofTexts = in.atEnd() ? uint8_t(Utf8Set) : in.u8();
    return {formatted, type, CharacterSet(characterSet), CharacterSet(std::min<uint8_t>(ofTexts, Utf8Set))};
}

Failure writeExportSettings(Document &document, const ExportSettings &settings) {
    FileSlot slot = document.lists();
    ByteWriter out;
    out.u8(settings.formatted).raw(settings.type).u8(settings.characterSet);
    if (ownSet(settings.type) && settings.ofTexts != Utf8Set) out.u8(settings.ofTexts);
    return failureUnless(DBPut(slot, at::ExportSettings, out.bytes()));
}

ExportPlan exportOrder(Document &document) {
    // A file that cannot be written has its own lists, which begin empty.
    FileSlot own = document.lists();
    return exportOrderIn(DBKeyExists(own, at::ExportFields) ? own : document.read(), {});
}

Failure writeExportOrder(Document &document, const ExportPlan &order) {
    return writeExportOrderIn(document.lists(), {}, order);
}

ExportPlan exportOrderIn(FileSlot slot, const Bytes &home) {
    ExportPlan order;
    FileSlot list;
    Text stored;
    if (DBFindPtr(slot, home + at::ExportFields, list))
        for (Bytes key; DBNext(list, key, stored);)
            if (const auto field = fromEntry(stored)) order.fields.push_back(*field);
    if (DBFindPtr(slot, home + at::ExportGroups, list))
        for (Bytes key; DBNext(list, key, stored);)
            order.groupsBy.push_back(SplitCatalogKey(stored));
    return order;
}

Failure writeExportOrderIn(FileSlot slot, const Bytes &home, const ExportPlan &order) {
    FileSlot list;
    if (!DBPutPtr(slot, home + at::ExportFields, list)) return engineFailure();
    Bytes key;
    for (const ExportField &field : order.fields) {
        DBIncSerialNumber(key);
        if (!DBPut(list, key, toEntry(field))) return engineFailure();
    }
    if (!DBPutPtr(slot, home + at::ExportGroups, list)) return engineFailure();
    uint16_t number = 0;
    for (const CatalogKey &field : order.groupsBy)
        if (!DBPut(list, IdKey(++number), MakeCatalogKey(field))) return engineFailure();
    return {};
}

} // namespace exchange
