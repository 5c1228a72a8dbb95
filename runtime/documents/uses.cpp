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
    if (!fromParameters(step.parameters, formula)) return false;
    Reads read = readsOf(formula.code);
    std::ranges::move(read.aggregates, std::back_inserter(read.values));
    return std::ranges::any_of(
        read.values, [&](const CatalogKey &key) { return key.relationship.empty() && key.field == field; });
}

} // namespace

std::vector<FieldUse> fieldUses(Document &document, const Bytes &field) {
    std::vector<FieldUse> uses;
    for (const DependencyEntry &entry : dependencies(document, field))
        if (entry.kind != DependencyEntry::MatchField)
            uses.push_back({FieldUse::Field, fieldName(document, {{}, entry.dependent})});
    for (const Relationship &each : relationships(document))
        if (each.masterField == field) uses.push_back({FieldUse::Relationship, each.name});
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
