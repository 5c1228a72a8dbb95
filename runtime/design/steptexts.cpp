// What a step of a script works on, and with, as people read it.
#include "runtime/design/design.h"
#include "runtime/documents/references.h"
#include "runtime/documents/stepparameters.h"
#include "runtime/documents/valuelists.h"
#include "runtime/formulas/formulas.h"
#include "runtime/records/finding.h"
#include "runtime/records/sorting.h"

namespace design {
namespace {

constexpr int Words = 8322;
enum Word { // the first ones are those of Step::Place
    Finds = Step::ByNumber + 1,
    Omits,
    Descending,
    ByList,
    To,
    Copy,
    Subject,
    Message,
    Serials,
    Sorts,
    Buttons
};

struct Told {
    Document &document;
    const Bytes &script;
    const Step &step;
    Text text = {};

    void add(const Text &part) {
        if (!part.empty()) text += (text.empty() ? "" : "; ") + part;
    }
    void add(int word, const Text &part) {
        if (!part.empty()) add(GetIndString(Words, word) + part);
    }
    Text field(const Bytes &key) const { return fieldName(document, SplitCatalogKey(key)); }
    Text shown(const StepText &part) const { return part.fromField ? field(part.field) : part.text; }
};

// ---- By kind of step

void tellFormula(Told &told) {
    StepFormula formula;
    if (fromParameters(told.step.parameters, formula))
        told.add(formulas::formulaText(told.document, formula.text));
}

void tellReplacement(Told &told) {
    Replacement with;
    if (!fromStored(told.step.parameters, with)) return;
    if (with.kind == Replacement::Formula) told.add(formulas::formulaText(told.document, with.formula.text));
    if (with.kind != Replacement::Serials) return;
    told.add(GetIndString(Words, Serials, {with.first, std::to_string(with.step)}));
}

void tellText(Told &told) {
    told.add(told.step.parameters);
}

void tellMessage(Told &told) {
    AlertParameters step;
    if (!fromParameters(told.step.parameters, step)) return;
    Text titles;
    for (const Text &title : step.buttons)
        if (!title.empty()) titles += (titles.empty() ? "" : ", ") + title;
    told.add(step.text);
    told.add(Buttons, titles);
}

void tellMail(Told &told) {
    MailParameters mail;
    if (!fromParameters(told.step.parameters, mail)) return;
    told.add(To, told.shown(mail.to));
    told.add(Copy, told.shown(mail.cc));
    told.add(Subject, told.shown(mail.subject));
    told.add(Message, told.shown(mail.message));
}

void tellAddress(Told &told) {
    AddressParameters to;
    if (fromParameters(told.step.parameters, to)) told.add(told.shown(to.address));
}

void tellNumber(Told &told) {
    DialParameters to;
    if (fromParameters(told.step.parameters, to)) told.add(told.shown(to.number));
}

void tellCommand(Told &told) {
    MessageParameters message;
    if (!fromParameters(told.step.parameters, message)) return;
    if (message.source == MessageParameters::Field) told.add(told.field(message.field));
    if (message.source == MessageParameters::Own) told.add(message.command);
}

void tellExchange(Told &told) {
    ExchangeParameters exchange;
    if (!fromParameters(told.step.parameters, exchange)) return;
    for (const StepText *part : {&exchange.service, &exchange.topic, &exchange.command})
        told.add(told.shown(*part));
}

// Keys of another file's scripts are that file's own.
void tellScript(Told &told) {
    Document *home = &told.document;
    if (told.step.options & Step::HasFile) {
        const Answer<std::string> path = resolveFileReference(told.document, told.step.file);
        home = path ? openDocument(*path, {.origin = &told.document}).valueOr(nullptr) : nullptr;
    }
    if (!home) return told.add(Text("?"));
    for (const ScriptName &script : scriptNames(*home))
        if (script.key == told.step.name) told.add(script.name);
}

void tellLayout(Told &told) {
    for (const LayoutName &layout : layoutNames(told.document))
        if (layout.key == told.step.name) told.add(layout.name);
}

void tellRelationship(Told &told) {
    told.add(relationship(told.document, told.step.name).valueOr({}).name);
}

void tellPlace(Told &told) {
    if (told.step.options & Step::InField || told.step.name.empty()) return;
    const int choice = uint8_t(told.step.name[0]);
    if (choice < Step::First || choice > Step::ByNumber) return;
    const int number = ByteReader(std::string_view(told.step.name).substr(1)).i32();
    told.add(GetIndString(Words, choice, {std::to_string(number)}));
}

// ---- What is stored with the script

void tellRequests(Told &told) {
    if (!(told.step.options & Step::RestoresSettings)) return;
    for (const Request &request :
         requestsIn(told.document, told.document.read(), at::Scripts + told.script + at::Requests)) {
        Text wishes;
        for (const Request::Wish &wish : request.wishes)
            wishes +=
                (wishes.empty() ? "" : ", ") + fieldName(told.document, wish.field) + ": " + wish.criterion;
        told.add(request.omits ? Omits : Finds, wishes);
    }
}

void tellOrder(Told &told) {
    if (!(told.step.options & Step::RestoresSettings)) return;
    Text fields;
    for (const SortField &field :
         readSortOrder(told.document.read(), at::Scripts + told.script + at::SortFields)) {
        fields += (fields.empty() ? "" : ", ") + fieldName(told.document, field.field);
        if (field.order == SortField::Down) fields += GetIndString(Words, Descending);
        if (field.order != SortField::ByList) continue;
        fields += GetIndString(Words, ByList, {valueList(told.document, field.valueList).valueOr({}).name});
    }
    told.add(Sorts, fields);
}

struct Row {
    uint8_t code;
    void (*tell)(Told &);
};
constexpr Row Rows[] = {
    {Step::If, tellFormula},
    {Step::ExitLoopIf, tellFormula},
    {Step::SetField, tellFormula},
    {Step::InsertResult, tellFormula},
    {Step::Replace, tellReplacement},
    {Step::Remark, tellText},
    {Step::InsertText, tellText},
    {Step::ShowMessage, tellMessage},
    {Step::ShowMessageToo, tellMessage},
    {Step::SendMail, tellMail},
    {Step::OpenAddress, tellAddress},
    {Step::DialPhone, tellNumber},
    {Step::SendMessage, tellCommand},
    {Step::ExchangeData, tellExchange},
    {Step::PerformScript, tellScript},
    {Step::GoToLayout, tellLayout},
    {Step::GoToRelated, tellRelationship},
    {Step::GoToRecord, tellPlace},
    {Step::GoToRow, tellPlace},
    {Step::FindMode, tellRequests},
    {Step::PerformFind, tellRequests},
    {Step::Sort, tellOrder},
};

} // namespace

Text stepText(Document &document, const Bytes &script, const Step &step) {
    Told told{document, script, step};
    if (step.options & Step::InField && !step.name.empty()) told.add(told.field(step.name));
    const auto row = std::ranges::find(Rows, step.code, &Row::code);
    if (row != std::end(Rows)) row->tell(told);
    if (!step.file.empty()) told.add(fileReferenceName(document, step.file));
    return told.text;
}

} // namespace design
