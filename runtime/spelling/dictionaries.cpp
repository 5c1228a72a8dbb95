#include "runtime/spelling/dictionaries.h"

#include "platform/profile/profile.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QTimer>
#include <dlfcn.h>

namespace spelling {
namespace {

constexpr int LibraryName = 2055, ProfileSection = 2075, MainSetting = 10045, UserSetting = 10046;
constexpr int UsualNames = 25100, MainName = 1, UserName = 2;
constexpr int16_t NoDictionary = 901;

std::optional<Library> load() {
    const QString name = QCoreApplication::applicationDirPath() + '/' + toQString(GetString(LibraryName));
    void *module = dlopen(QFile::encodeName(name).constData(), RTLD_NOW | RTLD_LOCAL); // for good
    if (!module) return {};
    bool whole = true;
    const auto find = [&]<class F>(F *&function, const char *name) {
        function = reinterpret_cast<F *>(dlsym(module, name));
        whole = whole && function;
    };
    Library found{};
    find(found.init, "SPInitSpeller");
    find(found.load, "SP_LoadSpell");
    find(found.unload, "SP_UnloadSpell");
    find(found.findBadWord, "SP_FindBadWord");
    find(found.findLastWord, "SP_FindLastWord");
    find(found.spellLastWord, "SP_SpellLastWord");
    find(found.openDialog, "SP_OpenSpellDialog");
    find(found.doDialog, "SP_DoSpellDialog");
    find(found.closeDialog, "SP_CloseSpellDialog");
    find(found.chooseDictionaries, "SP_InstallDictionariesFull");
    find(found.editUserDictionary, "SP_EditUserDictionary");
    return whole && found.init() ? std::optional(found) : std::nullopt;
}

// ---- Which ones

using File = StoredDictionarySettings::File;

QString pathOf(const File &file) {
    return file.name.empty() ? QString() : QDir(toQString(file.folder)).filePath(toQString(file.name));
}

// Names are kept in the file's character set; one that it lacks would lead nowhere.
File fileAt(const QString &path) {
    const QFileInfo info(path);
    File file{toText(info.absolutePath()), toText(info.fileName())};
    return !path.isEmpty() && pathOf(file) == info.absoluteFilePath() ? file : File();
}

// A dictionary is known by its ending, and by that of the file itself where a link leads to it: words are
// written into those of users, and a solution may name any file.
bool isDictionary(const QString &path, const char *ending) {
    const QFileInfo file(QFileInfo(path).canonicalFilePath());
    return file.isFile() && file.suffix().compare(ending, Qt::CaseInsensitive) == 0;
}

// Also of former ones. Dictionaries there go by their names: the folder is called otherwise on each computer,
// and perhaps tomorrow.
bool isOfPrograms(const QString &folder) {
    return QDir(folder) == QDir(programFolder()) ||
           QFileInfo::exists(QDir(folder).filePath(toQString(GetString(LibraryName))));
}

// Those that come with the programs lie beside each of them, others perhaps beside one only.
File asStored(File file) {
    const QDir programs(QCoreApplication::applicationDirPath());
    if (isOfPrograms(toQString(file.folder)) && programs.exists(toQString(file.name))) file.folder.clear();
    return file;
}

// The dictionary that a solution names; empty where it is missing.
QString named(const File &file, const char *ending) {
    const QString name = toQString(file.name), folder = toQString(file.folder);
    QStringList places{QDir(programFolder()).filePath(name),
                       QDir(QCoreApplication::applicationDirPath()).filePath(name)};
    if (!folder.isEmpty()) places.insert(isOfPrograms(folder) ? places.size() : 0, pathOf(file));
    for (const QString &path : places)
        if (isDictionary(path, ending)) return path;
    return {};
}

// What this computer uses where a file says nothing.
QString usual(int setting, int name, const char *ending) {
    const Profile profile = Profile::varelo();
    const QString chosen =
        profile.text(toQString(GetString(ProfileSection)), toQString(GetString(setting)), {});
    if (isDictionary(chosen, ending)) return QFileInfo(chosen).absoluteFilePath();
    for (const QString &folder :
         {profile.text("Varelo", "Varelo Directory", {}), profile.text("Varelo", "User Directory", {}),
          programFolder(), QCoreApplication::applicationDirPath()}) {
        const QString path = QDir(folder).filePath(toQString(GetIndString(UsualNames, name)));
        if (!folder.isEmpty() && isDictionary(path, ending)) return path;
    }
    return {};
}

struct DocumentSpelling { // what is known of an open file
    explicit DocumentSpelling(Document &document) { read(document); }
    void read(Document &document) {
        FileSlot slot = document.read();
        settings = {};
        const bool isOwn = bool(DBGetRecord(slot, at::Dictionaries, settings));
        const bool wantsNone = isOwn && settings.user.name.empty();
        const QString main = named(settings.main, "mpr"), user = named(settings.user, "upr");
        settings.main = fileAt(main.isEmpty() ? usual(MainSetting, MainName, "mpr") : main);
        if (!wantsNone) settings.user = fileAt(user.isEmpty() ? usual(UserSetting, UserName, "upr") : user);
    }

