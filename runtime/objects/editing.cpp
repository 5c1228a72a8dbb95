// The object of the container that is being edited: opened by a double click or its verbs, stored when it is
// left.
#include "platform/toolbox/menus.h"
#include "runtime/objects/live.h"
#include "runtime/windows/menucommands.h"

#include <QMenu>
#include <QMenuBar>
#include <QTimer>

namespace objects {
namespace {

constexpr int16_t ObjectReplaced = 4201; // in its field, before its program saved it

LiveObject *active = nullptr;

TbOleRect toFrame(const Rect16 &r) {
    return {r.left, r.top, r.right, r.bottom};
}

int positionOf(QMenuBar *bar, int id) {
    const Menu *menu = Menus::GetMHandle(id);
    return menu ? int(bar->actions().indexOf(menu->widget()->menuAction())) : -1;
}

std::optional<DrawnObject> selectedObject() {
    return drawnObject ? drawnObject() : std::nullopt;
}

// Where the object in use is shown.
struct Seen {
    QWidget *window = nullptr;
    Rect16 frame, area;
    bool writable = false;
};
std::optional<Seen> seen() {
    if (FieldHost *host = ActiveEdit::host())
        return Seen{host->window().widget(), host->placeOf(ActiveEdit::place()), host->area(),
                    ActiveEdit::isWritable()};
    const std::optional<DrawnObject> drawn = selectedObject();
    if (!drawn) return {};
    return Seen{drawn->window->window().widget(), drawn->frame(), drawn->window->window().port().bounds(),
                !drawn->window->document().readOnly()};
}

void giveWindowContext(TbOleMessage &message) {
    const std::optional<Seen> place = seen();
    if (!place) return;
    message.position = toFrame(place->frame);
    message.clip = toFrame(place->area);
}

// Soon, once for all that happens until then.
void storeSoon(LiveObject &live) {
    live.isWaiting = true;
    QTimer::singleShot(0, Frame::current(), idle);
}

// What cannot be stored any more is told, and stays where it is.
int32_t putHeard(LiveObject &live) {
    if (live.isLost && !live.isInField()) return 0;
    live.isLost = false; // undoing has brought it back
    if (!live.writable) {
        live.isWaiting = false; // else it is told again and again
        questions().report(Fail::FieldNotWritable);
        return 0;
    }
    if (isBusy()) {
        live.isWaiting = true;
        return 0;
    }
    const Failure failure = live.put();
    live.isWaiting = false;
    if (!failure) return 1;
    live.isLost = failure.code == Fail::NoRecord;
    const Text name = toText(QString::fromStdString(live.folder));
    questions().report(live.isLost && !live.folder.empty() ? Failure{ObjectReplaced, {}, name} : failure);
    return 0;
}

// An object that is open elsewhere stays loaded; so does one that could not be stored.
void closeActive() {
    LiveObject *live = std::exchange(active, nullptr);
    if (live && !live->isOpen && !live->isWaiting) forget(live);
}

// Other programs take the file in an object, or a link's source.
void addFile(const Contents &contents, Parts &parts) {
    const std::optional<ContentPlace> place = isObject(contents) ? placeInEdit() : std::nullopt;
    if (!place) return;
    LiveObject object(*place, Frame::current(), true);
    if (!object.load(contents)) return;
    const auto copy = [&](const char *format, const char *part) {
        TbOleBlock data;
        if (!TbOleCopyData(object.object, format, nullptr, &data)) return false;
        parts.put(part, bytesOf(data));
        return true;
    };
    if (copy(TbOleFiles, TbOleFiles) || !copy(TbOleFileName, "FNAM")) return;
    parts.put("FILE", {}); // it may be empty
    copy(TbOleAnyFile, "FILE");
}

} // namespace

std::function<std::optional<DrawnObject>()> drawnObject;

std::optional<ContentPlace> placeInEdit() {
    if (!ActiveEdit::isActive()) {
        const std::optional<DrawnObject> drawn = selectedObject();
        return drawn ? std::optional(drawn->place) : std::nullopt;
    }
    if (!ActiveEdit::isContainer() || ActiveEdit::host()->findMode()) return {};
    const CatalogKey field = ActiveEdit::field();
    const Answer<FieldRef> home = resolveField(*ActiveEdit::record()->document(), field);
    if (!home) return {};
    const bool global = home->definition.storageKind == FieldDefinition::Global;
    return ContentPlace{home->document->id(), global ? Bytes() : ActiveEdit::record()->record(),
                        home->key.field, field.repetition};
}

LiveObject *activeObject() {
    return active;
}

void setActiveObject(LiveObject *live) {
    active = live;
}

LiveObject *loadActive() {
    const std::optional<ContentPlace> place = placeInEdit();
    if (!place) return nullptr;
    const Seen shown = *seen();
    const bool isNew = active && active->versions.empty();
    if (LiveObject *there = isNew ? active : loadAt(*place, shown.window); there != active) {
        // What is still written on another file's layout is stored.
        if (active && TbOleIsInPlaceActive(active->object) && !leaveActive()) return nullptr;
        closeActive(); // something else is there now, if only a former version
        active = there;
    }
    if (active) active->writable = shown.writable;
    return active;
}

bool openActive(int verb) {
    if (!loadActive()) return false;
    const Seen shown = *seen();
    QMenuBar *bar = Frame::current()->menuBar();
    TbOleSetFrameIPVars(bar, positionOf(bar, Do::FileMenu), positionOf(bar, Do::WindowMenu));
    const TbOleRect frame = toFrame(shown.frame);
    if (!TbOleDoVerb(active->object, verb, nullptr, &frame, 1, active->writable)) return false;
    // A file can be looked at in its program; what is edited here could not be stored.
    if (active->writable || (active->isOpen && !active->folder.empty()) || TbOleIsLink(active->object))
        return true;
    TbOleClose(active->object);
    questions().report(Fail::FieldNotWritable);
    return false;
}

bool leaveActive() {
    LiveObject *live = active;
    if (!live) return true;
    TbOleUIDeactivate(live->object, 1);
    const bool stored = !live->writable || live->store();
    if (!stored && !live->isLost && !live->isWaiting) return false;
    closeActive();
    return true;
}

void followActive() {
    // A widget cannot be moved while what is below it is drawn.
    if (active && TbOleIsInPlaceActive(active->object))
        QTimer::singleShot(0, Frame::current(), [] { TbOleUpdateIPObjectRects(); });
}

int32_t heard(TbOleMessage &message) {
    if (isLinksDialogUp()) {
        if (const int32_t answer = heardByLinks(message)) return answer;
    }
    auto *live = static_cast<LiveObject *>(TbOleGetRefCon(message.object));
    if (!live) return 0;
    switch (message.message) {
    case TbOleMsgObjectSaved:
        return putHeard(*live);
    case TbOleMsgObjectChanged:
        if (message.needsStore && !TbOleIsInPlaceActive(live->object)) storeSoon(*live);
        return 0;
    case TbOleMsgLinkState: // nothing of the object itself has changed, so that nothing else stores it
        if (live->reachable != bool(message.value)) putHeard(*live);
        return 0;
    case TbOleMsgGetWindowContext:
        giveWindowContext(message);
        return 0;
    case TbOleMsgPosRectChanged: // it stays in its field
        giveWindowContext(message);
        return 0;
    case TbOleMsgShowWindow:
        live->isOpen = message.value;
        if (message.value && *message.text) noteFolder(*live, message.text);
        if (!message.value) removeFolder(*live);
        return 0;
    case TbOleMsgShowLinks:
        QTimer::singleShot(0, Frame::current(), [] { choose(Do::ObjectLinks); });
        return 0;
    default:
        return 0;
    }
}

void addEditing() {
    addContainerTools({
        .open =
            [](const Contents &contents) {
                if (!isObject(contents)) return false;
                if (!openActive(TbOlePrimary) && active && !active->isOpen) leaveActive();
                return true;
            },
        .store = leaveActive,
        .closed =
            [] {
                if (active && active->place.layout.empty()) closeActive(); // a field's, not a layout's
            },
        .drawn = followActive,
        .file = [](const std::string &path, bool asLink) -> std::optional<int16_t> {
            return insertFile(path, asLink ? TbOleInsertLink : TbOleInsertFile);
        },
        .drag = addFile,
    });
    onAdjust([] {
        if (!active) return;
        DocumentWindow *front = frontWindow();
        TbOleOnIPDocWindowActivate(active->object,
                                   front && front->window().widget() == TbOleObjectHwnd(active->object));
    });
}

} // namespace objects
