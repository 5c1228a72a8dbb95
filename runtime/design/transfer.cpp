#include "runtime/design/transfer.h"

#include "runtime/design/namesource.h"
#include "runtime/fields/fields.h"
#include "runtime/formulas/formulas.h"
#include "runtime/upkeep/named.h"

#include <QBuffer>
#include <QUuid>
#include <algorithm>
#include <cmath>

namespace design {
namespace {

using upkeep::EachKey, upkeep::Named, upkeep::eachKey, upkeep::eachStepKey;

constexpr char RecordPart[] = "TBP3", DataPart[] = "TTR3", NamePart[] = "TBNM";
constexpr size_t ObjectSize = 50, MostObjects = 16000, PartTable = 2 + 8 * ItemHeader::MaxParts;

// ---- Numbers as these parts have them: least significant byte first

void putNumber(Bytes &to, uint32_t value, int width) {
    for (int i = 0; i < width; ++i)
        to += char(value >> 8 * i);
}

class Reader {
public:
    explicit Reader(std::string_view bytes) : m_bytes(bytes) {}
    bool ok() const { return m_ok; }
    bool atEnd() const { return m_at == m_bytes.size(); }
    void fail() { m_ok = false; }

    std::string_view raw(size_t size) {
        if (!m_ok || size > m_bytes.size() - m_at) return m_ok = false, std::string_view();
        m_at += size;
        return m_bytes.substr(m_at - size, size);
    }
    uint32_t number(int width) {
        uint32_t value = 0;
        const std::string_view bytes = raw(size_t(width));
        for (size_t i = bytes.size(); i-- > 0;)
            value = value << 8 | uint8_t(bytes[i]);
        return value;
    }
    std::string_view block() { // begins at an even place
        if (m_at % 2) raw(1);
        return raw(number(4));
    }
    template <class Record> void record(Record &record) {
        if (!fromStored(block(), record)) fail();
    }

private:
    std::string_view m_bytes;
    size_t m_at = 0;
    bool m_ok = true;
};

void putBlock(Bytes &to, std::string_view block) {
    if (to.size() % 2) to += '\0';
    putNumber(to, uint32_t(block.size()), 4);
    to += block;
}

// ---- Names

// Tells the file itself apart from others, as long as it stays open.
Bytes originOf(const Document &document) {
    static const QByteArray program = QUuid::createUuid().toRfc4122();
    Bytes origin(program.constData(), size_t(program.size()));
    putNumber(origin, uint32_t(document.id()), 4);
    return origin;
}

Text nameOf(Document &document, Named kind, const Bytes &key) {
    switch (kind) {
    case Named::Field:
        return fieldName(document, SplitCatalogKey(key));
    case Named::Relationship:
        return itemName(document, ItemStore::Relationships, key);
    case Named::ValueList:
        return itemName(document, ItemStore::ValueLists, key);
    case Named::Script:
        for (const ScriptName &script : scriptNames(document))
            if (script.key == key) return script.name;
        return {};
    case Named::Layout:
        for (const LayoutName &layout : layoutNames(document))
            if (layout.key == key) return layout.name;
        return {};
    case Named::Font:
        return document.fontNameOf(ByteReader(key).i16());
    case Named::Formula:
        StepFormula formula;
        return fromParameters(key, formula) ? formulas::formulaText(document, formula.text) : Text();
    }
    return {};
}

// Empty: there is none.
Bytes keyOf(Document &document, Named kind, const Text &name, const Bytes &former) {
    if (name.empty()) return {};
    switch (kind) {
    case Named::Field: {
        const Answer<CatalogKey> field = findFieldByName(document, name);
        return field ? MakeCatalogKey(*field) : Bytes();
    }
    case Named::Relationship:
        return itemByName(document, ItemStore::Relationships, name);
    case Named::ValueList:
        return itemByName(document, ItemStore::ValueLists, name);
    case Named::Script:
        return scriptByName(document, name);
    case Named::Layout:
        for (const LayoutName &layout : layoutNames(document))
            if (layout.name == name) return layout.key;
        return {};
    case Named::Font:
        return ByteWriter().u16(uint16_t(document.storedFontByName(name))).bytes();
    case Named::Formula: {
        StepFormula step;
        formulas::Formula formula;
        if (!fromParameters(former, step) || formulas::compile(document, name, formula)) return {};
        return toParameters({step.type, formula.text, formula.code});
    }
    }
    return {};
}

using Names = std::map<std::pair<Named, Bytes>, Text>;

Bytes toStored(const Names &names, const Document &document) {
    Bytes stored = originOf(document);
    for (const auto &[key, name] : names) {
        putNumber(stored, uint32_t(key.first), 1);
        for (const Bytes *bytes : {&key.second, &name}) {
            putNumber(stored, uint32_t(bytes->size()), 4);
            stored += *bytes;
        }
    }
    return stored;
}

bool readNames(std::string_view stored, Bytes &origin, Names &names) {
    Reader in(stored);
    origin = in.raw(16 + 4);
    while (in.ok() && !in.atEnd()) {
        const auto kind = Named(in.number(1));
        const Bytes key(in.raw(in.number(4))), name(in.raw(in.number(4)));
        names[{kind, key}] = name;
    }
    return in.ok();
}

// ---- What lies beside an object

// A reference has to lead to its file from anywhere.
Item partsOfPicture(const Contents &contents, const Document &home) {
    Item parts = contents.in(nullptr, &home).parts();
    if (parts.size() > ItemHeader::MaxParts) parts.resize(ItemHeader::MaxParts);
    return parts;
}

void putPicture(Bytes &to, const Item &parts) {
    Bytes table;
    putNumber(table, uint32_t(parts.size()), 2);
    for (const ItemPart &part : parts) {
        table += (part.type + Bytes(4, ' ')).substr(0, 4);
        putNumber(table, uint32_t(part.data.size()), 4);
    }
    table.resize(PartTable);
    putBlock(to, table);
    for (const ItemPart &part : parts)
        putBlock(to, part.data);
}

void readPicture(Reader &in, ObjectData &data) {
    Reader table(in.block());
    const size_t count = table.number(2);
    Item parts;
    for (size_t i = 0; i < count && count <= ItemHeader::MaxParts && table.ok(); ++i) {
        Text type(table.raw(4));
        table.number(4); // the block says it too
        parts.push_back({std::move(type), Bytes(in.block())});
    }
    if (!table.ok() || parts.size() != count) in.fail();
    data.picture = std::make_shared<const Contents>(std::move(parts));
}

void putData(Bytes &to, Document &document, const LaidObject &object) {
    const ObjectData &data = object.data;
    switch (object.kind) {
    case LayoutObject::Field:
        putBlock(to, documents::toStored(data.field));
        putBlock(to,
                 object.field.empty() ? Text() : fieldName(document, {object.relationship, object.field}));
        putBlock(to,
                 data.paragraph ? documents::toStored(QTEParaScrapFromParaStyle(*data.paragraph)) : Bytes());
        break;
    case LayoutObject::TextObject: {
        const Bytes format = documents::toStored(data.field);
        const StyledText text = withMergedNames(document, data.text);
        putBlock(to, object.textFlags & Merges ? format.substr(0, FieldFormat::MergeTextSize)
                                               : documents::toStored(data.field.text));
        putBlock(to, text.text);
        Bytes own;
        putNumber(own, data.ownStyles, 2);
        putBlock(to, own);
        putBlock(to, documents::toStored(text.styles));
        putBlock(to, documents::toStored(text.paras));
        break;
    }
    case LayoutObject::Graphic:
        putPicture(to, data.picture ? partsOfPicture(*data.picture, document) : Item());
        break;
    case LayoutObject::Portal:
        putBlock(to, documents::toStored(data.portal));
        break;
    default:
        break;
    }
    if (object.kind == LayoutObject::GroupEnd && object.stepCode) putBlock(to, data.stepParameters);
}

template <class Runs> void readRuns(Reader &in, Runs &runs) {
    const std::string_view block = in.block();
    if (!block.empty() && !fromStored(block, runs)) in.fail();
}

void readText(Reader &in, ObjectData &data) {
    const std::string_view format = in.block();
    if (!fromStored(format, data.field) && !fromStored(format, data.field.text)) in.fail();
    data.text.text = in.block();
    Reader own(in.block());
    data.ownStyles = uint16_t(own.number(2));
    readRuns(in, data.text.styles);
    readRuns(in, data.text.paras);
}

void readData(Reader &in, LaidObject &object) {
    ObjectData &data = object.data;
    if (object.kind == LayoutObject::Field) {
        in.record(data.field);
        in.block(); // its name, which is among the others too
        ParaRuns paragraph;
        readRuns(in, paragraph);
        if (!paragraph.empty()) data.paragraph = paragraph.front().style;
    }
    if (object.kind == LayoutObject::TextObject) readText(in, data);
    if (object.kind == LayoutObject::Graphic) readPicture(in, data);
    if (object.kind == LayoutObject::Portal) in.record(data.portal);
    if (object.kind == LayoutObject::GroupEnd && object.stepCode) data.stepParameters = in.block();
}

Layout selectedOf(const Layout &layout, const Selection &selection) {
    Layout alone;
    for (const Block &block : selectedBlocks(layout, selection))
        for (int i = block.first; i <= block.last; ++i)
            alone.objects.push_back(layout.objects[size_t(i)]);
    return alone;
}

// Other programs show it as wide as it is here, in points.
Bytes toPng(QImage image, int width) {
    constexpr double PointsPerMetre = 72 / 0.0254;
    const int dots = int(std::lround(image.width() * PointsPerMetre / std::max(1, width)));
    image.setDotsPerMeterX(dots);
    image.setDotsPerMeterY(dots);
    QBuffer buffer;
    image.save(&buffer, "PNG");
    return buffer.data().toStdString();
}

// Groups hold whole groups, and all lies where a layout can have it.
bool areWhole(const std::vector<LaidObject> &objects) {
    int depth = 0;
    for (const LaidObject &object : objects) {
        const Rect16 &rect = object.rect;
        if (object.kind > LayoutObject::Portal || rect.right < rect.left || rect.bottom < rect.top ||
            rect.right - rect.left > WidestLayout || rect.bottom - rect.top > HighestLayout)
            return false;
        if (object.kind == LayoutObject::GroupBegin) ++depth;
        if (object.kind == LayoutObject::GroupEnd && --depth < 0) return false;
    }
    return depth == 0 && !objects.empty();
}

// What a button's step names; both ends of its group tell the same.
void translateSteps(std::vector<LaidObject> &objects, const EachKey &use) {
    std::vector<size_t> begins;
    for (size_t i = 0; i < objects.size(); ++i) {
        LaidObject &end = objects[i];
        if (end.kind == LayoutObject::GroupBegin) begins.push_back(i);
        if (end.kind != LayoutObject::GroupEnd) continue;
        LaidObject &begin = objects[begins.back()];
        begins.pop_back();
        const bool ownKey = end.stepOptions & Step::HasParameters && !(end.stepOptions & Step::InField);
        if (ownKey) end.dataKey.clear(); // of the parameters, in the other layout
        if (end.stepCode && !eachStepKey(end, use)) {
            end.stepCode = 0;
            end.stepOptions = 0;
            end.dataKey.clear();
            end.data.stepParameters.clear();
        }
        begin.stepCode = end.stepCode;
        begin.stepOptions = end.stepOptions;
        begin.dataKey = end.dataKey;
    }
}

} // namespace

QImage pictureOf(Document &document, const Layout &layout, const Selection &selection, double sharpest) {
    constexpr double MostDots = 4000;
    const Rect16 bounds = boundsOf(layout, selection);
    const QSize size(std::max(1, bounds.width()), std::max(1, bounds.height()));
    Canvas canvas(size, std::min(sharpest, MostDots / std::max(size.width(), size.height())));
    DrawSettings settings;
    settings.at = {-bounds.left, -bounds.top};
    NameSource names(document);
    Layout alone = selectedOf(layout, selection);
    addPart(alone, Body, layout.height());
    arrange(alone);
    drawRecord(canvas, alone, names, settings);
    return canvas.image();
}

Parts partsOf(Document &document, const Layout &layout, const Selection &selection) {
    Layout alone = selectedOf(layout, selection);
    Parts parts;
    if (alone.objects.empty()) return parts;

    Names names;
    const EachKey note = [&](Named kind, Bytes &key) {
        names.try_emplace({kind, key}, nameOf(document, kind, key));
        return true;
    };
    const Rect16 bounds = boundsOf(layout, selection);
    Bytes data, records;
    for (const int16_t side : {bounds.left, bounds.top, bounds.right, bounds.bottom})
        putNumber(data, uint16_t(side), 2);
    Text texts;
    for (LaidObject &object : alone.objects) {
        if (object.kind == LayoutObject::Graphic) holdPicture(document, object);
        eachKey(object, note);
        if (object.kind == LayoutObject::GroupEnd) eachStepKey(object, note);
        putData(data, document, object);
        records += documents::toStored(LayoutObjects{object});
        if (object.kind == LayoutObject::TextObject)
            texts += (texts.empty() ? "" : "\r") + withMergedNames(document, object.data.text).text;
    }
    // A lone picture, sound or embedded object is one for containers too.
    const LaidObject &first = alone.objects.front();
    if (alone.objects.size() == 1 && first.kind == LayoutObject::Graphic && first.data.picture)
        parts = fields::containerParts(*first.data.picture, &document);
    parts.put(RecordPart, records);
    parts.put(DataPart, data);
    parts.put(NamePart, toStored(names, document));
    if (!texts.empty()) parts.put("TEXT", texts);
    constexpr double Sharp = 2;
    if (!fields::fitsContainer(parts))
        parts.promise("BIT ", [picture = pictureOf(document, layout, selection, Sharp),
                               width = bounds.width()] { return toPng(picture, width); });
    return parts;
}

void followField(LaidObject &object, const FieldDefinition &definition) {
    object.storageKind = definition.storageKind;
    object.dataType = definition.dataType;
    if (definition.dataType == ContainerType) object.displayStyle = PlainBox;
    if (shownRepetitions(object) > std::max<int>(1, definition.repetitions))
        showRepetitions(object, std::max<int>(1, definition.repetitions), object.repetitions < 0);
}

bool hasObjects(const Parts &parts) {
    return parts.has(RecordPart) && parts.has(DataPart);
}

std::optional<std::vector<LaidObject>> objectsIn(Document &document, const Parts &parts) {
    const Bytes records = parts.get(RecordPart).value_or(""), data = parts.get(DataPart).value_or("");
    if (records.size() % ObjectSize || records.size() / ObjectSize > MostObjects) return {};
    Bytes origin;
    Names names;
    if (parts.has(NamePart) && !readNames(*parts.get(NamePart), origin, names)) return {};

    std::vector<LaidObject> objects;
    Reader in(data);
    in.raw(4 * 2); // the rectangle around all
    for (size_t at = 0; at < records.size() && in.ok(); at += ObjectSize) {
        LayoutObjects one;
        if (!fromStored(std::string_view(records).substr(at, ObjectSize), one) || one.size() != 1) return {};
        readData(in, objects.emplace_back(std::move(one.front())));
    }
    if (!in.ok() || !areWhole(objects)) return {};

    const bool isHome = origin == originOf(document);
    const EachKey translate = [&](Named kind, Bytes &key) {
        if (isHome) return true;
        const auto name = names.find({kind, key});
        const Bytes found = name == names.end() ? Bytes() : keyOf(document, kind, name->second, key);
        if (!found.empty()) key = found;
        return !found.empty();
    };
    for (LaidObject &object : objects) {
        eachKey(object, translate);
        if (object.kind < LayoutObject::GroupEnd || object.kind > LayoutObject::GroupBegin)
            object.dataKey.clear();
        object.options &= uint16_t(~Locked);
        if (object.data.picture)
            object.data.picture =
                std::make_shared<const Contents>(object.data.picture->in(&document, nullptr));
        if (object.kind == LayoutObject::TextObject) {
            // A field that its own file could not name is none of this one's.
            if (!isHome)
                object.data.text = withMergedFields(object.data.text,
                                                    [](CatalogKey &field) { field = {{}, IdKey(0xFFFF)}; });
            object.data.text = withMergedKeys(document, object.data.text);
        }
        if (object.kind != LayoutObject::Field || object.field.empty()) continue;
        if (const Answer<FieldRef> field = resolveField(document, {object.relationship, object.field}, false))
            followField(object, field->definition);
    }
    translateSteps(objects, translate);
    return objects;
}

} // namespace design
