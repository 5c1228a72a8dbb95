// Copying objects between layouts and files. What they name in their file goes along by name: another file has other
// keys for it.
#include "runtime/design/layoutmode.h"
#include "runtime/design/namesource.h"
#include "runtime/design/objectdialogs.h"
#include "runtime/documents/scripts.h"

#include <QBuffer>
#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>

namespace design {
namespace {

constexpr char Format[] = "application/x-varelo-objects"; // its bytes tell which copy this program keeps

struct Copied {
    LaidObject object;
    Text field, relationship, valueList, named; // `named`: the script or layout of a button
    std::map<int16_t, Text> fonts;
    StyledText text; // with names where the file has keys
};
struct Kept {
    int number = 0, document = 0;
    std::vector<Copied> objects;
};
Kept &kept() {
    static Kept one;
    return one;
}

// ---- Out of a file

Copied copied(Document &document, LaidObject object) {
    if (object.kind == LayoutObject::Graphic) holdPicture(document, object);
    Copied copy;
    if (object.kind == LayoutObject::Field) copy.field = fieldName(document, {object.relationship, object.field});
    if (!object.relationship.empty()) copy.relationship = itemName(document, ItemStore::Relationships, object.relationship);
    if (!object.data.field.valueList.empty()) copy.valueList = itemName(document, ItemStore::ValueLists, object.data.field.valueList);
    if (object.stepCode == Step::PerformScript)
        for (const ScriptName &script : scriptNames(document))
            if (script.key == object.dataKey) copy.named = script.name;
    if (object.stepCode == Step::GoToLayout)
        for (const LayoutName &layout : layoutNames(document))
            if (layout.key == object.dataKey) copy.named = layout.name;
    copy.fonts[object.data.field.text.font] = document.fontNameOf(object.data.field.text.font);
    for (const StyleRun &run : object.data.text.styles) copy.fonts[run.style.text.font] = document.fontNameOf(run.style.text.font);
    copy.text = withMergedNames(document, object.data.text);
    copy.object = std::move(object);
    return copy;
}

// What other programs get.
QImage pictureOf(Document &document, const Layout &layout, const Rect16 &bounds) {
    constexpr double Scale = 2;
    Canvas canvas(QSize(std::max(1, bounds.width()), std::max(1, bounds.height())), Scale);
    DrawSettings settings;
    settings.at = {-bounds.left, -bounds.top};
    NameSource names(document);
    drawRecord(canvas, layout, names, settings);
    return canvas.image();
}

void copyObjects(Document &document, const Editor &editor) {
    Kept copies{kept().number + 1, document.id(), {}};
    Layout alone;
    alone.parts = editor.layout().parts;
    Text texts;
    for (const Block &block : selectedBlocks(editor.layout(), editor.selection()))
        for (int i = block.first; i <= block.last; ++i) {
            const LaidObject &object = editor.layout().objects[size_t(i)];
            alone.objects.push_back(object);
            copies.objects.push_back(copied(document, object));
            if (object.kind == LayoutObject::TextObject) texts += copies.objects.back().text.text + '\r';
        }
    arrange(alone);
    auto *data = new QMimeData;
    data->setData(Format, QByteArray::number(copies.number));
    data->setImageData(pictureOf(document, alone, boundsOf(editor.layout(), editor.selection())));
    if (!texts.empty()) data->setText(toQString(texts).replace('\r', '\n'));
    kept() = std::move(copies);
    QGuiApplication::clipboard()->setMimeData(data);
}

// ---- Into a file; nothing of it that is not there

void drop(LaidObject &object) { // a button without its step is a group
    object.stepCode = 0;
    object.stepOptions = 0;
    object.dataKey.clear();
    object.data.stepParameters.clear();
}

void rename(Document &document, const Copied &copy, LaidObject &object) {
    const auto font = [&](int16_t &stored) {
        const auto name = copy.fonts.find(stored);
        stored = name == copy.fonts.end() || name->second.empty() ? int16_t(0) : document.storedFontByName(name->second);
    };
    font(object.data.field.text.font);
    object.data.text = copy.text;
    for (StyleRun &run : object.data.text.styles) font(run.style.text.font);
    object.data.text = withMergedKeys(document, object.data.text);
    object.relationship = copy.relationship.empty() ? Bytes() : itemByName(document, ItemStore::Relationships, copy.relationship);
    if (object.kind == LayoutObject::Field) {
        const Answer<CatalogKey> field = findFieldByName(document, copy.field);
        object.field = field ? field->field : Bytes();
        object.relationship = field ? field->relationship : Bytes();
        if (const Answer<FieldRef> found = field ? resolveField(document, *field, false) : Answer<FieldRef>()) {
            object.storageKind = found->definition.storageKind;
            object.dataType = found->definition.dataType;
        }
    }
    object.data.field.valueList = copy.valueList.empty() ? Bytes() : itemByName(document, ItemStore::ValueLists, copy.valueList);
    if (object.stepCode == Step::PerformScript && (object.dataKey = scriptByName(document, copy.named)).empty()) drop(object);
    if (object.stepCode == Step::GoToLayout) {
        object.dataKey.clear();
        for (const LayoutName &layout : layoutNames(document))
            if (layout.name == copy.named) object.dataKey = layout.key;
        if (object.dataKey.empty()) drop(object);
    }
}

void pasteObjects(Document &document, Editor &editor) {
    const Kept &copies = kept();
    editor.change([&](Layout &layout, Selection &selection) {
        const int first = int(layout.objects.size());
        for (const Copied &copy : copies.objects) {
            LaidObject object = copy.object;
            object.id = 0;
            if (copies.document != document.id()) rename(document, copy, object);
            const bool shares = object.kind == LayoutObject::Graphic || (object.stepCode && object.data.stepParameters.empty());
            if (!shares || (object.kind == LayoutObject::Graphic && copies.document != document.id())) object.dataKey.clear();
            layout.objects.push_back(std::move(object));
        }
        arrange(layout);
        selection.clear();
        for (const Block &block : blocksOf(layout))
            if (block.first >= first) selection.insert(idOf(layout, block));
        const Rect16 bounds = boundsOf(layout, selection);
        int dh = editor.pasteAt.h - bounds.left, dv = editor.pasteAt.v - bounds.top;
        keepInside(layout, bounds, dh, dv);
        moveBy(layout, selection, dh, dv);
    });
}

// A text or a picture from elsewhere becomes an object.
Failure pasteForeign(Document &document, Editor &editor, const QMimeData &data) {
    const Point16 at{int16_t(std::clamp(editor.pasteAt.h, 0, WidestLayout)), int16_t(std::clamp(editor.pasteAt.v, 0, editor.layout().height()))};
    const auto select = [](Layout &layout, Selection &selection, int index) {
        arrange(layout);
        selection = {layout.objects[size_t(index)].id};
    };
    if (data.hasImage()) {
        const QImage image = qvariant_cast<QImage>(data.imageData());
        QByteArray bytes;
        QBuffer buffer(&bytes);
        if (image.isNull() || !buffer.open(QIODevice::WriteOnly) || !image.save(&buffer, "PNG")) return Fail::NothingThere;
        const Rect16 rect{at.h, at.v, int16_t(std::min(at.h + image.width(), WidestLayout)), int16_t(std::min(at.v + image.height(), HighestLayout))};
        editor.change([&](Layout &layout, Selection &selection) {
            select(layout, selection, addPicture(layout, rect, Bytes(bytes.constData(), size_t(bytes.size()))));
        });
        return {};
    }
    const Text text = toText(data.text().replace("\r\n", "\r").replace('\n', '\r').left(32000));
    if (text.empty()) return Fail::NothingThere;
    editor.change([&](Layout &layout, Selection &selection) {
        const documents::TextFormat format = defaultFormats(document).text;
        select(layout, selection, addText(document, layout, text, {at.h, at.v, int16_t(at.h + 100), int16_t(at.v + 20)}, format));
    });
    return {};
}

} // namespace

Failure copySelected(DocumentWindow &window) {
    if (const EditRecord *text = editedText(window)) {
        const auto [start, end] = text->QTEGetSelRange();
        if (start == end) return Fail::NothingThere;
        QGuiApplication::clipboard()->setText(toQString(text->QTEGetText().substr(size_t(start), size_t(end - start))).replace('\r', '\n'));
        return {};
    }
    copyObjects(window.document(), editorOf(window.document()));
    return {};
}

Failure pasteIntoLayout(DocumentWindow &window) {
    const QMimeData *data = QGuiApplication::clipboard()->mimeData();
    if (!data) return Fail::NothingThere;
    if (EditRecord *text = editedText(window)) {
        text->QTEInsert(std::string_view(toText(data->text().replace("\r\n", "\r").replace('\n', '\r').left(32000))));
        window.refresh();
        return {};
    }
    Editor &editor = editorOf(window.document());
    if (!data->hasFormat(Format) || data->data(Format).toInt() != kept().number || kept().objects.empty())
        return pasteForeign(window.document(), editor, *data);
    pasteObjects(window.document(), editor);
    return {};
}

} // namespace design
