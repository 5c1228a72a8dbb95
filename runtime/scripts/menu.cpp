// Where scripts start: their menu and its keys, buttons, files that open and close.
#include "runtime/scripts/ownsteps.h"
#include "runtime/scripts/status.h"
#include "runtime/windows/unseen.h"

#include <QAction>
#include <QMenu>

namespace scripts {
namespace {

std::vector<ScriptName> listed(Document &document) {
    std::vector<ScriptName> names = scriptNames(document);
    std::erase_if(names, [](const ScriptName &script) { return !script.inMenu; });
    return names;
}

// The menu has the scripts of the file in front; Ctrl with a digit performs one of the first ten.
void listScripts() {
    static std::tuple<int, std::vector<Text>, QList<QKeySequence>> shown;
    Menu *menu = Menus::GetMHandle(Do::ScriptsMenu);
    if (!menu) return;
    DocumentWindow *window = frontWindow();
    std::vector<ScriptName> scripts;
    if (window) scripts = listed(window->document());
    std::vector<Text> names;
    for (const ScriptName &script : scripts)
        names.push_back(script.name);
    menu->enableItem(0, !names.empty());
    const std::tuple wanted(window ? window->document().id() : 0, names, Menus::alternatives("Ctrl+1"));
    if (shown == wanted && menu->items().size() == names.size()) return;
    shown = wanted;
    menu->clear();
    int item = 0, key = 0;
    for (const Text &name : names) {
        ++item;
        if (name == "-") {
            menu->appendSeparator();
            continue;
        }
        QString text = doubleAmpersands(toQString(name));
        const QChar digit = key < 10 ? QChar('0' + (key + 1) % 10) : QChar();
        ++key;
        menu->append(digit.isNull() ? text : '&' + QString(digit) + "  " + text, item);
        if (digit.isNull()) continue;
        QAction *action = menu->widget()->actions().back();
        action->setShortcuts(Menus::alternatives("Ctrl+" + QString(digit)));
        action->setAutoRepeat(false); // held down, it would make the day's orders several times
    }
}

Failure chosen(CommandCall &call) {
    Document &document = call.window->document();
    const std::vector<ScriptName> scripts = listed(document);
    if (call.item < 1 || size_t(call.item) > scripts.size()) return Fail::NoScript;
    return startScript(document, scripts[size_t(call.item - 1)].key);
}

bool isUserFree(const CommandCall &) {
    return state() != State::Running;
}

bool isPaused(const CommandCall &) {
    return state() == State::Paused && dialogs::mayStopScript();
}

Failure cancelPaused(CommandCall &) {
    Engine::one().cancel();
    return {};
}

Failure closeNow(Document &document) {
    const Failure failure = closeWithUnseen(document);
    return failure ? closeDamaged(document, failure) : failure;
}

Failure closeCommand(CommandCall &call) {
    const int id = call.window->document().id();
    if (Failure failure = leaveToClose()) return failure;
    if (Frame::current()->closing) Frame::current()->closing();
    if (!documentById(id)) return {}; // it was damaged or saved elsewhere, and is closed
    if (!(call.options & Step::HasFile)) return closeFile(call.window->document());
    Document *named = call.file.empty() ? nullptr : documentAt(call.file);
    return named ? closeFile(*named) : Failure(); // it is closed already
}

} // namespace

void install(Frame &frame) {
    static const CommandRow rows[] = {
        {{Do::ScriptsMenu, 0}, Needs::Window, Leave::Stay, isUserFree, chosen, nullptr},
        {Do::CancelPausedScript, Needs::Nothing, {}, isPaused, cancelPaused, nullptr},
        {Do::Close, Needs::Window, {}, nullptr, closeCommand, nullptr},
    };
    addCommands(rows);
    addOwnSteps();
    addStatusFunctions();
    onAdjust(listScripts);
    onAdjust([] { Engine::one().heedMode(); });
    // Who changes the mode has done with a script that waits.
    onChoose([](Command command) {
        const bool mode = command == Do::BrowseMode || command == Do::FindMode || command == Do::PreviewMode;
        if (mode && state() == State::Paused && dialogs::mayStopScript()) halt();
    });
    // After the click that it came by: the step may close the window.
    frame.button = [&frame](DocumentWindow &window, int object, int row) {
        startSoon(&frame, [id = window.document().id(), object, row] {
            DocumentWindow *window = windowById(id);
            const Failure failure = window ? pressButton(*window, object, row) : Failure();
            if (failure) report(id, failure);
        });
    };
}

Failure pressButton(DocumentWindow &window, int object, int row) {
    const Layout &layout = window.layout();
    if (object < 0 || object >= int(layout.objects.size())) return {};
    const LayoutObject &button = layout.objects[size_t(object)];
    Step step;
    step.code = uint8_t(button.stepCode);
    step.options = button.stepOptions;
    step.parameters = layout.objects[size_t(object)].data.stepParameters;
    step.name = button.dataKey;
    if (!ActiveEdit::isInField(&window) && step.code != Step::GoToField && step.code != Step::Copy &&
        !(step.options & Step::InField) && stepCommand(step.code).inField)
        return Fail::NeedsActiveField;
    Engine &engine = Engine::one();
    if (button.portal >= 0 && !window.findMode() && !useRow(window, button.portal, row))
        return {}; // there is none
    // Who looks for something lets the script go on that waits for it, unless that has nothing more to do.
    if (step.code == Step::PerformFind && engine.waitsForRequestsIn(window)) {
        const bool isOver = !engine.hasMore();
        engine.resume();
        if (!isOver || engine.waitsForRequestsIn(window) || !engine.runToEnd()) return {};
    }
    StepCall call{window.document(), &window, step, engine};
    const Failure failure = performStep(call);
    if (state() != State::Running) { // else the script goes on with it
        forgetRow();
        leaveScriptsField();
    }
    return failure.code == Fail::NoRecord ? Failure() : failure;
}

DocumentWindow &present(Document &document, bool front) {
    const bool isNew = !windowOf(document);
    DocumentWindow &window = showDocument(document, front);
    Engine &engine = Engine::one();
    const bool isByScript = state() == State::Running && engine.current() && !engine.current()->staysBehind;
    if (front && isByScript) engine.shown = document.id(); // unless the script goes on in its own file
    if (!isNew) return window;
    const DocumentPrefs prefs = prefsOf(document);
    if (!prefs.openScript.empty())
        if (const Failure failure = engine.start(document, prefs.openScript, {.staysBehind = !front}))
            questions().report(failure);
    return window;
}

Failure closeFile(Document &document) {
    const Bytes script = prefsOf(document).closeScript;
    Engine &engine = Engine::one();
    const bool hasRun = std::erase(engine.closingScripts, document.id()) > 0;
    if (script.empty() || hasRun || !windowOf(document)) return closeNow(document);
    engine.closingScripts.push_back(document.id());
    return engine.start(document, script, {.closesFile = true});
}

bool mayQuit() {
    Engine &engine = Engine::one();
    const bool asksItself = engine.errors.step == Step::Quit; // a script, or a solution's own button
    if (engine.state() != State::Idle && !engine.errors.mayStop && !asksItself) return false;
    const bool isInterrupted = engine.state() == State::Running && !asksItself;
    engine.quitsAfterwards = isInterrupted && engine.isClosing(); // who is impatient does not cut it short
    if (engine.quitsAfterwards) return false;
    if (isInterrupted) engine.halt();
    if (engine.leaveAloud()) {
        if (engine.state() == State::Running) engine.halt();
        return false;
    }
    engine.endPaused(); // else they would wait on behind the closing scripts
    if (Frame::current()->closing) Frame::current()->closing(); // these close their files
    for (Document *document : openDocuments()) {
        if (prefsOf(*document).closeScript.empty() || !windowOf(*document)) continue;
        if (std::ranges::count(engine.closingScripts, document->id())) continue;
        if (closeFile(*document)) continue;
        engine.quitsAfterwards = true;
        return false;
    }
    engine.halt();
    return true;
}

} // namespace scripts
