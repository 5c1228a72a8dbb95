// Making, opening and closing files.
#include "runtime/documents/dependencies.h"
#include "runtime/documents/document_data.h"
#include "runtime/documents/fields.h"
#include "runtime/documents/mending.h"
#include "runtime/documents/passwords.h"
#include "runtime/documents/questions.h"
#include "runtime/documents/schema.h"
#include "runtime/documents/sharedfiles.h"
#include "runtime/documents/storedrecords.h"

#include <QFileInfo>

#include <fcntl.h>
#include <unistd.h>

#include <cassert>
#include <cerrno>
#include <functional>

namespace documents {

void (*whenNeeded)(Document &document) = nullptr;

namespace {

// One path for each file, whatever way leads to it. A file that is still to be made has its folder only.
std::string uniquePath(const std::string &path) {
    if (isOnHost(path)) return path;
    const QFileInfo info(QString::fromStdString(path));
    if (const QString known = info.canonicalFilePath(); !known.isEmpty()) return known.toStdString();
    const QString folder = QFileInfo(info.absolutePath()).canonicalFilePath();
    return (folder.isEmpty() ? info.absoluteFilePath() : folder + "/" + info.fileName()).toStdString();
}

Failure writeNewFile(DocumentData &data) {
    Action action;
    action.join(data.file);
    data.formats = SystemFormats();
    data.formats.fileCopy = true;
    data.names = SystemNames();
    if (!writeStructure(data.file, data.formats, data.names) ||
        !DBPutWordValue(data.file, at::Level, CalculationsComplete))
        return engineFailure(titleOf(data.path));
    return action.commit();
}

// "Rud", a space and the generation before the point. Files without a version are none of ours.
Failure checkVersion(DocumentData &data) {
    Text version;
    Found found = DBGet(data.file, at::Version, version);
    if (!found && !found.failed()) found = DBGet(data.file, at::CreatorVersion, version);
    if (found.failed()) return engineFailure(titleOf(data.path));
    const bool current = version.starts_with("Rud") && version.find(' ') != Text::npos &&
                         version.find('.') != Text::npos && version[version.find('.') - 1] == '3';
    return current ? Failure() : Failure(Fail::UnknownVersion, {}, titleOf(data.path));
}

Failure checkFlags(DocumentData &data) {
    constexpr uint32_t MustNotOpen = 0x80000000;
    WindowStateRecord window;
    const bool refused = DBGetRecord(data.file, at::WindowState, window) && window.flags & MustNotOpen;
    return refused ? Failure(Fail::FileOfOthers, {}, titleOf(data.path)) : Failure();
}

int countRecords(FileSlot file) {
    int count = 0;
    if (!DBFindPtr(file, at::Records, file)) return 0;
    DBSeekFirst(file);
    for (Bytes key; DBNextKey(file, key);)
        ++count;
    return count;
}

// The number of records is stored while a file is closed. Where it is missing, the file was not closed
// properly.
Failure checkClosing(DocumentData &data) {
    uint32_t count = 0;
    const Found stored = DBGetLongValue(data.file, at::RecordCount, count);
    if (stored) return data.recordCount = int(count), Failure();
    constexpr int Title = 531;
    const std::unique_ptr<Progress> progress = questions().progress(Title, 0, false);
    const bool good = DBVerify(data.file, [&](int64_t done, int64_t) {
        progress->step(done);
        return true;
    });
    if (!good) return engineFailure(titleOf(data.path));
    data.recordCount = countRecords(data.file);
    return {};
}

// A damaged list would show some of the records as if they were all.
Failure checkLists(DocumentData &data) {
    const Failure damaged(Fail::FileDamaged, {}, titleOf(data.path));
    for (const Bytes &list : {at::AllRecords, at::Found, at::Sorted}) {
        int count = 0;
        bool inOrder = true; // else one of the keys has become that of another record
        Bytes last;
        FileSlot entries;
        Found read = DBFindPtr(data.file, list, entries);
        if (read)
            read = DBWalk(entries, {}, [&](std::string_view key, std::string_view) {
                if (engine::firstElement(key).size() != key.size() || key == at::LastKey) return true;
                inOrder = inOrder &&
                          std::string_view(last).substr(std::min<size_t>(1, last.size())) < key.substr(1);
                last.assign(key);
                ++count;
                return true;
            });
        if (read.failed())
            return read.error() == engine::kDamaged ? damaged : engineFailure(titleOf(data.path));
        // A file from a program that kept no list of its records has as many as it tells.
        if (list == at::AllRecords && !read) count = countRecords(data.file);
        if (!inOrder || (list == at::AllRecords && count != data.recordCount)) return damaged;
    }
    return {};
}

Failure check(DocumentData &data) {
    if (Failure failure = checkVersion(data)) return failure;
    if (Failure failure = checkFlags(data)) return failure;
    if (Failure failure = checkClosing(data)) return failure;
    if (Failure failure = checkLists(data)) return failure;
    return passwordsAreIntact(data.file) ? Failure() : Failure(Fail::RightsDamaged, {}, titleOf(data.path));
}

Failure openFile(DocumentData &data, const OpenOptions &options) {
    const bool readOnly = options.readOnly || (options.origin && OpenFiles::data(*options.origin).onlyReads);
    data.readOnly = data.onlyReads = readOnly;
    if (DBOpenFile(data.file, data.path, readOnly)) return {};
    data.readOnly = true;
    data.readElsewhere = EngineError() == engine::kOpenElsewhere;
    if (!readOnly && DBOpenFile(data.file, data.path, true)) return {};
    const Failure failure = engineFailure(titleOf(data.path)); // who may only read learns more here
    const bool unreadable = faccessat(AT_FDCWD, data.path.c_str(), R_OK, AT_EACCESS) != 0 && errno == EACCES;
    return unreadable ? Failure(Fail::CannotOpenFile, {}, titleOf(data.path)) : failure;
}

void readFormats(DocumentData &data) {
    if (!DBGetRecord(data.file, at::Formats, data.formats)) {
        data.formats = SystemFormats();
        data.formats.fileCopy = true;
    }
    data.formats.oldYears = DBKeyExists(data.file, at::ConvertedFrom); // dates came as they were
    if (!DBGetRecord(data.file, at::Names, data.names)) data.names = SystemNames();
    // Older versions left the quarters' names out.
    if (std::ranges::all_of(data.names.texts, &Text::empty)) data.names.texts = SystemNames().texts;
}

// For a file from a program that kept no list of its records.
Failure listRecords(FileSlot &file, int &count) {
    std::vector<engine::KeyedDatum> records;
    for (Bytes &record : DBKeysBelow(file, at::Records))
        records.push_back({std::move(record), {}});
    FileSlot list;
    count = int(records.size());
    if (records.empty()) return {};
    return failureUnless(DBPutPtr(file, at::AllRecords, list) && DBPutMany(list, std::move(records)));
}

using Uses = std::optional<std::map<Bytes, int>>; // of contents, see usesOfContents()

// Older versions counted too few references to pictures, and made other lists of what follows from what. A
// damaged file stays as it is: it opens as far as it can be read.
void followVersion(Document &document, const Uses &uses) {
    Action action;
    FileSlot file = document.write();
    if (uses && !rebuildDependencies(document) && setReferences(file, *uses) &&
        DBPutWordValue(file, at::Level, ContentsCounted))
        action.commit();
}

// What an open file has that can be written: it shows that it is open, and is complete.
Failure beginWriting(Document &document, const Uses &uses) {
    DocumentData &data = OpenFiles::data(document);
    Action action;
    FileSlot file = document.write();
    Text version;
    const bool newer = DBGet(file, at::Version, version) && version >= ProgramVersion;
    const bool good =
        !DBDelete(file, at::RecordCount).failed() && (newer || DBPut(file, at::Version, ProgramVersion)) &&
        DBPutRecord(file, at::Formats, data.formats) && DBPutRecord(file, at::Names, data.names);
    if (!good) return engineFailure(document.title());
    const Found list = DBKeyExists(file, at::AllRecords);
    if (list.failed()) return engineFailure(document.title());
    if (Failure failure = list ? Failure() : listRecords(file, data.recordCount)) return failure;
    if (Failure failure = completeFieldCatalogue(document)) return failure;
    if (!DBKeyExists(file, at::Level)) followVersion(document, uses);
    if (!DBKeyExists(file, at::Dependencies))
        if (Failure failure = rebuildDependencies(document)) return failure;
    return action.commit();
}

Failure takeOverView(Document &document) {
    Action action;
    if (Failure failure = withdrawView(document, document.lists())) return failure;
    FileSlot file = document.write();
    if (!DBPut(file, at::ViewLeftBy, OpenFiles::data(document).passwordKey))
        return engineFailure(document.title());
    return action.commit();
}

// Keeps the number of records.
class Counter : public Observer {
public:
    explicit Counter(Document &document) : m_data(OpenFiles::data(document)) {}

