#include "runtime/upkeep/named.h"

#include "runtime/documents/stepparameters.h"

namespace upkeep {
namespace {

bool useText(StepText &text, const EachKey &use) {
    return !text.fromField || use(Named::Field, text.field);
}

bool each(AddressParameters &step, const EachKey &use) {
    return useText(step.address, use);
}
bool each(DialParameters &step, const EachKey &use) {
    return useText(step.number, use);
}
bool each(MailParameters &step, const EachKey &use) {
    return useText(step.to, use) && useText(step.cc, use) && useText(step.subject, use) &&
           useText(step.message, use);
}
bool each(MessageParameters &step, const EachKey &use) {
    return step.source != MessageParameters::Field || use(Named::Field, step.field);
}
bool each(ExchangeParameters &step, const EachKey &use) {
    return useText(step.service, use) && useText(step.topic, use) && useText(step.command, use);
}
bool each(PauseParameters &step, const EachKey &use) {
    return !step.fromField || use(Named::Field, step.field);
}

using Walk = bool (*)(Bytes &parameters, const EachKey &use);

template <class Parameters> bool walk(Bytes &stored, const EachKey &use) {
    Parameters step;
    if (!fromParameters(stored, step)) return true; // says nothing that could be missing
    if (!each(step, use)) return false;
    stored = toParameters(step);
    return true;
}

bool walkFormula(Bytes &stored, const EachKey &use) {
    StepFormula formula;
    return !fromParameters(stored, formula) || use(Named::Formula, stored);
}

bool walkReplacement(Bytes &stored, const EachKey &use) {
    Replacement step;
    if (!fromStored(stored, step) || step.kind != Replacement::Formula) return true;
    Bytes formula = toParameters(step.formula);
    if (!use(Named::Formula, formula) || !fromParameters(formula, step.formula)) return false;
    stored = toStored(step);
    return true;
}

struct Row {
    uint8_t code;
    Walk walk;
};
constexpr Row Parameters[] = {
    {Step::SetField, walkFormula},
    {Step::InsertResult, walkFormula},
    {Step::If, walkFormula},
    {Step::ExitLoopIf, walkFormula},
    {Step::Replace, walkReplacement},
    {Step::Pause, walk<PauseParameters>},
    {Step::OpenAddress, walk<AddressParameters>},
    {Step::DialPhone, walk<DialParameters>},
    {Step::SendMail, walk<MailParameters>},
    {Step::SendMessage, walk<MessageParameters>},
    {Step::ExchangeData, walk<ExchangeParameters>},
};

// What the key of a step names that goes to no field first.
constexpr std::pair<uint8_t, Named> Targets[] = {{Step::PerformScript, Named::Script},
                                                 {Step::GoToLayout, Named::Layout},
                                                 {Step::GoToRelated, Named::Relationship}};

void useFont(int16_t &font, const EachKey &use) {
    Bytes key = ByteWriter().u16(uint16_t(font)).bytes();
    font = use(Named::Font, key) ? ByteReader(key).i16() : int16_t(0);
}

} // namespace

void eachKey(LaidObject &object, const EachKey &use) {
    if (object.kind == LayoutObject::Field || object.kind == LayoutObject::TextObject) {
        useFont(object.data.field.text.font, use);
        for (StyleRun &run : object.data.text.styles)
            useFont(run.style.text.font, use);
    }
    if (object.kind == LayoutObject::Portal && !object.relationship.empty() &&
        !use(Named::Relationship, object.relationship))
        object.relationship.clear();
    if (object.kind != LayoutObject::Field) return;
    if (!object.field.empty()) {
        Bytes key = MakeCatalogKey({object.relationship, object.field});
        const CatalogKey found = use(Named::Field, key) ? SplitCatalogKey(key) : CatalogKey();
        object.relationship = found.relationship;
        object.field = found.field;
    }
    Bytes &list = object.data.field.valueList;
    if (!list.empty() && !use(Named::ValueList, list)) list.clear();
}

bool eachStepKey(Step &step, const EachKey &use) {
    if (step.options & Step::InField) {
        if (!step.name.empty() && !use(Named::Field, step.name)) return false;
    } else if (!(step.options & Step::HasFile)) {
        for (const auto &[code, kind] : Targets)
            if (step.code == code && !step.name.empty() && !use(kind, step.name)) return false;
    }
    for (const Row &row : Parameters)
        if (step.code == row.code && !step.parameters.empty()) return row.walk(step.parameters, use);
    return true;
}

bool eachStepKey(LaidObject &button, const EachKey &use) {
    Step step{uint8_t(button.stepCode), button.stepOptions, button.dataKey, button.data.stepParameters, {}};
    const bool isWhole = eachStepKey(step, use);
    button.dataKey = step.name;
    button.data.stepParameters = step.parameters;
    return isWhole;
}

} // namespace upkeep
