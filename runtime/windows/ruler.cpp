#include "runtime/windows/ruler.h"

#include "runtime/windows/contents.h"
#include "runtime/windows/texttarget.h"

#include "platform/resources/resources.h"
#include "platform/toolbox/fonts.h"

#include <QBoxLayout>
#include <QButtonGroup>
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <cmath>

namespace windows {
namespace {

constexpr uint16_t Faces[] = {Face::Bold, Face::Italic, Face::Underline};
constexpr int Alignments[] = {JustLeft, JustCentre, JustRight, JustFull};
constexpr int16_t TabKinds[] = {Tab::Left, Tab::Right, Tab::Centre, Tab::Character};

struct Unit {
    double points;
    int parts;    // between two numbers
    int each = 1; // what a number counts
};
constexpr Unit Units[] = {{72 / 2.54, 4}, {72, 8}, {100, 10, 100}}; // as in their menu
constexpr RulerUnit InMenu[] = {RulerUnit::Centimetres, RulerUnit::Inches, RulerUnit::Pixels};

constexpr int UnitsMenu = 27, ScaleHeight = 26, MarkerHalf = 4, MarkerHeight = 7;

QString menuText(int menu, int item) {
    const auto read = GetMenu(menu);
    return read ? read->itemText(item).remove('&') : QString();
}

// Its stop is at x, its foot at y.
void drawTab(QPainter &painter, double x, double y, int kind) {
    const double left = kind == Tab::Left ? 0 : -4, right = kind == Tab::Right ? 0 : 4;
    painter.drawLine(QPointF(x, y - 7), QPointF(x, y));
    painter.drawLine(QPointF(x + left, y), QPointF(x + right, y));
    if (kind == Tab::Character) painter.drawPoint(QPointF(x + 3, y - 3));
}

QIcon icon(const QWidget &like, const std::function<void(QPainter &)> &draw) {
    QPixmap picture(32, 32);
    picture.setDevicePixelRatio(2);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setPen(QPen(like.palette().color(QPalette::ButtonText), 1.5));
    draw(painter);
    return picture;
}

void drawLines(QPainter &painter, int alignment) {
    for (int line = 0; line < 4; ++line) {
        const double width = line % 2 == 0 || alignment == JustFull ? 13 : 8;
        const double left = alignment == JustRight    ? 14.5 - width
                            : alignment == JustCentre ? 8 - width / 2
                                                      : 1.5;
        painter.drawLine(QPointF(left, 3 + line * 3.5), QPointF(left + width, 3 + line * 3.5));
    }
}

} // namespace

void drawTicks(QPainter &painter, RulerUnit unit, double zoom, int origin, int from, int to, bool upright) {
    const Unit &shown = Units[std::ranges::find(InMenu, unit) - InMenu];
    // Far out the numbers would stand too close.
    const double each = zoom > 0.5 ? 1 : 0.5 / zoom, step = shown.points * zoom * each / shown.parts;
    painter.save();
    QFont small = painter.font();
    small.setPixelSize(9);
    painter.setFont(small);
    QColor faint = painter.pen().color();
    faint.setAlpha(150);
    painter.setPen(faint);
    for (int part = std::max(0, int(std::floor((from - origin) / step))); origin + part * step < to; ++part) {
        const int at = int(std::lround(origin + part * step)), within = part % shown.parts;
        if (at < from) continue;
        const int length = within == 0 ? 9 : within * 2 == shown.parts ? 6 : 4;
        upright ? painter.drawLine(0, at, length, at) : painter.drawLine(at, 0, at, length);
        if (within != 0 || part == 0) continue;
        const QString number = QString::number(std::lround(part / shown.parts * shown.each * each));
        if (!upright) {
            painter.drawText(at + 2, 12, number);
            continue;
        }
        painter.save();
        painter.translate(12, at - 2);
        painter.rotate(-90);
        painter.drawText(0, 0, number);
        painter.restore();
    }
    painter.restore();
}

// Everything on it is in points from the text's left edge.
class Scale : public QWidget {
public:
    Scale(QWidget *parent, DocumentWindow &window) : QWidget(parent), m_window(window) {
        setObjectName("scale");
        setFixedHeight(ScaleHeight);
    }

