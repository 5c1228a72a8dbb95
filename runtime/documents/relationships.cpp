#include "runtime/documents/relationships.h"

#include "platform/resources/resources.h"
#include "runtime/documents/items.h"
#include "runtime/documents/missing.h"
#include "runtime/documents/questions.h"
#include "runtime/documents/references.h"
#include "runtime/documents/sharedfiles.h"
#include "runtime/documents/storedrecords.h"

#include <QDir>
#include <QFileInfo>

#include <algorithm>
#include <chrono>
#include <map>

namespace documents {

bool (*doesScriptHearOfFiles)() = nullptr;

namespace {

constexpr auto Store = ItemStore::Relationships;
constexpr int MostNested = 3; // files that open each other

bool isScriptHearing() {
    return doesScriptHearOfFiles && doesScriptHearOfFiles();
}

struct Missing {
    using Clock = std::chrono::steady_clock;

    Text title;
    int16_t code = 0;      // why: another program has it, it is not there, or it does not open
    bool wasAsked = false; // else a person still may be
    mutable Clock::time_point next = Clock::now() + std::chrono::seconds(1); // to look for it

    bool isBusy() const { return code == Fail::FileLocked; }
    // Many values may need it, and a share that is out of reach takes seconds to say so.
    bool isThere(Document &document, const Bytes &reference) const {
        const Clock::time_point begun = Clock::now();
        if (!(isBusy() || code == Fail::NoFile) || begun < next) return false;
        const Answer<std::string> place = placeOfSolution(document, reference);
        const bool isFree = place && engine::check(*place) == engine::kOk;
        const Clock::time_point now = Clock::now();
        next = now + std::max<Clock::duration>(std::chrono::seconds(1), 10 * (now - begun));
        return isFree;
    }
};

// What a file knows of its related files: which are open, and which were looked for in vain.
class Related : public Observer {
public:
    explicit Related(Document &document) : m_document(document) {}

    std::map<Bytes, int> open;           // by file reference, their ids
    std::set<int> needed;                // all that it has led to, also by what was defined otherwise then
    std::map<Bytes, Missing> missing;    // a person is asked for each once
    std::map<Bytes, std::string> places; // by file reference, where they were found last, or shown

