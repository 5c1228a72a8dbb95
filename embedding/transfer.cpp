// Objects and the host's data on the clipboard and in drags.
#include "embedding/transfer.h"

#include "embedding/object.h"

#include <QBuffer>
#include <QClipboard>
#include <QDrag>
#include <QDropEvent>
#include <QGuiApplication>
#include <QMimeData>
#include <QUrl>
#include <QtEndian>

using namespace embedding;

struct TbOleDataObj {
    static constexpr size_t Most = 32;
    struct Entry {
        QString format;
        std::optional<QByteArray> bytes; // nothing: made when somebody wants them
    };
    std::vector<Entry> entries;
    TbOleRender render;
    void *value;

    Entry *find(const QString &format) {
        for (Entry &entry : entries) {
            if (entry.format == format) return &entry;
        }
        return nullptr;
    }
    bool set(const QString &format, std::optional<QByteArray> bytes) {
        if (Entry *entry = find(format)) {
            entry->bytes = std::move(bytes);
            return true;
        }
        if (entries.size() == Most) return false;
        entries.push_back({format, std::move(bytes)});
        return true;
    }
    // A format that cannot be made stays, and may be made later.
    QByteArray get(const QString &format) {
        Entry *entry = find(format);
        if (entry && !entry->bytes && render && render(this, format.toUtf8().constData(), value))
            entry = find(format);
        return entry ? entry->bytes.value_or(QByteArray()) : QByteArray();
    }
};

namespace {

constexpr auto ObjectFormat = TbOleEmbeddedObject, DescriptorFormat = TbOleObjectDescriptor,
               FilesFormat = TbOleFiles;

// What Qt asks for, from the host's data. It lives as long as the clipboard or the drag wants it.
class Offered : public QMimeData {
public:
    explicit Offered(std::shared_ptr<TbOleDataObj> data) : m_data(std::move(data)) {}
    QStringList formats() const override {
        QStringList all;
        for (const TbOleDataObj::Entry &entry : m_data->entries)
            all << entry.format;
        return all;
    }
    bool hasFormat(const QString &format) const override { return m_data->find(format); }

protected:
    QVariant retrieveData(const QString &format, QMetaType) const override { return m_data->get(format); }

private:
    std::shared_ptr<TbOleDataObj> m_data;
};

std::weak_ptr<TbOleDataObj> onClipboard;

constexpr qsizetype DescriptorNames = 28; // begin there

// Kind, aspect and size of an object, and the names of its kind and source.
QByteArray descriptorOf(const TbOleClass &type, int32_t aspect, QSize size, const QByteArray &kind,
                        const QByteArray &source) {
    QByteArray bytes(reinterpret_cast<const char *>(type.bytes), 16);
    for (const int32_t value : {aspect, int32_t(size.width()), int32_t(size.height())}) {
        const int32_t little = qToLittleEndian(value);
        bytes.append(reinterpret_cast<const char *>(&little), 4);
    }
    return bytes + kind + '\0' + (source.isEmpty() ? kind : source) + '\0';
}

// The object in the document: the descriptor tells which host's file it comes from, or only its title.
QByteArray objectFor(const TbOleDoc &document, const QMimeData &data, const QString &format) {
    const QByteArray bytes = data.data(format);
    std::optional<Storage> storage = fromCompoundFile(bytes);
    if (!storage || !(storage->type == LinkType)) return bytes;
    const QString source =
        QString::fromUtf8(data.data(DescriptorFormat).mid(DescriptorNames).split('\0').value(1));
    return toCompoundFile(
        movedLink(std::move(*storage), source.startsWith('/') ? source : QString(), document.file));
}

const QMimeData *orClipboard(const QMimeData *data) {
    return data ? data : clipboardData();
}

QString fileOf(const QMimeData &data) {
    const QList<QUrl> urls = data.urls();
    return urls.isEmpty() ? QString() : urls.first().toLocalFile();
}

bool fill(TbOleDataObj &data, TbOleObject &object) {
    TbOleBlock bytes, picture;
    if (!TbOleGetObjectInMem(&object, &bytes)) return false;
    const auto take = [](const TbOleBlock &block) {
        const QByteArray taken(reinterpret_cast<const char *>(block.data), qsizetype(block.size));
        free(block.data);
        return taken;
    };
    bool whole =
        data.set(ObjectFormat, take(bytes)) &&
        data.set(DescriptorFormat, descriptorOf(object.type(), object.aspect, object.extent,
                                                object.kind().toUtf8(), object.document.file.toUtf8()));
    if (TbOleCopyData(&object, "image/png", nullptr, &picture)) data.set("image/png", take(picture));
    return whole;
}

} // namespace

