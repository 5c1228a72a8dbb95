// Where a window shows what: scrolling, zoom, and the bars around its records.
#include "runtime/windows/view.h"

#include <QLayout>
#include <QMdiSubWindow>
#include <QTimer>

namespace windows {

const DrawSettings &View::drawing() {
    m_drawing = m_content->drawing();
    return m_drawing;
}

Rect16 View::placeOf(const FieldPlace &place) {
    return fieldRect(m_layout, place.object, place.row, place.repetition, drawing());
}

void View::setExtent() {
    const Extent all = m_content->extent();
    const int width = all.area.width(), height = all.area.height();
    m_vertical->setSingleStep(all.step);
    m_vertical->setPageStep(
        std::max(1, height >= all.step && isList() ? height / all.step * all.step : height));
    m_vertical->setRange(0, std::max(0, all.height - height));
    m_horizontal->setSingleStep(24);
    m_horizontal->setPageStep(std::max(1, width));
    m_horizontal->setRange(0, std::max(0, all.width - width));
    // Its width comes from the height alone, so this cannot go on and on.
    for (QScrollBar *bar : {m_vertical, m_horizontal}) {
        const bool shown = bar->maximum() > 0;
        if (shown == bar->isVisibleTo(m_pane)) continue;
        bar->setVisible(shown);
        // While the pane is being laid out it would take no notice.
        QTimer::singleShot(0, m_pane, [this] {
            m_pane->layout()->invalidate();
            m_pane->layout()->activate();
        });
    }
}

Place View::scrolled() {
    return {m_horizontal->value(), m_vertical->value()};
}

void View::scrollBy(int h, int v) {
    m_horizontal->setValue(m_horizontal->value() + h);
    m_vertical->setValue(m_vertical->value() + v);
}

bool View::scrollTo(const Rect16 &rect) {
    const Rect16 seen = area();
    const auto distance = [](int from, int to, int start, int end) {
        if (from < start || to - from > end - start) return from - start;
        return to > end ? to - end : 0;
    };
    const int dh = distance(rect.left, rect.right, seen.left, seen.right);
    const int dv = distance(rect.top, rect.bottom, seen.top, seen.bottom);
    const int h = m_horizontal->value(), v = m_vertical->value();
    scrollBy(dh, dv);
    return h != m_horizontal->value() || v != m_vertical->value();
}

static constexpr int PointsPerInch = 72;
static bool showsRealSizes = false;

void showRealSizes(bool on) {
    showsRealSizes = on;
}

double View::scale() {
    const bool real = showsRealSizes && m_mode != Preview;
    return m_zoom / 100.0 * (real ? m_pane->logicalDpiY() / double(PointsPerInch) : 1);
}

int View::largestZoom() const {
    return showsRealSizes && m_pane->logicalDpiX() > PointsPerInch ? 200 : std::end(ZoomSteps)[-1];
}

void View::setZoom(int percent) {
    percent = std::clamp(percent, std::begin(ZoomSteps)[0], largestZoom());
    if (percent == m_zoom || !leave(Leave::Field)) return;
    const double ratio = double(percent) / m_zoom;
    const int record = m_content->drawing().at.v;
    const bool isSeen = isList() && record >= 0 && record < m_window->port().bounds().height();
    const int h = int(m_horizontal->value() * ratio), v = int(m_vertical->value() * ratio);
    m_zoom = percent;
    if (percent != 100) m_otherZoom = percent;
    setExtent();
    m_horizontal->setValue(h);
    m_vertical->setValue(v);
    if (isSeen) m_content->showRecord();
    content()->zoomed();
    showStatus();
    refresh();
}

void View::stepZoom(bool in) {
    int next = m_zoom;
    for (const int step : ZoomSteps) {
        if (in && step > m_zoom) {
            next = step;
            break;
        }
        if (!in && step < m_zoom) next = step;
    }
    setZoom(next);
}

void View::lockZoom(bool lock) {
    m_isZoomLocked = lock;
    showStatus();
}

void View::lockStatusArea(bool lock) {
    m_isStatusLocked = lock;
    showStatus();
}

void View::showStatusArea(bool show) {
    const QWidget *keys = m_pane->window()->focusWidget();
    if (!show && keys && m_status->isAncestorOf(keys)) m_window->widget()->setFocus();
    m_status->setVisible(show);
    showStatus();
}

// For the next time that this layout is shown; until the file is closed where that is all one may do.
void View::keepViewOptions() {
    m_viewOptions[m_layout.key] = m_layout.header.flags & ViewOptions;
    if (m_document.readOnly() || m_access != FullAccess || !m_document.may(PrivilegeDesignLayouts)) return;
    Action action;
    if (!saveViewOptions(m_document, m_layout)) action.commit();
}

void View::showTextRuler(bool show) {
    m_layout.header.flags =
        uint16_t(show ? m_layout.header.flags | ShowsRuler : m_layout.header.flags & ~ShowsRuler);
    keepViewOptions();
    showStatus();
    followText();
}

void View::followText() {
    if (m_follows || !textRulerShown()) return;
    m_follows = true;
    QTimer::singleShot(0, m_pane, [this] {
        m_follows = false;
        m_ruler->follow(drawing().at.h);
    });
}

void View::scrollPage(bool down) {
    m_vertical->triggerAction(down ? QScrollBar::SliderPageStepAdd : QScrollBar::SliderPageStepSub);
}

void View::scrollToEnd(bool bottom) {
    m_vertical->setValue(bottom ? m_vertical->maximum() : 0);
}

void View::contentChanged() {
    m_triedWith = 0;
    setExtent();
    showStatus();
    refresh();
}

void View::refresh() {
    m_window->port().invalRect(m_window->port().bounds());
}

void View::updateNow() {
    m_window->updateNow();
    if (Action::current() || dialogs::isDialogUp() || isOccupied()) return;
    fetchMissed();
    m_window->updateNow();
}

} // namespace windows