    void opened(Document &other) override {
        std::erase_if(missing, [&, title = other.title()](const auto &each) {
            return each.second.title == title && placeOfSolution(m_document, each.first);
        });
    }
    void closing(Document &other) override { // what that has led to stays needed: it may open again
        if (!needed.contains(other.id())) return;
        const std::set<int> also = other.state<Related>().needed;
        needed.insert(also.begin(), also.end());
    }
    void changed(const std::vector<Change> &changes) override {
        for (const Change &change : changes) {
            if (change.document != m_document.id()) continue;
            if (change.kind == Change::Items || change.kind == Change::TakenBack) open.clear();
            if (change.kind != Change::Items) continue;
            missing.clear();
            places.clear();
        }
    }

private:
    Document &m_document;
};

Item itemOf(const Relationship &relationship) {
    const RelationshipHead head{
        relationship.options, relationship.masterField, relationship.relatedField, relationship.file, {},
        Bytes(2, '\0')};
    Item item{{"TBRL", toStored(head)}};
    if (!relationship.sort.empty()) item.push_back({"SORT", relationship.sort});
    return item;
}

// As windows and people call a file: before its conversion it had another extension.
Text titleOf(const Text &fileName) {
    return fileName.substr(0, fileName.rfind('.'));
}

// The file was not found, or does not open: the user may show where it is, and it is known from then on. One
// with another name is easily the wrong one, and then its records are changed, or deleted with their master.
Answer<Document *> askForFile(Document &document, const Bytes &reference, const Text &name, Failure failure) {
    constexpr int OtherName = 19, Use = 2;
    const int id = document.id();
    if (failure.code != Fail::NoFile) questions().report(failure);
    Text title = resources::GetString(5170), named = name;
    const QDir own = QFileInfo(QString::fromStdString(document.path())).dir();
    if (failure.code == Fail::NoFile &&
        own.exists(toQString(name))) { // that is another one: last year's is meant
        const Item item = readItem(document, ItemStore::FileReferences, reference).valueOr({});
        const QFileInfo former(QString::fromStdString(placeNamedBy(item)));
        named = toText(former.dir().dirName() + '/') + name;
    }
    ReplaceAll(title, "^0", named);
    for (;;) {
        const std::string path = questions().openFile(title, resources::GetString(5171));
        if (path.empty() || documentById(id) != &document) return {};
        const Text shown = toText(QFileInfo(QString::fromStdString(path)).fileName());
        if (!EqualString(titleOf(shown), titleOf(name)) &&
            questions().choose(OtherName, {shown, name}) != Use)
            continue;
        if (documentById(id) != &document) return {};
        const Answer<Document *> file = openDocument(path, {.origin = &document});
        if (file.failed() && file.failure().code != Fail::Stopped) questions().report(file.failure());
        if (!file) continue;
        document.state<Related>().places[reference] = (*file)->path();
        if (!document.readOnly() && !isOnHost(document)) { // other users of a host find it as before
            Action action;
            const std::string place = isOnHost(**file) ? path : (*file)->path();
            if (Failure unwritten = replaceFileReference(document, reference, place)) return unwritten;
            if (Failure unwritten = action.commit()) return unwritten;
        }
        return file;
    }
}

Text titleOfReference(Document &document, const Bytes &reference) {
    return titleOf(fileReferenceName(document, reference));
}

// `missing`: why, before anybody was asked.
Answer<Document *> openReferenced(Document &document, const Bytes &reference, Missing &missing) {
    static int depth = 0;
    struct Deeper {
        Deeper() { ++depth; }
        ~Deeper() { --depth; }
    };
    const Text name = fileReferenceName(document, reference);
    if (depth >= MostNested) return Failure(Fail::TooManyRelated, {}, name);
    const Deeper deeper;
    const Answer<std::string> path = placeOfSolution(document, reference);
    Failure failure = path.failed() ? path.failure() : Failure{100, {}, name};
    if (path) {
        const Answer<Document *> file = openDocument(*path, {.origin = &document});
        if (file) return file;
        if (file.failed()) failure = file.failure();
    }
    missing = {titleOfReference(document, reference), failure.code, !isScriptHearing()};
    if (path.failed() || failure.code == Fail::Stopped || failure.code == Fail::TooManyFiles ||
        Action::current())
        return failure;
    if (failure.code == Fail::FileLocked || (isScriptHearing() && failure.code == Fail::NoFile)) {
        questions().report(failure);
        return {};
    }
    return askForFile(document, reference, name, failure);
}

// What an action failed for.
struct {
    int document = 0;
    Bytes reference;
} wanted;

} // namespace

Answer<std::string> placeOfSolution(Document &document, const Bytes &reference) {
    const Answer<std::string> found = resolveFileReference(document, reference);
    if (found.failed()) return found;
    std::string &known = document.state<Related>().places[reference];
    const bool isThere = !known.empty() && QFileInfo::exists(QString::fromStdString(known));
    // Shown for a document that cannot note it; and what is in use stays so until it is closed.
    if (isThere && (!found || documentAt(known))) return known;
    if (!found) return found;
    if (!known.empty() && known != *found && !isThere) return {};
    known = *found;
    return found;
}

Answer<Relationship> relationship(Document &document, const Bytes &key) {
    const Answer<Item> item = readItem(document, Store, key);
    if (!item) return item.failure();
    Relationship relationship;
    relationship.key = key;
    relationship.name = itemName(document, Store, key);
    RelationshipHead head;
    for (const auto &[type, data] : *item) {
        if (type == "SORT") relationship.sort = data;
        if (type == "TBRL" && !fromStored(data, head))
            return Failure(Fail::NoSolution, {}, relationship.name);
    }
    relationship.masterField = head.matchField;
    relationship.relatedField = head.relatedMatchField;
    relationship.file = head.file;
    relationship.options = head.flags;
    return relationship;
}

Answer<Relationship> relationshipByName(Document &document, std::string_view name) {
    const Bytes key = itemByName(document, Store, name);
    if (key.empty()) return {};
    return relationship(document, key);
}

std::vector<Relationship> relationships(Document &document) {
    std::vector<Relationship> all;
    for (const Bytes &key : itemsInOrder(document, Store))
        if (Answer<Relationship> found = relationship(document, key)) all.push_back(std::move(*found));
    return all;
}

Answer<Bytes> addRelationship(Document &document, const Relationship &relationship) {
    const Answer<Bytes> key = addItem(document, Store, itemOf(relationship));
    if (!key) return key;
    if (Failure failure = nameItem(document, Store, *key, relationship.name)) return failure;
    return key;
}

Failure writeRelationship(Document &document, const Relationship &relationship) {
    if (Failure failure = replaceItem(document, Store, relationship.key, itemOf(relationship)))
        return failure;
    return nameItem(document, Store, relationship.key, relationship.name);
}

Answer<Document *> relatedDocument(Document &document, const Bytes &key, bool open) {
    if (key.empty()) return &document;
    const Answer<Relationship> through = relationship(document, key);
    if (through.failed()) return through.failure();
    if (!through) return Failure(Fail::NoRelationship, {key, {}});
    return relatedDocument(document, *through, open);
}

Answer<Document *> relatedDocument(Document &document, const Relationship &through, bool open) {
    return through.file.empty() ? &document : referencedDocument(document, through.file, open);
}

Answer<Document *> referencedDocument(Document &document, const Bytes &named, bool open) {
    Related &related = document.state<Related>();
    if (const auto known = related.open.find(named); known != related.open.end())
        if (Document *file = documentById(known->second)) return file;
    if (const auto missing = related.missing.find(named); missing != related.missing.end()) {
        const bool isThere = open && missing->second.isThere(document, named);
        if (!isThere && (missing->second.wasAsked || isScriptHearing())) return {};
        related.missing.erase(missing);
    }

    const int id = document.id();
    const Bytes reference = named; // definitions may change while a dialog is open
    Answer<Document *> file;
    Missing why;
    if (open) {
        file = openReferenced(document, reference, why);
    } else if (const Answer<std::string> path = placeOfSolution(document, reference)) {
        if (Document *found = documentAt(*path)) file = found;
    }
    if (documentById(id) != &document) return {}; // closed while a dialog was open
    if (file.failed() && Action::current()) wanted = {id, reference};
    if (file)
        related.needed.insert(related.open[reference] = (*file)->id());
    else if (open && !Action::current() && file.failure().code != Fail::TooManyRelated) // is there later
        related.missing.emplace(reference, std::move(why));
    return file;
}

bool isMissing(Document &document, const Bytes &reference) {
    return document.state<Related>().missing.contains(reference);
}

std::set<int> withNeeded(std::set<int> files) {
    std::vector<int> reached(files.begin(), files.end());
    while (!reached.empty()) {
        Document *document = documentById(reached.back());
        reached.pop_back();
        if (!document) continue;
        for (const int file : document->state<Related>().needed)
            if (files.insert(file).second) reached.push_back(file);
    }
    return files;
}

Failure missingFile(Document &document, const Bytes &key) {
    const Answer<Relationship> through = relationship(document, key);
    const auto &all = document.state<Related>().missing;
    const auto known = through ? all.find(through->file) : all.end();
    return {known != all.end() && known->second.isBusy() ? Fail::FileLocked : Fail::NoFile,
            {key, {}},
            relatedTitle(document, key)};
}

bool askForMissing() {
    Document *document = documentById(std::exchange(wanted.document, 0));
    if (!document || Action::current()) return false;
    const int id = document->id();
    const Failure failure = referencedDocument(*document, wanted.reference).failure();
    if (failure.code > 1) questions().report(failure);
    return documentById(id); // what was asked for in vain is left out from now on
}

bool findMissing() {
    size_t found = 0;
    for (Document *document : openDocuments())
        found += std::erase_if(document->state<Related>().missing,
                               [&](const auto &each) { return each.second.isThere(*document, each.first); });
    return found > 0;
}

Text relatedTitle(Document &document, const Bytes &key) {
    const Answer<Relationship> through = relationship(document, key);
    return through && !through->file.empty() ? titleOfReference(document, through->file) : document.title();
}

} // namespace documents
