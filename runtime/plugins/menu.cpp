// The Preferences menu offers the settings of plug-ins that have some.
#include "runtime/plugins/filesettings.h"
#include "runtime/plugins/host.h"

namespace plugins {
namespace {

constexpr int FirstItem = 4, OwnSettings = 3, FirstWithSettings = 2; // kinds, from 0

bool isOffered(const Plugin &plugin) {
    return plugin.enabled && plugin.kind >= FirstWithSettings;
}

// The plug-ins behind the menu's items.
std::vector<size_t> offered() {
    std::vector<size_t> indexes;
    for (size_t i = 0; i < all().size(); ++i)
        if (isOffered(all()[i])) indexes.push_back(i);
    return indexes;
}

void showItems() {
    Menu *menu = Menus::GetMHandle(Do::PreferencesMenu);
    if (!menu) return;
    static std::vector<Text> shown;
    std::vector<Text> names;
    for (const size_t index : offered())
        names.push_back(all()[index].name);
    const size_t own = 2, items = menu->items().size();
    if (names == shown && items == own + (names.empty() ? 0 : names.size() + 1)) return;
    shown = names;
    for (int item = FirstItem; menu->items().size() > own && item < FirstItem + int(items); ++item)
        menu->removeItem(item);
    if (!names.empty() && menu->items().size() == own) menu->appendSeparator();
    int item = FirstItem;
    for (const Text &name : names) {
        menu->append(doubleAmpersands(toQString(name)) + "...", item);
        ++item;
    }
}

Failure chosen(CommandCall &call) {
    const std::vector<size_t> indexes = offered();
    const int place = call.item - FirstItem;
    if (place < 0 || size_t(place) >= indexes.size()) return Fail::NotAvailable;
    const size_t index = indexes[size_t(place)];
    Document *document = call.window ? &call.window->document() : nullptr;
    if (all()[index].kind != OwnSettings)
        return document ? askFileSettings(*document, index) : Fail::NotAvailable;
    configure(index, document, true);
    return {};
}

} // namespace

void addMenuItems() {
    static const CommandRow rows[] = {
        {{Do::PreferencesMenu, 0}, Needs::Nothing, Leave::Stay, nullptr, chosen, nullptr}};
    addCommands(rows);
    onAdjust(showItems);
}

} // namespace plugins
