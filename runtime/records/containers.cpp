#include "runtime/documents/items.h"
#include "runtime/documents/references.h"
#include "runtime/documents/valuelists.h"
#include "runtime/records/matches.h"
#include "runtime/records/state.h"

// Pictures and other contents lie in the file's store of items; every value that names one holds a reference.

namespace records {
namespace {

constexpr ItemStore Contents = ItemStore::ContainerValues;

bool isContent(const Document &, const FieldInfo *info) {
    return info && info->definition.dataType == ContainerType;
}

// Calls `use` with each content of a record, as the file has it.
template <class Use> Failure eachStored(Document &document, const Bytes &record, Use use) {
    const Definitions &definitions = stateOf(document).definitions();
    FileSlot slot = document.write();
    for (const Bytes &field : definitions.containers) {
        for (int repetition = 1; repetition <= definitions.field(field)->repetitions(); ++repetition) {
            const Bytes key = Key({RecordData}) + record + MakeCatalogKey({{}, field, repetition});
            const Answer<FieldValue> value = readValue(document, slot, key, ContainerType);
            if (value.failed()) return value.failure();
            if (!value || value->isEmpty()) continue;
            if (Failure failure = use(document, Contents, value->text.text)) return failure;
        }
    }
    return {};
}

template <class Use> Failure eachEdited(Document &document, const Edit &edit, Use use) {
    const Definitions &definitions = stateOf(document).definitions();
    for (const auto &[dataKey, value] : edit.values) {
        if (value.isEmpty() || !isContent(document, definitions.field(SplitCatalogKey(dataKey).field)))
            continue;
        if (Failure failure = use(document, Contents, value.text.text)) return failure;
    }
    return {};
}

} // namespace

Answer<FieldValue> ownValue(const FieldValue &value, Document &target, DataType type) {
    FieldValue typed = value;
    typed.type = type; // a number typed as a text is one all the same
    FieldValue own = inFile(typed, target);
    if (type == ContainerType && !value.isEmpty()) {
        if (value.home && value.home != &target) {
            const Answer<Bytes> copy = copyItem(*value.home, Contents, value.text.text, target);
            if (!copy) return copy.failed() ? copy.failure() : Failure(Fail::NoMemory);
            own.text.text = *copy;
        } else if (Failure failure = retainItem(target, Contents, value.text.text)) {
            return failure;
        }
    }
    own.type = type;
    own.home = &target;
    return own;
}

Failure releaseValue(Document &document, const FieldValue &value) {
    if (value.type != ContainerType || value.isEmpty()) return {};
    return releaseItem(document, Contents, value.text.text);
}

Failure retainItems(Document &document, const Bytes &record) {
    if (stateOf(document).definitions().containers.empty()) return {};
    if (const Edit *edit = stateOf(document).edit(Key({RecordData}) + record)) {
        if (Failure failure = eachEdited(document, *edit, retainItem)) return failure;
    }
    return eachStored(document, record, retainItem);
}

Failure releaseEdited(Document &document, const Bytes &place) {
    const Edit *edit = stateOf(document).edit(place);
    return edit ? eachEdited(document, *edit, releaseItem) : Failure();
}

Failure releaseItems(Document &document, const Bytes &record) {
    if (stateOf(document).definitions().containers.empty()) return {};
    return eachStored(document, record, releaseItem);
}

// ---- Value lists

bool isInValueList(const Held &held, const FieldValue &value) {
    Document &document = held.document();
    const Bytes list = validationOf(document, held.field.field).valueList;
    if (list.empty()) return true;
    const Answer<ValueList> offered = valueList(document, list);
    if (!offered) return false;

    Text left = value.text.text;
    size_t at = 0;
    Text item;
    if (!offered->isFromField()) {
        while (GetTextLine(offered->values, 1, at, item)) {
            while (!item.empty() && FindLine(item, left, true).number) {
            }
        }
        return left.empty();
    }
    Answer<Document *> holder = &document;
    if (!offered->file.empty()) {
        const Answer<std::string> path = resolveFileReference(document, offered->file);
        holder = path ? openDocument(*path, {.origin = &document}) : Answer<Document *>();
    }
    if (!holder) return false;
    FieldValue line = value;
    while (GetTextLine(left, 1, at, line.text.text)) {
        const auto found = matches(**holder, offered->field.field, inFile(line, **holder));
        if (!found || found->empty()) return false;
    }
    return true;
}

} // namespace records
