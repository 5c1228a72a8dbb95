// Steps that change what fields hold, and what all of them read.
#include "platform/toolbox/bytes.h"
#include "runtime/records/finding.h"
#include "runtime/scripts/steps.h"

namespace scripts {
namespace {

const Failure Stopped{1, {}, {}}, NoParameter{5, {}, {}}, NoField{102, {}, {}};
constexpr int16_t FindAgain = 3001;

// Their own field first, when they name one.
Failure enterField(StepCall &call) {
    if (call.has(Step::InField))
        if (Failure failure = goToFieldStep(call)) return failure;
    return ActiveEdit::isInField(call.window) ? Failure() : NoParameter;
}

Failure inserted(int16_t code) {
    return {code, {}, {}};
}

} // namespace

Answer<FieldValue> workOutStep(StepCall &call, DataType type) {
    StepFormula formula;
    if (!fromParameters(call.step.parameters, formula) || formula.code.empty()) return NoParameter;
    if (call.window) return workOut(call.window->cursor(), formula.code, type);
    return workOut(RecordCursor(call.document, shownList(call.document)), formula.code, type);
}

Answer<int> numberInField(StepCall &call) {
    const CatalogKey field = SplitCatalogKey(call.step.name);
    const Answer<FieldRef> known =
        field.field.empty() ? Answer<FieldRef>() : resolveField(call.document, field);
    if (!known) return {known.failed() ? known.failure() : NoField};
    if (known->definition.dataType == ContainerType)
        return Failure{408, field, fieldName(call.document, field)};
    const Answer<FieldValue> value = getValue(call.window->cursor(), field);
    if (!value) return {value.failed() ? value.failure() : NoField};
    return int(std::strtol(value->text.text.c_str(), nullptr, 10));
}

Failure restoreSettings(StepCall &call, KeyCategory which) {
    const ScriptCall *script = call.engine.state() == State::Running ? call.engine.current() : nullptr;
    if (!script || (which == FindRequests && call.engine.lastError == FindAgain)) return {};
    const Bytes from = Key({ScriptKeys, 5}) + script->script + Key({which});
    FileSlot source = call.document.read();
    FileSlot there;
    if (!DBFindPtr(source, from, there)) return {};
    Action action;
    FileSlot target = call.document.lists();
    if (!DBMakeCopy(source, from, target, Key({which}), true)) return {EngineError(), {}, {}};
    if (which == FindRequests) listChanged(call.document, RequestList);
    if (Failure failure = action.commit()) return failure;
    if (which == FindRequests) call.window->recordsChanged();
    return {};
}

Failure insertTextStep(StepCall &call) {
    if (Failure failure = enterField(call)) return failure;
    if (call.step.parameters.empty()) return NoParameter;
    return inserted(ActiveEdit::insert({TextType, {call.step.parameters, {}, {}}, 0, &call.document}));
}

Failure insertResultStep(StepCall &call) {
    if (Failure failure = enterField(call)) return failure;
    if (!ActiveEdit::text()) return setFieldStep(call); // containers take it whole
    const Answer<FieldValue> value = workOutStep(call, TextType);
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
    if (!known) return known.failed() ? known.failure() : Failure{102, field, {}};
    const Answer<FieldValue> value = workOutStep(call, DataType(known->definition.dataType));
    if (value.failed()) return value.failure();
    FieldValue result = value.valueOr({});
    result.type = DataType(known->definition.dataType);
    RecordCursor target = call.window->cursor();
    if (known->isRelated() && known->definition.storageKind != FieldDefinition::Global) {
        const int row = rowInUse(call, field.relationship);
        Answer<RecordCursor> related = RecordCursor::related(target, field.relationship, row);
        if (!related && !related.failed()) related = RecordCursor::related(target, field.relationship, 0);
        if (!related) return related.failed() ? related.failure() : Failure{101, {}, {}};
        target = *related;
        field.relationship.clear();
    }
    Action action;
    if (Failure failure = setValue(target, field, result)) return failure;
    return action.commit();
}

Failure copyAllStep(StepCall &call) {
    return performCommand(call, {3, 17});
}

Failure copyRecordStep(StepCall &call) {
    return ActiveEdit::leave() ? performCommand(call, {3, 4}) : Stopped;
}

Failure deleteRecordStep(StepCall &call) {
    const bool silently = call.has(Step::WithoutDialog) || currentModifiers() != 0;
    return performCommand(call, {4, silently ? 15 : 7});
}

Failure flushStep(StepCall &) {
    DBFlushBuffers();
    return {};
}

} // namespace scripts
