#include "runtime/records/matches.h"

#include "runtime/records/indexes.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace records {
namespace {

constexpr size_t LongestEntry = 200;
constexpr size_t LongestText = 100; // characters of a text that count

// Real numbers whose bytes compare as they do.
Bytes ordered(double number) {
    if (number == 0) number = 0; // -0 is 0
    uint64_t bits = std::bit_cast<uint64_t>(number);
    bits = bits >> 63 ? ~bits : bits | uint64_t(1) << 63;
    return ByteWriter().u32(uint32_t(bits >> 32)).u32(uint32_t(bits)).bytes();
}

bool isIndexable(const FieldInfo &info) {
    return (info.is(FieldDefinition::Data) || info.is(FieldDefinition::StoredCalculation)) &&
           info.definition.dataType >= TextType && info.definition.dataType <= TimeType;
}

Bytes indexKey(const Bytes &field) {
    return Key({IndexKeys}) + field;
}

const std::vector<Bytes> &indexedFields(State &state) {
    if (!state.indexed) {
        state.indexed.emplace();
        FileSlot slot = state.document.read(), fields;
        if (DBFindPtr(slot, Key({IndexKeys}), fields)) {
            for (Bytes field; DBNextKey(fields, field);)
                state.indexed->push_back(field);
        }
    }
    return *state.indexed;
}

std::vector<Bytes> entriesOf(Document &document, FileSlot &slot, const Bytes &place, const Bytes &field,
                             const FieldInfo &info) {
    std::vector<Bytes> entries;
    const DataType type = DataType(info.definition.dataType);
    for (int repetition = 1; repetition <= info.repetitions(); ++repetition) {
        const Bytes key = MakeCatalogKey({{}, field, repetition});
        const Answer<FieldValue> value = readValue(document, slot, place + key, type);
        if (value) addEntries(entries, *value, type);
    }
    return entries;
}

Failure putEntries(FileSlot &slot, const Bytes &field, const Bytes &record,
                   const std::vector<Bytes> &entries) {
    for (const Bytes &entry : entries) {
        if (!DBPut(slot, indexKey(field) + entry + record, "V")) return engineFailure();
    }
    return {};
}

Failure removeEntries(FileSlot &slot, const Bytes &field, const Bytes &record,
                      const std::vector<Bytes> &entries) {
    for (const Bytes &entry : entries) {
        const Bytes key = indexKey(field) + entry;
        DBDelete(slot, key + record);
        FileSlot others;
        Bytes other;
        if (!DBFindPtr(slot, key, others) || !DBNextKey(others, other)) DBDelete(slot, key);
    }
    return {};
}

Failure markIndexed(Document &document, const Bytes &field) {
    FileSlot slot = document.write(), values;
    const Bytes header = Key({FieldCatalogue, 5}) + field + Key({2});
    FieldDefinition definition;
    if (!DBPutPtr(slot, indexKey(field), values)) return engineFailure();
    if (!DBGetRecord(slot, header, definition)) return {3153, {{}, field}, {}};
    definition.indexFlags |= 1;
    return DBPutRecord(slot, header, definition) ? Failure() : engineFailure();
}

// Of a field without an index, in a file that takes none.
std::vector<Bytes> scan(Document &document, const Bytes &field, const FieldInfo &info, const Bytes &entry) {
    std::vector<Bytes> found;
    FileSlot slot = document.read();
    for (const Bytes &record : recordsOf(document, AllRecords)) {
        const auto entries = entriesOf(document, slot, Key({RecordData}) + record, field, info);
        if (std::ranges::count(entries, entry)) found.push_back(record);
    }
    return found;
}

std::vector<Bytes> readRecords(FileSlot entries, const Bytes &entry) {
    std::vector<Bytes> found;
    FileSlot records;
    if (DBFindPtr(entries, entry, records)) {
        for (Bytes record; DBNextKey(records, record);)
            found.push_back(record);
    }
    return found;
}

} // namespace

Bytes indexEntry(const FieldValue &value, DataType type) {
    const Text &text = value.text.text;
    const IntlFormats &formats = value.home ? value.home->formats() : SystemFormats();
    if (text.empty()) return {};
    double number = 0;
    int32_t whole = 0;
    switch (type) {
    case NumberType:
        return TextToNumber(text, number, formats) && !std::isnan(number) ? engine::element(ordered(number))
                                                                          : Bytes();
    case DateType:
        return TextToDate(text, whole, formats) ? engine::element(ordered(whole)) : Bytes();
    case TimeType:
        return TextToTime(text, whole, formats) ? engine::element(ordered(whole)) : Bytes();
    case TextType: {
        const Text line = VIUChangeCase(text.substr(0, LongestText), LowerCase);
        return engine::element(CollationKey(line).substr(0, LongestEntry));
    }
    case ContainerType:
        break;
    }
    return {};
}

void addEntries(std::vector<Bytes> &entries, const FieldValue &value, DataType type) {
    if (type != TextType) {
        if (const Bytes entry = indexEntry(value, type); !entry.empty()) entries.push_back(entry);
        return;
    }
    // Every line of a text counts by itself.
    size_t at = 0;
    FieldValue line;
    while (GetTextLine(value.text.text, 1, at, line.text.text)) {
        const Bytes entry = indexEntry(line, type);
        if (!entry.empty() && !std::ranges::count(entries, entry)) entries.push_back(entry);
    }
}

