// Which scripts are running, one called by the other, and which step comes next. Private to this folder.
#pragma once

#include "runtime/scripts/guards.h"
#include "runtime/scripts/scripts.h"

#include <QObject>
#include <QTimer>
#include <chrono>

namespace scripts {

using std::chrono::milliseconds;
constexpr milliseconds LongestPause = std::chrono::hours(24);

struct ScriptCall {   // a script that has not ended yet
    int document = 0; // its id
    Bytes script;
    Text name;
    std::shared_ptr<const std::vector<Step>> steps;
    size_t next = 0;
    Bytes startLayout = {};
    bool mayCall = true;                    // other scripts
    bool closesFile = false;                // at its end
    bool staysBehind = false;               // its file: it was opened without being shown
    std::optional<milliseconds> waits = {}; // again, when the one that it has let through is over
    std::vector<size_t> loops = {};         // where the open ones end
    bool findsAgain = false;                // its next step, with requests that the person has corrected
    bool waitsForRequests = false;          // it has paused in find mode
    std::function<void()> toItsRow = {};    // while it waits, or another file's script runs
    std::optional<Guards> guards = {};      // while another one runs that a person has started meanwhile
};

class Engine : public QObject, Observer {
public:
    static Engine &one();

    struct Start {
        uint32_t options = 0; // Step::HaltsPaused and the like
        bool mayCall = true, closesFile = false, staysBehind = false;
    };
    Failure start(Document &document, const Bytes &key, const Start &how);

    State state() const { return m_state; }
    bool isAnyPaused() const;
    const ScriptCall *current() const { return m_calls.empty() ? nullptr : &m_calls.back(); }
    bool runToEnd();

    // ---- For the steps
    void jump(const Bytes &step);     // goes on behind it; a key that is none stays here
    bool enterLoop(const Bytes &end); // false: there are too many
    void leaveLoop();                 // or the script, outside a loop
    void leaveScript();
    // When the step is over: its errors are still the script's. 0: until the person goes on.
    void pause(milliseconds time = {}) { m_wantedPause = time; }
    void resume();
    void halt();
    void cancel(); // as the person does it while a script waits: back to the records
    void endPaused();

    // ---- Where a script has paused in its window's find mode
    bool waitsForRequestsIn(DocumentWindow &window) const;
    bool hasMore() const; // to do, when it goes on
    void heedMode();      // left in another way, it has ended

    void setCapturesErrors(bool captures);

    int16_t lastError = 0;        // of the step before
    dialogs::ScriptErrors errors; // as the dialogs follow them
    int messageChoice = 0;        // the button of the last message
    int shown = 0;                // id of the file that comes to the front at the end
    std::set<int> emptied;        // files that steps led nowhere in: they show no records till the end
    bool quitsAfterwards = false;
    std::vector<int> closingScripts; // files whose closing script has been started, see changed()
    bool isClosing() const;          // a closing script has not ended yet
    // As leaveToClose(), but a script that captures errors does not hear of a refused value in the person's
    // place: it has ended, or ends the program.
    Failure leaveAloud();

    void showFrontAtEnd();                // the window in front now, unless other steps follow
    void showNow(DocumentWindow &window); // in spite of the script
    void showWork(); // the same before the person is asked something, unless a step has frozen the windows
    void freeze() { m_frozen = true; } // until then, dialogs or not

    std::map<std::pair<int, Setting>, Bytes> &brought() { return m_guards.brought; }

protected:
    bool eventFilter(QObject *receiver, QEvent *event) override;

private:
    Engine();
    void closing(Document &document) override;
    void changed(const std::vector<Change> &changes) override;
    void setState(State state);
    void beginPause(milliseconds time);
    void schedule();
    bool isHeld() const; // a dialog or an action has the word
    void slice();
    bool fetch(Step &step);
    void timeIsUp();
    bool heedError();
    bool endCall();
    void closeBehindScript(Document &document);
    void goToItsRow();
    void run(const Step &step);
    void holdWindows(bool hold);
    void showFront();

    State m_state = State::Idle;
    std::vector<ScriptCall> m_calls; // the last one runs
    QTimer m_soon, m_pause;
    std::optional<milliseconds> m_wantedPause;
    bool m_isRefused = false; // what the person had typed when the time was up
    Guards m_guards;
    int m_lastStep = 0;       // its code
    bool m_hasFailed = false; // that one, so that the person may want to stop
    int m_typedAhead = -1;    // keys that wait for the first steps; -1: they are dropped
    bool m_inSlice = false, m_frozen = false, m_capturesErrors = false;
};

} // namespace scripts
