// Making objects, parts and whole layouts.
#include "platform/toolbox/fonts.h"
#include "platform/toolbox/numbers.h"
#include "runtime/layouts/merging.h"
#include "runtime/layouts/newfields.h"
#include "runtime/layouts/painter.h"
#include "runtime/layouts/shown.h"

#include <algorithm>
#include <cmath>

namespace layouts {
namespace {

constexpr uint16_t CentredUpright = 0x0080, OneLineSpacing = 0x0008;
constexpr int FontTexts = 701, ObjectTexts = 4; // 1, 2 font and size of new texts; 3 name of new layouts
constexpr int Highest = 8000, Widest = 8000;

int add(Layout &layout, LayoutObject object, ObjectData data = {}) {
    layout.objects.emplace_back(std::move(object), std::move(data));
    return int(layout.objects.size()) - 1;
}

LayoutObject objectOf(LayoutObject::Kind kind, const Rect16 &rect) {
    LayoutObject object;
    object.kind = kind;
    object.rect = rect;
    return object;
}

NumberFormat plainNumbers(const IntlFormats &formats) {
    NumberFormat format;
    format.flags = 1; // as entered
    format.currency = SystemCurrency().symbol.substr(0, 5);
    format.thousandsSeparator = uint8_t(formats.thousandsSeparator);
    format.decimalSeparator = uint8_t(formats.decimalSeparator);
    format.negativeColour = 0x2020C0;
    format.decimals = 2;
    format.nonZeroText = GetIndString(9, 1).substr(0, 7);
    format.zeroText = GetIndString(9, 2).substr(0, 7);
    return format;
}

} // namespace

DefaultTextFormat programFormats(Document &document) {
    const IntlFormats &formats = document.formats();
    const IntlNames &names = document.names();
    DefaultTextFormat all;
    const int size = int(PStrToLong(GetIndString(FontTexts, 2)));
    all.text =
        textFormat(document, {fontNumber(toQString(GetIndString(FontTexts, 1))), int16_t(size), Face::Plain});
    all.number = plainNumbers(formats);
    all.date.monthPadding = formats.monthZero;
    all.date.dayPadding = formats.dayZero;
    all.date.separator = uint8_t(formats.dateSeparator);
    all.date.elements = names.elements;
    for (size_t i = 0; i < all.date.texts.size(); ++i)
        all.date.texts[i] = names.separators[i].substr(0, 7);
    all.time.flags = uint16_t(TimeFormat::Hours | TimeFormat::Minutes | TimeFormat::Seconds |
                              TimeFormat::AsEntered | (formats.twelveHours ? 0 : TimeFormat::Clock24));
    all.time.hourPadding = formats.hourZero;
    all.time.minutePadding = 1;
    all.time.separator = uint8_t(formats.timeSeparator);
    all.time.morning = formats.morning;
    all.time.afternoon = formats.evening;
    all.time.suffix24 = formats.suffix24;
    all.objects = {2, 1, Black, 1, 0, White};
    return all;
}

DefaultTextFormat defaultFormats(Document &document) {
    DefaultTextFormat formats;
    FileSlot slot = document.read();
    return DBGetRecord(slot, at::NewObjects, formats) ? formats : programFormats(document);
}

TextFormat textFormat(Document &document, const TextStyle &style, Colour colour, int alignment) {
    const FontInfo info = fontInfo(style);
    TextFormat format;
    format.font = document.storedFont(style.font);
    format.size = style.size;
    format.face = style.face;
    format.flags = OneLineSpacing;
    format.colour = colour;
    format.ascent = info.ascent;
    format.lineHeight = int16_t(info.ascent + info.descent + info.leading);
    setAlignment(format, alignment);
    return format;
}

int widthFor(Document &document, const Text &text, const TextFormat &format) {
    return int(std::ceil(textWidth({document.localFont(format.font), format.size, format.face}, text))) + 4;
}

int addPart(Layout &layout, PartKind kind, int height, Colour fill) {
    LayoutPart part;
    part.kind = kind;
    part.height = int16_t(std::clamp(height, 0, Highest));
    part.fillPattern = fill == White ? 1 : 2;
    part.fillColour = fill;
    const auto after =
        std::ranges::find_if(layout.parts, [&](const LayoutPart &other) { return other.kind > kind; });
    const auto at = layout.parts.insert(after, part);
    const int index = int(at - layout.parts.begin());
    int top = 0;
    for (LayoutPart &each : layout.parts) {
        each.top = int16_t(top);
        top = std::min(top + each.height, 32767);
    }
    return index;
}

int addField(Document &document, Layout &layout, const CatalogKey &field, const Rect16 &rect) {
    const DefaultTextFormat formats = defaultFormats(document);
    LayoutObject object = objectOf(LayoutObject::Field, rect);
    object.field = field.field;
    object.relationship = field.relationship;
    object.storageKind = object.dataType = 1;
    if (const Answer<FieldRef> found = resolveField(document, field)) {
        object.storageKind = found->definition.storageKind;
        object.dataType = found->definition.dataType;
    }
    object.fieldOptions = formats.fieldOptions;
    if (formats.displayStyle == ScrollingBox && object.dataType != ContainerType)
        object.displayStyle = ScrollingBox;
    ObjectData data;
    data.field.text = formats.text;
    if (rect.height() < 2 * formats.text.lineHeight) data.field.text.flags |= CentredUpright;
    data.field.number = formats.number;
    data.field.date = formats.date;
    data.field.time = formats.time;
    data.field.pictureFormat = formats.pictureFormat;
    data.field.box = formats.objects;
    data.field.baselinePattern = formats.borderPattern;
    data.field.baselineWidth = formats.borderWidth;
    data.field.baselineColour = formats.borderColour;
    data.field.borders = formats.borders;
    data.field.valueList = formats.valueList;
    return add(layout, std::move(object), std::move(data));
}

int addText(Document &document, Layout &layout, const Text &text, const Rect16 &rect,
            const TextFormat &format) {
    LayoutObject object = objectOf(LayoutObject::TextObject, rect);
    object.attributes = {1, 0, White, 1, 0, White};
    ObjectData data;
    const DefaultTextFormat formats = defaultFormats(document);
    data.field.text = format;
    data.field.number = formats.number;
    data.field.date = formats.date;
    data.field.time = formats.time;
    data.text = withMergedKeys(document, {text, {}, {}});
    const Text &stored = data.text.text;
    const bool symbols = stored.find("##") != Text::npos || stored.find("||") != Text::npos ||
                         stored.find("@@") != Text::npos || stored.find("//") != Text::npos ||
                         stored.find("::") != Text::npos;
    if (symbols || !mergedFields(stored).empty()) object.textFlags |= Merges;
    if (stored.find('\t') != Text::npos) object.textFlags |= HasTab;
    if (stored.find('\r') != Text::npos) object.textFlags |= ManyLines;
    return add(layout, std::move(object), std::move(data));
}

int addShape(Layout &layout, LayoutObject::Kind kind, const Rect16 &rect, const GraphicAttributes &look) {
    LayoutObject object = objectOf(kind, rect);
    object.attributes = look;
    return add(layout, std::move(object));
}

int addPortal(Layout &layout, const Bytes &relationship, const Rect16 &rect, int rows) {
    LayoutObject object = objectOf(LayoutObject::Portal, rect);
    object.relationship = relationship;
    object.portalRows = uint16_t(std::clamp(rows, 1, 1000));
    object.portalFlags = Scrolls;
    ObjectData data;
    data.portal.rows = {2, 1, 0xD9D2CB, 2, 0, White};
    return add(layout, std::move(object), std::move(data));
}

int addPicture(Layout &layout, const Rect16 &rect, const Bytes &file) {
    LayoutObject object = objectOf(LayoutObject::Graphic, rect);
    object.attributes = {1, 0, White, 1, 0, White};
    object.pictureFormat = 1 | 4; // made smaller, never distorted
    ObjectData data;
    data.picture = std::make_shared<const Contents>(Contents::picture(file));
    return add(layout, std::move(object), std::move(data));
}

int addButton(Document &document, Layout &layout, const Text &text, const Rect16 &rect, uint16_t step,
              uint32_t options, const Bytes &parameters) {
    LayoutObject group = objectOf(LayoutObject::GroupBegin, rect);
    group.stepCode = step;
    group.stepOptions = options | (parameters.empty() ? 0 : uint32_t(Step::HasParameters));
    group.memberCount = 3;
    add(layout, group);
    TextFormat format = defaultFormats(document).text;
    setAlignment(format, JustCentre);
    format.flags |= CentredUpright;
    const int face = addText(document, layout, text, rect, format);
    LayoutObject &label = layout.objects[size_t(face)];
    label.textFlags |= RoundCorners;
    label.attributes = {2, 1, 0xC4B9AE, 2, 1, 0xF6F2EE};
    group.kind = LayoutObject::GroupEnd;
    ObjectData data;
    data.stepParameters = parameters;
    return add(layout, group, std::move(data));
}

// ---- Texts that take the room they need

// With the widest values that its signs may stand for, and the names of its fields.
static StyledText longest(Document &document, const ObjectData &data, bool merges) {
    const StyledText text =
        onScreen({TextType, data.text, data.ownStyles, &document}, data.field.text, &document, 1);
    if (!merges) return text;
    return merged(text, [&](const Symbol &symbol) -> StyledText {
        const auto latest = [&](DataType type) {
            constexpr DateRec LongNames{
                .month = 9, .day = 30, .year = 2026, .status = DateRec::Good}; // a Wednesday in September
            constexpr int LateEvening = 22 * 3600 + 58 * 60 + 58;
            const int32_t value = type == DateType ? Intl_DRecToDays(LongNames) : LateEvening;
            return show({type, {Intl_IntToStr(type, value, document.formats()), {}, {}}, 0, &document},
                        data.field, &document, 1)
                .text;
        };
        constexpr int Page = 100, Record = 10000;
        switch (symbol.code) {
        case '/':
            return latest(DateType);
        case ':':
            return latest(TimeType);
        case '#':
            return {std::to_string(Page), {}, {}};
        case '@':
            return {std::to_string(std::max(Record, document.recordCount())), {}, {}};
        case '|':
            return {document.userName(), {}, {}};
        default:
            return {"<<" + fieldName(document, symbol.field) + ">>", {}, {}};
        }
    });
}

static bool isQuarter(const LayoutObject &object) {
    return object.rotation % 1800 != 0 && object.rotation % 900 == 0;
}

static Rect16 uprightRect(const LayoutObject &object) {
    return isQuarter(object) ? RotateRectQuarter(object.rect, object.rotation) : object.rect;
}

void keepBreaks(Document &document, LaidObject &object) {
    const bool merges = object.textFlags & Merges;
    if (object.kind != LayoutObject::TextObject || object.textFlags & (Wraps | SizedToText) ||
        !(merges || object.textFlags & ManyLines))
        return;
    const Rect16 box = insetRect(uprightRect(object), 1, 1);
    const TextLook look = textLook(object.data.field.text, &document, 1);
    StyledText least = longest(document, object.data, false);
    if (merges) least = merged(least, [](const Symbol &) { return StyledText(); });
    const TextSize own = measureText(box, longest(document, object.data, merges), look, false);
    // How long values are is not known here: they break where there is room for another line.
    const bool mayBreak = merges && box.height() >= own.height + object.data.field.text.lineHeight;
    if (mayBreak || measureText(box, least, look, true).lines > own.lines) object.textFlags |= Wraps;
}

// Of the button that an object belongs to; else that of the paper.
static int leftOfButton(const Layout &layout, int index) {
    int depth = 0;
    for (size_t i = size_t(index) + 1; i < layout.objects.size(); ++i) {
        const LayoutObject &object = layout.objects[i];
        if (object.kind == LayoutObject::GroupBegin) ++depth;
        if (object.kind != LayoutObject::GroupEnd) continue;
        if (depth == 0 && object.stepCode) return object.rect.left;
        depth = std::max(0, depth - 1);
    }
    return 0;
}

void fitText(Document &document, Layout &layout, int index, bool mayShrink) {
    LayoutObject &object = layout.objects[size_t(index)];
    const ObjectData &data = layout.objects[size_t(index)].data;
    const bool quarter = isQuarter(object);
    Rect16 rect = uprightRect(object);
    const TextLook look = textLook(data.field.text, &document, 1);
    const StyledText text = longest(document, data, object.textFlags & Merges);
    const TextSize needed = measureText(insetRect(rect, 1, 1), text, look, object.textFlags & Wraps);
    int width = needed.width + 2, height = needed.height + 2;
    // The face of a button, a text that stands in the middle of its box, and one whose values differ in
    // length keep theirs.
    if (!mayShrink || look.vertical || object.textFlags & Merges || object.attributes.style) {
        width = std::max(width, rect.width());
        height = std::max(height, rect.height());
    }
    object.textFlags = uint16_t((object.textFlags & ~ManyLines) | (needed.lines > 1 ? ManyLines : 0));
    // The edge, or the middle, that the text leans on stays. But a title that stuck out at the left would
    // take its button out of a portal's row, and that would work on another record.
    const int least = std::min<int>(rect.left, leftOfButton(layout, index));
    if (look.alignment == JustRight) rect.left = int16_t(std::max(least, rect.right - width));
    if (look.alignment == JustCentre)
        rect.left = int16_t(std::max(least, rect.left + (rect.width() - width) / 2));
    rect.right = int16_t(std::min(rect.left + width, Widest));
    rect.bottom = int16_t(std::min(rect.top + height, Highest));
    if (quarter) {
        const Rect16 turned = RotateRectQuarter(rect, object.rotation);
        rect = offsetRect(turned, object.rect.left - turned.left, object.rect.top - turned.top);
    }
    object.rect = rect;
}

// ---- Layouts of new files

namespace {

// Quiet colours: the values stand out, what surrounds them steps back. Stored as blue, green, red.
constexpr Colour Ink1 = 0x3A2C1F, Ink2 = 0x75695C, Line = 0xD9D2CB, Rule = 0xEBE6E1, Band = 0xF9F6F3,
                 Fixed1 = 0xFAF8F7;

struct Column {
    CatalogKey field;
    Text name;
    FieldDefinition definition;
    bool isLong() const { return definition.dataType == TextType; }
    bool isPicture() const { return definition.dataType == ContainerType; }
    bool isTyped() const {
        return definition.storageKind == FieldDefinition::Data ||
               definition.storageKind == FieldDefinition::Global;
    }
};

std::vector<Column> columnsOf(Document &document) {
    std::vector<Column> columns;
    for (const Bytes &field : fieldsInOrder(document)) {
        Column column{{{}, field}, fieldName(document, {{}, field}), {}};
        if (GetFieldDefinition(document, field, column.definition)) columns.push_back(std::move(column));
    }
    return columns;
}

class Designer {
public:
    Designer(Document &document, Layout &layout, const Text &heading)
        : m_document(document), m_layout(layout), m_heading(heading.empty() ? document.title() : heading) {
        m_text = defaultFormats(document).text;
        m_text.colour = Ink1;
        m_height = m_text.lineHeight + 6;
    }