    int64_t openedAt = 0; // 0: nobody uses it

    void changed(const std::vector<Change> &changes) override {
        for (const Change &change : changes) {
            if (change.document != m_data.id) continue;
            m_data.recordCount += (change.kind == Change::Added) - (change.kind == Change::Deleted);
        }
    }

private:
    DocumentData &m_data;
};

// Of the file's counts. Former versions, which do not keep up the indexes of this one, know the first only.
constexpr size_t AllOpenings = 30, OpeningsWithIndexes = 52;

// By no action: one that opens the file on its way may be taken back.
void dropOldIndexes(FileSlot &file) {
    FileInfoRecord info;
    auto &values = info.values;
    if (!DBGetRecord(file, at::Use, info) || values[OpeningsWithIndexes] == values[AllOpenings]) return;
    if (DBDelete(file, at::Indexes).failed()) return;
    values[OpeningsWithIndexes] = values[AllOpenings];
    DBPutRecord(file, at::Use, info);
}

// What the file tells of its own life. It opens and closes also where that cannot be written.
void countUse(Document &document, bool opens) {
    enum : size_t {
        TimeInUse = 0,
        Closings,
        LongestUse,
        MostRecords = 7,
        Openings,
        Made = 11,
        OldestSystems = 13, // none yet; two further on too
        AllTime = 51
    };
    const int64_t now = GetDateTime();
    Action action;
    FileSlot file = document.write();
    FileInfoRecord info;
    auto &values = info.values;
    if (!DBGetRecord(file, at::Use, info)) {
        values[OldestSystems] = values[OldestSystems + 2] = INT32_MAX;
        values[Made] = int32_t(now);
    }
    const auto add = [&](size_t place, int64_t more) {
        values[place] = int32_t(std::min<int64_t>(int64_t(values[place]) + more, INT32_MAX));
    };
    int64_t &openedAt = document.state<Counter>().openedAt;
    if (opens) {
        openedAt = now;
        add(Openings, 1);
        add(AllOpenings, 1);
        add(OpeningsWithIndexes, 1);
    } else if (openedAt != 0) {
        const int64_t time = std::max<int64_t>(0, now - openedAt);
        add(Closings, 1);
        add(TimeInUse, time);
        add(AllTime, time);
        values[LongestUse] =
            int32_t(std::max<int64_t>(values[LongestUse], std::min<int64_t>(time, INT32_MAX)));
    }
    values[MostRecords] = std::max(values[MostRecords], int32_t(document.recordCount()));
    if (DBPutRecord(file, at::Use, info)) action.commit();
}

Answer<Document *> announce(std::unique_ptr<DocumentData> data, bool tells = true, const Uses &uses = {}) {
    Document &document = OpenFiles::add(std::move(data));
    document.state<Counter>();
    const bool complete = document.readOnly() || OpenFiles::data(document).onHost;
    Failure failure = complete ? Failure() : beginWriting(document, uses);
    if (!failure && tells && !complete) countUse(document, true);
    if (!failure) applyFieldRules(document);
    if (!failure && tells && !complete) failure = takeOverView(document);
    if (failure) {
        OpenFiles::remove(document);
        return failure;
    }
    if (tells) tellOpened(document);
    return &document;
}

// Here: not read-only, nor another machine's.
bool isWritten(Document &document) {
    return !document.readOnly() && !OpenFiles::data(document).onHost;
}

Failure flush(Document &document) {
    const DocumentData &data = OpenFiles::data(document);
    if (!isWritten(document) || engine::flush(data.file.cursor) == engine::kOk) return {};
    return engineFailure(document.title());
}

Failure writeCount(Document &document) {
    Action action;
    FileSlot file = document.write();
    if (!DBPutLongValue(file, at::RecordCount, uint32_t(document.recordCount())))
        return engineFailure(document.title());
    return action.commit();
}

// A file that can be written says that it was closed properly.
Failure finishWriting(Document &document) {
    if (!isWritten(document)) return {};
    {
        Action action;
        if (Failure failure = writeCount(document)) return failure;
        countUse(document, false);
        if (Failure failure = action.commit()) return failure;
    }
    return flush(document);
}

} // namespace

bool hasIndexes(const Document &document) {
    FileSlot file = document.read();
    FileInfoRecord info;
    DBGetRecord(file, at::Use, info);
    return !document.readOnly() || info.values[OpeningsWithIndexes] == info.values[AllOpenings];
}

// [k][] makes an empty sub-tree.
bool writeStructure(FileSlot &file, const IntlFormats &formats, const IntlNames &names) {
    bool good = true;
    const auto unlessThere = [&](const Bytes &key, auto write) {
        if (good && !DBKeyExists(file, key)) good = write(key);
    };
    unlessThere(RootMarkerKey, [&](const Bytes &key) { return DBPutKey(file, key); });
    for (const auto &tree :
         {at::Layouts, at::Indexes, at::Records, at::Fields, at::FieldsByName, at::Requests, at::SortFields,
          at::ImportFields, at::ExportFields, at::ScriptOrder, at::Scripts, at::Passwords})
        unlessThere(tree, [&](const Bytes &key) { return DBPutKey(file, key + Bytes(1, '\0')); });
    const auto record = [&](const Bytes &place, const auto &value) {
        unlessThere(place, [&](const Bytes &key) { return DBPutRecord(file, key, value); });
    };
    const auto text = [&](const Bytes &place, const Bytes &value) {
        unlessThere(place, [&](const Bytes &key) { return DBPut(file, key, value); });
    };
    text(at::LastLayout, Key({0}));
    unlessThere(at::RecordCount, [&](const Bytes &key) { return DBPutLongValue(file, key, 0); });
    text(at::CreatorVersion, ProgramVersion);
    record(at::WindowState, WindowStateRecord());
    record(at::Preferences, DocumentPrefs());
    record(at::Formats, formats);
    record(at::Names, names);
    text(at::Today, CurrentDateTimeText(DateType, formats));
    return good && (DBKeyExists(file, at::PasswordCheck) || storeCheckValue(file));
}

Answer<Document *> createDocument(const std::string &path) {
    auto data = std::make_unique<DocumentData>();
    data->path = uniquePath(path);
    if (!DBCreateFile(data->file, data->path, ProgramVersion)) return engineFailure(titleOf(path));
    Failure failure = writeNewFile(*data);
    if (!failure) failure = createTemporary(*data);
    if (failure) {
        data->file = FileSlot();
        engine::removeFile(data->path);
        return failure;
    }
    return announce(std::move(data));
}

std::function<Answer<std::string>(const std::string &path)> &formerFiles() {
    static std::function<Answer<std::string>(const std::string &path)> convert;
    return convert;
}

static Answer<Document *> openOnHost(std::unique_ptr<DocumentData> data, const OpenOptions &options) {
    if (!sharedFiles()) return Failure(Fail::NoFile, {}, titleOf(data->path));
    OpenOptions asked = options;
    if (!asked.password && options.origin) asked.password = OpenFiles::data(*options.origin).password;
    Answer<SharedFiles::File> file = sharedFiles()->open(data->path, asked);
    if (!file) return file.failure();
    data->file = std::move(file->slot);
    data->onHost = true;
    data->readOnly = data->onlyReads = file->readOnly || options.readOnly;
    data->recordCount = file->recordCount;
    data->privileges = file->privileges;
    data->password = file->password;
    data->passwordKey = file->passwordKey;
    readFormats(*data);
    if (Failure failure = createTemporary(*data)) return failure;
    return announce(std::move(data));
}

Answer<Document *> openDocument(const std::string &path, const OpenOptions &options) {
    auto data = std::make_unique<DocumentData>();
    data->path = uniquePath(path);
    if (Document *open = documentAt(data->path)) return open;
    data->usesSystemFormats = options.origin && OpenFiles::data(*options.origin).usesSystemFormats;
    if (isOnHost(data->path)) return openOnHost(std::move(data), options);
    std::string version;
    if (formerFiles() && !engine::check(data->path, &version) && version.starts_with("Rud 2.")) {
        // It makes a file, which an action cannot take back: askForMissing() leads here again behind it.
        if (Action::current()) return Failure(Fail::NoFile, {}, titleOf(data->path));
        const Answer<std::string> converted = formerFiles()(data->path);
        return converted ? openDocument(*converted, options) : Answer<Document *>(converted.failure());
    }
    if (Failure failure = openFile(*data, options)) {
        const bool inUse = failure.code == Fail::FileLocked && sharedFiles();
        const std::string hosted = inUse ? sharedFiles()->hostedAs(data->path) : std::string();
        return hosted.empty() ? Answer<Document *>(failure) : openDocument(hosted, options);
    }
    Uses uses;
    if (!data->readOnly && !DBKeyExists(data->file, at::Level)) {
        const auto goOn = [](std::string_view, std::string_view) { return true; };
        if (!DBWalk(data->file, {}, goOn).failed()) uses = usesOfContents(data->file);
        if (!uses) { // nothing could be written to it once a damaged page was met
            data->file = FileSlot();
            if (Failure failure = openFile(*data, options)) return failure;
        }
    }
    if (Failure failure = check(*data)) return failure;
    readFormats(*data);
    if (Failure failure = enterPassword(*data, options)) return failure;
    if (Failure failure = createTemporary(*data)) return failure;
    if (!data->readOnly) dropOldIndexes(data->file);
    const Answer<Document *> opened = announce(std::move(data), true, uses);
    if (opened && options.origin && whenNeeded) whenNeeded(**opened);
    return opened;
}

Answer<Document *> openUnasked(const std::string &path) {
    auto data = std::make_unique<DocumentData>();
    data->path = uniquePath(path);
    if (Failure failure = openFile(*data, {})) return failure;
    readFormats(*data);
    data->recordCount = countRecords(data->file);
    if (Failure failure = createTemporary(*data)) return failure;
    return announce(std::move(data), false);
}

Failure closeDocument(Document &document, bool anyway) {
    assert(!Action::current());
    if (!anyway && !isOnHost(document))
        if (Failure failure = makeAlone(document)) return failure;
    Failure failure = finishWriting(document);
    if (failure && !anyway) return failure;
    const int counted = document.recordCount();
    tellClosing(document);
    // A new record that was still in edit goes with its window.
    if (!failure && isWritten(document) && document.recordCount() != counted) failure = writeCount(document);
    if (Failure late = flush(document); !failure) failure = late; // what was to be remembered
    if (!failure && isWritten(document))
        DBCompress(OpenFiles::data(document).file); // a failure leaves the file as it is
    OpenFiles::remove(document);
    return failure;
}

WindowStateRecord windowState(const Document &document) {
    WindowStateRecord state;
    FileSlot slot = document.read();
    DBGetRecord(slot, at::WindowState, state);
    return state;
}

DocumentPrefs prefsOf(const Document &document) {
    DocumentPrefs prefs;
    FileSlot slot = document.read();
    DBGetRecord(slot, at::Preferences, prefs);
    return prefs;
}

Failure writeWindowState(Document &document, const WindowStateRecord &state) {
    FileSlot slot = document.write();
    return DBPutRecord(slot, at::WindowState, state) ? Failure() : engineFailure();
}

Failure keepWindowState(Document &document, const WindowStateRecord &state) {
    Action action;
    if (Failure failure = writeWindowState(document, state)) return failure;
    return action.commit();
}

} // namespace documents
