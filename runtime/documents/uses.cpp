#include "runtime/documents/uses.h"

#include "runtime/documents/dependencies.h"
#include "runtime/documents/fields.h"
#include "runtime/documents/relationships.h"
#include "runtime/documents/scripts.h"
#include "runtime/documents/valuelists.h"

#include <algorithm>

namespace documents {
namespace {

bool reads(const Step &step, const Bytes &field) {
    StepFormula formula;
    if (step.options & Step::InField && !step.name.empty()) {
        const CatalogKey named = SplitCatalogKey(step.name);
        if (named.relationship.empty() && named.field == field) return true;
    }
    return fromParameters(step.parameters, formula) && readsField(formula.code, field);
}

// No list of dependents has these: a check, and a value looked up in another record of the same file.
bool needs(Document &document, const Bytes &other, const Bytes &field) {
    FieldDefinition definition;
    if (other == field || !GetFieldDefinition(document, other, definition)) return false;
    if (definition.validation & ValidFormula && readsField(validationFormulaOf(document, other).code, field))
        return true;
    if (!(definition.options & LooksUp) || definition.storageKind != FieldDefinition::Data) return false;
    const Lookup lookup = lookupOf(document, other);
    const Answer<Relationship> through = relationship(document, lookup.relationship);
    return through && through->file.empty() && lookup.field == field;
}

} // namespace

bool readsField(std::string_view code, const Bytes &field) {
    Reads read = readsOf(code);
    std::ranges::move(read.aggregates, std::back_inserter(read.values));
    return std::ranges::any_of(
        read.values, [&](const CatalogKey &key) { return key.relationship.empty() && key.field == field; });
}

std::vector<FieldUse> fieldUses(Document &document, const Bytes &field) {
    std::vector<FieldUse> uses;
    for (const DependencyEntry &entry : dependencies(document, field))
        if (entry.kind != DependencyEntry::MatchField)
            uses.push_back({FieldUse::Field, fieldName(document, {{}, entry.dependent})});
    for (const Bytes &other : fieldsInOrder(document))
        if (needs(document, other, field))
            uses.push_back({FieldUse::Field, fieldName(document, {{}, other})});
    for (const Relationship &each : relationships(document))
        if (each.matchesBy(field)) uses.push_back({FieldUse::Relationship, each.name});
    for (const ValueList &list : valueLists(document))
        if (list.file.empty() && list.isFromField() &&
            (list.field.field == field || list.second.field == field))
            uses.push_back({FieldUse::ValueList, list.name});
    for (const ScriptName &name : scriptNames(document)) {
        const Answer<Script> script = loadScript(document, name.key);
        if (script &&
            std::ranges::any_of(script->steps, [&](const Step &step) { return reads(step, field); }))
            uses.push_back({FieldUse::Script, name.name});
    }
    return uses;
}

} // namespace documents
