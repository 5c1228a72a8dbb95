#include "runtime/design/toolbar.h"

#include "platform/resources/resources.h"

#include <QButtonGroup>
#include <QGridLayout>
#include <QPainter>
#include <QPainterPath>
#include <QSpinBox>
#include <QToolButton>

namespace design {
namespace {

constexpr int ToolNames = 8300, FirstPlaceName = 10, Size = 20;
enum Place { Left, Top, Width, Height };

struct ToolRow {
    Tool tool;
    void (*draw)(QPainter &);
};

void drawText(QPainter &painter, const QString &text) {
    QFont font = painter.font();
    font.setPixelSize(15);
    font.setBold(true);
    painter.setFont(font);
    painter.drawText(QRect(0, 0, Size, Size), Qt::AlignCenter, text);
}

const ToolRow Tools[] = {
    {Tool::Arrow,
     [](QPainter &painter) {
         QPainterPath path;
         path.addPolygon(QPolygonF({{6, 3}, {6, 16}, {9.3, 12.7}, {11.5, 17.5}, {13.5, 16.5}, {11.3, 12}, {15.5, 12}}));
         path.closeSubpath();
         painter.fillPath(path, painter.pen().color());
     }},
    {Tool::Text, [](QPainter &painter) { drawText(painter, "A"); }},
    {Tool::Line, [](QPainter &painter) { painter.drawLine(4, 15, 16, 5); }},
    {Tool::Rectangle, [](QPainter &painter) { painter.drawRect(3, 5, 14, 10); }},
    {Tool::RoundedRectangle, [](QPainter &painter) { painter.drawRoundedRect(3, 5, 14, 10, 4, 4); }},
    {Tool::Oval, [](QPainter &painter) { painter.drawEllipse(3, 5, 14, 10); }},
    {Tool::Button,
     [](QPainter &painter) {
         painter.drawRoundedRect(2, 5, 16, 10, 2, 2);
         painter.drawLine(6, 10, 14, 10);
     }},
    {Tool::Field,
     [](QPainter &painter) {
         painter.drawRect(2, 6, 16, 8);
         painter.drawLine(5, 8, 5, 12);
     }},
    {Tool::Portal,
     [](QPainter &painter) {
         painter.drawRect(3, 4, 14, 12);
         painter.drawLine(3, 8, 17, 8);
         painter.drawLine(3, 12, 17, 12);
     }},
};

QIcon iconOf(const ToolRow &row, const QPalette &palette, double scale) {
    QPixmap picture(QSize(Size, Size) * scale);
    picture.setDevicePixelRatio(scale);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(palette.color(QPalette::ButtonText), 1.3));
    row.draw(painter);
    return picture;
}

class ToolButton : public QToolButton {
public:
    using QToolButton::QToolButton;
    std::function<void()> kept;

protected:
    void mouseDoubleClickEvent(QMouseEvent *) override { kept(); }
};

// Moves or resizes all that is selected, as a typed number asks.
void setPlace(Document &document, int side, int value) {
    Editor &editor = editorOf(document);
    const Rect16 from = boundsOf(editor.layout(), editor.selection());
    Rect16 to = from;
    if (side == Left) to.left = int16_t(value), to.right = int16_t(value + from.width());
    if (side == Top) to.top = int16_t(value), to.bottom = int16_t(value + from.height());
    if (side == Width) to.right = int16_t(from.left + value);
    if (side == Height) to.bottom = int16_t(from.top + value);
    if (to == from || to.right > WidestLayout || to.bottom > editor.layout().height()) return;
    editor.change([&](Layout &layout, Selection &selection) {
        if (side == Left || side == Top)
            moveBy(layout, selection, to.left - from.left, to.top - from.top);
        else
            resize(document, layout, selection, from, to);
    });
}

void addPlaces(Document &document, QWidget *bar, QGridLayout *grid, int row) {
    for (int side = Left; side <= Height; ++side) {
        auto *box = new QSpinBox(bar);
        box->setObjectName(QString("place%1").arg(side));
        box->setRange(side <= Top ? 0 : 1, WidestLayout);
        box->setButtonSymbols(QAbstractSpinBox::NoButtons);
        box->setPrefix(toQString(resources::GetIndString(ToolNames, FirstPlaceName + side)) + ' ');
        box->setKeyboardTracking(false);
        grid->addWidget(box, row + side / 2, side % 2 * 2, 1, 2);
        QObject::connect(box, &QSpinBox::editingFinished, bar, [&document, box, side] {
            if (box->isEnabled()) setPlace(document, side, box->value());
        });
    }
}

} // namespace

QWidget *makeToolBar(Document &document, const std::function<void()> &chosen) {
    Editor &editor = editorOf(document);
    auto *bar = new QWidget;
    bar->setObjectName("tools");
    auto *grid = new QGridLayout(bar);
    grid->setContentsMargins(0, 4, 0, 4);
    grid->setSpacing(2);
    auto *group = new QButtonGroup(bar);
    for (const ToolRow &row : Tools) {
        const int number = int(row.tool);
        auto *button = new ToolButton(bar);
        button->setObjectName(QString("tool%1").arg(number));
        button->setCheckable(true);
        button->setAutoRaise(true);
        button->setFocusPolicy(Qt::TabFocus);
        button->setToolTip(toQString(resources::GetIndString(ToolNames, number + 1)));
        button->setAccessibleName(button->toolTip());
        button->setIcon(iconOf(row, bar->palette(), bar->devicePixelRatioF()));
        button->setIconSize({Size, Size});
        button->setChecked(row.tool == editor.tool);
        group->addButton(button, number);
        grid->addWidget(button, number / 4, number % 4);
        const auto take = [&editor, chosen, tool = row.tool](bool keeps) {
            editor.tool = tool;
            editor.keepsTool = keeps;
            chosen();
        };
        QObject::connect(button, &QToolButton::clicked, bar, [take] { take(false); });
        button->kept = [take] { take(true); };
    }
    addPlaces(document, bar, grid, int(std::size(Tools)) / 4 + 1);
    followTool(bar, editor);
    return bar;
}

void followTool(QWidget *bar, const Editor &editor) {
    if (auto *group = bar->findChild<QButtonGroup *>())
        if (QAbstractButton *button = group->button(int(editor.tool))) button->setChecked(true);
    const Rect16 bounds = boundsOf(editor.layout(), editor.selection());
    const int values[] = {bounds.left, bounds.top, bounds.width(), bounds.height()};
    for (int side = Left; side <= Height; ++side) {
        auto *box = bar->findChild<QSpinBox *>(QString("place%1").arg(side));
        if (!box || box->hasFocus()) continue;
        box->setEnabled(!editor.selection().empty());
        box->setValue(values[side]);
    }
}

} // namespace design
