// Scripts had other numbers for some steps, and could begin again only by performing themselves.
#include "runtime/upkeep/former_data.h"

#include "platform/resources/resources.h"

#include <algorithm>

namespace upkeep {
namespace {

constexpr uint32_t HasReference = 0x0808;
constexpr size_t NamePlace = 3, NameWidth = 16;
constexpr int LastOfBefore = 87, Inserted = 25; // codes behind it have moved
enum { Replaces = 15, ReplacesBySerials = 58 }; // one step today

const char *const ImportTypes[] = {"ALL ", "TBPR", "TABS", "COMS", "SYLK", "DBF ",
                                   "DIF ", "WKS ", "BASC", "MRGE", "DAM "};
const char *const ExportTypes[] = {"TABS", "COMS", "SYLK", "DBF ", "DIF ", "WKS ", "BASC", "MRGE", "EDTN"};

template <size_t Count> Text typeOf(const char *const (&types)[Count], size_t number) {
    return number < Count ? Text(types[number]) : Text();
}

// What a step keeps beside itself, with the files that it named in there.
void convertParameters(Former &former, Step &step) {
    Bytes &data = step.parameters;
    const auto takeFile = [&](size_t place) {
        if (data.size() < place + FormerReferenceSize) return;
        step.file = convertReference(former, std::string_view(data).substr(place));
        if (!step.file.empty()) step.options |= Step::HasFile;
    };
    if (step.code == Step::SendMessage) {
        takeFile(0);
        data.erase(0, FormerReferenceSize);
    } else if (step.code == Step::SendMail) {
        constexpr size_t Recipient = 265, File = 3 * (Recipient + 9), Kept = 6, FieldWidth = 8;
        if (data.size() < 3 * Recipient) return;
        for (size_t i = 0; i < 3; ++i) { // each has one choice more, and longer keys
            data.insert(i * (Recipient + 9) + 1, 1, '\0');
            data.insert(i * (Recipient + 9) + 10, 8, '\0');
        }
        takeFile(File);
        if (data.size() < File + FormerReferenceSize + FieldWidth) return;
        data.erase(File + Kept, FormerReferenceSize - Kept);
        data.insert(File + Kept + FieldWidth, 8, '\0');
    } else if (step.code == Step::ExchangeData) {
        constexpr size_t Topic = 132, Command = 268, CommandToday = 264;
        if (data.size() < Command + 2) return;
        const bool isFile = ByteReader(std::string_view(data).substr(Topic)).u16() == 1;
        if (isFile) takeFile(Topic + 2);
        data.erase(CommandToday, Command - CommandToday);
        const bool fromField = ByteReader(std::string_view(data).substr(CommandToday)).u16() == 0;
        if (fromField) data.append(8, '\0');
    }
}

Step convertOne(Former &former, const Bytes &script, std::string_view stored, bool &repeats) {
    ByteReader in(stored);
    uint16_t code = in.u8();
    if (code > LastOfBefore) code = uint16_t(code - Inserted);
    Step step;
    step.options = in.u16();
    if (!in.atEnd()) step.name = in.pstr();
    if (step.options & HasReference && stored.size() >= 9) {
        const std::string_view zone = stored.substr(std::min(stored.size(), 9 + FormerReferenceSize));
        step.file =
            convertReference(former, stored.substr(9), zone.empty() ? Text() : ByteReader(zone).pstr());
        step.options = (step.options & ~0x0800u) | Step::HasFile;
    }
    if (code == Step::Pause) step.options |= Step::HasParameters;
    if (step.options & Step::HasParameters) {
        // Behind the name, where the step has one.
        const bool behind = stored.size() > NamePlace + NameWidth;
        const Bytes key = behind ? ByteReader(stored.substr(NamePlace + NameWidth)).pstr() : step.name;
        step.parameters = former.read(at::Scripts + script + at::script::Parameters + key);
        if (behind && !(step.options & Step::InField)) step.options |= Step::ParametersBehindName;
    }
    step.code = uint8_t(code);
    convertParameters(former, step);
    if (code == Replaces || code == ReplacesBySerials) {
        Replacement replacement;
        replacement.kind = code == Replaces ? Replacement::Contents : Replacement::Serials;
        step.parameters = toStored(replacement);
        step.options |= 0x40000000;
        code = Step::Replace;
    }
    if (code == Step::PerformScript) {
        repeats =
            step.options & Step::PerformsOthers && !(step.options & Step::HasFile) && step.name == script;
        step.options |= repeats ? 0x80210000 : 0x00200000;
        if (repeats) code = Step::EndLoop;
    }
    if (code == Step::OpenFile) step.options |= 0x00200000;
    if (code == Step::ImportRecords && !step.name.empty()) step.name = importType(uint8_t(step.name[0]));
    if (code == Step::ExportRecords && !step.name.empty()) {
        step.name = exportType(uint8_t(step.name[0]));
        step.options |= 0x00400000;
    }
    if (code == Step::SaveCopy) {
        step.options |= 0x00400000;
        if (stored.size() > 4) step.name = stored.substr(4, 1);
    }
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

Text importType(size_t number) {
    return typeOf(ImportTypes, number);
}

Text exportType(size_t number) {
    return typeOf(ExportTypes, number);
}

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
    const Bytes place = at::Preferences, stored = former.read(place);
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
        const uint32_t area =
            Step::FirstChoice + (flags & HidesStatusArea ? 0u : uint32_t(Step::SecondChoice));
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
    for (const Bytes &key : former.serialsBelow(at::Scripts)) {
        const Bytes place = at::Scripts + key;
        Script script;
        script.name = former.read(place + at::script::Name);
        const Bytes flags = former.read(place + at::script::Flags);
        script.inMenu = ByteReader(flags).u16() & 1;
        std::vector<size_t> repeating;
        std::map<Bytes, size_t> places; // of the old steps, which name each other by their keys
        for (const Bytes &id : former.keysBelow(place + at::script::Steps)) {
            bool repeats = false;
            Step step = convertOne(former, key, former.read(place + at::script::Steps + id), repeats);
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
        if (!continueAt(former.document, at::Scripts, key)) return engineFailure();
        if (Failure failure = saveScript(former.document, script)) return failure;
        if (Failure failure = convertSettings(former, place)) return failure;
        former.converted();
    }
    return convertOpening(former);
}

} // namespace upkeep
