// Files that other programs edit lie in folders of their own. Each folder has a note that tells where its
// object lives: so what was saved there after the solution was closed, or the program killed, still finds its
// record.
#include "runtime/objects/live.h"

#include <QDir>
#include <QFile>
#include <QJsonDocument>
#include <QJsonObject>
#include <QStandardPaths>

namespace objects {
namespace {

const QString NoteName = ".varelo-oggetto", LockName = ".varelo-in-uso";
constexpr int OfferAlert = 4202;
constexpr int DaysKept = 30; // of what has no place any more

QJsonObject readNote(const QString &folder) {
    QFile file(folder + '/' + NoteName);
    return file.open(QIODevice::ReadOnly) ? QJsonDocument::fromJson(file.readAll()).object() : QJsonObject();
}

QString toHex(const Bytes &key) {
    return QString::fromLatin1(QByteArray(key.data(), qsizetype(key.size())).toHex());
}

ContentPlace placeOf(const QJsonObject &note, const Document &document) {
    const auto key = [&](const char *name) {
        const QByteArray bytes = QByteArray::fromHex(note[name].toString().toLatin1());
        return Bytes(bytes.constData(), size_t(bytes.size()));
    };
    return {document.id(), key("record"), key("field"), note["repetition"].toInt(1), key("layout")};
}

// The file that was edited; editors may leave others of their own beside it.
QString editedFile(const QString &folder, const QJsonObject &note) {
    const QString path = folder + '/' + note["file"].toString();
    return QFileInfo(path).isFile() ? path : QString();
}

// Many programs leave a file of their own beside the one that they have open.
bool isOpenElsewhere(const QString &folder, const QJsonObject &note) {
    for (const QString &name : QDir(folder).entryList(QDir::Files | QDir::Hidden))
        if (name != NoteName && name != LockName && name != note["file"].toString()) return true;
    return false;
}

// True when nothing of it is needed any more.
bool offer(Document &document, const QString &folder, const QJsonObject &note) {
    const QString file = editedFile(folder, note);
    ContentPlace place = placeOf(note, document);
    const QDateTime opened = QFileInfo(folder + '/' + NoteName).lastModified();
    if (file.isEmpty() || QFileInfo(file).lastModified() <= opened) return true;
    const Answer<FieldValue> value = valueAt(place);
    if (value.failed()) return false;
    const Answer<Contents> stored = value ? contentsOf(*value) : Answer<Contents>();

    LiveObject saved(place, Frame::current(), true);
    TbOleInsertRequest request{};
    request.flags = TbOleInsertFile;
    const QByteArray path = file.toUtf8();
    if (path.size() >= qsizetype(sizeof request.file)) return false;
    qstrcpy(request.file, path.constData());
    if (!TbOleCreateObject(saved.object, &request)) return false;
    const Contents contents = saved.contents();
    if (contents.isEmpty()) return false;
    if (stored && stored->part("EMBO") && *stored->part("EMBO") == *contents.part("EMBO")) return true;

    Text where = fieldName(document, {{}, place.field, 1});
    for (const LayoutName &layout : layoutNames(document))
        if (layout.key == place.layout) where = layout.name;
    const std::vector<Text> names = {toText(QFileInfo(file).fileName()), where};
    const int answer = questions().choose(OfferAlert, names);
    if (answer != 1) return answer == 2;
    const Failure failure = storeAt(place, contents);
    if (failure) questions().report(failure);
    if (failure.code == Fail::NoRecord)
        QFile::remove(folder + '/' + NoteName); // the record is gone: not to be asked again
    return !failure;
}

} // namespace

std::string folderForFiles() {
    const QString data = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation);
    return (data + "/varelo/oggetti").toStdString();
}

void noteFolder(LiveObject &live, const std::string &folder) {
    live.folder = folder;
    const QString path = QString::fromStdString(folder);
    const QStringList files = QDir(path).entryList(QDir::Files);
    const Document *document = live.home();
    if (files.isEmpty() || !document) return;
    live.lock = std::make_unique<QLockFile>(path + '/' + LockName);
    live.lock->setStaleLockTime(0);
    live.lock->tryLock();
    if (!live.writable) { // it is only looked at
        QFile::setPermissions(path + '/' + files.first(), QFile::ReadOwner);
        return;
    }
    const QJsonObject note{{"solution", QString::fromStdString(document->path())},
                           {"record", toHex(live.place.record)},
                           {"field", toHex(live.place.field)},
                           {"repetition", live.place.repetition},
                           {"layout", toHex(live.place.layout)},
                           {"file", files.first()}};
    QFile file(path + '/' + NoteName);
    if (file.open(QIODevice::WriteOnly)) file.write(QJsonDocument(note).toJson());
}

void keepNote(LiveObject &live) {
    const QString folder = QString::fromStdString(live.folder);
    QJsonObject note = live.folder.empty() ? QJsonObject() : readNote(folder);
    if (note.isEmpty() || note["field"].toString() == toHex(live.place.field)) return;
    note["field"] = toHex(live.place.field);
    QFile file(folder + '/' + NoteName);
    const QDateTime opened = QFileInfo(file).lastModified(); // what is saved after it counts as not stored yet
    if (file.open(QIODevice::WriteOnly) && file.write(QJsonDocument(note).toJson()) > 0 && file.flush())
        file.setFileTime(opened, QFileDevice::FileModificationTime);
}

void removeFolder(LiveObject &live) {
    live.lock = nullptr;
    if (!live.folder.empty()) QDir(QString::fromStdString(live.folder)).removeRecursively();
    live.folder.clear();
}

void offerLeftovers(Document &document) {
    const QDir all(QString::fromStdString(folderForFiles()));
    const int id = document.id();
    for (const QFileInfo &entry : all.entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        const QString folder = entry.filePath();
        const QJsonObject note = readNote(folder);
        QLockFile lock(folder + '/' + LockName);
        lock.setStaleLockTime(0);
        if (!lock.tryLock()) continue; // another program has it open
        const bool old = entry.lastModified().daysTo(QDateTime::currentDateTime()) > DaysKept;
        bool done = false;
        if (note.isEmpty())
            done = old;
        else if (Document *home = documentById(id);
                 home && note["solution"].toString().toStdString() == home->path())
            done = offer(*home, folder, note) && (old || !isOpenElsewhere(folder, note));
        lock.unlock();
        if (done) QDir(folder).removeRecursively();
    }
}

} // namespace objects
