#include "runtime/upkeep/needs.h"

#include "runtime/formulas/formulas.h"
#include "runtime/upkeep/uses.h"

namespace upkeep {
namespace {

bool storesValues(const FieldDefinition &definition) {
    return definition.storageKind == FieldDefinition::Data ||
           definition.storageKind == FieldDefinition::Global ||
           definition.storageKind == FieldDefinition::StoredCalculation;
}
bool isWorkedOut(const FieldDefinition &definition) {
    return definition.isCalculation() || definition.storageKind == FieldDefinition::Summary;
}
bool isOfRecord(const FieldDefinition &definition) {
    return definition.storageKind != FieldDefinition::Summary &&
           definition.storageKind != FieldDefinition::Global;
}

bool reads(StoredFormula formula, const Bytes &field) {
    bool found = false;
    formulas::eachField(formula, [&](const CatalogKey &key) {
        found = found || (key.relationship.empty() && key.field == field);
    });
    return found;
}

// A picture is no text and no number, for a formula that wants one.
bool wantsText(Document &document, const Bytes &other, const FieldDefinition &definition,
               const Bytes &field) {
    const bool own = definition.isCalculation() ||
                     (definition.storageKind == FieldDefinition::Data && definition.options & EntersFormula);
    if (own && definition.dataType != ContainerType && reads(formulaOf(document, other), field)) return true;
    return definition.validation & ValidFormula && reads(validationFormulaOf(document, other), field);
}

bool sumsUp(Document &document, const Bytes &other, const Bytes &field, const FieldDefinition &before,
            const FieldDefinition &after) {
    const SummaryOptions summary = summaryOf(document, other);
    const auto loses = [&](const CatalogKey &key, bool (*suits)(const FieldDefinition &, uint8_t)) {
        return key.relationship.empty() && key.field == field && suits(before, summary.kind) &&
               !suits(after, summary.kind);
    };
    return loses(summary.field, canBeSummed) || loses(summary.second, canBeSecond);
}

// Scripts sort by summaries and export them, but nothing is found, matched or chosen by one; by a picture
// nothing at all.
bool loses(const Use &use, bool becomesContainer) {
    const bool sums = use.by == Use::Script && use.as != Use::Requests;
    return use.as != Use::Value && (becomesContainer || !sums);
}

} // namespace

bool canBeSummed(const FieldDefinition &field, uint8_t kind) {
    return isOfRecord(field) &&
           (kind == SummaryOptions::Count || (field.dataType != TextType && field.dataType != ContainerType));
}

bool canBeSecond(const FieldDefinition &field, uint8_t kind) {
    if (kind == SummaryOptions::Average)
        return field.storageKind != FieldDefinition::Summary &&
               (field.dataType == NumberType || field.dataType == TimeType);
    return isOfRecord(field) && field.dataType != ContainerType;
}

bool canMatch(const FieldDefinition &field) {
    return field.dataType != ContainerType && field.storageKind != FieldDefinition::Summary;
}

bool canBeMatched(const FieldDefinition &field) {
    return canMatch(field) && (field.storageKind == FieldDefinition::Data ||
                               field.storageKind == FieldDefinition::StoredCalculation);
}

// The name of a relationship that finds records by the field, of whatever open file; empty: none.
static Text findsBy(Document &document, const Bytes &field) {
    for (Document *file : std::vector<Document *>(openDocuments()))
        for (const Relationship &each : relationships(*file))
            if (each.relatedField == field &&
                relatedDocument(*file, each, false).valueOr(nullptr) == &document)
                return (file == &document ? Text() : file->title() + "::") + each.name;
    return {};
}

Failure checkType(Document &document, const Bytes &field, const FieldDefinition &before,
                  const FieldDefinition &after) {
    constexpr int16_t ForFormula = 3056, ForSummary = 3057, ForRelationship = 3059, ForOthers = 3064;
    const auto refuse = [&](int16_t code, const Text &other) {
        return Failure(code, {{}, field}, fieldName(document, {{}, field}), other);
    };
    if (before.storageKind == after.storageKind && before.dataType == after.dataType) return {};
    if (canMatch(before) && !canMatch(after))
        for (const Relationship &each : relationships(document))
            if (each.matchesBy(field)) return refuse(ForRelationship, each.name);
    if (canBeMatched(before) && !canBeMatched(after) && canMatch(after))
        if (const Text name = findsBy(document, field); !name.empty()) return refuse(ForRelationship, name);
    const bool becomesContainer = before.dataType != ContainerType && after.dataType == ContainerType;
    for (const Bytes &other : fieldsInOrder(document)) {
        FieldDefinition definition;
        if (other == field || !GetFieldDefinition(document, other, definition)) continue;
        if (definition.storageKind == FieldDefinition::Summary &&
            sumsUp(document, other, field, before, after))
            return refuse(ForSummary, fieldName(document, {{}, other}));
        if (becomesContainer && wantsText(document, other, definition, field))
            return refuse(ForFormula, fieldName(document, {{}, other}));
    }
    const bool becomesSummary =
        before.storageKind != FieldDefinition::Summary && after.storageKind == FieldDefinition::Summary;
    if (!becomesContainer && !becomesSummary) return {};
    for (const Use &use : usesOf(document, Named::Field, field))
        if (loses(use, becomesContainer)) return refuse(ForOthers, userText(use));
    return {};
}

bool losesValues(const FieldDefinition &before, const FieldDefinition &after) {
    if (!storesValues(before)) return false;
    if (!storesValues(after)) return true;
    if (after.storageKind == FieldDefinition::StoredCalculation && before.storageKind != after.storageKind)
        return true;
    const bool container = before.dataType == ContainerType || after.dataType == ContainerType;
    return container && (before.dataType != after.dataType || before.storageKind != after.storageKind);
}

int16_t questionFor(const FieldDefinition &before, const FieldDefinition &after) {
    constexpr int16_t OnlyNumbers = 3202, OnlyDates = 3203, AllLost = 3204, OneForAll = 3206;
    if (isWorkedOut(before) && isWorkedOut(after)) return 0;
    if (!storesValues(before)) return AllLost; // they were worked out, and the formula goes
    const bool wasGlobal = before.storageKind == FieldDefinition::Global,
               isGlobal = after.storageKind == FieldDefinition::Global;
    if (losesValues(before, after) || (wasGlobal && !isGlobal)) return AllLost;
    if (isGlobal && !wasGlobal) return OneForAll;
    if (after.dataType == before.dataType) return 0;
    return after.dataType == NumberType                               ? OnlyNumbers
           : after.dataType == DateType || after.dataType == TimeType ? OnlyDates
                                                                      : int16_t(0);
}

} // namespace upkeep
