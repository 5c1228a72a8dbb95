#include "runtime/documents/scripts.h"

#include "platform/resources/resources.h"
#include "runtime/documents/storedrecords.h"

#include <algorithm>

namespace documents {
namespace {

constexpr uint16_t InMenu = 1;
constexpr size_t NameWidth = 16, KeyWidth = 6;

// The step's own record is as short as its options allow. What it stores beside itself is named in the place
// that is free: where `name` is a field, behind it.
constexpr uint32_t Long = Step::HasParameters | Step::HasFile | 0x2,
                   Named = 0x1 | 0x4 | 0x10 | 0x8000 | 0x10000 | 0x40000 | 0x800000;

bool keyLiesBehind(uint32_t options) {
    return options & (Step::InField | 0x10000);
}

Bytes toStored(const Step &step, const Bytes &parameterKey) {
    const bool behind = keyLiesBehind(step.options);
    const Bytes name = parameterKey.empty() || behind ? step.name : parameterKey;
    const Bytes second = !parameterKey.empty() && behind ? parameterKey : step.file;
    ByteWriter out;
    out.u8(step.code).u32(step.options);
    if (step.options & Long) return out.pstr(name, NameWidth).pstr(second.substr(0, KeyWidth - 1)).bytes();
    if (step.options & Named) out.pstr(name.substr(0, NameWidth - 1));
    return out.bytes();
}

// A damaged one keeps its code, and has lost what it stores beside.
Step fromStored(std::string_view stored, Bytes &parameterKey) {
    ByteReader in(stored);
    Step step;
    step.code = in.u8();
    step.options = in.u32();
    Bytes second;
    if (step.options & Long) {
        step.name = in.pstr(NameWidth);
        second = in.pstr();
    } else if (!in.atEnd()) {
        step.name = in.pstr();
    }
    if (!in.ok()) return {step.code, 0, {}, {}, {}};
    if (step.options & Step::HasParameters) {
        std::swap(parameterKey, keyLiesBehind(step.options) ? second : step.name);
    }
    if (step.options & Step::HasFile) step.file = second;
    return step;
}

struct Listed { // in the order of the menu
    uint16_t position;
    Bytes key;
};

std::vector<Listed> positions(FileSlot slot) {
    std::vector<Listed> all;
    FileSlot list;
    if (!DBFindPtr(slot, at::ScriptOrder, list)) return all;
    Text key;
    for (Bytes id; DBNext(list, id, key);)
        all.push_back({uint16_t(NumberKeyToReal(id)), key});
    return all;
}

Bytes menuKey(uint16_t position, bool inMenu) {
    return at::ScriptMenu + IdKey(uint16_t(position * 2 + (inMenu ? 1 : 0)));
}

// Steps that lead over others: if, else, loop, end of a loop.
bool hasPartner(uint8_t code) {
    return code == 68 || code == 69 || code == 71 || code == 73;
}

// Stored steps may leave gaps in their numbers; in memory their places count.
void pointToPlaces(std::vector<Step> &steps, const std::vector<Bytes> &keys) {
    for (Step &step : steps) {
        if (!hasPartner(step.code)) continue;
        const auto partner = std::ranges::find(keys, step.name);
        step.name = partner == keys.end() ? Bytes() : stepKey(size_t(partner - keys.begin()));
    }
}

bool listScript(FileSlot &slot, const Script &script) {
    const std::vector<Listed> all = positions(slot);
    const auto known = std::ranges::find(all, script.key, &Listed::key);
    const uint16_t position = known != all.end() ? known->position
                              : all.empty()      ? 1
                                                 : uint16_t(all.back().position + 1);
    if (known == all.end() && !DBPut(slot, at::ScriptOrder + IdKey(position), script.key)) return false;
    return !DBDelete(slot, menuKey(position, !script.inMenu)).failed() &&
           DBPut(slot, menuKey(position, script.inMenu), script.name);
}

bool writeSteps(FileSlot &slot, const Script &script) {
    const Bytes place = at::Scripts + script.key;
    FileSlot steps, parameters;
    if (!DBPutPtr(slot, place + at::script::Steps, steps) ||
        !DBPutPtr(slot, place + at::script::Parameters, parameters))
        return false;
    for (size_t i = 0; i < script.steps.size(); ++i) {
        Step step = script.steps[i];
        Bytes key;
        if (!step.parameters.empty()) {
            step.options |= Step::HasParameters;
            if (!DBNewSerialKey(parameters, key) || !DBBigPut(parameters, key, step.parameters)) return false;
        }
        if (!DBPut(steps, stepKey(i), toStored(step, key))) return false;
    }
    return true;
}

} // namespace

Bytes stepKey(size_t index) {
    return IdKey(uint16_t(index + 1));
}

size_t stepPlace(const Bytes &key) {
    return key.size() == 3 && key[0] == 2 ? size_t(NumberKeyToReal(key)) - 1 : size_t(-1);
}

std::vector<ScriptName> scriptNames(Document &document) {
    std::vector<ScriptName> names;
    FileSlot slot = document.read();
    for (const Listed &listed : positions(slot)) {
        ScriptName script{listed.key, {}, false};
        uint16_t flags = 0;
        DBGet(slot, at::Scripts + listed.key + at::script::Name, script.name);
        DBGetWordValue(slot, at::Scripts + listed.key + at::script::Flags, flags);
        script.inMenu = flags & InMenu;
        names.push_back(std::move(script));
    }
    return names;
}

Bytes scriptByName(Document &document, std::string_view name) {
    for (const ScriptName &script : scriptNames(document)) {
        if (EqualString(script.name, name)) return script.key;
    }
    return {};
}

Answer<Script> loadScript(Document &document, const Bytes &key) {
    FileSlot slot = document.read(), steps;
    const Bytes place = at::Scripts + key;
    Script script{key, {}, false, {}};
    if (key.empty() || !DBFindPtr(slot, place + at::script::Steps, steps)) return {};
    uint16_t flags = 0;
    DBGet(slot, place + at::script::Name, script.name);
    DBGetWordValue(slot, place + at::script::Flags, flags);
    script.inMenu = flags & InMenu;
    Datum datum;
    std::vector<Bytes> keys;
    for (Bytes id; DBNextAt(steps, id, datum);) {
        Bytes parameterKey;
        Step step = fromStored(datum.bytes, parameterKey);
        if (!parameterKey.empty())
            DBBigGet(slot, place + at::script::Parameters + parameterKey, step.parameters);
        script.steps.push_back(std::move(step));
        keys.push_back(id);
    }
    pointToPlaces(script.steps, keys);
    return script;
}

Failure saveScript(Document &document, Script &script) {
    FileSlot slot = document.write(), scripts;
    if (script.key.empty() &&
        (!DBFindOrPutPtr(slot, at::Scripts, scripts) || !DBNewSerialKey(scripts, script.key)))
        return engineFailure();
    const Bytes place = at::Scripts + script.key;
    uint16_t stamp = 0;
    DBGetWordValue(slot, place + at::script::Changes, stamp);
    const bool written = DBPut(slot, place + at::script::Name, script.name) && writeSteps(slot, script) &&
                         DBPutWordValue(slot, place + at::script::Changes, uint16_t(stamp + 1)) &&
                         DBPutWordValue(slot, place + at::script::Flags, script.inMenu ? InMenu : 0) &&
                         listScript(slot, script);
    Action::current()->note({Change::Items, document.id(), script.key, {}});
    return failureUnless(written);
}

Bytes toParameters(const StepFormula &formula) {
    return ByteWriter()
        .u8(formula.type)
        .u8(0)
        .u32(uint32_t(formula.text.size()))
        .u32(0)
        .u32(uint32_t(formula.code.size()))
        .u32(uint32_t(formula.text.size()))
        .raw(formula.text)
        .raw(formula.code)
        .bytes();
}

bool fromParameters(std::string_view parameters, StepFormula &formula) {
    constexpr size_t Head = 18;
    ByteReader in(parameters);
    StepFormula read;
    read.type = in.u8();
    in.skip(1);
    const uint32_t textSize = in.u32(), textAt = in.u32(), codeSize = in.u32(), codeAt = in.u32();
    if (!in.ok()) return false;
    in.seek(Head + size_t(textAt));
    read.text = in.raw(textSize);
    in.seek(Head + size_t(codeAt));
    read.code = in.raw(codeSize);
    if (!in.ok()) return false;
    formula = std::move(read);
    return true;
}

Text stepName(int code) { // their names stand in another order
    const Text codes = resources::GetResource("VRBX", 60);
    const size_t at = codes.rfind(char(code));
    return at == Text::npos ? Text() : resources::GetIndString(60, int(at) + 1);
}

Bytes toStored(const Replacement &replacement) {
    const Bytes formula = replacement.formula.code.empty() ? Bytes() : toParameters(replacement.formula);
    return ByteWriter()
        .u8(replacement.unused)
        .u8(replacement.kind)
        .u8(replacement.keepsNext)
        .u8(replacement.asField)
        .u32(uint32_t(replacement.step))
        .u32(uint32_t(formula.size()))
        .pstr(replacement.first, 256)
        .raw(formula)
        .zeros(2)
        .bytes();
}

bool fromStored(std::string_view stored, Replacement &replacement) {
    ByteReader reader(stored);
    Replacement read;
    read.unused = reader.u8();
    read.kind = reader.u8();
    read.keepsNext = reader.u8();
    read.asField = reader.u8();
    read.step = reader.i32();
    const int32_t length = reader.i32();
    read.first = reader.pstr(256);
    if (!reader.ok() || read.kind > Replacement::Formula || length < 0 || size_t(length) > reader.remaining())
        return false;
    if (length > 0 && !fromParameters(reader.raw(size_t(length)), read.formula)) return false;
    replacement = std::move(read);
    return true;
}

} // namespace documents