    TextFormat text(int size, uint16_t face, Colour colour, int alignment = JustLeft) {
        TextFormat format = textFormat(m_document, {m_document.localFont(m_text.font), int16_t(size), face},
                                       colour, alignment);
        format.flags |= CentredUpright;
        return format;
    }
    void title(int height) {
        addPart(m_layout, Header, height, Band);
        const int title = addText(m_document, m_layout, m_heading, {16, 8, 403, int16_t(height - 8)},
                                  text(m_text.size + 5, Face::Bold, Ink1));
        m_layout.objects[size_t(title)].textFlags &= uint16_t(~Merges); // a name is a name
    }
    int field(const Column &column, const Rect16 &rect, bool boxed) {
        const int index = addField(m_document, m_layout, column.field, rect);
        FieldFormat &format = m_layout.objects[size_t(index)].data.field;
        format.text = m_text;
        if (!column.isLong() || rect.height() <= m_height) format.text.flags |= CentredUpright;
        if (column.definition.dataType == NumberType) setAlignment(format.text, JustRight);
        format.box = {2, 1, Line, uint8_t(boxed ? 2 : 1), 0, column.isTyped() ? White : Fixed1};
        format.borders = boxed ? Box : 0;
        m_layout.objects[size_t(index)].displayStyle = PlainBox;
        return index;
    }

