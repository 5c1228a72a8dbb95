#include "runtime/windows/clicks.h"

#include "platform/keys/keys.h"

#include <QMouseEvent>
#include <QWindow>

namespace windows {

Clicks &Clicks::one() {
    static Clicks clicks;
    return clicks;
}

void Clicks::forget() {
    m_window = nullptr;
    m_contents.clear();
}

bool Clicks::swallows(const QObject &receiver, const QEvent &event) {
    if (event.type() == QEvent::MouseButtonRelease)
        return receiver.isWindowType() && std::exchange(m_hasSwallowed, false);
    const bool isPress =
        event.type() == QEvent::MouseButtonPress || event.type() == QEvent::MouseButtonDblClick;
    if (!isPress || isOccupied()) return false; // it will come again
    if (receiver.isWidgetType()) {
        const auto &widget = static_cast<const QWidget &>(receiver);
        if (!keys::isSecondClick(event)) m_contents.clear();
        return m_contents && m_contents != &widget && !m_contents->isAncestorOf(&widget);
    }
    if (!receiver.isWindowType()) return false;
    if (!keys::isSecondClick(event)) {
        m_window = &receiver;
        return m_hasSwallowed = false;
    }
    // An open menu gets what is beside it, too: the click on its title closes it.
    const auto &window = static_cast<const QWindow &>(receiver);
    const QPoint at = static_cast<const QMouseEvent &>(event).position().toPoint();
    const bool isBeside = window.type() == Qt::Popup && !QRect({}, window.size()).contains(at);
    return m_hasSwallowed = m_window != &receiver && !isBeside;
}

bool Clicks::isMeant(DocumentWindow &window, const Met &met, bool isSecond) {
    if (isSecond) {
        if (m_contents != window.widget()) return false;
        // The empty row is still the same one when a click has begun its record.
        const InUse used = inUse(window);
        if (m_met.row == Bytes() && used.row && met.row == used.row->record()) m_met.row = met.row;
        return met == m_met;
    }
    m_contents = window.widget();
    m_met = met;
    return true;
}

} // namespace windows
