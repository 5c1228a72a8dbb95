// Scripts: their blocks, and what a file begins and ends with.
#include "runtime/layouts/layouts.h"
#include "tools/tbmake/stepreader.h"

#include <functional>

namespace maker {
namespace {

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
                if (otherwise) lines[i + 1].isRead = true;
                addCondition(words, lines[i].below, otherwise ? &lines[i + 1].below : nullptr);
                i += otherwise;
            } else if (words.take("loop")) {
                addLoop(words, lines[i].below);
            } else if (words.take("exit loop if")) {
                addTest(Step::ExitLoopIf, words);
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
        steps[step].options |=
            Step::HasName | (steps[step].parameters.empty() ? 0 : uint32_t(Step::ParametersBehindName));
    }
    void addCondition(Words &words, const std::vector<Line> &then, const std::vector<Line> *otherwise) {
        const size_t test = addTest(Step::If, words);
        addAll(then);
        size_t end = 0;
        if (otherwise) {
            const size_t middle = add(Step::Else);
            addAll(*otherwise);
            end = add(Step::EndIf);
            setPartner(test, middle);
            setPartner(middle, end);
        } else {
            end = add(Step::EndIf);
            setPartner(test, end);
        }
    }
    void addLoop(Words &words, const std::vector<Line> &body) {
        words.end();
        const size_t begin = add(Step::Loop);
        addAll(body);
        const size_t end = add(Step::EndLoop);
        setPartner(begin, end);
        setPartner(end, begin);
    }

    Place &m_place;
};

struct Head {
    Text name;
    bool inMenu;
};

// Other files know a script by its key. The lines in the menu all have one name.
Bytes keyBefore(FileSlot &replaced, const Text &script) {
    for (const Bytes &key : script == MenuLine ? std::vector<Bytes>() : DBKeysBelow(replaced, at::Scripts)) {
        Text name;
        if (DBGet(replaced, at::Scripts + key + at::script::Name, name) && EqualString(name, script))
            return key;
    }
    return {};
}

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
    if (head.name != MenuLine && !scriptByName(place.document, head.name).empty())
        throw Mistake(line, "there is another script of this name.");
    Script script{keyBefore(place.replaced, head.name), head.name, head.inMenu, {}};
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

Bytes readFormula(Place &place, Words &words) {
    const formulas::Formula formula = compiled(place, words);
    return toParameters(StepFormula{uint8_t(TextType), formula.text, formula.code});
}

Bytes readLayout(Place &place, Words &words) {
    const std::string name = words.name("the layout's name");
    for (const layouts::LayoutName &each : layouts::layoutNames(place.document)) {
        if (each.name == toText(name)) return each.key;
    }
    words.mistake("there is no layout \"" + name + "\".");
}

Bytes readScript(Document &document, Words &words) {
    const std::string name = words.name("the script's name");
    const Bytes key = scriptByName(document, toText(name));
    if (key.empty()) words.mistake("there is no script \"" + name + "\".");
    return key;
}

// A button has room for one thing beside its step.
Step readStep(Place &place, const Line &line) {
    KeptSettings settings;
    Step step = readStep(place, line, settings);
    const bool stores =
        (!step.name.empty() && !step.parameters.empty()) || !step.file.empty() || !settings.isEmpty();
    if (stores || step.name.size() > 5)
        throw Mistake(line, "a button cannot keep all that: let it perform a script.");
    return step;
}

namespace {

template <class Setting>
void shareOne(std::optional<Setting> &all, const std::optional<Setting> &own, const char *what,
              const Line &line) {
    if (all && own && *all != *own)
        throw Mistake(
            line, std::string("a script keeps one ") + what +
                      ", and this one has another already: let it perform a hidden script with this step.");
    if (own) all.emplace(*own);
}

} // namespace

void share(KeptSettings &all, const KeptSettings &own, const Line &line) {
    shareOne(all.sortOrder, own.sortOrder, "order to sort by", line);
    shareOne(all.requests, own.requests, "set of requests to find with", line);
    shareOne(all.import, own.import, "way to import", line);
    shareOne(all.exports, own.exports, "way to export", line);
    shareOne(all.paper, own.paper, "page setup", line);
}

void keepSettings(Place &place, const Bytes &script, const KeptSettings &settings, const Line &line) {
    const Bytes own = at::Scripts + script;
    FileSlot slot = place.document.write();
    if (settings.sortOrder) demand(writeSortOrder(slot, own + at::SortFields, *settings.sortOrder), line);
    if (settings.paper) demand(pages::writeSetup(slot, own + at::PageSetup, *settings.paper), line);
    FileSlot lists = place.document.lists();
    // What a step leaves to the file is not to depend on the country of the computer that prints.
    if (settings.paper && !settings.paper->hasPaper && !pages::readSetup(lists, at::PageSetup))
        demand(pages::writeSetup(lists, at::PageSetup, {}), line);
    // The others are written to the file's own places, and move from there.
    const auto keep = [&](const Bytes &key, const Failure &written) {
        demand(written, line);
        const bool moved = DBMakeCopy(lists, key, slot, own + key, true) && DBDelete(lists, key);
        demand(moved ? Failure() : engineFailure(), line);
    };
    if (settings.import)
        keep(at::ImportSettings, exchange::writeImportSettings(place.document, settings.import->settings));
    if (settings.import && !settings.import->order.empty())
        keep(at::ImportFields,
             exchange::writeImportOrder(place.document, settings.import->order,
                                        std::vector<exchange::Column>(settings.import->order.size())));
    if (settings.exports) {
        keep(at::ExportSettings, exchange::writeExportSettings(place.document, settings.exports->settings));
        keep(at::ExportTree, exchange::writeExportOrder(place.document, settings.exports->plan));
    }
    if (!settings.requests) return;
    keep(at::RequestTree, writeRequests(place.document, *settings.requests));
    demand(resetRequests(place.document), line);
}

} // namespace maker
