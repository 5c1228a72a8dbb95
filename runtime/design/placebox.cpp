#include "runtime/design/placebox.h"

#include "platform/resources/resources.h"
#include "runtime/dialogs/numberbox.h"

#include <QDoubleSpinBox>
#include <QGridLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QLocale>
#include <QScopedValueRollback>
#include <cmath>

namespace design {
namespace {

constexpr int Names = 8331, UnitNames = 19;
constexpr double Nothing = -1000; // shown as an empty box

void setPart(Editor &editor, int part, int height) {
    const int before = editor.layout().parts[size_t(part)].height;
    const bool last = part + 1 == int(editor.layout().parts.size());
    const int least = last ? leastPartHeight(editor.layout(), part) : 1;
    editor.change([&](Layout &layout, Selection &) {
        setPartHeight(layout, part, std::max(height, least), height < before && !last);
    });
}

Rect16 rectOfPart(const Editor &editor) {
    const LayoutPart &part = editor.layout().parts[size_t(editor.part())];
    return {0, part.top, int16_t(editor.layout().width()), int16_t(part.top + part.height)};
}

} // namespace

class LengthBox : public QDoubleSpinBox {
public:
    using QDoubleSpinBox::QDoubleSpinBox;

    bool isTyped() const { return hasFocus() && lineEdit()->isModified(); } // and not taken yet
    void show(double value) {
        setValue(value);
        lineEdit()->setText(lineEdit()->text()); // what was typed is taken: the layout undoes it
        if (hasFocus()) selectAll();
    }

protected:
    // By wheel or arrow keys, with which people nudge what is selected, each step would be a centimetre.
    StepEnabled stepEnabled() const override { return StepNone; }
    // What people type may have a point or a comma.
    QValidator::State validate(QString &text, int &at) const override {
        text.replace('.', locale().decimalPoint());
        return QDoubleSpinBox::validate(text, at);
    }
    // Undo is the menu's command, unless there is something typed to undo here; Ctrl+U always is.
    bool event(QEvent *event) override {
        const auto isKey = [&](QKeySequence::StandardKey key) {
            return event->type() == QEvent::ShortcutOverride && static_cast<QKeyEvent *>(event)->matches(key);
        };
        const bool isMenus =
            (isKey(QKeySequence::Undo) && !isTyped()) || isKey(QKeySequence::DeleteCompleteLine);
        return isMenus || QDoubleSpinBox::event(event);
    }
};

PlaceBox::PlaceBox(Document &document, std::function<windows::RulerUnit()> unit, std::function<void()> left)
    : m_document(document), m_unit(std::move(unit)), m_left(std::move(left)), m_name(new QLabel(this)) {
    auto *grid = new QGridLayout(this);
    grid->setContentsMargins(0, 0, 4, 0);
    grid->setVerticalSpacing(2);
    grid->addWidget(m_name, 0, 0, 1, 2);
    m_name->setObjectName("unit");
    for (int side = Left; side < Sides; ++side) {
        auto *box = m_boxes[side] = new LengthBox(this);
        box->setObjectName(QString("place%1").arg(side));
        box->setLocale(QLocale(QLocale::Italian));
        box->setGroupSeparatorShown(false);
        box->setButtonSymbols(QAbstractSpinBox::NoButtons);
        box->setAlignment(Qt::AlignRight);
        box->setSpecialValueText(" ");
        box->setRange(Nothing, WidestLayout);
        box->setKeyboardTracking(false);
        box->setFocusPolicy(Qt::StrongFocus); // not by the wheel
        box->installEventFilter(this);
        dialogs::markWhenEntered(*box);
        auto *label = new QLabel(toQString(resources::GetIndString(Names, side + 1)), this);
        label->setBuddy(box);
        grid->addWidget(label, side + 1, 0);
        grid->addWidget(box, side + 1, 1);
    }
    grid->setColumnStretch(1, 1);
}

double PlaceBox::perUnit() const {
    const windows::RulerUnit unit = m_unit();
    return unit == windows::RulerUnit::Inches ? 72 : unit == windows::RulerUnit::Centimetres ? 72 / 2.54 : 1;
}

void PlaceBox::follow(const Editor &editor, bool typing) {
    const int part = editor.part();
    const Rect16 rect = part >= 0 ? rectOfPart(editor) : boundsOf(editor.layout(), editor.selection());
    const bool any = part >= 0 || !editor.selection().empty();
    for (int side = Left; side < Sides; ++side) {
        m_boxes[side]->setEnabled(part >= 0 ? side == Bottom || side == Height : any);
        if (!any && !m_boxes[side]->hasFocus()) m_boxes[side]->setValue(Nothing);
    }
    if (any) showValues(rect, typing);
}

void PlaceBox::show(const Rect16 &rect) {
    if (rect.width() < WidestLayout) showValues(rect, false);
}

void PlaceBox::showValues(const Rect16 &rect, bool typing) {
    m_name->setText(toQString(resources::GetIndString(UnitNames, 3 + int(m_unit()))));
    const int values[] = {rect.left, rect.top, rect.right, rect.bottom, rect.width(), rect.height()};
    for (int side = Left; side < Sides; ++side) {
        if (m_boxes[side]->isTyped() && !typing) continue;
        m_boxes[side]->setDecimals(perUnit() == 1 ? 0 : 3);
        m_boxes[side]->show(values[side] / perUnit());
    }
}

void PlaceBox::focusFirst() {
    for (LengthBox *box : m_boxes)
        if (box->isEnabled()) return goTo(int(std::ranges::find(m_boxes, box) - m_boxes));
}

void PlaceBox::goTo(int side) {
    m_boxes[side]->setFocus();
    m_boxes[side]->selectAll();
}

// A value that is left by a click elsewhere asks nothing: it stops at the layout's end.
void PlaceBox::store(int side, bool asks) {
    if (m_stores) return; // its question has taken the keys away
    const QScopedValueRollback<bool> stores(m_stores, true);
    Editor &editor = editorOf(m_document);
    QDoubleSpinBox &box = *m_boxes[side];
    box.interpretText();
    if (!box.isEnabled() || box.value() <= Nothing) return;
    const int value = int(std::lround(box.value() * perUnit()));
    if (editor.part() >= 0) {
        const LayoutPart &part = editor.layout().parts[size_t(editor.part())];
        const int height = side == Bottom ? value - part.top : value;
        if (height != part.height) setPart(editor, editor.part(), height);
    } else {
        Rect16 from, to;
        const auto measure = [&] {
            from = boundsOf(editor.layout(), editor.selection());
            const int lowest = asks ? HighestLayout : std::max<int>(from.bottom, editor.layout().height());
            to = goalOf(from, side, value, lowest);
            return to != from && !selectedBlocks(editor.layout(), editor.selection()).empty();
        };
        if (measure() && editor.finish) editor.finish(); // a text that is being typed has its size only then
        if (measure() && side < Width)
            editor.moveBy(to.left - from.left, to.top - from.top);
        else if (measure() && editor.mayReach(to.bottom))
            editor.change([&](Layout &layout, Selection &selection) {
                growLastPart(layout, to.bottom - layout.height());
                design::resize(m_document, layout, selection, from, to);
            });
    }
    follow(editor, true); // it may not be as was typed
}

// Where the selected objects are to stand.
Rect16 PlaceBox::goalOf(const Rect16 &from, int side, int value, int lowest) {
    const int before[] = {from.left, from.top, from.right, from.bottom, from.width(), from.height()};
    const int by = value - before[side];
    const bool across = side % 2 == 0;
    Rect16 to = from;
    if (by == 0) return to;
    if (side < Width) {
        const int low = across ? from.left : from.top, high = across ? from.right : from.bottom;
        const int move = std::clamp(by, -low, std::max(-low, (across ? WidestLayout : lowest) - high));
        to = offsetRect(from, across ? move : 0, across ? 0 : move);
    } else if (across) {
        to.right = int16_t(std::clamp(from.left + value, from.left + 1, WidestLayout));
    } else {
        to.bottom = int16_t(std::clamp(from.top + value, from.top + 1, lowest));
    }
    return to;
}

// Tab and the return key store and go on to the next value, Enter goes back to the layout.
bool PlaceBox::eventFilter(QObject *object, QEvent *event) {
    const int side = int(std::ranges::find(m_boxes, object) - m_boxes);
    if (event->type() == QEvent::FocusOut && side < Sides) store(side, false);
    if (event->type() != QEvent::KeyPress || side == Sides) return QWidget::eventFilter(object, event);
    const auto &key = *static_cast<QKeyEvent *>(event);
    switch (key.key()) {
    case Qt::Key_Return:
    case Qt::Key_Tab:
    case Qt::Key_Backtab: {
        const bool back = key.key() == Qt::Key_Backtab || key.modifiers() & Qt::ShiftModifier;
        store(side, true);
        int next = side;
        do
            next = (next + (back ? Sides - 1 : 1)) % Sides;
        while (!m_boxes[next]->isEnabled() && next != side);
        goTo(next);
        return true;
    }
    case Qt::Key_Enter:
        store(side, true);
        m_left();
        return true;
    case Qt::Key_Escape:
        m_boxes[side]->setValue(Nothing); // not to be stored
        m_left();
        follow(editorOf(m_document));
        return true;
    default:
        return QWidget::eventFilter(object, event);
    }
}

} // namespace design
