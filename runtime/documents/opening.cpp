// Making, opening and closing files.
#include "runtime/documents/document_data.h"
#include "runtime/documents/records.h"

#include <QFileInfo>

namespace documents {
namespace {

const Bytes RecordCountKey = Key({FileInformation, 4}), CreatorVersionKey = Key({FileInformation, 5}),
            VersionKey = Key({FileInformation, 8}), FormatsKey = Key({FileInformation, 13}),
            NamesKey = Key({FileInformation, 16});

// One path for each file, whatever way leads to it. A file that is still to be made has its folder only.
std::string uniquePath(const std::string &path) {
    const QFileInfo info(QString::fromStdString(path));
    if (const QString known = info.canonicalFilePath(); !known.isEmpty()) return known.toStdString();
    const QString folder = QFileInfo(info.absolutePath()).canonicalFilePath();
    return (folder.isEmpty() ? info.absoluteFilePath() : folder + "/" + info.fileName()).toStdString();
}

Document *openAlready(const std::string &path) {
    for (Document *document : openDocuments())
        if (document->path() == path) return document;
    return nullptr;
}

// What every file has from the beginning. [k][] makes an empty sub-tree.
bool writeStructure(FileSlot &file, const IntlFormats &formats, const IntlNames &names) {
    const Bytes empty(1, '\0');
    bool good = DBPutKey(file, RootMarkerKey);
    for (const auto &key :
         {Key({LayoutKeys, 5}), Key({IndexKeys}), Key({RecordData}), Key({FieldCatalogue, 5}),
          Key({FieldCatalogue, 1}), Key({FindRequests, 5}), Key({SortSpecification}), Key({ImportOrder}),
          Key({ExportOrder, 1}), Key({ScriptKeys, 3}), Key({ScriptKeys, 5}), Key({AccessPrivileges, 5, 5})})
        good = good && DBPutKey(file, key + empty);
    return good && DBPut(file, Key({FileInformation, 1}), Key({0})) &&
           DBPutLongValue(file, RecordCountKey, 0) && DBPut(file, CreatorVersionKey, ProgramVersion) &&
           DBPutRecord(file, Key({FileInformation, 6}), WindowStateRecord()) &&
           DBPutRecord(file, Key({FileInformation, 24}), DocumentPrefs()) &&
           DBPutRecord(file, FormatsKey, formats) && DBPutRecord(file, NamesKey, names) &&
           DBPut(file, Key({FileInformation, 253}), CurrentDateTimeText(DateType, formats));
}

Failure writeNewFile(DocumentData &data) {
    Action action;
    action.join(data.file);
    data.formats = SystemFormats();
    data.formats.fileCopy = true;
    data.names = SystemNames();
    if (!writeStructure(data.file, data.formats, data.names)) return engineFailure(titleOf(data.path));
    return action.commit();
}

void readFormats(DocumentData &data) {
    if (!DBGetRecord(data.file, FormatsKey, data.formats)) data.formats = SystemFormats();
    if (!DBGetRecord(data.file, NamesKey, data.names)) data.names = SystemNames();
}

Document *announce(std::unique_ptr<DocumentData> data) {
    Document &document = OpenFiles::add(std::move(data));
    tellOpened(document);
    return &document;
}

} // namespace

Answer<Document *> createDocument(const std::string &path) {
    auto data = std::make_unique<DocumentData>();
    data->path = uniquePath(path);
    const Text title = titleOf(path);
    if (!DBCreateFile(data->file, data->path, ProgramVersion)) return engineFailure(title);
    Failure failure = writeNewFile(*data);
    if (!failure) failure = createTemporary(*data);
    if (failure) {
        data->file = FileSlot();
        engine::removeFile(data->path);
        return failure;
    }
    return announce(std::move(data));
}

Answer<Document *> openDocument(const std::string &path, const OpenOptions &options) {
    auto data = std::make_unique<DocumentData>();
    data->path = uniquePath(path);
    if (Document *open = openAlready(data->path)) return open;
    const Text title = titleOf(path);
    data->readOnly = options.readOnly;
    if (!DBOpenFile(data->file, data->path, options.readOnly)) {
        data->readOnly = true;
        const Failure failure = engineFailure(title);
        if (options.readOnly || !DBOpenFile(data->file, data->path, true)) return failure;
    }
    readFormats(*data);
    if (Failure failure = createTemporary(*data)) return failure;
    return announce(std::move(data));
}

Failure closeDocument(Document &document) {
    tellClosing(document);
    DocumentData &data = OpenFiles::data(document);
    const Text title = document.title();
    removeTemporary(data);
    Failure failure;
    if (!data.readOnly && engine::flush(data.file.cursor) != engine::kOk) failure = engineFailure(title);
    OpenFiles::remove(document);
    return failure;
}

} // namespace documents
