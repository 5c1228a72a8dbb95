// File > Save a copy.
#include "runtime/dialogs/names.h"
#include "runtime/exchange/filetypes.h"
#include "runtime/transfer/transfer.h"
#include "runtime/upkeep/copies.h"
#include "runtime/windows/unseen.h"

#include <QFileInfo>
#include <filesystem>

namespace transfer {
using upkeep::CopyKind;
namespace {

constexpr int Texts = 17, CloneSuffix = 4, Prompt = 5, CopySuffix = 6, FirstKindName = 2014;
constexpr int KindMenu = 1138, LittleRoom = 6928;

CopyKind usualKind = CopyKind::AsItIs; // as it was chosen last

bool choose(const Document &document, std::string &path, CopyKind &kind) {
    FileRequest request;
    request.save = true;
    request.prompt = toQString(GetIndString(Texts, Prompt));
    request.types = {exchange::forDialog(*exchange::fileType(exchange::SolutionType))};
    FileRequest::Extra kinds{KindMenu, toQString(GetIndString(Texts, 7)), {}, int(kind)};
    for (int i = 0; i < 3; ++i) {
        kinds.choices.push_back(toQString(GetString(FirstKindName + i)));
        const Text suffix = GetIndString(Texts, i == int(CopyKind::Clone) ? CloneSuffix : CopySuffix);
        const std::string free = dialogs::uniqueFile(document.path(), suffix);
        kinds.names.push_back(QFileInfo(QString::fromStdString(free)).fileName());
    }
    request.path = QString::fromStdString(std::filesystem::path(document.path()).parent_path()) + '/' +
                   kinds.names[size_t(kind)];
    request.extras = {kinds};
    if (!questions().file(request)) return false;
    path = request.path.toStdString();
    kind = CopyKind(request.extras[0].value);
    return true;
}

// The person may go on all the same; a script that captures errors may not.
Failure checkRoom(const Document &document, const std::string &path, CopyKind kind) {
    if (upkeep::hasRoomForCopy(document, path, kind)) return {};
    if (dialogs::isScriptRunning() && dialogs::doesScriptHearErrors()) return Fail::DiskFull;
    return questions().choose(LittleRoom) == 1 ? Failure() : Fail::Stopped;
}

Failure saveCopyCommand(CommandCall &call) {
    Document &document = call.window->document();
    if (call.options & Step::HasFile && call.file.empty()) return Fail::NoFile; // nor its folder
    if (Failure failure = makeAlone(document)) return failure;
    CopyKind kind = usualKind;
    std::string path = call.file;
    if (!path.empty()) {
        kind = CopyKind(std::min<uint8_t>(call.name.empty() ? 0 : uint8_t(call.name[0]), 2));
    } else if (!choose(document, path, kind)) {
        return Fail::Stopped;
    }
    // The next copy may be a backup in the place of a former one: it has to hold the records.
    usualKind = kind == CopyKind::Clone ? CopyKind::AsItIs : kind;
    if (Failure failure = checkRoom(document, path, kind)) return failure;
    closeUnseen(path);
    return upkeep::saveCopy(document, path, kind);
}

} // namespace

static bool maySee(const CommandCall &call) {
    return call.window->access() != NoAccess;
}

void addCopyCommands() {
    static const CommandRow rows[] = {
        {Do::SaveCopy, Needs::Window, Leave::Record, maySee, saveCopyCommand, nullptr}};
    addCommands(rows);
}

} // namespace transfer
