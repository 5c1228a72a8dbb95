#include "runtime/records/definitions.h"

#include "runtime/documents/dependencies.h"

#include <algorithm>

namespace records {
namespace {

std::vector<Bytes> setOf(Document &document, const Bytes &key) {
    std::vector<Bytes> fields;
    FileSlot slot = document.read(), set;
    if (DBFindPtr(slot, key, set)) {
        for (Bytes field; DBNextKey(set, field);)
            fields.push_back(field);
    }
    return fields;
}

// Present once the dependencies are whole; gone as soon as a definition is written.
void completeDependencies(Document &document) {
    FileSlot slot = document.read();
    if (document.readOnly() || DBKeyExists(slot, at::WholeDependencies)) return;
    Action action;
    if (!rebuildDependencies(document)) action.commit();
}

FieldInfo infoOf(Document &document, const Bytes &field) {
    FieldInfo info;
    if (!GetFieldDefinition(document, field, info.definition)) return info;
    const auto isRelated = [](const CatalogKey &key) { return !key.relationship.empty(); };
    if (info.is(FieldDefinition::Summary)) {
        info.summary = summaryOf(document, field);
        info.readsOthers = isRelated(info.summary.field) || isRelated(info.summary.second);
        return info;
    }
    info.code = formulaOf(document, field).code;
    const Reads reads = readsOf(info.code);
    info.readsOthers = reads.isVolatile || readsList(reads) || std::ranges::any_of(reads.values, isRelated) ||
                       std::ranges::any_of(reads.aggregates, isRelated);
    for (const CatalogKey &key : reads.values)
        info.repeats.push_back(MakeCatalogKey({key.relationship, key.field}));
    return info;
}

class BlankRecord : public formulas::Values {
public:
    explicit BlankRecord(const Definitions &definitions) : m_definitions(definitions) {}

