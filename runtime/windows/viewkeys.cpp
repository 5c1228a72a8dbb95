// Keys and wheel of a document window: what its contents leave scrolls and zooms it.
#include "runtime/windows/view.h"

#include <QMdiSubWindow>

namespace windows {

bool View::key(const KeyPress &pressed) {
    KeyPress key = pressed;
    // For keyboards without a keypad.
    if (m_mode != LayoutMode && key.key == Qt::Key_Return && key.modifiers == CommandKey) {
        key.key = Qt::Key_Enter;
        key.modifiers = 0;
    }
    const bool editing = ActiveEdit::host() == this && ActiveEdit::takesKeys();
    const bool enters = key.key == Qt::Key_Enter || (key.key == Qt::Key_Return && m_mode != Browse);
    if (m_goOn && enters && !(key.modifiers & (CommandKey | OptionKey)) &&
        !(editing && ActiveEdit::isChoosing()))
        return m_goOn(), true;
    if (content()->key(key)) return true;
    if (key.key == Qt::Key_F3) return zoomByUser(!(key.modifiers & ShiftKey)), true;
    if (statusAreaShown()) { // else nobody sees what takes the keys
        if (key.key == Qt::Key_F2) return m_status->openLayouts(), true;
        if (key.key == Qt::Key_Escape && !editing) return m_status->editNumber(), true;
    }
    const bool turns = key.key == Qt::Key_PageUp || key.key == Qt::Key_PageDown;
    return (!editing || turns) && scrollKey(key);
}

bool View::scrollKey(const KeyPress &key) {
    QScrollBar *bar = key.modifiers & CommandKey ? m_horizontal : m_vertical;
    switch (key.key) {
    case Qt::Key_Up:
    case Qt::Key_Down:
        bar->triggerAction(key.key == Qt::Key_Down ? QScrollBar::SliderSingleStepAdd
                                                   : QScrollBar::SliderSingleStepSub);
        return true;
    case Qt::Key_Left:
    case Qt::Key_Right:
        m_horizontal->triggerAction(key.key == Qt::Key_Right ? QScrollBar::SliderSingleStepAdd
                                                             : QScrollBar::SliderSingleStepSub);
        return true;
    case Qt::Key_PageUp:
    case Qt::Key_PageDown:
        bar->triggerAction(key.key == Qt::Key_PageDown ? QScrollBar::SliderPageStepAdd
                                                       : QScrollBar::SliderPageStepSub);
        return true;
    case Qt::Key_Home:
        m_vertical->setValue(0);
        m_horizontal->setValue(0);
        return true;
    case Qt::Key_End:
        m_vertical->setValue(m_vertical->maximum());
        m_horizontal->setValue(0);
        return true;
    }
    return false;
}

void View::zoomByUser(bool in) {
    if (!m_isZoomLocked) stepZoom(in);
}

void View::wheel(int distance, int modifiers) {
    if (modifiers & CommandKey) return zoomByUser(distance > 0);
    if (content()->wheel(distance)) return;
    m_vertical->setValue(m_vertical->value() - distance * 3 * std::min(24, m_vertical->singleStep()) / 120);
}

} // namespace windows
