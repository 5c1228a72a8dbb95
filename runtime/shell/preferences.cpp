#include "runtime/shell/preferences.h"

#include "platform/profile/profile.h"
#include "runtime/plugins/pluginpage.h"
#include "runtime/shell/dialing.h"
#include "runtime/spelling/spelling.h"

#include <QApplication>
#include <QFile>

namespace shell {
namespace {

constexpr int Minutes[] = {10, 15, 30, 60}; // between flushes

// Settings by the numbers of their names.
constexpr int CommandKeys = 10009, FlushMinutes = 10010, UserName = 10011, RealSize = 10012,
              TemporaryFolder = 10015, DragTexts = 10035;
constexpr int FirstYes = 10001, LastYes = 10005; // words for a switch that is on
constexpr int ProgramDialog = 700, FlushChoices = 10003, DocumentDialog = 720;
constexpr int FormatsDialog = 1123, OfSystem = 1, OfFile = 2;
QString setting(int name) {
    return toQString(GetString(name));
}

void useFlushMinutes(int minutes) {
    databaseServices().flushInterval = minutes * 60 * 60;
}

// The nearest interval that the dialog offers; 0: flushed whenever there is time.
int nearestMinutes(int stored) {
    if (stored == 0) return 0;
    return stored < 11 ? 10 : stored < 16 ? 15 : stored < 31 ? 30 : 60;
}

Failure applicationPreferences(CommandCall &) {
    enum {
        OK = 1,
        Cancel = 2,
        Tabs = 3,
        AnyTime = 10,
        Interval = 11,
        Choice = 14,
        Name = 15,
        CommandKey = 16,
        DragText = 17
    };
    const int stored = databaseServices().flushInterval / (60 * 60);
    Dialog dialog(ProgramDialog, {toText(QString::number(engine::cacheSize() / 1024))});
    dialog.setMaxLength(Name, 31);
    dialog.setText(Name, documentSettings().userName);
    dialog.setChecked(DragText, dragSettings().texts);
    const bool usedCommandKey = Menus::alternatives("Ctrl+1").size() > 1;
    dialog.setChecked(CommandKey, usedCommandKey);
    std::vector<Dialog::Choice> choices;
    for (int item = 1; item <= CountIndStrings(FlushChoices); ++item)
        choices.emplace_back(GetIndString(FlushChoices, item));
    dialog.setChoices(Choice, choices, int(std::ranges::find(Minutes, stored) - Minutes) % 4 + 1);
    dialog.setChecked(stored ? Interval : AnyTime);
    dialog.enable(Choice, stored > 0);
    DialingPages dialing(dialog);
    plugins::PluginPage pluginPage(dialog);
    int hit = 0;
    while ((hit = dialog.next()) != OK) {
        if (hit == Cancel) return pluginPage.cancel(), Fail::Stopped;
        dialog.enable(Choice, dialog.checked(Interval));
        dialing.hit(hit);
        pluginPage.hit(hit);
    }
    Profile profile = Profile::varelo();
    bool written = dialing.save();
    written = pluginPage.save() && written;
    const auto keep = [&](int name, const QString &value) {
        written = profile.write(settingsSection(), setting(name), value) && written;
    };
    if (dialog.changed(Name)) {
        documentSettings().userName = dialog.text(Name);
        keep(UserName, toQString(dialog.text(Name)));
    }
    if (dialog.checked(DragText) != dragSettings().texts) {
        dragSettings().texts = !dragSettings().texts;
        keep(DragTexts, QString::number(dragSettings().texts));
    }
    if (dialog.checked(CommandKey) != usedCommandKey) {
        Menus::useCommandKey(!usedCommandKey);
        keep(CommandKeys, QString::number(!usedCommandKey));
    }
    const int wanted = dialog.checked(Interval) ? Minutes[dialog.choice(Choice) - 1] : 0;
    if (wanted != stored) {
        useFlushMinutes(wanted);
        keep(FlushMinutes, QString::number(wanted));
    }
    if (frontWindow()) frontWindow()->refresh();
    return {int16_t(written ? Fail::None : Fail::WriteProtected), {}, toText(profile.path())};
}

constexpr int FirstAlert = 6, FirstPlacement = 9; // as stored

Failure documentPreferences(CommandCall &call) {
    enum { OK = 1, Cancel = 2, Alerts = 9, LastAlert = 11, Placements = 16, LastPlacement = 17 };
    Document &document = call.window->document();
    StoredDictionarySettings settings = spelling::settingsOf(document);
    Dialog dialog(DocumentDialog, {document.title()});
    dialog.setChecked(Alerts + std::clamp(settings.alertMode - FirstAlert, 0, 2));
    dialog.setChecked(Placements + std::clamp(settings.placement - FirstPlacement, 0, 1));
    for (int hit = 0; (hit = dialog.next()) != OK;)
        if (hit == Cancel) return Fail::Stopped;
    settings.alertMode = int16_t(FirstAlert + dialog.radio(Alerts, LastAlert) - Alerts);
    settings.placement = int16_t(FirstPlacement + dialog.radio(Placements, LastPlacement) - Placements);
    return spelling::writeSettings(document, settings);
}

bool isWritable(const CommandCall &call) {
    return !call.window->document().readOnly();
}

// ---- Formats

constexpr uint32_t UsesSystemFormats = 1 << 18, MayAsk = 1 << 25; // in the file's window state

// What was chosen holds the next time too.
Failure useFormats(Document &document, bool ofSystem) {
    document.useSystemFormats(ofSystem);
    if (DocumentWindow *window = windowOf(document)) window->refresh();
    if (document.readOnly()) return {};
    WindowStateRecord state = windowState(document);
    state.flags = (state.flags & ~(UsesSystemFormats | MayAsk)) | (ofSystem ? UsesSystemFormats : 0);
    return keepWindowState(document, state);
}

Failure toggleFormats(CommandCall &call) {
    Document &document = call.window->document();
    return useFormats(document, !usesSystemFormats(document));
}

bool hasChoice(const CommandCall &call) {
    return call.window->document().hasForeignFormats();
}

bool areFormatsOfSystem(const CommandCall &call) {
    return usesSystemFormats(call.window->document());
}

// The item stands there only for files that give the choice.
void showFormatsItem() {
    Menu *menu = Menus::GetMHandle(Do::FormatMenu);
    if (!menu) return;
    const std::vector<int> items = menu->items();
    const bool shown = std::ranges::count(items, Do::UseSystemFormats.item);
    const bool wanted = frontWindow() && frontWindow()->document().hasForeignFormats();
    if (wanted && !shown) menu->append(toQString(GetIndString(0, 11)), Do::UseSystemFormats.item);
    if (!wanted && shown) menu->removeItem(Do::UseSystemFormats.item);
}

} // namespace

QString settingsSection() {
    return toQString(GetString(2075));
}

bool isOn(const Profile &profile, int name, bool usual) {
    const QString value = profile.text(settingsSection(), setting(name), {});
    if (value.isEmpty()) return usual;
    if (profile.number(settingsSection(), setting(name), 0) != 0) return true;
    for (int word = FirstYes; word <= LastYes; ++word)
        if (value.compare(setting(word), Qt::CaseInsensitive) == 0) return true;
    return false;
}

// For all programs of the desktop; times in milliseconds.
static void loadDragSettings(Profile &profile) {
    const auto number = [&](const char *key, int fallback) {
        return std::clamp(profile.number("windows", key, fallback), 0, 10000);
    };
    const auto ticks = [&](const char *key, int fallback) {
        return uint32_t(number(key, fallback) * 60 / 1000);
    };
    DragSettings &settings = dragSettings();
    settings.distance = number("DragMinDist", 2);
    settings.delay = ticks("DragDelay", 200);
    settings.scrollInset = number("DragScrollInset", 11);
    settings.scrollDelay = ticks("DragScrollDelay", 200);
    settings.scrollInterval = ticks("DragScrollInterval", 50);
    settings.texts = isOn(profile, DragTexts);
}

void loadPreferences() {
    Profile profile = Profile::varelo();
    loadDragSettings(profile);
    Menus::useCommandKey(isOn(profile, CommandKeys));
    showRealSizes(isOn(profile, RealSize));
    std::optional<QString> name = profile.text(settingsSection(), setting(UserName));
    if (!name) {
        name = qEnvironmentVariable("USER");
        if (!name->isEmpty()) profile.write(settingsSection(), setting(UserName), *name);
    }
    documentSettings().userName = toText(*name).substr(0, 31);
    documentSettings().temporaryFolder =
        QFile::encodeName(profile.text(settingsSection(), setting(TemporaryFolder), {})).toStdString();
    useFlushMinutes(nearestMinutes(profile.number(settingsSection(), setting(FlushMinutes), 0)));
}

void addPreferenceCommands() {
    using namespace Needs;
    static const CommandRow rows[] = {
        {Do::ProgramPreferences, Nothing, Leave::Stay, nullptr, applicationPreferences, nullptr},
        {Do::DocumentPreferences, Needs::Window, Leave::Stay, isWritable, documentPreferences, nullptr},
        {Do::UseSystemFormats, Needs::Window, Leave::Record, hasChoice, toggleFormats, areFormatsOfSystem},
    };
    addCommands(rows);
    onAdjust(showFormatsItem);
}

bool usesSystemFormats(const Document &document) {
    return &document.formatsInUse() != &document.formats();
}

bool askFormats(Document &document, std::optional<bool> ofCaller, bool front) {
    if (!document.hasForeignFormats()) return false;
    const WindowStateRecord state = windowState(document);
    const bool hasChosen = !(state.flags & MayAsk);
    if (ofCaller && !(front && hasChosen)) {
        document.useSystemFormats(*ofCaller);
    } else if (hasChosen) {
        document.useSystemFormats(state.flags & UsesSystemFormats);
    } else if (!dialogs::isScriptRunning()) {
        Dialog dialog(FormatsDialog, {document.title()});
        dialog.setCancelItem(OfFile);
        if (const Failure failure = useFormats(document, dialog.next() == OfSystem))
            questions().report(failure);
    }
    return usesSystemFormats(document);
}

} // namespace shell
