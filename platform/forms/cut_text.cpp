#include "platform/forms/cut_text.h"

#include <QStyle>
#include <QToolTip>

namespace forms {

void showTip(QPoint place, const QString &text, QWidget *owner, QRect area) {
    constexpr int line = 80;
    const QString wrap = text.size() > line ? "pre-wrap" : "pre";
    QToolTip::showText(place, "<p style='white-space: " + wrap + "'>" + text.toHtmlEscaped() + "</p>", owner,
                       area);
}

void showCutCell(const QAbstractItemView &view, const QHelpEvent &event) {
    const QModelIndex cell = view.indexAt(event.pos());
    const QString text = cell.data().toString();
    const QRect place = view.visualRect(cell) & view.viewport()->rect();
    const int margins = 2 * (view.style()->pixelMetric(QStyle::PM_FocusFrameHMargin, nullptr, &view) + 1);
    if (view.fontMetrics().horizontalAdvance(text) > place.width() - margins)
        showTip(event.globalPos(), text, view.viewport(), place);
    else
        QToolTip::hideText();
}

} // namespace forms
