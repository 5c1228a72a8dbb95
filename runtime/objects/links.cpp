// The links that a window shows: their dialog, bringing them up to date, turning them into something else.
#include "runtime/objects/live.h"
#include "runtime/windows/menucommands.h"

#include <QElapsedTimer>
#include <algorithm>

namespace objects {
namespace {

constexpr int FollowEvery = 2000; // milliseconds

// One at a time, while its dialog is open. Links of the record shown, in the order of the layout.
struct Session {
    DocumentWindow &window;
    std::vector<LiveObject *> links;
    std::vector<LiveObject *> changed, broken;
};
Session *session = nullptr;

// Containers of the record itself that the layout shows, without the related ones.
std::vector<ContentPlace> containersShown(DocumentWindow &window, const Bytes &record) {
    std::vector<ContentPlace> places;
    Document &document = window.document();
    for (const LayoutObject &object : window.layout().objects) {
        if (object.kind != LayoutObject::Field || !object.relationship.empty()) continue;
        const Answer<FieldRef> field = resolveField(document, {{}, object.field, 1});
        if (!field || field->definition.dataType != ContainerType || field->definition.state == 0) continue;
        const bool global = field->definition.storageKind == FieldDefinition::Global;
        for (int repetition = 1; repetition <= std::max<int>(1, field->definition.repetitions); ++repetition)
            places.push_back({document.id(), global ? Bytes() : record, object.field, repetition});
    }
    return places;
}

std::vector<ContentPlace> linksShown(DocumentWindow &window, const Bytes &record) {
    if (record.empty()) return {};
    std::vector<ContentPlace> places = containersShown(window, record);
    std::erase_if(places, [](const ContentPlace &place) { return findAt(place) != Found::Link; });
    return places;
}

Failure editLinks(CommandCall &call) {
    DocumentWindow &window = *call.window;
    QWidget *widget = window.window().widget();
    Session links{window, {}, {}, {}};
    for (const ContentPlace &place : linksShown(window, window.cursor().record())) {
        if (LiveObject *live = loadAt(place, widget)) links.links.push_back(live);
    }
    session = &links;
    TbOleDoc *document = TbOleNewDoc(widget, window.document().path().c_str());
    TbOleEditLinksDlg(document);
    TbOleDeleteDoc(document);
    session = nullptr;
    for (LiveObject *live : links.changed) {
        const Failure failure = std::ranges::count(links.broken, live) ? Failure() : live->put();
        if (failure) questions().report(failure);
    }
    for (LiveObject *live : links.links) {
        if (std::ranges::count(links.broken, live) ||
            (live != activeObject() && !live->isOpen && !live->isWaiting))
            forget(live);
    }
    return {};
}

// As everything else that the layout shows.
bool isKept(const LiveObject &live) {
    const RecordCursor &record = session->window.cursor();
    return session->window.access() != FullAccess ||
           mayChange(record, {{}, live.place.field, live.place.repetition});
}

// What the link shows stays, as a picture.
int32_t breakLink(LiveObject &live) {
    TbOleBlock picture;
    if (!TbOleCopyData(live.object, "image/png", nullptr, &picture)) return 0;
    const Contents kept = Contents::picture({reinterpret_cast<const char *>(picture.data), picture.size});
    free(picture.data);
    if (const Failure failure = storeAt(live.place, kept)) {
        questions().report(failure);
        return 0;
    }
    session->broken.push_back(&live);
    return 1;
}

Failure convertObject(CommandCall &call) {
    const std::optional<ContentPlace> place = placeInEdit();
    if (!activeObject() && place) setActiveObject(loadAt(*place, call.window->window().widget()));
    LiveObject *live = activeObject();
    if (!live) return Fail::Stopped;
    const TbOleConvertRequest request{Frame::current(), nullptr};
    TbOleConvertObjDlg(live->object, &request, 0);
    live->store();
    return {};
}

bool hasObject(const CommandCall &) {
    const std::optional<ContentPlace> place = placeInEdit();
    return place && ActiveEdit::isWritable() && findAt(*place) != Found::Nothing;
}

} // namespace

bool isLinksDialogUp() {
    return session;
}

int32_t heardByLinks(TbOleMessage &message) {
    auto *live = static_cast<LiveObject *>(TbOleGetRefCon(message.object));
    switch (message.message) {
    case TbOleMsgNextLink: {
        const auto at = std::ranges::find(session->links, live);
        const size_t next = live ? size_t(at - session->links.begin()) + 1 : 0;
        message.object = next < session->links.size() ? session->links[next]->object : nullptr;
        return 1;
    }
    case TbOleMsgCancelLink:
        return breakLink(*live);
    case TbOleMsgIsLinkKept:
        return isKept(*live);
    case TbOleMsgIsLinkSelected:
        return live == activeObject();
    case TbOleMsgLinkState:
    case TbOleMsgLinkChanged:
        if (!std::ranges::count(session->changed, live)) session->changed.push_back(live);
        return 1;
    default:
        return 0;
    }
}

void followLinks() {
    static QElapsedTimer last;
    DocumentWindow *window = frontWindow();
    if (!window || window->mode() != Browse || window->document().readOnly() || ActiveEdit::isActive() ||
        dialogs::isScriptRunning() || (last.isValid() && last.elapsed() < FollowEvery))
        return;
    last.start();
    updateLinks(*window, false);
}

void updateLinks(DocumentWindow &window, bool allRecords) {
    if (containersShown(window, {}).empty()) return;
    std::vector<Bytes> records = {window.cursor().record()};
    if (allRecords) {
        records.clear();
        RecordCursor cursor = window.cursor();
        for (bool more = cursor.goTo(1); more; more = cursor.step(1))
            records.push_back(cursor.record());
    }
    for (const Bytes &record : records) {
        RecordCursor cursor(window.document(), AllRecords);
        cursor.place(record);
        for (const ContentPlace &place : linksShown(window, record)) {
            if (mayChange(cursor, {{}, place.field, place.repetition})) continue;
            const size_t loaded = liveObjects().size();
            LiveObject *live = loadAt(place, window.window().widget());
            if (!live) continue;
            if (TbOleLinkGetUpdateOptions(live->object) == TbOleAutomatic &&
                !TbOleLinkIsUpToDate(live->object) && TbOleUpdateLink(live->object))
                live->store();
            if (liveObjects().size() > loaded) forget(live);
        }
    }
}

void addLinkCommands() {
    static const CommandRow rows[] = {
        {Do::ObjectLinks, Needs::Window | Needs::Browse | Needs::Record, Leave::Stay, nullptr, editLinks,
         nullptr},
        {Do::ConvertObject, Needs::Window | Needs::Browse | Needs::Field | Needs::Writable, Leave::Stay,
         hasObject, convertObject, nullptr},
    };
    addCommands(rows);
}

} // namespace objects