    TextFormat nameFormat(int alignment) {
        return text(std::max(9, m_text.size - 1), Face::Plain, Ink2, alignment);
    }
    // The fields stand behind the longest of their names, within reason.
    void makeRoomForNames(const std::vector<Column> &columns) {
        constexpr int most = 280;
        const TextFormat format = nameFormat(JustRight);
        for (const Column &column : columns)
            m_left = int16_t(
                std::clamp<int>(Margin + widthFor(m_document, column.name, format) + 10, m_left, most));
    }

    // With its name in front; answers where the next one goes.
    int row(const Column &column, int top) {
        const int16_t left = m_left;
        const int repetitions = std::clamp<int>(column.definition.repetitions, 1, 100);
        const int one = repetitions > 1                            ? 73
                        : column.isLong() || column.isPicture()    ? 253
                        : column.definition.dataType == NumberType ? 101
                                                                   : 121;
        const int width = std::min(one * repetitions, Widest - left);
        TextFormat format = nameFormat(JustRight);
        if (widthFor(m_document, column.name, format) > left - 10 - Margin)
            setAlignment(format, JustLeft); // its beginning tells most
        const int label =
            addText(m_document, m_layout, column.name,
                    {Margin, int16_t(top), int16_t(left - 10), int16_t(top + m_height)}, format);
        m_layout.objects[size_t(label)].textFlags &= uint16_t(~Merges);
        const int bottom = top + heightOf(column);
        const int box = field(column, {left, int16_t(top), int16_t(left + width), int16_t(bottom)}, true);
        if (repetitions > 1) {
            m_layout.objects[size_t(box)].repetitions = int16_t(-(width / one));
            m_layout.objects[size_t(box)].data.field.borders |= BetweenRepetitions;
        }
        return bottom + Gap;
    }

