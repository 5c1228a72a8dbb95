#include "platform/toolbox/events.h"
#include "platform/toolbox/menus.h"
#include "runtime/dialogs/items.h"
#include "runtime/documents/action.h"

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QEvent>
#include <QTimer>
#include <algorithm>
#include <cstdlib>
#include <map>

namespace dialogs {

std::function<void()> quitAfterFailure;

namespace {

std::vector<ScriptErrors *> followed; // the last one is
ScriptErrors withoutScript;
int countAlert = 0, countShown = 0;
int16_t lastRepeated = 0;

// Shown unless the step runs without its dialog; then the script sees them instead.
bool belongsToDialog(int code) {
    return code == Fail::SortFieldHidden || code == Fail::MayNotCreate || code == Fail::NothingToImport ||
           code == Fail::NothingToExport || (code != 0 && code == scriptErrors().alwaysTold);
}

// Codes that are shown although a script captures errors.
bool isShownAlways(int code) {
    static constexpr int shown[] = {2,   305, 800, 801, 802,  804,  805,  806,  807,  808,  811,  812,
                                    814, 816, 817, 903, 2000, 2001, 2003, 2004, 2006, 2011, 2014, 2015};
    if (belongsToDialog(code)) return scriptErrors().asks;
    return code >= 3000 || std::ranges::count(shown, code) > 0;
}

// What was told to the user of a running script is no error for the script.
bool isRecorded(int code) {
    return belongsToDialog(code) ? !scriptErrors().asks : code < 3000;
}

int show(const DialogTemplate *source, const std::vector<Text> &texts) {
    Dialog dialog(source, texts);
    if (!dialog.widget()) return 0;
    SysBeep();
    return dialog.next();
}

bool isSilent(int code) {
    if (code == Fail::WrongSortOrder && scriptErrors().running) return true;
    if (code < 4154 || code > 4156) return false;
    return std::exchange(lastRepeated, int16_t(code)) == code; // each drawing would tell it again
}

int16_t errorForScripts(int code) {
    static const std::map<int, int16_t> numbers{
        {2000, 816}, {2001, 806}, {2002, 301}, {2003, 2},   {2004, 2},   {2005, 101},
        {2006, 2},   {2007, 409}, {2008, 5},   {2009, 600}, {2010, 600}, {2011, 2},
        {2012, 600}, {2013, 600}, {2014, 806}, {2015, 806}, {2017, 714}};
    const auto at = numbers.find(code);
    return at != numbers.end() ? at->second : int16_t(code);
}

// At once, or when the action in which it happened is over.
void outsideActions(const std::function<void()> &tell) {
    if (Action::current())
        QTimer::singleShot(50, qApp, [tell] { outsideActions(tell); });
    else
        tell();
}

// Letters that are being typed are not for an alert that comes up by itself.
class Typing : public QObject {
public:
    bool goesOn() const { return m_last.isValid() && m_last.elapsed() < 1200; }

protected:
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() == QEvent::KeyPress) m_last.start();
        return false;
    }

private:
    QElapsedTimer m_last;
};
Typing *typing = nullptr;
bool isFailureTold = false; // or about to be

