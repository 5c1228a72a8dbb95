#include "platform/engine/engine.h"
#include "platform/toolbox/events.h"
#include "platform/toolbox/menus.h"
#include "runtime/dialogs/items.h"
#include "runtime/documents/action.h"
#include "runtime/documents/fields.h"
#include "runtime/documents/missing.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QKeyEvent>
#include <QTimer>
#include <algorithm>
#include <cstdlib>
#include <map>

namespace dialogs {

std::function<void()> quitAfterFailure;

namespace {

// Failures that have a name only here: others raise them by what they say.
enum : int16_t {
    FieldNamesTooLong = 2001,
    FirstWarning = 3200, // about definitions
    LastWarning = 3250,
    FirstChoice = 3400 // from here on "no" is an answer, not an error
};
constexpr int FirstUnrecorded = 3000; // these are for people, unless a step ends with them

// Alerts and their buttons
constexpr int NotWritten = 8, EndProgram = 2;
constexpr int RefusedOrAccepted = 1509, RefusedForGood = 1510, AcceptedUnseen = 1511, Accept = 1;
constexpr int NothingFoundAlert = 1585, ChangeFind = 1, CancelFind = 2, ContinueScript = 3;

std::vector<ScriptErrors *> followed; // the last one is
ScriptErrors withoutScript;

// Shown unless the step runs without its dialog; then the script sees them instead.
bool belongsToDialog(int code) {
    return code == Fail::SortFieldHidden || code == Fail::MayNotCreate || code == Fail::NothingToImport ||
           code == Fail::NothingToExport || (code != 0 && code == scriptErrors().alwaysTold);
}

// Codes that are shown although a script captures errors.
bool isShownAlways(int code) {
    static constexpr int shown[] = {Fail::NoMemory,        Fail::DefinitionsInUse, Fail::CannotCreateFile,
                                    Fail::NoTemporaryFile, Fail::CannotOpenFile,   Fail::NotReadOnly,
                                    Fail::FileDamaged,     Fail::UnknownVersion,   Fail::NoSolution,
                                    Fail::RightsDamaged,   Fail::TooManyFiles,     Fail::OnlyOnHost,
                                    FieldNamesTooLong,     Fail::TextTooLong,      Fail::FileOfOthers};
    if (belongsToDialog(code)) return scriptErrors().asks;
    return code >= FirstUnrecorded || std::ranges::count(shown, code) > 0;
}

// What was told to the user of a running script is no error for the script, as long as the step goes on.
bool isRecorded(int code) {
    return belongsToDialog(code) ? !scriptErrors().asks : code < FirstUnrecorded;
}

int show(const DialogTemplate *source, const std::vector<Text> &texts) {
    Dialog dialog(source, texts);
    if (!dialog.widget()) return 0;
    // Whoever only wants to be rid of an alert chooses the same with either key.
    if (source->kind != DialogTemplate::Dialog && source->defaultItem != 0)
        dialog.setCancelItem(source->defaultItem);
    SysBeep();
    return dialog.next();
}

bool isSilent(int code, const Text &about) {
    if (code == Fail::NotAvailable || code == Fail::NoParameter) return about.empty();
    return code == Fail::WrongSortOrder && scriptErrors().running;
}

int16_t errorForScripts(int code) {
    static const std::map<int, int16_t> numbers{
        {FieldNamesTooLong, Fail::UnknownVersion}, {Fail::SomeRecordsInUse, Fail::RecordInUse},
        {Fail::NoRecordToWrite, Fail::NoRecord},   {Fail::NoFieldsToImport, Fail::NothingToImport},
        {Fail::PrinterMissing, Fail::PrintFailed}, {Fail::TextTooLong, Fail::NoMemory},
        {Fail::NoPrinter, Fail::PrintFailed},      {Fail::FileOfOthers, Fail::UnknownVersion}};
    const auto at = numbers.find(code);
    return at != numbers.end() ? at->second : int16_t(code);
}

// At once, or when the action in which it happened is over; not where a long work holds all input.
void outsideActions(const std::function<void()> &tell) {
    if (Action::current() || isPolling())
        QTimer::singleShot(50, qApp, [tell] { outsideActions(tell); });
    else
        tell();
}

bool isRecent(const QElapsedTimer &timer, int milliseconds = 1000) {
    return timer.isValid() && timer.elapsed() < milliseconds;
}

// Not the key of a command, nor one that chooses it in a menu.
bool isLetter(const QKeyEvent &key) {
    return !key.text().isEmpty() && key.text()[0].isPrint() && key.key() != Qt::Key_Space &&
           !(key.modifiers() & (Qt::ControlModifier | Qt::AltModifier)) && !QApplication::activePopupWidget();
}

// Letters that are being typed are not for an alert that comes up by itself. Nor do they answer one: whoever
// types on without looking would never read it.
class Typing : public QObject {
public:
    bool goesOn() const { return isRecent(m_last, 1200); }

protected:
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() != QEvent::KeyPress) return false;
        m_last.start();
        const auto &key = static_cast<const QKeyEvent &>(*event);
        const auto *box = dynamic_cast<const Box *>(QApplication::activeModalWidget());
        const bool isUp = box && box->isAlert();
        if (isLetter(key)) {
            m_letter.start();
            m_isForAlert = isUp;
        }
        if (!isUp || !isRecent(m_letter)) return false;
        // The first letters are lost before the alert has the keys; the space behind them is not.
        return key.key() == Qt::Key_Space ||
               (m_isForAlert && (key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter));
    }

private:
    QElapsedTimer m_last, m_letter;
    bool m_isForAlert = false; // the last letter
};
Typing *typing = nullptr;

