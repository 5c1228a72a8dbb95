#include "tools/tbmake/steps.h"

#include "runtime/layouts/layouts.h"
#include "runtime/records/sorting.h"

#include <algorithm>

namespace maker {
namespace {

enum Code : uint8_t {
    GoToRecord = 16,
    If = 68,
    Else = 69,
    EndIf = 70,
    Loop = 71,
    ExitLoopIf = 72,
    EndLoop = 73
};
constexpr uint32_t ParametersBehindName = 0x10000;

struct Reader {
    Place &place;
    Words &words;
    Step &step;
    SortOrder sortOrder = {};
};
using Read = void (*)(Reader &);

void plain(Reader &) {}

// The name that a step carries is a key of at most 15 bytes.
void setName(Reader &it, const Bytes &key) {
    it.step.options |= Step::HasName;
    it.step.name = key;
}

void layout(Reader &it) {
    const std::string name = it.words.name("the layout's name");
    for (const layouts::LayoutName &each : layouts::layoutNames(it.place.document)) {
        if (each.name == toText(name)) return setName(it, each.key);
    }
    it.words.mistake("there is no layout \"" + name + "\".");
}

void script(Reader &it) {
    const std::string name = it.words.name("the script's name");
    const Bytes key = scriptByName(it.place.document, toText(name));
    if (key.empty()) it.words.mistake("there is no script \"" + name + "\".");
    setName(it, key);
    it.step.options |= 0x200; // with the scripts that it performs
}

void record(Reader &it) {
    constexpr const char *choices[] = {"first", "last", "previous", "next"};
    char choice = 0;
    for (const char *known : choices) {
        ++choice;
        if (!it.words.take(known)) continue;
        setName(it, Bytes(1, choice));
        if (it.words.take("or exit loop")) it.step.options |= 0x2000;
        return;
    }
    const int number = it.words.number("first, last, previous, next or the record's number");
    setName(it, ByteWriter().u8(5).u32(uint32_t(number)).bytes());
    it.step.options |= Step::WithoutDialog;
}

void field(Reader &it) {
    it.step.options |= Step::InField;
    it.step.name = MakeCatalogKey(fieldNamed(it.place, it.words.line(), it.words.name("the field's name")));
}

void related(Reader &it) {
    const std::string name = it.words.name("the relationship's name");
    setName(it, demand(relationshipByName(it.place.document, toText(name)), it.words.line(),
                       "there is no relationship \"" + name + "\".")
                    .key);
    if (it.words.take("only")) it.step.options |= 0x40;
}

void formula(Reader &it) {
    const Text typed = toText(it.words.rest());
    formulas::Formula compiled;
    if (const auto error = formulas::compile(it.place.document, typed, compiled))
        it.words.mistake("this formula is not understood (error " + std::to_string(error.code) + ").");
    it.step.parameters = toParameters({uint8_t(TextType), compiled.text, compiled.code});
}

void setField(Reader &it) {
    field(it);
    if (!it.words.take("=")) it.words.mistake("write: set FIELD = FORMULA");
    formula(it);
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

void text(Reader &it) {
    it.step.parameters = it.words.text("the text");
}

// "sort by Scadenza Numero down": the order is stored with the script.
void sortStep(Reader &it) {
    if (!it.words.take("by")) return;
    it.step.options |= Step::RestoresSettings | Step::WithoutDialog;
    while (!it.words.atEnd()) {
        SortField by;
        by.field = fieldNamed(it.place, it.words.line(), it.words.name("the field to sort by"));
        if (it.words.take("down")) by.order = SortField::Down;
        it.sortOrder.push_back(by);
    }
}

struct Known {
    const char *words;
    uint8_t code;
    Read read;
};
// Longer ones first where one begins another.
const Known Steps[] = {
    {"perform find", 28, plain},
    {"perform", 1, script},
    {"browse", 5, plain},
    {"go to layout", 6, layout},
    {"new record", 7, plain},
    {"duplicate record", 8, plain},
    {"delete record", 9, plain},
    {"preview", 12, plain},
    {"print", 14, plain},
    {"go to record", GoToRecord, record},
    {"go to field", 17, field},
    {"unsort", 21, plain},
    {"find mode", 22, plain},
    {"find all", 24, plain},
    {"omit", 25, plain},
    {"find omitted", 27, plain},
    {"sort", 39, sortStep},
    {"close", 34, plain},
    {"insert text", 61, text},
    {"pause", 62, plain},
    {"go to related", 74, related},
    {"set", 76, setField},
    {"refresh", 80, plain},
    {"message", 87, message},
    {"halt", 90, plain},
    {"beep", 93, plain},
    {"exit script", 103, plain},
};

Step readStep(Place &place, const Line &line, SortOrder &sortOrder);

// Blocks become the steps that lead over them, each with the key of its partner.
class ScriptBuilder {
public:
    explicit ScriptBuilder(Place &place) : m_place(place) {}

    std::vector<Step> steps;
    SortOrder sortOrder; // a script keeps one

    void addAll(const std::vector<Line> &lines) {
        for (size_t i = 0; i < lines.size(); ++i) {
            Words words(lines[i]);
            if (words.take("if")) {
                const bool otherwise = i + 1 < lines.size() && lines[i + 1].text == "else";
                addCondition(words, lines[i].below, otherwise ? &lines[i + 1].below : nullptr);
                i += otherwise;
            } else if (words.take("loop")) {
                addLoop(words, lines[i].below);
            } else if (words.take("exit loop if")) {
                addTest(ExitLoopIf, words);
            } else {
                steps.push_back(readStep(m_place, lines[i], sortOrder));
            }
        }
    }

private:
    size_t add(uint8_t code) {
        Step &step = steps.emplace_back();
        step.code = code;
        return steps.size() - 1;
    }
    size_t addTest(uint8_t code, Words &words) {
        const size_t index = add(code);
        Reader reader{m_place, words, steps[index]};
        formula(reader);
        return index;
    }
    void setPartner(size_t step, size_t partner) {
        steps[step].name = stepKey(partner);
        steps[step].options |= Step::HasName | (steps[step].parameters.empty() ? 0 : ParametersBehindName);
    }
    void addCondition(Words &words, const std::vector<Line> &then, const std::vector<Line> *otherwise) {
        const size_t test = addTest(If, words);
        addAll(then);
        size_t end = 0;
        if (otherwise) {
            const size_t middle = add(Else);
            addAll(*otherwise);
            end = add(EndIf);
            setPartner(test, middle);
            setPartner(middle, end);
        } else {
            end = add(EndIf);
            setPartner(test, end);
        }
    }
    void addLoop(Words &words, const std::vector<Line> &body) {
        words.end();
        const size_t begin = add(Loop);
        addAll(body);
        const size_t end = add(EndLoop);
        setPartner(begin, end);
        setPartner(end, begin);
    }

    Place &m_place;
};

struct Head {
    Text name;
    bool inMenu;
};
Head readHead(const Line &line) {
    Words words(line);
    words.take("script");
    const Text name = words.text("the script's name");
    const bool hidden = words.take("hidden");
    words.end();
    return {name, !hidden};
}

} // namespace

namespace {

Step readStep(Place &place, const Line &line, SortOrder &sortOrder) {
    Words words(line);
    for (const Known &known : Steps) {
        if (!words.take(known.words)) continue;
        Step step;
        step.code = known.code;
        Reader reader{place, words, step};
        known.read(reader);
        if (words.take("without dialog")) step.options |= Step::WithoutDialog;
        words.end();
        if (!reader.sortOrder.empty()) sortOrder = reader.sortOrder;
        return step;
    }
    std::string all = "if, else, loop, exit loop if";
    for (const Known &known : Steps)
        all += std::string(", ") + known.words;
    words.mistake("\"" + line.text + "\" is no step. There are: " + all + '.');
}

} // namespace

Step readStep(Place &place, const Line &line) {
    SortOrder sortOrder;
    Step step = readStep(place, line, sortOrder);
    if (!sortOrder.empty())
        throw Mistake(line, "a button cannot keep a sort order: let it perform a script.");
    return step;
}

// Scripts may perform each other, and layouts have buttons for them: they get their keys first.
void makeScript(Place &place, const Line &line) {
    const Head head = readHead(line);
    Script script{{}, head.name, head.inMenu, {}};
    demand(saveScript(place.document, script), line);
}

void completeScript(Place &place, const Line &line) {
    const Head head = readHead(line);
    Script script{scriptByName(place.document, head.name), head.name, head.inMenu, {}};
    ScriptBuilder builder(place);
    builder.addAll(line.below);
    script.steps = std::move(builder.steps);
    demand(saveScript(place.document, script), line);
    const Bytes order = Key({ScriptKeys, 5}) + script.key + Key({SortSpecification});
    if (!builder.sortOrder.empty())
        demand(writeSortOrder(place.document.write(), order, builder.sortOrder), line);
}

void makeStart(Place &place, const Line &line) {
    Words words(line);
    words.take("open with");
    Step found;
    Reader reader{place, words, found};
    DocumentPrefs prefs;
    FileSlot slot = place.document.write();
    const Bytes key = Key({FileInformation, 24});
    DBGetRecord(slot, key, prefs);
    if (words.take("layout")) {
        layout(reader);
        prefs.firstLayout = found.name;
    } else if (words.take("script")) {
        script(reader);
        prefs.openScript = found.name;
    } else {
        words.mistake("write: open with layout NAME, or: open with script NAME");
    }
    words.end();
    if (!DBPutRecord(slot, key, prefs)) demand(Failure{EngineError(), {}, {}}, line);
}

} // namespace maker
