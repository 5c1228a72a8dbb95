// Files that are damaged and do not take what is to be stored before they close.
#include "runtime/scripts/engine.h"

namespace scripts {

Failure leaveToClose() {
    const uint32_t failures = engine::failures();
    const bool isStored = ActiveEdit::leave(Leave::Stay);
    const std::vector<int> closing = Engine::one().closingScripts;
    const bool isLeft = isStored && ActiveEdit::leave(Leave::Record);
    Engine::one().closingScripts = closing; // only what was typed is work behind a closing script
    if (isLeft) return {};
    const bool isDamaged = engine::failures() != failures && engine::lastError() == engine::kDamaged;
    if (!isDamaged || !ActiveEdit::isActive()) return Fail::Stopped;
    return closeDamaged(*ActiveEdit::record()->document(), Fail::FileDamaged);
}

Failure closeDamaged(Document &document, const Failure &failure) {
    constexpr int Offer = 6932, Recover = 1, Close = 2;
    const bool isDamaged = failure.code == Fail::FileDamaged || failure.code == Fail::NoSolution;
    if (!isDamaged || dialogs::isScriptRunning()) return failure;
    const int id = document.id();
    const int chosen = questions().choose(Offer, {document.title()});
    if (chosen != Recover && chosen != Close) return Fail::Stopped;
    if (documentById(id) != &document) return {};
    if (ActiveEdit::isActive()) ActiveEdit::revert();
    CommandCall call;
    call.file = document.path();
    closeDocument(document, true);
    return chosen == Recover ? perform(Do::Recover, call) : Failure();
}

} // namespace scripts
