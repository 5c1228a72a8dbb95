#include "runtime/shell/indexing.h"

#include "platform/toolbox/events.h"
#include "runtime/dialogs/dialogs.h"
#include "runtime/records/matches.h"
#include "runtime/scripts/scripts.h"

namespace shell {
namespace {

constexpr int Slice = 25, Pause = 10; // milliseconds: whoever begins to type does not notice
constexpr uint32_t AfterInput = 60;   // ticks

} // namespace

Indexing::Indexing() {
    m_timer.setSingleShot(true);
    connect(&m_timer, &QTimer::timeout, this, &Indexing::goOn);
}

void Indexing::idle() {
    if (!m_timer.isActive()) goOn();
}

void Indexing::goOn() {
    const bool busy = documents::Action::current() || dialogs::isDialogUp() || toolbox::isOccupied() ||
                      scripts::state() != scripts::State::Idle;
    if (busy || toolbox::ticksSinceInput() < AfterInput) return;
    if (records::makeWishedIndexes(Slice)) m_timer.start(Pause);
}

} // namespace shell
