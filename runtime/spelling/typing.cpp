#include "runtime/spelling/typing.h"

#include "runtime/spelling/session.h"

#include <QMenuBar>
#include <utility>

namespace spelling {
namespace {

const EditRecord *followed = nullptr; // only compared: it may be gone
int32_t checkedTo = 0;                // in that text
struct Misspelled {
    int start = 0, end = 0;
    Text word;
};
std::optional<Misspelled> pending;

void giveSign(int alert) {
    if (alert == AlertVisible && Frame::current()->menuBar()->isVisible())
        Menus::FlashMenuBar(); // once more would keep the person waiting
    else
        SysBeep();
}

// Of the text before the place where the person types.
Text typedText(const EditRecord &edit) {
    return MapText(edit.QTEGetText().substr(0, size_t(edit.QTEGetSelStart())), ToWindows);
}

void checkTyped(const EditRecord &edit, const Text &text, int alert) {
    int32_t start = 0, length = 0;
    if (!library()->spellLastWord(text.data(), int32_t(text.size()), &checkedTo, &start, &length, 0)) return;
    pending = {start, start + length, edit.QTEGetText().substr(size_t(start), size_t(length))};
    giveSign(alert);
}

// The last word of a text has no blank behind it.
void checkEnd(const EditRecord &edit, int alert) {
    if (edit.QTEGetSelEnd() == edit.QTEGetTextLen()) checkTyped(edit, typedText(edit) + ' ', alert);
}

void follow(Typing what) {
    if (!ActiveEdit::text() || ActiveEdit::host()->findMode()) return;
    if (Document *document = ActiveEdit::host()->cursor().document())
        followTyping(*document, *ActiveEdit::text(), what);
    else
        pending.reset();
}

} // namespace

void followTyping(Document &document, const EditRecord &edit, Typing what) {
    if (isChecking() || dialogs::isScriptRunning()) return;
    // Two windows may have a text each; typing goes on in the other one.
    if (std::exchange(followed, &edit) != &edit && what == Typing::Typed) what = Typing::Moved;
    const int alert = settingsOf(document).alertMode;
    if (alert != AlertOff && what == Typing::Typed) tellWithoutDictionary(document);
    if (alert == AlertOff || !useDictionaries(document, false)) return pending.reset();
    switch (what) {
    case Typing::Typed:
        return checkTyped(edit, typedText(edit), alert);
    case Typing::Left:
        return checkEnd(edit, alert);
    case Typing::Moved:
        const Text text = typedText(edit);
        checkedTo = library()->findLastWord(text.data(), int32_t(text.size()), 0);
        pending.reset();
    }
}

void followTyping() {
    ActiveEdit::onTyping(follow);
}

void resumeTyping() {
    pending.reset();
    follow(Typing::Moved);
}

std::optional<std::pair<int, int>> typedWord(const EditRecord *edited) {
    if (!edited || edited != followed || !pending) return {};
    // Scripts may have changed the text meanwhile.
    const auto [start, end, word] = *pending;
    const bool isThere = end <= edited->QTEGetTextLen() &&
                         edited->QTEGetText().compare(size_t(start), size_t(end - start), word) == 0;
    return isThere ? std::optional(std::pair(start, end)) : std::nullopt;
}

} // namespace spelling
