// Modes, layouts' views, zoom, and going from record to record.
#include "runtime/commands/commands.h"

#include <QMdiArea>

namespace commands {
namespace {

Failure modeChanged(bool changed) {
    return {int16_t(changed ? 0 : 1), {}, {}};
}

template <WindowMode mode> Failure setMode(CommandCall &call) {
    return modeChanged(call.window->setMode(mode));
}

template <WindowMode mode> bool isMode(const CommandCall &call) {
    return call.window->mode() == mode;
}

template <bool list> Failure view(CommandCall &call) {
    call.window->showAsList(list);
    return {};
}

template <bool list> bool isView(const CommandCall &call) {
    return call.window->isList() == list;
}

template <int by> Failure stepRecord(CommandCall &call) {
    const int number = call.window->cursor().number() + by;
    if (number < 1 || number > call.window->cursor().count()) return {101, {}, {}};
    return modeChanged(call.window->goToRecord(number));
}

Failure toggleStatusArea(CommandCall &call) {
    call.window->showStatusArea(!call.window->statusAreaShown());
    return {};
}

QMdiArea *area() {
    return qobject_cast<QMdiArea *>(Frame::current()->centralWidget());
}

Failure toggleTextRuler(CommandCall &call) {
    call.window->showTextRuler(!call.window->textRulerShown());
    return {};
}
bool isTextRulerShown(const CommandCall &call) {
    return call.window->textRulerShown();
}

// Between one file at a time and windows side by side.
Failure enlargeWindow(CommandCall &call) {
    const bool single = area()->viewMode() == QMdiArea::TabbedView;
    area()->setViewMode(single ? QMdiArea::SubWindowView : QMdiArea::TabbedView);
    showDocument(call.window->document());
    return {};
}

bool isSingle(const CommandCall &) {
    return area()->viewMode() == QMdiArea::TabbedView;
}

Failure tile(CommandCall &) {
    area()->setViewMode(QMdiArea::SubWindowView);
    area()->tileSubWindows();
    return {};
}

Failure cascade(CommandCall &) {
    area()->setViewMode(QMdiArea::SubWindowView);
    area()->cascadeSubWindows();
    return {};
}

constexpr int FirstFile = 5; // in the window menu, behind its own items

std::vector<Document *> shownDocuments() { // others are open for relationships only
    std::vector<Document *> shown = openDocuments();
    std::erase_if(shown, [](const Document *document) { return !windowOf(*document); });
    return shown;
}

Failure toWindow(CommandCall &call) {
    const std::vector<Document *> shown = shownDocuments();
    const size_t index = size_t(call.item - FirstFile);
    if (call.item < FirstFile || index >= shown.size()) return {3, {}, {}};
    showDocument(*shown[index]);
    return {};
}

bool isFront(const CommandCall &call) {
    const std::vector<Document *> shown = shownDocuments();
    const size_t index = size_t(call.item - FirstFile);
    return call.item >= FirstFile && index < shown.size() && shown[index] == &call.window->document();
}

void listWindows() {
    Menu *menu = Menus::GetMHandle(8);
    if (!menu) return;
    for (const int item : menu->items())
        if (item >= FirstFile) menu->removeItem(item);
    int item = FirstFile;
    for (const Document *document : shownDocuments())
        menu->append(doubleAmpersands(toQString(document->title())), item++);
}

} // namespace

void addWindowCommands() {
    using namespace Needs;
    constexpr auto Shown = Needs::Window;
    static const CommandRow rows[] = {
        {{4, 1}, Shown, Leave::Record, nullptr, setMode<windows::Browse>, isMode<windows::Browse>},
        {{4, 3}, Shown, Leave::Record, nullptr, setMode<Preview>, isMode<Preview>},
        {{5, 9}, Shown | Needs::Browse | Needs::Find, Leave::Record, nullptr, view<false>, isView<false>},
        {{5, 10}, Shown | Needs::Browse | Needs::Find, Leave::Record, nullptr, view<true>, isView<true>},
        {{6, 10}, Shown | Needs::Browse | Needs::Find, {}, nullptr, toggleTextRuler, isTextRulerShown},
        {{8, 1}, Shown, Leave::Record, nullptr, tile, nullptr},
        {{8, 2}, Shown, Leave::Record, nullptr, cascade, nullptr},
        {{8, 4}, Shown, {}, nullptr, enlargeWindow, isSingle},
        {{8, 0}, Shown, Leave::Record, nullptr, toWindow, isFront},
        {{9, 1}, Shown, {}, nullptr, enlargeWindow, nullptr},
        {{9, 2}, Shown, {}, nullptr, toggleStatusArea, nullptr},
        {{9, 3}, Shown | Record, {}, nullptr, stepRecord<1>, nullptr},
        {{9, 4}, Shown | Record, {}, nullptr, stepRecord<1>, nullptr},
        {{9, 5}, Shown | Record, {}, nullptr, stepRecord<-1>, nullptr},
        {{9, 6}, Shown | Record, {}, nullptr, stepRecord<-1>, nullptr},
        {{9, 7}, Shown | Record, {}, nullptr, stepRecord<-1>, nullptr},
        {{9, 8}, Shown | Record, {}, nullptr, stepRecord<1>, nullptr},
        {{9, 9}, Shown | Record, {}, nullptr, stepRecord<-1>, nullptr},
    };
    addCommands(rows);
    onAdjust(listWindows);
}

} // namespace commands
