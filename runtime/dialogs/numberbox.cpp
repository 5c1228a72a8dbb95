#include "runtime/dialogs/numberbox.h"

#include <QAbstractSpinBox>
#include <QFocusEvent>
#include <QLineEdit>
#include <utility>

namespace dialogs {
namespace {

class Marks : public QObject {
public:
    explicit Marks(QAbstractSpinBox &box) : QObject(&box), m_edit(*box.findChild<QLineEdit *>()) {
        box.installEventFilter(this); // the keys come to the box, the clicks to the text in it
        m_edit.installEventFilter(this);
    }

protected:
    // By the release: the press places the insertion point, and a person may have drawn over some digits.
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() == QEvent::FocusIn) {
            const Qt::FocusReason why = static_cast<QFocusEvent *>(event)->reason();
            if (why != Qt::PopupFocusReason && why != Qt::ActiveWindowFocusReason) m_marks = true;
        }
        if (event->type() == QEvent::KeyPress) m_marks = false;
        if (event->type() != QEvent::MouseButtonRelease || !std::exchange(m_marks, false) ||
            m_edit.hasSelectedText())
            return false;
        m_edit.selectAll();
        return true;
    }

private:
    QLineEdit &m_edit;
    bool m_marks = false; // by the next click
};

} // namespace

void markWhenEntered(QAbstractSpinBox &box) {
    new Marks(box);
}

} // namespace dialogs
