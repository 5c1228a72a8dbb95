// Each step as people write it, and what it stores.
#include "runtime/documents/stepparameters.h"
#include "tools/tbmake/stepreader.h"

#include <algorithm>

namespace maker {

// ---- What all steps share

bool Reader::atEnd() const {
    return words.atEnd() || words.follows("without dialog") || words.follows("with dialog") ||
           std::ranges::any_of(further, [&](const Further &each) { return words.follows(each.words); });
}

void Reader::readFurther() {
    const auto known =
        std::ranges::find_if(further, [&](const Further &each) { return words.take(each.words); });
    if (known != further.end()) {
        step.options |= known->option;
        if (known->read) known->read(*this);
        return readFurther();
    }
    if (words.take("without dialog")) step.options |= Step::WithoutDialog;
    if (step.options & Step::WithoutDialog && words.take("with dialog"))
        step.options &= ~uint32_t(Step::WithoutDialog);
}

void Reader::setName(const Bytes &name) {
    step.options |= Step::HasName;
    step.name = name;
}

Bytes Reader::fieldKey(const char *what) {
    return MakeCatalogKey(fieldNamed(place, words.line(), words.name(what)));
}

void Reader::takeField() {
    step.options |= Step::InField;
    step.name = fieldKey("the field's name");
}

void Reader::takeFile() {
    const std::string name = words.name("the file's name, as in Righe.TB3");
    step.options |= Step::HasFile;
    step.file =
        demand(addFileReference(place.document, besideFile(place, name)), words.line(), "no such file.");
}

namespace {

// ---- Steps of the program itself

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
            if (choice.name != 0) it.setName(Bytes(1, choice.name));
            return;
        }
        all += (all.empty() ? "" : ", ") + std::string(choice.words);
    }
    it.words.mistake("here follows one of: " + all + '.');
}

// "perform Incassa in Fatture.TB3": a file that this source makes.
void performScript(Reader &it) {
    const std::string name = it.words.name("the script's name");
    Document *home = &it.place.document;
    if (it.words.take("in")) {
        it.takeFile();
        const std::string path =
            demand(resolveFileReference(*home, it.step.file), it.words.line(), "there is no such file.");
        home = demand(openDocument(path), it.words.line(), "there is no such file.");
    }
    const Bytes key = scriptByName(*home, toText(name));
    if (key.empty()) it.words.mistake("there is no script \"" + name + "\".");
    it.setName(key);
    it.step.options |= Step::PerformsOthers;
}

// Without the scripts that it performs
void alone(Reader &it) {
    it.step.options &= ~uint32_t(Step::PerformsOthers);
}

const std::vector<Further> PerformWords{{"alone", 0, alone},
                                        {"replacing paused", Step::ReplacesPaused},
                                        {"resuming paused", Step::ResumesPaused},
                                        {"halting paused", Step::HaltsPaused}};

// "go to layout by Numero", "go to layout original"
void goToLayout(Reader &it) {
    if (it.words.take("by"))
        it.takeField();
    else if (!it.words.take("original")) // where the script began
        it.setName(readLayout(it.place, it.words));
}

void related(Reader &it) {
    it.setName(relationshipNamed(it.place, it.words));
}

// "pause", "pause 5", "pause by Attesa"
void pause(Reader &it) {
    if (it.atEnd()) return;
    PauseParameters step{.fromField = it.words.take("by")};
    if (step.fromField)
        step.field = it.fieldKey("the field with the time");
    else
        step.seconds = it.words.number("seconds, or: by FIELD");
    it.step.parameters = toParameters(step);
}

void message(Reader &it) {
    constexpr size_t LongestTitle = 33;
    AlertParameters step{{"OK"}, it.words.text("the message")};
    for (Text &button : step.buttons) {
        if (!it.atEnd()) button = it.words.text("a button's title");
        if (button.size() > LongestTitle) it.words.mistake("a button's title has at most 33 characters.");
    }
    it.step.parameters = toParameters(step);
}

void remark(Reader &it) {
    if (it.words.atEnd()) return;
    Words all = it.words; // several ones need no quotes here
    const Text first = it.words.text("the remark");
    it.step.parameters = it.words.atEnd() ? first : toText(all.rest());
    it.words.rest();
}