bool isFailureTold = false; // or about to be

void tellFileFailure(const std::string &path) {
    if (Action::current() || isPolling() || isTyping()) {
        QTimer::singleShot(100, qApp, [path] { tellFileFailure(path); });
        return;
    }
    const std::string name = path.substr(path.rfind('/') + 1);
    const int chosen = alert(NotWritten, {toText(QString::fromStdString(name))});
    isFailureTold = false;
    if (chosen != EndProgram) return;
    if (quitAfterFailure) quitAfterFailure();
    DBFlushBuffers();
    std::exit(255);
}

} // namespace

int alert(int number, const std::vector<Text> &texts) {
    return show(GetDialog(number), texts);
}

ScriptErrors::ScriptErrors() {
    followed.push_back(this);
}

ScriptErrors::~ScriptErrors() {
    std::erase(followed, this);
}

ScriptErrors &scriptErrors() {
    return *followed.back();
}

bool isScriptRunning() {
    return scriptErrors().running;
}

bool isStepRunning() {
    return scriptErrors().step != 0;
}

bool isTyping() {
    return typing && typing->goesOn();
}

bool isScriptPaused() {
    return scriptErrors().paused;
}

bool isScriptInLoop() {
    return scriptErrors().loops;
}

bool mayStopScript() {
    return scriptErrors().mayStop;
}

bool doesScriptHearErrors() {
    return scriptErrors().captured;
}

void hideErrors(bool hidden) {
    scriptErrors().captured = hidden;
}

void noteError(int code) {
    ScriptErrors &script = scriptErrors();
    if (!script.running || (code == Fail::Stopped && script.captured && script.last != 0)) return;
    script.last = errorForScripts(code < 0 ? errorOfEngine(code) : code);
}

void People::report(const Failure &failure) {
    const int code = failure.code < 0 ? errorOfEngine(failure.code) : failure.code;
    if (code == 0) return;
    if (!scriptErrors().captured || isShownAlways(code)) {
        if (failure.alert != 0) {
            outsideActions([failure] { alert(failure.alert, {failure.about}); });
        } else if (code != Fail::Stopped && !isSilent(code, failure.about)) {
            outsideActions([code, texts = std::vector<Text>{failure.about, failure.other}] {
                show(GetError(code), texts);
            });
        }
    }
    if (isRecorded(code)) noteError(code);
}

