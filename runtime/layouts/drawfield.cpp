// Fields: their boxes, and their values as texts, menus, check boxes, radio buttons and pictures.
#include "platform/toolbox/colours.h"
#include "runtime/documents/relationships.h"
#include "runtime/documents/samevalue.h"
#include "runtime/layouts/painter.h"
#include "runtime/layouts/shown.h"

#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>

namespace layouts {
namespace {

constexpr Colour OutlineColour = 0xC8BDB4; // where something can be typed
constexpr Colour MarkColour = 0x7D7166;    // of check boxes without a line of their own
constexpr int Baselines = 0x40;
constexpr int ObjectTexts = 4, ListTexts = 11; // 15 no such file, 16 no such field; 18 an empty list

CatalogKey keyOf(const LayoutObject &object, int repetition = 1) {
    return {object.relationship, object.field, repetition};
}

bool isHidden(const FieldDefinition &definition) { // from the current password
    return definition.state == 0;
}

// Of value lists. What painting may not fetch leaves a gap until there is time.
Text errorText(const Failure &failure) {
    return failure.code == Fail::CannotBeIndexed ? Text() : whyNoChoices(failure);
}

// Of a menu: its arrow tells that it is one.
Rect16 besideArrow(const Rect16 &box, double zoom) {
    const int one = std::max(1, toUnits(1, zoom)), arrow = toUnits(3, zoom);
    Rect16 room = insetRect(box, 4 * one, one);
    if (room.width() >= 6 * arrow) room.right = int16_t(room.right - arrow - one);
    return room;
}

// As thin as the pen is on paper, and no longer than from one end to the other.
void straight(Canvas &canvas, Point16 from, Point16 to) {
    const Point16 pen = canvas.pen().size;
    canvas.moveTo(from.h, from.v);
    canvas.lineTo(std::max<int>(from.h, to.h - pen.h), std::max<int>(from.v, to.v - pen.v));
}

// Whether a number stays the same without the words around it: none stand between its digits, and no zeros
// in front that belong to a code.
bool standsByItself(std::string_view typed, const IntlFormats &formats) {
    const std::string digits = "0123456789", separators = {'.', ',', formats.thousandsSeparator};
    const size_t first = typed.find_first_of(digits), last = typed.find_last_of(digits);
    if (first == typed.npos) return false;
    const std::string_view number = typed.substr(first, last + 1 - first);
    const bool isFraction = first > 0 && separators.find(typed[first - 1]) != separators.npos;
    return number.find_first_not_of(digits + separators) == number.npos &&
           (number[0] != '0' || isFraction || number.find_first_of(digits, 1) != 1);
}

} // namespace

bool isComparable(const FieldDefinition &definition) {
    const uint8_t kind = definition.storageKind;
    return definition.dataType != ContainerType &&
           (kind == FieldDefinition::Data || kind == FieldDefinition::StoredCalculation ||
            kind == FieldDefinition::Calculation);
}

bool isEnterable(Source &source, const LayoutObject &object, bool findMode) {
    return !(object.fieldOptions & NoEntry) && isFillable(source, object, findMode);
}

bool isFillable(Source &source, const LayoutObject &object, bool findMode) {
    if (object.kind != LayoutObject::Field) return false;
    const Answer<FieldDefinition> definition = source.definition(keyOf(object));
    if (!definition || isHidden(*definition)) return false;
    if (findMode) return isComparable(*definition);
    const uint8_t kind = definition->storageKind;
    return (kind == FieldDefinition::Data || kind == FieldDefinition::Global) && definition->state == 1;
}

Answer<FieldDefinition> Painter::definitionOf(const Object &o, const CatalogKey &field) {
    return o.base->definition(field);
}

// Within a portal its relationship leads to the row's record, elsewhere to the first one.
Answer<FieldValue> Painter::valueOf(const Object &o, const CatalogKey &field) {
    const Answer<FieldDefinition> definition = definitionOf(o, field);
    if (definition && definition->storageKind == FieldDefinition::Summary && !o.relationship)
        return o.base->summary(field, breakFieldIn(*m_part, field));
    if (!o.relationship || field.relationship != *o.relationship) return o.base->value(field);
    if (!o.source) return {};
    return o.source->value({{}, field.field, field.repetition});
}

void Painter::field(const Object &o) {
    const Answer<FieldDefinition> definition = definitionOf(o, keyOf(o.object));
    if (definition && isHidden(*definition)) {
        note(o, shownRepetitions(o.object), {0, 0}, {});
        const Ink ink = inkOf(8, Black);
        SetDrawColor(m_canvas, ink.colour, 8);
        return m_canvas.fillRect(units(o.object.rect), ink.pattern);
    }
    const bool enterable =
        m_settings.designed || (m_settings.outlines && isEnterable(*o.base, o.object, m_settings.findMode));
    fieldBox(o, units(o.object.rect), enterable);
    betweenRepetitions(o, enterable);
    // Where no field is found, its box tells why.
    if (!definition) {
        TextLook look = textLook(o.data.field.text, o.base->document(), m_settings.zoom);
        const Bytes &relationship = o.object.relationship;
        const bool hasFile =
            relationship.empty() ||
            (o.base->document() && relatedDocument(*o.base->document(), relationship, false));
        const Text why = GetIndString(ObjectTexts, hasFile ? 16 : 15);
        return putText(o, 1, units(repetitionBox(o.object, o.data.field, 1)), {why, {}, {}}, look);
    }
    const int count = std::min(shownRepetitions(o.object), std::max<int>(1, definition->repetitions));
    for (int r = 1; r <= count; ++r)
        repetition(o, *definition, r);
}

void Painter::fieldBox(const Object &o, const Rect16 &rect, bool enterable) {
    const FieldFormat &format = o.data.field;
    if (o.object.displayStyle == PopupMenu) return;
    if (format.box.fillPattern > 1) {
        const Ink ink = inkOf(format.box.fillPattern, format.box.fillColour);
        SetDrawColor(m_canvas, ink.colour, format.box.fillPattern);
        m_canvas.fillRect(rect, ink.pattern);
    }
    if (!m_settings.printing && o.object.displayStyle == ScrollingBox && shownRepetitions(o.object) == 1 &&
        (enterable || format.borders & RightLine)) {
        Rect16 strip = rect;
        strip.left = int16_t(strip.right - toUnits(ScrollBarWidth, m_settings.zoom));
        scrollBar(strip, format.box, 1, 1, 0);
    }
    const auto outline = [&] {
        m_canvas.penNormal();
        m_canvas.foreColor(OutlineColour);
        m_canvas.frameRect(insetRect(rect, -penWidth(2), 0)); // clear of the text
    };
    if (m_settings.designed && (format.borders & Box) != Box) outline();
    const bool boxed =
        setPen(format.box.penPattern, format.box.penWidth, format.box.penColour) && format.borders & Box;
    if (boxed) {
        const Canvas::Pen pen = m_canvas.pen();
        const int16_t w = pen.size.h;
        if ((format.borders & Box) == Box) return m_canvas.frameRect(rect);
        if (format.borders & TopLine)
            m_canvas.paintRect({rect.left, rect.top, rect.right, int16_t(rect.top + w)});
        if (format.borders & LeftLine)
            m_canvas.paintRect({rect.left, rect.top, int16_t(rect.left + w), rect.bottom});
        if (format.borders & BottomLine)
            m_canvas.paintRect({rect.left, int16_t(rect.bottom - w), rect.right, rect.bottom});
        if (format.borders & RightLine)
            m_canvas.paintRect({int16_t(rect.right - w), rect.top, rect.right, rect.bottom});
    } else if (enterable) {
        outline();
    }
}

void Painter::betweenRepetitions(const Object &o, bool enterable) {
    const FieldFormat &format = o.data.field;
    const int count = shownRepetitions(o.object);
    const bool lines = format.borders & BetweenRepetitions &&
                       setPen(format.box.penPattern, format.box.penWidth, format.box.penColour);
    if (count == 1 || (!lines && !enterable)) return;
    if (!lines) {
        m_canvas.penNormal();
        m_canvas.foreColor(OutlineColour);
    }
    const Rect16 rect = units(o.object.rect);
    for (int r = 2; r <= count; ++r) {
        const Rect16 box = units(repetitionBox(o.object, format, r, true));
        if (o.object.repetitions < 0)
            straight(m_canvas, {box.left, rect.top}, {box.left, rect.bottom});
        else
            straight(m_canvas, {rect.left, box.top}, {rect.right, box.top});
    }
}

Shown Painter::shownIn(const FieldValue &value, const FieldFormat &format, Document *display) const {
    return (m_settings.findMode ? showCriterion : show)(value, format, display, m_settings.zoom);
}

void Painter::repetition(const Object &o, const FieldDefinition &definition, int number) {
    const FieldFormat &format = o.data.field;
    const LayoutObject &object = o.object;
    Document *document = o.base->document();
    Rect16 box = units(repetitionBox(object, format, number));
    Answer<FieldValue> value = valueOf(o, keyOf(object, number));
    if (value) value->type = DataType(definition.dataType);
    if (definition.dataType == ContainerType) {
        if (value) container(o, number, box, *value);
        return;
    }
    if (object.displayStyle == PopupMenu) menuBox(o, box);
    if (object.displayStyle == CheckBoxes || object.displayStyle == RadioButtons)
        return choices(o, number, box, m_settings.findMode ? TextType : DataType(definition.dataType),
                       value ? Intl_XlatString(value->type, formatsOf(value->home), formatsOf(document),
                                               value->text.text)
                             : Text());
    if (object.displayStyle == SelectList) return;

    TextLook look = fieldLook(o.data, document, m_settings.zoom);
    if (format.borders & Baselines && format.baselinePattern > 1 &&
        setPen(format.baselinePattern, format.baselineWidth, format.baselineColour)) {
        const FontInfo info = fontInfo(look.style.text);
        const int step = std::max(1, info.ascent + info.descent + info.leading);
        const int first = std::min<int>(box.top + info.ascent + 1, box.bottom); // low fields too have one
        for (int v = first; v <= box.bottom; v += step)
            straight(m_canvas, {box.left, int16_t(v)}, {box.right, int16_t(v)});
    }
    if (!value || value->isEmpty()) return;
    FieldFormat used = format;
    Shown shown = shownIn(*value, format, document);
    if (shown.negative) look.style.colour = toRgb(format.number.negativeColour);
    look.cuts = value->type == TextType;
    if (object.displayStyle == PopupMenu) look.vertical = 1;
    if (value->type != TextType) {
        // What does not fit must not be taken for another number, or another day. It is the same one at every
        // zoom.
        Rect16 room = repetitionBox(object, format, number);
        if (object.displayStyle == PopupMenu) room = besideArrow(room, 1);
        const TextStyle style = charStyle(format.text, document, 1).text;
        const bool oneLine = room.height() < 2 * style.size;
        look.wraps = !oneLine;
        // Dates and times that lack less than a digit's width are drawn a little smaller.
        const double lacks = value->type == NumberType ? 0 : textWidth(style, "0");
        const auto fits = [&] { return textWidth(style, shown.text.text) <= room.width() + lacks; };
        const bool isCut = oneLine && !m_settings.findMode && !fits();
        if (isCut && value->type == NumberType) {
            // Digits behind the comma may go where the format asks for none. A number as it was entered has
            // no format, whatever is left of an earlier one; its unit goes first.
            const bool isAsEntered = used.number.flags & NumberFormat::AsEntered;
            const bool mayRound = isAsEntered ? standsByItself(value->text.text, formatsOf(value->home))
                                              : !(used.number.flags & NumberFormat::FixedDecimals);
            if (isAsEntered) used.number = {};
            if (isAsEntered && mayRound) shown = show(*value, used, document, m_settings.zoom);
            used.number.flags |= NumberFormat::FixedDecimals;
            for (int decimals = 15; mayRound && decimals >= 0 && !fits(); --decimals) {
                used.number.decimals = int16_t(decimals);
                shown = show(*value, used, document, m_settings.zoom);
            }
        }
        if (isCut && !fits()) shown.text.text = "?";
        // Fonts do not grow evenly with it.
        TextStyle &zoomed = look.style.text;
        while (oneLine && zoomed.size > 1 && fits() && textWidth(zoomed, shown.text.text) > box.width())
            --zoomed.size;
    }
    Saver saver(m_canvas);
    m_canvas.addClip(toQRect(box));
    putText(o, number, box, shown.text, look);
}

void Painter::menuBox(const Object &o, Rect16 &box) {
    const GraphicAttributes &look = o.data.field.box;
    const int one = penWidth(1);
    const Ink fill =
        look.fillPattern > 1 ? inkOf(look.fillPattern, look.fillColour) : Ink{Patterns::Black, White};
    m_canvas.foreColor(fill.colour);
    const int round = toUnits(6, m_settings.zoom);
    m_canvas.fillRoundRect(box, round, round, fill.pattern);
    if (!setPen(look.penPattern, look.penWidth ? 1 : 0, look.penColour)) {
        m_canvas.penNormal();
        m_canvas.foreColor(OutlineColour);
    }
    m_canvas.frameRoundRect(box, round, round);
    const double size = toUnits(3, m_settings.zoom), middle = (box.top + box.bottom) / 2.0,
                 right = box.right - 2.5 * size;
    const bool hasRoom = box.width() - 8 * one >= 6 * size;
    box = besideArrow(box, m_settings.zoom);
    if (!hasRoom) return;
    QPainter &painter = m_canvas.painter();
    painter.setRenderHint(QPainter::Antialiasing);
    QPainterPath arrow(QPointF(right - size, middle - size / 2));
    arrow.lineTo(right, middle + size / 2);
    arrow.lineTo(right + size, middle - size / 2);
    painter.setPen(
        QPen(QColor(90, 96, 105), std::max(1.2, size / 2.2), Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.setBrush(Qt::NoBrush);
    painter.drawPath(arrow);
}

// One choice a line, and further columns when the lines are full. Fonts do not grow evenly with the zoom:
// lines and columns are those at 100 percent.
std::vector<ChoicePlace> choicePlaces(const std::vector<Choice> &choices, const Rect16 &points,
                                      Point16 corner, const FieldFormat &format, Document *display,
                                      double zoom) {
    constexpr int One = 1, Gap = 4;
    const TextStyle style = charStyle(format.text, display, 1).text,
                    zoomed = charStyle(format.text, display, zoom).text;
    const FontInfo font = fontInfo(style);
    const int step = font.ascent + font.descent + font.leading, side = std::max(3, font.ascent - One);
    DrawSettings settings;
    settings.zoom = zoom;
    settings.at = {corner.h, corner.v};
    int left = One, top = 0, widest = 0;
    std::vector<ChoicePlace> places;
    for (size_t i = 0; i < choices.size(); ++i) {
        if (top + step > points.height() + One && top > 0) {
            left += side + Gap + widest + 3 * Gap;
            top = widest = 0;
            if (left + side > points.width()) break;
        }
        const Text &text = choices[i].shown;
        const int width = int(std::ceil(textWidth(style, text))), v = top + (step - side) / 2,
                  beside = left + side + Gap;
        if (!text.empty() && choices[i].kind != Choice::Line) {
            ChoicePlace place{int(i), toUnits(toRect16({left, v, side, side}), settings),
                              toUnits(toRect16({beside, top, width + One, step}), settings)};
            place.text.right =
                std::max(place.text.right, int16_t(place.text.left + std::ceil(textWidth(zoomed, text)) + 1));
            places.push_back(place);
        }
        widest = std::max(widest, width);
        top += step;
    }
    return places;
}

void Painter::choices(const Object &o, int repetition, const Rect16 &box, DataType type, const Text &value) {
    note(o, repetition, {0, 0}, {});
    if (!isHere(box)) return;
    const FieldFormat &format = o.data.field;
    const Answer<std::vector<Choice>> list = o.base->choices(format.valueList, o.object);
    std::vector<Choice> choices = list.valueOr({});
    if (choices.empty()) {
        const Text none = list.failed() ? errorText(list.failure()) : GetIndString(ListTexts, 18);
        choices.push_back({none, none});
    }
    // Lines that are no choice stand for the other value.
    Text others = list ? value : Text();
    const IntlFormats &formats = formatsOf(o.base->document());
    std::vector<bool> on;
    for (const Choice &choice : choices) {
        const bool held = findValue(type, formats, choice.value, others, true).number > 0;
        on.push_back(choice.kind == Choice::Other ? !others.empty() : held);
    }
    Saver saver(m_canvas);
    m_canvas.addClip(toQRect(box));
    TextLook look = textLook(format.text, o.base->document(), m_settings.zoom);
    look.alignment = JustLeft;
    look.vertical = 0;
    look.wraps = false;
    const Rect16 points = repetitionBox(o.object, format, repetition);
    for (const ChoicePlace &place :
         choicePlaces(choices, points, box.topLeft(), format, o.base->document(), m_settings.zoom)) {
        drawMark(o, place.mark, on[size_t(place.choice)], toColour(look.style.colour));
        drawText(m_canvas, place.text, {choices[size_t(place.choice)].shown, {}, {}}, look);
    }
}

void Painter::drawMark(const Object &o, const Rect16 &rect, bool on, Colour ink) {
    const GraphicAttributes &look = o.data.field.box;
    if (!setPen(look.penPattern, look.penWidth, look.penColour)) {
        m_canvas.penNormal();
        m_canvas.foreColor(MarkColour);
    }
    const int one = penWidth(1), inset = std::max(one + (rect.width() > 8), rect.width() / 4);
    const Rect16 inside = insetRect(rect, inset, inset);
    if (o.object.displayStyle == RadioButtons) {
        m_canvas.frameOval(rect);
        m_canvas.foreColor(ink);
        m_canvas.penNormal();
        if (on) m_canvas.paintOval(inside);
        return;
    }
    m_canvas.frameRect(rect);
    if (!on) return;
    const int pen = std::max(one, toUnits(3, m_settings.zoom) / 2);
    m_canvas.foreColor(ink);
    m_canvas.setPen(squarePen(pen));
    m_canvas.moveTo(inside.left, inside.top);
    m_canvas.lineTo(inside.right - pen, inside.bottom - pen);
    m_canvas.moveTo(inside.right - pen, inside.top);
    m_canvas.lineTo(inside.left, inside.bottom - pen);
}

void Painter::container(const Object &o, int repetition, const Rect16 &box, const FieldValue &value) {
    Document *home = value.home ? value.home : o.base->document();
    if (!home || value.isEmpty()) return;
    const uint16_t options = o.data.field.pictureFormat;
    const Rect16 to = placeOfPicture(*home, ItemStore::ContainerValues, value.text.text, box, options);
    if (to.isEmpty()) return;
    // Only what stands at the top left leaves room behind it.
    const QSize free(options & 0x08 ? box.right - to.right : 0, options & 0x10 ? box.bottom - to.bottom : 0);
    note(o, repetition, free, {});
    const int clears = o.data.field.box.fillPattern > 1 ? 0 : ClearWhite;
    drawPicture(*home, ItemStore::ContainerValues, value.text.text, box, uint16_t(options & ~clears));
    if (m_settings.objectFrames) frameObject(*home, value.text.text, to);
}

// Links have a pattern; those whose source was not to be reached are grey.
void Painter::frameObject(Document &home, const Bytes &item, const Rect16 &rect) {
    const Answer<Bytes> part = readItemPart(home, ItemStore::ContainerValues, item, "OLER");
    OleRefRecord object;
    if (!part || !fromStored(*part, object) || measure) return;
    m_canvas.penNormal();
    m_canvas.foreColor(object.link && !object.linkAvailable ? Colour(0x808080) : Black);
    if (object.link) m_canvas.penPat(GetIndPattern(128, 49));
    m_canvas.frameRect(insetRect(rect, -1, -1));
    m_canvas.penNormal();
    m_canvas.foreColor(Black);
}

} // namespace layouts
