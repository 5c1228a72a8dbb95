#include "platform/toolbox/controls.h"

#include <QGuiApplication>
#include <QPainter>
#include <QPalette>
#include <QWidget>

namespace toolbox {

namespace {

constexpr int ArrowSize = 15, BoxSize = 13, Gap = 4;

Colour packed(const QColor &c) {
    return Colour(c.red() | c.green() << 8 | c.blue() << 16);
}

void fill(Canvas &canvas, const Rect16 &rect, Colour colour) {
    Saver saver(canvas);
    canvas.foreColor(colour);
    canvas.fillRect(rect, Patterns::Black);
}

Rect16 sizeOf(const QImage &image) {
    const QSize size = (QSizeF(image.size()) / image.devicePixelRatio()).toSize();
    return {0, 0, int16_t(size.width()), int16_t(size.height())};
}

void drawArrow(Canvas &canvas, const Rect16 &rect, bool inactive) {
    const ButtonColours colours = GetButtonColours();
    const QPointF middle((rect.left + rect.right) / 2.0, (rect.top + rect.bottom) / 2.0);
    QPainter &painter = canvas.painter();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(toQColor(inactive ? colours.shadow : colours.text));
    painter.drawPolygon(
        QPolygonF{middle + QPointF(-3.5, -1.5), middle + QPointF(3.5, -1.5), middle + QPointF(0, 2.5)});
}

void drawTitle(Canvas &canvas, const Control &control, Rect16 area) {
    if (control.title.empty()) return;
    const FontInfo font = canvas.fontInfo();
    const int free = area.width() - canvas.stringWidth(control.title);
    const bool centred = control.kind == Control::PushButton && control.picture.isNull();
    canvas.addClip(toQRect(area));
    canvas.foreColor(GetButtonColours().text);
    canvas.backColor(GetButtonColours().face);
    canvas.textMode(control.inactive ? Mode::Dimmed : Mode::Or);
    canvas.moveTo(area.left + (centred ? std::max(0, free / 2) : 0),
                  area.top + (area.height() - font.ascent - font.descent) / 2 + font.ascent);
    canvas.drawString(control.title);
}

void drawPicture(Canvas &canvas, const QImage &image, Rect16 at, bool inactive) {
    if (!inactive) return canvas.drawImage(image, at);
    QPainter &painter = canvas.painter();
    painter.setOpacity(0.4);
    painter.drawImage(toQRect(at), image);
    painter.setOpacity(1);
}

// Pictures from both sides, the title in what is left.
void drawContents(Canvas &canvas, const Control &control, Rect16 area) {
    if (control.pressed) area = offsetRect(area, 1, 1);
    if (!control.secondPicture.isNull()) {
        Rect16 at = centerRect(area, sizeOf(control.secondPicture));
        at = offsetRect(at, area.right - at.right, 0);
        drawPicture(canvas, control.secondPicture, at, control.inactive);
        area.right = int16_t(at.left - 1);
    }
    if (!control.picture.isNull()) {
        Rect16 at = centerRect(area, sizeOf(control.picture));
        if (!control.title.empty()) at = offsetRect(at, area.left - at.left, 0);
        drawPicture(canvas, control.picture, at, control.inactive);
        area.left = int16_t(at.right + Gap);
    }
    drawTitle(canvas, control, area);
}

void drawButton(Canvas &canvas, const Control &control, const Rect16 &rect) {
    const ButtonColours colours = GetButtonColours();
    fill(canvas, rect, control.checked && !control.pressed ? colours.highlight : colours.face);
    DrawEdge3D(canvas, rect, control.pressed || control.checked);
    drawContents(canvas, control, insetRect(rect, Gap, 2));
}

void drawPopupList(Canvas &canvas, const Control &control, const Rect16 &rect) {
    DrawTextBox3D(canvas, rect, GetButtonColours().highlight);
    const int16_t top = int16_t(rect.top + (rect.height() - ArrowSize) / 2);
    const Rect16 arrow{int16_t(rect.right - 2 - ArrowSize), top, int16_t(rect.right - 2),
                       int16_t(top + ArrowSize)};
    fill(canvas, arrow, GetButtonColours().face);
    DrawEdge3D(canvas, arrow, control.pressed);
    drawArrow(canvas, arrow, control.inactive);
    drawTitle(canvas, control, {int16_t(rect.left + Gap), rect.top, int16_t(arrow.left - 1), rect.bottom});
}

void drawCheckBox(Canvas &canvas, const Control &control, const Rect16 &rect) {
    const Rect16 box = centerRect(rect, {0, 0, BoxSize, BoxSize});
    DrawTextBox3D(canvas, box, control.pressed ? GetButtonColours().face : GetButtonColours().highlight);
    if (!control.checked) return;
    canvas.foreColor(control.inactive ? GetButtonColours().shadow : GetButtonColours().text);
    canvas.penNormal();
    canvas.penSize(2, 2);
    canvas.moveTo(box.left + 3, box.top + 6);
    canvas.lineTo(box.left + 5, box.top + 8);
    canvas.lineTo(box.left + 9, box.top + 3);
}

} // namespace

ButtonColours GetButtonColours() {
    const QPalette p = QGuiApplication::palette();
    return {packed(p.color(QPalette::Button)), packed(p.color(QPalette::Light)),
            packed(p.color(QPalette::Dark)), packed(p.color(QPalette::ButtonText))};
}

void DrawControl(Canvas &canvas, const Control &control, const Rect16 &rect) {
    Saver saver(canvas);
    switch (control.kind) {
    case Control::PushButton:
    case Control::PopupButton:
        return drawButton(canvas, control, rect);
    case Control::PopupList:
        return drawPopupList(canvas, control, rect);
    case Control::CheckBox:
        return drawCheckBox(canvas, control, rect);
    case Control::Box:
        return DrawEdge3D(canvas, insetRect(rect, 1, 1), true);
    }
}

bool TrackControlButton(Window &window, const Control &control, const Rect16 &rect) {
    Control shown = control;
    bool inside = true;
    shown.pressed = false;
    do {
        inside = rect.contains(window.mouse());
        if (inside == shown.pressed) continue;
        shown.pressed = inside;
        DrawControl(window.port(), shown, rect);
    } while (StillDown());
    inside = rect.contains(window.mouse());
    DrawControl(window.port(), control, rect);
    return inside;
}

bool TrackPopupButton(Window &window, const Control &control, const Rect16 &rect, Menu &menu, int &item) {
    Control pressed = control;
    pressed.pressed = true;
    DrawControl(window.port(), pressed, rect);
    // The click that closes the menu does not reach the window, so it cannot open the menu again.
    const Command choice = PopUpMenuSelect(menu, window.toScreen({rect.left, rect.bottom}), item);
    DrawControl(window.port(), control, rect);
    if (choice.item != 0) item = choice.item;
    return choice.item != 0;
}

void DrawEdge3D(Canvas &canvas, const Rect16 &r, bool sunken, int sides) {
    Saver saver(canvas);
    const ButtonColours colours = GetButtonColours();
    canvas.penNormal();
    canvas.foreColor(sunken ? colours.shadow : colours.highlight);
    if (sides & TopSide) canvas.paintRect({r.left, r.top, r.right, int16_t(r.top + 1)});
    if (sides & LeftSide) canvas.paintRect({r.left, r.top, int16_t(r.left + 1), r.bottom});
    canvas.foreColor(sunken ? colours.highlight : colours.shadow);
    if (sides & BottomSide) canvas.paintRect({r.left, int16_t(r.bottom - 1), r.right, r.bottom});
    if (sides & RightSide) canvas.paintRect({int16_t(r.right - 1), r.top, r.right, r.bottom});
}

void DrawTextBox3D(Canvas &canvas, const Rect16 &rect, Colour colour) {
    fill(canvas, rect, colour);
    DrawEdge3D(canvas, rect, true);
}

void DrawFrame3D(Canvas &canvas, const Rect16 &rect) {
    fill(canvas, insetRect(rect, 1, 1), GetButtonColours().face);
    DrawEdge3D(canvas, rect, true);
    DrawEdge3D(canvas, insetRect(rect, 1, 1), false);
}

void DrawSeparator3D(Canvas &canvas, int h, int v, int length, bool vertical) {
    const auto at = [](int a, int b, int c, int d) {
        return Rect16{int16_t(a), int16_t(b), int16_t(c), int16_t(d)};
    };
    DrawEdge3D(canvas, vertical ? at(h, v, h + 2, v + length) : at(h, v, h + length, v + 2), true);
}

} // namespace toolbox