    StoredDictionarySettings settings;
    bool isToldWithout = false; // that it has no main dictionary
};

DocumentSpelling &spellingOf(Document &document) {
    return document.state<DocumentSpelling>();
}

// ---- The pair in use

struct Pair {
    QString main, user;
    bool operator==(const Pair &) const = default;
};
std::optional<Pair> inUse;
std::optional<Pair> missing; // could not be loaded, and the person knows

void unload() {
    uint8_t mainOpen = 0, userOpen = 0;
    if (std::exchange(inUse, std::nullopt)) library()->unload(&mainOpen, &userOpen);
}

struct Paths { // to be rewritten by the library
    char main[SPPathSize] = {}, user[SPPathSize] = {};

    explicit Paths(const Pair &pair) {
        qstrncpy(main, QFile::encodeName(pair.main).constData(), sizeof main);
        qstrncpy(user, QFile::encodeName(pair.user).constData(), sizeof user);
    }
};

} // namespace

const Library *library() {
    static const std::optional<Library> one = load();
    return one ? &*one : nullptr;
}

bool hasMainDictionary(Document &document) {
    return library() && !spellingOf(document).settings.main.name.empty();
}

bool hasUserDictionary(Document &document) {
    return hasMainDictionary(document) && !spellingOf(document).settings.user.name.empty();
}

bool useDictionaries(Document &document, bool again) {
    if (!hasMainDictionary(document)) return false;
    const StoredDictionarySettings &settings = spellingOf(document).settings;
    const Pair wanted{pathOf(settings.main), pathOf(settings.user)};
    if (inUse == wanted) return true;
    if (!again && missing == wanted) return false;
    unload();
    const Paths paths(wanted);
    uint8_t mainOpen = 1, userOpen = !wanted.user.isEmpty();
    const dialogs::Up messages;
    if (library()->load(paths.main, paths.user, 0, 0, &mainOpen, &userOpen, nullptr) != 0) {
        missing = wanted;
        return false;
    }
    missing.reset();
    inUse = wanted;
    return true;
}

StoredDictionarySettings settingsOf(Document &document) {
    return spellingOf(document).settings;
}

void tellWithoutDictionary(Document &document) {
    if (!library() || hasMainDictionary(document)) return;
    if (std::exchange(spellingOf(document).isToldWithout, true)) return;
    QTimer::singleShot(0, Frame::current(), [] { questions().report(NoDictionary); });
}

void keepContext(Document &document, bool shown) {
    spellingOf(document).settings.expanded = shown;
}

Failure writeSettings(Document &document, const StoredDictionarySettings &settings) {
    const StoredDictionarySettings shown = settingsOf(document);
    Action action;
    FileSlot slot = document.write();
    StoredDictionarySettings stored = settings, own;
    stored.main = asStored(settings.main);
    stored.user = asStored(settings.user);
    if (DBGetRecord(slot, at::Dictionaries, own)) { // those that are only missing here stay named
        if (pathOf(settings.main) == pathOf(shown.main)) stored.main = own.main;
        if (pathOf(settings.user) == pathOf(shown.user)) stored.user = own.user;
    }
    if (!DBPutRecord(slot, at::Dictionaries, stored)) return engineFailure();
    if (Failure failure = action.commit()) return failure;
    slot = {};
    spellingOf(document).read(document);
    const bool lacksWords = settings.alertMode != AlertOff && !hasMainDictionary(document);
    spellingOf(document).isToldWithout = lacksWords;
    return lacksWords ? Failure(NoDictionary) : Failure();
}

Failure chooseDictionaries(CommandCall &call) {
    Document &document = call.window->document();
    StoredDictionarySettings settings = settingsOf(document);
    unload();
    Paths paths({pathOf(settings.main), pathOf(settings.user)});
    const std::string before = std::string(paths.main) + '\n' + paths.user;
    {
        const dialogs::Up dialog;
        int16_t mainValue = 0, userValue = 0;
        library()->chooseDictionaries(paths.main, paths.user, &mainValue, &userValue, false, nullptr);
    }
    if (std::string(paths.main) + '\n' + paths.user == before) return {};
    settings.main = fileAt(QFile::decodeName(paths.main));
    settings.user = fileAt(QFile::decodeName(paths.user));
    return writeSettings(document, settings);
}

Failure editUserDictionary(CommandCall &call) {
    const StoredDictionarySettings settings = settingsOf(call.window->document());
    unload();
    const Paths paths({pathOf(settings.main), pathOf(settings.user)});
    uint8_t mainOpen = 1, userOpen = 1;
    const dialogs::Up dialog;
    library()->editUserDictionary(paths.main, paths.user, 0, 0, &mainOpen, &userOpen, true, nullptr);
    return {};
}

} // namespace spelling
