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
    if (it.words.take("all")) it.step.options |= 0x1000;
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
    if (it.words.take("and refresh")) it.step.options |= 0x40;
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
    if (!it.words.take("alone")) it.step.options |= 0x200; // with the scripts that it performs
}

void record(Reader &it) {
    constexpr const char *choices[] = {"first", "last", "previous", "next"};
    const auto known = std::ranges::find_if(choices, [&](const char *words) { return it.words.take(words); });
    if (known != std::end(choices)) {
        setName(it, Bytes(1, char(known - choices + 1)));
        if (it.words.take("or exit loop")) it.step.options |= 0x2000;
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
    if (it.words.take("all")) it.step.options |= 0x1000;
}

void related(Reader &it) {
    setName(it, relationshipNamed(it.place, it.words));
    if (it.words.take("only")) it.step.options |= 0x40;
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
    choose(it, {{"on", 0x80000}, {"off"}});
}

void locked(Reader &it) {
    if (it.words.take("locked")) it.step.options |= 0x01000000;
}

void statusArea(Reader &it) {
    locked(it);
    if (!it.words.atEnd()) choose(it, {{"on", 0x80 | 0x400}, {"off", 0x80}});
}

// The display options are switched over when nothing is said.
void shown(Reader &it) {
    if (!it.words.atEnd()) choose(it, {{"on", 0x80 | 0x400}, {"off", 0x80}});
}

void formats(Reader &it) {
    if (!it.words.atEnd()) choose(it, {{"on", 0x20000 | 0x80000}, {"off", 0x20000}});
}

void view(Reader &it) {
    choose(it, {{"list", 0x80}, {"form", 0x400}});
}

void window(Reader &it) {
    choose(it, {{"fit", 0x80 | 0x400}, {"restore", 0x80}, {"enlarge", 0x400}, {"minimise"}});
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
    if (it.words.take("in front")) it.step.options |= 0x40;
}

void paste(Reader &it) {
    if (it.words.take("plain")) it.step.options |= 0x100;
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
    uint8_t code;
    Read read;
};
// Longer ones first where one begins another.
const Known Steps[] = {
    // Scripts
    {"perform find", 28, find},
    {"perform", 1, performScript},
    {"pause", 62, pause},
    {"exit script", 103, plain},
    {"halt", 90, plain},
    {"allow stop", 85, onOff},
    {"capture errors", 86, onOff},
    {"remark", 89, remark},
    // Layouts, records, fields
    {"go to layout", 6, goToLayout},
    {"go to record", 16, record},
    {"go to field", 17, goToField},
    {"go to related", 74, related},
    {"go to row", 99, record},
    {"new record", 7, plain},
    {"duplicate record", 8, plain},
    {"delete all records", 10, plain},
    {"delete record", 9, plain},
    {"revert record", 11, plain},
    // Finding and sorting
    {"browse", 5, plain},
    {"find mode", 22, plain},
    {"modify last find", 23, plain},
    {"find all", 24, plain},
    {"find omitted", 27, plain},
    {"omit several", 26, omitSeveral},
    {"omit", 25, plain},
    {"sort", 39, sort},
    {"unsort", 21, plain},
    // Contents
    {"set", 76, setField},
    {"insert text", 61, insertText},
    {"insert result", 77, setField},
    {"insert from index", 55, inField},
    {"insert from last record", 56, inField},
    {"insert date", 59, inField},
    {"insert time", 60, inField},
    {"insert user name", 78, inField},
    {"insert picture", 42, inField},
    {"insert film", 43, inField},
    {"insert object", 44, inField},
    {"update link", 96, inField},
    {"undo", 4, plain},
    {"cut", 46, inField},
    {"copy all records", 98, plain},
    {"copy record", 101, plain},
    {"copy", 47, inField},
    {"paste special", 45, inField},
    {"paste", 48, paste},
    {"clear", 49, inField},
    {"select all", 50, plain},
    {"look up again", 18, inField},
    {"replace", 91, replace},
    {"check selection", 105, inField},
    {"check record", 83, plain},
    {"check all records", 84, plain},
    {"correct word", 92, inField},
    {"choose dictionaries", 94, plain},
    {"edit dictionary", 95, plain},
    // Windows
    {"status area", 29, statusArea},
    {"text ruler", 40, shown},
    {"system formats", 41, formats},
    {"view as", 30, view},
    {"window", 31, window},
    {"freeze", 79, plain},
    {"refresh", 80, toFront},
    {"scroll to", 81, scroll},
    {"zoom", 97, zoom},
    {"message", 87, message},
    {"beep", 93, plain},
    {"help", 100, plain},
    // Files, paper, other programs
    {"open from host", 82, plain},
    {"open address", 111, address},
    {"open", 33, anyFile},
    {"close", 34, anyFile},
    {"save copy", 37, anyFile},
    {"recover", 20, anyFile},
    {"write to disk", 102, plain},
    {"change password", 19, plain},
    {"quit", 38, plain},
    {"preview", 12, plain},
    {"printer", 13, paper},
    {"print", 14, paper},
    {"import", 35, anyFile},
    {"export", 36, anyFile},
    {"send message", 57, sendMessage},
    {"send mail", 63, sendMail},
    {"send command", 64, sendCommand},
    {"dial", 65, dial},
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
