#include "runtime/design/design.h"

#include "runtime/design/layoutmode.h"
#include "runtime/design/objectdialogs.h"
#include "runtime/documents/replacingfile.h"
#include "runtime/scripts/scripts.h"
#include "runtime/transfer/transfer.h"
#include "runtime/windows/unseen.h"

namespace design {
namespace {

Failure newSolution(CommandCall &call) {
    std::string path = call.file;
    if (path.empty()) path = questions().saveFile(GetIndString(8320, 9), "", "Soluzioni (*.TB3)");
    return path.empty() ? Failure(Fail::Stopped) : makeSolution(path);
}

} // namespace

Failure makeFile(const std::string &path) {
    // Made whole beside its name first: a file that is there stays until then.
    ReplacingFile file(path);
    if (Failure failure = file.begin()) return failure;
    const Answer<Document *> made = createDocument(file.path());
    if (!made) return made.failure();
    if (Failure failure = closeDocument(**made)) return failure;
    return file.commit();
}

Failure makeSolution(const std::string &path) {
    closeUnseen(path);
    if (Failure failure = makeFile(path)) return failure;
    const Answer<Document *> document = openDocument(path);
    if (!document) return document.failure();
    scripts::present(**document);
    return {};
}

void install(Frame &frame) {
    static const CommandRow rows[] = {
        {Do::NewSolution, Needs::Nothing, Leave::Record, nullptr, newSolution, nullptr},
        {Do::NewSolutionFromFile, Needs::Nothing, Leave::Record, nullptr, transfer::newSolutionFromFile,
         nullptr},
    };
    addCommands(rows);
    addFieldCommands();
    addRelationshipCommands();
    addValueListCommands();
    addReportCommands();
    addDrawCommands();
    addEmbeddedCommands();
    addVerticalCommands();
    addLayoutCommands();
    addObjectFormatCommands();
    formatObjectTexts();
    addCheckCommands();
    frame.layoutMode = makeLayoutMode;
    setKeys(frame, {"BRWSACCELS", "DRAWACCELS"});
    // The key that duplicates a record duplicates objects here.
    Menus::chosen = [before = Menus::chosen](Command command, bool fromMenu) {
        DocumentWindow *window = frontWindow();
        const bool draws = !fromMenu && window && window->mode() == LayoutMode;
        before(draws && command == Do::DuplicateRecord ? DuplicateObjects : command, fromMenu);
    };
    adjustMenus();
}

} // namespace design
