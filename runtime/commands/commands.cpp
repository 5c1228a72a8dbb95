#include "runtime/commands/commands.h"

#include "platform/toolbox/colours.h"
#include "platform/toolbox/fonts.h"

#include <QWidget>
#include <map>

namespace commands {
namespace {

std::map<std::pair<int, int>, CommandRow> &table() {
    static std::map<std::pair<int, int>, CommandRow> rows;
    return rows;
}

std::vector<std::function<void()>> &adjusters() {
    static std::vector<std::function<void()>> all;
    return all;
}

bool isThere(uint32_t needs, const CommandCall &call) {
    if (!call.window) return needs == Needs::Nothing;
    DocumentWindow &window = *call.window;
    const Document &document = window.document();
    const bool edited = ActiveEdit::host() == call.window;
    const auto lacks = [&](uint32_t need, bool has) { return (needs & need) && !has; };
    const uint32_t mode = window.mode() == Browse    ? Needs::Browse
                          : window.mode() == Find    ? Needs::Find
                          : window.mode() == Preview ? Needs::Paged
                                                     : Needs::Nothing;
    const uint32_t modes = needs & (Needs::Browse | Needs::Find | Needs::Paged);
    if (modes && !(modes & mode)) return false;
    return !(
        lacks(Needs::Record, window.cursor().number() > 0) ||
        lacks(Needs::Writable, !document.readOnly() && window.access() == FullAccess) ||
        lacks(Needs::Field, ActiveEdit::isInField(call.window)) ||
        lacks(Needs::Text, edited && ActiveEdit::text()) ||
        lacks(Needs::Selection, edited && (!ActiveEdit::text() || ActiveEdit::text()->QTEIsSelected())) ||
        lacks(Needs::EditRecords, document.may(PrivilegeEditRecords)) ||
        lacks(Needs::CreateRecords, document.may(PrivilegeCreateRecords)) ||
        lacks(Needs::DeleteRecords, document.may(PrivilegeDeleteRecords)) ||
        lacks(Needs::Print, document.may(PrivilegePrint)) ||
        lacks(Needs::Export, document.may(PrivilegeExport)) ||
        lacks(Needs::Layout, document.may(PrivilegeDesignLayouts)));
}

// A script waits for values: the person stays on its records. Requests can be added, and go again.
bool mayChooseWhilePaused(Command command) {
    constexpr Command OfRequests[] = {Do::NewRecord, Do::NewWithoutAsking, Do::DuplicateRecord,
                                      Do::DeleteRecord, Do::DeleteWithoutAsking};
    constexpr Command Barred[] = {Do::ChangePassword,      Do::SaveCopy,      Do::NewSolution,
                                  Do::NewSolutionFromFile, Do::Open,          Do::Recover,
                                  Do::OpenFromHost,        Do::ImportRecords, Do::ExportRecords};
    constexpr int BarredMenus[] = {Do::SelectMenu, Do::ObjectMenu, Do::PreferencesMenu, Do::DefineMenu,
                                   Do::LayoutsMenu};
    const bool isMode = command == Do::BrowseMode || command == Do::FindMode || command == Do::PreviewMode;
    if (isMode || command == Do::Quit || command == Do::Close) return dialogs::mayStopScript();
    if (frontWindow() && frontWindow()->findMode() && std::ranges::count(OfRequests, command)) return true;
    return command.menu != Do::ModeMenu && !std::ranges::count(Barred, command) &&
           !std::ranges::count(BarredMenus, command.menu) &&
           !(command.menu == Do::WindowMenu && command.item > Do::OneWindowAtATime.item);
}

// Who does not see a layout has nothing there to copy, check, sort or hand on. Scripts know what they do.
bool needsSeenLayout(Command command) {
    constexpr Command Single[] = {Do::Copy, Do::CopyAllRecords, Do::ImportRecords, Do::ExportRecords,
                                  Do::ObjectLinks};
    return command.menu == Do::SelectMenu || command.menu == Do::SpellingMenu ||
           (command.menu == Do::ModeMenu && command.item > Do::DrawMode.item) ||
           std::ranges::count(Single, command);
}

bool isSeenFor(Command command) {
    DocumentWindow *window = frontWindow();
    return !window || window->access() != NoAccess || !needsSeenLayout(command);
}

// What scripts and the password leave to the person at the screen.
bool mayChoose(Command command) {
    const int menu = command.menu;
    const bool ends = command == Do::Quit || command == Do::Close;
    if (dialogs::isScriptRunning()) return ends && dialogs::mayStopScript();
    if (dialogs::isScriptPaused() && !mayChooseWhilePaused(command)) return false;
    if (!isSeenFor(command)) return false;
    DocumentWindow *window = frontWindow();
    const uint16_t rights = window ? window->document().privileges() : 0;
    const auto lies = [menu](int first, int last) { return menu >= first && menu <= last; };
    if (!(rights & (PrivilegeMinimalMenus | PrivilegeLimitedMenus))) return true;
    constexpr Command OnFile[] = {Do::ChangePassword, Do::PageSetup, Do::Print,         Do::PrintAtOnce,
                                  Do::PrintOnce,      Do::SaveCopy,  Do::ImportRecords, Do::ExportRecords};
    if (std::ranges::count(OnFile, command)) return false;
    if (rights & PrivilegeMinimalMenus) // the solution's own scripts remain
        return command == Do::Preferences ||
               !(lies(Do::EditMenu, Do::FormatMenu) || lies(Do::InsertMenu, Do::ObjectMenu));
    return menu != Do::SelectMenu && menu != Do::ModeMenu;
}

bool mayPress(Command command) { // its key or button
    return !dialogs::isScriptRunning() && isSeenFor(command);
}

std::vector<std::function<void(Command)>> &choosers() {
    static std::vector<std::function<void(Command)>> all;
    return all;
}

bool isBusy = false;

} // namespace

void addCommands(std::span<const CommandRow> rows) {
    for (const CommandRow &row : rows)
        table()[{row.command.menu, row.command.item}] = row;
}

const CommandRow *findCommand(Command command) {
    auto found = table().find({command.menu, command.item});
    if (found == table().end()) found = table().find({command.menu, 0});
    return found == table().end() ? nullptr : &found->second;
}

CommandCall frontCall() {
    CommandCall call;
    call.window = frontWindow();
    call.ask = !(currentModifiers() & ShiftKey);
    return call;
}

bool meets(uint32_t needs, const CommandCall &call) {
    return isThere(needs, call);
}

bool isEnabled(Command command, const CommandCall &call) {
    const CommandRow *row = findCommand(command);
    return row && isThere(row->needs, call) && (!row->enabled || row->enabled(call));
}

Failure perform(Command command, CommandCall &call) {
    using namespace Needs;
    constexpr uint32_t Rights =
        Writable | EditRecords | CreateRecords | DeleteRecords | Needs::Print | Export | Needs::Layout;
    if (!isEnabled(command, call)) {
        const CommandRow *row = findCommand(command);
        const bool mayNot = row && call.window && !isThere(row->needs & Rights, call);
        return mayNot ? Fail::NoAccess : Fail::NotAvailable;
    }
    const CommandRow &row = *findCommand(command);
    if (call.item == 0) call.item = command.item;
    if (row.leave && !ActiveEdit::leave(*row.leave)) return Fail::Stopped;
    return row.run(call);
}

static void chooseIf(bool (*may)(Command), Command command) {
    if (isBusy || dialogs::isDialogUp() || isOccupied()) return;
    isBusy = true;
    CommandCall call = frontCall();
    call.item = command.item;
    if (may(command) && isEnabled(command, call)) {
        for (const auto &chosen : choosers())
            chosen(command);
        if (const Failure failure = perform(command, call)) questions().report(failure);
        // From wherever it was chosen: typing goes on in the field.
        DocumentWindow *front = frontWindow();
        if (front && ActiveEdit::isInField(front) && Frame::current()->isActiveWindow())
            front->window().widget()->setFocus();
    }
    isBusy = false;
    adjustMenus();
}

void choose(Command command) {
    chooseIf(mayChoose, command);
}

void onChoose(std::function<void(Command)> chosen) {
    choosers().push_back(std::move(chosen));
}

void onAdjust(std::function<void()> adjust) {
    adjusters().push_back(std::move(adjust));
}

static bool offersAny(const Menu &menu) {
    return std::ranges::any_of(menu.items(), [&](int item) { return item != 0 && menu.itemEnabled(item); });
}

void adjustMenus() {
    if (!Frame::current()) return;
    for (const auto &adjust : adjusters())
        adjust();
    CommandCall call = frontCall();
    for (int id = 36; id >= 2; --id) { // submenus before what opens them
        Menu *menu = Menus::GetMHandle(id);
        if (!menu) continue;
        for (const int item : menu->items()) {
            if (item == 0) continue;
            call.item = item;
            const CommandRow *row = findCommand({id, item});
            // Items that open a menu are as good as what they open.
            if (!row) {
                const Menu *opened = Menus::GetMHandle(menu->submenu(item));
                menu->enableItem(item, opened && mayChoose({id, item}) && offersAny(*opened));
                continue;
            }
            menu->enableItem(item, mayChoose({id, item}) && isEnabled({id, item}, call));
            if (row->checked) menu->checkItem(item, call.window && row->checked(call));
        }
    }
}

void setKeys(Frame &frame, const std::vector<std::string> &tables) {
    // Held down, they would make or delete one record after the other.
    constexpr Command Once[] = {Do::NewRecord, Do::DuplicateRecord, Do::DeleteRecord};
    std::vector<Menus::Key> keys;
    for (const std::string &table : tables)
        for (const Accelerator &key : GetAccelerators(table)) {
            const Command command{key.menu, key.item};
            if (!frame.isKiosk())
                keys.push_back(
                    {QString::fromStdString(key.key), command, !std::ranges::count(Once, command)});
        }
    Menus::setKeys(&frame, keys);
}

void installMenus(Frame &frame) {
    adjusters().clear(); // of a frame before this one
    choosers().clear();
    Menus::attach(frame.menuBar());
    for (int id = 2; id <= 36; ++id) {
        std::unique_ptr<Menu> menu = GetMenu(id);
        if (!menu) continue;
        if (id == 11)
            for (const QString &font : installedFonts())
                menu->append(doubleAmpersands(font));
        if (id == 18) {
            menu->setPalette(PaletteSwatches(14), PaletteColumns);
            dialogs::offerOtherColour(*menu);
        }
        Menus::InsertMenu(std::move(menu), id <= 8 || id == 23 || id == 24 || id == 36 ? 0 : -1);
    }
    setKeys(frame, {"BRWSACCELS"});
    Menus::opening = adjustMenus;
    Menus::chosen = [](Command command, bool fromMenu) {
        // While requests are typed, these keys are the status area's.
        DocumentWindow *window = frontWindow();
        const bool key = !fromMenu && window && window->mode() == Find;
        if (key && command == Do::Omit) return window->openSymbols();
        // Who types needs the clipboard, whatever menus the password leaves.
        if (!fromMenu && command.menu == Do::EditMenu) return chooseIf(mayPress, command);
        choose(key && command == Do::Open ? Do::ToggleOmit : command);
    };
    frame.command = choose;
    frame.commandOfKey = [](Command command) { chooseIf(mayPress, command); };
    frame.windowChanged = adjustMenus;
    frame.contextMenu = showContextMenu;
    addWindowCommands();
    addFindCommands();
    addSortCommands();
    addRecordCommands();
    addEditCommands();
    addReplaceCommands();
    addInsertCommands();
    addFormatCommands();
    adjustMenus();
}

} // namespace commands
