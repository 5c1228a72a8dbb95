// What a step of a script works on, and with, as people read it.
#include "runtime/design/design.h"
#include "runtime/documents/references.h"
#include "runtime/documents/stepparameters.h"
#include "runtime/documents/valuelists.h"
#include "runtime/exchange/export.h"
#include "runtime/formulas/formulas.h"
#include "runtime/pages/setup.h"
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
    Buttons,
    Seconds,
    Upright,
    Across,
    Scale,
    Copies,
    PagesFrom,
    FirstLayout,
    Prefixes,
    Prints,
    Behind,
    OfRecord,
    KeepsNext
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
    if (with.kind == Replacement::Contents) told.add(GetIndString(Words, OfRecord));
    if (with.kind != Replacement::Serials) return;
    told.add(GetIndString(Words, Serials, {with.first, std::to_string(with.step)}));
    if (with.keepsNext) told.add(GetIndString(Words, KeepsNext));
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
    if (!fromParameters(told.step.parameters, to)) return;
    told.add(told.shown(to.number));
    if (to.usesPrefixes) told.add(GetIndString(Words, Prefixes));
}

void tellCommand(Told &told) {
    MessageParameters message;
    if (!fromParameters(told.step.parameters, message)) return;
    if (message.source == MessageParameters::Field) told.add(told.field(message.field));
    if (message.source == MessageParameters::Own) told.add(message.command);
    if (message.prints) told.add(GetIndString(Words, Prints));
    if (!message.toFront) told.add(GetIndString(Words, Behind));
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
    if (told.step.name.empty()) told.add(GetIndString(Words, FirstLayout));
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

void tellExport(Told &told) {
    if (!(told.step.options & Step::RestoresSettings)) return;
    Text fields;
    for (const exchange::ExportField &each :
         exchange::exportOrderIn(told.document.read(), at::Scripts + told.script).fields)
        fields += (fields.empty() ? "" : ", ") + fieldName(told.document, each.field);
    told.add(fields);
}

void tellPaper(Told &told) {
    if (!(told.step.options & Step::RestoresSettings)) return;
    const Answer<pages::Setup> kept =
        pages::readSetup(told.document.read(), at::Scripts + told.script + at::PageSetup);
    if (!kept) return;
    const PrintSettings &print = kept->print;
    if (kept->hasPaper) told.add(GetIndString(Words, print.portrait ? Upright : Across));
    if (kept->hasPaper && print.scale != 100)
        told.add(GetIndString(Words, Scale, {std::to_string(print.scale)}));
    if (told.step.code != Step::Print) return;
    constexpr int Kinds = 620, ToFile = 4; // of the print dialog
    told.add(GetIndString(Kinds, std::clamp<int>(print.printKind, 1, 3)));
    if (print.toFile) told.add(GetIndString(Kinds, ToFile));
    if (print.copies != 1) told.add(GetIndString(Words, Copies, {std::to_string(print.copies)}));
    if (!print.allPages)
        told.add(GetIndString(Words, PagesFrom,
                              {std::to_string(print.firstPage), std::to_string(print.lastPage)}));
}

void tellPause(Told &told) {
    PauseParameters step;
    if (!fromParameters(told.step.parameters, step)) return;
    told.add(step.fromField ? told.field(step.field)
                            : GetIndString(Words, Seconds, {std::to_string(step.seconds)}));
}

void tellCount(Told &told) {
    ByteReader in(told.step.name);
    in.u8();
    const int count = in.i32();
    if (in.ok()) told.add(std::to_string(count));
}

// ---- Options. Each row has its words at the same place of their list.

constexpr int OptionWords = 8323;
struct Option {
    uint8_t code; // 0: of any step that no row above has it for
    uint32_t mask, value;
};
constexpr uint32_t Both = Step::FirstChoice | Step::SecondChoice,
                   Waiting = Step::ReplacesPaused | Step::ResumesPaused,
                   Formats = Step::SaysWhichFormats | Step::SwitchedOn;
constexpr Option Options[] = {
    {Step::BrowseMode, Step::WithoutDialog, Step::WithoutDialog},
    {Step::FindMode, Step::WithoutDialog, Step::WithoutDialog},
    {Step::PreviewMode, Step::WithoutDialog, Step::WithoutDialog},
    {Step::PerformScript, Step::PerformsOthers, 0},
    {Step::PerformScript, Waiting, Step::ReplacesPaused},
    {Step::PerformScript, Waiting, Step::ResumesPaused},
    {Step::PerformScript, Waiting, Step::HaltsPaused},
    {Step::AllowStop, Step::SwitchedOn, Step::SwitchedOn},
    {Step::AllowStop, Step::SwitchedOn, 0},
    {Step::CaptureErrors, Step::SwitchedOn, Step::SwitchedOn},
    {Step::CaptureErrors, Step::SwitchedOn, 0},
    {Step::ShowStatusArea, Both, Both},
    {Step::ShowStatusArea, Both, Step::FirstChoice},
    {Step::ShowStatusArea, Both, 0},
    {Step::ShowStatusArea, Step::LocksControls, Step::LocksControls},
    {Step::ShowTextRuler, Both, Both},
    {Step::ShowTextRuler, Both, Step::FirstChoice},
    {Step::ShowTextRuler, Both, 0},
    {Step::UseSystemFormats, Formats, Formats},
    {Step::UseSystemFormats, Formats, Step::SaysWhichFormats},
    {Step::UseSystemFormats, Formats, 0},
    {Step::ViewAsList, Both, Step::FirstChoice},
    {Step::ViewAsList, Both, Step::SecondChoice},
    {Step::ViewAsList, Both, 0},
    {Step::AdjustWindow, Both, Both},
    {Step::AdjustWindow, Both, Step::FirstChoice},
    {Step::AdjustWindow, Both, Step::SecondChoice},
    {Step::AdjustWindow, Both, 0},
    {Step::SetZoom, Step::LocksControls, Step::LocksControls},
    {Step::GoToLayout, Step::Refreshes, Step::Refreshes},
    {Step::GoToRecord, Step::Refreshes, Step::Refreshes},
    {Step::GoToField, Step::Refreshes, Step::Refreshes},
    {Step::GoToRow, Step::Refreshes, Step::Refreshes},
    {Step::GoToRecord, Step::ExitsLoop, Step::ExitsLoop},
    {Step::GoToRow, Step::ExitsLoop, Step::ExitsLoop},
    {Step::GoToRelated, Step::OnlyRelated, Step::OnlyRelated},
    {Step::RefreshWindow, Step::BringsToFront, Step::BringsToFront},
    {Step::OpenFile, Step::OpensHidden, Step::OpensHidden},
    {Step::Paste, Step::PastesPlain, Step::PastesPlain},
    {Step::Paste, Step::PastesLink, Step::PastesLink},
    {Step::InsertPicture, Step::AsReference, Step::AsReference},
    {Step::ImportRecords, Step::RestoresSettings, Step::RestoresSettings},
    {0, Step::SelectsAll, Step::SelectsAll},
    {0, Step::WithoutDialog, Step::WithoutDialog},
};

void tellOptions(Told &told) {
    for (size_t i = 0; i < std::size(Options); ++i) {
        const Option &option = Options[i];
        const auto isOwn = [&](const Option &row) {
            return row.code == told.step.code && row.mask == option.mask;
        };
        const bool concerns = option.code ? isOwn(option) : std::ranges::none_of(Options, isOwn);
        if (concerns && (told.step.options & option.mask) == option.value)
            told.add(GetIndString(OptionWords, int(i) + 1));
    }
}

// A number in the step's name stands for its place in a list.
struct Choices {
    uint8_t code;
    int list;
    int first; // the number of the first one
};
constexpr Choices Named[] = {
    {Step::ScrollWindow, 8324, 1}, {Step::SetZoom, 8325, 1}, {Step::SaveCopy, 8326, 0}};

void tellChoice(Told &told) {
    const auto named = std::ranges::find(Named, told.step.code, &Choices::code);
    if (!told.step.name.empty() && told.step.options & Step::HasName)
        told.add(GetIndString(named->list, uint8_t(told.step.name[0]) - named->first + 1));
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
    {Step::ExportRecords, tellExport},
    {Step::Print, tellPaper},
    {Step::PageSetup, tellPaper},
    {Step::Pause, tellPause},
    {Step::OmitSeveral, tellCount},
    {Step::ScrollWindow, tellChoice},
    {Step::SetZoom, tellChoice},
    {Step::SaveCopy, tellChoice},
};

} // namespace

Text stepText(Document &document, const Bytes &script, const Step &step) {
    Told told{document, script, step};
    if (step.options & Step::InField && !step.name.empty()) told.add(told.field(step.name));
    const auto row = std::ranges::find(Rows, step.code, &Row::code);
    if (row != std::end(Rows)) row->tell(told);
    if (!step.file.empty()) told.add(fileReferenceName(document, step.file));
    tellOptions(told);
    return told.text;
}

} // namespace design
