#include "runtime/upkeep/definitions.h"

#include "runtime/documents/dependencies.h"
#include "runtime/formulas/formulas.h"
#include "runtime/layouts/layouts.h"
#include "runtime/records/reshape.h"
#include "runtime/records/sorting.h"
#include "runtime/upkeep/needs.h"
#include "runtime/upkeep/settings.h"
#include "runtime/upkeep/uses.h"

#include <algorithm>
#include <set>

namespace upkeep {
namespace {

constexpr int ProgressTitle = 286;

struct Changed { // a field before and after
    Bytes field;
    std::optional<FieldEntry> before, after;
};

bool isStoredCalculation(const FieldDefinition &definition) {
    return definition.storageKind == FieldDefinition::StoredCalculation;
}

bool losesValues(const Changed &change) {
    FieldDefinition none;
    none.storageKind = 0;
    return change.before &&
           upkeep::losesValues(change.before->definition, change.after ? change.after->definition : none);
}

bool joinsLines(const Changed &change) {
    return change.before && change.after && change.before->definition.dataType == TextType &&
           change.after->definition.dataType != TextType;
}

bool isWorkedOutAnew(const Changed &change) {
    if (!change.after || !isStoredCalculation(change.after->definition)) return false;
    return !change.before || change.before->definition != change.after->definition ||
           change.before->formula.code != change.after->formula.code;
}

bool changesStructure(const Changed &change) {
    if (!change.before || !change.after) return true;
    const FieldDefinition &before = change.before->definition, &after = change.after->definition;
    return before.storageKind != after.storageKind || before.dataType != after.dataType ||
           before.repetitions != after.repetitions;
}

// Whether something needs the field, or its type, as it was. In a change of several ones: after all are
// written.
Failure checkNeeds(Document &document, const Changed &change) {
    if (change.after)
        return change.before
                   ? checkType(document, change.field, change.before->definition, change.after->definition)
                   : Failure();
    Failure failure = mayDelete(document, Named::Field, change.field);
    if (failure && change.before) failure.about = change.before->name; // the file has it no more
    return failure;
}

Failure write(Document &document, const DefinitionChange &wanted, Changed &change) {
    if (!wanted.field.empty()) {
        const Answer<FieldEntry> before = readField(document, wanted.field);
        if (!before) return before.failed() ? before.failure() : Failure(Fail::NoField, {{}, wanted.field});
        change.before = *before;
    }
    if (!wanted.entry) return deleteField(document, wanted.field);
    if (wanted.field.empty()) {
        const Answer<Bytes> added = addField(document, *wanted.entry);
        if (!added) return added.failure();
        change.field = *added;
        FileSlot from = document.read(), to = document.write();
        const Bytes rules = at::Fields + wanted.copyOf + at::field::Access;
        if (!wanted.copyOf.empty() && DBKeyExists(from, rules) &&
            !DBMakeCopy(from, rules, to, at::Fields + *added + at::field::Access, true))
            return engineFailure(document.title());
        return {};
    }
    return writeField(document, wanted.field, *wanted.entry);
}

// Summaries have the type of what they sum up.
Failure writeSummaries(Document &document, std::vector<Changed> &changes) {
    for (const Bytes &field : fieldsInOrder(document)) {
        FieldDefinition definition;
        GetFieldDefinition(document, field, definition);
        if (definition.storageKind != FieldDefinition::Summary ||
            definition.dataType == summaryType(document, summaryOf(document, field))) {
            continue;
        }
        const Answer<FieldEntry> entry = readField(document, field);
        if (!entry) return entry.failure();
        if (Failure failure = writeField(document, field, *entry)) return failure;
        if (!std::ranges::count(changes, field, &Changed::field)) changes.push_back({field, *entry, {}});
    }
    return {};
}

// All stored calculations whose values may differ now, in the order of evaluation.
std::vector<Bytes> calculationsAfter(Document &document, const std::vector<Changed> &changes) {
    std::set<Bytes> outdated;
    for (const Changed &change : changes) {
        if (isWorkedOutAnew(change)) outdated.insert(change.field);
        if (!change.before || !change.after ||
            !(losesValues(change) || joinsLines(change) || changesStructure(change) ||
              isWorkedOutAnew(change))) {
            continue;
        }
        for (const DependencyEntry &entry : dependencies(document, change.field))
            outdated.insert(entry.dependent);
    }
    std::vector<Bytes> ordered;
    for (const DependencyEntry &entry : dependencies(document, OfAll)) {
        FieldDefinition definition;
        if (outdated.contains(entry.dependent) && GetFieldDefinition(document, entry.dependent, definition) &&
            isStoredCalculation(definition)) {
            ordered.push_back(entry.dependent);
        }
    }
    return ordered;
}

Failure tellLayouts(Document &document, const Changed &change) {
    using Told = layouts::FieldChange;
    if (!change.before) return {};
    const FieldEntry &before = *change.before;
    if (!change.after)
        return layouts::updateLayouts(document, {Told::Deleted, change.field, before.name, {}});
    const FieldEntry &after = *change.after;
    Failure failure;
    if (before.name != after.name)
        failure = layouts::updateLayouts(document, {Told::Renamed, change.field, after.name, before.name});
    if (!failure && before.definition.repetitions != after.definition.repetitions)
        failure = layouts::updateLayouts(document, {Told::RepetitionsChanged, change.field, {}, {}});
    if (!failure && (before.definition.storageKind != after.definition.storageKind ||
                     before.definition.dataType != after.definition.dataType))
        failure = layouts::updateLayouts(document, {Told::TypeChanged, change.field, {}, {}});
    return failure;
}

Failure follow(Document &document, Changed &change) {
    if (Failure failure = tellLayouts(document, change)) return failure;
    if (!change.after) return removeFromSettings(document, change.field, nullptr);
    const FieldDefinition &after = change.after->definition;
    const bool hidden = after.dataType == ContainerType || after.storageKind == FieldDefinition::Summary;
    if (change.before && hidden && changesStructure(change)) {
        if (Failure failure = removeFromSettings(document, change.field, &after)) return failure;
    }
    return countFieldChange(document, change.field, change.before && changesStructure(change));
}

bool hasOtherValues(const Changed &change) {
    if (!change.before || !change.after) return false;
    const FieldDefinition &before = change.before->definition, &after = change.after->definition;
    return before.storageKind != after.storageKind || before.dataType != after.dataType ||
           (after.isCalculation() && change.before->formula.code != change.after->formula.code);
}

// For whatever is sorted by them, or by what follows from them.
Failure noteValues(Document &document, const std::vector<Changed> &changes) {
    std::set<Bytes> others;
    for (const Changed &change : changes) {
        if (!hasOtherValues(change)) continue;
        others.insert(change.field);
        for (const DependencyEntry &entry : dependencies(document, change.field))
            if (entry.kind != DependencyEntry::MatchField) others.insert(entry.dependent);
    }
    if (others.empty()) return {};
    return records::noteOtherValues([&](Document &file, const CatalogKey &field) {
        const auto isOther = [&](Document *home, const Bytes &key) {
            return home == &document && others.contains(key);
        };
        if (field.relationship.empty()) return isOther(&file, field.field);
        const Answer<Relationship> through = relationship(file, field.relationship);
        Document *related = through ? relatedDocument(file, *through, false).valueOr(nullptr) : nullptr;
        return through && (isOther(&file, through->masterField) || isOther(related, through->relatedField) ||
                           isOther(related, field.field));
    });
}

} // namespace

Answer<std::vector<Bytes>> changeFields(Document &document, const std::vector<DefinitionChange> &wanted) {
    if (Failure failure = makeAlone(document)) return failure;
    const auto progress = questions().progress(ProgressTitle, recordsOf(document, AllRecords).size(), true);
    Action action;
    std::vector<Changed> changes;
    std::vector<Bytes> keys, unstored;
    for (const DefinitionChange &change : wanted) {
        changes.push_back({change.field, {}, {}});
        if (Failure failure = write(document, change, changes.back())) return failure;
        keys.push_back(changes.back().field);
    }
    if (Failure failure = writeSummaries(document, changes)) return failure;
    if (Failure failure = rebuildDependencies(document, &unstored)) return failure;
    for (const Bytes &field : unstored) { // by what others became
        const bool known = std::ranges::count(changes, field, &Changed::field);
        if (known) continue;
        Changed change{field, readField(document, field).valueOr({}), {}};
        change.before->definition.storageKind = FieldDefinition::StoredCalculation;
        changes.push_back(std::move(change));
    }

    std::vector<Reshape> reshapes;
    for (Changed &change : changes) {
        if (const Answer<FieldEntry> after = readField(document, change.field)) change.after = *after;
        if (Failure failure = checkNeeds(document, change)) return failure;
        if (Failure failure = follow(document, change)) return failure;
        if (Failure failure = dropIndex(document, change.field)) return failure;
        if (!change.before || !(losesValues(change) || joinsLines(change))) continue;
        reshapes.push_back(
            {change.field, change.before->definition, losesValues(change), joinsLines(change)});
    }
    const std::vector<Bytes> calculations = calculationsAfter(document, changes);
    for (const Bytes &field : calculations) {
        if (Failure failure = dropIndex(document, field)) return failure;
    }
    if (Failure failure = reshapeRecords(document, reshapes, calculations, *progress)) return failure;
    if (Failure failure = noteValues(document, changes)) return failure;
    action.note({Change::Items, document.id(), {}, {}});
    if (Failure failure = action.commit()) return failure;
    return keys;
}

Failure mayChange(Document &document, const DefinitionChange &change) {
    const Answer<FieldEntry> before = readField(document, change.field);
    return before ? checkNeeds(document, {change.field, *before, change.entry}) : before.failure();
}

int16_t checkNewName(Document &document, std::string_view name, const Bytes &own) {
    if (const int16_t wrong = checkFieldName(document, name, own)) return wrong;
    return formulas::isUsableName(document, name) ? 0 : Fail::NameMisread;
}

} // namespace upkeep