namespace embedding {

const QMimeData *clipboardData() {
    const QMimeData *data = QGuiApplication::clipboard()->mimeData();
    return data && !data->formats().isEmpty() ? data : nullptr;
}

void keepClipboard() {
    const std::shared_ptr<TbOleDataObj> data = onClipboard.lock();
    if (!data) return;
    auto *kept = new QMimeData;
    for (size_t i = 0; i < data->entries.size(); ++i) {
        const QString format = data->entries[i].format;
        kept->setData(format, data->get(format));
    }
    QGuiApplication::clipboard()->setMimeData(kept);
}

} // namespace embedding

TbOleDataObj *TbOleNewDataObj(TbOleRender render, void *value) {
    return new TbOleDataObj{{}, render, value};
}

int32_t TbOleDeleteDataObj(TbOleDataObj *data) {
    delete data;
    return data != nullptr;
}

int32_t TbOleSetData(TbOleDataObj *data, const char *format, const void *bytes, size_t size) {
    if (!data || !format) return 0;
    std::optional<QByteArray> copy;
    if (bytes) copy.emplace(static_cast<const char *>(bytes), qsizetype(size));
    return data->set(QString::fromUtf8(format), std::move(copy));
}

int32_t TbOleSetOleData(TbOleDataObj *data, TbOleObject *object) {
    if (!data || !object || !object->server) return 0;
    if (fill(*data, *object)) return 1;
    report(Error::Failed, object, true);
    return 0;
}

int32_t TbOleSetClipboard(TbOleObject *object, TbOleRender render, void *value) {
    QGuiApplication::clipboard()->clear();
    if (!object) return 1;
    const auto data = std::make_shared<TbOleDataObj>(TbOleDataObj{{}, render, value});
    if (!TbOleSetOleData(data.get(), object)) return 0;
    onClipboard = data;
    QGuiApplication::clipboard()->setMimeData(new Offered(data));
    return 1;
}

int32_t TbOleQueryGetData(const QMimeData *from, const char *format) {
    const QMimeData *data = orClipboard(from);
    if (!data || !format) return 0;
    if (!qstrcmp(format, FilesFormat)) return !fileOf(*data).isEmpty();
    return data->hasFormat(QString::fromUtf8(format));
}

int32_t TbOleGetData(const QMimeData *from, const char *format, TbOleBlock *bytes) {
    *bytes = {};
    if (!TbOleQueryGetData(from, format)) return 0;
    *bytes = blockOf(orClipboard(from)->data(QString::fromUtf8(format)));
    return bytes->data != nullptr;
}

int32_t TbOleGetDataDrawAspect(const QMimeData *from) {
    const QMimeData *data = orClipboard(from);
    const QByteArray descriptor = data ? data->data(DescriptorFormat) : QByteArray();
    if (descriptor.size() < DescriptorNames) return TbOleContent;
    return qFromLittleEndian<int32_t>(descriptor.constData() + 16) == TbOleIcon ? TbOleIcon : TbOleContent;
}

int32_t TbOleIsOleFormat(const char *format) {
    return !qstrcmp(format, ObjectFormat) || !qstrcmp(format, DescriptorFormat) ||
           !qstrcmp(format, FilesFormat);
}