    void follow(int origin) {
        if (m_grip != Nothing) return; // what is dragged is newer
        TextTarget &target = textTarget(&m_window);
        const Rect16 view = target.canFormat() ? target.lines() : Rect16();
        m_edits = !view.isEmpty(); // else it is the window's
        m_zoom = m_window.drawing().zoom;
        m_left = origin;
        m_style = {};
        if (m_edits) {
            m_left = view.left;
            m_width = view.width() / m_zoom;
            target.paragraph(ParaAll, m_style);
        }
        update();
    }

    int unit = 0;
    int16_t tabKind = Tab::Left;       // of new ones
    std::function<void(Command)> open; // a dialog

protected:
    void paintEvent(QPaintEvent *) override {
        QPainter painter(this);
        painter.fillRect(rect(), palette().window());
        if (m_edits) painter.fillRect(QRectF(m_left, 0, m_width * m_zoom, height() - 1), palette().base());
        painter.setPen(palette().color(QPalette::Mid));
        painter.drawLine(0, height() - 1, width(), height() - 1);
        drawUnits(painter);
        if (!m_edits) return;
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(QPen(palette().color(QPalette::Text), 1.5));
        for (const Tab &tab : m_style.tabs)
            drawTab(painter, x(fromFixed(tab.position)), height() - 3, tab.kind);
        painter.setPen(Qt::NoPen);
        painter.setBrush(palette().highlight());
        for (const Grip grip : {First, Left, Right}) {
            const QRectF box = marker(grip);
            const bool down = grip == First;
            const double foot = down ? box.top() : box.bottom(), tip = down ? box.bottom() : box.top();
            painter.drawPolygon(
                QPolygonF({{box.left(), foot}, {box.right(), foot}, {box.center().x(), tip}}));
        }
    }

    void mousePressEvent(QMouseEvent *event) override {
        if (!m_edits || event->button() != Qt::LeftButton) return;
        m_before = m_base = m_style;
        m_pressed = event->position().x();
        for (const Grip grip : {First, Left, Right})
            if (marker(grip).adjusted(-1, -1, 1, 1).contains(event->position())) {
                m_grip = grip;
                return;
            }
        if (const int stop = stopAt(m_pressed); stop >= 0) {
            m_tab = m_style.tabs[size_t(stop)];
            QTERemoveTab(stop, m_base);
            m_grip = Stop;
            return;
        }
        const double at = (m_pressed - m_left) / m_zoom;
        if (at < 0 || at >= m_width || m_style.tabs.size() >= ParaStyle::MaxTabs) return;
        m_tab = {};
        m_tab.kind = tabKind;
        m_tab.character = tabKind == Tab::Character
                              ? uint8_t(m_window.document().formatsInUse().decimalSeparator)
                              : int16_t(0);
        m_tab.position = toFixed(at);
        m_grip = Stop;
        QTEAddTab(m_tab, m_style);
        update();
    }

    void mouseMoveEvent(QMouseEvent *event) override {
        if (m_grip == Nothing) return;
        const double by = (event->position().x() - m_pressed) / m_zoom;
        m_style = m_base;
        if (m_grip != Stop) {
            moveIndent(by, event->modifiers() & Qt::AltModifier);
        } else if (event->position().y() < height()) { // dragged out below, it is gone
            Tab tab = m_tab;
            tab.position = toFixed(std::clamp(fromFixed(tab.position) + by, 0.0, std::max(0.0, m_width - 1)));
            QTEAddTab(tab, m_style);
        }
        update();
    }

    void mouseReleaseEvent(QMouseEvent *) override {
        const Grip grip = std::exchange(m_grip, Nothing);
        if (grip == Nothing || m_style == m_before || !textTarget(&m_window).canFormat()) return;
        const int mask = grip == Stop    ? int(ParaTabs)
                         : grip == Right ? int(ParaRightIndent)
                                         : ParaLeftIndent | ParaFirstLine;
        textTarget(&m_window).setParagraph(mask, m_style);
    }

    void mouseDoubleClickEvent(QMouseEvent *event) override {
        if (!m_edits) return;
        const int stop = stopAt(event->position().x());
        open(stop < 0 ? Do::ParagraphFormat : Command{Do::SpacingMenu, Do::FirstTabStop.item + stop});
    }

private:
    enum Grip { Nothing, First, Left, Right, Stop };