Failure indexRecord(Document &document, const Bytes &record) {
    State &state = stateOf(document);
    FileSlot slot = document.write();
    for (const Bytes &field : indexedFields(state)) {
        const FieldInfo *info = state.definitions().field(field);
        if (!info) continue;
        const auto entries = entriesOf(document, slot, Key({RecordData}) + record, field, *info);
        if (Failure failure = putEntries(slot, field, record, entries)) return failure;
    }
    return {};
}

Failure unindexRecord(Document &document, const Bytes &record) {
    State &state = stateOf(document);
    FileSlot slot = document.write();
    for (const Bytes &field : indexedFields(state)) {
        const FieldInfo *info = state.definitions().field(field);
        if (!info) continue;
        const auto entries = entriesOf(document, slot, Key({RecordData}) + record, field, *info);
        if (Failure failure = removeEntries(slot, field, record, entries)) return failure;
    }
    return {};
}

IndexUpdate::IndexUpdate(Document &document, const Bytes &record, const std::map<Bytes, FieldValue> &changed)
    : m_document(document), m_record(record) {
    if (indexedFields(stateOf(document)).empty()) return;
    for (const auto &[dataKey, value] : changed) {
        const Bytes field = SplitCatalogKey(dataKey).field;
        if (isIndexed(document, field) && !m_before.contains(field)) m_before[field] = entriesOf(field);
    }
}

std::vector<Bytes> IndexUpdate::entriesOf(const Bytes &field) {
    const FieldInfo *info = stateOf(m_document).definitions().field(field);
    FileSlot slot = m_document.write();
    return info ? records::entriesOf(m_document, slot, Key({RecordData}) + m_record, field, *info)
                : std::vector<Bytes>();
}

Failure IndexUpdate::finish() {
    FileSlot slot = m_document.write();
    for (auto &[field, gone] : m_before) {
        std::vector<Bytes> come = entriesOf(field);
        std::erase_if(come, [&, &gone = gone](const Bytes &entry) { return std::erase(gone, entry) > 0; });
        if (Failure failure = removeEntries(slot, field, m_record, gone)) return failure;
        if (Failure failure = putEntries(slot, field, m_record, come)) return failure;
    }
    return {};
}

bool isIndexed(Document &document, const Bytes &field) {
    return std::ranges::count(indexedFields(stateOf(document)), field) > 0;
}

Failure makeIndex(Document &document, const Bytes &field) {
    State &state = stateOf(document);
    const FieldInfo *info = state.definitions().field(field);
    if (!info || !isIndexable(*info) || document.readOnly()) return {3153, {{}, field}, {}};
    if (isIndexed(document, field)) return {};

    const std::vector<Bytes> all = recordsOf(document, AllRecords);
    const std::unique_ptr<Progress> progress = questions().progress(285, int64_t(all.size()), true);
    Action action;
    if (Failure failure = markIndexed(document, field)) return failure;
    FileSlot slot = document.write();
    int64_t done = 0;
    for (const Bytes &record : all) {
        if (progress && !progress->step(++done)) return {1, {}, {}};
        const auto entries = entriesOf(document, slot, Key({RecordData}) + record, field, *info);
        if (Failure failure = putEntries(slot, field, record, entries)) return failure;
    }
    if (Failure failure = action.commit()) return failure;
    state.indexed.reset();
    return {};
}

Answer<std::vector<Bytes>> matches(Document &document, const Bytes &field, const FieldValue &value) {
    const FieldInfo *info = stateOf(document).definitions().field(field);
    if (!info || !isIndexable(*info)) return {};
    const Bytes entry = indexEntry(value, DataType(info->definition.dataType));
    if (entry.empty()) return {};
    if (!isIndexed(document, field)) {
        if (document.readOnly()) return scan(document, field, *info, entry);
        if (Quiet::isOn()) {
            Quiet::miss();
            return {};
        }
        if (Failure failure = makeIndex(document, field)) return failure;
    }
    FileSlot slot = document.read();
    return readRecords(slot, indexKey(field) + entry);
}

Answer<Bytes> matchFor(Document &document, const Bytes &field, const FieldValue &value, Nearest nearest) {
    const Answer<std::vector<Bytes>> exact = matches(document, field, value);
    if (exact.failed()) return exact.failure();
    if (!exact) return {};
    if (!exact->empty()) return exact->front();
    if (nearest == Nearest::No || !isIndexed(document, field)) return {};

    const FieldInfo *info = stateOf(document).definitions().field(field);
    FileSlot slot = document.read(), entries;
    if (!DBFindPtr(slot, indexKey(field), entries)) return {};
    Bytes entry = indexEntry(value, DataType(info->definition.dataType));
    DBKeyExists(entries, entry); // stands where it would be
    if (!(nearest == Nearest::Lower ? DBPrevKey(entries, entry) : DBNextKey(entries, entry))) return {};
    const std::vector<Bytes> found = readRecords(entries, entry);
    return found.empty() ? Answer<Bytes>() : found.front();
}

} // namespace records
