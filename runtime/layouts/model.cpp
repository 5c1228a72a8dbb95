// Layouts in a solution file. Below [4][5] and the layout's key:
//   [1] name  [2] header  [4] objects  [3] their formats  [5] their texts and lists
//   [10] parts  [15] which objects show a field  [21] order of tabs
// [4][1] holds names and counts of changes, [4][3] the order of the menu.
#include "platform/resources/resources.h"
#include "runtime/documents/rights.h"
#include "runtime/layouts/layouts.h"

#include <algorithm>

namespace layouts {
namespace {

constexpr size_t ObjectSize = 50, MostObjects = 32767;

bool hasFormat(const LayoutObject &object) {
    return object.kind == LayoutObject::Field || object.kind == LayoutObject::TextObject ||
           object.kind == LayoutObject::Portal;
}

bool readBytes(FileSlot &slot, std::string_view key, Bytes &data) {
    Datum datum;
    if (!DBGetAt(slot, key, datum)) return false;
    data = std::move(datum.bytes);
    return !datum.large || DBBigGet(slot, key, data);
}

// ---- Reading

// Objects that are damaged are left out; the rest can still be shown.
LayoutObjects readObjects(FileSlot &tree) {
    LayoutObjects objects, one;
    Bytes stored;
    readBytes(tree, at::layout::Objects, stored);
    for (size_t at = 0; at + ObjectSize <= stored.size() && objects.size() < MostObjects; at += ObjectSize) {
        if (fromStored(std::string_view(stored).substr(at, ObjectSize), one) && one.size() == 1)
            objects.push_back(std::move(one.front()));
    }
    return objects;
}

// A button's key names what its step stores, else it is the step's own short parameter: a script, a layout.
bool hasParameters(const LayoutObject &object) {
    return object.kind == LayoutObject::GroupEnd && object.stepOptions & Step::HasParameters;
}

ObjectData readData(Document &document, FileSlot &formats, FileSlot &values, const LayoutObject &object) {
    ObjectData data;
    if (object.dataKey.empty()) return data;
    if (object.kind == LayoutObject::Portal) DBGetRecord(formats, object.dataKey, data.portal);
    if (hasParameters(object)) readBytes(values, object.dataKey, data.stepParameters);
    if (object.kind == LayoutObject::Field) {
        DBGetRecord(formats, object.dataKey, data.field);
        ParaRuns paragraph;
        if (DBGetRecord(values, object.dataKey + ParagraphsKey, paragraph) && !paragraph.empty())
            data.paragraph = paragraph.front().style;
        DBGetRecord(values, object.dataKey + at::layout::TabOrder, data.tabOrder);
    }
    if (object.kind == LayoutObject::TextObject) {
        if (!DBGetRecord(formats, object.dataKey, data.field))
            DBGetRecord(formats, object.dataKey, data.field.text);
        if (Answer<FieldValue> value = readValue(document, values, object.dataKey, TextType)) {
            data.text = std::move(value->text);
            data.ownStyles = value->ownStyles;
        }
    }
    return data;
}

// True when the object has changed.
bool followDefinition(Document &document, LayoutObject &object) {
    if (object.kind != LayoutObject::Field || object.relationship.empty()) return false;
    const Answer<FieldRef> field = resolveField(document, {object.relationship, object.field}, false);
    if (!field || (object.storageKind == field->definition.storageKind &&
                   object.dataType == field->definition.dataType))
        return false;
    object.storageKind = field->definition.storageKind;
    object.dataType = field->definition.dataType;
    if (object.dataType == ContainerType) object.displayStyle = PlainBox;
    return true;
}

// One that lost its name can still be chosen.
Text readName(FileSlot &slot, const Bytes &key) {
    constexpr int ObjectTexts = 4, NoName = 3;
    Text name;
    DBGet(slot, key, name);
    return name.empty() ? resources::GetIndString(ObjectTexts, NoName) : name;
}

std::vector<LayoutPart> readParts(FileSlot &tree) {
    std::vector<LayoutPart> parts;
    FileSlot slot;
    if (!DBFindPtr(tree, at::layout::Parts, slot)) return parts;
    for (const Bytes &key : DBKeysBelow(slot, {})) {
        LayoutPart part;
        if (DBGetRecord(slot, key + at::layout::PartHeader, part) && part.kind <= TitleFooter)
            parts.push_back(part);
    }
    return parts;
}

// ---- Writing

// Writes what differs, and notes whether anything did and whether it worked.
class Writer {
public:
    bool changed = false;
    Failure failure;

