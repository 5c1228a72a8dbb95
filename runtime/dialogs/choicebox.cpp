#include "runtime/dialogs/choicebox.h"

#include <QStyleOption>
#include <QStylePainter>
#include <algorithm>

namespace dialogs {

QSize ChoiceBox::bounded(QSize size) const {
    constexpr int Widest = 50; // characters: two lists side by side still leave room for buttons
    return {std::min(size.width(), fontMetrics().averageCharWidth() * Widest), size.height()};
}

void ChoiceBox::paintEvent(QPaintEvent *) {
    QStylePainter painter(this);
    QStyleOptionComboBox option;
    initStyleOption(&option);
    painter.drawComplexControl(QStyle::CC_ComboBox, option);
    const QRect room =
        style()->subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxEditField, this);
    const int icon = option.currentIcon.isNull() ? 0 : option.iconSize.width() + 4;
    option.currentText =
        fontMetrics().elidedText(option.currentText, Qt::ElideMiddle, room.width() - icon - 2);
    painter.drawControl(QStyle::CE_ComboBoxLabel, option);
}

} // namespace dialogs
