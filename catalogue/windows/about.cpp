#include "catalogue/pictures/pictures.h"
#include "catalogue/windows/windows.h"
#include "platform/forms/forms.h"

#include <QApplication>
#include <QLabel>
#include <QMouseEvent>
#include <QPointer>

namespace catalogue {

namespace {

class frmAbout : public QDialog {
public:
    explicit frmAbout(QWidget *owner) : QDialog(owner, Qt::Dialog | Qt::FramelessWindowHint) {
        setObjectName("frmAbout");
        setAttribute(Qt::WA_DeleteOnClose);
        setPalette(QColor("#ffffe0"));
        auto *image = new QLabel(this);
        image->setPixmap(splashPicture(devicePixelRatioF()));
        image->adjustSize();
        setFixedSize(image->size() + QSize(2, 2));
        forms::centreOnScreen(this);
    }

protected:
    void mousePressEvent(QMouseEvent *) override { close(); }
    void changeEvent(QEvent *event) override {
        QDialog::changeEvent(event);
        if (event->type() != QEvent::ActivationChange) return;
        if (wasActive_ && !isActiveWindow()) close();
        wasActive_ = isActiveWindow();
    }

private:
    bool wasActive_ = false;
};

QPointer<frmAbout> splash;

} // namespace

void MostraSplash() {
    if (!splash) splash = new frmAbout(nullptr);
    splash->show();
    splash->repaint();
    forms::letEventsThrough();
}

void ChiudiSplash() {
    if (splash) splash->close();
}

void MostraAbout(QWidget *owner) {
    (new frmAbout(owner))->exec();
}

} // namespace catalogue
