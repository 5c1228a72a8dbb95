// File > Recover.
#include "runtime/exchange/filetypes.h"
#include "runtime/transfer/transfer.h"
#include "runtime/upkeep/recovery.h"
#include "runtime/windows/unseen.h"

#include <filesystem>

namespace transfer {
namespace {

constexpr int Texts = 517, Prompt = 30, Report = 29;

std::string chooseDamaged() {
    FileRequest request;
    request.prompt = toQString(GetIndString(Texts, Prompt));
    request.types = {exchange::forDialog(*exchange::fileType(exchange::SolutionType))};
    return questions().file(request) ? request.path.toStdString() : std::string();
}

Text nameOf(const std::string &path) {
    return toText(QString::fromStdString(std::filesystem::path(path).filename()));
}

Failure recover(const std::string &path, bool tells) {
    closeUnseen(path);
    const Answer<upkeep::Recovered> recovered = upkeep::recoverFile(path);
    if (!recovered) return recovered.failure();
    for (const Document *open : openDocuments()) // they may have missed it
        tellChanged({{Change::Items, open->id(), {}, {}}});
    if (tells)
        questions().choose(Report, {nameOf(path), nameOf(recovered->damaged), upkeep::reportOf(*recovered)});
    return {};
}

// Without a solution in front there is nothing to go back to: the next file is asked for, until there is
// none.
Failure recoverCommand(CommandCall &call) {
    const bool script = dialogs::isScriptRunning();
    for (;;) {
        const std::string path = call.file.empty() ? chooseDamaged() : call.file;
        if (path.empty()) return Fail::Stopped;
        const Failure failure = recover(path, call.ask);
        if (script || call.window || !call.file.empty() || failure.code == Fail::Stopped) return failure;
        if (failure) questions().report(failure);
    }
}

} // namespace

Failure recoverAndTell(const std::string &path) {
    return recover(path, true);
}

void addRecoverCommand() {
    static const CommandRow rows[] = {
        {Do::Recover, Needs::Nothing, Leave::Record, nullptr, recoverCommand, nullptr}};
    addCommands(rows);
}

} // namespace transfer
