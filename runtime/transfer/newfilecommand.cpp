// A solution made of a file of another kind: its columns become fields, its rows records.
#include "runtime/dialogs/names.h"
#include "runtime/documents/replacingfile.h"
#include "runtime/exchange/newsolution.h"
#include "runtime/transfer/importing.h"
#include "runtime/windows/unseen.h"

#include <filesystem>

namespace transfer {
namespace {

constexpr int ProgressText = 1310, NewFileTexts = 8320, NewFilePrompt = 9, NamesQuestion = 1524;

std::string askName(const std::string &source) {
    const std::string proposed =
        dialogs::uniqueFile(std::filesystem::path(source).replace_extension(".TB3"), {});
    return questions().saveFile(GetIndString(NewFileTexts, NewFilePrompt), proposed, "Soluzioni (*.TB3)");
}

} // namespace

Failure newSolutionFromFile(CommandCall &) {
    ImportSource source;
    source.type = exchange::AnyType;
    if (!chooseFile(source)) return Fail::Stopped;
    recognize(source, exchange::Utf8Set);
    if (Failure failure = source.open()) return failure;
    const std::string path = askName(source.options.path);
    if (path.empty()) return Fail::Stopped;

    const bool namesFirst =
        !source.hasNames() && exchange::mayBeNames(source.headings) && questions().choose(NamesQuestion) == 1;

    if (!isSameFile(path, source.options.path)) closeUnseen(path); // else it is read
    exchange::Filled filled;
    {
        const auto progress = questions().progress(ProgressText, exchange::ProgressSteps, true);
        const exchange::FillOptions options{
            .automatic = false, .progress = progress.get(), .namesFirst = namesFirst};
        if (Failure failure = exchange::makeSolution(*source.rows, path, options, filled)) return failure;
    }
    source.rows.reset(); // another solution is closed again
    const Answer<Document *> document = openDocument(path);
    if (!document) return document.failure();
    scripts::present(**document);
    tellLosses(importText(40, filled.added), lossesOf(**document, filled));
    return {};
}

} // namespace transfer
