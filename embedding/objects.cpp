// Documents, and how objects come into being, are loaded, saved and go.
#include "embedding/object.h"

#include <QFile>
#include <QFileInfo>

using namespace embedding;

TbOleDoc *TbOleNewDoc(QWidget *window, const char *name) {
    if (!window) return nullptr;
    auto *document = new TbOleDoc;
    document->window = window;
    document->file = QString::fromUtf8(name);
    return document;
}

int32_t TbOleDeleteDoc(TbOleDoc *document) {
    if (!document || document->objects) return 0;
    delete document;
    return 1;
}

QWidget *TbOleDocHwnd(TbOleDoc *document) {
    return document ? document->window.data() : nullptr;
}

TbOleObject *TbOleNewObject(TbOleDoc *document, void *refCon, void *userData, int32_t silent) {
    return document ? new TbOleObject(*document, refCon, userData, silent) : nullptr;
}

int32_t TbOleDeleteObject(TbOleObject *object) {
    if (!object) return 0;
    const bool inPlace = TbOleIsInPlaceActive(object);
    object->place = nullptr;
    if (inPlace) object->tell(TbOleMsgInPlaceActive, 0);
    delete object;
    return 0;
}

namespace {

// The largest file that an object can hold: its size is stored in 32 bits, beside a few names.
constexpr qint64 LargestFile = (qint64(1) << 31) - (1 << 16);

Error create(TbOleObject &object, const TbOleInsertRequest &request) {
    if (request.flags & TbOleInsertNew) {
        const ServerRow *row = serverRow(request.type);
        if (!row || !row->isNew) return Error::UnknownKind;
        return object.begin(row->make(object)) ? Error::None : Error::Failed;
    }
    const QFileInfo file(QString::fromUtf8(request.file));
    if (!file.isFile()) return Error::SourceMissing;
    if (request.flags & TbOleInsertLink) {
        object.begin(linkTo(object, file.absoluteFilePath()));
        return object.link()->update();
    }
    if (!(request.flags & TbOleInsertFile)) return Error::Failed;
    QFile source(file.filePath());
    if (source.size() > LargestFile || !source.open(QIODevice::ReadOnly)) return Error::Failed;
    const FileContent content{file.fileName(), source.readAll()};
    if (source.error() != QFile::NoError) return Error::Failed;
    object.begin(makePackage(object));
    return object.server->take(content) ? Error::None : Error::Failed;
}

} // namespace

int32_t TbOleCreateObject(TbOleObject *object, const TbOleInsertRequest *request) {
    if (!object || !request || object->server) return 0;
    object->aspect = request->flags & TbOleInsertAsIcon ? TbOleIcon : TbOleContent;
    if (const Error error = create(*object, *request); error != Error::None) {
        report(error, object, true);
        return 0;
    }
    object->saveIfDirty();
    object->refreshExtent(true);
    return 1;
}

int32_t TbOleLoadFromMemory(TbOleObject *object, const uint8_t *bytes, size_t size,
                            const TbOlePersistData *persist, int32_t aspect) {
    if (!object || !bytes || object->server) return 0;
    object->aspect = aspect == TbOleIcon ? TbOleIcon : TbOleContent;
    std::optional<Storage> storage =
        fromCompoundFile(QByteArray::fromRawData(reinterpret_cast<const char *>(bytes), qsizetype(size)));
    const ServerRow *row = storage ? serverRow(storage->type) : nullptr;
    if (storage && !row) storage->whole = QByteArray(reinterpret_cast<const char *>(bytes), qsizetype(size));
    std::unique_ptr<Server> server = row ? row->make(*object) : makeForeign();
    if (!storage || !server->load(*storage)) {
        report(Error::Failed, object, true);
        return 0;
    }
    object->begin(std::move(server));
    object->storage() = std::move(*storage);
    object->refreshExtent(true);
    if (persist && persist->size == 16 && persist->width > 0 && persist->height > 0) {
        object->extent = {persist->width, persist->height};
        object->extentPending = persist->pendingExtent;
        if (object->server->composes() && object->aspect == TbOleContent)
            object->server->setExtent(object->extent);
    }
    return 1;
}

int32_t TbOleGetObjectInMem(TbOleObject *object, TbOleBlock *bytes) {
    if (bytes) *bytes = {};
    if (!object || !object->server || !bytes) return 0;
    object->saveIfDirty();
    const QByteArray file = toCompoundFile(object->storage());
    if (!file.isEmpty()) *bytes = blockOf(file);
    return bytes->data != nullptr;
}

int32_t TbOleGetPersistData(TbOleObject *object, TbOlePersistData *persist) {
    if (!object || !persist) return 0;
    object->refreshExtent();
    *persist = {16, object->extentPending, object->extent.width(), object->extent.height()};
    return 1;
}

int32_t TbOleSave(TbOleObject *object) {
    return object && object->server && object->store();
}

int32_t TbOleUpdateOpen(TbOleObject *object) {
    return TbOleSave(object);
}

int32_t TbOleClose(TbOleObject *object) {
    if (!object || !object->server) return 0;
    object->endEditing();
    return object->store();
}

void *TbOleGetRefCon(TbOleObject *object) {
    return object ? object->refCon : nullptr;
}

TbOleObject *TbOlePutRefCon(TbOleObject *object, void *value) {
    if (object) object->refCon = value;
    return object;
}

void *TbOleGetUserData(TbOleObject *object) {
    return object ? object->userData : nullptr;
}
QWidget *TbOleObjectHwnd(TbOleObject *object) {
    return object ? object->document.window.data() : nullptr;
}
int32_t TbOleAddRef(TbOleObject *object) {
    return object ? ++object->references : 0;
}
int32_t TbOleRelease(TbOleObject *object) {
    return object ? --object->references : 0;
}