TbOleObject *TbOleGetOleData(TbOleDoc *document, const QMimeData *from, const char *format, int32_t link,
                             void *refCon) {
    if (!document || !TbOleQueryGetData(from, format)) return nullptr;
    const QMimeData &data = *orClipboard(from);
    TbOleObject *object = TbOleNewObject(document, refCon, nullptr, 1);
    bool made = false;
    if (!qstrcmp(format, FilesFormat)) {
        TbOleInsertRequest request{};
        request.flags = link ? TbOleInsertLink : TbOleInsertFile;
        const QByteArray path = fileOf(data).toUtf8();
        if (path.size() < qsizetype(sizeof request.file)) {
            qstrcpy(request.file, path.constData());
            made = TbOleCreateObject(object, &request);
        }
    } else if (!link) {
        const QByteArray bytes = objectFor(*document, data, QString::fromUtf8(format));
        made = TbOleLoadFromMemory(object, reinterpret_cast<const uint8_t *>(bytes.constData()),
                                   size_t(bytes.size()), nullptr, TbOleGetDataDrawAspect(&data));
    }
    if (made) return object;
    TbOleDeleteObject(object);
    return nullptr;
}

int32_t TbOleNewObjectDescriptor(const TbOleClass *type, int32_t aspect, int32_t width, int32_t height,
                                 const char *userType, const char *source, TbOleBlock *descriptor) {
    const auto units = [](int32_t dots) { return int(qint64(dots) * 2540 / 96); };
    *descriptor = blockOf(
        descriptorOf(type ? *type : TbOleClass{}, aspect, {units(width), units(height)}, userType, source));
    return descriptor->data != nullptr;
}

int32_t TbOleStringFromCLSID(const TbOleClass *type, char text[40]) {
    *text = 0;
    if (type) qstrncpy(text, classText(*type).toUtf8(), 40);
    return type != nullptr;
}

int32_t TbOleCLSIDNULL(const TbOleClass *type) {
    return !type || *type == TbOleClass{};
}
void *TbOleCreateTargetDevice(void *printer) {
    return printer;
}
int32_t TbOleDeleteTargetDevice(void *) {
    return 1;
}

// ---- Drags

struct TbOleDropTarget : QObject {
    TbOleDropTarget(QWidget *window, TbOleDropProc drop, void *value)
        : window(window), drop(drop), value(value) {
        window->setAcceptDrops(true);
        window->installEventFilter(this);
    }
    ~TbOleDropTarget() override {
        if (window) window->setAcceptDrops(false);
    }

    bool eventFilter(QObject *, QEvent *event) override {
        switch (event->type()) {
        case QEvent::DragEnter:
            return ask(TbOleDragEnter, *static_cast<QDropEvent *>(event));
        case QEvent::DragMove:
            return ask(TbOleDragOver, *static_cast<QDropEvent *>(event));
        case QEvent::Drop:
            return ask(TbOleDrop, *static_cast<QDropEvent *>(event));
        case QEvent::DragLeave: {
            int32_t effect = Qt::IgnoreAction;
            drop(TbOleDragLeave, nullptr, value, 0, &effect);
            return true;
        }
        default:
            return false;
        }
    }

    bool ask(int32_t code, QDropEvent &event) {
        int32_t effect = event.proposedAction();
        const bool taken = drop(code, event.mimeData(), value, int32_t(event.modifiers()), &effect);
        event.setDropAction(taken ? Qt::DropAction(effect) : Qt::IgnoreAction);
        event.setAccepted(taken);
        return true;
    }

    QPointer<QWidget> window;
    TbOleDropProc drop;
    void *value;
};

TbOleDropTarget *TbOleRegisterDragTarget(QWidget *window, TbOleDropProc drop, void *value) {
    return window && drop ? new TbOleDropTarget(window, drop, value) : nullptr;
}

int32_t TbOleUnRegisterDragTarget(TbOleDropTarget *target) {
    delete target;
    return target != nullptr;
}

int32_t TbOleDoDragDrop(QWidget *source, void *, TbOleDataObj *data) {
    if (!source || !data) return -1;
    auto *drag = new QDrag(source);
    drag->setMimeData(new Offered(std::make_shared<TbOleDataObj>(*data)));
    switch (drag->exec(Qt::CopyAction | Qt::MoveAction)) {
    case Qt::IgnoreAction:
        return -2;
    case Qt::MoveAction:
        return 0;
    default:
        return 1;
    }
}
