#include "runtime/plugins/host.h"
#include "runtime/commands/formuladialog.h"

#include "platform/profile/profile.h"
#include "runtime/formulas/files.h"

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QTimer>
#include <csignal>
#include <dlfcn.h>
#include <regex>

namespace plugins {
namespace {

constexpr int Section = 2076, SwitchedOff = 2098, Starting = 2099, Ended = 2100;
constexpr const char *OffAtFirst = "TWEB";
constexpr size_t IdLength = 4;

struct Library {
    QString path;
    Text id = {};
    void *module = nullptr;
    void (*call)(TBCallBlock *) = nullptr;
    bool wantsStart = false, wantsIdle = false, wantsEvents = false;
    std::vector<std::string> functions = {};
};
std::vector<Plugin> known;
std::vector<Library> libraries; // in the same order

// ---- Settings

QString setting(int number) {
    return Profile::varelo().text(toQString(GetString(Section)), toQString(GetString(number)), {});
}
bool store(int number, const QString &value) {
    return Profile::varelo().write(toQString(GetString(Section)), toQString(GetString(number)), value);
}

// While it lives, the program would know the next time which library has ended it.
class Started {
public:
    explicit Started(const QString &file) {
        store(Starting, QString::number(QCoreApplication::applicationPid()) + ' ' + file);
    }
    ~Started() { store(Starting, {}); }
    Started(const Started &) = delete;
    Started &operator=(const Started &) = delete;
};

void noteEnded() {
    const QString started = setting(Starting), file = started.section(' ', 1);
    // Another program of this user may be starting just now.
    if (file.isEmpty() || kill(started.section(' ', 0, 0).toInt(), 0) == 0) return;
    QStringList ended = setting(Ended).split('|', Qt::SkipEmptyParts);
    if (!ended.contains(file)) ended += file;
    store(Ended, ended.join('|'));
    store(Starting, {});
}

void forgetEnded(const QString &file) {
    QStringList ended = setting(Ended).split('|', Qt::SkipEmptyParts);
    if (ended.removeAll(file)) store(Ended, ended.join('|'));
}

bool isSwitchedOff(const Text &id) {
    const QString stored = setting(SwitchedOff);
    const std::string ids = stored.isEmpty() ? OffAtFirst : stored.toStdString();
    for (size_t at = 0; at + IdLength <= ids.size(); at += IdLength)
        if (ids.compare(at, IdLength, id) == 0) return true;
    return false;
}

// ---- Calls

Text called;

int64_t call(const Library &library, TBCallBlock block) {
    if (!library.call) return 0;
    const Text caller = std::exchange(called, library.id); // one may lead to another
    block.routines = &routines();
    const bool captured = dialogs::doesScriptHearErrors(); // a plug-in may hide failures during its call
    library.call(&block);
    dialogs::hideErrors(captured);
    called = caller;
    return block.result;
}

// ---- Libraries

void close(Library &library) {
    if (library.module) dlclose(library.module);
    library.module = nullptr;
    library.call = nullptr;
}

// What it tells of itself. False: nonsense.
bool describe(Plugin &plugin, Library &library) {
    static const std::regex Options("^[A-Za-z0-9]{4}[1-9].{6}[^]*");
    using TextProc = const char *(int32_t);
    const auto text = reinterpret_cast<TextProc *>(dlsym(library.module, "TBExternText"));
    library.call = reinterpret_cast<void (*)(TBCallBlock *)>(dlsym(library.module, "TBExternCallProc"));
    if (!text || !library.call) return false;
    const auto get = [&](int32_t number) {
        const char *found = text(number);
        return std::string(found ? found : "");
    };
    const std::string options = get(TBOptions);
    if (!std::regex_match(options, Options)) return false;
    const auto wants = [&](size_t position) { return options[position] == 'Y'; };
    plugin.id = library.id = options.substr(0, IdLength);
    plugin.kind = options[4] - '1';
    plugin.canConfigure = wants(5);
    library.wantsStart = wants(7);
    library.wantsIdle = wants(8);
    library.wantsEvents = wants(9);
    plugin.name = take(get(TBName).c_str());
    plugin.description = take(get(TBDescription).c_str());
    constexpr int32_t Most = 1000; // functions
    library.functions.clear();
    for (int32_t i = 0; wants(6) && i < Most; ++i) {
        const std::string name = get(TBFirstFunction + i);
        if (name.empty()) break;
        library.functions.push_back(take(name.c_str()));
    }
    return true;
}

bool open(Plugin &plugin, Library &library) {
    library.module = dlopen(QFile::encodeName(library.path).constData(), RTLD_NOW | RTLD_LOCAL);
    const auto isTaken = [&](const Plugin &other) { return &other != &plugin && other.id == plugin.id; };
    if (library.module && describe(plugin, library) && std::ranges::none_of(known, isTaken)) return true;
    close(library);
    return false;
}

void add(Plugin plugin, Library library) {
    const auto before = [&](const Plugin &other) { return IUMagString(other.name, plugin.name) > 0; };
    const auto at = std::ranges::find_if(known, before) - known.begin();
    known.insert(known.begin() + at, std::move(plugin));
    libraries.insert(libraries.begin() + at, std::move(library));
}

void find(const QFileInfo &file) {
    const auto isKnown = [&](const Plugin &plugin) { return plugin.file == file.fileName(); };
    if (!isSafeToLoad(file.absoluteFilePath()) || std::ranges::any_of(known, isKnown)) return;
    Plugin plugin{file.fileName(), toText(file.completeBaseName()), {}, {}};
    Library library{file.absoluteFilePath()};
    if (!setting(Ended).split('|').contains(plugin.file)) {
        const Started started(plugin.file);
        if (!open(plugin, library)) return;
    }
    add(std::move(plugin), std::move(library));
}

// ---- What happens to files, told when there is time

class Events : Observer {
public:
    void tell(TBEventCode code, int document, TBRecord record = 0) {
        const auto listens = [](const Library &library) { return library.wantsEvents; };
        if (std::ranges::none_of(libraries, listens)) return;
        if (m_waiting.empty()) QTimer::singleShot(0, &m_soon, [this] { deliver(); });
        const Event event{code, document, record};
        if (m_waiting.empty() || !(m_waiting.back() == event)) m_waiting.push_back(event);
    }
    void deliver() {
        for (const Event &event : std::exchange(m_waiting, {})) {
            const Document *document = documentById(event.document);
            if (!document || (event.code == TBLayoutDeleted && isThere(event))) continue;
            for (size_t i = 0; i < libraries.size(); ++i)
                if (known[i].enabled && libraries[i].wantsEvents)
                    call(libraries[i], {.code = TBEvent,
                                        .event = event.code,
                                        .parameter1 = event.document,
                                        .parameter2 = event.record});
        }
    }

private:
    struct Event {
        TBEventCode code;
        int document;
        TBRecord record;
        bool operator==(const Event &) const = default;
    };

