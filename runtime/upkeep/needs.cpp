#include "runtime/upkeep/needs.h"

#include "runtime/documents/uses.h"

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

// A picture is no text and no number, for a formula that wants one.
bool wantsText(Document &document, const Bytes &other, const FieldDefinition &definition,
               const Bytes &field) {
    const bool own = definition.isCalculation() ||
                     (definition.storageKind == FieldDefinition::Data && definition.options & EntersFormula);
    if (own && definition.dataType != ContainerType && readsField(formulaOf(document, other).code, field))
        return true;
    return definition.validation & ValidFormula &&
           readsField(validationFormulaOf(document, other).code, field);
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

Failure checkType(Document &document, const Bytes &field, const FieldDefinition &before,
                  const FieldDefinition &after) {
    constexpr int16_t ForFormula = 3056, ForSummary = 3057, ForRelationship = 3059;
    const auto refuse = [&](int16_t code, const Text &other) {
        return Failure(code, {{}, field}, fieldName(document, {{}, field}), other);
    };
    if (before.storageKind == after.storageKind && before.dataType == after.dataType) return {};
    if (canMatch(before) && !canMatch(after))
        for (const Relationship &each : relationships(document))
            if (each.matchesBy(field)) return refuse(ForRelationship, each.name);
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
    if (!storesValues(before) || (isWorkedOut(before) && isWorkedOut(after))) return 0;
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
