#include "runtime/design/toolbar.h"
#include "runtime/commands/commands.h"
#include "runtime/design/placebox.h"
#include "runtime/design/selectedobjects.h"

#include "platform/resources/resources.h"
#include "platform/toolbox/colours.h"

#include <QButtonGroup>
#include <QGridLayout>
#include <QLabel>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>
#include <QPushButton>
#include <QToolButton>

namespace design {
namespace {

constexpr int ToolNames = 8300, TabNames = 8330, Size = 20, Columns = 4;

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
         path.addPolygon(
             QPolygonF({{6, 3}, {6, 16}, {9.3, 12.7}, {11.5, 17.5}, {13.5, 16.5}, {11.3, 12}, {15.5, 12}}));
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
    {Tool::Part,
     [](QPainter &painter) {
         painter.drawLine(2, 12, 18, 12);
         painter.fillRect(QRectF(11, 7, 7, 5), painter.pen().color());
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
    std::function<void()> kept, dragged;

protected:
    void mouseDoubleClickEvent(QMouseEvent *) override { kept(); }
    void mouseMoveEvent(QMouseEvent *event) override {
        if (!isDown() || rect().adjusted(-4, -4, 4, 4).contains(event->position().toPoint()))
            return QToolButton::mouseMoveEvent(event);
        setDown(false);
        dragged();
    }
};

// What lines and fills look like now; each opens its palette.
struct LookRow {
    Look look;
    int menu, item; // the item that opens it
};
constexpr LookRow Looks[] = {{Look::FillColour, windows::Do::FillColourMenu, 27},
                             {Look::LineColour, windows::Do::LineColourMenu, 25},
                             {Look::LineWidth, windows::Do::LineWidthMenu, 24}};

QIcon iconOf(const LookRow &row, int choice, const QPalette &palette, double scale) {
    QPixmap picture(QSize(Size, Size) * scale);
    picture.setDevicePixelRatio(scale);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    const QColor ink = palette.color(QPalette::ButtonText);
    const auto colour = [&] {
        const Colour stored = toolbox::PaletteColourAt(choice);
        return QColor(stored & 255, stored >> 8 & 255, stored >> 16 & 255);
    };
    const QRect box(3, 4, 14, 12);
    if (row.look == Look::FillColour) {
        if (choice) painter.fillRect(box, colour());
        painter.setPen(QPen(ink, 1, choice ? Qt::SolidLine : Qt::DotLine));
        painter.drawRect(box);
    } else if (row.look == Look::LineColour) {
        painter.setPen(QPen(choice ? colour() : ink, 3, choice ? Qt::SolidLine : Qt::DotLine, Qt::SquareCap,
                            Qt::MiterJoin));
        painter.drawRect(box);
    } else {
        const int width = choice ? LineWidths[choice - 1] : 0;
        painter.setPen(QPen(ink, width > 0 ? width : 1, width ? Qt::SolidLine : Qt::DotLine, Qt::FlatCap));
        painter.drawLine(2, 10, 18, 10);
    }
    return picture;
}

QString textOf(int list, int item) {
    return toQString(resources::GetIndString(list, item));
}

class ToolBar : public QWidget {
public:
    ToolBar(Document &document, ToolBarCalls calls)
        : m_calls(std::move(calls)), m_document(document), m_tools(new QWidget(this)),
          m_places(new PlaceBox(document, m_calls.unit, m_calls.left)) {
        setObjectName("tools");
        auto *column = new QVBoxLayout(this);
        column->setContentsMargins(0, 4, 0, 4);
        column->setSpacing(8);
        column->addWidget(m_tools);
        column->addWidget(m_places);
        addButtons(editorOf(document));
    }

    void follow(const Editor &editor) {
        m_group->button(int(editor.tool))->setChecked(true);
        for (size_t i = 0; i < std::size(Looks); ++i) {
            m_looks[i]->setIcon(
                iconOf(Looks[i], lookOf(editor, m_document, Looks[i].look), palette(), devicePixelRatioF()));
            m_looks[i]->setEnabled(editor.part() < 0 || Looks[i].look == Look::FillColour);
        }
        m_places->follow(editor);
    }
    PlaceBox &places() { return *m_places; }
    void focusTools() { m_group->checkedButton()->setFocus(Qt::ShortcutFocusReason); }

    void showTabs(const std::function<void(TabButton)> &pressed) {
        delete m_tabs;
        m_tabs = nullptr;
        m_tools->setVisible(!pressed);
        m_places->setVisible(!pressed);
        if (!pressed) return;
        m_tabs = new QWidget(this);
        m_tabs->setObjectName("tabs");
        auto *column = new QVBoxLayout(m_tabs);
        column->setContentsMargins(0, 0, 0, 0);
        m_next = new QLabel(m_tabs);
        m_next->setObjectName("next");
        m_next->setWordWrap(true);
        column->addWidget(m_next);
        for (const TabButton each :
             {TabButton::All, TabButton::Rest, TabButton::Clear, TabButton::Ok, TabButton::Cancel}) {
            auto *button = new QPushButton(textOf(TabNames, 2 + int(each)), m_tabs);
            button->setObjectName(QString("tabs%1").arg(int(each)));
            QObject::connect(
                button, &QPushButton::clicked, this, [pressed, each] { pressed(each); },
                Qt::QueuedConnection);
            column->addWidget(button);
        }
        layout()->addWidget(m_tabs);
    }
    void followTabs(const TabNumbers &numbers) {
        if (m_tabs)
            m_next->setText(textOf(TabNames, 1)
                                .replace("^0", QString::number(numbers.last() + 1))
                                .replace("^1", QString::number(numbers.places().size())));
    }

protected:
    void keyPressEvent(QKeyEvent *event) override {
        if (event->key() != Qt::Key_Escape) return QWidget::keyPressEvent(event);
        m_calls.left();
    }

private:
    void addButtons(Editor &editor) {
        auto *grid = new QGridLayout(m_tools);
        grid->setContentsMargins(0, 0, 0, 0);
        grid->setSpacing(2);
        m_group = new QButtonGroup(this);
        for (const ToolRow &row : Tools) {
            const int number = int(row.tool);
            auto *button = new ToolButton(m_tools);
            button->setObjectName(QString("tool%1").arg(number));
            button->setCheckable(true);
            button->setAutoRaise(true);
            button->setFocusPolicy(Qt::TabFocus);
            button->setToolTip(textOf(ToolNames, number + 1));
            button->setAccessibleName(button->toolTip());
            button->setIcon(iconOf(row, palette(), devicePixelRatioF()));
            button->setIconSize({Size, Size});
            button->setChecked(row.tool == editor.tool);
            m_group->addButton(button, number);
            grid->addWidget(button, number / Columns, number % Columns);
            const auto take = [this, &editor, tool = row.tool](bool keeps) {
                editor.tool = tool;
                editor.keepsTool = keeps;
                m_calls.chosen();
            };
            QObject::connect(button, &QToolButton::clicked, this, [take] { take(false); });
            button->kept = [take] { take(true); };
            button->dragged = [this, tool = row.tool] {
                if (tool == Tool::Part || tool == Tool::Field) m_calls.dragged(tool);
            };
        }
        const int row = (int(std::size(Tools)) + Columns - 1) / Columns;
        for (size_t i = 0; i < std::size(Looks); ++i) {
            QToolButton *button = m_looks[i] = new QToolButton(m_tools);
            button->setObjectName(QString("look%1").arg(i));
            button->setAutoRaise(true);
            button->setFocusPolicy(Qt::TabFocus);
            button->setIconSize({Size, Size});
            if (const Menu *format = Menus::GetMHandle(windows::Do::FormatMenu))
                button->setToolTip(format->itemText(Looks[i].item).remove('&'));
            button->setAccessibleName(button->toolTip());
            grid->addWidget(button, row, int(i));
            QObject::connect(button, &QToolButton::clicked, this, [this, button, menu = Looks[i].menu] {
                Menu *palette = Menus::GetMHandle(menu);
                if (!palette) return;
                if (Menus::opening) Menus::opening(); // its check marks
                const Command chosen =
                    PopUpMenuSelect(*palette, button->mapToGlobal(QPoint(0, button->height())));
                if (chosen.item) commands::choose(chosen);
            });
        }
    }

    const ToolBarCalls m_calls;
    Document &m_document;
    QWidget *m_tools, *m_tabs = nullptr;
    PlaceBox *m_places;
    QButtonGroup *m_group = nullptr;
    QLabel *m_next = nullptr;
    QToolButton *m_looks[std::size(Looks)] = {};
};

ToolBar *barOf(QWidget *bar) {
    return static_cast<ToolBar *>(bar);
}

} // namespace

QWidget *makeToolBar(Document &document, ToolBarCalls calls) {
    auto *bar = new ToolBar(document, std::move(calls));
    bar->follow(editorOf(document));
    return bar;
}

void followTool(QWidget *bar, const Editor &editor) {
    if (bar) barOf(bar)->follow(editor);
}
void followPlace(QWidget *bar, const Rect16 &rect) {
    if (bar) barOf(bar)->places().show(rect);
}
void focusTools(QWidget *bar) {
    if (bar) barOf(bar)->focusTools();
}
void focusPlace(QWidget *bar) {
    if (bar) barOf(bar)->places().focusFirst();
}
void showTabPanel(QWidget *bar, const TabNumbers *numbers, const std::function<void(TabButton)> &pressed) {
    if (!bar) return;
    barOf(bar)->showTabs(pressed);
    if (numbers) barOf(bar)->followTabs(*numbers);
}
void followTabs(QWidget *bar, const TabNumbers &numbers) {
    if (bar) barOf(bar)->followTabs(numbers);
}

} // namespace design
