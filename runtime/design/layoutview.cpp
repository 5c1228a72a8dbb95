#include "runtime/design/drawcontent.h"
#include "runtime/design/namesource.h"
#include "runtime/design/partdialogs.h"
#include "runtime/pages/setup.h"

#include <QPainter>

namespace design {
namespace {

const QColor Boundary(0x90, 0x90, 0x90), Guide(0x30, 0xA0, 0x60), Faint(0xB8, 0xB8, 0xB8),
    LabelPaper(0xF4, 0xF4, 0xF4), LabelText(0x50, 0x50, 0x50);
constexpr Colour Outside = 0xDEDEDE;

QRectF toF(const Rect16 &r) {
    return QRectF(r.left + .5, r.top + .5, std::max(0, r.width() - 1), std::max(0, r.height() - 1));
}

int right(const DrawSettings &settings, int points) {
    return settings.at.h + toUnits(points, settings.zoom);
}
int lower(const DrawSettings &settings, int points) {
    return settings.at.v + toUnits(points, settings.zoom);
}

// As this layout is printed, in its own points: with its own margins or the printer's.
pages::Sheet sheetOf(Document &document, const Layout &layout) {
    const pages::Options printed = pages::setupOf(document).options(layout);
    const auto scaled = [&](int points) { return std::min(points * 100 / printed.scale, 32767); };
    const Rect16 margins = layout.header.flags & FixedMargins ? layout.header.margins : printed.sheet.margins;
    return {scaled(printed.sheet.width),
            scaled(printed.sheet.height),
            {int16_t(scaled(margins.left)), int16_t(scaled(margins.top)), int16_t(scaled(margins.right)),
             int16_t(scaled(margins.bottom))}};
}

// What a page has room for, in points.
QSize roomOn(const pages::Sheet &sheet) {
    return {sheet.width - sheet.margins.left - sheet.margins.right,
            sheet.height - sheet.margins.top - sheet.margins.bottom};
}

// Seen on any ground: dashes with light between them.
void drawTwice(QPainter &painter, const QColor &colour, const std::function<void()> &shape) {
    QColor light(Qt::white);
    light.setAlpha(200);
    painter.setBrush(Qt::NoBrush);
    painter.setPen(QPen(light, 1));
    shape();
    painter.setPen(QPen(colour, 1, Qt::DashLine));
    shape();
}

QFont labelFont(const QWidget &window) {
    QFont font = window.font();
    font.setPixelSize(11);
    return font;
}

} // namespace

Rect16 DrawContent::area() const {
    Rect16 seen = m_window.window().port().bounds();
    const int rulers = m_view.flags & ShowsRulers ? RulerSize : 0;
    seen.left = int16_t(seen.left + rulers);
    seen.top = int16_t(seen.top + rulers);
    return seen;
}

DrawSettings DrawContent::drawing() const {
    DrawSettings settings = ContentHandler::drawing();
    const int rulers = m_view.flags & ShowsRulers ? RulerSize : 0;
    settings.at.h += rulers + (layout().header.flags & UprightLabels ? LabelSize : 0);
    settings.at.v += rulers;
    if (m_view.flags & ShowsPaper) {
        const Rect16 margins = m_sheet.margins;
        settings.at.h += units(margins.left), settings.at.v += units(margins.top);
    }
    return settings;
}

void DrawContent::takeView() {
    m_view = windowState(m_window.document());
    m_sheet = sheetOf(m_window.document(), layout());
}

int DrawContent::width() const {
    return std::max(layout().width(), roomOn(m_sheet).width());
}

Extent DrawContent::extent() {
    if (!m_tracks) takeView();
    constexpr int Room = 300; // to draw beside what there is
    const DrawSettings settings = drawing();
    // A long text reaches beyond all while it is typed.
    const Rect16 typed = m_text ? m_text->QTEGetViewRect() : Rect16();
    const Place from = m_text ? m_textPlace.at : Place();
    Extent extent;
    extent.area = area();
    extent.width = settings.at.h - extent.area.left + m_window.scrolled().h +
                   std::max(units(std::min(width() + Room, WidestLayout)), typed.right - from.h);
    extent.height = settings.at.v - extent.area.top + m_window.scrolled().v +
                    std::max(units(std::min(layout().height() + Room, HighestLayout)), typed.bottom - from.v);
    return extent;
}

void DrawContent::draw(Canvas &canvas) {
    if (!m_tracks) takeView();
    const DrawSettings settings = drawing();
    if (m_text && (m_textPlace.at.h != settings.at.h || m_textPlace.at.v != settings.at.v ||
                   m_textPlace.zoom != settings.zoom))
        placeText(m_text->QTECopyData());
    const Place scrolled = m_window.scrolled();
    Saver saver(canvas);
    canvas.addClip(toQRect(area()));
    if (!m_behind.isNull() && scrolled.h == m_behindAt.h && scrolled.v == m_behindAt.v) {
        canvas.painter().drawImage(0, 0, m_behind);
    } else {
        drawPaper(canvas);
        if (m_tracks && canvas.clip().boundingRect() == toQRect(area())) {
            m_behind = canvas.image().copy();
            m_behindAt = scrolled;
        }
    }
    {
        QPainter &painter = canvas.painter();
        painter.save();
        painter.setRenderHint(QPainter::Antialiasing);
        drawSelection(painter);
        if (m_tabs) drawTabs(painter);
        painter.restore();
    }
    if (m_text) m_text->QTEUpdate();
    if (m_view.flags & ShowsRulers) drawRulers(canvas);
    followActive();
}

void DrawContent::drawPaper(Canvas &canvas) {
    DrawSettings settings = drawing();
    const int left = right(settings, 0), bottom = lower(settings, layout().height());
    canvas.backColor(Outside);
    canvas.eraseRect(canvas.bounds());
    if (m_view.flags & ShowsPaper) drawSheet(canvas);
    canvas.backColor(White);
    const int end =
        m_view.flags & ShowsPaper ? right(settings, roomOn(m_sheet).width()) : canvas.bounds().right;
    canvas.eraseRect({int16_t(std::max(left, -1)), int16_t(std::clamp(settings.at.v, -1, 32000)),
                      int16_t(std::clamp(end, -1, 32000)), int16_t(std::clamp(bottom, -1, 32000))});
    settings.outlines = settings.designed = true;
    settings.objectFrames = m_view.flags & WindowStateRecord::ObjectFrames;
    if (m_text) settings.leaveOut = indexOf(layout(), m_textObject.id);
    NameSource names(m_window.document());
    {
        Saver saver(canvas);
        canvas.addClip(QRect(left, 0, 32000, 32000));
        drawRecord(canvas, layout(), names, settings);
    }
    QPainter &painter = canvas.painter();
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    drawPage(painter);
    drawParts(painter);
    painter.restore();
}

// The whole paper, with margins where nothing is printed.
void DrawContent::drawSheet(Canvas &canvas) {
    constexpr Colour Margin = 0xEEEEEE;
    const DrawSettings settings = drawing();
    const int h = -m_sheet.margins.left, v = -m_sheet.margins.top;
    const Rect16 paper =
        toUnits({int16_t(h), int16_t(v), int16_t(h + m_sheet.width), int16_t(v + m_sheet.height)}, settings);
    canvas.backColor(Margin);
    canvas.eraseRect(paper);
    canvas.foreColor(Black);
    canvas.frameRect(insetRect(paper, -1, -1));
}

// Where a page ends, and the columns that stand beside each other on it.
void DrawContent::drawPage(QPainter &painter) {
    const DrawSettings settings = drawing();
    const QSize room = roomOn(m_sheet);
    const int top = settings.at.v, bottom = lower(settings, layout().height());
    const auto upright = [&](int points, const QPen &pen) {
        painter.setPen(pen);
        const double at = right(settings, points) - .5;
        painter.drawLine(QPointF(at, top), QPointF(at, bottom));
    };
    upright(room.width(), QPen(Faint, 1, Qt::DotLine));
    const LayoutHeader &header = layout().header;
    const int columns = std::clamp<int>(header.columns, 1, 100),
              column = header.columnWidth > 0 ? header.columnWidth : room.width() / columns;
    for (int i = 1; header.flags & InColumns && i <= columns; ++i)
        upright(i * column, QPen(Boundary, 1, Qt::DashLine));
    const auto height = [&](PartKind kind) {
        const int part = partOfKind(layout(), kind);
        return part < 0 ? 0 : int(layout().parts[size_t(part)].height);
    };
    const int page = room.height() - height(Header) - height(Footer);
    painter.setPen(QPen(Faint, 1, Qt::DotLine));
    for (const LayoutPart &part : layout().parts)
        for (int v = page; page > 0 && part.kind >= LeadingGrandSummary &&
                           part.kind <= TrailingGrandSummary && v < part.height;
             v += page) {
            const double at = lower(settings, part.top + v) - .5;
            painter.drawLine(QPointF(right(settings, 0), at), QPointF(area().right, at));
        }
}

Rect16 DrawContent::labelOf(int index) const {
    const LayoutPart &part = layout().parts[size_t(index)];
    const DrawSettings settings = drawing();
    const auto top = int16_t(lower(settings, part.top)),
               bottom = int16_t(lower(settings, part.top + part.height));
    if (layout().header.flags & UprightLabels) {
        const int left = right(settings, 0) - LabelSize;
        return {int16_t(left), top, int16_t(left + LabelSize - 1), bottom};
    }
    const int width =
        14 + int(std::ceil(QFontMetricsF(labelFont(*m_window.window().widget()))
                               .horizontalAdvance(toQString(partLabel(m_window.document(), part)))));
    const int edge = area().right - 2;
    return {int16_t(edge - width), int16_t(bottom - LabelSize), int16_t(edge), bottom};
}

void DrawContent::drawParts(QPainter &painter) {
    const DrawSettings settings = drawing();
    const bool turned = layout().header.flags & UprightLabels;
    painter.setFont(labelFont(*m_window.window().widget()));
    for (int i = 0; i < int(layout().parts.size()); ++i) {
        const LayoutPart &part = layout().parts[size_t(i)];
        const double bottom = lower(settings, part.top + part.height) - .5;
        const bool selected = i == m_editor.part();
        painter.setPen(QPen(selected ? Mark : Boundary, 1, Qt::DashLine));
        painter.drawLine(QPointF(turned ? right(settings, 0) - LabelSize : right(settings, 0), bottom),
                         QPointF(area().right, bottom));
        const Rect16 label = labelOf(i);
        painter.setPen(selected ? Mark : Boundary);
        painter.setBrush(selected ? Mark : LabelPaper);
        painter.drawRect(toF(label));
        painter.setPen(selected ? QColor(Qt::white) : LabelText);
        const QString text = toQString(partLabel(m_window.document(), part));
        if (!turned) {
            painter.drawText(toQRect(label), Qt::AlignCenter, text);
            continue;
        }
        painter.save();
        painter.translate(label.left, label.bottom);
        painter.rotate(-90);
        const QRect box(2, 0, std::max(0, label.height() - 4), label.width());
        painter.drawText(box, Qt::AlignCenter,
                         painter.fontMetrics().elidedText(text, Qt::ElideRight, box.width()));
        painter.restore();
    }
}

// On which the letters of a text will stand, by its alignment from the top, in the middle or at the bottom.
static std::vector<int> linesIn(const Rect16 &rect, const TextFormat &text) {
    std::vector<int> lines;
    if (text.lineHeight <= 0) return lines;
    const int count = rect.height() / text.lineHeight, room = rect.height() - count * text.lineHeight;
    const int vertical = text.flags >> 7 & 3; // 1 in the middle, 2 at the bottom
    const int first = rect.top + text.ascent + (vertical == 1 ? room / 2 : vertical == 2 ? room : 0);
    for (int i = 0; i < count; ++i)
        lines.push_back(first + i * text.lineHeight);
    return lines;
}

void DrawContent::drawSelection(QPainter &painter) {
    const DrawSettings settings = drawing();
    if (m_view.flags & ShowsGuides) {
        const double h = right(settings, m_view.guides.h) + .5, v = lower(settings, m_view.guides.v) + .5;
        drawTwice(painter, Guide, [&] {
            painter.drawLine(QPointF(h, area().top), QPointF(h, area().bottom));
            painter.drawLine(QPointF(area().left, v), QPointF(area().right, v));
        });
    }
    if (!m_text && m_outlines.empty())
        for (const Block &block : selectedBlocks(layout(), m_editor.selection())) {
            const LaidObject &object = layout().objects[size_t(block.last)];
            const bool locked = isLocked(layout(), block);
            painter.setPen(QPen(locked ? Boundary : Mark, 1));
            painter.setBrush(Qt::NoBrush);
            if (!isLine(object))
                painter.drawRect(
                    toF(insetRect(toUnits(object.rect, settings), -1, -1))); // beside its own lines
            painter.setBrush(locked ? Boundary : QColor(Qt::white));
            for (const HandlePlace &handle : handlesOf(layout(), block.last, settings)) {
                // On the outline's dots, whose middle is half a unit further in at the right and below.
                const double h = handle.at.h + (handle.right ? -.5 : .5),
                             v = handle.at.v + (handle.bottom ? -.5 : .5);
                painter.drawRect(QRectF(h - HandleSize / 2, v - HandleSize / 2, HandleSize, HandleSize));
            }
        }
    if (m_text)
        drawTwice(painter, Mark, [&] { painter.drawRect(toF(insetRect(m_text->QTEGetViewRect(), -2, -2))); });
    for (const Outline &outline : m_outlines) {
        const QRectF box = toF(toUnits(outline.rect, settings));
        drawTwice(painter, Mark, [&] {
            if (outline.kind == LayoutObject::Oval)
                painter.drawEllipse(box);
            else if (outline.kind == LayoutObject::RisingLine)
                painter.drawLine(box.bottomLeft(), box.topRight());
            else if (outline.kind == LayoutObject::FallingLine || box.height() == 0 || box.width() == 0)
                painter.drawLine(box.topLeft(), box.bottomRight());
            else if (outline.kind != LayoutObject::Inert)
                painter.drawRect(box);
        });
        painter.setPen(QPen(Mark, 1));
        for (const int line : linesIn(outline.rect, outline.text))
            painter.drawLine(QPointF(box.left(), lower(settings, line) + .5),
                             QPointF(box.right(), lower(settings, line) + .5));
    }
}

// With the selection's extent, or that of what is being drawn, and the mouse.
void DrawContent::drawRulers(Canvas &canvas) {
    const DrawSettings settings = drawing();
    const Rect16 all = canvas.bounds();
    const Rect16 chosen = !m_outlines.empty() ? m_outlines[0].rect : boundsOf(layout(), m_editor.selection());
    const Rect16 marked = toUnits(chosen, settings);
    const QPalette colours = m_window.window().widget()->palette();
    const RulerUnit unit = m_window.rulerUnit();
    Saver saver(canvas);
    canvas.setClip(toQRect(all));
    QPainter &painter = canvas.painter();
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing, false);
    painter.setFont(m_window.window().widget()->font());
    for (const bool upright : {false, true}) {
        const QRect band =
            upright ? QRect(0, 0, RulerSize, all.height()) : QRect(0, 0, all.width(), RulerSize);
        painter.setClipRect(band);
        painter.fillRect(band, colours.window());
        QColor shade = Mark;
        shade.setAlpha(60);
        if (chosen.width() > 0 && chosen.width() < WidestLayout)
            painter.fillRect(upright ? QRect(0, marked.top, RulerSize - 1, marked.height())
                                     : QRect(marked.left, 0, marked.width(), RulerSize - 1),
                             shade);
        painter.setPen(colours.color(QPalette::Text));
        drawTicks(painter, unit, settings.zoom, upright ? settings.at.v : settings.at.h, RulerSize,
                  upright ? all.height() : all.width(), upright);
        painter.setPen(colours.color(QPalette::Mid));
        upright ? painter.drawLine(RulerSize - 1, RulerSize - 1, RulerSize - 1, all.height())
                : painter.drawLine(RulerSize - 1, RulerSize - 1, all.width(), RulerSize - 1);
        painter.setPen(Mark);
        const int mouse = upright ? m_pointer.v : m_pointer.h;
        if (mouse >= RulerSize)
            upright ? painter.drawLine(0, mouse, RulerSize - 2, mouse)
                    : painter.drawLine(mouse, 0, mouse, RulerSize - 2);
    }
    painter.fillRect(QRect(0, 0, RulerSize - 1, RulerSize - 1), colours.window());
    painter.restore();
    if (canvas.drawn) {
        canvas.drawn(QRect(0, 0, all.width(), RulerSize));
        canvas.drawn(QRect(0, 0, RulerSize, all.height()));
    }
}

} // namespace design
