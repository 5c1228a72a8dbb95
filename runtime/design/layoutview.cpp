#include "runtime/design/drawcontent.h"

#include "runtime/design/namesource.h"

#include <QPainter>

namespace design {
namespace {

constexpr int PartTexts = 8301;
const QColor Boundary(0x90, 0x90, 0x90), Guide(0x30, 0xA0, 0x60);

QRectF toF(const Rect16 &r) {
    return QRectF(r.left + .5, r.top + .5, r.width() - 1, r.height() - 1);
}

} // namespace

void DrawContent::draw(Canvas &canvas) {
    canvas.fillRect(canvas.bounds(), Patterns::White);
    DrawSettings settings = drawing();
    settings.outlines = true;
    settings.objectFrames = view().flags & WindowStateRecord::ObjectFrames;
    if (m_text) settings.leaveOut = indexOf(layout(), m_textId);
    NameSource names(m_window.document());
    drawRecord(canvas, layout(), names, settings);
    {
        QPainter &painter = canvas.painter();
        painter.save();
        painter.setRenderHint(QPainter::Antialiasing);
        drawParts(painter);
        drawSelection(painter);
        if (m_tabs) drawTabs(painter);
        painter.restore();
    }
    if (m_text) m_text->QTEUpdate();
    followActive();
}

void DrawContent::drawParts(QPainter &painter) {
    const Rect16 area = m_window.window().port().bounds();
    for (int i = 0; i < int(layout().parts.size()); ++i) {
        const LayoutPart &part = layout().parts[size_t(i)];
        const int bottom = toUnits({0, 0, 1, int16_t(part.top + part.height)}, settings()).bottom;
        painter.setPen(QPen(i == m_editor.part() ? Mark : Boundary, 1, Qt::DashLine));
        painter.drawLine(QPointF(area.left, bottom - .5), QPointF(area.right, bottom - .5));
        const Rect16 label = labelOf(i);
        painter.setPen(i == m_editor.part() ? Mark : Boundary);
        painter.setBrush(i == m_editor.part() ? Mark : QColor(0xF4, 0xF4, 0xF4));
        painter.drawRect(toF(label));
        painter.setPen(i == m_editor.part() ? Qt::white : QColor(0x50, 0x50, 0x50));
        painter.drawText(toQRect(label), Qt::AlignCenter, toQString(GetIndString(PartTexts, part.kind + 1)));
    }
    const WindowStateRecord state = view();
    if (!(state.flags & ShowsGuides)) return;
    painter.setPen(QPen(Guide, 1, Qt::DotLine));
    const Rect16 guides = toUnits({state.guides.h, state.guides.v, state.guides.h, state.guides.v}, settings());
    painter.drawLine(QPointF(guides.left + .5, area.top), QPointF(guides.left + .5, area.bottom));
    painter.drawLine(QPointF(area.left, guides.top + .5), QPointF(area.right, guides.top + .5));
}

void DrawContent::drawSelection(QPainter &painter) {
    painter.setBrush(Qt::NoBrush);
    if (!m_text)
        for (const Block &block : selectedBlocks(layout(), m_editor.selection())) {
            const QRectF rect = toF(toUnits(layout().objects[size_t(block.last)].rect, settings()));
            const bool locked = isLocked(layout(), block);
            painter.setPen(QPen(locked ? Boundary : Mark, 1));
            painter.drawRect(rect);
            painter.setBrush(locked ? Boundary : QColor(Qt::white));
            for (const QPointF &corner : {rect.topLeft(), rect.topRight(), rect.bottomLeft(), rect.bottomRight()})
                painter.drawRect(QRectF(corner - QPointF(Handle / 2., Handle / 2.), QSizeF(Handle, Handle)));
            painter.setBrush(Qt::NoBrush);
        }
    painter.setPen(QPen(Mark, 1, Qt::DashLine));
    if (m_outline) painter.drawRect(toF(toUnits(*m_outline, settings())));
    for (const Rect16 &outline : m_outlines) painter.drawRect(toF(toUnits(outline, settings())));
}

Rect16 DrawContent::labelOf(int index) const {
    const LayoutPart &part = layout().parts[size_t(index)];
    const int bottom = toUnits({0, 0, 1, int16_t(part.top + part.height)}, settings()).bottom;
    constexpr int Height = 16, PerLetter = 7;
    const int width = 12 + PerLetter * int(GetIndString(PartTexts, part.kind + 1).size());
    const int right = m_window.window().port().bounds().right;
    return {int16_t(right - width - 2), int16_t(bottom - Height), int16_t(right - 2), int16_t(bottom)};
}

} // namespace design
