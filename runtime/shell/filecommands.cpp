// Passwords, and what the program tells about itself.
#include "runtime/shell/shell.h"

#include "runtime/documents/rights.h"

namespace shell {
namespace {

bool hasPassword(const CommandCall &call) {
    return !passwords(call.window->document()).empty();
}

Failure changePasswordCommand(CommandCall &call) {
    enum { OK = 1, Old = 3, New = 4, Again = 5 };
    const int id = call.window->document().id();
    dialogs::Dialog dialog(526);
    for (const int item : {Old, New, Again}) dialog.setMaxLength(item, 31);
    for (int hit = 0; (hit = dialog.next()) != 2;) {
        Document *document = documentById(id);
        if (hit != OK || !document) continue;
        Failure failure{3851, {}, {}};
        if (dialog.text(New) == dialog.text(Again))
            failure = changePassword(*document, dialog.text(Old), dialog.text(New));
        if (!failure) return {};
        questions().report(failure);
        dialog.selectText(failure.code == Fail::PasswordsDiffer && dialog.text(New) != dialog.text(Again) ? New : Old);
    }
    return Fail::Stopped;
}

Failure about(CommandCall &) {
    dialogs::Dialog dialog(2053, {GetString(2052)});
    dialog.next();
    return {};
}

} // namespace

void addFileCommands() {
    using namespace Needs;
    static const CommandRow rows[] = {
        {Do::ChangePassword, Needs::Window | Writable, Leave::Stay, hasPassword, changePasswordCommand, nullptr},
        {Do::About, Nothing, {}, nullptr, about, nullptr},
    };
    addCommands(rows);
}

} // namespace shell
