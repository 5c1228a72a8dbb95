#include "runtime/records/matches.h"

#include "runtime/records/indexmaker.h"

#include <algorithm>

namespace records {
namespace {

const std::vector<Bytes> &indexedFields(State &state) {
    if (!state.indexed) {
        state.indexed.emplace();
        std::vector<FileSlot> places{state.document.temporary()};
        if (hasIndexes(state.document)) places.push_back(state.document.read());
        for (FileSlot &slot : places) {
            FileSlot fields;
            if (!DBFindPtr(slot, at::Indexes, fields)) continue;
            Text kind; // older ones are made anew when they are needed
            for (Bytes field; DBNext(fields, field, kind);)
                if (kind == PackedIndex) state.indexed->push_back(field);
        }
    }
    return *state.indexed;
}

Failure putEntries(FileSlot &slot, const Bytes &field, const Bytes &record, const IndexEntries &entries) {
    for (const IndexEntry &entry : entries) {
        if (Failure failure =
                putPosting(slot, indexKey(field) + engine::element(entry.text), record, entry.kind))
            return failure;
    }
    return {};
}

Failure removeEntries(FileSlot &slot, const Bytes &field, const Bytes &record, const IndexEntries &entries) {
    for (const IndexEntry &entry : entries) {
        if (Failure failure = removePosting(slot, indexKey(field) + engine::element(entry.text), record))
            return failure;
    }
    return {};
}

IndexEntries readEntries(Document &document, FileSlot &slot, const Bytes &record, const Bytes &field,
                         const FieldInfo &info) {
    return entriesOf(storedValues(document, slot, record, field, info), DataType(info.definition.dataType));
}

// Whole values, not words.
std::vector<Bytes> readRecords(FileSlot entries, const Bytes &entry) {
    std::vector<Bytes> found;
    eachPosting(std::move(entries), entry, [&](const Bytes &record, uint8_t kind) {
        if (kind & IndexEntry::Value) found.push_back(record);
        return true;
    });
    return found;
}

} // namespace

bool isIndexable(const FieldInfo &info) {
    return (info.is(FieldDefinition::Data) || info.is(FieldDefinition::StoredCalculation)) &&
           info.definition.dataType >= TextType && info.definition.dataType <= TimeType;
}

Bytes indexKey(const Bytes &field) {
    return at::Indexes + field;
}

FileSlot indexOf(Document &document, const Bytes &field) {
    FileSlot index;
    Text kind; // a file that cannot be written may hold one that was never finished, or is out of date
    std::array places{document.read(), document.temporary()};
    if (document.readOnly()) std::ranges::reverse(places);
    for (FileSlot &slot : places)
        if (DBGet(slot, indexKey(field), kind) && kind == PackedIndex &&
            DBFindPtr(slot, indexKey(field), index))
            break;
    return index;
}

std::vector<FieldValue> storedValues(Document &document, FileSlot &slot, const Bytes &record,
                                     const Bytes &field, const FieldInfo &info) {
    std::vector<FieldValue> values;
    const Bytes place = at::Records + record;
    for (int repetition = 1; repetition <= info.repetitions(); ++repetition) {
        const Bytes key = repetition == 1 ? field : MakeCatalogKey({{}, field, repetition});
        Answer<FieldValue> value = readValue(document, slot, place + key, DataType(info.definition.dataType));
        if (value) values.push_back(std::move(*value));
    }
    return values;
}

namespace {

using ChangeEntries = Failure (&)(FileSlot &, const Bytes &field, const Bytes &record, const IndexEntries &);

Failure changeIndexes(Document &document, const Bytes &record, ChangeEntries change) {
    State &state = stateOf(document);
    stopMaker(state);
    FileSlot slot = document.write();
    for (const Bytes &field : indexedFields(state)) {
        const FieldInfo *info = state.definitions().field(field);
        if (!info) continue;
        const IndexEntries entries = readEntries(document, slot, record, field, *info);
        if (Failure failure = change(slot, field, record, entries)) return failure;
    }
    return {};
}

} // namespace

Failure indexRecord(Document &document, const Bytes &record) {
    return changeIndexes(document, record, putEntries);
}

Failure unindexRecord(Document &document, const Bytes &record) {
    return changeIndexes(document, record, removeEntries);
}

static bool hasValueCheck(Document &document, const Bytes &field) {
    const FieldInfo *info = stateOf(document).definitions().field(field);
    return info && info->definition.validation & (ValidUnique | ValidExisting);
}

// Fields that open files find records of this one by.
static std::vector<Bytes> matchedFields(Document &document, bool deletes) {
    std::vector<Bytes> fields;
    for (Document *from : openDocuments())
        for (const auto &[key, through] : stateOf(*from).definitions().relationships) {
            if (deletes && !(through.options & Relationship::DeletesRelated)) continue;
            if (relatedDocument(*from, through, false).valueOr(nullptr) == &document)
                fields.push_back(through.relatedField);
        }
    return fields;
}

// All that runs write who change these fields.
static std::set<Bytes> writtenFields(Document &document, const std::vector<Bytes> &fields) {
    const Definitions &definitions = stateOf(document).definitions();
    std::set<Bytes> written(fields.begin(), fields.end());
    const auto add = [&](const std::vector<Dependent> &dependents) {
        for (const Dependent &dependent : dependents)
            written.insert(dependent.field);
    };
    for (const Bytes &field : fields)
        if (const FieldInfo *info = definitions.field(field)) add(info->dependents);
    add(definitions.modified);
    return written;
}

Failure dropIndexLater(Document &document, const Bytes &field) {
    if (Failure failure = dropIndex(document, field)) return failure;
    std::vector<Bytes> &wished = stateOf(document).wished; // the last one comes true first
    if (!std::ranges::count(wished, field))
        wished.insert(hasValueCheck(document, field) ? wished.end() : wished.begin(), field);
    const auto forget = [](State &state) { state.indexed.reset(); };
    forget(stateOf(document));
    undo(document, forget);
    return {};
}

bool outgrowsIndexes(const ManyAtOnce &many) {
    return many.changed > std::max(many.all, size_t(manyRecords)) / 20; // few records are not worth it
}

Failure dropIndexesFor(Document &document, const ManyAtOnce &many) {
    if (!outgrowsIndexes(many)) return {};
    State &state = stateOf(document);
    stopMaker(state);
    const std::vector<Bytes> matched = matchedFields(document, many.deletes);
    const std::set<Bytes> written = writtenFields(document, many.fields);
    for (const Bytes &field : std::vector<Bytes>(indexedFields(state))) {
        if (!many.fields.empty() && !written.contains(field)) continue;
        if ((many.checks && hasValueCheck(document, field)) || std::ranges::count(matched, field)) continue;
        if (Failure failure = dropIndexLater(document, field)) return failure;
    }
    return {};
}

IndexUpdate::IndexUpdate(Document &document, const Bytes &record, const std::map<Bytes, FieldValue> &changed,
                         bool isNew)
    : m_document(document), m_record(record), m_isNew(isNew) {
    State &state = stateOf(document);
    const auto changesField = [&](const auto &value) {
        return SplitCatalogKey(value.first).field == state.making->field();
    };
    if (state.making && (isNew || std::ranges::any_of(changed, changesField))) stopMaker(state);
    const std::vector<Bytes> &indexed = indexedFields(state);
    if (indexed.empty()) return;
    if (isNew) {
        for (const Bytes &field : indexed)
            m_before[field] = read(field);
        return;
    }
    for (const auto &[dataKey, value] : changed) {
        const Bytes field = SplitCatalogKey(dataKey).field;
        if (isIndexed(document, field) && !m_before.contains(field)) m_before[field] = read(field);
    }
}

IndexEntries IndexUpdate::read(const Bytes &field) {
    const FieldInfo *info = stateOf(m_document).definitions().field(field);
    FileSlot slot = m_document.write();
    return info ? readEntries(m_document, slot, m_record, field, *info) : IndexEntries();
}

Failure IndexUpdate::finish() {
    FileSlot slot = m_document.write();
    for (auto &[field, gone] : m_before) {
        IndexEntries come = read(field);
        if (!m_isNew)
            std::erase_if(come,
                          [&, &gone = gone](const IndexEntry &entry) { return std::erase(gone, entry) > 0; });
        // An entry that is of another kind now is written over.
        std::erase_if(gone, [&](const IndexEntry &entry) {
            return std::ranges::count(come, entry.text, &IndexEntry::text) > 0;
        });
        if (Failure failure = removeEntries(slot, field, m_record, gone)) return failure;
        if (Failure failure = putEntries(slot, field, m_record, come)) return failure;
    }
    return {};
}

bool isIndexed(Document &document, const Bytes &field) {
    return std::ranges::count(indexedFields(stateOf(document)), field) > 0;
}

// Of records that share an entry, those with the same line as a whole.
static void keepEqual(Document &document, const Bytes &field, const FieldInfo &info, const FieldValue &line,
                      std::vector<Bytes> &records) {
    const DataType type = DataType(info.definition.dataType);
    const Bytes whole = wholeEntry(line, type);
    FileSlot slot = document.read();
    std::erase_if(records, [&](const Bytes &record) {
        bool isEqual = false;
        for (const FieldValue &value : storedValues(document, slot, record, field, info))
            eachLineEntry(value, type, [&](const Bytes &entry) { isEqual |= entry == whole; });
        return !isEqual;
    });
}

Answer<std::vector<Bytes>> matches(Document &document, const Bytes &field, const FieldValue &value) {
    const FieldInfo *info = stateOf(document).definitions().field(field);
    if (!info || !isIndexable(*info)) return {};
    const Bytes entry = indexEntry(value, DataType(info->definition.dataType));
    if (entry.empty()) return {};
    if (!isIndexed(document, field)) {
        if (Quiet::isOn()) {
            Quiet::miss();
            return {};
        }
        if (Failure failure = makeIndex(document, field)) return failure;
    }
    std::vector<Bytes> records = readRecords(indexOf(document, field), entry);
    if (isShared(entry)) keepEqual(document, field, *info, value, records);
    return records;
}

Answer<std::vector<Bytes>> matchesOfLines(Document &document, const Bytes &field, const FieldValue &value) {
    std::vector<Bytes> all;
    size_t at = 0;
    for (FieldValue line = value; GetTextLine(value.text.text, 1, at, line.text.text);) {
        const Answer<std::vector<Bytes>> found = matches(document, field, line);
        if (found.failed()) return found.failure();
        if (found) all.insert(all.end(), found->begin(), found->end());
    }
    sortByKey(all);
    all.erase(std::ranges::unique(all).begin(), all.end());
    return all;
}

Answer<Bytes> matchFor(Document &document, const Bytes &field, const FieldValue &value, Nearest nearest) {
    const Answer<std::vector<Bytes>> exact = matches(document, field, value);
    if (!exact) return exact.failure();
    if (!exact->empty()) return exact->front();
    if (nearest == Nearest::No || !isIndexed(document, field)) return {};

    const FieldInfo *info = stateOf(document).definitions().field(field);
    const DataType type = DataType(info->definition.dataType);
    FileSlot entries = indexOf(document, field);
    Bytes entry = indexEntry(value, type);
    const auto next = [&] {
        return bool(nearest == Nearest::Lower ? DBPrevKey(entries, entry) : DBNextKey(entries, entry));
    };
    for (bool more = DBKeyExists(entries, entry) || next(); more; more = next()) {
        const std::vector<Bytes> found = readRecords(entries, entry);
        if (!found.empty()) return found.front();
    }
    return {};
}

} // namespace records