    static bool isThere(const Event &layout) {
        const std::vector<LayoutName> all = layoutNames(*documentById(layout.document));
        return std::ranges::count(all, recordKey(layout.record), &LayoutName::key) > 0;
    }

    void opened(Document &document) override { tell(TBFileOpened, document.id()); }
    void closing(Document &document) override { // the last time that it can be read
        tell(TBFileCloses, document.id());
        deliver();
    }
    void changed(const std::vector<Change> &changes) override {
        for (const Change &change : changes) {
            const TBRecord record = recordNumber(change.key);
            if (change.kind == Change::Added) tell(TBRecordAdded, change.document, record);
            if (change.kind == Change::Layout) tell(TBLayoutDeleted, change.document, record);
            if (change.kind == Change::Deleted) tell(TBRecordDeleted, change.document, record);
            if (change.kind == Change::Record || change.kind == Change::Field)
                tell(TBRecordChanged, change.document, record);
        }
    }

    std::vector<Event> m_waiting;
    QObject m_soon;
};
std::unique_ptr<Events> events;

// ---- Functions

Answer<FieldValue> callFunction(const formulas::Call &formula) {
    constexpr size_t Longest = 64'000;
    const Text name = formula.arguments[0].text.text;
    for (size_t i = 0; i < libraries.size(); ++i) {
        const auto at = std::ranges::find_if(libraries[i].functions,
                                             [&](const Text &each) { return EqualString(each, name); });
        if (!known[i].enabled || at == libraries[i].functions.end()) continue;
        const ReadingOnly reading;
        const TBHandle argument = newHandle(toQString(formula.arguments[1].text.text).toStdString()),
                       answer = newHandle();
        call(libraries[i], {.code = TBFunction,
                            .parameter1 = at - libraries[i].functions.begin(),
                            .parameter2 = argument,
                            .result = answer});
        const std::string *bytes = handleBytes(answer);
        const std::optional<Text> text = bytes ? std::optional(take(bytes->c_str())) : std::nullopt;
        disposeHandle(argument);
        disposeHandle(answer);
        if (!text || text->size() > Longest) return {};
        return formulas::textResult(formula, *text);
    }
    return {};
}

} // namespace

const Text &calledPlugin() {
    return called;
}

const std::vector<Plugin> &all() {
    return known;
}

void load(const QStringList &folders) {
    noteEnded();
    for (const QString &folder : folders)
        for (const QFileInfo &file : QDir(folder).entryInfoList({"*.TBX", "*.tbx"}, QDir::Files, QDir::Name))
            find(file);
    events = std::make_unique<Events>();
    for (size_t i = 0; i < known.size(); ++i)
        if (libraries[i].call && !isSwitchedOff(known[i].id)) enable(i, true);
}

void load() {
    const QString name = "/SYSTEM";
    load({programFolder() + name, QCoreApplication::applicationDirPath() + name});
}

void unload() {
    for (size_t i = 0; i < known.size(); ++i) {
        enable(i, false);
        close(libraries[i]);
    }
    known.clear();
    libraries.clear();
    events = nullptr;
}

bool enable(size_t index, bool on) {
    Plugin &plugin = known[index];
    Library &library = libraries[index];
    if (plugin.enabled == on) return true;
    if (!on) {
        if (library.wantsStart) call(library, {.code = TBShutDown});
        plugin.enabled = false;
        return true;
    }
    const Started started(plugin.file);
    forgetEnded(plugin.file);
    if (!library.call && !open(plugin, library)) return false;
    constexpr int64_t Least = 4, Most = 255;
    const int64_t answer = library.wantsStart ? call(library, {.code = TBInitialise}) : Least;
    plugin.enabled = answer >= Least && answer <= Most;
    return plugin.enabled;
}

void configure(size_t index, Document *document, bool fromMenu) {
    call(libraries[index],
         {.code = fromMenu ? TBMenuCommand : TBConfigure, .parameter1 = document ? document->id() : 0});
}

bool saveEnabled() {
    Text off;
    for (const Plugin &plugin : known)
        if (!plugin.enabled) off += plugin.id;
    // An empty list would stand for the usual one.
    return store(SwitchedOff, off.empty() ? QString("-") : toQString(off));
}

void idle() {
    for (size_t i = 0; i < libraries.size(); ++i)
        if (known[i].enabled && libraries[i].wantsIdle) call(libraries[i], {.code = TBIdle});
}

void addPluginCommands() {
    formulas::setFunction(formulas::Asks::Plugin, callFunction);
    pluginFunctions = [] { // for whoever writes a formula
        std::vector<FunctionGroup> groups;
        for (size_t i = 0; i < libraries.size(); ++i)
            if (known[i].enabled && !libraries[i].functions.empty())
                groups.push_back({known[i].name, libraries[i].functions});
        return groups;
    };
    addMenuItems();
}

} // namespace plugins