    Answer<FieldValue> value(const CatalogKey &field) override {
        const FieldInfo *info = m_definitions.field(field.field);
        if (!info) return {};
        return FieldValue{DataType(info->definition.dataType), {}, 0, nullptr};
    }
    Answer<DataType> each(const CatalogKey &field,
                          const std::function<bool(const FieldValue &)> &use) override {
        const Answer<FieldValue> empty = value(field);
        if (!empty) return {};
        use(*empty);
        return empty->type;
    }
    Answer<FieldValue> summary(const CatalogKey &, const CatalogKey &) override { return {}; }

private:
    const Definitions &m_definitions;
};

} // namespace

bool readsList(const Reads &reads) {
    using enum formulas::Tells;
    return std::ranges::any_of(reads.status, [](uint8_t what) {
        return std::ranges::count(std::array{RecordNumber, FoundCount, RecordCount, SortState},
                                  formulas::Tells(what)) > 0;
    });
}

Definitions::Definitions(Document &document) {
    completeDependencies(document);
    const auto dependents = [&](const Bytes &field, bool event) {
        std::vector<Dependent> all;
        for (const DependencyEntry &entry : dependencies(document, field)) {
            if (entry.kind == DependencyEntry::MatchField)
                continue; // related records are found anew by themselves
            all.push_back({entry.dependent, entry.kind != DependencyEntry::SameRepetition, event});
        }
        return all;
    };
    for (const Relationship &found : documents::relationships(document))
        relationships.emplace(found.key, found);
    created = copied = dependents(OfNewRecords, true);
    for (const Bytes &key : fieldsInOrder(document)) {
        FieldInfo &info = fields[key] = infoOf(document, key);
        info.dependents = dependents(key, false);
        if (info.definition.dataType == ContainerType && !info.is(FieldDefinition::Global))
            containers.push_back(key);
        if (!info.is(FieldDefinition::Data) || !(info.definition.validation & ValidUnique)) continue;
        if (info.definition.options & EntersSerial) uniqueSerials.push_back(key);
        // A formula fills what is empty, and a copy has the value.
        if (info.definition.options & EntersFormula || !std::ranges::count(copied, key, &Dependent::field))
            uniqueCopied.push_back(key);
    }
    modified = dependents(OfChangedRecords, true);
    newDay = dependents(OfNewDays, false);
    checkedAtCommit = setOf(document, at::CheckedAtCommit);
    for (const Bytes &key : setOf(document, at::SingleResults))
        fields[key].single = true;
    const auto follow = [&](const Bytes &source, std::vector<Dependent> &all) {
        for (Dependent &dependent : all)
            dependent.whole = dependent.whole || followsInAll(source, all, dependent.field);
    };
    for (auto &[key, info] : fields)
        follow(key, info.dependents);
    follow({}, modified);
    for (auto &[key, info] : fields) {
        for (const Dependent &dependent : info.dependents) {
            const auto follows = fields.find(dependent.field);
            if (follows == fields.end() || !follows->second.is(FieldDefinition::Summary)) continue;
            info.summarized = true;
            follows->second.readsOthers |= info.readsOthers || info.is(FieldDefinition::Summary);
        }
    }
    addBlankResults(document);
}

// New records have the calculations that tell something of empty fields, and what follows from these. A copy
// has them already. An entered formula waits for the person's values if all that it could tell before is such
// a result.
void Definitions::addBlankResults(Document &document) {
    std::unordered_map<Bytes, int> order; // of evaluation; values that the program enters come first
    for (const DependencyEntry &entry : dependencies(document, OfAll))
        if (entry.kind != DependencyEntry::MatchField) order.emplace(entry.dependent, int(order.size()) + 1);
    const auto add = [&](const Dependent &dependent) {
        const FieldInfo *info = field(dependent.field);
        const bool stores =
            info && (info->is(FieldDefinition::StoredCalculation) || info->is(FieldDefinition::Data));
        if (stores && !std::ranges::count(created, dependent.field, &Dependent::field))
            created.push_back(dependent);
    };
    BlankRecord blank(*this);
    const auto tellsNothing = [&](const FieldInfo &info) {
        const formulas::Wanted wanted{DataType(info.definition.dataType)};
        return formulas::evaluate(info.code, document, blank, wanted).valueOr({}).isEmpty();
    };
    std::vector<Bytes> automatic, results;
    for (const Dependent &dependent : created)
        automatic.push_back(dependent.field);
    for (const auto &[key, info] : fields) {
        if (!info.is(FieldDefinition::StoredCalculation)) continue;
        const Reads reads = readsOf(info.code);
        const bool differs = reads.newDay || reads.outside; // from time to time
        if (!differs && tellsNothing(info)) continue;
        results.push_back(key);
        add({key});
        for (const Dependent &dependent : info.dependents)
            add(dependent);
    }
    std::ranges::stable_sort(created, {}, [&](const Dependent &dependent) {
        const auto at = order.find(dependent.field);
        return at == order.end() ? 0 : at->second;
    });
    std::erase_if(created, [&](const Dependent &dependent) {
        const FieldInfo *info = field(dependent.field);
        const auto leadsHere = [&](const Bytes &source) {
            const FieldInfo *from = field(source);
            return from && std::ranges::count(from->dependents, dependent.field, &Dependent::field) > 0;
        };
        const bool waits = info && info->is(FieldDefinition::Data) &&
                           info->definition.options & EntersFormula &&
                           std::ranges::any_of(results, leadsHere) &&
                           std::ranges::none_of(automatic, leadsHere) && tellsNothing(*info);
        if (waits) std::erase(automatic, dependent.field); // what follows from it may wait too
        return waits;
    });
}

// A calculation that repeats reads a field that does not in each of its repetitions: `source`, or what
// follows from it.
bool Definitions::followsInAll(const Bytes &source, const std::vector<Dependent> &following,
                               const Bytes &dependent) const {
    const FieldInfo *calculation = field(dependent);
    if (!calculation || !calculation->is(FieldDefinition::StoredCalculation) ||
        calculation->repetitions() == 1)
        return false;
    return std::ranges::any_of(calculation->repeats, [&](const Bytes &read) {
        const CatalogKey key = SplitCatalogKey(read);
        const FieldInfo *known = key.relationship.empty() ? field(key.field) : nullptr;
        return known && known->repetitions() == 1 &&
               (key.field == source || std::ranges::count(following, key.field, &Dependent::field) > 0);
    });
}

const FieldInfo *Definitions::field(const Bytes &key) const {
    const auto at = fields.find(key);
    return at == fields.end() ? nullptr : &at->second;
}

} // namespace records
