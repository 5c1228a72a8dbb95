// A pop-up menu of choices that may be names of files or layouts. Long ones keep their beginnings and ends,
// as in lists, and never make a dialog wider than the screen.
#pragma once

#include <QComboBox>

namespace dialogs {

class ChoiceBox : public QComboBox {
public:
    using QComboBox::QComboBox;
    QSize sizeHint() const override { return bounded(QComboBox::sizeHint()); }
    QSize minimumSizeHint() const override { return bounded(QComboBox::minimumSizeHint()); }

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    QSize bounded(QSize size) const;
};

} // namespace dialogs
