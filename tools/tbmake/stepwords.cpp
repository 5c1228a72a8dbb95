// Each step as people write it, and what it stores.
#include "runtime/documents/stepparameters.h"
#include "runtime/layouts/layouts.h"
#include "tools/tbmake/steps.h"

#include <algorithm>

namespace maker {
namespace {

struct Reader {
    Place &place;
    Words &words;
    Step &step;
    KeptSettings &settings;
};
using Read = void (*)(Reader &);

void plain(Reader &) {}

// The name that a step carries is a key or a choice.
void setName(Reader &it, const Bytes &name) {
    it.step.options |= Step::HasName;
    it.step.name = name;
}

Bytes fieldKey(Reader &it, const char *what) {
    return MakeCatalogKey(fieldNamed(it.place, it.words.line(), it.words.name(what)));
}

void field(Reader &it) {
    it.step.options |= Step::InField;
    it.step.name = fieldKey(it, "the field's name");
}

// "paste in Note": goes there first. Without it the step works where the person is.
void inField(Reader &it) {
    if (it.words.take("in")) field(it);
    if (it.words.take("all")) it.step.options |= Step::SelectsAll;
}

struct Choice {
    const char *words;
    uint32_t options = 0;
    char name = 0;
};
void choose(Reader &it, std::initializer_list<Choice> choices) {
    std::string all;
    for (const Choice &choice : choices) {
        if (it.words.take(choice.words)) {
            it.step.options |= choice.options;
            if (choice.name != 0) setName(it, Bytes(1, choice.name));
            return;
        }
        all += (all.empty() ? "" : ", ") + std::string(choice.words);
    }
    it.words.mistake("here follows one of: " + all + '.');
}

void refreshed(Reader &it) {
    if (it.words.take("and refresh")) it.step.options |= Step::Refreshes;
}

void goToLayout(Reader &it) {
    if (it.words.take("by"))
        field(it);
    else if (!it.words.take("original")) // where the script began
        setName(it, readLayout(it.place, it.words));
    refreshed(it);
}

void file(Reader &it) {
    const std::string name = it.words.name("the file's name, as in Righe.TB3");
    it.step.options |= Step::HasFile;
    it.step.file = demand(addFileReference(it.place.document, besideFile(it.place, name)), it.words.line(),
                          "no such file.");
}

void anyFile(Reader &it) {
    if (!it.words.atEnd()) file(it);
}

// "perform Incassa in Fatture.TB3": a file that this source makes.
void performScript(Reader &it) {
    const std::string name = it.words.name("the script's name");
    Document *home = &it.place.document;
    if (it.words.take("in")) {
        file(it);
        const std::string path =
            demand(resolveFileReference(*home, it.step.file), it.words.line(), "there is no such file.");
        home = demand(openDocument(path), it.words.line(), "there is no such file.");
    }
    const Bytes key = scriptByName(*home, toText(name));
    if (key.empty()) it.words.mistake("there is no script \"" + name + "\".");
    setName(it, key);
    if (!it.words.take("alone")) it.step.options |= Step::PerformsOthers; // with the scripts that it performs
}

void record(Reader &it) {
    constexpr const char *choices[] = {"first", "last", "previous", "next"};
    const auto known = std::ranges::find_if(choices, [&](const char *words) { return it.words.take(words); });
    if (known != std::end(choices)) {
        setName(it, Bytes(1, char(known - choices + 1)));
        if (it.words.take("or exit loop")) it.step.options |= Step::ExitsLoop;
    } else if (it.words.take("by")) {
        field(it);
    } else if (it.words.take("ask")) {
        setName(it, ByteWriter().u8(5).u32(1).bytes());
    } else {
        const int number =
            it.words.number("first, last, previous, next, ask, by FIELD or the record's number");
        setName(it, ByteWriter().u8(5).u32(uint32_t(number)).bytes());
        it.step.options |= Step::WithoutDialog;
    }
    refreshed(it);
}

void goToField(Reader &it) {
    field(it);
    if (it.words.take("all")) it.step.options |= Step::SelectsAll;
}

void related(Reader &it) {
    setName(it, relationshipNamed(it.place, it.words));
    if (it.words.take("only")) it.step.options |= Step::OnlyRelated;
}

void omitSeveral(Reader &it) {
    const int count = it.words.number("how many records");
    setName(it, ByteWriter().u8(0).u32(uint32_t(count)).bytes());
    it.step.options |= Step::WithoutDialog;
}

void setField(Reader &it) {
    const bool here = it.words.take("="); // the field that is being edited
    if (!here) field(it);
    if (!here && !it.words.take("=")) it.words.mistake("write: set FIELD = FORMULA");
    it.step.parameters = readFormula(it.place, it.words);
}

// Asks how, unless a formula is given.
void replace(Reader &it) {
    field(it);
    if (!it.words.take("=")) return;
    Replacement replacement;
    replacement.kind = Replacement::Formula;
    fromParameters(readFormula(it.place, it.words), replacement.formula);
    it.step.parameters = toStored(replacement);
    it.step.options |= Step::WithoutDialog;
}

void insertText(Reader &it) {
    it.step.parameters = it.words.text("the text");
    inField(it);
}

// "pause", "pause 5", "pause by Attesa"
void pause(Reader &it) {
    constexpr size_t FieldWidth = 16;
    if (it.words.atEnd()) return;
    const bool byField = it.words.take("by");
    const Bytes key = byField ? fieldKey(it, "the field with the time") : Bytes();
    const int seconds = byField ? 0 : it.words.number("seconds, or: by FIELD");
    it.step.parameters = ByteWriter()
                             .u8(byField ? 1 : 2)
                             .u8(0)
                             .pstr(key, FieldWidth)
                             .u16(unsigned(seconds / 3600))
                             .u16(unsigned(seconds / 60 % 60))
                             .u16(unsigned(seconds % 60))
                             .bytes();
}

void message(Reader &it) {
    constexpr size_t TitleWidth = 34;
    const Text text = it.words.text("the message");
    ByteWriter out;
    for (int button = 0; button < 3; ++button)
        out.pstr(it.words.atEnd() ? (button == 0 ? "OK" : "") : it.words.text("a button's title"),
                 TitleWidth);
    it.step.parameters = out.raw(text).bytes();
}

// "sort by Scadenza Numero down": the order is stored with the script.
void sort(Reader &it) {
    if (!it.words.take("by")) return;
    it.step.options |= Step::RestoresSettings | Step::WithoutDialog;
    while (!it.words.atEnd() && !it.words.take("without dialog")) {
        SortField by;
        by.field = fieldNamed(it.place, it.words.line(), it.words.name("the field to sort by"));
        if (it.words.take("down")) by.order = SortField::Down;
        it.settings.sortOrder.push_back(by);
    }
}

// "perform find Situazione Scaduta Totale >100 or Fase Bozza omit Totale 0": the requests are stored with the
// script.
void find(Reader &it) {
    if (it.words.atEnd()) return;
    it.step.options |= Step::RestoresSettings;
    std::vector<Request> &requests = it.settings.requests;
    requests.emplace_back();
    while (!it.words.atEnd()) {
        const bool omits = it.words.take("omit");
        if (omits || it.words.take("or")) requests.push_back({{}, omits});
        const CatalogKey field =
            fieldNamed(it.place, it.words.line(), it.words.name("the field to look into"));
        requests.back().wishes.push_back({field, it.words.text("what to look for")});
    }
}

void paper(Reader &it) {
    pages::Setup setup = it.settings.paper.value_or(pages::Setup());
    bool says = false;
    while (readPaper(it.words, setup)) says = true;
    if (!says) return;
    it.settings.paper = setup;
    it.step.options |= Step::RestoresSettings;
}

void onOff(Reader &it) {
    choose(it, {{"on", Step::SwitchedOn}, {"off"}});
}

void locked(Reader &it) {
    if (it.words.take("locked")) it.step.options |= Step::LocksControls;
}

void statusArea(Reader &it) {
    locked(it);
    if (!it.words.atEnd()) choose(it, {{"on", Step::FirstChoice | Step::SecondChoice}, {"off", Step::FirstChoice}});
}

// The display options are switched over when nothing is said.
void shown(Reader &it) {
    if (!it.words.atEnd()) choose(it, {{"on", Step::FirstChoice | Step::SecondChoice}, {"off", Step::FirstChoice}});
}

void formats(Reader &it) {
    if (!it.words.atEnd()) choose(it, {{"on", Step::SaysWhichFormats | Step::SwitchedOn}, {"off", Step::SaysWhichFormats}});
}

void view(Reader &it) {
    choose(it, {{"list", Step::FirstChoice}, {"form", Step::SecondChoice}});
}

void window(Reader &it) {
    choose(it, {{"fit", Step::FirstChoice | Step::SecondChoice}, {"restore", Step::FirstChoice}, {"enlarge", Step::SecondChoice}, {"minimise"}});
}

void scroll(Reader &it) {
    choose(it,
           {{"top", 0, 1}, {"bottom", 0, 2}, {"page up", 0, 3}, {"page down", 0, 4}, {"selection", 0, 5}});
}

void zoom(Reader &it) {
    locked(it);
    choose(it, {{"25", 0, 1},
                {"50", 0, 2},
                {"75", 0, 3},
                {"100", 0, 4},
                {"150", 0, 5},
                {"200", 0, 6},
                {"300", 0, 7},
                {"400", 0, 8},
                {"in", 0, 9},
                {"out", 0, 10}});
}

void toFront(Reader &it) {
    if (it.words.take("in front")) it.step.options |= Step::BringsToFront;
}

void paste(Reader &it) {
    if (it.words.take("plain")) it.step.options |= Step::PastesPlain;
    inField(it);
}

void remark(Reader &it) {
    it.words.rest();
}

// What other programs get: "TEXT", or "by FIELD".
StepText given(Reader &it, const char *what, size_t longest = 255) {
    if (it.words.take("by")) return {true, fieldKey(it, what)};
    const Text text = it.words.text(what);
    if (text.size() > longest) it.words.mistake("this text is too long for a step.");
    return {false, {}, text};
}

void address(Reader &it) {
    it.step.parameters = toParameters(AddressParameters{given(it, "the address, or: by FIELD")});
}

void dial(Reader &it) {
    DialParameters step{given(it, "the number, or: by FIELD")};
    step.usesPrefixes = it.words.take("with prefixes");
    it.step.parameters = toParameters(step);
}

// "send message "nota fattura.txt"", "send message file Listino.pdf print"
void sendMessage(Reader &it) {
    MessageParameters step;
    if (it.words.take("file")) {
        file(it);
    } else {
        const StepText command = given(it, "a program or document, or: by FIELD, file NAME", 514);
        step.source = command.fromField ? MessageParameters::Field : MessageParameters::Own;
        step.field = command.field;
        step.command = command.text;
    }
    step.prints = it.words.take("print");
    it.step.parameters = toParameters(step);
}

// "send mail to by Email cc "capo@esempio.it" subject "Fattura" text by Lettera file Fattura.pdf"
void sendMail(Reader &it) {
    MailParameters step;
    const auto recipients = [&](const char *word, MailParameters::Recipients &who) {
        if (!it.words.take(word)) return;
        who.ofAllRecords = it.words.take("all");
        static_cast<StepText &>(who) =
            who.ofAllRecords ? StepText{true, fieldKey(it, "the field with the addresses")}
                             : given(it, "an address, or: by FIELD, all FIELD");
    };
    recipients("to", step.to);
    recipients("cc", step.cc);
    if (it.words.take("subject")) step.subject = given(it, "the subject, or: by FIELD");
    if (it.words.take("text")) step.message = given(it, "the message, or: by FIELD", 0x7FFF);
    step.attachesFile = it.words.take("file");
    if (step.attachesFile) file(it);
    it.step.parameters = toParameters(step);
}

void sendCommand(Reader &it) {
    constexpr size_t Longest = 127;
    ExchangeParameters step;
    step.command = given(it, "the command, or: by FIELD", 0xFFFF);
    if (!it.words.take("to")) it.words.mistake("write: send command TEXT to SERVICE about TOPIC");
    step.service = given(it, "the service", Longest);
    if (!it.words.take("about")) it.words.mistake("write: send command TEXT to SERVICE about TOPIC");
    step.topicIsFile = it.words.take("file");
    if (step.topicIsFile)
        file(it);
    else
        step.topic = given(it, "the topic, or: by FIELD, file NAME", Longest);
    it.step.parameters = toParameters(step);
}

struct Known {
    const char *words;
    Step::Code code;
    Read read;
};
// Longer ones first where one begins another.
const Known Steps[] = {
    // Scripts
    {"perform find", Step::PerformFind, find},
    {"perform", Step::PerformScript, performScript},
    {"pause", Step::Pause, pause},
    {"exit script", Step::ExitScript, plain},
    {"halt", Step::HaltScript, plain},
    {"allow stop", Step::AllowStop, onOff},
    {"capture errors", Step::CaptureErrors, onOff},
    {"remark", Step::Remark, remark},
    // Layouts, records, fields
    {"go to layout", Step::GoToLayout, goToLayout},
    {"go to record", Step::GoToRecord, record},
    {"go to field", Step::GoToField, goToField},
    {"go to related", Step::GoToRelated, related},
    {"go to row", Step::GoToRow, record},
    {"new record", Step::NewRecord, plain},
    {"duplicate record", Step::DuplicateRecord, plain},
    {"delete all records", Step::DeleteAllRecords, plain},
    {"delete record", Step::DeleteRecord, plain},
    {"revert record", Step::RevertRecord, plain},
    // Finding and sorting
    {"browse", Step::BrowseMode, plain},
    {"find mode", Step::FindMode, plain},
    {"modify last find", Step::ModifyLastFind, plain},
    {"find all", Step::FindAll, plain},
    {"find omitted", Step::FindOmitted, plain},
    {"omit several", Step::OmitSeveral, omitSeveral},
    {"omit", Step::Omit, plain},
    {"sort", Step::Sort, sort},
    {"unsort", Step::Unsort, plain},
    // Contents
    {"set", Step::SetField, setField},
    {"insert text", Step::InsertText, insertText},
    {"insert result", Step::InsertResult, setField},
    {"insert from index", Step::InsertFromIndex, inField},
    {"insert from last record", Step::InsertFromLast, inField},
    {"insert date", Step::InsertDate, inField},
    {"insert time", Step::InsertTime, inField},
    {"insert user name", Step::InsertUser, inField},
    {"insert picture", Step::InsertPicture, inField},
    {"insert film", Step::InsertFilm, inField},
    {"insert object", Step::InsertObject, inField},
    {"update link", Step::UpdateLink, inField},
    {"undo", Step::Undo, plain},
    {"cut", Step::Cut, inField},
    {"copy all records", Step::CopyAllRecords, plain},
    {"copy record", Step::CopyRecord, plain},
    {"copy", Step::Copy, inField},
    {"paste special", Step::PasteSpecial, inField},
    {"paste", Step::Paste, paste},
    {"clear", Step::Clear, inField},
    {"select all", Step::SelectAll, plain},
    {"look up again", Step::LookUpAgain, inField},
    {"replace", Step::Replace, replace},
    {"check selection", Step::CheckSelection, inField},
    {"check record", Step::CheckRecord, plain},
    {"check all records", Step::CheckAllRecords, plain},
    {"correct word", Step::CorrectWord, inField},
    {"choose dictionaries", Step::ChooseDictionaries, plain},
    {"edit dictionary", Step::EditUserDictionary, plain},
    // Windows
    {"status area", Step::ShowStatusArea, statusArea},
    {"text ruler", Step::ShowTextRuler, shown},
    {"system formats", Step::UseSystemFormats, formats},
    {"view as", Step::ViewAsList, view},
    {"window", Step::AdjustWindow, window},
    {"freeze", Step::FreezeWindow, plain},
    {"refresh", Step::RefreshWindow, toFront},
    {"scroll to", Step::ScrollWindow, scroll},
    {"zoom", Step::SetZoom, zoom},
    {"message", Step::ShowMessage, message},
    {"beep", Step::Beep, plain},
    {"help", Step::Help, plain},
    // Files, paper, other programs
    {"open from host", Step::OpenFromHost, plain},
    {"open address", Step::OpenAddress, address},
    {"open", Step::OpenFile, anyFile},
    {"close", Step::CloseFile, anyFile},
    {"save copy", Step::SaveCopy, anyFile},
    {"recover", Step::Recover, anyFile},
    {"write to disk", Step::WriteToDisk, plain},
    {"change password", Step::ChangePassword, plain},
    {"quit", Step::Quit, plain},
    {"preview", Step::PreviewMode, plain},
    {"printer", Step::PageSetup, paper},
    {"print", Step::Print, paper},
    {"import", Step::ImportRecords, anyFile},
    {"export", Step::ExportRecords, anyFile},
    {"send message", Step::SendMessage, sendMessage},
    {"send mail", Step::SendMail, sendMail},
    {"send command", Step::ExchangeData, sendCommand},
    {"dial", Step::DialPhone, dial},
};

} // namespace

Step readStep(Place &place, const Line &line, KeptSettings &settings) {
    Words words(line);
    for (const Known &known : Steps) {
        if (!words.take(known.words)) continue;
        Step step;
        step.code = known.code;
        Reader reader{place, words, step, settings};
        known.read(reader);
        if (words.take("without dialog")) step.options |= Step::WithoutDialog;
        words.end();
        return step;
    }
    std::string all = "if, else, loop, exit loop if";
    for (const Known &known : Steps)
        all += std::string(", ") + known.words;
    words.mistake("\"" + line.text + "\" is no step. There are: " + all + '.');
}

} // namespace maker