    double x(double points) const { return m_left + points * m_zoom; }
    int stopAt(double h) const { // -1: none
        for (size_t i = 0; i < m_style.tabs.size(); ++i)
            if (std::abs(x(fromFixed(m_style.tabs[i].position)) - h) <= 4) return int(i);
        return -1;
    }

    QRectF marker(Grip grip) const {
        const double left = fromFixed(m_style.leftIndent);
        const double at = grip == First  ? left + fromFixed(m_style.firstLine)
                          : grip == Left ? left
                                         : m_width - fromFixed(m_style.rightIndent);
        const double top = grip == First ? 0 : height() - 1 - MarkerHeight;
        return {x(at) - MarkerHalf, top, 2 * MarkerHalf, MarkerHeight};
    }

    // The first line goes along with the left indent, unless it is to stay. None passes another's side.
    void moveIndent(double by, bool firstStays) {
        const double left = fromFixed(m_base.leftIndent), offset = fromFixed(m_base.firstLine),
                     first = left + offset;
        const double right = m_width - fromFixed(m_base.rightIndent);
        const auto within = [by](double least, double most) { return std::max(least, std::min(by, most)); };
        if (m_grip == Right) {
            m_style.rightIndent =
                toFixed(m_width - right - within(std::max(left, first) + 1 - right, m_width - right));
        } else if (m_grip == First) {
            m_style.firstLine = toFixed(offset + within(-first, right - 1 - first));
        } else if (firstStays) {
            const double moved = within(-left, right - 1 - left);
            m_style.leftIndent = toFixed(left + moved);
            m_style.firstLine = toFixed(offset - moved);
        } else {
            m_style.leftIndent =
                toFixed(left + within(-std::min(left, first), right - 1 - std::max(left, first)));
        }
    }

    void drawUnits(QPainter &painter) {
        const double end = m_edits ? std::min<double>(width(), m_left + m_width * m_zoom) : width();
        painter.setFont(font());
        painter.setPen(palette().color(QPalette::Text));
        drawTicks(painter, InMenu[unit], m_zoom, m_left, m_edits ? m_left : 0, int(std::ceil(end)), false);
    }

    DocumentWindow &m_window;
    bool m_edits = false;
    double m_zoom = 1, m_width = 0;
    int m_left = 0; // of the text, in this widget
    ParaStyle m_style;

    Grip m_grip = Nothing;
    double m_pressed = 0;
    ParaStyle m_before, m_base; // when pressed; without the stop that is dragged
    Tab m_tab;
};

TextRuler::TextRuler(QWidget *parent, DocumentWindow &window) : QWidget(parent), m_window(window) {
    setObjectName("ruler");
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed); // windows may be narrower
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    auto *controls = new QWidget;
    auto *row = new QHBoxLayout(controls);
    row->setSizeConstraint(QLayout::SetFixedSize); // a narrow window cuts it off; menus have all of it
    row->setContentsMargins(4, 2, 4, 2);
    row->setSpacing(2);
    column->addWidget(controls, 0, Qt::AlignLeft);
    m_scale = new Scale(this, window);
    m_scale->open = [this](Command dialog) { command(dialog); };
    column->addWidget(m_scale);

    const auto add = [&](QToolButton *button) { row->addWidget(button); };
    m_font = popup(0, 11);
    m_font->setFixedWidth(fontMetrics().averageCharWidth() * 26);
    m_size = popup(1, 13);
    m_size->setFixedWidth(fontMetrics().horizontalAdvance("000") + 36);
    add(m_font);
    add(m_size);
    row->addSpacing(6);
    for (int i = 0; i < 3; ++i) {
        QToolButton *face = button(8 + i, {14, 2 + i});
        face->setText(menuText(14, 2 + i).left(1));
        QFont font = face->font();
        font.setBold(i == 0);
        font.setItalic(i == 1);
        font.setUnderline(i == 2);
        face->setFont(font);
        m_faces.push_back(face);
        add(face);
    }
    row->addSpacing(6);
    for (int i = 0; i < 4; ++i) {
        QToolButton *alignment = button(11 + i, {15, 1 + i});
        alignment->setIcon(icon(*this, [i](QPainter &painter) { drawLines(painter, Alignments[i]); }));
        m_alignments.push_back(alignment);
        add(alignment);
    }
    row->addSpacing(6);
    auto *kinds = new QButtonGroup(this);
    for (int i = 0; i < 4; ++i) {
        QToolButton *tab = button(15 + i, {});
        tab->setIcon(icon(*this, [i](QPainter &painter) { drawTab(painter, 8, 12, TabKinds[i]); }));
        tab->setToolTip(toQString(GetIndString(3001, 14 + i)));
        tab->setChecked(i == 0);
        connect(tab, &QToolButton::clicked, this, [this, i] { m_scale->tabKind = TabKinds[i]; });
        kinds->addButton(tab);
        m_tabs.push_back(tab);
        add(tab);
    }
    row->addSpacing(6);
    m_units = popup(2, UnitsMenu);
    m_units->setText(menuText(UnitsMenu, 1));
    add(m_units);
}