// Warnings about definitions are skipped by whoever knows them: with Shift held. Alt chooses buttons.
bool People::confirm(int code, const std::vector<Text> &texts) {
    if (code >= FirstWarning && code <= LastWarning && currentModifiers() & ShiftKey) return true;
    const DialogTemplate *source = GetError(code);
    if (!source) source = GetDialog(code);
    const bool agreed = show(source, texts) == 1;
    if (!agreed && code < FirstChoice) noteError(Fail::Stopped);
    return agreed;
}

int People::choose(int number, const std::vector<Text> &texts) {
    const DialogTemplate *source = GetDialog(number);
    return show(source ? source : GetError(number), texts);
}

Refusal refusalOf(Document &home, const Failure &failure) {
    const Bytes &field = failure.field.field;
    const Validation rules = validationOf(home, field);
    return {failure, fieldName(home, {{}, field}), rules.from, rules.to, failure.about};
}

Text textOf(const Refusal &refusal) {
    const DialogTemplate *source = GetError(refusal.failure.code);
    if (!refusal.message.empty() || !source) return refusal.message;
    return toText(substitute(source->items[0].text, {refusal.field, refusal.from, refusal.to}, false));
}

Refused askRefused(const Refusal &refusal) {
    const ScriptErrors &script = scriptErrors();
    if (script.running && script.captured) {
        noteError(refusal.failure.code);
        return Refused::Edit;
    }
    if (refusal.isOutOfReach) {
        alert(AcceptedUnseen, {textOf(refusal), refusal.field});
        return Refused::Accept;
    }
    Dialog dialog(refusal.mayAccept ? RefusedOrAccepted : RefusedForGood, {textOf(refusal)});
    const int revert = refusal.mayAccept ? 3 : 2;
    dialog.setVisible(revert, refusal.mayRevert);
    dialog.setCancelItem(revert - 1);
    dialog.setDefault(revert - 1); // back to the value
    SysBeep();
    const int chosen = dialog.next();
    if (refusal.mayAccept && chosen == Accept) return Refused::Accept;
    return chosen == revert ? Refused::Revert : Refused::Edit;
}

FindFailed askFindFailed(int code) {
    ScriptErrors &script = scriptErrors();
    if (script.captured || (script.running && !script.asks)) {
        noteError(code);
        return FindFailed::Continue;
    }
    const DialogTemplate *source = GetError(code);
    Dialog dialog(NothingFoundAlert, {source ? toText(source->items[0].text) : Text()});
    dialog.setVisible(ContinueScript, script.running);
    const bool mayCancel = !script.running || script.mayStop;
    dialog.setVisible(CancelFind, mayCancel);
    if (!mayCancel) dialog.setCancelItem(ChangeFind);
    SysBeep();
    switch (dialog.next()) {
    case ChangeFind:
        if (script.running) script.last = Fail::FindAgain; // the step runs again
        return FindFailed::Change;
    case ContinueScript:
        noteError(code);
        return FindFailed::Continue;
    default:
        script.ended = script.running;
        return FindFailed::Cancel;
    }
}

void tellUnsaved() {
    const auto &report = databaseServices().reportFileFailure;
    if (report && EngineError() == engine::kDamaged) return report({}, engine::kDamaged);
    if (!std::exchange(isFailureTold, true)) tellFileFailure({});
}

People::People() {
    typing = new Typing;
    qApp->installEventFilter(typing);
    doesScriptHearOfFiles = doesScriptHearErrors;
    databaseServices().reportFileFailure = [](const std::string &path, int16_t) {
        if (std::exchange(isFailureTold, true)) return;
        QTimer::singleShot(0, qApp, [path] { tellFileFailure(path); });
    };
}

People::~People() {
    delete std::exchange(typing, nullptr);
    databaseServices().reportFileFailure = nullptr;
    doesScriptHearOfFiles = nullptr;
}

} // namespace dialogs