    void put(FileSlot &slot, const Bytes &key, const Bytes &data) {
        Bytes before;
        if (failure || (DBKeyExists(slot, key) && readBytes(slot, key, before) && before == data)) return;
        changed = true;
        check(data.size() > engine::kMaxDatum ? DBBigPut(slot, key, data) : DBPut(slot, key, data));
    }
    template <class Record> void record(FileSlot &slot, const Bytes &key, const Record &value) {
        put(slot, key, toStored(value));
    }
    void remove(FileSlot &slot, const Bytes &key) {
        if (failure || !DBKeyExists(slot, key)) return;
        changed = true;
        check(DBDelete(slot, key));
    }
    // Nothing: no record at all.
    void putOrRemove(FileSlot &slot, const Bytes &key, const Bytes &data) {
        data.empty() ? remove(slot, key) : put(slot, key, data);
    }
    void check(bool done) {
        if (!done && !failure) failure.code = EngineError() ? EngineError() : int16_t(engine::kInputOutput);
    }
};

Bytes formatOf(const LayoutObject &object, const ObjectData &data) {
    if (object.kind == LayoutObject::Portal) return toStored(data.portal);
    if (object.kind == LayoutObject::Field) return toStored(data.field);
    if (object.textFlags & Merges) return toStored(data.field).substr(0, FieldFormat::MergeTextSize);
    return toStored(data.field.text);
}

void writeText(Writer &write, Document &document, FileSlot &values, const Bytes &key,
               const ObjectData &data) {
    const Answer<FieldValue> before = readValue(document, values, key, TextType);
    const bool same =
        before ? before->text == data.text && before->ownStyles == data.ownStyles : data.text.text.empty();
    if (write.failure || same) return;
    write.changed = true;
    write.failure = writeValue(values, key, {TextType, data.text, data.ownStyles, &document});
}

WordArray words(const std::vector<int> &numbers) {
    return {numbers.begin(), numbers.end()};
}

// A field's format tells that a paragraph's style is stored beside it.
void markParagraph(LaidObject &object) {
    constexpr uint16_t HasParagraph = 0x0020;
    if (object.kind != LayoutObject::Field) return;
    uint16_t &flags = object.data.field.text.flags;
    flags = uint16_t(object.data.paragraph ? flags | HasParagraph : flags & ~HasParagraph);
}

// `members`: what stands in a portal.
void writeData(Writer &write, Document &document, FileSlot &formats, FileSlot &values, LayoutObject &object,
               const ObjectData &data, const std::vector<int> &members) {
    if (object.dataKey.empty() && (hasFormat(object) || hasParameters(object)))
        write.check(DBNewSerialKey(formats, object.dataKey));
    if (object.dataKey.empty()) return;
    const Bytes &key = object.dataKey;
    if (hasFormat(object)) write.put(formats, key, formatOf(object, data));
    if (object.kind == LayoutObject::TextObject) writeText(write, document, values, key, data);
    if (hasParameters(object)) write.putOrRemove(values, key, data.stepParameters);
    if (object.kind == LayoutObject::Portal)
        write.putOrRemove(values, key, members.empty() ? Bytes() : toStored(words(members)));
    if (object.kind == LayoutObject::Field) {
        write.putOrRemove(values, key + at::layout::TabOrder,
                          data.tabOrder.empty() ? Bytes() : toStored(data.tabOrder));
        write.putOrRemove(values, key + ParagraphsKey,
                          data.paragraph ? toStored(QTEParaScrapFromParaStyle(*data.paragraph)) : Bytes());
    }
}

// Parts keep their keys as long as there are enough of them.
void writeParts(Writer &write, FileSlot &tree, const Layout &layout) {
    FileSlot slot;
    write.check(DBFindOrPutPtr(tree, at::layout::Parts, slot));
    if (write.failure) return;
    std::vector<Bytes> keys = DBKeysBelow(slot, {});
    for (; keys.size() > layout.parts.size(); keys.pop_back())
        write.remove(slot, keys.back());
    for (size_t i = 0; i < layout.parts.size(); ++i) {
        if (i == keys.size()) write.check(DBNewSerialKey(slot, keys.emplace_back()));
        write.record(slot, keys[i] + at::layout::PartHeader, layout.parts[i]);
        write.record(slot, keys[i] + at::layout::PartObjects, words(layout.derived.ofPart[i]));
    }
}

// Data of objects that are gone.
void removeUnused(Writer &write, FileSlot &slot, const LayoutObjects &objects) {
    std::set<Bytes> used;
    for (const LayoutObject &object : objects)
        used.insert(object.dataKey);
    for (const Bytes &key : DBKeysBelow(slot, {})) {
        if (!used.contains(key)) write.remove(slot, key);
    }
}

void writeIndex(Writer &write, FileSlot &tree, const Layout &layout) {
    FileSlot index, tabs;
    write.check(DBPutPtr(tree, at::layout::FieldIndex, index));
    if (write.failure) return;
    for (const auto &[field, objects] : layout.derived.ofField) {
        Bytes key = field.second.empty() ? at::Relationships : field.second;
        if (!field.first.empty()) key = at::Relationships + field.first + key;
        for (const int i : objects) {
            const uint8_t kind = layout.objects[size_t(i)].kind;
            const Bytes datum =
                kind == LayoutObject::Field ? Bytes() : Bytes(1, kind == LayoutObject::Portal ? 11 : 1);
            write.check(DBPut(index, key + IdKey(uint16_t(i)), datum));
        }
    }
    write.check(DBPutPtr(tree, at::layout::TabOrder, tabs));
    uint16_t number = 0;
    for (const TabPlace &tab : layout.derived.tabOrder) {
        if (write.failure) return;
        ByteWriter datum;
        datum.u8(0).u16(unsigned(tab.object)).u16(unsigned(tab.repetition));
        write.check(DBPut(tabs, IdKey(++number), datum.bytes()));
    }
}

// A new layout's place in the file and in the menu.
Failure create(FileSlot &root, Layout &layout) {
    FileSlot trees, order, tree;
    Writer write;
    write.check(DBFindOrPutPtr(root, at::Layouts, trees) && DBNewSerialKey(trees, layout.key) &&
                DBPutPtr(trees, layout.key, tree) && DBFindOrPutPtr(root, at::LayoutOrder, order));
    uint16_t last = 0;
    for (const Bytes &key : DBKeysBelow(order, {}))
        last = std::max(last, uint16_t(NumberKeyToReal(key)));
    write.check(!write.failure && DBPut(order, IdKey(uint16_t(last + 1)), layout.key));
    return write.failure;
}

void writeName(Writer &write, FileSlot &root, const Layout &layout) {
    constexpr uint16_t FirstCount = 0x3FFF;
    const Bytes entry = at::LayoutNames + layout.key;
    Bytes count;
    ByteWriter next;
    const bool counted = DBKeyExists(root, entry + at::layout::NameChanges) &&
                         readBytes(root, entry + at::layout::NameChanges, count) && count.size() == 4;
    next.u16(0).u16(counted ? unsigned(ByteReader(count).u32() + 1) & 0xFFFF : FirstCount);
    write.put(root, entry + at::layout::NameChanges, next.bytes());
    write.put(root, entry + at::layout::Name, layout.name);
    layout.inMenu() ? write.remove(root, entry + at::layout::NotInMenu)
                    : write.put(root, entry + at::layout::NotInMenu, {});
}

std::map<Bytes, int> picturesOf(const LayoutObjects &objects) {
    std::map<Bytes, int> pictures;
    for (const LayoutObject &object : objects) {
        if (object.kind == LayoutObject::Graphic && !object.dataKey.empty()) ++pictures[object.dataKey];
    }
    return pictures;
}

// Embedded objects have an item each, also copies.
Failure takeOwnItem(Document &document, Bytes &key, std::map<Bytes, int> &entered) {
    if (!readItemPart(document, ItemStore::LayoutGraphics, key, "EMBO")) return {};
    const Answer<Bytes> own = shareItem(document, ItemStore::LayoutGraphics, key);
    if (!own) return own.failure();
    key = *own;
    ++entered[key];
    return {};
}

// Pictures that came with the layout become items of the file. Tells how many references each has got by
// that.
Answer<std::map<Bytes, int>> enterPictures(Document &document, Layout &layout,
                                           const std::map<Bytes, int> &before) {
    std::map<Bytes, int> entered;
    std::set<Bytes> taken;
    for (LaidObject &object : layout.objects) {
        const std::shared_ptr<const Contents> &picture = object.data.picture;
        Bytes &key = object.dataKey;
        if (object.kind == LayoutObject::Graphic && !key.empty() &&
            (!taken.insert(key).second || !before.contains(key)))
            if (const Failure failure = takeOwnItem(document, key, entered)) return failure;
        if (!picture || picture->isEmpty()) continue;
        const Answer<Item> stored = readItem(document, ItemStore::LayoutGraphics, key);
        if (stored.failed()) return stored.failure();
        if (stored && *stored == picture->parts()) continue;
        const Answer<Bytes> item = enterContents(document, ItemStore::LayoutGraphics, *picture, &document);
        if (!item) return item.failure();
        key = *item;
        ++entered[key];
    }
    return entered;
}

// As many references as there are objects that show the picture.
Failure countPictures(Document &document, const std::map<Bytes, int> &before,
                      const std::map<Bytes, int> &now) {
    std::map<Bytes, int> more = now;
    for (const auto &[picture, count] : before)
        more[picture] -= count;
    for (const auto &[picture, count] : more) {
        Failure failure;
        for (int i = 0; i < count && !failure; ++i)
            failure = shareItem(document, ItemStore::LayoutGraphics, picture).failure();
        for (int i = 0; i > count && !failure; --i)
            failure = releaseItem(document, ItemStore::LayoutGraphics, picture);
        if (failure) return failure;
    }
    return {};
}

} // namespace

Failure holdPicture(Document &document, LaidObject &object) {
    if (object.kind != LayoutObject::Graphic || object.data.picture) return {};
    Answer<Item> item = readItem(document, ItemStore::LayoutGraphics, object.dataKey);
    if (item) object.data.picture = std::make_shared<const Contents>(std::move(*item));
    return item.failure();
}

Answer<Bytes> replacePicture(Document &document, const Bytes &layout, const Bytes &item,
                             const Contents &contents) {
    Answer<Layout> changed = loadLayout(document, layout);
    if (!changed) return changed.failure();
    const auto object = std::ranges::find_if(changed->objects, [&](const LaidObject &each) {
        return each.kind == LayoutObject::Graphic && each.dataKey == item;
    });
    if (item.empty() || object == changed->objects.end()) return {};
    object->data.picture = std::make_shared<const Contents>(contents);
    if (Failure failure = saveLayout(document, *changed)) return failure;
    return object->dataKey;
}

std::vector<LayoutName> layoutNames(Document &document) {
    std::vector<LayoutName> names;
    FileSlot root = document.read(), order;
    if (!DBFindPtr(root, at::LayoutOrder, order)) return names;
    for (const Bytes &position : DBKeysBelow(order, {})) {
        LayoutName layout;
        if (!DBGet(order, position, layout.key) || !DBKeyExists(root, at::Layouts + layout.key)) continue;
        layout.name = readName(root, at::LayoutNames + layout.key + at::layout::Name);
        layout.inMenu = !DBKeyExists(root, at::LayoutNames + layout.key + at::layout::NotInMenu);
        names.push_back(std::move(layout));
    }
    return names;
}

Answer<Layout> loadLayout(Document &document, const Bytes &key) {
    const uint32_t failures = engine::failures();
    FileSlot root = document.read(), tree;
    if (key.empty() || !DBFindPtr(root, at::Layouts + key, tree)) {
        if (engine::failures() != failures) return engineFailure(document.title());
        return {};
    }
    Layout layout;
    layout.key = key;
    layout.name = readName(tree, at::layout::Name);
    DBGetRecord(tree, at::layout::Header, layout.header);
    layout.parts = readParts(tree);
    FileSlot formats, values;
    const bool found =
        DBFindPtr(tree, at::layout::Formats, formats) && DBFindPtr(tree, at::layout::Values, values);
    for (LayoutObject &object : readObjects(tree)) {
        ObjectData data = found ? readData(document, formats, values, object) : ObjectData();
        layout.objects.emplace_back(std::move(object), std::move(data));
    }
    // What the disk did not give must not be taken for missing, and be saved so.
    if (engine::failures() != failures) return engineFailure(document.title());
    if (!followRelated(document, layout)) arrange(layout);
    return layout;
}

bool followRelated(Document &document, Layout &layout) {
    bool changed = false;
    for (LaidObject &object : layout.objects)
        changed |= followDefinition(document, object);
    if (changed) arrange(layout);
    return changed;
}

Failure saveLayout(Document &document, Layout &layout) {
    constexpr int16_t TooManyObjects = 3409;
    if (layout.objects.size() > MostObjects)
        return {TooManyObjects, {}, layout.name}; // the rest would be lost
    arrange(layout);
    FileSlot root = document.write(), tree, formats, values;
    const bool isNew = layout.key.empty();
    if (isNew) {
        if (Failure failure = create(root, layout)) return failure;
    }
    if (!DBFindPtr(root, at::Layouts + layout.key, tree)) {
        if (!isNew && !DBKeyExists(root, at::Layouts + layout.key)) return {Fail::NoRecord, {}, layout.name};
        if (!DBFindOrPutPtr(root, at::Layouts + layout.key, tree)) return {EngineError(), {}, layout.name};
    }
    std::map<Bytes, int> before = picturesOf(readObjects(tree));
    const Answer<std::map<Bytes, int>> entered = enterPictures(document, layout, before);
    if (!entered) return entered.failure();
    for (const auto &[picture, count] : *entered)
        before[picture] += count;

    Writer write;
    write.check(DBFindOrPutPtr(tree, at::layout::Formats, formats) &&
                DBFindOrPutPtr(tree, at::layout::Values, values));
    for (size_t i = 0; i < layout.objects.size() && !write.failure; ++i) {
        markParagraph(layout.objects[i]);
        writeData(write, document, formats, values, layout.objects[i], layout.objects[i].data,
                  layout.derived.ofPortal[i]);
    }
    write.put(tree, at::layout::Name, layout.name);
    write.record(tree, at::layout::Header, layout.header);
    const LayoutObjects objects(layout.objects.begin(), layout.objects.end());
    write.record(tree, at::layout::Objects, objects);
    writeParts(write, tree, layout);
    removeUnused(write, formats, objects);
    removeUnused(write, values, objects);
    if (write.changed || !DBKeyExists(tree, at::layout::FieldIndex)) writeIndex(write, tree, layout);
    if (write.changed) writeName(write, root, layout);
    if (write.failure || !write.changed) return write.failure;

    if (Failure failure = countPictures(document, before, picturesOf(objects))) return failure;
    if (Action *action = Action::current()) action->note({Change::Layout, document.id(), layout.key, {}});
    return {};
}

Failure orderLayoutsAs(Document &document, const std::vector<Bytes> &keys) {
    FileSlot root = document.write(), order;
    bool done = bool(DBPutPtr(root, at::LayoutOrder, order));
    uint16_t position = 0;
    for (const Bytes &key : keys)
        done = done && DBPut(order, IdKey(++position), key);
    if (Action *action = Action::current()) action->note({Change::Layout, document.id(), {}, {}});
    return failureUnless(done);
}

Failure mayDesign(Document &document, const Layout &layout) {
    if (document.readOnly() || !document.may(PrivilegeDesignLayouts) ||
        layoutAccess(document, layout.key) != FullAccess)
        return Fail::MayNotDesign;
    return layout.header.flags & Unchangeable ? Failure(Fail::LayoutUnchangeable) : Failure();
}

Failure saveViewOptions(Document &document, const Layout &layout) {
    FileSlot root = document.write(), tree;
    if (layout.key.empty() || !DBFindPtr(root, at::Layouts + layout.key, tree)) return {};
    LayoutHeader header = layout.header;
    DBGetRecord(tree, at::layout::Header, header);
    header.flags = uint16_t((header.flags & ~ViewOptions) | (layout.header.flags & ViewOptions));
    return DBPutRecord(tree, at::layout::Header, header) ? Failure() : engineFailure(layout.name);
}

Failure deleteLayout(Document &document, const Bytes &key) {
    FileSlot root = document.write(), tree, order;
    if (!DBFindPtr(root, at::Layouts + key, tree)) return {};
    if (Failure failure = countPictures(document, picturesOf(readObjects(tree)), {})) return failure;
    Writer write;
    write.remove(root, at::Layouts + key);
    write.remove(root, at::LayoutNames + key);
    if (DBFindPtr(root, at::LayoutOrder, order)) {
        for (const Bytes &position : DBKeysBelow(order, {})) {
            Bytes layout;
            if (DBGet(order, position, layout) && layout == key) write.remove(order, position);
        }
    }
    if (Action *action = Action::current()) action->note({Change::Layout, document.id(), key, {}});
    return write.failure;
}

} // namespace layouts
