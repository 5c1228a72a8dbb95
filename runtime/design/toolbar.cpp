#include "runtime/design/toolbar.h"

#include "platform/resources/resources.h"

#include <QButtonGroup>
#include <QGridLayout>
#include <QPainter>
#include <QPainterPath>
#include <QToolButton>

namespace design {
namespace {

constexpr int ToolNames = 8300, Size = 20;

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

} // namespace

QWidget *makeToolBar(Editor &editor, const std::function<void()> &chosen) {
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
    return bar;
}

void followTool(QWidget *bar, const Editor &editor) {
    if (auto *group = bar->findChild<QButtonGroup *>())
        if (QAbstractButton *button = group->button(int(editor.tool))) button->setChecked(true);
}

} // namespace design