void tellFileFailure(const std::string &path) {
    if (Action::current() || (typing && typing->goesOn())) {
        QTimer::singleShot(100, qApp, [path] { tellFileFailure(path); });
        return;
    }
    const std::string name = path.substr(path.rfind('/') + 1);
    const int chosen = alert(8, {toText(QString::fromStdString(name))});
    isFailureTold = false;
    if (chosen != 2) return;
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

bool isScriptPaused() {
    return scriptErrors().paused;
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
    script.last = errorForScripts(code);
}

int16_t errorOfEngine(int code) {
    static const std::map<int, int16_t> numbers{
        {0, 0},       {-1073, 803}, {-1072, 803},  {-1070, 803},  {-1069, 803}, {-54, 803},
        {-49, 803},   {-42, 814},   {-41, 814},    {-121, 814},   {5, 801},     {-1074, 812},
        {-1071, 812}, {-1068, 812}, {3, 812},      {2, 805},      {-46, 4003},  {-45, 4003},
        {-44, 4003},  {-61, 4003},  {-5000, 4003}, {-5010, 4003}, {-1, 807},    {1, 800},
        {-34, 800},   {-35, 100},   {-37, 100},    {-43, 100},    {-120, 100},  {4, 1}};
    const auto at = numbers.find(code);
    return at != numbers.end() ? at->second : 802;
}

void countBeforeNextReport(int alert, int count) {
    countAlert = alert;
    countShown = count;
}

void People::report(const Failure &failure) {
    const int code = failure.code < 0 ? errorOfEngine(failure.code) : failure.code;
    if (code == 0) return;
    if (!scriptErrors().captured || isShownAlways(code)) {
        if (countShown != 0) {
            outsideActions([number = countAlert, count = std::to_string(std::exchange(countShown, 0))] {
                alert(number, {count});
            });
        } else if (code != Fail::Stopped && !isSilent(code)) {
            outsideActions([code, about = failure.about] { show(GetError(code), {about}); });
        }
    }
    if (isRecorded(code)) noteError(code);
}

// Warnings about definitions are skipped by whoever knows them: with a modifier key held.
bool People::confirm(int code, const std::vector<Text> &texts) {
    if (code >= 3200 && code <= 3250 && currentModifiers() != 0) return true;
    const DialogTemplate *source = GetError(code);
    if (!source) source = GetDialog(code);
    const bool agreed = show(source, texts) == 1;
    if (!agreed && code < 3400) noteError(1);
    return agreed;
}

int People::choose(int number, const std::vector<Text> &texts) {
    const DialogTemplate *source = GetDialog(number);
    return show(source ? source : GetError(number), texts);
}

Refused askRefused(const Refusal &refusal) {
    const ScriptErrors &script = scriptErrors();
    if (script.running && script.captured) {
        noteError(refusal.failure.code);
        return Refused::Edit;
    }
    Text message = refusal.message;
    if (const DialogTemplate *source = GetError(refusal.failure.code); message.empty() && source)
        message = toText(substitute(source->items[0].text, {refusal.field, refusal.from, refusal.to}, false));
    Dialog dialog(refusal.mayAccept ? 1509 : 1510, {message});
    const int revert = refusal.mayAccept ? 3 : 2;
    dialog.setVisible(revert, refusal.mayRevert);
    dialog.setCancelItem(revert - 1);
    dialog.setDefault(revert - 1); // back to the value
    SysBeep();
    const int chosen = dialog.next();
    if (refusal.mayAccept && chosen == 1) return Refused::Accept;
    return chosen == revert ? Refused::Revert : Refused::Edit;
}

FindFailed askFindFailed(int code) {
    ScriptErrors &script = scriptErrors();
    if (script.captured) {
        noteError(code);
        return FindFailed::Continue;
    }
    const DialogTemplate *source = GetError(code);
    Dialog dialog(1585, {source ? toText(source->items[0].text) : Text()});
    dialog.setVisible(3, script.running);
    dialog.setVisible(2, !script.running || script.mayStop);
    SysBeep();
    switch (dialog.next()) {
    case 1:
        if (script.running) script.last = Fail::FindAgain; // the step runs again
        return FindFailed::Change;
    case 3:
        noteError(code);
        return FindFailed::Continue;
    default:
        script.ended = script.running;
        return FindFailed::Cancel;
    }
}

void tellUnsaved() {
    if (!std::exchange(isFailureTold, true)) tellFileFailure({});
}

People::People() {
    typing = new Typing;
    qApp->installEventFilter(typing);
    databaseServices().reportFileFailure = [](const std::string &path, int16_t) {
        if (std::exchange(isFailureTold, true)) return;
        QTimer::singleShot(0, qApp, [path] { tellFileFailure(path); });
    };
}

People::~People() {
    delete std::exchange(typing, nullptr);
    databaseServices().reportFileFailure = nullptr;
}

} // namespace dialogs
