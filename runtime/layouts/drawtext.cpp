// Texts in their boxes: one line at once, anything else through a styled text.
#include "runtime/layouts/painter.h"
#include "runtime/layouts/shown.h"

#include <algorithm>
#include <cmath>

namespace layouts {

int alignmentOf(const TextFormat &format) {
    return format.flags & 1   ? JustLeft
           : format.flags & 4 ? JustRight
           : format.flags & 2 ? JustCentre
                              : JustFull;
}

void setAlignment(TextFormat &format, int alignment) {
    format.flags &= uint16_t(~7u);
    format.flags |= alignment == JustLeft ? 1 : alignment == JustRight ? 4 : alignment == JustCentre ? 2 : 0;
}

TextLook textLook(const TextFormat &format, Document *document, double zoom) {
    TextLook look;
    look.style = charStyle(format, document, zoom);
    look.alignment = alignmentOf(format);
    look.spacing = format.flags & 0x10 ? SpacingDouble : SpacingSingle;
    look.vertical = format.flags >> 7 & 3;
    return look;
}

static EditSetup setupOf(const Rect16 &view, StyledText text, const TextLook &look) {
    EditSetup setup;
    setup.view = view;
    setup.text = std::move(text);
    if (look.paragraph && setup.text.paras.empty()) setup.text.paras = {{0, *look.paragraph}};
    setup.style = look.style;
    setup.alignment = look.alignment;
    setup.spacing = look.spacing;
    setup.verticalJustification = look.vertical;
    setup.expand = look.wraps ? Expand::None : Expand::OneLine;
    return setup;
}

TextLook fieldLook(const ObjectData &data, Document *document, double zoom) {
    TextLook look = textLook(data.field.text, document, zoom);
    look.paragraph = data.paragraph;
    if (look.paragraph)
        QTEZoomParaStyle(*look.paragraph, [&](Fixed units) { return Fixed(std::llround(units * zoom)); });
    return look;
}

EditSetup editSetup(const Layout &layout, int object, const Rect16 &rect, StyledText text, Document *display,
                    double zoom) {
    EditSetup setup =
        setupOf(rect, std::move(text), fieldLook(layout.objects[size_t(object)].data, display, 1));
    setup.zoom = zoom;
    return setup;
}

TextSize measureText(const Rect16 &view, const StyledText &text, const TextLook &look, bool wraps) {
    EditSetup setup = setupOf(view, text, look);
    setup.verticalJustification = 0;
    setup.expand = wraps ? Expand::Down : Expand::Right;
    EditRecord record(view);
    record.QTESetRecord(std::move(setup));
    record.QTERecalBounds(!wraps, true);
    const Rect16 needed = record.QTEGetViewRect();
    return {needed.width(), needed.height(), record.QTENumLines()};
}

// No runs, no paragraphs, no returns and no tabs.
static bool isPlain(const StyledText &text, const TextLook &look) {
    return text.styles.empty() && text.paras.empty() && !look.paragraph && look.spacing == SpacingSingle &&
           text.text.find_first_of("\r\t") == Text::npos;
}

static void drawLine(Canvas &canvas, const Rect16 &box, const Text &text, const TextLook &look,
                     double width) {
    const FontInfo info = fontInfo(look.style.text);
    const int free = box.width() - int(std::ceil(width));
    const int room = std::max(0, box.height() - (info.ascent + info.descent + info.leading));
    const int down = look.vertical == 1 ? room / 2 : look.vertical == 2 ? room : 0;
    canvas.textStyle(look.style.text);
    canvas.foreColor(toColour(look.style.colour));
    canvas.textMode(Mode::Or);
    canvas.moveTo(box.left + (look.alignment == JustCentre  ? free / 2
                              : look.alignment == JustRight ? free
                                                            : 0),
                  box.top + down + info.ascent);
    canvas.drawString(text);
}

// How many lines are seen whole; the first one always is.
static int wholeLines(const EditRecord &record, const Rect16 &box, const TextStyle &style) {
    const int descent = fontInfo(style).descent, lines = record.QTENumLines();
    int line = 1;
    while (line < lines && record.QTEGetBaseline(line) + descent <= box.bottom + 1)
        ++line;
    return line;
}

// As much of it as the box could show, were all its letters narrow: the rest need not be laid out.
static StyledText partFor(const Rect16 &box, StyledText text, const TextLook &look) {
    int size = look.style.text.size;
    for (const StyleRun &run : text.styles)
        size = std::min<int>(size, run.style.text.size);
    size = std::max(1, size);
    const size_t lines = size_t(box.height() / size + 2), inLine = size_t(8 * box.width() / size + 8);
    if (text.text.size() > lines * inLine) text.text.resize(lines * inLine);
    return text;
}

static StyledText firstLine(const StyledText &text, const TextLook &look, int width) {
    const size_t end = text.text.find('\r');
    Text line = text.text.substr(0, std::min<size_t>(end, size_t(width)));
    const bool more = text.text.find_first_not_of("\r ", line.size()) != Text::npos;
    const TextStyle &style = look.style.text;
    if (!more && textWidth(style, line) <= width) return {line, {}, {}};
    const double room = width - textWidth(style, "...");
    size_t fits = 0;
    for (size_t most = line.size(); fits < most;) {
        const size_t half = (fits + most + 1) / 2;
        textWidth(style, std::string_view(line).substr(0, half)) <= room ? fits = half : most = half - 1;
    }
    line.resize(fits);
    PStrTrimTrailingBlanks(line);
    return {line + "...", {}, {}};
}

void drawText(Canvas &canvas, const Rect16 &box, const StyledText &text, const TextLook &look) {
    if (text.text.empty() || box.isEmpty()) return;
    const FontInfo font = fontInfo(look.style.text);
    if (look.cuts && look.wraps && text.styles.empty() && box.height() < 2 * (font.ascent + font.descent) &&
        text.text.find('\t') == Text::npos) {
        TextLook line = look;
        line.wraps = false;
        if (!text.paras.empty()) line.alignment = text.paras[0].style.alignment;
        line.paragraph.reset(); // indents would leave no room
        return drawText(canvas, box, firstLine(text, look, box.width()), line);
    }
    if (isPlain(text, look)) {
        const double width = textWidth(look.style.text, text.text);
        if (width <= box.width() || !look.wraps) return drawLine(canvas, box, text.text, look, width);
    }
    const bool fromTop = look.vertical == 0;
    EditRecord record(box);
    record.QTESetRecord(setupOf(box, fromTop ? partFor(box, text, look) : text, look));
    if (!look.cuts) return record.QTEDraw(box, false, canvas);
    record.QTEDrawLines(0, wholeLines(record, box, look.style.text), canvas);
}

void drawLines(Canvas &canvas, const Rect16 &box, const StyledText &text, const TextLook &look,
               const std::function<bool(int top, int bottom)> &draws) {
    if (text.text.empty() || box.isEmpty()) return;
    EditRecord record(box);
    record.QTESetRecord(setupOf(box, text, look));
    const int count = look.cuts ? wholeLines(record, box, look.style.text) : record.QTENumLines();
    for (int line = 0; line < count; ++line) {
        const auto [top, bottom] = record.QTEGetLineBand(line);
        if (draws(top, bottom)) record.QTEDrawLines(line, line + 1, canvas);
    }
}

QSize textSize(const Rect16 &box, const StyledText &text, const TextLook &look) {
    EditRecord record(box);
    record.QTESetRecord(setupOf(box, text, look));
    return {record.QTEGetWidth(), record.QTEGetHeight()};
}

// ---- Text objects

StyledText Painter::mergedText(const Object &o, const CharStyle &style) {
    Document *document = o.base->document();
    StyledText stored = onScreen({TextType, o.data.text, o.data.ownStyles, document}, o.data.field.text,
                                 document, m_settings.zoom);
    if (!(o.object.textFlags & Merges)) return stored;
    if (stored.styles.empty()) stored.styles = {{0, style}};
    const FieldFormat &format = o.data.field;
    return merged(stored, [&](const Symbol &symbol) -> StyledText {
        const auto plain = [](const Text &text) { return StyledText{text, {}, {}}; };
        const auto clock = [&](DataType type) {
            const int64_t at = m_settings.clock < 0 ? GetDateTime() : m_settings.clock;
            const FieldValue now{type, plain(SecondsToTypedText(type, at, formatsOf(document))), 0, document};
            return show(now, format, document, 1).text;
        };
        if (m_settings.designed && document)
            return plain(symbol.code == '<' ? "<<" + fieldName(*document, symbol.field) + ">>"
                                            : Text(2, symbol.code));
        switch (symbol.code) {
        case '#':
            return plain(m_settings.printing ? std::to_string(m_settings.page) : "?");
        case '@':
            return plain(o.source && o.source->number() > 0 ? std::to_string(o.source->number()) : "");
        case '/':
            return clock(DateType);
        case ':':
            return clock(TimeType);
        case '|':
            return plain(document ? document->userName() : Text());
        default:
            break;
        }
        const Answer<FieldValue> value = valueOf(o, symbol.field);
        if (!value || value->type == ContainerType) return {};
        Shown shown = shownIn(*value, format, document);
        if (shown.negative) {
            const auto behind = std::ranges::upper_bound(stored.styles, int(symbol.at), {}, &StyleRun::start);
            CharStyle coloured = behind == stored.styles.begin() ? style : std::prev(behind)->style;
            coloured.colour = toRgb(format.number.negativeColour);
            shown.text.styles = {{0, coloured}};
        }
        return shown.text;
    });
}

// How far a text can go on at its left and right, in points: to the next object, the paper's edge or the end
// of its portal's row. Two that go on towards each other share what lies between them.
static std::pair<int, int> roomBeside(const Layout &layout, const LaidObject &text) {
    constexpr int Touching = 3; // a line below it, or what stands there, is not beside it
    const Rect16 &own = text.rect;
    int left = own.left, right = INT16_MAX;
    if (text.portal >= 0) {
        const Rect16 row = portalRows(layout, text.portal).first;
        left = own.left - row.left;
        right = row.right - own.right;
    }
    for (const LaidObject &other : layout.objects) {
        const Rect16 &rect = other.rect;
        if (rect.top >= own.bottom - Touching || rect.bottom <= own.top + Touching) continue;
        const bool merges = other.kind == LayoutObject::TextObject && other.textFlags & Merges;
        const int alignment = alignmentOf(other.data.field.text);
        const bool toLeft = merges && (alignment == JustRight || alignment == JustCentre),
                   toRight = merges && alignment != JustRight;
        if (rect.left > own.left && rect.right > own.right)
            right = std::min(right, (rect.left - own.right) / (toLeft ? 2 : 1));
        if (rect.left < own.left && rect.right < own.right)
            left = std::min(left, (own.left - rect.right) / (toRight ? 2 : 1));
    }
    return {std::max(0, left), std::max(0, right)};
}

// Values may be longer than what stands for them where the layout is drawn. Without room for another line
// their box goes on at its side, but not off the paper: a number must not be cut there.
Rect16 Painter::roomFor(const StyledText &text, const Object &o, const Rect16 &box,
                        const TextLook &look) const {
    const LaidObject &stored = m_layout.objects[size_t(o.index)];
    const int more = measureText(box, text, look, false).width - box.width();
    if (more <= 0 || stored.rotation % 3600 != 0) return box;
    if (measureText(box, text, look, true).height <= box.height()) return box;
    const FontInfo font = fontInfo(look.style.text);
    if (box.height() >= 2 * (font.ascent + font.descent)) { // letters go on breaking their lines
        LaidObject asTyped = stored;
        if (o.base->document()) keepBreaks(*o.base->document(), asTyped);
        if (asTyped.textFlags & Wraps) return box;
    }
    auto [left, right] = roomBeside(m_layout, stored);
    left = std::min(more, toUnits(left, m_settings.zoom));
    right = std::min(more, toUnits(right, m_settings.zoom));
    if (m_settings.printing) {
        left = std::clamp(box.left - m_seen.left(), 0, left);
        right = std::clamp(m_seen.right() - box.right, 0, right);
    }
    if (look.alignment == JustCentre)
        left = right = std::min({left, right, (more + 1) / 2});
    else
        (look.alignment == JustRight ? right : left) = 0;
    return toRect16({box.left - left, box.top, box.width() + left + right, box.height()});
}

void Painter::text(const Object &o) {
    const LayoutObject &object = o.object;
    TextLook look = textLook(o.data.field.text, o.base->document(), m_settings.zoom);
    look.wraps = object.textFlags & (Wraps | ManyLines | Merges);
    const StyledText text = mergedText(o, look.style);
    Rect16 rect = units(object.rect), box = units(insetRect(object.rect, 1, 1));
    const bool merges = object.textFlags & Merges, sized = merges && object.textFlags & SizedToText;
    const bool isSliding = measure && measure->slidingOnly; // what is beside it is no space of its own
    if (merges && !sized && !m_settings.designed && !isSliding) {
        const Rect16 room = roomFor(text, o, box, look);
        rect = toRect16(toQRect(rect).adjusted(room.left - box.left, 0, room.right - box.right, 0));
        box = room;
    }
    if (sized) {
        const TextSize size = measureText(box, text, look, object.textFlags & Wraps);
        box = toRect16({box.left, box.top, size.width, size.height});
        rect = insetRect(box, -penWidth(1), -penWidth(1));
    }
    shape(object, rect,
          object.textFlags & RoundCorners ? LayoutObject::RoundedRectangle : LayoutObject::Rectangle,
          object.attributes);
    if (m_settings.leaveOut == o.index) return;
    // Other texts may need a little more room than they have: they were measured with other fonts.
    Saver saver(m_canvas);
    if (merges) m_canvas.addClip(toQRect(box));
    putText(o, 1, box, text, look);
}

} // namespace layouts
