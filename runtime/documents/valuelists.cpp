#include "runtime/documents/valuelists.h"

#include "runtime/documents/items.h"

namespace documents {
namespace {

constexpr ItemStore Store = ItemStore::ValueLists;
constexpr size_t DefinitionSize = 40;
enum Flag { FromField = 1, WithSecond = 2 };

Bytes keyOf(const CatalogKey &field) {
    return field.field.empty() ? Bytes() : MakeCatalogKey(field);
}

Item itemOf(const ValueList &list) {
    const int flags = (list.isFromField() ? FromField : 0) | (list.second.field.empty() ? 0 : WithSecond);
    const Bytes definition = ByteWriter()
                                 .u16(uint16_t(flags))
                                 .pstr(keyOf(list.field), 16)
                                 .pstr(keyOf(list.second), 16)
                                 .pstr(list.file, 6)
                                 .bytes();
    if (list.isFromField()) return {{"VDEF", definition}};
    return {{"VDEF", definition}, {"LIST", list.values}};
}

} // namespace

Answer<ValueList> valueList(Document &document, const Bytes &key) {
    const Answer<Bytes> definition = readItemPart(document, Store, key, "VDEF");
    if (definition.failed()) return definition.failure();
    if (!definition || definition->size() != DefinitionSize) return {};
    ByteReader in(*definition);
    ValueList list{key, itemName(document, Store, key), {}, {}, {}, {}};
    const uint16_t flags = in.u16();
    list.field = SplitCatalogKey(in.pstr(16));
    list.second = SplitCatalogKey(in.pstr(16));
    list.file = in.pstr(6);
    if (!in.ok()) return Failure{Fail::NoValueList, {}, list.name};
    if (!(flags & WithSecond)) list.second = {};
    if (flags & FromField) return list;
    list.field = {};
    const Answer<Bytes> values = readItemPart(document, Store, key, "LIST");
    if (values.failed()) return values.failure();
    if (!values) return Failure{Fail::NoValueList, {}, list.name};
    list.values = *values;
    return list;
}

Answer<ValueList> valueListByName(Document &document, std::string_view name) {
    return valueList(document, itemByName(document, Store, name));
}

std::vector<ValueList> valueLists(Document &document) {
    std::vector<ValueList> lists;
    for (const Bytes &key : itemsInOrder(document, Store)) {
        if (Answer<ValueList> list = valueList(document, key)) lists.push_back(std::move(*list));
    }
    return lists;
}

Answer<Bytes> addValueList(Document &document, const ValueList &list) {
    if (!itemByName(document, Store, list.name).empty()) return Failure{Fail::ListNameInUse, {}, list.name};
    Answer<Bytes> key = addItem(document, Store, itemOf(list));
    if (!key) return key;
    if (Failure failure = nameItem(document, Store, *key, list.name)) return failure;
    return key;
}

Failure writeValueList(Document &document, const ValueList &list) {
    const Bytes known = itemByName(document, Store, list.name);
    if (!known.empty() && known != list.key) return {Fail::ListNameInUse, {}, list.name};
    if (Failure failure = replaceItem(document, Store, list.key, itemOf(list))) return failure;
    return nameItem(document, Store, list.key, list.name);
}

} // namespace documents
