// For lists and combos: what their place cuts can be read in a tip. Inside this folder only.
#pragma once

#include <QAbstractItemView>
#include <QHelpEvent>

namespace forms {

// Text as it stands, whatever marks are in it; long ones over several lines.
void showTip(QPoint place, const QString &text, QWidget *owner, QRect area = {});

// The whole text of the cell that the event points to, if the cell cuts it.
void showCutCell(const QAbstractItemView &view, const QHelpEvent &event);

} // namespace forms
