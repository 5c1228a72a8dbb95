// Scripts had other numbers for some steps, and could begin again only by performing themselves.
#include "runtime/upkeep/former_data.h"

#include "platform/resources/resources.h"

#include <algorithm>

namespace upkeep {
namespace {

constexpr uint32_t HasReference = 0x0808;
constexpr size_t NamePlace = 3, NameWidth = 16;
constexpr int LastOfBefore = 87, Inserted = 25; // codes behind it have moved

const char *const ImportTypes[] = {"ALL ", "TBPR", "TABS", "COMS", "SYLK", "DBF ",
                                   "DIF ", "WKS ", "BASC", "MRGE", "DAM "};
const char *const ExportTypes[] = {"TABS", "COMS", "SYLK", "DBF ", "DIF ", "WKS ", "BASC", "MRGE", "EDTN"};

template <size_t Count> Text typeOf(const char *const (&types)[Count], const Text &stored) {
    const size_t number = stored.empty() ? Count : uint8_t(stored[0]);
    return number < Count ? Text(types[number]) : Text();
}

Step convertOne(Former &former, const Bytes &script, std::string_view stored, bool &repeats) {
    ByteReader in(stored);
    uint16_t code = in.u8();
    if (code > LastOfBefore) code = uint16_t(code - Inserted);
    Step step;
    step.options = in.u16();
    if (!in.atEnd()) step.name = in.pstr();
    if (step.options & HasReference && stored.size() >= 9) {
        step.file = convertReference(former, stored.substr(9));
        step.options = (step.options & ~0x0800u) | Step::HasFile;
    }
    if (step.options & Step::HasParameters) {
        // Behind the name, where the step has one.
        const bool behind = stored.size() > NamePlace + NameWidth;
        const Bytes key = behind ? ByteReader(stored.substr(NamePlace + NameWidth)).pstr() : step.name;
        step.parameters = former.read(FormerKeys::Scripts + script + Key({7}) + key);
        if (behind && !(step.options & Step::InField)) step.options |= Step::ParametersBehindName;
    }
    if (code == Step::PerformScript) {
        repeats =
            step.options & Step::PerformsOthers && !(step.options & Step::HasFile) && step.name == script;
        step.options |= repeats ? 0x80210000 : 0x00200000;
        if (repeats) code = Step::EndLoop;
    }
    if (code == Step::ImportRecords && !step.name.empty()) step.name = typeOf(ImportTypes, step.name);
    if (code == Step::ExportRecords && !step.name.empty()) step.name = typeOf(ExportTypes, step.name);
    convertStep(code, step.options, step.name);
    step.code = uint8_t(code);
    return step;
}

bool leadsToAnother(uint8_t code) {
    return code == Step::If || code == Step::Else || code == Step::Loop || code == Step::EndLoop;
}

// Each step that began the script anew becomes the end of a loop around all before it.
void makeLoops(std::vector<Step> &steps, std::vector<size_t> repeating) {
    const size_t loops = repeating.size();
    steps.insert(steps.begin(), loops, Step{Step::Loop, 0x00010000, {}, {}, {}});
    for (size_t i = 0; i < loops; ++i) {
        const size_t begin = loops - 1 - i, end = repeating[i] + loops;
        steps[end].name = stepKey(begin);
        steps[begin].name = stepKey(end);
    }
}

} // namespace

void convertStep(uint16_t &code, uint32_t &options, Bytes &name) {
    const auto become = [&](int other, int value, uint32_t set) {
        code = uint16_t(other);
        name = Bytes(1, char(value));
        options |= set;
    };
    switch (code) {
    case 2:
        return become(Step::GoToRecord, 4, 0x02);
    case 3:
        return become(Step::GoToRecord, 3, 0x02);
    case Step::GoToRecord:
        if (!name.empty()) name[0] = 5;
        break;
    case Step::OmitSeveral:
        if (!name.empty()) name[0] = 0;
        break;
    case Step::ViewAsList:
        if (options & Step::FirstChoice) options ^= Step::SecondChoice;
        break;
    case Step::AdjustWindow:
        if (options & Step::FirstChoice && options & Step::SecondChoice)
            options &= ~uint32_t(Step::FirstChoice);
        break;
    case 51:
        return become(Step::ScrollWindow, 1, 0x00040000);
    case 52:
        return become(Step::ScrollWindow, 3, 0x00040000);
    case 53:
        return become(Step::ScrollWindow, 4, 0x00040000);
    case 54:
        return become(Step::ScrollWindow, 2, 0x00040000);
    }
}

namespace {

// What the file did when it was opened had no script of its own.
Failure convertOpening(Former &former) {
    enum { SetsStatusArea = 1, HidesStatusArea = 2, SetsWindow = 4, Kept = 0x18 };
    constexpr int Texts = 950, Name = 7;
    const Bytes place = Key({FileInformation, 24}), stored = former.read(place);
    if (stored.empty()) return {};
    ByteReader in(stored);
    in.skip(1);
    const uint16_t flags = in.u16();
    DocumentPrefs prefs;
    prefs.flags = flags & Kept;
    prefs.openScript = in.pstr(8);
    prefs.firstLayout = in.pstr(8);
    if (flags & (SetsStatusArea | SetsWindow)) {
        Script script{{}, resources::GetIndString(Texts, Name), false, {}};
        const uint32_t area = Step::FirstChoice + (flags & HidesStatusArea ? 0u : uint32_t(Step::SecondChoice));
        if (flags & SetsStatusArea) script.steps.push_back({Step::ShowStatusArea, area, {}, {}, {}});
        if (flags & SetsWindow) script.steps.push_back({Step::AdjustWindow, Step::SecondChoice, {}, {}, {}});
        if (!prefs.openScript.empty())
            script.steps.push_back(
                {Step::PerformScript, Step::HasName | Step::PerformsOthers, prefs.openScript, {}, {}});
        if (Failure failure = saveScript(former.document, script)) return failure;
        prefs.openScript = script.key;
    }
    FileSlot to = former.document.write();
    return failureUnless(DBPutRecord(to, place, prefs));
}

} // namespace

Failure convertScripts(Former &former) {
    for (const Bytes &key : former.keysBelow(FormerKeys::Scripts)) {
        const Bytes place = FormerKeys::Scripts + key;
        Script script;
        script.name = former.read(place + Key({1}));
        const Bytes flags = former.read(place + Key({17}));
        script.inMenu = ByteReader(flags).u16() & 1;
        std::vector<size_t> repeating;
        std::map<Bytes, size_t> places; // of the old steps, which name each other by their keys
        for (const Bytes &id : former.keysBelow(place + Key({5}))) {
            bool repeats = false;
            Step step = convertOne(former, key, former.read(place + Key({5}) + id), repeats);
            const bool freezes = step.code >= Step::ShowStatusArea && step.code <= Step::AdjustWindow;
            if (freezes && step.options & Step::Refreshes) {
                step.options &= ~uint32_t(Step::Refreshes);
                script.steps.push_back({Step::RefreshWindow, 0, {}, {}, {}});
            }
            if (repeats) repeating.push_back(script.steps.size());
            places[id] = script.steps.size();
            script.steps.push_back(std::move(step));
        }
        for (Step &step : script.steps) {
            const auto partner = places.find(step.name);
            if (leadsToAnother(step.code) && partner != places.end())
                step.name = stepKey(partner->second + repeating.size());
        }
        makeLoops(script.steps, repeating);
        if (!continueAt(former.document, FormerKeys::Scripts, key)) return engineFailure();
        if (Failure failure = saveScript(former.document, script)) return failure;
    }
    return convertOpening(former);
}

} // namespace upkeep
