// A reference has these parts:
//   NAME   the file's name, a length byte before it; MARI another name that it may have
//   RPTH   its path from the document's folder: ":" before each folder and the name, each further ":" one
//   folder up;
//          a name alone lies in the same folder. SRPT: the same with shortened names, or the path of the file
//          that was shown while there was none at RPTH
//   WSPC   its folder, ending in a separator and a zero
// Names are compared without regard to case: older references have them in capitals.
#include "runtime/documents/references.h"

#include "platform/resources/resources.h"
#include "runtime/documents/items.h"
#include "runtime/documents/schema.h"
#include "runtime/documents/sharedfiles.h"
#include "runtime/documents/storedrecords.h"

#include <QDir>
#include <QFileInfo>

#include <algorithm>
#include <array>

namespace documents {
namespace {

const QString DefaultExtension = QStringLiteral(".TB3");

constexpr int CopyTexts = 17, CloneSuffix = 4, CopySuffix = 6;
constexpr std::array<std::string_view, 5> ReferenceParts = {"RPTH", "SRPT", "NAME", "MARI", "WSPC"};

// The entry of a folder with this name; empty when there is none.
QString entry(const QString &folder, const Text &name) {
    const QString exact = folder + "/" + toQString(name);
    if (QFileInfo::exists(exact)) return exact;
    for (const QString &found :
         QDir(folder).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot))
        if (EqualString(toText(found), name)) return folder + "/" + found;
    return {};
}

// The other form of a name: with the extension of solutions, or without it.
Text otherName(const Text &name) {
    const Text extension = toText(DefaultExtension);
    const size_t dot = name.rfind('.');
    if (dot == Text::npos) return name + extension;
    if (dot + 1 == name.size()) return name.substr(0, dot) + extension;
    if (EqualString(name.substr(dot), extension)) return name.substr(0, dot);
    return name.size() - dot > 4 ? name + extension : Text();
}

struct Reference {
    Text name, second, relative, shortened;
    std::string folder;
};

Reference readReference(const Item &item) {
    Reference reference;
    for (const auto &[type, data] : item) {
        if (type == "NAME") reference.name = ByteReader(data).pstr();
        if (type == "MARI") reference.second = ByteReader(data).pstr();
        if (type == "RPTH") reference.relative = data;
        if (type == "SRPT") reference.shortened = data;
        if (type == "WSPC") reference.folder = data.substr(0, data.find('\0'));
    }
    return reference;
}

std::string fileIn(const QString &folder, const Reference &reference) {
    if (!folder.startsWith('/')) return {}; // a place of another system
    for (const Text &name : {reference.name, reference.second, otherName(reference.name)}) {
        if (name.empty() || name.find('/') != Text::npos) continue;
        if (const QFileInfo found(entry(folder, name)); found.isFile())
            return found.canonicalFilePath().toStdString();
    }
    return {};
}

// The folder that a relative path names; its last step is the file.
QString relativeFolder(QString folder, Text path) {
    for (char &c : path)
        if (c == '\\') c = ':';
    if (path.empty() || path[0] != ':') return folder;
    size_t at = 1;
    for (size_t end; (end = path.find(':', at)) != Text::npos && !folder.isEmpty(); at = end + 1) {
        if (end > at)
            folder = entry(folder, path.substr(at, end - at));
        else if (QDir up(folder); up.cdUp())
            folder = up.path();
        else
            return {};
    }
    return folder;
}

// Where the document lay when it made the reference; empty unless the file was beside it, or in a folder
// there.
QString formerFolder(const Reference &reference) {
    const Text &path = reference.shortened.empty() ? reference.relative : reference.shortened;
    if (path.empty() || path.starts_with("::")) return {};
    QString folder = QString::fromStdString(reference.folder);
    for (auto steps = std::ranges::count(path, ':'); steps > 1; --steps)
        folder += QStringLiteral("/..");
    return QDir::cleanPath(folder);
}

// What the names of a solution and its copies share: "Ordini 2026", "Ordini 2027", "Ordini copia 2".
QString commonName(const QFileInfo &file) {
    QString name = file.completeBaseName();
    for (const int suffix : {CloneSuffix, CopySuffix})
        name = name.left(name.lastIndexOf(toQString(resources::GetIndString(CopyTexts, suffix)).trimmed()));
    name.removeIf([](QChar each) { return !each.isLetter(); });
    return (name + '.' + file.suffix()).toLower();
}

// What lay there belongs to the original while that is still in its place: this one is a copy.
bool belongsToOriginal(const Reference &reference, const Document &document) {
    const QString folder = formerFolder(reference);
    if (folder.isEmpty() || isOnHost(document)) return false;
    const QFileInfo copy(QString::fromStdString(document.path()));
    const QString common = commonName(copy);
    return std::ranges::any_of(QDir(folder).entryInfoList(QDir::Files), [&](const QFileInfo &each) {
        return commonName(each) == common && each != copy; // people leave links to what they move
    });
}

// In the folder where it was when the reference was made; empty for what is the original's.
std::string atFormerPlace(const Reference &reference, const Document &document) {
    const std::string found = fileIn(QString::fromStdString(reference.folder), reference);
    return found.empty() || belongsToOriginal(reference, document) ? std::string() : found;
}

// Whether a file lies where the reference says, seen from the document's folder.
bool leadsTo(const Reference &reference, const Document &document, const std::string &path) {
    const QString own = QString::fromStdString(folderOf(document));
    return std::ranges::any_of(std::array{reference.relative, reference.shortened}, [&](const Text &place) {
        return !place.empty() && fileIn(relativeFolder(own, place), reference) == path;
    });
}

// Last year's invoices lie in another folder. Once that is gone, this year's are not taken for them: those
// are the document itself, or have a reference of their own.
bool isNamesake(const Reference &reference, Document &document, const std::string &found) {
    if (reference.relative.find(':') == Text::npos || isOnHost(document)) return false;
    if (leadsTo(reference, document, found)) return false;
    return found == document.path() ||
           std::ranges::any_of(itemKeys(document, ItemStore::FileReferences), [&](const Bytes &other) {
               const Answer<Item> item = readItem(document, ItemStore::FileReferences, other);
               return item && leadsTo(readReference(*item), document, found);
           });
}

// The PDF that scripts print has the solution's name. One with a former name of the solution stays behind,
// with what was printed then. One whose name goes on behind the solution's was kept: "Listino 2026.pdf".
bool isFormerPdf(const Reference &reference, const Document &document) {
    const QFileInfo named(toQString(reference.name)), own(QString::fromStdString(ownPdf(document)));
    const bool isBeside = !reference.relative.empty() && reference.relative[0] != ':';
    const bool isKept = named.fileName().startsWith(own.completeBaseName(), Qt::CaseInsensitive);
    return isBeside && !isKept && !isOnHost(document) && commonName(named) == commonName(own) && own.isFile();
}

} // namespace

