// Scripts: their blocks, and what a file begins and ends with.
#include "tools/tbmake/steps.h"

#include <functional>

namespace maker {
namespace {

enum Code : uint8_t { If = 68, Else = 69, EndIf = 70, Loop = 71, ExitLoopIf = 72, EndLoop = 73 };
constexpr uint32_t ParametersBehindName = 0x10000;

// Blocks become the steps that lead over them, each with the key of its partner.
class ScriptBuilder {
public:
    explicit ScriptBuilder(Place &place) : m_place(place) {}

    std::vector<Step> steps;
    KeptSettings settings;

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
                steps.push_back(readStep(m_place, lines[i], settings));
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
        steps[index].parameters = readFormula(m_place, words);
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
    keepSettings(place, script.key, builder.settings, line);
}

namespace {

void changePrefs(Place &place, const Line &line, const std::function<void(DocumentPrefs &)> &change) {
    DocumentPrefs prefs;
    FileSlot slot = place.document.write();
    const Bytes key = at::Preferences;
    DBGetRecord(slot, key, prefs);
    change(prefs);
    if (!DBPutRecord(slot, key, prefs)) demand(Failure{EngineError(), {}, {}}, line);
}

} // namespace

void makeStart(Place &place, const Line &line) {
    Words words(line);
    words.take("open with");
    changePrefs(place, line, [&](DocumentPrefs &prefs) {
        if (words.take("layout"))
            prefs.firstLayout = readLayout(place, words);
        else if (words.take("script"))
            prefs.openScript = readScript(place.document, words);
        else
            words.mistake("write: open with layout NAME, or: open with script NAME");
        words.end();
    });
}

void makeEnd(Place &place, const Line &line) {
    Words words(line);
    words.take("close with script");
    changePrefs(place, line,
                [&](DocumentPrefs &prefs) { prefs.closeScript = readScript(place.document, words); });
    words.end();
}

} // namespace maker
