// Layouts had objects of 24 bytes, whose colours were places in a palette.
#include "runtime/upkeep/former_data.h"

#include "platform/resources/resources.h"
#include "platform/toolbox/colours.h"

#include <algorithm>

namespace upkeep {
namespace {

using layouts::LaidObject;
using layouts::Layout;

const Bytes TextElement = Key({5}), TabOrder = Key({20}); // of an object
constexpr uint16_t KeptOptions = 0x8E76;

Colour colourOf(int index) {
    return PaletteColourAt(index + 1);
}

GraphicAttributes attributes(ByteReader &in) {
    GraphicAttributes look;
    look.penPattern = in.u8();
    in.skip(1);
    look.penWidth = in.i8();
    look.penColour = colourOf(in.u8());
    look.fillPattern = in.u8();
    look.style = 0;
    look.fillColour = colourOf(in.u8());
    return look;
}

// What the line spacing says beyond the font's own becomes a paragraph's.
TextFormat textFormat(ByteReader &in, std::optional<ParaStyle> &paragraph) {
    TextFormat format;
    format.font = in.i16();
    format.size = in.i16();
    format.face = in.u16();
    const uint8_t flags = in.u8();
    const int adjusted = in.i8();
    format.flags = flags;
    format.colour = colourOf(in.u16());
    format.ascent = in.i16();
    format.lineHeight = in.i16();
    constexpr uint16_t Single = 8, Double = 16, HasParagraph = 32;
    if (flags & Single) {
        format.flags &= ~Double;
    } else if (!(flags & Double)) {
        format.flags |= HasParagraph;
        paragraph.emplace();
        paragraph->spacing[0] = Fixed(std::max(1, format.lineHeight + adjusted)) << 16;
        paragraph->units = 1; // dots
        paragraph->alignment = flags & 1   ? JustLeft
                               : flags & 2 ? JustCentre
                               : flags & 4 ? JustRight
                                           : JustFull;
    }
    return format;
}

NumberFormat numberFormat(ByteReader &in) {
    NumberFormat format;
    const uint16_t flags = in.u16();
    format.flags = flags & 0x183F;
    for (int form = 4; form > 0; --form)
        if (flags & (0x0040 << form)) format.negativeForm = uint8_t(form);
    format.currency = in.pstr(7).substr(0, 5);
    format.thousandsSeparator = in.u8();
    in.skip(1);
    format.decimalSeparator = in.u8();
    format.negativeColour = colourOf(in.u16());
    format.decimals = in.i16();
    format.nonZeroText = in.pstr(8);
    format.zeroText = in.pstr(8);
    return format;
}

DateFormat dateFormat(ByteReader &in) {
    DateFormat format;
    const uint8_t flags = in.u8();
    in.skip(1);
    for (uint8_t &element : format.elements)
        element = in.u8();
    std::array<int, 4> between;
    for (int &index : between)
        index = in.i8();
    const char separator = flags & 0x08 ? '-' : flags & 0x10 ? '.' : flags & 0x20 ? ' ' : '/';
    format.separator = uint8_t(separator);
    format.monthPadding = format.dayPadding = flags & 0x02 ? 1 : 0;
    format.form = flags & 0x01 ? 0 : 1;
    if (!format.form) return format;
    constexpr int Separators = 403;
    const auto &usual = SystemNames().separators;
    if (flags & 0x80) {
        for (size_t i = 0; i < between.size(); ++i)
            format.texts[i + 1] = resources::GetIndString(Separators, between[i] + 1).substr(0, 7);
    } else if (flags & 0x04) {
        if (format.elements[0]) format.texts[0] = usual[0], format.texts[1] = usual[1];
        format.texts[2] = usual[2];
        if (format.elements[3]) format.texts[3] = usual[3], format.texts[4] = usual[4];
    } else {
        format.texts[1] = format.texts[2] = Text(1, separator);
    }
    return format;
}

TimeFormat timeFormat(ByteReader &in) {
    TimeFormat format;
    format.flags = uint16_t(in.u8() | 0x80);
    format.hourPadding = SystemFormats().hourZero;
    format.minutePadding = 1;
    in.skip(2);
    format.separator = in.u8();
    format.morning = in.pstr(6);
    format.afternoon = in.pstr(6);
    format.suffix24 = in.pstr(10);
    return format;
}

class Converter {
public:
    Converter(Former &former, const Bytes &layout) : m_former(former), m_place(at::Layouts + layout) {}

