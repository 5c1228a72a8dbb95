#include "runtime/scripts/engine.h"

#include "platform/keys/keys.h"
#include "platform/toolbox/cursors.h"
#include "platform/toolbox/heldinput.h"
#include "runtime/fields/rows.h"
#include "runtime/scripts/ownsteps.h"
#include "runtime/windows/unseen.h"

#include <QApplication>
#include <QKeyEvent>
#include <algorithm>
#include <ranges>

namespace scripts {
namespace {

constexpr uint32_t SliceTicks = 9; // between two looks at the windows and at Escape
constexpr milliseconds SoonAgain(50);
constexpr size_t MostCalls = 5000; // a script that calls itself without end
constexpr size_t MostLoops = 1000; // within each other: more come from damaged steps only

// Failures that scripts run into as a matter of course: the end of the records, nothing to paste, a command
// that is off just now.
bool isPassedOver(const Failure &failure) {
    if (failure.code == Fail::NotAvailable || failure.code == Fail::NoParameter) return failure.about.empty();
    return failure.code == Fail::NoRecord || failure.code == Fail::NothingThere;
}

// What lets the person stop the script, after the error's own text; 0 nothing. Every step that has failed
// gets one, and a step that got over its error only where that was grave.
int alertAfter(int16_t error, bool hasFailed) {
    using namespace Fail;
    constexpr int16_t grave[] = {NoMemory,        UnknownStep,    NoFile,       NoScript,
                                 SortFieldHidden, FileInUse,      PrintFailed,  WrongImportData,
                                 DiskFull,        WriteProtected, TooManyFiles, NoPrinter};
    if (error == Fail::Stopped) return 1514;
    if (error == WrongSortOrder || error == WrongReplacement) return 1517;
    return hasFailed || std::ranges::count(grave, error) ? 1516 : 0;
}

// What would change windows under a running script. Releases go through: they end what began before it.
bool isInput(QEvent::Type type) {
    switch (type) {
    case QEvent::KeyPress:
    case QEvent::Shortcut:
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonDblClick:
    case QEvent::Wheel:
    case QEvent::ContextMenu:
        return true;
    default:
        return false;
    }
}

} // namespace

Engine &Engine::one() {
    static Engine engine;
    return engine;
}

Engine::Engine() {
    m_soon.setSingleShot(true);
    m_pause.setSingleShot(true);
    connect(&m_soon, &QTimer::timeout, this, [this] { slice(); });
    connect(&m_pause, &QTimer::timeout, this, [this] { timeIsUp(); });
}

// ---- Starting and ending

Failure Engine::start(Document &document, const Bytes &key, const Start &how) {
    Answer<Script> script = loadScript(document, key);
    if (script.failed()) return script.failure();
    if (!script) return Fail::NoScript;
    if (m_calls.size() >= MostCalls) return Fail::NoMemory;
    const std::function<void()> toRow = keepRow(); // in which it begins
    const uint32_t waiting = how.options & Step::HaltsPaused;
    std::optional<milliseconds> waits;
    if (m_state == State::Paused) {
        if (waiting == Step::HaltsPaused) {
            halt();
        } else if (waiting == Step::ReplacesPaused) {
            m_calls.pop_back();
            if (m_calls.empty()) m_guards = {}; // else they are for those who called it, too
        } else {
            if (waiting != Step::ResumesPaused)
                waits = m_pause.isActive() ? std::max(m_pause.remainingTimeAsDuration(), milliseconds(1))
                                           : milliseconds(0);
            m_calls.back().guards = std::exchange(m_guards, {});
        }
    }
    if (m_state == State::Idle) {
        m_capturesErrors = false;
        lastError = 0;
        messageChoice = 0;
        errors.last = 0;
        errors.ended = false;
        m_hasFailed = false;
        m_guards = {};
    } else if (!m_calls.empty()) {
        // The last step of a script gives its place to the script that it starts.
        const ScriptCall &last = m_calls.back();
        if (waits) m_calls.back().waits = waits;
        const bool isRunning = m_state == State::Running;
        if (isRunning && last.next >= last.steps->size() && !last.closesFile) m_calls.pop_back();
        // What is entered in another file leaves the caller's row.
        if (isRunning && !m_calls.empty() && m_calls.back().document != document.id() &&
            !m_calls.back().toItsRow)
            m_calls.back().toItsRow = toRow;
    }
    ScriptCall call{document.id(), key, script->name,
                    std::make_shared<const std::vector<Step>>(std::move(script->steps))};
    if (DocumentWindow *window = windowOf(document)) call.startLayout = window->layout().key;
    call.mayCall = how.mayCall;
    call.closesFile = how.closesFile;
    call.staysBehind = how.staysBehind;
    if (m_state != State::Running) call.toItsRow = toRow;
    m_calls.push_back(std::move(call));
    if (!how.staysBehind) shown = document.id();
    setState(State::Running);
    return {};
}

void Engine::setState(State state) {
    if (state == m_state) return;
    const State before = std::exchange(m_state, state);
    errors.running = state == State::Running;
    errors.captured = errors.running && m_capturesErrors;
    errors.paused = state == State::Paused;
    errors.loops = errors.loops && state != State::Idle;
    errors.mayStop = errors.mayStop || state == State::Idle;
    if (before == State::Paused) {
        m_pause.stop();
        m_isRefused = false;
        for (Document *document : openDocuments())
            if (DocumentWindow *window = windowOf(*document)) window->showPaused({}, {});
    }
    if (state == State::Running) {
        goToItsRow();
        qApp->installEventFilter(this);
        m_typedAhead = before == State::Idle ? 0 : -1; // else it might pass the next pause, too
        CursorPushBusy(StoppableCursor);
        schedule();
    } else {
        if (before == State::Running) {
            qApp->removeEventFilter(this);
            CursorPop();
        }
        m_frozen = false;
        holdWindows(false);
        showFront();
        errors.asks = true;
        errors.alwaysTold = Fail::None;
        leaveScriptsField();
    }
    adjustMenus();
}

void Engine::beginPause(milliseconds time) {
    if (m_state != State::Running) return;
    if (current()) shown = current()->document; // the person goes on there
    if (!m_calls.empty() && !m_calls.back().toItsRow) m_calls.back().toItsRow = keepRow();
    forgetRow();
    setState(State::Paused);
    if (time.count() > 0) m_pause.start(std::min(time, LongestPause));
    DocumentWindow *window = windowById(shown);
    if (!window) return;
    std::function<void()> cancel;
    if (errors.mayStop) cancel = [this] { this->cancel(); };
    window->showPaused([this] { resume(); }, std::move(cancel));
}

void Engine::resume() {
    if (m_state != State::Paused) return;
    if (ActiveEdit::isActive() && !ActiveEdit::leave(Leave::Stay)) return;
    setState(State::Running);
}

// What the person has typed may be refused. That is asked about once, and the script goes on when it has been
// put right; one that captures errors hears of it instead.
void Engine::timeIsUp() {
    const bool isAtIt = m_isRefused && (ActiveEdit::isModified() || ActiveEdit::isContainer());
    // What is typed, dragged, or chosen from a field's values, is for the record that is shown now.
    if (isHeld() || isAtIt || isMouseDown() || waitsForPopUp() || ActiveEdit::isAtWork())
        return m_pause.start(SoonAgain);
    if (m_capturesErrors) {
        errors.running = errors.captured = true;
        ActiveEdit::leave(Leave::Stay);
        return setState(State::Running);
    }
    resume();
    m_isRefused = m_state == State::Paused;
    if (m_isRefused) m_pause.start(SoonAgain);
}

bool Engine::isAnyPaused() const {
    return m_state == State::Paused ||
           std::ranges::any_of(m_calls, [](const ScriptCall &call) { return call.guards.has_value(); });
}

void Engine::goToItsRow() {
    if (m_calls.empty()) return;
    if (const auto row = std::exchange(m_calls.back().toItsRow, {})) row();
}

void Engine::halt() {
    if (m_state == State::Idle) return;
    if (isClosing()) ActiveEdit::leave(Leave::Stay); // what is typed from now on is work behind it
    m_calls.clear();
    messageChoice = 0;
    m_capturesErrors = false;
    forgetRow();
    setState(State::Idle);
    forgetSteps();
    if (std::exchange(quitsAfterwards, false) && Frame::current())
        startSoon(Frame::current(), [] { Frame::current()->close(); });
}

void Engine::cancel() {
    halt();
    if (DocumentWindow *window = frontWindow()) window->setMode(windows::Browse);
}

// A file goes: its scripts cannot go on, and who waits for them neither.
void Engine::closing(Document &document) {
    // Where steps have led nowhere all records are there at the next opening.
    if (emptied.erase(document.id()) > 0 && RecordCursor(document, shownList(document)).count() == 0)
        inAction([&] { return showAllRecords(document); });
    const auto own = [&](const ScriptCall &call) { return call.document == document.id(); };
    if (std::ranges::none_of(m_calls, own)) return;
    if (m_state == State::Paused && own(m_calls.back())) setState(State::Running);
    // The script that runs now ends at the next look; those below it are never gone back to.
    for (ScriptCall &call : m_calls)
        if (own(call)) call.document = 0;
}

bool Engine::waitsForRequestsIn(DocumentWindow &window) const {
    return m_state == State::Paused && current()->waitsForRequests &&
           current()->document == window.document().id();
}

bool Engine::hasMore() const {
    for (const ScriptCall &call : m_calls | std::views::reverse) {
        if (call.waits) return false; // it waits itself
        const auto acts = [](const Step &step) {
            return !onlyStructures(step.code) || step.code == Step::EndLoop; // which begins again
        };
        if (call.closesFile || std::ranges::any_of(std::span(*call.steps).subspan(call.next), acts))
            return true;
    }
    return false;
}

// What is shown now, others have chosen.
static bool hasLostRequests(const ScriptCall &waiting) {
    DocumentWindow *window = windowById(waiting.document);
    return waiting.waitsForRequests && !(window && window->findMode());
}

void Engine::heedMode() {
    if (m_state == State::Paused && hasLostRequests(*current())) halt();
}

// Those that a person has left waiting, with all that called them.
void Engine::endPaused() {
    if (m_state == State::Paused) return halt();
    const auto last =
        std::find_if(m_calls.rbegin(), m_calls.rend(), [](const ScriptCall &call) { return call.waits; });
    m_calls.erase(m_calls.begin(), last.base());
}

bool Engine::isClosing() const {
    return std::ranges::any_of(m_calls, &ScriptCall::closesFile);
}

// Who has worked on in a file that stayed open gets its closing script again. A new record counts when it is
// begun, and deleting does not: the script may have left its own to be completed, or to go.
void Engine::changed(const std::vector<Change> &changes) {
    if (closingScripts.empty() || isClosing()) return;
    const RecordCursor *edited = ActiveEdit::record();
    const bool isNew = edited && isNewRecord(*edited);
    const auto isWork = [isNew](const Change &change) {
        return change.kind < Change::Deleted && !(isNew && change.kind == Change::Field);
    };
    if (std::ranges::any_of(changes, isWork)) closingScripts.clear();
}

// ---- Running

void Engine::schedule() {
    if (m_state == State::Running && !m_inSlice) m_soon.start(0);
}

void Engine::slice() {
    m_typedAhead = -1;
    if (m_inSlice || m_state != State::Running) return;
    // A dialog that came up meanwhile has the word.
    if (isHeld()) {
        m_soon.start(SoonAgain);
        return;
    }
    m_inSlice = true;
    holdWindows(true);
    const uint32_t begun = TickCount();
    Step step;
    while (fetch(step)) {
        run(step);
        if (TickCount() - begun >= SliceTicks) break;
    }
    m_inSlice = false;
    DBIdleFlush();
    schedule();
}

bool Engine::isHeld() const {
    return m_inSlice || dialogs::isDialogUp() || isOccupied() || Action::current();
}

bool Engine::runToEnd() {
    while (m_state == State::Running) {
        if (isHeld()) return false;
        slice();
    }
    return true;
}

// What the step before has left. False: the script does not go on now.
bool Engine::heedError() {
    const int16_t left = std::exchange(errors.last, int16_t(0));
    // A loop that begins, or begins again, leaves that of the step before it: its first one may ask for it.
    if (m_lastStep != Step::Loop && m_lastStep != Step::EndLoop) lastError = left;
    if (std::exchange(errors.ended, false)) {
        halt();
        return false;
    }
    const int alert = alertAfter(left, std::exchange(m_hasFailed, false));
    if (alert != 0 && errors.mayStop && !m_capturesErrors) {
        constexpr int GoesOn = 1;
        showWork();
        if (questions().choose(alert, {stepName(m_lastStep)}) != GoesOn) halt();
    }
    return m_state == State::Running;
}

bool Engine::fetch(Step &step) {
    if (m_state != State::Running || !heedError()) return false;
    while (!m_calls.empty()) {
        ScriptCall &call = m_calls.back();
        if (documentById(call.document) && call.next < call.steps->size()) {
            step = (*call.steps)[call.next++];
            return true;
        }
        if (!endCall()) return false;
    }
    return false;
}

// Back to the caller. False: nothing runs any more, or the caller waits again.
bool Engine::endCall() {
    const ScriptCall ended = std::move(m_calls.back());
    m_calls.pop_back();
    Document *document = documentById(ended.document);
    if (ended.closesFile && document) closeBehindScript(*document);
    if (m_calls.empty() || !documentById(m_calls.back().document) ||
        (m_calls.back().waits && hasLostRequests(m_calls.back()))) {
        halt();
        return false;
    }
    if (m_calls.back().guards) {
        m_guards = *std::exchange(m_calls.back().guards, {});
        forgetRow(); // that of the button which has let another one through
    }
    if (const auto waits = std::exchange(m_calls.back().waits, {}))
        beginPause(*waits);
    else
        goToItsRow();
    return m_state == State::Running;
}

// What is edited in another file is still the caller's.
void Engine::closeBehindScript(Document &document) {
    const auto isEdited = [&] {
        return ActiveEdit::isActive() &&
               (ActiveEdit::host() == windowOf(document) || ActiveEdit::record()->document() == &document);
    };
    const int id = document.id();
    Failure failure = isEdited() ? leaveAloud() : Failure();
    if (!failure && documentById(id)) failure = closeWithUnseen(document);
    if (!failure) return;
    closingScripts.push_back(id);        // what it has typed was no work
    if (failure.code == Fail::Stopped) { // the person goes on there, and no caller over what is in edit
        for (const ScriptCall &caller : m_calls)
            if (caller.closesFile) std::erase(closingScripts, caller.document); // it is to run whole
        m_calls.clear();
        quitsAfterwards = false;
        shown = id;
    }
    questions().report(failure);
}

Failure Engine::leaveAloud() {
    errors.captured = false;
    const Failure failure = leaveToClose();
    setCapturesErrors(m_capturesErrors);
    return failure;
}

void Engine::run(const Step &step) {
    Document *document = documentById(m_calls.back().document);
    DocumentWindow *window = windowOf(*document);
    if (!window) window = &showDocument(*document, false);
    if (!onlyStructures(step.code) && !m_calls.back().staysBehind) shown = document->id();
    const int id = document->id();
    StepCall call{*document, window, step, *this};
    m_wantedPause.reset();
    errors.loops = std::ranges::any_of(m_calls, [](const ScriptCall &each) { return !each.loops.empty(); });
    const Failure failure = m_guards.perform(call);
    m_lastStep = step.code;
    m_hasFailed = failure && !isPassedOver(failure);
    // The person corrects the requests and goes on: then the step finds again.
    if (!m_calls.empty()) m_calls.back().findsAgain = errors.last == Fail::FindAgain;
    if (errors.last == Fail::FindAgain) {
        errors.last = 0;
        --m_calls.back().next;
        pause();
    }
    // The end of the records is what scripts look for.
    if (failure && failure.code != Fail::NoRecord) {
        if (!errors.captured && failure.code != Fail::Stopped) showWork();
        report(id, failure);
    }
    if (failure) dialogs::noteError(failure.code);
    if (!m_wantedPause || errors.ended) return;
    window = windowById(id);
    if (!m_calls.empty()) m_calls.back().waitsForRequests = window && window->findMode();
    beginPause(*m_wantedPause);
}

// A value against its field's rules is told as where people type it.
void report(int document, const Failure &failure) {
    constexpr int Plain = 9999;
    Document *file = documentById(document);
    // A criterion's failure is about the field's name, where a value's has the field's own message.
    if (file && Fail::isRefusal(failure.code) && failure.about != fieldName(*file, failure.field))
        if (const Answer<FieldRef> field = resolveField(*file, failure.field))
            return questions().report(
                failure.told(Plain, dialogs::textOf(dialogs::refusalOf(*field->document, failure))));
    questions().report(failure);
}

// ---- Going elsewhere

void Engine::jump(const Bytes &step) {
    const size_t place = stepPlace(step);
    if (!m_calls.empty() && place < m_calls.back().steps->size()) m_calls.back().next = place + 1;
}

bool Engine::enterLoop(const Bytes &end) {
    if (m_calls.empty() || m_calls.back().loops.size() >= MostLoops) return false;
    m_calls.back().loops.push_back(stepPlace(end));
    return true;
}

void Engine::setCapturesErrors(bool captures) {
    m_capturesErrors = captures;
    errors.captured = m_state == State::Running && captures;
}

void Engine::leaveLoop() {
    if (m_calls.empty()) return;
    ScriptCall &call = m_calls.back();
    if (call.loops.empty()) return leaveScript();
    const size_t end = call.loops.back();
    call.loops.pop_back();
    call.next = end < call.steps->size() ? end + 1 : call.steps->size();
}

void Engine::leaveScript() {
    if (m_calls.empty()) return;
    m_calls.back().next = m_calls.back().steps->size(); // fetch() goes back to the caller
    resume();
}

// ---- What the person sees and does meanwhile

bool Engine::eventFilter(QObject *receiver, QEvent *event) {
    const bool dialog = dialogs::isDialogUp();
    // Whoever is asked something sees what the script has done so far.
    if (event->type() == QEvent::Show && dialog && !m_frozen) holdWindows(false);
    if (dialog || !isInput(event->type())) return QObject::eventFilter(receiver, event);
    const auto *key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent *>(event) : nullptr;
    // One held down since before has closed a message, and one behind typed keys means what they do.
    const bool stops = key && key->key() == Qt::Key_Escape && !keys::isRepeat(*key) && m_typedAhead <= 0;
    if (stops && errors.mayStop && !m_inSlice) halt();
    // Typed behind the click or key that has started it, while the program was busy: it means what the steps
    // lead to. Not so a second Return or command; and once one is dropped, or a click, nobody knows where the
    // next keys belong.
    constexpr auto Command = Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier;
    const bool isTyped = key && !(key->modifiers() & Command) &&
                         (m_typedAhead > 0 || (key->key() != Qt::Key_Return && key->key() != Qt::Key_Enter));
    m_typedAhead = isTyped && m_typedAhead >= 0 && m_state == State::Running ? m_typedAhead + 1 : -1;
    if (m_typedAhead > 0) giveLater(receiver, event);
    return true;
}

void Engine::holdWindows(bool hold) {
    for (Document *document : openDocuments())
        if (DocumentWindow *window = windowOf(*document)) window->window().holdUpdates(hold);
}

void Engine::showFrontAtEnd() {
    shown = frontWindow() ? frontWindow()->document().id() : 0;
}

void Engine::showNow(DocumentWindow &window) {
    m_frozen = false;
    holdWindows(false);
    window.updateNow();
    if (m_state == State::Running) holdWindows(true);
}

void Engine::showWork() {
    DocumentWindow *window = windowById(shown);
    if (window && !m_frozen) showNow(*window);
}

void Engine::showFront() {
    if (DocumentWindow *window = windowById(shown)) showDocument(window->document());
}

// ---- The folder's interface

DocumentWindow *windowById(int document) {
    const Document *open = documentById(document);
    return open ? windowOf(*open) : nullptr;
}

Failure startScript(Document &document, const Bytes &key) {
    return Engine::one().start(document, key, {});
}

State state() {
    return Engine::one().state();
}

bool isAnyPaused() {
    return Engine::one().isAnyPaused();
}

void resume() {
    Engine::one().resume();
}

void halt() {
    Engine::one().halt();
}

bool runToEnd() {
    return Engine::one().runToEnd();
}

} // namespace scripts
