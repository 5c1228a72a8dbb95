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

int16_t dropHere(const Parts &parts, Point16 at, bool moves) {
    Edit &e = edit();
    if (!e.writable) return Fail::FieldNotWritable;
    if (e.kind == Edit::Container) {
        const Answer<FieldValue> value = getValue(e.record(), e.field);
        return value && !value->isEmpty() ? FieldIsFull : putParts(parts, true);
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

void ActiveEdit::drop(FieldHost &host, const FieldPlace &place, Point16 at, const Parts &parts,
                      int modifiers) {
    const bool moves = isDragging && isInField(&host) && edit().place == place && !(modifiers & CommandKey);
    const LayoutObject &object = host.layout().objects[size_t(place.object)];
    const bool forContainer = object.dataType == ContainerType;
    const int portal = object.portal;
    startSoon(host.window().widget(),
              [&host, place, portal, at, moves, parts = takenFrom(parts, forContainer)] {
                  if (!storeBeforeRow(host, host.cursor(), portal, place.row) || !enter(host, place)) return;
                  int16_t code = dropHere(parts, at, moves);
                  if (code == Fail::NothingThere) code = DoesNotFit;
                  if (code) questions().report({code, {}, {}});
              });
}

} // namespace fields
