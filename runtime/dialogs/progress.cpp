#include "platform/toolbox/cursors.h"
#include "platform/toolbox/events.h"
#include "platform/toolbox/numbers.h"
#include "runtime/dialogs/items.h"
#include "runtime/dialogs/modal.h"
#include "runtime/documents/action.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPushButton>
#include <QWindow>
#include <algorithm>

namespace dialogs {
namespace {

constexpr uint32_t BetweenSteps = 6, BetweenDrawings = 45, BeforeDialog = 240; // ticks
uint32_t lastStep = 0;                                                         // of any progress
constexpr int Percentage = 4;                                                  // an item, in place of a count

// Its dialog is only looked at: steps let windows be painted and hold all other input. A click on its button
// is therefore caught on the way.
class Working : public Progress, QObject {
public:
    Working(int number, int64_t total, bool mayStop)
        : number(number), total(total), mayStop(mayStop && (!isScriptRunning() || mayStopScript())),
          opened(TickCount()) {
        CursorPushBusy(this->mayStop ? StoppableCursor : WaitCursor);
    }
    ~Working() override {
        delete box;
        CursorPop();
    }

    bool step(int64_t done) override {
        const uint32_t now = TickCount();
        if (stopped) return false;
        if (now - lastStep <= BetweenSteps) return true;
        if (!box && number != 0 && now - opened > BeforeDialog && !isElsewhere()) open();
        if (box && (now - drawn > BetweenDrawings || done == total)) draw(done, now);
        if (UserAbortRequested()) stop();
        lastStep = TickCount();
        return !stopped;
    }

protected:
    bool eventFilter(QObject *receiver, QEvent *event) override {
        if (event->type() != QEvent::MouseButtonRelease || !button || !isPolling()) return false;
        if (receiver != button && receiver != box->windowHandle()) return false;
        const QPoint at = static_cast<QMouseEvent *>(event)->globalPosition().toPoint();
        if (button->rect().contains(button->mapFromGlobal(at))) stop();
        return stopped;
    }

private:
    int number;
    int64_t total;
    bool mayStop, stopped = false;
    uint32_t opened, drawn = 0;
    Up up;
    QPointer<Box> box;
    QPointer<QPushButton> button;

    // What would follow in a script may rely on the work that was not done.
    void stop() {
        if (!mayStop) return;
        stopped = true;
        if (isScriptRunning()) scriptErrors().ended = true;
        CursorSetKind(WaitCursor);
    }

    // The person types in another program: a dialog would get those keys, and then the window behind it.
    static bool isElsewhere() { return frontWidget() && !QGuiApplication::focusWindow(); }

    void open() {
        const DialogTemplate *source = GetDialog(std::exchange(number, 0));
        if (!source) return;
        box = new Box(*source, {}, frontWidget());
        button = box->findChild<QPushButton *>();
        if (button) button->setVisible(mayStop);
        qApp->installEventFilter(this);
        box->show();
    }

    QString count(int64_t done) const {
        return withPoints(done) + (total > 0 ? " di " + withPoints(total) : QString());
    }
    QString percentage(int64_t done) const {
        return QString::number(std::clamp<int64_t>(done * 100 / total, 0, 100)) + "%";
    }

    void draw(int64_t done, uint32_t now) {
        for (auto &[item, each] : box->items) {
            if (each.kind == DialogItem::Progress) showProgress(each, done, total);
            if (each.kind == DialogItem::Static && item > 0) {
                each.text = item == Percentage && total > 0 ? percentage(done) : count(done);
                box->showText(each);
            }
        }
        drawn = now;
        if (!Action::current()) DBIdleFlush();
    }
};

} // namespace

std::unique_ptr<Progress> People::progress(int dialog, int64_t total, bool mayStop) {
    return std::make_unique<Working>(dialog, total, mayStop);
}

} // namespace dialogs
