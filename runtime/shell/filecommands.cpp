// Passwords, and what the program tells about itself.
#include "runtime/shell/shell.h"

#include "runtime/documents/rights.h"
#include "runtime/documents/sharedfiles.h"
#include "runtime/scripts/scripts.h"

namespace shell {
namespace {

bool mayChangePassword(const CommandCall &call) {
    return !call.window->document().readOnly() && hasPassword(call.window->document());
}

Failure changePasswordCommand(CommandCall &call) {
    enum { OK = 1, Old = 3, New = 4, Again = 5 };
    const int id = call.window->document().id();
    const Answer<KeyLock> lock = lockKey(call.window->document(), at::Rights, Fail::PasswordsInUse);
    if (!lock) return lock.failure();
    dialogs::Dialog dialog(526);
    for (const int item : {Old, New, Again})
        dialog.setMaxLength(item, 31);
    for (int hit = 0; (hit = dialog.next()) != 2;) {
        Document *document = documentById(id);
        if (hit != OK || !document) continue;
        Failure failure{3851, {}, {}};
        if (dialog.text(New) == dialog.text(Again))
            failure = changePassword(*document, dialog.text(Old), dialog.text(New));
        if (!failure) return {};
        questions().report(failure);
        dialog.selectText(
            failure.code == Fail::PasswordsDiffer && dialog.text(New) != dialog.text(Again) ? New : Old);
    }
    return Fail::Stopped;
}

// A solution tells about itself and helps by scripts; the program knows their names. They are the main
// solution's, else of the file in use.
struct SolutionScript {
    Document *document = nullptr;
    Bytes key;
};
SolutionScript solutionScript(size_t place, const CommandCall &call) {
    const Text settings = GetResource("TBKY", 1024);
    if (settings.size() <= place) return {};
    const Text name = settings.substr(place + 1, uint8_t(settings[place]));
    if (name.empty()) return {};
    std::vector<Document *> asked;
    for (Document *document : openDocuments())
        if (windowOf(*document) && isMainSolution(*document)) asked.push_back(document);
    if (call.window) asked.push_back(&call.window->document());
    for (Document *document : asked)
        if (Bytes key = scriptByName(*document, name); !key.empty()) return {document, std::move(key)};
    return {};
}
constexpr size_t AboutScript = 42, HelpScript = 50;

bool hasHelp(const CommandCall &call) {
    return solutionScript(HelpScript, call).document != nullptr;
}

Failure help(CommandCall &call) {
    const SolutionScript script = solutionScript(HelpScript, call);
    return scripts::startScript(*script.document, script.key);
}

void showHelp() { // in the menu only where there is some
    Menu *menu = Menus::GetMHandle(Do::HelpMenu);
    if (menu) menu->hideItem(Do::Help.item, !hasHelp(frontCall()));
}

Failure about(CommandCall &call) {
    const SolutionScript script = solutionScript(AboutScript, call);
    if (script.document) return scripts::startScript(*script.document, script.key);
    dialogs::Dialog dialog(2053, {GetString(2052)});
    dialog.next();
    return {};
}

} // namespace

void addFileCommands() {
    using namespace Needs;
    static const CommandRow rows[] = {
        {Do::ChangePassword, Needs::Window, Leave::Stay, mayChangePassword, changePasswordCommand, nullptr},
        {Do::Help, Nothing, Leave::Stay, hasHelp, help, nullptr},
        {Do::About, Nothing, {}, nullptr, about, nullptr},
    };
    addCommands(rows);
    onAdjust(showHelp);
}

} // namespace shell
