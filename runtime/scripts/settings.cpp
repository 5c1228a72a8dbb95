// What a script keeps for its steps: the order they sort by, the requests they find with, how they print and
// exchange records.
#include "runtime/exchange/import.h"
#include "runtime/pages/setup.h"
#include "runtime/records/finding.h"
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
        return {};
    case Setting::SortOrder:
        return {{at::SortFields}};
    case Setting::Requests:
        return {{at::RequestTree}};
    case Setting::PageSetup:
        return {{at::PageSetup}};
    case Setting::ImportOrder: // and the type of file last chosen
        return {{at::ImportFields, true}, {at::ImportSettings}};
    case Setting::ExportOrder:
        return {{at::ExportTree, true}, {at::ExportSettings}};
    }
    return {};
}

// How people leave the pairing of fields is theirs, whatever scripts import in between.
Failure keepTakingNames(Document &document) {
    exchange::ImportSettings settings = exchange::importSettings(document);
    settings.tookNames = true;
    return exchange::writeImportSettings(document, settings);
}

// "printer" and "print" share one setup, and what "print" names is for its own job.
bool namesItsJob(const ScriptCall &script) {
    return std::ranges::any_of(*script.steps, [](const Step &step) {
        return step.code == Step::Print && step.options & Step::RestoresSettings;
    });
}

Failure bringPaper(Document &document, const Bytes &home) {
    const Answer<pages::Setup> kept = pages::readSetup(document.read(), home + at::PageSetup);
    if (!kept) return {};
    pages::Setup setup = pages::setupOf(document);
    setup.takePaper(*kept);
    return pages::setSetup(document, setup);
}

} // namespace

Failure restoreSetting(StepCall &call, Setting setting) {
    const Bytes home = keptByScript();
    if (home.empty() || setting == Setting::None) return {};
    if (setting == Setting::Requests && call.engine.current()->findsAgain) return {};
    // What the person types in a request belongs to those that go.
    if (setting == Setting::Requests && !ActiveEdit::leave()) return Fail::Stopped;
    Document &document = call.document;
    const bool tookNames = setting == Setting::ImportOrder && exchange::importSettings(document).tookNames;
    if (setting == Setting::PageSetup && namesItsJob(*call.engine.current()))
        return bringPaper(document, home);
    Action action;
    for (const Kept &kept : keptFor(setting)) {
        FileSlot source = document.read();
        if (!DBKeyExists(source, home + kept.key)) continue;
        if (kept.unlessEmpty && isEmpty(source, home + kept.key)) continue;
        call.engine.brought().emplace(document.id(), setting);
        if (setting == Setting::SortOrder) {
            if (Failure failure = setSortOrder(document, readSortOrder(source, home + kept.key)))
                return failure;
            continue;
        }
        FileSlot target = document.lists();
        if (!DBMakeCopy(source, home + kept.key, target, kept.key, true)) return engineFailure();
    }
    if (Failure failure = tookNames ? keepTakingNames(document) : Failure()) return failure;
    if (setting == Setting::Requests) listChanged(document, RequestList);
    if (Failure failure = action.commit()) return failure;
    if (setting == Setting::Requests && call.window) call.window->recordsChanged();
    return {};
}

Bytes keptByScript() {
    const Engine &engine = Engine::one();
    const ScriptCall *script = engine.state() == State::Running ? engine.current() : nullptr;
    return script ? at::Scripts + script->script : Bytes();
}

bool hasBrought(const Document &document, Setting setting) {
    Engine &engine = Engine::one();
    return engine.state() == State::Running && engine.brought().contains({document.id(), setting});
}

} // namespace scripts