std::string folderOf(const Document &document) {
    if (isOnHost(document)) return {};
    return QFileInfo(QString::fromStdString(document.path())).path().toStdString();
}

std::string folderForFiles(const Document &document) {
    return isOnHost(document) ? QDir::homePath().toStdString() : folderOf(document);
}

std::string ownPdf(const Document &document) {
    return folderForFiles(document) + '/' + toQString(document.title()).toStdString() + ".pdf";
}

Item fileReference(const std::string &path, const std::string &folder) {
    const QFileInfo file(QString::fromStdString(path));
    Item item;
    if (!folder.empty()) {
        QStringList steps =
            QDir(QString::fromStdString(folder)).relativeFilePath(file.absoluteFilePath()).split('/');
        if (steps.filter(QStringLiteral(":")).isEmpty()) {
            const bool sameFolder = steps.size() == 1;
            std::ranges::replace(steps, QStringLiteral(".."), QString()); // a name may have two points
            const Text relative = toText((sameFolder ? QString() : QStringLiteral(":")) + steps.join(':'));
            item.push_back({"RPTH", relative});
        }
    }
    item.push_back({"NAME", ByteWriter().pstr(toText(file.fileName())).bytes()});
    item.push_back({"WSPC", (file.absolutePath() + "/").toStdString() + '\0'});
    return item;
}

bool isReferencePart(const ItemPart &part) {
    return std::ranges::count(ReferenceParts, part.type) > 0;
}