// Never takes the keys away from the field.
QToolButton *TextRuler::button(int item, Command chosen) {
    auto *button = new QToolButton(this);
    button->setObjectName(QString("ruler%1").arg(item));
    button->setFocusPolicy(Qt::NoFocus);
    button->setAutoRaise(true);
    button->setCheckable(true);
    button->setFixedSize(26, 24);
    if (chosen.menu) {
        button->setToolTip(menuText(chosen.menu, chosen.item));
        connect(button, &QToolButton::clicked, this, [this, chosen] { command(chosen); });
    }
    return button;
}

QToolButton *TextRuler::popup(int item, int menu) {
    auto *button = new QToolButton(this);
    button->setObjectName(QString("ruler%1").arg(item));
    button->setFocusPolicy(Qt::NoFocus);
    button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    button->setArrowType(Qt::DownArrow);
    button->setFixedHeight(24);
    connect(button, &QToolButton::clicked, this, [this, button, menu] {
        if (menu == UnitsMenu) return chooseUnits();
        Menu *shown = Menus::GetMHandle(menu);
        if (!shown) return;
        if (Menus::opening) Menus::opening(); // its check marks
        const Command chosen = PopUpMenuSelect(*shown, button->mapToGlobal(QPoint(0, button->height())));
        if (chosen.item) command(chosen);
    });
    return button;
}

void TextRuler::chooseUnits() {
    const auto menu = GetMenu(UnitsMenu);
    if (!menu) return;
    menu->checkOneItem(m_scale->unit + 1);
    const Command chosen = PopUpMenuSelect(*menu, m_units->mapToGlobal(QPoint(0, m_units->height())));
    if (chosen.item < 1 || chosen.item > int(std::size(Units))) return;
    setUnit(InMenu[chosen.item - 1]);
}

RulerUnit TextRuler::unit() const {
    return InMenu[m_scale->unit];
}

void TextRuler::setUnit(RulerUnit unit) {
    m_scale->unit = unit == RulerUnit::Centimetres ? 0 : unit == RulerUnit::Inches ? 1 : 2;
    m_units->setText(menuText(UnitsMenu, m_scale->unit + 1));
    m_scale->update();
}

void TextRuler::follow(int origin) {
    TextTarget &target = textTarget(&m_window);
    const bool formats = target.canFormat();
    CharStyle style;
    const int same = formats ? target.style(StyleFont | StyleSize | StyleFace, style) : 0;
    m_font->setText(same & StyleFont ? fontName(style.text.font) : QString());
    m_size->setText(same & StyleSize ? QString::number(style.text.size) : QString());
    ParaStyle lines;
    const int alignment = formats && target.paragraph(ParaAlignment, lines) & ParaAlignment
                              ? int(lines.alignment)
                              : int(JustMixed);
    for (size_t i = 0; i < m_faces.size(); ++i)
        m_faces[i]->setChecked(same & StyleFace && style.text.face & Faces[i]);
    for (size_t i = 0; i < m_alignments.size(); ++i)
        m_alignments[i]->setChecked(alignment == Alignments[i]);
    m_font->setEnabled(formats);
    m_size->setEnabled(formats);
    for (const auto *group : {&m_faces, &m_alignments, &m_tabs})
        for (QToolButton *button : *group)
            button->setEnabled(formats);
    m_scale->follow(origin);
}

void TextRuler::mouseDoubleClickEvent(QMouseEvent *) {
    if (m_font->isEnabled()) command({19, 4});
}

} // namespace windows