    void form() {
        title(44);
        const int from = m_layout.parts.back().height;
        int top = from + 16;
        const std::vector<Column> columns = columnsOf(m_document);
        makeRoomForNames(columns);
        for (const Column &column : columns) {
            if (top + heightOf(column) + 34 > Highest) break;
            top = row(column, top);
        }
        addPart(m_layout, Body, std::max(234, top + 9 - from));
        addPart(m_layout, Footer, 18);
    }

    // Below the lowest object of the body, which grows as far as it may.
    int append(const std::vector<Bytes> &fields) {
        const int body = partOfKind(m_layout, Body);
        if (body < 0) return 0;
        LayoutPart &part = m_layout.parts[size_t(body)];
        const int end = part.top + part.height;
        int top = part.top;
        for (const LayoutObject &object : m_layout.objects)
            if (object.rect.top < end) top = std::max<int>(top, object.rect.bottom);
        std::vector<Column> columns;
        int needed = top += Gap;
        for (const Column &column : columnsOf(m_document)) {
            if (!std::ranges::count(fields, column.field.field)) continue;
            if (m_layout.height() + std::max(0, needed + heightOf(column) + Gap - end) > Highest) break;
            needed += heightOf(column) + Gap;
            columns.push_back(column);
        }
        if (const int growth = needed - end; growth > 0) {
            part.height = int16_t(part.height + growth);
            moveBelow(end, growth);
        }
        if (m_layout.objects.empty()) makeRoomForNames(columns);
        for (const Column &column : columns)
            top = row(column, top);
        return int(columns.size());
    }