    Layout convert() {
        Layout layout;
        layout.name = read(at::layout::Name);
        if (fromStored(read(at::layout::Header), layout.header)) {
            layout.header.flags &= 0xFF00;
            layout.header.margins = {36, 36, 36, 36};
        }
        convertParts(layout);
        m_objects = read(at::layout::Objects);
        for (size_t at = 0; at + FormerObjectSize <= m_objects.size(); at += FormerObjectSize)
            layout.objects.push_back(convertObject(at));
        closeGroups(layout.objects);
        return layout;
    }

private:
    Bytes read(const Bytes &element) const { return m_former.read(m_place + element); }

    void convertParts(Layout &layout) {
        for (const Bytes &key : m_former.keysBelow(m_place + at::layout::Parts)) {
            LayoutPart part;
            if (!fromStored(read(at::layout::Parts + key + at::layout::PartHeader), part)) continue;
            if (part.kind != layouts::LeadingSummary && part.kind != layouts::TrailingSummary)
                part.breakField.clear();
            part.fillPattern = 1;
            part.fillColour = 0xC0C0C0;
            layout.parts.push_back(std::move(part));
        }
    }

    LaidObject convertObject(size_t at) {
        ByteReader in(std::string_view(m_objects).substr(at, FormerObjectSize));
        LaidObject object;
        object.rect.top = in.i16();
        object.rect.left = in.i16();
        object.rect.bottom = in.i16();
        object.rect.right = in.i16();
        object.kind = in.u8();
        in.skip(1);
        const uint16_t options = in.u16();
        object.options = options & KeptOptions;
        switch (object.kind) {
        case LayoutObject::Field:
            convertField(object, in, options);
            break;
        case LayoutObject::TextObject:
            convertText(object, in, options);
            break;
        case LayoutObject::Graphic:
            object.pictureFormat = in.u16();
            object.attributes = {1, 0, Black, in.u8(), 0, colourOf(in.u8())};
            object.dataKey = in.pstr(7);
            object.pictureColour = colourOf(in.u8());
            break;
        case LayoutObject::GroupEnd:
        case LayoutObject::GroupBegin:
            convertGroup(object, in, at);
            break;
        default:
            object.attributes = attributes(in);
        }
        return object;
    }

    void convertField(LaidObject &object, ByteReader &in, uint16_t options) {
        object.displayStyle = in.u8();
        in.skip(1);
        object.repetitions = in.i16();
        const Bytes key = in.pstr(6), record = read(at::layout::Formats + key);
        if (const Bytes order = read(TabOrder + key); !order.empty()) fromStored(order, object.data.tabOrder);
        object.fieldOptions = in.u8() & 3;
        if ((options & 0x0C04) == 4) object.options |= 1;
        const DefaultTextFormat usual = layouts::defaultFormats(m_former.document);
        object.data.field.number = usual.number;
        object.data.field.date = usual.date;
        object.data.field.time = usual.time;
        ByteReader format(record);
        object.field = format.pstr(8);
        FieldDefinition definition;
        GetFieldDefinition(m_former.document, object.field, definition);
        object.storageKind = definition.storageKind;
        object.dataType = definition.dataType;
        showRepetitions(object, definition);
        FieldFormat &field = object.data.field;
        field.box = attributes(format);
        field.borders = format.u8();
        const uint16_t line = format.u16();
        field.baselinePattern = uint8_t(line >> 8);
        field.baselineWidth = int8_t(line);
        field.baselineColour = colourOf(format.u8());
        field.text = textFormat(format, object.data.paragraph);
        switch (definition.dataType) {
        case NumberType:
            field.number = numberFormat(format);
            break;
        case DateType:
            field.date = dateFormat(format);
            break;
        case TimeType:
            field.time = timeFormat(format);
            break;
        case ContainerType:
            field.pictureFormat = format.u16();
            break;
        default:
            break;
        }
        if (const auto list = m_former.valueLists.find(object.field); list != m_former.valueLists.end())
            field.valueList = list->second;
    }

