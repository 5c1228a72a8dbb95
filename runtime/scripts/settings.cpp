// What a script keeps for its steps: the order they sort by, the requests they find with, how they print and
// exchange records.
#include "runtime/records/finding.h"
#include "runtime/scripts/ownsteps.h"

namespace scripts {
namespace {

struct Kept {
    Bytes key;    // the same below the script and in the file
    bool inLists; // where the file has its own: among its lists, else at its root
    bool unlessEmpty = false;
};

bool isEmpty(FileSlot &slot, const Bytes &key) {
    FileSlot below;
    Bytes first;
    return DBFindPtr(slot, key, below) && !DBNextKey(below, first);
}

std::vector<Kept> keptFor(Setting setting) {
    switch (setting) {
    case Setting::None:
        return {};
    case Setting::SortOrder:
        return {{Key({SortSpecification}), true}};
    case Setting::Requests:
        return {{Key({FindRequests}), true}};
    case Setting::PageSetup:
        return {{Key({FileInformation, 2}), true}};
    case Setting::ImportOrder: // and the type of file last chosen
        return {{Key({ImportOrder}), false, true}, {Key({FileInformation, 14}), false}};
    case Setting::ExportOrder:
        return {{Key({ExportOrder}), true, true}, {Key({FileInformation, 15}), false}};
    }
    return {};
}

} // namespace

Failure restoreSetting(StepCall &call, Setting setting) {
    const ScriptCall *script = call.engine.state() == State::Running ? call.engine.current() : nullptr;
    if (!script || setting == Setting::None) return {};
    if (setting == Setting::Requests && call.engine.lastError == Fail::FindAgain) return {};
    Document &document = call.document;
    const Bytes home = Key({ScriptKeys, 5}) + script->script;
    Action action;
    for (const Kept &kept : keptFor(setting)) {
        FileSlot source = document.read();
        if (!DBKeyExists(source, home + kept.key) || (!kept.inLists && document.readOnly())) continue;
        if (kept.unlessEmpty && isEmpty(source, home + kept.key)) continue;
        FileSlot target = kept.inLists ? document.lists() : document.write();
        if (!DBMakeCopy(source, home + kept.key, target, kept.key, true)) return engineFailure();
    }
    if (setting == Setting::Requests) listChanged(document, RequestList);
    if (Failure failure = action.commit()) return failure;
    if (setting == Setting::Requests && call.window) call.window->recordsChanged();
    return {};
}

} // namespace scripts
