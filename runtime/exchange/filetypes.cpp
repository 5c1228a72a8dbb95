#include "runtime/exchange/filetypes.h"

#include "platform/resources/resources.h"

#include <QFileInfo>
#include <algorithm>

namespace exchange {
namespace {

// Their names are the items of a list, in this order.
constexpr int TypeNames = 3998;
constexpr FileType Types[] = {
    {"TABS", "tab txt"},
    {"COMS", "csv"},
    {"SYLK", "slk"},
    {"DBF ", "dbf", false, true, DosSet}, // a translator reads it
    {"DIF ", "dif", true, true, WindowsSet},
    {"WKS ", "wk1 wks", true, true, WorksheetSet},
    {"BASC", "bas"},
    {"MRGE", "mer csv"},
    {"HTML", "htm html", false},
    {"TBPR", "TB3 tb3 tb"},
};

} // namespace

std::span<const FileType> fileTypes() {
    return Types;
}

const FileType *fileType(std::string_view code) {
    const auto *type = std::ranges::find(Types, code, &FileType::code);
    return type == std::end(Types) ? nullptr : type;
}

std::string_view typeOfName(const std::string &path, std::string_view chosen) {
    const QString ending = QFileInfo(QString::fromStdString(path)).suffix().toLower();
    const auto has = [&](const FileType &type) {
        return QString::fromUtf8(type.endings.data(), qsizetype(type.endings.size())).split(' ').contains(ending);
    };
    const FileType *known = fileType(chosen);
    if (ending.isEmpty() || (ending == "txt" && !chosen.empty()) || (known && has(*known))) return chosen;
    const auto *meant = std::ranges::find_if(Types, [&](const FileType &type) { return type.canWrite && has(type); });
    return meant == std::end(Types) ? chosen : meant->code;
}

Text fileTypeName(const FileType &type) {
    return resources::GetIndString(TypeNames, int(&type - Types) + 1);
}

FileRequest::Type forDialog(const FileType &type) {
    const QStringList endings = QString::fromUtf8(type.endings.data(), qsizetype(type.endings.size())).split(' ');
    return {toQString(fileTypeName(type)), "*." + endings.join(" *.")};
}

} // namespace exchange
