#include "platform/toolbox/cursors.h"
#include "platform/toolbox/windows.h"

#include <QApplication>
#include <QWidget>
#include <map>

namespace toolbox {

namespace {

struct Entry {
    int kind = ArrowCursor;
    uint32_t deadline = 0; // the tick at which it appears; 0 when it shows
};

constexpr size_t MostEntries = 20;
std::vector<Entry> stack{{}};
size_t frame = 0;
uint32_t frameTick = 0;

std::map<int, std::vector<QCursor>> &pictures() {
    static std::map<int, std::vector<QCursor>> pictures{{ArrowCursor, {Qt::ArrowCursor}},
                                                        {TextCursor, {Qt::IBeamCursor}},
                                                        {CrossCursor, {Qt::CrossCursor}},
                                                        {WaitCursor, {Qt::WaitCursor}}};
    return pictures;
}

// Pointers for pointing belong to the windows that the runtime draws into; busy ones lie over everything.
void apply() {
    const int kind = stack.back().kind;
    const auto &frames = pictures()[kind];
    if (frames.empty()) return;
    const QCursor &cursor = frames[frame % frames.size()];
    if (kind >= StoppableCursor && kind <= 7) {
        if (QGuiApplication::overrideCursor())
            QGuiApplication::changeOverrideCursor(cursor);
        else
            QGuiApplication::setOverrideCursor(cursor);
        return;
    }
    if (QGuiApplication::overrideCursor()) QGuiApplication::restoreOverrideCursor();
    for (const Window *window : Window::list())
        window->widget()->setCursor(cursor);
}

void setTop(int kind, uint32_t delay) {
    Entry &top = stack.back();
    if (top.kind == kind && delay == 0 && top.deadline == 0) return apply();
    if (top.kind != kind) {
        frame = 0;
        frameTick = TickCount();
    }
    top = {kind, delay > 0 ? TickCount() + delay : 0};
    if (delay == 0) apply();
}

} // namespace

void SetCursorFrames(int kind, const std::vector<QCursor> &frames) {
    pictures()[kind] = frames;
}

void CursorPush(int kind, uint32_t delay) {
    if (stack.size() == MostEntries) return;
    stack.push_back(stack.back());
    if (kind != stack.back().kind || delay == 0) setTop(kind, delay); // else it goes on waiting or showing
}

void CursorPushBusy(int kind) {
    CursorPush(kind, kind >= StoppableCursor && kind <= BusyCursor ? 45 : 0);
}

void CursorPop() {
    if (stack.size() == 1) return;
    stack.pop_back();
    if (stack.back().deadline == 0)
        apply();
    else
        CursorIdle();
}

void CursorSetKind(int kind) {
    setTop(kind, 0);
}

int CursorTopKind() {
    return stack.back().kind;
}

void CursorIdle() {
    Entry &top = stack.back();
    const uint32_t now = TickCount();
    if (top.deadline != 0) {
        if (now < top.deadline) return;
        top.deadline = 0;
        frameTick = now;
        return apply();
    }
    const size_t count = pictures()[top.kind].size();
    if (count < 2 || now - frameTick <= 30 / count) return;
    frame = (frame + 1) % count;
    frameTick = now;
    apply();
}

} // namespace toolbox
