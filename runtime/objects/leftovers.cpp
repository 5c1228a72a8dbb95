// Files that other programs edit lie in folders of their own. Each folder has a note that tells where its
// object lives: so what was saved there after the solution was closed, or the program killed, still finds its
// record.
#include "runtime/objects/live.h"

#include <QDir>
#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QSaveFile>
#include <QStandardPaths>

namespace objects {
namespace {

const QString NoteName = ".varelo-oggetto", LockName = ".varelo-in-uso";
constexpr int SavePrompt = 4205;
enum class Choice { Store, Discard, Keep, Save, Later };
struct Offer {
    int alert;
    std::vector<Choice> choices; // its buttons
};
const Offer OfferUsual{4202, {Choice::Store, Choice::Discard, Choice::Later}},
    OfferOther{
        4203,
        {Choice::Keep, Choice::Save, Choice::Store, Choice::Later}}, // its field holds something else by now
    OfferGone{4204, {Choice::Save, Choice::Discard, Choice::Later}}; // and so does nothing
constexpr int DaysKept = 30; // of what is settled: its program may still have it open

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

// Each value that is put into a field has a key of its own, also one that undoing brings back.
QString keyOf(const Answer<FieldValue> &value) {
    return toHex(value ? value->text.text : Bytes());
}

// Notes a version of the file if its field holds it. The note's time tells until when the file is settled,
// and stays, if no other one is given: what is saved after it is offered.
void changeNote(const QString &folder, const ContentPlace &place, const QString &version,
                QDateTime settled = {}) {
    QJsonObject note = readNote(folder);
    if (note.isEmpty()) return;
    if (const Answer<FieldValue> value = valueAt(place); versionIn(value) == version) {
        note["field"] = toHex(place.field);
        note["values"] = QJsonArray{keyOf(value)};
        note["stored"] = version;
    }
    const QString path = folder + '/' + NoteName;
    if (!settled.isValid()) settled = QFileInfo(path).lastModified();
    QSaveFile file(path);
    if (file.open(QIODevice::WriteOnly) && file.write(QJsonDocument(note).toJson()) > 0 && file.flush() &&
        file.setFileTime(settled, QFileDevice::FileModificationTime))
        file.commit();
}

// What lies in a folder.
struct Left {
    QString folder;
    QJsonObject note;
    QString file = editedFile(folder, note);
    QDateTime saved = QFileInfo(file).lastModified();

    bool isNew() const {
        return !file.isEmpty() && saved > QFileInfo(folder + '/' + NoteName).lastModified();
    }
    // Since its program, or this one, was at work there.
    bool isOld() const {
        return QFileInfo(folder).lastModified().daysTo(QDateTime::currentDateTime()) > DaysKept;
    }
};

Contents contentsOfFile(const ContentPlace &place, const QString &file) {
    LiveObject saved(place, Frame::current(), true);
    TbOleInsertRequest request{};
    request.flags = TbOleInsertFile;
    const QByteArray path = file.toUtf8();
    if (path.size() >= qsizetype(sizeof request.file)) return {};
    qstrcpy(request.file, path.constData());
    return TbOleCreateObject(saved.object, &request) ? saved.contents() : Contents();
}

bool isGone(const Document &document, const ContentPlace &place) {
    FileSlot file = document.read();
    if (!place.layout.empty()) return !valueAt(place);
    return !place.record.empty() && !DBKeyExists(file, at::Records + place.record);
}

bool saveElsewhere(const Document &document, const Left &left) {
    const QString proposed =
        QFileInfo(QString::fromStdString(document.path())).path() + '/' + QFileInfo(left.file).fileName();
    const std::string path = questions().saveFile(GetString(SavePrompt), proposed.toStdString(), {});
    if (path.empty()) return false;
    QFile source(left.file);
    QSaveFile target(QString::fromStdString(path));
    const bool read = source.open(QIODevice::ReadOnly);
    const QByteArray bytes = source.readAll();
    if (read && target.open(QIODevice::WriteOnly) && target.write(bytes) == bytes.size() && target.commit())
        return true;
    questions().report({Fail::CannotCreateFile, {}, toText(QFileInfo(target.fileName()).fileName())});
    return false;
}

Choice ask(Document &document, const Left &left, const ContentPlace &place, const Answer<FieldValue> &value) {
    Text where = fieldName(document, {{}, place.field, 1});
    for (const LayoutName &layout : layoutNames(document))
        if (layout.key == place.layout) where = layout.name;
    const QStringList known = left.note["values"].toVariant().toStringList();
    const bool isOther = !known.isEmpty() && !known.contains(keyOf(value));
    const Offer &asked = isGone(document, place) ? OfferGone : isOther ? OfferOther : OfferUsual;
    const int chosen = questions().choose(asked.alert, {toText(QFileInfo(left.file).fileName()), where});
    return chosen < 1 || chosen > int(asked.choices.size()) ? Choice::Later
                                                            : asked.choices[size_t(chosen) - 1];
}

// False: later, and so is everything else. A former version of the same object would take its place.
bool offer(Document &document, const Left &left) {
    ContentPlace place = placeOf(left.note, document);
    const Answer<FieldValue> value = valueAt(place);
    if (value.failed() && !isGone(document, place)) return true;
    const Contents contents = contentsOfFile(place, left.file);
    const QString version = versionOf(contents);
    if (version.isEmpty()) return true;
    const bool isKnown = version == versionIn(value) || left.note["stored"] == version;
    const Choice choice = isKnown ? Choice::Keep : ask(document, left, place, value);
    if (choice == Choice::Later || (choice == Choice::Save && !saveElsewhere(document, left))) return false;
    if (choice == Choice::Store) {
        if (const Failure failure = storeAt(place, contents)) {
            questions().report(failure);
            return false; // it is offered again
        }
    }
    changeNote(left.folder, place, version, left.saved);
    return true;
}

// Of the file, and folders that no file claims; the newest first.
std::vector<Left> leftOf(const Document &document) {
    std::vector<Left> found;
    for (const QFileInfo &entry :
         QDir(QString::fromStdString(folderForFiles())).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        Left left{entry.filePath(), readNote(entry.filePath())};
        if (left.note.isEmpty() || left.note["solution"].toString().toStdString() == document.path())
            found.push_back(std::move(left));
    }
    std::ranges::stable_sort(found, std::greater(), &Left::saved);
    return found;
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
                           {"values", QJsonArray{keyOf(valueAt(live.place))}},
                           {"file", files.first()}};
    QFile file(path + '/' + NoteName);
    if (file.open(QIODevice::WriteOnly)) file.write(QJsonDocument(note).toJson());
}

void noteStored(LiveObject &live) {
    if (live.isNoted || !live.home() || isInEdit(live.place)) return;
    live.isNoted = true;
    if (!live.folder.empty())
        changeNote(QString::fromStdString(live.folder), live.place, live.versions.back());
}

void removeFolder(LiveObject &live) {
    live.lock = nullptr;
    if (!live.folder.empty()) QDir(QString::fromStdString(live.folder)).removeRecursively();
    live.folder.clear();
}

void offerLeftovers(Document &document) {
    const int id = document.id();
    for (const Left &left : leftOf(document)) {
        if (!left.isNew() && !left.isOld()) continue;
        QLockFile lock(left.folder + '/' + LockName);
        lock.setStaleLockTime(0);
        if (!lock.tryLock()) continue; // another program has it open
        if (!left.isNew()) {
            lock.unlock();
            QDir(left.folder).removeRecursively();
        } else if (Document *home = documentById(id); !home || !offer(*home, left)) {
            return;
        }
    }
}

} // namespace objects
