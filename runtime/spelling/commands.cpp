#include "runtime/spelling/session.h"
#include "runtime/spelling/typing.h"

#include <QTimer>

namespace spelling {
namespace {

constexpr int16_t NoLibrary = 900;

Failure checkSelection(CommandCall &call) {
    return check(*call.window, Scope::Selection);
}
Failure checkRecord(CommandCall &call) {
    return check(*call.window, Scope::Record);
}
Failure checkAllRecords(CommandCall &call) {
    return check(*call.window, Scope::AllRecords);
}
Failure correctWord(CommandCall &call) {
    return check(*call.window, Scope::Word, typedWord().value());
}

bool canCheck(const CommandCall &call) {
    return hasMainDictionary(call.window->document());
}
bool canCorrect(const CommandCall &call) {
    return canCheck(call) && typedWord() && ActiveEdit::host() == call.window;
}
bool canChoose(const CommandCall &) {
    return library();
}
bool canEditWords(const CommandCall &call) {
    return hasUserDictionary(call.window->document());
}

} // namespace

void addSpellingCommands() {
    constexpr uint32_t InText = Needs::Window | Needs::Text, InRecord = Needs::Window | Needs::Browse;
    static const CommandRow rows[] = {
        {Do::CheckSelection, InText | Needs::Selection, {}, canCheck, checkSelection},
        {Do::CheckRecord, InRecord | Needs::Record, Leave::Record, canCheck, checkRecord},
        {Do::CheckAllRecords, InRecord | Needs::Record, Leave::Record, canCheck, checkAllRecords},
        {Do::CorrectWord, InText, {}, canCorrect, correctWord},
        {Do::ChooseDictionaries, InRecord | Needs::Writable, Leave::Stay, canChoose, chooseDictionaries},
        {Do::EditUserDictionary, InRecord, Leave::Stay, canEditWords, editUserDictionary},
    };
    addCommands(rows);
    followTyping();
    if (library()) return;
    QTimer::singleShot(0, Frame::current(), [] { questions().report({NoLibrary, {}, GetString(2055)}); });
}

} // namespace spelling
