// What the right button offers in a field: its link, the clipboard and the formats of texts.
#include "runtime/commands/commands.h"

#include <QDesktopServices>
#include <QUrl>

namespace commands {
namespace {

constexpr int ContextMenu = 127;
constexpr Command Clipboard[] = {Do::Cut, Do::Copy, Do::Paste, Do::Clear, {}, Do::SelectAll};
constexpr Command OpenContents{0, 1}; // stands in no menu
constexpr int LinkTexts = 71, GoTo = 12, GoToAddress = 13;

// Texts come from anywhere: only addresses on the net are opened.
QUrl linkAtSelection() {
    if (!ActiveEdit::text()) return {};
    const QUrl link = QUrl::fromUserInput(toQString(ActiveEdit::text()->QTEGetURLText()));
    static const QStringList schemes{"http", "https", "ftp", "mailto", "tel"};
    return schemes.contains(link.scheme()) ? link : QUrl();
}

} // namespace

void showContextMenu(DocumentWindow &window, Point16 at) {
    adjustMenus();
    Menu menu(ContextMenu, "");
    std::vector<Command> offered;
    const auto offer = [&](const QString &text, Command command, bool enabled, int submenu = 0) {
        offered.push_back(command);
        const int item = menu.append(text, int(offered.size()));
        menu.enableItem(item, enabled);
        if (submenu) menu.setSubmenu(item, submenu);
    };
    const QUrl link = linkAtSelection();
    if (!link.isEmpty()) {
        const QString address = link.toString();
        offer(address.size() > 60 ? toQString(GetIndString(LinkTexts, GoToAddress))
                                  : toQString(GetIndString(LinkTexts, GoTo)) + doubleAmpersands(address),
              {}, true);
        menu.appendSeparator();
    }
    if (const Text tool = ActiveEdit::toolOfContents(); !tool.empty()) {
        offer(toQString(tool), OpenContents, true);
        menu.appendSeparator();
    }
    // Behind the Object menu's own items stand those of the object in edit.
    const Menu *objects = ActiveEdit::isContainer() ? Menus::GetMHandle(Do::ObjectMenu) : nullptr;
    const size_t before = offered.size();
    for (const int item : objects ? objects->items() : std::vector<int>())
        if (item > Do::ConvertObject.item)
            offer(objects->itemText(item), {Do::ObjectMenu, item}, objects->itemEnabled(item));
    if (offered.size() > before) menu.appendSeparator();
    for (const Command &command : Clipboard) {
        const Menu *source = Menus::GetMHandle(command.menu);
        if (source)
            offer(source->itemText(command.item), command, isEnabled(command, frontCall()));
        else
            menu.appendSeparator();
    }
    const Menu *formats = Menus::GetMHandle(Do::FormatMenu);
    if (formats && ActiveEdit::canFormat()) {
        menu.appendSeparator();
        for (const int item : formats->items())
            if (item != 0 && formats->itemEnabled(item))
                offer(formats->itemText(item), {Do::FormatMenu, item}, true, formats->submenu(item));
    }
    const Command chosen =
        PopUpMenuSelect(menu, window.window().toScreen({int16_t(at.h + 2), int16_t(at.v + 2)}));
    if (chosen.menu != ContextMenu) {
        if (chosen.item) choose(chosen); // from one of the format menus
    } else if (const Command command = offered[size_t(chosen.item) - 1]; command == OpenContents) {
        ActiveEdit::openContents();
    } else if (command.menu) {
        Frame::current()->commandOfKey(command);
    } else {
        QDesktopServices::openUrl(link);
    }
}

} // namespace commands
