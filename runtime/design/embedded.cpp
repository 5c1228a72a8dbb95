// Pictures and embedded objects on a layout, by the same commands as in containers.
#include "platform/toolbox/menus.h"
#include "runtime/design/objectdialogs.h"
#include "runtime/design/sharedcommand.h"
#include "runtime/media/media.h"

namespace design {
namespace {

constexpr int Show = -1; // a verb that every object knows

std::optional<DrawnObject> selectedObject() {
    DocumentWindow *window = frontWindow();
    if (!window || window->mode() != LayoutMode) return {};
    const Editor &editor = editorOf(window->document());
    const Layout &layout = editor.layout();
    const int index = editor.selection().size() == 1 ? indexOf(layout, *editor.selection().begin()) : -1;
    if (index < 0 || layout.key.empty()) return {};
    const LaidObject &object = layout.objects[size_t(index)];
    if (object.kind != LayoutObject::Graphic || object.options & Locked || !object.data.picture ||
        !object.data.picture->part("EMBO"))
        return {};
    return DrawnObject{
        {window->document().id(), {}, object.dataKey, 1, layout.key}, window, [window, id = object.id] {
            const Layout &now = editorOf(window->document()).layout();
            const int at = indexOf(now, id);
            return at < 0 ? Rect16() : toUnits(now.objects[size_t(at)].rect, window->drawing());
        }};
}

bool isObject(const CommandCall &) {
    return selectedObject().has_value();
}

Failure insertObject(CommandCall &call) {
    const std::optional<MadeObject> object = askObject(*call.window);
    if (!object) return Fail::Stopped;
    if (const Failure failure = addContents(*call.window, object->contents)) return failure;
    if (object->isNew) openActive(Show);
    return {};
}

Failure insertPicture(CommandCall &call) {
    const Answer<Contents> picture = media::askPicture();
    if (!picture) return picture.failed() ? picture.failure() : Failure(Fail::Stopped);
    return addContents(*call.window, *picture);
}

template <int menu, int item> Failure asInFields(CommandCall &call) {
    return Shared<menu, item>::before.run(call);
}

} // namespace

std::vector<Command> objectVerbs() {
    std::vector<Command> verbs;
    const Menu *menu = Menus::GetMHandle(Do::ObjectMenu);
    if (!menu || !selectedObject()) return verbs;
    for (const int item : menu->items())
        if (item > Do::ConvertObject.item) verbs.push_back({Do::ObjectMenu, item});
    if (!verbs.empty()) verbs.push_back({});
    return verbs;
}

void addEmbeddedCommands() {
    drawnObject = selectedObject;
    const CommandRow rows[] = {
        Shared<Do::ExchangeMenu, 2>::row(insertPicture, draws),
        Shared<Do::ObjectMenu, 1>::row(asInFields<Do::ObjectMenu, 1>, draws),
        Shared<Do::ObjectMenu, 2>::row(insertObject, draws),
        Shared<Do::ObjectMenu, 4>::row(asInFields<Do::ObjectMenu, 4>, isObject),
        Shared<Do::ObjectMenu, 0>::row(asInFields<Do::ObjectMenu, 0>, isObject),
    };
    addCommands(rows);
}

} // namespace design
