// The mouse pointer of the program. What is on top of a stack shows; long operations push a busy pointer and
// pop it at their end, so that they can call each other.
#pragma once

#include <QCursor>
#include <cstdint>
#include <vector>

namespace toolbox {

enum CursorKind {
    ArrowCursor = 0,
    TextCursor = 1,
    CrossCursor = 2,
    StoppableCursor = 3,
    WaitCursor = 4,
    BusyCursor = 5
};

// Kinds 0, 1, 2 and 4 are there from the start. Several pictures are shown one after another.
void SetCursorFrames(int kind, const std::vector<QCursor> &frames);

void CursorPush(int kind, uint32_t delay = 0); // shown after so many ticks, if it is still on top then
void CursorPushBusy(int kind);                 // after 45 ticks for kinds 3 to 5, at once for others
void CursorPop();
void CursorSetKind(int kind); // replaces the top
int CursorTopKind();
void CursorIdle(); // delayed pointers appear, those with several pictures move. UserAbortRequested calls it

} // namespace toolbox