std::string findFile(const Item &item, const Document *document, FirstPlace first) {
    const Reference reference = readReference(item);
    if (document && isOnHost(*document)) {
        const std::vector<Text> names{reference.name, reference.second, otherName(reference.name)};
        return sharedFiles() ? sharedFiles()->findBeside(*document, names) : std::string();
    }
    const QString old = QString::fromStdString(reference.folder);
    if (!document) return fileIn(old, reference);
    const QString own = QString::fromStdString(folderOf(*document));
    std::vector<QString> folders;
    for (const Text &path : {reference.relative, reference.shortened})
        if (!path.empty()) folders.push_back(relativeFolder(own, path));
    if (first == FirstPlace::Old) folders.push_back(old);
    folders.push_back(own);
    for (const QString &folder : folders)
        if (std::string found = fileIn(folder, reference); !found.empty()) return found;
    return first == FirstPlace::Own ? atFormerPlace(reference, *document) : std::string();
}

std::string placeNamedBy(const Item &item) {
    const Reference reference = readReference(item);
    return reference.folder + toQString(reference.name).toStdString();
}

Text referenceName(const Item &item) {
    return readReference(item).name;
}

Answer<Bytes> addFileReference(Document &document, const std::string &path) {
    return addItem(document, ItemStore::FileReferences, fileReference(path, folderOf(document)));
}

Failure replaceFileReference(Document &document, const Bytes &key, const std::string &path) {
    const Answer<Item> before = readItem(document, ItemStore::FileReferences, key);
    if (!before) return before.failure();
    const std::string folder = folderOf(document);
    Item item = fileReference(path, folder);
    const Reference shown = readReference(item), former = readReference(*before);
    Text own = former.relative;
    const bool isBelow = !own.empty() && !own.starts_with("::"); // beside the document, or in a folder there
    const bool hasMoved = formerFolder(former) != QString::fromStdString(folder); // and left its files behind
    own = own.substr(0, own.rfind(':') + 1) + shown.name;
    // Its own place comes first again, unless another file has that: a document that is put back among its
    // files, or copied to others, does not go on changing the one that stood in for them.
    if (isBelow && hasMoved && !shown.relative.empty() &&
        fileIn(relativeFolder(QString::fromStdString(folder), own), shown).empty()) {
        item.front().type = "SRPT";
        item.insert(item.begin(), {"RPTH", own});
    }
    return replaceItem(document, ItemStore::FileReferences, key, item);
}

Answer<std::string> resolveFileReference(Document &document, const Bytes &key) {
    const Answer<Item> item = readItem(document, ItemStore::FileReferences, key);
    if (!item) return item.failure();
    const Reference reference = readReference(*item);
    if (isFormerPdf(reference, document)) return ownPdf(document);
    std::string path = findFile(*item, &document, FirstPlace::Own);
    if (!path.empty() && isNamesake(reference, document, path)) path = atFormerPlace(reference, document);
    return path.empty() ? Answer<std::string>() : path;
}

Answer<std::string> placeOfFileReference(Document &document, const Bytes &key, bool isRead) {
    const Answer<Item> item = readItem(document, ItemStore::FileReferences, key);
    if (!item) return item.failure();
    const Reference reference = readReference(*item);
    const QString name = toQString(reference.name);
    const auto placeIn = [&](const QString &folder) {
        if (!folder.startsWith('/') || !QFileInfo(folder).isDir() || name.isEmpty() || name.contains('/'))
            return QString();
        const QString known = entry(folder, reference.name); // one file, however its name is written
        return QFileInfo(known).isFile() ? known : QDir(folder).filePath(name);
    };
    QString place;
    if (!reference.relative.empty())
        place = placeIn(relativeFolder(QString::fromStdString(folderOf(document)), reference.relative));
    if (place.isEmpty() && (isRead || !belongsToOriginal(reference, document)))
        place = placeIn(QString::fromStdString(reference.folder));
    return place.isEmpty() ? Answer<std::string>() : place.toStdString();
}

Text fileReferenceName(Document &document, const Bytes &key) {
    return referenceName(readItem(document, ItemStore::FileReferences, key).valueOr({}));
}

} // namespace documents