    // Groups stay whole.
    void moveBelow(int edge, int by) {
        int depth = 0, top = 0;
        for (auto object = m_layout.objects.rbegin(); object != m_layout.objects.rend(); ++object) {
            if (depth == 0) top = object->rect.top;
            depth += object->kind == LayoutObject::GroupEnd     ? 1
                     : object->kind == LayoutObject::GroupBegin ? -1
                                                                : 0;
            if (top >= edge) object->rect = offsetRect(object->rect, 0, by);
        }
    }

    void list() {
        m_layout.header.flags |= ListView;
        const std::vector<Column> columns = columnsOf(m_document);
        const int header = m_height + 8, row = m_height + 4;
        const TextFormat label = text(std::max(9, m_text.size - 1), Face::Bold, Ink2);
        int left = 10, height = row;
        for (const Column &column : columns) {
            if (column.isPicture()) height = 61 + 6;
        }
        for (const Column &column : columns) {
            TextFormat format = label;
            if (column.definition.dataType == NumberType) setAlignment(format, JustRight);
            const int width =
                (std::max(widthFor(m_document, column.name, format) + 11, column.isLong() ? 141 : 91) + 10) /
                6 * 6;
            if (left + width > Widest - 10) break;
            const int name =
                addText(m_document, m_layout, column.name,
                        {int16_t(left), 4, int16_t(left + width - 14), int16_t(header - 4)}, format);
            m_layout.objects[size_t(name)].textFlags &= uint16_t(~Merges);
            field(column,
                  {int16_t(left), int16_t(header + 2), int16_t(left + width - 14),
                   int16_t(header + (column.isPicture() ? height : row) - 2)},
                  false);
            left += width;
        }
        addShape(m_layout, LayoutObject::Rectangle,
                 {0, int16_t(header + height - 1), int16_t(left), int16_t(header + height)},
                 {1, 0, Black, 2, 0, Rule});
        addPart(m_layout, Header, header, Band);
        addPart(m_layout, Body, height);
        addPart(m_layout, Footer, 18, Band);
    }

private:
    static constexpr int Gap = 7;
    static constexpr int16_t Margin = 12;
    int heightOf(const Column &column) const { return column.isPicture() ? 125 : m_height; }

    Document &m_document;
    Layout &m_layout;
    Text m_heading;
    TextFormat m_text;
    int m_height;
    int16_t m_left = 150; // of the fields of a form
};

} // namespace

Layout defaultLayout(Document &document, const Text &name, bool form, const Text &heading) {
    Layout layout;
    layout.name = name;
    if (name.empty())
        layout.name = GetIndString(ObjectTexts, 3) + std::to_string(layoutNames(document).size() + 1);
    Designer designer(document, layout, heading);
    form ? designer.form() : designer.list();
    arrange(layout);
    return layout;
}

int appendFields(Document &document, Layout &layout, const std::vector<Bytes> &fields) {
    const int placed = Designer(document, layout, {}).append(fields);
    arrange(layout);
    return placed;
}

} // namespace layouts
