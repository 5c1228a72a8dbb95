#include "runtime/shell/indexing.h"

#include "platform/toolbox/events.h"
#include "runtime/dialogs/dialogs.h"
#include "runtime/records/matches.h"
#include "runtime/scripts/scripts.h"

#include <QApplication>
#include <QEvent>

namespace shell {
namespace {

constexpr int Slice = 25, Pause = 10; // milliseconds: whoever begins to type does not notice
constexpr uint32_t AfterInput = 60;   // ticks

} // namespace

Indexing::Indexing() {
    m_timer.setSingleShot(true);
    connect(&m_timer, &QTimer::timeout, this, &Indexing::goOn);
    qApp->installEventFilter(this);
}

bool Indexing::eventFilter(QObject *, QEvent *event) {
    switch (event->type()) {
    case QEvent::KeyPress:
    case QEvent::MouseButtonPress:
    case QEvent::Wheel:
        m_lastInput = toolbox::TickCount();
        break;
    default:
        break;
    }
    return false;
}

void Indexing::idle() {
    if (!m_timer.isActive()) goOn();
}

void Indexing::goOn() {
    const bool busy = documents::Action::current() || dialogs::isDialogUp() || toolbox::isOccupied() ||
                      scripts::state() != scripts::State::Idle;
    if (busy || toolbox::TickCount() - m_lastInput < AfterInput) return;
    if (records::makeWishedIndexes(Slice)) m_timer.start(Pause);
}

} // namespace shell
