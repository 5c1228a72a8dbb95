#include "runtime/documents/contents.h"
#include "runtime/documents/samevalue.h"
#include "runtime/records/indexlist.h"
#include "runtime/records/matches.h"
#include "runtime/records/state.h"

// Pictures and other contents lie in the file's store of items; every value that names one holds a reference.

namespace records {
namespace {

constexpr ItemStore Store = ItemStore::ContainerValues;

bool isContent(const Document &, const FieldInfo *info) {
    return info && info->definition.dataType == ContainerType;
}

// Calls `use` with each content of a record, as the file has it, and with its data key.
template <class Use> Failure eachStored(Document &document, const Bytes &record, Use use) {
    const Definitions &definitions = stateOf(document).definitions();
    const uint32_t failures = engine::failures();
    FileSlot slot = document.write();
    for (const Bytes &field : definitions.containers) {
        const std::vector<Bytes> keys = valueKeys(slot, at::Records + record, field);
        if (engine::failures() != failures) return engineFailure(document.title());
        for (const Bytes &each : keys) {
            const Bytes key = at::Records + record + each;
            Answer<FieldValue> value = readValue(document, slot, key, ContainerType);
            if (value.failed()) return value.failure();
            if (!value || value->isEmpty()) continue;
            if (Failure failure = use(key, *value)) return failure;
        }
    }
    return {};
}

template <class Use> Failure eachEdited(Document &document, Edit &edit, Use use) {
    const Definitions &definitions = stateOf(document).definitions();
    for (auto &[dataKey, value] : edit.values) {
        if (value.isEmpty() || !isContent(document, definitions.field(SplitCatalogKey(dataKey).field)))
            continue;
        if (Failure failure = use(value)) return failure;
    }
    return {};
}

} // namespace

std::vector<Bytes> valueKeys(FileSlot slot, const Bytes &place, const Bytes &field) {
    std::vector<Bytes> keys;
    FileSlot values;
    if (!DBFindPtr(slot, place, values)) return keys;
    if (DBKeyExists(values, field)) keys.push_back(field);
    for (Bytes key; DBNextKey(values, key);) {
        Bytes shortened = key;
        ShortenKey(shortened);
        if (shortened != field) break;
        keys.push_back(key);
    }
    return keys;
}

bool isLost(const FieldValue &value) {
    if (value.type != ContainerType || value.isEmpty() || value.contents || !value.home) return false;
    const Found item = hasItem(*value.home, Store, value.text.text);
    return !item && !item.failed();
}

// An item of the target file with one reference more; none for lost contents.
Answer<Bytes> ownItem(const FieldValue &value, Document &target) {
    if (!value.contents && (!value.home || value.home == &target))
        return shareItem(target, Store, value.text.text);
    if (isLost(value)) return Bytes();
    const Answer<Contents> contents = contentsOf(value);
    return contents ? enterContents(target, Store, *contents, value.home) : Answer<Bytes>(contents.failure());
}

Answer<FieldValue> ownValue(const FieldValue &value, Document &target, DataType type) {
    FieldValue typed = value;
    typed.type = type; // a number typed as a text is one all the same
    FieldValue own = inFile(typed, target);
    if (type == ContainerType && !value.isEmpty()) {
        const Answer<Bytes> item = ownItem(value, target);
        if (!item) return item.failed() ? item.failure() : Failure(Fail::NoMemory);
        own.text.text = *item;
        own.contents = nullptr;
    }
    own.type = type;
    own.home = &target;
    return own;
}

Answer<FieldValue> ownResult(const FieldValue &value, Document &target, DataType type) {
    Answer<FieldValue> own = ownValue(value, target, type);
    if (own && type == DateType) CheckTypedValueText(type, target.formats(), own->text.text);
    return own;
}

Failure releaseValue(Document &document, const FieldValue &value) {
    if (value.type != ContainerType || value.isEmpty()) return {};
    return releaseItem(document, Store, value.text.text);
}

Failure shareItems(Document &document, const Bytes &record) {
    if (stateOf(document).definitions().containers.empty()) return {};
    const auto share = [&](FieldValue &value) {
        const Answer<Bytes> item = shareItem(document, Store, value.text.text);
        if (item) value.text.text = *item;
        return item.failure();
    };
    if (Edit *edit = stateOf(document).edit(at::Records + record)) {
        if (Failure failure = eachEdited(document, *edit, share)) return failure;
    }
    FileSlot slot = document.write();
    return eachStored(document, record, [&](const Bytes &place, FieldValue &value) {
        const Bytes former = value.text.text;
        const Failure failure = share(value);
        return failure || value.text.text == former ? failure : writeValue(slot, place, value);
    });
}

Failure releaseEdited(Document &document, const Bytes &place) {
    Edit *edit = stateOf(document).edit(place);
    return edit ? eachEdited(document, *edit,
                             [&](const FieldValue &value) { return releaseValue(document, value); })
                : Failure();
}

Failure releaseItems(Document &document, const Bytes &record) {
    if (stateOf(document).definitions().containers.empty()) return {};
    return eachStored(document, record,
                      [&](const Bytes &, const FieldValue &value) { return releaseValue(document, value); });
}

Failure storeContents(const ContentPlace &place, const Contents &contents) {
    const Failure gone{101, {{}, place.field, place.repetition}, {}};
    Document *document = documentById(place.document);
    if (!document) return gone;
    RecordCursor cursor(*document, AllRecords);
    if (!place.record.empty()) {
        FileSlot slot = document->read();
        if (!DBKeyExists(slot, at::Records + place.record)) return gone;
        cursor.place(place.record);
    }
    Action action;
    const Check unchecked{false, {}}; // nobody is there who could answer
    const CatalogKey field{{}, place.field, place.repetition};
    if (Failure failure = setValue(cursor, field, contentsValue(contents, document), unchecked))
        return failure;
    return action.commit();
}

// ---- Value lists

bool isInValueList(const Held &held, FieldValue &value) {
    Document &document = held.document();
    const Bytes list = validationOf(document, held.field.field).valueList;
    if (list.empty()) return true;
    const Answer<ValueList> offered = valueList(document, list);
    if (!offered) return false;

    Text left = value.text.text;
    size_t at = 0;
    Text item;
    if (!offered->isFromField()) {
        const auto type = DataType(held.info->definition.dataType);
        while (GetTextLine(offered->values, 1, at, item)) {
            if (IUMagIDString(item, visible(value.text.text)) == 0) value.text.text.resize(item.size());
            while (!item.empty() && findValue(type, document.formats(), item, left, true).number) {
            }
        }
        return left.empty();
    }
    const Answer<Document *> holder = sourceOf(document, *offered);
    if (!holder) return false;
    FieldValue line = value;
    while (GetTextLine(left, 1, at, line.text.text)) {
        const auto found = matches(**holder, offered->field.field, inFile(line, **holder));
        if (!found || found->empty()) return false;
    }
    value.text.text.resize(visible(value.text.text).size());
    return true;
}

} // namespace records
