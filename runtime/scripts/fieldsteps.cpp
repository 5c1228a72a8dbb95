// Steps that change what fields hold, and what all of them read.
#include "platform/toolbox/bytes.h"
#include "runtime/documents/dependencies.h"
#include "runtime/documents/sight.h"
#include "runtime/fields/rows.h"
#include "runtime/scripts/ownsteps.h"

namespace scripts {
namespace {

// Their own field first, when they name one.
Failure enterField(StepCall &call) {
    if (!call.has(Step::InField))
        selectFor(call);
    else if (Failure failure = goToFieldStep(call))
        return failure;
    return ActiveEdit::isInField(call.window) ? Failure() : Fail::NoParameter;
}

// "n. 12" names 12; a leading minus counts.
int digitsIn(const Text &text) {
    int64_t number = 0;
    for (const char character : text)
        if (character >= '0' && character <= '9')
            number = std::min<int64_t>(number * 10 + character - '0', INT32_MAX);
    return int(text.starts_with('-') ? -number : number);
}

// Whether it may hold something else once the text in use is stored.
bool followsTyped(Document &document, const CatalogKey &field) {
    const CatalogKey shown = ActiveEdit::shownField();
    if (!field.relationship.empty()) { // which records there are follows from both fields that join them
        const Answer<Relationship> through = relationship(document, field.relationship);
        if (through && (followsTyped(document, {{}, through->masterField}) ||
                        (shown.relationship == field.relationship && shown.field == through->relatedField)))
            return true;
    }
    const Answer<FieldRef> read = resolveField(document, field),
                           typed = resolveField(*ActiveEdit::host()->cursor().document(), shown);
    if (!read || !typed) return false;
    if (read->document != typed->document || field.relationship != shown.relationship)
        return read->definition.isCalculation() || read->definition.storageKind == FieldDefinition::Summary;
    return std::ranges::any_of(
        dependencies(*typed->document, shown.field), [&](const DependencyEntry &entry) {
            return entry.kind != DependencyEntry::MatchField && entry.dependent == field.field;
        });
}

// The text in use is read as it stands, but what follows from it, such as an amount, only once it is stored.
// A script that captures errors hears of one that is refused, and goes on with what was there before.
bool storesSource(Document &document, const std::vector<CatalogKey> &fields) {
    const auto follows = [&](const CatalogKey &field) { return followsTyped(document, field); };
    return !ActiveEdit::isModified() || std::ranges::none_of(fields, follows) || storeSoFar() ||
           Engine::one().errors.captured;
}

Failure inserted(int16_t code) {
    return code;
}

} // namespace

Answer<FieldValue> workOutStep(StepCall &call, DataType type, ResultFor use, int repetition) {
    StepFormula formula;
    if (!fromParameters(call.step.parameters, formula) || formula.code.empty()) return Fail::NoParameter;
    if (use != ResultFor::Condition)
        if (Failure failure = maySee(call.document, formula.code)) return failure;
    if (!beginTypedRow()) return Fail::Stopped;
    if (use != ResultFor::TextInUse && ActiveEdit::isModified()) {
        const Reads reads = readsOf(formula.code);
        if (!storesSource(call.document, reads.values) || !storesSource(call.document, reads.aggregates))
            return Fail::Stopped;
    }
    const ToBeStored stored(use != ResultFor::Condition);
    return workOut(inUse(*call.window).record, formula.code, type, repetition, use == ResultFor::Request);
}

Answer<FieldValue> valueOfField(StepCall &call) {
    return valueOfField(call, call.step.name);
}

Answer<FieldValue> valueOfField(StepCall &call, const Bytes &key) {
    CatalogKey field = SplitCatalogKey(key);
    const Answer<FieldRef> known =
        field.field.empty() ? Answer<FieldRef>() : resolveField(call.document, field);
    if (!known) return known.failed() ? known.failure() : Failure(Fail::NoField, field);
    if (known->definition.dataType == ContainerType)
        return Failure(Fail::WrongType, field, fieldName(call.document, field));
    if (!beginTypedRow() || !storesSource(call.document, {field})) return Fail::Stopped;
    const RecordCursor record = inUse(*call.window).record;
    const Answer<FieldValue> value = getValue(record, field);
    if (!value && !value.failed())
        return record.record().empty() || known->isRelated() ? Failure(Fail::NoRecord)
                                                             : Failure(Fail::NoField, field);
    return value;
}

Answer<int> numberInField(StepCall &call) {
    const Answer<FieldValue> value = valueOfField(call);
    if (!value) return value.failure();
    return digitsIn(value->text.text);
}

Failure insertTextStep(StepCall &call) {
    if (Failure failure = enterField(call)) return failure;
    if (call.step.parameters.empty()) return Fail::NoParameter;
    return inserted(ActiveEdit::insert({TextType, {call.step.parameters, {}, {}}, 0, &call.document}));
}

Failure insertResultStep(StepCall &call) {
    if (!beginTypedRow()) return Fail::Stopped; // else what it replaces would be forgotten meanwhile
    if (Failure failure = enterField(call)) return failure;
    if (!ActiveEdit::text()) return setFieldStep(call); // containers take it whole
    const Answer<FieldValue> value =
        workOutStep(call, TextType, ResultFor::TextInUse, ActiveEdit::field().repetition);
    if (!value) return value.failed() ? value.failure() : Failure();
    return inserted(ActiveEdit::insert(*value));
}

// The field that the step names, else the one that is being edited.
Failure setFieldStep(StepCall &call) {
    CatalogKey field;
    if (call.has(Step::InField)) {
        field = SplitCatalogKey(call.step.name);
    } else if (ActiveEdit::isInField(call.window)) {
        field = ActiveEdit::shownField();
    }
    const Answer<FieldRef> known =
        field.field.empty() ? Answer<FieldRef>() : resolveField(call.document, field);
    if (!known) return known.failed() ? known.failure() : Failure(Fail::NoField, field);
    const bool isInUse = ActiveEdit::isInField(call.window) && ActiveEdit::shownField() == field;
    const bool isAsked = call.window->findMode() && known->definition.storageKind != FieldDefinition::Global;
    const ResultFor use = isAsked ? ResultFor::Request : isInUse ? ResultFor::TextInUse : ResultFor::Field;
    const Answer<FieldValue> value =
        workOutStep(call, DataType(known->definition.dataType), use, field.repetition);
    if (value.failed()) return value.failure();
    if (!isInUse && !storesSource(call.document, {field})) return Fail::Stopped; // else a lookup replaces it
    FieldValue result = value.valueOr({});
    result.type = DataType(known->definition.dataType);
    return setInUse(*call.window, field, result);
}

Failure copyAllStep(StepCall &call) {
    return performCommand(call, Do::CopyAllRecords);
}

Failure copyRecordStep(StepCall &call) {
    return ActiveEdit::leave() ? performCommand(call, Do::Copy) : Fail::Stopped;
}

Failure flushStep(StepCall &) {
    DBFlushBuffers();
    return {};
}

} // namespace scripts
