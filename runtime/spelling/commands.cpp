#include "runtime/spelling/dictionaries.h"
#include "runtime/spelling/fieldwalk.h"
#include "runtime/spelling/typing.h"

#include <QTimer>

namespace spelling {
namespace {

constexpr int16_t NoLibrary = 900;

template <Scope scope, bool allRecords = false> Failure checkFields(CommandCall &call) {
    if (call.window->access() == NoAccess) return Fail::NoAccess;
    FieldWalk fields(*call.window, allRecords);
    const Failure failure = check(*call.window, scope, fields);
    if (!failure) resumeTyping();
    return failure;
}
template <Scope scope> bool mayCheck(const CommandCall &call) {
    return canCheck(call.window->document(), scope,
                    ActiveEdit::host() == call.window ? ActiveEdit::text() : nullptr);
}
bool canChoose(const CommandCall &) {
    return library();
}
bool canEditWords(const CommandCall &call) {
    return hasUserDictionary(call.window->document());
}

// In layout mode its texts are checked.
void nameCheck() {
    constexpr int Words = 0, OfRecord = 16, OfLayout = 17;
    Menu *menu = Menus::GetMHandle(Do::SpellingMenu);
    if (!menu) return;
    DocumentWindow *window = frontWindow();
    const bool draws = window && window->mode() == LayoutMode;
    menu->setItemText(Do::CheckRecord.item, toQString(GetIndString(Words, draws ? OfLayout : OfRecord)));
}

} // namespace

void addSpellingCommands() {
    constexpr uint32_t InText = Needs::Window | Needs::Text, InRecord = Needs::Window | Needs::Browse;
    static const CommandRow rows[] = {
        {Do::CheckSelection,
         InText | Needs::Selection,
         {},
         mayCheck<Scope::Selection>,
         checkFields<Scope::Selection>},
        {Do::CheckRecord, InRecord | Needs::Record, Leave::Record, mayCheck<Scope::All>,
         checkFields<Scope::All>},
        {Do::CheckAllRecords, InRecord | Needs::Record, Leave::Record, mayCheck<Scope::All>,
         checkFields<Scope::All, true>},
        {Do::CorrectWord, InText, {}, mayCheck<Scope::Word>, checkFields<Scope::Word>},
        {Do::ChooseDictionaries, InRecord | Needs::Writable, Leave::Stay, canChoose, chooseDictionaries},
        {Do::EditUserDictionary, InRecord, Leave::Stay, canEditWords, editUserDictionary},
    };
    addCommands(rows);
    onAdjust(nameCheck);
    followTyping();
    if (library()) return;
    QTimer::singleShot(0, Frame::current(), [] { questions().report({NoLibrary, {}, GetString(2055)}); });
}

} // namespace spelling
