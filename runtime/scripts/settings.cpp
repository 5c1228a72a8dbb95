// What a script keeps for its steps: the order they sort by, the requests they find with, how they print and
// exchange records.
#include "runtime/pages/setup.h"
#include "runtime/records/sorting.h"
#include "runtime/scripts/ownsteps.h"

namespace scripts {
namespace {

struct Kept {
    Bytes key; // the same below the script and among the file's lists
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
    case Setting::PageSetup:   // has its own way
    case Setting::ImportOrder: // imports read it where it is
        return {};
    case Setting::SortOrder:
        return {{at::SortFields}};
    case Setting::Requests:
        return {{at::RequestTree}};
    case Setting::ExportOrder: // and the type of file last chosen
        return {{at::ExportTree, true}, {at::ExportSettings}};
    }
    return {};
}

Failure bringSetup(StepCall &call, const Bytes &home) {
    Document &document = call.document;
    const Answer<pages::Setup> kept = pages::readSetup(document.read(), home + at::PageSetup);
    if (!kept) return {};
    call.engine.brought()[{document.id(), Setting::PageSetup}] = home;
    return pages::setSetup(document, pages::completed(document, *kept));
}

} // namespace

Failure restoreSetting(StepCall &call, Setting setting) {
    const Bytes home = keptByScript();
    if (home.empty() || setting == Setting::None) return {};
    const bool isCorrected = call.engine.current()->findsAgain && call.window->findMode();
    if (setting == Setting::Requests && isCorrected) return {};
    // What the person types in a request belongs to those that go.
    if (setting == Setting::Requests && !ActiveEdit::leave()) return Fail::Stopped;
    Document &document = call.document;
    if (setting == Setting::PageSetup) return bringSetup(call, home);
    if (setting == Setting::ImportOrder) {
        call.engine.brought()[{document.id(), setting}] = home;
        return {};
    }
    Action action;
    for (const Kept &kept : keptFor(setting)) {
        FileSlot source = document.read();
        if (!DBKeyExists(source, home + kept.key)) continue;
        if (kept.unlessEmpty && isEmpty(source, home + kept.key)) continue;
        if (setting == Setting::SortOrder) {
            if (Failure failure = setSortOrder(document, readSortOrder(source, home + kept.key)))
                return failure;
            continue;
        }
        FileSlot target = document.lists();
        if (!DBMakeCopy(source, home + kept.key, target, kept.key, true)) return engineFailure();
    }
    if (setting == Setting::Requests) listChanged(document, RequestList);
    if (Failure failure = action.commit()) return failure;
    if (setting == Setting::Requests) call.window->recordsChanged();
    return {};
}

Bytes keptByScript() {
    const Engine &engine = Engine::one();
    const ScriptCall *script = engine.state() == State::Running ? engine.current() : nullptr;
    return script ? at::Scripts + script->script : Bytes();
}

Bytes broughtFrom(const Document &document, Setting setting) {
    Engine &engine = Engine::one();
    const auto found = engine.brought().find({document.id(), setting});
    return engine.state() == State::Running && found != engine.brought().end() ? found->second : Bytes();
}

void forgetBrought(const Document &document, Setting setting) {
    Engine::one().brought().erase({document.id(), setting});
}

} // namespace scripts
