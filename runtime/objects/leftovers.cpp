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
constexpr int DaysKept = 30;                                         // of what has no place any more
constexpr int DaysOpen = 4;                                          // of what shows no sign of being open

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

// Many programs leave a file of their own beside the one that they have open. Of the others nobody can tell:
// a person may still be typing there.
bool mayBeOpenElsewhere(const QString &folder, const QJsonObject &note) {
    const QDateTime opened = QFileInfo(folder + '/' + NoteName).lastModified();
    if (opened.daysTo(QDateTime::currentDateTime()) < DaysOpen) return true;
    for (const QString &name : QDir(folder).entryList(QDir::Files | QDir::Hidden))
        if (name != NoteName && name != LockName && name != note["file"].toString()) return true;
    return false;
}

// Its time stays: what is saved after it counts as not stored yet.
void changeNote(const QString &folder, const std::function<void(QJsonObject &)> &change) {
    QJsonObject note = readNote(folder);
    if (note.isEmpty()) return;
    change(note);
    QFile file(folder + '/' + NoteName);
    const QDateTime opened = QFileInfo(file).lastModified();
    if (file.open(QIODevice::WriteOnly) && file.write(QJsonDocument(note).toJson()) > 0 && file.flush())
        file.setFileTime(opened, QFileDevice::FileModificationTime);
}

QJsonArray valuesOf(const LiveObject &live) {
    QJsonArray values;
    for (const Bytes &value : live.known)
        values.append(toHex(value));
    return values;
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
    QString place() const {
        QStringList place;
        for (const char *part : {"record", "field", "layout"})
            place.append(note[part].toString());
        return place.join(' ') + ' ' + QString::number(note["repetition"].toInt(1));
    }
    QStringList values() const { return note["values"].toVariant().toStringList(); }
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

enum class Answered { Nothing, Later, Kept, Done }; // Kept: the field as it is, and the file for some time

Answered offer(Document &document, const Left &left) {
    ContentPlace place = placeOf(left.note, document);
    const Answer<FieldValue> value = valueAt(place);
    if (value.failed() && !isGone(document, place)) return Answered::Later;
    const Answer<Contents> stored = value ? contentsOf(*value) : Answer<Contents>();
    const Contents contents = contentsOfFile(place, left.file);
    const QString version = versionOf(contents);
    if (version.isEmpty()) return Answered::Later;
    if ((stored && versionOf(*stored) == version) || left.note["stored"] == version) return Answered::Nothing;

    Text where = fieldName(document, {{}, place.field, 1});
    for (const LayoutName &layout : layoutNames(document))
        if (layout.key == place.layout) where = layout.name;
    const QStringList known = left.values();
    const bool isOther = !known.isEmpty() && !known.contains(toHex(value ? value->text.text : Bytes()));
    const Offer &asked = isGone(document, place) ? OfferGone : isOther ? OfferOther : OfferUsual;
    const int chosen = questions().choose(asked.alert, {toText(QFileInfo(left.file).fileName()), where});
    const Choice choice =
        chosen < 1 || chosen > int(asked.choices.size()) ? Choice::Later : asked.choices[size_t(chosen) - 1];
    if (choice == Choice::Later || (choice == Choice::Save && !saveElsewhere(document, left)))
        return Answered::Later;
    if (choice == Choice::Store) {
        if (const Failure failure = storeAt(place, contents)) {
            questions().report(failure);
            return Answered::Later;
        }
    }
    changeNote(left.folder, [&](QJsonObject &note) {
        const Answer<FieldValue> now = valueAt(place);
        note["field"] = toHex(place.field);
        note["stored"] = version;
        if (now && choice == Choice::Store) note["values"] = QJsonArray{toHex(now->text.text)};
        if (choice == Choice::Keep) note["kept"] = true;
    });
    return choice == Choice::Keep ? Answered::Kept : Answered::Done;
}

// What was saved of an object before is outdated once the newest was answered.
struct Answers {
    QString place;
    QStringList values; // versions of an object have some in common
    Answered answer;
};

Answered offerNewest(Document &document, const Left &left, std::vector<Answers> &given) {
    const auto newer = std::ranges::find_if(given, [&](const Answers &one) {
        return one.place == left.place() && std::ranges::any_of(left.values(), [&](const QString &value) {
                   return one.values.contains(value);
               });
    });
    if (newer == given.end()) {
        const Answered answer = offer(document, left);
        if (answer != Answered::Nothing) given.push_back({left.place(), left.values(), answer});
        return answer;
    }
    newer->values += left.values();
    if (newer->answer == Answered::Later) return Answered::Later;
    const QString version = versionOf(contentsOfFile(placeOf(left.note, document), left.file));
    changeNote(left.folder, [&](QJsonObject &note) { note["stored"] = version; });
    return Answered::Nothing;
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
                           {"values", valuesOf(live)},
                           {"file", files.first()}};
    QFile file(path + '/' + NoteName);
    if (file.open(QIODevice::WriteOnly)) file.write(QJsonDocument(note).toJson());
}

void keepNote(LiveObject &live) {
    if (live.folder.empty()) return;
    changeNote(QString::fromStdString(live.folder), [&](QJsonObject &note) {
        note["field"] = toHex(live.place.field);
        note["values"] = valuesOf(live);
    });
}

void noteStored(LiveObject &live) {
    const Document *document = live.home();
    if (live.isNoted || !document || isInEdit(live.place)) return;
    live.isNoted = true;
    const Answer<FieldValue> value = valueAt(live.place);
    if (live.folder.empty() || !value || live.known.empty() || live.known.back() != value->text.text) return;
    changeNote(QString::fromStdString(live.folder),
               [&](QJsonObject &note) { note["stored"] = live.versions.back(); });
}

void removeFolder(LiveObject &live) {
    live.lock = nullptr;
    if (!live.folder.empty()) QDir(QString::fromStdString(live.folder)).removeRecursively();
    live.folder.clear();
}

void offerLeftovers(Document &document) {
    const int id = document.id();
    std::vector<Answers> given;
    for (const Left &left : leftOf(document)) {
        QLockFile lock(left.folder + '/' + LockName);
        lock.setStaleLockTime(0);
        if (!lock.tryLock()) continue; // another program has it open
        const bool old =
            QFileInfo(left.folder).lastModified().daysTo(QDateTime::currentDateTime()) > DaysKept;
        bool done = old && left.note.isEmpty();
        if (Document *home = documentById(id); home && !left.note.isEmpty()) {
            const Answered answer = left.isNew() ? offerNewest(*home, left, given) : Answered::Nothing;
            const bool isKept = answer == Answered::Later || answer == Answered::Kept;
            done = !isKept &&
                   (old || !(left.note["kept"].toBool() || mayBeOpenElsewhere(left.folder, left.note)));
        }
        lock.unlock();
        if (done) QDir(left.folder).removeRecursively();
    }
}

} // namespace objects
