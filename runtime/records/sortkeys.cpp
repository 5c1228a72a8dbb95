#include "runtime/records/sortkeys.h"

#include "runtime/records/filesread.h"
#include "runtime/records/indexes.h"
#include "runtime/records/indexlist.h"

#include <algorithm>

namespace records {
namespace {

constexpr char TextMark = '\x30', NumberMark = '\x40';
constexpr size_t PlaceSize = 3; // of a place in a list, in front of the value's own key

// The values of a list from a field, as people see it: by the second field where it has one.
void eachOf(Document &document, const ValueList &list, const std::function<void(const FieldValue &)> &use) {
    const Answer<Document *> source = sourceOf(document, list);
    if (!source) return;
    if (*source != &document) FilesRead::note(**source);
    const auto indexed = [&](const CatalogKey &field) {
        return field.field.empty() ? Answer<std::vector<IndexedText>>()
                                   : indexedTexts(**source, field.field, false);
    };
    RecordCursor cursor(**source, AllRecords);
    if (const Answer<std::vector<IndexedText>> texts = indexed(list.second)) {
        for (const IndexedText &text : *texts) {
            cursor.place(text.record);
            if (const Answer<FieldValue> value = getValue(cursor, list.field)) use(*value);
        }
        return;
    }
    FieldDefinition definition;
    GetFieldDefinition(**source, list.field.field, definition);
    for (const IndexedText &text : indexed(list.field).valueOr({}))
        use({DataType(definition.dataType), {textOf(**source, list.field.field, text), {}, {}}, 0, *source});
}

} // namespace

Bytes sortKey(const FieldValue &value, DataType type) {
    const Bytes entry = indexEntry(value, type);
    if (entry.size() < 2) return Bytes(2, '\0');
    const std::string_view bytes = std::string_view(entry).substr(1);
    // A number ends in a byte of its own, so that it still does when it is turned round.
    return type == TextType ? Bytes(1, TextMark).append(bytes) : Bytes(1, NumberMark).append(bytes) + '\0';
}

Bytes downwards(Bytes key, DataType type) {
    for (char &byte : key)
        byte = char(~byte);
    if (type == TextType) key += '\xFF'; // the beginning of a text comes behind it then
    return key;
}

bool isStored(const FieldRef &field) {
    const int kind = field.definition.storageKind;
    return !field.isRelated() &&
           (kind == FieldDefinition::Data || kind == FieldDefinition::StoredCalculation);
}

bool isSortable(const FieldRef &field) {
    const int kind = field.definition.storageKind, type = field.definition.dataType;
    return kind != 0 && kind != FieldDefinition::Global && type != ContainerType;
}

SortKeys::SortKeys(Document &document, const SortField &field)
    : m_document(document), m_field(field), m_cursor(document, AllRecords) {
    const Answer<FieldRef> known = resolveField(document, field.field);
    m_isSortable = known && records::isSortable(*known);
    if (!m_isSortable) return;
    m_type = DataType(known->definition.dataType);
    m_isStored = records::isStored(*known);
    if (field.order == SortField::ByList) readList(*known->document);
}

void SortKeys::readList(Document &home) {
    const Answer<ValueList> list = valueList(m_document, m_field.valueList);
    uint32_t place = 0;
    const auto add = [&](const FieldValue &value) {
        m_places.try_emplace(sortKey(inFile(value, home), m_type), ++place);
    };
    if (list && list->isFromField()) return eachOf(m_document, *list, add);
    FieldValue line{m_type, {}, 0, &m_document};
    for (size_t at = 0; list && GetTextLine(list->values, 1, at, line.text.text);)
        add(line);
}

Answer<Bytes> SortKeys::of(const Bytes &record) {
    if (!m_isSortable) return ofText({});
    m_cursor.place(record);
    const Answer<FieldValue> found = getValue(m_cursor, m_field.field);
    if (found.failed() && found.failure().code != 101) return found.failure();
    return inOrder(found ? sortKey(*found, m_type) : Bytes(2, '\0'));
}

Bytes SortKeys::ofText(std::string_view text, Document &home) const {
    return inOrder(sortKey({m_type, {Text(text), {}, {}}, 0, &home}, m_type));
}

Bytes SortKeys::inOrder(Bytes key) const {
    if (m_field.order == SortField::Down) {
        key = downwards(std::move(key), m_type);
    } else if (m_field.order == SortField::ByList) {
        const auto at = m_places.find(key);
        const uint32_t place = at == m_places.end() ? 0xFEFEFE : at->second;
        key.insert(0, ByteWriter().u32(place).bytes().substr(1, PlaceSize));
    }
    // 0xFF alone leads back from a page of the sorted order.
    if (uint8_t(key[0]) >= 0xFE) key.insert(0, 1, '\xFE');
    key.resize(std::min(key.size(), LongestSortKey));
    return key;
}

} // namespace records
