// Modes, layouts' views, zoom, and going from record to record.
#include "runtime/commands/commands.h"

#include <QMdiArea>
#include <QMdiSubWindow>

namespace commands {
namespace {

Failure modeChanged(bool changed) {
    return {int16_t(changed ? 0 : 1), {}, {}};
}

template <WindowMode mode> Failure setMode(CommandCall &call) {
    return modeChanged(call.window->setMode(mode));
}

Failure showPages(CommandCall &call) {
    const Failure failure = modeChanged(call.window->setMode(Preview));
    return failure ? failure : gatherGroups(*call.window);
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

// At the ends nothing happens.
template <int by> Failure stepRecord(CommandCall &call) {
    if (const Book pages = call.window->pages(); pages.number > 0)
        return modeChanged(call.window->goToPage(pages.number + by));
    return modeChanged(call.window->goToRecord(call.window->cursor().number() + by));
}

bool mayShowStatusArea(const CommandCall &call) {
    return !call.window->isStatusAreaLocked() || call.step == Step::ShowStatusArea;
}
Failure toggleStatusArea(CommandCall &call) {
    call.window->showStatusArea(!call.window->statusAreaShown());
    return {};
}

bool hasWindows(const CommandCall &) { // perhaps all are minimised
    return !openDocuments().empty();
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
    Frame::current()->tileWindows();
    return {};
}

Failure cascade(CommandCall &) {
    area()->setViewMode(QMdiArea::SubWindowView);
    area()->cascadeSubWindows();
    for (QMdiSubWindow *each : area()->subWindowList()) // the area makes them as small as they can be
        each->resize(area()->viewport()->size() * 3 / 4);
    return {};
}

constexpr int FirstFile = 5; // in the window menu, behind its own items

// Also one that is open for relationships only: choosing it shows it.
Document *chosenFile(const CommandCall &call) {
    const size_t index = size_t(call.item - FirstFile);
    return call.item >= FirstFile && index < openDocuments().size() ? openDocuments()[index] : nullptr;
}

Failure toWindow(CommandCall &call) {
    Document *document = chosenFile(call);
    if (!document) return Fail::NotAvailable;
    showDocument(*document);
    return {};
}

bool isFront(const CommandCall &call) {
    return chosenFile(call) == &call.window->document();
}

void listWindows() {
    Menu *menu = Menus::GetMHandle(Do::WindowMenu);
    if (!menu) return;
    for (const int item : menu->items())
        if (item >= FirstFile) menu->removeItem(item);
    int item = FirstFile;
    for (const Document *document : openDocuments())
        menu->append(doubleAmpersands(titleAmongOpen(*document)), item++);
}

} // namespace

void addWindowCommands() {
    using namespace Needs;
    constexpr auto Shown = Needs::Window;
    static const CommandRow rows[] = {
        {Do::BrowseMode, Shown, Leave::Record, nullptr, setMode<windows::Browse>, isMode<windows::Browse>},
        {Do::PreviewMode, Shown, Leave::Record, nullptr, showPages, isMode<Preview>},
        {Do::ViewAsForm, Shown | Needs::Browse | Needs::Find, Leave::Record, nullptr, view<false>,
         isView<false>},
        {Do::ViewAsList, Shown | Needs::Browse | Needs::Find, Leave::Record, nullptr, view<true>,
         isView<true>},
        {Do::ShowTextRuler,
         Shown | Needs::Browse | Needs::Find,
         {},
         nullptr,
         toggleTextRuler,
         isTextRulerShown},
        {Do::TileWindows, Needs::Nothing, Leave::Record, hasWindows, tile, nullptr},
        {Do::CascadeWindows, Needs::Nothing, Leave::Record, hasWindows, cascade, nullptr},
        {Do::OneWindowAtATime, Shown, {}, nullptr, enlargeWindow, isSingle},
        {{Do::WindowMenu, 0}, Needs::Nothing, Leave::Record, hasWindows, toWindow, isFront},
        {Do::EnlargeWindow, Shown, {}, nullptr, enlargeWindow, nullptr},
        {Do::ShowStatusArea, Shown, {}, mayShowStatusArea, toggleStatusArea, nullptr},
        {Do::NextPage, Shown | Record, {}, nullptr, stepRecord<1>, nullptr},
        {Do::NextPageByKey, Shown | Record, {}, nullptr, stepRecord<1>, nullptr},
        {Do::PreviousPage, Shown | Record, {}, nullptr, stepRecord<-1>, nullptr},
        {Do::PreviousPageByKey, Shown | Record, {}, nullptr, stepRecord<-1>, nullptr},
        {Do::PreviousPageByShift, Shown | Record, {}, nullptr, stepRecord<-1>, nullptr},
        {Do::NextRecord, Shown | Record, {}, nullptr, stepRecord<1>, nullptr},
        {Do::PreviousRecord, Shown | Record, {}, nullptr, stepRecord<-1>, nullptr},
    };
    addCommands(rows);
    onAdjust(listWindows);
    // While a script waits for values, the person stays in the window in front.
    onAdjust([] { Frame::current()->holdWindows(dialogs::isScriptPaused()); });
}

} // namespace commands