    // A field repeats as often as it is shown.
    void showRepetitions(const LaidObject &object, const FieldDefinition &definition) {
        const int shown = std::abs(object.repetitions);
        if (shown <= 1 || shown <= definition.repetitions) return;
        Answer<FieldEntry> entry = readField(m_former.document, object.field);
        if (!entry) return;
        entry->definition.options |= Repeating;
        entry->definition.repetitions = uint16_t(shown);
        writeField(m_former.document, object.field, *entry);
    }

    void convertText(LaidObject &object, ByteReader &in, uint16_t options) {
        object.textFlags = in.u16();
        if (options & 4) {
            object.options &= uint16_t(~4);
            object.textFlags |= layouts::Merges | layouts::SizedToText;
        }
        if (object.textFlags & layouts::ManyLines) object.textFlags |= layouts::Wraps;
        object.attributes = {1, 1, Black, in.u8(), 0, colourOf(in.u8())};
        const Bytes place = at::layout::Values + in.pstr(6);
        const Bytes record = read(place);
        std::optional<ParaStyle> paragraph;
        ByteReader format(record);
        if (!record.empty()) object.data.field.text = textFormat(format, paragraph);
        const bool merges = object.textFlags & layouts::Merges;
        if (merges) {
            const DefaultTextFormat usual = layouts::defaultFormats(m_former.document);
            FieldFormat &field = object.data.field;
            field.number = usual.number;
            field.date = format.atEnd() ? usual.date : dateFormat(format);
            field.time = format.atEnd() ? usual.time : timeFormat(format);
        }
        FileSlot old = m_former.old;
        if (Answer<FieldValue> value =
                readValue(m_former.document, old, m_place + place + TextElement, TextType)) {
            object.data.text = std::move(value->text);
            object.data.ownStyles = value->ownStyles;
        }
        std::ranges::replace(object.data.text.text, '\t', ' ');
        if (paragraph) {
            object.data.text.paras = {{0, *paragraph}};
            object.data.ownStyles |= 0x7F00;
        }
    }

    void convertGroup(LaidObject &object, ByteReader &in, size_t at) {
        object.memberCount = in.u16();
        if (object.kind == LayoutObject::GroupBegin) return;
        uint16_t code = in.u16();
        if (code == 0) return;
        object.dataKey = buttonName(at, object.memberCount);
        in.skip(6);
        uint32_t options = in.u16();
        if (code == 15 || code == 58) {
            code = Step::Replace;
            options &= ~uint32_t(Step::WithoutDialog);
        }
        if (code == Step::PerformScript) options |= Step::ReplacesPaused;
        convertStep(code, options, object.dataKey);
        object.stepCode = code;
        object.stepOptions = options;
    }

    // What the group's end has no room for stands at its beginning.
    Bytes buttonName(size_t end, size_t members) const {
        constexpr size_t Place = 16, Room = 5;
        const auto nameAt = [&](size_t object) {
            return ByteReader(std::string_view(m_objects).substr(object + Place, FormerObjectSize - Place))
                .pstr();
        };
        const bool fits = uint8_t(m_objects[end + Place]) <= Room;
        const size_t back = (members ? members - 1 : 0) * FormerObjectSize;
        return fits || back > end ? nameAt(end) : nameAt(end - back);
    }

    // Both ends of a group tell what its button does.
    static void closeGroups(std::vector<LaidObject> &objects) {
        for (size_t i = 0; i < objects.size(); ++i) {
            LaidObject &begin = objects[i];
            if (begin.kind != LayoutObject::GroupBegin) continue;
            const size_t end = i + begin.memberCount - 1;
            if (end >= objects.size() || objects[end].kind != LayoutObject::GroupEnd) {
                begin.kind = LayoutObject::Inert;
                continue;
            }
            begin.dataKey = objects[end].dataKey;
            begin.stepCode = objects[end].stepCode;
            begin.stepOptions = objects[end].stepOptions;
        }
    }

    Former &m_former;
    const Bytes m_place;
    Bytes m_objects;
};

} // namespace

Failure convertLayouts(Former &former) {
    for (const Bytes &key : former.serialsBelow(at::Layouts)) {
        Layout layout = Converter(former, key).convert();
        if (!continueAt(former.document, at::Layouts, key)) return engineFailure();
        if (Failure failure = layouts::saveLayout(former.document, layout)) return failure;
        former.converted();
    }
    return {};
}

} // namespace upkeep
