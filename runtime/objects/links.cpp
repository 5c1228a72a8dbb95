// The links that a window shows: their dialog, bringing them up to date, turning them into something else.
#include "runtime/objects/live.h"
#include "runtime/scripts/steps.h"
#include "runtime/windows/menucommands.h"

#include <QElapsedTimer>
#include <algorithm>

namespace objects {
using namespace scripts;

namespace {

constexpr int FollowEvery = 2000; // milliseconds

// One at a time, while its dialog is open. Links of the record shown, in the order of the layout.
struct Session {
    DocumentWindow &window;
    std::vector<LiveObject *> links;
    std::vector<LiveObject *> changed, broken;
};
Session *session = nullptr;

enum class Whose { Record, RelatedToo };

// Containers that the layout shows of a record; of related ones too, in as many rows as its portals have.
std::vector<ContentPlace> containersShown(DocumentWindow &window, const RecordCursor &record, Whose whose) {
    std::vector<ContentPlace> places;
    const Layout &layout = window.layout();
    for (const LayoutObject &object : layout.objects) {
        const bool related = !object.relationship.empty();
        if (object.kind != LayoutObject::Field || (related && whose == Whose::Record)) continue;
        const Answer<FieldRef> field =
            resolveField(window.document(), {object.relationship, object.field, 1});
        if (!field || field->definition.dataType != ContainerType || field->definition.state == 0) continue;
        const bool global = field->definition.storageKind == FieldDefinition::Global;
        const bool inRows =
            object.portal >= 0 && layout.objects[size_t(object.portal)].relationship == object.relationship;
        for (int row = 1, rows = inRows ? portalRows(layout, object.portal).count : 1; row <= rows; ++row) {
            const Answer<RecordCursor> holder =
                related ? RecordCursor::related(record, object.relationship, row) : record;
            if (!holder) break;
            for (int number = 1; number <= std::max<int>(1, field->definition.repetitions); ++number)
                places.push_back(
                    {field->document->id(), global ? Bytes() : holder->record(), object.field, number});
        }
    }
    return places;
}

void keepLinks(std::vector<ContentPlace> &places) {
    std::erase_if(places, [](const ContentPlace &place) { return findAt(place) != Found::Link; });
}

std::vector<ContentPlace> linksShown(DocumentWindow &window, const RecordCursor &record,
                                     Whose whose = Whose::Record) {
    if (record.record().empty()) return {};
    std::vector<ContentPlace> places = containersShown(window, record, whose);
    keepLinks(places);
    return places;
}

// On the layout itself, as it is stored: whoever draws it is ahead of what the window has.
std::vector<ContentPlace> linksDrawn(DocumentWindow &window) {
    const Answer<Layout> layout = loadLayout(window.document(), window.layout().key);
    if (!layout) return {};
    std::vector<ContentPlace> places;
    for (const LaidObject &object : layout->objects)
        if (object.kind == LayoutObject::Graphic)
            places.push_back({window.document().id(), {}, object.dataKey, 1, layout->key});
    keepLinks(places);
    return places;
}

Failure mayChange(const ContentPlace &place) {
    Document *document = documentById(place.document);
    if (!document) return Fail::NoRecord;
    if (!place.layout.empty()) {
        const Answer<Layout> layout = loadLayout(*document, place.layout);
        return layout ? mayDesign(*document, *layout) : Failure(Fail::NoRecord);
    }
    RecordCursor cursor(*document, AllRecords);
    cursor.place(place.record);
    return records::mayChange(cursor, {{}, place.field, place.repetition});
}

void bringUpToDate(DocumentWindow &window, const std::vector<ContentPlace> &links, bool manualToo) {
    for (const ContentPlace &place : links) {
        if (mayChange(place)) continue;
        const size_t loaded = liveObjects().size();
        LiveObject *live = loadAt(place, window.window().widget());
        if (!live) continue;
        if ((manualToo || TbOleLinkGetUpdateOptions(live->object) == TbOleAutomatic) &&
            !TbOleLinkIsUpToDate(live->object) && TbOleUpdateLink(live->object))
            live->store();
        if (liveObjects().size() > loaded) forget(live);
    }
}

Failure editLinks(CommandCall &call) {
    DocumentWindow &window = *call.window;
    QWidget *widget = window.window().widget();
    Session links{window, {}, {}, {}};
    for (const ContentPlace &place :
         window.mode() == LayoutMode ? linksDrawn(window) : linksShown(window, window.cursor())) {
        if (LiveObject *live = loadAt(place, widget)) links.links.push_back(live);
    }
    const dialogs::Up up; // what is due meanwhile waits until all is stored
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
    return session->window.access() != FullAccess || mayChange(live.place);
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

Failure convertObject(CommandCall &) {
    LiveObject *live = loadActive();
    if (!live) return Fail::Stopped;
    const TbOleConvertRequest request{Frame::current(), nullptr};
    TbOleConvertObjDlg(live->object, &request, 0);
    live->isOpen ? live->store() : leaveActive(); // undone, it opens as it was before
    return {};
}

bool hasObject(const CommandCall &) {
    const std::optional<ContentPlace> place = placeInEdit();
    return place && ActiveEdit::isWritable() && findAt(*place) != Found::Nothing;
}

// Of the field in edit. Whatever else it holds is up to date as it is.
Failure updateLinkStep(StepCall &call) {
    if (call.has(Step::InField))
        if (Failure failure = goToFieldStep(call)) return failure;
    const std::optional<ContentPlace> place =
        ActiveEdit::isInField(call.window) ? placeInEdit() : std::nullopt;
    if (!place || findAt(*place) != Found::Link) return {};
    if (!ActiveEdit::isWritable()) return Fail::FieldNotWritable;
    LiveObject *live = loadActive();
    if (!live || !TbOleUpdateLink(live->object)) return Fail::NotAvailable;
    return live->store() ? Failure() : Fail::Stopped;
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
    bringUpToDate(*window, linksShown(*window, window->cursor()), false);
}

void updateLinks(DocumentWindow &window, const Bytes &one) {
    if (!std::ranges::count(window.layout().objects, ContainerType, &LayoutObject::dataType)) return;
    const std::vector<Bytes> records =
        one.empty() ? recordsOf(window.document(), window.cursor().list()) : std::vector{one};
    for (const Bytes &record : records) {
        RecordCursor cursor(window.document(), AllRecords);
        cursor.place(record);
        bringUpToDate(window, linksShown(window, cursor, Whose::RelatedToo), true);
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

void addLinkSteps() {
    static const StepRow rows[] = {{.code = Step::UpdateLink, .run = updateLinkStep}};
    addSteps(rows);
}

} // namespace objects
