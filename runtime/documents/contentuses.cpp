// How often pictures and other contents are used by the values of fields.
#include "runtime/documents/document_data.h"
#include "runtime/documents/schema.h"
#include "runtime/documents/storedrecords.h"

#include <algorithm>

namespace documents {

static std::vector<Bytes> containerFields(FileSlot &file) {
    std::vector<Bytes> fields = DBKeysBelow(file, at::Fields);
    std::erase_if(fields, [&](const Bytes &field) {
        FieldDefinition definition;
        return !DBGetRecord(file, at::Fields + field + at::field::Definition, definition) ||
               definition.dataType != ContainerType;
    });
    return fields;
}

// Every value counts that is there, whether its field still has so many repetitions or not.
std::optional<std::map<Bytes, int>> usesOfContents(FileSlot &file) {
    std::map<Bytes, int> uses;
    const std::vector<Bytes> fields = containerFields(file);
    if (fields.empty()) return uses;
    const auto count = [&](std::string_view key, std::string_view datum) {
        const auto isOf = [&](const Bytes &field) { // behind its key there may be a repetition
            return key.substr(1).starts_with(std::string_view(field).substr(1));
        };
        const bool isValue = !datum.empty() && engine::firstElement(key).size() == key.size();
        if (isValue && std::ranges::any_of(fields, isOf)) ++uses[Bytes(datum)];
        return true;
    };
    const auto countInRecord = [&](std::string_view key, std::string_view datum) {
        return count(key.substr(engine::firstElement(key).size()), datum);
    };
    FileSlot records, globals;
    if (DBFindPtr(file, at::Records, records) && DBWalk(records, {}, countInRecord).failed()) return {};
    if (DBFindPtr(file, at::GlobalValues, globals) && DBWalk(globals, {}, count).failed()) return {};
    return uses;
}

} // namespace documents
