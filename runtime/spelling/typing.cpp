#include "runtime/spelling/typing.h"

#include "runtime/spelling/session.h"

#include <QMenuBar>

namespace spelling {
namespace {

int32_t checkedTo = 0; // in the text that is being edited
std::optional<std::pair<int, int>> pending;

void giveSign(int alert) {
    if (alert == AlertVisible && Frame::current()->menuBar()->isVisible())
        Menus::FlashMenuBar(); // once more would keep the person waiting
    else
        SysBeep();
}

// Of the text before the place where the person types.
Text typedText() {
    const EditRecord &edit = *ActiveEdit::text();
    return MapText(edit.QTEGetText().substr(0, size_t(edit.QTEGetSelStart())), ToWindows);
}

void checkTyped(const Text &text, int alert) {
    int32_t start = 0, length = 0;
    if (!library()->spellLastWord(text.data(), int32_t(text.size()), &checkedTo, &start, &length, 0)) return;
    pending = {start, start + length};
    giveSign(alert);
}

// The last word of a text has no blank behind it.
void checkEnd(int alert) {
    if (ActiveEdit::text()->QTEGetSelEnd() == ActiveEdit::text()->QTEGetTextLen())
        checkTyped(typedText() + ' ', alert);
    pending.reset();
}

void follow(Typing what) {
    if (isChecking() || dialogs::isScriptRunning() || !ActiveEdit::text() ||
        ActiveEdit::host()->findMode())
        return;
    Document *document = ActiveEdit::host()->cursor().document();
    const int alert = document ? settingsOf(*document).alertMode : int(AlertOff);
    if (alert == AlertOff || !useDictionaries(*document, false)) return pending.reset();
    switch (what) {
    case Typing::Typed:
        return checkTyped(typedText(), alert);
    case Typing::Left:
        return checkEnd(alert);
    case Typing::Moved:
        const Text text = typedText();
        checkedTo = library()->findLastWord(text.data(), int32_t(text.size()), 0);
        pending.reset();
    }
}

} // namespace

void followTyping() {
    ActiveEdit::onTyping(follow);
}

void resumeTyping() {
    pending.reset();
    follow(Typing::Moved);
}

std::optional<std::pair<int, int>> typedWord() {
    return ActiveEdit::text() ? pending : std::nullopt;
}

} // namespace spelling
