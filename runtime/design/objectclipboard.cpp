// Copying, pasting and dragging objects; what comes from elsewhere becomes one.
#include "platform/toolbox/events.h"
#include "runtime/design/labels.h"
#include "runtime/design/layoutmode.h"
#include "runtime/design/objectdialogs.h"
#include "runtime/design/transfer.h"
#include "runtime/media/media.h"

namespace design {
namespace {

constexpr int16_t TooLarge = 3411, OneFileOnly = 3431;
constexpr int WidestText = 400, UnknownSize = 64, MostOfPicture = 300;

// What is being dragged out of a window; dropped there again, it moves.
struct Dragging {
    int document = 0;
    std::optional<Place> dropped = {};
};
Dragging *dragging = nullptr;

// Asks before the layout grows. Absent: it stays as it is, and nothing new comes.
Answer<Room> findRoom(const Editor &editor, const Rect16 &rect, std::optional<Place> at) {
    if (rect.width() > WidestLayout || rect.height() > HighestLayout) return Failure(TooLarge);
    const Layout &layout = editor.layout();
    if (at) at->v = beginningAt(layout, at->v, rect.height());
    const Room room = roomFor(layout, rect, at);
    return editor.mayReach(layout.height() + room.growth) ? Answer<Room>(room) : Fail::Stopped;
}

bool add(Editor &editor, int growth, const std::function<int(Layout &)> &make) {
    return editor.change([&](Layout &layout, Selection &selection) {
        growLastPart(layout, growth);
        const int index = make(layout);
        arrange(layout);
        selection = {layout.objects[size_t(index)].id};
    });
}

Failure pasteObjects(Document &document, Editor &editor, const Parts &parts, std::optional<Place> at) {
    std::optional<std::vector<LaidObject>> objects;
    {
        Action action; // fonts that are new here
        objects = objectsIn(document, parts);
        if (const Failure failure = objects ? action.commit() : Failure()) return failure;
    }
    if (!objects) return Fail::NothingThere;
    Layout alone;
    alone.objects = *objects;
    arrange(alone);
    Selection all;
    for (const Block &block : blocksOf(alone))
        all.insert(idOf(alone, block));
    const Rect16 bounds = boundsOf(alone, all);
    const Answer<Room> room = findRoom(editor, bounds, at);
    if (!room) return room.failure();
    editor.change([&](Layout &layout, Selection &selection) {
        growLastPart(layout, room->growth);
        const int first = int(layout.objects.size());
        for (LaidObject &object : *objects) {
            object.id = 0;
            object.rect = offsetRect(object.rect, room->rect.left - bounds.left, room->rect.top - bounds.top);
            layout.objects.push_back(std::move(object));
        }
        arrange(layout);
        selection.clear();
        for (const Block &block : blocksOf(layout))
            if (block.first >= first) selection.insert(idOf(layout, block));
    });
    return {};
}

StyledText styledTextIn(const Parts &parts) {
    StyledText text{parts.get("TEXT").value_or(""), {}, {}};
    const size_t size = text.text.size();
    ReplaceAll(text.text, "\r\n", "\r");
    std::ranges::replace(text.text, '\n', '\r');
    std::erase(text.text, '\0');
    if (text.text.size() == size) { // else styles stand elsewhere
        SwapStyleScrap(parts.get("styl").value_or(""), text.styles);
        QTESwapParaScrap(parts.get("para").value_or(""), text.paras);
    }
    text.text.resize(std::min<size_t>(text.text.size(), 32000));
    return text;
}

// In the formats of new texts, but for what it brings itself.
Failure addStyledText(Document &document, Editor &editor, const Parts &parts, std::optional<Place> at) {
    const StyledText text = styledTextIn(parts);
    if (text.text.empty()) return Fail::NothingThere;

    const DefaultTextFormat formats = defaultFormats(document);
    Layout alone; // the room that it needs is known first
    {
        Action action; // fonts that are new here
        addText(document, alone, text.text, {0, 0, 100, int16_t(formats.text.lineHeight + 2)}, formats.text);
        LaidObject &object = alone.objects[0];
        if (!text.styles.empty() || !text.paras.empty()) {
            FieldFormat format;
            format.text = formats.text;
            const FieldValue typed = inFile(fromEdit(text, format, &document), document);
            object.data.text = withMergedKeys(document, typed.text);
            object.data.ownStyles = typed.ownStyles;
        }
        fitText(document, alone, 0);
        if (object.rect.width() > WidestText) {
            object.rect.right = int16_t(object.rect.left + WidestText);
            object.textFlags |= Wraps;
            fitText(document, alone, 0);
        }
        if (const Failure failure = action.commit()) return failure;
    }
    const Answer<Room> room = findRoom(editor, alone.objects[0].rect, at);
    if (!room) return room.failure();
    add(editor, room->growth, [&](Layout &layout) {
        layout.objects.push_back(alone.objects[0]);
        layout.objects.back().rect = room->rect;
        return int(layout.objects.size()) - 1;
    });
    return {};
}

Failure pasteParts(DocumentWindow &window, const Parts &parts, std::optional<Place> at) {
    Document &document = window.document();
    Editor &editor = editorOf(document);
    if (hasObjects(parts)) return pasteObjects(document, editor, parts, at);
    if (parts.has("OFNS")) return OneFileOnly;
    if (parts.has("OFN ")) return addFile(window, *parts.get("OFN "), at);
    const Contents contents = contentsIn(parts);
    return contents.isEmpty() ? addStyledText(document, editor, parts, at)
                              : addContents(window, contents, at);
}

// Photographs have more dots than a page has points: what is larger than a page or its part comes as large as
// they allow, and lies within them.
void fitPart(Document &document, const Layout &layout, QSize &size, Place &at) {
    const int index = partAt(layout, std::min(at.v, layout.height() - 1));
    if (index < 0) return;
    const LayoutPart &part = layout.parts[size_t(index)];
    const Rect16 page = printableArea(document, layout);
    const int label = hasLabels(layout) ? layout.header.columnWidth : 0;
    const QSize most(label > 0 ? label : page.width(), std::min<int>(part.height, page.height()));
    if (size.width() <= most.width() && size.height() <= most.height()) return;
    size = size.scaled(most, Qt::KeepAspectRatio).expandedTo({1, 1});
    at.h = std::max(0, std::min(at.h, most.width() - size.width()));
    at.v = std::max<int>(part.top, std::min(at.v, part.top + part.height - size.height()));
}

Parts taken(const Parts &parts) { // they are gone after the drag
    if (!hasObjects(parts)) return takenFrom(parts, fitsContainer(parts));
    Parts all;
    for (const std::string &type : parts.types())
        all.put(type, parts.get(type).value_or(""));
    return all;
}

} // namespace

Failure addContents(DocumentWindow &window, const Contents &contents, std::optional<Place> place) {
    Editor &editor = editorOf(window.document());
    const Layout &layout = editor.layout();
    const Size16 own = contents.naturalSize();
    QSize size(own.width > 0 ? own.width : UnknownSize, own.height > 0 ? own.height : UnknownSize);
    const int body = partOfKind(layout, Body);
    const Place corner{0, body < 0 ? 0 : int(layout.parts[size_t(body)].top)};
    Place at = place ? *place : editor.pasteAt.value_or(corner);
    at.v = beginningAt(layout, at.v, size.height());
    fitPart(window.document(), layout, size, at);
    const Answer<Room> room = findRoom(editor, {0, 0, int16_t(size.width()), int16_t(size.height())}, at);
    if (!room) return room.failure();
    add(editor, room->growth, [&](Layout &layout) {
        const int index = addPicture(layout, room->rect, {});
        layout.objects[size_t(index)].data.picture =
            std::make_shared<const Contents>(contents.in(&window.document(), nullptr));
        return index;
    });
    return {};
}

Failure addFile(DocumentWindow &window, const std::string &path, std::optional<Place> at) {
    const Answer<Contents> contents = media::contentsOfFile(path);
    if (contents.failed()) return contents.failure();
    if (contents) return addContents(window, *contents, at);
    const std::optional<MadeObject> object = objectOfFile(window, path);
    return object ? addContents(window, object->contents, at) : Failure(Fail::Stopped); // told already
}

Failure copySelected(DocumentWindow &window) {
    if (const EditRecord *text = editedText(window)) {
        const auto [start, end] = text->QTEGetSelRange();
        if (start == end) return Fail::NothingThere;
        const StyledText copy = text->QTECopyData(start, end);
        Parts parts;
        parts.put("TEXT", copy.text);
        if (!copy.styles.empty()) parts.put("styl", SwapStyleScrap(copy.styles));
        if (!copy.paras.empty()) parts.put("para", QTESwapParaScrap(copy.paras));
        copyParts(parts);
        return {};
    }
    const Editor &editor = editorOf(window.document());
    const Parts parts = partsOf(window.document(), editor.layout(), editor.selection());
    if (parts.types().empty()) return Fail::NothingThere;
    copyParts(parts);
    return {};
}

Failure pasteIntoLayout(DocumentWindow &window) {
    const Parts parts = GetScrap();
    if (!editedText(window)) return pasteParts(window, parts, editorOf(window.document()).pasteAt);
    const Bytes typed = styledTextIn(parts).text;
    if (typed.empty()) return Fail::NothingThere;
    EditRecord *text = textToReplace(window);
    if (!text) return Fail::Stopped;
    text->QTEInsert({typed, {}, {}}); // it looks like what stands here
    text->QTESelView();
    window.refresh();
    return {};
}

bool takesParts(const Parts &parts) {
    return hasObjects(parts) || fitsContainer(parts) || parts.has("TEXT");
}

void dropParts(DocumentWindow &window, const Parts &parts, Place at) {
    if (dragging && dragging->document == window.document().id()) {
        dragging->dropped = at;
        return;
    }
    // The program that it comes from must not wait for a question.
    startSoon(window.widget(), [&window, parts = taken(parts), at] {
        if (window.mode() != LayoutMode) return;
        endTextEdit(window);
        if (const Failure failure = pasteParts(window, parts, at); failure && failure.code != Fail::Stopped)
            questions().report(failure);
    });
}

std::optional<Place> dragSelected(DocumentWindow &window) {
    const Editor &editor = editorOf(window.document());
    const Parts parts = partsOf(window.document(), editor.layout(), editor.selection());
    if (parts.types().empty()) return {};
    Dragging now{window.document().id()};
    dragging = &now;
    QImage picture = pictureOf(window.document(), editor.layout(), editor.selection());
    if (picture.width() > MostOfPicture || picture.height() > MostOfPicture)
        picture = picture.scaled(MostOfPicture, MostOfPicture, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    TrackDrag(window.window(), parts, picture, DragCopy);
    dragging = nullptr;
    return now.dropped;
}

} // namespace design