void onOff(Reader &it) {
    choose(it, {{"on", Step::SwitchedOn}, {"off"}});
}

void locked(Reader &it) {
    if (it.words.take("locked")) it.step.options |= Step::LocksControls;
}

void statusArea(Reader &it) {
    locked(it);
    if (!it.atEnd()) choose(it, {{"on", Step::FirstChoice | Step::SecondChoice}, {"off", Step::FirstChoice}});
}

// The display options are switched over when nothing is said.
void shown(Reader &it) {
    if (!it.atEnd()) choose(it, {{"on", Step::FirstChoice | Step::SecondChoice}, {"off", Step::FirstChoice}});
}

void formats(Reader &it) {
    if (!it.atEnd())
        choose(it, {{"on", Step::SaysWhichFormats | Step::SwitchedOn}, {"off", Step::SaysWhichFormats}});
}

void view(Reader &it) {
    if (!it.atEnd()) choose(it, {{"list", Step::FirstChoice}, {"form", Step::SecondChoice}});
}

void window(Reader &it) {
    choose(it, {{"fit", Step::FirstChoice | Step::SecondChoice},
                {"restore", Step::FirstChoice},
                {"enlarge", Step::SecondChoice},
                {"minimise"}});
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

struct Known {
    const char *words;
    Step::Code code;
    Read read = nullptr;
    std::vector<Further> further = {};
};

void takeField(Reader &it) {
    it.takeField();
}
// Without a field the step works where the person is.
const Further All{"all", Step::SelectsAll}, In{"in", 0, takeField},
    InWhole{"in", Step::SelectsAll, takeField}, Refresh{"and refresh", Step::Refreshes},
    ExitLoop{"or exit loop", Step::ExitsLoop};

// Longer ones first where one begins another.
const std::vector<Known> &steps() {
    static const std::vector<Known> all = {
        // Scripts
        {"perform find", Step::PerformFind, readRequests},
        {"perform", Step::PerformScript, performScript, PerformWords},
        {"pause", Step::Pause, pause},
        {"exit script", Step::ExitScript},
        {"halt", Step::HaltScript},
        {"allow stop", Step::AllowStop, onOff},
        {"capture errors", Step::CaptureErrors, onOff},
        {"remark", Step::Remark, remark},
        // Layouts, records, fields
        {"go to layout", Step::GoToLayout, goToLayout, {Refresh}},
        {"go to record", Step::GoToRecord, readRecord, {ExitLoop, Refresh}},
        {"go to field", Step::GoToField, readField, {All, Refresh}},
        {"go to related", Step::GoToRelated, related, {{"only", Step::OnlyRelated}}},
        {"go to row", Step::GoToRow, readRecord, {ExitLoop, All, Refresh}},
        {"new record", Step::NewRecord},
        {"duplicate record", Step::DuplicateRecord},
        {"delete all records", Step::DeleteAllRecords},
        {"delete record", Step::DeleteRecord},
        {"revert record", Step::RevertRecord},
        // Finding and sorting
        {"browse", Step::BrowseMode},
        {"find mode", Step::FindMode, readRequests},
        {"modify last find", Step::ModifyLastFind},
        {"find all", Step::FindAll},
        {"find omitted", Step::FindOmitted},
        {"omit several", Step::OmitSeveral, readOmitted},
        {"omit", Step::Omit},
        {"sort", Step::Sort, readOrder},
        {"unsort", Step::Unsort},
        // Contents
        {"set", Step::SetField, readValue},
        {"insert text", Step::InsertText, readText, {In, All}},
        {"insert result", Step::InsertResult, readValue},
        {"insert from index", Step::InsertFromIndex, nullptr, {In, All}},
        {"insert from last record", Step::InsertFromLast, nullptr, {In, All}},
        {"insert date", Step::InsertDate, nullptr, {In, All}},
        {"insert time", Step::InsertTime, nullptr, {In, All}},
        {"insert user name", Step::InsertUser, nullptr, {In, All}},
        {"insert picture", Step::InsertPicture, readContents, {{"as reference", Step::AsReference}, In}},
        {"insert film", Step::InsertFilm, readContents, {In}},
        {"insert object", Step::InsertObject, readObject, {In}},
        {"update link", Step::UpdateLink, nullptr, {In, All}},
        {"undo", Step::Undo},
        {"cut", Step::Cut, nullptr, {InWhole, All}},
        {"copy all records", Step::CopyAllRecords},
        {"copy record", Step::CopyRecord},
        {"copy", Step::Copy, nullptr, {InWhole, All}},
        {"paste special", Step::PasteSpecial, nullptr, {In, All}},
        {"paste",
         Step::Paste,
         nullptr,
         {{"plain", Step::PastesPlain}, {"as link", Step::PastesLink}, In, All}},
        {"clear", Step::Clear, nullptr, {InWhole, All}},
        {"select all", Step::SelectAll, nullptr, {In}},
        {"look up again", Step::LookUpAgain, nullptr, {In, All}},
        {"replace", Step::Replace, readReplacement},
        {"check selection", Step::CheckSelection, nullptr, {In, All}},
        {"check record", Step::CheckRecord},
        {"check all records", Step::CheckAllRecords},
        {"correct word", Step::CorrectWord, nullptr, {In, All}},
        {"choose dictionaries", Step::ChooseDictionaries},
        {"edit dictionary", Step::EditUserDictionary},
        // Windows
        {"status area", Step::ShowStatusArea, statusArea},
        {"text ruler", Step::ShowTextRuler, shown},
        {"system formats", Step::UseSystemFormats, formats},
        {"view as", Step::ViewAsList, view},
        {"window", Step::AdjustWindow, window},
        {"freeze", Step::FreezeWindow},
        {"refresh", Step::RefreshWindow, nullptr, {{"in front", Step::BringsToFront}}},
        {"scroll to", Step::ScrollWindow, scroll},
        {"zoom", Step::SetZoom, zoom},
        {"message", Step::ShowMessage, message},
        {"beep", Step::Beep},
        {"help", Step::Help},
        // Files, paper, other programs
        {"open from host", Step::OpenFromHost},
        {"open address", Step::OpenAddress, readAddress},
        {"open", Step::OpenFile, readFile, {{"hidden", Step::OpensHidden}}},
        {"close", Step::CloseFile, readFile},
        {"save copy", Step::SaveCopy, readFile, CopyWords},
        {"recover", Step::Recover, readFile},
        {"write to disk", Step::WriteToDisk},
        {"change password", Step::ChangePassword},
        {"quit", Step::Quit},
        {"preview", Step::PreviewMode},
        {"printer", Step::PageSetup, readStepPaper},
        {"print", Step::Print, readStepPaper},
        {"import", Step::ImportRecords, readImport, ImportWords},
        {"export", Step::ExportRecords, readExport, ExportWords},
        {"send message", Step::SendMessage, readMessage},
        {"send mail", Step::SendMail, readMail},
        {"send command", Step::ExchangeData, readCommand},
        {"dial", Step::DialPhone, readNumber},
    };
    return all;
}

} // namespace

// One thing stands beside the name or the field of a step, where there is one.
static bool isKeptWhole(const Step &step) {
    const bool behind = step.options & (Step::InField | Step::ParametersBehindName);
    return step.parameters.empty() || (behind ? step.file : step.name).empty();
}

Step readStep(Place &place, const Line &line, KeptSettings &settings) {
    Words words(line);
    for (const Known &known : steps()) {
        if (!words.take(known.words)) continue;
        Step step;
        step.code = known.code;
        KeptSettings own;
        Reader reader{place, words, step, own, known.further};
        if (known.read) known.read(reader);
        reader.readFurther();
        words.end();
        completeExport(reader);
        if (!isKeptWhole(step))
            words.mistake("a step cannot keep all that: go to the field in a step before it.");
        share(settings, own, line);
        return step;
    }
    std::string all = "if, else, loop, exit loop if";
    for (const Known &known : steps())
        all += std::string(", ") + known.words;
    words.mistake("\"" + line.text + "\" is no step. There are: " + all + '.');
}

} // namespace maker
