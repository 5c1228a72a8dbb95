#include "runtime/exchange/filetypes.h"

#include "platform/resources/resources.h"
#include "runtime/exchange/infile.h"
#include "runtime/exchange/outfile.h"

#include <QFileInfo>
#include <algorithm>

namespace exchange {
namespace {

// Their names are the items of a list, in this order.
constexpr int TypeNames = 3998;
constexpr FileType Types[] = {
    {.code = "TABS", .endings = "tab txt", .read = openTabbed, .write = tabWriter, .isText = true},
    {.code = "COMS", .endings = "csv", .read = openCommas, .write = commaWriter, .isText = true},
    {.code = "SYLK",
     .endings = "slk",
     .read = openSylk,
     .write = sylkWriter,
     .takesRepetitions = false,
     .asksFormats = false},
    {.code = "DBF ", // a translator reads it
     .endings = "dbf",
     .write = dbfWriter,
     .ownSet = DosSet,
     .takesRepetitions = false,
     .asksCharacters = false,
     .asksFormats = false},
    {.code = "DIF ",
     .endings = "dif",
     .read = openDif,
     .write = difWriter,
     .ownSet = WindowsSet,
     .asksFormats = false},
    {.code = "WKS ",
     .endings = "wk1 wks",
     .read = openWorksheet,
     .write = worksheetWriter,
     .ownSet = WorksheetSet,
     .takesRepetitions = false},
    {.code = "BASC", .endings = "bas", .read = openCommas, .write = basicWriter, .isText = true},
    {.code = "MRGE", .endings = "mer csv", .read = openMerge, .write = mergeWriter, .isText = true},
    {.code = "HTML", .endings = "htm html", .write = htmlWriter, .asksCharacters = false},
    {.code = SolutionType,
     .endings = "TB3 tb3 tb",
     .read = openSolution,
     .write = solutionWriter,
     .asksCharacters = false,
     .asksFormats = false},
};

} // namespace

std::span<const FileType> fileTypes() {
    return Types;
}

const FileType *fileType(std::string_view code) {
    const auto *type = std::ranges::find(Types, code, &FileType::code);
    return type == std::end(Types) ? nullptr : type;
}

bool FileType::hasEnding(const std::string &ending) const {
    return (' ' + std::string(endings) + ' ').find(' ' + ending + ' ') != std::string::npos;
}

std::string_view typeOfName(const std::string &path, std::string_view chosen) {
    const std::string ending = QFileInfo(QString::fromStdString(path)).suffix().toLower().toStdString();
    const FileType *known = fileType(chosen);
    if (ending.empty() || (ending == "txt" && !chosen.empty()) || (known && known->hasEnding(ending)))
        return chosen;
    const auto *meant = std::ranges::find_if(
        Types, [&](const FileType &type) { return type.write && type.hasEnding(ending); });
    return meant == std::end(Types) ? chosen : meant->code;
}

Text fileTypeName(const FileType &type) {
    return resources::GetIndString(TypeNames, int(&type - Types) + 1);
}

FileRequest::Type forDialog(const FileType &type) {
    const QStringList endings =
        QString::fromUtf8(type.endings.data(), qsizetype(type.endings.size())).split(' ');
    return {toQString(fileTypeName(type)), "*." + endings.join(" *.")};
}

} // namespace exchange
