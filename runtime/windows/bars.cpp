#include "runtime/windows/bars.h"

#include "platform/resources/resources.h"
#include "platform/toolbox/events.h"
#include "platform/toolbox/numbers.h"
#include "runtime/dialogs/choicebox.h"
#include "runtime/dialogs/numberbox.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QSlider>
#include <QSpinBox>
#include <QStyleOption>

namespace windows {
namespace {

QString text(int list, int item) {
    return toQString(GetIndString(list, item));
}

// Never takes the keys away from the records.
template <class T> T *quiet(T *control, const QString &name) {
    control->setObjectName(name);
    control->setFocusPolicy(Qt::NoFocus);
    return control;
}

QToolButton *arrow(QWidget *parent, const QString &name, Qt::ArrowType type, int tip) {
    auto *button = quiet(new QToolButton(parent), name);
    button->setArrowType(type);
    button->setToolTip(text(3001, tip));
    return button;
}

// Turned over a control that the mouse only passes, the wheel would choose something unseen.
class Unwheeled : public QObject {
public:
    explicit Unwheeled(QWidget *control) : QObject(control) { control->installEventFilter(this); }

protected:
    bool eventFilter(QObject *, QEvent *event) override { return event->type() == QEvent::Wheel; }
};

// Pressed beside its handle it leads there at once; the handle is dragged. The wheel goes from record to
// record as over a form.
class RecordSlider : public QSlider {
public:
    explicit RecordSlider(QWidget *parent) : QSlider(Qt::Horizontal, parent) {
        setInvertedControls(true);
        setPageStep(1); // the most that a notch does
    }

protected:
    void mousePressEvent(QMouseEvent *event) override {
        if (event->button() != Qt::LeftButton) return;
        QStyleOptionSlider option;
        initStyleOption(&option);
        const auto place = [&](QStyle::SubControl part) {
            return style()->subControlRect(QStyle::CC_Slider, &option, part, this);
        };
        const QRect handle = place(QStyle::SC_SliderHandle), groove = place(QStyle::SC_SliderGroove);
        const QPoint at = event->position().toPoint();
        if (handle.contains(at)) return QSlider::mousePressEvent(event);
        setSliderPosition(QStyle::sliderValueFromPosition(minimum(), maximum(),
                                                          at.x() - groove.left() - handle.width() / 2,
                                                          groove.width() - handle.width()));
    }
};

// By the second click of two the script may pause anew, for something that nobody has seen yet.
class PressedOnce : public QPushButton {
public:
    using QPushButton::QPushButton;

protected:
    void mouseDoubleClickEvent(QMouseEvent *) override {}
};

} // namespace

StatusArea::StatusArea(QWidget *parent) : QWidget(parent) {
    setFixedWidth(fontMetrics().averageCharWidth() * 22 + 16);
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(8, 8, 8, 8);
    column->setSpacing(6);

    m_layouts = quiet(new dialogs::ChoiceBox(this), "item0");
    m_layouts->setToolTip(text(3001, 1));
    m_layouts->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    new Unwheeled(m_layouts);
    column->addWidget(m_layouts);
    connect(m_layouts, &QComboBox::activated, this,
            [this](int row) { layoutChosen(m_layouts->itemData(row).toByteArray().toStdString()); });

    auto *book = new QHBoxLayout;
    book->setSpacing(2);
    m_previous = arrow(this, "item13", Qt::LeftArrow, 2);
    m_next = arrow(this, "item14", Qt::RightArrow, 3);
    m_number = new QSpinBox(this);
    m_number->setObjectName("item12");
    m_number->setFocusPolicy(Qt::ClickFocus);
    m_number->setButtonSymbols(QSpinBox::NoButtons);
    m_number->setAlignment(Qt::AlignCenter);
    m_number->setKeyboardTracking(false);
    m_number->setToolTip(text(3001, 4));
    m_number->installEventFilter(this);
    dialogs::markWhenEntered(*m_number);
    new Unwheeled(m_number);
    book->addWidget(m_previous);
    book->addWidget(m_number, 1);
    book->addWidget(m_next);
    column->addLayout(book);
    connect(m_previous, &QToolButton::clicked, this, [this] { numberChosen(m_shown - 1); });
    connect(m_next, &QToolButton::clicked, this, [this] { numberChosen(m_shown + 1); });

    m_slider = quiet(new RecordSlider(this), "item15");
    column->addWidget(m_slider);
    // While it is dragged only the number follows; the window goes there when it is let go.
    connect(m_slider, &QSlider::sliderMoved, this, [this](int value) {
        const QSignalBlocker blocker(m_number);
        m_number->setValue(value);
    });
    connect(m_slider, &QSlider::sliderReleased, this, [this] { numberChosen(m_slider->value()); });
    connect(m_slider, &QSlider::actionTriggered, this, [this] { slide(); });

    m_count = label("count");
    m_found = label("found");
    m_sorted = label("sorted");

    m_omit = quiet(new QCheckBox(text(3000, 1), this), "item30");
    column->addWidget(m_omit);
    connect(m_omit, &QCheckBox::clicked, this, [this] { omit(); });
    m_symbols = quiet(new QToolButton(this), "item32");
    m_symbols->setText(text(3000, 3));
    m_symbols->setPopupMode(QToolButton::InstantPopup);
    m_symbols->setToolButtonStyle(Qt::ToolButtonTextOnly);
    m_symbols->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    auto *symbols = new QMenu(m_symbols);
    // Items 2, 4, 8, 12 and 13 have symbols of two characters, 6 one of three.
    for (int item = 1; item <= CountIndStrings(300); ++item) {
        const int length = item == 6 ? 3 : item == 2 || item == 4 || item == 8 || item >= 12 ? 2 : 1;
        const Text whole = GetIndString(300, item);
        connect(symbols->addAction(toQString(whole)), &QAction::triggered, this,
                [this, symbol = whole.substr(0, length)] { symbolChosen(symbol); });
    }
    m_symbols->setMenu(symbols);
    column->addWidget(m_symbols);

    m_paused = label("item33");
    m_paused->setText(text(11, 7));
    m_find = button("item29", 4, 13, [this] { find(); });
    m_continue = button("item34", 11, 1, [this] { goOn(); });
    m_cancel = button("item35", 3000, 2, [this] { cancel(); });
    for (QPushButton *likely : {m_find, m_continue}) { // what the Enter key does
        QFont bold = likely->font();
        bold.setBold(true);
        likely->setFont(bold);
    }
    column->addStretch();
}

// By the wheel, or a press beside its handle.
void StatusArea::slide() {
    if (m_slider->isSliderDown() || std::exchange(m_slides, true)) return;
    startSoon(this, [this] {
        numberChosen(m_slider->sliderPosition());
        m_slides = false;
    });
}

QLabel *StatusArea::label(const QString &name) {
    auto *label = new QLabel(this);
    label->setObjectName(name);
    label->setWordWrap(true);
    layout()->addWidget(label);
    return label;
}

QPushButton *StatusArea::button(const QString &name, int list, int item,
                                const std::function<void()> &pressed) {
    auto *button = quiet(new PressedOnce(text(list, item), this), name);
    layout()->addWidget(button);
    connect(button, &QPushButton::clicked, this, [pressed] { pressed(); });
    return button;
}

void StatusArea::show(const Shown &shown) {
    const auto counted = [](int item, int count) { return text(4, item) + ' ' + withPoints(count); };
    const bool typing = m_number->hasFocus() && m_shown == shown.number;
    m_shown = shown.number;
    const QSignalBlocker number(m_number), slider(m_slider);
    m_number->setRange(0, 99'999'999); // one beyond the count is the last
    if (!typing) m_number->setValue(shown.number);
    m_number->setEnabled(shown.count > 0);
    m_slider->setRange(1, std::max(1, shown.count));
    m_slider->setValue(shown.number);
    m_slider->setVisible(shown.count > 1);
    m_previous->setEnabled(shown.number > 1);
    m_next->setEnabled(shown.number < shown.count || !shown.isWhole);

    m_count->setText(shown.mode == Find      ? counted(2, shown.count)
                     : shown.mode == Preview ? counted(9, shown.count) + (shown.isWhole ? "" : "+")
                                             : counted(1, shown.total));
    m_found->setText(counted(4, shown.count));
    m_found->setVisible(shown.mode == Browse && shown.isFoundSet);
    m_sorted->setText(shown.offer.isEmpty() ? text(4, 5 + std::clamp(shown.sortState, 0, 2)) : shown.offer);
    m_sorted->setVisible(shown.mode == Browse);

    m_omit->setChecked(shown.omits);
    m_omit->setVisible(shown.mode == Find);
    m_symbols->setVisible(shown.mode == Find);
    m_find->setVisible(shown.mode == Find && !shown.paused);
    m_paused->setVisible(shown.paused);
    m_continue->setVisible(shown.paused);
    m_cancel->setVisible(shown.paused && shown.mayCancel);
}

void StatusArea::setLayouts(const std::vector<std::pair<Bytes, Text>> &layouts, const Bytes &current) {
    m_layouts->clear();
    for (const auto &[key, name] : layouts) {
        if (name == "-") {
            m_layouts->insertSeparator(m_layouts->count());
            continue;
        }
        m_layouts->addItem(toQString(name), QByteArray::fromStdString(key));
        if (key == current) m_layouts->setCurrentIndex(m_layouts->count() - 1);
    }
}

void StatusArea::setTools(QWidget *tools) {
    if (m_tools) m_tools->hide(); // what is being typed there is taken while all of it lives
    delete m_tools;
    m_tools = tools;
    if (tools)
        static_cast<QVBoxLayout *>(layout())->insertWidget(layout()->count() - 1, tools); // above the stretch
}

void StatusArea::openSymbols() {
    if (m_symbols->isVisible()) m_symbols->showMenu();
}

void StatusArea::openLayouts() {
    m_layouts->showPopup();
}

void StatusArea::editNumber() {
    m_number->setFocus();
    m_number->selectAll();
}

bool StatusArea::eventFilter(QObject *object, QEvent *event) {
    if (object == m_number && event->type() == QEvent::KeyPress) {
        const auto &press = static_cast<const QKeyEvent &>(*event);
        const int key = press.key();
        if (key == Qt::Key_F3) return zoomed(!(press.modifiers() & Qt::ShiftModifier)), true;
        if (key == Qt::Key_Return || key == Qt::Key_Enter) {
            m_number->interpretText();
            const int wanted = std::max(1, m_number->value());
            left();
            numberChosen(wanted);
            return true;
        }
        if (key == Qt::Key_PageUp || key == Qt::Key_PageDown) { // the box would count by tens
            left();
            numberChosen(m_shown + (key == Qt::Key_PageDown ? 1 : -1));
            return true;
        }
        if (key == Qt::Key_Escape || key == Qt::Key_F2) {
            m_number->setValue(m_shown);
            left();
            if (key == Qt::Key_F2) openLayouts();
            return true;
        }
    }
    if (object == m_number && event->type() == QEvent::FocusOut) m_number->setValue(m_shown);
    if (object == m_number && event->type() == QEvent::ShortcutOverride &&
        static_cast<QKeyEvent *>(event)->matches(QKeySequence::DeleteCompleteLine))
        return true; // a command of the menu
    return QWidget::eventFilter(object, event);
}

// ---- Below the records

FrameRow::FrameRow(QWidget *parent) : QWidget(parent) {
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(0);
    const auto tool = [&](const QString &name, const QString &text, int tip) {
        auto *button = quiet(new QToolButton(this), name);
        button->setText(text);
        button->setAutoRaise(true);
        button->setToolTip(windows::text(3001, tip));
        row->addWidget(button);
        return button;
    };
    m_zoom = tool("item23", "100", 5);
    m_zoom->setFixedWidth(fontMetrics().horizontalAdvance("400%") + 14);
    m_out = tool("item24", QString(QChar(0x2212)), 6);
    m_in = tool("item25", "+", 7);
    m_status = tool("item26", QString(QChar(0x25E7)), 8);
    m_mode = quiet(new QComboBox(this), "item27");
    m_mode->setToolTip(text(3001, 9));
    const auto menu = GetMenu(4);
    for (const auto &[item, mode] : {std::pair{1, Browse}, {2, Find}, {4, LayoutMode}, {3, Preview}}) {
        if (menu && menu->itemText(item).isEmpty()) continue;
        QString name = menu ? menu->itemText(item) : QString();
        m_mode->addItem(name.remove('&').section('\t', 0, 0), mode);
    }
    new Unwheeled(m_mode);
    row->addWidget(m_mode);
    connect(m_zoom, &QToolButton::clicked, this, [this] { zoomSwitched(); });
    connect(m_out, &QToolButton::clicked, this, [this] { zoomStepped(false); });
    connect(m_in, &QToolButton::clicked, this, [this] { zoomStepped(true); });
    connect(m_status, &QToolButton::clicked, this, [this] { statusToggled(); });
    connect(m_mode, &QComboBox::activated, this,
            [this](int row) { modeChosen(WindowMode(m_mode->itemData(row).toInt())); });
}

void FrameRow::show(int zoom, int largest, bool statusShown, WindowMode mode) {
    m_zoom->setText(QString("%1%").arg(zoom));
    m_out->setEnabled(zoom > std::begin(ZoomSteps)[0]);
    m_in->setEnabled(zoom < largest);
    m_status->setCheckable(true);
    m_status->setChecked(statusShown);
    m_mode->setCurrentIndex(m_mode->findData(mode));
}

void FrameRow::lock(bool zoom, bool status) {
    m_zoom->setEnabled(!zoom);
    if (zoom)
        for (QToolButton *step : {m_out, m_in})
            step->setEnabled(false);
    m_status->setEnabled(!status);
}

} // namespace windows
