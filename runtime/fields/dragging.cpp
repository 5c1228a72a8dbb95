// Dragging out of the field in edit, and dropping into any field.
//
// A drag gives a copy, wherever it ends; only within one text it moves, unless Ctrl is held. What a drop
// brings is taken at once and put in as soon as the drag is over: the program that it comes from must not
// wait for a question.
#include "runtime/fields/edit.h"

#include "platform/toolbox/clipboard.h"
#include "platform/toolbox/events.h"

#include <QPainter>
#include <QWidget>
#include <cstdlib>

namespace fields {
namespace {

constexpr int MostPicture = 200; // units, of what follows the mouse
constexpr int16_t FieldIsFull = 4211, DoesNotFit = 4215;

bool isDragging = false;

// The mouse has to move, or to stay down for a while. Else it was a click.
bool isDrag(const MousePress &press) {
    const uint32_t start = TickCount();
    const DragSettings &settings = dragSettings();
    Window &window = edit().host->window();
    while (StillDown()) {
        const Point16 at = window.mouse();
        if (std::max(std::abs(at.h - press.at.h), std::abs(at.v - press.at.v)) >= settings.distance)
            return true;
        if (TickCount() - start > settings.delay) return true;
    }
    return false;
}

QImage pictureToDrag() {
    Edit &e = edit();
    const QRect box = toQRect(e.host->placeOf(e.place)).intersected(toQRect(e.host->area()));
    QImage picture = e.host->window().widget()->grab(box).toImage();
    if (picture.width() > MostPicture || picture.height() > MostPicture)
        picture = picture.scaled(MostPicture, MostPicture, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    return picture;
}

// A text that a drag is over, if it is not in edit: drawn meanwhile as if it were.
struct Below {
    FieldHost *host = nullptr;
    Bytes record;
    FieldPlace place;
    Rect16 box;
    std::unique_ptr<EditRecord> text;

    bool isSame(const Below &other) const {
        return host == other.host && record == other.record && place == other.place && box == other.box;
    }
} below;

Answer<RecordCursor> holderOf(const FieldHost &, const RecordCursor &record, const LayoutObject &object,
                              const FieldPlace &place) {
    const auto cursorOn = object.portal >= 0 ? RecordCursor::inPortal : RecordCursor::related;
    const Answer<RecordCursor> found = cursorOn(record, object.relationship, place.row);
    return found || found.failed() ? found : cursorOn(record, object.relationship, 0);
}

// Null: nothing is typed there.
std::unique_ptr<EditRecord> textBelow(FieldHost &host, const RecordCursor &record, const FieldPlace &place,
                                      const Rect16 &box) {
    const LayoutObject &object = host.layout().objects[size_t(place.object)];
    const Answer<FieldRef> field =
        resolveField(*host.cursor().document(), {object.relationship, object.field, place.repetition});
    if (!field || field->definition.state == 0 || kindOf(object, field->definition) != Edit::Typed) return {};
    const bool isRelated = !object.relationship.empty() && !host.findMode() &&
                           field->definition.storageKind != FieldDefinition::Global;
    const Answer<RecordCursor> holder = isRelated ? holderOf(host, record, object, place) : record;
    if (!holder) return {};

    const Unhooked unhooked;
    Edit other;
    other.host = &host;
    other.records.push_back({*holder});
    other.kind = Edit::Typed;
    other.place = place;
    other.field = {isRelated ? Bytes() : object.relationship, object.field, place.repetition};
    other.definition = field->definition;
    other.home = field->document;
    other.text = std::make_unique<EditRecord>(box);
    std::swap(edit(), other);
    load();
    std::swap(edit(), other);
    other.text->callbacks = {};
    other.text->QTEOffsetView(box.left - other.corner.h, box.top - other.corner.v);
    return std::move(other.text);
}

int16_t dropHere(const Parts &parts, Point16 at, bool moves, bool asLink) {
    Edit &e = edit();
    if (!e.writable) return Fail::FieldNotWritable;
    if (e.kind == Edit::Container) {
        const Answer<FieldValue> value = getValue(e.record(), e.field);
        if (value && !value->isEmpty()) return FieldIsFull;
        const bool isFile = parts.has("OFN ") && !parts.has("OFNS");
        return isFile && asLink ? ActiveEdit::insertFile(*parts.get("OFN "), true) : putParts(parts, true);
    }
    if (e.kind != Edit::Typed) return putParts(parts, true);
    if (moves && e.text->QTEIsPtInSelection(at)) return 0;
    const StyledText text = textOf(parts, true);
    if (text.text.empty()) return Fail::NothingThere;
    noteUndo(Undo::Paste);
    changeText([&] {
        e.text->QTEDragEnter();
        e.text->QTEDragWithin(at);
        e.text->QTEDrop(text, moves, false);
        e.text->QTEDragLeave();
    });
    changed();
    return 0;
}

} // namespace

bool ActiveEdit::canDragText(Point16 at) {
    return edit().kind == Edit::Typed && dragSettings().texts && edit().text->QTEIsPtInSelection(at);
}

bool dragFrom(const MousePress &press) {
    Edit &e = edit();
    const bool onText = ActiveEdit::canDragText(press.at);
    if (isDragging || press.clicks > 1 || press.modifiers & ShiftKey ||
        !(onText || e.kind == Edit::Container))
        return false;
    const Parts parts = partsToDrag();
    if (parts.types().empty() || !isDrag(press) || !ActiveEdit::isActive()) return false;
    isDragging = true;
    TrackDrag(e.host->window(), parts, pictureToDrag(), DragCopy);
    isDragging = false;
    return true;
}

bool ActiveEdit::takesDrop(FieldHost &host, const RecordCursor &record, const FieldPlace &place,
                           const Parts &parts) {
    const LayoutObject &object = host.layout().objects[size_t(place.object)];
    const CatalogKey key{object.relationship, object.field, place.repetition};
    const Answer<FieldRef> field = resolveField(*host.cursor().document(), key);
    if (!field || host.access() != FullAccess) return false;
    const uint16_t kind = field->definition.storageKind;
    const bool isStored = kind == FieldDefinition::Data || kind == FieldDefinition::Global;
    if (!isStored && (!host.findMode() || kind == FieldDefinition::Summary)) return false;
    if (!host.findMode() && object.relationship.empty() && mayChange(record, key)) return false;
    if (field->definition.dataType != ContainerType) return parts.has("TEXT");
    if (host.findMode() || !fitsContainer(parts)) return false;
    if (object.portal >= 0) return true; // looked at when it is dropped
    const Answer<FieldValue> value = getValue(record, key);
    return !value || value->isEmpty();
}

void ActiveEdit::followDrop(FieldHost &host, const RecordCursor &record, const FieldPlace &place,
                            const Rect16 &box, Point16 at) {
    const bool inEdit =
        isInField(&host) && edit().place == place && record.record() == host.cursor().record();
    Below now{&host, record.record(), place, box, nullptr};
    if (!below.isSame(now)) {
        endDrop();
        if (!inEdit) now.text = textBelow(host, record, place, box);
        below = std::move(now);
        if (below.text) {
            const Saver saver(host.window().port());
            host.window().port().addClip(toQRect(host.area()) & toQRect(box));
            below.text->QTEUpdate();
        }
    }
    EditRecord *text = inEdit ? ActiveEdit::text() : below.text.get();
    if (!text) return;
    const Saver saver(host.window().port());
    host.window().port().addClip(toQRect(host.area()));
    if (!inEdit) host.window().port().addClip(toQRect(box));
    text->QTEDragWithin(at);
}

void ActiveEdit::endDrop() {
    if (!below.host) return;
    if (edit().host == below.host && text()) {
        const Clipped clipped;
        text()->QTEDragLeave();
    }
    if (below.text) below.host->redraw(below.box);
    below = {};
}

void ActiveEdit::drop(FieldHost &host, const FieldPlace &place, Point16 at, const Parts &parts,
                      int modifiers) {
    const bool moves = isDragging && isInField(&host) && edit().place == place && !(modifiers & CommandKey);
    const LayoutObject &object = host.layout().objects[size_t(place.object)];
    const bool forContainer = object.dataType == ContainerType;
    const int portal = object.portal;
    const bool asLink = modifiers & ShiftKey;
    startSoon(host.window().widget(),
              [&host, place, portal, at, moves, asLink, parts = takenFrom(parts, forContainer)] {
                  FieldPlace to = place;
                  if (!storeBeforeRow(host, host.cursor(), portal, to.row) || !enter(host, to)) return;
                  int16_t code = dropHere(parts, at + host.placeOf(to).topLeft(), moves, asLink);
                  if (code == Fail::NothingThere) code = DoesNotFit;
                  if (code) questions().report({code, {}, {}});
              });
}

} // namespace fields
