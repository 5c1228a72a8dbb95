#include "runtime/records/reshape.h"

#include "runtime/records/state.h"

#include <algorithm>

namespace records {
namespace {

Failure clearValues(Document &document, FileSlot slot, const Bytes &place, const Reshape &change) {
    for (const Bytes &key : valueKeys(slot, place, change.field)) {
        if (change.before.dataType == ContainerType) {
            const Answer<FieldValue> value = readValue(document, slot, place + key, ContainerType);
            if (value && !value->isEmpty()) {
                if (Failure failure = releaseItem(document, ItemStore::ContainerValues, value->text.text))
                    return failure;
            }
        }
        if (DBDelete(slot, place + key).failed()) return engineFailure();
    }
    return {};
}

// Dates get their whole year, as typed ones do.
Failure convertTexts(Document &document, FileSlot slot, const Bytes &place, const Reshape &change) {
    const auto type = DataType(stateOf(document).definitions().field(change.field)->definition.dataType);
    for (const Bytes &key : valueKeys(slot, place, change.field)) {
        Answer<FieldValue> value = readValue(document, slot, place + key, TextType);
        if (value.failed()) return value.failure();
        if (!value) continue;
        const Text before = value->text.text;
        std::ranges::replace(value->text.text, '\r', ' ');
        if (type == DateType) CheckTypedValueText(type, document.formats(), value->text.text);
        if (value->text.text == before) continue;
        if (Failure failure = writeValue(slot, place + key, *value)) return failure;
    }
    return {};
}

Failure reshape(Document &document, FileSlot slot, const Bytes &place, const std::vector<Reshape> &fields,
                bool global) {
    for (const Reshape &change : fields) {
        if ((change.before.storageKind == FieldDefinition::Global) != global) continue;
        Failure failure;
        if (change.clear) failure = clearValues(document, slot, place, change);
        if (!failure && change.convert) failure = convertTexts(document, slot, place, change);
        if (failure) return failure;
    }
    return {};
}

} // namespace

Failure reshapeRecords(Document &document, const std::vector<Reshape> &fields,
                       const std::vector<Bytes> &calculations, Progress &progress) {
    const auto forget = [](State &state) { state.forget(Change::Items); };
    forget(stateOf(document));
    undo(document, forget);

    std::vector<Dependent> dependents;
    for (const Bytes &field : calculations)
        dependents.push_back({field, true});
    const bool values =
        std::ranges::any_of(fields, [](const Reshape &change) { return change.clear || change.convert; });
    if (Failure failure = reshape(document, document.lists(), at::GlobalValues, fields, true)) return failure;
    if (!values && dependents.empty()) return {};
    int64_t done = 0;
    for (const Bytes &record : values ? recordsOf(document, AllRecords) : std::vector<Bytes>()) {
        if (!progress.step(++done)) return Fail::Stopped;
        if (Failure failure = reshape(document, document.write(), at::Records + record, fields, false))
            return failure;
    }
    if (Failure failure = dependents.empty() ? Failure() : workOutAgain(document, dependents, progress))
        return failure;
    forget(stateOf(document));
    return {};
}

} // namespace records
