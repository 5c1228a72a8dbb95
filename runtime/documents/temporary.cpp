// Every open document has a temporary file. They lie in a folder that only this running program uses.
#include "runtime/documents/document_data.h"

#include <QDir>
#include <QTemporaryDir>

namespace documents {
namespace {

std::string temporaryFolder() {
    static std::unique_ptr<QTemporaryDir> folder;
    if (folder && folder->isValid() && QDir(folder->path()).exists()) return folder->path().toStdString();
    const QString name = QStringLiteral("/TBPRO40R-XXXXXX");
    const QString wanted = QString::fromStdString(documentSettings().temporaryFolder);
    if (!wanted.isEmpty()) folder = std::make_unique<QTemporaryDir>(wanted + name);
    if (!folder || !folder->isValid()) folder = std::make_unique<QTemporaryDir>(QDir::tempPath() + name);
    return folder->isValid() ? folder->path().toStdString() : std::string();
}

} // namespace

Failure createTemporary(DocumentData &data) {
    static int count = 0;
    const std::string folder = temporaryFolder();
    if (folder.empty()) return {801, {}, titleOf(data.path)};
    data.temporaryPath = folder + "/" + std::to_string(++count) + ".TMP";
    return DBCreateFile(data.temporary, data.temporaryPath, ProgramVersion)
               ? Failure()
               : engineFailure(titleOf(data.path));
}

void removeTemporary(DocumentData &data) {
    data.temporary = FileSlot();
    if (!data.temporaryPath.empty()) engine::removeFile(data.temporaryPath);
}

} // namespace documents
